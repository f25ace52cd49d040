#include <algorithm>
#include <memory>

#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "crypto/cipher/EitherKey.h"
#include "crypto/cipher/legacy/_zvCryptDes.h"
#include "crypto/cipher/legacy/_zvCryptRc2.h"
#include "crypto/CryptDefs.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/hash/_zvMd5.h"
#include "crypto/kdf/Pkcs5.h"

static bool run(bool encrypt, _zvCrypt& crypt, _zvSymSettings& settings, const DataBuffer& in, DataBuffer& out,
                LogBase& log) {
    return encrypt ? crypt.encryptAll(settings, in, out, log) : crypt.decryptAll(settings, in, out, log);
}

// ---- PBES1 ----

static constexpr unsigned int kPbes1KeySize = 8, kPbes1IvSize = 8;

static bool pbes1(bool encrypt, const DataBuffer& derived, int cipherId, const DataBuffer& in, DataBuffer& out,
                  LogBase& log) {
    constexpr unsigned int kKeySize = kPbes1KeySize, kIvSize = kPbes1IvSize;
    _zvSymSettings settings;
    settings.m_secretKey.append(derived.getData2(), kKeySize);
    settings.setIV2(derived.getData2() + kKeySize, kIvSize);
    if (cipherId == _zvCrypt::kDes) {
        settings.setKeyLength(56, _zvCrypt::kDes);
        _zvCryptDes des;
        return run(encrypt, des, settings, in, out, log);
    }
    if (cipherId != _zvCrypt::kRc2) {
        log.LogInfo("Using RC2.  Underlying decryption algorithm for PBES1 must be either DES or RC2.");
    }
    settings.m_keyLength = 64;
    settings.m_rc2EffectiveKeyLength = 64;
    _zvCryptRc2 rc2;
    return run(encrypt, rc2, settings, in, out, log);
}

bool Pkcs5::Pbes1Encrypt(const char* password, const char* hashName, int cipherId, const DataBuffer& salt,
                         int iterations, const DataBuffer& in, DataBuffer& out, LogBase& log) {
    DataBuffer derived;
    out.secureClear();
    return Pbkdf1(password, hashName, salt, iterations, kPbes1KeySize + kPbes1IvSize, derived, log) &&
           pbes1(true, derived, cipherId, in, out, log);
}

bool Pkcs5::Pbes1Decrypt(const char* password, const char* hashName, int cipherId, const DataBuffer& salt,
                         int iterations, const DataBuffer& in, DataBuffer& out, LogBase& log) {
    constexpr int kSize = kPbes1KeySize + kPbes1IvSize;
    LogNull quiet;
    DataBuffer derived;
    out.secureClear();
    const int hashId = CryptDefs::hashAlg_strToInt(hashName);
    const bool filledUp =
        hashId == _zvHash::idGost || (hashId >= _zvHash::idBlake2b128 && hashId <= _zvHash::idBlake2b512);
    const unsigned int digestSize = _zvHash::hashLen(filledUp ? hashId : int{_zvHash::idSha1});
    return decryptWithEither(
        in, out,
        [&](DataBuffer& plain) {
            return Pbkdf1(password, hashName, salt, iterations, kSize, derived, quiet) &&
                   pbes1(false, derived, cipherId, in, plain, log);
        },
        [&](DataBuffer& plain) {
            return hashId != _zvHash::idSha1 && Pbkdf1Sha1(password, digestSize, salt, iterations, kSize, derived) &&
                   pbes1(false, derived, cipherId, in, plain, quiet);
        });
}

// ---- PBES2 ----

static bool pbes2(bool encrypt, const char* password, const char* prfHashName, int cipherId, int keyBits,
                  int rc2EffectiveBits, const DataBuffer& salt, int iterations, const DataBuffer& iv,
                  const DataBuffer& in, DataBuffer& out, LogBase& log) {
    out.secureClear();
    _zvSymSettings settings;
    DataBuffer& key = settings.m_secretKey;
    if (cipherId == Pkcs5::kAesKeyWrap) {
        if (!Pkcs5::Pbkdf2(password, prfHashName, salt, iterations, keyBits / 8, key, log)) return false;
        return encrypt ? _zvCrypt::aesKeyWrap(key, in, out, log) : _zvCrypt::aesKeyUnwrap(key, in, out, log);
    }
    const std::unique_ptr<_zvCrypt> crypt(_zvCrypt::createNewCrypt(cipherId));
    if (!crypt) {
        log.LogError(encrypt ? "Encryption algorithm ID is invalid for PBES2 encrypt"
                             : "Encryption algorithm ID is invalid for PBES2 decrypt");
        log.LogDataLong("cipherId", cipherId);
        return false;
    }
    if (!Pkcs5::Pbkdf2(password, prfHashName, salt, iterations, keyBits / 8, key, log)) return false;
    settings.setKeyLength(keyBits, cipherId);
    settings.m_rc2EffectiveKeyLength = static_cast<unsigned int>(rc2EffectiveBits);
    settings.setIV(iv);
    return run(encrypt, *crypt, settings, in, out, log);
}

bool Pkcs5::Pbes2Encrypt(const char* password, const char* prfHashName, int cipherId, int keyBits, int rc2EffectiveBits,
                         const DataBuffer& salt, int iterations, const DataBuffer& iv, const DataBuffer& in,
                         DataBuffer& out, LogBase& log) {
    return pbes2(true, password, prfHashName, cipherId, keyBits, rc2EffectiveBits, salt, iterations, iv, in, out, log);
}

bool Pkcs5::Pbes2Decrypt(const char* password, const char* prfHashName, int cipherId, int keyBits, int rc2EffectiveBits,
                         const DataBuffer& salt, int iterations, const DataBuffer& iv, const DataBuffer& in,
                         DataBuffer& out, LogBase& log) {
    LogContextExitor logContext(log, "pbes2Decrypt");
    LogNull quiet;
    const auto decrypt = [&](const char* hashName, DataBuffer& plain, LogBase& to) {
        return pbes2(false, password, hashName, cipherId, keyBits, rc2EffectiveBits, salt, iterations, iv, in, plain,
                     to);
    };
    const int hashId = CryptDefs::hashAlg_strToInt(prfHashName);
    if (hashId == _zvHash::idSha1) return decrypt(prfHashName, out, log);
    return decryptWithEither(
        in, out, [&](DataBuffer& plain) { return decrypt(prfHashName, plain, hashId > 0 ? log : quiet); },
        [&](DataBuffer& plain) { return decrypt("sha1", plain, quiet); });
}

// ---- Java's scheme ----

bool Pkcs5::PBEWithMD5AndTripleDES_crypt(bool encrypt, const char* password, const DataBuffer& salt, int iterations,
                                         const DataBuffer& in, DataBuffer& out, LogBase& log) {
    constexpr unsigned int kSaltSize = 8, kHalf = 4, kDigest = 16, kKeySize = 24;
    out.secureClear();
    if (!password || salt.getSize() != kSaltSize || iterations < 1) {
        log.LogError("This encryption needs a password, a salt of 8 bytes and an iteration count.");
        return false;
    }
    unsigned char halves[kSaltSize];
    memcpy(halves, salt.getData2(), kSaltSize);
    // Equal halves would give equal keys.
    if (!memcmp(halves, halves + kHalf, kHalf)) std::reverse(halves, halves + kHalf);

    // Each half gives one digest; together they are the key and the IV.
    unsigned char derived[2 * kDigest];
    const unsigned int passwordSize = static_cast<unsigned int>(strlen(password));
    _zvMd5 md5;
    for (int i = 0; i < 2; i++) {
        unsigned char* digest = derived + kDigest * i;
        memcpy(digest, halves + kHalf * i, kHalf);
        for (int j = 0; j < iterations; j++) {
            md5.initialize();
            md5.update(digest, j ? kDigest : kHalf);
            md5.update(reinterpret_cast<const unsigned char*>(password), passwordSize);
            md5.final(digest);
        }
    }

    _zvSymSettings settings;
    settings.setKeyLength(168, _zvCrypt::kTripleDes);
    settings.m_secretKey.append(derived, kKeySize);
    settings.setIV2(derived + kKeySize, 8);
    wipeMemory(derived, sizeof derived);
    _zvCryptDes des;
    if (!run(encrypt, des, settings, in, out, log)) return false;
    // Padding that was right has been removed.
    if (encrypt || out.getSize() < in.getSize()) return true;
    out.secureClear();
    log.LogError("The padding is wrong; so the password may be, too.");
    return false;
}
