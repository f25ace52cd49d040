/*
 * Empties and copies the data of a resumable session, and empties it on destruction too. Copying
 * appends to the buffers, so it depends on clearSessionInfo having run first.
 */
#include "net/tls/TlsSessionInfo.h"

#include "net/tls/certs/TlsCertificates.h"

TlsSessionInfo::TlsSessionInfo() { m_masterSecret.m_secure = true; }
TlsSessionInfo::~TlsSessionInfo() { clearSessionInfo(); }

void TlsSessionInfo::clearSessionInfo() {
    m_sessionId.secureClear();
    m_masterSecret.secureClear();
    m_clientCertDigest.clear();
    m_version = m_cipherSuiteId = 0;
    m_extendedMasterSecret = false;
    m_serverCerts = nullptr;
}

void TlsSessionInfo::copySessionInfo(const TlsSessionInfo& other) {
    // Without this test, copying a session onto itself would empty it before it is read.
    if (this == &other) return;
    clearSessionInfo();
    m_sessionId.append(other.m_sessionId);
    m_masterSecret.append(other.m_masterSecret);
    m_clientCertDigest.append(other.m_clientCertDigest);
    m_version = other.m_version;
    m_cipherSuiteId = other.m_cipherSuiteId;
    m_extendedMasterSecret = other.m_extendedMasterSecret;
    m_serverCerts = other.m_serverCerts;
}

void TlsSessionInfo::setServerCerts(TlsCertificates* certs) { m_serverCerts = ClsRef<TlsCertificates>::sharing(certs); }
