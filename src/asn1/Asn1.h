#pragma once

#include "core/base/RefCountedObject.h"

class DataBuffer;
class LogBase;
class StringBuffer;
class TreeNode;
class mp_int;

// One element of an ASN.1 structure: a primitive one with its content octets, or a constructed one with its parts. What
// writes DER builds a tree of these and encodes it; what reads DER may decode into one.
//
// - The new… operations and the decoders hand over a node with one reference, which the caller releases with
//   decRefCount; null means failure. AppendPart takes that reference over. Parts that are read stay their parent's.
// - Content is wiped before its memory is freed.
// - The decoder is lenient: it takes BER's indefinite and overlong lengths and remembers them, so that signed parts
//   come out again as they came in. What has been changed since, and what stands around it, gets the shortest length.
//   Neither codec goes deeper than kMostLevels.
// - Tests by tag number don't look at the class.
// - Every operation takes the node's own lock only: a tree belongs to one thread at a time.
class Asn1 : public RefCountedObject {
  public:
    enum Tag {
        kBoolean = 1,
        kInteger = 2,
        kBitString = 3,
        kOctetString = 4,
        kNull = 5,
        kOid = 6,
        kEnumerated = 10,
        kUtf8String = 12,
        kRelativeOid = 13,
        kSequence = 16,
        kSet = 17,
        kNumericString = 18,
        kPrintableString = 19,
        kT61String = 20,
        kIa5String = 22,
        kUtcTime = 23,
        kGeneralizedTime = 24,
        kVisibleString = 26,
        kUniversalString = 28,
        kBmpString = 30,
    };
    enum Class { kUniversal = 0, kApplication = 1, kContextSpecific = 2, kPrivate = 3 };
    static constexpr int kMostLevels = 100;

    ~Asn1() override { asnClear(); }

    // ---- Decoding and encoding ----
    // The first element of the data; what follows it isn't looked at. `consumed` is its length.
    static Asn1* DecodeToAsn(const unsigned char* data, unsigned int length, unsigned int& consumed, LogBase& log);
    // The same, but null when an element inside is damaged, where the other keeps what stands before it.
    static Asn1* DecodeWholeToAsn(const unsigned char* data, unsigned int length, unsigned int& consumed, LogBase& log);
    // As DecodeToAsn, but the content of constructed elements stays undecoded until DecodeInner is called on them.
    // Encoding writes it as it came.
    static Asn1* DecodeToAsn_1Step(const unsigned char* data, unsigned int length, LogBase& log);
    // With decodeNested down to the last element, else one level.
    bool DecodeInner(bool decodeNested, LogBase& log);
    // Appends. keepIndefinite writes indefinite lengths where there were some.
    bool EncodeToDer(DataBuffer& out, bool keepIndefinite, LogBase& log) const;

    // ---- Making nodes ----
    static Asn1* newSequence() { return newConstructed(kUniversal, kSequence); }
    static Asn1* newSet() { return newConstructed(kUniversal, kSet); }
    static Asn1* newContextSpecificContructed(unsigned int tag) { return newConstructed(kContextSpecific, tag); }
    // Takes the buffer over; it may be null.
    static Asn1* newContextSpecificPrimitive(unsigned int tag, DataBuffer* content);
    static Asn1* newConstructedOctets() { return newConstructed(kUniversal, kOctetString); }
    static Asn1* newBoolean(bool value);
    static Asn1* newInteger(int value);
    // An unsigned number, which gets a zero octet in front when its first bit is set; a signed one, as it is. Null for
    // no bytes.
    static Asn1* newUnsignedInteger2(const unsigned char* bytes, unsigned int length);
    static Asn1* newSignedInteger3(const unsigned char* bytes, unsigned int length);
    // Null for zero, which has no bytes: use newInteger(0).
    static Asn1* newMpInt(const mp_int& number);
    static Asn1* newOctetString(const unsigned char* bytes, unsigned int length);
    static Asn1* newBitString(const unsigned char* bytes, unsigned int length);
    static Asn1* newNull() { return newUniversal(kNull, true, nullptr, 0); }
    static Asn1* newOid(const char* dottedText);
    static Asn1* newAsnString(unsigned int tag, const char* text);  // the bytes as they are
    static Asn1* newUniversal(unsigned int tag, bool primitive, const unsigned char* bytes, unsigned int length);
    static Asn1* newUniversalString(const char* utf8);
    static Asn1* newBmpString(const char* utf8);
    static Asn1* newUtcTime();                   // now
    static Asn1* newUtcTime2(const char* text);  // now, unless the text is longer than 4 characters

    // Text as the older string types may hold it: numeric has digits and spaces, ia5 all of ASCII, as others write it
    // in visible and printable strings, too. They replace `out`, and are false when a character had to be left out.
    static bool utf8_to_ia5(const char* utf8, StringBuffer& out);
    static bool utf8_to_visible(const char* utf8, StringBuffer& out) { return utf8_to_ia5(utf8, out); }
    static bool utf8_to_printable(const char* utf8, StringBuffer& out) { return utf8_to_ia5(utf8, out); }
    static bool utf8_to_numeric(const char* utf8, StringBuffer& out);
    static bool utf8_to_t61(const char* utf8, DataBuffer& out);

    // ---- The tree ----
    // False for null and for a primitive node: then the caller keeps the reference.
    bool AppendPart(Asn1* part);
    Asn1* getAsnPart(int index) const;  // null when there is none
    int numAsnParts() const;
    bool deletePart(int index);
    // A path has a character for each level: "21" is the first part of the second part. Null when it leads nowhere.
    Asn1* digForAsn(const char* path);
    bool digForOctets(const char* path, DataBuffer& out);  // appends
    bool digForOid(const char* path, StringBuffer& out);   // appends

    // ---- The element's kind ----
    unsigned int getTag() const { return m_tag; }
    int getClass() const { return m_class; }
    bool isConstructed() const { return !m_primitive; }
    bool isSequence() const { return m_tag == kSequence; }
    bool isInteger() const { return m_tag == kInteger; }
    bool isOid() const { return m_tag == kOid; }
    bool isOctetString() const { return m_tag == kOctetString; }
    bool isBitString() const { return m_tag == kBitString; }
    // Such as "octets" and "utf8String"; "unknown", and 0 for a name that is none. Names are taken in any case.
    static const char* getTagString(unsigned int tag);
    static unsigned int tagStringToInt(const char* name);

    // ---- Content: what returns it appends it ----
    unsigned int getContentSize() const { return m_length; }
    bool getAsnContent(DataBuffer& out) const;
    bool getAsnChildContent(int index, DataBuffer& out) const;
    bool getBitString(DataBuffer& out) const;  // without the count of unused bits
    bool GetOid(StringBuffer& out) const;
    // In base64, or base64url without padding. A leading zero octet is dropped when an odd number of octets, 3 or more,
    // has one. The second fills up with zero octets first.
    bool getAsnContentB64(StringBuffer& out, bool standard) const;
    bool getAsnContentB64_zeroExtended(StringBuffer& out, bool standard, unsigned int minLength) const;
    void replaceAsnContent(const unsigned char* bytes, unsigned int length);

    // ---- Numbers: the content read as an unsigned one ----
    void GetPositiveIntegerContent2(DataBuffer& out) const;
    bool GetPositiveIntegerContentBase64_2(StringBuffer& out) const;
    void GetPositiveIntegerContentHex_2(StringBuffer& out, const char* name, LogBase& log) const;  // also logs it
    // Its low 32 bits; 0 and false when there is no content.
    bool GetUnsignedLong(unsigned int& out) const;
    bool getChildUnsignedLong(int index, unsigned int& out) const;
    unsigned int asnIntValue() const;
    bool GetMpInt(mp_int& number) const;
    // Of the integer that is encoded in this bit string.
    bool GetMpIntFromBitstr(mp_int& number, LogBase& log) const;
    bool GetBase64MpIntFromBitstr(StringBuffer& out, LogBase& log) const;
    bool GetMpIntFromOctetStr(mp_int& number, LogBase& log) const;
    bool asnBoolValue() const;

    // ---- Setting: the node becomes a primitive one of that type, in the class that it had ----
    bool setOid(const char* dottedText);
    void setAsnBoolValue(bool value);
    void setAsnIntValue(int value);

    // The hash ids and the salt length of an RSASSA-PSS algorithm identifier. False when it names no hash for the mask:
    // no defaults are assumed.
    static bool parseRsaSsaPssParams(const Asn1& algId, int& hashAlg, int& maskGenHashAlg, unsigned int& saltLength,
                                     LogBase& log);

    // ---- From the XML form that Der writes. Elements that aren't known there are left out. ----
    static Asn1* xml_to_asn(const TreeNode& element, LogBase& log);
    static Asn1* xmlStr_to_asn(const StringBuffer& xml, LogBase& log);

  private:
    struct Decoding;

    Asn1() = default;
    static Asn1* create(int asnClass, unsigned int tag, bool primitive);
    static Asn1* newConstructed(int asnClass, unsigned int tag) { return create(asnClass, tag, false); }
    static Asn1* newPrimitive(int asnClass, unsigned int tag, const unsigned char* bytes, unsigned int length);

    void asnClear();
    bool addPart(Asn1* part);
    void clearContent();
    bool setContent(const unsigned char* bytes, unsigned int length);
    const unsigned char* content() const { return m_length <= sizeof m_inline ? m_inline : m_octets; }

    static Asn1* decodeFirst(const unsigned char* data, unsigned int length, bool decodeNested, unsigned int& consumed,
                             LogBase& log, bool onlyWhole = false);
    bool decodeToAsn_new(const unsigned char* data, unsigned int length, int maxCount, bool decodeNested,
                         unsigned int& consumed, Decoding& state);
    bool decodeContent(const unsigned char* data, unsigned int length, bool decodeNested, unsigned int& consumed,
                       Decoding& state);
    bool addEncodedLength(bool keepIndefinite, int level, uint64_t& total) const;
    unsigned char* encodeBefore(unsigned char* end, const unsigned char* start, bool keepIndefinite) const;
    int identifierOctets(unsigned char* out) const;
    int outputLength(unsigned int length, unsigned char* out) const;
    bool isAsRead() const;

    Asn1** m_parts = nullptr;  // each with one reference; room for the next power of two
    unsigned int m_numParts = 0;
    unsigned int m_tag = 0;
    unsigned char m_class = kUniversal;
    bool m_primitive = true;
    bool m_indefinite = false;  // came with an indefinite length
    // How its length came. An element that is made or changed here counts as not read.
    enum : unsigned char { kNotRead, kShortForm, kLongForm } m_read = kNotRead;
    unsigned int m_length = 0;  // of the content; in a constructed node, of what isn't decoded yet
    union {
        unsigned char m_inline[8] = {};
        unsigned char* m_octets;  // owned, when the length exceeds the inline room
    };
};
