/*
 * Keeps a run of bytes in m_data and moves it in and out as raw bytes, encoded text, charset text,
 * integers and files. Text to be appended is first decoded or converted into a separate buffer,
 * which joins m_data only after that step succeeded; appendDecoded and appendText do this for
 * their public callers. The loads instead clear m_data first and fill it in place. Chunk readers
 * settle their range before they touch the bytes, and the integer getters share uintAt.
 */
#include "objects/ClsBinData.h"

#include <algorithm>
#include <cstdlib>
#include <new>

#include "core/base/MethodCall.h"
#include "core/codings/_clsEncode.h"
#include "core/strings/XString.h"
#include "core/text/_zvCharset.h"
#include "core/text/_zvUtf.h"
#include "core/text/CodePages.h"
#include "objects/ClsStringBuilder.h"

// Null when memory runs out, since nothrow new doesn't throw; the caller has to check.
ClsBinData* ClsBinData::createNewCls() { return new (std::nothrow) ClsBinData; }

bool ClsBinData::_toString(XString& out) const {
    CritSecExitor lock(this);
    StringBuffer text;
    return m_data.encodeDB("base64", text) && out.takeFromUtf8Sb(text);
}

int ClsBinData::get_NumBytes() {
    const PropertyRead read(*this);
    return static_cast<int>(m_data.getSize());
}

// ---- The whole ----

bool ClsBinData::Clear() {
    MethodCall call(*this, "Clear");
    m_data.clear();
    return true;
}

bool ClsBinData::SecureClear() {
    MethodCall call(*this, "SecureClear");
    m_data.secureClear();
    return true;
}

bool ClsBinData::GetBinary(DataBuffer& out) {
    MethodCall call(*this, "GetBinary");
    out.clear();
    return out.append(m_data);
}

bool ClsBinData::LoadBinary(const DataBuffer& bytes) {
    MethodCall call(*this, "LoadBinary");
    // Loading the object's own buffer must stop here: the clear below would empty the source
    // before it is copied.
    if (&bytes == &m_data) return true;
    m_data.clear();
    return m_data.append(bytes);
}

bool ClsBinData::GetEncoded(const XString& encoding, XString& out) {
    MethodCall call(*this, "GetEncoded");
    return _clsEncode(encoding).encodeBinary(m_data, out, false, m_log);
}

bool ClsBinData::GetEncodedSb(const XString& encoding, ClsStringBuilder& out) {
    MethodCall call(*this, "GetEncodedSb");
    _clsEncode encoder;
    encoder.put_EncodingMode(encoding);
    // The flag true keeps what the builder already holds and adds the encoded text behind it;
    // GetEncoded passes false.
    return encoder.encodeBinary(m_data, out.m_str, true, m_log);
}

// Shared by LoadEncoded and the two AppendEncoded calls. A load decodes straight into the emptied
// m_data, so the old bytes are gone even when decoding fails. An append decodes into a buffer of
// its own, and text that can't be decoded adds nothing.
bool ClsBinData::appendDecoded(const XString& text, const XString& encoding, bool append) {
    _clsEncode decoder;
    decoder.put_EncodingMode(encoding);
    if (!append) {
        m_data.clear();
        return decoder.decodeBinary(text, m_data, true, m_log);
    }
    DataBuffer decoded;
    // The temporary buffer takes over the m_secure setting, so that the decoded copy is handled
    // the way m_data itself is.
    decoded.m_secure = m_data.m_secure;
    return decoder.decodeBinary(text, decoded, true, m_log) && m_data.append(decoded);
}

bool ClsBinData::LoadEncoded(const XString& text, const XString& encoding) {
    MethodCall call(*this, "LoadEncoded");
    return appendDecoded(text, encoding, false);
}

bool ClsBinData::GetString(const XString& charset, XString& out) {
    MethodCall call(*this, "GetString");
    // The conversion below appends, so the old text has to go first.
    out.clear();
    return out.appendFromEncodingDb(m_data, charset.getUtf8(), &m_log);
}

bool ClsBinData::ContentsEqual(const ClsBinData& other) {
    MethodCall call(*this, "Equals");
    return m_data.equals(other.m_data);
}

bool ClsBinData::LoadFile(const XString& path) {
    MethodCall call(*this, "LoadFile");
    // The old contents are dropped before the file is opened; a failed load doesn't bring them
    // back.
    m_data.clear();
    return m_data.loadFileX(path, m_log);
}

bool ClsBinData::WriteFile(const XString& path) {
    MethodCall call(*this, "WriteFile");
    return m_data.saveToFileUtf8(path.getUtf8(), &m_log);
}

// ---- Appending ----

bool ClsBinData::AppendBd(const ClsBinData& other) {
    MethodCall call(*this, "AppendBd");
    return m_data.append(other.m_data);
}

bool ClsBinData::AppendBinary(const DataBuffer& bytes) {
    MethodCall call(*this, "AppendBinary");
    return m_data.append(bytes);
}

bool ClsBinData::AppendByte(int value) {
    MethodCall call(*this, "AppendByte");
    // Values out of range are set to 255, not cut to their low byte: 300 and -1 both append FF,
    // where a plain cast would turn 300 into 2C.
    return m_data.appendChar(static_cast<unsigned char>(value < 0 || value > 255 ? 255 : value));
}

bool ClsBinData::AppendInt2(int value, bool littleEndian) {
    MethodCall call(*this, "AppendInt2");
    // Only the low 16 bits count, and nothing is refused: 65537 is written as 1. -2 becomes FFFE,
    // stored as FE FF in little-endian order and FF FE in big-endian.
    const auto bits = static_cast<unsigned int>(value) & 0xFFFF;
    return littleEndian ? m_data.appendUint16_le(bits) : m_data.appendUint16_be(bits);
}

bool ClsBinData::AppendInt4(int value, bool littleEndian) {
    MethodCall call(*this, "AppendInt4");
    const auto bits = static_cast<unsigned int>(value);
    return littleEndian ? m_data.appendUint32_le(bits) : m_data.appendUint32_be(bits);
}

bool ClsBinData::AppendEncoded(const XString& text, const XString& encoding) {
    MethodCall call(*this, "AppendEncoded");
    return appendDecoded(text, encoding, true);
}

bool ClsBinData::AppendEncodedSb(const ClsStringBuilder& text, const XString& encoding) {
    MethodCall call(*this, "AppendEncodedSb");
    return appendDecoded(text.m_str, encoding, true);
}

// Looks the name up for the appending methods and logs the one that isn't found, so that callers
// can just return false.
bool ClsBinData::findCharset(const XString& name, _zvCharset& charset) {
    if (charset.setByName(name.getUtf8())) return true;
    m_log.LogDataX("charset", name);
    return failWith(m_log, "Unrecognized charset.");
}

// The text is converted into a buffer of its own. When the charset is unknown or lacks a
// character, m_data hasn't been touched yet and no half-converted text stays behind.
bool ClsBinData::appendText(const XString& text, const XString& charsetName) {
    _zvCharset charset;
    DataBuffer bytes;
    bytes.m_secure = m_data.m_secure;
    if (!findCharset(charsetName, charset)) return false;
    if (text.getConverted(charset, bytes)) return m_data.append(bytes);
    m_log.LogDataX("charset", charsetName);
    return failWith(m_log, "The charset lacks some of the text's characters.");
}

bool ClsBinData::AppendString(const XString& text, const XString& charset) {
    MethodCall call(*this, "AppendString");
    return appendText(text, charset);
}

bool ClsBinData::AppendSb(const ClsStringBuilder& text, const XString& charset) {
    MethodCall call(*this, "AppendSb");
    return appendText(text.m_str, charset);
}

bool ClsBinData::AppendBom(const XString& charsetName) {
    MethodCall call(*this, "AppendBom");
    _zvCharset charset;
    if (!findCharset(charsetName, charset)) return false;
    const _zvUtf::Mark* const mark = _zvUtf::markOf(charset.getCodePage());
    // True without appending in two cases: the charset has no mark, or its code units are four
    // bytes wide. Otherwise the bytes of the mark are added at the current end, so a caller who
    // wants it in front calls this before appending text.
    return !mark || codeUnitSize(mark->codePage) == 4 || m_data.append(mark->bytes, mark->size);
}

bool ClsBinData::AppendPadded(const XString& text, const XString& charsetName, bool padWithSpace, int fieldLen) {
    MethodCall call(*this, "AppendPadded");
    _zvCharset charset;
    // A field length of zero or less is refused before the charset is looked up, and without a log
    // message.
    if (fieldLen <= 0 || !findCharset(charsetName, charset)) return false;

    DataBuffer field;
    field.m_secure = m_data.m_secure;
    if (!text.getConverted(charset, field)) {
        m_log.LogDataX("charset", charsetName);
        return failWith(m_log, "Failed to get input string in indicated charset");
    }
    const auto length = static_cast<unsigned int>(fieldLen);
    // The length is compared after the conversion, in bytes and not in characters: two letters
    // that take two bytes each in the charset need a fieldLen of 4.
    if (field.getSize() > length) {
        m_log.LogDataLong("fieldLen", fieldLen);
        m_log.LogDataUint32("inputStrLen", field.getSize());
        return failWith(m_log, "Input string longer than fieldLen");
    }
    // The size check above keeps this subtraction from wrapping. A text of 3 bytes in a field of 5
    // gets two padding bytes. Padding is done on the separate buffer, so m_data receives the whole
    // field or, if padding fails, nothing.
    return field.appendCharN(padWithSpace ? ' ' : '\0', length - field.getSize()) && m_data.append(field);
}

// ---- Reading ranges ----

unsigned int ClsBinData::uintAt(int index, unsigned int width, bool littleEndian) const {
    // Takes the lock itself because the four getters that call it don't. A width of 2 reads two
    // bytes, any other width four. A negative index or a failed read gives 0, which callers can't
    // tell from a stored 0.
    CritSecExitor lock(this);
    if (index < 0) return 0;
    auto pos = static_cast<unsigned int>(index);
    unsigned short small = 0;
    unsigned int value = 0;
    if (width == sizeof small) return m_data.parseUint16(pos, littleEndian, small) ? small : 0;
    return m_data.parseUint32(pos, littleEndian, value) ? value : 0;
}

int ClsBinData::GetInt2(int index, bool littleEndian) const {
    // The cast to 16 bits brings the sign back: stored FFFE reads as -2 here and as 65534 in
    // GetUInt2.
    return static_cast<int16_t>(uintAt(index, 2, littleEndian));
}
int ClsBinData::GetInt4(int index, bool littleEndian) const { return static_cast<int>(uintAt(index, 4, littleEndian)); }
unsigned int ClsBinData::GetUInt2(int index, bool littleEndian) const { return uintAt(index, 2, littleEndian); }
unsigned int ClsBinData::GetUInt4(int index, bool littleEndian) const { return uintAt(index, 4, littleEndian); }

// Shortens numBytes to what is left behind the offset. With 10 bytes, offset 7 and numBytes 5, it
// becomes 3. A negative numBytes turns into a huge unsigned value, so the minimum picks the whole
// rest. An offset equal to the size is already refused.
bool ClsBinData::clampChunk(int offset, int& numBytes) {
    // A negative offset becomes a very large number here (-1 gives 4294967295), so the one
    // comparison below also catches it.
    const auto start = static_cast<unsigned int>(offset);
    if (start >= m_data.getSize()) {
        m_log.LogError("There is no data at this offset.");
        m_log.LogDataLong("offset", offset);
        m_log.LogDataUint32("numBytes", m_data.getSize());
        return false;
    }
    numBytes = static_cast<int>(std::min(static_cast<unsigned int>(numBytes), m_data.getSize() - start));
    return true;
}

bool ClsBinData::GetBinaryChunk(int offset, int numBytes, DataBuffer& out) {
    MethodCall call(*this, "GetBinaryChunk");
    out.clear();
    // The clamp has to run first: it changes numBytes, which the copy then uses, and it guarantees
    // that the offset lies within the data.
    return clampChunk(offset, numBytes) && out.append(m_data.getData2() + offset, static_cast<unsigned int>(numBytes));
}

bool ClsBinData::GetEncodedChunk(int offset, int numBytes, const XString& encoding, XString& out) {
    MethodCall call(*this, "GetEncodedChunk");
    out.clear();
    StringBuffer text;
    return clampChunk(offset, numBytes) &&
           m_data.getEncodedRange(encoding.getUtf8(), static_cast<unsigned int>(offset),
                                  static_cast<unsigned int>(numBytes), text) &&
           out.takeFromUtf8Sb(text);
}

bool ClsBinData::GetTextChunk(int startIdx, int numBytes, const XString& charset, XString& out) {
    MethodCall call(*this, "GetTextChunk");
    out.clear();
    // Unlike the other chunk readers, this one refuses a range that runs past the end instead of
    // shortening it. The sum is made in 64 bits, since startIdx + numBytes could overflow an int.
    // An empty range right at the end passes.
    if (startIdx < 0 || numBytes < 0 || int64_t{startIdx} + numBytes > m_data.getSize()) return false;
    DataBuffer chunk;
    // The chunk only points into m_data, without a copy, so m_data mustn't change before the
    // conversion is done.
    chunk.borrowData(m_data.getData2() + startIdx, static_cast<unsigned int>(numBytes));
    return out.appendFromEncodingDb(chunk, charset.getUtf8(), &m_log);
}

int ClsBinData::FindString(const XString& text, int startIdx, const XString& charset) {
    MethodCall call(*this, "FindString");
    DataBuffer wanted;
    // The text is searched for in the first of these charsets that can express it: the given one,
    // then ANSI, then UTF-8. Clearing each time removes what a failed attempt left.
    for (const char* name : {charset.getUtf8(), "ansi", "utf-8"}) {
        wanted.clear();
        if (text.getConverted(name, wanted)) break;
    }
    bool found = false;
    const unsigned int index = m_data.findBytesIdx(wanted.getData2(), wanted.getSize(), found,
                                                   static_cast<unsigned int>(std::max(startIdx, 0)));
    // The result is a byte position counted from the start of the data, not from startIdx. Empty
    // data gives -1 whatever the search reports. A negative startIdx was raised to 0.
    return found && !m_data.empty() ? static_cast<int>(index) : -1;
}

// ---- Removing ----

void ClsBinData::RemoveByteVal(int value) {
    MethodCall call(*this, "RemoveByteVal");
    // The sign is dropped and then only the low byte is kept: -65 removes the same bytes as 65,
    // and 256 removes zero bytes. The 64-bit llabs also copes with the smallest int, which has no
    // positive counterpart in 32 bits.
    m_data.removeByteValue(static_cast<unsigned char>(std::llabs(value)));
}

bool ClsBinData::RemoveChunk(int offset, int numBytes) {
    MethodCall call(*this, "RemoveChunk");
    if (offset < 0) return false;
    const auto start = static_cast<unsigned int>(offset);
    if (numBytes <= 0 || start >= m_data.getSize()) return true;
    // Compared with the rest rather than by adding offset and numBytes, which could overflow. When
    // the range reaches the end, cutting the size is enough: of 10 bytes, offset 4 with numBytes 6
    // or more leaves 4. A shorter range is taken out of the middle.
    if (static_cast<unsigned int>(numBytes) >= m_data.getSize() - start) {
        m_data.setDataSize_CAUTION(start);
    } else {
        m_data.removeChunk(offset, numBytes);
    }
    return true;
}
