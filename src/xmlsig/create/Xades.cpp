/*
 * Brings a XAdES template up to date before it is signed: signing time, certificate digests and
 * names, and references to issuers and revocation lists. xadesSubstitute parses the content into a
 * tree, lets one method after another change the properties that the template already has, and
 * writes the tree back. The methods share the certificate chain, which is collected on first use.
 * They also share two flags: an unknown digest algorithm makes the whole substitution fail at its
 * end, and a removed time stamp is remembered as wanted.
 */
#include "xmlsig/create/Xades.h"

#include <cstdio>

#include "asn1/Asn1.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "core/time/ZelvaneSysTime.h"
#include "crypto/hash/_zvHash.h"
#include "pki/cert/ClsCert.h"
#include "pki/cms/Pkcs7.h"
#include "pki/x509/_zvCrl.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/X509Oids.h"
#include "pki/x509/ZelvaneX509.h"
#include "xml/ClsXml.h"
#include "xmlsig/XmlSigAlgorithms.h"
#include "xmlsig/XmlSigMap.h"

namespace {

using Element = ClsRef<ClsXml>;

// Null unless the content is one element and nothing else, which a tree would lose.
Element parseOneElement(const StringBuffer& content, bool trim) {
    // Content that can't be parsed is no error here, so nothing is logged. The callers take null
    // to mean that the content stays as it is.
    LogNull quiet;
    const XmlSigMap map(content, quiet);
    if (!map.isOneDocument()) return Element();
    for (const XmlSlice& outside :
         {map.slice(0, map[0].begin).trimmed(), map.slice(map[0].end, content.getSize()).trimmed()}) {
        // Around the element there may be nothing, or something that starts with "<" and ends with
        // ">", such as a declaration or a comment. Loose text gives null.
        if (!outside.empty() && !(*outside.begin == '<' && outside.end[-1] == '>')) return Element();
    }
    Element root(ClsXml::createNewCls());
    if (root && !root->loadXml(content, trim)) root.reset();
    return root;
}

bool write(ClsXml& root, bool compact, StringBuffer& content) {
    // The content goes inside another element, where neither a byte order mark nor a declaration
    // may stand.
    root.put_EmitBom(false);
    root.put_EmitXmlDecl(false);
    content.clear();
    return root.getXml(compact, content);
}

// Null if either the group or the path is missing. The callers take that as a property which the
// template doesn't want, and leave it out.
Element find(ClsXml& from, const char* group, const char* path) {
    const Element properties(from.findChild(group));
    return Element(properties ? properties->findChild(path) : nullptr);
}

Element findSigned(ClsXml& root, const char* path) {
    return find(root, "*:SignedProperties|*:SignedSignatureProperties", path);
}
Element findUnsigned(ClsXml& root, const char* path) {
    return find(root, "*:UnsignedProperties|*:UnsignedSignatureProperties", path);
}

// Changes what the template has and adds nothing, so the template decides which values appear.
void setIfThere(ClsXml& from, const char* path, const StringBuffer& content) {
    if (const Element element{from.findChild(path)}) element->put_ContentUtf8(content.getString());
}

// The prefix comes with its colon: "xades:" and "Cert" give "xades:Cert". A null parent gives a
// null child, so a row of calls needs no test in between.
Element addChild(ClsXml* parent, const StringBuffer& prefix, const char* name, const StringBuffer& content = "") {
    StringBuffer tag(prefix);
    return Element(parent && tag.append(name) ? parent->newChild(tag.getString(), content.getString()) : nullptr);
}

StringBuffer base64Of(const DataBuffer& bytes) {
    StringBuffer text;
    bytes.encodeDB("base64", text);
    return text;
}

// "SigningTimeAdjust+300" gives 300 for the keyword "SigningTimeAdjust+". A missing keyword, zero
// or a negative number gives 0, so the sign comes from the keyword alone.
int secondsAfter(const StringBuffer& behaviors, const char* keyword, LogBase& log) {
    const char* at = behaviors.findSubstr(keyword);
    const int seconds = at ? StringBuffer(at + strlen(keyword)).intValue() : 0;
    if (seconds <= 0) return 0;
    log.LogDataLong("SigningTimeAdjustSeconds", seconds);
    return seconds;
}

// 1500 milliseconds in UTC with fraction give "1970-01-01T00:00:01.500Z". The fraction is cut from
// the milliseconds, as the calendar fields only go down to seconds.
StringBuffer timeText(int64_t milliseconds, bool local, bool withFraction) {
    ZelvaneSysTime t;
    t.fromUnixTime(false, milliseconds / 1000);
    if (local) t.toLocalSysTime();
    char piece[48];
    snprintf(piece, sizeof piece, "%04d-%02d-%02dT%02d:%02d:%02d", t.m_year, t.m_month, t.m_day, t.m_hour, t.m_minute,
             t.m_second);
    StringBuffer text(piece);
    snprintf(piece, sizeof piece, ".%03d", static_cast<int>(milliseconds % 1000));
    if (withFraction) text.append(piece);
    const int minutes = local ? t.getGmtOffsetInSeconds() / 60 : 0;
    // The sign is written once and both parts are taken from the absolute value: -210 minutes
    // become "-03:30".
    snprintf(piece, sizeof piece, "%c%02d:%02d", minutes < 0 ? '-' : '+', abs(minutes) / 60, abs(minutes) % 60);
    text.append(local ? piece : "Z");
    return text;
}

}  // namespace

Xades::Xades(const XmlSigSettings& settings, const XmlSigProfile& profile, const _clsCades& http, LogBase& log)
    : m_settings(settings), m_profile(profile), m_http(http), m_log(log) {}

// Content that isn't a single element stays unchanged and still counts as success.
bool Xades::compact(StringBuffer& content) {
    const Element root = parseOneElement(content, true);
    return !root || write(*root, true, content);
}

bool Xades::xadesSubstitute(StringBuffer& content) {
    LogContextExitor context(m_log, "xadesSubstitute");
    const bool isCompact = m_settings.compactRegistry || m_settings.behaves("CompactSignedXml");
    const bool isQualifying = content.containsSubstring("QualifyingProperties");
    // Without either name there is nothing to fill in, and the content is compacted at most.
    // Searching the text finds the names under any namespace prefix and saves parsing other
    // objects.
    if (!isQualifying && !content.containsSubstring("SignatureProperties")) return !isCompact || compact(content);
    const Element root = parseOneElement(content, false);
    if (!root) return true;
    if (m_log.m_verboseLogging)
        m_log.LogDataSb(isQualifying ? "xadesQualifyingProperties" : "xadesSignatureProperties", content);
    if (isQualifying) {
        if (!m_settings.behaves("KeepSigningTime")) signingTime(*root);
        // Both forms are tried; a form that the template lacks is passed over.
        signingCert(*root, "SigningCertificateV2");
        signingCert(*root, "SigningCertificate");
        completeCertificateRefs(*root);
        // These two options switch off steps that ask servers on the network, for CRLs here and
        // for OCSP below.
        if (!strstr(m_log.uncommonOptions(), "NoXmlDsigFetchCrls")) crlRefs(*root);
        if (!strstr(m_log.uncommonOptions(), "NoXmlDsigOcsp")) ocspRefs(*root);
        removeTimeStamp(*root);
    } else {
        issuerCertificate(*root);
    }
    // Checked once all steps are done. After an unknown algorithm the changed tree is dropped and
    // the content keeps its old text.
    return !m_hasUnknownDigest && write(*root, isCompact, content);
}

// ---- Values ----

bool Xades::hasCert(const char* what) {
    // Without a certificate the callers only leave out their property; the substitution as a whole
    // goes on.
    if (m_settings.cert) return true;
    StringBuffer warning;
    warning.append3("Warning: No certificate for signing has been set.  Cannot update ", what, "...");
    return failWith(m_log, warning.getString());
}

// The signing certificate comes first and each issuer after the certificate it issued.
// m_settings.cert is used without a test, so hasCert must have returned true before.
const std::vector<Certificate*>& Xades::chain() {
    constexpr size_t kMaxIssuers = 7;
    if (!m_chain.empty()) return m_chain;
    // The size is compared before the push, so the chain holds at most 8 certificates: the signer
    // and 7 issuers. The limit also ends the walk if certificates issue each other in a circle.
    for (Certificate* cert = m_settings.cert->getCertificateDoNotDelete(); cert && m_chain.size() <= kMaxIssuers;) {
        m_chain.push_back(cert);
        cert = cert->isIssuerSelf(m_log) ? nullptr : m_settings.cert->findIssuerCertificate(cert, m_log);
    }
    // With the entry doubled, code that takes chain()[1] as the issuer works for a self-signed
    // certificate too.
    if (m_chain.size() == 1 && m_chain[0]->isIssuerSelf(m_log)) m_chain.push_back(m_chain[0]);  // his own issuer
    return m_chain;
}

// An algorithm that isn't known gives an empty digest and sets m_hasUnknownDigest. The caller can
// go on filling the tree, because xadesSubstitute will not write it.
StringBuffer Xades::computeDigest64(const StringBuffer& algorithm, const DataBuffer& der) {
    const int hashId = xmlsig::hashOfDigestUri(algorithm);
    StringBuffer digest;
    if (hashId) {
        xmlsig::digest64(der.getData2(), der.getSize(), hashId, digest);
    } else {
        m_hasUnknownDigest = true;
        xmlsig::refuseDigestMethod(algorithm, m_log);
    }
    return digest;
}

// A failure is logged but doesn't stop the update.
StringBuffer Xades::issuerName(const Certificate& cert) {
    XString name;
    if (!cert.getDN_ordered(Certificate::kIssuerName, !m_profile.encodedNameOrder, m_profile.certDnFormat, name, m_log))
        m_log.LogError("Failed to get issuer DN");
    return name.getUtf8Sb();
}

StringBuffer Xades::serialNumber(const Certificate& cert) {
    XString serial;
    if (!(m_profile.serialForm == XmlSigProfile::kDecimal ? cert.getSerialDecimal(serial)
                                                          : cert.getSerialNumber(serial, m_log)))
        m_log.LogError("Failed to get cert serial number");
    // The letter case matters to hexadecimal numbers only: "0A1F" becomes "0a1f" for kHexLower.
    // Decimal ones take the other branch, which doesn't change digits.
    if (m_profile.serialForm == XmlSigProfile::kHexLower) {
        serial.toLowerCase();
    } else {
        serial.toUpperCase();
    }
    return serial.getUtf8Sb();
}

// ---- Signed properties ----

void Xades::signingTime(ClsXml& root) {
    const Element element = findSigned(root, "*:SigningTime");
    if (!element) return;
    m_log.LogInfo("updating SigningTime...");
    StringBuffer old;
    element->get_Content(old);
    // The old value is kept only if it looks like a time, with "-" and ":" in it, and holds none
    // of the placeholder words. So "2020-01-02T03:04:05Z" stays, while "TO BE GENERATED" is
    // replaced even with this behavior.
    if (m_settings.behaves("NoReplaceSigningTime") && !old.containsSubstringNoCase("gener") &&
        !old.containsSubstringNoCase("zelvane") && old.containsChar('-') && old.containsChar(':')) {
        m_log.LogInfo("Not updating the SigningTime because of the NoReplaceSigningTime behavior.");
        return;
    }
    // Both adjustments may be given: 300 forward and 60 back make 240 seconds, added below as
    // 240000 milliseconds. The 64-bit type keeps that multiplication from overflowing.
    const int64_t shift = int64_t{secondsAfter(m_settings.behaviors, "SigningTimeAdjust+", m_log)} -
                          secondsAfter(m_settings.behaviors, "SigningTimeAdjust-", m_log);
    // The full form has milliseconds and implies local time; the other local settings give the
    // offset without a fraction.
    const bool full = m_profile.colombian || m_settings.behaves("FullLocalSigningTime");
    const bool local = full || m_profile.localSigningTime || m_settings.behaves("LocalSigningTime");
    element->put_ContentUtf8(timeText(Psdk::getCurrentTimestamp() + 1000 * shift, local, full).getString());
}

// Entry i of the list gets certificate i of the chain, so a template with two Cert entries
// describes the signer and its issuer. No entries are added, and those beyond the chain's end or
// the fourth keep their old values.
void Xades::signingCert(ClsXml& root, const char* name) {
    constexpr size_t kMaxCerts = 4;
    StringBuffer path("*:"), what(name), notice;
    path.append(name);
    what.append(" XAdES values");
    const Element list = findSigned(root, path.getString());
    if (!list || !hasCert(what.getString())) return;
    notice.append3("updating ", name, "...");
    m_log.LogInfo(notice.getString());
    for (size_t i = 0; i < kMaxCerts; ++i) {
        const Element entry(list->getNthChildWithTagUtf8("*:Cert", static_cast<int>(i)));
        if (!entry || i >= chain().size()) return;
        Certificate& cert = *chain()[i];
        StringBuffer algorithm;
        const Element method(entry->findChild("*:CertDigest|*:DigestMethod"));
        // The digest is made with the algorithm that the entry itself names, so the two always
        // agree. If it names none, the old DigestValue stays.
        if (method && method->getAttrValue("Algorithm", algorithm) && algorithm.getSize())
            setIfThere(*entry, "*:CertDigest|*:DigestValue", computeDigest64(algorithm, cert.x509().der()));
        setIfThere(*entry, "*:IssuerSerial|*:X509IssuerName", issuerName(cert));
        setIfThere(*entry, "*:IssuerSerial|*:X509SerialNumber", serialNumber(cert));
        // The V2 form carries issuer and serial number together, as base64 of one DER structure.
        // In an entry without that element the result goes unused.
        const ClsRef<Asn1> issuerSerial(Pkcs7::createSigningCertV2_content(cert));
        DataBuffer der;
        if (issuerSerial && issuerSerial->EncodeToDer(der, false, m_log))
            setIfThere(*entry, "*:IssuerSerialV2", base64Of(der));
    }
}

void Xades::issuerCertificate(ClsXml& root) {
    const Element element(root.findChild("*:SignatureProperty|*:issuerCertificate"));
    if (!element || !hasCert("issuerCertificate XAdES value")) return;
    m_log.LogInfo("updating issuerCertificate...");
    // Also true for a self-signed signer, which chain() enters twice. If the issuer isn't found,
    // this is only logged and the template's value stays.
    if (chain().size() > 1) {
        element->put_ContentUtf8(base64Of(chain()[1]->x509().der()).getString());
    } else {
        m_log.LogError(
            "Warning: Unable to find the issuer of the signing certificate.  Cannot update issuerCertificate XAdES "
            "value...");
    }
}

// ---- Unsigned properties: their lists are written anew ----

Xades::ListStyle Xades::takeTemplate(ClsXml& list, const char* digestMethodPath) {
    // The first entry is the pattern for the new ones: its prefixes, digest algorithm and
    // namespace declaration are noted before the list is emptied.
    ListStyle style;
    list.getTagNamespace(style.prefix);
    if (const Element method{list.findChild(digestMethodPath)}) {
        method->getTagNamespace(style.dsPrefix);
        method->getAttrValue("Algorithm", style.algorithm);
        StringBuffer declaration("xmlns:");
        declaration.append(style.dsPrefix);
        // With "ds:" the text is "xmlns:ds:" and loses its last colon. With an empty prefix
        // "xmlns:" becomes "xmlns", the declaration of the default namespace.
        declaration.shorten(1);
        if (method->hasAttribute(declaration.getString())) style.dsDeclaration = declaration;
    } else if (m_settings.sigNamespacePrefix.getSize()) {
        // A list without a sample entry takes the prefix of the signature itself.
        style.dsPrefix.append2(m_settings.sigNamespacePrefix.getString(), ":");
    }
    if (!style.algorithm.getSize()) {
        m_log.LogError("Unable to get the digest algorithm for CompleteCertificateRefs. Using default sha1.");
        style.algorithm.append(xmlsig::digestUri(_zvHash::idSha1));
    }
    // Has to come last, since the entries just read are removed here.
    list.removeAllChildren();
    return style;
}

ClsRef<ClsXml> Xades::ListStyle::addDs(ClsXml* parent, const char* name, const StringBuffer& content) const {
    Element element = addChild(parent, dsPrefix, name, content);
    // Where the sample declared the namespace on the element itself, no ancestor can be relied on
    // for it, so each new element repeats the declaration.
    if (element && dsDeclaration.getSize()) element->addAttribute(dsDeclaration.getString(), xmlsig::kNamespace);
    return element;
}

// The same algorithm is named in DigestMethod and used for DigestValue. A null parent is passed
// along without harm, as addChild then returns null.
void Xades::addDigest(ClsXml* parent, const char* name, const ListStyle& style, const DataBuffer& der) {
    const Element digest = addChild(parent, style.prefix, name);
    if (const Element method = style.addDs(digest.get(), "DigestMethod", ""))
        method->addAttribute("Algorithm", style.algorithm.getString());
    style.addDs(digest.get(), "DigestValue", computeDigest64(style.algorithm, der));
}

void Xades::completeCertificateRefs(ClsXml& root) {
    const Element list = findUnsigned(root, "*:CompleteCertificateRefs|*:CertRefs");
    if (!list) return;
    const ListStyle style = takeTemplate(*list, "*:Cert|*:CertDigest|*:DigestMethod");
    // The list has already been emptied, so without a certificate no sample entries are left to be
    // signed.
    if (!hasCert("CompleteCertificateRefs XAdES value")) return;
    m_log.LogInfo("updating CompleteCertificateRefs...");
    // Starts at 1, because these references are for the issuers and the signer has its place in
    // SigningCertificate. A chain of 3 gives 2 entries; a self-signed signer gives one, for
    // itself.
    for (size_t i = 1; i < chain().size(); ++i) {
        const Certificate& cert = *chain()[i];
        const Element entry = addChild(list.get(), style.prefix, "Cert");
        addDigest(entry.get(), "CertDigest", style, cert.x509().der());
        const Element issuerSerial = addChild(entry.get(), style.prefix, "IssuerSerial");
        style.addDs(issuerSerial.get(), "X509IssuerName", issuerName(cert));
        style.addDs(issuerSerial.get(), "X509SerialNumber", serialNumber(cert));
    }
}

void Xades::crlRefs(ClsXml& root) {
    const Element list = findUnsigned(root, "*:CompleteRevocationRefs|*:CRLRefs");
    if (!list) return;
    const ListStyle style = takeTemplate(*list, "*:CRLRef|*:DigestAlgAndValue|*:DigestMethod");
    if (!hasCert("CompleteRevocationRefs XAdES value")) return;
    // Only the signing certificate's own distribution points are read, not those of its issuers.
    for (const BerSlice& point : chain()[0]->x509().extension(X509Oids::kCrlDistributionPoints)) {
        StringBuffer url;
        // Goes from the DistributionPoint through its [0] field and the full name to the first
        // general name. A point without a readable URL there is skipped.
        if (!point.first().as(BerSlice::constructedTag(0)).first().first().getText(url) || !url.getSize()) continue;
        m_log.LogDataSb("crlDistributionPoint", url);
        // Another scheme, such as LDAP, ends the whole step and not just this point. Entries
        // already added remain.
        if (!url.beginsWith("http://") && !url.beginsWith("https://")) {
            m_log.LogError("Warning: Non-HTTP CRL distribution point. Cannot update values.");
            return;
        }
        DataBuffer der;
        _zvCrl crl;
        // A list that can't be fetched or parsed also ends the step, without making the
        // substitution fail.
        if (!fetchCrl(url, der) || !crl.loadCrlDer(der, m_log)) return;
        const Element entry = addChild(list.get(), style.prefix, "CRLRef");
        // The digest covers the bytes just as they were fetched, so the reference fits the CRL
        // that the server hands out.
        addDigest(entry.get(), "DigestAlgAndValue", style, der);
        const Element identifier = addChild(entry.get(), style.prefix, "CRLIdentifier");
        addChild(identifier.get(), style.prefix, "Issuer", crl.m_issuerName);
        addChild(identifier.get(), style.prefix, "IssueTime", crl.m_thisUpdate);
        addChild(identifier.get(), style.prefix, "Number", crl.m_crlNumberDecimal);
    }
}

// The responder's answer is only logged; the list stays empty.
void Xades::ocspRefs(ClsXml& root) {
    const Element list = findUnsigned(root, "*:CompleteRevocationRefs|*:OCSPRefs");
    if (!list) return;
    list->removeAllChildren();
    if (!hasCert("CompleteRevocationRefs/OCSP XAdES value")) return;
    Certificate& cert = *chain()[0];
    StringBuffer url;
    const bool hasUrl = cert.getOcspUrl(url, m_log);
    // A certificate that is still valid and names a responder is checked, and its emptied list
    // stays in the template. In the other cases the list element itself is removed below.
    if (hasUrl && !cert.isCertExpired(m_log)) return checkByOcsp(cert, url);
    m_log.LogError(hasUrl ? "This certificate is expired. Skipping OCSP..." : "Certificate has no OCSP URL.");
    list->RemoveFromTree();
}

void Xades::removeTimeStamp(ClsXml& root) {
    const Element stamp = findUnsigned(root, "*:SignatureTimeStamp");
    if (!stamp) return;
    // Without this child the element is not taken as a request for a time stamp, and stays where
    // it is.
    if (!Element(stamp->findChild("*:EncapsulatedTimeStamp"))) {
        m_log.LogError("No EncapsulatedTimeStamp found.");
        return;
    }
    // A signature time stamp covers the SignatureValue, which doesn't exist yet. So the
    // placeholder goes, and the flag records that a real one is wanted.
    stamp->RemoveFromTree();
    m_wantsTimeStamp = true;
}
