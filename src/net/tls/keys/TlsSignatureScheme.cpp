/*
 * Maps the two-byte signature codes of a handshake to a key type, a hash and a padding, and
 * hashes, signs and verifies by them. One constant table holds the schemes that have a code; the
 * offer, the lookup and the choice from a peer's list all go through it, and the schemes they
 * return are static, so no caller frees them. sign() and verify() take the hash that digest() of
 * the same scheme made, not the data itself. Before TLS 1.2 no code is sent and the type of the
 * key alone decides.
 */
#include "net/tls/keys/TlsSignatureScheme.h"

#include "crypto/hash/_zvHash.h"
#include "crypto/random/_zvPrngR250.h"
#include "net/tls/keys/Tls12KeySchedule.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/ec/_zvEccKey.h"
#include "publickey/rsa/Rsa2.h"
#include "publickey/rsa/rsa_key.h"
#include "publickey/rsa/RsaExponent.h"

static constexpr int kRsa = _zvPublicKey::kRsa, kEcc = _zvPublicKey::kEcc;

using S = TlsSignatureScheme;

// writeOffer() keeps this order, so a row's place is also its rank in our offer. A curveBits of 0
// equals the size of no curve, which keeps ECDSA with SHA-1 out of TLS 1.3.
static const TlsSignatureScheme kSchemes[] = {
    // The code, the key, the hash; isPss, curveBits, isForPssKey.
    {S::kRsaSha256, kRsa, _zvHash::idSha256, false, 0},
    {S::kRsaSha384, kRsa, _zvHash::idSha384, false, 0},
    {S::kRsaSha512, kRsa, _zvHash::idSha512, false, 0},
    {S::kPssSha256, kRsa, _zvHash::idSha256, true, 0},
    {S::kPssSha384, kRsa, _zvHash::idSha384, true, 0},
    {S::kPssSha512, kRsa, _zvHash::idSha512, true, 0},
    {S::kPssKeySha256, kRsa, _zvHash::idSha256, true, 0, true},
    {S::kPssKeySha384, kRsa, _zvHash::idSha384, true, 0, true},
    {S::kPssKeySha512, kRsa, _zvHash::idSha512, true, 0, true},
    {S::kRsaSha1, kRsa, _zvHash::idSha1, false, 0},
    {S::kEcdsaSha256, kEcc, _zvHash::idSha256, false, 256},
    {S::kEcdsaSha384, kEcc, _zvHash::idSha384, false, 384},
    {S::kEcdsaSha512, kEcc, _zvHash::idSha512, false, 521},
    {S::kEcdsaSha1, kEcc, _zvHash::idSha1, false, 0},
};

void TlsSignatureScheme::writeOffer(TlsWriter& writer) {
    writer.nested(2, [&] {
        for (const TlsSignatureScheme& scheme : kSchemes) {
            // What is skipped here, schemeFor() must refuse from a peer as well.
            if (!scheme.isForPssKey) writer.number(2, scheme.code);
        }
    });
}

const TlsSignatureScheme* TlsSignatureScheme::find(unsigned int code) {
    for (const TlsSignatureScheme& scheme : kSchemes) {
        if (scheme.code == code) return &scheme;
    }
    return nullptr;
}

const TlsSignatureScheme& TlsSignatureScheme::impliedBy(int keyType) {
    // The code 0 marks a scheme that has no number on the wire; fits() then leaves out the test
    // for room.
    static const TlsSignatureScheme kOldRsa = {0, kRsa, _zvHash::idTlsShaMd5, false, 0},
                                    kOldEcdsa = {0, kEcc, _zvHash::idSha1, false, 0};
    return keyType == kEcc ? kOldEcdsa : kOldRsa;
}

const TlsSignatureScheme* TlsSignatureScheme::choose(TlsBytes offered, const _zvPublicKey& key, unsigned int version) {
    const TlsSignatureScheme* lastResort = nullptr;
    for (TlsReader reader(offered); !reader.atEnd();) {
        const TlsSignatureScheme* const scheme = find(reader.number(2));
        if (!scheme || !scheme->fits(key, version)) continue;
        // An RSA key of 2048 bits and the offer 0x0201, 0x0401 give 0x0401, although SHA-1 stands
        // first.
        if (scheme->hashId != _zvHash::idSha1) return scheme;
        lastResort = scheme;
    }
    return lastResort;
}

// A short RSA key has no room for a long hash with its padding.
static bool hasRoom(const TlsSignatureScheme& scheme, const _zvPublicKey& key) {
    constexpr unsigned int kDigestInfo = 19, kLeastPadding = 11;
    const unsigned int hash = _zvHash::hashLen(scheme.hashId);
    // A 1024-bit key has 128 bytes. PSS with SHA-512 needs 2 * 64 + 2 = 130 and is refused, while
    // the older padding needs 64 + 19 + 11 = 94 and fits.
    return key.getBitLength() / 8 >= (scheme.isPss ? 2 * hash + 2 : hash + kDigestInfo + kLeastPadding);
}

bool TlsSignatureScheme::fits(const _zvPublicKey& key, unsigned int version) const {
    if (key.getKeyType() != keyType || (code && keyType == kRsa && !hasRoom(*this, key))) return false;
    if (isForPssKey && !(key.isForPssOnly() && key.getRsaKey_careful()->pssHash(hashId) == hashId)) return false;
    // Before TLS 1.3 a P-256 key may sign with SHA-384. In TLS 1.3 it may not, as 256 is not 384,
    // and RSA must use PSS.
    return version < kTls13 || (keyType == kRsa ? isPss : key.getBitLength() == curveBits);
}

bool TlsSignatureScheme::digest(TlsBytes data, DataBuffer& out) const {
    // Room for SHA-512, the longest hash in the table. MD5 and SHA-1 together take 16 + 20 = 36
    // bytes.
    unsigned char bytes[64];
    if (hashId == _zvHash::idTlsShaMd5) {
        md5AndSha1(data, bytes);
        return out.append(bytes, kMd5Sha1Size);
    }
    _zvHash::doHash(data.data, data.size, hashId, bytes);
    return out.append(bytes, _zvHash::hashLen(hashId));
}

bool TlsSignatureScheme::sign(const _zvPublicKey& key, TlsBytes digest, DataBuffer& signature, LogBase& log) const {
    // This has to come first: the key fetched below is used without a test for null.
    if (key.getKeyType() != keyType) return false;
    if (keyType == kEcc) {
        _zvPrngR250 prng;
        return key.getEccKey_careful()->eccSignHash(digest.data, digest.size, prng, true, signature, log);
    }
    const rsa_key& rsa = *key.getRsaKey_careful();
    // The joined MD5 and SHA-1 hash is signed without a DigestInfo, so it can't take the common
    // path.
    if (hashId == _zvHash::idTlsShaMd5) return Rsa2::signSslSig(digest.data, digest.size, rsa, signature, log);
    return Rsa2::padAndSignHash(digest.data, digest.size, isPss ? Rsa2::kPss : Rsa2::kPkcs15, hashId, -1, rsa,
                                RsaExponent::kPrivate, signature, log);
}

bool TlsSignatureScheme::verify(const _zvPublicKey& key, TlsBytes digest, TlsBytes signature, LogBase& log) const {
    if (key.getKeyType() != keyType || signature.empty()) return false;
    bool valid = false;
    if (keyType == kEcc) {
        // The call sets `valid`, so it must stand left of the &&. Both its result and `valid` have
        // to be true.
        return key.getEccKey_careful()->eccVerifyHash(signature.data, signature.size, false, digest.data, digest.size,
                                                      valid, log, 0) &&
               valid;
    }
    const rsa_key& rsa = *key.getRsaKey_careful();
    if (hashId == _zvHash::idTlsShaMd5) {
        return Rsa2::verifySslSig(signature.data, signature.size, digest.data, digest.size, valid, rsa, log) && valid;
    }
    return Rsa2::verifyHash(signature.data, signature.size, digest.data, digest.size, hashId,
                            isPss ? Rsa2::kPss : Rsa2::kPkcs15, hashId, valid, rsa, RsaExponent::kPublic, log) &&
           valid;
}

void TlsSignature::read(TlsReader& reader, unsigned int version) {
    // Nothing is checked here: the caller has to ask the reader whether both fields were there.
    // Before TLS 1.2 the code stays as it was.
    if (version >= kTls12) code = reader.number(2);
    value = reader.field(2);
}

void TlsSignature::write(TlsWriter& writer, unsigned int version) const {
    if (version >= kTls12) writer.number(2, code);
    writer.field(2, value);
}

const TlsSignatureScheme* TlsSignature::schemeFor(const _zvPublicKey& key, unsigned int version) const {
    const TlsSignatureScheme* scheme =
        version >= kTls12 ? TlsSignatureScheme::find(code) : &TlsSignatureScheme::impliedBy(key.getKeyType());
    return scheme && !scheme->isForPssKey && scheme->fits(key, version) ? scheme : nullptr;
}
