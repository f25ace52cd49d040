#include "jose/SigningInput.h"

#include "core/base/MethodCall.h"
#include "core/log/FailWith.h"
#include "core/log/LogNull.h"
#include "crypto/ConstantTime.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/hash/HmacState.h"
#include "crypto/random/_zvPrngR250.h"
#include "jose/JoseText.h"
#include "json/ClsJsonObject.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/ec/_zvEccKey.h"
#include "publickey/rsa/Rsa2.h"
#include "publickey/rsa/RsaExponent.h"

namespace jose {

const SignatureAlgorithm* SignatureAlgorithm::find(const StringBuffer& alg, LogBase& log) {
    static constexpr SignatureAlgorithm kAll[] = {{"hs256", Scheme::kHmac, _zvHash::idSha256, nullptr},
                                                  {"hs384", Scheme::kHmac, _zvHash::idSha384, nullptr},
                                                  {"hs512", Scheme::kHmac, _zvHash::idSha512, nullptr},
                                                  {"rs256", Scheme::kRsa, _zvHash::idSha256, nullptr},
                                                  {"rs384", Scheme::kRsa, _zvHash::idSha384, nullptr},
                                                  {"rs512", Scheme::kRsa, _zvHash::idSha512, nullptr},
                                                  {"ps256", Scheme::kRsaPss, _zvHash::idSha256, nullptr},
                                                  {"ps384", Scheme::kRsaPss, _zvHash::idSha384, nullptr},
                                                  {"ps512", Scheme::kRsaPss, _zvHash::idSha512, nullptr},
                                                  {"es256", Scheme::kEcdsa, _zvHash::idSha256, "P-256"},
                                                  {"es256k", Scheme::kEcdsa, _zvHash::idSha256, "secp256k1"},
                                                  {"es384", Scheme::kEcdsa, _zvHash::idSha384, "P-384"},
                                                  {"es512", Scheme::kEcdsa, _zvHash::idSha512, "P-521"}};
    for (const SignatureAlgorithm& algorithm : kAll) {
        if (alg.equals(algorithm.name)) return &algorithm;
    }
    StringBuffer sentence("\"");
    sentence.append2(alg.getString(),
                     "\" is no alg that can be used here. Taken are HS256, RS256, PS256, ES256, the same "
                     "with 384 and 512, and ES256K.");
    log.LogError(sentence.getString());
    return nullptr;
}

bool SignatureAlgorithm::correctName(ClsJsonObject& header) {
    StringBuffer given;
    if (!readParam(&header, "alg", given)) return false;
    StringBuffer name(given);
    name.trim2();
    name.toLowerCase();
    LogNull quiet;
    if (find(name, quiet))
        name.toUpperCase();
    else if (!name.equals("none"))
        return false;
    return !name.equals(given.getString()) && header.updateString("alg", name.getString(), quiet);
}

bool SignatureAlgorithm::hasCurveOf(const _zvPublicKey& key, LogBase& log) const {
    if (!curve || !key.isEcc()) return true;
    StringBuffer name;
    key.getEccKey_careful()->getJwkCurveName(name, log);
    if (name.equalsIgnoreCase(curve)) return true;
    log.LogError("ECC private key's curve does not match the requested curve.");
    log.LogDataSb("eccCurve", name);
    return false;
}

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
                    : key.getEccKey_careful()->eccVerifyHash(sig, signature.getSize(), true, digest, n, valid, log, 0);
    if (ran && valid) return kValid;
    log.LogError(key.isRsa() ? "RSA signature does not match." : "ECC signature does not match.");
    log.LogData("cause", "The signature doesn't fit: what was signed has been changed, or another key has signed it.");
    return kInvalid;
}

}  // namespace jose
