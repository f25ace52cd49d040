#include <cerrno>
#include <memory>

#include "core/base/MemoryWatch.h"
#include "core/files/FileSys.h"
#include "core/files/ZelvaneHandle.h"
#include "core/log/ErrnoKeeper.h"
#include "core/log/LogBase.h"
#include "core/log/LogContextExitor.h"
#include "core/platform/FileStatus.h"
#include "core/platform/Psdk.h"
#include "core/platform/SystemFiles.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"

int FileSys::openErrorCode(int systemError, bool* refused) {
    // On Windows the last one says that another program holds the file open.
    if (refused) *refused = systemError == EACCES || systemError == EPERM || systemError == EBUSY;
    switch (systemError) {
        case EPERM:
            return kNotPermitted;
        case ENOENT:
            return kNotFound;
        case EEXIST:
            return kExists;
        case EISDIR:
            return kIsDirectory;
        case ELOOP:
            return kLinkLoop;
        case EMFILE:
            return kTooManyOpen;
        case ENAMETOOLONG:
            return kNameTooLong;
        case ENFILE:
            return kSystemTooManyOpen;
        case ENODEV:
            return kNoDevice;
        case ENOMEM:
            MemoryWatch::noteLoss();  // what the file holds will be missing
            return kNoMemory;
        case ENOSPC:
            return kNoSpace;
        case ENOTDIR:
            return kNotADirectory;
        case EOVERFLOW:
            return kTooLarge;
        case EROFS:
            return kReadOnlySystem;
        case ETXTBSY:
            return kInUse;
        default:
            return kOther;
    }
}

// Logs a failed open and answers null.
static ZelvaneHandle* openFailed(const XString& path, const char* mode, int& code, bool* refused, LogBase* log) {
    code = FileSys::openErrorCode(errno, refused);
    if (!log) return nullptr;
    if (code == FileSys::kNotFound) {
        if (!zv_is7bit(path.getUtf8())) {
            log->LogDataLong("systemAnsiCodePage", Psdk::getAnsiCodePage());
            log->LogDataLong("systemOemCodePage", Psdk::getOemCodePage());
        }
        log->LogDataQP("pathQP", path.getUtf8());
    }
    LogContextExitor context(*log, "fopen_failed");
    log->LogData("mode", mode);
    SystemFiles::logFailure("Failed to open file.", "path", path, *log);
    return nullptr;
}

// The handle comes first. An open may create a file or empty one, which must not happen when nobody can write it then.
template <class Open>
static ZelvaneHandle* newHandle(Open open) {
    ZelvaneHandle* const handle = ZelvaneHandle::createNewObject();
    if (!handle) errno = ENOMEM;
    if (FILE* const stream = handle ? open() : nullptr) {
        handle->takeFp(stream);
        handle->useLargeBuffer();
        return handle;
    }
    ErrnoKeeper keeper;
    delete handle;
    return nullptr;
}

ZelvaneHandle* FileSys::openFileLinux(const XString& path, const char* mode, int& code, LogBase* log, bool* refused) {
    ZelvaneHandle* const handle = newHandle([&] { return Psdk::zv_fopen(path.getUtf8(), mode); });
    return handle ? handle : openFailed(path, mode, code, refused, log);
}

static ZelvaneHandle* openOrCreate(const XString& path, bool mustBeNew, int mode, int& code, LogBase* log,
                                   bool* refused) {
    if (auto* handle = newHandle([&] { return SystemFiles::openOrCreate(path.getUtf8(), mustBeNew, mode); }))
        return handle;
    code = FileSys::openErrorCode(errno, refused);
    if (!log) return nullptr;
    LogContextExitor context(*log, "open_failed");
    SystemFiles::logFailure("Failed to open file.", "pathToOpen", path, *log);
    return nullptr;
}

ZelvaneHandle* FileSys::openFileLinuxRandomAccess(const XString& path, int& code, LogBase* log, bool* refused) {
    constexpr int kOwnerOnly = 0600;  // applications append secrets to files that they make in this way
    return openOrCreate(path, false, kOwnerOnly, code, log, refused);
}

ZelvaneHandle* FileSys::createExclusive(const XString& path, int& code, LogBase* log, int mode) {
    return openOrCreate(path, true, mode, code, log, nullptr);
}

// Linux opens a directory, too, and only reading fails: by then an upload has emptied the file that it was to replace.
static FILE* openToRead(const XString& path) {
    FILE* const stream = Psdk::zv_fopen(path.getUtf8(), "r");
    FileStatus status;
    if (!stream || !SystemFiles::statusOf(stream, status) || status.type != FileStatus::kDirectory) return stream;
    fclose(stream);
    errno = EISDIR;
    return nullptr;
}

ZelvaneHandle* FileSys::openForReadOnly(const XString& path, int& code, LogBase* log, bool* refused) {
    ZelvaneHandle* const handle = newHandle([&] { return openToRead(path); });
    return handle ? handle : openFailed(path, "r", code, refused, log);
}
ZelvaneHandle* FileSys::openForWriteOnly(const XString& path, int& code, LogBase* log, bool* refused) {
    return openFileLinux(path, "w", code, log, refused);
}
ZelvaneHandle* FileSys::openForAppend(const XString& path, int& code, LogBase* log, bool* refused) {
    return openFileLinux(path, "a+", code, log, refused);
}
ZelvaneHandle* FileSys::openForReadWrite(const XString& path, int& code, LogBase* log, bool* refused) {
    ZelvaneHandle* handle = openFileLinuxRandomAccess(path, code, log, refused);
    if (!handle && log) log->LogError("Failed to open file for read/write (random access)");
    return handle;
}
ZelvaneHandle* FileSys::openDirForRead(const XString& path, int& code, LogBase* log, bool* refused) {
    return openFileLinux(path, "r", code, log, refused);
}
ZelvaneHandle* FileSys::openDirForReadWrite(const XString& path, int& code, LogBase* log) {
    return openFileLinux(path, "r+", code, log);
}
ZelvaneHandle* FileSys::getReadOnlyFileOrDirHandle(const XString& path, LogBase* log) {
    int code;
    return openFileLinux(path, "r", code, log);
}

static bool moveInto(ZelvaneHandle& h, ZelvaneHandle* opened) {
    std::unique_ptr<ZelvaneHandle> owner(opened);
    if (!opened) return false;
    h.takeHandle(*opened);
    return true;
}

bool FileSys::OpenForRead3(ZelvaneHandle& h, const XString& path, int& code, LogBase* log, bool* refused) {
    return moveInto(h, openForReadOnly(path, code, log, refused));
}
bool FileSys::OpenForWrite3(ZelvaneHandle& h, const XString& path, int& code, LogBase* log, bool* refused) {
    return moveInto(h, openForWriteOnly(path, code, log, refused));
}
bool FileSys::openForContent(ZelvaneHandle& h, const XString& path, long long size, int& code, LogBase* log) {
    FileStatus old;
    const bool isInTheWay = Psdk::zv_stat(path.getUtf8(), &old) == 0 && old.type == FileStatus::kFile && old.size > 0;
    code = 0;
    if (!isInTheWay || !moveInto(h, openFileLinux(path, "r+", code, nullptr)))
        return code != kNoMemory && OpenForWrite3(h, path, code, log);
    if (h.resize(size, log)) return true;
    code = openErrorCode(errno, nullptr);
    h.closeHandle();
    return false;
}
bool FileSys::OpenForReadWrite3(ZelvaneHandle& h, const XString& path, int& code, LogBase* log, bool* refused) {
    return moveInto(h, openForReadWrite(path, code, log, refused));
}
bool FileSys::OpenForAppend3(ZelvaneHandle& h, const XString& path, int& code, LogBase* log, bool* refused) {
    return moveInto(h, openForAppend(path, code, log, refused));
}
bool FileSys::OpenDirForRead3(ZelvaneHandle& h, const XString& path, int& code, LogBase* log, bool* refused) {
    return moveInto(h, openDirForRead(path, code, log, refused));
}
