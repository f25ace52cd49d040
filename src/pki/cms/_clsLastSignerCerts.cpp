/*
 * Remembers who signed what was verified last. Filling starts with forgetSigners, so the results
 * of two verifications don't mix. setLastSigningCertInfo keeps the certificates and the times in
 * step, one time text for each holder, so that one index serves both lists; the certificates from
 * the time stamp have a list of their own. The readers take a null time for a wrong index and an
 * empty one for a signer that claims none.
 */
#include "pki/cms/_clsLastSignerCerts.h"

#include "core/log/LogContextExitor.h"
#include "core/strings/StringBuffer.h"
#include "core/time/ZelvaneSysTime.h"
#include "pki/cms/Pkcs7.h"
#include "pki/x509/CertificateHolder.h"

_clsLastSignerCerts::_clsLastSignerCerts() {
    m_signerCerts.m_ownsObjects = m_signingTimes.m_ownsObjects = m_tsaCerts.m_ownsObjects = true;
}

void _clsLastSignerCerts::forgetSigners() {
    m_signerCerts.removeAllObjects();
    m_signingTimes.removeAllObjects();
    m_tsaCerts.removeAllObjects();
}

void _clsLastSignerCerts::clearLastSigningCertInfo(LogBase& log) {
    LogContextExitor context(log, "clearLastSigningCertInfo");
    forgetSigners();
}

// Once appended, the holder belongs to the list. Otherwise it is deleted here, which is also
// reached with null when no holder could be made.
static bool appendSigner(const Pkcs7& cms, int index, ExtPtrArray& holders, LogBase& log) {
    CertificateHolder* holder = CertificateHolder::createFromZelvaneX509(cms.getSignerCert_DoNotDelete(index), log);
    if (holder && holders.appendObject(holder)) return true;
    ZelvaneObject::deleteObject(holder);
    return false;
}

void _clsLastSignerCerts::setLastSigningCertInfo(const Pkcs7& verified, LogBase& log) {
    LogContextExitor context(log, "setLastSigningCertInfo");
    forgetSigners();
    log.LogDataLong("numCerts", verified.numSignerCerts());
    for (int i = 0; i < verified.numSignerCerts(); ++i) {
        StringBuffer time;
        // The result isn't looked at: a signer without a time leaves the text empty, and the empty
        // text is stored to keep the place.
        verified.getSignerTime(i, time);
        // Both lists grow or neither does. If signer 1 of 0, 1 and 2 gives no holder, it is left
        // out of both, and signer 2 is found at index 1. If the time can't be stored, the holder
        // just added is taken off again.
        if (appendSigner(verified, i, m_signerCerts, log) && !m_signingTimes.appendString(time.getString()))
            ZelvaneObject::deleteObject(m_signerCerts.pop());
    }
    const Pkcs7* token = verified.getTimestampCms();
    if (!token) return;
    log.LogDataLong("numTstCerts", token->numSignerCerts());
    for (int i = 0; i < token->numSignerCerts(); ++i) appendSigner(*token, i, m_tsaCerts, log);
}

bool _clsLastSignerCerts::setOnlySigner(Certificate& signer, LogBase& log) {
    forgetSigners();
    // An empty text is stored, not nothing, so that asking for the time of signer 0 reports a
    // missing time and not a wrong index.
    return m_signingTimes.appendString("") && CertificateHolder::appendNewCertHolder(&signer, m_signerCerts, log);
}

Certificate* _clsLastSignerCerts::getSignerCertificate(int index, LogBase& log) {
    return CertificateHolder::getNthCert(m_signerCerts, index, log);
}

Certificate* _clsLastSignerCerts::getTimestampCertificate(int index, LogBase& log) {
    return CertificateHolder::getNthCert(m_tsaCerts, index, log);
}

// The text returned belongs to the list and is gone after the next forgetSigners.
const char* _clsLastSignerCerts::signingTimeOrLog(int index, LogBase& log) const {
    log.LogDataLong("index", index);
    const char* time = m_signingTimes.strAt(index);
    if (time && *time) {
        log.LogData("timestamp", time);
        return time;
    }
    log.LogError(time ? "No timestamp included in digital signature." : "Index out of range.");
    return nullptr;
}

bool _clsLastSignerCerts::hasSignatureSigningTime(int index, LogBase& log) const {
    // This asks only whether there is a text. getSignatureSigningTime can still return false for
    // the same index, when the text can't be read as a time.
    const bool hasTime = signingTimeOrLog(index, log);
    log.LogDataLong("hasSignatureTimestamp", hasTime);
    return hasTime;
}

bool _clsLastSignerCerts::getSignatureSigningTime(int index, ZelvaneSysTime& out, LogBase& log) const {
    const char* time = signingTimeOrLog(index, log);
    if (time && out.fromAsnUtcDateTime(time)) return true;
    out.getCurrentGmt();
    return false;
}
