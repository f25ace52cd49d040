#pragma once

#include "core/base/NonRefCountedObj.h"

class Asn1;
class DataBuffer;
class JwkMembers;
class LogBase;
class SafeBagAttributes;
class StringBuffer;
class TreeNode;
class XString;
class _zvEccKey;
class _zvEd25519Key;
class dsa_key;
class rsa_key;

// One key of any algorithm, public or private, or none; a private key always has its public part. It reads and writes
// the forms that keys are stored in.
//
// - Every load empties the container first, so a load that fails leaves it empty.
// - DER, XML and JWK writers replace `out`, PEM writers append to it. Private forms go into buffers that are marked
//   secure.
// - Nothing is computed on first use: threads may share a key that nobody changes.
class _zvPublicKey : public NonRefCountedObj {
  public:
    enum KeyType { kNone = 0, kRsa = 1, kDsa = 2, kEcc = 3, kEd25519 = 5 };

    _zvPublicKey() = default;
    ~_zvPublicKey() override { clearPublicKey(); }
    static _zvPublicKey* createNewObject();  // null when memory is short

    void clearPublicKey();
    bool initNewKey(int type);                       // an empty key of that type, to be filled in
    bool copyFromPubKey(const _zvPublicKey& other);  // with its attributes
    bool copyPrivateKey(const _zvPublicKey& other,
                        LogBase& log);  // without them; false, and nothing done, for a public one

    // ---- What it holds ----
    bool isEmpty() const { return getKeyType() == kNone; }
    bool isPrivateKey() const;
    bool isForPssOnly() const;  // an RSA key that makes no other signatures
    bool isRsa() const { return m_rsa != nullptr; }
    bool isDsa() const { return m_dsa != nullptr; }
    bool isEcc() const { return m_ecc != nullptr; }
    bool isEd25519() const { return m_ed25519 != nullptr; }
    int getKeyType() const;
    const char* keyTypeStr() const;  // "rsa", "dsa", "ecc", "ed25519" or "empty"
    void logKeyType(LogBase& log) const;
    unsigned int getBitLength() const;  // 521 for P-521, 256 for Ed25519, 0 for none
    // The key itself, or null when it is of another type. It stays the container's.
    rsa_key* getRsaKey_careful() const { return m_rsa; }
    dsa_key* getDsaKey_careful() const { return m_dsa; }
    _zvEccKey* getEccKey_careful() const { return m_ecc; }
    _zvEd25519Key* getEd25519Key_careful() const { return m_ed25519; }
    bool toEccKey(_zvEccKey& out) const;  // copies; false for another type
    bool toEd25519Key(_zvEd25519Key& out) const;
    // Short texts that are the same for a private key and for the certificate of its public one.
    bool getZelvaneKeyId64(StringBuffer& out, LogBase& log) const;
    bool calc_fingerprint(StringBuffer& out, LogBase& log) const;  // "ssh-rsa 2048 " and the MD5 of the SSH blob

    // ---- Attributes: they go with the key, so set them after loading it ----
    const SafeBagAttributes& getBagAttrs() const;  // those of its bag in a PKCS #12 file
    SafeBagAttributes* editBagAttrs();             // null when memory is short
    bool setBagAttrs(const SafeBagAttributes& attributes);
    // The lines under "Key Attributes" before a PEM block, of which the key usage is kept. Null is nothing to read.
    bool setKeyAttributes(const char* text, LogBase& log);
    bool exportPemKeyAttributes(StringBuffer& out) const;  // appends, if there are any
    void clearAttributes();

    // ---- Loading ----
    // Any DER form of a key: PKCS #1, PKCS #8, SEC 1, SubjectPublicKeyInfo and those of DSA. Bare bytes aren't taken.
    bool loadAnyDer(const DataBuffer& der, LogBase& log);
    bool loadAnyAsn(const Asn1& root, LogBase& log);
    bool loadAnyXml(const StringBuffer& xml, LogBase& log);
    bool loadAnyJwk(const StringBuffer& json, LogBase& log);
    // 04 ‖ X ‖ Y of P-256, P-384 or P-521.
    bool loadEccPublicRaw(const DataBuffer& point, LogBase& log);
    // The private value of a curve as bare big-endian bytes.
    bool loadEccPrivateRaw(const char* curve, const DataBuffer& k, LogBase& log);
    // The public half is kept as it is given.
    bool loadEd25519(const unsigned char* public32, const unsigned char* seed32);
    bool loadEd25519Public(const unsigned char* public32);

    // ---- Loading with a password, which keys that aren't encrypted don't need ----
    bool loadDerPw(const DataBuffer& der, const XString& password, LogBase& log);  // also encrypted PKCS #8
    // The same, but any 32 bytes are a private value of P-256, or of secp256k1 under the password "bitcoin" or
    // "secp256k1"; 48 or 66 bytes that aren't DER are one of P-384 or P-521.
    bool loadAnyDerPw(const DataBuffer& bytes, const XString& password, LogBase& log);
    bool loadOpenSshKeyV1(const DataBuffer& bytes, const XString& password, LogBase& log);

    // ---- Loading what comes: PEM, XML, JWK, the forms of OpenSSH and PuTTY, DER, and DER in base64 ----
    // wantPrivate picks the first private key of a PEM text; otherwise it is the first public one, if there is one. It
    // promises nothing about the key that was loaded. With a password, DER is read by loadAnyDerPw.
    bool loadPem(bool wantPrivate, const XString& text, LogBase& log);
    bool loadPem2(bool wantPrivate, const XString& password, const XString& text, LogBase& log);
    bool loadAnyString(bool wantPrivate, const XString& text, LogBase& log);  // also a bare point in base64
    bool loadAnyStringPw(bool wantPrivate, const XString& text, const XString& password, LogBase& log);
    bool loadAnyFormat(bool wantPrivate, const DataBuffer& bytes, LogBase& log);
    bool loadAnyOptionalPw(bool wantPrivate, const DataBuffer& bytes, const XString* password, LogBase& log);

    // ---- Writing ----
    // pkcs1: RSAPublicKey for RSA. Otherwise, and for all other keys, SubjectPublicKeyInfo. EC keys name their curve
    // only: others refuse those that spell it out.
    bool toPubKeyDer(bool pkcs1, DataBuffer& out, LogBase& log) const;
    // traditional: PKCS #1, SEC 1 and the form of DSA; otherwise PKCS #8, which Ed25519 always has.
    bool toPrivKeyDer(bool traditional, DataBuffer& out, LogBase& log) const;
    bool toDer(bool traditional, DataBuffer& out, LogBase& log) const;  // the private form, if there is one
    bool toPublicKeyPem(bool pkcs1, StringBuffer& out, LogBase& log) const;
    bool toPrivateKeyPem(bool traditional, StringBuffer& out, LogBase& log) const;
    bool toPem(bool traditional, StringBuffer& out, LogBase& log) const;
    // Encrypted PKCS #8, with a cipher of _zvCrypt. The traditional form is for RSA and DSA, and always in triple DES.
    bool toPrivateKeyEncryptedPem(bool traditional, const XString& password, int cipherId, int keyBits,
                                  StringBuffer& out, LogBase& log) const;
    // On a line of its own: CR LF first, when `out` doesn't end with it. `headers` stand before the base64.
    static bool derToPem(const char* label, const DataBuffer& der, StringBuffer& out, const char* headers = nullptr);
    bool toPubKeyXml(StringBuffer& out, LogBase& log) const;
    bool toPrivKeyXml(StringBuffer& out, LogBase& log) const;
    bool toXml(StringBuffer& out, LogBase& log) const;
    // thumbprint: the required members only, in the order that RFC 7638 hashes.
    bool toPubKeyJwk(bool thumbprint, StringBuffer& out, LogBase& log) const;
    bool toPrivKeyJwk(StringBuffer& out, LogBase& log) const;
    bool getJwkThumbprint(const char* hashName, StringBuffer& out, LogBase& log) const;  // in base64url
    // EC and Ed25519 only.
    bool toRawHex(StringBuffer& privateHex, StringBuffer& publicHex, LogBase& log) const;
    // As SSH sends public keys; appends.
    bool toSshPublicBlob(DataBuffer& out, LogBase& log) const;

    // ---- TLS ----
    // The digest in a signature's payload, if that is exactly what a signer of a known hash writes. Appends.
    static bool unpackCertVerifyAsn(const DataBuffer& digestInfo, DataBuffer& digest, LogBase& log);
    // False when the check can't be made; a wrong signature is true with valid false.
    bool verifyTls13Signature(int padding, int hashId, const DataBuffer& content, const DataBuffer& sig, bool& valid,
                              LogBase& log) const;

  private:
    static constexpr int kNoKeyUsage = -1;

    bool copyAttributes(const _zvPublicKey& other);
    bool readAnyForm(const Asn1& root, LogBase& log);
    bool readPublicKeyInfo(const Asn1& sequence, LogBase& log);
    bool readPkcs8(const Asn1& sequence, LogBase& log);
    bool readRsaPublic(const Asn1& sequence);
    bool readRsaPrivate(const Asn1& sequence, LogBase& log);
    bool readEccPrivate(const Asn1& sequence, const Asn1* outerParams, LogBase& log);
    bool readDsaParams(const Asn1* params);
    bool readXml(const TreeNode& root, LogBase& log);
    bool readOkp(const JwkMembers& members, LogBase& log);
    bool writeJwk(bool thumbprint, bool withPrivate, StringBuffer& out, LogBase& log) const;
    bool isPublicOrLog(LogBase& log) const;   // "No public key." when it is empty
    bool isPrivateOrLog(LogBase& log) const;  // "No private key." when there is none

    rsa_key* m_rsa = nullptr;  // at most one of them is there
    dsa_key* m_dsa = nullptr;
    _zvEccKey* m_ecc = nullptr;
    _zvEd25519Key* m_ed25519 = nullptr;
    SafeBagAttributes* m_bagAttrs = nullptr;  // owned; most keys have none
    int m_keyUsage = kNoKeyUsage;
};
