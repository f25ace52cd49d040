/*
 * Holds fetched bytes in m_held and gives them out by advancing m_next, so that a step back only
 * has to lower m_next again. When nothing held is left to give, a read calls refill, which drops
 * old bytes and fetches a new piece.
 */
#include "codec/RewindableSource.h"

#include <algorithm>
#include <cstring>

bool RewindableSource::refill(_zvIoParams& params, unsigned int waitMs, LogBase& log) {
    constexpr unsigned int kPiece = 32768, kKept = 16;
    // Up to 16 bytes already taken stay: with m_next at 32768, 32752 go and m_next becomes 16. The
    // sum of m_dropped and m_next, the position, doesn't change.
    const unsigned int dropped = m_next - std::min(m_next, kKept);
    m_held.removeHead(dropped);
    m_dropped += dropped;
    m_next -= dropped;

    auto* const room = reinterpret_cast<char*>(m_held.getAppendPtr(kPiece));
    unsigned int got = 0;
    bool eof = false;
    if (!room || !m_source.readSource(room, kPiece, got, eof, params, waitMs, log)) return false;
    m_held.addToSize(got);
    return true;
}

const char* RewindableSource::_takeInPlace(unsigned int max, unsigned int& got) {
    const unsigned char* const data = m_held.getData2() + m_next;
    got = std::min(max, m_held.getSize() - m_next);
    m_next += got;
    return reinterpret_cast<const char*>(data);
}

// A read that has to fetch more brings nothing: what it fetched can be taken in place.
bool RewindableSource::_readSource(char* buf, unsigned int max, unsigned int& got, bool& eof, _zvIoParams& params,
                                   unsigned int waitMs, LogBase& log) {
    const char* const data = _takeInPlace(max, got);
    if (got > 0) memcpy(buf, data, got);
    const bool ok = got > 0 || m_source.endOfStream() || refill(params, waitMs, log);
    eof = _endOfStream();
    return ok;
}

bool RewindableSource::_fseekRelative64(long long delta, LogBase&) {
    if (delta > 0 || -delta > m_next) return false;
    m_next -= static_cast<unsigned int>(-delta);
    return true;
}
