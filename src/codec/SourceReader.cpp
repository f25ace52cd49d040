/*
 * Fills a buffer by asking the source again after each short read; once a read has failed or was
 * aborted, m_failed makes later calls return 0.
 */
#include "codec/SourceReader.h"

#include "core/streams/_zvDataSource.h"
#include "core/streams/_zvIoParams.h"

unsigned int SourceReader::read(void* to, unsigned int n) {
    unsigned int got = 0;
    while (got < n && !m_failed && !m_source.endOfStream()) {
        unsigned int more = 0;
        bool eof = false;
        m_failed =
            !m_source.readSource(static_cast<char*>(to) + got, n - got, more, eof, m_params, m_timeoutMs, m_log) ||
            m_params.iop_wasAborted(m_log);
        got += more;
    }
    return got;
}
