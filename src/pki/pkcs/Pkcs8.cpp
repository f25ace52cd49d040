/*
 * Encrypts private keys under a password, either with PBES2 or with the key protector of Java's
 * key stores, and undoes the latter. For PBES2, getPkcs8Encrypted2 draws the random values and
 * encapsulatePbes2 encrypts and writes the structure, while encryptPbes2 gives only the ciphertext
 * for parameters chosen elsewhere. For Java, jksEncrypt and jksDecrypt share one mask routine, and
 * encapsulateJks puts the protected key into an EncryptedPrivateKeyInfo.
 */
#include "pki/pkcs/Pkcs8.h"

#include "asn1/Asn1Build.h"
#include "core/log/LogContextExitor.h"
#include "core/strings/XString.h"
#include "crypto/cipher/_zvCrypt.h"
#include "crypto/ConstantTime.h"
#include "crypto/hash/HashState.h"
#include "crypto/kdf/PasswordBytes.h"
#include "crypto/random/ZelvaneRand.h"
#include "pki/pkcs/AlgorithmIdentifier.h"
#include "pki/pkcs/PbeSchemes.h"

// ---- PBES2 ----

bool Pkcs8::getPkcs8Encrypted2(const DataBuffer& keyDer, const XString& password, int cipherId, int keyBits,
                               DataBuffer& out, LogBase& log) {
    constexpr unsigned int kSaltSize = 8, kLongestIv = 16;
    constexpr int kIterations = 2048;
    LogContextExitor context(log, "getPkcs8Encrypted");
    out.secureClear();
    if (password.isEmpty()) log.LogData("warning", "The password is empty: anybody can read the key.");
    DataBuffer iv, salt;
    // The IV is drawn for the longest block; encapsulatePbes2 takes as much as its cipher needs.
    // The temporary PasswordBytes lives until the whole expression ends, so its pointer holds
    // during the call.
    return ZelvaneRand::randomBytes2(kLongestIv, iv, log) && ZelvaneRand::randomBytes2(kSaltSize, salt, log) &&
           encapsulatePbes2(keyDer, PasswordBytes(password).forWriting(), cipherId, keyBits, iv, salt, kIterations, out,
                            log);
}

// keyBits counts for AES alone; any other cipher id gives triple DES, whatever the size asked for.
static const Pbes2Cipher& cipherToWrite(int cipherId, int keyBits) {
    return *Pbes2Cipher::byOid(cipherId == _zvCrypt::kAes ? aesCbcOidOf(keyBits) : kTripleDesCbcOid);
}

bool Pkcs8::encapsulatePbes2(const DataBuffer& keyDer, const char* password, int cipherId, int keyBits,
                             const DataBuffer& iv, const DataBuffer& salt, int iterations, DataBuffer& out,
                             LogBase& log) {
    LogContextExitor context(log, "encapsulatePbes2");
    const Pbes2Cipher& cipher = cipherToWrite(cipherId, keyBits);
    if (log.m_verboseLogging) {
        log.LogDataLong("algorithmId", cipherId);
        log.LogDataLong("numBits", 8 * cipher.keySize);
        log.LogDataLong("iterationCount", iterations);
        log.LogDataUint32("ivLen", cipher.ivSize);
        log.LogDataUint32("saltLen", salt.getSize());
        log.LogDataUint32("dbDerInSize", keyDer.getSize());
    }
    out.secureClear();
    DataBuffer usedIv, encrypted;
    // Only the front of the IV is used: of 16 bytes, triple DES with its block of 8 takes the
    // first 8. The shortened IV is both used and written, as a reader needs the exact one.
    if (!usedIv.appendRange2(iv, 0, cipher.ivSize)) return failWith(log, "The IV is too short for the cipher.");
    const Pbes2 scheme{*Pbes2Prf::byOid(kHmacSha1Oid), cipher, salt, iterations, usedIv};
    if (!scheme.encrypt(password, keyDer, encrypted, log)) return false;
    if (log.m_verboseLogging) log.LogDataUint32("pbes2EncryptedSize", encrypted.getSize());
    // HMAC-SHA-1 is the default, so the PRF isn't named.
    Asn1* derivation =
        sequenceOf({Asn1::newOid(kPbkdf2Oid), sequenceOf({octetsOf(salt), Asn1::newInteger(iterations)})});
    // The key length isn't written either, so a reader goes by the cipher's own, which is what the
    // scheme above has used.
    Asn1* parameters = sequenceOf({derivation, sequenceOf({Asn1::newOid(cipher.oid), octetsOf(usedIv)})});
    return encodeAndRelease(sequenceOf({sequenceOf({Asn1::newOid(kPbes2Oid), parameters}), octetsOf(encrypted)}), out,
                            log);
}

bool Pkcs8::encryptPbes2(const AlgorithmIdentifier& algorithm, const XString& password, const DataBuffer& in,
                         DataBuffer& out, LogBase& log) {
    out.clear();
    const Pbes2Prf* prf = Pbes2Prf::byOid(algorithm.m_pbes2PrfOid.getString());
    const Pbes2Cipher* cipher = Pbes2Cipher::byOid(algorithm.m_pbes2CipherOid.getString());
    // RC2 is known to the table for reading, but isn't written. The IV must fit exactly here, as
    // it isn't shortened.
    if (!prf || !cipher || cipher->cipherId == _zvCrypt::kRc2 || algorithm.m_iv.getSize() != cipher->ivSize) {
        return failWith(log, "Unsupported cipher, IV or HMAC for PBES2.");
    }
    const Pbes2 scheme{*prf, *cipher, algorithm.m_salt, algorithm.m_iterations, algorithm.m_iv};
    const PasswordBytes bytes(password);
    // The mark for an absent password must not be used as a password itself; PBES2 treats it as
    // the empty one.
    return scheme.encrypt(password.equalsUtf8(kAbsentPassword) ? "" : bytes.forWriting(), in, out, log);
}

// ---- Java's key protector ----

static constexpr unsigned int kJksSaltSize = 20, kJksDigestSize = 20, kJksShortestKey = 17;

// SHA-1 over the password and then the data. data may lie in digest itself, as applyJksMask has
// it, since the data are taken in before finish writes the result.
static void hashAfterPassword(const DataBuffer& password, const unsigned char* data, unsigned int n, Digest& digest) {
    HashState state(kSha1);
    state.add(password.getData2(), password.getSize());
    state.add(data, n);
    state.finish(digest);
}

// Each block of the mask is the hash of the one before, the first that of the salt.
static void applyJksMask(const DataBuffer& password, const unsigned char* salt, unsigned char* key, unsigned int n) {
    Digest block;
    memcpy(block, salt, kJksSaltSize);
    for (unsigned int i = 0; i < n; ++i) {
        // A new block is due every 20 bytes: a key of 45 bytes needs hashes at 0, 20 and 40, and
        // uses 5 bytes of the last. As the mask is applied by XOR, the same call masks and
        // unmasks.
        if (i % kJksDigestSize == 0) hashAfterPassword(password, block, kJksDigestSize, block);
        key[i] ^= block.bytes[i % kJksDigestSize];
    }
}

// The protector hashes the password as big-endian UTF-16. An empty one is valid and leaves units
// empty.
static bool getJksPassword(const XString& password, DataBuffer& units) {
    units.m_secure = true;
    return password.isEmpty() || password.getUtf16_be(false, units);
}

// The result is 40 bytes longer than the key: salt, masked key, digest. out must not be the buffer
// of keyDer, as it is wiped before the key is read.
bool Pkcs8::jksEncrypt(const XString& password, const DataBuffer& keyDer, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "jksEncrypt");
    out.m_secure = true;
    out.secureClear();
    DataBuffer units;
    if (keyDer.getSize() < kJksShortestKey || !getJksPassword(password, units)) return false;
    if (!ZelvaneRand::randomBytes(kJksSaltSize, out)) return failWith(log, "Failed to generate random data.");
    Digest check;
    // Taken from the key before it is masked, since jksDecrypt compares it with the unmasked one.
    hashAfterPassword(units, keyDer.getData2(), keyDer.getSize(), check);
    if (!out.append(keyDer) || !out.append(check, kJksDigestSize)) {
        out.secureClear();
        return false;
    }
    // Only the key is masked. For 100 bytes these are 20 to 119 of out; the salt in front and the
    // digest behind stay readable.
    applyJksMask(units, out.getData2(), out.getDataAt2(kJksSaltSize), keyDer.getSize());
    return true;
}

bool Pkcs8::jksDecrypt(const XString& password, const DataBuffer& protectedKey, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "jksDecrypt");
    out.m_secure = true;
    out.secureClear();
    DataBuffer units;
    // The least is 20 + 17 + 20 = 57 bytes. This must precede the subtraction below, which would
    // wrap around on shorter input.
    if (protectedKey.getSize() < kJksSaltSize + kJksShortestKey + kJksDigestSize || !getJksPassword(password, units))
        return false;
    const unsigned int keySize = protectedKey.getSize() - kJksSaltSize - kJksDigestSize;
    if (!out.appendRange2(protectedKey, kJksSaltSize, keySize)) return false;
    applyJksMask(units, protectedKey.getData2(), out.getData2(), keySize);
    Digest check;
    hashAfterPassword(units, out.getData2(), keySize, check);
    // The digest is the only check of the password, so damaged data give the same message as a
    // wrong one.
    if (equalInConstantTime(check, protectedKey.getDataAt2(kJksSaltSize + keySize), kJksDigestSize)) return true;
    log.LogError("Password is incorrect.");
    out.secureClear();
    return false;
}

bool Pkcs8::encapsulateJks(const DataBuffer& keyDer, const XString& password, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "encapsulateJks");
    out.secureClear();
    DataBuffer protectedKey;
    if (!jksEncrypt(password, keyDer, protectedKey, log)) return failWith(log, "JKS encrypt failed.");
    // The protector has no parameters, hence the NULL: its salt travels at the front of the
    // protected key.
    Asn1* algorithm = sequenceOf({Asn1::newOid(kJksProtectorOid), Asn1::newNull()});
    if (encodeAndRelease(sequenceOf({algorithm, octetsOf(protectedKey)}), out, log)) return true;
    return failWith(log, "PKCS8 encode to DER failed.");
}
