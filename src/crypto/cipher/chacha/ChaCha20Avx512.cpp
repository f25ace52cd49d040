// ChaCha20 over 16 blocks at once: a register holds the same word of each.
#include "crypto/cipher/chacha/ChaCha20.h"

#if defined(__x86_64__)
#include "core/platform/Avx512.h"

// As with the AVX2 variant, only the marked functions use these instructions, and the caller must
// have checked the processor.
#define AVX512 __attribute__((target("avx512f")))
#define AVX512_INLINE static inline __attribute__((always_inline, target("avx512f")))
#define UNROLL _Pragma("GCC unroll 16")

static constexpr size_t kBlocks = 16;

AVX512_INLINE void quarterRound(__m512i& a, __m512i& b, __m512i& c, __m512i& d) {
    a = _mm512_add_epi32(a, b);
    // AVX-512 can rotate 32-bit words itself, so the shuffles and double shifts of the AVX2 code
    // aren't needed.
    d = _mm512_rol_epi32(_mm512_xor_si512(d, a), 16);
    c = _mm512_add_epi32(c, d);
    b = _mm512_rol_epi32(_mm512_xor_si512(b, c), 12);
    a = _mm512_add_epi32(a, b);
    d = _mm512_rol_epi32(_mm512_xor_si512(d, a), 8);
    c = _mm512_add_epi32(c, d);
    b = _mm512_rol_epi32(_mm512_xor_si512(b, c), 7);
}

// Four rows become columns, for each quarter of the registers by itself.
AVX512_INLINE void transpose4(__m512i& a, __m512i& b, __m512i& c, __m512i& d) {
    const __m512i ab = _mm512_unpacklo_epi32(a, b), abHigh = _mm512_unpackhi_epi32(a, b);
    const __m512i cd = _mm512_unpacklo_epi32(c, d), cdHigh = _mm512_unpackhi_epi32(c, d);
    a = _mm512_unpacklo_epi64(ab, cd);
    b = _mm512_unpackhi_epi64(ab, cd);
    c = _mm512_unpacklo_epi64(abHigh, cdHigh);
    d = _mm512_unpackhi_epi64(abHigh, cdHigh);
}

// The same with quarters for elements.
AVX512_INLINE void transposeQuarters(__m512i& a, __m512i& b, __m512i& c, __m512i& d) {
    // 0x44 takes quarters 0 and 1 of both registers and 0xEE quarters 2 and 3. From a0 a1 b0 b1
    // and c0 c1 d0 d1, 0x88 then picks the even places, a0 b0 c0 d0, and 0xDD the odd ones, a1 b1
    // c1 d1.
    const __m512i ab = _mm512_shuffle_i32x4(a, b, 0x44), abHigh = _mm512_shuffle_i32x4(a, b, 0xEE);
    const __m512i cd = _mm512_shuffle_i32x4(c, d, 0x44), cdHigh = _mm512_shuffle_i32x4(c, d, 0xEE);
    a = _mm512_shuffle_i32x4(ab, cd, 0x88);
    b = _mm512_shuffle_i32x4(ab, cd, 0xDD);
    c = _mm512_shuffle_i32x4(abHigh, cdHigh, 0x88);
    d = _mm512_shuffle_i32x4(abHigh, cdHigh, 0xDD);
}

AVX512 size_t chaCha20Avx512(const uint32_t* words, const unsigned char* in, unsigned char* out, size_t numBlocks) {
    const __m512i blockNumbers = _mm512_setr_epi32(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15);
    size_t done = 0;
    // Stops when fewer than 16 blocks are left; these stay untouched, and the caller learns from
    // the result where to go on.
    for (; numBlocks - done >= kBlocks; done += kBlocks) {
        // `start` is kept apart from x because it is added once more after the rounds, with its
        // own counter in each lane.
        __m512i start[16], x[16];
        UNROLL for (int i = 0; i < 16; i++) start[i] = _mm512_set1_epi32(static_cast<int>(words[i]));
        start[ChaCha20::kCounter] =
            _mm512_add_epi32(_mm512_set1_epi32(static_cast<int>(words[ChaCha20::kCounter] + done)), blockNumbers);
        UNROLL for (int i = 0; i < 16; i++) x[i] = start[i];
        for (int i = 0; i < 10; i++) {
            UNROLL for (int j = 0; j < 4; j++) quarterRound(x[j], x[j + 4], x[j + 8], x[j + 12]);
            UNROLL for (int j = 0; j < 4; j++) {
                // The lower rows are read 1, 2 and 3 places further right, modulo 4. For j = 1
                // that is the diagonal x[1], x[6], x[11], x[12].
                quarterRound(x[j], x[4 + (j + 1) % 4], x[8 + (j + 2) % 4], x[12 + (j + 3) % 4]);
            }
        }
        UNROLL for (int i = 0; i < 16; i++) x[i] = _mm512_add_epi32(x[i], start[i]);
        UNROLL for (int i = 0; i < 16; i += 4) transpose4(x[i], x[i + 1], x[i + 2], x[i + 3]);
        // x[4g + j] holds quarter g of the blocks j, 4 + j, 8 + j and 12 + j.
        UNROLL for (int j = 0; j < 4; j++) transposeQuarters(x[j], x[4 + j], x[8 + j], x[12 + j]);
        UNROLL for (int i = 0; i < 16; i++) {
            // After both transpositions x[i] is the whole key stream of one block, and the sum
            // gives back i: for i = 6 it is 4 + 2. So the registers go out in the order of the
            // blocks.
            const int block = i / 4 * 4 + i % 4;
            const __m512i text = _mm512_loadu_si512(in + 64 * (done + static_cast<size_t>(block)));
            _mm512_storeu_si512(out + 64 * (done + static_cast<size_t>(block)), _mm512_xor_si512(text, x[i]));
        }
    }
    return done;
}

#endif
