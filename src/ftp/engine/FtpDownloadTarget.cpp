#include "ftp/engine/FtpDownloadTarget.h"

#include <algorithm>
#include <new>

#include "core/buffers/DataBuffer.h"
#include "core/files/FileSys.h"
#include "core/log/LogNull.h"
#include "core/streams/ArrivingOutput.h"
#include "objects/files/LocalPaths.h"

_zvOutput* FtpOutputTarget::open(int64_t expectedSize, LogBase& log) {
    constexpr int64_t kMostOnTrust = 64 * 1024 * 1024, kSpare = 128;
    if (!m_reserveIn || expectedSize <= 0) return &m_output;
    const int64_t room = std::min(expectedSize, kMostOnTrust) + kSpare;
    if (m_reserveIn->ensureBuffer(static_cast<unsigned int>(room))) return &m_output;
    log.LogError("Unable to allocate memory to receive FTP file download");
    log.LogDataInt64("numBytesRequired", room);
    return nullptr;
}

int64_t FtpFileTarget::resumeAt(LogBase& log) {
    if (!FileSys::fileExistsUtf8(m_path.getUtf8(), nullptr, nullptr)) return -1;
    log.LogInfo("Resuming transfer to local file");
    const int64_t size = FileSys::fileSizeX_64(m_path, &log, m_resumes);
    if (!m_resumes) log.LogError("Failed to get files size for restart position.");
    return m_resumes ? size : -1;
}

_zvOutput* FtpFileTarget::open(int64_t, LogBase& log) {
    if (!mayHoldFile(m_path, log)) return nullptr;
    delete m_file;
    m_arriving = m_resumes ? nullptr : new (std::nothrow) ArrivingOutput(m_path.getUtf8());
    return m_file = m_resumes ? OutputFile::openForAppendUtf8(m_path.getUtf8(), log) : m_arriving;
}

bool FtpFileTarget::close(bool complete, LogBase& log) {
    complete = complete && (!m_arriving || m_arriving->begin(log));
    if (m_file->closeHandle(&log) && complete) return true;
    if (m_arriving && !m_arriving->isBegun()) return false;
    LogNull quiet;
    bool measured = false;
    if (FileSys::filePathType(m_path, true, quiet) == FileSys::kRegularFile &&
        FileSys::fileSizeX_64(m_path, nullptr, measured) == 0 && measured)
        FileSys::deleteFileX(m_path, nullptr);
    return false;
}
