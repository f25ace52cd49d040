/*
 * Compresses and decompresses bytes, texts, objects and files, in one call or in pieces. The calls
 * on bytes and texts go through compress or decompress, which turn texts into bytes and back
 * around convert; convert sets up the progress and lets runStep pick the call on m_compressor.
 * Pieces need the order Begin, More, End on the same object, because m_compressor, m_encoded,
 * m_decoded, m_characters and m_awaitsData carry state from one to the next. Files bypass convert
 * and are handed to m_compressor by path.
 */
#include "codec/ClsCompression.h"

#include <new>

#include "core/base/MethodCall.h"
#include "core/files/FileSys.h"
#include "core/platform/Psdk.h"
#include "core/progress/ProgressMonitorPtr.h"
#include "core/streams/_zvIoParams.h"
#include "core/text/CodePages.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"

ClsCompression* ClsCompression::createNewCls() { return new (std::nothrow) ClsCompression; }

ClsCompression::ClsCompression() {
    m_clsType = 51;
    m_charset.setByCodePage(Psdk::getAnsiCodePage());
}

// ---- Properties ----

static const char* nameOf(int algorithm) {
    // The constants of ZelvaneCompress are the index, so the order must follow their values. The
    // index isn't checked.
    static constexpr const char* kNames[] = {"none", "deflate", "bz2", "lzw", "ppmd", "zlib"};
    return kNames[algorithm];
}

// A text that names no algorithm stands for one all the same: the first whose letters it has, or PPMd.
static int algorithmOf(const StringBuffer& name) {
    // The order counts, as a name may hold several of these. Only the whole word gives deflate:
    // "zlib-deflate" is zlib, and "deflate64" falls through to PPMd.
    if (name.equals("deflate")) return ZelvaneCompress::kDeflate;
    if (name.containsSubstring("zlib")) return ZelvaneCompress::kZlib;
    if (name.containsSubstring("bz")) return ZelvaneCompress::kBzip2;
    if (name.containsSubstring("none")) return ZelvaneCompress::kNone;
    return name.containsSubstring("lz") ? ZelvaneCompress::kLzw : ZelvaneCompress::kPpmd;
}

void ClsCompression::get_Algorithm(XString& out) const { out.setFromUtf8(nameOf(m_compressor.m_algorithm)); }

void ClsCompression::put_Algorithm(const XString& text) {
    CritSecExitor lock(this);
    StringBuffer name(text.getUtf8());
    name.trim2();
    name.toLowerCase();
    const int algorithm = algorithmOf(name);
    m_compressor.m_algorithm = algorithm;
    // Tells a real name from a fallback. "lzma" selects LZW but lacks "lzw", so compression will
    // be refused; "bzip2" lacks "bz2" and is let through by the test for kBzip2. An empty name
    // stands for PPMd.
    m_isAlgorithmNamed = name.getSize() == 0 || name.equals("lz") || algorithm == ZelvaneCompress::kBzip2 ||
                         name.containsSubstring(nameOf(algorithm));
}

// The setter returns nothing, so the calls that compress ask here whether the name was good.
// Decompression doesn't ask and runs with whatever algorithmOf fell back to.
bool ClsCompression::knowsAlgorithm() {
    return m_isAlgorithmNamed || failWith(m_log,
                                          "Algorithm names no compression that is known here. Taken are \"deflate\", "
                                          "\"zlib\", \"bz2\", \"lzw\", \"ppmd\" and \"none\".");
}

// Levels outside 0 to 9 aren't clamped but become 6, so 12 gives 6 and not 9.
void ClsCompression::put_DeflateLevel(int level) { m_compressor.m_level = level < 0 || level > 9 ? 6 : level; }

// ---- What all calls on bytes and texts share ----

bool ClsCompression::runStep(bool compressing, Step step, const DataBuffer& in, DataBuffer& out, _zvIoParams& params) {
    ZelvaneCompress& c = m_compressor;
    switch (step) {
        case kWhole:
            return compressing ? c.Compress(in, out, params, m_log) : c.Decompress(in, out, params, m_log);
        case kBegin:
            if (compressing) return c.BeginCompress(in, out, params, m_log);
            m_awaitsData = false;
            return c.BeginDecompress(in, out, params, m_log);
        case kMore:
            if (compressing) return c.MoreCompress(in, out, params, m_log);
            // While no data have come, the codec hasn't begun, and the first piece with data takes
            // the place of Begin. The nested call goes one level deep, as kBegin clears the flag.
            return m_awaitsData ? runStep(false, kBegin, in, out, params) : c.MoreDecompress(in, out, params, m_log);
        default:
            // The end takes no input and, when decompressing, gives no output either, so anything
            // left must have gone through kMore before.
            return compressing ? c.EndCompress(out, params, m_log) : c.EndDecompress(m_log);
    }
}

bool ClsCompression::convert(bool compressing, Step step, const DataBuffer& in, DataBuffer& out, ProgressEvent* event) {
    if (compressing && !knowsAlgorithm()) return false;
    ProgressMonitorPtr monitor(event, m_heartbeatMs, m_percentDoneScale, in.getSize());
    _zvIoParams params(monitor.getPm());
    // An End has input when an encoded text ends within its last group.
    const bool hasInput = !in.empty() || (!compressing && m_awaitsData);
    // With m_awaitsData set, even empty input goes through kMore, which turns it into the missing
    // Begin; EndDecompress would otherwise come without one.
    if (step == kEnd && hasInput && !runStep(compressing, kMore, in, out, params)) return false;
    if (!runStep(compressing, step, in, out, params)) return false;
    monitor.consumeRemaining(m_log);
    return true;
}

// Only the first piece of a text begins with a byte-order mark.
bool ClsCompression::textToBytes(Step step, const XString& text, DataBuffer& out) {
    _zvCharset charset;
    // A copy, so that forbidding the mark for one piece leaves m_charset as it was set.
    charset.copy(m_charset);
    if (step == kMore) charset.m_bomMode = _zvCharset::kBomForbidden;
    constexpr bool kWithMark = false, kGivesHint = true, kLeavesContext = false;
    return prepInputString(charset, text, out, kWithMark, kGivesHint, kLeavesContext, m_log);
}

bool ClsCompression::bytesToText(Step step, const DataBuffer& bytes, XString& out) {
    // Code page 0 becomes UTF-8 for good, so later calls on this object use it too.
    if (m_charset.getCodePage() == 0) m_charset.setByCodePage(kUtf8);
    const bool last = step == kWhole || step == kEnd;
    // A whole text gets a fresh converter, which leaves the state of a running series in
    // m_characters alone. Both operands below are lvalues, so pieces work on the member itself and
    // not on a copy.
    CharacterPieces whole;
    return (step == kWhole ? whole : m_characters).toText(m_charset.getCodePage(), bytes, last, out, m_log);
}

bool ClsCompression::compress(const char* method, Step step, Input in, Output out, ProgressEvent* event) {
    MethodCall call(*this, method);
    if (step == kBegin) m_encoded.restart();

    // Results are gathered here and handed over only after the input has been read, so both may be
    // the same object.
    DataBuffer converted, packed;
    const bool isBytes = in.bytes && out.bytes;
    if (in.bytes) m_log.LogDataUint32(isBytes && step == kWhole ? "inSize" : "InSize", in.bytes->getSize());
    // An End has neither bytes nor text and goes on with converted, which is empty then; only what
    // the codec still holds comes out.
    bool ok = (!in.text || textToBytes(step, *in.text, converted)) &&
              convert(true, step, in.bytes ? *in.bytes : converted, packed, event);
    if (out.text) {
        // Cleared in any case, so a failed call doesn't leave the text from before.
        out.text->clear();
        // Pieces needn't fit the groups of an encoding: in base64, 4 bytes make one full group of
        // 3 and leave 1 over. Hence they go through m_encoded, which is told when the last one has
        // come.
        ok = ok && (step == kWhole ? encodeBinary(packed, *out.text, true, m_log)
                                   : m_encoded.encode(*this, packed, step == kEnd, *out.text, m_log));
    } else {
        // End adds to what the caller's buffer holds. The append stands before ok so that it runs
        // after a failure, too.
        if (step == kEnd)
            ok = out.bytes->append(packed) && ok;
        else
            out.bytes->takeData(packed);
        if (isBytes && step != kMore) m_log.LogDataUint32(step == kWhole ? "outSize" : "OutSize", out.bytes->getSize());
    }
    return call.ends(ok);
}

bool ClsCompression::decompress(const char* method, Step step, Input in, Output out, ProgressEvent* event) {
    MethodCall call(*this, method);
    if (step == kBegin) {
        m_decoded.restart();
        m_characters.restart();
    }
    const XString nothing;
    const XString& text = in.text ? *in.text : nothing;
    DataBuffer decoded, content;
    bool ok = true;
    if (in.bytes) {
        m_log.LogDataUint32("InSize", in.bytes->getSize());
    } else if (step == kWhole) {
        // decodeData may succeed and still give no bytes. From a text that isn't empty, this
        // counts as a wrong encoding; an empty text goes on as no data.
        ok = decodeData(text, decoded, m_log) &&
             (text.isEmpty() || !decoded.empty() || failWith(m_log, "The text isn't in the encoding of EncodingMode."));
    } else {
        // An End comes here with an empty text and the flag for the last piece, to get out what
        // m_decoded still holds. This is so after a series of bytes too, since in.bytes is null
        // then.
        ok = m_decoded.decode(*this, text, step == kEnd, decoded, m_log);
    }
    if (in.text) m_log.LogDataUint32("InDecodedBytesLen", decoded.getSize());
    // The codecs begin with data, but the first characters of an encoded text may not make a byte yet.
    if (step == kBegin) m_awaitsData = in.text && decoded.empty();
    // Must be worked out before convert, which may clear the flag. Such a piece succeeds without
    // output. An End is never too early, as its in.text is null, so convert can still begin and
    // end the codec.
    const bool isTooEarly = m_awaitsData && in.text && step != kWhole && decoded.empty();
    ok = ok && (isTooEarly || convert(false, step, in.bytes ? *in.bytes : decoded, content, event));
    if (out.text) {
        out.text->clear();
        if (ok && in.text && step == kWhole) m_log.LogDataUint32("OutBytesLen", content.getSize());
        ok = ok && bytesToText(step, content, *out.text);
    } else {
        // Handed over even after a failure, so out may hold a part of the content.
        out.bytes->takeData(content);
        if (in.bytes && step == kWhole) m_log.LogDataUint32("OutSize", out.bytes->getSize());
    }
    return call.ends(ok);
}

// ---- The calls on bytes and texts ----

bool ClsCompression::CompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* event) {
    // The arguments become an Input and an Output that tell bytes from text; with the step, this
    // is all that sets the public calls of one direction apart.
    return compress("CompressBytes", kWhole, in, out, event);
}
bool ClsCompression::BeginCompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* event) {
    return compress("BeginCompressBytes", kBegin, in, out, event);
}
bool ClsCompression::MoreCompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* event) {
    return compress("MoreCompressBytes", kMore, in, out, event);
}
bool ClsCompression::EndCompressBytes(DataBuffer& out, ProgressEvent* event) {
    return compress("EndCompressBytes", kEnd, {}, out, event);
}
bool ClsCompression::CompressBytesENC(const DataBuffer& in, XString& out, ProgressEvent* event) {
    return compress("CompressBytesENC", kWhole, in, out, event);
}
bool ClsCompression::BeginCompressBytesENC(const DataBuffer& in, XString& out, ProgressEvent* event) {
    return compress("BeginCompressBytesENC", kBegin, in, out, event);
}
bool ClsCompression::MoreCompressBytesENC(const DataBuffer& in, XString& out, ProgressEvent* event) {
    return compress("MoreCompressBytesENC", kMore, in, out, event);
}
bool ClsCompression::EndCompressBytesENC(XString& out, ProgressEvent* event) {
    return compress("EndCompressBytesENC", kEnd, {}, out, event);
}
bool ClsCompression::CompressString(const XString& in, DataBuffer& out, ProgressEvent* event) {
    return compress("CompressString", kWhole, in, out, event);
}
bool ClsCompression::BeginCompressString(const XString& in, DataBuffer& out, ProgressEvent* event) {
    return compress("BeginCompressString", kBegin, in, out, event);
}
bool ClsCompression::MoreCompressString(const XString& in, DataBuffer& out, ProgressEvent* event) {
    return compress("MoreCompressString", kMore, in, out, event);
}
bool ClsCompression::EndCompressString(DataBuffer& out, ProgressEvent* event) {
    return compress("EndCompressString", kEnd, {}, out, event);
}
bool ClsCompression::CompressStringENC(const XString& in, XString& out, ProgressEvent* event) {
    return compress("CompressStringENC", kWhole, in, out, event);
}
bool ClsCompression::BeginCompressStringENC(const XString& in, XString& out, ProgressEvent* event) {
    return compress("BeginCompressStringENC", kBegin, in, out, event);
}
bool ClsCompression::MoreCompressStringENC(const XString& in, XString& out, ProgressEvent* event) {
    return compress("MoreCompressStringENC", kMore, in, out, event);
}
bool ClsCompression::EndCompressStringENC(XString& out, ProgressEvent* event) {
    return compress("EndCompressStringENC", kEnd, {}, out, event);
}
bool ClsCompression::DecompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* event) {
    return decompress("DecompressBytes", kWhole, in, out, event);
}
bool ClsCompression::BeginDecompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* event) {
    return decompress("BeginDecompressBytes", kBegin, in, out, event);
}
bool ClsCompression::MoreDecompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* event) {
    return decompress("MoreDecompressBytes", kMore, in, out, event);
}
bool ClsCompression::EndDecompressBytes(DataBuffer& out, ProgressEvent* event) {
    // Unlike EndCompressBytes, this hands over its result instead of appending it.
    return decompress("EndDecompressBytes", kEnd, {}, out, event);
}
bool ClsCompression::DecompressBytesENC(const XString& in, DataBuffer& out, ProgressEvent* event) {
    return decompress("DecompressBytesENC", kWhole, in, out, event);
}
bool ClsCompression::BeginDecompressBytesENC(const XString& in, DataBuffer& out, ProgressEvent* event) {
    return decompress("BeginDecompressBytesENC", kBegin, in, out, event);
}
bool ClsCompression::MoreDecompressBytesENC(const XString& in, DataBuffer& out, ProgressEvent* event) {
    return decompress("MoreDecompressBytesENC", kMore, in, out, event);
}
bool ClsCompression::EndDecompressBytesENC(DataBuffer& out, ProgressEvent* event) {
    // The last encoded characters may complete a byte only here, in which case the codec gets one
    // more piece before its end.
    return decompress("EndDecompressBytesENC", kEnd, {}, out, event);
}
bool ClsCompression::DecompressString(const DataBuffer& in, XString& out, ProgressEvent* event) {
    return decompress("DecompressString", kWhole, in, out, event);
}
bool ClsCompression::BeginDecompressString(const DataBuffer& in, XString& out, ProgressEvent* event) {
    return decompress("BeginDecompressString", kBegin, in, out, event);
}
bool ClsCompression::MoreDecompressString(const DataBuffer& in, XString& out, ProgressEvent* event) {
    return decompress("MoreDecompressString", kMore, in, out, event);
}
bool ClsCompression::EndDecompressString(XString& out, ProgressEvent* event) {
    return decompress("EndDecompressString", kEnd, {}, out, event);
}
bool ClsCompression::DecompressStringENC(const XString& in, XString& out, ProgressEvent* event) {
    return decompress("DecompressStringENC", kWhole, in, out, event);
}
bool ClsCompression::BeginDecompressStringENC(const XString& in, XString& out, ProgressEvent* event) {
    return decompress("BeginDecompressStringENC", kBegin, in, out, event);
}
bool ClsCompression::MoreDecompressStringENC(const XString& in, XString& out, ProgressEvent* event) {
    return decompress("MoreDecompressStringENC", kMore, in, out, event);
}
bool ClsCompression::EndDecompressStringENC(XString& out, ProgressEvent* event) {
    // Three stages finish in turn: m_decoded, the codec and m_characters.
    return decompress("EndDecompressStringENC", kEnd, {}, out, event);
}

// ---- Objects ----

bool ClsCompression::convertBd(const char* method, bool compressing, ClsBinData& data, ProgressEvent* event) {
    MethodCall call(*this, method);
    // The object is held for the whole conversion, as its bytes are both read and replaced.
    CritSecExitor dataLock(&data);
    if (m_log.m_verboseLogging) m_log.LogDataUint32("inSize", data.m_data.getSize());
    DataBuffer result;
    const bool ok = convert(compressing, kWhole, data.m_data, result, event);
    // Only success replaces the bytes; otherwise they stay as they were.
    if (ok) {
        data.m_data.takeData(result);
        if (m_log.m_verboseLogging) m_log.LogDataUint32("outSize", data.m_data.getSize());
    }
    return call.ends(ok);
}

bool ClsCompression::CompressBd(ClsBinData& data, ProgressEvent* event) {
    return convertBd("CompressBd", true, data, event);
}

bool ClsCompression::DecompressBd(ClsBinData& data, ProgressEvent* event) {
    return convertBd("DecompressBd", false, data, event);
}

bool ClsCompression::CompressSb(const ClsStringBuilder& in, ClsBinData& out, ProgressEvent* event) {
    MethodCall call(*this, "CompressSb");
    DataBuffer bytes, packed;
    // The chain stops at the first failure, so out gets packed bytes only when all went well. They
    // go after what it already holds.
    return call.ends(textToBytes(kWhole, in.m_str, bytes) && convert(true, kWhole, bytes, packed, event) &&
                     out.m_data.append(packed));
}

bool ClsCompression::DecompressSb(const ClsBinData& in, ClsStringBuilder& out, ProgressEvent* event) {
    MethodCall call(*this, "DecompressSb");
    m_log.LogDataUint32("InSize", in.m_data.getSize());
    DataBuffer content;
    bool ok = convert(false, kWhole, in.m_data, content, event);
    ok = ok && bytesToText(kWhole, content, out.m_str);
    return call.ends(ok);
}

// ---- Files ----

bool ClsCompression::convertFile(const char* method, FileCall convert, const XString& inPath, const XString& outPath,
                                 ProgressEvent* event) {
    MethodCall call(*this, method);
    m_log.LogDataX("InFilename", inPath);
    m_log.LogDataX("OutFilename", outPath);
    bool known = false;
    const long long size = FileSys::fileSizeX_64(inPath, &m_log, known);
    // The size is the total for the progress, and a file whose size can't be found isn't tried.
    if (!known) return false;
    ProgressMonitorPtr monitor(event, m_heartbeatMs, m_percentDoneScale, size);
    _zvIoParams params(monitor.getPm());
    const unsigned int start = Psdk::getTickCount();
    // The parameter convert hides the method of that name. Comparing it with CompressFile tells
    // the direction, as only packing needs a known name.
    const bool ok = (convert != &ZelvaneCompress::CompressFile || knowsAlgorithm()) &&
                    (m_compressor.*convert)(inPath, outPath, params, m_log);
    m_log.LogElapsedMs("compressTime", start);
    if (ok) monitor.consumeRemaining(m_log);
    return call.ends(ok);
}

bool ClsCompression::CompressFile(const XString& inPath, const XString& outPath, ProgressEvent* event) {
    return convertFile("CompressFile", &ZelvaneCompress::CompressFile, inPath, outPath, event);
}

bool ClsCompression::DecompressFile(const XString& inPath, const XString& outPath, ProgressEvent* event) {
    return convertFile("DecompressFile", &ZelvaneCompress::DecompressFile, inPath, outPath, event);
}
