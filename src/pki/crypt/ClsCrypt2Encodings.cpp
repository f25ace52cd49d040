// Encodings, charsets, compression and small helps.
#include "codec/ZelvaneBzip2.h"
#include "core/codings/BinaryEncoding.h"
#include "core/strings/names/ZelvaneUuid.h"
#include "crypto/random/ZelvaneRand.h"
#include "pki/crypt/ClsCrypt2Ends.h"
#include "pki/crypt/Itida.h"

// Converts between bytes and text by the encodings and charsets that arguments name, and offers
// small helps and bzip2 compression. Encode, Decode and EncodeInt give a temporary _clsEncode the
// encoding named, so the object's own EncodingMode stays as it was. prepareEncoder lends that
// encoder the object's uu or Q/B settings, and after decoding the uu mode and file name can come
// back into the object. ReEncode goes through decodeBy and encodeBy, which use none of these
// settings. The compression methods hand compress or inflate to run, so there Charset and
// EncodingMode do apply.
static void copyUuSettings(const _clsEncode& from, _clsEncode& to) {
    XString setting;
    from.get_UuMode(setting);
    to.put_UuMode(setting);
    from.get_UuFilename(setting);
    to.put_UuFilename(setting);
}

// The object's settings for an encoding count only while that is its own EncodingMode.
void ClsCrypt2::prepareEncoder(const XString& encoding, _clsEncode& encoder) const {
    encoder.put_EncodingMode(encoding);
    // This is the object's mode, not the argument: with the object at base64 and an argument of
    // uu, the encoder keeps its own uu defaults.
    const int own = get_EncodingModeInt();
    if (own == kEncodingUu) copyUuSettings(*this, encoder);
    if (own != kEncodingQ && own != kEncodingB) return;
    XString charset;
    get_QbCharset(charset);
    encoder.put_QbCharset(charset);
}

bool ClsCrypt2::Encode(const DataBuffer& data, const XString& encoding, XString& out) {
    MethodCall call(*this, "Encode");
    // This name stands for a conversion of its own, so it is caught before an encoder is given it.
    if (encoding.equalsUtf8("CanonicalizeITIDA")) return call.ends(canonicalizeItida(data, emptiedText(out), m_log));
    _clsEncode encoder;
    prepareEncoder(encoding, encoder);
    return call.ends(encoder.encodeBinary(data, out, false, m_log));
}

bool ClsCrypt2::Decode(const XString& encoded, const XString& encoding, DataBuffer& out) {
    MethodCall call(*this, "Decode");
    out.clear();
    _clsEncode decoder;
    prepareEncoder(encoding, decoder);
    const bool ok = decoder.decodeBinary(encoded, out, false, m_log);
    // The decoder may have taken the mode and file name from the uu text. Copied back, they can be
    // read from the object's properties.
    if (ok && get_EncodingModeInt() == kEncodingUu) copyUuSettings(decoder, *this);
    return call.ends(ok);
}

bool ClsCrypt2::ReEncode(const XString& encoded, const XString& encoding, const XString& newEncoding, XString& out) {
    MethodCall call(*this, "ReEncode");
    DataBuffer bytes;
    const bool decoded = decodeBy(encoding, encoded, bytes);
    // Cleared only after decoding, since out may be the same object as encoded. It is cleared on
    // failure too.
    out.clear();
    return call.ends(decoded && encodeBy(newEncoding, bytes, out));
}

bool ClsCrypt2::EncodeString(const XString& text, const XString& charset, const XString& encoding, XString& out) {
    MethodCall call(*this, "EncodeString");
    if (m_log.m_verboseLogging) {
        m_log.LogDataX("charset", charset);
        m_log.LogDataX("encoding", encoding);
    }
    out.clear();
    _clsEncode encoder;
    encoder.put_EncodingMode(encoding);
    // Unlike prepareEncoder, this copies the uu settings whatever the object's own EncodingMode
    // is.
    copyUuSettings(*this, encoder);
    return call.ends(encoder.encodeString(text, charset.getUtf8(), false, out, m_log));
}

bool ClsCrypt2::DecodeString(const XString& encoded, const XString& charset, const XString& encoding, XString& out) {
    MethodCall call(*this, "DecodeString");
    out.clear();
    _clsEncode decoder;
    decoder.put_EncodingMode(encoding);
    const bool ok = decoder.decodeString(encoded, charset.getUtf8(), false, out, m_log);
    copyUuSettings(decoder, *this);
    return call.ends(ok);
}

bool ClsCrypt2::EncodeInt(int value, int numBytes, bool littleEndian, const XString& encoding, XString& out) {
    MethodCall call(*this, "EncodeInt");
    constexpr int kMaxBytes = 1000000;
    out.clear();
    // Also keeps the cast to unsigned below from turning a negative count into a huge one.
    if (numBytes < 1 || numBytes > kMaxBytes) {
        m_log.LogError("Invalid number of bytes");
        m_log.LogDataLong("numBytes", numBytes);
        return call.ends(false);
    }
    DataBuffer bytes;
    // Resizing works on the little-endian form, where the high bytes come last and are the ones
    // cut off. The value 0x01020304 in 2 bytes gives 04 03.
    if (!bytes.appendUint32_le(static_cast<unsigned int>(value)) || !bytes.resize(static_cast<unsigned int>(numBytes)))
        return call.ends(failWith(m_log, "Memory alloc failure"));
    // Has to follow the resizing: 04 03 becomes 03 04, still the low half of the value. Reversed
    // first, the high half would be kept.
    if (!littleEndian) bytes.reverseBytes();
    _clsEncode encoder;
    prepareEncoder(encoding, encoder);
    return call.ends(encoder.encodeBinary(bytes, out, false, m_log));
}

bool ClsCrypt2::StringToBytes(const XString& text, const XString& charset, DataBuffer& out) {
    MethodCall call(*this, "StringToBytes");
    if (xstringToDb(charset, text, out, m_log)) return call.ends(true);
    m_log.LogDataX("charset", charset);
    return call.ends(failWith(m_log, "Character encoding conversion failed."));
}

bool ClsCrypt2::BytesToString(const DataBuffer& data, const XString& charset, XString& out) {
    MethodCall call(*this, "BytesToString");
    _zvCharset named;
    named.setByName(charset.getUtf8());
    DataBuffer text(data);
    // The cut goes by whole characters, so the code page has to be known first. In UTF-16, 41 00
    // 42 00 00 00 43 00 is cut to the four bytes of "AB"; in UTF-8 the same bytes would end after
    // 41.
    cutAtZeroCharacter(named.getCodePage(), text);
    out.clear();
    // An incomplete copy of the data counts as a failure, rather than giving a shortened text.
    return call.ends(!text.isIncomplete() && dbToXString(charset, text, out, m_log));
}

// ---- Small helps ----

bool ClsCrypt2::GenerateUuid(XString& out) {
    MethodCall call(*this, "GenerateUuid");
    // appendUuid adds to what is there, hence the emptied text.
    return call.ends(ZelvaneUuid::appendUuid(emptiedText(out)));
}

bool ClsCrypt2::GenRandomBytesENC(int numBytes, XString& out) {
    MethodCall call(*this, "GenRandomBytesENC");
    SecretBytes bytes;
    // The sign is checked before the cast, which would make 4294967295 of -1. A count of 0 is let
    // through.
    const bool ok = numBytes >= 0 ? ZelvaneRand::randomBytes2(static_cast<unsigned int>(numBytes), bytes, m_log)
                                  : failWith(m_log, "Invalid number of bytes");
    return call.ends(deliver(ok, bytes, To::encoded(out)));
}

bool ClsCrypt2::ByteSwap4321(const DataBuffer& data, DataBuffer& out) {
    MethodCall call(*this, "ByteSwap4321");
    DataBuffer swapped(data);
    swapped.byteSwap4321();
    // The swap is done on a copy, as data is const. If the sizes differ, deliver empties out and
    // the call fails.
    return call.ends(deliver(swapped.getSize() == data.getSize(), swapped, To::bytes(out)));
}

bool ClsCrypt2::TrimEndingWith(const XString& text, const XString& ending, XString& out) {
    MethodCall call(*this, "TrimEndingWith");
    StringBuffer rest(text.getUtf8());
    while (!ending.isEmpty() && rest.endsWith(ending.getUtf8())) rest.shorten(ending.getSizeUtf8());
    // The ending has been taken off as often as it occurs: "a.txt.txt" without ".txt" is "a". An
    // empty ending is left out of the loop, since removing nothing would never bring it to an end.
    return call.ends(out.setFromSbUtf8(rest));
}

bool ClsCrypt2::ReadFile(const XString& path, DataBuffer& out) {
    MethodCall call(*this, "ReadFile");
    out.clear();
    return call.ends(out.loadFileX(path, m_log));
}

bool ClsCrypt2::WriteFile(const XString& path, const DataBuffer& data) {
    MethodCall call(*this, "WriteFile");
    return call.ends(data.saveToFileUtf8(path.getUtf8(), &m_log));
}

// ---- Compression ----

bool ClsCrypt2::compress(const DataBuffer& in, DataBuffer& out) { return ZelvaneBzip2::bzipWithHeader(in, out); }
bool ClsCrypt2::inflate(const DataBuffer& in, DataBuffer& out) {
    constexpr unsigned int kHeaderSize = 8;
    // Data of 1 to 7 bytes can't hold the header and is refused here. Empty data is left to
    // unBzipWithHeader.
    const bool isCutOff = !in.empty() && in.getSize() < kHeaderSize;
    if (!isCutOff && ZelvaneBzip2::unBzipWithHeader(in, out, m_log)) return true;
    return failWith(m_log, "The data is damaged, or a Compress member hasn't made it.");
}

bool ClsCrypt2::CompressBytes(const DataBuffer& data, DataBuffer& out) {
    return run("CompressBytes", &ClsCrypt2::compress, From::bytes(data), To::bytes(out));
}

bool ClsCrypt2::CompressBytesENC(const DataBuffer& data, XString& out) {
    return run("CompressBytesENC", &ClsCrypt2::compress, From::bytes(data), To::encoded(out));
}

bool ClsCrypt2::CompressString(const XString& text, DataBuffer& out) {
    return run("CompressString", &ClsCrypt2::compress, From::text(text), To::bytes(out));
}

bool ClsCrypt2::CompressStringENC(const XString& text, XString& out) {
    return run("CompressStringENC", &ClsCrypt2::compress, From::text(text), To::encoded(out));
}

bool ClsCrypt2::InflateBytes(const DataBuffer& data, DataBuffer& out) {
    return run("InflateBytes", &ClsCrypt2::inflate, From::bytes(data), To::bytes(out));
}

// An empty text counts as empty data, but one that doesn't fit EncodingMode fails before inflate
// is called.
bool ClsCrypt2::InflateBytesENC(const XString& encoded, DataBuffer& out) {
    return run("InflateBytesENC", &ClsCrypt2::inflate, From::encoded(encoded), To::bytes(out));
}

// The inflated bytes are read in the present Charset, so it has to be the one CompressString used.
// If they give no characters at all, they are taken as ANSI.
bool ClsCrypt2::InflateString(const DataBuffer& data, XString& out) {
    return run("InflateString", &ClsCrypt2::inflate, From::bytes(data), To::text(out));
}

// Both settings matter here: EncodingMode for reading the argument, Charset for the text that
// comes out.
bool ClsCrypt2::InflateStringENC(const XString& encoded, XString& out) {
    return run("InflateStringENC", &ClsCrypt2::inflate, From::encoded(encoded), To::text(out));
}
