/*
 * Does the path calls through Windows handles and wide names. Most methods turn the UTF-8 path
 * into a system path, open it for its attributes alone and then ask or change something through
 * the handle. Whether a link is followed depends on the open flags: by default the handle is that
 * of the target, and only zv_readlink asks for the link itself. Unlike on Linux, a path is tried
 * in one form only.
 */
#include <algorithm>
#include <cstring>
#include <vector>

#include "core/log/LogBase.h"
#include "core/platform/FileStatus.h"
#include "core/platform/Psdk.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"
// The system's headers come last.
#include "core/platform/Win32.h"
// clang-format off
#include <winioctl.h>
// clang-format on

using namespace Win32;

// Windows opens a directory only with the backup flag. Asking for attributes alone also works on
// files whose contents the caller may not read.
static File openForAttributes(const char* path, DWORD access = FILE_READ_ATTRIBUTES, DWORD flags = 0) {
    return File(systemPath(path), access, OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS | flags);
}

FILE* Psdk::zv_fopen(const char* path, const char* mode) {
    return path && mode ? openStream(path, mode, File::kShareAll) : nullptr;
}

int Psdk::zv_stat(const char* path, FileStatus* status) {
    // Opened without the reparse flag, so for a link this is the status of what it points to.
    const File file = openForAttributes(path);
    return status && file.isOpen() && statusOf(file.handle(), *status) ? 0 : -1;
}

int Psdk::zv_lstat(const char* path, FileStatus* status, StringBuffer& foundPath, int& foundCodePage) {
    const bool found = status && statusOfName(systemPath(path), *status);
    // The found path is the given one, since no other spelling is tried.
    foundPath.setString(found ? path : "");
    foundCodePage = found ? CP_UTF8 : 0;
    return found ? 0 : -1;
}

// All that a file has of a mode is whether its owner may write.
int Psdk::zv_chmod(const char* path, unsigned int mode) {
    // The owner's write bit in octal: 0644 has it and clears the read-only attribute, 0444 lacks
    // it and sets it.
    constexpr unsigned int kOwnerWrites = 0200;
    const std::wstring name = systemPath(path);
    const DWORD old = GetFileAttributesW(name.c_str());
    if (!check(old != INVALID_FILE_ATTRIBUTES)) return -1;
    // On a directory the read-only attribute doesn't prevent writing, so the call succeeds without
    // a change.
    if (old & FILE_ATTRIBUTE_DIRECTORY) return 0;
    const DWORD attributes = mode & kOwnerWrites ? old & ~FILE_ATTRIBUTE_READONLY : old | FILE_ATTRIBUTE_READONLY;
    // If read-only was the only attribute, clearing it leaves 0, which Windows takes as "no
    // change". FILE_ATTRIBUTE_NORMAL says that none shall be set.
    return check(SetFileAttributesW(name.c_str(), attributes ? attributes : FILE_ATTRIBUTE_NORMAL)) ? 0 : -1;
}

int Psdk::zv_utimes(const char* path, long long accessTime, long long modTime, const long long* createTime) {
    const File file = openForAttributes(path, FILE_WRITE_ATTRIBUTES);
    return file.isOpen() && setTimes(file.handle(), accessTime, modTime, createTime) ? 0 : -1;
}

bool Psdk::zv_realpath(const char* path, XString& out) {
    // Opening follows the links, so the handle's final name is the resolved one. If it can't be
    // opened, resolved stays empty and the result is false.
    const File file = openForAttributes(path);
    StringBuffer resolved;
    if (file.isOpen()) {
        const std::wstring name =
            textFrom([&](wchar_t* to, DWORD room) { return GetFinalPathNameByHandleW(file.handle(), to, room, 0); });
        appendPath(name.empty() ? systemPath(path) : name, resolved);  // not every file system can tell
        // "C:/dir/" loses its last slash, but "C:/" keeps it, because "C:" alone means the current
        // directory of that drive.
        if (resolved.lastChar() == '/' && !resolved.endsWith(":/")) resolved.shorten(1);
    }
    return out.takeFromUtf8Sb(resolved) && !out.isEmpty();
}

// How the reparse data of a link begins. The names follow, in a symbolic link behind four bytes of flags.
struct LinkData {
    // These fields are copied straight from the system's bytes, so their order and sizes must
    // stay: 4 + 6 * 2 = 16 bytes without padding.
    DWORD tag;
    WORD size, reserved;
    // Offsets and sizes are in bytes, and the offsets count from where the names begin.
    WORD innerNameOffset, innerNameSize;
    WORD shownNameOffset, shownNameSize;
};

// Gives the target as the link stores it, without checking that it exists.
static bool readTarget(HANDLE link, std::wstring& target) {
    std::vector<unsigned char> data(MAXIMUM_REPARSE_DATA_BUFFER_SIZE);
    DWORD size = 0;
    if (!check(DeviceIoControl(link, FSCTL_GET_REPARSE_POINT, nullptr, 0, data.data(), data.size(), &size, nullptr)))
        return false;
    LinkData head;
    memcpy(&head, data.data(), sizeof head);
    // The shown name is preferred, and the inner one serves when that is empty.
    const bool isSymbolic = head.tag == IO_REPARSE_TAG_SYMLINK, isShown = head.shownNameSize > 0;
    // With a name offset of 0, the text starts at byte 16 + 4 = 20 in a symbolic link and at 16 in
    // a mount point.
    const size_t start =
        sizeof head + (isSymbolic ? sizeof(DWORD) : 0) + (isShown ? head.shownNameOffset : head.innerNameOffset);
    target.resize((isShown ? head.shownNameSize : head.innerNameSize) / sizeof(wchar_t));
    // Other kinds of reparse points have another layout. The name must also end within the bytes
    // that the system returned, before anything is copied.
    if ((!isSymbolic && head.tag != IO_REPARSE_TAG_MOUNT_POINT) || start + target.size() * sizeof(wchar_t) > size)
        return fail(ERROR_INVALID_REPARSE_DATA);
    memcpy(target.data(), data.data() + start, target.size() * sizeof(wchar_t));
    if (target.rfind(LR"(\??\)", 0) == 0) target[1] = L'\\';  // the kernel's spelling of the long form
    return true;
}

bool Psdk::zv_readlink(const char* path, XString& out, LogBase& log) {
    // The reparse flag opens the link itself instead of its target.
    const File link = openForAttributes(path, FILE_READ_ATTRIBUTES, FILE_FLAG_OPEN_REPARSE_POINT);
    std::wstring target;
    out.clear();
    if (link.isOpen() && readTarget(link.handle(), target)) return appendPath(target, out.getUtf8Sb_rw());
    log.LogLastErrorOS();
    return false;
}

// A link says whether it stands for a directory. A relative target counts from where the link is.
static DWORD kindOfLink(const char* target, const char* linkPath) {
    std::string path(target);
    // For the target "sub" and the link "C:/a/link" this looks at "C:/a/link/../sub", where ".."
    // drops the link's own name. Targets that begin with a separator or contain a colon are used
    // as they are.
    if (strcspn(target, "/\\") != 0 && path.find(':') == std::string::npos) path = linkPath + ("/../" + path);
    FileStatus status;
    // A target that doesn't exist yet counts as a file.
    const bool isDirectory = Psdk::zv_stat(path.c_str(), &status) == 0 && status.type == FileStatus::kDirectory;
    return isDirectory ? SYMBOLIC_LINK_FLAG_DIRECTORY : 0;
}

bool Psdk::zv_symlink(const char* target, const char* linkPath, LogBase& log) {
    constexpr DWORD kWithoutPrivilege = 2;  // which systems before 2017 don't know
    if (!target || !linkPath) return false;
    const std::wstring link = systemPath(linkPath);
    std::wstring to = toWide(target);
    // Windows stores the text as it is and doesn't follow a relative target written with '/'.
    std::replace(to.begin(), to.end(), L'/', L'\\');
    const DWORD kind = kindOfLink(target, linkPath);
    // A system that doesn't know the extra flag rejects it as an invalid parameter; only then is
    // the call repeated without it.
    const bool made =
        CreateSymbolicLinkW(link.c_str(), to.c_str(), kind | kWithoutPrivilege) ||
        (GetLastError() == ERROR_INVALID_PARAMETER && CreateSymbolicLinkW(link.c_str(), to.c_str(), kind));
    // Wine reports links that it hasn't made.
    if (check(made && GetFileAttributesW(link.c_str()) != INVALID_FILE_ATTRIBUTES)) return true;
    log.LogLastErrorOS();
    return false;
}
