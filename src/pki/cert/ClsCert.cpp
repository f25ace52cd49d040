/*
 * Keeps a reference to one Certificate, or to none, together with what depends on it: the cached
 * chain, the PIN and a PKCS11 session. Injecting and clearing lead to hold, which swaps the
 * reference and drops the cached chain. setFromCertificate also adds the certificate to the
 * repository. Clones and relatives share the Certificate and don't copy it, so the reference
 * counts must stay balanced.
 */
#include "pki/cert/ClsCert.h"

#include <memory>
#include <new>
#include <utility>

#include "core/base/ClsRef.h"
#include "core/log/LogNull.h"
#include "pki/cert/ClsCertCall.h"
#include "pki/cert/ClsCertChain.h"
#include "pki/store/SystemCerts.h"
#include "pki/x509/CertificateHolder.h"

std::atomic<bool> ClsCert::m_getEncoded_as_singleLine{false};

ClsCert::ClsCert() { m_clsType = 3; }

ClsCert::~ClsCert() {
    LogNull quiet;
    clearCert(quiet);
}

ClsCert* ClsCert::createNewCls() { return new (std::nothrow) ClsCert; }

bool ClsCert::_toString(XString& out) const {
    CritSecExitor lock(this);
    out.clear();
    // Having no certificate is a success with empty text.
    return !m_cert || m_cert->getEncodedCertForPem(out.getUtf8Sb_rw());
}

// ---- Holding the certificate ----

Certificate* ClsCert::getCertificateDoNotDelete() const {
    CritSecExitor lock(this);
    return m_cert;
}

Certificate* ClsCert::shareCertificate() const {
    CritSecExitor lock(this);
    if (m_cert) m_cert->incRefCount();
    return m_cert;
}

Certificate* ClsCert::certOrLog(LogBase& log, const char* message) const {
    if (!m_cert && message) log.LogError(message);
    return m_cert;
}

void ClsCert::dropCachedChain() {
    if (m_cachedChain) std::exchange(m_cachedChain, nullptr)->deleteSelf();
    m_cachedVerified = false;
}

// Null is none.
void ClsCert::hold(Certificate* cert) {
    // Counted up before the old one is counted down: for the same certificate with one reference,
    // 1 goes to 2 and back to 1, where the other order would reach 0 and could free it.
    if (cert) cert->incRefCount();
    if (m_cert) m_cert->decRefCount();
    m_cert = cert;
    dropCachedChain();
}

void ClsCert::clearCert(LogBase& log) {
    CritSecExitor lock(this);
    // The session is closed before its reference is given up and while the certificate is still
    // held.
    if (m_pkcs11) {
        log.LogInfo("Closing PKCS11 session...");
        closePkcs11Session(log);
        std::exchange(m_pkcs11, nullptr)->decRefCount();
    }
    hold(nullptr);
}

bool ClsCert::injectCert(Certificate* cert, LogBase& log) {
    if (!cert) return failWith(log, "certificate is null");
    CritSecExitor lock(this);
    const auto reference = ClsRef<Certificate>::sharing(cert);  // it may be the one that is held
    clearCert(log);
    hold(cert);
    return true;
}

bool ClsCert::injectCertH(CertificateHolder* holder, LogBase& log) {
    if (!holder) return failWith(log, "certificate holder is null");
    const std::unique_ptr<CertificateHolder> owner(holder);
    CritSecExitor lock(this);
    // Cleared before the holder is asked, so a holder without a certificate leaves this object
    // empty; injectCert alone would keep the old one on null.
    clearCert(log);
    return injectCert(holder->getCertPtr(log), log);
}

bool ClsCert::setFromCertificate(Certificate* cert, LogBase& log) {
    CritSecExitor lock(this);
    if (!cert || !injectCert(cert, log)) return false;
    if (SystemCerts* repository = getSystemCertsPtr()) repository->addCertificate(cert, log);
    return true;
}

// ---- Other objects ----

ClsCert* ClsCert::createFromCert(Certificate* cert, LogBase& log) {
    ClsCert* object = cert ? createNewCls() : nullptr;
    // The result can be ignored, since it is false only for a null certificate, which never gets
    // here.
    if (object) object->setFromCertificate(cert, log);
    return object;
}

ClsCert* ClsCert::createFromHolder(CertificateHolder* holder, LogBase& log) {
    const std::unique_ptr<CertificateHolder> owner(holder);
    return holder ? createFromCert(holder->getCertPtr(log), log) : nullptr;
}

ClsCert* ClsCert::createRelative(Certificate* cert, SystemCerts* repository) const {
    ClsCert* object = createNewCls();
    if (!object) return nullptr;
    object->hold(cert);
    object->setSystemCerts(repository);
    object->put_AvoidWindowsPkAccess(m_avoidWindowsPkAccess);
    return object;
}

ClsCert* ClsCert::cloneClsCert(bool transferPkcs11, LogBase& log) {
    CritSecExitor lock(this);
    ClsCert* clone = createRelative(m_cert, getSystemCertsPtr());
    if (!clone) return nullptr;
    clone->m_smartCardNoDialog = m_smartCardNoDialog;
    clone->m_smartCardPin.copyFromX(m_smartCardPin);
    clone->m_cardAtr.copyFromX(m_cardAtr);
    if (transferPkcs11 && m_pkcs11) {
        if (log.m_verboseLogging) log.LogInfo("Transferring PKCS11 session to the cloned cert...");
        // The new clone has no session yet, so the swap moves this one over and leaves null here;
        // only the clone can then close it.
        std::swap(m_pkcs11, clone->m_pkcs11);
    }
    return clone;
}

// ---- The PIN ----

void ClsCert::checkPropagateSmartCardPin(LogBase&) {
    CritSecExitor lock(this);
    // Without a certificate the PIN just stays in this object.
    if (m_cert) m_cert->setSmartCardPin(m_smartCardPin, m_smartCardNoDialog);
}

void ClsCert::get_SmartCardPin(XString& out) {
    CritSecExitor lock(this);
    // Set before the copy, so that the PIN arrives in a string already marked secure.
    out.setSecureX(true);
    out.copyFromX(m_smartCardPin);
}

void ClsCert::put_SmartCardPin(const XString& pin) {
    CritSecExitor lock(this);
    m_smartCardPin.copyFromX(pin);
    checkPropagateSmartCardPin(m_log);
}

bool ClsCert::get_SmartCardNoDialog() {
    CritSecExitor lock(this);
    return m_smartCardNoDialog;
}

void ClsCert::put_SmartCardNoDialog(bool on) {
    CritSecExitor lock(this);
    m_smartCardNoDialog = on;
    checkPropagateSmartCardPin(m_log);
}
