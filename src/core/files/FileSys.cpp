#include "core/files/FileSys.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <memory>
#include <new>

#include "core/base/MemoryWatch.h"
#include "core/files/StandIn.h"
#include "core/files/ZelvaneHandle.h"
#include "core/log/ErrnoKeeper.h"
#include "core/log/LogBase.h"
#include "core/log/LogContextExitor.h"
#include "core/platform/FileStatus.h"
#include "core/platform/Portable.h"
#include "core/platform/Psdk.h"
#include "core/platform/SystemFiles.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"
#include "core/time/ZelvaneFileTime.h"

// Also when it is a link that leads nowhere.
static bool hasEntry(const char* path) {
    FileStatus status;
    StringBuffer found;
    int codePage;
    // lstat looks at the entry itself and not at what it leads to.
    return Psdk::zv_lstat(path, &status, found, codePage) == 0;
}

// What the system calls get: '/' is the only separator. But a name on Linux can have a '\\' of its own, and then it is
// that file which is meant.
// Only a path that changes needs memory, which a file that is to be removed may lack.
static const char* toSystemPath(const XString& path, StringBuffer& changed) {
    const char* const asItIs = path.getUtf8();
    // The result points either into path or into changed, so both must outlive its use. On Windows
    // "dir\a.txt" becomes "dir/a.txt"; elsewhere that happens only if no entry has the name with
    // the backslash.
    if (!strchr(asItIs, '\\') || (!kIsWindows && hasEntry(asItIs))) return asItIs;
    changed.setString(asItIs);
    std::replace(changed.pCharAt(0), changed.pCharAt(changed.getSize()), '\\', '/');
    return changed.getString();
}

void SystemFiles::logFailure(const char* error, const char* pathName, const XString& path, LogBase& log) {
    if (log.isDiscarding()) return;
    StringBuffer cause(error), reason;
    // The text of the error is fetched before anything is logged, since logging may itself make
    // system calls that change it.
    reason.appendLastOsErrorText();
    log.LogLastErrorOS();
    log.LogError(error);
    log.LogDataX(pathName, path);
    // The cause would show the path in plain text, so a secure path gets none.
    if (path.getSecureX()) return;
    // The full stop goes, because the sentence continues: "Failed to create directory." becomes
    // "Failed to create directory: ", then the path and the reason.
    if (cause.lastChar() == '.') cause.shorten(1);
    if (path.isEmpty()) {
        cause.append(": the path is empty.");
    } else {
        cause.append3(": ", path.getUtf8(), ": ");
        cause.append(reason);
    }
    log.LogDataSb("cause", cause);
}

// One failure with its path; always false.
static bool fail(LogBase* log, const char* message, const char* name, const char* path) {
    if (log) SystemFiles::logFailure(message, name, XString(path), *log);
    return false;
}

// ---- Questions ----

bool FileSys::fileExistsX(const XString& path, bool& unableToCheck, LogBase* log) {
    unableToCheck = false;
    if (path.isEmpty()) return false;
    const bool verbose = log && log->m_verboseLogging;
    FileStatus st;
    if (Psdk::zv_stat(path.getUtf8(), &st) == 0) return true;
    // Only this error proves that nothing is there. After any other one, such as a directory that
    // may not be searched, opening the file is the second attempt.
    if (errno == ENOENT) {
        if (verbose) log->LogError("File not found using utf-8 filepath");
        return false;
    }
    if (FILE* stream = Psdk::zv_fopen(path.getUtf8(), "r")) {
        fclose(stream);
        return true;
    }
    // From here on false means "unknown" and not "missing", so callers have to look at both
    // values.
    unableToCheck = true;
    if (verbose) log->LogError("Unable to open the file for read-only");
    return false;
}

bool FileSys::fileExistsUtf8(const char* path, LogBase* log, bool* unableToCheck) {
    bool unable = false;
    bool exists = fileExistsX(XString(path), unable, log);
    if (unable && log) {
        log->LogData("checkFileExists", path);
        log->LogDataBool("unableToCheck", true);
    }
    if (unableToCheck) *unableToCheck = unable;
    return exists;
}

bool FileSys::IsExistingDirectory(const XString& path, bool& failed, LogBase*) {
    FileStatus st;
    // failed is also set when nothing is there, so it doesn't tell a missing path from one that
    // can't be examined.
    failed = Psdk::zv_stat(path.getUtf8(), &st) != 0;
    return !failed && st.type == FileStatus::kDirectory;
}

long long FileSys::fileSizeUtf8_64(const char* path, LogBase* log, bool& ok) {
    FileStatus st;
    ok = Psdk::zv_stat(path, &st) == 0;
    // fail gives false, which becomes a size of 0. An empty file has that size too, so only ok
    // tells them apart.
    return ok ? st.size : fail(log, "Failed to get the size of the file.", "statPath", path);
}

long long FileSys::fileSizeX_64(const XString& path, LogBase* log, bool& ok) {
    return fileSizeUtf8_64(path.getUtf8(), log, ok);
}
unsigned int FileSys::fileSizeUtf8_32(const char* path, bool& ok) {
    // Keeps the lower 32 bits: a file of 4,294,967,301 bytes is reported as 5.
    return static_cast<unsigned int>(fileSizeUtf8_64(path, nullptr, ok));
}
unsigned int FileSys::fileSizeX_32(const XString& path, bool& ok) { return fileSizeUtf8_32(path.getUtf8(), ok); }

int FileSys::filePathType(const XString& path, bool noFollow, LogBase& log) {
    FileStatus st;
    StringBuffer foundPath;
    int foundCodePage;
    const char* name = path.getUtf8();
    // With noFollow a link is described itself; otherwise what it leads to is.
    if ((noFollow ? Psdk::zv_lstat(name, &st, foundPath, foundCodePage) : Psdk::zv_stat(name, &st)) != 0) {
        log.LogLastErrorOS();
        bool unable = false;
        // The status failed, yet the file exists or can't be checked: that is kUnknown. kMissing
        // is left for the case in which both attempts agree.
        return fileExistsX(path, unable, &log) || unable ? kUnknown : kMissing;
    }
    if (st.type == FileStatus::kFile) return kRegularFile;
    if (st.type == FileStatus::kDirectory) return kDirectory;
    return st.type == FileStatus::kLink ? kSymbolicLink : kSpecial;
}

int FileSys::getUnixPerms(const XString& path, bool& ok) {
    FileStatus st;
    ok = Psdk::zv_stat(path.getUtf8(), &st) == 0;
    // 0644 is the answer when there is no status, so it alone doesn't show that the file exists.
    return ok ? static_cast<int>(st.mode) : 0644;
}

void FileSys::getCurrentDir(XString& out) {
    StringBuffer dir;
    SystemFiles::appendCurrentDirectory(dir);
    out.setFromUtf8(dir.getString());
}

bool FileSys::checkOpenForRead(const XString& path, LogBase* log) {
    ZelvaneHandle handle;
    int code;
    return OpenForRead3(handle, path, code, log);
}

bool FileSys::isSameFile(const char* path1, const char* path2) {
    FileStatus a, b;
    // Compares the files and not the paths, so two hard links to one file are the same. If either
    // can't be examined, the answer is false.
    return Psdk::zv_stat(path1, &a) == 0 && Psdk::zv_stat(path2, &b) == 0 && a.isSameFileAs(b);
}

using ReadTime = bool (ZelvaneHandle::*)(ZelvaneFileTime&, LogBase*) const;

// The getters for the three times differ only in the method of the handle they ask, which comes in
// as read. The handle belongs to this function and is released on return.
static bool timeOf(const XString& path, ReadTime read, ZelvaneFileTime& out, LogBase* log) {
    std::unique_ptr<ZelvaneHandle> handle(FileSys::getReadOnlyFileOrDirHandle(path, log));
    return handle && (*handle.*read)(out, log);
}

bool FileSys::GetFileLastModTimeGmt(const XString& path, ZelvaneFileTime& out, LogBase* log) {
    return timeOf(path, &ZelvaneHandle::getFileLastModTime, out, log);
}
bool FileSys::GetFileCreateTimeGmt(const XString& path, ZelvaneFileTime& out, LogBase* log) {
    return timeOf(path, &ZelvaneHandle::getFileCreateTime, out, log);
}
bool FileSys::GetFileLastAccessGmt(const XString& path, ZelvaneFileTime& out, LogBase* log) {
    return timeOf(path, &ZelvaneHandle::getFileLastAccess, out, log);
}
unsigned int FileSys::fileLastModUnix32(const XString& path, LogBase* log) {
    ZelvaneFileTime modified;
    // 0 stands for a time that couldn't be read.
    return GetFileLastModTimeGmt(path, modified, log) ? modified.toUnixTime32() : 0;
}

// ---- Changes ----

bool FileSys::deleteFileX(const XString& path, LogBase* log) {
    StringBuffer changed;
    return SystemFiles::remove(toSystemPath(path, changed)) ||
           fail(log, "Failed to remove file", "filepath", path.getUtf8());
}

bool FileSys::deleteFileUtf8(const char* path, LogBase* log) { return deleteFileX(XString(path), log); }

bool FileSys::checkWhole(LogBase* log) {
    // Once memory has run out for something that belongs into a file, the file may lack a piece.
    // Moves ask this first, so that such a file doesn't take the place of a good one.
    if (!MemoryWatch::hasLost()) return true;
    if (log) log->LogError("There was not enough memory for all that belongs into the file.");
    return false;
}

// The reason may lie at either path. Always false.
static bool logFailure(const char* error, const XString& from, const XString& to, LogBase& log) {
    StringBuffer cause(error), reason;
    // Fetched first, for the logging below may change the last error.
    reason.appendLastOsErrorText();
    log.LogError(error);
    log.LogLastErrorOS();
    log.LogDataX("fromPath", from);
    log.LogDataX("toPath", to);
    // One secure path is enough to leave out the cause, as it would name both.
    if (from.getSecureX() || to.getSecureX()) return false;
    if (from.isEmpty() || to.isEmpty()) {
        cause.append(": one of the paths is empty.");
    } else {
        cause.append3(": ", from.getUtf8(), " to ");
        cause.append3(to.getUtf8(), ": ", reason.getString());
    }
    log.LogDataSb("cause", cause);
    return false;
}

bool FileSys::moveFileX(const XString& from, const XString& to, LogBase* log) {
    if (!checkWhole(log)) return false;
    StringBuffer changedFrom, changedTo;
    const char *const source = toSystemPath(from, changedFrom), *const target = toSystemPath(to, changedTo);
    // Equal paths need no move, and whether the file exists isn't asked. Two empty paths are equal
    // as well, but they go on to the system call and its error.
    if (*source && !strcmp(source, target)) return true;
    if (SystemFiles::rename(source, target)) return true;
    if (log) {
        logFailure("Failed to rename file", from, to, *log);
        XString dir;
        getCurrentDir(dir);
        log->LogDataX("currentWorkingDirectory", dir);
    }
    return false;
}

bool FileSys::moveFileUtf8(const char* from, const char* to, LogBase* log) {
    return moveFileX(XString(from), XString(to), log);
}

// Opens the target only when something has been read: a directory can be opened, too.
static bool copyInto(ZelvaneHandle& source, const char* to, ZelvaneHandle& target) {
    constexpr unsigned int kBlock = 65536, kLargePiece = 1 << 30;
    std::unique_ptr<char[]> block(new (std::nothrow) char[kBlock]);
    if (!block || !source.isHandleOpen()) return false;
    const long long size = source.fileSize64(nullptr);
    long long copied = 0;
    // One block is read and written by hand, then the system copies as much as it can in pieces of
    // up to 1 GiB. Once it copies nothing more, the loop reads again, and only a read can report
    // the end. Of 100,000 bytes the first block takes 65,536 and the system can take the other
    // 34,464; the last read then finds the end.
    for (bool eof = false; !eof;) {
        unsigned int got = 0;
        if (!source.readBytesToBuf32(block.get(), kBlock, got, eof, nullptr)) return false;
        int code;
        // An empty source gets here with 0 bytes read, so its empty copy is created all the same.
        if (!target.isHandleOpen() && !FileSys::openForContent(target, XString(to), size, code, nullptr)) return false;
        if (!target.writeFile64(block.get(), got, nullptr, nullptr)) return false;
        copied += got;
        while (!eof && (got = target.copyWithinSystem(source, kLargePiece)) > 0) copied += got;
    }
    // If the source has shrunk since its size was taken, the target is cut to what was really
    // copied.
    return target.flushHandle(nullptr) && (copied >= size || target.truncate(copied, nullptr));
}

// A new copy has the source's rights, and nobody else reads a secret one meanwhile; but its owner may write it.
static bool copyOver(const char* from, const char* to) {
    constexpr unsigned int kRights = 0777, kOwnerWrites = 0200;
    ZelvaneHandle source, target;
    FileStatus status;
    FILE* const stream = Psdk::zv_fopen(from, "r");
    source.takeFp(stream);
    if (!stream || !SystemFiles::statusOf(stream, status)) return false;
    // A source with 0444 gives a copy with 0644, since the owner's right to write is added. Bits
    // outside 0777 are dropped.
    StandIn place(StandIn::kSameFile, static_cast<int>((status.mode & kRights) | kOwnerWrites));
    // The order matters: the content must be complete and the target closed without an error
    // before finish is called. A failure at any step skips the rest.
    return place.begin(to, nullptr, &target) && copyInto(source, place.path().getUtf8(), target) &&
           target.closeHandle() && place.finish(nullptr);
}

bool FileSys::copyFileX(const XString& from, const XString& to, bool failIfExists, LogBase* log) {
    StringBuffer changedFrom, changedTo;
    const char *const source = toSystemPath(from, changedFrom), *const target = toSystemPath(to, changedTo);
    const bool taken = failIfExists && fileExistsUtf8(target, nullptr, nullptr);
    // A file copied onto itself counts as done and isn't touched.
    if (!taken && (isSameFile(source, target) || copyOver(source, target))) return true;
    if (log) {
        if (!taken) return logFailure("Failed to copy file", from, to, *log);
        log->LogError("File copy failed, target file already exists.");
        log->LogDataX("fromPath", from);
        log->LogDataX("toPath", to);
    }
    return false;
}

int linuxCopyFile(const char* from, const char* to) {
    if (!from || !to) return -1;
    // Unlike in copyFileX, a copy onto itself is an error here, told as in the C library by -1 and
    // errno.
    if (FileSys::isSameFile(from, to)) {
        errno = EINVAL;
        return -1;
    }
    // Has to be asked before the copy, which creates the entry.
    const bool isNew = !hasEntry(to);
    ZelvaneHandle source, target;
    source.takeFp(Psdk::zv_fopen(from, "r"));
    const bool isComplete = copyInto(source, to, target), isBegun = target.isHandleOpen();
    if (isComplete && target.closeHandle()) return 0;
    // Closing and removing may set errno anew, but the caller needs the one of the failed copy.
    ErrnoKeeper keeper;
    target.closeHandle();
    // Only a file that this call has created is removed. One that was there before stays, even
    // though its content may already be partly overwritten.
    if (isBegun && isNew) SystemFiles::remove(to);
    return -1;
}

int zv_utime(const char* path, unsigned int t) { return Psdk::zv_utimes(path, t, t); }

bool FileSys::createDir(const XString& path, LogBase* log) {
    StringBuffer changed;
    const char* const name = toSystemPath(path, changed);
    if (SystemFiles::makeDirectory(name)) return true;
    // A directory that is already there is as good as a new one; a file of that name remains a
    // failure. The check makes a system call of its own, hence the keeper: the log below is to
    // report the error of the creation.
    if (errno == EEXIST) {
        ErrnoKeeper keeper;
        if (bool missing; IsExistingDirectory(XString(name), missing, nullptr)) return true;
    }
    if (log) {
        LogContextExitor context(*log, "createDirLinux");
        SystemFiles::logFailure("Failed to create directory.", "path", path, *log);
    }
    return false;
}

bool FileSys::deleteDir(const XString& path, LogBase* log) {
    StringBuffer changed;
    return SystemFiles::removeDirectory(toSystemPath(path, changed)) ||
           fail(log, "Failed to remove directory.", "path", path.getUtf8());
}

bool FileSys::setCurrentDir(const XString& path) {
    StringBuffer changed;
    // The current directory belongs to the whole process, so relative paths in all its threads
    // change their meaning.
    return SystemFiles::setCurrentDirectory(toSystemPath(path, changed));
}

bool FileSys::setPerm(const char* path, unsigned int mode, LogBase* log) {
    return Psdk::zv_chmod(path, mode) == 0 || fail(log, "Failed to chmod", "filepath", path);
}

bool FileSys::setFileTimeGmt(const XString& path, const ZelvaneFileTime& t, LogBase* log) {
    // The one time is used for access and modification; no creation time is passed.
    if (Psdk::zv_utimes(path.getUtf8(), t.toUnixTime64(), t.toUnixTime64()) == 0) return true;
    if (log) {
        LogContextExitor context(*log, "setFileTimeGmt");
        SystemFiles::logFailure("Failed to set file times.", "path", path, *log);
    }
    return false;
}

bool FileSys::setFileTimeGmt_3(const XString& path, const ZelvaneFileTime& create, const ZelvaneFileTime& access,
                               const ZelvaneFileTime& modified, LogBase* log) {
    const long long created = create.toUnixTime64();
    // The creation time goes in by pointer because it is optional: setFileTimeGmt calls the same
    // function without it.
    if (Psdk::zv_utimes(path.getUtf8(), access.toUnixTime64(), modified.toUnixTime64(), &created) == 0) return true;
    if (log) {
        LogContextExitor context(*log, "setFileTimeGmt_3");
        SystemFiles::logFailure("Failed to set file times.", "path", path, *log);
    }
    return false;
}

bool FileSys::symlinkCreate(const XString& target, const XString& linkPath, LogBase& log) {
    if (log.m_verboseLogging) {
        log.LogDataX("targetPath", target);
        log.LogDataX("linkPath", linkPath);
    }
    // Both paths go on unchanged, so a backslash in the target isn't turned into a slash here.
    return Psdk::zv_symlink(target.getUtf8(), linkPath.getUtf8(), log) ||
           fail(&log, "Failed to create the link.", "linkPath", linkPath.getUtf8());
}

bool FileSys::symlinkTarget(const XString& linkPath, XString& out, LogBase& log) {
    return Psdk::zv_readlink(linkPath.getUtf8(), out, log);
}
