#pragma once

#include <cstdint>

class DataBuffer;
class StringBuffer;
class ZelvaneSysTime;

// One element of DER or BER where it lies: the way to walk certificates, messages and key stores without copying them.
//
//   const BerSlice root(der);
//   if (root.part(0).isOid("1.2.840.113549.1.7.2"))
//       for (const BerSlice& certificate : root.part(1).first().find(BerSlice::constructedTag(0))) …
//
// - A small value that points into data which the caller keeps.
// - A slice may be none (false). Every step from none gives none again, so a path is tested once, at its end.
// - An element that is cut off, has a broken header or lies deeper than Asn1::kMostLevels is none, too, and isDamaged
//   tells it from the end of a list. Steps look at what they pass and no further; isWellFormed looks at everything.
// - Indefinite lengths are followed. The mark that ends one belongs to the element, not to its content.
class BerSlice {
  public:
    // Identifier octets: class, form and tag number in one.
    enum Identifier : unsigned char {
        kBoolean = 0x01,
        kInteger = 0x02,
        kBitString = 0x03,
        kOctetString = 0x04,
        kNull = 0x05,
        kOid = 0x06,
        kEnumerated = 0x0A,
        kUtcTime = 0x17,
        kGeneralizedTime = 0x18,
        kSequence = 0x30,
        kSet = 0x31,
    };
    static constexpr unsigned char primitiveTag(unsigned char n) { return 0x80 | n; }    // [n], below 31
    static constexpr unsigned char constructedTag(unsigned char n) { return 0xA0 | n; }  // [n] with parts

    BerSlice() = default;
    // The first element of the data; next() leads to those behind it.
    BerSlice(const unsigned char* data, unsigned int n) : BerSlice(data, n, 1) {}
    explicit BerSlice(const DataBuffer& data);
    explicit BerSlice(DataBuffer&&) = delete;

    explicit operator bool() const { return m_size != 0; }
    bool isDamaged() const { return m_damaged; }
    bool isLast() const { return m_size && m_size == m_room; }  // nothing follows it, in its parent or in the data
    bool isWellFormed() const;                                  // it is there, and no element inside is damaged

    // ---- Its kind ----
    unsigned int tag() const { return m_tag; }
    int asnClass() const { return m_size ? m_data[0] >> 6 : 0; }  // as in Asn1::Class
    bool isConstructed() const { return m_size && (m_data[0] & 0x20); }
    bool is(unsigned char identifier) const { return m_size && m_data[0] == identifier; }
    bool isContext(unsigned int n) const { return asnClass() == 2 && m_tag == n; }  // [n] in either form
    BerSlice as(unsigned char identifier) const { return is(identifier) ? *this : BerSlice(); }

    // ---- Its octets ----
    const unsigned char* data() const { return m_data; }  // the whole element, as it came
    unsigned int size() const { return m_size; }
    const unsigned char* content() const { return m_data + m_headerSize; }
    unsigned int contentSize() const { return m_contentSize; }
    bool equals(const BerSlice& other) const;  // octet for octet; false for none
    bool contentEquals(const unsigned char* octets, unsigned int n) const;

    // ---- Walking ----
    BerSlice first() const { return isConstructed() ? BerSlice(content(), m_contentSize, m_level + 1) : BerSlice(); }
    BerSlice next() const { return BerSlice(m_data + m_size, m_size ? m_room - m_size : 0, m_level); }
    BerSlice part(int index) const;
    BerSlice find(unsigned char identifier, int skip = 0) const;  // the first such part after `skip` of them
    int numParts() const;
    // The element that is encoded in the content of a primitive one, as in an extension's OCTET STRING.
    BerSlice encapsulated() const;
    // A loop over the parts ends at damage in silence.
    class Iterator;
    Iterator begin() const;
    Iterator end() const;

    // ---- Values. False for none and for another type; outputs are appended to. ----
    bool appendTo(DataBuffer& out) const;       // the whole element
    bool appendContent(DataBuffer& out) const;  // of any element
    bool appendContentHex(StringBuffer& out) const;
    bool appendContentDecimal(StringBuffer& out) const;  // as an unsigned number, of 1,024 octets at most
    bool appendContentBase64(StringBuffer& out) const;
    // The octets of a string, under any tag. Of a constructed one, those of its pieces.
    bool getOctets(DataBuffer& out) const;
    bool getBits(DataBuffer& out) const;  // without the count of unused bits
    bool getOid(StringBuffer& out) const;
    bool isOid(const char* dottedText) const;
    bool isTrue() const { return is(kBoolean) && m_contentSize == 1 && *content(); }
    bool getUint32(uint32_t& out) const;  // an INTEGER or ENUMERATED that isn't negative and fits
    // Any string type, and the primitive [n] that stand for one, as UTF-8. Zero characters at the end are dropped and
    // others become U+FFFD, so that nothing can hide behind them.
    bool getText(StringBuffer& out) const;
    static bool appendString(unsigned int tag, const unsigned char* octets, unsigned int n, StringBuffer& out);
    // UTCTime or GeneralizedTime, taken as UTC; fractions of a second are dropped. False for what is no date.
    bool getTime(ZelvaneSysTime& out) const;

  private:
    BerSlice(const unsigned char* data, unsigned int room, int level);
    bool readHeader();

    const unsigned char* m_data = nullptr;
    unsigned int m_room = 0;  // from m_data to the end of what holds the element
    unsigned int m_size = 0;
    unsigned int m_contentSize = 0;
    unsigned int m_tag = 0;
    unsigned char m_headerSize = 0;
    unsigned char m_level = 0;
    bool m_damaged = false;
};

class BerSlice::Iterator {
  public:
    explicit Iterator(const BerSlice& at) : m_at(at) {}
    const BerSlice& operator*() const { return m_at; }
    void operator++() { m_at = m_at.next(); }
    bool operator!=(const Iterator& other) const { return bool(m_at) != bool(other.m_at); }

  private:
    BerSlice m_at;
};

inline BerSlice::Iterator BerSlice::begin() const { return Iterator(first()); }
inline BerSlice::Iterator BerSlice::end() const { return Iterator(BerSlice()); }
