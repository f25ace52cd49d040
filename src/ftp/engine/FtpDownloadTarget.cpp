/*
 * Prepares the place for a download's bytes: a buffer gets room in advance, a file is resumed or
 * begun. For a file, resumeAt must come before open, which goes by the offset that it has left.
 */
#include "ftp/engine/FtpDownloadTarget.h"

#include <algorithm>
#include <new>

#include "core/buffers/DataBuffer.h"
#include "core/files/FileSys.h"
#include "core/files/StandIn.h"
#include "core/log/LogBase.h"
#include "core/platform/SystemFiles.h"
#include "objects/files/LocalPaths.h"

_zvOutput* FtpOutputTarget::open(int64_t expectedSize, LogBase& log) {
    constexpr int64_t kMostOnTrust = 64 * 1024 * 1024, kSpare = 128;
    if (!m_reserveIn || expectedSize <= 0) return &m_output;
    // The size is only the server's word, so an announced 1 GB reserves no more than 64 MB and the
    // spare bytes. The limit also keeps the cast below from cutting the number.
    const int64_t room = std::min(expectedSize, kMostOnTrust) + kSpare;
    if (m_reserveIn->ensureBuffer(static_cast<unsigned int>(room))) return &m_output;
    log.LogError("Unable to allocate memory to receive FTP file download");
    log.LogDataInt64("numBytesRequired", room);
    return nullptr;
}

bool FtpFileTarget::hasPlace(LogBase& log) const {
    bool failed = false;
    if (!mayHoldFile(m_path, log)) return false;
    if (FileSys::fileExistsX(m_path, failed, nullptr)) return true;
    if (StandIn::hasPlaceBeside(m_path)) return true;
    SystemFiles::logFailure("The local file can't be created.", "localFilePath", m_path, log);
    return false;
}

int64_t FtpFileTarget::resumeAt(LogBase& log) {
    m_offset = m_file.resume(PartOutput::versionOf(size, modified).getString(), log);
    if (m_offset > 0) log.LogInfo("Resuming transfer to local file");
    return m_offset > 0 ? m_offset : -1;
}

_zvOutput* FtpFileTarget::open(int64_t expectedSize, LogBase& log) {
    // After a successful resumeAt, m_file is already in use, and begin is skipped so that the
    // earlier bytes stay.
    const bool isOpen = m_offset > 0 || m_file.begin(PartOutput::versionOf(expectedSize, modified), log);
    return isOpen ? &m_file : nullptr;
}
