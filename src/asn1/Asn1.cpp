/*
 * Keeps an ASN.1 structure as a tree of reference-counted nodes that can be built, changed and
 * searched. A node has its content either inside itself or in a block of its own, depending on
 * m_length alone, and a constructed one has an array of parts. The makers return a node with a
 * reference for the caller, which AppendPart hands over to the tree; looking a part up hands out
 * none. Methods lock the node and call each other while they hold the lock, so it has to be one
 * that a thread can take again.
 */
#include "asn1/Asn1.h"

#include <cstring>
#include <new>

#include "asn1/OidText.h"
#include "core/base/CritSecExitor.h"
#include "core/base/Wipe.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/log/LogContextExitor.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"
#include "crypto/hash/_zvHash.h"

// ---- Making nodes ----

Asn1* Asn1::create(int asnClass, unsigned int tag, bool primitive) {
    Asn1* node = new (std::nothrow) Asn1;
    if (!node) return nullptr;
    node->m_class = static_cast<unsigned char>(asnClass);
    node->m_tag = tag;
    node->m_primitive = primitive;
    node->incRefCount();
    return node;
}

Asn1* Asn1::newPrimitive(int asnClass, unsigned int tag, const unsigned char* bytes, unsigned int length) {
    Asn1* node = create(asnClass, tag, true);
    // Covers two cases at once: null when there is no node, and the finished node when its content
    // was stored.
    if (!node || node->setContent(bytes, length)) return node;
    node->decRefCount();
    return nullptr;
}

Asn1* Asn1::newUniversal(unsigned int tag, bool primitive, const unsigned char* bytes, unsigned int length) {
    Asn1* node = newPrimitive(kUniversal, tag, bytes, length);
    // Set afterwards because newPrimitive marks each node as primitive.
    if (node) node->m_primitive = primitive;
    return node;
}

// Takes `content` over and deletes it in every case, even when no node comes of it. Without
// `content` the node is empty.
Asn1* Asn1::newContextSpecificPrimitive(unsigned int tag, DataBuffer* content) {
    Asn1* node = create(kContextSpecific, tag, true);
    if (node && content) {
        const unsigned int length = content->getSize();
        // Short bytes must be copied, since clearContent and the readers expect them inside the
        // node, and borrowed ones because they aren't the buffer's to give away. Otherwise the
        // node takes the buffer's array without a copy.
        if (length <= sizeof m_inline || content->isBorrowed()) {
            if (!node->setContent(content->getData2(), length)) {
                node->decRefCount();
                node = nullptr;
            }
        } else {
            node->m_octets = content->removeData();
            node->m_length = length;
        }
    }
    if (content) content->m_secure = true;
    ZelvaneObject::deleteObject(content);
    return node;
}

Asn1* Asn1::newBoolean(bool value) {
    const unsigned char octet = value ? 0xFF : 0;
    return newPrimitive(kUniversal, kBoolean, &octet, 1);
}

Asn1* Asn1::newOctetString(const unsigned char* bytes, unsigned int length) {
    return newPrimitive(kUniversal, kOctetString, bytes, length);
}

// The first octet of a bit string counts the unused bits at its end. It is 0 here, as the input is
// whole octets: A5 becomes 00 A5.
Asn1* Asn1::newBitString(const unsigned char* bytes, unsigned int length) {
    DataBuffer content;
    content.m_secure = true;
    if (!content.ensureBuffer(length + 1) || !content.appendChar(0) || !content.append(bytes, length)) return nullptr;
    return newPrimitive(kUniversal, kBitString, content.getData2(), content.getSize());
}

Asn1* Asn1::newOid(const char* dottedText) {
    Asn1* node = create(kUniversal, kOid, true);
    if (!node || node->setOid(dottedText)) return node;
    node->decRefCount();
    return nullptr;
}

// ---- Content ----

void Asn1::clearContent() {
    // Only a length above the inline size means that m_octets is a block to free. So m_length has
    // to change together with the place of the content.
    if (m_length > sizeof m_inline) {
        wipeMemory(m_octets, m_length);
        delete[] m_octets;
    }
    wipeMemory(m_inline, sizeof m_inline);
    m_length = 0;
}

// A tree that an application has built may have any depth. So parts that nobody else holds wait in a list, linked where
// their content was, and go only when they have no parts left.
void Asn1::asnClear() {
    clearContent();
    Asn1* waiting = nullptr;
    for (Asn1* node = this; node;) {
        for (unsigned int i = 0; i < node->m_numParts; ++i) {
            Asn1* part = node->m_parts[i];
            // A part that somebody else holds must keep its content and its own parts, and one
            // without parts can go at once, as nothing lies below it.
            if (part->getRefCount() > 1 || part->m_numParts == 0) {
                part->decRefCount();
                continue;
            }
            part->clearContent();
            // clearContent has set m_length to 0, so this link is never taken for a block of
            // content and freed.
            part->m_octets = reinterpret_cast<unsigned char*>(waiting);
            waiting = part;
        }
        delete[] node->m_parts;
        node->m_parts = nullptr;
        node->m_numParts = 0;
        // By now the node has no parts, so letting it go doesn't lead to another level of calls.
        // For a chain A, B, C, D, B goes only after C has been put on the list.
        if (node != this) node->decRefCount();
        node = waiting;
        if (node) waiting = reinterpret_cast<Asn1*>(node->m_octets);
    }
}

// The bytes may be the node's own.
bool Asn1::setContent(const unsigned char* bytes, unsigned int length) {
    if (!bytes) length = 0;
    unsigned char copy[sizeof m_inline] = {};
    unsigned char* block = nullptr;
    if (length > sizeof m_inline) {
        block = zvNewUnsignedChar(length);
        if (!block) return false;
        memcpy(block, bytes, length);
    } else if (length) {
        memcpy(copy, bytes, length);
    }
    clearContent();
    if (block)
        m_octets = block;
    else
        memcpy(m_inline, copy, sizeof copy);
    // The copy on the stack may be of a key or a password, so it is wiped like the content itself.
    wipeMemory(copy, sizeof copy);
    m_length = length;
    m_read = kNotRead;
    return true;
}

bool Asn1::getAsnContent(DataBuffer& out) const {
    CritSecExitor lock(this);
    // Appends to what `out` has. A constructed node adds nothing and still gives true.
    return !m_primitive || out.append(content(), m_length);
}

bool Asn1::getAsnChildContent(int index, DataBuffer& out) const {
    CritSecExitor lock(this);
    const Asn1* part = getAsnPart(index);
    return part && part->getAsnContent(out);
}

bool Asn1::getBitString(DataBuffer& out) const {
    CritSecExitor lock(this);
    if (!isBitString()) return false;
    // Leaves out the first octet, the count of unused bits. Content of less than two octets has no
    // bits, which is a success with nothing appended.
    return !m_primitive || m_length < 2 || out.append(content() + 1, m_length - 1);
}

bool Asn1::GetOid(StringBuffer& out) const {
    CritSecExitor lock(this);
    return isOid() && m_primitive && oidOctetsToText(content(), m_length, false, out);
}

void Asn1::replaceAsnContent(const unsigned char* bytes, unsigned int length) {
    CritSecExitor lock(this);
    setContent(bytes, length);
}

bool Asn1::setOid(const char* dottedText) {
    CritSecExitor lock(this);
    DataBuffer octets;
    // The tag changes only after both steps have worked, so a text that isn't an OID leaves the
    // node as it was.
    if (!oidTextToOctets(dottedText, octets) || !setContent(octets.getData2(), octets.getSize())) return false;
    m_primitive = true;
    m_tag = kOid;
    return true;
}

bool Asn1::asnBoolValue() const {
    CritSecExitor lock(this);
    // Any first octet but 0 is true, not just the 0xFF that setAsnBoolValue writes. Empty content
    // is false.
    return m_length && *content();
}

void Asn1::setAsnBoolValue(bool value) {
    CritSecExitor lock(this);
    const unsigned char octet = value ? 0xFF : 0;
    m_primitive = true;
    m_tag = kBoolean;
    // One octet always fits inside the node, so there is no allocation that could fail.
    setContent(&octet, 1);
}

// ---- The tree ----

bool Asn1::AppendPart(Asn1* part) {
    CritSecExitor lock(this);
    // No reference is added: on true the tree has the caller's, and on false the caller still has
    // to release it.
    return part && !m_primitive && addPart(part);
}

bool Asn1::addPart(Asn1* part) {
    // The room isn't stored, as it follows from the count: the array is full at 0 and at each
    // power of two. It grows to 1, 2, 4 and 8 places when the count is 0, 1, 2 and 4, while a
    // third part finds room in the four.
    const bool full = (m_numParts & (m_numParts - 1)) == 0;
    if (full) {
        Asn1** grown = new (std::nothrow) Asn1*[m_numParts ? size_t{2} * m_numParts : 1];
        if (!grown) return false;
        if (m_numParts) memcpy(grown, m_parts, m_numParts * sizeof *grown);
        delete[] m_parts;
        m_parts = grown;
    }
    m_parts[m_numParts++] = part;
    return true;
}

// The pointer is lent. Whoever needs the part for longer than the tree keeps it has to add a
// reference.
Asn1* Asn1::getAsnPart(int index) const {
    CritSecExitor lock(this);
    return index >= 0 && static_cast<unsigned int>(index) < m_numParts ? m_parts[index] : nullptr;
}

int Asn1::numAsnParts() const {
    CritSecExitor lock(this);
    return static_cast<int>(m_numParts);
}

bool Asn1::deletePart(int index) {
    CritSecExitor lock(this);
    Asn1* part = getAsnPart(index);
    if (!part) return false;
    // The room for a power of two stays: appending makes a new array when the count reaches one again.
    memmove(m_parts + index, m_parts + index + 1,
            (m_numParts - 1 - static_cast<unsigned int>(index)) * sizeof *m_parts);
    --m_numParts;
    m_read = kNotRead;
    // This gives back the tree's reference, so the part lives on only if somebody else holds it.
    part->decRefCount();
    return true;
}

// Each character is a position counted from 1: "231" is the second part's third part's first part.
// A position that doesn't exist gives null, and an empty or null path gives the node itself.
Asn1* Asn1::digForAsn(const char* path) {
    Asn1* node = this;
    for (; node && path && *path; ++path) node = node->getAsnPart(*path - '1');
    return node;
}

bool Asn1::digForOctets(const char* path, DataBuffer& out) {
    const Asn1* node = digForAsn(path);
    return node && node->isOctetString() && node->getAsnContent(out);
}

bool Asn1::digForOid(const char* path, StringBuffer& out) {
    const Asn1* node = digForAsn(path);
    return node && node->GetOid(out);
}

// ---- Names of types ----

static const char* const kTagNames[] = {
    nullptr,
    "boolean",
    "integer",
    "bitString",
    "octets",
    "null",
    "oid",
    "objectDescriptor",
    "instanceOf",
    "real",
    "enumerated",
    "embeddedPdv",
    "utf8String",
    "relativeOid",
    nullptr,
    nullptr,
    "sequence",
    "set",
    "numericString",
    "printableString",
    "t61String",
    "videotexString",
    "ia5String",
    "utcTime",
    "generalizedTime",
    "graphicString",
    "visibleString",
    "generalString",
    "universalString",
    "characterString",
    "bmpString",
};
// The place in the table is the tag's number, so the gaps at 0, 14 and 15 have to stay.
static constexpr unsigned int kNumTagNames = sizeof kTagNames / sizeof *kTagNames;

const char* Asn1::getTagString(unsigned int tag) {
    return tag < kNumTagNames && kTagNames[tag] ? kTagNames[tag] : "unknown";
}

unsigned int Asn1::tagStringToInt(const char* name) {
    for (unsigned int tag = 0; tag < kNumTagNames; ++tag) {
        if (kTagNames[tag] && zvStrEqualsIgnoreCase(name, kTagNames[tag])) return tag;
    }
    // 0 can't be mistaken for a match, as tag 0 has no name in the table.
    return 0;
}

// ---- RSASSA-PSS ----

bool Asn1::parseRsaSsaPssParams(const Asn1& algId, int& hashAlg, int& maskGenHashAlg, unsigned int& saltLength,
                                LogBase& log) {
    LogContextExitor context(log, "parseRsaSsaPssParams");
    constexpr unsigned int kDefaultSaltLength = 32;
    hashAlg = maskGenHashAlg = _zvHash::idSha1;
    saltLength = kDefaultSaltLength;

    // The look-ups aren't const, but they change nothing in the tree.
    Asn1& id = const_cast<Asn1&>(algId);
    StringBuffer oid;
    if (!id.digForOid("1", oid) || !oid.equals("1.2.840.113549.1.1.10")) {
        log.LogError("Expected OID of 1.2.840.113549.1.1.10");
        log.LogDataSb("oid", oid);
        return false;
    }
    // [0] { AlgorithmIdentifier }, [1] { AlgorithmIdentifier of MGF1 { AlgorithmIdentifier } }, [2] { INTEGER }
    auto hashAt = [&](const char* path, const char* name, int& hash) {
        StringBuffer hashOid;
        if (!id.digForOid(path, hashOid)) return false;
        log.LogDataSb(name, hashOid);
        // 0 stands for an OID that oidToHashAlg doesn't know.
        const int known = _zvHash::oidToHashAlg(hashOid);
        if (known) hash = known;
        return true;
    };
    // Reads as parameters, [0], AlgorithmIdentifier, OID. The result isn't used: without this OID,
    // hashAlg keeps the value set above.
    hashAt("2111", "rsaSsaPssHashAlgOid", hashAlg);
    if (const Asn1* salt = id.digForAsn("231")) {
        saltLength = salt->asnIntValue();
        log.LogDataUint32("saltLen", saltLength);
    }
    // Reads as parameters, [1], the AlgorithmIdentifier of MGF1, the one inside it, OID. This
    // look-up alone decides the result once the first OID has matched.
    return hashAt("22121", "rsaSsaPssMaskGenAlgOid", maskGenHashAlg);
}
