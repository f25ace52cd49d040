#pragma once

#include "crypto/hash/HashState.h"
#include "net/tls/record/TlsSecurityParams.h"

// One secret of the key schedule of TLS 1.3 (RFC 8446, section 7), and the steps that lead on from it. There are no
// pre-shared keys. A transcript is the handshake's messages, one behind the other.
class Tls13Secret {
  public:
    Tls13Secret() = default;  // none yet: nothing may be derived from it

    static Tls13Secret handshakeSecret(const TlsCipherSuite& suite, TlsBytes sharedSecret);
    Tls13Secret masterSecret() const;  // from the handshake secret
    // From either of these, the traffic secret of one direction: "c hs traffic", "s ap traffic" and so on.
    Tls13Secret deriveSecret(const char* label, TlsBytes transcript) const;

    // ---- From a traffic secret ----
    Tls13Secret updated() const;  // the one after a KeyUpdate
    std::unique_ptr<TlsSecurityParams> deriveKeys(TlsSecurityParams::Direction direction, LogBase& log) const;
    bool calcVerify(TlsBytes transcript, DataBuffer& out) const;  // appends the body of a Finished

    TlsBytes bytes() const { return {m_value.bytes, hash().digestSize}; }

  private:
    explicit Tls13Secret(const TlsCipherSuite& suite) : m_suite(&suite) {}

    const HashAlgorithm& hash() const { return *m_suite->prfHash; }
    Tls13Secret hkdfExtract(TlsBytes input) const;
    Tls13Secret hkdfExpandLabel(const char* label, TlsBytes context, unsigned int length) const;

    const TlsCipherSuite* m_suite = nullptr;
    Digest m_value;
};
