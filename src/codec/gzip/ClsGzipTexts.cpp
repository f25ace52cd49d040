/*
 * Turns texts into bytes of a charset and packs them, or unpacks data and reads the content as
 * text. The methods ending in ENC also put a binary-to-text encoding around the packed data.
 * Packing goes from charset to compression to encoding and unpacking goes the other way, so both
 * sides must name the same charset and encoding. XFDL forms are taken apart too: their first line
 * tells whether the base64 after it holds plain gzip data or a chain of zlib records.
 */
#include "codec/deflate/ZelvaneDeflate.h"
#include "codec/gzip/ClsGzip.h"
#include "core/base/MethodCall.h"
#include "core/codings/_clsEncode.h"
#include "core/streams/_zvIoParams.h"

// gzip data that are, or come from, texts. The letter in "Invalid compressed data (A)" tells logs which method failed.

static bool textToBytes(const XString& text, const XString& charset, DataBuffer& out, LogBase& log) {
    constexpr bool kGivesHint = false, kLeavesContext = false;
    return ClsBase::prepInputString2(charset, text, out, kGivesHint, kLeavesContext, log);
}

// What an unpacking method that answers with text ends with.
static bool bytesToText(bool unpacked, const DataBuffer& content, const XString& charset, XString& out,
                        const char* complaint, LogBase& log) {
    // When unpacking failed, out isn't touched here; a caller that wants no old text left in it
    // has to clear it first.
    return unpacked ? ClsBase::dbToXStringLossy(charset, content, out, log) : failWith(log, complaint);
}

bool ClsGzip::CompressString(const XString& text, const XString& charset, DataBuffer& out, ProgressEvent* event) {
    MethodCall call(*this, "CompressString");
    DataBuffer bytes;
    // If the text can't be converted, compression isn't started and out stays as it was.
    return call.ends(textToBytes(text, charset, bytes, m_log) && compressToMemory(bytes, out, event));
}

bool ClsGzip::CompressStringToFile(const XString& text, const XString& charset, const XString& outPath,
                                   ProgressEvent* event) {
    MethodCall call(*this, "CompressStringToFile");
    DataBuffer bytes;
    // The conversion comes first, so a text that can't be converted fails before anything is done
    // with outPath.
    return call.ends(textToBytes(text, charset, bytes, m_log) && compressToFile(bytes, outPath, event));
}

bool ClsGzip::UncompressFileToString(const XString& inPath, const XString& charset, XString& out,
                                     ProgressEvent* event) {
    MethodCall call(*this, "UncompressFileToString");
    DataBuffer content;
    // The whole content is gathered before it is converted, so no multi-byte character is cut
    // between two pieces.
    const bool unpacked = uncompressFileToMemory(inPath, content, event);
    return call.ends(bytesToText(unpacked, content, charset, out, "Invalid compressed data (C)", m_log));
}

bool ClsGzip::UncompressString(const DataBuffer& in, const XString& charset, XString& out, ProgressEvent* event) {
    MethodCall call(*this, "UncompressString");
    DataBuffer content;
    const bool unpacked = uncompressMemory(in, content, event);
    return call.ends(bytesToText(unpacked, content, charset, out, "Invalid compressed data (B)", m_log));
}

bool ClsGzip::CompressStringENC(const XString& text, const XString& charset, const XString& encoding, XString& out) {
    MethodCall call(*this, "CompressStringENC");
    LogContextExitor inner(m_log, "compressStringENC");
    m_log.LogDataX("charset", charset);
    m_log.LogDataX("encoding", encoding);
    // This counts UTF-8 bytes, while preppedLen counts bytes in the charset: "é" gives 2 here and
    // 1 there for windows-1252.
    m_log.LogDataUint32("inStringLen", text.getSizeUtf8());
    DataBuffer bytes, packed;
    bool ok = textToBytes(text, charset, bytes, m_log);
    m_log.LogDataUint32("preppedLen", bytes.getSize());
    ok = ok && compressToMemory(bytes, packed, nullptr);
    m_log.LogDataUint32("gzipOutNumBytes", packed.getSize());
    // Cleared only after text has been converted, since both may be one object. From here on a
    // failure leaves out without text from an earlier call.
    out.clear();
    ok = ok && _clsEncode(encoding).encodeBinary(packed, out, false, m_log);
    return call.ends(ok);
}

// This and InflateStringENC log no line about their success: as callers know them, their logs end with the data.
bool ClsGzip::UncompressStringENC(const XString& text, const XString& charset, const XString& encoding, XString& out) {
    MethodCall call(*this, "UncompressStringENC");
    LogContextExitor inner(m_log, "uncompressStringENC");
    DataBuffer packed, content;
    const bool unpacked =
        _clsEncode(encoding).decodeData(text, packed, m_log) && uncompressMemory(packed, content, nullptr);
    // This waits until text has been decoded, as both may be one object. It can't be left out,
    // because bytesToText doesn't touch out after a failed unpacking.
    out.clear();
    const bool ok = bytesToText(unpacked, content, charset, out, "Invalid compressed data.", m_log);
    if (m_log.m_verboseLogging) {
        m_log.LogDataX("charset", charset);
        m_log.LogDataX("encoding", encoding);
        m_log.LogDataUint32("inStringLen", text.getSizeUtf8());
        m_log.LogDataUint32("decodedSize", packed.getSize());
        m_log.LogDataUint32("ungzipOutNumBytes", content.getSize());
        m_log.LogDataUint32("outStrUtf8Size", out.getSizeUtf8());
    }
    return ok;
}

bool ClsGzip::DeflateStringENC(const XString& text, const XString& charset, const XString& encoding, XString& out) {
    MethodCall call(*this, "DeflateStringENC");
    m_log.LogDataX("charset", charset);
    m_log.LogDataX("encoding", encoding);
    DataBuffer bytes, packed;
    bool ok = textToBytes(text, charset, bytes, m_log);
    m_log.LogDataUint32("inputLen", bytes.getSize());
    out.clear();
    // The false asks for bare deflate data, with no zlib header, the same as gzipSource puts
    // between its header and trailer. InflateStringENC has to pass the same value. Bare deflate
    // data carry no checksum, so changed data that still decode aren't noticed by it.
    ok = ok && ZelvaneDeflate::deflateDb(false, bytes, packed, m_level, nullptr, m_log) &&
         _clsEncode(encoding).encodeBinary(packed, out, false, m_log);
    return call.ends(ok);
}

bool ClsGzip::InflateStringENC(const XString& text, const XString& charset, const XString& encoding, XString& out) {
    MethodCall call(*this, "InflateStringENC");
    DataBuffer packed, content;
    // Output of CompressStringENC can't be read here: its first byte, 0x1F, would be a deflate
    // block of type 3, which the format doesn't have.
    const bool unpacked = _clsEncode(encoding).decodeData(text, packed, m_log) &&
                          ZelvaneDeflate::inflateDbPM(false, packed, content, false, nullptr, m_log);
    return bytesToText(unpacked, content, charset, out, "Invalid compressed data (A)", m_log);
}

// Nothing is compressed here; the bytes only go through the encoding, and Decode takes them back.
bool ClsGzip::Encode(const DataBuffer& bytes, const XString& encoding, XString& out) {
    MethodCall call(*this, "Encode");
    return call.ends(_clsEncode(encoding).encodeBinary(bytes, out, false, m_log));
}

bool ClsGzip::Decode(const XString& text, const XString& encoding, DataBuffer& out) {
    MethodCall call(*this, "Decode");
    _clsEncode decoder;
    decoder.put_EncodingMode(encoding);
    return call.ends(decoder.decodeBinary(text, out, true, m_log));
}

// ---- XFDL ----

// Records of compressed data, each behind its length and the one of its content, with two bytes of zlib header.
bool ClsGzip::unAscGzip(const DataBuffer& records, DataBuffer& out, LogBase& log) {
    constexpr unsigned int kZlibHeaderSize = 2;
    _zvIoParams params;
    unsigned int pos = 0;
    while (pos < records.getSize()) {
        unsigned short packedSize = 0;
        unsigned short size = 0;
        // Each parseUint16 moves pos on by two. With a packedSize of 10 in the first record, pos
        // is 4 after both lengths, the deflate data are the 8 bytes from 6 on, and the next record
        // begins at 14.
        if (!records.parseUint16(pos, false, packedSize))
            return failWith(log, "Failed to get compressed len (asc-gzip)");
        if (!records.parseUint16(pos, false, size)) return failWith(log, "Failed to get uncompressed len (asc-gzip)");
        // A packedSize below 2 would make the subtraction further down wrap around to a huge
        // length. Comparing with what is left, instead of adding to pos, can't overflow.
        if (packedSize < kZlibHeaderSize || packedSize > records.getSize() - pos)
            return failWith(log, "Failed to get compressed data (asc-gzip).");
        unsigned int bytesLeft;
        if (!ZelvaneDeflate::inflateMemory(false, records.getData2() + pos + kZlibHeaderSize,
                                           packedSize - kZlibHeaderSize, bytesLeft, out, false, params, log))
            return failWith(log, "Failed to inflate asc-gzip");
        // Goes by the record's own length and not by what the decoder used, which also passes over
        // the checksum that zlib puts behind its data.
        pos += packedSize;
    }
    // Empty input never enters the loop and is a failure.
    return pos != 0;
}

bool ClsGzip::XfdlToXml(const XString& xfdl, XString& out) {
    MethodCall call(*this, "XfdlToXml");
    // The copy is taken before out is cleared, so xfdl and out may be one object.
    StringBuffer body(xfdl.getAnsi());
    out.clear();
    body.toCRLF();
    StringBuffer firstLine;
    if (const char* lineEnd = strchr(body.getString(), '\n')) {
        firstLine.appendN(body.getString(), static_cast<unsigned int>(lineEnd + 1 - body.getString()));
        firstLine.trim2();
        if (firstLine.beginsWithIgnoreCase("application/"))
            m_log.LogDataSb("firstLine", firstLine);
        else
            m_log.LogDataSize("firstLine", firstLine.getSize());  // it may be anybody's secret
        // lineEnd points into body, so it must not be used after this.
        body.removeChunk(0, static_cast<unsigned int>(lineEnd + 1 - body.getString()));
    } else {
        // The whole text is then taken as base64, and the empty firstLine sends it down the plain
        // gzip path.
        m_log.LogInfo("No LF found?");
    }
    DataBuffer packed, content;
    packed.appendEncoded(body.getString(), "base64");
    m_log.LogDataUint32("decodedSize", packed.getSize());

    // A first line like application/x-xfdl;content-encoding="asc-gzip" chooses the records; any
    // other goes to uncompressMemory, which takes one gzip stream.
    bool ok = firstLine.containsSubstringNoCase("asc-gzip") ? unAscGzip(packed, content, m_log)
                                                            : uncompressMemory(packed, content, nullptr);
    if (ok) {
        StringBuffer charset;
        content.getXmlCharset(charset);
        // A name with gzip in it tells of packing and not of characters, so it counts as no
        // charset and the fallback is used.
        if (charset.containsSubstringNoCase("gzip")) charset.clear();
        // A UTF-8 byte order mark outweighs what the XML declares, so this has to come after the
        // declaration was read.
        if (content.beginsWith("\xEF\xBB\xBF", 3)) charset.setString("utf-8");
        if (charset.getSize() != 0) m_log.LogDataSb("charset", charset);
        m_log.LogDataUint32("ungzippedSize", content.getSize());
        const char* const fallback = "windows-1252";
        const XString declared(charset.getSize() != 0 ? charset.getString() : fallback);
        // The second try is for a conversion that succeeds but yields no text, as a wrongly
        // declared charset may; one that fails outright isn't repeated.
        ok = dbToXStringLossy(declared, content, out, m_log) &&
             (!out.isEmpty() || dbToXStringLossy(XString(fallback), content, out, m_log));
    }
    return call.ends(ok);
}
