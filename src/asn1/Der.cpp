#include "asn1/Der.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <vector>

#include "asn1/Asn1.h"
#include "asn1/AsnItem.h"
#include "asn1/BerHeader.h"
#include "asn1/DerReader.h"
#include "asn1/Oid.h"
#include "core/buffers/DataBuffer.h"
#include "core/containers/ExtPtrArray.h"
#include "core/log/LogBase.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "crypto/hash/_zvHash.h"

// ---- Decoding ----

// Its items go with it.
struct ItemArray : ExtPtrArray {
    ItemArray() { m_ownsObjects = true; }
};

AsnItem* Der::DecodeAsn(const unsigned char* data, unsigned int length, unsigned int& consumed, LogBase& log) {
    ItemArray items;
    DerItemBuilder builder(items, false);
    if (!data || !DerReader(builder, false, log).decode_sequence_flexi(data, length, true, consumed)) return nullptr;
    return static_cast<AsnItem*>(items.removeAt(0));
}

// ---- Encoding ----

static constexpr unsigned char kSequence = 0x30, kSet = 0x31;  // identifier octets
static constexpr unsigned int kMostContent = 0xFFFFFF;
static constexpr unsigned int kMostBitOctets = 65534;

bool Der::insertHeader(DataBuffer& out, unsigned int start, unsigned char identifier) {
    const unsigned int length = out.getSize() - start;
    if (length > kMostContent) return false;
    const DerHeader header(identifier, length);
    return out.insertAt(start, header.bytes, header.size);
}

static bool appendBits(const AsnItem& item, DataBuffer& out) {
    const unsigned int n = item.getOctetCount(), unused = 8 * n - item.getDataCount();
    if (n > kMostBitOctets || !out.appendChar(static_cast<unsigned char>(unused)) || !out.append(item.get_uc(), n))
        return false;
    if (unused) *out.getDataAt2(out.getSize() - 1) &= static_cast<unsigned char>(0xFF << unused);
    return true;
}

static bool encodePrimitive(const AsnItem& item, DataBuffer& out) {
    const unsigned int start = out.getSize(), n = item.getOctetCount();
    const unsigned char* octets = item.get_uc();
    switch (item.getTag()) {
        case Asn1::kBitString:
            if (!appendBits(item, out)) return false;
            break;
        case Asn1::kOid:
            if (n == 0) return false;
            [[fallthrough]];
        case Asn1::kBoolean:
        case Asn1::kInteger:
        case Asn1::kOctetString:
        case Asn1::kNull:
        case Asn1::kUtf8String:
        case Asn1::kPrintableString:
        case Asn1::kT61String:
        case Asn1::kIa5String:
        case Asn1::kUtcTime:
            if (n > kMostContent || !out.append(octets, n)) return false;
            break;
        default:
            return false;
    }
    return Der::insertHeader(out, start, static_cast<unsigned char>(item.getTag()));
}

bool Der::encodeItem(const AsnItem& item, DataBuffer& out, int level) {
    if (item.getClass()) return false;
    if (!item.isConstructed()) return encodePrimitive(item, out);
    const ExtPtrArray* parts = item.get_seq();
    if (!parts || level > Asn1::kMostLevels) return false;
    if (item.getTag() == Asn1::kSet) return encodeSorted(*parts, out, level);
    return item.getTag() == Asn1::kSequence && encodeParts(*parts, kSequence, out, level);
}

bool Der::encodeParts(const ExtPtrArray& items, unsigned char identifier, DataBuffer& out, int level) {
    const unsigned int start = out.getSize();
    for (int i = 0; i < items.getSize(); ++i) {
        const auto* item = static_cast<const AsnItem*>(items.elementAt(i));
        if (!item || !encodeItem(*item, out, level + 1)) return false;
    }
    return insertHeader(out, start, identifier);
}

// In ascending order of their octets. No element's encoding is the beginning of another one's, so the octets that two
// have in common decide.
bool Der::encodeSorted(const ExtPtrArray& items, DataBuffer& out, int level) {
    struct Range {
        unsigned int start, length;
    };
    std::vector<Range> ranges;
    DataBuffer elements;
    for (int i = 0; i < items.getSize(); ++i) {
        const auto* item = static_cast<const AsnItem*>(items.elementAt(i));
        const auto* first = static_cast<const AsnItem*>(items.elementAt(0));
        const unsigned int start = elements.getSize();
        if (!item || item->getTag() != first->getTag() || !encodeItem(*item, elements, level + 1)) return false;
        ranges.push_back({start, elements.getSize() - start});
    }
    const unsigned char* data = elements.getData2();
    std::sort(ranges.begin(), ranges.end(), [data](const Range& a, const Range& b) {
        return memcmp(data + a.start, data + b.start, std::min(a.length, b.length)) < 0;
    });
    const unsigned int start = out.getSize();
    for (const Range& r : ranges) {
        if (!out.append(data + r.start, r.length)) return false;
    }
    return insertHeader(out, start, kSet);
}

bool Der::EncodeAsn(const AsnItem& item, DataBuffer& out) { return encodeItem(item, out, 1); }
bool Der::encode_sequence(const ExtPtrArray& items, DataBuffer& out) { return encodeParts(items, kSequence, out, 1); }
bool Der::encode_set(const ExtPtrArray& items, DataBuffer& out) { return encodeParts(items, kSet, out, 1); }
bool Der::encode_sequence_ex(const ExtPtrArray& items, unsigned char identifier, DataBuffer& out) {
    return encodeParts(items, identifier, out, 1);
}
bool Der::encode_setof(const ExtPtrArray& items, DataBuffer& out) { return encodeSorted(items, out, 1); }

// ---- Digest infos ----

bool Der::encodeDigestInfo(int hashId, bool withNull, const unsigned char* hash, unsigned int n, DataBuffer& out) {
    Oid oid;
    if (!_zvHash::getPkcs1Oid(hashId, oid)) return false;
    AsnItem info;
    info.newSequence();
    AsnItem* algorithm = AsnItem::createNewObject();
    if (!algorithm) return false;
    algorithm->newSequence();
    if (!info.append(algorithm)) {
        ZelvaneObject::deleteObject(algorithm);
        return false;
    }
    return algorithm->appendOid(oid) && (!withNull || algorithm->appendNull()) && info.appendOctet(hash, n) &&
           EncodeAsn(info, out);
}

bool Der::readDigestInfo(const unsigned char* data, unsigned int n, int& hashId, DataBuffer& digest) {
    LogNull log;
    unsigned int consumed;
    const std::unique_ptr<AsnItem> info(DecodeAsn(data, n, consumed, log));
    const AsnItem* algorithm = info ? info->getSubItem_doNotDelete(0) : nullptr;
    const AsnItem* oid = algorithm ? algorithm->getSubItem_doNotDelete(0) : nullptr;
    const AsnItem* hash = info ? info->getSubItem_doNotDelete(1) : nullptr;
    if (!oid || !hash || hash->isConstructed()) return false;
    StringBuffer oidText;
    oid->getOidStr(oidText);
    hashId = _zvHash::oidToHashAlg(oidText);
    if (!hashId || hash->getOctetCount() != _zvHash::hashLen(hashId)) return false;

    for (const bool withNull : {true, false}) {
        DataBuffer expected;
        if (encodeDigestInfo(hashId, withNull, hash->get_uc(), hash->getOctetCount(), expected) &&
            expected.equals2(data, n))
            return digest.append(hash->get_uc(), hash->getOctetCount());
    }
    return false;
}

bool Der::logDerAsXml(const DataBuffer& der, LogBase& log) {
    if (log.isDiscarding()) return true;
    ItemArray items;
    DerItemBuilder builder(items, true);
    unsigned int consumed;
    StringBuffer xml;
    if (!DerReader(builder, true, log).decode_sequence_flexi(der.getData2(), der.getSize(), false, consumed))
        return false;
    for (int i = 0; i < items.getSize(); ++i) static_cast<AsnItem*>(items.elementAt(i))->outlineToXml(xml);
    log.LogDataSb("der_xml", xml);
    return true;
}
