/*
 * Changes, converts, loads and saves one text, m_str, under the object's lock. Most methods take
 * the lock and leave the work to m_str. Conversions that can fail write to a local string or
 * buffer first, and m_str takes the result only after success. Text to append passes through
 * appendText where it might hold half a character. Objects given as arguments are read directly,
 * without their lock. Some methods call others that lock again, so the lock has to be re-entrant.
 */
#include "objects/ClsStringBuilder.h"

#include <new>

#include "core/base/MethodCall.h"
#include "core/codings/_clsEncode.h"
#include "core/files/FileSys.h"
#include "core/log/LogNull.h"
#include "core/strings/FileText.h"
#include "core/text/_zvPunyCode.h"
#include "objects/ClsBinData.h"

// Gives null when there is no memory for the object, rather than throwing, so callers have to test
// for it.
ClsStringBuilder* ClsStringBuilder::createNewCls() { return new (std::nothrow) ClsStringBuilder; }

// ---- Properties ----

int ClsStringBuilder::get_Length() const {
    CritSecExitor lock(this);
    return static_cast<int>(m_str.getNumChars());
}

int ClsStringBuilder::get_IntValue() const {
    CritSecExitor lock(this);
    return m_str.intValue();
}

void ClsStringBuilder::put_IntValue(int value) {
    CritSecExitor lock(this);
    // appendInt writes behind what is there, so the old text has to go first.
    m_str.clear();
    m_str.appendInt(value);
}

bool ClsStringBuilder::get_IsBase64() const {
    CritSecExitor lock(this);
    return m_str.getUtf8Sb().isBase64();
}

// ---- The whole text ----

bool ClsStringBuilder::GetAsString(XString& out) const {
    CritSecExitor lock(this);
    return out.copyFromX(m_str);
}

bool ClsStringBuilder::SetString(const XString& text) {
    CritSecExitor lock(this);
    return m_str.copyFromX(text);
}

void ClsStringBuilder::Clear() {
    CritSecExitor lock(this);
    m_str.clear();
}

void ClsStringBuilder::SecureClear() {
    CritSecExitor lock(this);
    m_str.secureClear();
}

bool ClsStringBuilder::ContentsEqual(const XString& text, bool caseSensitive) const {
    CritSecExitor lock(this);
    return caseSensitive ? m_str.equalsUtf8(text.getUtf8()) : m_str.equalsIgnoreCaseUtf8(text.getUtf8());
}

bool ClsStringBuilder::ContentsEqualSb(const ClsStringBuilder& other, bool caseSensitive) const {
    return ContentsEqual(other.m_str, caseSensitive);
}

bool ClsStringBuilder::ToCRLF() {
    CritSecExitor lock(this);
    // toCRLF answers a number, and only a negative one is a failure; 0 counts as success.
    return m_str.toCRLF() >= 0;
}

bool ClsStringBuilder::ToLF() {
    CritSecExitor lock(this);
    m_str.toLF();
    return true;
}

bool ClsStringBuilder::ToLowercase() {
    CritSecExitor lock(this);
    return m_str.toLowerCase();
}

bool ClsStringBuilder::ToUppercase() {
    CritSecExitor lock(this);
    return m_str.toUpperCase();
}

bool ClsStringBuilder::Trim() {
    CritSecExitor lock(this);
    m_str.trim2();
    return true;
}

bool ClsStringBuilder::TrimInsideSpaces() {
    CritSecExitor lock(this);
    m_str.trimInsideSpaces();
    return true;
}

bool ClsStringBuilder::EntityDecode() {
    CritSecExitor lock(this);
    return m_str.entityDecode();
}

void ClsStringBuilder::Obfuscate() {
    CritSecExitor lock(this);
    m_str.obfus();
}

void ClsStringBuilder::Unobfuscate() {
    CritSecExitor lock(this);
    m_str.unobfus();
}

bool ClsStringBuilder::PunyEncode() {
    CritSecExitor lock(this);
    LogNull log;
    XString encoded;
    return _zvPunyCode::punyEncode(m_str, encoded, log) && m_str.copyFromX(encoded);
}

bool ClsStringBuilder::PunyDecode() {
    CritSecExitor lock(this);
    LogNull log;
    XString decoded;
    return _zvPunyCode::punyDecode(m_str, decoded, log) && m_str.copyFromX(decoded);
}

// ---- Adding ----

// In UTF-8, the form in which appending never converts what is there already. An argument that was cut through a
// character keeps its half, which only UTF-16 can hold.
static bool appendText(XString& to, const XString& text) {
    constexpr int kSurrogates = 0xD800, kLast = 0xDFFF;
    // Only a text that exists in UTF-16 alone needs the check below. Once it is there in UTF-8, or
    // has no UTF-16 form, no half character can be saved.
    if (text.getUtf8Ready() || !text.getUtf16Ready()) return to.appendSbUtf8(text.getUtf8Sb());
    // The size is in bytes, two for each unit.
    const int units = static_cast<int>(text.getSizeUtf16() / 2);
    // Looking at the two ends is enough, since cutting a piece out of a text can split a surrogate
    // pair nowhere else.
    const int first = text.utf16CharAt(0), last = text.utf16CharAt(units - 1);
    // A text that ends in 0xD83D, the first half of a pair, goes to appendX and keeps it. A whole
    // pair at the end, such as 0xD83D 0xDE00, takes that way too, as the test doesn't look at the
    // neighbouring unit.
    const bool isCut = (first > kSurrogates && first <= kLast) || (last >= kSurrogates && last <= kLast);
    return isCut ? to.appendX(text) : to.appendSbUtf8(text.getUtf8Sb());
}

bool ClsStringBuilder::Append(const XString& text) {
    CritSecExitor lock(this);
    return appendText(m_str, text);
}

// Kept out of line, so that Append doesn't carry the temporary XString when the direct way works.
static __attribute__((noinline)) bool appendConverted(XString& to, const unsigned char* units) {
    XString converted;
    return converted.setFromUtf16_xe(units) && appendText(to, converted);
}

bool ClsStringBuilder::Append(const uint16_t* text) {
    const auto* units = reinterpret_cast<const unsigned char*>(text);
    CritSecExitor lock(this);
    // From cheap to costly: null adds nothing and succeeds, appendPlainUtf16 tries the units as
    // they are, and only when it declines are they converted. It must leave m_str alone when it
    // answers false, or text would be added twice.
    return !text || m_str.appendPlainUtf16(units) || appendConverted(m_str, units);
}

bool ClsStringBuilder::AppendSb(const ClsStringBuilder& other) { return Append(other.m_str); }

bool ClsStringBuilder::AppendLine(const XString& text, bool crlf) {
    CritSecExitor lock(this);
    // When only the line end fails, the text before it stays.
    return appendText(m_str, text) && m_str.appendUsAscii(crlf ? "\r\n" : "\n");
}

bool ClsStringBuilder::AppendInt(int value) { return AppendInt64(value); }

bool ClsStringBuilder::AppendInt64(long long value) {
    CritSecExitor lock(this);
    return m_str.appendInt64(value);
}

bool ClsStringBuilder::Prepend(const XString& text) {
    CritSecExitor lock(this);
    return m_str.prependUtf8(text.getUtf8());
}

bool ClsStringBuilder::AppendBd(const ClsBinData& data, const XString& charset, int offset, int numBytes) {
    CritSecExitor lock(this);
    const DataBuffer& bytes = data.m_data;
    // Negative values are refused before the casts, which would make huge numbers of them. An
    // offset equal to the size is refused as well, so empty data fails even with 0 and 0.
    if (offset < 0 || numBytes < 0 || static_cast<unsigned int>(offset) >= bytes.getSize()) return false;
    if (offset == 0 && numBytes == 0) return m_str.appendFromEncodingDb(bytes, charset.getUtf8());
    const unsigned int left = bytes.getSize() - static_cast<unsigned int>(offset);
    // With 10 bytes and offset 4, 6 are left: numBytes 0 takes these 6, and 7 is refused.
    // Comparing with what is left, not adding offset and count, avoids an overflow.
    const unsigned int n = numBytes ? static_cast<unsigned int>(numBytes) : left;
    return n <= left && m_str.appendFromEncodingN(bytes.getData2() + offset, n, charset.getUtf8());
}

bool ClsStringBuilder::AppendEncoded(const DataBuffer& bytes, const XString& encoding) {
    CritSecExitor lock(this);
    StringBuffer text;
    return bytes.encodeDB(encoding.getUtf8(), text, m_log) && m_str.appendSbUtf8(text);
}

// ---- Encodings ----

bool ClsStringBuilder::GetEncoded(const XString& encoding, const XString& charset, XString& out) const {
    CritSecExitor lock(this);
    LogNull log;
    _clsEncode encoder;
    encoder.put_EncodingMode(encoding);
    return encoder.encodeString(m_str, charset.getUtf8(), false, out, log);
}

bool ClsStringBuilder::GetDecoded(const XString& encoding, DataBuffer& out) const {
    CritSecExitor lock(this);
    LogNull log;
    _clsEncode decoder;
    decoder.put_EncodingMode(encoding);
    // What the caller had in out is gone even when decoding fails.
    out.clear();
    return decoder.decodeBinary(m_str, out, true, log);
}

bool ClsStringBuilder::Encode(const XString& encoding, const XString& charset) {
    MethodCall call(*this, "Encode");
    _clsEncode encoder;
    encoder.put_EncodingMode(encoding);
    XString encoded;
    // Set before the encoder fills the string, so that the interim copy of a secure text is
    // treated as m_str is.
    encoded.setSecureX(m_str.getSecureX());
    return encoder.encodeString(m_str, charset.getUtf8(), false, encoded, m_log) && m_str.copyFromX(encoded);
}

bool ClsStringBuilder::Decode(const XString& encoding, const XString& charset) {
    CritSecExitor lock(this);
    LogNull log;
    _clsEncode decoder;
    decoder.put_EncodingMode(encoding);
    XString decoded;
    decoded.setSecureX(m_str.getSecureX());
    return decoder.decodeString(m_str, charset.getUtf8(), false, decoded, log) && m_str.copyFromX(decoded);
}

bool ClsStringBuilder::DecodeAndAppend(const XString& text, const XString& encoding, const XString& charset) {
    CritSecExitor lock(this);
    LogNull log;
    _clsEncode decoder;
    decoder.put_EncodingMode(encoding);
    XString decoded;
    // The decoded text is to become part of m_str, so it takes over that string's setting, not the
    // one of the argument.
    decoded.setSecureX(m_str.getSecureX());
    return decoder.decodeString(text, charset.getUtf8(), false, decoded, log) && m_str.appendX(decoded);
}

// ---- Files ----

bool ClsStringBuilder::LoadFile(const XString& path, const XString& charset) {
    MethodCall call(*this, "LoadFile");
    return m_str.readFile(path.getUtf8(), charset.getUtf8(), &m_log);
}

// "ansi" may be UTF-8, and no script runs behind a mark.
static bool mayHaveMark(const XString& charset) { return !charset.isEmpty() && !charset.equalsIgnoreCaseUtf8("ansi"); }

bool ClsStringBuilder::WriteFile(const XString& path, const XString& charset, bool emitBom) {
    MethodCall call(*this, "WriteFile");
    DataBuffer bytes;
    // The mark needs both the caller's wish and a charset that may have one: with "ansi" or an
    // empty name emitBom has no effect. The file is opened only after the conversion succeeded.
    return textForFile(m_str, charset.getUtf8(), emitBom && mayHaveMark(charset), bytes, &m_log) &&
           FileSys::writeFileUtf8(path.getUtf8(), bytes, &m_log);
}

bool ClsStringBuilder::WriteFileIfModified(const XString& path, const XString& charset, bool emitBom) {
    // Held over both attempts, so that no other call on this object changes the text between them.
    CritSecExitor lock(this);
    // saveIfModified gets no log. When it fails, WriteFile tries once more, whether the content
    // differs or not, and its result and log entries are what the caller sees.
    return m_str.saveIfModified(path.getUtf8(), charset.getUtf8(), emitBom && mayHaveMark(charset)) ||
           WriteFile(path, charset, emitBom);
}
