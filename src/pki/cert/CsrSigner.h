#pragma once

class _zvPublicKey;
class Asn1;
class DataBuffer;
class LogBase;

// All of a certificate request that depends on the kind of its key: RSA, ECDSA or Ed25519. Nodes come with one
// reference for the caller, and are null after a failure.
class CsrSigner {
  public:
    // Hashes are ids of _zvHash. The key must outlive the signer.
    CsrSigner(const _zvPublicKey& privateKey, int hashId, bool usePss, int mgfHashId);
    // Whether requests have such a hash, which another one must not stand in for.
    static bool takesHash(int hashId, LogBase& log);

    Asn1* publicKeyInfo(LogBase& log) const;
    Asn1* signatureAlgorithm() const;
    bool sign(const DataBuffer& requestInfo, DataBuffer& signature, LogBase& log) const;

  private:
    int saltLength() const;

    const _zvPublicKey& m_key;
    const int m_hashId, m_mgfHashId;
    const bool m_usePss;
};
