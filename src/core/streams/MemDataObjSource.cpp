#include "core/streams/MemDataObjSource.h"

#include <algorithm>
#include <climits>
#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/streams/MemoryData.h"

void MemDataObjSource::setSource64(MemoryData& store, long long start, long long length) {
    m_store = &store;
    m_start = start;
    m_length = m_remaining = std::min(length, LLONG_MAX - std::max(start, 0LL));  // its end must be a number
}

// Where the bytes of the next read begin, and how many there are of `max`.
bool MemDataObjSource::locate(unsigned int max, long long& offset, unsigned int& n, LogBase& log) const {
    offset = m_start + (m_length - m_remaining);
    n = static_cast<unsigned int>(std::min<long long>(m_remaining, max));
    if (!m_store) log.LogError("Internal error: No memData.");
    return m_store != nullptr;
}

// Moves past what a read at this offset has brought. Without any it fails.
bool MemDataObjSource::moveOn(bool ok, long long offset, unsigned int got, LogBase& log) {
    if (ok && got > 0) {
        m_remaining -= got;
        return true;
    }
    log.LogError(ok ? "Number of bytes received at current index was 0." : "Failed to get bytes at current index.");
    log.LogDataInt64("curIndex", offset);
    return false;
}

// Not of a file: another read of the store, which an event may cause, would replace them.
const char* MemDataObjSource::_takeInPlace(unsigned int max, unsigned int& got) {
    got = 0;
    LogNull quiet;
    long long offset;
    unsigned int wanted;
    if (_endOfStream() || !locate(max, offset, wanted, quiet) || !m_store->isInMemory()) return nullptr;
    const unsigned char* const data = m_store->getMemDataZ64(offset, wanted, got, quiet);
    m_remaining -= got;
    return reinterpret_cast<const char*>(data);
}

bool MemDataObjSource::_readSource(char* buf, unsigned int max, unsigned int& got, bool& eof, _zvIoParams&,
                                   unsigned int, LogBase& log) {
    got = 0;
    eof = _endOfStream();
    if (eof) return true;
    if (!buf || max == 0) return failWith(log, "Internal error: No output buffer provided.");
    long long offset;
    unsigned int wanted;
    if (!locate(max, offset, wanted, log)) return false;
    const bool ok = m_store->copyMemData64(offset, buf, wanted, got, log);
    if (!moveOn(ok, offset, got, log)) return false;
    eof = _endOfStream();
    return true;
}

bool MemDataObjSource::_readSourceDb(DataBuffer& out, bool& eof, _zvIoParams&, unsigned int maxBytes, unsigned int,
                                     LogBase& log) {
    eof = _endOfStream();
    if (eof) return true;
    long long offset;
    unsigned int wanted, got = 0;
    if (!locate(maxBytes, offset, wanted, log)) return false;
    const unsigned char* const data = m_store->getMemDataZ64(offset, wanted, got, log);
    if (!moveOn(data != nullptr, offset, got, log)) return false;
    eof = _endOfStream();
    return out.append(data, got);
}

bool MemDataObjSource::_fseekAbsolute64(long long pos, LogBase&) {
    m_remaining = m_length - std::clamp(pos, 0LL, std::max(m_length, 0LL));
    return true;
}

bool MemDataObjSource::_fseekRelative64(long long delta, LogBase& log) {
    return _fseekAbsolute64(_getCurIdx64() + std::min(delta, m_remaining), log);
}

bool MemDataObjSource::_discard64(long long n, _zvIoParams&, LogBase& log) { return _fseekRelative64(n, log); }

bool MemDataObjSource::_scanForLong(unsigned int value, LogBase&) {
    constexpr long long kValueBytes = 4;
    long long pos = m_start + _getCurIdx64();
    const long long end = m_start + m_length;
    bool found = m_store && m_store->scanForLong_64(pos, value) && pos + kValueBytes <= end;
    m_remaining = found ? end - (pos + kValueBytes) : 0;
    return found;
}
