/*
 * Turns a certificate into XML in three ways. The DER, or its key part, is converted element by
 * element to XML text and parsed into a ClsXml, from which the public writers return a string or
 * save a file. The alternative names become a small tree with one child for each name of a
 * supported kind. toXmlInfo gathers names, key, signature, dates and the DER itself under a node
 * of the caller, and its static helpers add one branch each.
 */
#include <initializer_list>

#include "asn1/Asn1.h"
#include "asn1/BerSliceXml.h"
#include "asn1/DistinguishedName.h"
#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "core/time/ZelvaneSysTime.h"
#include "pki/x509/X509Oids.h"
#include "pki/x509/ZelvaneX509.h"
#include "xml/XmlHandle.h"

// ---- The XML form of Der ----

static bool loadAsXml(const BerSlice& element, ClsXml& xml) {
    // The conversion goes through text: the slice is written as XML into a buffer, which is then
    // parsed into the tree. Messages of the conversion go to a LogNull, so callers learn of a
    // failure from the result alone.
    StringBuffer text;
    LogNull quiet;
    return sliceToXml(element, text, quiet) && xml.loadXml(text, false);
}

// Clearing comes first, so DER that can't be converted leaves an empty string and not the text of
// an earlier call.
bool ZelvaneX509::getXml(XString& out) const {
    out.clear();
    ClsXml xml;
    return loadAsXml(BerSlice(m_der), xml) && xml.getXml(false, out.getUtf8Sb_rw());
}

// The log reaches the writing of the file only. When the DER doesn't convert, no file is written
// and the result is a plain false.
bool ZelvaneX509::saveXml(const char* path, LogBase& log) const {
    ClsXml xml;
    return loadAsXml(BerSlice(m_der), xml) && xml.saveXml(path, log);
}

bool ZelvaneX509::get_PublicKeyXml(XString& out) const {
    out.clear();
    ClsXml xml;
    return loadAsXml(m_fields.keyInfo, xml) && xml.getXml2(out.getUtf8Sb_rw());
}

// ---- Alternative names ----

// [0] { OBJECT IDENTIFIER, [0] value }
static bool addOtherName(const BerSlice& name, const StringBuffer& oid, ClsXml& names) {
    // The value sits inside an explicit [0], so first() steps through that wrapper to the string
    // itself. An OCTET STRING names no character set and its bytes are taken as UTF-8; other types
    // are decoded by their own tag.
    const BerSlice value = name.find(BerSlice::constructedTag(0)).first();
    StringBuffer text;
    if (value.is(BerSlice::kOctetString))
        BerSlice::appendString(Asn1::kUtf8String, value.content(), value.contentSize(), text);
    else
        value.getText(text);
    const XmlHandle element(names.newChild("name", text.getString()));
    return element && element->addAttribute("type", "oid") && element->addAttribute("oid", oid.getString());
}

// An OBJECT IDENTIFIER among the parts marks an otherName, which is tested first. The remaining
// kinds are told apart by context tag, so [2] gives dnsName. A kind without a tag here, such as
// [7] for an IP address, or a text that can't be read is passed over with true; false means that
// the tree couldn't be extended.
static bool addGeneralName(const BerSlice& name, ClsXml& names) {
    StringBuffer text;
    if (name.find(BerSlice::kOid).getOid(text)) return addOtherName(name, text, names);
    const char* tag = nullptr;
    if (name.isContext(1)) tag = "rfc822Name";
    if (name.isContext(2)) tag = "dnsName";
    if (name.isContext(6)) tag = "uniformResourceIdentifier";
    return !tag || !name.getText(text) || names.appendNewChild2(tag, text.getString());
}

bool ZelvaneX509::getSubjectAlternativeNameXml(XString& out, LogBase& log) const {
    LogContextExitor context(log, "getSubjectAlternativeNameXml");
    out.clear();
    const BerSlice names = extension(X509Oids::kSubjectAltName);
    if (!names) return false;
    if (log.m_verboseLogging) logAsXml("sbXml", names, log);
    LogContextExitor inner(log, "generalizedNames");
    ClsXml xml;
    xml.put_TagUtf8("SubjectAltName");
    // The tree is written to the output after the last name, so a failure halfway returns false
    // with the output still empty.
    for (const BerSlice& name : names) {
        if (!addGeneralName(name, xml)) return false;
    }
    return xml.getXml(false, out.getUtf8Sb_rw());
}

// ---- What a vault keeps ----

static bool addNameInfo(ClsXml& node, const char* tag, const XString& serial, const BerSlice& name) {
    static const struct {
        const char *tag, *oid;
    } kParts[] = {{"CN", "2.5.4.3"}, {"O", "2.5.4.10"}, {"OU", "2.5.4.11"},
                  {"C", "2.5.4.6"},  {"S", "2.5.4.8"},  {"L", "2.5.4.7"}};
    const XmlHandle element(node.newChild(tag, ""));
    if (!element || !element->appendNewChild2("Serial", serial.getUtf8())) return false;
    for (const auto& part : kParts) {
        StringBuffer value;
        // The result isn't checked: a name without an OU leaves value empty, and the OU element is
        // added all the same. Readers thus find the six parts in the order of kParts. The buffer
        // is declared inside the loop so that no part inherits the text of the one before.
        DistinguishedName::getNameValue(name, part.oid, value);
        if (!element->appendNewChild2(part.tag, value.getString())) return false;
    }
    return true;
}

static bool addKeyInfo(ClsXml& node, const ZelvaneX509& x509) {
    XString algorithm;
    x509.get_PublicKeyAlgorithm(algorithm);
    const XmlHandle element(node.newChild("publicKey", ""));
    ClsXml keyInfo;
    return element && element->appendNewChild2("alg", algorithm.getUtf8()) &&
           loadAsXml(x509.publicKeyInfo(), keyInfo) && element->addChildTree(-1, keyInfo);
}

static bool addSignatureInfo(ClsXml& node, const ZelvaneX509& x509) {
    XString algorithm;
    DataBuffer signature;
    StringBuffer base64;
    x509.get_SignatureAlgorithm(algorithm);
    x509.get_SignatureValue(signature);
    signature.encodeDB("base64", base64);
    const XmlHandle element(node.newChild("signature", ""));
    return element && element->appendNewChild2("algOid", algorithm.getUtf8()) &&
           element->appendNewChild2("sigBase64", base64.getString());
}

// Fills the node step by step and doesn't undo anything, so after false the caller may hold a
// partly filled node. The one text buffer serves several values in turn, and each must be added to
// the node before the next getter overwrites it.
bool ZelvaneX509::toXmlInfo(ClsXml& node, LogBase& log) const {
    LogContextExitor context(log, "x509ToXmlInfo");
    XString text;
    get_SubjectSerial(text);
    if (!addNameInfo(node, "subject", text, m_fields.subject)) return false;
    get_IssuerSerial(text, log);
    if (!addNameInfo(node, "issuer", text, m_fields.issuer)) return false;
    if (StringBuffer id; getSubjectKeyIdentifier(id, log)) node.appendNewChild2("subjectKeyIdentifier", id.getString());
    // A key that can't be written doesn't end the work here. The result is held back until the
    // last line, so the signature, dates and DER still get into the node before false is returned.
    const bool hasKey = addKeyInfo(node, *this);
    if (!addSignatureInfo(node, *this)) return false;
    for (const Bound bound : {kFrom, kTo}) {
        ZelvaneSysTime time;
        StringBuffer date;
        // A date that can't be read leaves the string empty, and its element is still added.
        if (get_Valid_To_or_From_UTC(bound, time, log)) time.getRfc822String(date);
        node.appendNewChild2(bound == kFrom ? "validFromUTC" : "validToUTC", date.getString());
    }
    get_Version(text);
    node.appendNewChild2("certVersion", text.getUtf8());
    if (LogNull quiet; getRfc822Name(text, quiet)) node.appendNewChild2("rfc822Name", text.getUtf8());
    const XmlHandle der(node.newChild("compressedDer", ""));
    StringBuffer lines;
    if (!der || !der->setBinaryContent(m_der, true, false, "", log) || !der->get_Content(lines)) return false;
    lines.trim2();  // as it is after a load
    return der->put_ContentUtf8(lines.getString()) && hasKey;
}
