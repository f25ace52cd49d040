#include <cstring>

#include "asn1/Asn1.h"
#include "asn1/Der.h"
#include "asn1/DistinguishedName.h"
#include "asn1/DnAttributes.h"
#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogBase.h"
#include "core/log/LogNull.h"
#include "core/strings/CStrings.h"
#include "core/strings/StringBuffer.h"
#include "core/text/EncodingConvert.h"
#include "xml/tree/TreeNode.h"

// The attribute of an RDN: <set><sequence><oid>2.5.4.3</oid><utf8>Test</utf8></sequence></set>. `value` is null when it
// has none.
static bool findAttribute(const TreeNode& rdn, StringBuffer& oid, const TreeNode*& value, LogBase& log) {
    auto fail = [&log](const char* message) {
        log.LogError(message);
        return false;
    };
    if (strcmp(rdn.getTag(), "set") != 0) return fail("DistinguishedName: Expected set.");
    const TreeNode* sequence = rdn.getFirstChild();
    if (!sequence) return fail("DistinguishedName is empty.");
    if (strcmp(sequence->getTag(), "sequence") != 0) return fail("DistinguishedName: Expected sequence.");
    const TreeNode* type = sequence->getFirstChild();
    if (!type || strcmp(type->getTag(), "oid") != 0) return fail("DistinguishedName: Expected oid.");
    type->copyDecodeContent(oid);
    value = type->getNextSibling();
    return true;
}

// What ends a text for C would hide the rest of it: zeros at the end are dropped, others replaced.
static void appendWithoutZeros(const DataBuffer& text, StringBuffer& out) {
    unsigned int n = text.getSize();
    const char* p = reinterpret_cast<const char*>(text.getData2());
    while (n && p[n - 1] == 0) --n;
    for (unsigned int i = 0; i < n; ++i) {
        if (p[i])
            out.appendChar(p[i]);
        else
            out.append("\xEF\xBF\xBD");
    }
}

// String types without an element of their own come as the octets that they have.
static void appendOctetsAsText(const TreeNode& value, StringBuffer& out) {
    constexpr int kUtf8 = 65001, kUtf16BigEndian = 1201, kUtf32BigEndian = 12001;
    DataBuffer octets, text;
    ContentCoding::decodeBase64ToDb(value.getContentPtr(), value.getContentSize(), octets);
    const int tag = zvIntValue(value.attributeValue("tag"));
    if (tag != Asn1::kBmpString && tag != Asn1::kUniversalString) {
        appendWithoutZeros(octets, out);
        return;
    }
    EncodingConvert converter;
    converter.m_copyPdf = false;
    LogNull log;
    converter.EncConvert(tag == Asn1::kBmpString ? kUtf16BigEndian : kUtf32BigEndian, kUtf8, octets.getData2(),
                         octets.getSize(), text, log);
    appendWithoutZeros(text, out);
}

static void appendValue(const TreeNode& value, bool asHex, StringBuffer& out, LogBase& log) {
    if (asHex) {
        DataBuffer der;
        StringBuffer hex;
        Der::xml_to_der(value, der, log);
        der.encodeDB("hex_lower", hex);
        out.append2("#", hex.getString());
    } else {
        DistinguishedName::appendText(value, out);
    }
}

void DistinguishedName::appendText(const TreeNode& value, StringBuffer& out) {
    if (!strcmp(value.getTag(), "universal"))
        appendOctetsAsText(value, out);
    else
        value.copyDecodeContent(out);
}

enum DnMode { kUsual = 0, kBareOids = 1, kPrefixedOids = 2, kShortTitle = 3 };

// Answers whether the value is to be written in hexadecimal.
static bool chooseLabel(const char* oid, int mode, bool lowerCase, StringBuffer& label) {
    auto is = [oid](const char* other) { return !strcmp(oid, other); };
    const bool isTitle = is("2.5.4.12"), isSpecial = isTitle || is("1.2.840.113549.1.9.1") || is("2.5.4.5");
    const DnAttribute* known = DnAttribute::byOid(oid);
    if (mode == kBareOids && (isSpecial || !known)) {
        label.append(oid);
        return true;
    }
    if (!known || (mode == kPrefixedOids && isSpecial)) {
        label.append2("OID.", oid);
        return known != nullptr;
    }
    label.append(mode == kShortTitle && isTitle ? "T" : lowerCase ? known->lowerCase : known->label);
    return false;
}

bool DistinguishedName::appendToDN(const TreeNode& rdn, bool withTags, int mode, StringBuffer& out, LogBase& log) {
    StringBuffer oid, label, text;
    const TreeNode* value = nullptr;
    if (!findAttribute(rdn, oid, value, log)) return false;
    if (!value) return true;
    const bool asHex = withTags && chooseLabel(oid.getString(), mode, log.hasOption("DN_Lowercase"), label);
    appendValue(*value, asHex, text, log);
    // The unlabelled form is what indexes go by, so no option may change it.
    if (out.getSize()) out.append(withTags && log.hasOption("DN_NoSpaceAfterComma") ? "," : ", ");
    if (withTags) out.append2(label.getString(), "=");
    return text.containsChar(',') ? out.append3("\"", text.getString(), "\"") : out.append(text);
}

bool DistinguishedName::appendToDnJson(const TreeNode& rdn, int index, int mode, StringBuffer& out, LogBase& log) {
    StringBuffer oid, label, text;
    const TreeNode* value = nullptr;
    if (!findAttribute(rdn, oid, value, log)) return false;
    if (!value) return true;
    appendValue(*value, chooseLabel(oid.getString(), mode, false, label), text, log);
    text.jsonEscape();
    if (index > 0) out.appendChar(',');
    return out.append3("\"", label.getString(), "\":\"") && out.append(text) && out.appendChar('"');
}
