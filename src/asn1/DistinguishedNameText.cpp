/*
 * Writes RDNs as text or as members of a JSON object, from XML nodes as well as from DER. The
 * templates appendRdnText and appendRdnJson hold the steps common to both forms, while the
 * overloads of findAttribute and appendValue do what differs. In between, chooseLabel picks the
 * label and decides whether the value is written in hexadecimal. Whole names are DER only: their
 * RDNs are visited forwards or backwards and added one by one to the same buffer.
 */
#include <cstring>
#include <vector>

#include "asn1/BerSlice.h"
#include "asn1/Der.h"
#include "asn1/DistinguishedName.h"
#include "asn1/DnAttributes.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"
#include "xml/tree/TreeNode.h"

// Shared by both overloads of findAttribute, so that the same damage gives the same message in
// either form.
static const char kExpectedSet[] = "DistinguishedName: Expected set.";
static const char kEmpty[] = "DistinguishedName is empty.";
static const char kExpectedSequence[] = "DistinguishedName: Expected sequence.";
static const char kExpectedOid[] = "DistinguishedName: Expected oid.";

// The attribute of an RDN: <set><sequence><oid>2.5.4.3</oid><utf8>Test</utf8></sequence></set>. `value` is null when it
// has none.
static bool findAttribute(const TreeNode& rdn, StringBuffer& oid, const TreeNode*& value, LogBase& log) {
    auto fail = [&log](const char* message) { return failWith(log, message); };
    if (strcmp(rdn.getTag(), "set") != 0) return fail(kExpectedSet);
    const TreeNode* sequence = rdn.getFirstChild();
    if (!sequence) return fail(kEmpty);
    if (strcmp(sequence->getTag(), "sequence") != 0) return fail(kExpectedSequence);
    const TreeNode* type = sequence->getFirstChild();
    if (!type || strcmp(type->getTag(), "oid") != 0) return fail(kExpectedOid);
    type->copyDecodeContent(oid);
    // Null isn't an error here; the callers then write nothing for this RDN and still succeed.
    value = type->getNextSibling();
    return true;
}

// The same in DER.
static bool findAttribute(const BerSlice& rdn, StringBuffer& oid, BerSlice& value, LogBase& log) {
    auto fail = [&log](const char* message) { return failWith(log, message); };
    if (!rdn.is(BerSlice::kSet)) return fail(kExpectedSet);
    const BerSlice sequence = rdn.first(), type = sequence.first();
    // The checks go from the outside in, so the message names the outermost thing that is wrong,
    // although `type` has been taken already.
    if (!sequence) return fail(kEmpty);
    if (!sequence.is(BerSlice::kSequence)) return fail(kExpectedSequence);
    if (!type.getOid(oid)) return fail(kExpectedOid);
    value = type.next();
    return true;
}

// String types without an element of their own come as the octets that they have.
static void appendOctetsAsText(const TreeNode& value, StringBuffer& out) {
    DataBuffer octets;
    value.decodeContentBase64(octets);
    // The element's name says only "universal", so the tag number must tell how to read the
    // octets: 30, for example, means UTF-16 text.
    const auto tag = static_cast<unsigned int>(zvIntValue(value.attributeValue("tag")));
    BerSlice::appendString(tag, octets.getData2(), octets.getSize(), out);
}

// What is no string reads as it does in the XML form.
static void appendValue(const BerSlice& value, bool asHex, StringBuffer& out, LogBase&) {
    // The log is unused, but the parameter lets the templates call both overloads in the same way.
    if (asHex) {
        out.appendChar('#');
        DataBuffer::toHexString2(value.data(), value.size(), false, out, true);
    } else if (value.is(BerSlice::kInteger)) {
        value.appendContentHex(out);
    } else if (value.is(BerSlice::kOctetString)) {
        value.appendContentBase64(out);
    } else if (DataBuffer bits; value.getBits(bits)) {
        bits.toHexString(out);
    } else if (!value.getOid(out)) {
        // Comes last, for what none of the tests above has claimed.
        value.getText(out);
    }
}

static void appendValue(const TreeNode* value, bool asHex, StringBuffer& out, LogBase& log) {
    if (asHex) {
        DataBuffer der;
        StringBuffer hex;
        // Encodes the element as a whole, with tag and length: the utf8 element "Test" becomes
        // "#0c0454657374".
        Der::xml_to_der(*value, der, log);
        der.encodeDB("hex_lower", hex);
        out.append2("#", hex.getString());
    } else {
        DistinguishedName::appendText(*value, out);
    }
}

void DistinguishedName::appendText(const TreeNode& value, StringBuffer& out) {
    // Such an element holds base64 of raw octets, so its content can't be copied as text like that
    // of the others.
    if (!strcmp(value.getTag(), "universal"))
        appendOctetsAsText(value, out);
    else
        value.copyDecodeContent(out);
}

// Callers pass these as plain numbers, so the values are part of the interface.
enum DnMode { kUsual = 0, kBareOids = 1, kPrefixedOids = 2, kShortTitle = 3 };

// Answers whether the value is to be written in hexadecimal.
static bool chooseLabel(const char* oid, int mode, bool lowerCase, StringBuffer& label) {
    auto is = [oid](const char* other) { return !strcmp(oid, other); };
    // The title, the e-mail address and the serial number, which modes 1 and 2 treat apart even
    // though they have labels.
    const bool isTitle = is("2.5.4.12"), isSpecial = isTitle || is("1.2.840.113549.1.9.1") || is("2.5.4.5");
    const DnAttribute* known = DnAttribute::byOid(oid);
    if (mode == kBareOids && (isSpecial || !known)) {
        label.append(oid);
        return true;
    }
    if (!known || (mode == kPrefixedOids && isSpecial)) {
        label.append2("OID.", oid);
        // Two cases meet here. The serial number in mode 2 is "OID.2.5.4.5" with its value in
        // hexadecimal; an unknown 1.2.3 is "OID.1.2.3" with its value as text.
        return known != nullptr;
    }
    if (mode == kShortTitle && isTitle)
        label.append("T");
    else
        label.append(lowerCase ? known->lowerCase : known->label);
    return false;
}

// Value is what findAttribute gives for that form of an RDN.
template <class Value, class Rdn>
static bool appendRdnText(const Rdn& rdn, bool withTags, int mode, StringBuffer& out, LogBase& log) {
    StringBuffer oid, label, text;
    // A null pointer or an empty slice, so the test for a missing value below works for both
    // forms.
    Value value{};
    if (!findAttribute(rdn, oid, value, log)) return false;
    if (!value) return true;
    // Without tags chooseLabel isn't called at all, so the label stays empty and the value is
    // never in hexadecimal, whatever the mode.
    const bool asHex = withTags && chooseLabel(oid.getString(), mode, log.hasOption("DN_Lowercase"), label);
    // Goes to a buffer of its own, because quotes depend on the complete value: "CN=Test" followed
    // by the organization Example, Inc gives CN=Test, O="Example, Inc".
    appendValue(value, asHex, text, log);
    // The unlabelled form is what indexes go by, so no option may change it.
    if (out.getSize()) out.append(withTags && log.hasOption("DN_NoSpaceAfterComma") ? "," : ", ");
    if (withTags) out.append2(label.getString(), "=");
    // Nothing else is quoted or escaped: vaults keep names in this form, and find certificates by it.
    return text.containsChar(',') ? out.append3("\"", text.getString(), "\"") : out.append(text);
}

template <class Value, class Rdn>
static bool appendRdnJson(const Rdn& rdn, int index, int mode, StringBuffer& out, LogBase& log) {
    StringBuffer oid, label, text;
    Value value{};
    if (!findAttribute(rdn, oid, value, log)) return false;
    if (!value) return true;
    // chooseLabel fills `label` while the arguments are evaluated. The false keeps the option for
    // lower case out of JSON.
    appendValue(value, chooseLabel(oid.getString(), mode, false, label), text, log);
    text.jsonEscape();
    // The index serves only to tell whether a member comes before this one; it isn't written.
    if (index > 0) out.appendChar(',');
    return out.append3("\"", label.getString(), "\":\"") && out.append(text) && out.appendChar('"');
}

bool DistinguishedName::appendToDN(const TreeNode& rdn, bool withTags, int mode, StringBuffer& out, LogBase& log) {
    return appendRdnText<const TreeNode*>(rdn, withTags, mode, out, log);
}

bool DistinguishedName::appendToDnJson(const TreeNode& rdn, int index, int mode, StringBuffer& out, LogBase& log) {
    return appendRdnJson<const TreeNode*>(rdn, index, mode, out, log);
}

bool DistinguishedName::appendToDN(const BerSlice& rdn, bool withTags, int mode, StringBuffer& out, LogBase& log) {
    return appendRdnText<BerSlice>(rdn, withTags, mode, out, log);
}

bool DistinguishedName::appendToDnJson(const BerSlice& rdn, int index, int mode, StringBuffer& out, LogBase& log) {
    return appendRdnJson<BerSlice>(rdn, index, mode, out, log);
}

// ---- Whole names in DER ----

// From the last RDN to the first. A name has no bound, so the list of them is kept on the heap.
template <class Visit>
static void visitBackwards(const BerSlice& name, Visit visit) {
    std::vector<BerSlice> rdns;
    for (const BerSlice& rdn : name) rdns.push_back(rdn);
    for (auto rdn = rdns.rbegin(); rdn != rdns.rend(); ++rdn) visit(*rdn);
}

void DistinguishedName::nameToText(const BerSlice& name, bool withTags, int mode, StringBuffer& out, LogBase& log) {
    out.clear();
    // The answer is ignored: a broken RDN leaves its message in the log, and the others are still
    // written.
    for (const BerSlice& rdn : name) appendToDN(rdn, withTags, mode, out, log);
}

void DistinguishedName::nameToReversedText(const BerSlice& name, bool withTags, int mode, StringBuffer& out,
                                           LogBase& log) {
    out.clear();
    // The RDNs C=US, O=Example Org, CN=Test read "CN=Test, O=Example Org, C=US".
    visitBackwards(name, [&](const BerSlice& rdn) { appendToDN(rdn, withTags, mode, out, log); });
}

void DistinguishedName::appendNameJson(const BerSlice& name, int mode, StringBuffer& out, LogBase& log) {
    // `out` may hold text already, such as an opening brace. Comparing with this size tells
    // whether a member has been written by this call, so an RDN that is skipped at the start
    // causes no stray comma.
    const unsigned int start = out.getSize();
    visitBackwards(name, [&](const BerSlice& rdn) { appendToDnJson(rdn, out.getSize() > start, mode, out, log); });
}

bool DistinguishedName::getNameValue(const BerSlice& name, const char* oid, StringBuffer& out) {
    out.clear();
    for (const BerSlice& rdn : name) {
        for (const BerSlice& attribute : rdn) {
            // Looks at all attributes of an RDN, not just the first. The first match ends the
            // search, even if its value gives no text.
            if (attribute.first().isOid(oid)) return attribute.part(1).getText(out);
        }
    }
    return false;
}
