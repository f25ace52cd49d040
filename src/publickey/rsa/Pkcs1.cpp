/*
 * Builds and opens the padded blocks that RSA works on; the RSA calculation itself is done by the
 * callers. Each encoder derives the block's length from the modulus bits and appends the block to
 * `out`. PSS and OAEP share applyMask, which works by XOR, so that the same call puts a mask on
 * and takes it off. The decoders of encrypted blocks gather their findings in masks and branch on
 * the contents only at the end, whereas those of signatures return at the first mismatch.
 */
#include "publickey/rsa/Pkcs1.h"

#include <cstdint>
#include <cstring>

#include "core/base/Wipe.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "crypto/ConstantTime.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/random/ZelvaneRand.h"

// kMostHash is the size of the digest buffers on the stack, so no hash id that gets here may have
// a longer digest.
static constexpr unsigned int kMostHash = 64, kLeastPadding = 8;

// All ones when x is 0, else 0, without a branch.
static inline uint32_t maskIfZero(uint32_t x) {
    // The empty assembly makes the value unknown to the compiler, which could otherwise turn the
    // arithmetic back into a branch.
    asm("" : "+r"(x));
    // For every x but 0, x or its negative has the top bit set: 5 gives 1 after the shift, then 0.
    // For 0 the shift gives 0, and subtracting 1 gives all ones.
    return ((x | (0 - x)) >> 31) - 1;
}
static inline uint32_t select(uint32_t mask, uint32_t a, uint32_t b) { return b ^ ((a ^ b) & mask); }

// Without a hash of its own, a padding is made with SHA-1.
static int paddingHash(int id) { return id == _zvHash::idNone ? _zvHash::idSha1 : id; }

// Rounds up: 2047 and 2048 bits both take 256 bytes, 2049 take 257.
static unsigned int bytesOf(unsigned int modulusBits) { return modulusBits / 8 + (modulusBits % 8 ? 1 : 0); }

// The new bytes are zero, and the encoders rely on that for their zero padding and OAEP's first
// byte. The pointer holds only until `out` grows again.
static unsigned char* appendBytes(DataBuffer& out, unsigned int n) {
    unsigned char* p = out.getAppendPtr(n);
    if (p) {
        memset(p, 0, n);
        out.addToSize(n);
    }
    return p;
}

// ---- Version 1.5 ----

bool Pkcs1::v1_5_encode(const unsigned char* data, unsigned int n, int blockType, unsigned int modulusBits,
                        DataBuffer& out, LogBase& log) {
    const unsigned int length = bytesOf(modulusBits);
    // The three bytes are the leading 0, the block type and the 0 behind the padding. With 2048
    // bits, 256 - 11 leaves 245 bytes for the data. The first test keeps the subtraction from
    // wrapping.
    if (length < kLeastPadding + 3 || n > length - kLeastPadding - 3) {
        return failWith(log, "PKCS v1.5 message length too large");
    }
    unsigned int padding = length - 3 - n;
    if (!out.appendChar2(0, static_cast<unsigned char>(blockType))) return false;
    if (blockType == kSignature) {
        if (!out.appendCharN(0xFF, padding)) return false;
    } else {
        DataBuffer random;
        // The first zero ends the padding, so none may occur within it. Zeros are removed and only
        // the shortfall is drawn again: 100 bytes with one zero among them leave 1 for the next
        // round.
        while (padding) {
            random.secureClear();
            if (!ZelvaneRand::randomBytes2(padding, random, log)) return false;
            random.removeByteValue(0);
            if (!out.append(random)) return false;
            padding -= random.getSize();
        }
    }
    return out.appendChar(0) && out.append(data, n);
}

static bool decodeSignatureBlock(const unsigned char* block, unsigned int n, DataBuffer& out) {
    unsigned int i = 2;
    if (n < kLeastPadding + 3 || block[0] != 0 || block[1] != 1) return false;
    while (i < n && block[i] == 0xFF) ++i;
    // `i` is at the first byte that isn't FF. Eight of them from index 2 on put it at 10, the
    // least allowed. That byte must be the separator; nothing need follow it.
    return i >= 2 + kLeastPadding && i < n && block[i] == 0 && out.append(block + i + 1, n - i - 1);
}

// Every failure of an encrypted block ends here with the same messages, so the log doesn't tell
// which condition failed.
static bool failAsForeign(unsigned int blockSize, LogBase& log) {
    log.LogData("cause", "The data were encrypted for another key, or with another padding.");
    log.LogError("Invalid PKCS v1.5 PS length");
    log.LogDataUint32("Packet", blockSize);
    return false;
}

bool Pkcs1::v1_5_decode(const unsigned char* block, unsigned int n, int blockType, DataBuffer& out, LogBase& log) {
    if (blockType == kSignature) return decodeSignatureBlock(block, n, out);

    // The whole block is read, and only the last line decides. Conditions are all ones or 0.
    if (n < kLeastPadding + 3) return failAsForeign(n, log);
    uint32_t end = 0, searching = ~0u;  // `end` is where the padding's zero is
    for (unsigned int i = 2; i < n; ++i) {
        // All ones only at the first zero byte; after it `searching` is 0 and later zeros of the
        // message change nothing.
        const uint32_t isEnd = maskIfZero(block[i]) & searching;
        end = select(isEnd, i, end);
        searching &= ~isEnd;
    }
    const uint32_t hasRightStart = maskIfZero(block[0]) & maskIfZero(block[1] ^ uint32_t{kEncryption});
    // Computes 9 - end. From end = 10 on this wraps and sets the top bit, which becomes all ones;
    // 9 or less, including the 0 of a search without result, gives 0.
    const uint32_t isPaddingLongEnough = 0 - ((2 + kLeastPadding - 1 - end) >> 31);
    if (hasRightStart & ~searching & isPaddingLongEnough) return out.append(block + end + 1, n - end - 1);
    return failAsForeign(n, log);
}

// ---- The mask generation function ----

static void applyMask(const unsigned char* seed, unsigned int seedLen, int hashId, unsigned char* data,
                      unsigned int n) {
    hashId = paddingHash(hashId);
    const unsigned int step = _zvHash::hashLen(hashId);
    DataBuffer input;
    input.m_secure = true;
    // Reserves the four bytes of the counter behind the seed; each round overwrites them, high
    // byte first, and hashes both together.
    if (!input.append(seed, seedLen) || !input.appendUint32_be(0)) return;
    unsigned char mask[kMostHash];
    for (unsigned int at = 0, counter = 0; at < n; at += step, ++counter) {
        unsigned char* p = input.getData2() + seedLen;
        p[0] = static_cast<unsigned char>(counter >> 24);
        p[1] = static_cast<unsigned char>(counter >> 16);
        p[2] = static_cast<unsigned char>(counter >> 8);
        p[3] = static_cast<unsigned char>(counter);
        _zvHash::doHash(input.getData2(), input.getSize(), hashId, mask);
        // The last digest is cut to what is left: 223 bytes with a 32-byte hash take seven rounds,
        // the last using 31 bytes.
        for (unsigned int i = 0; i < step && at + i < n; ++i) data[at + i] ^= mask[i];
    }
    // With the mask, whoever has the masked bytes has the plain ones.
    wipeMemory(mask, sizeof mask);
}

// ---- PSS: zeros, 01 and the salt under a mask; then the hash of eight zeros, the hash and the salt; then BC ----

static constexpr unsigned char kTrailer = 0xBC;

static void hashWithSalt(const unsigned char* hash, unsigned int n, const unsigned char* salt, unsigned int saltLen,
                         int hashId, unsigned char* digest) {
    DataBuffer input;
    input.appendCharN(0, 8);
    input.append(hash, n);
    input.append(salt, saltLen);
    _zvHash::doHash(input.getData2(), input.getSize(), hashId, digest);
}

unsigned int Pkcs1::pss_selectSaltLen(int hashId, unsigned int modulusBits) {
    // The block covers one bit less than the modulus, rounded up to bytes: 256 bytes for 2048
    // bits, and still 256 for 2049, where the modulus has 257.
    const unsigned int length = (modulusBits + 6) / 8, hashLen = _zvHash::hashLen(paddingHash(hashId));
    if (length < hashLen + 2) return 0;
    // The two bytes are the 01 before the salt and the trailer. With 1024 bits and SHA-512, 128 -
    // 64 - 2 leaves a salt of 62 bytes, not 64.
    const unsigned int room = length - hashLen - 2;
    return hashLen < room ? hashLen : room;
}

bool Pkcs1::pss_encode(const unsigned char* hash, unsigned int n, int hashId, int saltLen, unsigned int modulusBits,
                       DataBuffer& out, LogBase& log, int mgfHash) {
    if (!hash || !n) return failWith(log, "Null or zero-length input to PSS encoder");
    hashId = paddingHash(hashId);
    const unsigned int length = (modulusBits + 6) / 8, hashLen = _zvHash::hashLen(hashId);
    if (length < hashLen + 2) return failWith(log, "Invalid size(s) in PSS encoding");
    const unsigned int room = length - hashLen - 2, maskedLen = length - hashLen - 1;
    unsigned int saltSize = saltLen < 0 ? hashLen : static_cast<unsigned int>(saltLen);
    if (saltSize > room) saltSize = room;
    DataBuffer salt;
    if (!ZelvaneRand::randomBytes2(saltSize, salt, log)) return false;

    unsigned char digest[kMostHash];
    hashWithSalt(hash, n, salt.getData2(), saltSize, hashId, digest);
    unsigned char* p = appendBytes(out, length);
    if (!p) return false;
    // With 2048 bits, SHA-256 and a 32-byte salt, the 01 is at 190, the salt at 191 to 222, the
    // digest at 223 to 254 and the trailer at 255.
    p[maskedLen - saltSize - 1] = 1;
    if (saltSize) memcpy(p + maskedLen - saltSize, salt.getData2(), saltSize);
    applyMask(digest, hashLen, mgfHash ? paddingHash(mgfHash) : hashId, p, maskedLen);
    // Must follow the masking, which fills these bits again. Clearing them keeps the number below
    // the modulus: 2048 bits clear one bit, 2049 none.
    p[0] &= static_cast<unsigned char>(0xFF >> (8 * length - (modulusBits - 1)));
    memcpy(p + maskedLen, digest, hashLen);
    p[length - 1] = kTrailer;
    return true;
}

bool Pkcs1::pss_decode(const unsigned char* block, unsigned int n, const unsigned char* hash, unsigned int hashLength,
                       int hashId, int mgfHash, unsigned int modulusBits, bool& valid) {
    valid = false;
    hashId = paddingHash(hashId);
    const unsigned int length = (modulusBits + 6) / 8, hashLen = _zvHash::hashLen(hashId);
    if (n < length || length < hashLen + 2) return false;
    // Where the modulus is a byte longer than the PSS block, as with 2049 bits, the extra leading
    // byte must be 0.
    for (; n > length; --n, ++block)
        if (*block) return false;
    const unsigned int maskedLen = length - hashLen - 1, spare = 8 * length - (modulusBits - 1);
    if (block[length - 1] != kTrailer || block[0] >> (8 - spare)) return false;

    const unsigned char* digest = block + maskedLen;
    DataBuffer masked;
    if (!masked.append(block, maskedLen)) return false;
    unsigned char* p = masked.getData2();
    applyMask(digest, hashLen, mgfHash, p, maskedLen);
    // The sender cleared these bits after masking, so unmasking leaves bits of the mask in them.
    p[0] &= static_cast<unsigned char>(0xFF >> spare);
    unsigned int i = 0;
    while (i < maskedLen && p[i] == 0) ++i;
    if (i == maskedLen || p[i] != 1) return false;
    ++i;
    unsigned char expected[kMostHash];
    // Whatever follows the 01 is the salt, so its length needs no parameter.
    hashWithSalt(hash, hashLength, p + i, maskedLen - i, hashId, expected);
    valid = !memcmp(expected, digest, hashLen);
    return true;
}

// ---- OAEP: 00, then a seed and the data block, each under a mask made from the other. The data block has the label's
// hash, zeros, 01 and the message. ----

bool Pkcs1::oaep_encode(const unsigned char* data, unsigned int n, const unsigned char* label, unsigned int labelLen,
                        int hashId, int mgfHash, unsigned int modulusBits, DataBuffer& out, LogBase& log) {
    hashId = paddingHash(hashId);
    const unsigned int length = bytesOf(modulusBits), hashLen = _zvHash::hashLen(hashId);
    // Two digests, the leading 0 and the 01 are taken off: 2048 bits and SHA-256 leave 190 bytes
    // for the message.
    if (length < 2 * hashLen + 2 || n > length - 2 * hashLen - 2) return failWith(log, "OAEP message length too large");
    DataBuffer random;
    if (!ZelvaneRand::randomBytes2(hashLen, random, log)) return false;
    unsigned char* seed = appendBytes(out, length);
    if (!seed) return false;
    ++seed;
    unsigned char* block = seed + hashLen;
    const unsigned int blockLen = length - hashLen - 1;
    memcpy(seed, random.getData2(), hashLen);
    unsigned char labelHash[kMostHash];
    _zvHash::doHash(label, labelLen, hashId, labelHash);
    memcpy(block, labelHash, hashLen);
    block[blockLen - n - 1] = 1;
    if (n) memcpy(block + blockLen - n, data, n);
    // The order matters: the block is masked from the plain seed, then the seed from the masked
    // block. oaep_decode undoes the second step first.
    applyMask(seed, hashLen, mgfHash, block, blockLen);
    applyMask(block, blockLen, mgfHash, seed, hashLen);
    return true;
}

bool Pkcs1::oaep_decode(const unsigned char* given, unsigned int n, const unsigned char* label, unsigned int labelLen,
                        int hashId, int mgfHash, DataBuffer& out) {
    hashId = paddingHash(hashId);
    const unsigned int hashLen = _zvHash::hashLen(hashId);
    DataBuffer copy;
    copy.m_secure = true;
    // `n` must count the leading zero byte, since the seed is taken from index 1.
    if (n < 2 * hashLen + 2 || !copy.append(given, n)) return false;
    unsigned char *seed = copy.getData2() + 1, *block = seed + hashLen;
    const unsigned int blockLen = n - hashLen - 1;
    applyMask(block, blockLen, mgfHash, seed, hashLen);
    applyMask(seed, hashLen, mgfHash, block, blockLen);

    // All conditions are collected, and only the last line decides: knowing which one failed is enough to decrypt.
    unsigned char labelHash[kMostHash];
    _zvHash::doHash(label, labelLen, hashId, labelHash);
    uint32_t wrong = given[0], start = 0, searching = ~0u;
    for (unsigned int i = 0; i < hashLen; ++i) wrong |= static_cast<uint32_t>(labelHash[i] ^ block[i]);
    for (unsigned int i = hashLen; i < blockLen; ++i) {
        const uint32_t isOne = maskIfZero(block[i] ^ 1u) & searching;
        start = select(isOne, i + 1, start);
        searching &= ~isOne;
        // `searching` is still all ones before the 01, so any byte there other than 0 counts as
        // wrong. It is cleared first at the 01 itself, which therefore doesn't count, nor does the
        // message behind it.
        wrong |= searching & block[i];
    }
    // `searching` is left over when there was no 01 at all. A 01 in the last place is valid and
    // gives an empty message.
    if (wrong | searching) return false;
    return out.append(block + start, blockLen - start);
}
