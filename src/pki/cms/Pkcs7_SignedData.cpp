/*
 * Parses a SignedData into its content, digest algorithms, signers and certificates; no signature
 * is verified here. SignedDataParts::read first cuts the message into slices, and load then hands
 * each slice to a method that fills the members or the JSON report. The lists are appended to and
 * not cleared first, so an object is meant for one load. Afterwards tstInfo gives access to a
 * timestamp's content, and the signers' certificates are handed out without giving up ownership.
 */
#include "pki/cms/Pkcs7_SignedData.h"

#include <new>

#include "asn1/Asn1.h"
#include "core/base/ClsRef.h"
#include "core/log/LogContextExitor.h"
#include "pki/cms/CmsOid.h"
#include "pki/cms/JsonReport.h"
#include "pki/cms/Pkcs7.h"
#include "pki/store/SystemCerts.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/ZelvaneX509.h"
#include "pki/x509/ZelvaneX509Holder.h"

bool SignedDataParts::read(const BerSlice& signedData, LogBase& log) {
    version = signedData.as(BerSlice::kSequence).first().as(BerSlice::kInteger);
    // The version isn't tested by itself. If it is missing or has the wrong tag, its empty slice
    // has no next one, and the test below fails.
    digestAlgorithms = version.next().as(BerSlice::kSet);
    if (!digestAlgorithms) return failWith(log, "No DigestAlgorithmIdentifiers found.");
    encapsulated = digestAlgorithms.next().as(BerSlice::kSequence);
    if (!encapsulated) return failWith(log, "No ContentInfo found.");
    const BerSlice type = encapsulated.first().as(BerSlice::kOid);
    // A content type that stands alone means a detached signature. Otherwise exactly one element
    // tagged [0] has to follow.
    if (!type.isLast() && !type.next().as(BerSlice::constructedTag(0)).isLast())
        return failWith(log, "Unexpected ContentInfo..");

    // Certificates and CRLs are optional, so the position moves on only past what was found.
    // Without certificates, the same element is tested as CRLs and then as the SET of signers.
    BerSlice at = encapsulated.next();
    certificates = at.as(BerSlice::constructedTag(0));
    if (certificates) at = at.next();
    crls = at.as(BerSlice::constructedTag(1));
    if (crls) at = at.next();
    signerInfos = at.as(BerSlice::kSet);
    return signerInfos.isLast() || failWith(log, "No SignerInfos found.");
}

// Before CMS a content could be of any type, and its content octets were signed.
bool SignedDataParts::getContent(DataBuffer& out) const {
    BerSlice piece = encapsulated.part(1).first();
    for (; piece; piece = piece.next()) {
        if (!(piece.tag() == Asn1::kOctetString ? piece.getOctets(out) : piece.appendContent(out))) return false;
    }
    // The loop stops at damage as well as at the end, and only this tells a complete content from
    // one that was cut short.
    return !piece.isDamaged();
}

Pkcs7_SignedData::Pkcs7_SignedData(const char* reportPath) : m_reportPath(reportPath) {
    m_digestAlgs.m_ownsObjects = m_signerInfos.m_ownsObjects = true;
    m_signerCerts.m_ownsObjects = m_signerTimes.m_ownsObjects = true;
}

Pkcs7_SignedData::~Pkcs7_SignedData() { forgetTimestamp(); }

void Pkcs7_SignedData::forgetTimestamp() {
    delete m_timestampCms;
    // Lets this be called again, and the destructor after it, without deleting the same object
    // twice.
    m_timestampCms = nullptr;
}

bool Pkcs7_SignedData::load(const BerSlice& signedData, bool& isGost, SystemCerts* repository, LogBase& log) {
    LogContextExitor context(log, "loadSignedData");
    SignedDataParts parts;
    // The certificates come last, so a message with a bad signer or content fails before anything
    // is added to the repository.
    if (!parts.read(signedData, log) || !loadDigestAlgorithms(parts.digestAlgorithms, isGost, log) ||
        !loadContent(parts, log) || !loadSigners(parts.signerInfos, log))
        return false;
    return extractCertsFromSignedData(parts.certificates, repository, log) ||
           failWith(log, "Failed to extract certs from signed data.");
}

bool Pkcs7_SignedData::loadDigestAlgorithms(const BerSlice& set, bool& isGost, LogBase& log) {
    if (!set.isWellFormed()) return failWith(log, "Failed to load AlgorithmIdentifier");
    log.LogDataLong("NumDigestAlgorithmIdentifiers", set.numParts());
    bool anyNull = false;
    for (const BerSlice& algorithm : set) {
        StringBuffer oid;
        if (!algorithm.as(BerSlice::kSequence).first().getOid(oid))
            return failWith(log, "Failed to load AlgorithmIdentifier");
        if (oid.equals("1.2.643.2.2.9")) {
            log.LogInfo("Reverting to MS Crypto API for GOST...");
            // The return value is false as for damaged input, and this flag tells the caller the
            // difference. It is only set here and not reset, so the caller has to start with
            // false.
            isGost = true;
            return false;
        }
        log.LogDataSb("oid", oid);
        anyNull = anyNull || algorithm.part(1).is(BerSlice::kNull);
        if (!m_digestAlgs.appendString(oid.getString())) return false;
    }
    // Reported only if no algorithm had a NULL parameter. One NULL among two algorithms is enough
    // to leave it out, and an empty set counts as having none.
    if (!anyNull) JsonReport(log, m_reportPath.getString()).putBool("omitAlgorithmIdNull", true);
    return true;
}

bool Pkcs7_SignedData::loadContent(const SignedDataParts& parts, LogBase& log) {
    StringBuffer type;
    parts.encapsulated.first().getOid(type);
    const bool isData = type.equals(CmsOid::kData);
    if (!isData) log.LogDataSb("eContentType", type);
    // A detached signature returns early and leaves m_content as it was, since the signed bytes
    // aren't in the message.
    m_isDetached = parts.isDetached();
    if (m_isDetached) {
        log.LogInfo("This is a detached signature.");
        return true;
    }
    log.LogInfo("This is an opaque signature.");
    // Part 1 is the [0] wrapper and its first child the OCTET STRING itself. Other content types
    // leave this false, even if they are constructed, as a SEQUENCE is.
    m_constructedOctets = isData && parts.encapsulated.part(1).first().isConstructed();
    if (m_constructedOctets) log.LogInfo("Original data is contained in constructed octets.");
    if (!parts.getContent(m_content)) return failWith(log, "Unexpected ContentInfo..");
    m_isTstInfo = type.equals(CmsOid::kTstInfo);
    log.LogInfo(m_isTstInfo ? "Recovered original TSTINfo content." : "Recovered original content.");
    if (m_isTstInfo) {
        const TstInfo info(m_content);
        StringBuffer oid;
        log.LogDataBase64Db("TSTInfo", m_content);
        if (info.imprintAlgorithm.getOid(oid)) log.LogDataSb("messageImprintOid", oid);
        if (info) log.LogDataBase64("messageImprint", info.imprint.content(), info.imprint.contentSize());
    }
    log.LogDataUint32("OriginalContentLen", m_content.getSize());
    return true;
}

bool Pkcs7_SignedData::loadSigners(const BerSlice& set, LogBase& log) {
    log.LogDataLong("numSigners", set.numParts());
    BerSlice element = set.first();
    for (; element; element = element.next()) {
        LogContextExitor context(log, "SignerInfo");
        auto* signer = new (std::nothrow) SignerInfo;
        // Ownership passes to the array with a successful append, so a signer that fails before
        // that is deleted here.
        if (!signer || !signer->load(element, log) || !m_signerInfos.appendObject(signer)) {
            delete signer;
            return false;
        }
    }
    return !element.isDamaged() || failWith(log, "Failed to decode DER.");
}

static void describeCertificate(const Certificate& cert, const JsonReport& report, LogBase& log) {
    XString issuerCN, serial, subject;
    cert.x509().get_IssuerCN(issuerCN, log);
    cert.getSerialNumber(serial, log);
    log.LogDataX("IssuerCN", issuerCN);
    log.LogDataX("SerialNum", serial);
    // The subject goes only to a verbose log; the report names a certificate by issuer and serial
    // number.
    if (log.m_verboseLogging && cert.getSubjectDN(subject, log)) log.LogDataX("SubjectDN", subject);
    report.put("issuerCN", issuerCN.getUtf8());
    report.put("serial", serial.getUtf8());
}

// The other kinds that the set may hold, such as attribute certificates, have tags of their own.
bool Pkcs7_SignedData::extractCertsFromSignedData(const BerSlice& certificates, SystemCerts* repository,
                                                  LogBase& log) const {
    LogContextExitor context(log, "extractCertsFromSignedData");
    log.LogDataLong("numCerts", certificates.numParts());
    const JsonReport report(log, m_reportPath.getString());
    int count = 0;
    BerSlice element = certificates.first();
    for (; element; element = element.next()) {
        // A certificate is a SEQUENCE that begins with another one, the part that is signed. An
        // element of a different shape is passed over without failing the message.
        if (!element.as(BerSlice::kSequence).first().is(BerSlice::kSequence)) continue;
        LogContextExitor certContext(log, "certificate");
        const auto cert =
            ClsRef<Certificate>::sharing(Certificate::createFromDer2(element.data(), element.size(), nullptr, log));
        // A certificate that can't be parsed is skipped as well. The count moves only for those
        // that load, so the report has no gaps: if the second of three fails, the third becomes
        // certs element 1.
        if (!cert) continue;
        describeCertificate(*cert, report.element("certs", count++), log);
        if (repository) repository->addReceivedCert(cert.get(), log);
    }
    return !element.isDamaged();
}

// Both the message's content type and the m_contentType of each signer have to say TSTInfo; a
// single signer that differs gives an empty TstInfo. Without signers the message's type decides
// alone.
TstInfo Pkcs7_SignedData::tstInfo() const {
    bool saidByAll = m_isTstInfo;
    for (int i = 0; i < numSigners(); ++i) saidByAll = saidByAll && signerAt(i)->m_contentType.equals(CmsOid::kTstInfo);
    return saidByAll ? TstInfo(m_content) : TstInfo();
}

// The certificate stays the property of m_signerCerts, which deletes its elements, so the pointer
// must not be used after this object is gone.
ZelvaneX509* Pkcs7_SignedData::getSignerCert_DoNotDelete(int index) const {
    return ZelvaneX509Holder::getNthX509(m_signerCerts, index);
}
