/*
 * Refills the block of a PpmdInput from its source, so that next can go on handing out bytes.
 */
#include "codec/ppmd/PpmdInput.h"

#include "core/streams/_zvDataSource.h"
#include "core/streams/_zvIoParams.h"

bool PpmdInput::refill() {
    unsigned int got = 0;
    // A read may bring nothing before the end, so it asks again.
    while (got == 0 && m_source && !m_failed && !m_source->endOfStream()) {
        bool eof = false;
        m_failed = !m_source->readSource(reinterpret_cast<char*>(m_block), kBlock, got, eof, *m_params, 0, *m_log);
    }
    if (m_failed || got == 0) return false;
    m_at = m_block;
    m_end = m_block + got;
    return true;
}
