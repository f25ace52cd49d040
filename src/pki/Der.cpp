/*
 * Decodes BER into a tree of items and writes such trees as DER; the digest infos of PKCS #1
 * signatures and an XML form build on that. In decoding, each level reads a header, hands the
 * content to the primitive or the constructed branch, and moves on by the octets used, while one
 * shared state carries the options and the abort through the recursion. Encoding writes the
 * content first and then inserts the header in front of it, once the length is known. The decoder
 * can keep what it read before some damage, whereas the encoder fails as a whole on an item it
 * can't write.
 */
#include "pki/Der.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "core/base/ObjectOwner.h"
#include "core/buffers/DataBuffer.h"
#include "core/containers/ExtPtrArray.h"
#include "core/log/LogBase.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "crypto/hash/_zvHash.h"
#include "pki/Asn1.h"
#include "pki/AsnItem.h"
#include "pki/BerHeader.h"
#include "pki/Oid.h"
#include "pki/OidText.h"

// ---- Decoding ----

// Its items go with it.
struct ItemArray : ExtPtrArray {
    ItemArray() { m_ownsObjects = true; }
};

// What the levels of one decoding share.
struct Der::Decoding {
    LogBase& log;
    // Otherwise a header that can't be read only ends its level, and the elements before it are
    // kept.
    const bool failOnBadHeader;
    const bool borrow;                  // the items may point into the data
    bool abort = false;                 // a length runs past the end: nothing behind it can be trusted
    bool reportedPrimitiveSet = false;  // once is enough
};

static bool isOid(const AsnItem& item) { return item.getDataCount() && item.getOctetCount() <= kMostOidOctets; }

// Content that can't be of that type gives a message.
static const char* readContent(AsnItem& item, unsigned int tag, const unsigned char* data, unsigned int length) {
    switch (tag) {
        case Asn1::kBoolean:
            return length == 1 ? nullptr : "Invalid ASN.1 - cannot decode boolean.";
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

bool Der::decodePrimitive(AsnItem& item, const BerHeader& header, const unsigned char* data, unsigned int left,
                          Decoding& state) {
    const unsigned int length = header.contentLength;
    // This has to come before the item borrows anything, or it would point past the end of the
    // data.
    if (length > left) {
        state.abort = true;
        state.log.LogError(header.asnClass ? "ASN.1 data length exceeds remaining number of bytes available."
                                           : "Data length exceeds remaining amount of ASN.1 data.");
        state.log.LogError(header.asnClass ? "This is probably not ASN.1..." : "This is probably not ASN.1..");
        return false;
    }
    unsigned int tag = header.tag;
    if (tag == Asn1::kSequence || tag == Asn1::kSet) {
        if (!state.reportedPrimitiveSet) state.log.LogError("Found primitive SEQUENCE or SETOF in ASN.1!");
        state.reportedPrimitiveSet = true;
        tag = Asn1::kOctetString;
    }
    item.borrow(tag, header.asnClass, data, length);
    // Only tags of the universal class, which is 0, say what the content must look like. For the
    // others the tag is just a number, so their content isn't checked.
    if (const char* error = header.asnClass ? nullptr : readContent(item, tag, data, length)) {
        state.log.LogError(error);
        return false;
    }
    // Unless the caller keeps the data alive as long as the items, the item must have its content
    // for itself.
    return state.borrow || item.own();
}

// Null when the element is damaged, or when something inside it is in a way that fails the whole.
bool Der::decodeConstructed(AsnItem& item, const BerHeader& header, const unsigned char* data, unsigned int left,
                            int depth, unsigned int& consumed, bool& failed, Decoding& state) {
    // An indefinite length gives no end, so the content may take all that is left; the
    // end-of-contents element inside then stops the level. In 30 80 02 01 05 00 00 five octets are
    // left behind the header, and the inner level uses all five: three for the integer and two for
    // the end.
    const unsigned int length = header.indefinite ? left : header.contentLength;
    if (length > left) {
        state.abort = true;
        state.log.LogError("ASN data length exceeds remaining number of bytes available.");
        state.log.LogDataUint32("tag", header.tag);
        state.log.LogDataUint32("idClass", header.asnClass);
        state.log.LogDataBool("bConstructed", header.constructed);
        state.log.LogDataUint32("headerLen", header.headerLength);
        state.log.LogDataUint32("dataLen", header.contentLength);
        state.log.LogDataUint32("inlen", left);
        return false;
    }
    ExtPtrArray* parts = item.set_constructed(header.tag, header.asnClass, nullptr);
    consumed = 0;
    // Empty content is skipped here and leaves an item without parts and `consumed` at 0. The
    // level inside gets false for firstOnly, because all of its elements belong to this item.
    if (!parts || (length && !decode_sequence_flexi(data, length, depth + 1, false, consumed, *parts, state))) {
        state.log.LogError("Failed to decode ASN.1 contructed.");
        failed = true;
        return false;
    }
    // A length inside ran past the end. The item is still kept with the parts read so far, and
    // each level around it stops after appending its own.
    if (state.abort) {
        state.log.LogError("Abort ASN.1 processing...");
        state.log.LogDataLong("recursiveDepth", depth);
    }
    // An octet string in constructed form comes in pieces. If they can't be joined, `failed` stays
    // false, so this counts as damage that ends the level and doesn't fail the whole.
    return header.tag != Asn1::kOctetString || item.joinPieces();
}

// Appends the elements of one level to `items`; `consumed` tells how far that went. Damage ends the level, and those
// around it too, since they go on where it stopped; false only when all is to fail.
bool Der::decode_sequence_flexi(const unsigned char* data, unsigned int length, int depth, bool firstOnly,
                                unsigned int& consumed, ExtPtrArray& items, Decoding& state) {
    consumed = 0;
    // The depth comes from the data, so without this limit nested headers could use up the stack.
    if (depth > Asn1::kMostLevels) {
        state.log.LogError("ASN.1 is nested too deeply.");
        return false;
    }
    while (consumed < length) {
        BerHeader header;
        if (!header.read(data + consumed, length - consumed)) {
            state.log.LogError(header.error);
            if (header.error == BerHeader::kLengthTooLong) BerHeader::explainLengthTooLong(state.log);
            state.log.LogError("Failed to parse ASN.1 header.");
            return !state.failOnBadHeader;
        }
        const unsigned int start = consumed + header.headerLength;
        // The two octets of the end count as consumed, so that the level around goes on behind
        // them.
        if (header.endOfContents) {
            consumed = start;
            return true;
        }
        // Frees the item on each early return below. It lets go only after the array has taken the
        // item, as otherwise both would delete it.
        ObjectOwner owner;
        AsnItem* item = AsnItem::createNewObject();
        owner.m_object = item;
        if (!item) return false;
        // Holds for a primitive element. The constructed branch replaces it with what the inner
        // level really consumed, which for an indefinite length is the only way to know.
        unsigned int used = header.contentLength;
        if (header.constructed) {
            bool failed = false;
            // The damaged item is dropped and `consumed` still points at its header, so the caller
            // can tell where reading stopped.
            if (!decodeConstructed(*item, header, data + start, length - start, depth, used, failed, state))
                return !failed;
        } else if (!decodePrimitive(*item, header, data + start, length - start, state)) {
            return true;
        }
        if (!items.appendPtr(item)) return false;
        owner.m_object = nullptr;
        consumed = start + used;
        // With firstOnly, primitive elements don't end the loop: 05 00 30 00 gives two items, and
        // what stands behind the 30 00 isn't read.
        if (state.abort || (firstOnly && header.constructed)) return true;
    }
    return true;
}

AsnItem* Der::DecodeAsn(const unsigned char* data, unsigned int length, unsigned int& consumed, LogBase& log) {
    ItemArray items;
    // The result outlives this call, and maybe the data too, so nothing is borrowed. A bad header
    // doesn't fail the call either.
    Decoding state{log, false, false};
    if (!data || !decode_sequence_flexi(data, length, 1, true, consumed, items, state)) return nullptr;
    // Takes the first item out of the array, which deletes the others when it goes. The caller has
    // to delete the result.
    return static_cast<AsnItem*>(items.removeAt(0));
}

// ---- Encoding ----

static constexpr unsigned char kSequence = 0x30, kSet = 0x31;  // identifier octets
static constexpr unsigned int kMostContent = 0xFFFFFF;
static constexpr unsigned int kMostBitOctets = 65534;

// Puts identifier and length in front of what `out` has from `start` on.
static bool insertHeader(DataBuffer& out, unsigned int start, unsigned char identifier) {
    const unsigned int length = out.getSize() - start;
    if (length > kMostContent) return false;
    // Five octets are enough: the identifier, the count of length octets, and up to three of
    // those, since kMostContent fits in 24 bits.
    unsigned char header[5] = {identifier};
    // Uses the shortest form, as DER demands. A length of 5 becomes 05, 200 becomes 81 C8, and 300
    // becomes 82 01 2C.
    unsigned int n = 1, octets = length < 0x80 ? 0 : length < 0x100 ? 1 : length < 0x10000 ? 2 : 3;
    if (octets) header[n++] = static_cast<unsigned char>(0x80 | octets);
    for (unsigned int i = octets ? octets : 1; i--;) header[n++] = static_cast<unsigned char>(length >> 8 * i);
    return out.insertAt(start, header, n);
}

static bool appendBits(const AsnItem& item, DataBuffer& out) {
    // For a bit string the data count is in bits. 12 bits take two octets and leave 4 unused, and
    // that number goes in front of the octets.
    const unsigned int n = item.getOctetCount(), unused = 8 * n - item.getDataCount();
    if (n > kMostBitOctets || !out.appendChar(static_cast<unsigned char>(unused)) || !out.append(item.get_uc(), n))
        return false;
    // DER wants the unused bits to be zero, whatever the item holds there. With 4 of them the mask
    // is F0. Empty strings don't get here, since they have no unused bits.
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
            // The other types listed may be written without content, but an OID needs at least one
            // octet.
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
    // The tag alone serves as identifier because encodeItem lets only class 0 through and the item
    // is primitive, so no class or constructed bits have to be added.
    return insertHeader(out, start, static_cast<unsigned char>(item.getTag()));
}

// After a failure `out` may already hold some of the parts, so the caller must not use what was
// added.
bool Der::encodeItem(const AsnItem& item, DataBuffer& out, int level) {
    if (item.getClass()) return false;
    if (!item.isConstructed()) return encodePrimitive(item, out);
    const ExtPtrArray* parts = item.get_seq();
    if (!parts || level > Asn1::kMostLevels) return false;
    // A SET inside a tree is always sorted, even when encode_set writes the outer one in the order
    // given.
    if (item.getTag() == Asn1::kSet) return encodeSorted(*parts, out, level);
    return item.getTag() == Asn1::kSequence && encodeParts(*parts, kSequence, out, level);
}

bool Der::encodeParts(const ExtPtrArray& items, unsigned char identifier, DataBuffer& out, int level) {
    // `out` may have content already, and the header goes in at this place and not at the
    // beginning of the buffer.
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
        // Offsets and not pointers, since the buffer may move while further elements are appended.
        unsigned int start, length;
    };
    std::vector<Range> ranges;
    DataBuffer elements;
    for (int i = 0; i < items.getSize(); ++i) {
        const auto* item = static_cast<const AsnItem*>(items.elementAt(i));
        const auto* first = static_cast<const AsnItem*>(items.elementAt(0));
        const unsigned int start = elements.getSize();
        // All elements must have the tag of the first one. When that is null, the test of `item`
        // ends the first round before `first` is used.
        if (!item || item->getTag() != first->getTag() || !encodeItem(*item, elements, level + 1)) return false;
        ranges.push_back({start, elements.getSize() - start});
    }
    // Taken only now, when nothing more is added to `elements` and the address stays as it is.
    const unsigned char* data = elements.getData2();
    std::sort(ranges.begin(), ranges.end(), [data](const Range& a, const Range& b) {
        // Compares as unsigned octets, header included: 02 01 7F comes before 02 02 01 00, since
        // the length octets differ first. Equal elements are both kept.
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
// Keeps the order of the array, unlike encode_setof, which sorts and wants the same tag
// throughout.
bool Der::encode_set(const ExtPtrArray& items, DataBuffer& out) { return encodeParts(items, kSet, out, 1); }
// Takes the whole identifier octet, so it can write what encodeItem refuses: A0, for instance, for
// a constructed element with the context tag 0.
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
    // From here on `info` owns the algorithm. Only when the append fails does it have to be
    // deleted by hand.
    if (!info.append(algorithm)) {
        ZelvaneObject::deleteObject(algorithm);
        return false;
    }
    return algorithm->appendOid(oid) && (!withNull || algorithm->appendNull()) && info.appendOctet(hash, n) &&
           EncodeAsn(info, out);
}

// Decodes leniently to find the algorithm and the hash, then encodes both again and accepts the
// data only if it has exactly those octets. `hashId` may be set even when the answer is false;
// `digest` gets the hash only on success.
bool Der::readDigestInfo(const unsigned char* data, unsigned int n, int& hashId, DataBuffer& digest) {
    LogNull log;
    ObjectOwner owner;
    unsigned int consumed;
    AsnItem* info = DecodeAsn(data, n, consumed, log);
    owner.m_object = info;
    const AsnItem* algorithm = info ? info->getSubItem_doNotDelete(0) : nullptr;
    const AsnItem* oid = algorithm ? algorithm->getSubItem_doNotDelete(0) : nullptr;
    const AsnItem* hash = info ? info->getSubItem_doNotDelete(1) : nullptr;
    if (!oid || !hash || hash->isConstructed()) return false;
    StringBuffer oidText;
    oid->getOidStr(oidText);
    hashId = _zvHash::oidToHashAlg(oidText);
    // The length must fit the algorithm, so a shortened hash is refused before anything is
    // compared.
    if (!hashId || hash->getOctetCount() != _zvHash::hashLen(hashId)) return false;

    // Both forms of the algorithm are in use, with NULL parameters and without any. Comparing all
    // octets rules out whatever the decoder would let pass, such as longer length forms, octets
    // behind the end, or a hash under another tag than that of an octet string.
    for (const bool withNull : {true, false}) {
        DataBuffer expected;
        if (encodeDigestInfo(hashId, withNull, hash->get_uc(), hash->getOctetCount(), expected) &&
            expected.equals2(data, n))
            return digest.append(hash->get_uc(), hash->getOctetCount());
    }
    return false;
}

// ---- The XML form ----

bool Der::der_to_xml(const DataBuffer& der, bool failOnBadHeader, bool firstOnly, StringBuffer& out,
                     ExtPtrArray* extData, LogBase& log) {
    LogContextExitor context(log, "der_to_xml");
    out.clear();
    if (der.empty()) {
        log.LogError("Failed to decode DER -- number of bytes in DER is zero.");
        return false;
    }
    ItemArray items;
    // Borrowing is fine here, as the items go at the end of this method and `der` stays unchanged
    // until then.
    Decoding state{log, failOnBadHeader, true};
    unsigned int consumed;
    if (!decode_sequence_flexi(der.getData2(), der.getSize(), 1, firstOnly, consumed, items, state)) return false;
    const int count = items.getSize();
    if (count == 0) {
        log.LogError("DER contains no ASN.1 nodes.");
        return false;
    }
    // XML needs a single root, so several elements at the top get a <sequence> around them that
    // isn't in the data. A single one stands by itself.
    bool ok = count == 1 || out.append("<sequence>");
    for (int i = 0; ok && i < count; ++i) ok = static_cast<AsnItem*>(items.elementAt(i))->toXmlUtf8(out, extData);
    return ok && (count == 1 || out.append("</sequence>"));
}

bool Der::logDerAsXml(const DataBuffer& der, LogBase& log) {
    // Saves the decoding when nobody would see the result. True then says nothing about the data.
    if (log.isDiscarding()) return true;
    ItemArray items;
    Decoding state{log, true, true};
    unsigned int consumed;
    StringBuffer xml;
    // A bad header fails this one, so nothing is logged for data that is only partly readable in
    // that way. A length past the end doesn't, and what was read before it is still shown.
    if (!decode_sequence_flexi(der.getData2(), der.getSize(), 1, false, consumed, items, state)) return false;
    for (int i = 0; i < items.getSize(); ++i) static_cast<AsnItem*>(items.elementAt(i))->outlineToXml(xml);
    log.LogDataSb("der_xml", xml);
    return true;
}
