#pragma once

#include "core/base/ClsRef.h"
#include "core/buffers/DataBuffer.h"

class TlsCertificates;

// A session of TLS 1.2 or below that a client may resume. Whoever keeps it between connections has it filled by
// getSslSessionInfo, and offers it through the SocketParams of the next connect. It isn't bound to a host or a port:
// the server's certificates are checked anew every time.
class TlsSessionInfo : public ZelvaneObject {
  public:
    TlsSessionInfo();
    ~TlsSessionInfo() override;

    bool containsValidSessionInfo() const { return !m_sessionId.empty() && !m_masterSecret.empty(); }
    void clearSessionInfo();
    void copySessionInfo(const TlsSessionInfo& other);
    void setServerCerts(TlsCertificates* certs);  // takes a reference of its own; null is fine

    DataBuffer m_sessionId;
    DataBuffer m_masterSecret;
    unsigned int m_version = 0;  // as on the wire: 0x0303 is TLS 1.2
    unsigned int m_cipherSuiteId = 0;
    bool m_extendedMasterSecret = false;
    DataBuffer m_clientCertDigest;  // of the certificate that the client had; empty without one
    ClsRef<TlsCertificates> m_serverCerts;
};
