/*
 * Does the file work with the Win32 API: systemPath makes wide names of paths, and handleOf finds
 * the handle beneath a stream. The helpers in Win32 set errno beside the system's last error, and
 * clean-up after a failure runs under an ErrnoKeeper so that both survive it. Before an open
 * file's size or times change, settle() brings the stream's buffer and the handle's position into
 * line.
 */
#include <fcntl.h>
#include <io.h>

#include "core/log/ErrnoKeeper.h"
#include "core/platform/SystemFiles.h"
#include "core/strings/StringBuffer.h"
// The system's header comes last.
#include "core/platform/Win32.h"

using namespace Win32;

// ---- By path ----

// A new file has the rights that its directory hands down.
FILE* SystemFiles::openOrCreate(const char* path, bool mustBeNew, int) {
    // CREATE_NEW refuses an existing name, and OPEN_ALWAYS opens an existing file with its
    // content. The reparse flag keeps a link from being followed.
    const DWORD flags = FILE_ATTRIBUTE_NORMAL | (mustBeNew ? FILE_FLAG_OPEN_REPARSE_POINT : 0);
    // Kept outside the block, whose end closes a handle that no stream has taken over; the file
    // can't simply be removed while it is open.
    bool isOpen;
    {
        File file(systemPath(path), GENERIC_READ | GENERIC_WRITE, mustBeNew ? CREATE_NEW : OPEN_ALWAYS, flags);
        isOpen = file.isOpen();
        if (FILE* const stream = file.toStream()) return stream;
    }
    ErrnoKeeper keeper;
    // CREATE_NEW succeeded but no stream came of it, so the file is this call's own.
    if (mustBeNew && isOpen) remove(path);
    return nullptr;
}

bool SystemFiles::createWhole(const char*, int, const void*, unsigned int) { return false; }

bool SystemFiles::remove(const char* path, bool waits) { return removeName(systemPath(path), waits); }

bool SystemFiles::removeReadOnly(const char* path) {
    const std::wstring name = systemPath(path);
    // Read-only alone is 1 and leaves 0, for which FILE_ATTRIBUTE_NORMAL has to stand; read-only
    // and hidden, 3, leave 2. When old equals plain, the mark wasn't what kept the file, and
    // nothing is tried.
    const DWORD old = GetFileAttributesW(name.c_str()), plain = old & ~FILE_ATTRIBUTE_READONLY;
    if (old == INVALID_FILE_ATTRIBUTES || old == plain ||
        !SetFileAttributesW(name.c_str(), plain ? plain : FILE_ATTRIBUTE_NORMAL))
        return false;
    if (removeName(name)) return true;
    // The file stays, so it gets its mark back, and the caller sees why the removal failed.
    ErrnoKeeper keeper;
    SetFileAttributesW(name.c_str(), old);
    return false;
}

// A complete copy beside the target takes its place in one step, and only then does the source go.
static bool moveAcross(const std::wstring& from, const std::wstring& to) {
    // Thread and clock make the name differ from other drafts, as in \\?\C:\a.txt.1234-567890. The
    // long form is needed because the ending may push a plain path over the limit.
    const std::wstring beside =
        longForm(to) + L'.' + std::to_wstring(GetCurrentThreadId()) + L'-' + std::to_wstring(GetTickCount());
    // TRUE makes the copy fail if the name is taken, so that no other file is overwritten.
    if (!check(CopyFileW(from.c_str(), beside.c_str(), TRUE))) return false;
    if (moveFile(beside, to, MOVEFILE_REPLACE_EXISTING)) return removeName(from);
    ErrnoKeeper keeper;
    removeName(beside);
    return false;
}

bool SystemFiles::rename(const char* from, const char* to) {
    const std::wstring source = systemPath(from), target = systemPath(to);
    // Without MOVEFILE_COPY_ALLOWED the system refuses to move a file to another volume, and
    // moveAcross takes over. The last error is still that of the move, since check() sets it
    // again.
    return moveFile(source, target, MOVEFILE_REPLACE_EXISTING) ||
           (GetLastError() == ERROR_NOT_SAME_DEVICE && moveAcross(source, target));
}

bool SystemFiles::imitate(const char* old, const char* successor) {
    // Only the access list is carried over, so a file with any attribute beyond these, such as
    // hidden or read-only, can't be imitated.
    constexpr DWORD kPlain = FILE_ATTRIBUTE_NORMAL | FILE_ATTRIBUTE_ARCHIVE | FILE_ATTRIBUTE_NOT_CONTENT_INDEXED;
    constexpr SECURITY_INFORMATION kRights = DACL_SECURITY_INFORMATION;
    // Sharing nothing, this open fails while somebody else is using the file, and also when it may
    // not be written or deleted.
    const File file(systemPath(old), GENERIC_READ | GENERIC_WRITE | DELETE, OPEN_EXISTING, FILE_FLAG_OPEN_REPARSE_POINT,
                    0);
    BY_HANDLE_FILE_INFORMATION info;
    if (!file.isOpen() || !GetFileInformationByHandle(file.handle(), &info)) return false;
    if (info.nNumberOfLinks > 1 || (info.dwFileAttributes & ~kPlain)) return false;
    DWORD size = 0;
    // With no room given, this call only tells the size; the next one fills the string.
    GetKernelObjectSecurity(file.handle(), kRights, nullptr, 0, &size);
    std::string rights(size, 0);
    return size > 0 && GetKernelObjectSecurity(file.handle(), kRights, rights.data(), size, &size) &&
           SetFileSecurityW(systemPath(successor).c_str(), kRights, rights.data());
}

bool SystemFiles::belongsToOther(const char*) { return false; }
bool SystemFiles::takeGroup(const char*, const char*) { return true; }  // rights name their owners there

bool SystemFiles::setAttributes(const char* path, unsigned int attributes) {
    // Other bits are dropped. FILE_ATTRIBUTE_NORMAL is one of them: given alone it becomes 0, and
    // the choice below puts it back.
    attributes &= FILE_ATTRIBUTE_READONLY | FILE_ATTRIBUTE_HIDDEN | FILE_ATTRIBUTE_SYSTEM | FILE_ATTRIBUTE_ARCHIVE;
    return check(SetFileAttributesW(systemPath(path).c_str(), attributes ? attributes : FILE_ATTRIBUTE_NORMAL));
}

bool SystemFiles::makeDirectory(const char* path) {
    const std::wstring name = systemPath(path);
    if (CreateDirectoryW(name.c_str(), nullptr)) return true;
    // Of a drive's root the system says that it is forbidden.
    const DWORD error = GetLastError();
    // Anything that has the name, a file too, makes this EEXIST. The first error was saved because
    // asking for the attributes may replace it.
    return fail(GetFileAttributesW(name.c_str()) != INVALID_FILE_ATTRIBUTES ? ERROR_ALREADY_EXISTS : error);
}

bool SystemFiles::removeDirectory(const char* path) { return check(RemoveDirectoryW(systemPath(path).c_str())); }

bool SystemFiles::setCurrentDirectory(const char* path) {
    return check(SetCurrentDirectoryW(systemPath(path).c_str()));
}

bool SystemFiles::appendCurrentDirectory(StringBuffer& out) {
    return appendPath(textFrom([](wchar_t* to, DWORD room) { return GetCurrentDirectoryW(room, to); }), out);
}

void SystemFiles::appendTemporaryDirectory(StringBuffer& out) {
    std::wstring path = textFrom([](wchar_t* to, DWORD room) { return GetTempPathW(room, to); });
    if (path.size() > sizeof "C:" && path.back() == L'\\') path.pop_back();
    appendPath(path, out);
}

bool SystemFiles::appendLongForm(const char* path, StringBuffer& out) {
    return appendUtf8(longForm(systemPath(path)), out);
}

// ---- Open files ----

bool SystemFiles::statusOf(FILE* stream, FileStatus& status) { return Win32::statusOf(handleOf(stream), status); }

bool SystemFiles::readAt(FILE* stream, long long position, void* to, unsigned int n) {
    const HANDLE file = handleOf(stream);
    LARGE_INTEGER before;
    // ReadFile moves the file's pointer even when it is given a position, so the old place is
    // noted here and restored below, after a failed read as well.
    if (!check(SetFilePointerEx(file, {}, &before, FILE_CURRENT))) return false;
    OVERLAPPED at{};
    // The position goes in two halves: 0x140000000 becomes 0x40000000 here and 1 in OffsetHigh.
    at.Offset = static_cast<DWORD>(position);
    at.OffsetHigh = static_cast<DWORD>(position >> 32);
    DWORD got = 0;
    const bool isWhole = check(ReadFile(file, to, n, &got, &at)) && got == n;
    return check(SetFilePointerEx(file, before, nullptr, FILE_BEGIN)) && isWhole;
}

long long SystemFiles::copyWithin(FILE*, FILE*, unsigned int) { return -1; }

// Writes what is buffered and forgets what was read ahead. A flush would lose the place of a stream that was read.
static bool settle(FILE* stream) {
    // This is the place as the program sees it, with the buffer counted in; the seek puts the
    // handle there too.
    const long long position = _ftelli64(stream);
    return position >= 0 && fflush(stream) == 0 && _fseeki64(stream, position, SEEK_SET) == 0;
}

// Of a byte that no file has, since nobody else could read or write a locked one.
bool SystemFiles::lock(FILE* stream) {
    OVERLAPPED at{};
    at.OffsetHigh = 0x7FFFFFFF;
    // It fails at once instead of waiting. Any failure but a lock held by another, as where locks
    // aren't supported, passes as success.
    return LockFileEx(handleOf(stream), LOCKFILE_EXCLUSIVE_LOCK | LOCKFILE_FAIL_IMMEDIATELY, 0, 1, 0, &at) ||
           GetLastError() != ERROR_LOCK_VIOLATION;
}

// What the stream still buffers isn't covered.
bool SystemFiles::sync(FILE* stream) { return _commit(_fileno(stream)) == 0; }

bool SystemFiles::truncate(FILE* stream, long long size) {
    FILE_END_OF_FILE_INFO end;
    end.EndOfFile.QuadPart = size;
    // The new end is given as a size, so the file's pointer needn't be moved there first.
    return settle(stream) && check(SetFileInformationByHandle(handleOf(stream), FileEndOfFileInfo, &end, sizeof end));
}

// What others have locked could be cut off, but not written.
bool SystemFiles::resize(FILE* stream, long long size) {
    const HANDLE file = handleOf(stream);
    const DWORD low = static_cast<DWORD>(size), high = static_cast<DWORD>(size >> 32);
    // The lock is only a probe of the bytes from 0 to size. When somebody holds a part of them,
    // check(FALSE) turns the last error into EBUSY, and the file is left alone.
    if (size > 0 && !LockFile(file, 0, 0, low, high) && GetLastError() == ERROR_LOCK_VIOLATION) return check(FALSE);
    UnlockFile(file, 0, 0, low, high);
    return truncate(stream, size);
}

bool SystemFiles::setTimes(FILE* stream, long long accessed, long long modified, long long created) {
    return settle(stream) && Win32::setTimes(handleOf(stream), accessed, modified, &created);
}

// ---- Standard input ----

unsigned int SystemFiles::readStandardInput(void* to, unsigned int n) {
    DWORD got = 0;
    // When the writer of a pipe has closed it, ReadFile fails; that is an end like any other and
    // gives 0.
    return ReadFile(GetStdHandle(STD_INPUT_HANDLE), to, n, &got, nullptr) ? got : 0;
}

// The descriptor stays in use, or the next file that is opened would take its place.
void SystemFiles::closeStandardInput() {
    const int nothing = _open("NUL", _O_RDONLY | _O_NOINHERIT);
    if (nothing < 0) return;
    _dup2(nothing, 0);
    // If descriptor 0 was free, _open may have returned 0 itself, which must stay open.
    if (nothing != 0) _close(nothing);
    // The system keeps its own record of standard input, which readStandardInput uses. It must
    // follow, since _dup2 has closed the handle it named.
    SetStdHandle(STD_INPUT_HANDLE, reinterpret_cast<HANDLE>(_get_osfhandle(0)));
}
