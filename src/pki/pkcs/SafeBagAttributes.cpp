/*
 * Keeps the attributes of a PKCS #12 bag and converts them to and from named values, a DER SET and
 * text lines. The friendly name, storage provider and local key id have fields of their own; other
 * accepted attributes are kept as XML snippets in otherAttrs. addMiscAttr checks the OID and
 * builds such a snippet, which is turned into ASN.1 or text on output. Adding never replaces, so
 * the setters for key usages and Java trust first remove an earlier attribute with the same OID.
 */
#include "pki/pkcs/SafeBagAttributes.h"

#include <new>

#include "asn1/Asn1Build.h"
#include "asn1/Asn1Owner.h"
#include "asn1/Der.h"
#include "asn1/OidText.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogContextExitor.h"
#include "core/strings/XString.h"
#include "publickey/formats/PemAttributeLines.h"
#include "xml/tree/TreeNode.h"

// Serves both directions: oidOfUsage looks up a name in any letter case, and
// decodedEnhancedKeyUsage looks up an OID by its exact text. An entry added here is thus both
// accepted and reported.
static constexpr struct {
    const char* name;
    const char* oid;
} kUsages[] = {
    {"serverAuth", "1.3.6.1.5.5.7.3.1"},      {"clientAuth", "1.3.6.1.5.5.7.3.2"},
    {"codeSigning", "1.3.6.1.5.5.7.3.3"},     {"emailProtection", "1.3.6.1.5.5.7.3.4"},
    {"ipsecEndSystem", "1.3.6.1.5.5.7.3.5"},  {"ipsecTunnel", "1.3.6.1.5.5.7.3.6"},
    {"ipsecUser", "1.3.6.1.5.5.7.3.7"},       {"timeStamping", "1.3.6.1.5.5.7.3.8"},
    {"OCSPSigning", "1.3.6.1.5.5.7.3.9"},     {"encryptedFileSystem", "1.3.6.1.4.1.311.10.3.4"},
    {"iKEIntermediate", "1.3.6.1.5.5.8.2.2"},
};

// The first two are attribute names as the text lines spell them, matched in any case on reading
// and written as they stand here. The third marks an attribute whose set is empty.
static constexpr char kStorageProviderName[] = "Microsoft CSP Name", kLocalKeySetName[] = "Microsoft Local Key set",
                      kNoValues[] = "<No Values>";

SafeBagAttributes* SafeBagAttributes::createNewObject() { return new (std::nothrow) SafeBagAttributes; }

void SafeBagAttributes::clearBagAttrs() {
    friendlyName.clear();
    storageProvider.clear();
    localKeyId.clear();
    otherAttrs.removeAllSbs();
}

bool SafeBagAttributes::copySafeBagAttrsFrom(const SafeBagAttributes& other) {
    // Copying onto itself must stop here, because the clear below would empty the source too.
    if (this == &other) return true;
    clearBagAttrs();
    for (int i = 0; i < other.otherAttrs.getSize(); ++i) {
        if (!otherAttrs.appendString(other.otherAttrs.strAt(i))) return false;
    }
    return friendlyName.append(other.friendlyName) && storageProvider.append(other.storageProvider) &&
           localKeyId.append(other.localKeyId);
}

bool SafeBagAttributes::hasSafeBagAttrs() const {
    return friendlyName.getSize() || storageProvider.getSize() || localKeyId.getSize() || otherAttrs.getSize();
}

void SafeBagAttributes::logSafeBagAttrs(LogBase& log) const {
    LogContextExitor context(log, "safeBagAttrs");
    log.LogDataSb("msStorageProvider", storageProvider);
    log.LogDataSb("friendlyName", friendlyName);
    log.LogDataHexDb("localKeyIdHex", localKeyId);
}

// ---- By name ----

static bool meansFriendlyName(const XString& name) {
    return name.equalsIgnoreCaseUtf8("friendlyName") || name.equalsIgnoreCaseUtf8("keyContainerName") ||
           name.equalsIgnoreCaseUtf8("keyName");
}

bool SafeBagAttributes::getSafeBagAttribute(const XString& name, XString& value, LogBase& log) const {
    value.clear();
    if (meansFriendlyName(name)) return value.setFromSbUtf8(friendlyName);
    if (name.equalsIgnoreCaseUtf8("storageProvider") || name.equalsIgnoreCaseUtf8("msStorageProvider"))
        return value.setFromSbUtf8(storageProvider);
    return (name.equalsIgnoreCaseUtf8("localKeyId") && localKeyId.getSize() &&
            localKeyId.encodeDB("decimal", value.getUtf8Sb_rw())) ||
           notFound(log, "attribute", name.getUtf8());
}

bool SafeBagAttributes::setSafeBagAttribute(const XString& name, const XString& value, const XString& encoding,
                                            LogBase& log) {
    if (meansFriendlyName(name)) return friendlyName.setString(value.getUtf8());
    if (name.equalsIgnoreCaseUtf8("storageProvider")) return storageProvider.setString(value.getUtf8());
    if (name.equalsIgnoreCaseUtf8("enhancedKeyUsage")) return setEnhancedKeyUsage(value.getUtf8Sb(), log);
    if (!name.equalsIgnoreCaseUtf8("localKeyId")) return failWithName(log, name.getUtf8(), "attribute");
    // The old id goes first, since appendEncoded adds to what is there. An empty value therefore
    // just removes the id and succeeds, while text that decodes to no bytes fails with the old id
    // already gone.
    localKeyId.clear();
    if (value.isEmpty() || (localKeyId.appendEncoded(value.getUtf8(), encoding.getUtf8(), log) && localKeyId.getSize()))
        return true;
    return failWith(log, "Invalid data for the given encoding");
}

// ---- Other attributes ----

static bool isDottedOid(const char* text) {
    DataBuffer octets;
    // strspn counts the leading digits and dots, so the character after them must be the
    // terminator: "1.2.3" passes, "1.2x" stops at the x, and "12" fails for want of a dot. Since
    // nothing else gets through, the OID can go into the XML snippet without escaping.
    return !text[strspn(text, "0123456789.")] && strchr(text, '.') && oidTextToOctets(text, octets);
}

bool SafeBagAttributes::addMiscAttr(const char* oid, const char* setXml, LogBase& log) {
    StringBuffer xml;
    if (!oid || !isDottedOid(oid) || !xml.append3("<sequence><oid>", oid, "</oid>") ||
        !xml.append2(setXml, "</sequence>"))
        return false;
    if (log.m_verboseLogging) log.LogDataSb("bagAttrXmlSnippet", xml);
    return otherAttrs.appendString(xml.getString());
}

bool SafeBagAttributes::addMiscAttrOctets(const char* oid, const DataBuffer& value, LogBase& log) {
    StringBuffer set("<set><octets>");
    // Base64 has no character that XML needs escaped, so any bytes fit in the snippet.
    return ContentCoding::encodeBase64_noCrLf(value.getData2(), value.getSize(), set) &&
           set.append("</octets></set>") && addMiscAttr(oid, set.getString(), log);
}

bool SafeBagAttributes::trustInJava(LogBase& log) {
    constexpr char kTrustedKeyUsage[] = "2.16.840.1.113894.746875.1.1",
                   kAnyUsage[] = "<set><oid>2.5.29.37.0</oid></set>";
    removeMiscAttr(kTrustedKeyUsage);
    return addMiscAttr(kTrustedKeyUsage, kAnyUsage, log);
}

static bool decodeSpacedHex(const StringBuffer& text, DataBuffer& out) {
    StringBuffer hex(text);
    // Bytes may be written as spaced pairs: "01 23" becomes "0123" and then two bytes. The output
    // is cleared before decoding, so a failure loses its old content.
    hex.removeFws();
    out.clear();
    return out.appendEncoded(hex.getString(), "hex");
}

bool SafeBagAttributes::addPemOidHexOctets(const char* oid, const StringBuffer& hexValue, LogBase& log) {
    StringBuffer text(hexValue);
    text.trim2();
    // appendValue writes the same marker for an empty set, so an attribute exported without values
    // is read back without values.
    if (!text.getSize() || text.equalsIgnoreCase(kNoValues)) return addMiscAttr(oid, "<set />", log);
    DataBuffer value;
    return decodeSpacedHex(text, value) && addMiscAttrOctets(oid, value, log);
}

void SafeBagAttributes::removeMiscAttr(const char* oid) {
    StringBuffer start;
    // The closing tag is part of the prefix, so removing 1.2.3 leaves 1.2.34 alone.
    if (!start.append3("<sequence><oid>", oid, "</oid>")) return;
    // Counting down keeps the indexes still to be visited valid when an entry is taken out.
    // removeAt hands the entry over, so it is deleted here.
    for (int i = otherAttrs.getSize(); i-- > 0;) {
        if (otherAttrs.sbAt(i)->beginsWith(start.getString())) deleteObject(otherAttrs.removeAt(i));
    }
}

// Null for what is neither a known name nor an OID.
static const char* oidOfUsage(const StringBuffer& usage) {
    for (const auto& known : kUsages) {
        if (usage.equalsIgnoreCase(known.name)) return known.oid;
    }
    DataBuffer octets;
    // An OID comes back as a pointer into the caller's own string, so it is valid only while that
    // string lives unchanged.
    return usage.containsChar('.') && oidTextToOctets(usage.getString(), octets) ? usage.getString() : nullptr;
}

bool SafeBagAttributes::setEnhancedKeyUsage(const StringBuffer& usages, LogBase& log) {
    // The old attribute goes before anything else can return, so an empty list means removal
    // alone.
    removeMiscAttr(kEnhancedKeyUsageOid);
    ExtPtrArraySb items;
    items.m_ownsObjects = true;
    const Asn1Owner sequence(Asn1::newSequence());
    if (!sequence || !usages.split(items, ',', false, false)) return false;
    if (!items.getSize()) return true;
    for (int i = 0; i < items.getSize(); ++i) {
        const char* oid = oidOfUsage(*items.sbAt(i));
        // An item that is neither a known name nor an OID is left out, and the others still go in.
        // "serverAuth,1.2.3" gives a sequence of 1.3.6.1.5.5.7.3.1 and 1.2.3.
        if (oid && !appendOrRelease(sequence.get(), Asn1::newOid(oid))) return false;
    }
    DataBuffer der;
    // The attribute's value is an OCTET STRING that wraps the DER of this sequence, not the
    // sequence itself.
    return sequence->EncodeToDer(der, false, log) && addMiscAttrOctets(kEnhancedKeyUsageOid, der, log);
}

bool SafeBagAttributes::decodedEnhancedKeyUsage(const DataBuffer& der, ExtPtrArray& pairs, LogBase& log) {
    LogContextExitor context(log, "decodeEnhancedKeyUsage");
    if (log.m_verboseLogging) Der::logDerAsXml(der, log);
    unsigned int consumed;
    const Asn1Owner sequence(Asn1::DecodeToAsn(der.getData2(), der.getSize(), consumed, log));
    if (!sequence || !sequence->isConstructed()) return false;
    for (int i = 0; const Asn1* part = sequence->getAsnPart(i); ++i) {
        StringBuffer oid;
        if (!part->GetOid(oid)) continue;
        const char* name = oid.getString();
        for (const auto& known : kUsages) {
            if (oid.equals(known.oid)) name = known.name;
        }
        if (!pairs.appendStringPair(oid.getString(), name)) return false;
    }
    return true;
}

// ---- DER ----

static bool addAttribute(Asn1* attrSet, const char* oid, Asn1* value) {
    return appendOrRelease(attrSet, sequenceOf({Asn1::newOid(oid), setOf({value})}));
}

bool SafeBagAttributes::addBmpStrAttr(Asn1* attrSet, const char* oid, const StringBuffer& text) {
    return addAttribute(attrSet, oid, Asn1::newBmpString(text.getString()));
}

bool SafeBagAttributes::addSafeBagAttrsToAsn(Asn1* attrSet, LogBase& log) const {
    LogContextExitor context(log, "addSafeBagAttrsToAsn");
    if (!attrSet) return false;
    // Empty fields produce no attribute. What was appended before a failure stays in attrSet, so a
    // caller that gets false holds a partial set.
    if (friendlyName.getSize() && !addBmpStrAttr(attrSet, kFriendlyNameOid, friendlyName)) return false;
    if (storageProvider.getSize() && !addBmpStrAttr(attrSet, kStorageProviderOid, storageProvider)) return false;
    if (localKeyId.getSize() && !addAttribute(attrSet, kLocalKeyIdOid, octetsOf(localKeyId))) return false;
    for (int i = 0; const StringBuffer* xml = otherAttrs.sbAt(i); ++i) {
        if (log.m_verboseLogging) log.LogDataSb("bagAttrXml", *xml);
        Asn1* attribute = Asn1::xmlStr_to_asn(*xml, log);
        // XML that can't be turned into ASN.1 is skipped, while a failed append ends the encoding.
        if (attribute && !appendOrRelease(attrSet, attribute)) return false;
    }
    return true;
}

// ---- PEM ----

bool SafeBagAttributes::setBagAttributes(const char* text, LogBase& log) {
    LogContextExitor context(log, "setBagAttributes");
    if (!text) return true;
    PemAttributeLines lines;
    if (!lines.open(text, "Bag Attributes")) return false;
    if (log.m_verboseLogging) log.LogDataSb("bagAttributeLines", lines.text());
    for (StringBuffer name, value; lines.next(name, value);) {
        if (log.m_verboseLogging) log.LogDataSb("bagAttrLine", lines.line());
        // The result isn't used, so one unknown or malformed line doesn't keep the rest from being
        // read.
        addPemNameValue(name, value, log);
    }
    return true;
}

bool SafeBagAttributes::addPemNameValue(const StringBuffer& givenName, const StringBuffer& givenValue, LogBase& log) {
    StringBuffer name(givenName), value(givenValue);
    name.trim2();
    value.trim2();
    if (name.equalsIgnoreCase("localKeyID")) return decodeSpacedHex(value, localKeyId);
    if (name.equalsIgnoreCase("friendlyName")) return friendlyName.setString(value);
    // The provider has its own field, which DER output writes as a BMP string. The key set marker
    // below has none and becomes an ordinary attribute under its OID.
    if (name.equalsIgnoreCase(kStorageProviderName)) return storageProvider.setString(value);
    if (name.equalsIgnoreCase(kLocalKeySetName)) return addPemOidHexOctets(kLocalKeySetOid, value, log);
    if (isDottedOid(name.getString())) return addPemOidHexOctets(name.getString(), value, log);
    log.LogError("Unrecognized bag attribute.");
    log.LogDataSb("bagAttrName", name);
    return false;
}

static bool appendSpacedHex(const DataBuffer& bytes, StringBuffer& out) {
    for (unsigned int i = 0; i < bytes.getSize(); ++i) {
        // The space comes before each byte, so 0x01 and 0x23 give " 01 23", which can follow a
        // label's colon directly.
        if (!out.appendChar(' ') || !out.appendHex(bytes.byteAt(i), false, 2)) return false;
    }
    return true;
}

static bool appendValue(const TreeNode* value, bool isText, StringBuffer& out) {
    constexpr int kUtf16BigEndian = 1201;
    if (!value) return out.append2(" ", kNoValues);
    DataBuffer bytes;
    if (!value->decodeContentBase64(bytes)) return false;
    if (!isText) return appendSpacedHex(bytes, out);
    XString text;
    // The bytes are the UTF-16 big-endian content of a BMP string, while the text lines are
    // written in UTF-8.
    text.setFromDb_cp(kUtf16BigEndian, bytes);
    return out.appendChar(' ') && PemAttributeLines::appendHarmless(text.getUtf8(), out);
}

static bool exportOtherAttribute(const StringBuffer& xml, StringBuffer& out, LogBase& log) {
    TreeNode* root = TreeNode::customParseString(xml, {});
    const TreeOwner owner(root);
    // A snippet that can't be parsed makes the whole export fail, but one of the wrong shape is
    // logged below and skipped.
    if (!root) return false;
    const TreeNode *id = root->getChild(0), *values = root->getChild(1);
    // values is tested before id is used: a second child implies a first, so id can't be null
    // there.
    if (!root->tagEquals("sequence") || !values || !id->tagEquals("oid") || !values->tagEquals("set")) {
        log.LogError("Invalid bag attribute XML.");
        log.LogDataSb("bagAttrXml", xml);
        return true;
    }
    const char* oid = id->getContentPtr();
    if (!*oid) return true;
    const bool isProvider = !strcmp(oid, SafeBagAttributes::kStorageProviderOid);
    const TreeNode* value = values->getFirstChild();
    if (value && !isProvider && !value->tagEquals("octets")) return true;  // the lines have no form for it
    const char* name = oid;
    if (isProvider) name = kStorageProviderName;
    if (!strcmp(oid, SafeBagAttributes::kLocalKeySetOid)) name = kLocalKeySetName;
    return out.append3("    ", name, ":") && appendValue(value, isProvider, out) && out.append("\r\n");
}

bool SafeBagAttributes::exportPemBagAttributes(StringBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "exportPemBagAttributes");
    // The test leaves out storageProvider, so a lone provider doesn't yield a heading without
    // lines beneath it.
    if (!localKeyId.getSize() && !friendlyName.getSize() && !otherAttrs.getSize()) return true;
    bool ok = out.append("Bag Attributes\r\n");
    if (localKeyId.getSize())
        ok = ok && out.append("    localKeyID:") && appendSpacedHex(localKeyId, out) && out.append("\r\n");
    if (friendlyName.getSize()) {
        StringBuffer name(friendlyName);
        name.trim2();
        ok = ok && out.append("    friendlyName: ") && PemAttributeLines::appendHarmless(name.getString(), out) &&
             out.append("\r\n");
    }
    for (int i = 0; ok && i < otherAttrs.getSize(); ++i) ok = exportOtherAttribute(*otherAttrs.sbAt(i), out, log);
    return ok;
}
