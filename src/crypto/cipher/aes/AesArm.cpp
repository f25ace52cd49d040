// AES with the instructions of ARMv8's crypto extensions, several blocks at a time: as one passes through the unit, the
// others follow.
#include "crypto/cipher/aes/Aes.h"

#if defined(__aarch64__)
#include <arm_neon.h>

#include <cstring>
#include <type_traits>

#include "crypto/ByteOrder.h"

// Unrolls the short loops over the N blocks, so that the same round's instructions for different
// blocks stand next to each other.
#define UNROLL _Pragma("GCC unroll 8")

namespace {

// Each round's key takes 16 bytes of the schedule. Those for decryption follow, in the order of their use.
const unsigned char* encryptionKeys(const AesKey& key) { return reinterpret_cast<const unsigned char*>(key.schedule); }
// The offset is the same for every key size: 15 round keys are the most there can be, with 14
// rounds.
const unsigned char* decryptionKeys(const AesKey& key) { return encryptionKeys(key) + 16 * 15; }

// ---- The cipher over N blocks in registers. These instructions add the round's key first, not last. ----

template <int N>
inline void encryptN(const unsigned char* keys, int rounds, uint8x16_t* b) {
    // AESE adds the key before it substitutes the bytes and shifts the rows. With 10 rounds, keys
    // 0 to 8 are used in this loop, key 9 goes into the AESE without a column mix, and key 10 is a
    // plain XOR.
    for (int round = 0; round < rounds - 1; round++) {
        const uint8x16_t k = vld1q_u8(keys + 16 * round);
        UNROLL for (int i = 0; i < N; i++) b[i] = vaesmcq_u8(vaeseq_u8(b[i], k));
    }
    const uint8x16_t k = vld1q_u8(keys + 16 * (rounds - 1)), last = vld1q_u8(keys + 16 * rounds);
    UNROLL for (int i = 0; i < N; i++) b[i] = veorq_u8(vaeseq_u8(b[i], k), last);
}

// The same shape as encryptN, but the keys must come from decryptionKeys. As AESIMC runs after
// each AESD, the keys between the first and the last have to be passed through the inverse column
// mix as well.
template <int N>
inline void decryptN(const unsigned char* keys, int rounds, uint8x16_t* b) {
    for (int round = 0; round < rounds - 1; round++) {
        const uint8x16_t k = vld1q_u8(keys + 16 * round);
        UNROLL for (int i = 0; i < N; i++) b[i] = vaesimcq_u8(vaesdq_u8(b[i], k));
    }
    const uint8x16_t k = vld1q_u8(keys + 16 * (rounds - 1)), last = vld1q_u8(keys + 16 * rounds);
    UNROLL for (int i = 0; i < N; i++) b[i] = veorq_u8(vaesdq_u8(b[i], k), last);
}

// ---- Keys ----

// With the same word in all columns, shifting the rows changes nothing.
uint32_t subWord(uint32_t word) {
    // AESE with a key of zeros leaves just the byte substitution and the row shift.
    const uint8x16_t columns = vreinterpretq_u8_u32(vdupq_n_u32(word));
    return vgetq_lane_u32(vreinterpretq_u32_u8(vaeseq_u8(columns, vdupq_n_u8(0))), 0);
}

// Takes 16, 24 or 32 bytes, which give 10, 12 or 14 rounds. It fills 44, 52 or 60 words for
// encryption, then derives the decryption keys from them.
void expandKey(AesKey& key, const unsigned char* bytes, unsigned int numBytes) {
    const unsigned int keyWords = numBytes / 4;
    key.rounds = static_cast<int>(keyWords + 6);
    uint32_t* words = reinterpret_cast<uint32_t*>(key.schedule);
    memcpy(words, bytes, numBytes);
    uint32_t roundConstant = 1;
    for (unsigned int i = keyWords; i < 4 * (keyWords + 7); i++) {
        uint32_t t = words[i - 1];
        if (i % keyWords == 0) {
            // The words are little-endian, so turning right by 8 bits moves the first key byte to
            // the end, and the constant lands in the first byte.
            t = rotateRight(subWord(t), 8) ^ roundConstant;
            // Doubles the constant in AES's field without a branch: 0x40 becomes 0x80, then 0x80
            // becomes 0x100 ^ 0x11B = 0x1B.
            roundConstant = roundConstant << 1 ^ (roundConstant >> 7) * 0x11B;
        } else if (keyWords == 8 && i % 8 == 4) {
            t = subWord(t);
        }
        words[i] = words[i - keyWords] ^ t;
    }
    const unsigned char* encryption = encryptionKeys(key);
    unsigned char* decryption = reinterpret_cast<unsigned char*>(key.schedule) + 16 * 15;
    // The order is turned round, and the inner keys go through the inverse column mix that
    // decryptN relies on. The first and last keys are used next to no column mix and stay as they
    // are.
    for (int i = 0; i <= key.rounds; i++) {
        const uint8x16_t k = vld1q_u8(encryption + 16 * (key.rounds - i));
        vst1q_u8(decryption + 16 * i, i == 0 || i == key.rounds ? k : vaesimcq_u8(k));
    }
}

// ---- The modes: eight blocks at a time, then one ----

// A step is called with that number, and with where its bytes begin.
template <class Step>
inline void inSteps(size_t numBlocks, Step step) {
    // With 19 blocks, the step runs for eight at bytes 0 and 128, then for one at 256, 272 and
    // 288. The number travels as a type, so each lambda can use it as a constant for array sizes
    // and templates.
    size_t i = 0;
    for (; numBlocks - i >= 8; i += 8) step(std::integral_constant<int, 8>(), 16 * i);
    for (; i < numBlocks; i++) step(std::integral_constant<int, 1>(), 16 * i);
}

void encrypt(const AesKey& key, const unsigned char* in, unsigned char* out, size_t numBlocks) {
    inSteps(numBlocks, [&](auto n, size_t at) {
        constexpr int N = n;
        uint8x16_t b[N];
        // The whole group is loaded before any of it is stored, which is what lets `out` be `in`.
        UNROLL for (int i = 0; i < N; i++) b[i] = vld1q_u8(in + at + 16 * i);
        encryptN<N>(encryptionKeys(key), key.rounds, b);
        UNROLL for (int i = 0; i < N; i++) vst1q_u8(out + at + 16 * i, b[i]);
    });
}

void decrypt(const AesKey& key, const unsigned char* in, unsigned char* out, size_t numBlocks) {
    inSteps(numBlocks, [&](auto n, size_t at) {
        constexpr int N = n;
        uint8x16_t b[N];
        UNROLL for (int i = 0; i < N; i++) b[i] = vld1q_u8(in + at + 16 * i);
        decryptN<N>(decryptionKeys(key), key.rounds, b);
        UNROLL for (int i = 0; i < N; i++) vst1q_u8(out + at + 16 * i, b[i]);
    });
}

void cbcEncrypt(const AesKey& key, unsigned char* chain, const unsigned char* in, unsigned char* out,
                size_t numBlocks) {
    // b is both the chain and the block in work. Each block needs the result before it, so there
    // is no group to form.
    uint8x16_t b = vld1q_u8(chain);
    for (size_t i = 0; i < numBlocks; i++) {
        b = veorq_u8(b, vld1q_u8(in + 16 * i));
        encryptN<1>(encryptionKeys(key), key.rounds, &b);
        vst1q_u8(out + 16 * i, b);
    }
    vst1q_u8(chain, b);
}

void cbcDecrypt(const AesKey& key, unsigned char* chain, const unsigned char* in, unsigned char* out,
                size_t numBlocks) {
    uint8x16_t previous = vld1q_u8(chain);
    inSteps(numBlocks, [&](auto n, size_t at) {
        constexpr int N = n;
        uint8x16_t c[N], b[N];
        // The cipher blocks are kept in c, since the stores below may overwrite them when `out` is
        // `in`, and each is still needed for the block after it.
        UNROLL for (int i = 0; i < N; i++) b[i] = c[i] = vld1q_u8(in + at + 16 * i);
        decryptN<N>(decryptionKeys(key), key.rounds, b);
        UNROLL for (int i = 0; i < N; i++) vst1q_u8(out + at + 16 * i, veorq_u8(b[i], i ? c[i - 1] : previous));
        previous = c[N - 1];
    });
    vst1q_u8(chain, previous);
}

void ctr(const AesKey& key, unsigned char* counter, const unsigned char* in, unsigned char* out, size_t numBlocks) {
    uint64_t high = loadBe64(counter), low = loadBe64(counter + 8);
    inSteps(numBlocks, [&](auto n, size_t at) {
        constexpr int N = n;
        uint8x16_t b[N];
        UNROLL for (int i = 0; i < N; i++) {
            // The upper half goes into the first lane, and the bytes of each half are turned
            // round, which gives the big-endian counter block.
            b[i] = vrev64q_u8(vreinterpretq_u8_u64(vcombine_u64(vcreate_u64(high), vcreate_u64(low))));
            // The carry is taken block by block, so a group may run across it: after a lower half
            // of 2^64 - 1 comes 0 with the upper half one higher.
            if (++low == 0) ++high;
        }
        encryptN<N>(encryptionKeys(key), key.rounds, b);
        UNROLL for (int i = 0; i < N; i++) vst1q_u8(out + at + 16 * i, veorq_u8(b[i], vld1q_u8(in + at + 16 * i)));
    });
    storeBe64(counter, high);
    storeBe64(counter + 8, low);
}

}  // namespace

// The entries follow the order of AesCode's fields. The last is null, so a caller must test for it
// before a call.
const AesCode aesArm = {expandKey, encrypt, decrypt, cbcEncrypt, cbcDecrypt, ctr, nullptr};

#endif
