#pragma once

#include <cstdint>

#include "core/base/NonRefCountedObj.h"

class DataBuffer;
class ExtPtrArray;
class LogBase;
class Oid;
class StringBuffer;
class mp_int;

// One element of an ASN.1 structure as `Der` reads and writes it: small trees for digest infos and signatures, and the
// step between DER and its XML form.
//
// An item owns its content and its parts. Setters replace everything; those that begin with "copy" leave the caller's
// data alone, those that begin with "set" take over an array made with new[]. What DER can't express makes the encoding
// fail, not the setter.
class AsnItem : public NonRefCountedObj {
  public:
    AsnItem() = default;
    ~AsnItem() override { clearData(); }
    static AsnItem* createNewObject();  // null when memory is short
    void clearData();

    // ---- Making primitive items. False, with nothing changed, when memory is short or the data is null. ----
    void set_bool(bool value);
    void set_null();
    bool copy_int(const unsigned char* octets, unsigned int n);  // as it is: no sign octet is added
    bool copy_octet(const unsigned char* octets, unsigned int n);
    bool copy_printable(const unsigned char* octets, unsigned int n);
    bool copy_ia5(const unsigned char* octets, unsigned int n);
    bool copy_t61(const unsigned char* octets, unsigned int n);
    bool copy_utc(const unsigned char* octets, unsigned int n);
    bool copy_primitive(unsigned int tag, int asnClass, const unsigned char* octets, unsigned int n);
    bool copy_bits(const unsigned char* bits, unsigned int count);  // a byte for each bit
    bool copy_oid2(const uint32_t* arcs, unsigned int count);
    bool copy_utf8_2(const uint16_t* units, unsigned int count);
    bool set_octet(unsigned char* octets, unsigned int n);
    bool set_printable(unsigned char* octets, unsigned int n);
    bool set_ia5(unsigned char* octets, unsigned int n);
    bool set_t61(unsigned char* octets, unsigned int n);
    bool set_utc(unsigned char* octets, unsigned int n);
    bool set_bits(unsigned char* bits, unsigned int count);
    bool set_oid2(uint32_t* arcs, unsigned int count);
    bool set_relativeOid2(uint32_t* arcs, unsigned int count);
    bool set_utf8_2(uint16_t* units, unsigned int count);

    // ---- Making constructed items. They take over an array of items, or make one when it is null. ----
    ExtPtrArray* newSequence() { return set_seq(nullptr); }
    ExtPtrArray* newSet() { return set_setOf(nullptr); }
    ExtPtrArray* set_seq(ExtPtrArray* parts);
    ExtPtrArray* set_setOf(ExtPtrArray* parts);
    ExtPtrArray* set_constructed(unsigned int tag, int asnClass, ExtPtrArray* parts);

    // ---- Appending to a constructed item. False, with nothing appended, to any other. ----
    bool append(AsnItem* part);  // takes it over, unless it fails
    bool appendNull();
    bool appendOctet(const unsigned char* octets, unsigned int n);
    bool appendOid(const Oid& oid);
    bool appendOidStr(const char* dottedText);
    // The number's bytes. Only the second adds the zero octet that keeps a number with a high first bit positive. A
    // negative number goes in without its sign, and the result is false.
    bool appendUnsignedInt(const mp_int& number, LogBase& log);
    bool appendUnsignedInt_ensure7bit(const mp_int& number, LogBase& log);

    // ---- Reading ----
    unsigned int getTag() const { return m_tag; }
    int getClass() const { return m_class; }
    bool isConstructed() const { return m_constructed; }
    // Bits of a bit string, arcs of an identifier, UTF-16 units of a UTF8String, else octets. 0 for a boolean.
    unsigned int getDataCount() const;
    // The content octets: a bit string's bits packed, text in UTF-8, identifiers as in DER.
    const unsigned char* get_uc() const { return m_constructed ? nullptr : m_octets; }
    unsigned int getOctetCount() const { return m_constructed ? 0 : m_size; }
    // Made when first asked for; null when there are none.
    const uint16_t* get_pw();
    const uint32_t* get_pu();  // arcs above 32 bits lose their high ones
    ExtPtrArray* get_seq() const { return m_constructed ? m_parts : nullptr; }
    bool get_boolVal() const { return !m_constructed && m_size && *m_octets; }
    AsnItem* getSubItem_doNotDelete(int index) const;  // null when there is none
    bool get_mp(mp_int& number) const;                 // the octets as an unsigned number
    void getOidStr(StringBuffer& out) const;           // appends "NOT AN OID" for anything else
    // What a few identifiers stand for, for traces; appends nothing for the others.
    static void getOidDescrip(const char* dottedText, StringBuffer& out);

    // ---- The XML form ----
    // Contents above 256 octets go to new DataBuffers in extData, when that isn't null, and the text has their index.
    bool toXmlUtf8(StringBuffer& out, ExtPtrArray* extData) const;
    // The tags around the parts of a constructed item.
    static bool openXml(StringBuffer& out, int asnClass, unsigned int tag);
    static bool closeXml(StringBuffer& out, int asnClass, unsigned int tag);
    // Whether a constructed item of that type keeps its parts there. Strings in pieces don't.
    static bool hasXmlParts(int asnClass, unsigned int tag);
    // The same for logs: of every content but identifiers it tells the length alone, since keys may be among them.
    void outlineToXml(StringBuffer& out) const;

    // ---- For the decoder ----
    // The octets stay the caller's, who keeps them until own() has copied them.
    void borrow(unsigned int tag, int asnClass, const unsigned char* octets, unsigned int n);
    // The same from the content of a bit string or a UTF8String; false when it can't be one.
    bool borrowBits(const unsigned char* content, unsigned int n);
    bool borrowUtf8(const unsigned char* content, unsigned int n);
    bool own();
    void take(AsnItem& other);  // which is left empty
    // Makes one octet string of an item whose parts are all octet strings, and leaves others as they are.
    bool joinPieces();

  private:
    bool setOctets(unsigned int tag, int asnClass, const unsigned char* octets, unsigned int n);
    bool takeOctets(unsigned int tag, unsigned char* octets, unsigned int n);
    bool setArcs(unsigned int tag, const uint32_t* arcs, unsigned int count);
    bool appendNumber(const mp_int& number, bool signOctet, LogBase& log);
    bool generalToXml(StringBuffer& out, ExtPtrArray* extData) const;
    bool contentToXml(StringBuffer& out) const;

    bool m_constructed = false;
    bool m_fromConstructed = false;  // an octet string that came in pieces
    bool m_borrowed = false;         // the octets are somebody else's
    unsigned char m_unusedBits = 0;  // in the last octet of a bit string
    unsigned char m_class = 0;
    unsigned int m_tag = 0;
    unsigned int m_size = 0;  // of the octets
    union {
        const unsigned char* m_octets = nullptr;
        ExtPtrArray* m_parts;
    };
    void* m_wide = nullptr;  // what get_pw or get_pu made
};
