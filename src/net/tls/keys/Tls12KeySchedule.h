#pragma once

#include "net/tls/record/TlsSecurityParams.h"

enum class TlsSide { kClient, kServer };

// The secrets of one handshake of SSL 3.0 to TLS 1.2. A transcript is the handshake's messages, one behind the other.
class Tls12KeySchedule {
  public:
    // The randoms must outlive it.
    Tls12KeySchedule(unsigned int version, const TlsCipherSuite& suite, const unsigned char* clientRandom,
                     const unsigned char* serverRandom);
    ~Tls12KeySchedule();

    // One of these three comes first. The extended one takes the transcript through the ClientKeyExchange.
    void computeMasterSecret(TlsBytes preMasterSecret);
    void computeExtendedMasterSecret(TlsBytes preMasterSecret, TlsBytes transcript);
    void resume(const unsigned char* masterSecret);
    TlsBytes masterSecret() const { return {m_masterSecret, sizeof m_masterSecret}; }

    // For the records that `sender` writes. Null when memory is short.
    std::unique_ptr<TlsSecurityParams> deriveKeys(TlsSide sender, TlsSecurityParams::Direction direction,
                                                  LogBase& log) const;
    // These append: the body of a Finished, and the 36 bytes that a client signs in SSL 3.0.
    bool calcVerify(TlsSide sender, TlsBytes transcript, DataBuffer& out) const;
    bool calcSsl3CertVerify(TlsBytes transcript, DataBuffer& out) const { return ssl3Digests(transcript, "", out); }

  private:
    using Seed = std::initializer_list<TlsBytes>;

    void prf(TlsBytes secret, const char* label, Seed seed, unsigned char* out, unsigned int n) const;
    unsigned int hashTranscript(TlsBytes transcript, unsigned char* digest) const;
    bool ssl3Digests(TlsBytes transcript, const char* sender, DataBuffer& out) const;

    const unsigned int m_version;
    const TlsCipherSuite& m_suite;
    const TlsBytes m_clientRandom, m_serverRandom;
    unsigned char m_masterSecret[kTlsMasterSecretSize] = {};
};

// MD5 and then SHA-1, which serve as one hash before TLS 1.2.
constexpr unsigned int kMd5Sha1Size = 36;
void md5AndSha1(TlsBytes data, unsigned char* digest);
