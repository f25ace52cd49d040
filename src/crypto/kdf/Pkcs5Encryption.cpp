#include <algorithm>
#include <memory>

#include "core/log/LogNull.h"
#include "crypto/cipher/legacy/_zvCryptDes.h"
#include "crypto/CryptDefs.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/hash/_zvMd5.h"
#include "crypto/kdf/Pkcs5.h"

// ---- The ciphers of PBES1 and PBES2 ----

using Cipher = std::unique_ptr<_zvCrypt>;

// The cipher that the names say, or the one that earlier versions would have made under them (Pkcs5.h), if that fits
// the padding better. One byte of padding may be there by chance.
template <typename NewFormer>
static _zvCrypt* chooseByPadding(Cipher likelier, const NewFormer& newFormer, const DataBuffer& ending,
                                 _zvSymSettings& settings) {
    const unsigned int padding = likelier ? likelier->paddingBehind(settings, ending) : 0;
    if (padding > 1) return likelier.release();
    _zvSymSettings formerSettings;
    Cipher former = newFormer(formerSettings);
    if (!former || (likelier && former->paddingBehind(formerSettings, ending) <= padding)) return likelier.release();
    settings.copySymSettings(formerSettings);
    return former.release();
}

static constexpr unsigned int kPbes1KeySize = 8, kPbes1IvSize = 8;

static Cipher pbes1Cipher(const DataBuffer& derived, int cipherId, _zvSymSettings& settings) {
    if (derived.getSize() < kPbes1KeySize + kPbes1IvSize) return nullptr;
    const bool isDes = cipherId == _zvCrypt::kDes;
    settings.m_secretKey.append(derived.getData2(), kPbes1KeySize);
    settings.setIV2(derived.getData2() + kPbes1KeySize, kPbes1IvSize);
    settings.m_keyLength = isDes ? 56 : 64;
    settings.m_rc2EffectiveKeyLength = 64;
    return Cipher(_zvCrypt::createNewCrypt(isDes ? _zvCrypt::kDes : _zvCrypt::kRc2));
}

_zvCrypt* Pkcs5::newPbes1Cipher(const char* password, const char* hashName, int cipherId, const DataBuffer& salt,
                                int iterations, const DataBuffer* ending, _zvSymSettings& settings, LogBase& log) {
    constexpr int kSize = kPbes1KeySize + kPbes1IvSize;
    if (cipherId != _zvCrypt::kDes && cipherId != _zvCrypt::kRc2)
        log.LogInfo("Using RC2.  Underlying decryption algorithm for PBES1 must be either DES or RC2.");
    LogNull quiet;
    DataBuffer derived;
    Cipher cipher;
    if (Pbkdf1(password, hashName, salt, iterations, kSize, derived, ending ? quiet : log))
        cipher = pbes1Cipher(derived, cipherId, settings);
    if (!ending) return cipher.release();

    const auto newFormer = [&](_zvSymSettings& to) {
        const int hashId = CryptDefs::hashAlg_strToInt(hashName);
        const bool filledUp =
            hashId == _zvHash::idGost || (hashId >= _zvHash::idBlake2b128 && hashId <= _zvHash::idBlake2b512);
        const unsigned int digestSize = _zvHash::hashLen(filledUp ? hashId : int{_zvHash::idSha1});
        const bool isOther = hashId != _zvHash::idSha1;
        return isOther && Pbkdf1Sha1(password, digestSize, salt, iterations, kSize, derived)
                   ? pbes1Cipher(derived, cipherId, to)
                   : nullptr;
    };
    return chooseByPadding(std::move(cipher), newFormer, *ending, settings);
}

_zvCrypt* Pkcs5::newPbes2Cipher(const char* password, const char* prfHashName, int cipherId, int keyBits,
                                int rc2EffectiveBits, const DataBuffer& salt, int iterations, const DataBuffer& iv,
                                const DataBuffer* ending, _zvSymSettings& settings, LogBase& log) {
    const auto keyed = [&](const char* hashName, _zvSymSettings& to, LogBase& reportTo) {
        Cipher cipher(_zvCrypt::createNewCrypt(cipherId));
        if (!Pbkdf2(password, hashName, salt, iterations, keyBits / 8, to.m_secretKey, reportTo)) cipher.reset();
        to.setKeyLength(keyBits, cipherId);
        to.m_rc2EffectiveKeyLength = static_cast<unsigned int>(rc2EffectiveBits);
        to.setIV(iv);
        return cipher;
    };
    if (!Cipher(_zvCrypt::createNewCrypt(cipherId))) {
        log.LogError(ending ? "Encryption algorithm ID is invalid for PBES2 decrypt"
                            : "Encryption algorithm ID is invalid for PBES2 encrypt");
        log.LogDataLong("cipherId", cipherId);
        return nullptr;
    }
    const int hashId = CryptDefs::hashAlg_strToInt(prfHashName);
    LogNull quiet;
    Cipher cipher = keyed(prfHashName, settings, !ending || hashId > 0 ? log : quiet);
    if (!ending || hashId == _zvHash::idSha1) return cipher.release();
    return chooseByPadding(
        std::move(cipher), [&](_zvSymSettings& to) { return keyed("sha1", to, quiet); }, *ending, settings);
}

bool Pkcs5::Pbes1Decrypt(const char* password, const char* hashName, int cipherId, const DataBuffer& salt,
                         int iterations, const DataBuffer& in, DataBuffer& out, LogBase& log) {
    out.secureClear();
    DataBuffer ending;
    _zvCrypt::endingOf(in, ending);
    _zvSymSettings settings;
    const Cipher cipher(newPbes1Cipher(password, hashName, cipherId, salt, iterations, &ending, settings, log));
    return cipher && cipher->decryptAll(settings, in, out, log);
}

// ---- Java's scheme ----

bool Pkcs5::PBEWithMD5AndTripleDES_crypt(bool encrypt, const char* password, const DataBuffer& salt, int iterations,
                                         const DataBuffer& in, DataBuffer& out, LogBase& log) {
    constexpr unsigned int kSaltSize = 8, kHalf = 4, kDigest = 16, kKeySize = 24;
    out.secureClear();
    if (!password || salt.getSize() != kSaltSize || iterations < 1) {
        return failWith(log, "This encryption needs a password, a salt of 8 bytes and an iteration count.");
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
    settings.setIV2(derived + kKeySize, sizeof derived - kKeySize);
    wipeMemory(derived, sizeof derived);
    _zvCryptDes des;
    if (encrypt) return des.encryptAll(settings, in, out, log);
    if (!des.decryptAll(settings, in, out, log)) return false;
    if (out.getSize() < in.getSize()) return true;  // padding that was right has been removed
    out.secureClear();
    return failWith(log, "The padding is wrong; so the password may be, too.");
}
