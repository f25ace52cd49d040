/*
 * Encrypts and decrypts single blocks with DES, or with triple DES if the key length asks for two
 * or three keys. Tables worked out at compile time join each S-box with the permutation behind it
 * and let round keys be put together from groups of 7 bits. _initCrypt turns the key into one
 * schedule per pass for both directions, and crypt runs whichever set it is given. The direction
 * therefore lies in the order of the round keys alone, and _initCrypt has to run before any block.
 */
#include "crypto/cipher/legacy/_zvCryptDes.h"

#include <algorithm>
#include <new>

#include "crypto/ByteOrder.h"

namespace {

// ---- The standard's tables. It numbers bits from 1, the highest first. ----

constexpr unsigned char kSBoxes[8][64] = {
    {14, 4,  13, 1, 2,  15, 11, 8, 3, 10, 6, 12, 5,  9,  0,  7,  0,  15, 7,  4,  14, 2,
     13, 1,  10, 6, 12, 11, 9,  5, 3, 8,  4, 1,  14, 8,  13, 6,  2,  11, 15, 12, 9,  7,
     3,  10, 5,  0, 15, 12, 8,  2, 4, 9,  1, 7,  5,  11, 3,  14, 10, 0,  6,  13},
    {15, 1,  8, 14, 6,  11, 3,  4, 9, 7, 2,  13, 12, 0, 5, 10, 3,  13, 4,  7, 15, 2,  8, 14, 12, 0, 1, 10, 6, 9, 11, 5,
     0,  14, 7, 11, 10, 4,  13, 1, 5, 8, 12, 6,  9,  3, 2, 15, 13, 8,  10, 1, 3,  15, 4, 2,  11, 6, 7, 12, 0, 5, 14, 9},
    {10, 0,  9,  14, 6, 3,  15, 5,  1,  13, 12, 7, 11, 4,  2,  8,  13, 7, 0,  9, 3, 4,
     6,  10, 2,  8,  5, 14, 12, 11, 15, 1,  13, 6, 4,  9,  8,  15, 3,  0, 11, 1, 2, 12,
     5,  10, 14, 7,  1, 10, 13, 0,  6,  9,  8,  7, 4,  15, 14, 3,  11, 5, 2,  12},
    {7, 13, 14, 3, 0, 6,  9, 10, 1,  2, 8,  5, 11, 12, 4,  15, 13, 8,  11, 5, 6, 15,
     0, 3,  4,  7, 2, 12, 1, 10, 14, 9, 10, 6, 9,  0,  12, 11, 7,  13, 15, 1, 3, 14,
     5, 2,  8,  4, 3, 15, 0, 6,  10, 1, 13, 8, 9,  4,  5,  11, 12, 7,  2,  14},
    {2,  12, 4, 1,  7,  10, 11, 6, 8, 5,  3, 15, 13, 0,  14, 9,  14, 11, 2,  12, 4,  7,
     13, 1,  5, 0,  15, 10, 3,  9, 8, 6,  4, 2,  1,  11, 10, 13, 7,  8,  15, 9,  12, 5,
     6,  3,  0, 14, 11, 8,  12, 7, 1, 14, 2, 13, 6,  15, 0,  9,  10, 4,  5,  3},
    {12, 1,  10, 15, 9,  2,  6, 8,  0, 13, 3,  4,  14, 7,  5, 11, 10, 15, 4, 2, 7, 12,
     9,  5,  6,  1,  13, 14, 0, 11, 3, 8,  9,  14, 15, 5,  2, 8,  12, 3,  7, 0, 4, 10,
     1,  13, 11, 6,  4,  3,  2, 12, 9, 5,  15, 10, 11, 14, 1, 7,  6,  0,  8, 13},
    {4, 11, 2,  14, 15, 0, 8, 13, 3,  12, 9, 7, 5, 10, 6, 1, 13, 0,  11, 7, 4, 9, 1,  10, 14, 3, 5, 12, 2,  15, 8, 6,
     1, 4,  11, 13, 12, 3, 7, 14, 10, 15, 6, 8, 0, 5,  9, 2, 6,  11, 13, 8, 1, 4, 10, 7,  9,  5, 0, 15, 14, 2,  3, 12},
    {13, 2, 8, 4, 6,  15, 11, 1, 10, 9,  3,  14, 5, 0, 12, 7, 1, 15, 13, 8, 10, 3, 7,  4,  12, 5, 6, 11, 0, 14, 9, 2, 7,
     11, 4, 1, 9, 12, 14, 2,  0, 6,  10, 13, 15, 3, 5, 8,  2, 1, 14, 7,  4, 10, 8, 13, 15, 12, 9, 0, 3,  5, 6,  11}};

// Where the bits of the S-boxes' output go.
constexpr unsigned char kP[32] = {16, 7, 20, 21, 29, 12, 28, 17, 1,  15, 23, 26, 5,  18, 31, 10,
                                  2,  8, 24, 14, 32, 27, 3,  9,  19, 13, 30, 6,  22, 11, 4,  25};

// The first 28 entries fill one half of the key, the others the second. The numbers 8, 16 and so
// on to 64 don't occur, so the lowest bit of each key byte has no effect.
constexpr unsigned char kPc1[56] = {57, 49, 41, 33, 25, 17, 9,  1,  58, 50, 42, 34, 26, 18, 10, 2,  59, 51, 43,
                                    35, 27, 19, 11, 3,  60, 52, 44, 36, 63, 55, 47, 39, 31, 23, 15, 7,  62, 54,
                                    46, 38, 30, 22, 14, 6,  61, 53, 45, 37, 29, 21, 13, 5,  28, 20, 12, 4};

// Picks 48 of the 56 bits. The first 24 come from the first half and the rest from the second.
constexpr unsigned char kPc2[48] = {14, 17, 11, 24, 1,  5,  3,  28, 15, 6,  21, 10, 23, 19, 12, 4,
                                    26, 8,  16, 7,  27, 20, 13, 2,  41, 52, 31, 37, 47, 55, 30, 40,
                                    51, 45, 33, 48, 44, 49, 39, 56, 34, 53, 46, 42, 50, 36, 29, 32};

// ---- Tables for speed, made from them ----

struct Tables {
    uint32_t substitution[8][64];  // S-box and permutation in one; turned left by one bit, as the halves are
    uint64_t key[8][128];          // what 7 bits of the key's halves contribute to a round key: even above odd
};

constexpr Tables makeTables() {
    Tables t = {};
    for (int box = 0; box < 8; box++) {
        for (int in = 0; in < 64; in++) {
            // The outer two of the six bits choose the row, the inner four the column. For in =
            // 45, binary 101101, that is row 3 and column 6.
            const int row = (in >> 4 & 2) | (in & 1), column = in >> 1 & 15;
            // Box 0 delivers the highest four bits and box 7 the lowest, the order in which kP
            // counts them.
            const uint32_t value = static_cast<uint32_t>(kSBoxes[box][16 * row + column]) << (28 - 4 * box);
            uint32_t permuted = 0;
            for (int i = 0; i < 32; i++) permuted |= (value >> (32 - kP[i]) & 1) << (31 - i);
            t.substitution[box][in] = rotateLeft(permuted, 1);
        }
    }
    // The 6 bits for box b stand in the byte that the box reads in the round.
    for (int i = 0; i < 48; i++) {
        // Boxes with an odd index here go to the upper 32 bits, which become `even`. For i = 7 the
        // box is 1 and the shift 24 + 5 - 1 + 32 = 60: bit 28 of the upper word, inside the bits
        // 24 to 29 that s[1] reads.
        const int box = i / 6, shift = 24 - box / 2 * 8 + 5 - i % 6 + (box % 2 ? 32 : 0);
        // The first entry, 14, is bit 13 counted from 0: group 1, and there the last of the 7
        // bits, mask 1.
        const int bit = kPc2[i] - 1, group = bit / 7, mask = 64 >> bit % 7;
        for (int value = 0; value < 128; value++) {
            if (value & mask) t.key[group][value] |= uint64_t{1} << shift;
        }
    }
    return t;
}

constexpr Tables kTables = makeTables();

// Swaps the bits of a under the mask with those of b that lie `distance` higher.
inline void swapBits(uint32_t& a, uint32_t& b, int distance, uint32_t mask) {
    // t marks the places where the two differ, and flipping those on both sides swaps them. A
    // second call with the same arguments restores both.
    const uint32_t t = (b >> distance ^ a) & mask;
    a ^= t;
    b ^= t << distance;
}

}  // namespace

_zvCryptDes::_zvCryptDes() {
    m_cryptAlgorithm = kDes;
    m_cryptName.append("des");
    m_blockSize = m_chunkUnit = 8;
}

_zvCryptDes::~_zvCryptDes() {
    wipeMemory(m_encryption, sizeof m_encryption);
    wipeMemory(m_decryption, sizeof m_decryption);
}

_zvCryptDes* _zvCryptDes::createNewObject() { return new (std::nothrow) _zvCryptDes; }

// Fills two schedules from the 8 bytes at `key`, the second with the same round keys in reverse,
// since DES decrypts by running its rounds backwards.
void _zvCryptDes::expandKey(const unsigned char* key, Schedule& encryption, Schedule& decryption) {
    const uint64_t bits = loadBe64(key);
    uint32_t halves[2] = {};  // of 28 bits
    for (int i = 0; i < 56; i++) {
        uint32_t& half = halves[i / 28];
        half = half << 1 | static_cast<uint32_t>(bits >> (64 - kPc1[i]) & 1);
    }
    for (int round = 0; round < 16; round++) {
        // Four rounds shift by 1 and twelve by 2, which adds up to 28, so the halves are back at
        // their start after the last round.
        const int shift = round < 2 || round == 8 || round == 15 ? 1 : 2;
        uint64_t roundKey = 0;
        for (int i = 0; i < 2; i++) {
            halves[i] = (halves[i] << shift | halves[i] >> (28 - shift)) & 0x0FFFFFFF;
            for (int group = 0; group < 4; group++) {
                // Group 0 is the top 7 bits of a half. The entries of different groups share no
                // bits, so OR puts them together.
                roundKey |= kTables.key[4 * i + group][halves[i] >> (21 - 7 * group) & 127];
            }
        }
        encryption.rounds[round] = {static_cast<uint32_t>(roundKey >> 32), static_cast<uint32_t>(roundKey)};
        decryption.rounds[15 - round] = encryption.rounds[round];
    }
    wipeMemory(halves, sizeof halves);
}

bool _zvCryptDes::_initCrypt(bool encrypt, _zvSymSettings& settings, _zvCryptContext* context, LogBase& log) {
    _zvCrypt::_initCrypt(encrypt, settings, context, log);
    // The division accepts lengths with or without the parity bits: 112 and 128 both give two
    // keys, 168 and 192 three.
    const auto numKeys = static_cast<unsigned int>(std::clamp(settings.m_keyLength / 56, 1, 3));
    unsigned char key[24] = {};
    const unsigned int given = std::min(settings.m_secretKey.getSize(), 8 * numKeys);
    if (given) memcpy(key, settings.m_secretKey.getData2(), given);
    // Two keys mean that the first one serves again in the third pass.
    if (numKeys == 2) memcpy(key + 16, key, 8);

    m_numPasses = numKeys == 1 ? 1 : 3;
    if (m_numPasses == 1) {
        expandKey(key, m_encryption[0], m_decryption[0]);
    } else {
        expandKey(key, m_encryption[0], m_decryption[2]);
        // The middle pass of triple DES runs the other way, so the two schedules change places for
        // the second key. Decryption also takes the keys from last to first, hence slots 2, 1 and
        // 0. If all keys are equal, two of the passes cancel out and plain DES remains.
        expandKey(key + 8, m_decryption[1], m_encryption[1]);
        expandKey(key + 16, m_encryption[2], m_decryption[0]);
    }
    wipeMemory(key, sizeof key);
    return true;
}

void _zvCryptDes::crypt(const Schedule* schedules, const unsigned char* in, unsigned char* out) const {
    // Both halves are read before anything is written, so `out` may be `in`.
    uint32_t left = loadBe32(in), right = loadBe32(in + 4);
    // These five swaps make the initial permutation of DES without looking at single bits.
    swapBits(right, left, 4, 0x0F0F0F0F);
    swapBits(right, left, 16, 0x0000FFFF);
    swapBits(left, right, 2, 0x33333333);
    swapBits(left, right, 8, 0x00FF00FF);
    swapBits(right, left, 1, 0x55555555);
    // Turned by one bit, the six bits for a box stand together at the bottom of a byte, even for
    // the box whose bits wrap round the end of the half. The entries of `substitution` are turned
    // likewise, so the rounds need no turning back.
    left = rotateLeft(left, 1);
    right = rotateLeft(right, 1);

    const auto& s = kTables.substitution;
    for (int pass = 0; pass < m_numPasses; pass++) {
        for (const RoundKey& key : schedules[pass].rounds) {
            // Neighbouring boxes share two bits of the half, so their inputs can't all lie side by
            // side in one word. Half of the boxes read `right` as it is, the others a copy turned
            // by 4 bits.
            const uint32_t even = right ^ key.even, odd = rotateRight(right, 4) ^ key.odd;
            left ^= s[0][odd >> 24 & 63] ^ s[1][even >> 24 & 63] ^ s[2][odd >> 16 & 63] ^ s[3][even >> 16 & 63] ^
                    s[4][odd >> 8 & 63] ^ s[5][even >> 8 & 63] ^ s[6][odd & 63] ^ s[7][even & 63];
            std::swap(left, right);
        }
        // The last round of DES has no swap, so this takes back the one in the loop. The final
        // permutation of a pass and the initial one of the next would cancel out, which is why
        // both stand outside the loop over the passes.
        std::swap(left, right);
    }

    // Undoes the steps from the start in reverse order, which gives the final permutation. Each
    // swap is its own inverse, so the arguments are the same as above.
    left = rotateRight(left, 1);
    right = rotateRight(right, 1);
    swapBits(right, left, 1, 0x55555555);
    swapBits(left, right, 8, 0x00FF00FF);
    swapBits(left, right, 2, 0x33333333);
    swapBits(right, left, 16, 0x0000FFFF);
    swapBits(right, left, 4, 0x0F0F0F0F);
    storeBe32(out, left);
    storeBe32(out + 4, right);
}

void _zvCryptDes::encryptOneBlock(const unsigned char* in, unsigned char* out) { crypt(m_encryption, in, out); }

void _zvCryptDes::decryptOneBlock(const unsigned char* in, unsigned char* out) { crypt(m_decryption, in, out); }
