/*
 * Runs the cipher's 16 rounds on pairs of 32-bit words and fills its tables by encrypting with
 * them while they change. setKey does the plain schedule: repeatKey, start, mixKey. The same steps
 * can be called one by one, and mixing builds on the tables as they stand. Within a mixing method
 * each encryption depends on the one before, so the order of the pairs is part of the result.
 */
#include "crypto/cipher/Blowfish.h"

#include "core/base/Wipe.h"
#include "crypto/ByteOrder.h"
#include "crypto/PiWords.h"

static inline uint32_t substitute(const uint32_t (*s)[256], uint32_t x) {
    return ((s[0][x >> 24] + s[1][x >> 16 & 255]) ^ s[2][x >> 8 & 255]) + s[3][x & 255];
}

static inline __attribute__((always_inline)) void encrypt(const uint32_t* p, const uint32_t (*s)[256], uint32_t& left,
                                                          uint32_t& right) {
    // The halves trade roles from round to round instead of being swapped, so one pass makes two
    // rounds and y ends up as the left half.
    uint32_t x = left ^ p[0], y = right;
#pragma GCC unroll 8
    for (int i = 1; i < 17; i += 2) {
        y ^= substitute(s, x) ^ p[i];
        x ^= substitute(s, y) ^ p[i + 1];
    }
    left = y ^ p[17];
    right = x;
}

Blowfish::~Blowfish() { wipeMemory(this, sizeof *this); }

bool Blowfish::setKey(const unsigned char* key, size_t length) {
    if (!key || length == 0) return false;
    uint32_t words[18];
    repeatKey(key, length, words);
    start();
    mixKey(words);
    wipeMemory(words, sizeof words);
    return true;
}

void Blowfish::repeatKey(const unsigned char* key, size_t length, uint32_t* words) {
    size_t at = 0;
    for (int i = 0; i < 18; ++i) {
        words[i] = 0;
        for (int j = 0; j < 4; ++j) {
            // A key 01 02 03 gives the words 01020301 and 02030102. The length must not be zero,
            // or `at` would not return to 0 and would run past the key.
            words[i] = words[i] << 8 | key[at];
            if (++at == length) at = 0;
        }
    }
}

void Blowfish::start() {
    memcpy(m_p, kPiWords, sizeof m_p);
    memcpy(m_s, kPiWords + 18, sizeof m_s);
}

void Blowfish::mixKey(const uint32_t* key) {
    for (int i = 0; i < 18; ++i) m_p[i] ^= key[i];
    uint32_t left = 0, right = 0;
    // Each pair is stored before the next encryption, which thus works with the changed tables.
    // left and right carry on into the boxes: 9 + 512 encryptions in one chain.
    for (int i = 0; i < 18; i += 2) {
        encrypt(m_p, m_s, left, right);
        m_p[i] = left;
        m_p[i + 1] = right;
    }
    for (uint32_t(&box)[256] : m_s) {
        for (int i = 0; i < 256; i += 2) {
            encrypt(m_p, m_s, left, right);
            box[i] = left;
            box[i + 1] = right;
        }
    }
}

void Blowfish::mixKeys(Blowfish (&ciphers)[2], const uint32_t* const (&keys)[2]) {
    Blowfish &a = ciphers[0], &b = ciphers[1];
    for (int i = 0; i < 18; ++i) {
        a.m_p[i] ^= keys[0][i];
        b.m_p[i] ^= keys[1][i];
    }
    uint32_t leftA = 0, rightA = 0, leftB = 0, rightB = 0;
    const auto next = [&](uint32_t * twoOfA, uint32_t * twoOfB) __attribute__((always_inline)) {
        uint32_t xA = leftA ^ a.m_p[0], yA = rightA, xB = leftB ^ b.m_p[0], yB = rightB;
#pragma GCC unroll 8
        // The two ciphers take turns line by line and share no value, so the outcome is that of
        // two mixKey calls.
        for (int i = 1; i < 17; i += 2) {
            yA ^= substitute(a.m_s, xA) ^ a.m_p[i];
            yB ^= substitute(b.m_s, xB) ^ b.m_p[i];
            xA ^= substitute(a.m_s, yA) ^ a.m_p[i + 1];
            xB ^= substitute(b.m_s, yB) ^ b.m_p[i + 1];
        }
        twoOfA[0] = leftA = yA ^ a.m_p[17];
        twoOfB[0] = leftB = yB ^ b.m_p[17];
        twoOfA[1] = rightA = xA;
        twoOfB[1] = rightB = xB;
    };
    for (int i = 0; i < 18; i += 2) next(a.m_p + i, b.m_p + i);
    for (int box = 0; box < 4; ++box) {
        for (int i = 0; i < 256; i += 2) next(a.m_s[box] + i, b.m_s[box] + i);
    }
}

void Blowfish::mixKeyAndSalt(const uint32_t* key, const uint32_t* salt, unsigned int saltWords) {
    for (int i = 0; i < 18; ++i) m_p[i] ^= key[i];
    uint32_t left = 0, right = 0;
    unsigned int at = 0;
    auto next = [&](uint32_t* two) {
        left ^= salt[at];
        right ^= salt[at + 1];
        // The number of salt words must be even and not zero, as they are read in pairs. The
        // position runs on from m_p into the boxes: with 4 words, m_p takes 9 pairs and the first
        // box starts at word 2.
        at = (at + 2) % saltWords;
        encrypt(m_p, m_s, left, right);
        two[0] = left;
        two[1] = right;
    };
    for (int i = 0; i < 18; i += 2) next(m_p + i);
    for (uint32_t(&box)[256] : m_s) {
        for (int i = 0; i < 256; i += 2) next(box + i);
    }
}

void Blowfish::encryptBlocks(const unsigned char* in, unsigned char* out, size_t count) const {
    for (; count; --count, in += 8, out += 8) {
        uint32_t left = loadBe32(in), right = loadBe32(in + 4);
        encrypt(m_p, m_s, left, right);
        storeBe32(out, left);
        storeBe32(out + 4, right);
    }
}

void Blowfish::decryptBlocks(const unsigned char* in, unsigned char* out, size_t count) const {
    for (; count; --count, in += 8, out += 8) {
        // The same rounds with m_p read from 17 down to 0. Both halves are loaded before one is
        // stored, so `in` may equal `out`.
        uint32_t x = loadBe32(in) ^ m_p[17], y = loadBe32(in + 4);
        for (int i = 16; i > 0; i -= 2) {
            y ^= substitute(m_s, x) ^ m_p[i];
            x ^= substitute(m_s, y) ^ m_p[i - 1];
        }
        storeBe32(out, y ^ m_p[0]);
        storeBe32(out + 4, x);
    }
}
