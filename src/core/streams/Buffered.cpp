#include <algorithm>
#include <cstring>

#include "core/log/LogBase.h"
#include "core/streams/_zvDataSource.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/BufferedOutput.h"
#include "core/streams/BufferedSource.h"

static constexpr unsigned int kSmallestSize = 100;
static constexpr unsigned int kSpare = 1000;

// ---- The sink ----

BufferedOutput::BufferedOutput() { m_waiting.ensureBuffer(m_threshold + kSpare); }

void BufferedOutput::put_Output(_zvOutput* downstream) {
    if (downstream != m_downstream) m_writeFailed = false;
    m_downstream = downstream;
}

void BufferedOutput::put_BufSize(unsigned int n) {
    m_threshold = std::max(n, kSmallestSize);
    m_waiting.ensureBuffer(m_threshold + kSpare);
}

bool BufferedOutput::gatherBlock() {
    bool ok = m_used == 0 || m_waiting.append(m_block, m_used);
    m_used = 0;
    if (!ok) m_writeFailed = true;
    return ok;
}

void BufferedOutput::flushIfFull(_zvIoParams& params, LogBase& log) {
    if (m_waiting.getSize() > m_threshold) flush(params, log);
}

bool BufferedOutput::blockFilled(_zvIoParams& params, LogBase& log) {
    gatherBlock();
    flushIfFull(params, log);
    return !m_writeFailed;
}

unsigned int BufferedOutput::fwrite2(const void* data, unsigned int size, unsigned int count, _zvIoParams& params,
                                     LogBase& log) {
    const uint64_t n = static_cast<uint64_t>(size) * count;
    if (n == 0) return 0;
    gatherBlock();
    if (n > 0xFFFFFFFFu || !m_waiting.append(data, static_cast<unsigned int>(n))) m_writeFailed = true;
    flushIfFull(params, log);
    return count;
}

bool BufferedOutput::_writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) {
    return fwrite2(data, 1, n, params, log) == n;
}

bool BufferedOutput::flush(_zvIoParams& params, LogBase& log) {
    bool ok = gatherBlock();
    if (ok && m_downstream) ok = m_downstream->writeDbPM(m_waiting, params, log);
    m_waiting.clear();
    if (!ok) m_writeFailed = true;
    return !m_writeFailed;  // bytes that were lost on the way make the whole output incomplete
}

// ---- The source ----

BufferedSource::BufferedSource() { m_buffer.ensureBuffer(m_refillSize + kSpare); }

void BufferedSource::put_DataSource(_zvDataSource* source) {
    if (source != m_source) m_failed = false;
    m_source = source;
}

void BufferedSource::put_BufSize(unsigned int n) {
    m_refillSize = std::max(n, kSmallestSize);
    m_buffer.ensureBuffer(m_refillSize + kSpare);
}

bool BufferedSource::refill(_zvIoParams& params, LogBase& log) {
    unsigned int got = 0;
    m_index = 0;
    m_buffer.clear();
    bool ok = m_source && m_buffer.ensureBuffer(m_refillSize) &&
              m_source->readSourcePM(reinterpret_cast<char*>(m_buffer.getBufAt(0)), m_refillSize, got,
                                     params.m_progressMonitor, log);
    if (!ok) {
        m_failed = true;
        got = 0;
    }
    m_buffer.setDataSize_CAUTION(got);
    return got > 0;
}

bool BufferedSource::readSource2(char* buf, unsigned int n, unsigned int& got, bool& eof, _zvIoParams& params,
                                 LogBase& log) {
    got = 0;
    eof = false;
    if (!buf) return false;
    if (n == 0) return true;

    const unsigned int held = std::min(n, m_buffer.getSize() - m_index);
    if (held) memcpy(buf, m_buffer.getData2() + m_index, held);
    m_index += held;
    got = held;
    if (held == n) return true;
    if (!m_source) return false;

    unsigned int direct = 0;
    bool ok = m_source->readSource(buf + held, n - held, direct, eof, params, 0, log);
    got += direct;
    if (!ok) m_failed = true;
    return ok;
}
