#include "codec/deflate/ZelvaneDeflate.h"
#include "codec/gzip/ClsGzip.h"
#include "core/base/MethodCall.h"
#include "core/codings/_clsEncode.h"
#include "core/streams/_zvIoParams.h"

// gzip data that are, or come from, texts.

bool ClsGzip::UncompressFileToString(const XString& inPath, const XString& charset, XString& out,
                                     ProgressEvent* event) {
    MethodCall call(*this, "UncompressFileToString");
    DataBuffer content;
    bool ok = uncompressFileToMemory(inPath, content, event);
    if (ok)
        ok = dbToXStringLossy(charset, content, out, m_log);
    else
        m_log.LogError("Invalid compressed data (C)");
    return call.ends(ok);
}

bool ClsGzip::UncompressString(const DataBuffer& in, const XString& charset, XString& out, ProgressEvent* event) {
    MethodCall call(*this, "UncompressString");
    DataBuffer content;
    bool ok = uncompressMemory(in, content, event);
    if (ok)
        ok = dbToXStringLossy(charset, content, out, m_log);
    else
        m_log.LogError("Invalid compressed data (B)");
    return call.ends(ok);
}

bool ClsGzip::CompressStringENC(const XString& text, const XString& charset, const XString& encoding, XString& out) {
    MethodCall call(*this, "CompressStringENC");
    LogContextExitor inner(m_log, "compressStringENC");
    m_log.LogDataX("charset", charset);
    m_log.LogDataX("encoding", encoding);
    m_log.LogDataUint32("inStringLen", text.getSizeUtf8());
    DataBuffer bytes, packed;
    bool ok = prepInputString2(charset, text, bytes, false, false, m_log);
    m_log.LogDataUint32("preppedLen", bytes.getSize());
    ok = ok && compressToMemory(bytes, packed, nullptr);
    m_log.LogDataUint32("gzipOutNumBytes", packed.getSize());
    out.clear();
    ok = ok && _clsEncode(encoding).encodeBinary(packed, out, false, m_log);
    return call.ends(ok);
}

bool ClsGzip::UncompressStringENC(const XString& text, const XString& charset, const XString& encoding, XString& out) {
    MethodCall call(*this, "UncompressStringENC");
    LogContextExitor inner(m_log, "uncompressStringENC");
    DataBuffer packed, content;
    bool ok = _clsEncode(encoding).decodeData(text, packed, m_log) && uncompressMemory(packed, content, nullptr);
    out.clear();
    if (ok)
        ok = dbToXStringLossy(charset, content, out, m_log);
    else
        m_log.LogError("Invalid compressed data.");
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
    bool ok = prepInputString2(charset, text, bytes, false, false, m_log);
    m_log.LogDataUint32("inputLen", bytes.getSize());
    out.clear();
    ok = ok && ZelvaneDeflate::deflateDb(false, bytes, packed, m_level, nullptr, m_log) &&
         _clsEncode(encoding).encodeBinary(packed, out, false, m_log);
    return call.ends(ok);
}

bool ClsGzip::InflateStringENC(const XString& text, const XString& charset, const XString& encoding, XString& out) {
    MethodCall call(*this, "InflateStringENC");
    DataBuffer packed, content;
    bool ok = _clsEncode(encoding).decodeData(text, packed, m_log) &&
              ZelvaneDeflate::inflateDbPM(false, packed, content, false, nullptr, m_log);
    if (ok)
        ok = dbToXStringLossy(charset, content, out, m_log);
    else
        m_log.LogError("Invalid compressed data (A)");
    return ok;
}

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
        if (!records.parseUint16(pos, false, packedSize)) {
            log.LogError("Failed to get compressed len (asc-gzip)");
            return false;
        }
        if (!records.parseUint16(pos, false, size)) {
            log.LogError("Failed to get uncompressed len (asc-gzip)");
            return false;
        }
        if (packedSize < kZlibHeaderSize || packedSize > records.getSize() - pos) {
            log.LogError("Failed to get compressed data (asc-gzip).");
            return false;
        }
        unsigned int bytesLeft;
        if (!ZelvaneDeflate::inflateMemory(false, records.getData2() + pos + kZlibHeaderSize,
                                           packedSize - kZlibHeaderSize, bytesLeft, out, false, params, log)) {
            log.LogError("Failed to inflate asc-gzip");
            return false;
        }
        pos += packedSize;
    }
    return pos != 0;
}

bool ClsGzip::XfdlToXml(const XString& xfdl, XString& out) {
    MethodCall call(*this, "XfdlToXml");
    StringBuffer body(xfdl.getAnsi());
    out.clear();
    body.toCRLF();
    StringBuffer firstLine;
    if (const char* lineEnd = strchr(body.getString(), '\n')) {
        firstLine.appendN(body.getString(), static_cast<unsigned int>(lineEnd + 1 - body.getString()));
        firstLine.trim2();
        const bool isMediaType = firstLine.beginsWithIgnoreCase("application/");
        isMediaType ? m_log.LogDataSb("firstLine", firstLine) : m_log.LogDataSize("firstLine", firstLine.getSize());
        body.removeChunk(0, static_cast<unsigned int>(lineEnd + 1 - body.getString()));
    } else {
        m_log.LogInfo("No LF found?");
    }
    DataBuffer packed, content;
    packed.appendEncoded(body.getString(), "base64");
    m_log.LogDataUint32("decodedSize", packed.getSize());

    bool ok = firstLine.containsSubstringNoCase("asc-gzip") ? unAscGzip(packed, content, m_log)
                                                            : uncompressMemory(packed, content, nullptr);
    if (ok) {
        StringBuffer charset;
        content.getXmlCharset(charset);
        if (charset.containsSubstringNoCase("gzip")) charset.clear();
        if (content.beginsWith("\xEF\xBB\xBF", 3)) charset.setString("utf-8");
        if (charset.getSize() != 0) m_log.LogDataSb("charset", charset);
        m_log.LogDataUint32("ungzippedSize", content.getSize());
        const char* const fallback = "windows-1252";
        const XString declared(charset.getSize() != 0 ? charset.getString() : fallback);
        ok = dbToXStringLossy(declared, content, out, m_log) &&
             (!out.isEmpty() || dbToXStringLossy(XString(fallback), content, out, m_log));
    }
    return call.ends(ok);
}
