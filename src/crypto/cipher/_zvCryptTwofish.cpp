/*
 * Encrypts and decrypts 16-byte blocks with Twofish. The fixed tables are computed at compile
 * time; _initCrypt copies the key into a zero-padded buffer, and expandKey turns that into 40
 * subkeys and four key-dependent tables. Both block functions only read these, so _initCrypt must
 * have succeeded before the first block, and one expansion serves both directions.
 */
#include "crypto/cipher/_zvCryptTwofish.h"

#include <algorithm>
#include <new>

#include "core/log/LogBase.h"
#include "crypto/ByteOrder.h"

namespace {

// ---- The fixed permutations q0 and q1, from four permutations of 4 bits each ----

constexpr unsigned char kNibbles[2][4][16] = {
    {{0x8, 0x1, 0x7, 0xD, 0x6, 0xF, 0x3, 0x2, 0x0, 0xB, 0x5, 0x9, 0xE, 0xC, 0xA, 0x4},
     {0xE, 0xC, 0xB, 0x8, 0x1, 0x2, 0x3, 0x5, 0xF, 0x4, 0xA, 0x6, 0x7, 0x0, 0x9, 0xD},
     {0xB, 0xA, 0x5, 0xE, 0x6, 0xD, 0x9, 0x0, 0xC, 0x8, 0xF, 0x3, 0x2, 0x4, 0x7, 0x1},
     {0xD, 0x7, 0xF, 0x4, 0x1, 0x2, 0x6, 0xE, 0x9, 0xB, 0x3, 0x0, 0x8, 0x5, 0xC, 0xA}},
    {{0x2, 0x8, 0xB, 0xD, 0xF, 0x7, 0x6, 0xE, 0x3, 0x1, 0x9, 0x4, 0x0, 0xA, 0xC, 0x5},
     {0x1, 0xE, 0x2, 0xB, 0x4, 0xC, 0x3, 0x7, 0x6, 0xD, 0xA, 0x5, 0xF, 0x9, 0x0, 0x8},
     {0x4, 0xC, 0x7, 0x5, 0x1, 0x6, 0x9, 0xA, 0x0, 0xE, 0xD, 0x8, 0x2, 0xB, 0x3, 0xF},
     {0xB, 0x9, 0x5, 0x1, 0xC, 0x3, 0xD, 0xE, 0x6, 0x4, 0x7, 0xF, 0x2, 0x0, 0x8, 0xA}}};

// Two passes mix the two nibbles and send each through a 4-bit table of its own; b ends up as the
// high nibble. For which = 0 and x = 0 they go from 0, 0 to 8, E, are mixed to 6, F and become 9,
// A, so the result is 0xA9.
constexpr unsigned char permute(int which, int x) {
    int a = x >> 4, b = x & 15;
    for (int step = 0; step < 4; step += 2) {
        const int c = a ^ b, d = a ^ (b >> 1 | (b & 1) << 3) ^ (a << 3 & 15);
        a = kNibbles[which][step][c];
        b = kNibbles[which][step + 1][d];
    }
    return static_cast<unsigned char>(b << 4 | a);
}

// The product in a field of 256 elements, whose polynomial is given.
constexpr uint32_t multiply(uint32_t a, uint32_t b, uint32_t polynomial) {
    uint32_t product = 0;
    for (; b; b >>= 1) {
        if (b & 1) product ^= a;
        a <<= 1;
        // The polynomial includes bit 8, so this clears the overflow and keeps a below 256: 0x80
        // doubles to 0x100, which 0x169 turns into 0x69.
        if (a & 0x100) a ^= polynomial;
    }
    return product;
}

constexpr uint32_t kMdsPolynomial = 0x169, kRsPolynomial = 0x14D;

constexpr unsigned char kMds[4][4] = {
    {0x01, 0xEF, 0x5B, 0x5B}, {0x5B, 0xEF, 0xEF, 0x01}, {0xEF, 0x5B, 0x01, 0xEF}, {0xEF, 0x01, 0xEF, 0x5B}};

constexpr unsigned char kRs[4][8] = {{0x01, 0xA4, 0x55, 0x87, 0x5A, 0x58, 0xDB, 0x9E},
                                     {0xA4, 0x56, 0x82, 0xF3, 0x1E, 0xC6, 0x68, 0xE5},
                                     {0x02, 0xA1, 0xFC, 0xC1, 0x47, 0xAE, 0x3D, 0x19},
                                     {0xA4, 0x55, 0x87, 0x5A, 0x58, 0xDB, 0x9E, 0x03}};

struct Tables {
    unsigned char q[2][256];
    uint32_t mds[4][256];  // what byte i of a word contributes to the product with the matrix
};

constexpr Tables makeTables() {
    Tables t = {};
    for (int x = 0; x < 256; x++) {
        for (int i = 0; i < 2; i++) t.q[i][x] = permute(i, x);
        for (int column = 0; column < 4; column++) {
            for (int row = 0; row < 4; row++) {
                // Each row fills a byte of its own, so the OR never mixes two products. Column 0
                // with x = 1 gives 0xEFEF5B01.
                t.mds[column][x] |= multiply(static_cast<uint32_t>(x), kMds[row][column], kMdsPolynomial) << (8 * row);
            }
        }
    }
    return t;
}

constexpr Tables kTables = makeTables();

// Which permutation byte i goes through before each key word is added, the last one first, and at the end.
constexpr unsigned char kOrder[4][5] = {{1, 0, 0, 1, 1}, {0, 0, 1, 1, 0}, {1, 1, 0, 0, 0}, {0, 1, 1, 0, 1}};

// Byte i of a word through the permutations and the key words. The result still lacks the matrix.
unsigned char substitute(int i, unsigned char x, const uint32_t* key, int numWords) {
    // Two key words use entries 2 and 1 of the order and then entry 0 below; three or four words
    // start earlier, at entry 3 or 4.
    for (int word = numWords; word-- > 0;) {
        x = kTables.q[kOrder[i][word + 1]][x] ^ static_cast<unsigned char>(key[word] >> (8 * i));
    }
    return kTables.q[kOrder[i][0]][x];
}

// Each table holds one matrix column times a byte, so the XOR of four entries is the whole matrix
// product.
uint32_t h(uint32_t x, const uint32_t* key, int numWords) {
    uint32_t result = 0;
    for (int i = 0; i < 4; i++) {
        result ^= kTables.mds[i][substitute(i, static_cast<unsigned char>(x >> (8 * i)), key, numWords)];
    }
    return result;
}

}  // namespace

_zvCryptTwofish::_zvCryptTwofish() {
    m_cryptAlgorithm = kTwofish;
    m_cryptName.append("twofish");
    m_blockSize = m_chunkUnit = 16;
}

_zvCryptTwofish::~_zvCryptTwofish() {
    wipeMemory(m_subkeys, sizeof m_subkeys);
    wipeMemory(m_sbox, sizeof m_sbox);
}

_zvCryptTwofish* _zvCryptTwofish::createNewObject() { return new (std::nothrow) _zvCryptTwofish; }

bool _zvCryptTwofish::_initCrypt(bool encrypt, _zvSymSettings& settings, _zvCryptContext* context, LogBase& log) {
    _zvCrypt::_initCrypt(encrypt, settings, context, log);
    const unsigned int length = static_cast<unsigned int>(std::clamp(settings.m_keyLength / 8, 0, 32));
    // The setting is in bits, so 192 asks for 24 bytes. Surplus material is ignored; too little
    // fails while the earlier subkeys are still in place.
    if (settings.m_secretKey.getSize() < length) return failWith(log, "Not enough key material for twofish.");
    unsigned char key[32] = {};
    if (length) memcpy(key, settings.m_secretKey.getData2(), length);
    // Rounds up to whole 64-bit words, at least two: 20 bytes make three words and 5 bytes make
    // two, with the zeros of the buffer as padding.
    expandKey(key, std::max(static_cast<int>(length + 7) / 8, 2));
    wipeMemory(key, sizeof key);
    return true;
}

// numWords: the number of 64-bit words.
void _zvCryptTwofish::expandKey(const unsigned char* key, int numWords) {
    uint32_t even[4], odd[4], sboxKey[4] = {};
    for (int i = 0; i < numWords; i++) {
        even[i] = loadLe32(key + 8 * i);
        odd[i] = loadLe32(key + 8 * i + 4);
        // The S-box words are stored in reverse: the first eight key bytes give the last one,
        // which substitute applies first.
        uint32_t& word = sboxKey[numWords - 1 - i];
        for (int row = 0; row < 4; row++) {
            uint32_t sum = 0;
            for (int j = 0; j < 8; j++) sum ^= multiply(key[8 * i + j], kRs[row][j], kRsPolynomial);
            word |= sum << (8 * row);
        }
    }
    for (uint32_t i = 0; i < 20; i++) {
        // The factor repeats the index in all four bytes, so i = 3 passes 0x06060606 here and
        // 0x07070707 below. The sums wrap modulo 2^32, as the cipher intends.
        const uint32_t a = h(2 * i * 0x01010101, even, numWords);
        const uint32_t b = rotateLeft(h((2 * i + 1) * 0x01010101, odd, numWords), 8);
        m_subkeys[2 * i] = a + b;
        m_subkeys[2 * i + 1] = rotateLeft(a + 2 * b, 9);
    }
    for (int i = 0; i < 4; i++) {
        for (int x = 0; x < 256; x++) {
            // Runs every byte value through substitute and the matrix once, so that g needs just
            // four lookups per word.
            m_sbox[i][x] = kTables.mds[i][substitute(i, static_cast<unsigned char>(x), sboxKey, numWords)];
        }
    }
    wipeMemory(even, sizeof even);
    wipeMemory(odd, sizeof odd);
    wipeMemory(sboxKey, sizeof sboxKey);
}

inline uint32_t _zvCryptTwofish::g(uint32_t x) const {
    return m_sbox[0][x & 255] ^ m_sbox[1][x >> 8 & 255] ^ m_sbox[2][x >> 16 & 255] ^ m_sbox[3][x >> 24];
}

void _zvCryptTwofish::encryptOneBlock(const unsigned char* in, unsigned char* out) {
    uint32_t r[4];
    // Subkeys 0 to 3 whiten this side and 4 to 7 the other; the rounds take 8 to 39.
    for (int i = 0; i < 4; i++) r[i] = loadLe32(in + 4 * i) ^ m_subkeys[i];
    for (int round = 0; round < 16; round++) {
        const uint32_t a = g(r[0]), b = g(rotateLeft(r[1], 8));
        const uint32_t c = rotateRight(r[2] ^ (a + b + m_subkeys[2 * round + 8]), 1);
        const uint32_t d = rotateLeft(r[3], 1) ^ (a + 2 * b + m_subkeys[2 * round + 9]);
        r[2] = r[0];
        r[3] = r[1];
        r[0] = c;
        r[1] = d;
    }
    // The offset of two undoes the swap of the last round. Nothing is written before all input is
    // read, so in and out may be the same block.
    for (int i = 0; i < 4; i++) storeLe32(out + 4 * i, r[(i + 2) & 3] ^ m_subkeys[i + 4]);
}

void _zvCryptTwofish::decryptOneBlock(const unsigned char* in, unsigned char* out) {
    uint32_t r[4];
    for (int i = 0; i < 4; i++) r[(i + 2) & 3] = loadLe32(in + 4 * i) ^ m_subkeys[i + 4];
    for (int round = 15; round >= 0; round--) {
        // The round left these two words unchanged, so a and b come out as they did in encryption,
        // and g needs no inverse.
        const uint32_t a = g(r[2]), b = g(rotateLeft(r[3], 8));
        const uint32_t c = rotateLeft(r[0], 1) ^ (a + b + m_subkeys[2 * round + 8]);
        const uint32_t d = rotateRight(r[1] ^ (a + 2 * b + m_subkeys[2 * round + 9]), 1);
        r[0] = r[2];
        r[1] = r[3];
        r[2] = c;
        r[3] = d;
    }
    for (int i = 0; i < 4; i++) storeLe32(out + 4 * i, r[i] ^ m_subkeys[i]);
}
