/*
 * Translates between the program's conventions and those of the Win32 API: system errors to errno,
 * UTF-8 to wide text, paths to full names, handles to C streams, and file times to seconds from
 * 1970. check() and fail() set errno and the last error together, so that a caller may ask either.
 * Calls that would disturb the two are made under an ErrnoKeeper, which is defined at the end.
 * Removing and moving are tried again for a while when somebody else holds the file.
 */
#include <fcntl.h>
#include <io.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "core/log/ErrnoKeeper.h"
#include "core/platform/FileStatus.h"
#include "core/strings/StringBuffer.h"
// The system's header comes last.
#include "core/platform/Win32.h"

namespace Win32 {

// ---- Failures ----

static int errnoOf(DWORD error) {
    // Several errors share one number, so who must tell them apart asks GetLastError(): removeName
    // waits after a sharing violation but not after a lock violation, though both are EBUSY.
    static const struct {
        DWORD error;
        int number;
    } known[] = {
        {ERROR_FILE_NOT_FOUND, ENOENT},       {ERROR_PATH_NOT_FOUND, ENOENT},
        {ERROR_INVALID_NAME, ENOENT},         {ERROR_INVALID_DRIVE, ENOENT},
        {ERROR_BAD_PATHNAME, ENOENT},         {ERROR_BAD_NET_NAME, ENOENT},
        {ERROR_ACCESS_DENIED, EPERM},         {ERROR_PRIVILEGE_NOT_HELD, EPERM},
        {ERROR_FILE_EXISTS, EEXIST},          {ERROR_ALREADY_EXISTS, EEXIST},
        {ERROR_DIRECTORY, ENOTDIR},           {ERROR_DIR_NOT_EMPTY, ENOTEMPTY},
        {ERROR_TOO_MANY_OPEN_FILES, EMFILE},  {ERROR_FILENAME_EXCED_RANGE, ENAMETOOLONG},
        {ERROR_CANT_RESOLVE_FILENAME, ELOOP}, {ERROR_NOT_ENOUGH_MEMORY, ENOMEM},
        {ERROR_OUTOFMEMORY, ENOMEM},          {ERROR_DISK_FULL, ENOSPC},
        {ERROR_HANDLE_DISK_FULL, ENOSPC},     {ERROR_WRITE_PROTECT, EROFS},
        {ERROR_NOT_SAME_DEVICE, EXDEV},       {ERROR_SHARING_VIOLATION, EBUSY},
        {ERROR_LOCK_VIOLATION, EBUSY},
    };
    for (const auto& entry : known)
        if (entry.error == error) return entry.number;
    return EIO;
}

bool fail(DWORD error) {
    // The last error is set again as well, so that it still holds after calls made in between.
    errno = errnoOf(error);
    SetLastError(error);
    return false;
}

bool check(BOOL succeeded) { return succeeded || fail(GetLastError()); }

// ---- Texts ----

std::wstring toWide(const char* utf8) {
    // Null counts as an empty text.
    const int size = utf8 ? static_cast<int>(strlen(utf8)) : 0;
    std::wstring wide(size, 0);
    // UTF-16 never needs more units than UTF-8 has bytes: 2 bytes may become 1 unit, and 4 bytes
    // become 2. Malformed input yields 0, hence an empty text rather than a changed name.
    if (size > 0) wide.resize(MultiByteToWideChar(CP_UTF8, MB_ERR_INVALID_CHARS, utf8, size, wide.data(), size));
    return wide;
}

bool appendUtf8(const std::wstring& text, StringBuffer& out) {
    // Two units that form one character take 4 bytes, which is within the 6 reserved for them.
    constexpr int kMostBytesOfUnit = 3;
    if (text.empty()) return true;
    const int units = static_cast<int>(text.size());
    std::string utf8(text.size() * kMostBytesOfUnit, 0);
    const int size =
        WideCharToMultiByte(CP_UTF8, 0, text.data(), units, utf8.data(), units * kMostBytesOfUnit, nullptr, nullptr);
    return size > 0 && out.appendN(utf8.data(), size);
}

// ---- Paths ----

static constexpr std::wstring_view kLong = LR"(\\?\)", kLongShare = LR"(\\?\UNC\)", kDevice = LR"(\\.\)",
                                   kShare = LR"(\\)";

static bool begins(const std::wstring& path, std::wstring_view front) {
    // compare() stops at the path's end, so a path shorter than front is just unequal.
    return path.compare(0, front.size(), front) == 0;
}

// C:\f becomes \\?\C:\f, and \\server\share becomes \\?\UNC\server\share. The share is tested
// last, because the other two forms begin with two backslashes as well. The system takes such a
// name literally, so the path must already be full, with no slashes or dots to resolve.
std::wstring longForm(const std::wstring& path) {
    if (path.empty() || begins(path, kLong) || begins(path, kDevice)) return path;
    if (begins(path, kShare)) return std::wstring(kLongShare).append(path, kShare.size());
    return std::wstring(kLong).append(path);
}

std::wstring systemPath(const char* path) {
    constexpr size_t kLongestPlain = MAX_PATH - 13;  // a directory must leave room for a short name in it
    std::wstring given = toWide(path);
    std::replace(given.begin(), given.end(), L'/', L'\\');
    // Empty covers malformed UTF-8 too. A path in the long form is passed on without being
    // resolved.
    if (given.empty() || begins(given, kLong)) return given;
    const std::wstring full =
        textFrom([&](wchar_t* to, DWORD room) { return GetFullPathNameW(given.c_str(), room, to, nullptr); });
    // With MAX_PATH at 260, a full path of 247 characters stays plain and one of 248 gets the long
    // form.
    return full.size() > kLongestPlain ? longForm(full) : full;
}

// Undoes longForm: \\?\C:\a becomes C:/a, and \\?\UNC\server\x becomes //server/x. A long form
// without a drive letter keeps its front, as the rest wouldn't be a path by itself. An empty path
// gives false.
bool appendPath(std::wstring path, StringBuffer& out) {
    if (begins(path, kLongShare))
        path.replace(0, kLongShare.size(), kShare);
    else if (begins(path, kLong) && path.find(L':') == kLong.size() + 1)
        path.erase(0, kLong.size());
    std::replace(path.begin(), path.end(), L'\\', L'/');
    return !path.empty() && appendUtf8(path, out);
}

bool appendProgramPath(StringBuffer& out) {
    constexpr DWORD kLongestPath = 32768;
    std::wstring path(kLongestPath, 0);
    // A failure returns 0, which leaves the path empty and so makes appendPath return false.
    path.resize(GetModuleFileNameW(nullptr, path.data(), kLongestPath));
    return appendPath(path, out);
}

// ---- Files ----

File::File(const std::wstring& path, DWORD access, DWORD disposition, DWORD flags, DWORD sharing)
    : m_handle(CreateFileW(path.c_str(), access, sharing, nullptr, disposition, flags, nullptr)), m_access(access) {
    // Called for its effect: errno is set while the last error is still that of CreateFileW.
    check(isOpen());
}

File::~File() {
    // A File often goes away on the way out of a failure, whose error must outlast the closing.
    ErrnoKeeper keeper;
    if (isOpen()) CloseHandle(m_handle);
}

FILE* File::toStream(bool appends) {
    constexpr DWORD kWrites = GENERIC_WRITE | GENERIC_ALL | FILE_WRITE_DATA | FILE_APPEND_DATA;
    constexpr int kMostStreams = 2048;  // that the C library can have; it begins with a quarter of them
    // Being static, it raises the limit once, before the first stream is made.
    static const int numStreams = _setmaxstdio(kMostStreams);
    static_cast<void>(numStreams);
    if (!isOpen()) return nullptr;
    int flags = _O_BINARY | _O_NOINHERIT | _O_RDONLY;
    const char* mode = "rb";
    if (m_access & kWrites) {
        flags |= _O_RDWR;
        mode = "r+b";
    }
    if (appends) {
        flags |= _O_APPEND;
        mode = "a+b";
    }
    const int descriptor = _open_osfhandle(reinterpret_cast<intptr_t>(m_handle), flags);
    if (descriptor >= 0) {
        // The descriptor owns the handle from here on. If the File kept it, it would be closed a
        // second time, even when _fdopen fails.
        m_handle = INVALID_HANDLE_VALUE;
        if (FILE* const stream = _fdopen(descriptor, mode)) return stream;
        _close(descriptor);
    }
    fail(ERROR_TOO_MANY_OPEN_FILES);
    return nullptr;
}

static DWORD attributesOf(const std::wstring& path) {
    // Callers ask this while they are still handling another error, as moveFile does.
    ErrnoKeeper keeper;
    return GetFileAttributesW(path.c_str());
}

static bool isDirectory(const std::wstring& path) {
    const DWORD attributes = attributesOf(path);
    // INVALID_FILE_ATTRIBUTES has every bit set, so a missing name would pass for a directory
    // without the first test.
    return attributes != INVALID_FILE_ATTRIBUTES && attributes & FILE_ATTRIBUTE_DIRECTORY;
}

FILE* openStream(const char* path, const char* mode, DWORD sharing) {
    const char kind = mode[0];
    DWORD access = FILE_APPEND_DATA | FILE_READ_ATTRIBUTES;  // so that the lines of two writers stay whole
    // Later tests overrule earlier ones. "a+" thereby loses the access that only appends, and its
    // writes reach the end through _O_APPEND in toStream.
    if (kind == 'r') access = GENERIC_READ;
    if (kind == 'w') access = GENERIC_WRITE;
    if (strchr(mode, '+')) access = GENERIC_READ | GENERIC_WRITE;
    const std::wstring name = systemPath(path);
    // A directory opens for reading, so that it can be asked for its times.
    File file(name, access, kind == 'r' ? OPEN_EXISTING : OPEN_ALWAYS,
              access == GENERIC_READ ? FILE_FLAG_BACKUP_SEMANTICS : FILE_ATTRIBUTE_NORMAL, sharing);
    if (!file.isOpen()) {
        // The system merely denies access to a directory here; EISDIR says why.
        if (access != GENERIC_READ && isDirectory(name)) errno = EISDIR;
        return nullptr;
    }
    // Emptied rather than made anew, which the system refuses for a hidden file.
    if (kind == 'w' && GetFileType(file.handle()) == FILE_TYPE_DISK && !check(SetEndOfFile(file.handle())))
        return nullptr;
    return file.toStream(kind == 'a');
}

// The handle still belongs to the stream and must not be closed by itself.
HANDLE handleOf(FILE* stream) { return reinterpret_cast<HANDLE>(_get_osfhandle(_fileno(stream))); }

// The high half is widened before the shift, since a DWORD can't be shifted by 32. A high of 1 and
// a low of 0 give 4294967296.
static uint64_t joined(DWORD high, DWORD low) { return static_cast<uint64_t>(high) << 32 | low; }

bool statusOf(HANDLE file, FileStatus& status) {
    constexpr unsigned int kDirectoryMode = 040755, kFileMode = 0100644, kReadOnlyMode = 0100444;
    status = FileStatus();
    // A pipe or console has no such information; that is a success with the default status.
    if (GetFileType(file) != FILE_TYPE_DISK) return true;
    BY_HANDLE_FILE_INFORMATION info;
    if (!check(GetFileInformationByHandle(file, &info))) return false;
    const bool isDir = info.dwFileAttributes & FILE_ATTRIBUTE_DIRECTORY;
    status.type = isDir ? FileStatus::kDirectory : FileStatus::kFile;
    if (isDir)
        status.mode = kDirectoryMode;
    else
        status.mode = info.dwFileAttributes & FILE_ATTRIBUTE_READONLY ? kReadOnlyMode : kFileMode;
    status.attributes = info.dwFileAttributes;
    status.size = joined(info.nFileSizeHigh, info.nFileSizeLow);
    status.modified = toSeconds(info.ftLastWriteTime);
    status.accessed = toSeconds(info.ftLastAccessTime);
    status.created = toSeconds(info.ftCreationTime);
    // Volume and number together tell whether two names lead to the same file.
    status.device = info.dwVolumeSerialNumber;
    status.number = joined(info.nFileIndexHigh, info.nFileIndexLow);
    return true;
}

bool isLink(DWORD attributes, DWORD reparseTag) {
    // Not every reparse point is a link: some only mark a file whose content is stored in another
    // way. A tag of 0, which is what an unanswered query leaves, counts as a link.
    return attributes & FILE_ATTRIBUTE_REPARSE_POINT && (reparseTag == 0 || IsReparseTagNameSurrogate(reparseTag));
}

bool statusOfName(const std::wstring& path, FileStatus& status) {
    // The flags let a directory be opened and a link be examined itself, not what it leads to.
    File file(path, FILE_READ_ATTRIBUTES, OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS | FILE_FLAG_OPEN_REPARSE_POINT);
    if (!file.isOpen() || !statusOf(file.handle(), status)) return false;
    const DWORD attributes = GetFileAttributesW(path.c_str());
    if (attributes == INVALID_FILE_ATTRIBUTES || !(attributes & FILE_ATTRIBUTE_REPARSE_POINT)) return true;
    FILE_ATTRIBUTE_TAG_INFO info{};
    GetFileInformationByHandleEx(file.handle(), FileAttributeTagInfo, &info, sizeof info);
    if (isLink(attributes, info.ReparseTag)) status.type = FileStatus::kLink;
    return true;
}

// Makes the change at least once and repeats it only while isHeld accepts the error, with pauses
// of 10 ms until 500 ms have gone by. isHeld must leave the error values alone, since the caller
// gets those of the last try.
template <typename Change, typename IsHeld>
static bool tryWhileHeld(const Change& change, const IsHeld& isHeld) {
    constexpr ULONGLONG kPatience = 500;
    constexpr DWORD kPause = 10;
    const ULONGLONG start = GetTickCount64();
    while (!check(change())) {
        if (!isHeld(GetLastError()) || GetTickCount64() - start >= kPatience) return false;
        Sleep(kPause);
    }
    return true;
}

bool removeName(const std::wstring& path, bool waits) {
    // DeleteFileW doesn't take directories. For a link to a directory this removes the link, not
    // what it leads to.
    if (isDirectory(path)) return check(RemoveDirectoryW(path.c_str()));
    return tryWhileHeld([&] { return DeleteFileW(path.c_str()); },
                        [&](DWORD error) { return waits && error == ERROR_SHARING_VIOLATION; });
}

bool moveFile(const std::wstring& from, const std::wstring& to, DWORD flags, bool waitsForTarget) {
    // A target that is open is denied, as are directories and what is read-only.
    const auto isTargetOpen = [&] {
        // A missing target has all bits set here, so it doesn't count as open and isn't waited
        // for.
        return !(attributesOf(to) & (FILE_ATTRIBUTE_DIRECTORY | FILE_ATTRIBUTE_READONLY));
    };
    return tryWhileHeld([&] { return MoveFileExW(from.c_str(), to.c_str(), flags); },
                        [&](DWORD error) {
                            return (error == ERROR_SHARING_VIOLATION ||
                                    (error == ERROR_ACCESS_DENIED && waitsForTarget && isTargetOpen())) &&
                                   !isDirectory(from);
                        });
}

bool setTimes(HANDLE file, long long accessed, long long modified, const long long* created) {
    // The order is that of SetFileTime: created, accessed, modified. Without created the first is
    // a mere filler, and null leaves the file's own time.
    const FILETIME times[] = {toFileTime(created ? *created : 0), toFileTime(accessed), toFileTime(modified)};
    return check(SetFileTime(file, created ? &times[0] : nullptr, &times[1], &times[2]));
}

// ---- Times ----

static constexpr long long kTicksPerSecond = 10000000, kSecondsFrom1601 = 11644473600;

long long toSeconds(const FILETIME& time) {
    // The division comes first and rounds down, so half a second before 1970 gives 11644473599 and
    // then -1.
    return static_cast<long long>(joined(time.dwHighDateTime, time.dwLowDateTime) / kTicksPerSecond) - kSecondsFrom1601;
}

// The bounds are applied before the sum and the product, so that neither can overflow. The
// earliest result is one second after the start of 1601, or 10000000 ticks; 0 seconds give
// 116444736000000000.
FILETIME toFileTime(long long seconds) {
    // To the system, 0 means "no time".
    const long long ticks =
        (std::clamp(seconds, 1 - kSecondsFrom1601, INT64_MAX / kTicksPerSecond - kSecondsFrom1601) + kSecondsFrom1601) *
        kTicksPerSecond;
    return {static_cast<DWORD>(ticks), static_cast<DWORD>(ticks >> 32)};
}

// ---- The library itself ----

void pinLibrary() {
    HMODULE library;
    // The function's own address tells the system which module is meant, and the pin keeps that
    // loaded until the process ends, whatever FreeLibrary is called for.
    GetModuleHandleExW(GET_MODULE_HANDLE_EX_FLAG_FROM_ADDRESS | GET_MODULE_HANDLE_EX_FLAG_PIN,
                       reinterpret_cast<LPCWSTR>(&pinLibrary), &library);
}

}  // namespace Win32

// To be made after the failure and before the next call that could change either value; both come
// back when it goes.
ErrnoKeeper::ErrnoKeeper() : m_lastError(GetLastError()), m_saved(errno) {}

ErrnoKeeper::~ErrnoKeeper() {
    errno = m_saved;
    SetLastError(m_lastError);
}
