/*
 * Packs each block as it arrives and hands the result to the target at once, so memory use doesn't
 * grow with the data. The first block begins the codec and later ones continue it; end must come
 * last, as it closes the codec and completes the output.
 */
#include "archive/CompressedOutput.h"

#include "codec/gzip/Gzip.h"
#include "core/log/LogBase.h"
#include "core/streams/_zvIoParams.h"

bool CompressedOutput::flush(_zvIoParams& params, LogBase& log) {
    const bool ok = m_target.writeDb(m_packed, params, log);
    // Emptied after a failed write too, so the same bytes never go out twice.
    m_packed.clear();
    return ok;
}

bool CompressedOutput::_writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) {
    ProgressMonitor* const monitor = params.m_progressMonitor;
    const bool first = m_size == 0;
    bool ok;
    if (m_format == kGzip) {
        // No time, best compression, Unix.
        if (first) m_packed.append("\x1F\x8B\x08\0\0\0\0\0\x02\x03", 10);
        m_crc.moreData(data, n);
        ok = first ? m_deflate.BeginCompress(data, n, m_packed, log, monitor)
                   : m_deflate.MoreCompress(data, n, m_packed, log, monitor);
    } else {
        ok = first ? m_bzip2.BeginCompress(data, n, m_packed, log, monitor)
                   : m_bzip2.MoreCompress(data, n, m_packed, log, monitor);
    }
    m_size += n;
    return ok && flush(params, log);
}

bool CompressedOutput::end(_zvIoParams& params, LogBase& log) {
    ProgressMonitor* const monitor = params.m_progressMonitor;
    if (m_format == kBzip2) return m_bzip2.EndCompress(m_packed, log, monitor) && flush(params, log);
    if (!m_deflate.EndCompress(m_packed, log, monitor)) return false;
    log.LogDataInt64("originalDataSize", static_cast<int64_t>(m_size));
    // The trailer describes the data before compression, so checksum and size are kept up with
    // each block.
    Gzip::writeGzipTrailer(m_packed, m_crc.endStream(), m_size);
    return flush(params, log);
}
