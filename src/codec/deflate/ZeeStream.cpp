#include "codec/deflate/ZeeStream.h"

#include "core/streams/Adler32.h"

ZeeStream::~ZeeStream() {
    if (m_started) deflateEnd(&m_core);
}

bool ZeeStream::initialize(int level, bool computeAdler) {
    constexpr int kRawWindowBits = -15;
    constexpr int kMemLevel = 8;
    m_level = m_nextLevel = level < 0 || level > 9 ? 6 : level;
    m_computeAdler = computeAdler;
    m_adler = 1;
    m_pending = false;
    if (m_started && m_level == m_startLevel && deflateReset(&m_core) == Z_OK) return true;
    if (m_started) deflateEnd(&m_core);
    m_core = {};
    m_startLevel = m_level;
    m_started = deflateInit2(&m_core, m_level, Z_DEFLATED, kRawWindowBits, kMemLevel, Z_DEFAULT_STRATEGY) == Z_OK;
    return m_started;
}

void ZeeStream::start(const void* input, unsigned int n, Goal goal) { start(input, n, goal, m_level); }

void ZeeStream::start(const void* input, unsigned int n, Goal goal, int level) {
    m_core.next_in = static_cast<Bytef*>(const_cast<void*>(input));
    m_core.avail_in = n;
    if (m_computeAdler) m_adler = Adler32::update_adler32(m_adler, m_core.next_in, n);
    m_goal = goal;
    m_nextLevel = level;
    m_pending = n != 0 || goal != kAsItComes;
}

bool ZeeStream::next(unsigned char* out, unsigned int room, unsigned int& produced) {
    m_core.next_out = out;
    m_core.avail_out = room;
    if (m_nextLevel != m_level) {
        const unsigned int n = m_core.avail_in;
        m_core.avail_in = 0;  // the core would compress it at the old level first
        deflateParams(&m_core, m_nextLevel, Z_DEFAULT_STRATEGY);
        m_startLevel = -1;
        m_core.avail_in = n;
        m_level = m_nextLevel;
    }
    const int status = deflate(&m_core, m_goal);
    produced = room - m_core.avail_out;
    m_pending = m_goal == kEnded ? status != Z_STREAM_END : m_core.avail_out == 0;
    // A call that finds nothing to do is no failure: the one before may have filled its room exactly.
    return status == Z_OK || status == Z_STREAM_END || (status == Z_BUF_ERROR && m_core.avail_in == 0);
}
