/*
 * Finds certificates, issuers and private keys, first in the repository of this object and then in
 * further sources. Origins steer the search by subject or issuer: what the application adds is
 * kOwn and ends it, while a received certificate does not, so that a trusted root can still be
 * copied into the repository and looked up there. For a certificate that is still missing,
 * SystemStores is asked last. buildCertChain repeats the issuer search from one certificate to the
 * next until it meets a root or a gap.
 */
#include "pki/store/SystemCerts.h"

#include <algorithm>
#include <new>
#include <vector>

#include "core/base/ClsRef.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "pki/store/CertMgr.h"
#include "pki/store/TrustedRoots.h"
#include "pki/system/SystemStores.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"
#include "pki/x509/ZelvaneX509.h"
#include "zelvane/ZvSettings.h"

SystemCerts* SystemCerts::createNewRcObject() { return new (std::nothrow) SystemCerts; }

SystemCerts::~SystemCerts() { SystemStores::release(m_windowsStores); }

// ---- Adding ----

bool SystemCerts::addCertificate(Certificate* cert, LogBase& log) {
    return m_repository.addCertificate(cert, CertRepository::kOwn, log);
}

bool SystemCerts::addReceivedCert(Certificate* cert, LogBase& log) {
    return m_repository.addCertificate(cert, CertRepository::kReceived, log);
}

bool SystemCerts::addDer(const DataBuffer& der, CertRepository::Origin origin, LogBase& log) {
    const auto cert =
        ClsRef<Certificate>::sharing(Certificate::createFromDer2(der.getData2(), der.getSize(), nullptr, log));
    // The repository counts a reference of its own, so the local one may end here. DER that gives
    // no certificate is a failure.
    return cert && m_repository.addCertificate(cert.get(), origin, log);
}

bool SystemCerts::addCertDer(const DataBuffer& der, LogBase& log) {
    LogContextExitor context(log, "addCertDer");
    return addDer(der, CertRepository::kOwn, log);
}

bool SystemCerts::addCertVault(CertMgr* vault, LogBase& log) {
    LogContextExitor context(log, "addCertVault");
    if (!vault) return failWith(log, "The vault is empty.");
    // A certificate that cannot be added is left out without stopping the rest, and the result
    // stays true. Each holder is deleted here; by then the repository has its own reference.
    for (int i = 0; i < vault->getNumEntries(); ++i) {
        CertificateHolder* holder = vault->getEntryCert(i, log);
        if (holder) addCertificate(holder->getCertPtr(log), log);
        ZelvaneObject::deleteObject(holder);
    }
    return true;
}

bool SystemCerts::mergeSysCerts(const SystemCerts& other, LogBase& log) {
    if (&other == this) return true;
    LogContextExitor context(log, "mergeSysCerts");
    return m_repository.mergeCertRepository(other.m_repository, log);
}

// ---- Finding ----

Certificate* SystemCerts::findCertificate(const char* serialHex, const char* issuerCN, const char* issuerDN,
                                          LogBase& log) const {
    Certificate* cert = m_repository.crpFindCert(serialHex, issuerCN, issuerDN, log);
    return cert ? cert : SystemStores::addBySerial(*this, serialHex, issuerCN, issuerDN, log);
}

ZelvaneX509* SystemCerts::findX509(const char* serialHex, const char* issuerCN, const char* issuerDN,
                                   LogBase& log) const {
    const Certificate* cert = findCertificate(serialHex, issuerCN, issuerDN, log);
    return cert ? cert->getX509Ptr() : nullptr;
}

Certificate* SystemCerts::findBySubjectKeyId(const char* base64, LogBase& log) const {
    Certificate* cert = m_repository.crpFindBySubjectKeyId(base64);
    return cert ? cert : SystemStores::addByKeyId(*this, base64, log);
}

Certificate* SystemCerts::findByEmailAddr(const char* address, LogBase& log) const {
    Certificate* cert = m_repository.crpFindByEmailAddr(XString(address));
    return cert ? cert : SystemStores::addByEmail(*this, address, log);
}

Certificate* SystemCerts::findBySubjectOid(const XString& oid, const XString& value, LogBase& log) const {
    // The repository has no index by OID, so there is nothing of its own to look up first.
    return SystemStores::addBySubjectOid(*this, oid, value, log);
}

// Only what the application has given may hide a root of the same name.
Certificate* SystemCerts::findBySubjectDN2(const XString& subjectDN, LogBase& log) {
    if (subjectDN.isEmpty()) return nullptr;
    // kReceived also stands for nothing found, as the finder then leaves origin alone. After a
    // root has been added the name is looked up again, because the index decides whether it leads
    // to the root now: a held certificate with a private key keeps its place against a root
    // without one.
    CertRepository::Origin origin = CertRepository::kReceived;
    Certificate* cert = m_repository.crpFindBySubjectDN(subjectDN.getUtf8(), &origin);
    if (origin == CertRepository::kOwn || !addFromTrustedRootsBySubjectDN_noTags(subjectDN.getUtf8(), log))
        return cert ? cert : SystemStores::addBySubject(*this, subjectDN.getUtf8(), log);
    return m_repository.crpFindBySubjectDN(subjectDN.getUtf8());
}

ZelvaneX509* SystemCerts::findBySubjectDN_x509(const XString& subjectDN, LogBase& log) {
    const Certificate* cert = findBySubjectDN2(subjectDN, log);
    return cert ? cert->getX509Ptr() : nullptr;
}

static bool getKeyOf(const Certificate* cert, DataBuffer& keyDer, DataBuffer* certDer, bool& onToken, LogBase& log) {
    // Cleared first, so that a failed search leaves no key or certificate of an earlier call in
    // the caller's buffers. certDer may be null; if it is given, success needs both.
    keyDer.m_secure = true;
    keyDer.secureClear();
    if (certDer) certDer->clear();
    onToken = false;
    if (!cert) {
        if (log.m_verboseLogging) log.LogInfo("Did not find matching certificate here..");
        return false;
    }
    if (cert->getPrivateKeyAsDER(keyDer, onToken, log)) return !certDer || cert->getDEREncodedCert(*certDer);
    return failWith(log, "No private key available.");
}

bool SystemCerts::findPrivateKey(const char* serialHex, const char* issuerCN, const char* issuerDN, DataBuffer& keyDer,
                                 DataBuffer* certDer, bool& onToken, LogBase& log) const {
    LogContextExitor context(log, "findPrivateKey");
    return getKeyOf(findCertificate(serialHex, issuerCN, issuerDN, log), keyDer, certDer, onToken, log);
}

bool SystemCerts::findPrivateKeyBySubjectKeyId(const char* base64, DataBuffer& keyDer, DataBuffer* certDer,
                                               bool& onToken, LogBase& log) const {
    LogContextExitor context(log, "findPrivateKeyBySubjectKeyId");
    return getKeyOf(findBySubjectKeyId(base64, log), keyDer, certDer, onToken, log);
}

// ---- Roots ----

void SystemCerts::checkLoadSystemCaCerts() {
    if (ZvSettings::m_trustSystemCaRoots) SystemStores::loadRoots();
}

bool SystemCerts::addFromTrustedRootsBySubjectDN_noTags(const char* subjectDN, LogBase& log) {
    LogContextExitor context(log, "addFromTrustedRootsBySubjectDN");
    if (log.m_verboseLogging) log.LogData("subjectDN", subjectDN);
    const auto addAllOf = [&](bool (*getRoot)(const char*, int, DataBuffer&)) {
        DataBuffer der;
        bool any = false;
        // An authority may have several roots under one name, so n runs until getRoot has no more.
        // The result is also true for a root that was already held, since adding an equal
        // certificate again counts as success.
        for (int n = 0; getRoot(subjectDN, n, der); ++n) {
            if (addDer(der, CertRepository::kCopiedRoot, log)) any = true;
        }
        return any;
    };
    if (addAllOf(&TrustedRoots::getRoot)) return true;
    checkLoadSystemCaCerts();
    // Reached only when TrustedRoots gave nothing for that name. The setting is tested again,
    // because checkLoadSystemCaCerts returns nothing.
    return ZvSettings::m_trustSystemCaRoots && addAllOf(&SysTrustedRoots::getRoot);
}

bool SystemCerts::isOwnRoot(const ZelvaneX509& x509, LogBase& log) const {
    // A kCopiedRoot in the repository does not count, since hasOwn takes kOwn alone. The root
    // lists are asked instead, so a root withdrawn from them does not pass by its copy.
    if (TrustedRoots::contains(x509, log) || m_repository.hasOwn(x509, log)) return true;
    checkLoadSystemCaCerts();
    return ZvSettings::m_trustSystemCaRoots &&
           (SysTrustedRoots::contains(x509, log) || SystemStores::hasRoot(x509, log));
}

// ---- Issuers and chains ----

Certificate* SystemCerts::findHeldIssuer(const Certificate& cert, CertRepository::Origin& origin, LogBase& log) const {
    StringBuffer keyId;
    // The key identifier goes first, since it tells apart certificates that share a name but not a
    // key. Without one, keyId is empty and finds nothing, and the name decides.
    cert.x509().authorityKeyId().appendContentBase64(keyId);
    if (log.m_verboseLogging && keyId.getSize()) log.LogDataSb("dbAuthKeyId_base64", keyId);
    if (Certificate* issuer = m_repository.crpFindBySubjectKeyId(keyId.getString(), &origin)) {
        if (log.m_verboseLogging) log.LogInfo("Found issuer using the authority key identifier.");
        return issuer;
    }
    Certificate* issuer = m_repository.crpFindIssuer0(cert, &origin, log);
    if (issuer && log.m_verboseLogging) log.LogInfo("Found issuer within in-memory cert repository.");
    return issuer;
}

Certificate* SystemCerts::sysCertsFindIssuer(const Certificate& cert, LogBase& log) {
    LogContextExitor context(log, "sysCertsFindIssuer");
    if (cert.x509().isRoot(log)) {
        if (log.m_verboseLogging) log.LogInfo("This is a self-signed cert.");
        return nullptr;
    }
    CertRepository::Origin origin = CertRepository::kReceived;
    Certificate* issuer = findHeldIssuer(cert, origin, log);
    XString name;
    // An own issuer ends the search. A received or copied one does not yet, because a trusted root
    // of the same name may take its place.
    if (origin == CertRepository::kOwn || !cert.getIssuerDN_noTags(name, log)) return issuer;
    if (log.m_verboseLogging) log.LogDataX("issuerDN", name);
    if (!addFromTrustedRootsBySubjectDN_noTags(name.getUtf8(), log))
        return issuer ? issuer : SystemStores::addIssuerOf(*this, cert, log);
    if (log.m_verboseLogging) log.LogInfo("Found trusted root issuer after adding root to in-memory cert repository.");
    // Searched again instead of returning the earlier issuer, which may have lost its key
    // identifier or name to the root just added.
    return findHeldIssuer(cert, origin, log);
}

// The details are only of interest when it fails.
static bool verifyLink(const Certificate& cert, const Certificate* issuer, LogBase& log) {
    // The first try is silent, and a failure is repeated with the real log to record why. issuer
    // is null when cert is a root.
    LogNull quiet(log);
    const bool valid =
        (!log.m_verboseLogging && cert.verifyCertSignature(issuer, quiet)) || cert.verifyCertSignature(issuer, log);
    if (!valid) return failWith(log, "Certificate signature verification failed.");
    log.LogInfo("Certificate signature verified.");
    return true;
}

// True means only that no step failed: reachedRoot tells whether the chain is complete, and not
// whether isOwnRoot accepts its root. New holders go behind what chain already has, and stay there
// if a later step fails. For leaf, intermediate and root without includeRoot, two are appended and
// reachedRoot is true.
bool SystemCerts::buildCertChain(Certificate& start, bool includeRoot, bool skipSignatureCheck, ExtPtrArray& chain,
                                 bool& reachedRoot, LogBase& log) {
    LogContextExitor context(log, "buildCertChain");
    constexpr size_t kMostCerts = 32;
    reachedRoot = false;
    LogNull quiet(log);
    XString name;
    start.getSubjectDN_noTags(name, quiet);
    log.LogDataX("startCertDN", name);
    if (log.m_verboseLogging) log.LogDataLong("initialCertChainSize", chain.getSize());

    std::vector<const Certificate*> visited;
    for (Certificate* current = &start;;) {
        visited.push_back(current);
        const bool isRoot = current->x509().isRoot(quiet);
        Certificate* issuer = isRoot ? nullptr : sysCertsFindIssuer(*current, log.m_verboseLogging ? log : quiet);
        // A renewed authority has several certificates under its name, this one among them.
        if (issuer && current->isIssuerSelf(quiet) && !current->x509().isSignedBy(issuer->x509(), quiet))
            issuer = nullptr;
        // Without an issuer there is nothing to check a non-root against, so it is appended as it
        // is and the loop ends with reachedRoot false.
        if ((isRoot || issuer) && !skipSignatureCheck && !verifyLink(*current, issuer, log)) return false;
        if ((!isRoot || includeRoot) && !CertificateHolder::appendNewCertHolder(current, chain, log)) return false;
        reachedRoot = isRoot;
        if (!issuer) break;
        issuer->getSubjectDN_noTags(name, quiet);
        log.LogDataX("nextCertDN", name);
        // By their octets: who renews his key is there more than once under his name.
        const auto isIssuer = [issuer](const Certificate* cert) {
            return cert->x509().der().equals(issuer->x509().der());
        };
        // If A was issued by B and B by A, the search from B gives A, which is in visited, and the
        // walk fails instead of going round. start may be another object than the repository's
        // copy, so comparing pointers would miss it.
        if (std::any_of(visited.begin(), visited.end(), isIssuer))
            return failWith(log, "Detected an infinite certificate issuer loop.");
        // Tested only with a further issuer at hand: 32 certificates that end in a root pass, and
        // a 33rd is refused.
        if (visited.size() == kMostCerts) return failWith(log, "Aborting because cert chain is too long.");
        current = issuer;
    }
    // name is still the subject of the last certificate, as it was set when the loop moved on to
    // it.
    if (!reachedRoot) {
        log.LogInfo("Did not find the issuer.");
        log.LogDataX("currentCert", name);
    }
    if (log.m_verboseLogging) log.LogDataLong("finalCertChainSize", chain.getSize());
    log.LogInfo(reachedRoot ? "Certificate chain completed to root." : "Unable to build certificate chain to root.");
    return true;
}
