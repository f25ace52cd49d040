#include "asn1/DerReader.h"

#include "asn1/AsnItem.h"
#include "asn1/OidText.h"
#include "core/containers/ExtPtrArray.h"
#include "core/log/LogBase.h"

static bool isOid(const AsnItem& item) { return item.getDataCount() && item.getOctetCount() <= kMostOidOctets; }

// Content that can't be of that type gives a message.
static const char* readContent(AsnItem& item, unsigned int tag, const unsigned char* data, unsigned int length) {
    static const unsigned char kTrue = 0xFF;
    switch (tag) {
        case Asn1::kBoolean:
            if (length != 1) return "Invalid ASN.1 - cannot decode boolean.";
            if (*data) item.borrow(tag, Asn1::kUniversal, &kTrue, 1);
            return nullptr;
        case Asn1::kInteger:
            return length ? nullptr : "Invalid ASN.1 - cannot decode integer.";
        case Asn1::kBitString:
            return item.borrowBits(data, length) ? nullptr : "Invalid ASN.1 - cannot decode bit string.";
        case Asn1::kNull:
            item.set_null();
            return nullptr;
        case Asn1::kOid:
            return isOid(item) ? nullptr : "Invalid ASN.1 - cannot decode OID.";
        case Asn1::kRelativeOid:
            return isOid(item) ? nullptr : "Invalid ASN.1 - cannot decode Relative OID.";
        case Asn1::kUtf8String:
            return item.borrowUtf8(data, length) ? nullptr : "Invalid ASN.1 - cannot decode UTF-8 string.";
        default:
            return nullptr;
    }
}

DerReader::Outcome DerReader::readPrimitive(const BerHeader& header, const unsigned char* data, unsigned int left) {
    const unsigned int length = header.contentLength;
    if (length > left) {
        m_abort = true;
        m_log.LogError(header.asnClass ? "ASN.1 data length exceeds remaining number of bytes available."
                                       : "Data length exceeds remaining amount of ASN.1 data.");
        m_log.LogError(header.asnClass ? "This is probably not ASN.1..." : "This is probably not ASN.1..");
        return kDamaged;
    }
    unsigned int tag = header.tag;
    if (tag == Asn1::kSequence || tag == Asn1::kSet) {
        if (!m_reportedPrimitiveSet) m_log.LogError("Found primitive SEQUENCE or SETOF in ASN.1!");
        m_reportedPrimitiveSet = true;
        tag = Asn1::kOctetString;
    }
    AsnItem item;
    item.borrow(tag, header.asnClass, data, length);
    if (const char* error = header.asnClass ? nullptr : readContent(item, tag, data, length)) {
        m_log.LogError(error);
        return kDamaged;
    }
    return m_target.add(item) ? kGoOn : kFailed;
}

DerReader::Outcome DerReader::readConstructed(const BerHeader& header, const unsigned char* data, unsigned int left,
                                              int depth, unsigned int& used) {
    const unsigned int length = header.indefinite ? left : header.contentLength;
    if (length > left) {
        m_abort = true;
        m_log.LogError("ASN data length exceeds remaining number of bytes available.");
        m_log.LogDataUint32("tag", header.tag);
        m_log.LogDataUint32("idClass", header.asnClass);
        m_log.LogDataBool("bConstructed", header.constructed);
        m_log.LogDataUint32("headerLen", header.headerLength);
        m_log.LogDataUint32("dataLen", header.contentLength);
        m_log.LogDataUint32("inlen", left);
        return kDamaged;
    }
    used = 0;
    if (!m_target.open(header) || !readLevel(data, length, depth + 1, false, used) || !m_target.close()) {
        m_log.LogError("Failed to decode ASN.1 contructed.");
        return kFailed;
    }
    if (m_abort) {
        m_log.LogError("Abort ASN.1 processing...");
        m_log.LogDataLong("recursiveDepth", depth);
    }
    return kGoOn;
}

// Damage ends the levels around it too, since they go on where this one stopped.
bool DerReader::readLevel(const unsigned char* data, unsigned int length, int depth, bool firstOnly,
                          unsigned int& consumed) {
    consumed = 0;
    while (consumed < length) {
        if (depth > Asn1::kMostLevels) return failWith(m_log, "ASN.1 is nested too deeply.");
        BerHeader header;
        if (!header.parseAsnHeader(data + consumed, length - consumed)) {
            m_log.LogError(header.error);
            if (header.error == BerHeader::kLengthTooLong) BerHeader::explainLengthTooLong(m_log);
            m_log.LogError("Failed to parse ASN.1 header.");
            return !m_failOnBadHeader;
        }
        const unsigned int start = consumed + header.headerLength, left = length - start;
        if (header.endOfContents) {
            consumed = start;
            return true;
        }
        unsigned int used = header.contentLength;
        const Outcome outcome = header.constructed ? readConstructed(header, data + start, left, depth, used)
                                                   : readPrimitive(header, data + start, left);
        if (outcome != kGoOn) return outcome == kDamaged;
        consumed = start + used;
        if (m_abort || (firstOnly && header.constructed)) return true;
    }
    return true;
}

// ---- Items ----

bool DerItemBuilder::append(AsnItem* item) {
    ExtPtrArray* parts = m_depth ? m_open[m_depth - 1]->get_seq() : &m_items;
    if (item && parts && parts->appendPtr(item)) return true;
    ZelvaneObject::deleteObject(item);
    return false;
}

bool DerItemBuilder::add(AsnItem& item) {
    AsnItem* copy = AsnItem::createNewObject();
    if (copy) copy->take(item);
    return append(copy) && (m_borrow || copy->own());
}

bool DerItemBuilder::open(const BerHeader& header) {
    AsnItem* item = AsnItem::createNewObject();
    if (!item || m_depth == Asn1::kMostLevels || !item->set_constructed(header.tag, header.asnClass, nullptr)) {
        ZelvaneObject::deleteObject(item);
        return false;
    }
    if (!append(item)) return false;
    m_open[m_depth++] = item;
    return true;
}

bool DerItemBuilder::close() {
    AsnItem* item = m_open[--m_depth];
    return item->getTag() != Asn1::kOctetString || item->joinPieces();
}
