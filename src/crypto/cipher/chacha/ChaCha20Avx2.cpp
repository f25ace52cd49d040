// ChaCha20 over 8 blocks at once: a register holds the same word of each.
#include "crypto/cipher/chacha/ChaCha20.h"

#if defined(__x86_64__)
#include <immintrin.h>

// The attribute lets the compiler use AVX2 in the marked functions only. The caller has to make
// sure that the processor has it, as ChaCha20::crypt does.
#define AVX2 __attribute__((target("avx2")))
#define AVX2_INLINE static inline __attribute__((always_inline, target("avx2")))
#define UNROLL _Pragma("GCC unroll 16")

static constexpr size_t kBlocks = 8;

template <int N>
AVX2_INLINE __m256i rotate(__m256i x) {
    return _mm256_or_si256(_mm256_slli_epi32(x, N), _mm256_srli_epi32(x, 32 - N));
}

// Rounds over two of the four columns, or diagonals, whose words in the lower rows lie to the right. Two are enough to
// fill the time in which one waits for its own results, and leave registers free.
AVX2_INLINE void twoQuarterRounds(__m256i* x, int column, int diagonal) {
    // Turning a word by 16 or 8 bits only moves whole bytes, so one shuffle does what takes two
    // shifts and an OR in rotate. For by8, 0x11223344 lies in memory as 44 33 22 11 and becomes 11
    // 44 33 22, which is 0x22334411.
    const __m256i by16 =
        _mm256_broadcastsi128_si256(_mm_setr_epi8(2, 3, 0, 1, 6, 7, 4, 5, 10, 11, 8, 9, 14, 15, 12, 13));
    const __m256i by8 =
        _mm256_broadcastsi128_si256(_mm_setr_epi8(3, 0, 1, 2, 7, 4, 5, 6, 11, 8, 9, 10, 15, 12, 13, 14));
    __m256i* a = x + column;
    // With diagonal = 0 all four words come from the same column. With diagonal = 1 each row goes
    // one further to the right and wraps: column 0 takes x[0], x[5], x[10], x[15] and, beside it,
    // x[1], x[6], x[11], x[12].
    __m256i* b[2] = {x + 4 + (column + diagonal) % 4, x + 4 + (column + 1 + diagonal) % 4};
    __m256i* c[2] = {x + 8 + (column + 2 * diagonal) % 4, x + 8 + (column + 1 + 2 * diagonal) % 4};
    __m256i* d[2] = {x + 12 + (column + 3 * diagonal) % 4, x + 12 + (column + 1 + 3 * diagonal) % 4};
    UNROLL for (int i = 0; i < 2; i++) a[i] = _mm256_add_epi32(a[i], *b[i]);
    UNROLL for (int i = 0; i < 2; i++) * d[i] = _mm256_shuffle_epi8(_mm256_xor_si256(*d[i], a[i]), by16);
    UNROLL for (int i = 0; i < 2; i++) * c[i] = _mm256_add_epi32(*c[i], *d[i]);
    UNROLL for (int i = 0; i < 2; i++) * b[i] = rotate<12>(_mm256_xor_si256(*b[i], *c[i]));
    UNROLL for (int i = 0; i < 2; i++) a[i] = _mm256_add_epi32(a[i], *b[i]);
    UNROLL for (int i = 0; i < 2; i++) * d[i] = _mm256_shuffle_epi8(_mm256_xor_si256(*d[i], a[i]), by8);
    UNROLL for (int i = 0; i < 2; i++) * c[i] = _mm256_add_epi32(*c[i], *d[i]);
    UNROLL for (int i = 0; i < 2; i++) * b[i] = rotate<7>(_mm256_xor_si256(*b[i], *c[i]));
}

// Four rows become columns, for each half of the registers by itself.
AVX2_INLINE void transpose4(__m256i& a, __m256i& b, __m256i& c, __m256i& d) {
    // From rows a0 a1 a2 a3 and so on, the first step makes a0 b0 a1 b1 and c0 d0 c1 d1, the
    // second a0 b0 c0 d0. Words of one block that lay in four registers now lie side by side.
    const __m256i ab = _mm256_unpacklo_epi32(a, b), abHigh = _mm256_unpackhi_epi32(a, b);
    const __m256i cd = _mm256_unpacklo_epi32(c, d), cdHigh = _mm256_unpackhi_epi32(c, d);
    a = _mm256_unpacklo_epi64(ab, cd);
    b = _mm256_unpackhi_epi64(ab, cd);
    c = _mm256_unpacklo_epi64(abHigh, cdHigh);
    d = _mm256_unpackhi_epi64(abHigh, cdHigh);
}

AVX2_INLINE void xorHalfBlock(const unsigned char* in, unsigned char* out, __m256i x) {
    // The text is loaded before anything is stored, so `out` may be `in`. Neither has to be
    // aligned.
    const __m256i text = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(in));
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(out), _mm256_xor_si256(text, x));
}

AVX2 size_t chaCha20Avx2(const uint32_t* words, const unsigned char* in, unsigned char* out, size_t numBlocks) {
    const __m256i blockNumbers = _mm256_setr_epi32(0, 1, 2, 3, 4, 5, 6, 7);
    size_t done = 0;
    // `done` never passes numBlocks, so the unsigned difference can't wrap. Up to 7 blocks are
    // left to the caller.
    for (; numBlocks - done >= kBlocks; done += kBlocks, in += 64 * kBlocks, out += 64 * kBlocks) {
        // Lane i counts for block done + i. The lanes are 32 bits wide and wrap one by one, just
        // as the counter of the plain code does.
        const __m256i counter =
            _mm256_add_epi32(_mm256_set1_epi32(static_cast<int>(words[ChaCha20::kCounter] + done)), blockNumbers);
        __m256i x[16];
        UNROLL for (int i = 0; i < 16; i++) x[i] = _mm256_set1_epi32(static_cast<int>(words[i]));
        x[ChaCha20::kCounter] = counter;
        for (int i = 0; i < 10; i++) {
            // The first two calls are the round over the columns, the last two the one over the
            // diagonals. The diagonals use results of all four columns, so the pairs can't be
            // mixed.
            twoQuarterRounds(x, 0, 0);
            twoQuarterRounds(x, 2, 0);
            twoQuarterRounds(x, 0, 1);
            twoQuarterRounds(x, 2, 1);
        }
        UNROLL for (int i = 0; i < 16; i++) {
            // The counter differs from lane to lane, so the vector from above is added here and
            // not the single word.
            x[i] = _mm256_add_epi32(x[i],
                                    i == ChaCha20::kCounter ? counter : _mm256_set1_epi32(static_cast<int>(words[i])));
        }
        UNROLL for (int i = 0; i < 16; i += 4) transpose4(x[i], x[i + 1], x[i + 2], x[i + 3]);
        // x[4g + j] holds quarter g of the blocks j and 4 + j.
        UNROLL for (int j = 0; j < 4; j++) {
            for (int half = 0; half < 2; half++) {
                // Quarters 2 * half and 2 * half + 1 make up 32 bytes of a block. 0x20 joins the
                // lower halves of the registers for block j, 0x31 the upper ones for block 4 + j.
                // With j = 1 and half = 1, x[9] and x[13] give the bytes from 96 for block 1 and
                // from 352 for block 5.
                const __m256i low = x[8 * half + j], high = x[8 * half + 4 + j];
                xorHalfBlock(in + 64 * j + 32 * half, out + 64 * j + 32 * half,
                             _mm256_permute2x128_si256(low, high, 0x20));
                xorHalfBlock(in + 64 * (j + 4) + 32 * half, out + 64 * (j + 4) + 32 * half,
                             _mm256_permute2x128_si256(low, high, 0x31));
            }
        }
    }
    return done;
}

#endif
