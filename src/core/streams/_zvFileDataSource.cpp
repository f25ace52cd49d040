#include "core/streams/_zvFileDataSource.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>

#include "core/base/CritSecExitor.h"
#include "core/buffers/DataBuffer.h"
#include "core/files/FileSys.h"
#include "core/log/LogBase.h"
#include "core/log/LogNull.h"
#include "core/streams/_zvOutput.h"
#include "core/strings/CStrings.h"
#include "core/strings/XString.h"

_zvFileDataSource::~_zvFileDataSource() = default;

bool _zvFileDataSource::openDataSourceFile(const XString& path, LogBase& log) {
    CritSecExitor lock(this);
    closeFileDataSource();
    m_openError = 0;
    m_openRefused = false;
    if (!FileSys::OpenForRead3(m_handle, path, m_openError, &log, &m_openRefused)) {
        log.LogError("Failed to open file data source.");
        return false;
    }
    m_path.setString(path.getUtf8());
    return true;
}

bool _zvFileDataSource::openDataSourceFileUtf8(const char* path, LogBase& log) {
    return openDataSourceFile(XString(path), log);
}

void _zvFileDataSource::closeFileDataSource() {
    CritSecExitor lock(this);
    m_path.clear();
    m_handle.closeHandle();
    m_eof = false;
}

long long _zvFileDataSource::getFileSize64(LogBase* log) {
    CritSecExitor lock(this);
    return m_handle.fileSize64(log);
}

bool _zvFileDataSource::getUnixModePerms(unsigned int& mode, LogBase&) {
    CritSecExitor lock(this);
    return m_handle.getUnixMode(mode) || !m_handle.isHandleOpen();
}

bool _zvFileDataSource::getLastModSysTime(ZelvaneSysTime& out, LogBase* log) {
    CritSecExitor lock(this);
    return m_handle.getFileLastModSysTime(out, log);
}

bool _zvFileDataSource::getFileTime(ZelvaneFileTime& create, ZelvaneFileTime& access, ZelvaneFileTime& modify) {
    CritSecExitor lock(this);
    return m_handle.getFileTime(create, access, modify);
}

bool _zvFileDataSource::_readSource(char* buf, unsigned int max, unsigned int& got, bool& eof, _zvIoParams&,
                                    unsigned int, LogBase& log) {
    CritSecExitor lock(this);
    got = 0;
    eof = false;
    if (!buf || max == 0 || !m_handle.isHandleOpen()) return false;
    bool ok = m_handle.readBytesToBuf32(buf, max, got, eof, &log);
    m_eof = eof || !ok;
    return ok;
}

bool _zvFileDataSource::_readSourceDb(DataBuffer& out, bool& eof, _zvIoParams& params, unsigned int maxBytes,
                                      unsigned int waitMs, LogBase& log) {
    constexpr unsigned int kMost = 65536;
    CritSecExitor lock(this);
    eof = false;
    if (!m_handle.isHandleOpen()) return false;
    unsigned int wanted = std::clamp(maxBytes, 1u, kMost);
    auto* room = reinterpret_cast<char*>(out.getAppendPtr(wanted));
    unsigned int got = 0;
    if (!room || !_readSource(room, wanted, got, eof, params, waitMs, log)) {
        m_eof = true;
        return false;
    }
    out.addToSize(got);
    return true;
}

bool _zvFileDataSource::_fseekAbsolute64(long long pos, LogBase& log) {
    CritSecExitor lock(this);
    if (!m_handle.setFilePointerAbsolute(pos, &log)) return false;
    m_eof = false;
    return true;
}

bool _zvFileDataSource::_fseekRelative64(long long delta, LogBase& log) {
    CritSecExitor lock(this);
    if (!m_handle.isHandleOpen()) {
        log.LogError("Cannot fseek relative, file already closed.");
        return false;
    }
    if (!m_handle.setFilePointerRelative(delta, &log, false)) {
        log.LogError("Failed to seek to relative offset in file");
        return false;
    }
    m_eof = false;
    return true;
}

void _zvFileDataSource::_rewindDataSource() {
    LogNull discard;
    _fseekAbsolute64(0, discard);
}

bool _zvFileDataSource::_discard64(long long n, _zvIoParams&, LogBase& log) { return _fseekRelative64(n, log); }

bool _zvFileDataSource::_copyFile(_zvOutput& out, unsigned int max, unsigned int& got, _zvIoParams& params,
                                  LogBase& log) {
    CritSecExitor lock(this);
    return out.copyFromFile(m_handle, max, got, params, log);
}

bool _zvFileDataSource::_scanForLong(unsigned int value, LogBase& log) {
    constexpr unsigned int kBlock = 65536, kValueBytes = 4, kOverlap = kValueBytes - 1;
    CritSecExitor lock(this);
    if (!m_handle.isHandleOpen()) return false;
    std::unique_ptr<char[]> block(new (std::nothrow) char[kBlock]);
    if (!block) return false;
    char wanted[kValueBytes];
    zvWriteLittleEndian32(true, value, wanted);

    for (unsigned int held = 0;;) {
        unsigned int got = 0;
        bool eof = false;
        if (!m_handle.readBytesToBuf32(block.get() + held, kBlock - held, got, eof, &log) || got == 0) return false;
        held += got;
        if (held < kValueBytes) return false;
        if (auto* at = static_cast<char*>(memmem(block.get(), held, wanted, kValueBytes))) {
            long long behind = block.get() + held - (at + kValueBytes);
            return _fseekRelative64(-behind, log);
        }
        // The value may straddle two blocks.
        memmove(block.get(), block.get() + held - kOverlap, kOverlap);
        held = kOverlap;
    }
}
