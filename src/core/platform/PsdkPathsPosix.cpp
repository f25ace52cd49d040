/*
 * Runs file calls on UTF-8 paths whose names on disk may be in another encoding. Each public call
 * wraps one system call in a lambda and hands it to tryForms, which goes through the spellings of
 * the path until one works. errno steers the search: only ENOENT leads on to the next spelling, so
 * a lambda must leave the errno of its call untouched. Where a name comes back from the disk, the
 * code page that matched is used to decode it.
 */
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <functional>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/platform/FileStatusPosix.h"
#include "core/platform/PathFormsPosix.h"
#include "core/platform/Psdk.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"
#include "core/text/CodePages.h"
#include "core/text/NameBytes.h"

bool tryPathForms(const char* path, const std::function<bool(const char*)>& call, StringBuffer* foundPath,
                  int* foundCodePage) {
    // Only this many bytes are searched for one above 127; a path whose first such byte comes
    // later counts as 7-bit.
    constexpr size_t kLookedAt = 400;
    // The outputs are written only on success, so a failed search leaves them as they were.
    auto attempt = [&](const char* form, int codePage) {
        if (!call(form)) return false;
        if (foundPath) foundPath->setString(form);
        if (foundCodePage) *foundCodePage = codePage;
        return true;
    };
    if (attempt(path, kUtf8)) return true;
    if (errno != ENOENT) return false;

    size_t n = strnlen(path, kLookedAt), i = 0;
    while (i < n && static_cast<signed char>(path[i]) >= 0) ++i;
    if (i == n) return false;  // a 7-bit name has no other form

    // A character that a code page lacks is left out there, and what remains is another name, if not "..".
    const XString name(path);
    // The name must survive the way to the code page and back unchanged, or the call isn't tried
    // at all. The zero appended last ends the bytes for the system call.
    auto attemptIn = [&](int codePage) {
        DataBuffer bytes;
        XString back;
        const bool isWhole = name.getConverted_cp(codePage, bytes) && back.setFromDb_cp(codePage, bytes, nullptr) &&
                             back.equalsUtf8(path) && bytes.appendChar(0);
        // The conversions may have changed errno. A form that is skipped must look like one that
        // wasn't found, or the search would stop here.
        errno = ENOENT;
        return isWhole && attempt(reinterpret_cast<const char*>(bytes.getData2()), codePage);
    };
    if (attemptIn(Psdk::getAnsiCodePage()) || (errno == ENOENT && attemptIn(Psdk::getOemCodePage()))) return true;
    if (errno != ENOENT) return false;
    // The text of a name whose bytes are none
    StringBuffer bytes;
    // A result equal to the path is skipped, as that form was the first one tried.
    const bool isOther = appendPathBytes(StringBuffer(path), "utf-8", bytes) && !bytes.equals(path);
    errno = ENOENT;
    return isOther && attempt(bytes.getString(), kUtf8);
}

// The same, and without a line end and what follows it, which paths from text files may have.
static bool tryForms(const char* path, const std::function<bool(const char*)>& call, StringBuffer* foundPath = nullptr,
                     int* foundCodePage = nullptr) {
    // The full path goes first, since a name on disk may contain a carriage return. After that
    // "a.txt\r\n" is tried as "a.txt".
    if (tryPathForms(path, call, foundPath, foundCodePage)) return true;
    const char* const cr = strchr(path, '\r');
    if (!cr || errno != ENOENT) return false;
    StringBuffer cut;
    cut.appendN(path, static_cast<unsigned int>(cr - path));
    return tryPathForms(cut.getString(), call, foundPath, foundCodePage);
}

FILE* Psdk::zv_fopen(const char* path, const char* mode) {
    if (!path || !mode) return nullptr;
    StringBuffer closedOnExec(mode);  // as in zv_open: programs that the application starts get no files of ours
    closedOnExec.appendChar('e');
    FILE* file = nullptr;
    // A mode that creates files succeeds at the first form if the directory is there, so new files
    // get UTF-8 names.
    tryForms(path, [&](const char* form) { return (file = fopen(form, closedOnExec.getString())) != nullptr; });
    return file;
}

int Psdk::zv_stat(const char* path, FileStatus* status) {
    struct stat st;
    // st is filled by the form that succeeded; on failure the caller's status stays untouched.
    if (!path || !status || !tryForms(path, [&](const char* form) { return ::stat(form, &st) == 0; })) return -1;
    *status = toFileStatus(st);
    return 0;
}

int Psdk::zv_lstat(const char* path, FileStatus* status, StringBuffer& foundPath, int& foundCodePage) {
    // Cleared first, so that after a failure the path is empty and the code page 0.
    foundPath.clear();
    foundCodePage = 0;
    struct stat st;
    auto call = [&](const char* form) { return ::lstat(form, &st) == 0; };
    if (!path || !status || !tryForms(path, call, &foundPath, &foundCodePage)) return -1;
    *status = toFileStatus(st);
    return 0;
}

int Psdk::zv_open(const char* path, int flags, int mode) {
    int fd = -1;
    // The mode counts only when the flags let the call create a file. A null path gives -1 without
    // touching errno.
    if (path) tryForms(path, [&](const char* form) { return (fd = ::open(form, flags | O_CLOEXEC, mode)) >= 0; });
    return fd;
}

int Psdk::zv_chmod(const char* path, unsigned int mode) {
    return path && tryForms(path, [&](const char* form) { return ::chmod(form, mode) == 0; }) ? 0 : -1;
}

int Psdk::zv_utimes(const char* path, long long accessTime, long long modTime, const long long*) {
    // Whole seconds, with the microseconds set to zero.
    timeval times[2] = {{accessTime, 0}, {modTime, 0}};
    return path && tryForms(path, [&](const char* form) { return ::utimes(form, times) == 0; }) ? 0 : -1;
}

// The bytes of a name on disk, in the code page under which it was found.
static bool setFromName(const char* name, size_t n, int codePage, XString& out) {
    // The length is passed along because a link's target comes without a closing zero.
    if (codePage == kUtf8) return out.setFromUtf8N(name, static_cast<int>(n));
    DataBuffer bytes;
    return bytes.append(name, static_cast<unsigned int>(n)) && out.setFromDb_cp(codePage, bytes, nullptr);
}

bool Psdk::zv_realpath(const char* path, XString& out) {
    out.clear();
    if (!path) return false;
    char* resolved = nullptr;
    int codePage = 0;
    // With a null buffer realpath allocates the result, which is freed below once it has been
    // decoded.
    auto call = [&](const char* form) { return (resolved = ::realpath(form, nullptr)) != nullptr; };
    if (!tryForms(path, call, nullptr, &codePage)) return false;
    bool ok = setFromName(resolved, strlen(resolved), codePage, out);
    free(resolved);
    return ok;
}

bool Psdk::zv_readlink(const char* path, XString& out, LogBase& log) {
    out.clear();
    FileStatus st;
    StringBuffer found;
    int codePage = 0;
    char target[PATH_MAX];
    ssize_t n = -1;
    // The link is read under the very bytes that lstat found, which may differ from the given
    // path. A failed lstat leaves n at -1 and shares the error branch.
    if (zv_lstat(path, &st, found, codePage) == 0) n = ::readlink(found.getString(), target, sizeof target);
    if (n < 0) {
        log.LogLastErrorOS();
        return false;
    }
    // The target is taken to be in the same code page as the link's own name.
    return setFromName(target, static_cast<size_t>(n), codePage, out);
}

bool Psdk::zv_symlink(const char* target, const char* linkPath, LogBase& log) {
    if (!target || !linkPath) return false;
    // The target is stored as it is given, and no other form is tried, since the link is to be
    // created.
    if (::symlink(target, linkPath) == 0) return true;
    log.LogLastErrorOS();
    return false;
}
