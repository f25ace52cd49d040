#include "asn1/Asn1.h"
#include "core/base/CritSecExitor.h"
#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogBase.h"
#include "core/strings/StringBuffer.h"
#include "crypto/bigint/ZelvaneMp.h"

// ---- Integers to content ----

// The shortest two's complement.
static int encodeInteger(int value, unsigned char* out) {
    int octets = 1;
    while (octets < 4 && value >> (8 * octets - 1) != (value < 0 ? -1 : 0)) ++octets;
    for (int i = 0; i < octets; ++i) out[i] = static_cast<unsigned char>(value >> 8 * (octets - 1 - i));
    return octets;
}

Asn1* Asn1::newInteger(int value) {
    unsigned char octets[4];
    const int n = encodeInteger(value, octets);
    return newPrimitive(kUniversal, kInteger, octets, static_cast<unsigned int>(n));
}

void Asn1::setAsnIntValue(int value) {
    CritSecExitor lock(this);
    unsigned char octets[4];
    const int n = encodeInteger(value, octets);
    m_primitive = true;
    m_tag = kInteger;
    setContent(octets, static_cast<unsigned int>(n));
}

Asn1* Asn1::newUnsignedInteger2(const unsigned char* bytes, unsigned int length) {
    if (!bytes || !length) return nullptr;
    if (!(*bytes & 0x80)) return newSignedInteger3(bytes, length);
    DataBuffer octets;
    octets.m_secure = true;
    if (length == UINT32_MAX || !octets.ensureBuffer(length + 1) || !octets.appendChar(0) ||
        !octets.append(bytes, length))
        return nullptr;
    return newSignedInteger3(octets.getData2(), octets.getSize());
}

Asn1* Asn1::newSignedInteger3(const unsigned char* bytes, unsigned int length) {
    return bytes && length ? newPrimitive(kUniversal, kInteger, bytes, length) : nullptr;
}

Asn1* Asn1::newMpInt(const mp_int& number) {
    DataBuffer octets;
    octets.m_secure = true;
    if (!ZelvaneMp::unsigned_mpint_to_db(number, octets)) return nullptr;
    return newSignedInteger3(octets.getData2(), octets.getSize());
}

// ---- Content to integers ----

// Only this one shape of a superfluous zero is dropped; callers compare what they get with stored texts.
void Asn1::GetPositiveIntegerContent2(DataBuffer& out) const {
    CritSecExitor lock(this);
    if (!m_primitive) return;
    const unsigned char* octets = content();
    const bool drop = m_length >= 3 && octets[0] == 0 && octets[1] == 0xFF && (octets[2] & 0x80);
    out.append(octets + drop, m_length - drop);
}

bool Asn1::GetPositiveIntegerContentBase64_2(StringBuffer& out) const {
    DataBuffer octets;
    octets.m_secure = true;
    GetPositiveIntegerContent2(octets);
    return !octets.empty() && ContentCoding::encodeBase64_noCrLf(octets.getData2(), octets.getSize(), out);
}

void Asn1::GetPositiveIntegerContentHex_2(StringBuffer& out, const char* name, LogBase& log) const {
    DataBuffer octets;
    getAsnContent(octets);
    StringBuffer hex;
    octets.toHexString(hex);
    log.LogDataSb(name, hex);
    out.append(hex);
}

bool Asn1::GetUnsignedLong(unsigned int& out) const {
    CritSecExitor lock(this);
    out = 0;
    if (!m_primitive || !m_length) return false;
    const unsigned char* octets = content();
    for (unsigned int i = m_length > 4 ? m_length - 4 : 0; i < m_length; ++i) out = out << 8 | octets[i];
    return true;
}

bool Asn1::getChildUnsignedLong(int index, unsigned int& out) const {
    CritSecExitor lock(this);
    out = 0;
    const Asn1* part = getAsnPart(index);
    return part && part->GetUnsignedLong(out);
}

unsigned int Asn1::asnIntValue() const {
    unsigned int value;
    GetUnsignedLong(value);
    return value;
}

static bool readNumber(const DataBuffer& octets, mp_int& number) {
    return ZelvaneMp::mpint_from_bytes(number, octets.getData2(), static_cast<int>(octets.getSize()));
}

bool Asn1::GetMpInt(mp_int& number) const {
    CritSecExitor lock(this);
    return m_primitive && m_length && ZelvaneMp::mpint_from_bytes(number, content(), static_cast<int>(m_length));
}

// The integer inside a bit string; null when there is none.
static Asn1* integerInBits(const Asn1& node, LogBase& log) {
    DataBuffer octets;
    octets.m_secure = true;
    if (!node.getBitString(octets)) {
        log.LogError("Failed to get bit string from ASN.1");
        return nullptr;
    }
    if (octets.empty()) {
        log.LogError("ASN.1 is empty.");
        return nullptr;
    }
    unsigned int consumed;
    return Asn1::DecodeToAsn(octets.getData2(), octets.getSize(), consumed, log);
}

bool Asn1::GetMpIntFromBitstr(mp_int& number, LogBase& log) const {
    Asn1* integer = integerInBits(*this, log);
    if (!integer) return false;
    const bool ok = integer->GetMpInt(number);
    integer->decRefCount();
    return ok;
}

bool Asn1::GetBase64MpIntFromBitstr(StringBuffer& out, LogBase& log) const {
    Asn1* integer = integerInBits(*this, log);
    if (!integer) return false;
    const bool ok = integer->GetPositiveIntegerContentBase64_2(out);
    integer->decRefCount();
    return ok;
}

bool Asn1::GetMpIntFromOctetStr(mp_int& number, LogBase& log) const {
    DataBuffer octets;
    octets.m_secure = true;
    if (!isOctetString() || !getAsnContent(octets)) return failWith(log, "Failed to get octet string from ASN.1");
    if (octets.empty()) return failWith(log, "ASN.1 is empty.");
    return readNumber(octets, number);
}

bool Asn1::getAsnContentB64(StringBuffer& out, bool standard) const {
    return getAsnContentB64_zeroExtended(out, standard, 0);
}

bool Asn1::getAsnContentB64_zeroExtended(StringBuffer& out, bool standard, unsigned int minLength) const {
    DataBuffer octets;
    octets.m_secure = true;
    const unsigned int length = m_length;
    if (length < minLength && !octets.appendCharN(0, minLength - length)) return false;
    if (!getAsnContent(octets)) return false;
    const bool drop = octets.getSize() > 2 && octets.getSize() % 2 && octets.firstByte() == 0;
    if (drop) octets.removeHead(1);
    if (standard) return ContentCoding::encodeBase64_noCrLf(octets.getData2(), octets.getSize(), out);
    return DataBuffer::encodeDB2("base64url", octets.getData2(), octets.getSize(), out);
}
