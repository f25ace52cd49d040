#include "jose/SigningInput.h"

#include "core/log/FailWith.h"
#include "crypto/ConstantTime.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/hash/HmacState.h"
#include "crypto/random/_zvPrngR250.h"
#include "pki/keys/MethodCall.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/ec/_zvEccKey.h"
#include "publickey/rsa/Rsa2.h"
#include "publickey/rsa/RsaExponent.h"

namespace jose {

template <class State>
static void compute(State&& state, const SigningInput& input, unsigned char* out) {
    state.add(input.header.data(), input.header.size());
    state.add(".", 1);
    state.add(input.payload.data(), input.payload.size());
    state.finish(out);
}

static void computeMac(const SigningInput& input, const DataBuffer& key, int hashId, unsigned char* out) {
    compute(HmacState(_zvHash::algorithmOfPieces(hashId), key.getData2(), key.getSize()), input, out);
}

static int paddingOf(Scheme scheme) { return scheme == Scheme::kRsaPss ? Rsa2::kPss : Rsa2::kPkcs15; }

bool SigningInput::mac(const DataBuffer& key, int hashId, DataBuffer& out) const {
    Digest mac;
    computeMac(*this, key, hashId, mac);
    return out.append(mac.bytes, _zvHash::hashLen(hashId));
}

bool SigningInput::hasMac(const DataBuffer& key, int hashId, const DataBuffer& mac) const {
    if (key.empty() || mac.getSize() != _zvHash::hashLen(hashId)) return false;
    Digest expected;
    computeMac(*this, key, hashId, expected);
    return equalInConstantTime(expected.bytes, mac.getData2(), mac.getSize());
}

bool keyFitsScheme(const _zvPublicKey& key, Scheme scheme, LogBase& log) {
    if (key.isRsa()) return scheme != Scheme::kEcdsa || failWith(log, "RSA key provided, but alg indicates ECC.");
    return scheme == Scheme::kEcdsa || failWith(log, "ECC key provided, but alg indicates RSA.");
}

bool SigningInput::sign(const _zvPublicKey& key, Scheme scheme, int hashId, DataBuffer& out, LogBase& log) const {
    Digest digest;
    compute(HashState(_zvHash::algorithmOfPieces(hashId)), *this, digest);
    const unsigned int n = _zvHash::hashLen(hashId);
    if (scheme == Scheme::kEcdsa) {
        _zvPrngR250 random;
        return key.getEccKey_careful()->eccSignHash(digest, n, random, false, out, log) ||
               failWith(log, "ECC signature failed.");
    }
    return Rsa2::padAndSignHash(digest, n, paddingOf(scheme), hashId, -1, *key.getRsaKey_careful(),
                                RsaExponent::kPrivate, out, log) ||
           failWith(log, "RSA signature failed.");
}

Verdict SigningInput::verify(const _zvPublicKey& key, Scheme scheme, int hashId, const DataBuffer& signature,
                             LogBase& log) const {
    if (!keyFitsScheme(key, scheme, log)) return kCannotTell;
    Digest digest;
    compute(HashState(_zvHash::algorithmOfPieces(hashId)), *this, digest);
    const unsigned int n = _zvHash::hashLen(hashId);
    const unsigned char* sig = signature.getData2();
    bool valid = false;
    const bool ran =
        key.isRsa() ? Rsa2::verifyHash(sig, signature.getSize(), digest, n, hashId, paddingOf(scheme), hashId, valid,
                                       *key.getRsaKey_careful(), RsaExponent::kPublic, log)
                    : key.getEccKey_careful()->eccVerifyHash(sig, signature.getSize(), false, digest, n, valid, log, 0);
    if (!ran) {
        log.LogError(key.isRsa() ? "RSA signature verification failed." : "ECC signature verification failed.");
        return kCannotTell;
    }
    if (valid) return kValid;
    log.LogError(key.isRsa() ? "RSA signature does not match." : "ECC signature does not match.");
    return kInvalid;
}

}  // namespace jose
