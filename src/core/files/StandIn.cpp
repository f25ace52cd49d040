#include "core/files/StandIn.h"

#include <cerrno>
#include <memory>

#include "core/files/_zvFilePath.h"
#include "core/files/FileSys.h"
#include "core/files/ZelvaneHandle.h"
#include "core/log/ErrnoKeeper.h"
#include "core/log/LogBase.h"
#include "core/log/LogNull.h"
#include "core/platform/FileStatus.h"
#include "core/platform/Psdk.h"
#include "core/platform/SystemFiles.h"

ZelvaneHandle* StandIn::createBeside(const XString& path, int mode, XString& created, LogBase* log) {
    constexpr int kMaxTaken = 201;
    ZelvaneHandle* file = nullptr;
    int code = FileSys::kExists;
    for (int taken = 0; !file && code == FileSys::kExists && taken < kMaxTaken; ++taken) {
        StringBuffer name(path.getUtf8());
        name.appendChar('_');
        FileSys::AppendRandomStr(name);
        name.append(".tmp");
        if (!created.takeFromUtf8Sb(name)) break;
        file = FileSys::createExclusive(created, code, log, mode);
    }
    if (!file) created.clear();
    return file;
}

static bool fail(const char* message, const XString& path, LogBase* log) {
    if (!log) return false;
    log->LogLastErrorOS();
    log->LogError(message);
    log->LogDataX("path", path);
    return false;
}

StandIn::~StandIn() { discard(); }

void StandIn::discard() {
    ErrnoKeeper keeper;
    if (!m_beside.isEmpty()) SystemFiles::remove(m_beside.getUtf8());
    if (m_isNew) SystemFiles::remove(m_target.getUtf8());
    m_beside.clear();
    m_isNew = false;
}

bool StandIn::followLinks(XString& path) {
    constexpr int kMostLinks = 40;
    LogNull quiet;
    XString at, next;
    at.copyFromX(path);
    for (int i = 0; i < kMostLinks && FileSys::filePathType(at, true, quiet) == FileSys::kSymbolicLink; ++i) {
        if (at.beginsWithUtf8("/proc/", false)) return false;
        if (!FileSys::symlinkTarget(at, next, quiet)) return true;
        _zvFilePath::RemoveFilenamePart(at);
        if (_zvFilePath::IsAbsolutePath(next.getUtf8())) at.clear();
        at.appendX(next);
    }
    path.copyFromX(at);
    return true;
}

bool StandIn::mayReplace(const XString& path, Kind kind, LogBase* log) {
    constexpr unsigned int kAnybodyWrites = 0222;
    int code;
    bool refused = false;
    FileStatus old;
    const std::unique_ptr<ZelvaneHandle> file(FileSys::openFileLinux(path, "a", code, nullptr, &refused));
    if (file) return true;
    ErrnoKeeper keeper;
    const bool isProtected = refused && Psdk::zv_stat(path.getUtf8(), &old) == 0 && !(old.mode & kAnybodyWrites);
    return (kind == kNewFile && !isProtected) || fail("The old file may not be written.", path, log);
}

bool StandIn::begin(const char* target, LogBase* log) {
    constexpr int kOwnerOnly = 0600;
    constexpr unsigned int kRights = 0777;
    if (!m_target.setFromUtf8(target)) return false;
    XString behind;
    behind.copyFromX(m_target);
    if (!followLinks(behind)) return true;
    if (m_kind != kNewFile) m_target.copyFromX(behind);
    FileStatus old;
    if (Psdk::zv_stat(m_target.getUtf8(), &old) != 0) {
        LogNull quiet;
        m_isNew = FileSys::filePathType(m_target, true, quiet) == FileSys::kMissing;
        return true;
    }
    if (old.type != FileStatus::kFile) return true;
    if (!mayReplace(m_target, m_kind, log)) return false;

    const ZelvaneHandle* const created = createBeside(m_target, kOwnerOnly, m_beside, nullptr);
    if (!created) {
        bool refused = false;
        const int code = FileSys::openErrorCode(errno, &refused);
        const bool lacksRoom = code == FileSys::kNoSpace || (code == FileSys::kOther && !refused);  // or a quota
        return !lacksRoom || fail("Failed to create a file beside the old one.", m_target, log);
    }
    delete created;
    if (m_kind == kNewFile || SystemFiles::imitate(m_target.getUtf8(), m_beside.getUtf8())) return true;
    m_copiesBack = m_kind == kSameFile;
    if (!m_copiesBack) FileSys::setPerm(m_beside.getUtf8(), old.mode & kRights, nullptr);
    return true;
}

bool StandIn::finish(LogBase* log) {
    m_isNew = false;
    if (m_beside.isEmpty()) return true;
    if (!m_copiesBack && SystemFiles::rename(m_beside.getUtf8(), m_target.getUtf8())) {
        m_beside.clear();
        return true;
    }
    // A file that is mounted by itself can be written, too, but not replaced.
    return (m_kind != kNewFile && linuxCopyFile(m_beside.getUtf8(), m_target.getUtf8()) == 0) ||
           fail("Failed to replace the old file.", m_target, log);
}
