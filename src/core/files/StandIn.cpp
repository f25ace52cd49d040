#include "core/files/StandIn.h"

#include <cerrno>

#include "core/files/FileSys.h"
#include "core/files/ZelvaneHandle.h"
#include "core/log/ErrnoKeeper.h"
#include "core/log/LogBase.h"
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
    m_beside.clear();
}

bool StandIn::begin(const char* target, LogBase* log) {
    constexpr int kOwnerOnly = 0600;
    if (!m_target.setFromUtf8(target)) return false;
    FileStatus old;
    if (Psdk::zv_stat(m_target.getUtf8(), &old) != 0 || old.type != FileStatus::kFile) return true;

    const ZelvaneHandle* const created = createBeside(m_target, kOwnerOnly, m_beside, nullptr);
    if (!created) {
        bool refused = false;
        const int code = FileSys::openErrorCode(errno, &refused);
        const bool lacksRoom = code == FileSys::kNoSpace || (code == FileSys::kOther && !refused);  // or a quota
        return !lacksRoom || fail("Failed to create a file beside the old one.", m_target, log);
    }
    delete created;
    if (m_kind == kSameFile && !SystemFiles::imitate(m_target.getUtf8(), m_beside.getUtf8())) discard();
    return true;
}

bool StandIn::finish(LogBase* log) {
    if (m_beside.isEmpty()) return true;
    if (SystemFiles::rename(m_beside.getUtf8(), m_target.getUtf8())) {
        m_beside.clear();
        return true;
    }
    // A file that is mounted by itself can be written, but not replaced.
    return (m_kind == kSameFile && linuxCopyFile(m_beside.getUtf8(), m_target.getUtf8()) == 0) ||
           fail("Failed to replace the old file.", m_target, log);
}
