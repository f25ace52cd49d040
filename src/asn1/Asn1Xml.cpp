#include <cstring>

#include "asn1/Asn1.h"
#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogBase.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"
#include "xml/tree/TreeInfo.h"
#include "xml/tree/TreeNode.h"

static Asn1* release(Asn1* node) {
    if (node) node->decRefCount();
    return nullptr;
}

static const unsigned char* bytesOf(const StringBuffer& text) {
    return reinterpret_cast<const unsigned char*>(text.getString());
}

// The number of bits counts when it ends in the last octet; other numbers have always been passed over.
static Asn1* bitsOf(const TreeNode& element, const DataBuffer& octets, LogBase& log) {
    const char* attribute = element.attributeValue("n");
    const int bits = attribute ? zvIntValue(attribute) : -1;
    if (bits < 0) {
        log.LogError("XML is missing the 'n' attribute that specifies the number of bits in an ASN.1 bitstring.");
        return nullptr;
    }
    const unsigned int room = 8 * octets.getSize(), unused = room - static_cast<unsigned int>(bits);
    DataBuffer content;
    content.appendChar(static_cast<unsigned char>(unused < 8 ? unused : 0));
    content.append(octets);
    return Asn1::newUniversal(Asn1::kBitString, true, content.getData2(), content.getSize());
}

// Text elements; UTF-8 where the named type lacks a character. What certificates have in use, such as "*" in a
// PrintableString, keeps its type.
static Asn1* stringOf(const char* tag, const StringBuffer& text) {
    static const struct {
        const char* tag;
        unsigned int type;
        bool (*prepare)(const char*, StringBuffer&);
    } kTypes[] = {{"ia5", Asn1::kIa5String, Asn1::utf8_to_ia5},
                  {"visible", Asn1::kVisibleString, Asn1::utf8_to_visible},
                  {"printable", Asn1::kPrintableString, Asn1::utf8_to_printable},
                  {"numeric", Asn1::kNumericString, Asn1::utf8_to_numeric}};
    StringBuffer prepared;
    DataBuffer bytes;
    const bool isT61 = strcmp(tag, "t61") == 0;
    if (isT61 && Asn1::utf8_to_t61(text.getString(), bytes))
        return Asn1::newUniversal(Asn1::kT61String, true, bytes.getData2(), bytes.getSize());
    bool isKnown = isT61 || strcmp(tag, "utf8") == 0;
    for (const auto& entry : kTypes) {
        if (strcmp(tag, entry.tag) != 0) continue;
        if (entry.prepare(text.getString(), prepared)) return Asn1::newAsnString(entry.type, prepared.getString());
        isKnown = true;
    }
    return isKnown ? Asn1::newUniversal(Asn1::kUtf8String, true, bytesOf(text), text.getSize()) : nullptr;
}

static Asn1* primitiveOf(const TreeNode& element, LogBase& log) {
    const char* tag = element.getTag();
    auto is = [tag](const char* name) { return !strcmp(tag, name); };
    StringBuffer text;
    text.setSecureBuf(true);
    element.copyDecodeContent(text);
    if (is("null")) return Asn1::newNull();
    if (is("bool")) return Asn1::newBoolean(text.intValue() != 0);
    if (is("oid")) return Asn1::newOid(text.getString());
    if (is("utctime")) return Asn1::newUtcTime2(text.getString());

    DataBuffer octets;
    octets.m_secure = true;
    if (is("int") || is("bits")) {
        text.hexStringToBinary(octets);
        return is("bits") ? bitsOf(element, octets, log)
                          : Asn1::newUnsignedInteger2(octets.getData2(), octets.getSize());
    }
    const bool isContextSpecific = is("contextSpecific");
    if (!is("octets") && !isContextSpecific && !is("universal")) return stringOf(tag, text);
    ContentCoding::decodeBase64ToDb(text.getString(), text.getSize(), octets);
    if (is("octets")) return Asn1::newOctetString(octets.getData2(), octets.getSize());
    const auto number = static_cast<unsigned int>(zvIntValue(element.attributeValue("tag")));
    if (!isContextSpecific) return Asn1::newUniversal(number, true, octets.getData2(), octets.getSize());
    DataBuffer* content = DataBuffer::createNewObject();
    if (content) content->takeData(octets);
    return content ? Asn1::newContextSpecificPrimitive(number, content) : nullptr;
}

// Null for what holds no elements, but octets or a text.
static Asn1* newConstructed(const TreeNode& element) {
    const char* tag = element.getTag();
    if (!strcmp(tag, "sequence")) return Asn1::newSequence();
    if (!strcmp(tag, "set")) return Asn1::newSet();
    const char* constructed = element.attributeValue("constructed");
    if (!constructed || strcmp(constructed, "1") != 0) return nullptr;
    const auto number = static_cast<unsigned int>(zvIntValue(element.attributeValue("tag")));
    if (!strcmp(tag, "contextSpecific")) return Asn1::newContextSpecificContructed(number);
    return strcmp(tag, "universal") ? nullptr : Asn1::newUniversal(number, false, nullptr, 0);
}

// Null with tooDeep set fails the whole; null without it, only this element.
static Asn1* convert(const TreeNode& element, int level, bool& tooDeep, LogBase& log) {
    Asn1* node = newConstructed(element);
    if (!node) return primitiveOf(element, log);
    if (level > Asn1::kMostLevels) {
        tooDeep = true;
        return release(node);
    }
    for (const TreeNode* child = element.getFirstChild(); child; child = child->getNextSibling()) {
        Asn1* part = convert(*child, level + 1, tooDeep, log);
        if (tooDeep) {
            release(part);
            return release(node);
        }
        if (part && !node->AppendPart(part)) release(part);
    }
    return node;
}

Asn1* Asn1::xml_to_asn(const TreeNode& element, LogBase& log) {
    bool tooDeep = false;
    Asn1* node = convert(element, 1, tooDeep, log);
    if (!node) log.LogError(tooDeep ? "ASN.1 is nested too deeply." : "This XML doesn't stand for ASN.1.");
    return node;
}

Asn1* Asn1::xmlStr_to_asn(const StringBuffer& xml, LogBase& log) {
    TreeNode::ParseOptions options;
    options.trim = false;  // blanks at the ends of names count
    options.refusesCutOff = true;
    TreeNode* root = TreeNode::customParseString(xml, options);
    const TreeOwner owner(root);
    if (!root) log.LogError("There is no XML, or it is cut off.");
    return root ? xml_to_asn(*root, log) : nullptr;
}
