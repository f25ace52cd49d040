#include "core/streams/MemDataObjSource.h"

#include <algorithm>
#include <climits>
#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/streams/MemoryData.h"

void MemDataObjSource::setSource64(MemoryData& store, long long start, long long length) {
    m_store = &store;
    m_start = start;
    m_length = m_remaining = std::min(length, LLONG_MAX - std::max(start, 0LL));  // its end must be a number
}

// Bytes of the store at the current place, moving past them; null with the reason in the log.
const unsigned char* MemDataObjSource::take(unsigned int max, unsigned int& got, LogBase& log) {
    if (!m_store) {
        log.LogError("Internal error: No memData.");
        return nullptr;
    }
    const long long offset = m_start + _getCurIdx64();
    auto wanted = static_cast<unsigned int>(std::min<long long>(m_remaining, max));
    const unsigned char* data = m_store->getMemDataZ64(offset, wanted, got, log);
    if (data && got > 0) {
        m_remaining -= got;
        return data;
    }
    log.LogError(data ? "Number of bytes received at current index was 0." : "Failed to get bytes at current index.");
    log.LogDataInt64("curIndex", offset);
    return nullptr;
}

bool MemDataObjSource::_readSource(char* buf, unsigned int max, unsigned int& got, bool& eof, _zvIoParams&,
                                   unsigned int, LogBase& log) {
    got = 0;
    eof = _endOfStream();
    if (eof) return true;
    if (!buf || max == 0) {
        log.LogError("Internal error: No output buffer provided.");
        return false;
    }
    const unsigned char* data = take(max, got, log);
    if (!data) return false;
    memcpy(buf, data, got);
    eof = _endOfStream();
    return true;
}

bool MemDataObjSource::_readSourceDb(DataBuffer& out, bool& eof, _zvIoParams&, unsigned int maxBytes, unsigned int,
                                     LogBase& log) {
    eof = _endOfStream();
    if (eof) return true;
    unsigned int got = 0;
    const unsigned char* data = take(maxBytes, got, log);
    if (!data) return false;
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
