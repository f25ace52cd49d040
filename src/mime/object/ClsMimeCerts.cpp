// The certificates that the object is given, and those that it has met.
#include "core/time/ZelvaneSysTime.h"
#include "mime/object/ClsMimeCall.h"
#include "pki/cert/ClsCert.h"
#include "pki/cert/ClsCertChain.h"
#include "pki/keystore/ClsXmlCertVault.h"
#include "pki/store/SystemCerts.h"
#include "pki/x509/CertificateHolder.h"

// ---- Given ----

bool ClsMime::mergeCertsOf(ClsCert& cert) {
    // takeCert already holds this lock when it calls, so the lock must allow the same thread to
    // enter twice.
    CritSecExitor lock(&cert);
    return mergeSysCerts(cert, m_log);
}

// Adds a holder of the certificate to the list.
bool ClsMime::takeCert(ClsCert& cert, ClsPrivateKey* key, ExtPtrArray& holders) {
    CritSecExitor lock(&cert);
    // The result is ignored: the certificate can be used even if what came with it couldn't be
    // merged.
    mergeCertsOf(cert);
    Certificate* held = cert.getCertificateDoNotDelete();
    if (!held) return failWith(m_log, "Certificate is empty.");
    // A private key that the certificate already has wins, and the given one is then not used. If
    // a needed key can't be set, nothing is added to the list.
    if (key && !cert.hasPrivateKey(m_log) && !cert.setPrivateKey(*key, m_log)) return false;
    return CertificateHolder::appendNewCertHolder(held, holders, m_log);
}

bool ClsMime::AddEncryptCert(ClsCert& cert) {
    MethodCall call(*this, "AddEncryptCert");
    // No key is passed, since encrypting for a recipient takes only the public key in the
    // certificate.
    return call.ends(takeCert(cert, nullptr, m_encryptCerts));
}

void ClsMime::ClearEncryptCerts() {
    MethodCall call(*this, "ClearEncryptCerts");
    // Empties only the list of recipients. What takeCert merged into the repository stays there.
    m_encryptCerts.removeAllObjects();
}

bool ClsMime::AddDecryptCert(ClsCert& cert) {
    MethodCall call(*this, "AddDecryptCert");
    return call.ends(mergeCertsOf(cert));
}

bool ClsMime::SetVerifyCert(ClsCert& cert) {
    MethodCall call(*this, "SetVerifyCert");
    // Merges just as AddDecryptCert does, so a second call adds to the first instead of replacing
    // it.
    return call.ends(mergeCertsOf(cert));
}

bool ClsMime::addPfxFile(const XString& path, const XString& password) {
    m_log.LogDataX("pfxPath", path);
    DataBuffer pfx;
    // Set before loading, because the file may hold private keys and the buffer should be marked
    // before they arrive.
    pfx.m_secure = true;
    return pfx.loadFileX(path, m_log) && addPfx(pfx, password, m_log);
}

bool ClsMime::AddPfxSourceData(const DataBuffer& pfx, const XString& password) {
    MethodCall call(*this, "AddPfxSourceData");
    return call.ends(addPfx(pfx, password, m_log));
}

bool ClsMime::AddPfxSourceFile(const XString& path, const XString& password) {
    MethodCall call(*this, "AddPfxSourceFile");
    return call.ends(addPfxFile(path, password));
}

bool ClsMime::UseCertVault(ClsXmlCertVault& vault) {
    MethodCall call(*this, "UseCertVault");
    CertMgr* contents = vault.getCertMgr();
    return call.ends(addVault(contents, m_log));
}

ClsCert* ClsMime::FindIssuer(ClsCert& cert) {
    MethodCall call(*this, "FindIssuer");
    XString subject;
    cert.get_SubjectDN(subject);
    m_log.LogDataX("subjectDN", subject);
    // Done before the search, so that an issuer that came with the certificate can be found. The
    // merged certificates stay with this object afterwards.
    mergeCertsOf(cert);
    return call.ends(cert.findClsCertIssuer2(getSystemCertsPtr(), m_log));
}

// ---- Met ----

int ClsMime::get_NumSignerCerts() const {
    CritSecExitor lock(this);
    return m_unwrapInfo.m_signerCerts.getSize();
}

int ClsMime::get_NumEncryptCerts() const {
    CritSecExitor lock(this);
    return m_unwrapInfo.m_recipientCerts.getSize();
}

// The certificate isn't added to the repository: that would make one that came with a message the application's own.
ClsCert* ClsMime::newCertObject(const char* method, const ExtPtrArray& holders, int index) {
    MethodCall call(*this, method);
    m_log.LogDataLong("index", index);
    Certificate* cert = CertificateHolder::getNthCert(holders, index, m_log);
    if (!cert) m_log.LogError("No certificate at the given index.");
    // Null for a bad index as well as for short memory, but only the bad index is logged as an
    // error here.
    ClsCert* object = cert ? ClsCert::createNewCls() : nullptr;
    if (object) {
        object->injectCert(cert, m_log);
        // Shares this object's repository with the new one, so that it can look for issuers there.
        object->setSystemCerts(getSystemCertsPtr());
    }
    return call.ends(object);
}

// The list is passed by reference and not read until newCertObject holds the object's lock.
ClsCert* ClsMime::GetSignerCert(int index) { return newCertObject("GetSignerCert", m_unwrapInfo.m_signerCerts, index); }

ClsCert* ClsMime::GetEncryptCert(int index) {
    return newCertObject("GetEncryptCert", m_unwrapInfo.m_recipientCerts, index);
}

ClsCertChain* ClsMime::GetSignerCertChain(int index) {
    MethodCall call(*this, "GetSignerCertChain");
    m_log.LogDataLong("index", index);
    Certificate* signer = CertificateHolder::getNthCert(m_unwrapInfo.m_signerCerts, index, m_log);
    if (!signer) m_log.LogError("No signer cert at the given index.");
    SystemCerts* repository = getSystemCertsPtr();
    // The chain is null without a signer, without a repository, or when it can't be built. The
    // last two are logged only as information, yet the caller still gets null.
    ClsCertChain* const chain =
        signer && repository ? ClsCertChain::constructCertChain(signer, *repository, true, true, m_log) : nullptr;
    if (signer && !chain) m_log.LogInfo("Chain not completed to root certificate (this is not an error).");
    return call.ends(chain);
}

// Null, with the reason in the log, when there is none.
const StringBuffer* ClsMime::signingTimeText(int index) {
    m_log.LogDataLong("index", index);
    // An empty entry means a signature without a signing time, and null an index outside the list.
    // The returned pointer leads into m_unwrapInfo, so it is good only while the object's lock is
    // held.
    const StringBuffer* text = m_unwrapInfo.m_signingTimes.sbAt(index);
    if (!text || text->getSize() == 0) {
        m_log.LogError(text ? "No timestamp included in digital signature." : "Index out of range.");
        return nullptr;
    }
    m_log.LogDataSb("timestamp", *text);
    return text;
}

bool ClsMime::HasSignatureSigningTime(int index) {
    MethodCall call(*this, "HasSignatureSigningTime");
    // Tests only that there is a text, not that it can be parsed, so GetSignatureSigningTime may
    // still fail after a true here.
    const bool has = signingTimeText(index) != nullptr;
    m_log.LogDataLong("hasSignatureTimestamp", has);
    return has;
}

bool ClsMime::getSigningTime(int index, ZelvaneSysTime& out) {
    constexpr size_t kDigitsWithCentury = 14;
    // Set first, so that the caller has a usable time even when no signing time is found.
    out.getCurrentGmt();
    const StringBuffer* text = signingTimeText(index);
    // X.509 has two forms of time, told apart by their leading digits. YYYYMMDDHHMMSSZ has 14
    // before the Z, so the year has its century; YYMMDDHHMMSSZ has 12, so it is read with a
    // two-digit year.
    return text && out.fromX509(text->getString(), strspn(text->getString(), "0123456789") >= kDigitsWithCentury);
}

bool ClsMime::GetSignatureSigningTime(int index, ZelvaneSysTime& out) {
    MethodCall call(*this, "GetSignatureSigningTime");
    return call.ends(getSigningTime(index, out));
}

bool ClsMime::GetSignatureSigningTimeStr(int index, XString& out) {
    MethodCall call(*this, "GetSignatureSigningTimeStr");
    out.clear();
    ZelvaneSysTime time;
    // The current time that getSigningTime fills in stays in the local variable, so on failure the
    // caller's text is empty rather than misleading.
    if (!getSigningTime(index, time)) return call.ends(false);
    time.getRfc822StringX(out);
    return call.ends(true);
}
