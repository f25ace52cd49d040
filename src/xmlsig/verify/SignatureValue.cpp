/*
 * Decides whether a signature value fits a signed text, for one public key or one HMAC key at a
 * time. setMethod has to come first: from the method's URI it gets the hash and the kind of key,
 * and digests the canonical texts, so these must be filled in before. The public key checks then
 * work on the digests, but the HMAC checks on the texts themselves. Each kind of check also tries
 * the former text where there is one.
 */
#include "xmlsig/verify/SignatureValue.h"

#include <algorithm>

#include "core/log/LogNull.h"
#include "crypto/ConstantTime.h"
#include "crypto/hash/_zvHash.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/dsa/_zvDsa.h"
#include "publickey/dsa/dsa_key.h"
#include "publickey/ec/_zvEccKey.h"
#include "publickey/rsa/Rsa2.h"
#include "publickey/rsa/RsaExponent.h"
#include "publickey/SignaturePair.h"

using xmlsig::KeyKind;

// Returns false so that it can stand in a chain of || and let the next message be logged too.
static bool explain(LogBase& log) {
    log.LogData("cause",
                "The SignatureValue doesn't fit: it or the SignedInfo has been changed, or another key has signed.");
    return false;
}

bool SignatureValue::setMethod(const StringBuffer& uri, LogBase& log) {
    if (!uri.getSize()) return failWith(log, "Unable to location the SignatureMethod algorithm within the SignedInfo.");
    log.LogDataSb("SignatureMethod", uri);
    hashId = xmlsig::hashOfSignatureUri(uri);
    if (!hashId) return failWith(log, "Hash algorithm not implemented yet by Zelvane.");
    kind = xmlsig::kindOfSignatureUri(uri);
    if (kind == KeyKind::kUnknown) return failWith(log, "Key type not implemented yet by Zelvane.");
    _zvHash::doHash(signedInfo.getString(), signedInfo.getSize(), hashId, digest);
    // Without a former text formerDigest stays empty, and the public isMadeWith then makes no
    // second attempt.
    if (formerSignedInfo.getSize())
        _zvHash::doHash(formerSignedInfo.getString(), formerSignedInfo.getSize(), hashId, formerDigest);
    return !digest.empty();
}

// r and s have the length of q. Some programs write them as long as the hash, with zeros in front.
static bool isMadeWithDsa(const dsa_key& key, const DataBuffer& value, const DataBuffer& digest) {
    SignaturePair pair;
    DataBuffer der;  // which has no such zeros
    bool valid = false;
    LogNull quiet;
    constexpr unsigned int kLeast = 20;
    const unsigned int half = value.getSize() / 2;
    // With a q of 20 bytes and a digest of 32, a value of 40 bytes fits by q and one of 64 by the
    // digest. A shorter q counts as 20 bytes.
    const bool hasItsLength = half == std::max(static_cast<unsigned int>(key.q.byteLength()), kLeast);
    return (hasItsLength || half == digest.getSize()) && pair.readHalves(value.getData2(), value.getSize()) &&
           pair.appendDer(der) &&
           _zvDsa::verify_hash(der.getData2(), der.getSize(), digest.getData2(), digest.getSize(), key, valid, quiet) &&
           valid;
}

bool SignatureValue::isMadeWith(const _zvPublicKey& key, const DataBuffer& signedDigest, LogBase& log) const {
    const unsigned char *sig = value.getData2(), *hash = signedDigest.getData2();
    const unsigned int hashSize = signedDigest.getSize();
    bool valid = false, wrongKey = false;
    LogNull quiet;
    // The kind of the key is asked first, as the pointer to the DSA key is dereferenced at once.
    if (kind == KeyKind::kDsa) return key.isDsa() && isMadeWithDsa(*key.getDsaKey_careful(), value, signedDigest);
    if (kind == KeyKind::kEcdsa)
        return key.isEcc() &&
               key.getEccKey_careful()->eccVerifyHash(sig, value.getSize(), false, hash, hashSize, valid, quiet, 0) &&
               valid;
    // What is neither DSA nor ECDSA goes on to RSA below, so HMAC has to leave here.
    if (kind == KeyKind::kHmac) return false;
    if (!key.isRsa()) return failWith(log, "Public key is not an RSA key.");
    const int padding = kind == KeyKind::kRsaPss ? Rsa2::kPss : Rsa2::kPkcs15;
    // Two results count: whether the check could be done, and in valid whether the signature fits.
    // A wrong key is only noted as information.
    if (Rsa2::verifyHashExt(sig, value.getSize(), hash, hashSize, hashId, padding, hashId, valid,
                            *key.getRsaKey_careful(), RsaExponent::kPublic, wrongKey, log)) {
        if (!valid) return failWith(log, "RSA verify hash found the signature to be invalid.");
        log.LogInfo("The RSA signature was verified.");
        return true;
    }
    if (!wrongKey) return failWith(log, "RSA verify hash failed.");
    log.LogInfo("Not the correct key.");
    return false;
}

// HMACOutputLength is never read, so a shortened MAC never passes.
bool SignatureValue::isMacOf(const StringBuffer& text, const DataBuffer& key) const {
    DataBuffer mac;
    mac.m_secure = true;
    // The sizes are compared first, because the comparison reads mac.getSize() bytes from both
    // buffers.
    return xmlsig::hmac(text, key, hashId, mac) && mac.getSize() == value.getSize() &&
           equalInConstantTime(mac.getData2(), value.getData2(), mac.getSize());
}

bool SignatureValue::isMacWith(const DataBuffer& key, LogBase& log) const {
    if (key.empty()) return failWith(log, "No HMAC key available to verify signature.");
    // With a hash of 32 bytes, a value of 16 gets this message, while one of 40 fails in isMacOf
    // by its size.
    if (value.getSize() < static_cast<unsigned int>(_zvHash::hashLen(hashId)))
        return failWith(log, "The signature has only a part of the HMAC, which isn't accepted.");
    return isMacOf(signedInfo, key) || (formerSignedInfo.getSize() && isMacOf(formerSignedInfo, key)) || explain(log) ||
           failWith(log, "HMAC validation failed.");
}

// Names only DSA and ECDSA, since isMadeWith tries those with a quiet log, but logs the RSA
// failures itself.
void SignatureValue::logFailure(LogBase& log) const {
    if (kind == KeyKind::kDsa) log.LogError("DSA verify hash failed.");
    if (kind == KeyKind::kEcdsa) log.LogError("ECDSA verify hash found the signature to be invalid.");
    log.LogDataHexDb("signedInfoHash", digest);
    log.LogDataSb("canonicalizedSignedInfo", signedInfo);
    explain(log);
}
