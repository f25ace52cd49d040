#include "crypto/kdf/_zvBcrypt.h"

#include <cstring>

#include "core/base/InputLimits.h"
#include "core/base/Wipe.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/strings/StringBuffer.h"
#include "crypto/ByteOrder.h"
#include "crypto/cipher/Blowfish.h"
#include "crypto/hash/HashState.h"
#include "crypto/random/ZelvaneRand.h"

static constexpr unsigned int kSaltSize = 16;
static constexpr unsigned int kSaltChars = 22;
static constexpr unsigned int kHashSize = 23;  // the last byte of the encrypted text is dropped
static constexpr int kMinCost = 4, kMaxCost = 31;

static const char kAlphabet[] = "./ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";

static void appendBase64(const unsigned char* p, unsigned int n, StringBuffer& out) {
    unsigned int bits = 0, numBits = 0;
    for (unsigned int i = 0; i < n; ++i) {
        bits = bits << 8 | p[i];
        for (numBits += 8; numBits >= 6; numBits -= 6) out.appendChar(kAlphabet[bits >> (numBits - 6) & 63]);
    }
    if (numBits) out.appendChar(kAlphabet[bits << (6 - numBits) & 63]);
}

static bool readSalt(const char* text, unsigned char* salt) {
    unsigned int bits = 0, numBits = 0, n = 0;
    for (unsigned int i = 0; i < kSaltChars; ++i) {
        const char* found = text[i] ? strchr(kAlphabet, text[i]) : nullptr;
        if (!found) return false;
        bits = bits << 6 | static_cast<unsigned int>(found - kAlphabet);
        numBits += 6;
        if (numBits < 8) continue;
        numBits -= 8;
        salt[n++] = static_cast<unsigned char>(bits >> numBits);
    }
    return true;
}

// The password counts with its terminating zero.
static void hashPassword(const char* password, int cost, const unsigned char* salt, unsigned char* hash) {
    uint32_t key[18], saltWords[18];
    Blowfish::repeatKey(reinterpret_cast<const unsigned char*>(password), strlen(password) + 1, key);
    Blowfish::repeatKey(salt, kSaltSize, saltWords);

    Blowfish cipher;
    cipher.start();
    cipher.mixKeyAndSalt(key, saltWords, kSaltSize / 4);
    for (uint64_t i = uint64_t{1} << cost; i; --i) {
        cipher.mixKey(key);
        cipher.mixKey(saltWords);
    }
    unsigned char text[25] = "OrpheanBeholderScryDoubt";
    for (int i = 0; i < 64; ++i) cipher.encryptBlocks(text, text, 3);
    memcpy(hash, text, kHashSize);
    wipeMemory(key, sizeof key);
    wipeStack();
}

static void writeHash(const char* password, const char* version, int cost, const unsigned char* salt,
                      StringBuffer& out) {
    unsigned char hash[kHashSize];
    hashPassword(password ? password : "", cost, salt, hash);
    out.setString(version);
    out.appendChar2(static_cast<char>('0' + cost / 10), static_cast<char>('0' + cost % 10));
    out.appendChar('$');
    appendBase64(salt, kSaltSize, out);
    appendBase64(hash, kHashSize, out);
}

bool _zvBcrypt::bcrypt(const char* password, int cost, StringBuffer& out, LogBase& log) const {
    if (cost < kMinCost || cost > kMaxCost) return failWith(log, "The bcrypt work factor must be from 4 to 31.");
    DataBuffer salt;
    if (!ZelvaneRand::randomBytes2(kSaltSize, salt, log)) return false;
    writeHash(password, m_version2b ? "$2b$" : "$2a$", cost, salt.getData2(), out);
    return true;
}

bool _zvBcrypt::bcrypt2(const char* password, const char* saltOrHash, StringBuffer& out, LogBase& log) {
    const char* p = saltOrHash ? saltOrHash : "";
    if (p[0] != '$' || p[1] != '2') return failWith(log, "The salt version is invalid.  Must begin with $2");
    if ((p[2] != 'a' && p[2] != 'b' && p[2] != 'y') || p[3] != '$') {
        return failWith(log, "The salt revision is invalid.  Must be a, b or y");
    }
    const char version[] = {'$', '2', p[2], '$', 0};
    p += 4;
    const bool hasCost = p[0] >= '0' && p[0] <= '9' && p[1] >= '0' && p[1] <= '9' && p[2] == '$';
    const int cost = hasCost ? (p[0] - '0') * 10 + p[1] - '0' : 0;
    if (cost < kMinCost || cost > kMaxCost) return failWith(log, "The work factor of the salt is invalid.");
    p += 3;
    if (strlen(p) < kSaltChars) return failWith(log, "salt is too short.");
    unsigned char salt[kSaltSize];
    if (!readSalt(p, salt)) return failWith(log, "The salt has invalid characters.");
    writeHash(password, version, cost, salt, out);
    return true;
}

// ---- OpenSSH key files ----

static constexpr unsigned int kPbkdfBlock = 32;

// Two blocks of output, made side by side.
struct BlockPair {
    unsigned char bytes[2][kPbkdfBlock];
};

// The inputs are SHA-512 digests. 18 words of a repeated 64-byte key are its 16 and the first two again.
static void hashDigests(const Digest& passwordDigest, const Digest (&saltDigests)[2], BlockPair& out) {
    uint32_t password[18], salts[2][18];
    Blowfish ciphers[2];
    Blowfish::repeatKey(passwordDigest.bytes, 64, password);
    for (int k = 0; k < 2; ++k) {
        Blowfish::repeatKey(saltDigests[k].bytes, 64, salts[k]);
        ciphers[k].start();
        ciphers[k].mixKeyAndSalt(password, salts[k], 16);
    }
    for (int i = 0; i < 64; ++i) {
        Blowfish::mixKeys(ciphers, {salts[0], salts[1]});
        Blowfish::mixKeys(ciphers, {password, password});
    }
    unsigned char text[kPbkdfBlock + 1];
    for (int k = 0; k < 2; ++k) {
        memcpy(text, "OxychromaticBlowfishSwatDynamite", sizeof text);
        for (int i = 0; i < 64; ++i) ciphers[k].encryptBlocks(text, text, kPbkdfBlock / 8);
        for (unsigned int i = 0; i < kPbkdfBlock; i += 4) storeLe32(out.bytes[k] + i, loadBe32(text + i));
    }
    wipeMemory(password, sizeof password);
    wipeMemory(salts, sizeof salts);
    wipeMemory(text, sizeof text);
}

bool _zvBcrypt::pbkdf(const void* password, size_t passwordLength, const void* salt, size_t saltLength,
                      unsigned int rounds, unsigned char* out, size_t length) {
    constexpr size_t kMaxLength = 1024;
    if (!password || !salt || !out || passwordLength == 0 || saltLength == 0) return false;
    if (rounds == 0 || rounds > InputLimits::kBcryptRounds || length == 0 || length > kMaxLength) return false;

    Digest passwordDigest, saltDigests[2];
    BlockPair blocks, sums;
    digestOf(kSha512, password, passwordLength, passwordDigest);
    // The bytes of each block are spread over the whole output.
    const size_t numBlocks = (length + kPbkdfBlock - 1) / kPbkdfBlock;
    for (size_t first = 0; first < numBlocks; first += 2) {
        for (size_t k = 0; k < 2; ++k) {
            unsigned char counter[4];
            storeBe32(counter, static_cast<uint32_t>(first + k + 1));
            HashState salted(kSha512);
            salted.add(salt, saltLength);
            salted.add(counter, sizeof counter);
            salted.finish(saltDigests[k]);
        }
        hashDigests(passwordDigest, saltDigests, blocks);
        sums = blocks;
        for (unsigned int i = 1; i < rounds; ++i) {
            for (int k = 0; k < 2; ++k) digestOf(kSha512, blocks.bytes[k], kPbkdfBlock, saltDigests[k]);
            hashDigests(passwordDigest, saltDigests, blocks);
            for (int k = 0; k < 2; ++k) {
                for (unsigned int j = 0; j < kPbkdfBlock; ++j) sums.bytes[k][j] ^= blocks.bytes[k][j];
            }
        }
        for (size_t number = first; number < first + 2 && number < numBlocks; ++number) {
            for (size_t i = 0; i < kPbkdfBlock && i * numBlocks + number < length; ++i)
                out[i * numBlocks + number] = sums.bytes[number - first][i];
        }
    }
    wipeMemory(&blocks, sizeof blocks);
    wipeMemory(&sums, sizeof sums);
    wipeStack();
    return true;
}
