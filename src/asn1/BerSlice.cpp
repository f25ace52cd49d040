/*
 * Walks BER in place and turns elements into numbers, text, times and octets. The private
 * constructor does the checking: it reads the header, measures the element and becomes none when
 * that fails, so the other methods can rely on content that lies within the data. first() and
 * encapsulated() go one level down and next() stays on its level, which bounds the recursion of
 * isWellFormed and getOctets. Getters test the identifier first, then convert.
 */
#include "asn1/BerSlice.h"

#include <cstring>

#include "asn1/Asn1.h"
#include "asn1/BerHeader.h"
#include "asn1/OidText.h"
#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "core/strings/ConvertText.h"
#include "core/strings/StringBuffer.h"
#include "core/text/CodePages.h"
#include "core/text/EncodingConvert.h"
#include "core/time/_zvDateParser.h"
#include "core/time/ZelvaneSysTime.h"
#include "crypto/bigint/ZelvaneMp.h"

// ---- Finding an element's end ----

static constexpr unsigned int kEndMarkSize = 2;

// How far the content of an indefinite length reaches, without its end mark.
static bool measureIndefinite(const unsigned char* content, unsigned int room, int level, unsigned int& size) {
    // Counts open indefinite lengths in one pass instead of recursing. Definite elements are
    // skipped whole, since marks inside them are theirs. With 30 80 02 01 05 00 00 00 00, `open`
    // rises to 2, the mark at 5 lowers it to 1 and the one at 7 to 0, so the size is 7.
    int open = 1;
    for (unsigned int at = 0; at < room;) {
        BerHeader header;
        if (!header.parseAsnHeader(content + at, room - at)) return false;
        if (header.endOfContents) --open;
        if (open == 0) {
            size = at;
            return true;
        }
        if (header.indefinite) {
            if (!header.constructed || level + open > Asn1::kMostLevels) return false;
            ++open;
        }
        at += header.headerLength;
        // Compared with what is left, because at + contentLength could wrap around for a length
        // near 2^32.
        if (header.contentLength > room - at) return false;
        at += header.contentLength;
    }
    return false;
}

BerSlice::BerSlice(const DataBuffer& data) : BerSlice(data.getData2(), data.getSize()) {}

BerSlice::BerSlice(const unsigned char* data, unsigned int room, int level) {
    // No room is the regular end of a list, as next() finds it behind the last element: none, but
    // not damaged.
    if (!data || !room) return;
    m_data = data;
    m_room = room;
    m_level = static_cast<unsigned char>(level);
    if (level <= Asn1::kMostLevels && readHeader()) return;
    *this = BerSlice();
    m_damaged = true;
}

bool BerSlice::readHeader() {
    BerHeader header;
    if (!header.parseAsnHeader(m_data, m_room) || header.endOfContents) return false;
    m_tag = header.tag;
    // Ten octets at most: five for the tag and five for the length.
    m_headerSize = static_cast<unsigned char>(header.headerLength);
    m_contentSize = header.contentLength;
    const unsigned int left = m_room - m_headerSize;
    if (m_contentSize > left) return false;
    // contentLength is 0 for an indefinite length; measureIndefinite puts the real size in its
    // place. A primitive element can't have one.
    if (header.indefinite && !(header.constructed && measureIndefinite(content(), left, m_level, m_contentSize)))
        return false;
    // The end mark counts here, so that next() lands behind it and not on it.
    m_size = m_headerSize + m_contentSize + (header.indefinite ? kEndMarkSize : 0);
    return true;
}

// ---- Walking ----

bool BerSlice::isWellFormed() const {
    // The loop stops early at a constructed part that fails its own check, which leaves `inner`
    // set, or at a damaged one, which leaves none with the flag. Both make the result false.
    BerSlice inner = first();
    while (inner && (!inner.isConstructed() || inner.isWellFormed())) inner = inner.next();
    return m_size && !inner && !inner.isDamaged();
}

BerSlice BerSlice::part(int index) const {
    BerSlice found = index < 0 ? BerSlice() : first();
    while (found && index--) found = found.next();
    return found;
}

BerSlice BerSlice::find(unsigned char identifier, int skip) const {
    // `skip` goes down at matches alone, thanks to the order of the tests. With skip = 1 the first
    // match lowers it to 0 and the second is returned.
    BerSlice found = first();
    while (found && !(found.is(identifier) && skip-- <= 0)) found = found.next();
    return found;
}

int BerSlice::numParts() const {
    int count = 0;
    // Stops at damage too, so the count is then that of the parts before it.
    for (BerSlice inner = first(); inner; inner = inner.next()) ++count;
    return count;
}

BerSlice BerSlice::encapsulated() const {
    // The content of a BIT STRING begins with the number of its unused bits, which is no part of
    // the inner element.
    const unsigned int skipped = is(kBitString) && m_contentSize ? 1 : 0;
    return isConstructed() ? BerSlice() : BerSlice(content() + skipped, m_contentSize - skipped, m_level + 1);
}

// ---- Octets ----

bool BerSlice::equals(const BerSlice& other) const {
    // Compares encodings, not values: the same content under a long and a short form of the length
    // is unequal.
    return m_size && m_size == other.m_size && !memcmp(m_data, other.m_data, m_size);
}

bool BerSlice::contentEquals(const unsigned char* octets, unsigned int n) const {
    return m_size && n == m_contentSize && (!n || !memcmp(content(), octets, n));
}

bool BerSlice::appendTo(DataBuffer& out) const { return m_size && out.append(m_data, m_size); }
bool BerSlice::appendContent(DataBuffer& out) const { return m_size && out.append(content(), m_contentSize); }

bool BerSlice::appendContentHex(StringBuffer& out) const {
    return m_size && (!m_contentSize || out.appendHexDataNoWS(content(), m_contentSize, false));
}

bool BerSlice::appendContentDecimal(StringBuffer& out) const {
    constexpr unsigned int kMostOctets = 1024;  // the time goes with the square
    mp_int number;
    StringBuffer digits;
    if (!m_contentSize || m_contentSize > kMostOctets ||
        !ZelvaneMp::mpint_from_bytes(number, content(), static_cast<int>(m_contentSize)))
        return false;
    ZelvaneMp::mpint_to_radix(number, digits, 10);
    // Zero may come back without digits.
    return out.append(digits.getSize() ? digits.getString() : "0");
}

bool BerSlice::appendContentBase64(StringBuffer& out) const {
    return m_size && ContentCoding::encodeBase64_noCrLf(content(), m_contentSize, out);
}

bool BerSlice::getOctets(DataBuffer& out) const {
    if (!isConstructed()) return appendContent(out);
    // The content includes the headers of the pieces, so its size is an upper bound for their
    // octets. The first test keeps the sum from wrapping.
    if (m_contentSize > UINT32_MAX - out.getSize() || !out.ensureBuffer(out.getSize() + m_contentSize)) return false;
    BerSlice piece = first();
    for (; piece; piece = piece.next()) {
        // A piece may be constructed itself, hence the test of class and number without the form.
        // On false, `out` may already hold earlier pieces.
        if (piece.asnClass() != Asn1::kUniversal || piece.tag() != Asn1::kOctetString) return false;
        if (!piece.getOctets(out)) return false;
    }
    return !piece.isDamaged();
}

bool BerSlice::getBits(DataBuffer& out) const {
    // The identifier is compared with its form, so a constructed BIT STRING (23) is refused.
    return is(kBitString) && m_contentSize && out.append(content() + 1, m_contentSize - 1);
}

// ---- Identifiers and numbers ----

bool BerSlice::getOid(StringBuffer& out) const {
    // An unfinished last arc would be dropped, and the text be that of another identifier.
    return is(kOid) && m_contentSize && content()[m_contentSize - 1] < 0x80 &&
           oidOctetsToText(content(), m_contentSize, false, out);
}

bool BerSlice::isOid(const char* dottedText) const {
    StringBuffer text;
    return getOid(text) && text.equals(dottedText);
}

bool BerSlice::getUint32(uint32_t& out) const {
    if (!(is(kInteger) || is(kEnumerated)) || !m_contentSize || *content() >= 0x80) return false;
    // The range is tested in each round, so `value` stays below 2^40 and leading zeros do no harm:
    // 00 FF FF FF FF gives 4294967295, while 01 00 00 00 00 fails at its last octet.
    uint64_t value = 0;
    for (unsigned int i = 0; i < m_contentSize; ++i) {
        value = value << 8 | content()[i];
        if (value > UINT32_MAX) return false;
    }
    out = static_cast<uint32_t>(value);
    return true;
}

// ---- Texts ----

static bool appendWithoutZeros(const unsigned char* text, unsigned int n, StringBuffer& out) {
    while (n && text[n - 1] == 0) --n;
    // The last octet isn't zero here, so a replaced zero has text behind it: 61 00 62 00 becomes
    // a, U+FFFD, b.
    while (n) {
        const auto* zero = static_cast<const unsigned char*>(memchr(text, 0, n));
        const unsigned int run = zero ? static_cast<unsigned int>(zero - text) : n;
        if (!out.appendN(reinterpret_cast<const char*>(text), run)) return false;
        if (!zero) break;
        if (!out.append("\xEF\xBF\xBD")) return false;
        text += run + 1;
        n -= run + 1;
    }
    return true;
}

static bool appendWideText(int codePage, const unsigned char* text, unsigned int n, StringBuffer& out) {
    EncodingConvert converter;
    converter.m_copyPdf = false;
    LogNull log;
    DataBuffer utf8;
    converter.EncConvert(codePage, kUtf8, text, n, utf8, log);
    // Zeros are looked for after the conversion, since in UTF-16 an "A" is 00 41.
    return appendWithoutZeros(utf8.getData2(), utf8.getSize(), out);
}

bool BerSlice::appendString(unsigned int tag, const unsigned char* octets, unsigned int n, StringBuffer& out) {
    constexpr int kUtf16BigEndian = 1201, kUtf32BigEndian = 12001;
    if (tag == Asn1::kBmpString) return appendWideText(kUtf16BigEndian, octets, n, out);
    if (tag == Asn1::kUniversalString) return appendWideText(kUtf32BigEndian, octets, n, out);
    StringBuffer text;
    if (!appendWithoutZeros(octets, n, text)) return false;
    // T.61 text with high octets is not taken for UTF-8 even if it would pass as such; it goes
    // through the ANSI code page.
    if (text.is7bit(0) || (tag != Asn1::kT61String && text.isValidUtf8())) return out.append(text);
    const int ansi = Psdk::getAnsiCodePage();
    DataBuffer utf8;
    // Converts the octets as they came, so the result has to be rid of zeros anew. Where the ANSI
    // code page is UTF-8 and the text isn't, Windows-1252 stands in.
    convertText(ansi == kUtf8 && !text.isValidUtf8() ? kWindows1252 : ansi, kUtf8, octets, n, utf8);
    return appendWithoutZeros(utf8.getData2(), utf8.getSize(), out);
}

bool BerSlice::getText(StringBuffer& out) const {
    if (!m_size || isConstructed()) return false;
    // The number of a context-specific tag says nothing about the string type, so the octets are
    // judged by their content.
    if (asnClass() != Asn1::kUniversal) return appendString(Asn1::kIa5String, content(), m_contentSize, out);
    const bool isString = m_tag == Asn1::kUtf8String || (m_tag >= Asn1::kNumericString && m_tag <= Asn1::kBmpString);
    return isString && appendString(m_tag, content(), m_contentSize, out);
}

// ---- Times ----

bool BerSlice::getTime(ZelvaneSysTime& out) const {
    if (!is(kUtcTime) && !is(kGeneralizedTime)) return false;
    const unsigned int withSeconds = is(kUtcTime) ? 12 : 14;
    // Prefilled with zeros, so that a time without seconds gets 00: the ten digits of 2401021530Z
    // are followed by two that stay "0".
    char digits[] = "00000000000000";
    unsigned int n = 0;
    for (; n < withSeconds && n < m_contentSize && content()[n] >= '0' && content()[n] <= '9'; ++n)
        digits[n] = static_cast<char>(content()[n]);
    if (n != withSeconds && n != withSeconds - 2) return false;

    ZelvaneSysTime time;
    time.fromX509(digits, is(kGeneralizedTime));
    // The month is tested before daysInMonth gets it. Second 60 is let through for leap seconds.
    if (time.m_month < 1 || time.m_month > 12 || time.m_day < 1 ||
        time.m_day > _zvDateParser::daysInMonth(time.m_year, time.m_month) || time.m_hour > 23 || time.m_minute > 59 ||
        time.m_second > 60)
        return false;
    out.copyFrom(time);
    return true;
}
