#pragma once

#include "core/buffers/DataBuffer.h"
#include "core/strings/StringBuffer.h"
#include "crypto/hash/_zvHash.h"

class Asn1;
class LogBase;
class _zvCrypt;
class _zvSymSettings;

// An algorithm with its parameters, as CMS and the PKCS containers name it: a content cipher with its IV, RSA with its
// padding, a digest, or encryption under a password. Nodes that it generates are the caller's; null means failure.
class AlgorithmIdentifier : public ZelvaneObject {
  public:
    static constexpr char kRsaOid[] = "1.2.840.113549.1.1.1";
    static constexpr char kRsaOaepOid[] = "1.2.840.113549.1.1.7";
    static constexpr char kRsaPssOid[] = "1.2.840.113549.1.1.10";
    static constexpr char kAes256GcmOid[] = "2.16.840.1.101.3.4.1.46";
    static constexpr char kRc4Oid[] = "1.2.840.113549.3.4";

    static AlgorithmIdentifier* createNewObject();
    int heapUsage() override;

    // ---- Choosing ----
    // A content cipher by its id of _zvCrypt (AES, DES, RC2, RC4), with a fresh IV. m_keyBits is then the nearest
    // length that an identifier can name, and the one to encrypt with.
    bool fillAlgorithmIdentifier(int cipher, int keyBits, LogBase& log);
    bool setPbeAlgorithm(const char* oid, const unsigned char* salt, int saltLen, int iterations);
    // Cipher and PRF go by names such as "aes128-cbc" and "hmacWithSha1", or by OID. AES-256 and SHA-256 unless they
    // say otherwise. The IV is cut to the cipher's block.
    bool setPbes2Algorithm(const StringBuffer& cipher, const StringBuffer& prf, const DataBuffer& iv,
                           const DataBuffer& salt, int iterations);
    // By the ids of _zvHash. False, and the OID empty, for a hash that has none in CMS.
    bool setHashAlgorithm(int hashId) { return getHashAlgorithmOid(hashId, m_oid); }
    static bool getHashAlgorithmOid(int hashId, StringBuffer& out);
    const char* hmacOidToHashAlgName() const;  // of the PRF: "sha256"; the OID itself when it is unknown

    // ---- Reading ----
    // Any OID is taken; parameters are read for those that we know. Of PBES2 only the iteration count: Pkcs8 decrypts
    // it. Counts too large for an int become the largest one.
    bool loadAlgIdDer(const unsigned char* der, unsigned int length, LogBase& log);
    bool loadAlgIdAsn(const Asn1& sequence, LogBase& log);

    // ---- Writing ----
    // These two set an empty OID to that of SHA-1. The second has a context-specific tag in place of the SEQUENCE.
    Asn1* generateDigestAsn(bool withNull);
    Asn1* generateDigestAsnCtx(unsigned int tag, bool withNull);
    static Asn1* generateRsaPssAsn(const char* hashOid, const char* maskHashOid, int saltLength);
    // Key transport, content ciphers but for GCM, and encryption under a password.
    Asn1* generateEncryptAsn(LogBase& log);

    // ---- Using ----
    // The content cipher, which the caller deletes, and all its settings but the key. GCM is set to take any tag.
    // recordJson adds an entry to "pkcs7.decrypt" of the last-JSON data.
    _zvCrypt* getByAlgorithmIdentifier(_zvSymSettings& settings, bool recordJson, LogBase& log) const;
    void logAlgorithm(LogBase& log) const;

    StringBuffer m_oid;
    DataBuffer m_salt;
    int m_iterations = 0;
    DataBuffer m_gcmNonce;
    int m_gcmIcvLength = 12;
    StringBuffer m_pbes2CipherOid;
    StringBuffer m_pbes2PrfOid;
    DataBuffer m_iv;
    int m_keyBits = 0;
    int m_paddingHashId = _zvHash::idSha1;  // of OAEP or PSS
    int m_mgfHashId = _zvHash::idSha1;      // of its mask
    DataBuffer m_oaepLabel;
    bool m_paramsAreNull = false;  // as read

  private:
    bool loadParameters(const Asn1* params, LogBase& log);
    void loadRsaPadding(const Asn1* params, LogBase& log);
    bool loadRc2(const Asn1* params, LogBase& log);
    void loadGcm(const Asn1* params, LogBase& log);
    Asn1* withDigestParts(Asn1* node, bool withNull);
    Asn1* generatePbes2Parameters(LogBase& log) const;
    Asn1* generateRc2Parameters();
};
