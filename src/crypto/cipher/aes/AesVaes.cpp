// AES with instructions that work on four blocks at once. What is left over goes to the code for single blocks, whose
// keys these are.
#include "crypto/cipher/aes/Aes.h"

#if defined(__x86_64__)
#include "core/platform/Avx512.h"
#include "crypto/ByteOrder.h"
#include "crypto/cipher/aes/GhashClmul.h"

// Functions with this target may run only on a processor that has all of these extensions.
#define VAES __attribute__((target("vaes,vpclmulqdq,avx512f,avx512bw,avx512dq,avx512vl,aes,pclmul")))
#define VAES_INLINE \
    static inline   \
        __attribute__((always_inline, target("vaes,vpclmulqdq,avx512f,avx512bw,avx512dq,avx512vl,aes,pclmul")))
#define UNROLL _Pragma("GCC unroll 8")

namespace {

constexpr size_t kVectors = 8;  // in flight at a time
// 32 blocks, or 512 bytes, for each turn of the loops over kVectors.
constexpr size_t kBlocks = 4 * kVectors;

VAES_INLINE __m512i load(const unsigned char* p) { return _mm512_loadu_si512(p); }
VAES_INLINE void store(unsigned char* p, __m512i x) { _mm512_storeu_si512(p, x); }
// A round key or a constant is needed alike in all four blocks of a vector.
VAES_INLINE __m512i fourTimes(__m128i x) { return _mm512_broadcast_i32x4(x); }
// The shuffle works within each 16 bytes, so the blocks keep their places and only their bytes are
// reversed.
VAES_INLINE __m512i reverseBlocks(__m512i x) {
    return _mm512_shuffle_epi8(x, fourTimes(_mm_setr_epi8(15, 14, 13, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1, 0)));
}

const __m128i* encryptionKeys(const AesKey& key) { return reinterpret_cast<const __m128i*>(key.schedule); }
// The same layout as in the code for single blocks: 15 places for encryption, then the decryption
// keys.
const __m128i* decryptionKeys(const AesKey& key) { return encryptionKeys(key) + 15; }

// N counts vectors, so this encrypts 4 * N blocks: 32 for the plain modes and 16 for GCM.
template <int N>
VAES_INLINE void encryptN(const __m128i* keys, int rounds, __m512i* b) {
    UNROLL for (int i = 0; i < N; i++) b[i] = _mm512_xor_si512(b[i], fourTimes(keys[0]));
    for (int round = 1; round < rounds; round++) {
        const __m512i k = fourTimes(keys[round]);
        UNROLL for (int i = 0; i < N; i++) b[i] = _mm512_aesenc_epi128(b[i], k);
    }
    const __m512i k = fourTimes(keys[rounds]);
    UNROLL for (int i = 0; i < N; i++) b[i] = _mm512_aesenclast_epi128(b[i], k);
}

// The keys must be the decryption keys, already reversed and passed through the inverse column
// mix.
VAES_INLINE void decryptVectors(const __m128i* keys, int rounds, __m512i* b) {
    UNROLL for (size_t i = 0; i < kVectors; i++) b[i] = _mm512_xor_si512(b[i], fourTimes(keys[0]));
    for (int round = 1; round < rounds; round++) {
        const __m512i k = fourTimes(keys[round]);
        UNROLL for (size_t i = 0; i < kVectors; i++) b[i] = _mm512_aesdec_epi128(b[i], k);
    }
    const __m512i k = fourTimes(keys[rounds]);
    UNROLL for (size_t i = 0; i < kVectors; i++) b[i] = _mm512_aesdeclast_epi128(b[i], k);
}

// Every mode here hands its rest to aesNi with the same key, so the schedule must be the one that
// aesNi expands.
void expandKey(AesKey& key, const unsigned char* bytes, unsigned int numBytes) {
    aesNi.expandKey(key, bytes, numBytes);
}

// With 70 blocks, the loop takes two turns of 32 and the single-block code gets the other 6. The
// pointers move along with the count, so the rest begins where the loop stopped.
VAES void encrypt(const AesKey& key, const unsigned char* in, unsigned char* out, size_t numBlocks) {
    for (; numBlocks >= kBlocks; numBlocks -= kBlocks, in += 16 * kBlocks, out += 16 * kBlocks) {
        __m512i b[kVectors];
        UNROLL for (size_t i = 0; i < kVectors; i++) b[i] = load(in + 64 * i);
        encryptN<kVectors>(encryptionKeys(key), key.rounds, b);
        UNROLL for (size_t i = 0; i < kVectors; i++) store(out + 64 * i, b[i]);
    }
    aesNi.encrypt(key, in, out, numBlocks);
}

VAES void decrypt(const AesKey& key, const unsigned char* in, unsigned char* out, size_t numBlocks) {
    for (; numBlocks >= kBlocks; numBlocks -= kBlocks, in += 16 * kBlocks, out += 16 * kBlocks) {
        __m512i b[kVectors];
        // All eight vectors are loaded before the first store, so `out` may be `in`.
        UNROLL for (size_t i = 0; i < kVectors; i++) b[i] = load(in + 64 * i);
        decryptVectors(decryptionKeys(key), key.rounds, b);
        UNROLL for (size_t i = 0; i < kVectors; i++) store(out + 64 * i, b[i]);
    }
    aesNi.decrypt(key, in, out, numBlocks);
}

// Every block depends on the one before it: there are no four to work on.
void cbcEncrypt(const AesKey& key, unsigned char* chain, const unsigned char* in, unsigned char* out,
                size_t numBlocks) {
    aesNi.cbcEncrypt(key, chain, in, out, numBlocks);
}

VAES void cbcDecrypt(const AesKey& key, unsigned char* chain, const unsigned char* in, unsigned char* out,
                     size_t numBlocks) {
    // Only the last quarter of this vector is ever used, as the block before the first; filling
    // all four is just a simple way to set it.
    __m512i previous = fourTimes(_mm_loadu_si128(reinterpret_cast<const __m128i*>(chain)));
    for (; numBlocks >= kBlocks; numBlocks -= kBlocks, in += 16 * kBlocks, out += 16 * kBlocks) {
        __m512i b[kVectors], c[kVectors];
        // The cipher blocks stay in c, because the stores may overwrite them in memory while the
        // next vector still needs them.
        UNROLL for (size_t i = 0; i < kVectors; i++) b[i] = c[i] = load(in + 64 * i);
        decryptVectors(decryptionKeys(key), key.rounds, b);
        UNROLL for (size_t i = 0; i < kVectors; i++) {
            // The cipher blocks, one place back.
            const __m512i before = _mm512_alignr_epi64(c[i], i ? c[i - 1] : previous, 6);
            store(out + 64 * i, _mm512_xor_si512(b[i], before));
        }
        previous = c[kVectors - 1];
    }
    // The last cipher block becomes the chain, and it must be stored before the call below, which
    // reads it. If the loop never ran, this writes back the same chain.
    _mm_storeu_si128(reinterpret_cast<__m128i*>(chain), _mm512_extracti32x4_epi32(previous, 3));
    aesNi.cbcDecrypt(key, chain, in, out, numBlocks);
}

VAES void ctr(const AesKey& key, unsigned char* counterBytes, const unsigned char* in, unsigned char* out,
              size_t numBlocks) {
    uint64_t high = loadBe64(counterBytes), low = loadBe64(counterBytes + 8);
    const uint64_t untilCarry = 0 - low;  // of the lower half; 0 stands for 2^64
    // The vector additions don't carry into the upper half, so this path is taken only if the
    // whole call stays clear of the wrap. With low = 2^64 - 40 and 64 blocks, untilCarry is 40 and
    // everything goes to aesNi, which handles the carry.
    if (numBlocks >= kBlocks && (untilCarry == 0 || untilCarry > numBlocks)) {
        __m512i counter = fourTimes(_mm_set_epi64x(static_cast<long long>(high), static_cast<long long>(low)));
        // The four blocks of the vector start at the counter plus 0, 1, 2 and 3; each vector after
        // it adds 4 to all of them.
        counter = _mm512_add_epi64(counter, _mm512_setr_epi64(0, 0, 1, 0, 2, 0, 3, 0));
        for (; numBlocks >= kBlocks; numBlocks -= kBlocks, in += 16 * kBlocks, out += 16 * kBlocks) {
            __m512i b[kVectors];
            UNROLL for (size_t i = 0; i < kVectors; i++) {
                b[i] = reverseBlocks(counter);
                counter = _mm512_add_epi64(counter, fourTimes(_mm_set_epi64x(0, 4)));
            }
            encryptN<kVectors>(encryptionKeys(key), key.rounds, b);
            UNROLL for (size_t i = 0; i < kVectors; i++) {
                store(out + 64 * i, _mm512_xor_si512(b[i], load(in + 64 * i)));
            }
            low += kBlocks;
        }
        // The upper half can't have changed here. The lower must be in memory before the rest is
        // done, since aesNi reads the counter from there.
        storeBe64(counterBytes + 8, low);
    }
    aesNi.ctr(key, counterBytes, in, out, numBlocks);
}

// Carry-less products not yet reduced, one in each quarter, split into their low, middle and high
// parts.
struct Sum {
    __m512i low, middle, high;
};

VAES_INLINE void addProducts(Sum& sum, __m512i a, __m512i b) {
    sum.low = _mm512_xor_si512(sum.low, _mm512_clmulepi64_epi128(a, b, 0x00));
    // The middle part has two cross products, the high half of one factor with the low half of the
    // other. 0x96 makes the instruction an XOR of all three operands.
    sum.middle = _mm512_ternarylogic_epi64(sum.middle, _mm512_clmulepi64_epi128(a, b, 0x01),
                                           _mm512_clmulepi64_epi128(a, b, 0x10), 0x96);
    sum.high = _mm512_xor_si512(sum.high, _mm512_clmulepi64_epi128(a, b, 0x11));
}

// XORs the four quarters into one block. Reduction is linear, so the products can be added first,
// and 16 blocks need a single reduction.
VAES_INLINE __m128i addQuarters(__m512i x) {
    const __m256i half = _mm256_xor_si256(_mm512_castsi512_si256(x), _mm512_extracti64x4_epi64(x, 1));
    return _mm_xor_si128(_mm256_castsi256_si128(half), _mm256_extracti128_si256(half, 1));
}

VAES_INLINE __m128i reduce(const Sum& sum) {
    return ghashReduce({addQuarters(sum.low), addQuarters(sum.middle), addQuarters(sum.high)});
}

VAES void gcm(bool encrypting, const AesKey& key, _zvGcmContextTables& hashKey, unsigned char* counterBytes,
              unsigned char* hashBytes, const unsigned char* in, unsigned char* out, size_t numBlocks) {
    constexpr int kStep = 4;  // vectors; there is a power of the hash key for each of their blocks
    // The loop below reads four vectors of powers, which is 16 blocks, so the tables must hold
    // exactly that many.
    static_assert(4 * kStep == _zvGcmContextTables::kMaxPowers);
    if (numBlocks >= 4 * kStep) {
        // The powers run from H^16 down to H, in step with the blocks: the first block of a turn
        // is multiplied by the highest.
        const unsigned char* powers = reinterpret_cast<const unsigned char*>(ghashPowers(hashKey, 4 * kStep));
        __m512i counter = reverseBlocks(fourTimes(_mm_loadu_si128(reinterpret_cast<const __m128i*>(counterBytes))));
        // Additions in 32-bit lanes keep any carry out of the other twelve bytes of the counter.
        counter = _mm512_add_epi32(counter, _mm512_setr_epi64(0, 0, 1, 0, 2, 0, 3, 0));
        __m128i hash = ghashReverse(_mm_loadu_si128(reinterpret_cast<const __m128i*>(hashBytes)));
        for (; numBlocks >= 4 * kStep; numBlocks -= 4 * kStep, in += 64 * kStep, out += 64 * kStep) {
            __m512i b[kStep];
            UNROLL for (int i = 0; i < kStep; i++) {
                b[i] = reverseBlocks(counter);
                counter = _mm512_add_epi32(counter, fourTimes(_mm_set_epi32(0, 0, 0, 4)));
            }
            encryptN<kStep>(encryptionKeys(key), key.rounds, b);
            Sum sum = {};
            UNROLL for (int i = 0; i < kStep; i++) {
                const __m512i text = load(in + 64 * i), result = _mm512_xor_si512(b[i], text);
                store(out + 64 * i, result);
                __m512i c = reverseBlocks(encrypting ? result : text);
                // The hash so far belongs to the first block alone. The other three quarters must
                // be zero, which the zero-extending form guarantees and a plain cast would not.
                if (i == 0) c = _mm512_xor_si512(c, _mm512_zextsi128_si512(hash));
                addProducts(sum, c, load(powers + 64 * i));
            }
            hash = reduce(sum);
        }
        // The first quarter holds the counter of the next block; the other quarters are already 1
        // to 3 ahead.
        _mm_storeu_si128(reinterpret_cast<__m128i*>(counterBytes), ghashReverse(_mm512_castsi512_si128(counter)));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(hashBytes), ghashReverse(hash));
    }
    // Up to 15 blocks are left, or the whole of a short call. It goes on from the counter and hash
    // just stored, and finds any powers computed above in hashKey.
    aesNi.gcm(encrypting, key, hashKey, counterBytes, hashBytes, in, out, numBlocks);
}

}  // namespace

const AesCode aesVaes = {expandKey, encrypt, decrypt, cbcEncrypt, cbcDecrypt, ctr, gcm};

#endif
