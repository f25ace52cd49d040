/*
 * Brings certificates into the object, pairs them with its private keys and writes them as PEM. A
 * certificate goes both into m_certs, where its index comes from, and into the repository, if
 * there is one, from which chains are built. Bytes and PKCS #7 bundles come in through addCertDer,
 * finished objects through addCert. Keys and certificates are matched by comparing key ids, not by
 * their places in the lists.
 */
#include "asn1/BerSlice.h"
#include "core/base/ClsRef.h"
#include "core/base/MethodCall.h"
#include "pki/cert/ClsCert.h"
#include "pki/cert/ClsCertChain.h"
#include "pki/keys/ClsPem.h"
#include "pki/store/SystemCerts.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"
#include "publickey/formats/PemAttributeLines.h"

// ---- Adding ----

// Bytes that are no certificate keep their place in the list, and show when that item is asked for: one that we can't
// read doesn't cost a bundle its others.
bool ClsPem::addCertDer(const unsigned char* der, unsigned int n, const char* bagAttributes, LogBase& log) {
    CertificateHolder* holder = CertificateHolder::createFromDer(der, n);
    // Until it is appended the holder is ours to delete; from then on the list owns it. Appending
    // comes before parsing, so that the index is taken even if parsing fails.
    if (!holder || !m_certs.appendObject(holder)) {
        ZelvaneObject::deleteObject(holder);
        return false;
    }
    Certificate* cert = holder->getCertPtr(log);
    if (!cert) {
        log.LogData("warning", "One of the certificates can't be read: GetCert fails for it.");
        return true;
    }
    if (bagAttributes) cert->m_bagAttrs.setBagAttributes(bagAttributes, log);
    // An object without a repository still keeps the certificate, but getPrivateKeyChain then has
    // nothing to build from.
    if (SystemCerts* repository = getSystemCertsPtr()) repository->addCertificate(cert, log);
    return true;
}

bool ClsPem::addP7bCerts(const DataBuffer& der, ProgressMonitor* monitor, LogBase& log) {
    LogContextExitor context(log, "loadP7b");
    const BerSlice contentInfo(der);
    // A PKCS #7 message is a SEQUENCE that begins with the OID of its content type. Other
    // well-formed ASN.1 gets only the first message, broken ASN.1 a second one.
    if (!contentInfo.first().is(BerSlice::kOid)) {
        log.LogError("ASN.1 does not seem to be PKCS7 (p7b)");
        return contentInfo.first().isWellFormed() ? false : failWith(log, "Error converting DER to XML.");
    }
    // The content stands in a tag [0] around the SignedData, in which [0] holds the certificates
    // and [1] the revocation lists. The steps are chained without tests between them, and the
    // outcome is judged once, below.
    const BerSlice signedData = contentInfo.find(BerSlice::constructedTag(0)).find(BerSlice::kSequence);
    const BerSlice certs = signedData.find(BerSlice::constructedTag(0));
    // Revocation lists alone are a bundle too.
    if (!certs && !signedData.find(BerSlice::constructedTag(1)))
        return failWith(log, "ASN.1 does not seem to be PKCS7 (p7b).", "The PKCS #7 message has no certificates.");
    if (log.m_verboseLogging) log.LogDataLong("numPkcs7Certs", certs.numParts());
    BerSlice cert = certs.first();
    for (; cert; cert = cert.next()) {
        if (log.m_verboseLogging) log.LogInfo("Loading PKCS7 (p7b) certificate...");
        // False doesn't mean an unreadable certificate, which addCertDer accepts, but a holder
        // that couldn't be made or kept. That ends the load, and the certificates before it stay.
        if (!addCertDer(cert.data(), cert.size(), nullptr, log))
            return failWith(log, "Failed to create cert from DER.");
        if (isAborted(monitor, log)) return false;
    }
    // The loop stops at the end of the set and also at a part that can't be delimited. Only this
    // test tells a complete bundle from a damaged one.
    return !cert.isDamaged() || failWith(log, "Failed to create cert from DER.");
}

bool ClsPem::addCert(Certificate* cert, LogBase& log) {
    CritSecExitor lock(this);
    if (!cert) return failWith(log, "There is no certificate in the object that is given.");
    if (!CertificateHolder::appendNewCertHolder(cert, m_certs, log)) return false;
    if (SystemCerts* repository = getSystemCertsPtr()) repository->addCertificate(cert, log);
    return true;
}

bool ClsPem::addChain(ClsCertChain& chain, LogBase& log) {
    // Keeps the number of certificates and their indexes steady during the loop. A place that
    // gives no certificate is passed over.
    CritSecExitor lock(&chain);
    for (int i = 0; i < chain.get_NumCerts(); ++i) {
        Certificate* cert = chain.getCert_doNotDelete(i, log);
        if (cert && !addCert(cert, log)) return false;
    }
    return true;
}

bool ClsPem::AddCert(ClsCert& cert, bool includeChain) {
    MethodCall call(*this, "AddCert");
    // The certificate is only lent by the object, so the object stays locked until the list shares
    // it.
    CritSecExitor lock(&cert);
    if (!includeChain) return call.ends(addCert(cert.getCertificateDoNotDelete(), m_log));
    const ClsRef<ClsCertChain> chain(cert.getCertChain(false, m_log));
    // The reference to the chain is given up when this call returns. A chain without certificates
    // counts as a failure.
    return call.ends(chain && chain->get_NumCerts() && addChain(*chain, m_log));
}

bool ClsPem::addPrivateKey2(ClsPrivateKey& key, ClsCertChain& chain, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "addPrivateKey2");
    // The key goes first and isn't taken back if the chain fails.
    return addPrivateKey(key, log) && addChain(chain, log);
}

bool ClsPem::AddPrivateKey2(ClsPrivateKey& key, ClsCertChain& chain) {
    MethodCall call(*this, "AddPrivateKey2");
    return call.ends(addPrivateKey2(key, chain, m_log));
}

// ---- Handing out ----

Certificate* ClsPem::getCertificate(int index, LogBase& log) const {
    CritSecExitor lock(this);
    return CertificateHolder::getNthCert(m_certs, index, log);
}

bool ClsPem::getCertDer(int index, DataBuffer& der, LogBase& log) const {
    // Null for a wrong index, and also for an item whose bytes couldn't be read when it was
    // loaded.
    const Certificate* cert = getCertificate(index, log);
    return cert && cert->getDEREncodedCert(der);
}

ClsCert* ClsPem::getCert(int index, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "getCert");
    log.LogDataLong("index", index);
    Certificate* cert = getCertificate(index, log);
    if (!cert) return nullptr;
    StringBuffer certId, keyId;
    const bool mayHaveKey = m_privateKeys.getSize() && cert->getZelvaneKeyId64(certId, log);
    // Any private key may belong to the certificate, so all are tried until the ids agree. If none
    // does, the certificate is handed out without a key; if the matching key can't be set, the
    // call fails.
    for (int i = 0; mayHaveKey && i < m_privateKeys.getSize(); ++i) {
        const _zvPublicKey& key = *getPrivateKey(i);
        if (!key.isPrivateKey() || !key.getZelvaneKeyId64(keyId, log) || !keyId.equals(certId)) continue;
        if (!cert->setPrivateKeyFromObj(key, log)) return nullptr;
        break;
    }
    return ClsCert::createFromCert(cert, log);
}

ClsCert* ClsPem::GetCert(int index) {
    MethodCall call(*this, "GetCert");
    ClsCert* cert = getCert(index, m_log);
    if (!cert) m_log.LogError("No certificate at the given index.");
    return call.ends(cert);
}

ClsCertChain* ClsPem::getPrivateKeyChain(int index, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "getPrivateKeyChain");
    SystemCerts* repository = getSystemCertsPtr();
    if (!repository) {
        log.LogError("No certs available for building a cert chain.");
        return nullptr;
    }
    const _zvPublicKey* key = getPrivateKey(index);
    StringBuffer keyId, certId;
    if (!key || !key->getZelvaneKeyId64(keyId, log)) return nullptr;
    // Finds the certificate at which the chain starts. With a CA's certificate at 0 and the key's
    // own at 1, round 0 sees different ids and round 1 starts the chain there; the issuers then
    // come from the repository.
    for (int i = 0; i < m_certs.getSize(); ++i) {
        Certificate* cert = getCertificate(i, log);
        if (cert && cert->getZelvaneKeyId64(certId, log) && certId.equals(keyId))
            return ClsCertChain::constructCertChain(cert, *repository, false, true, log);
    }
    failWith(log, "Failed to find/build certificate chain for a private key.",
             "The certificate of a private key isn't here, and must stand beside it.");
    return nullptr;
}

// ---- Writing ----

static bool writeNameLine(const char* start, XString& dn, StringBuffer& out) {
    // Changes the caller's copy of the name, so it must be logged before. The first slash comes
    // with start, the others from modifyDnForPem. An empty name gives no line and is no failure.
    ClsPem::modifyDnForPem(dn);
    return dn.isEmpty() ||
           (out.append(start) && PemAttributeLines::appendHarmless(dn.getUtf8(), out) && out.append("\r\n"));
}

bool ClsPem::writeCertificate(Certificate& cert, bool extendedAttrs, StringBuffer& out, LogBase& log) {
    LogContextExitor context(log, "certificate");
    XString subject, issuer;
    cert.getSubjectDN(subject, log);
    cert.getIssuerDN(issuer, log);
    log.LogDataX("subjectDN", subject);
    log.LogDataX("issuerDN", issuer);
    if (extendedAttrs) {
        CritSecExitor lock(&cert);
        // These lines come before the BEGIN line, where readNext looks for the attributes of a
        // block. The issuer is left out when it is the certificate itself.
        if (!cert.m_bagAttrs.exportPemBagAttributes(out, log) || !writeNameLine("subject=/", subject, out) ||
            (!cert.isIssuerSelf(log) && !writeNameLine("issuer=/", issuer, out)))
            return false;
    }
    return cert.getPem(out);
}

bool ClsPem::writeCerts(const Output& output, StringBuffer& out, LogBase& log) const {
    int count = m_certs.getSize();
    log.LogDataLong("numCerts", count);
    // Position decides, not content: of three certificates the first is written, whatever it is. A
    // single one is written in any case.
    if (output.noCaCerts && count > 1) {
        log.LogInfo("Only exporting the client cert...");
        count = 1;
    }
    for (int i = 0; i < count; ++i) {
        Certificate* cert = getCertificate(i, log);
        if (!cert) {
            log.LogError("The item isn't a certificate.");
            log.LogDataLong("index", i);
        }
        // Loading puts up with an unreadable certificate, but writing fails at it, with the
        // earlier ones already in out.
        if (!cert || !writeCertificate(*cert, output.extendedAttrs, out, log)) return false;
    }
    return true;
}
