/*
 * Turns an "alg" name into a table row, and signs or verifies a token's encoded header and payload
 * by that row. SignatureAlgorithm::find gives the row; sign and verify pass it through fits, hash
 * the input and hand the digest to the RSA or EC code. HMAC has its own path, mac and hasMac,
 * which take raw key bytes and a hash id instead of a row. Both paths feed their bytes through
 * compute, so that making and checking a signature can't differ in what they cover.
 */
#include "jose/SigningInput.h"

#include "core/base/MethodCall.h"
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

// The comparison is exact and the table is in lower case, so a caller must lower the name first:
// "RS256" isn't found, "rs256" is. The rows are static, so the pointer stays good and nobody frees
// it.
const SignatureAlgorithm* SignatureAlgorithm::find(const StringBuffer& alg, int user) {
    constexpr int kBoth = kJws | kJwt;
    // A null curve on an EC row means that fits doesn't check the curve, as for the bp rows. Only
    // a row's users find it: "ps256" asked for with kJwt gives null.
    static constexpr SignatureAlgorithm kAll[] = {{"hs256", Scheme::kHmac, _zvHash::idSha256, nullptr, kBoth},
                                                  {"hs384", Scheme::kHmac, _zvHash::idSha384, nullptr, kBoth},
                                                  {"hs512", Scheme::kHmac, _zvHash::idSha512, nullptr, kBoth},
                                                  {"rs256", Scheme::kRsa, _zvHash::idSha256, nullptr, kBoth},
                                                  {"rs384", Scheme::kRsa, _zvHash::idSha384, nullptr, kBoth},
                                                  {"rs512", Scheme::kRsa, _zvHash::idSha512, nullptr, kBoth},
                                                  {"ps256", Scheme::kRsaPss, _zvHash::idSha256, nullptr, kJws},
                                                  {"ps384", Scheme::kRsaPss, _zvHash::idSha384, nullptr, kJws},
                                                  {"ps512", Scheme::kRsaPss, _zvHash::idSha512, nullptr, kJws},
                                                  {"es256", Scheme::kEcdsa, _zvHash::idSha256, "P-256", kBoth},
                                                  {"es256k", Scheme::kEcdsa, _zvHash::idSha256, "secp256k1", kJws},
                                                  {"es384", Scheme::kEcdsa, _zvHash::idSha384, "P-384", kBoth},
                                                  {"es512", Scheme::kEcdsa, _zvHash::idSha512, "P-521", kBoth},
                                                  {"bp256r1", Scheme::kEcdsa, _zvHash::idSha256, nullptr, kJwt},
                                                  {"bp384r1", Scheme::kEcdsa, _zvHash::idSha384, nullptr, kJwt},
                                                  {"bp512r1", Scheme::kEcdsa, _zvHash::idSha512, nullptr, kJwt}};
    for (const SignatureAlgorithm& algorithm : kAll) {
        // The user is a bit mask, so kJws | kJwt finds a row that either of them takes.
        if ((algorithm.users & user) && alg.equals(algorithm.name)) return &algorithm;
    }
    return nullptr;
}

bool SignatureAlgorithm::correctName(ClsJsonObject& header) {
    StringBuffer given;
    if (!readParam(&header, "alg", given)) return false;
    // The trimmed, lowered copy is for the lookup; the given text is kept to tell at the end
    // whether anything changed.
    StringBuffer name(given);
    name.trim2();
    name.toLowerCase();
    LogNull quiet;
    if (find(name, kJws | kJwt))
        name.toUpperCase();
    else if (!name.equals("none"))
        return false;
    // " rs256" becomes "RS256", which differs, so the header is updated and the result is true.
    // "RS256" comes out as it went in and gives false, so false doesn't mean that the name is
    // unknown. "None" becomes "none", which stays in lower case.
    return !name.equals(given.getString()) && header.updateString("alg", name.getString(), quiet);
}

bool SignatureAlgorithm::fits(const _zvPublicKey& key, LogBase& log) const {
    if (key.isRsa()) return scheme != Scheme::kEcdsa || failWith(log, "RSA key provided, but alg indicates ECC.");
    if (scheme != Scheme::kEcdsa) return failWith(log, "ECC key provided, but alg indicates RSA.");
    // Rows without a curve leave the choice of the curve to the key.
    if (!curve || !key.isEcc()) return true;
    StringBuffer name;
    key.getEccKey_careful()->getJwkCurveName(name, log);
    if (name.equalsIgnoreCase(curve)) return true;
    log.LogDataSb("eccCurve", name);
    return failWith(log, "The key is on another curve than the algorithm's.");
}

// Feeds the pieces one after another, which hashes the same bytes as the joined text without
// building it. The forwarding reference lets callers pass a temporary state. The buffer at out
// must hold a whole digest of the state's hash.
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

// Whatever isn't PSS gives PKCS #1 v1.5. For ECDSA the result has no meaning, and verify doesn't
// use it with an EC key.
static int paddingOf(Scheme scheme) { return scheme == Scheme::kRsaPss ? Rsa2::kPss : Rsa2::kPkcs15; }

bool SigningInput::mac(const DataBuffer& key, int hashId, DataBuffer& out) const {
    Digest mac;
    computeMac(*this, key, hashId, mac);
    // The hash's own length is appended, not the whole buffer: 32 bytes for SHA-256.
    return out.append(mac.bytes, _zvHash::hashLen(hashId));
}

bool SigningInput::hasMac(const DataBuffer& key, int hashId, const DataBuffer& mac) const {
    // The comparison below gets one length for both sides, so the sizes must agree before it: a
    // 16-byte MAC is refused for SHA-256, which needs 32. A MAC under an empty key would prove
    // nothing, since everyone can compute it.
    if (key.empty() || mac.getSize() != _zvHash::hashLen(hashId)) return false;
    Digest expected;
    computeMac(*this, key, hashId, expected);
    // The time taken must not tell how many leading bytes were right, which an ordinary comparison
    // would give away.
    return equalInConstantTime(expected.bytes, mac.getData2(), mac.getSize());
}

bool SigningInput::sign(const _zvPublicKey& key, const SignatureAlgorithm& algorithm, DataBuffer& out,
                        LogBase& log) const {
    // Checked before anything is hashed, because the branches below go by the key's type and rely
    // on its agreeing with the scheme.
    if (!algorithm.fits(key, log)) return false;
    const int hashId = algorithm.hashId;
    Digest digest;
    compute(HashState(_zvHash::algorithmOfPieces(hashId)), *this, digest);
    const unsigned int n = _zvHash::hashLen(hashId);
    if (key.isEcc()) {
        _zvPrngR250 random;
        return key.getEccKey_careful()->eccSignHash(digest, n, random, false, out, log) ||
               failWith(log, "ECC signature failed.");
    }
    return Rsa2::padAndSignHash(digest, n, paddingOf(algorithm.scheme), hashId, -1, *key.getRsaKey_careful(),
                                RsaExponent::kPrivate, out, log) ||
           failWith(log, "RSA signature failed.");
}

// Gives kCannotTell just when the key doesn't fit the algorithm. A signature that the RSA or EC
// code can't process counts as kInvalid, like one that doesn't match; the log tells the two apart.
Verdict SigningInput::verify(const _zvPublicKey& key, const SignatureAlgorithm& algorithm, const DataBuffer& signature,
                             LogBase& log) const {
    if (!algorithm.fits(key, log)) return kCannotTell;
    const int hashId = algorithm.hashId, padding = paddingOf(algorithm.scheme);
    Digest digest;
    compute(HashState(_zvHash::algorithmOfPieces(hashId)), *this, digest);
    const unsigned int n = _zvHash::hashLen(hashId);
    const unsigned char* sig = signature.getData2();
    bool valid = false;
    const bool ran =
        key.isRsa() ? Rsa2::verifyHash(sig, signature.getSize(), digest, n, hashId, padding, hashId, valid,
                                       *key.getRsaKey_careful(), RsaExponent::kPublic, log)
                    : key.getEccKey_careful()->eccVerifyHash(sig, signature.getSize(), false, digest, n, valid, log, 0);
    // Both are needed: ran says that the check was carried out, valid says what it found.
    if (ran && valid) return kValid;
    if (ran)
        log.LogError(key.isRsa() ? "RSA signature does not match." : "ECC signature does not match.");
    else
        log.LogError(key.isRsa() ? "RSA signature verification failed." : "ECC signature verification failed.");
    return kInvalid;
}

}  // namespace jose
