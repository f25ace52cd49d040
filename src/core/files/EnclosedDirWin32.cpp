/*
 * Carries out the file work below one top directory on Windows, with names given relative to it.
 * open sets m_top, on which the path of every name is built, so it has to succeed first; as long
 * as m_top is empty, names yield empty paths. A name is walked part by part, and each directory on
 * the way must be a real one, not a link, before the next part is added. New content is written
 * under a draft name, which replace or placeIfFree then turns into the final one and discard
 * removes.
 */
#include <cstring>

#include "core/files/_zvFilePath.h"
#include "core/files/DirAutoCreate.h"
#include "core/files/EnclosedDir.h"
#include "core/files/FileSys.h"
#include "core/files/WindowsNames.h"
#include "core/files/ZelvaneHandle.h"
#include "core/log/ErrnoKeeper.h"
#include "core/log/LogBase.h"
#include "core/platform/FileStatus.h"
#include "core/platform/Psdk.h"
#include "core/time/ZelvaneFileTime.h"
// The system's header comes last.
#include "core/platform/Win32.h"

using Win32::File;
using Win32::statusOfName;

// Backup semantics let the system open a directory at all; the other flag opens a link itself
// instead of what it leads to.
static constexpr DWORD kNameItself = FILE_FLAG_BACKUP_SEMANTICS | FILE_FLAG_OPEN_REPARSE_POINT;

EnclosedDir::~EnclosedDir() { finishDirTimes(); }

bool EnclosedDir::open(const char* dir, LogBase& log) {
    StringBuffer path(dir);
    path.trim2();
    // The comparison is by text, so another spelling of the same directory is opened anew. After a
    // failure to open, m_top is empty and the same path is tried again in full.
    if (m_top.getSize() > 0 && path.equals(m_path)) return true;
    // Has to come before m_path and m_top change, while they still describe the directory that is
    // being left.
    finishDirTimes();
    m_path.setString(path);
    m_top.clear();
    const std::wstring top = Win32::longForm(Win32::systemPath(path.getString()));
    // Access 0 asks for no right to the content, just whether the directory can be opened. The
    // separator is added only where it is missing: a drive's root already ends in one.
    const bool isThere =
        DirAutoCreate::ensureDirUtf8(path.getString(), log) &&
        File(top + (top.empty() || top.back() == L'\\' ? L"" : L"\\"), 0, OPEN_EXISTING, kNameItself).isOpen();
    return (isThere && Win32::appendUtf8(top, m_top)) || fail("Failed to open directory.", "", log);
}

// ---- The way to a name ----

// In the long form, in which the system reads no meaning into a part.
static bool appendPart(const char* part, size_t length, std::wstring& path, LogBase& log) {
    // The part isn't terminated at its end, hence the copy of exactly length bytes. An empty
    // result is refused as well, or the path would go on naming the directory itself.
    const std::wstring wide = Win32::toWide(std::string(part, length).c_str());
    if (wide.empty() || !isPlainWindowsName(part, length)) {
        log.LogError("Not a plain name of a file.");
        return Win32::fail(ERROR_INVALID_NAME);
    }
    // back() needs a path that isn't empty, which both callers check before they come here.
    if (path.back() != L'\\') path += L'\\';
    path += wide;
    return true;
}

static bool enterDirectory(const std::wstring& path, bool make, LogBase& log) {
    FileStatus status;
    if (!statusOfName(path, status)) {
        // Somebody else may create the directory between the question and the call, so "already
        // exists" counts as success. The status is then asked again, since what stands there may
        // be a file or a link.
        if (!make || !Win32::check(CreateDirectoryW(path.c_str(), nullptr) || GetLastError() == ERROR_ALREADY_EXISTS) ||
            !statusOfName(path, status))
            return false;
    }
    // This only explains the refusal; the next line makes it, because a link isn't of type
    // kDirectory.
    if (status.type == FileStatus::kLink) log.LogError("A link may lead out of the directory.");
    return status.type == FileStatus::kDirectory || Win32::fail(ERROR_DIRECTORY);
}

// The path of the directory that a name lies in; empty when the way there isn't sound.
static std::wstring dirOf(const StringBuffer& top, const char* name, bool make, LogBase& log) {
    std::wstring path = Win32::toWide(top.getString());
    const char* const last = _zvFilePath::finalPart(name);
    // For "a/./b//c.txt" the loop enters a and b, skips "." and the empty part, and stops at
    // c.txt. A leading separator is an empty part too, so "/a/x" still lies below the top. ".."
    // isn't skipped but goes to appendPart like a name.
    for (const char* next = name; !path.empty() && next < last; ++next) {
        const size_t n = strcspn(next, "/\\");
        const bool staysHere = n == 0 || (n == 1 && *next == '.');
        // Clearing the path ends the loop and is the sign of refusal for the callers.
        if (!staysHere && !(appendPart(next, n, path, log) && enterDirectory(path, make, log))) path.clear();
        next += n;
    }
    return path;
}

static std::wstring pathOf(const StringBuffer& top, const char* name, bool make, LogBase& log) {
    // The last part is only appended, not looked up: it may be missing or a link. Whoever opens
    // the result must therefore use FILE_FLAG_OPEN_REPARSE_POINT. A name that ends in a separator
    // has no last part and is refused.
    std::wstring path = dirOf(top, name, make, log);
    const char* const last = _zvFilePath::finalPart(name);
    return !path.empty() && appendPart(last, strlen(last), path, log) ? path : L"";
}

bool EnclosedDir::createDirOf(const char* name, LogBase& log) {
    return !dirOf(m_top, name, true, log).empty() || fail("Failed to create directory.", name, log);
}

bool EnclosedDir::createDir(const char* name, LogBase& log) {
    StringBuffer dir(name);
    // The separator at the end makes the whole name part of the way, so dirOf creates its last
    // part, too.
    dir.appendChar('/');
    return createDirOf(dir.getString(), log);
}

// ---- Files ----

static FILE* createNew(const std::wstring& path) {
    // CREATE_NEW fails when the name exists, so nothing that is already there gets opened or
    // emptied.
    return File(path, GENERIC_WRITE, CREATE_NEW, FILE_ATTRIBUTE_NORMAL | FILE_FLAG_OPEN_REPARSE_POINT).toStream();
}

bool EnclosedDir::isFileName(const char* last) { return isPlainWindowsName(last, strlen(last)); }

bool EnclosedDir::isFile(const char* name, LogBase& log) const {
    FileStatus status;
    // The status is that of the name itself, so a link to a file doesn't count as a file. With
    // make off, a question leaves no directories behind.
    return statusOfName(pathOf(m_top, name, false, log), status) && status.type == FileStatus::kFile;
}

bool EnclosedDir::isReadOnly(const char* name, LogBase& log) const {
    FileStatus status;
    return statusOfName(pathOf(m_top, name, false, log), status) && status.type == FileStatus::kFile &&
           (status.attributes & FILE_ATTRIBUTE_READONLY);
}

bool EnclosedDir::createLink(const char* name, const char* file, LogBase& log) {
    const std::wstring first = pathOf(m_top, file, false, log);
    FileStatus is, was;
    if (!statusOfName(first, is) || is.type != FileStatus::kFile) return false;
    const std::wstring second = pathOf(m_top, name, true, log);
    if (second.empty()) return fail("Failed to create link.", name, log);
    // Both names already lead to the same file, so there is nothing to link.
    if (statusOfName(second, was) && is.isSameFileAs(was)) return true;
    // A hard link can't be created over an existing name. It gets a draft name first, and replace
    // then moves it to the final one.
    StringBuffer draft;
    drawDraftName(name, draft);
    if (CreateHardLinkW(pathOf(m_top, draft.getString(), false, log).c_str(), first.c_str(), nullptr)) {
        if (replace(draft.getString(), name, log)) return true;
        discard(draft.getString(), log);
        return false;
    }
    // Where no hard link can be had, the name gets a copy of the content instead.
    ZelvaneHandle from;
    from.takeFp(File(first, GENERIC_READ, OPEN_EXISTING, FILE_FLAG_OPEN_REPARSE_POINT).toStream());
    return copyFile(from, name, log);
}

void EnclosedDir::setRights(const char*, unsigned int, LogBase&) {}
void EnclosedDir::setDirRights(const char*, unsigned int, LogBase&) {}

bool EnclosedDir::setFileTime(const char* name, const ZelvaneFileTime& time, LogBase& log) {
    // The right to write attributes is enough for times, and kNameItself lets directories be
    // opened for this as well.
    const File file(pathOf(m_top, name, true, log), FILE_WRITE_ATTRIBUTES, OPEN_EXISTING, kNameItself);
    if (file.isOpen() && Win32::setTimes(file.handle(), time.toUnixTime64(), time.toUnixTime64(), nullptr)) return true;
    log.LogLastErrorOS();
    log.LogError("Failed to set file times.");  // the file is whole all the same, so that is no cause of a failure
    log.LogData("name", name);
    return false;
}

bool EnclosedDir::getStatus(const char* name, FileStatus& status, LogBase& log) const {
    return statusOfName(pathOf(m_top, name, false, log), status);
}

// ---- Drafts ----

bool EnclosedDir::createUnnamed(const char*, ZelvaneHandle&, LogBase&) { return false; }

EnclosedDir::Creation EnclosedDir::createIfFree(const char* name, ZelvaneHandle& file, LogBase& log) {
    const std::wstring path = pathOf(m_top, name, true, log);
    if (path.empty()) return kFailed;
    file.takeFp(createNew(path));
    if (file.isHandleOpen()) return kCreated;
    // Read at once, since statusOfName makes system calls that may change the last error.
    const bool isDenied = GetLastError() == ERROR_ACCESS_DENIED;  // also the answer for a directory of that name
    ErrnoKeeper keeper;
    FileStatus status;
    return statusOfName(path, status) ? kNameTaken : isDenied ? kDenied : kFailed;
}

// Either path is empty when its name was refused, and then nothing is moved. With flags 0 an
// existing target makes the move fail.
static bool rename(const std::wstring& from, const std::wstring& to, DWORD flags, bool waitsForTarget = true) {
    return !from.empty() && !to.empty() && Win32::moveFile(from, to, flags, waitsForTarget);
}

// Who reads the old file and would let it be deleted reads it to its end: so do we an archive with a file of its name.
static bool replaceOpen(const std::wstring& draft, const std::wstring& path) {
    const std::wstring old = draft + L".tmp";
    // With a draft "x" the old file steps aside to "x.tmp". Its readers keep their handles, which
    // follow the file and not its name.
    if (!MoveFileExW(path.c_str(), old.c_str(), 0)) return false;
    if (rename(draft, path, 0)) {
        if (DeleteFileW(old.c_str())) return true;
        // The new file must leave the name before the old one can have it back, because neither
        // move replaces anything.
        rename(path, draft, 0);  // somebody has mapped the old one
    }
    rename(old, path, 0);
    return false;
}

// Gives a file that can't be replaced, since others read it, the draft's content. What they write or lock stays.
static bool overwrite(const std::wstring& draft, const std::wstring& path, const StringBuffer& source, LogBase& log) {
    ZelvaneHandle from, to;
    // Not sharing writes makes this fail while somebody has the file open for writing. Sharing
    // deletion is what lets replaceOpen rename the file while this handle is open.
    File old(path, GENERIC_WRITE, OPEN_EXISTING, FILE_FLAG_OPEN_REPARSE_POINT, FILE_SHARE_READ | FILE_SHARE_DELETE);
    BY_HANDLE_FILE_INFORMATION info;
    if (!old.isOpen() || !Win32::check(GetFileInformationByHandle(old.handle(), &info))) return false;
    // Its other names may lie outside the directory.
    if (info.nNumberOfLinks > 1 || info.dwFileAttributes & FILE_ATTRIBUTE_REPARSE_POINT)
        return Win32::fail(ERROR_ACCESS_DENIED);
    if (replaceOpen(draft, path)) return true;
    // When the target is also the source that is being read, writing into it would destroy what is
    // still to be read. Renaming it, as tried above, doesn't.
    FileStatus here, read;
    if (statusOfName(path, here) && Psdk::zv_stat(source.getString(), &read) == 0 && here.isSameFileAs(read))
        return Win32::fail(ERROR_ACCESS_DENIED);
    // Locks the whole range merely to learn whether others hold a lock in it. Met halfway through
    // the copy, such a lock would leave the file half written.
    if (!Win32::check(LockFile(old.handle(), 0, 0, MAXDWORD, MAXLONG))) return false;
    UnlockFile(old.handle(), 0, 0, MAXDWORD, MAXLONG);
    to.takeFp(old.toStream());
    from.takeFp(File(draft, GENERIC_READ, OPEN_EXISTING, FILE_FLAG_OPEN_REPARSE_POINT).toStream());
    const long long size = from.fileSize64(&log);
    // Resizing drops the rest of a longer old file: 10 bytes over 100 leave 10. Closing belongs to
    // the test, since buffered data may fail to be written only then.
    const bool isWhole = from.isHandleOpen() && to.isHandleOpen() && to.resize(size, &log) &&
                         FileSys::copyFileData(from, to, size, false, nullptr, &log) && to.closeHandle();
    from.closeHandle();
    // The draft goes only when its content has arrived in full. Whether its removal works doesn't
    // change the result.
    return isWhole && (Win32::removeName(draft), true);
}

bool EnclosedDir::replace(const char* draft, const char* name, LogBase& log) {
    constexpr int kMostAwaited = 4;  // or a folder of such files would take minutes
    const std::wstring from = pathOf(m_top, draft, false, log), to = pathOf(m_top, name, false, log);
    // The system removes a directory only when it is empty, so one with content stays and the move
    // below fails on it.
    if (m_replacesEmptyDirs && !to.empty()) RemoveDirectoryW(to.c_str());
    if (!FileSys::checkWhole(&log)) return fail("Failed to replace file.", name, log);
    // m_numInUse goes up with each denied move: the first four files are waited for, from the
    // fifth on a move no longer waits.
    if (rename(from, to, MOVEFILE_REPLACE_EXISTING, m_numInUse < kMostAwaited)) return true;
    if (GetLastError() == ERROR_ACCESS_DENIED) {
        ++m_numInUse;
        if (overwrite(from, to, m_source, log)) return true;
    }
    return fail("Failed to replace file.", name, log);
}

EnclosedDir::Placing EnclosedDir::placeIfFree(const char* draft, const char* name, LogBase& log) {
    const std::wstring to = pathOf(m_top, name, false, log);
    if (!FileSys::checkWhole(&log)) return kNotPlaced;
    // The move itself is the test whether the name is free, so nobody can take the name between a
    // question and the move. The status below only sorts out the reason of a failure, and a taken
    // name isn't logged as an error.
    if (rename(pathOf(m_top, draft, false, log), to, 0)) return kPlaced;
    FileStatus status;
    if (statusOfName(to, status)) return kTaken;
    fail("Failed to name file.", name, log);
    return kNotPlaced;
}

void EnclosedDir::discard(const char* draft, LogBase& log) { Win32::removeName(pathOf(m_top, draft, false, log)); }
