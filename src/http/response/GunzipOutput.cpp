/*
 * Takes gzip data in pieces of any size, unpacks them and hands the result to a limited sink.
 * _writeBytes gathers input in m_pending and runs step until it needs more or fails; the state
 * goes through header, data and trailer, and back for another member. m_used divides the bytes
 * that are done from those still to read. For data packed more than once, the sink leads to
 * another decoder of the same kind.
 */
#include "http/response/GunzipOutput.h"

#include <algorithm>
#include <new>

#include "codec/deflate/InflateState.h"
#include "codec/gzip/Gzip.h"
#include "codec/SourceReader.h"
#include "core/base/InputLimits.h"
#include "core/log/LogBase.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/_zvMemoryDataSource.h"

static bool isMagic(const unsigned char* bytes) { return bytes[0] == 0x1F && bytes[1] == 0x8B; }

// Data packed 9 times get 5 decoders: this one makes an inner one for 4, that one makes one for 3,
// and so on down to 1. m_inner has to be declared before m_sink, which refers to it.
GunzipOutput::GunzipOutput(_zvOutput& sink, uint64_t maxSize, int numCodings)
    : m_inner(numCodings > 1 ? new GunzipOutput(sink, maxSize, std::min(numCodings, kMostCodings) - 1) : nullptr),
      m_sink(m_inner ? *m_inner : sink, maxSize) {
    if (m_inner) m_inner->m_isInner = true;
}
GunzipOutput::~GunzipOutput() = default;

bool GunzipOutput::hasMagic(const DataBuffer& bytes) { return bytes.getSize() >= 2 && isMagic(bytes.getData2()); }

bool GunzipOutput::Limiter::_writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) {
    m_unpacked += n;
    if (m_maxSize != 0 && m_unpacked > m_maxSize)
        return failWith(log, "Response body larger than MaxResponseSize property set by application.");
    // Both limits must be passed, so the larger one counts: with the numbers of the message, 1 MB
    // received may become 256 MB, and 2 MB may become 400 MB.
    if (m_maxSize == 0 && m_sink.getOutputKind() == kMemory &&
        m_unpacked > std::max(InputLimits::kUnpackedBytes, InputLimits::kUnpackedTimesItsSize * received)) {
        log.LogDataInt64("receivedSize", static_cast<int64_t>(received));
        return failWith(log,
                        "The compressed response unpacks to more than 256 MB and 200 times its size. If that is right, "
                        "set MaxResponseSize, or receive it into a file or stream.");
    }
    return m_sink.writeBytes(data, n, params, log);
}

bool GunzipOutput::_writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) {
    // The ratio is taken against the bytes as received, so the outermost decoder credits them to
    // all layers. An inner one skips this, or its input would be counted as well.
    for (GunzipOutput* layer = m_isInner ? nullptr : this; layer; layer = layer->m_inner.get())
        layer->m_sink.received += n;
    if (m_state == kRest) return true;
    // The decoder reads ahead: the last bytes that it took may turn out to begin the trailer.
    const unsigned int kept = std::min(m_used, Gzip::kTrailerSize);
    // Of 100 used bytes 92 go and 8 stay, so that inflate can step back into them.
    m_pending.removeHead(m_used - kept);
    m_used = kept;
    if (!m_pending.append(data, n)) return false;
    Step result;
    do result = step(params, log);
    while (result == kGoOn);
    return result != kFailed;
}

GunzipOutput::Step GunzipOutput::step(_zvIoParams& params, LogBase& log) {
    switch (m_state) {
        case kStart:
        case kBetween:
            if (available() < 2) return kNeedsMore;
            if (isMagic(next())) {
                m_state = kHeader;
            } else {
                m_state = m_state == kStart ? kPlain : kRest;
            }
            return kGoOn;
        case kPlain:
            return pass(params, log);
        case kHeader:
            return readHeader(log);
        case kData:
            return inflate(params, log);
        case kTrailer:
            if (available() < Gzip::kTrailerSize) return kNeedsMore;
            if (!Gzip::checkEnd(*m_member, next(), Gzip::kTrailerSize, log)) return kFailed;
            m_used += Gzip::kTrailerSize;
            m_state = kBetween;
            return kGoOn;
        default:
            return kNeedsMore;
    }
}

GunzipOutput::Step GunzipOutput::pass(_zvIoParams& params, LogBase& log) {
    const bool ok = m_sink.writeUBytes(next(), available(), params, log);
    m_used = m_pending.getSize();
    return ok ? kNeedsMore : kFailed;
}

GunzipOutput::Step GunzipOutput::readHeader(LogBase& log) {
    constexpr unsigned int kLongestHeader = 128 * 1024;
    _zvMemoryDataSource source;
    source.initializeMemSource(reinterpret_cast<const char*>(next()), available());
    _zvIoParams unwatched;
    SourceReader reader(source, 0, unwatched, log);
    GzipHeader header;
    if (const GzipHeader::Problem problem = header.read(reader)) {
        // A header cut off by the end of a piece can look damaged, so it is read again from its
        // start when more data come; m_used hasn't moved. From 128 KB on it counts as damaged.
        if (problem != GzipHeader::kBadMethod && available() < kLongestHeader) return kNeedsMore;
        log.LogError("The gzip header is damaged.");
        return kFailed;
    }
    m_used += header.m_size;
    m_member.reset(new (std::nothrow) InflateState(InflateDecoder::kRaw));
    if (!m_member) return kFailed;
    m_member->m_checksum = InflateState::kCrc32;
    m_state = kData;
    return kGoOn;
}

GunzipOutput::Step GunzipOutput::inflate(_zvIoParams& params, LogBase& log) {
    if (available() == 0) return kNeedsMore;
    unsigned int left = 0;
    if (!m_member->inflateBlock(next(), available(), left, m_sink, params, log)) return kFailed;
    m_used = m_pending.getSize();
    if (!m_member->isFinished()) return kNeedsMore;
    // The bytes in left were not part of the data. With 8 kept bytes, 3 new ones and left at 8,
    // m_used goes from 11 to 3, so the trailer begins in an earlier piece.
    m_used -= std::min(left, m_used);
    m_state = kTrailer;
    return kGoOn;
}

bool GunzipOutput::finish(_zvIoParams& params, LogBase& log) {
    if (m_failed) return false;
    // At most one byte is waiting in this state, too few to test for gzip, so it is passed on as
    // plain data.
    if (m_state == kStart && pass(params, log) == kFailed) return false;
    if (m_state == kHeader) return failWith(log, "The data end early.");
    if ((m_state == kData || m_state == kTrailer) && !Gzip::checkEnd(*m_member, next(), available(), log)) return false;
    // The inner decoder comes last, once it has got everything from this one.
    return !m_inner || m_inner->finish(params, log);
}
