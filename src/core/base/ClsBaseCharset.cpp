#include "core/base/ClsBase.h"
#include "core/buffers/DataBuffer.h"
#include "core/codings/_clsEncode.h"
#include "core/strings/ConvertText.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"
#include "core/text/_zvCharset.h"
#include "core/text/_zvUtf.h"
#include "core/text/CodePages.h"
#include "core/text/EncodingConvert.h"

// Sets the charset by a name that may begin with "bom:". True when the name asks for a byte-order mark.
static bool parseCharset(const XString& charsetName, _zvCharset& charset) {
    static constexpr char kPrefix[] = "bom:";
    StringBuffer name(charsetName.getUtf8());
    name.toLowerCase();
    bool bomRequested = name.beginsWith(kPrefix);
    charset.setByName(name.getString() + (bomRequested ? sizeof kPrefix - 1 : 0));
    return bomRequested;
}

static bool wantsBom(const _zvCharset& charset, bool bomRequested) {
    return charset.m_bomMode != _zvCharset::kBomForbidden &&
           (bomRequested || charset.m_bomMode == _zvCharset::kBomWanted);
}

static constexpr int kIso8859_1 = 28591;

static bool convert(int codePage, bool withBom, const XString& in, DataBuffer& out) {
    static constexpr int kWindows1252 = 1252;
    out.clear();
    if (withBom) return in.getConvertedWithPreamble_cp(codePage, out);
    return in.getConverted_cp(codePage == kIso8859_1 ? kWindows1252 : codePage, out);
}

bool ClsBase::xstringToDb_cp(int codePage, bool withPreamble, const XString& in, DataBuffer& out, LogBase& log) {
    bool converted = convert(codePage, withPreamble, in, out);
    if (!converted && log.m_verboseLogging) {
        log.LogError("Warning: Character encoding conversion not completely successful.");
        log.LogDataLong("codePage", codePage);
        log.LogDataUint32("szUtf8", in.getSizeUtf8());
        log.LogDataUint32("outSize", out.getSize());
    }
    return converted;
}

bool ClsBase::xstringToDb(const XString& charsetName, const XString& in, DataBuffer& out, LogBase& log) {
    _zvCharset charset;
    bool bomRequested = parseCharset(charsetName, charset);
    return xstringToDb_cp(charset.getCodePage(), wantsBom(charset, bomRequested), in, out, log);
}

bool ClsBase::prepInputString(const _zvCharset& charset, const XString& in, DataBuffer& out, bool bomRequested,
                              bool logCharsetHint, bool leaveContextOnFailure, LogBase& log) {
    out.m_secure = true;
    const_cast<XString&>(in).setSecureX(true);  // changes only what becomes of its memory
    const bool isKnown = in.is7bit() || charset.isKnown(log);
    if (isKnown && convert(charset.getCodePage(), wantsBom(charset, bomRequested), in, out)) return true;

    if (isKnown) {
        StringBuffer cause("The charset \"");
        cause.append2(charset.getName(), "\" lacks a character of the text");
        cause.append(logCharsetHint ? ": set Charset to one that has it, such as \"utf-8\"." : ".");
        failWith(log, "Character encoding conversion failed.", cause.getString());
        log.LogData("Charset", charset.getName());
        log.LogDataUint32("ConvertedToNumBytes", out.getSize());
    }
    if (leaveContextOnFailure) {
        logSuccessFailure2(false, log);
        log.LeaveContext();
    }
    return false;
}

bool ClsBase::prepInputString2(const XString& charsetName, const XString& in, DataBuffer& out, bool logCharsetHint,
                               bool leaveContextOnFailure, LogBase& log) {
    _zvCharset charset;
    bool bomRequested = parseCharset(charsetName, charset);
    return prepInputString(charset, in, out, bomRequested, logCharsetHint, leaveContextOnFailure, log);
}

static bool toText(int codePage, const DataBuffer& in, XString& out, bool& exact, LogBase& log) {
    static constexpr int kLastBinaryEncoding = 99;
    exact = true;
    if (codePage >= 1 && codePage <= kLastBinaryEncoding) {
        _clsEncode encoder;
        encoder.put_EncodingModeInt(codePage);
        return encoder.encodeBinary(in, out, true, log);
    }
    if (codePage == kUtf8) return out.appendUtf8N(reinterpret_cast<const char*>(in.getData2()), in.getSize());
    EncodingConvert converter;
    converter.setErrorAction(EncodingConvert::kKeepByte);
    DataBuffer utf8;
    utf8.m_secure = in.m_secure;
    // Under the name of Latin-1 there are the letters of Windows, too, as it is written above.
    exact = codePage == kIso8859_1 ? convertWebText(codePage, in.getData2(), in.getSize(), utf8, log)
                                   : converter.EncConvert(codePage, kUtf8, in.getData2(), in.getSize(), utf8, log);
    if (converter.m_hadLoss) warnOfBadBytes(log);
    return !utf8.isIncomplete() && out.appendUtf8N(reinterpret_cast<const char*>(utf8.getData2()), utf8.getSize());
}

bool ClsBase::dbToXString_cp(int codePage, const DataBuffer& in, XString& out, LogBase& log) {
    bool exact;
    return toText(codePage, in, out, exact, log) && exact;
}

bool ClsBase::dbToXStringLossy_cp(int codePage, const DataBuffer& in, XString& out, LogBase& log) {
    bool exact;
    return toText(codePage, in, out, exact, log);
}

static int codePageOf(const XString& charsetName) {
    _zvCharset charset;
    parseCharset(charsetName, charset);
    return charset.getCodePage();
}

bool ClsBase::dbToXString(const XString& charsetName, const DataBuffer& in, XString& out, LogBase& log) {
    return dbToXString_cp(codePageOf(charsetName), in, out, log);
}

bool ClsBase::dbToXStringLossy(const XString& charsetName, const DataBuffer& in, XString& out, LogBase& log) {
    return dbToXStringLossy_cp(codePageOf(charsetName), in, out, log);
}
