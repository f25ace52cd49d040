#include "asn1/AsnItem.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

#include "asn1/Asn1.h"
#include "asn1/Oid.h"
#include "asn1/OidText.h"
#include "core/base/ByteArrayOwner.h"
#include "core/buffers/DataBuffer.h"
#include "core/containers/ExtPtrArray.h"
#include "core/log/LogBase.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"
#include "core/text/_zvUtf.h"
#include "crypto/bigint/ZelvaneMp.h"

AsnItem* AsnItem::createNewObject() { return new (std::nothrow) AsnItem; }

void AsnItem::clearData() {
    if (m_constructed) {
        if (m_parts) m_parts->removeAllObjects();
        deleteObject(m_parts);
    } else if (!m_borrowed) {
        delete[] m_octets;
    }
    if (m_tag == Asn1::kUtf8String)
        delete[] static_cast<uint16_t*>(m_wide);
    else
        delete[] static_cast<uint32_t*>(m_wide);
    m_octets = nullptr;
    m_wide = nullptr;
    m_constructed = m_fromConstructed = m_borrowed = false;
    m_unusedBits = m_class = 0;
    m_tag = m_size = 0;
}

// ---- Octets ----

bool AsnItem::setOctets(unsigned int tag, int asnClass, const unsigned char* octets, unsigned int n) {
    if (n && !octets) return false;
    unsigned char* copy = zvNewUnsignedChar(n);
    if (n && !copy) return false;
    if (n) memcpy(copy, octets, n);
    takeOctets(tag, copy, n);
    m_class = static_cast<unsigned char>(asnClass);
    return true;
}

bool AsnItem::takeOctets(unsigned int tag, unsigned char* octets, unsigned int n) {
    if (n && !octets) return false;
    clearData();
    m_tag = tag;
    m_octets = octets;
    m_size = n;
    return true;
}

void AsnItem::borrow(unsigned int tag, int asnClass, const unsigned char* octets, unsigned int n) {
    clearData();
    m_tag = tag;
    m_class = static_cast<unsigned char>(asnClass);
    m_octets = octets;
    m_size = n;
    m_borrowed = true;
}

bool AsnItem::own() {
    if (!m_borrowed) return true;
    unsigned char* copy = zvNewUnsignedChar(m_size);
    if (m_size && !copy) return false;
    if (m_size) memcpy(copy, m_octets, m_size);
    m_octets = copy;
    m_borrowed = false;
    return true;
}

void AsnItem::take(AsnItem& other) {
    clearData();
    std::swap(m_constructed, other.m_constructed);
    std::swap(m_fromConstructed, other.m_fromConstructed);
    std::swap(m_borrowed, other.m_borrowed);
    std::swap(m_unusedBits, other.m_unusedBits);
    std::swap(m_class, other.m_class);
    std::swap(m_tag, other.m_tag);
    std::swap(m_size, other.m_size);
    std::swap(m_octets, other.m_octets);
    std::swap(m_wide, other.m_wide);
}

void AsnItem::set_null() { takeOctets(Asn1::kNull, nullptr, 0); }
void AsnItem::set_bool(bool value) {
    const unsigned char octet = value ? 0xFF : 0;
    setOctets(Asn1::kBoolean, Asn1::kUniversal, &octet, 1);
}
bool AsnItem::copy_int(const unsigned char* octets, unsigned int n) {
    return setOctets(Asn1::kInteger, Asn1::kUniversal, octets, n);
}
bool AsnItem::copy_octet(const unsigned char* octets, unsigned int n) {
    return setOctets(Asn1::kOctetString, Asn1::kUniversal, octets, n);
}
bool AsnItem::copy_printable(const unsigned char* octets, unsigned int n) {
    return setOctets(Asn1::kPrintableString, Asn1::kUniversal, octets, n);
}
bool AsnItem::copy_ia5(const unsigned char* octets, unsigned int n) {
    return setOctets(Asn1::kIa5String, Asn1::kUniversal, octets, n);
}
bool AsnItem::copy_t61(const unsigned char* octets, unsigned int n) {
    return setOctets(Asn1::kT61String, Asn1::kUniversal, octets, n);
}
bool AsnItem::copy_utc(const unsigned char* octets, unsigned int n) {
    return setOctets(Asn1::kUtcTime, Asn1::kUniversal, octets, n);
}
bool AsnItem::copy_primitive(unsigned int tag, int asnClass, const unsigned char* octets, unsigned int n) {
    return setOctets(tag, asnClass, octets, n);
}
bool AsnItem::set_octet(unsigned char* octets, unsigned int n) { return takeOctets(Asn1::kOctetString, octets, n); }
bool AsnItem::set_printable(unsigned char* octets, unsigned int n) {
    return takeOctets(Asn1::kPrintableString, octets, n);
}
bool AsnItem::set_ia5(unsigned char* octets, unsigned int n) { return takeOctets(Asn1::kIa5String, octets, n); }
bool AsnItem::set_t61(unsigned char* octets, unsigned int n) { return takeOctets(Asn1::kT61String, octets, n); }
bool AsnItem::set_utc(unsigned char* octets, unsigned int n) { return takeOctets(Asn1::kUtcTime, octets, n); }

// ---- Bits ----

bool AsnItem::copy_bits(const unsigned char* bits, unsigned int count) {
    if (count && !bits) return false;
    const unsigned int n = count / 8 + (count % 8 != 0);
    unsigned char* packed = zvNewZeroedMemory(n);
    if (n && !packed) return false;
    for (unsigned int i = 0; i < count; ++i)
        if (bits[i]) packed[i / 8] |= static_cast<unsigned char>(0x80 >> i % 8);
    takeOctets(Asn1::kBitString, packed, n);
    m_unusedBits = static_cast<unsigned char>(8 * n - count);
    return true;
}

bool AsnItem::set_bits(unsigned char* bits, unsigned int count) {
    if (!copy_bits(bits, count)) return false;
    delete[] bits;
    return true;
}

bool AsnItem::borrowBits(const unsigned char* content, unsigned int n) {
    const unsigned char unused = n ? *content & 7 : 0;
    if (n == 0 || (n == 1 && unused)) return false;
    borrow(Asn1::kBitString, Asn1::kUniversal, content + 1, n - 1);
    m_unusedBits = unused;
    return true;
}

// ---- Identifiers ----

// 40 times the first arc and the second one make the first number. DER has room for three values of the first arc, and
// for 40 of the second below the first two.
static bool arcsToOctets(const uint32_t* arcs, unsigned int count, bool relative, DataBuffer& out) {
    if (!relative && (count < 2 || arcs[0] > 2 || (arcs[0] < 2 && arcs[1] > 39))) return false;
    for (unsigned int i = relative ? 0 : 1; i < count; ++i) {
        const uint64_t number = !relative && i == 1 ? uint64_t{40} * arcs[0] + arcs[1] : arcs[i];
        int groups = 1;
        while (number >> 7 * groups) ++groups;
        while (--groups >= 0) {
            if (!out.appendChar(static_cast<unsigned char>((number >> 7 * groups & 0x7F) | (groups ? 0x80 : 0))))
                return false;
        }
    }
    return true;
}

// Arcs that DER can't express leave the item without octets.
bool AsnItem::setArcs(unsigned int tag, const uint32_t* arcs, unsigned int count) {
    DataBuffer octets;
    if (count && !arcs) return false;
    if (!arcsToOctets(arcs, count, tag == Asn1::kRelativeOid, octets)) octets.clear();
    return setOctets(tag, Asn1::kUniversal, octets.getData2(), octets.getSize());
}

bool AsnItem::copy_oid2(const uint32_t* arcs, unsigned int count) { return setArcs(Asn1::kOid, arcs, count); }

bool AsnItem::set_oid2(uint32_t* arcs, unsigned int count) {
    if (!setArcs(Asn1::kOid, arcs, count)) return false;
    delete[] arcs;
    return true;
}

bool AsnItem::set_relativeOid2(uint32_t* arcs, unsigned int count) {
    if (!setArcs(Asn1::kRelativeOid, arcs, count)) return false;
    delete[] arcs;
    return true;
}

void AsnItem::getOidStr(StringBuffer& out) const {
    if (m_constructed || m_class || (m_tag != Asn1::kOid && m_tag != Asn1::kRelativeOid))
        out.append("NOT AN OID");
    else
        oidOctetsToText(m_octets, m_size, m_tag == Asn1::kRelativeOid, out);
}

const uint32_t* AsnItem::get_pu() {
    if (m_constructed || m_class || (m_tag != Asn1::kOid && m_tag != Asn1::kRelativeOid)) return nullptr;
    const unsigned int count = getDataCount();
    if (m_wide || !count) return static_cast<uint32_t*>(m_wide);
    uint32_t* arcs = zvNewUint32(count);
    if (!arcs) return nullptr;
    unsigned int at = 0;
    uint32_t value = 0;
    for (unsigned int i = 0; i < m_size; ++i) {
        value = value << 7 | (m_octets[i] & 0x7Fu);
        if (m_octets[i] & 0x80) continue;
        if (at == 0 && m_tag == Asn1::kOid) {
            arcs[at] = std::min(value / 40, 2u);  // only below 2 may the second arc pass 39
            value -= 40 * arcs[at++];
        }
        arcs[at++] = value;
        value = 0;
    }
    m_wide = arcs;
    return arcs;
}

void AsnItem::getOidDescrip(const char* dottedText, StringBuffer& out) {
    static const char* const kNames[][2] = {
        {"1.2.840.113549.1.7.1", "PKCS7 Data"},          {"1.2.840.113549.1.7.2", "PKCS7 SignedData"},
        {"1.2.840.113549.1.7.3", "PKCS7 EnvelopedData"}, {"1.2.840.113549.1.7.4", "PKCS7 SignedAndEnvelopedData"},
        {"1.2.840.113549.1.7.5", "PKCS7 DigestedData"},  {"1.2.840.113549.1.7.6", "PKCS7 EncryptedData"},
    };
    static const char kPkcs9[] = "1.2.840.113549.1.9";
    for (const auto& entry : kNames) {
        if (zvStrCmp(dottedText, entry[0]) == 0) {
            out.append(entry[1]);
            return;
        }
    }
    if (zvStrNCmp(dottedText, kPkcs9, sizeof kPkcs9 - 1) == 0) out.append("PKCS9 Signature Attribute");
}

// ---- UTF-8 ----

// Reads UTF-8 as leniently as the peers that write it need: a sequence counts by its lead octet, and only its shape
// must be right. `units` may be null. False for another shape; `clean` tells whether it is UTF-8 as it should be.
static bool readUtf8(const unsigned char* p, unsigned int n, uint16_t* units, unsigned int& count, bool& clean) {
    count = 0;
    clean = true;
    auto put = [&](uint32_t unit) {
        if (units) units[count] = static_cast<uint16_t>(unit);
        ++count;
    };
    for (unsigned int i = 0, length; i < n; i += length) {
        const unsigned char lead = p[i];
        length = 1;
        if (lead < 0x80) {
            put(lead);
            continue;
        }
        length = 2;
        if (lead >= 0xE0) length = 3;
        if (lead >= 0xF0) length = 4;
        if (lead >= 0xF8 || length > n - i) return false;
        uint32_t code = lead & (0x7Fu >> length);
        for (unsigned int j = 1; j < length; ++j) {
            if ((p[i + j] & 0xC0) != 0x80) return false;
            code = code << 6 | (p[i + j] & 0x3Fu);
        }
        if (!_zvUtf::isLegalUtf8(p + i, length) || (code & 0x1FF800) == 0xD800) clean = false;
        if (code > 0x10FFFF) code = 0xFFFD;
        if (code >= 0x10000) {
            put(0xD7C0 + (code >> 10));
            put(0xDC00 + (code & 0x3FF));
        } else {
            put(code);
        }
    }
    return true;
}

bool AsnItem::copy_utf8_2(const uint16_t* units, unsigned int count) {
    if (count && !units) return false;
    DataBuffer octets;
    for (unsigned int i = 0; i < count; ++i) {
        uint32_t code = units[i];
        const bool isPair = (code & 0xFC00) == 0xD800 && i + 1 < count && (units[i + 1] & 0xFC00) == 0xDC00;
        if (isPair)
            code = ((code & 0x3FF) << 10 | (units[++i] & 0x3FFu)) + 0x10000;
        else if ((code & 0xF800) == 0xD800)
            code = 0xFFFD;
        char sequence[8];
        unsigned int n = 0;
        if (!_zvUtf::oneUtf32ToUtf8(code, sequence, n) || !octets.append(sequence, n)) return false;
    }
    return setOctets(Asn1::kUtf8String, Asn1::kUniversal, octets.getData2(), octets.getSize());
}

bool AsnItem::set_utf8_2(uint16_t* units, unsigned int count) {
    if (!copy_utf8_2(units, count)) return false;
    delete[] units;
    return true;
}

bool AsnItem::borrowUtf8(const unsigned char* octets, unsigned int n) {
    unsigned int count;
    bool clean;
    if (!readUtf8(octets, n, nullptr, count, clean)) return false;
    if (clean) {
        borrow(Asn1::kUtf8String, Asn1::kUniversal, octets, n);
        return true;
    }
    uint16_t* units = zvNewUint16(count);
    if (!units) return false;
    readUtf8(octets, n, units, count, clean);
    const bool ok = copy_utf8_2(units, count);
    delete[] units;
    return ok;
}

const uint16_t* AsnItem::get_pw() {
    if (m_constructed || m_class || m_tag != Asn1::kUtf8String) return nullptr;
    unsigned int count;
    bool clean;
    if (!m_wide && readUtf8(m_octets, m_size, nullptr, count, clean) && count) {
        m_wide = zvNewUint16(count);
        if (m_wide) readUtf8(m_octets, m_size, static_cast<uint16_t*>(m_wide), count, clean);
    }
    return static_cast<uint16_t*>(m_wide);
}

// ---- Constructed items ----

ExtPtrArray* AsnItem::set_constructed(unsigned int tag, int asnClass, ExtPtrArray* parts) {
    if (!parts) parts = ExtPtrArray::createNewObject();
    clearData();
    m_tag = tag;
    m_class = static_cast<unsigned char>(asnClass);
    m_constructed = true;
    m_parts = parts;
    return parts;
}

ExtPtrArray* AsnItem::set_seq(ExtPtrArray* parts) { return set_constructed(Asn1::kSequence, Asn1::kUniversal, parts); }
ExtPtrArray* AsnItem::set_setOf(ExtPtrArray* parts) { return set_constructed(Asn1::kSet, Asn1::kUniversal, parts); }

bool AsnItem::append(AsnItem* part) { return m_constructed && m_parts && part && m_parts->appendPtr(part); }

// Appends a new part that `make` has filled.
template <typename Make>
static bool appendNew(AsnItem& parent, Make make) {
    AsnItem* part = AsnItem::createNewObject();
    if (part && make(*part) && parent.append(part)) return true;
    ZelvaneObject::deleteObject(part);
    return false;
}

bool AsnItem::appendNull() {
    return appendNew(*this, [](AsnItem& part) {
        part.set_null();
        return true;
    });
}

bool AsnItem::appendOctet(const unsigned char* octets, unsigned int n) {
    return appendNew(*this, [&](AsnItem& part) { return part.copy_octet(octets, n); });
}

bool AsnItem::appendOid(const Oid& oid) {
    const auto count = static_cast<unsigned int>(oid.get_Count());
    return count && appendNew(*this, [&](AsnItem& part) { return part.copy_oid2(oid.getLongs(), count); });
}

bool AsnItem::appendOidStr(const char* dottedText) {
    Oid oid;
    oid.setByString(dottedText);
    return appendOid(oid);
}

bool AsnItem::appendNumber(const mp_int& number, bool signOctet, LogBase& log) {
    DataBuffer octets;
    octets.m_secure = true;
    const bool written =
        signOctet ? ZelvaneMp::unsigned_mpint_to_db(number, octets) : ZelvaneMp::mpint_to_db(number, octets);
    if (!written ||
        !appendNew(*this, [&](AsnItem& part) { return part.copy_int(octets.getData2(), octets.getSize()); }))
        return false;
    if (number.isNegative()) log.LogError("AsnItem: Appending negative number.");
    return !number.isNegative();
}

bool AsnItem::appendUnsignedInt(const mp_int& number, LogBase& log) { return appendNumber(number, false, log); }

bool AsnItem::appendUnsignedInt_ensure7bit(const mp_int& number, LogBase& log) {
    return appendNumber(number, true, log);
}

bool AsnItem::joinPieces() {
    const int count = m_constructed ? m_parts->getSize() : 0;
    uint64_t total = 0;
    for (int i = 0; i < count; ++i) {
        const AsnItem* piece = getSubItem_doNotDelete(i);
        if (piece->m_tag != Asn1::kOctetString || piece->m_constructed) return true;
        total += piece->m_size;
    }
    unsigned char* joined = zvNewUnsignedChar(total);
    if (total && !joined) return false;
    for (int i = 0, at = 0; i < count; ++i) {
        const AsnItem* piece = getSubItem_doNotDelete(i);
        if (piece->m_size) memcpy(joined + at, piece->m_octets, piece->m_size);
        at += static_cast<int>(piece->m_size);
    }
    takeOctets(Asn1::kOctetString, joined, static_cast<unsigned int>(total));
    m_fromConstructed = true;
    return true;
}

// ---- Reading ----

unsigned int AsnItem::getDataCount() const {
    if (m_constructed) return 0;
    if (m_class) return m_size;
    unsigned int count = 0;
    switch (m_tag) {
        case Asn1::kBoolean:
            return 0;
        case Asn1::kBitString:
            return 8 * m_size - m_unusedBits;
        case Asn1::kOid:
        case Asn1::kRelativeOid:
            for (unsigned int i = 0; i < m_size; ++i) count += !(m_octets[i] & 0x80);
            return count + (count && m_tag == Asn1::kOid);
        case Asn1::kUtf8String: {
            bool clean;
            readUtf8(m_octets, m_size, nullptr, count, clean);
            return count;
        }
        default:
            return m_size;
    }
}

AsnItem* AsnItem::getSubItem_doNotDelete(int index) const {
    return m_constructed && m_parts ? static_cast<AsnItem*>(m_parts->elementAt(index)) : nullptr;
}

bool AsnItem::get_mp(mp_int& number) const {
    return ZelvaneMp::mpint_from_bytes(number, get_uc(), static_cast<int>(getOctetCount()));
}
