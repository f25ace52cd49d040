/*
 * Tells what the OIDs of password-based encryption stand for, and carries out PBES2 itself.
 * Lookups return pointers into constant tables, which stay valid for the whole run. For PBES2,
 * encrypt and decrypt share one preparation: check the iteration count, derive the key with
 * PBKDF2, then fill the settings and create the cipher. Decryption first charges the expected work
 * to PasswordRounds, so that a refusal comes before any derivation. The RC2 and INTEGER helpers
 * also serve the code that reads and writes the parameters.
 */
#include "pki/pkcs/PbeSchemes.h"

#include <climits>
#include <cstring>
#include <memory>

#include "asn1/Asn1.h"
#include "core/base/InputLimits.h"
#include "core/base/PasswordRounds.h"
#include "core/log/LogBase.h"
#include "crypto/cipher/_zvCrypt.h"
#include "crypto/hash/HashState.h"
#include "crypto/kdf/Pkcs5.h"

// The hash addresses matter beyond this table: AlgorithmIdentifier finds the PRF for a hash by
// comparing these pointers.
static constexpr Pbes2Prf kPrfs[] = {
    {kHmacSha1Oid, "hmacWithSha1", "sha1", &kSha1},
    {"1.2.840.113549.2.8", "hmacWithSha224", "sha224", &kSha224},
    {"1.2.840.113549.2.9", "hmacWithSha256", "sha256", &kSha256},
    {"1.2.840.113549.2.10", "hmacWithSha384", "sha384", &kSha384},
    {"1.2.840.113549.2.11", "hmacWithSha512", "sha512", &kSha512},
    {"1.2.840.113549.2.2", "hmacWithMd2", "md2", &kMd2},
    {"1.2.840.113549.2.4", "hmacWithMd4", "md4", &kMd4},
    {"1.2.840.113549.2.5", "hmacWithMd5", "md5", &kMd5},
};

// Key sizes count whole bytes with the parity bits of DES, so triple DES has 24 bytes, or 192
// bits. RC2 takes 16 unless Pbes2::keySize says otherwise.
static constexpr Pbes2Cipher kCiphers[] = {
    {kAes128CbcOid, "aes128-cbc", _zvCrypt::kAes, 16, 16}, {kAes192CbcOid, "aes192-cbc", _zvCrypt::kAes, 24, 16},
    {kAes256CbcOid, "aes256-cbc", _zvCrypt::kAes, 32, 16}, {kTripleDesCbcOid, "3des-cbc", _zvCrypt::kTripleDes, 24, 8},
    {kDesCbcOid, "des-cbc", _zvCrypt::kDes, 8, 8},         {kRc2CbcOid, "rc2-cbc", _zvCrypt::kRc2, 16, 8},
};

// PBES2 has no row, because its OID fixes neither hash nor cipher; its parameters name them.
static constexpr PbeScheme kSchemes[] = {
    {"1.2.840.113549.1.5.1", PbeScheme::kPbes1, "md2", _zvCrypt::kDes, 56},
    {"1.2.840.113549.1.5.3", PbeScheme::kPbes1, "md5", _zvCrypt::kDes, 56},
    {"1.2.840.113549.1.5.4", PbeScheme::kPbes1, "md2", _zvCrypt::kRc2, 64},
    {"1.2.840.113549.1.5.6", PbeScheme::kPbes1, "md5", _zvCrypt::kRc2, 64},
    {"1.2.840.113549.1.5.10", PbeScheme::kPbes1, "sha1", _zvCrypt::kDes, 56},
    {"1.2.840.113549.1.5.11", PbeScheme::kPbes1, "sha1", _zvCrypt::kRc2, 64},
    {"1.2.840.113549.1.12.1.1", PbeScheme::kPkcs12, "sha1", _zvCrypt::kArc4, 128},
    {"1.2.840.113549.1.12.1.2", PbeScheme::kPkcs12, "sha1", _zvCrypt::kArc4, 40},
    {"1.2.840.113549.1.12.1.3", PbeScheme::kPkcs12, "sha1", _zvCrypt::kDes, 192},
    {"1.2.840.113549.1.12.1.4", PbeScheme::kPkcs12, "sha1", _zvCrypt::kDes, 128},
    {"1.2.840.113549.1.12.1.5", PbeScheme::kPkcs12, "sha1", _zvCrypt::kRc2, 128},
    {"1.2.840.113549.1.12.1.6", PbeScheme::kPkcs12, "sha1", _zvCrypt::kRc2, 40},
    {"1.3.6.1.4.1.42.2.19.1", PbeScheme::kJavaTripleDes, "md5", _zvCrypt::kTripleDes, 192},
    {kJksProtectorOid, PbeScheme::kJavaKeyStore, "sha1", _zvCrypt::kNone, 0},
};

template <typename Row, size_t N>
static const Row* rowWithOid(const Row (&table)[N], const char* oid) {
    for (const Row& row : table) {
        if (!strcmp(row.oid, oid)) return &row;
    }
    return nullptr;
}

const Pbes2Prf* Pbes2Prf::byOid(const char* oid) { return rowWithOid(kPrfs, oid); }
const Pbes2Cipher* Pbes2Cipher::byOid(const char* oid) { return rowWithOid(kCiphers, oid); }
const PbeScheme* PbeScheme::byOid(const char* oid) { return rowWithOid(kSchemes, oid); }

const char* aesCbcOidOf(int keyBits) {
    // A length of 0 lands here too and gives AES-128, so a caller that wants another default must
    // put it in first.
    if (keyBits <= 128) return kAes128CbcOid;
    return keyBits <= 192 ? kAes192CbcOid : kAes256CbcOid;
}

static constexpr struct { int bits, version; } kRc2Versions[] = {{40, 160}, {56, 52}, {64, 120}, {128, 58}};
// From 256 on the version number is the bit count itself, up to RC2's limit of 1024.
static constexpr int kRc2FirstPlainVersion = 256, kRc2MostBits = 1024;

int rc2BitsOfVersion(int version) {
    for (const auto& row : kRc2Versions) {
        if (row.version == version) return row.bits;
    }
    // So 58 gives 128 and 256 gives 256, while 57 and 1025 give 0.
    return version >= kRc2FirstPlainVersion && version <= kRc2MostBits ? version : 0;
}

int rc2VersionOfBits(int bits) {
    for (const auto& row : kRc2Versions) {
        if (row.bits == bits) return row.version;
    }
    // The recursion ends after one step, since 128 has a row. 100 gives 58, 300 stays 300, and
    // 2000 is cut to 1024. Whatever comes out is a version that rc2BitsOfVersion accepts.
    return bits < kRc2FirstPlainVersion ? rc2VersionOfBits(128) : std::min(bits, kRc2MostBits);
}

int pbeNumberOf(const Asn1* node, int whenAbsent) {
    DataBuffer digits;
    if (!node || !node->isInteger() || !node->getAsnContent(digits)) return whenAbsent;
    int64_t value = 0;
    // Reads big-endian, so the bytes 07 D0 give 7 * 256 + 208 = 2000. Stopping once the value
    // passes INT_MAX keeps the 64-bit shift from overflowing, however long the INTEGER is. Bytes
    // count as unsigned, so FF is 255 and not -1.
    for (unsigned int i = 0; i < digits.getSize() && value <= INT_MAX; ++i) value = value << 8 | digits.byteAt(i);
    return value > INT_MAX ? INT_MAX : static_cast<int>(value);
}

bool checkPbeIterations(int iterations, LogBase& log) {
    if (iterations <= InputLimits::kPasswordRounds) return true;
    log.LogError("The iteration count is higher than in any honest file.");
    log.LogDataLong("iterationCount", iterations);
    return false;
}

static uint64_t roundsOf(const Pbes2& scheme) {
    const HashAlgorithm& hash = *scheme.prf.hash;
    const int keySize = scheme.keySize ? scheme.keySize : scheme.cipher.keySize;
    // PBKDF2 runs the full count once for each digest-sized block of key, rounded up. A 32-byte
    // key with SHA-1's 20-byte digest takes (32 + 19) / 20 = 2 blocks, so 2000 iterations count as
    // 4000 rounds. SHA-512 needs one block, but its 128-byte input block doubles the weight.
    const unsigned int blocks = (static_cast<unsigned int>(keySize) + hash.digestSize - 1) / hash.digestSize;
    return uint64_t{blocks} * (hash.blockSize / kSha256.blockSize) * static_cast<unsigned int>(scheme.iterations);
}

// The cipher, with its settings; null after a failure.
static std::unique_ptr<_zvCrypt> prepare(const Pbes2& scheme, const char* password, _zvSymSettings& settings,
                                         LogBase& log) {
    // Must choose the size just as roundsOf does, or the rounds charged would not match the work
    // done.
    const int keySize = scheme.keySize ? scheme.keySize : scheme.cipher.keySize;
    // The order matters: the count is checked before Pbkdf2 starts, since the derivation is the
    // slow part. Null is refused as a password, but an empty string goes through.
    if (!password || !checkPbeIterations(scheme.iterations, log) ||
        !Pkcs5::Pbkdf2(password, *scheme.prf.hash, scheme.salt, scheme.iterations, keySize, settings.m_secretKey))
        return nullptr;
    settings.setKeyLength(8 * keySize, scheme.cipher.cipherId);
    settings.m_rc2EffectiveKeyLength = static_cast<unsigned int>(scheme.rc2EffectiveBits);
    settings.setIV(scheme.iv);
    return std::unique_ptr<_zvCrypt>(_zvCrypt::createNewCrypt(scheme.cipher.cipherId));
}

bool Pbes2::encrypt(const char* password, const DataBuffer& in, DataBuffer& out, LogBase& log) const {
    // The output is emptied before the input is read, so the two must not be the same buffer. The
    // same holds for decrypt.
    out.clear();
    _zvSymSettings settings;
    const auto crypt = prepare(*this, password, settings, log);
    return crypt && crypt->encryptAll(settings, in, out, log);
}

bool Pbes2::decrypt(const char* password, const DataBuffer& in, DataBuffer& out, LogBase& log) const {
    // Wiped rather than just emptied, as it may still hold plaintext from an earlier call.
    out.secureClear();
    _zvSymSettings settings;
    // Comes before prepare, so nothing is derived once the rounds are refused. A count that
    // prepare then rejects as too high has already been passed to take.
    if (!PasswordRounds::take(roundsOf(*this), log)) return false;
    const auto crypt = prepare(*this, password, settings, log);
    return crypt && crypt->decryptAll(settings, in, out, log);
}
