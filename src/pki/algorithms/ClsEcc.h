#pragma once

#include "core/base/ClsBase.h"

class ClsBinData;
class ClsPrivateKey;
class ClsPrng;
class ClsPublicKey;

// Keys, ECDSA signatures and ECDH secrets on the named curves. It keeps nothing: each call copies the keys that it is
// given, one at a time under that key's lock. Hashes, signatures and secrets are text in the encoding.
class ClsEcc : public ClsBase {
  public:
    static ClsEcc* createNewCls();

    // New objects for the caller; null after a failure.
    ClsPrivateKey* GenEccKey(const XString& curve, ClsPrng& prng);
    ClsPrivateKey* GenEccKey2(const XString& curve, const XString& privateValue, const XString& encoding);

    // Signatures are written in DER, and read in DER or as r ‖ s.
    bool SignHashENC(const XString& hash, const XString& encoding, ClsPrivateKey& key, ClsPrng& prng, XString& out);
    bool SignBd(const ClsBinData& data, const XString& hashName, const XString& encoding, ClsPrivateKey& key,
                ClsPrng& prng, XString& out);
    // 1 for a valid signature, 0 for a wrong one, -1 when that can't be told.
    int VerifyHashENC(const XString& hash, const XString& signature, const XString& encoding, ClsPublicKey& key);
    int VerifyBd(const ClsBinData& data, const XString& hashName, const XString& signature, const XString& encoding,
                 ClsPublicKey& key);

    bool SharedSecretENC(ClsPrivateKey& privateKey, ClsPublicKey& publicKey, const XString& encoding, XString& out);

  private:
    bool signHash(const DataBuffer& hash, const XString& encoding, ClsPrivateKey& key, ClsPrng& prng,
                  StringBuffer& out);
    int verifyHash(const DataBuffer& hash, const XString& signature, const XString& encoding, ClsPublicKey& key);
    int endVerifying(int result);
    void decode(const XString& text, const XString& encoding, DataBuffer& out);
    bool encodeResult(const DataBuffer& bytes, const XString& encoding, StringBuffer& out);
    bool fail(const char* message);
};
