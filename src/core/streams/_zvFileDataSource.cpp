#include "core/streams/_zvFileDataSource.h"

#include <algorithm>

#include "core/base/CritSecExitor.h"
#include "core/buffers/DataBuffer.h"
#include "core/files/FileSys.h"
#include "core/log/LogBase.h"
#include "core/log/LogNull.h"
#include "core/streams/_zvOutput.h"
#include "core/strings/XString.h"

_zvFileDataSource::~_zvFileDataSource() = default;

bool _zvFileDataSource::openDataSourceFile(const XString& path, LogBase& log) {
    CritSecExitor lock(this);
    closeFileDataSource();
    m_openError = 0;
    m_openRefused = false;
    if (!FileSys::OpenForRead3(m_handle, path, m_openError, &log, &m_openRefused))
        return failWith(log, "Failed to open file data source.");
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

bool _zvFileDataSource::getUnixModePerms(unsigned int& mode) {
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

bool _zvFileDataSource::readRest(DataBuffer& out, LogBase& log) {
    CritSecExitor lock(this);
    m_eof = true;
    return FileSys::readToEnd(m_handle, out, log);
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
    if (!m_handle.isHandleOpen()) return failWith(log, "Cannot fseek relative, file already closed.");
    if (!m_handle.setFilePointerRelative(delta, &log, false))
        return failWith(log, "Failed to seek to relative offset in file");
    m_eof = false;
    return true;
}

void _zvFileDataSource::_rewindDataSource() {
    LogNull discard;
    _fseekAbsolute64(0, discard);
}

bool _zvFileDataSource::_discard64(long long n, _zvIoParams&, LogBase& log) { return _fseekRelative64(n, log); }

unsigned int _zvFileDataSource::_copyFile(_zvOutput& out, unsigned int max) {
    CritSecExitor lock(this);
    return out.copyFromFile(m_handle, max);
}

bool _zvFileDataSource::_scanForLong(unsigned int value, LogBase& log) {
    CritSecExitor lock(this);
    unsigned char match[4];
    long long offset = 0, got = 0;
    return m_handle.isHandleOpen() && m_handle.scanFor2Longs(value, value, match, offset, got, &log) &&
           _fseekRelative64(offset + static_cast<long long>(sizeof match) - got, log);
}
