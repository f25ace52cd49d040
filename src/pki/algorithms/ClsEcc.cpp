/*
 * Makes elliptic-curve keys, signs and verifies hashes, and computes shared secrets. No key is
 * kept in the object: an operation on existing keys fetches them into local _zvPublicKey objects
 * and checks that they are present and ECC before using them. Both signing calls end in signHash
 * and both verifying calls in verifyHash, so the two of a pair differ in whether the hash is given
 * encoded or computed from data. Verifying returns 1 for valid, 0 for invalid and -1 when no
 * answer could be reached.
 */
#include "pki/algorithms/ClsEcc.h"

#include <new>

#include "core/base/MethodCall.h"
#include "core/codings/_clsEncode.h"
#include "crypto/CryptDefs.h"
#include "crypto/hash/_zvHash.h"
#include "objects/ClsBinData.h"
#include "pki/keys/ClsPrivateKey.h"
#include "pki/keys/ClsPrng.h"
#include "pki/keys/ClsPublicKey.h"
#include "publickey/ec/_zvEccKey.h"

static constexpr char kNoPrivateKey[] = "No private key has been loaded.",
                      kNoPublicKey[] = "No public key has been loaded.",
                      kNoHash[] = "The hash is empty, or isn't in this encoding.";

ClsEcc* ClsEcc::createNewCls() { return new (std::nothrow) ClsEcc; }

bool ClsEcc::fail(const char* message) { return failWith(m_log, message); }

bool ClsEcc::encodeResult(const DataBuffer& bytes, const XString& encoding, StringBuffer& out) {
    return bytes.encodeDB(encoding.getUtf8(), out, m_log) || fail("Failed to encode result.");
}

// A first draw seeds the generator.
static _zvPrng* readyGenerator(ClsPrng& prng, LogBase& log) {
    constexpr int kFirstDraw = 8;
    SecretBytes unused;
    // The eight bytes are thrown away; what matters is that a draw has succeeded before the inner
    // generator is handed out.
    if (prng.genRandom(kFirstDraw, unused, log)) return prng.getPrng_careful(log);
    log.LogError("Failed to generate random bytes.");
    return nullptr;
}

// ---- Keys ----

ClsPrivateKey* ClsEcc::GenEccKey(const XString& curve, ClsPrng& prng) {
    MethodCall call(*this, "GenEccKey");
    if (m_log.m_verboseLogging) m_log.LogDataX("curveName", curve);
    _zvPrng* generator = readyGenerator(prng, m_log);
    _zvPublicKey key;
    // The order of the chain matters: without a generator, or when initNewKey fails, the pointers
    // behind it aren't dereferenced.
    const bool made = generator && key.initNewKey(_zvPublicKey::kEcc) &&
                      key.getEccKey_careful()->generateNewKey(curve.getUtf8Sb(), *generator, m_log);
    return call.ends(made ? ClsPrivateKey::createFromKey(key, m_log) : nullptr);
}

ClsPrivateKey* ClsEcc::GenEccKey2(const XString& curve, const XString& privateValue, const XString& encoding) {
    MethodCall call(*this, "GenEccKey2");
    // Curve and encoding may be logged, but the private value is kept out. No generator takes part
    // here, as the caller supplies that value.
    if (m_log.m_verboseLogging) {
        m_log.LogDataX("curveName", curve);
        m_log.LogDataX("encoding", encoding);
    }
    _zvPublicKey key;
    const bool made = key.initNewKey(_zvPublicKey::kEcc) &&
                      key.getEccKey_careful()->generateNewKey2(curve.getUtf8Sb(), secret(privateValue).getUtf8(),
                                                               encoding.getUtf8(), m_log);
    return call.ends(made ? ClsPrivateKey::createFromKey(key, m_log) : nullptr);
}

// ---- Signatures ----

// Nothing is left of a text that doesn't decode.
void ClsEcc::decode(const XString& text, const XString& encoding, DataBuffer& out) {
    if (!_clsEncode(encoding).decodeData(text, out, m_log)) out.clear();
}

// An empty hash would count as zero, for which anybody can make a signature.
bool ClsEcc::signHash(const DataBuffer& hash, const XString& encoding, ClsPrivateKey& source, ClsPrng& prng,
                      StringBuffer& out) {
    if (hash.empty()) return failWith(m_log, "Invalid encoded hash.", kNoHash);
    _zvPrng* generator = readyGenerator(prng, m_log);
    if (!generator) return false;
    _zvPublicKey key;
    // A source that can't give its key and one that holds none are reported alike.
    if (!source.toPrivateKey(key) || key.isEmpty()) return failWith(m_log, "Private key is invalid.", kNoPrivateKey);
    if (!key.isEcc()) return fail("The key is not an ECC key.");
    DataBuffer signature;
    return key.getEccKey_careful()->eccSignHash(hash.getData2(), hash.getSize(), *generator, true, signature, m_log) &&
           encodeResult(signature, encoding, out);
}

bool ClsEcc::SignHashENC(const XString& hash, const XString& encoding, ClsPrivateKey& key, ClsPrng& prng,
                         XString& out) {
    MethodCall call(*this, "SignHashENC");
    DataBuffer bytes;
    decode(hash, encoding, bytes);
    // The hash is already decoded when `out` is emptied, so both may be the same object. The one
    // encoding serves for reading the hash and for writing the signature.
    return call.ends(signHash(bytes, encoding, key, prng, emptiedText(out)));
}

bool ClsEcc::SignBd(const ClsBinData& data, const XString& hashName, const XString& encoding, ClsPrivateKey& key,
                    ClsPrng& prng, XString& out) {
    MethodCall call(*this, "SignBd");
    DataBuffer hash;
    const bool hashed =
        _zvHash::hashByName(hashName.getUtf8(), data.m_data.getData2(), data.m_data.getSize(), hash, m_log);
    // Emptied even if hashing failed, so an unknown hash name doesn't leave an old signature in
    // `out`.
    StringBuffer& text = emptiedText(out);
    return call.ends(hashed && signHash(hash, encoding, key, prng, text));
}

int ClsEcc::verifyHash(const DataBuffer& hash, const XString& signature, const XString& encoding,
                       ClsPublicKey& source) {
    // Logs the cause, if there is one, before the general message, and returns -1, so that each
    // check below can leave in one statement.
    auto cannotTell = [this](const char* message, const char* cause = nullptr) {
        if (cause) fail(cause);
        fail(message);
        return -1;
    };
    _zvPublicKey key;
    if (!source.copyTo(key, m_log) || key.isEmpty()) return cannotTell("Public key is invalid.", kNoPublicKey);
    if (!key.isEcc()) return cannotTell("The public key is not an ECC key.");
    if (hash.empty()) return cannotTell("Invalid encoded hash.", kNoHash);
    DataBuffer bytes;
    decode(signature, encoding, bytes);
    // A signature that doesn't decode comes back empty from decode and gives -1, not 0: it was
    // never compared with the hash.
    if (bytes.empty())
        return cannotTell("Invalid encoded signature.", "The signature is empty, or isn't in this encoding.");
    // False from eccVerifyHash means that the check couldn't be made and becomes -1; only when it
    // returns true does `valid` decide between 1 and 0.
    bool valid = false;
    if (!key.getEccKey_careful()->eccVerifyHash(bytes.getData2(), bytes.getSize(), false, hash.getData2(),
                                                hash.getSize(), valid, m_log, 0))
        return cannotTell("Error in verifying hash.  Perhaps the signature is not a valid ECC signature.");
    m_log.LogInfo(valid ? "Signature is valid" : "Signature is invalid");
    return valid ? 1 : 0;
}

int ClsEcc::endVerifying(int result) {
    // Only 0 needs a message here, because verifyHash has already logged the reason for a -1. Both
    // count as failure in the log.
    if (result == 0) fail("The signature is not valid for the given data and key.");
    logSuccessFailure(result == 1);
    return result;
}

int ClsEcc::VerifyHashENC(const XString& hash, const XString& signature, const XString& encoding, ClsPublicKey& key) {
    MethodCall call(*this, "VerifyHashENC");
    DataBuffer bytes;
    decode(hash, encoding, bytes);
    return endVerifying(verifyHash(bytes, signature, encoding, key));
}

int ClsEcc::VerifyBd(const ClsBinData& data, const XString& hashName, const XString& signature, const XString& encoding,
                     ClsPublicKey& key) {
    MethodCall call(*this, "VerifyBd");
    // Takes the hash algorithm as a parameter so that the same data and signature can be tried
    // under a second one.
    const auto verify = [&](int id) {
        DataBuffer hash;
        _zvHash::doHash(data.m_data.getData2(), data.m_data.getSize(), id, hash);
        return verifyHash(hash, signature, encoding, key);
    };
    int result = verify(CryptDefs::readAs(CryptDefs::hashAlg_strToInt(hashName.getUtf8())));
    // Only a 0 is tried again with SHA-1, and only for names that wasSha1 accepts; after a -1
    // another hash wouldn't mend the key or the signature. The log may thus say "Signature is
    // invalid" for the first try although the method returns 1.
    if (result == 0 && CryptDefs::wasSha1(hashName.getUtf8())) result = verify(_zvHash::idSha1);
    return endVerifying(result);
}

// ---- Shared secrets ----

bool ClsEcc::SharedSecretENC(ClsPrivateKey& privateKey, ClsPublicKey& publicKey, const XString& encoding,
                             XString& out) {
    MethodCall call(*this, "SharedSecretENC");
    // The result is a secret, so its text is handled as one. It is emptied before the keys are
    // checked, so a failure there leaves no earlier secret.
    StringBuffer& text = emptiedSecret(out);
    _zvPublicKey ours, theirs;
    if (!privateKey.toPrivateKey(ours) || ours.isEmpty())
        return call.ends(failWith(m_log, "Private key is invalid.", kNoPrivateKey));
    if (!publicKey.copyTo(theirs, m_log) || theirs.isEmpty())
        return call.ends(failWith(m_log, "Public key is invalid.", kNoPublicKey));
    // Both must pass before the two ECC pointers are dereferenced below.
    if (!ours.isEcc() || !theirs.isEcc()) return call.ends(fail("One or both keys are not ECC keys."));
    SecretBytes shared;
    return call.ends(ours.getEccKey_careful()->sharedSecret(*theirs.getEccKey_careful(), shared, m_log) &&
                     encodeResult(shared, encoding, text));
}
