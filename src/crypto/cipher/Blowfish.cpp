#include "crypto/cipher/Blowfish.h"

#include "core/base/Wipe.h"
#include "crypto/ByteOrder.h"
#include "crypto/PiWords.h"

static inline uint32_t substitute(const uint32_t (*s)[256], uint32_t x) {
    return ((s[0][x >> 24] + s[1][x >> 16 & 255]) ^ s[2][x >> 8 & 255]) + s[3][x & 255];
}

static inline __attribute__((always_inline)) void encrypt(const uint32_t* p, const uint32_t (*s)[256], uint32_t& left,
                                                          uint32_t& right) {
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

void Blowfish::mixKeyAndSalt(const uint32_t* key, const uint32_t* salt, unsigned int saltWords) {
    for (int i = 0; i < 18; ++i) m_p[i] ^= key[i];
    uint32_t left = 0, right = 0;
    unsigned int at = 0;
    auto next = [&](uint32_t* two) {
        left ^= salt[at];
        right ^= salt[at + 1];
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
        uint32_t x = loadBe32(in) ^ m_p[17], y = loadBe32(in + 4);
        for (int i = 16; i > 0; i -= 2) {
            y ^= substitute(m_s, x) ^ m_p[i];
            x ^= substitute(m_s, y) ^ m_p[i - 1];
        }
        storeBe32(out, y ^ m_p[0]);
        storeBe32(out + 4, x);
    }
}
