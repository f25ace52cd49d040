/*
 * Turns a password and a salt into keys, IVs and MAC keys by repeated hashing, and encrypts or
 * decrypts with the result. Encryption and decryption take the same path: createCipher finds the
 * cipher, deriveSettings derives the key and, for block ciphers, the IV, and the cipher then runs
 * over the whole input. They have to agree on password, truncation, hash, salt and iterations, or
 * the derived keys differ.
 */
#include "pki/pkcs/Pkcs12Pbe.h"

#include <algorithm>
#include <memory>

#include "core/base/PasswordRounds.h"
#include "core/log/LogContextExitor.h"
#include "core/strings/XString.h"
#include "crypto/cipher/_zvCrypt.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/hash/HashState.h"
#include "pki/pkcs/PbeSchemes.h"

// As often as it takes to fill whole blocks, the last time in part.
static bool appendRepeated(const DataBuffer& piece, unsigned int blockSize, DataBuffer& out) {
    // Example: a salt of 8 bytes and blocks of 64 give beyond = 8, so 56 more bytes follow. A
    // piece of 64 bytes gets none, and an empty one stays empty, which also keeps i % size from
    // dividing by zero.
    const unsigned int size = piece.getSize(), beyond = size % blockSize;
    if (!out.append(piece)) return false;
    for (unsigned int i = 0; beyond && i < blockSize - beyond; ++i) {
        if (!out.appendChar(piece.byteAt(i % size))) return false;
    }
    return true;
}

// Adds the digest, repeated to a block's length, and 1 to each block, as big-endian numbers.
static void addToBlocks(const unsigned char* digest, const HashAlgorithm& hash, DataBuffer& blocks) {
    for (unsigned int start = 0; start < blocks.getSize(); start += hash.blockSize) {
        unsigned char* block = blocks.getDataAt2(start);
        // Runs from the last byte to the first; carry starts as the 1 to be added. Example: 0xFF +
        // 0x01 + 1 = 0x101 stores 0x01 and carries 1. What overflows the first byte is dropped.
        for (unsigned int i = hash.blockSize, carry = 1; i-- > 0; carry >>= 8) {
            carry += block[i] + digest[i % hash.digestSize];
            block[i] = static_cast<unsigned char>(carry);
        }
    }
}

bool Pkcs12Pbe::deriveKey_pfx(const XString& password, bool truncateLongPassword, bool passwordAbsent,
                              const DataBuffer& salt, unsigned char purpose, int iterations, const HashAlgorithm& hash,
                              int n, DataBuffer& out, LogBase& log) {
    constexpr unsigned int kTruncatedSize = 64, kLeastBlockSize = 64;
    LogContextExitor context(log, "deriveKey_pfx", log.m_verboseLogging);
    out.m_secure = true;
    out.secureClear();
    // Checked before any hashing, since the count may come from a file.
    if (!checkPbeIterations(iterations, log)) return false;
    HashAlgorithm shape = hash;
    shape.blockSize = std::max(hash.blockSize, kLeastBlockSize);  // MD2 counts as MD5 does
    DataBuffer units, blocks;
    units.m_secure = blocks.m_secure = true;
    if (!password.isEmpty() && !password.getUtf16_be(false, units)) return false;
    // The terminating zero is part of the password: "ab" gives 00 61 00 62 00 00. An empty
    // password still gives 00 00, an absent one nothing, and that is what sets their keys apart.
    if (!(passwordAbsent && password.isEmpty()) && !units.appendUint16_be(0)) return false;
    // 31 characters and the terminator are just 64 bytes and stay whole. From 32 characters on,
    // the cut takes at least the terminator, so the keys differ from those of the full password.
    if (truncateLongPassword && units.getSize() > kTruncatedSize) units.resize(kTruncatedSize);
    // Salt and password are padded separately, and the salt comes first; another order would give
    // other keys.
    if (!appendRepeated(salt, shape.blockSize, blocks) || !appendRepeated(units, shape.blockSize, blocks)) return false;

    unsigned char diversifier[HashState::kMaxBlock];
    // The purpose byte fills a block of its own ahead of the rest, so one password and salt give
    // unrelated values for key, IV and MAC.
    memset(diversifier, purpose, sizeof diversifier);
    HashState state(hash);
    Digest digest;
    // One digest's worth per turn. Example: 24 bytes from a 20-byte digest take two turns, 20 and
    // then 4. With n at 0 or below the output is empty and the result true.
    for (unsigned int left = n > 0 ? static_cast<unsigned int>(n) : 0; left;) {
        state.restart();
        state.add(diversifier, shape.blockSize);
        state.add(blocks.getData2(), blocks.getSize());
        state.finish(digest);
        // Starts at 1 because the hash above was the first iteration.
        for (int i = 1; i < iterations; ++i) {
            state.restart();
            state.add(digest, hash.digestSize);
            state.finish(digest);
        }
        const unsigned int taken = std::min(left, hash.digestSize);
        if (!out.append(digest, taken)) return false;
        left -= taken;
        // Changes the input for the next turn, which would otherwise repeat the same digest.
        addToBlocks(digest, shape, blocks);
    }
    return true;
}

bool Pkcs12Pbe::deriveKey_pfx(const XString& password, bool truncateLongPassword, bool passwordAbsent,
                              const DataBuffer& salt, unsigned char purpose, int iterations, const char* hashName,
                              int n, DataBuffer& out, LogBase& log) {
    const int id = _zvHash::hashId(hashName, log);
    const HashAlgorithm* const hash = id < 0 ? nullptr : _zvHash::algorithmOf(id);
    return hash &&
           deriveKey_pfx(password, truncateLongPassword, passwordAbsent, salt, purpose, iterations, *hash, n, out, log);
}

static bool deriveSettings(const char* password, bool truncate, const char* hashName, const _zvCrypt& crypt,
                           int keyBits, const DataBuffer& salt, int iterations, _zvSymSettings& settings,
                           LogBase& log) {
    XString text;
    text.setSecureX(true);
    if (!text.appendUtf8(password)) return false;
    auto derive = [&](Pkcs12Pbe::Purpose purpose, int n, DataBuffer& out) {
        return Pkcs12Pbe::deriveKey_pfx(text, truncate, !password, salt, purpose, iterations, hashName, n, out, log);
    };
    settings.setKeyLength(keyBits, crypt.m_cryptAlgorithm);
    settings.m_rc2EffectiveKeyLength = static_cast<unsigned int>(keyBits);
    if (!derive(Pkcs12Pbe::kKey, keyBits / 8, settings.m_secretKey)) return failWith(log, "PKCS12 derive key failed.");
    // A cipher without blocks needs no IV.
    if (crypt.m_blockSize < 2) return true;
    DataBuffer iv;
    if (!derive(Pkcs12Pbe::kIv, static_cast<int>(crypt.m_blockSize), iv)) {
        return failWith(log, "PKCS12 derive IV failed.");
    }
    settings.setIV(iv);
    return true;
}

static std::unique_ptr<_zvCrypt> createCipher(int cipher, const char* failure, LogBase& log) {
    std::unique_ptr<_zvCrypt> crypt(_zvCrypt::createNewCrypt(cipher));
    if (!crypt) {
        log.LogError(failure);
        log.LogDataLong("encAlgId", cipher);
    }
    return crypt;
}

bool Pkcs12Pbe::encryptPkcs12(const char* password, bool truncateLongPassword, const char* hashName, int cipher,
                              int keyBits, const DataBuffer& salt, int iterations, const DataBuffer& in,
                              DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "encryptPkcs12");
    out.clear();
    const auto crypt = createCipher(cipher, "Invalid encryption algorithm ID for pkcs12 encrypt", log);
    _zvSymSettings settings;
    return crypt &&
           deriveSettings(password, truncateLongPassword, hashName, *crypt, keyBits, salt, iterations, settings, log) &&
           crypt->encryptAll(settings, in, out, log);
}

bool Pkcs12Pbe::decryptPkcs12(const char* password, bool truncateLongPassword, const char* hashName, int cipher,
                              int keyBits, const DataBuffer& salt, int iterations, const DataBuffer& in,
                              DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "decryptPkcs12");
    out.m_secure = true;
    out.secureClear();
    const auto crypt = createCipher(cipher, "Failed to create encryptor for PKCS12 decryption", log);
    _zvSymSettings settings;
    constexpr uint64_t kDigests = 3;  // for key and IV, each half as long as an HMAC
    // Taken before the derivation, so a refusal spares the work. Example: 2000 iterations count as
    // 3 * 2000 / 2 = 3000. The product is formed in 64 bits, as three times a large int wouldn't
    // fit in 32.
    return crypt && PasswordRounds::take(kDigests * static_cast<uint64_t>(std::max(iterations, 0)) / 2, log) &&
           deriveSettings(password, truncateLongPassword, hashName, *crypt, keyBits, salt, iterations, settings, log) &&
           crypt->decryptAll(settings, in, out, log);
}
