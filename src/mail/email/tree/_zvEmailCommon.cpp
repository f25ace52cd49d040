/*
 * Keeps and copies what the nodes of one e-mail share. copyFrom takes over settings, findings and
 * certificate lists, but leaves m_received and m_numChanges as they are; when it returns false,
 * some of the values have already been copied.
 */
#include "mail/email/tree/_zvEmailCommon.h"

#include <new>

#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"

_zvEmailCommon* _zvEmailCommon::createNewObject() { return new (std::nothrow) _zvEmailCommon; }

void _zvEmailCommon::setSigningCert(Certificate* cert) {
    // Counts up before it counts down: setting the same certificate again could otherwise free it
    // in between.
    if (cert) cert->incRefCount();
    if (m_signingCert) m_signingCert->decRefCount();
    m_signingCert = cert;
}

static bool copyHolders(const ExtPtrArray& from, ExtPtrArray& to) {
    to.removeAllObjects();
    return CertificateHolder::copyCertHolders(from, to);
}

bool _zvEmailCommon::copyFrom(const _zvEmailCommon& other) {
    if (&other == this) return true;
    m_charset.copy(other.m_charset);
    m_idOnServer = other.m_idOnServer;
    m_overwriteExisting = other.m_overwriteExisting;
    m_hadPlainText = other.m_hadPlainText;
    m_allSignaturesValid = other.m_allSignaturesValid;
    m_allDataDecrypted = other.m_allDataDecrypted;
    m_numSigned = other.m_numSigned;
    m_numEncrypted = other.m_numEncrypted;
    m_sendSigned = other.m_sendSigned;
    m_sendEncrypted = other.m_sendEncrypted;
    setSigningCert(other.m_signingCert);
    return m_preferredCharset.copyFromX(other.m_preferredCharset) && copyHolders(other.m_signerCerts, m_signerCerts) &&
           copyHolders(other.m_encryptedByCerts, m_encryptedByCerts) &&
           copyHolders(other.m_encryptCerts, m_encryptCerts);
}
