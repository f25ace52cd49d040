/*
 * Passes each call on to the Codec object for the current m_algorithm and returns its answer. The
 * object is made on first use and kept in m_codecs, so that the calls for a stream in pieces reach
 * the same one. Hence m_algorithm must not change between Begin and End. Without a codec the calls
 * return false and leave the output alone. Only the compression of whole data and files is given
 * m_level.
 */
#include "codec/ZelvaneCompress.h"

#include "codec/Codec.h"
#include "core/strings/XString.h"

ZelvaneCompress::~ZelvaneCompress() {
    // Slots of algorithms that were not used are null, which delete ignores.
    for (Codec* codec : m_codecs) delete codec;
}

Codec* ZelvaneCompress::codec(LogBase& log) {
    // Keeps the index inside m_codecs: 9 or -1 becomes kPpmd, slot 4.
    const int algorithm = m_algorithm >= kNone && m_algorithm <= kGzip ? m_algorithm : kPpmd;
    Codec*& codec = m_codecs[algorithm];
    // After a null result the slot stays empty, so the next call tries again.
    if (!codec) codec = Codec::create(algorithm, log);
    return codec;
}

// ---- Whole data ----

bool ZelvaneCompress::Compress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) {
    Codec* const c = codec(log);
    return c && c->compress(in, out, m_level, params, log);
}

bool ZelvaneCompress::Decompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) {
    Codec* const c = codec(log);
    return c && c->decompress(in, out, params, log);
}

bool ZelvaneCompress::CompressFile(const XString& inPath, const XString& outPath, _zvIoParams& params, LogBase& log) {
    Codec* const c = codec(log);
    return c && c->compressFile(inPath.getUtf8(), outPath.getUtf8(), m_level, params, log);
}

bool ZelvaneCompress::DecompressFile(const XString& inPath, const XString& outPath, _zvIoParams& params, LogBase& log) {
    Codec* const c = codec(log);
    return c && c->decompressFile(inPath.getUtf8(), outPath.getUtf8(), params, log);
}

// ---- Data in pieces ----

bool ZelvaneCompress::BeginCompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) {
    Codec* const c = codec(log);
    return c && c->beginCompress(in, out, params, log);
}

bool ZelvaneCompress::MoreCompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) {
    Codec* const c = codec(log);
    return c && c->moreCompress(in, out, params, log);
}

bool ZelvaneCompress::EndCompress(DataBuffer& out, _zvIoParams& params, LogBase& log) {
    Codec* const c = codec(log);
    return c && c->endCompress(out, params, log);
}

bool ZelvaneCompress::BeginDecompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) {
    Codec* const c = codec(log);
    return c && c->beginDecompress(in, out, params, log);
}

bool ZelvaneCompress::MoreDecompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) {
    Codec* const c = codec(log);
    return c && c->moreDecompress(in, out, params, log);
}

bool ZelvaneCompress::EndDecompress(LogBase& log) {
    Codec* const c = codec(log);
    return c && c->endDecompress(log);
}

bool ZelvaneCompress::lacksZlibEnd() const {
    // Looks into the slot directly, since codec() would make an object just to answer a question.
    const Codec* const zlib = m_algorithm == kZlib ? m_codecs[kZlib] : nullptr;
    return zlib && zlib->lacksEnd();
}
