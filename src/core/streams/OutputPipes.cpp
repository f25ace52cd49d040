#include <algorithm>
#include <memory>
#include <new>

#include "core/streams/OutputNull.h"
#include "core/streams/OutputPipeCrlf.h"

bool OutputNull::_writeBytes(const char*, unsigned int n, _zvIoParams&, LogBase&) {
    m_position += n;
    return true;
}
bool OutputNull::fseekAbsolute64(long long pos, LogBase&) {
    m_position = pos;
    return true;
}
bool OutputNull::resetOutput(LogBase&) {
    m_position = 0;
    return true;
}

bool OutputPipeCrlf::_writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) {
    if (!m_downstream) return false;
    if (!data || n == 0) return true;
    if (m_mode == kUnchanged) return m_downstream->_writeBytes(data, n, params, log);
    if (m_mode < kCrLf || m_mode > kCr) return true;

    const size_t flushAt = static_cast<size_t>(n) + n / 8;
    std::unique_ptr<char[]> block(new (std::nothrow) char[flushAt + 8]);
    if (!block) return false;
    size_t used = 0;
    // In the CR LF mode the LF of a lone CR is written once the next byte shows that it was alone.
    char last = static_cast<char>(m_lastByte);
    for (unsigned int i = 0; i < n; ++i) {
        if (used > flushAt) {
            if (!m_downstream->_writeBytes(block.get(), static_cast<unsigned int>(used), params, log)) return false;
            used = 0;
        }
        char c = data[i];
        bool endsPair = c == '\n' && last == '\r';
        if (m_mode == kCrLf) {
            if (last == '\r' && c != '\n') block[used++] = '\n';
            if (c == '\n' && !endsPair) block[used++] = '\r';
            block[used++] = c;
        } else if (!endsPair) {
            block[used++] = c == '\r' || c == '\n' ? (m_mode == kLf ? '\n' : '\r') : c;
        }
        last = c;
    }
    m_lastByte = static_cast<unsigned char>(last);
    return used == 0 || m_downstream->_writeBytes(block.get(), static_cast<unsigned int>(used), params, log);
}

bool OutputPipeCrlf::seekToEnd(LogBase& log) { return !m_downstream || m_downstream->seekToEnd(log); }
bool OutputPipeCrlf::fseekAbsolute64(long long pos, LogBase& log) {
    return !m_downstream || m_downstream->fseekAbsolute64(pos, log);
}
long long OutputPipeCrlf::ftell64() { return m_downstream ? m_downstream->ftell64() : 0; }
bool OutputPipeCrlf::resetOutput(LogBase& log) {
    m_lastByte = 0;
    return !m_downstream || m_downstream->resetOutput(log);
}
