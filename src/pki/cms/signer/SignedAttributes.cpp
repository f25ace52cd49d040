/*
 * Builds the signed attributes of one signer as a DER SET. addChosen goes through the choice and
 * the options; add encodes a tree of nodes, addEncoded takes finished DER, and both store the
 * attribute in the next free place of m_attributes. A step that fails clears m_ok, which nothing
 * here sets again, so the remaining steps may run on but no set is written. Content type and
 * message digest come last, as they depend on whether there are other attributes, and writeSorted
 * then brings all of them into the order that DER wants.
 */
#include "pki/cms/signer/SignedAttributes.h"

#include <algorithm>

#include "asn1/Asn1Build.h"
#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "crypto/hash/_zvHash.h"
#include "json/ClsJsonObject.h"
#include "json/JsonSettings.h"
#include "pki/cms/_clsCades.h"
#include "pki/cms/CmsOid.h"
#include "pki/cms/DerFrame.h"
#include "pki/cms/signer/CertificateId.h"
#include "pki/pkcs/AlgorithmIdentifier.h"
#include "pki/pkcs/PbeSchemes.h"
#include "pki/x509/ZelvaneX509.h"

namespace {

constexpr char kRevocationInfoOid[] = "1.2.840.113583.1.1.8";
constexpr char kAlgorithmProtectionOid[] = "1.2.840.113549.1.9.52";
constexpr char kRecipientInfoOid[] = "1.3.6.1.4.1.311.16.4";
constexpr char kKeyPreferenceOid[] = "1.2.840.113549.1.9.16.2.11";

Asn1* hashOid(int hashId) {
    StringBuffer oid;
    return AlgorithmIdentifier::getHashAlgorithmOid(hashId, oid) ? Asn1::newOid(oid.getString()) : nullptr;
}

Asn1* certificateHash(const ZelvaneX509& cert, int hashId) {
    DataBuffer hash;
    // The hash covers the whole DER of the certificate, its signature included, so it is the usual
    // fingerprint.
    _zvHash::doHash(cert.der().getData2(), cert.der().getSize(), hashId, hash);
    return octetsOf(hash);
}

// [tag] { SEQUENCE of those that decode }; nothing when there are none.
bool appendRevocationList(const ExtPtrArray& list, unsigned char tag, const char* complaint, DataBuffer& out,
                          LogBase& log) {
    DataBuffer elements;
    for (int i = 0; i < list.getSize(); ++i) {
        const auto* der = static_cast<const DataBuffer*>(list.elementAt(i));
        const BerSlice element = der ? BerSlice(*der) : BerSlice();
        // An element that doesn't decode is left out, and logged if there is a complaint to log.
        // Only a failed write makes the list fail.
        if (element && !element.appendTo(elements)) return false;
        if (!element && complaint) log.LogError(complaint);
    }
    if (elements.empty()) return true;
    // The frames go on from the inside out: two elements a and b become [tag] { SEQUENCE { a b }
    // }.
    return DerFrame(elements).wrap(BerSlice::kSequence).wrap(BerSlice::constructedTag(tag)).finish() &&
           out.append(elements);
}

}  // namespace

bool SignedAttributes::createAuthenticatedAttributes(const Subject& subject, ClsJsonObject& choice,
                                                     const _clsCades& options, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "createAuthenticatedAttributes");
    out.clear();
    SignedAttributes attributes(subject, choice, options, log);
    attributes.addChosen();
    // Success with an empty out means that there are no signed attributes. The caller has to tell
    // this from a set, because the signature is then made over the content itself.
    return attributes.m_ok && (attributes.m_count == 0 || attributes.writeSorted(out));
}

void SignedAttributes::addChosen() {
    LogNull silent;
    const ZelvaneX509& cert = m_subject.cert;
    // The choice alone isn't enough: the owner must also have allowed it, having filled the lists
    // before signing.
    if (m_options.m_ltvRevocationAllowed && jsonSettings::isOn(m_choice, "ltvOcsp")) addRevocationInfo();
    if (authAttrEnabled("signingTime")) add(CmsOid::kSigningTime, Asn1::newUtcTime());
    if (authAttrEnabled("cmsAlgorithmProtection")) addAlgorithmProtection();
    // A policyId member takes precedence even when it is incomplete. The policy properties are
    // then not used, and the signature may name no policy.
    if (m_choice.hasMember("policyId", silent)) {
        addPolicyId();
    } else if (m_options.get_CadesEpesEnabled()) {
        addLegacyPolicyId();
    }
    addContentHint();
    // At most one of the two is added. A policy of ICP-Brasil always gets V2, and so does a choice
    // that asks for it; CAdES on its own gives the older attribute.
    if (m_options.isIcpBrasilPolicy() || authAttrEnabled("signingCertificateV2")) {
        addSigningCertificateV2();
    } else if (m_options.get_CadesEnabled() || authAttrEnabled("signingCertificate")) {
        addSigningCertificate();
    }
    if (authAttrEnabled("sMIMECapabilities")) addSmimeCapabilities();
    if (authAttrEnabled("microsoftRecipientInfo"))
        add(kRecipientInfoOid, CertificateId::createIssuerAndSerialNumber(cert));
    // The [0] takes the place of the SEQUENCE tag, so issuer and serial number lie directly inside
    // it.
    if (authAttrEnabled("encrypKeyPref"))
        add(kKeyPreferenceOid, taggedOf(0, {asnCopyOf(cert.issuerName()), asnCopyOf(cert.serialNumber())}));

    // Without any attribute the signature is one of the content itself. With some, these two are mandatory. A member
    // that is 1 asks for them even if nothing came of it.
    const bool wantsMandatory = authAttrEnabled("contentType") || authAttrEnabled("messageDigest") || anyMemberIsOne();
    // With {"ltvOcsp": 1}, revocation data not allowed and no CAdES options, the count is 0 here,
    // but the member that is 1 still brings the two mandatory attributes. With {} the function
    // returns, and the signature has none.
    if (m_count == 0 && !wantsMandatory) return;
    add(CmsOid::kContentType, Asn1::newOid(m_subject.contentType));
    add(CmsOid::kMessageDigest, octetsOf(m_subject.contentDigest));
}

// ---- The choice ----

bool SignedAttributes::authAttrEnabled(const char* name) const { return jsonSettings::isOn(m_choice, name); }

bool SignedAttributes::anyMemberIsOne() const {
    StringBuffer name, value;
    for (int i = 0; i < m_choice.get_Size(); ++i) {
        if (m_choice.nameValueAtUtf8(i, name, value) && value.intValue() == 1) return true;
    }
    return false;
}

// A missing member gives an empty text, so the callers treat missing and blank alike.
StringBuffer SignedAttributes::trimmedMember(const char* path) const {
    StringBuffer value;
    jsonSettings::textOf(m_choice, path, value);
    value.trim2();
    return value;
}

// ---- The attributes ----

void SignedAttributes::addRevocationInfo() {
    if (m_log.m_verboseLogging) {
        m_log.LogDataLong("numCrlResponses", m_options.m_crls.getSize());
        m_log.LogDataLong("numOcspResponses", m_options.m_ocspResponses.getSize());
    }
    DataBuffer value;
    // The order is fixed by the format: revocation lists under [0], then OCSP responses under [1].
    // If both are empty, the attribute is still added, with an empty SEQUENCE as its value.
    if (!appendRevocationList(m_options.m_crls, 0, nullptr, value, m_log) ||
        !appendRevocationList(m_options.m_ocspResponses, 1, "Failed to decode OCSP response to ASN.1", value, m_log) ||
        !DerFrame(value).wrap(BerSlice::kSequence).finish())
        m_ok = false;
    // After a failure this call stores nothing, as addEncoded checks m_ok before anything else.
    addEncoded(kRevocationInfoOid, value);
}

// The signer's two identifiers once more, where the signature covers them (RFC 6211).
void SignedAttributes::addAlgorithmProtection() {
    DataBuffer value;
    const DataBuffer& digestAlgorithm = m_subject.digestAlgorithm;
    // Only the content of the signature algorithm is taken, because [1] replaces its SEQUENCE tag.
    // The digest algorithm goes in front with its own tag, which gives SEQUENCE { digestAlgorithm,
    // [1] { content of signatureAlgorithm } }.
    if (!BerSlice(m_subject.signatureAlgorithm).appendContent(value) ||
        !DerFrame(value)
             .wrap(BerSlice::constructedTag(1))
             .prepend(digestAlgorithm.getData2(), digestAlgorithm.getSize())
             .wrap(BerSlice::kSequence)
             .finish())
        m_ok = false;
    addEncoded(kAlgorithmProtectionOid, value);
}

void SignedAttributes::addPolicyId() {
    StringBuffer id = trimmedMember("policyId.id"), hash64 = trimmedMember("policyId.hash");
    StringBuffer hashName = trimmedMember("policyId.hashAlg"), uri = trimmedMember("policyId.uri");
    // The validators of this Brazilian policy want its published digest, and no qualifier.
    if (id.equals("2.16.76.1.7.1.1.2.2")) {
        // These replace whatever was given, so for this policy the id alone is enough. The empty
        // uri makes addPolicy leave out the qualifier.
        hashName.setString("sha256");
        hash64.setString("D2+ixigZgXFslceYmQOYRFI7HGHCyWIonNrHgR/u4p4=");
        uri.clear();
    }
    // An incomplete policy doesn't fail the signature; it is made without one. The warning comes
    // when id, hash or uri was given, while a hashAlg alone passes in silence.
    if (!id.getSize() || !hash64.getSize() || !hashName.getSize()) {
        if (id.getSize() || hash64.getSize() || uri.getSize())
            m_log.LogData("warning", "A policyId needs id, hash and hashAlg: the signature names no policy.");
        return;
    }
    m_log.LogInfo("CAdES-EPES enabled -- adding Signature Policy Identifier authenticated attribute (new method)...");
    DataBuffer hash;
    hash.appendEncoded(hash64.getString(), "base64");
    addPolicy(id.getString(), _zvHash::hashId(hashName.getString(), m_log), hash, uri.getString());
}

void SignedAttributes::addLegacyPolicyId() {
    m_log.LogInfo(
        "CAdES-EPES enabled -- adding Signature Policy Identifier authenticated attribute (legacy method)...");
    XString id, hash64, uri;
    m_options.get_CadesSigPolicyId(id);
    m_options.get_CadesSigPolicyHash(hash64);
    m_options.get_CadesSigPolicyUri(uri);
    DataBuffer hash;
    hash.appendEncoded(hash64.getUtf8(), "base64");
    // The properties don't name the hash, so the length of the digest decides: 32 octets mean
    // SHA-256, 48 SHA-384, 64 SHA-512 and 16 MD5. Any other length, including the 20 octets of
    // SHA-1, stays with SHA-1.
    int hashId = _zvHash::idSha1;
    for (const int other : {_zvHash::idSha256, _zvHash::idSha384, _zvHash::idSha512, _zvHash::idMd5}) {
        if (hash.getSize() == _zvHash::hashLen(other)) hashId = other;
    }
    addPolicy(id.getUtf8(), hashId, hash, uri.getUtf8());
}

void SignedAttributes::addPolicy(const char* oid, int hashId, const DataBuffer& hash, const char* uri) {
    Asn1* digest = sequenceOf({sequenceOf({hashOid(hashId)}), octetsOf(hash)});
    // Without a URI the sequence of qualifiers is left out entirely, not written empty. The return
    // also keeps digest from going into a second tree after add has released the first.
    if (!*uri) return add(CmsOid::kPolicyId, sequenceOf({Asn1::newOid(oid), digest}));
    StringBuffer ascii;
    // The qualifier's URI is an IA5String, which can't carry UTF-8, so the text is converted
    // first.
    Asn1::utf8_to_ia5(uri, ascii);
    Asn1* qualifier =
        sequenceOf({Asn1::newOid(CmsOid::kPolicyUri), Asn1::newAsnString(Asn1::kIa5String, ascii.getString())});
    add(CmsOid::kPolicyId, sequenceOf({Asn1::newOid(oid), digest, sequenceOf({qualifier})}));
}

void SignedAttributes::addContentHint() {
    const StringBuffer text = trimmedMember("contentHint.text"), oid = trimmedMember("contentHint.oid");
    // Text and identifier go in together or not at all. Half a hint brings a warning and doesn't
    // fail the signature; no hint at all is silent.
    if (!text.getSize() || !oid.getSize()) {
        if (text.getSize() || oid.getSize())
            m_log.LogData("warning", "A contentHint needs text and oid: the signature has none.");
        return;
    }
    add(CmsOid::kContentHint,
        sequenceOf({Asn1::newAsnString(Asn1::kUtf8String, text.getString()), Asn1::newOid(oid.getString())}));
}

Asn1* SignedAttributes::createIssuerSerial(const ZelvaneX509& cert) {
    constexpr unsigned int kDirectoryName = 4;
    // The issuer is a list of general names with one directory name in it. A Name is a CHOICE, so
    // the tag [4] goes around the issuer's own SEQUENCE and doesn't replace it.
    return sequenceOf(
        {sequenceOf({taggedOf(kDirectoryName, {asnCopyOf(cert.issuerName())})}), asnCopyOf(cert.serialNumber())});
}

void SignedAttributes::addSigningCertificate() {
    m_log.LogInfo("CAdES enabled -- adding SigningCertificate authenticated attribute...");
    const ZelvaneX509& cert = m_subject.cert;
    // This older attribute has no field for the algorithm: its hash is SHA-1 by definition, so
    // another hash needs V2.
    Asn1* certId = sequenceOf({certificateHash(cert, _zvHash::idSha1), createIssuerSerial(cert)});
    add(CmsOid::kSigningCertificate, sequenceOf({sequenceOf({certId})}));
}

void SignedAttributes::addSigningCertificateV2() {
    LogContextExitor context(m_log, "signingCertificateV2");
    m_log.LogInfo("adding SigningCertificateV2 authenticated attribute...");
    const ZelvaneX509& cert = m_subject.cert;
    Asn1* algorithm = sequenceOf({hashOid(_zvHash::idSha256), Asn1::newNull()});
    Asn1* hash = certificateHash(cert, _zvHash::idSha256);
    // Issuer and serial number are optional in this attribute, since the hash already identifies
    // the certificate.
    Asn1* certId = m_log.hasOption("NoSigningCertV2IssuerSerial")
                       ? sequenceOf({algorithm, hash})
                       : sequenceOf({algorithm, hash, createIssuerSerial(cert)});
    add(CmsOid::kSigningCertificateV2, sequenceOf({sequenceOf({certId})}));
}

void SignedAttributes::addSmimeCapabilities() {
    auto cipher = [](const char* oid) { return sequenceOf({Asn1::newOid(oid)}); };
    auto rc2 = [](int bits) { return sequenceOf({Asn1::newOid(kRc2CbcOid), Asn1::newInteger(bits)}); };
    // The order tells the recipient what is preferred, from AES-128 down to RC2 with 40 bits. RC2
    // is listed once for each key length and carries the bits as its parameter; the other ciphers
    // have none.
    add(CmsOid::kSmimeCapabilities,
        sequenceOf({cipher(kAes128CbcOid), cipher(kTripleDesCbcOid), rc2(128), rc2(64), cipher(kDesCbcOid), rc2(40)}));
}

// ---- The set ----

void SignedAttributes::add(const char* oid, Asn1* value) {
    DataBuffer der;
    if (encodeAndRelease(value, der, m_log)) return addEncoded(oid, der);
    m_ok = false;
    m_log.LogError("Failed to create an authenticated attribute.");
    m_log.LogData("oid", oid);
}

void SignedAttributes::addEncoded(const char* oid, DataBuffer& value) {
    // The value is framed in place: v becomes SEQUENCE { oid, SET { v } }. The count is checked
    // before the array is written to, and one attribute too many fails the whole set, so none is
    // dropped unnoticed.
    m_ok = m_ok && m_count < kMost &&
           DerFrame(value).wrap(BerSlice::kSet).prepend(Asn1::newOid(oid)).wrap(BerSlice::kSequence).finish();
    // The octets move into the array, so the caller must not use its buffer as the value
    // afterwards.
    if (m_ok) m_attributes[m_count++].takeData(value);
}

bool SignedAttributes::writeSorted(DataBuffer& out) const {
    const DataBuffer* order[kMost];
    for (int i = 0; i < m_count; ++i) order[i] = &m_attributes[i];
    // DER orders the elements of a set by their octets. Each begins with 30, so the length usually
    // decides: a content type of plain data, 30 18, comes before a SHA-256 message digest, 30 2F.
    // Comparing just the shorter size is enough, because a complete DER element can't be the
    // beginning of a longer one.
    std::stable_sort(order, order + m_count, [](const DataBuffer* a, const DataBuffer* b) {
        return memcmp(a->getData2(), b->getData2(), std::min(a->getSize(), b->getSize())) < 0;
    });
    // The frame is built on what out already holds, so out must be empty here;
    // createAuthenticatedAttributes clears it at its start.
    DerFrame set(out);
    for (int i = 0; i < m_count; ++i) set.append(*order[i]);
    return set.wrap(BerSlice::kSet).finish();
}
