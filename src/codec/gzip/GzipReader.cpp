/*
 * Finds gzip headers in a source and inflates the body behind them. The calls alternate:
 * readHeader() or findHeader() leaves the source at a body, and readBody() goes on from there
 * through the trailer. Until readBody() has been called, m_isFirst makes a missing header an
 * error; after that it means the end of the data. m_reader reads through m_source, so the order of
 * reading, seeking and inflating matters.
 */
#include "codec/gzip/GzipReader.h"

#include <cstring>

#include "codec/deflate/InflateState.h"
#include "codec/deflate/ZelvaneDeflate.h"
#include "codec/gzip/Gzip.h"
#include "codec/KnownFormat.h"
#include "core/log/LogBase.h"

GzipReader::GzipReader(_zvDataSource& source, unsigned int timeoutMs, _zvIoParams& params, LogBase& log)
    : m_source(source),
      m_reader(m_source, timeoutMs, params, log),
      m_timeoutMs(timeoutMs),
      m_params(params),
      m_log(log) {}

bool GzipReader::readHeader(GzipHeader& header) {
    const GzipHeader::Problem problem = header.read(m_reader);
    return problem == GzipHeader::kNone || header.refuse(problem, GzipHeader::kKept, m_reader, m_log);
}

static constexpr unsigned char kFirst = 0x1F, kSecond = 0x8B;

// Whether a member stands here that has lost one byte of its signature. It mustn't be passed over as foreign bytes.
bool GzipReader::meetsDamagedSignature() {
    constexpr unsigned char kDeflate = 8, kReservedFlags = 0xE0;
    constexpr unsigned int kTelling = 4;
    unsigned char start[sizeof m_start];
    const unsigned int n = m_reader.read(start, sizeof start);
    if (n == 0) return false;
    // Goes back to where the read began, since findSignature() has to see the same bytes again.
    m_source.fseekRelative64(-static_cast<long long>(n), m_log);
    // Kept for the messages in findHeader(), which come when the search has already moved on.
    if (m_isFirst) memcpy(m_start, start, m_startSize = n);
    // Too few bytes to judge method and flags. A lone 1F behind a member still counts as a damaged
    // one.
    if (n < kTelling) return n == 1 && start[0] == kFirst && !m_isFirst;
    // Exactly one signature byte has to be right: 1F 00 08 00 is taken for a damaged member, while
    // 1F 8B 08 00 goes on to the search.
    if ((start[0] == kFirst) == (start[1] == kSecond) || start[2] != kDeflate || (start[3] & kReservedFlags))
        return false;
    m_log.LogDataHex("initialBytes", start, kTelling);
    return true;
}

// Moves the source behind the next two bytes that can begin a member.
GzipReader::Signature GzipReader::findSignature(unsigned char signature[2]) {
    if (m_reader.read(signature, 2) < 2) return Signature::kNone;
    if (signature[0] == 'P' && signature[1] == 'K') return Signature::kNone;  // what an archive holds isn't searched
    for (Signature found = Signature::kHere;; found = Signature::kFurtherOn) {
        // The old form 1F 9B stops the search, too, and is then refused.
        if (signature[0] == kFirst && (signature[1] & ~0x10) == kSecond) return found;
        // Moves on by one byte, not two, so that no pair is missed: 00 1F 8B gives 00 1F, then 1F
        // 8B.
        signature[0] = signature[1];
        if (m_reader.read(signature + 1, 1) == 0) return Signature::kNone;
    }
}

GzipReader::Search GzipReader::findHeader(GzipHeader& header) {
    if (!m_isFirst && !m_source.endOfStream()) m_log.LogDataInt64("numBytesProcessed", m_source._getCurIdx64());
    if (meetsDamagedSignature()) {
        m_log.LogError("Invalid GZip ID");
        return kFailed;
    }
    const Signature signature = findSignature(header.m_fixed);
    if (signature != Signature::kNone) {
        const GzipHeader::Problem problem = header.read(m_reader, 2);
        if (problem == GzipHeader::kNone) return kFound;
        // Among foreign bytes a signature may be chance.
        if (signature == Signature::kHere && problem != GzipHeader::kBadId) {
            header.refuse(problem, GzipHeader::kKept, m_reader, m_log);
            return kFailed;
        }
    }
    // A failed read also ends the search without a header, and must not pass for kEnd.
    if (m_reader.hasFailed()) return kFailed;
    if (!m_isFirst) return kEnd;
    const bool isZip = m_startSize >= 2 && memcmp(m_start, "PK", 2) == 0;
    m_log.LogError(isZip ? "This is a zip archive, not a GZIP." : "Failed to get 1st gzip signature bytes");
    if (!logKnownFormat(m_start, m_startSize, m_log)) m_log.LogData("cause", "The data aren't in gzip format.");
    return kFailed;
}

bool GzipReader::readBody(_zvOutput& output) {
    m_isFirst = false;
    InflateState decoder(InflateDecoder::kRaw);
    decoder.m_checksum = InflateState::kCrc32;
    if (!ZelvaneDeflate::inflateFromSource(decoder, m_source, output, m_params, m_timeoutMs, m_log))
        return failWith(m_log, "Failed to inflate");
    unsigned char trailer[Gzip::kTrailerSize];
    // Inflating has left the source behind the deflate data. A short count is left to checkEnd(),
    // but a failed read mustn't look like a missing trailer.
    const unsigned int n = m_reader.read(trailer, sizeof trailer);
    return !m_reader.hasFailed() && Gzip::checkEnd(decoder, trailer, n, m_log);
}
