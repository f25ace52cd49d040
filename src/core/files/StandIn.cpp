#include "core/files/StandIn.h"

#include <cerrno>
#include <memory>

#include "core/base/MemoryWatch.h"
#include "core/files/_zvFilePath.h"
#include "core/files/FileSys.h"
#include "core/files/ZelvaneHandle.h"
#include "core/log/ErrnoKeeper.h"
#include "core/log/LogBase.h"
#include "core/log/LogNull.h"
#include "core/platform/FileStatus.h"
#include "core/platform/Portable.h"
#include "core/platform/Psdk.h"
#include "core/platform/SystemFiles.h"

static constexpr int kOwnerOnly = 0600;

void StandIn::appendWithRoom(const XString& path, unsigned int longest, StringBuffer& out) {
    constexpr unsigned char kContinues = 0x80, kMask = 0xC0;
    out.append(path.getUtf8());
    const auto start = static_cast<unsigned int>(_zvFilePath::finalPart(path.getUtf8()) - path.getUtf8());
    if (out.getSize() - start <= longest) return;
    unsigned int end = start + longest;
    while (end > start && (static_cast<unsigned char>(out.charAt(end)) & kMask) == kContinues) --end;
    out.rollback(end);
}

// "name_X7Q2.tmp"
static void appendNameBeside(const XString& path, StringBuffer& out) {
    constexpr unsigned int kMostKept = 120;
    StandIn::appendWithRoom(path, kMostKept, out);
    out.appendChar('_');
    FileSys::AppendRandomStr(out);
    out.append(".tmp");
}

ZelvaneHandle* StandIn::createBeside(const XString& path, int mode, XString& created, LogBase* log) {
    constexpr int kMaxTaken = 201;
    ZelvaneHandle* file = nullptr;
    int code = FileSys::kExists;
    for (int taken = 0; !file && code == FileSys::kExists && taken < kMaxTaken; ++taken) {
        StringBuffer name;
        appendNameBeside(path, name);
        if (name.isIncomplete() || !created.takeFromUtf8Sb(name)) {
            errno = ENOMEM;
            break;
        }
        file = FileSys::createExclusive(created, code, log, mode);
    }
    if (!file) created.clear();
    return file;
}

static bool fail(const char* message, const XString& path, LogBase* log) {
    if (log) SystemFiles::logFailure(message, "path", path, *log);
    return false;
}

StandIn::~StandIn() { discard(); }

void StandIn::discard() {
    ErrnoKeeper keeper;
    if (!m_beside.isEmpty())
        SystemFiles::remove(m_beside.getUtf8());
    else if (m_isNew)
        SystemFiles::remove(m_target.getUtf8());
    m_beside.clear();
    m_isNew = false;
}

bool StandIn::followLinks(XString& path) {
    constexpr int kMostLinks = 40;
    LogNull quiet;
    XString at, next;
    at.copyFromX(path);
    for (int i = 0; i < kMostLinks && FileSys::filePathType(at, true, quiet) == FileSys::kSymbolicLink; ++i) {
        if (at.beginsWithUtf8("/proc/", false) || at.beginsWithUtf8("/dev/fd/", false)) return false;
        if (!FileSys::symlinkTarget(at, next, quiet)) return true;
        _zvFilePath::RemoveFilenamePart(at);
        if (_zvFilePath::IsAbsolutePath(next.getUtf8())) at.clear();
        at.appendX(next);
    }
    path.copyFromX(at);
    return true;
}

bool StandIn::isReplaced(const XString& path) {
    FileStatus status;
    XString behind;
    behind.copyFromX(path);
    return Psdk::zv_stat(path.getUtf8(), &status) == 0 && status.type == FileStatus::kFile && followLinks(behind);
}

bool StandIn::emptiesInput(const char* input, const char* output) {
    if (!FileSys::isSameFile(input, output)) return false;
    XString behind(output);
    return !followLinks(behind) || !hasPlaceBeside(behind);
}

bool StandIn::hasPlaceBeside(const XString& path) {
    XString created;
    const DraftRemover remover(created);
    return std::unique_ptr<ZelvaneHandle>(createBeside(path, kOwnerOnly, created, nullptr)) != nullptr;
}

static bool isReadOnly(const XString& path) {
    constexpr unsigned int kAnybodyWrites = 0222;
    ErrnoKeeper keeper;  // it says why the file hasn't opened
    FileStatus old;
    return Psdk::zv_stat(path.getUtf8(), &old) == 0 && !(old.mode & kAnybodyWrites);
}

bool StandIn::mayReplace(const XString& path, Kind kind, LogBase* log) {
    constexpr int kMostTries = 10, kPause = 50;
    int code;
    bool refused = false;
    std::unique_ptr<ZelvaneHandle> file(FileSys::openFileLinux(path, "a", code, nullptr, &refused));
    // Virus scanners and backups hold a file for a moment.
    for (int i = 0; kIsWindows && i < kMostTries && !file && errno == EBUSY && kind != kNewFile; ++i) {
        Psdk::sleepMs(kPause);
        file.reset(FileSys::openFileLinux(path, "a", code, nullptr, &refused));
    }
    ErrnoKeeper keeper;
    // On Windows a file that is marked read-only may open for appending all the same.
    const bool isProtected = (file ? kIsWindows : refused) && isReadOnly(path);
    if ((file || kind == kNewFile) && !isProtected) return true;
    if (!file) return fail("The old file may not be written.", path, log);
    if (log) log->LogDataX("path", path);
    return log ? failWith(*log, "The old file is marked read-only.") : false;
}

static bool statusItself(const XString& path, FileStatus& status) {
    StringBuffer found;
    int codePage;
    return Psdk::zv_lstat(path.getUtf8(), &status, found, codePage) == 0;
}

// False when the target is to be written itself.
bool StandIn::findPlace(FileStatus& old) {
    bool exists = statusItself(m_target, old);
    if (exists && old.type == FileStatus::kLink) {
        XString behind;
        behind.copyFromX(m_target);
        if (!followLinks(behind)) return false;
        exists = statusItself(behind, old);
        ErrnoKeeper keeper;
        if (m_kind != kNewFile || !exists) m_target.copyFromX(behind);
    }
    m_isNew = !exists && errno == ENOENT;
    return m_isNew || (exists && old.type == FileStatus::kFile);
}

int StandIn::rightsOfNew() const {
    return m_isNew && (m_kind == kSameFile || m_kind == kSuccessor) ? m_rights : kOwnerOnly;
}

bool StandIn::createWhole(const char* target, const void* data, unsigned int n) {
    FileStatus old;
    const bool isCreated = m_target.setFromUtf8(target) && findPlace(old) && m_isNew && !MemoryWatch::hasLost() &&
                           SystemFiles::createWhole(m_target.getUtf8(), rightsOfNew(), data, n);
    m_isNew = false;
    return isCreated;
}

// A directory that takes no new files is no lack of room: then the file itself may still be written.
static bool lacksRoom(int systemError) {
    bool refused = false;
    switch (FileSys::openErrorCode(systemError, &refused)) {
        case FileSys::kNoSpace:
        case FileSys::kNoMemory:
        case FileSys::kTooManyOpen:
        case FileSys::kSystemTooManyOpen:
        case FileSys::kExists:
            return true;
        case FileSys::kOther:  // a quota
            return !refused;
        default:
            return false;
    }
}

bool StandIn::begin(const char* target, LogBase* log, ZelvaneHandle* beside) {
    FileStatus old;
    if (!m_target.setFromUtf8(target)) return false;
    if (!findPlace(old)) return true;
    if (!m_isNew && !mayReplace(m_target, m_kind, log)) return false;

    const std::unique_ptr<ZelvaneHandle> created(createBeside(m_target, rightsOfNew(), m_beside, nullptr));
    if (!created) return !lacksRoom(errno) || fail("Failed to create a file beside its place.", m_target, log);
    if (beside) beside->takeHandle(*created);
    return true;
}

bool StandIn::openItself(ZelvaneHandle& file, long long size, LogBase* log) const {
    int code;
    if (m_kind != kNewFile && !(m_kind == kSecret && m_isNew))
        return FileSys::openForContent(file, m_target, size, code, log);
    if (!FileSys::OpenForReadWrite3(file, m_target, code, log)) return false;
    file.truncate(0, nullptr);  // which a device can't
    return true;
}

bool StandIn::beginOpen(const char* target, ZelvaneHandle& file, LogBase* log, long long size) {
    // To open the target itself may empty it.
    return begin(target, log, &file) &&
           (file.isHandleOpen() || (FileSys::checkWhole(log) && openItself(file, size, log)));
}

bool StandIn::finish(LogBase* log) {
    if (!FileSys::checkWhole(log)) return false;
    m_isNew = false;
    if (!m_beside.isEmpty() && !putInPlace(m_beside, m_target, m_kind, log)) return false;
    m_beside.clear();
    return true;
}

bool StandIn::putInPlace(const XString& beside, const XString& target, Kind kind, LogBase* log) {
    constexpr unsigned int kRights = 0777, kGroup = 070, kEverybody = 07;
    const char *const from = beside.getUtf8(), *const to = target.getUtf8();
    FileStatus old;
    bool isAlike = Psdk::zv_stat(to, &old) != 0 || SystemFiles::imitate(to, from);
    if (!isAlike && (kind == kNewFile || kind == kSuccessor)) {
        unsigned int rights = old.mode & kRights;
        if (!SystemFiles::takeGroup(to, from)) rights &= ~kGroup | (rights & kEverybody) << 3;
        FileSys::setPerm(from, rights, nullptr);
        isAlike = true;  // but for what is left out
    }
    if (isAlike && SystemFiles::rename(from, to)) return true;
    if (kIsWindows && !isAlike) mayReplace(target, kind, nullptr);  // waits for others who hold it
    if (linuxCopyFile(from, to) != 0) return fail("Failed to put the file in its place.", target, log);
    SystemFiles::remove(from);
    return true;
}

DraftRemover::~DraftRemover() {
    ErrnoKeeper keeper;
    if (!m_path.isEmpty()) FileSys::deleteFileX(m_path, nullptr);
}
