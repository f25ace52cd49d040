#pragma once

#include "net/tls/keys/TlsSignatureScheme.h"
#include "publickey/_zvPublicKey.h"

class Certificate;
class SharedCertChain;

// Our own certificate, its issuers and its key, for one handshake.
class TlsCredentials {
  public:
    // The chain, which may be null, must outlive it.
    TlsCredentials(const SharedCertChain* chain, LogBase& log);

    bool isEmpty() const { return !m_leaf; }
    void writeCertificateList(TlsWriter& writer, LogBase& log) const;  // of TLS 1.2 and below
    void getDigest(DataBuffer& out) const;  // of the certificate; appends nothing without one

    // False when there is no private key, in memory or on a token.
    bool loadKey(LogBase& log);
    const _zvPublicKey& key() const { return m_key; }  // only the public one when the private one is on a token
    bool sign(const TlsSignatureScheme& scheme, TlsBytes digest, DataBuffer& signature, LogBase& log) const;

  private:
    bool signOnToken(const TlsSignatureScheme& scheme, TlsBytes digest, DataBuffer& signature, LogBase& log) const;

    const SharedCertChain* m_chain;
    Certificate* m_leaf;  // the chain's
    _zvPublicKey m_key;
};
