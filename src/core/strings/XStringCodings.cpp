/*
 * Puts the text into URL, base64, quoted-printable or hex coding and takes it out again, and also
 * handles character references and dates. To encode, extractForCoding moves the text's bytes into
 * a buffer and leaves the string empty; the coder then writes into m_utf8, and changedUtf8 makes
 * that the text. Decoding fills a buffer from the coded text, and setFromDb reads it in the
 * charset. Buffers between the two steps take over the string's m_secure flag.
 */
#include "core/codings/_clsEncode.h"
#include "core/codings/_zvUrlEncode.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "core/text/CodePages.h"
#include "core/time/_zvDateParser.h"
#include "html/HtmlCharacters.h"

// ---- Encoding: the text's bytes in a charset become text in the coding ----

// Nobody asks whether a text was encoded, and unencoded it may mean something else where it goes: "&" in a URL. So it
// never stays as it is.
bool XString::extractForCoding(const char* charsetName, DataBuffer& out) {
    // A text that the charset cannot express is encoded from its UTF-8 bytes instead. extractToDb
    // empties out at its start, so the second try finds nothing left from the first.
    if (extractToDb(charsetName, out) || extractToDb("utf-8", out)) return true;
    strongClear();
    return false;
}

bool XString::urlEncode(const char* charsetName) {
    DataBuffer bytes;
    bytes.m_secure = m_secure;
    if (!extractForCoding(charsetName, bytes)) return false;
    _zvUrlEncode::urlEncode(bytes, m_utf8);
    changedUtf8();
    return true;
}

bool XString::base64Encode(const char* charsetName) {
    DataBuffer bytes;
    bytes.m_secure = m_secure;
    if (!extractForCoding(charsetName, bytes)) return false;
    // The result is kept until changedUtf8 has run, because m_utf8 has been written to even if the
    // coder reports a failure.
    const bool ok = ContentCoding::encodeBase64_noCrLf(bytes.getData2(), bytes.getSize(), m_utf8);
    changedUtf8();
    return ok;
}

bool XString::qpEncode(const char* charsetName) {
    DataBuffer bytes;
    bytes.m_secure = m_secure;
    if (!extractForCoding(charsetName, bytes)) return false;
    const bool ok = ContentCoding().encodeQuotedPrintable(bytes.getData2(), bytes.getSize(), m_utf8);
    changedUtf8();
    return ok;
}

bool XString::hexEncode(const char* charsetName) {
    DataBuffer bytes;
    bytes.m_secure = m_secure;
    if (!extractForCoding(charsetName, bytes)) return false;
    bytes.toHexString(m_utf8);
    changedUtf8();
    return true;
}

// ---- Decoding ----

// Letters that stand there unencoded are read in the charset, too.
static const StringBuffer& textToDecode(const XString& text, const char* charsetName) {
    return XString::charsetToCodePage(XString(charsetName)) == kUtf8 ? text.getUtf8Sb() : text.getUsAsciiSb();
}

bool XString::urlDecode(const char* charsetName) {
    DataBuffer bytes;
    bytes.m_secure = m_secure;
    _zvUrlEncode::urlDecode(textToDecode(*this, charsetName).getString(), bytes);
    setFromDb(charsetName, bytes);
    return true;
}

bool XString::base64Decode(const char* charsetName) {
    DataBuffer bytes;
    bytes.m_secure = m_secure;
    // Base64 is written in ASCII characters, so either 8-bit form will do. The charset matters
    // only for the decoded bytes.
    const StringBuffer& text = ansiFirst();
    ContentCoding::decodeBase64ToDb(text.getString(), text.getSize(), bytes);
    return setFromDb(charsetName, bytes);
}

bool XString::qpDecode(const char* charsetName) {
    DataBuffer bytes;
    bytes.m_secure = m_secure;
    const StringBuffer& text = textToDecode(*this, charsetName);
    ContentCoding().decodeQuotedPrintable(text.getString(), text.getSize(), bytes);
    return setFromDb(charsetName, bytes);
}

bool XString::hexDecode(const char* charsetName) {
    DataBuffer bytes;
    bytes.m_secure = m_secure;
    ansiFirst().hexStringToBinary(bytes);
    return setFromDb(charsetName, bytes);
}

bool XString::qbDecode() {
    if (!makeUtf8()) return false;
    // The decoder works on m_utf8 in place and its result is returned directly, so the change is
    // announced beforehand.
    changedUtf8();
    LogNull log;
    return ContentCoding::QB_DecodeToUtf8(m_utf8, log);
}

bool XString::entityDecode() {
    if (!makeUtf8()) return false;
    HtmlReferences references;
    references.set = HtmlReferences::kAll;
    // m_utf8 is the input here, so the result needs a buffer of its own until decoding is done.
    StringBuffer decoded;
    decoded.setSecureBuf(m_secure);
    return references.decode(m_utf8.getString(), m_utf8.getSize(), decoded) && setFromSbUtf8(decoded);
}

bool XString::reencode(const char* fromEncoding, const char* toEncoding) {
    // Both names are checked before the text is touched, so an unknown one changes nothing.
    if (!_clsEncode::parseEncodingName(fromEncoding) || !_clsEncode::parseEncodingName(toEncoding)) return false;
    LogNull log;
    _clsEncode encoder;
    DataBuffer bytes;
    bytes.m_secure = true;
    encoder.put_EncodingMode(fromEncoding);
    if (!encoder.decodeBinary(*this, bytes, true, log)) return false;
    // The text is given up only after decoding has succeeded. From hex to base64, "4142" becomes
    // the bytes 41 42 and then "QUI=".
    clear();
    encoder.put_EncodingMode(toEncoding);
    return encoder.encodeBinary(bytes, *this, false, log);
}

void XString::obfus() {
    if (!makeUtf8()) return;
    m_utf8.obfus();
    changedUtf8();
}

void XString::unobfus() {
    if (!makeUtf8()) return;
    m_utf8.unobfus();
    changedUtf8();
}

// ---- Dates ----

bool XString::getSystemTime(ZelvaneSysTime& out) const {
    return _zvDateParser::AtomDateToSysTime(utf8First(), out, nullptr);
}

// Stores the time as the text of an Atom date, the format that getSystemTime parses.
bool XString::loadSystemTime(ZelvaneSysTime& t) {
    StringBuffer text;
    _zvDateParser::SysTimeToAtomDate(t, text, false);
    return takeFromUtf8Sb(text);
}
