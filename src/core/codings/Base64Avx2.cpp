// 24 bytes and their 32 characters at a time, by the method of Muła and Lemire ("Faster Base64 Encoding and Decoding
// Using AVX2 Instructions", 2018). Between bytes and characters stand the values: 0 to 63, one in each byte.
#include "core/codings/Base64.h"

#if defined(__x86_64__)
#include <immintrin.h>

// Every 128-bit half is worked on alone: 12 bytes, 16 characters.
#define BOTH_HALVES(...) _mm256_broadcastsi128_si256(_mm_setr_epi8(__VA_ARGS__))

__attribute__((target("avx2"))) size_t base64EncodeAvx2(const unsigned char* in, size_t groups, size_t available,
                                                        const char* alphabet, char* out) {
    // The distance from a value to its character, by range of values: 26 to 51, 52 to 61, 62, 63, 0 to 25.
    const char digit = '0' - 52;
    const __m256i distances =
        BOTH_HALVES('a' - 26, digit, digit, digit, digit, digit, digit, digit, digit, digit, digit,
                    static_cast<char>(alphabet[62] - 62), static_cast<char>(alphabet[63] - 63), 'A', 0, 0);
    // The upper half is loaded four bytes early, so that nothing behind the 24 bytes is read.
    const __m256i spread = _mm256_setr_epi8(1, 0, 2, 1, 4, 3, 5, 4, 7, 6, 8, 7, 10, 9, 11, 10,  //
                                            5, 4, 6, 5, 8, 7, 9, 8, 11, 10, 12, 11, 14, 13, 15, 14);
    size_t done = 0;
    while (done < groups && available - 3 * done >= 24) {
        const unsigned char* p = in + 3 * done;
        const __m128i low = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
        const __m128i high = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p + 8));
        const __m256i bytes = _mm256_shuffle_epi8(_mm256_set_m128i(high, low), spread);
        // Every 32 bits hold one group of three bytes now. Multiplications shift each six bits of it to a byte.
        const __m256i evenBits = _mm256_and_si256(bytes, _mm256_set1_epi32(0x0FC0FC00));
        const __m256i oddBits = _mm256_and_si256(bytes, _mm256_set1_epi32(0x003F03F0));
        const __m256i values = _mm256_or_si256(_mm256_mulhi_epu16(evenBits, _mm256_set1_epi32(0x04000040)),
                                               _mm256_mullo_epi16(oddBits, _mm256_set1_epi32(0x01000010)));
        const __m256i isUpperCase = _mm256_cmpgt_epi8(_mm256_set1_epi8(26), values);
        const __m256i range = _mm256_or_si256(_mm256_subs_epu8(values, _mm256_set1_epi8(51)),
                                              _mm256_and_si256(isUpperCase, _mm256_set1_epi8(13)));
        const __m256i text = _mm256_add_epi8(values, _mm256_shuffle_epi8(distances, range));
        _mm256_storeu_si256(reinterpret_cast<__m256i*>(out + 4 * done), text);
        done += 8;
    }
    return done < groups ? done : groups;
}

__attribute__((target("avx2"))) size_t base64DecodeAvx2(const unsigned char*& text, const unsigned char* end,
                                                        unsigned char* out) {
    // A character is foreign when the classes of its two halves share a bit.
    const __m256i lowClass =
        BOTH_HALVES(0x15, 0x11, 0x11, 0x11, 0x11, 0x11, 0x11, 0x11, 0x11, 0x11, 0x13, 0x1A, 0x1B, 0x1B, 0x1B, 0x1A);
    const __m256i highClass =
        BOTH_HALVES(0x10, 0x10, 0x01, 0x02, 0x04, 0x08, 0x04, 0x08, 0x10, 0x10, 0x10, 0x10, 0x10, 0x10, 0x10, 0x10);
    // The distance from a character to its value, by its upper half; "/" takes the place before that of "+".
    const __m256i distances = BOTH_HALVES(0, 16, 19, 4, -65, -65, -71, -71, 0, 0, 0, 0, 0, 0, 0, 0);
    const __m256i packBytes = BOTH_HALVES(2, 1, 0, 6, 5, 4, 10, 9, 8, 14, 13, 12, -1, -1, -1, -1);
    const __m256i packHalves = _mm256_setr_epi32(0, 1, 2, 4, 5, 6, 7, 7);
    const __m256i slash = _mm256_set1_epi8('/');
    const unsigned char* const start = out;
    while (end - text >= 32) {
        const __m256i chars = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(text));
        // Bit 5 stays where only the lower four matter: it doesn't change what the shuffles choose.
        const __m256i high = _mm256_and_si256(_mm256_srli_epi32(chars, 4), slash);
        const __m256i low = _mm256_and_si256(chars, slash);
        const __m256i shared =
            _mm256_and_si256(_mm256_shuffle_epi8(lowClass, low), _mm256_shuffle_epi8(highClass, high));
        const __m256i range = _mm256_add_epi8(_mm256_cmpeq_epi8(chars, slash), high);
        const __m256i values = _mm256_add_epi8(chars, _mm256_shuffle_epi8(distances, range));
        // Two values become 12 bits (the first times 0x40, and the second), and two of those the 24 of a group.
        const __m256i pairs = _mm256_maddubs_epi16(values, _mm256_set1_epi32(0x01400140));
        const __m256i groups = _mm256_madd_epi16(pairs, _mm256_set1_epi32(0x00011000));
        const __m256i bytes = _mm256_permutevar8x32_epi32(_mm256_shuffle_epi8(groups, packBytes), packHalves);
        _mm256_storeu_si256(reinterpret_cast<__m256i*>(out), bytes);

        const __m256i isDigit = _mm256_cmpeq_epi8(shared, _mm256_setzero_si256());
        const unsigned int foreign = ~static_cast<unsigned int>(_mm256_movemask_epi8(isDigit));
        if (foreign == 0) {
            text += 32;
            out += 24;
            continue;
        }
        // The groups before the first foreign character are right; a line break behind whole groups is skipped here.
        const int digits = __builtin_ctz(foreign);
        out += digits / 4 * 3;
        text += digits / 4 * 4;
        if (digits % 4 || text[0] != '\r' || text[1] != '\n') break;
        text += 2;
    }
    return out - start;
}
#else
size_t base64EncodeAvx2(const unsigned char*, size_t, size_t, const char*, char*) { return 0; }
size_t base64DecodeAvx2(const unsigned char*&, const unsigned char*, unsigned char*) { return 0; }
#endif
