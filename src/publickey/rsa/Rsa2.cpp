/*
 * Joins the paddings of Pkcs1 with the exponentiation of RsaExponent to encrypt, decrypt, sign and
 * verify. Encrypting and signing pad first and then exponentiate; decrypting and verifying
 * exponentiate first and then examine the block. `keyUse` goes through to RsaExponent unchanged
 * and picks the half of the key. For signatures, openSignature recovers the block and checkBlock
 * compares it with the hash. Where a verifier has a `valid` output, its return value tells only
 * that the signature could be opened and has the right form, so callers need both.
 */
#include "publickey/rsa/Rsa2.h"

#include <initializer_list>

#include "asn1/Der.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "crypto/CryptDefs.h"
#include "crypto/hash/_zvHash.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/rsa/Pkcs1.h"
#include "publickey/rsa/rsa_key.h"
#include "publickey/rsa/RsaExponent.h"

// ---- Encryption ----

// Stored data have been encrypted in little-endian order like this. Signatures are reversed as a whole.
static void reverseGroupsOfFour(unsigned char* p, unsigned int n) {
    // Applying it twice restores the input, so encryption and decryption share it. A short last
    // group is reversed within itself: bytes 0 to 5 become 3 2 1 0 5 4.
    for (unsigned int i = 0; i < n; i += 4) {
        unsigned int from = i, to = (i + 4 < n ? i + 4 : n) - 1;
        for (; from < to; ++from, --to) {
            const unsigned char byte = p[from];
            p[from] = p[to];
            p[to] = byte;
        }
    }
}

// A padding may name no hash; then it is SHA-1.
static bool hasMask(int hashId, LogBase& log) {
    // Having no hash is fine and must be tested first, since isHash is asked about real ids only.
    return hashId == _zvHash::idNone ||
           (CryptDefs::isHash(hashId, log) &&
            (_zvHash::algorithmOf(hashId) || failWith(log, "There is no OAEP padding with this hash algorithm.")));
}

bool Rsa2::padAndEncrypt(const unsigned char* data, unsigned int n, const unsigned char* label, unsigned int labelLen,
                         int oaepHash, int mgfHash, int padding, const rsa_key& key, int keyUse, bool bigEndian,
                         DataBuffer& out, LogBase& log) {
    // The hashes matter only to OAEP, which any value other than kPkcs15 selects here.
    if (padding != kPkcs15 && !(hasMask(oaepHash, log) && hasMask(mgfHash, log))) return false;
    const unsigned int bits = key.get_ModulusBitLen();
    DataBuffer block, result;
    // The padded block still contains the plaintext.
    block.m_secure = true;
    const bool padded = padding == kPkcs15
                            ? Pkcs1::v1_5_encode(data, n, Pkcs1::kEncryption, bits, block, log)
                            : Pkcs1::oaep_encode(data, n, label, labelLen, oaepHash, mgfHash, bits, block, log);
    // The result goes to a buffer of its own, so `out` is unchanged when this fails.
    if (!padded || !RsaExponent::exptmod(key, keyUse, block.getData2(), block.getSize(), result, log)) return false;
    if (!bigEndian) reverseGroupsOfFour(result.getData2(), result.getSize());
    return out.append(result);
}

bool Rsa2::decryptAndUnpad(const unsigned char* data, unsigned int n, const unsigned char* label, unsigned int labelLen,
                           int oaepHash, int mgfHash, int padding, bool noUnpad, const rsa_key& key, int keyUse,
                           bool bigEndian, DataBuffer& out, LogBase& log) {
    // The reversal works in place, so it needs a copy of the caller's bytes.
    DataBuffer given, block;
    block.m_secure = true;
    if (!given.append(data, n)) return false;
    if (!bigEndian) reverseGroupsOfFour(given.getData2(), n);
    if (!RsaExponent::exptmod(key, keyUse, given.getData2(), n, block, log)) return false;

    // The decoders below look for the leading zero byte, so the block must come from exptmod at
    // its full length.
    const unsigned char* p = block.getData2();
    unsigned int size = block.getSize();
    if (noUnpad) {
        // Without unpadding, the zeros in front can't be told from those of the message, and all
        // of them go. A block of zeros gives an empty result.
        for (; size && !*p; --size) ++p;
        return out.append(p, size);
    }
    if (padding == kPkcs15) return Pkcs1::v1_5_decode(p, size, Pkcs1::kEncryption, out, log);
    if (padding != kOaep) return failWith(log, "Invalid padding selection.");
    // The hashes asked for come first. oaep_decode appends only when it succeeds, so failed
    // attempts leave nothing in `out`.
    if (Pkcs1::oaep_decode(p, size, label, labelLen, oaepHash, mgfHash, out)) return true;
    // Programs differ in the hashes that they take unasked, and nothing in the block tells which. Callers rely on this.
    static const int kUsual[] = {_zvHash::idSha256, _zvHash::idSha1, _zvHash::idSha512, _zvHash::idSha384};
    for (const int labelHash : kUsual) {
        for (const int mask : kUsual) {
            // This pair has been tried above. A wrong pair doesn't pass by chance in practice,
            // because the whole hash of the label must match.
            if (labelHash == oaepHash && mask == mgfHash) continue;
            if (Pkcs1::oaep_decode(p, size, label, labelLen, labelHash, mask, out)) return true;
        }
    }
    return failWith(log, "OAEP decoding failed.");
}

bool Rsa2::simpleRsaEncrypt(const DataBuffer& publicDer, int oaepHash, int mgfHash, bool useV15, const DataBuffer& in,
                            DataBuffer& out, LogBase& log) {
    _zvPublicKey key;
    if (!key.loadAnyDer(publicDer, log)) return failWith(log, "Invalid public key.");
    // Must precede the dereferencing of getRsaKey_careful below, which has an RSA key to give only
    // for this type.
    if (!key.isRsa()) return failWith(log, "Not an RSA key.");
    if (log.m_verboseLogging && !useV15) {
        log.LogDataLong("oaepHashAlg", oaepHash);
        log.LogDataLong("oaepMgfHashAlg", mgfHash);
    }
    // No label, and the result stays in big-endian order; simpleRsaDecrypt expects the same order.
    return padAndEncrypt(in.getData2(), in.getSize(), nullptr, 0, oaepHash, mgfHash, useV15 ? kPkcs15 : kOaep,
                         *key.getRsaKey_careful(), RsaExponent::kPublic, true, out, log);
}

bool Rsa2::simpleRsaDecrypt(const DataBuffer& privateDer, bool oaep, int oaepHash, int mgfHash,
                            const unsigned char* label, unsigned int labelLen, const DataBuffer& in, DataBuffer& out,
                            LogBase& log) {
    rsa_key key;
    // The key is used only if it could be loaded; the two false arguments and true mean here:
    // remove the padding, and take the data as big-endian.
    return key.loadRsaDer(privateDer, log) &&
           decryptAndUnpad(in.getData2(), in.getSize(), label, labelLen, oaepHash, mgfHash, oaep ? kOaep : kPkcs15,
                           false, key, RsaExponent::kPrivate, true, out, log);
}

// ---- Signing ----

static bool signBlock(const DataBuffer& block, const rsa_key& key, int keyUse, DataBuffer& sig, LogBase& log) {
    DataBuffer result;
    return RsaExponent::exptmod(key, keyUse, block.getData2(), block.getSize(), result, log) && sig.append(result);
}

bool Rsa2::padAndSignHash(const unsigned char* hash, unsigned int n, int padding, int hashId, int saltLen,
                          const rsa_key& key, int keyUse, DataBuffer& sig, LogBase& log) {
    if (!hash || !n) return failWith(log, "There is no hash to sign.");
    DataBuffer block, info;
    if (padding == kPkcs15) {
        // Version 1.5 doesn't sign the bare hash but a DER structure that also names the
        // algorithm, so a hash without an OID can't be signed this way.
        if (!Der::encodeDigestInfo(hashId, true, hash, n, info)) {
            return failWith(log, "No OID available for selected hash algorithm");
        }
        if (!Pkcs1::v1_5_encode(info.getData2(), info.getSize(), Pkcs1::kSignature, key.get_ModulusBitLen(), block,
                                log))
            return false;
    } else if (padding == kPss) {
        // No hash is given for the mask, so pss_encode uses hashId for that too.
        if (!Pkcs1::pss_encode(hash, n, hashId, saltLen, key.get_ModulusBitLen(), block, log)) {
            return failWith(log, "PSS encoding failed.");
        }
    } else {
        return failWith(log, "Invalid padding selection");
    }
    return signBlock(block, key, keyUse, sig, log);
}

bool Rsa2::signPss(const unsigned char* hash, unsigned int n, const rsa_key& key, int hashId, int saltLen,
                   DataBuffer& sig, LogBase& log) {
    return padAndSignHash(hash, n, kPss, hashId, saltLen, key, RsaExponent::kPrivate, sig, log);
}

// Pads the data just as they are, without naming a hash, so a caller that needs a DigestInfo must
// pass one. With a modulus of 256 bytes, up to 245 bytes fit.
bool Rsa2::openSslPadAndSignHash(const unsigned char* data, unsigned int n, const rsa_key& key, int keyUse,
                                 DataBuffer& sig, LogBase& log) {
    if (!data || !n) return failWith(log, "There are no data to sign.");
    DataBuffer block;
    return Pkcs1::v1_5_encode(data, n, Pkcs1::kSignature, key.get_ModulusBitLen(), block, log) &&
           signBlock(block, key, keyUse, sig, log);
}

bool Rsa2::signSslSig(const unsigned char* data, unsigned int n, const rsa_key& key, DataBuffer& sig, LogBase& log) {
    return openSslPadAndSignHash(data, n, key, RsaExponent::kPrivate, sig, log);
}

// ---- Verifying ----

// The block of a signature. One of another length than the modulus would be a second text for the same signature.
static bool openSignature(const unsigned char* sig, unsigned int n, const rsa_key& key, int keyUse, DataBuffer& block,
                          LogBase& log, Rsa2::SignatureText text = Rsa2::kExact) {
    // kExact demands the full length of the modulus; kNumber takes any length but 0, as for a
    // signature whose leading zeros were dropped.
    if (n == key.getModulusByteLen() || (n && text == Rsa2::kNumber)) {
        // What exptmod logs is discarded; the caller's log gets the one message below instead.
        LogNull quiet;
        return RsaExponent::exptmod(key, keyUse, sig, n, block, quiet) ||
               failWith(log, "The signature was made with another key, or has been changed.");
    }
    log.LogDataUint32("signatureSize", n);
    log.LogDataUint32("modulusSize", key.getModulusByteLen());
    return failWith(log,
                    n ? "The signature hasn't the length of the RSA key: another key has made it, or it is cut off."
                      : "The signature is empty.");
}

// Whether the block has the shape of the padding; `valid` tells whether it holds the hash.
static bool checkBlock(const DataBuffer& block, const unsigned char* hash, unsigned int hashLen, int hashId,
                       int padding, int mgfHash, unsigned int modulusBits, bool& valid) {
    valid = false;
    LogNull log;
    const unsigned char* p = block.getData2();
    if (padding == Rsa2::kPss) {
        for (const int mask : {mgfHash, hashId, int{_zvHash::idSha256}, int{_zvHash::idSha1}}) {
            if (Pkcs1::pss_decode(p, block.getSize(), hash, hashLen, hashId, mask, modulusBits, valid)) return true;
        }
        return false;
    }
    DataBuffer info, digest;
    int namedHash = 0;
    if (!Pkcs1::v1_5_decode(p, block.getSize(), Pkcs1::kSignature, info, log)) return false;
    // The hash must be the one that was asked for, unless that has no name.
    DataBuffer expected;
    // Building the expected structure and comparing all of it leaves no room for extra bytes or
    // odd encodings, which parsing the block might let pass.
    if (Der::encodeDigestInfo(hashId, true, hash, hashLen, expected)) {
        valid = info.equals(expected);
        // The structure has two accepted forms, which differ in this flag; the buffer is emptied
        // so that the second form stands alone.
        expected.clear();
        valid = valid || (Der::encodeDigestInfo(hashId, false, hash, hashLen, expected) && info.equals(expected));
    } else if (Der::readDigestInfo(info.getData2(), info.getSize(), namedHash, digest)) {
        // Reached only when hashId has no OID. There is no name to compare with namedHash then, so
        // the digest alone decides.
        valid = digest.equals2(hash, hashLen);
    }
    // True even if the hash differs: the form is right, and verifyHashExt concludes from it that
    // the key is, too.
    return true;
}

bool Rsa2::verifyHashExt(const unsigned char* sig, unsigned int sigLen, const unsigned char* hash, unsigned int hashLen,
                         int hashId, int padding, int mgfHash, bool& valid, const rsa_key& key, int keyUse,
                         bool& wrongKey, LogBase& log, SignatureText text) {
    valid = false;
    // Assumed until a block shows the form of either padding, which a wrong key hardly ever
    // produces.
    wrongKey = true;
    DataBuffer given;
    if (!hash || !hashLen) return failWith(log, "The hash is empty.");
    if (!given.append(sig, sigLen)) return false;
    LogNull silent;
    // The older functions of Windows write signatures with the last byte first.
    for (const bool isReversed : {false, true}) {
        if (isReversed) given.reverseBytes();
        DataBuffer block;
        // The second attempt is silent, so that a bad signature isn't reported twice.
        LogBase& firstLog = isReversed ? static_cast<LogBase&>(silent) : log;
        // One byte order may fail where the other works, for instance when the number isn't below
        // the modulus, so the loop goes on.
        if (!openSignature(given.getData2(), sigLen, key, keyUse, block, firstLog, text)) continue;
        const unsigned int bits = key.get_ModulusBitLen();
        // The first order that gives the right form settles the matter, whether or not the hash
        // matches.
        if (checkBlock(block, hash, hashLen, hashId, padding, mgfHash, bits, valid)) {
            wrongKey = false;
            return true;
        }
        const int other = padding == kPss ? kPkcs15 : kPss;
        bool ignored;
        // Tells a wrong padding from a wrong key. The result goes to `ignored`, so a hash that
        // matches under the other padding never sets `valid`; the call still returns false.
        if (checkBlock(block, hash, hashLen, hashId, other, mgfHash, bits, ignored)) wrongKey = false;
    }
    return false;
}

bool Rsa2::verifyHash(const unsigned char* sig, unsigned int sigLen, const unsigned char* hash, unsigned int hashLen,
                      int hashId, int padding, int mgfHash, bool& valid, const rsa_key& key, int keyUse, LogBase& log,
                      SignatureText text) {
    bool wrongKey;
    // For callers that needn't know whether the key or the padding was at fault.
    return verifyHashExt(sig, sigLen, hash, hashLen, hashId, padding, mgfHash, valid, key, keyUse, wrongKey, log, text);
}

bool Rsa2::verifyRsaPss(const unsigned char* sig, unsigned int n, const unsigned char* hash, unsigned int hashLen,
                        int hashId, int mgfHash, const rsa_key& key, LogBase& log) {
    bool valid;
    // Folds both answers into one, so true means that the hash matches. `valid` needs no initial
    // value, as verifyHashExt sets it before anything else.
    return verifyHash(sig, n, hash, hashLen, hashId, kPss, mgfHash, valid, key, RsaExponent::kPublic, log) && valid;
}

bool Rsa2::unsignSslSig(const unsigned char* sig, unsigned int n, const unsigned char* hash, unsigned int hashLen,
                        const rsa_key& key, int padding, int hashId, DataBuffer& out, LogBase& log) {
    // For PSS the answer is only yes or no, and `out` isn't touched. With kPkcs15 it is the
    // reverse: `hash` and `hashId` go unused, `out` receives the signed content, and the caller
    // must compare it.
    if (padding != kPkcs15) return verifyRsaPss(sig, n, hash, hashLen, hashId, hashId, key, log);
    DataBuffer block;
    if (!openSignature(sig, n, key, RsaExponent::kPublic, block, log)) return false;
    if (Pkcs1::v1_5_decode(block.getData2(), block.getSize(), Pkcs1::kSignature, out, log)) return true;
    return failWith(log, "Failed to PKCS 1.5 decode.");
}

bool Rsa2::verifySslSig(const unsigned char* sig, unsigned int n, const unsigned char* expected,
                        unsigned int expectedLen, bool& valid, const rsa_key& key, LogBase& log) {
    DataBuffer data;
    valid = false;
    // The null hash is never read, because kPkcs15 takes the other path through unsignSslSig.
    if (!unsignSslSig(sig, n, nullptr, 0, key, kPkcs15, 0, data, log)) return false;
    // A different content still returns true, with `valid` false; false means that the signature
    // couldn't be opened.
    valid = data.equals2(expected, expectedLen);
    return true;
}

bool Rsa2::openSslUnsign(const unsigned char* sig, unsigned int n, DataBuffer& out, const rsa_key& key, int keyUse,
                         LogBase& log) {
    DataBuffer given;
    if (!given.append(sig, n)) return false;
    // Tries the signature as given and then with its bytes reversed, as verifyHashExt does. `out`
    // is appended to only by the attempt that succeeds.
    for (const bool isReversed : {false, true}) {
        if (isReversed) given.reverseBytes();
        DataBuffer block;
        // kNumber also admits signatures shorter than the modulus. The content is handed out
        // unchecked against any hash, so that comparison is up to the caller.
        if (openSignature(given.getData2(), given.getSize(), key, keyUse, block, log, kNumber) &&
            Pkcs1::v1_5_decode(block.getData2(), block.getSize(), Pkcs1::kSignature, out, log))
            return true;
    }
    return failWith(log, "PKCS v1.5 decode failed", "The signature was made with another key, or has been changed.");
}
