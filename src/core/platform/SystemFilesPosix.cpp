/*
 * Does the file work with POSIX and Linux calls, by path or on the descriptor beneath a stdio
 * stream. A stream's buffer is unknown to its descriptor, so what changes an open file flushes the
 * stream first. Moving to another file system builds a complete draft beside the target and then
 * renames it, while createWhole gives a finished file its name at the end.
 */
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>

#include "core/files/FileSys.h"
#include "core/files/StandIn.h"
#include "core/files/ZelvaneHandle.h"
#include "core/log/ErrnoKeeper.h"
#include "core/platform/FileStatusPosix.h"
#include "core/platform/PathFormsPosix.h"
#include "core/platform/Psdk.h"
#include "core/platform/SystemFiles.h"
#include "core/platform/UnnamedFilePosix.h"
#include "core/strings/StringBuffer.h"

// ---- By path ----

FILE* SystemFiles::openOrCreate(const char* path, bool mustBeNew, int mode) {
    // With O_EXCL an existing name fails with EEXIST, even a link that leads nowhere. Without it
    // an existing file is opened as it is, and mode has no effect.
    const int fd = Psdk::zv_open(path, O_RDWR | O_CREAT | (mustBeNew ? O_EXCL | O_NOFOLLOW : 0), mode);
    if (fd < 0) return nullptr;
    if (FILE* stream = fdopen(fd, "r+")) return stream;
    // Closing and removing must not replace the errno that fdopen left.
    ErrnoKeeper keeper;
    close(fd);
    // Only with mustBeNew is it certain that the call above made the file.
    if (mustBeNew) remove(path);
    return nullptr;
}

bool SystemFiles::createWhole(const char* path, int mode, const void* data, unsigned int n) {
    const char* const last = strrchr(path, '/');
    // The slash stays, so that "/x" gives "/" and not an empty name; "a/b" gives "a/", and "b"
    // gives ".".
    const std::string dir = last ? std::string(path, last + 1) : ".";
    const int fd = open(dir.c_str(), O_TMPFILE | O_WRONLY | O_CLOEXEC, mode);
    if (fd < 0) return false;
    const auto* bytes = static_cast<const char*>(data);
    // The 1 lets the loop start. write may take less than asked: of 10 bytes, writes of 6 and 4
    // bring n to 4 and then 0. A result of 0 or -1 ends the loop.
    ssize_t written = 1;
    for (; n > 0 && written > 0; n -= static_cast<unsigned int>(written), bytes += written)
        written = write(fd, bytes, n);
    const bool isNamed = n == 0 && nameUnnamedFile(fd, AT_FDCWD, path);
    const bool isWritten = close(fd) == 0;
    // Some file systems report a failed write only at close, when the file already has its name.
    if (isNamed && !isWritten) unlink(path);
    return isNamed && isWritten;
}

bool SystemFiles::remove(const char* path, bool) {
    // The C library's remove also takes an empty directory, which unlink refuses.
    return tryPathForms(path, [](const char* form) { return ::remove(form) == 0; });
}

bool SystemFiles::removeReadOnly(const char*) { return false; }

// To another file system: a complete copy beside the target takes its place in one step, and only then does the source
// go.
static bool moveAcross(const char* from, const char* to) {
    struct stat st;
    if (stat(from, &st) != 0) return false;
    // Directories, pipes and devices aren't copied; the caller gets the same error that rename
    // gave.
    if (!S_ISREG(st.st_mode)) {
        errno = EXDEV;
        return false;
    }
    XString beside;
    const DraftRemover remover(beside);
    // Only the name is needed, so the handle is closed at once. Mode 0600 keeps the draft private
    // until the copy is complete and chmod gives it the source's mode.
    if (!std::unique_ptr<ZelvaneHandle>(StandIn::createBeside(XString(to), 0600, beside, nullptr))) return false;
    const char* const draft = beside.getUtf8();
    const timespec times[2] = {st.st_atim, st.st_mtim};
    // The times follow the content, since writing would change them, and the rename comes last, so
    // that nobody sees an unfinished target.
    if (linuxCopyFile(from, draft) != 0 || chmod(draft, st.st_mode & 07777) != 0 ||
        utimensat(AT_FDCWD, draft, times, 0) != 0 || rename(draft, to) != 0)
        return false;
    // The draft is the target now, so its name is taken away from the remover.
    beside.clear();
    // If only this fails, the target is already replaced and the source is still there, yet the
    // result is false.
    return unlink(from) == 0;
}

static bool renameAsIs(const char* from, const char* to) {
    return ::rename(from, to) == 0 || (errno == EXDEV && moveAcross(from, to));
}

bool SystemFiles::rename(const char* from, const char* to) {
    return tryPathForms(from, [to](const char* oldForm) {
        return tryPathForms(to, [oldForm](const char* newForm) { return renameAsIs(oldForm, newForm); });
    });
}

// Access lists are among them. A label of SELinux, which every file has there, doesn't count.
static bool hasAttributes(int fd) {
    // There is room for just this one name, 16 characters and the final zero. A longer list fails
    // with ERANGE and so counts as attributes, while ENOTSUP means that the file system has none.
    char names[sizeof "security.selinux"] = "";
    const ssize_t n = flistxattr(fd, names, sizeof names);
    return n < 0 ? errno != ENOTSUP : n > 0 && strcmp(names, "security.selinux") != 0;
}

// Hardened services may be killed for a call of fchown or chown: it is made only where it changes something.
bool SystemFiles::imitate(const char* old, const char* successor) {
    constexpr mode_t kRights = 0777, kSpecialBits = 07000;
    // O_WRONLY shows that the file may be written, O_NOFOLLOW refuses a link, and O_NONBLOCK keeps
    // a pipe without a reader from holding up the call.
    constexpr int kFlags = O_WRONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
    const int from = open(old, kFlags), to = open(successor, kFlags);
    struct stat st, own;
    // All checks come before the first change to the successor. An old file with no name left
    // passes, as it was replaced after being opened here; the successor must have exactly one.
    const bool ok = from >= 0 && to >= 0 && fstat(from, &st) == 0 && fstat(to, &own) == 0 && st.st_nlink <= 1 &&
                    own.st_nlink == 1 && !(st.st_mode & kSpecialBits) && !hasAttributes(from) && !hasAttributes(to) &&
                    ((own.st_uid == st.st_uid && own.st_gid == st.st_gid) || fchown(to, st.st_uid, st.st_gid) == 0) &&
                    fchmod(to, st.st_mode & kRights) == 0;
    if (from >= 0) close(from);
    if (to >= 0) close(to);
    return ok;
}

bool SystemFiles::belongsToOther(const char* path) {
    struct stat st;
    // A file that can't be examined counts as not another's.
    return stat(path, &st) == 0 && st.st_uid != geteuid();
}

bool SystemFiles::takeGroup(const char* old, const char* successor) {
    struct stat st, own;
    // An owner of -1 leaves the owner as it is.
    return stat(old, &st) == 0 && stat(successor, &own) == 0 &&
           (own.st_gid == st.st_gid || chown(successor, static_cast<uid_t>(-1), st.st_gid) == 0);
}

bool SystemFiles::setAttributes(const char*, unsigned int) { return true; }

// The process's umask takes its bits away from 0777.
bool SystemFiles::makeDirectory(const char* path) { return mkdir(path, 0777) == 0; }
bool SystemFiles::removeDirectory(const char* path) { return rmdir(path) == 0; }
bool SystemFiles::setCurrentDirectory(const char* path) { return chdir(path) == 0; }

bool SystemFiles::appendCurrentDirectory(StringBuffer& out) {
    // For a directory that doesn't fit, getcwd fails and nothing is appended.
    char dir[PATH_MAX];
    return getcwd(dir, sizeof dir) && out.append(dir);
}

void SystemFiles::appendTemporaryDirectory(StringBuffer& out) {
    // A size of 255 is still accepted; 256 gives way to /tmp.
    constexpr unsigned int kLongest = 255;
    StringBuffer dir;
    zvGetEnv("TMPDIR", dir);
    out.append(dir.getSize() == 0 || dir.getSize() > kLongest ? "/tmp" : dir.getString());
}

bool SystemFiles::appendLongForm(const char* path, StringBuffer& out) { return out.append(path); }

// ---- Open files ----

bool SystemFiles::statusOf(FILE* stream, FileStatus& status) {
    struct stat st;
    if (fstat(fileno(stream), &st) != 0) return false;
    status = toFileStatus(st);
    return true;
}

bool SystemFiles::readAt(FILE* stream, long long position, void* to, unsigned int n) {
    // pread leaves the descriptor's position alone. A short read is a failure: 100 bytes wanted at
    // 950 in a file of 1000 give 50, and so false.
    return pread(fileno(stream), to, n, position) == static_cast<ssize_t>(n);
}

long long SystemFiles::copyWithin(FILE* from, FILE* to, unsigned int n) {
    // A flush also moves a file that was read ahead back to where its reader stands.
    if (fflush(to) != 0 || fflush(from) != 0) return 0;
    // Null offsets make both descriptors move on by what was copied, which may be less than n.
    return copy_file_range(fileno(from), nullptr, fileno(to), nullptr, n, 0);
}

// Not every file system has locks.
bool SystemFiles::lock(FILE* stream) { return flock(fileno(stream), LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK; }

// What is still buffered must not reappear behind the new end.
bool SystemFiles::sync(FILE* stream) { return fsync(fileno(stream)) == 0; }

// Output flushed later could lengthen the file again. The position isn't moved: a stream at 100 in
// a file cut to 40 would leave zeros between them with its next write.
bool SystemFiles::truncate(FILE* stream, long long size) {
    return fflush(stream) == 0 && ftruncate(fileno(stream), size) == 0;
}

bool SystemFiles::resize(FILE* stream, long long size) {
    const int fd = fileno(stream);
    struct stat st;
    if (fflush(stream) != 0 || fstat(fd, &st) != 0) return false;
    // Not every file system can say.
    if (size > 0 && fallocate(fd, 0, 0, size) != 0 && (errno == ENOSPC || errno == EDQUOT || errno == EFBIG)) {
        // fallocate may have lengthened the file before it failed, so the old size is restored,
        // and errno keeps the first reason if that succeeds.
        const int reason = errno;
        if (ftruncate(fd, st.st_size) == 0) errno = reason;
        return false;
    }
    // fallocate never shortens a file, so this does. It also does the growing where fallocate
    // isn't supported.
    return ftruncate(fd, size) == 0;
}

bool SystemFiles::setTimes(FILE* stream, long long accessed, long long modified, long long) {
    // Whole seconds only; the creation time is ignored.
    const timespec times[2] = {{accessed, 0}, {modified, 0}};
    return fflush(stream) == 0 && futimens(fileno(stream), times) == 0;
}

// ---- Standard input ----

unsigned int SystemFiles::readStandardInput(void* to, unsigned int n) {
    ssize_t got;
    do {
        // A signal can interrupt the wait before any byte has come; that is no failure.
        got = read(STDIN_FILENO, to, n);
    } while (got < 0 && errno == EINTR);
    return got > 0 ? static_cast<unsigned int>(got) : 0;
}

// The descriptor stays in use, or the next file that is opened would take its place.
void SystemFiles::closeStandardInput() {
    // Opened first, so that a failure leaves standard input as it was.
    const int nothing = open("/dev/null", O_RDONLY | O_CLOEXEC);
    if (nothing < 0) return;
    dup2(nothing, STDIN_FILENO);
    // If descriptor 0 was closed before, open may have returned 0 itself, and that one must stay
    // open.
    if (nothing != STDIN_FILENO) close(nothing);
}
