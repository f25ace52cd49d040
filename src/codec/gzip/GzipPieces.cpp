#include "codec/gzip/GzipPieces.h"

#include <algorithm>

#include "codec/gzip/Gzip.h"
#include "core/streams/OutputDataBuffer.h"

bool GzipPieces::more(const unsigned char* data, unsigned int n, DataBuffer& out, _zvIoParams& params, LogBase& log) {
    if (n == 0 || m_decoder.isDamaged()) return n == 0;
    if (!m_decoder.isFinished()) {
        OutputDataBuffer sink(&out);
        unsigned int left = 0;
        if (!m_decoder.inflateBlock(data, n, left, sink, params, log)) return false;
        // What the decoder leaves over may have begun in an earlier piece, since it reads ahead. So as long as it needs
        // more, the last bytes of all are kept, as many as a trailer has.
        if (!m_decoder.isFinished()) left = Gzip::kTrailerSize;
        const unsigned int fromPiece = std::min(left, n), fromBefore = std::min(left - fromPiece, m_last.getSize());
        m_last.removeHead(m_last.getSize() - fromBefore);
        data += n - fromPiece;
        n = fromPiece;
    }
    n = std::min(n, Gzip::kTrailerSize - m_last.getSize());
    if (n > 0 && !m_last.append(data, n)) return false;
    return !m_decoder.isFinished() || m_last.getSize() < Gzip::kTrailerSize || end(log);
}

bool GzipPieces::end(LogBase& log) const { return Gzip::checkEnd(m_decoder, m_last.getData2(), m_last.getSize(), log); }
