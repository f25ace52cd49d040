#pragma once

#include "core/base/ZelvaneObject.h"
#include "publickey/ec/_zvEccCurve.h"
#include "publickey/ec/_zvEccPoint.h"

class DataBuffer;
class StringBuffer;
class _zvPrng;

// A public or a private key on one of the named curves, for ECDSA signatures and ECDH secrets. A private key always has
// its public point, computed when it is loaded. A load that fails leaves the key empty.
class _zvEccKey : public ZelvaneObject {
  public:
    _zvEccKey() { clearEccKey(); }
    ~_zvEccKey() override { clearEccKey(); }
    static _zvEccKey* createNewObject();  // null when memory is short

    void clearEccKey();
    void copyFromEccKey(const _zvEccKey& other);
    bool isEmpty() const { return !m_curve.isLoaded(); }
    bool isPrivate() const { return m_isPrivate; }

    // ---- Making and loading ----
    bool generateNewKey(const StringBuffer& curve, _zvPrng& prng, LogBase& log);
    // From the private value, as text in the named encoding.
    bool generateNewKey2(const StringBuffer& curve, const char* kText, const char* encoding, LogBase& log);
    // The private value big-endian, of any length.
    bool loadPrivateValue(const EcCurve& curve, const unsigned char* k, unsigned int n, LogBase& log);
    bool loadPublicPoint(const EcCurve& curve, const unsigned char* point, unsigned int n, LogBase& log);
    // 04 ‖ X ‖ Y, whose size tells P-256, P-384 or P-521.
    bool loadEccPublicRaw(const DataBuffer& point, LogBase& log);
    bool loadSshPubKey(const char* curve, const DataBuffer& point, LogBase& log);

    // ---- Reading ----
    unsigned int get_ModulusBitLen() const;                      // 521 for P-521
    unsigned int getCurveByteSize() const;                       // 66 for P-521
    const char* getCurveName() const { return m_curve.name(); }  // "secp256r1"; empty without a key
    void getCurveOid(StringBuffer& out) const;
    void getJwkCurveName(StringBuffer& out,
                         LogBase& log) const;  // "P-256", "P-384", "P-521", else the curve's own name
    bool exportEccPoint(DataBuffer& out, LogBase& log) const;
    bool exportPrivateValue(DataBuffer& out, LogBase& log) const;  // appends it at the curve's full size
    // SEQUENCE { 1, private value, [0] { curve }, [1] { public point } } (RFC 5915). In PKCS #8 the curve stands
    // outside.
    bool toEccPkcs1PrivateKeyDer(DataBuffer& out, LogBase& log, bool withCurve = true) const;
    bool toEccPublicKeyXmlDSig(StringBuffer& out, LogBase& log) const;

    // ---- Using ----
    // Appends the x of this private key times the peer's point, at the curve's full size.
    bool sharedSecret(const _zvEccKey& peer, DataBuffer& out, LogBase& log) const;

    // Appends the signature: DER, or r ‖ s, each at the curve's full size.
    bool eccSignHash(const unsigned char* hash, unsigned int n, _zvPrng& prng, bool der, DataBuffer& sig,
                     LogBase& log) const;
    // Takes DER as well as r ‖ s, which is told by the shape unless rawForm insists. False when the check can't be
    // made; a wrong signature is true with valid false.
    bool eccVerifyHash(const unsigned char* sig, unsigned int n, bool rawForm, const unsigned char* hash,
                       unsigned int hashLength, bool& valid, LogBase& log, int reserved) const;
    // Appends r ‖ s of a token as DER.
    static bool eccWrapSigAsn_forTls(const DataBuffer& rawRs, unsigned int ignored, DataBuffer& der, LogBase& log);

  private:
    _zvEccCurve m_curve;
    _zvEccPoint m_pubkey;
    bool m_isPrivate;
    EcNumber m_k;  // the private value
};
