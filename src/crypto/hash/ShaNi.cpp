// SHA-1 and SHA-256 by the processor's own instructions, four steps at a time.
#include "crypto/hash/ShaBlocks.h"

#if defined(__x86_64__)
#include <immintrin.h>

// Lets these functions use the instructions without building the whole program for such
// processors, so they may be called only after a check of the processor.
#define SHA_TARGET __attribute__((target("sha,sse4.1")))

static inline const __m128i* at(const void* p) { return static_cast<const __m128i*>(p); }

// The instruction takes its round number as an immediate, which must be a constant in the code,
// hence one call per case.
SHA_TARGET static inline __m128i fourSha1Steps(__m128i abcd, __m128i e, int round) {
    switch (round) {
        case 0:
            return _mm_sha1rnds4_epu32(abcd, e, 0);
        case 1:
            return _mm_sha1rnds4_epu32(abcd, e, 1);
        case 2:
            return _mm_sha1rnds4_epu32(abcd, e, 2);
        default:
            return _mm_sha1rnds4_epu32(abcd, e, 3);
    }
}

SHA_TARGET void sha1BlocksNi(uint32_t* state, const unsigned char* blocks, size_t count) {
    // Reverses all 16 bytes, not just those within words, because the SHA-1 instructions expect
    // the earliest word in the highest lane.
    const __m128i reversed = _mm_set_epi64x(0x0001020304050607, 0x08090A0B0C0D0E0F);
    __m128i abcd = _mm_shuffle_epi32(_mm_loadu_si128(at(state)), 0x1B);
    __m128i e = _mm_set_epi32(static_cast<int>(state[4]), 0, 0, 0);
    for (; count; --count, blocks += 64) {
        const __m128i abcdBefore = abcd, eBefore = e;
        __m128i w[4];
#pragma GCC unroll 4
        for (int i = 0; i < 4; ++i) w[i] = _mm_shuffle_epi8(_mm_loadu_si128(at(blocks + 16 * i)), reversed);
        __m128i previous = abcd;
#pragma GCC unroll 20
        for (int i = 0; i < 20; ++i) {
            __m128i& word = w[i % 4];
            // The e of a group is the a from four rounds earlier, rotated by 30; sha1nexte derives
            // it from previous and adds the message words. The first group has no earlier a, so
            // the plain e is added.
            e = i == 0 ? _mm_add_epi32(e, word) : _mm_sha1nexte_epu32(previous, word);
            previous = abcd;
            abcd = fourSha1Steps(abcd, e, i / 5);
            // Makes the words for four groups later, from those 16, 14, 8 and 3 places back.
            word = _mm_sha1msg2_epu32(_mm_xor_si128(_mm_sha1msg1_epu32(word, w[(i + 1) % 4]), w[(i + 2) % 4]),
                                      w[(i + 3) % 4]);
        }
        // The last e is still unrotated in previous; this both derives it and adds the e from
        // before the block.
        e = _mm_sha1nexte_epu32(previous, eBefore);
        abcd = _mm_add_epi32(abcd, abcdBefore);
    }
    _mm_storeu_si128(reinterpret_cast<__m128i*>(state), _mm_shuffle_epi32(abcd, 0x1B));
    state[4] = static_cast<uint32_t>(_mm_extract_epi32(e, 3));
}

SHA_TARGET void sha256BlocksNi(uint32_t* state, const unsigned char* blocks, size_t count) {
    const __m128i bigEndian = _mm_set_epi64x(0x0C0D0E0F08090A0B, 0x0405060700010203);
    // The names badc and hgfe list lanes from low to high, abef and cdgh from high to low, the
    // order that the instructions want.
    const __m128i badc = _mm_shuffle_epi32(_mm_loadu_si128(at(state)), 0xB1);
    const __m128i hgfe = _mm_shuffle_epi32(_mm_loadu_si128(at(state + 4)), 0x1B);
    __m128i abef = _mm_alignr_epi8(badc, hgfe, 8);
    __m128i cdgh = _mm_blend_epi16(hgfe, badc, 0xF0);
    for (; count; --count, blocks += 64) {
        const __m128i abefBefore = abef, cdghBefore = cdgh;
        __m128i w[4];
#pragma GCC unroll 4
        for (int i = 0; i < 4; ++i) w[i] = _mm_shuffle_epi8(_mm_loadu_si128(at(blocks + 16 * i)), bigEndian);
#pragma GCC unroll 16
        for (int i = 0; i < 16; ++i) {
            __m128i& word = w[i % 4];
            const __m128i sum = _mm_add_epi32(word, _mm_load_si128(at(kShaConstants.k256 + 4 * i)));
            // Two rounds turn the old abef into the new cdgh, so only one register is computed per
            // call. After the first call the two names are swapped, and the second puts them
            // right. It takes the upper two sums, which 0x0E moves down.
            cdgh = _mm_sha256rnds2_epu32(cdgh, abef, sum);
            abef = _mm_sha256rnds2_epu32(abef, cdgh, _mm_shuffle_epi32(sum, 0x0E));
            if (i >= 12) continue;
            // The words from seven places back straddle two vectors: for words 16 to 19 these are
            // 9 to 12.
            const __m128i older = _mm_alignr_epi8(w[(i + 3) % 4], w[(i + 2) % 4], 4);
            word =
                _mm_sha256msg2_epu32(_mm_add_epi32(_mm_sha256msg1_epu32(word, w[(i + 1) % 4]), older), w[(i + 3) % 4]);
        }
        abef = _mm_add_epi32(abef, abefBefore);
        cdgh = _mm_add_epi32(cdgh, cdghBefore);
    }
    // Undoes the rearrangement from the start, so the stored state is a to h in plain order again.
    const __m128i feba = _mm_shuffle_epi32(abef, 0x1B);
    const __m128i dchg = _mm_shuffle_epi32(cdgh, 0xB1);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(state), _mm_blend_epi16(feba, dchg, 0xF0));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(state + 4), _mm_alignr_epi8(dchg, feba, 8));
}

#endif
