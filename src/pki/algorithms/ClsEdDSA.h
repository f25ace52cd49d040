#pragma once

#include "core/base/ClsBase.h"

class ClsBinData;
class ClsPrivateKey;
class ClsPrng;
class ClsPublicKey;

// Ed25519 keys and signatures, and X25519 secrets. It keeps nothing: each call copies the keys that it is given, one at
// a time under that key's lock. Signatures and secrets are text in the encoding.
class ClsEdDSA : public ClsBase {
  public:
    static ClsEdDSA* createNewCls();

    bool GenEd25519Key(ClsPrng& prng, ClsPrivateKey& out);  // `out` is empty after a failure
    bool SignBdENC(const ClsBinData& data, const XString& encoding, ClsPrivateKey& key, XString& out);
    bool VerifyBdENC(const ClsBinData& data, const XString& signature, const XString& encoding, ClsPublicKey& key);
    // The bytes of the keys are taken as they are, so two parties agree only when their pairs were made for X25519.
    bool SharedSecretENC(ClsPrivateKey& privateKey, ClsPublicKey& publicKey, const XString& encoding, XString& out);

  private:
    bool fail(const char* message);
};
