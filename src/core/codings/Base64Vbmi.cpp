// As in Base64Avx2.cpp, but 48 bytes and their 64 characters at a time, and the processor looks up whole alphabets.
#include "core/codings/Base64.h"

#if defined(__x86_64__)
#include <cstdint>

#include "core/platform/Avx512.h"

#define VBMI __attribute__((target("avx512f,avx512bw,avx512vl,avx512vbmi")))

static constexpr int kBytes = 48, kCharacters = 64;

VBMI static inline __m512i loadTable(const void* table) { return _mm512_loadu_si512(table); }

struct Table {
    unsigned char at[64] = {};
};

// Which bytes the four characters of a group take their bits from.
static constexpr Table makeSpread() {
    Table t;
    for (int i = 0; i < kCharacters; i += 4) {
        const int first = i / 4 * 3, order[] = {1, 0, 2, 1};
        for (int j = 0; j < 4; ++j) t.at[i + j] = static_cast<unsigned char>(first + order[j]);
    }
    return t;
}

// The three bytes of every group, in the order of the output.
static constexpr Table makePack() {
    Table t;
    for (int i = 0; i < kBytes; ++i) t.at[i] = static_cast<unsigned char>(i / 3 * 4 + 2 - i % 3);
    return t;
}

VBMI size_t base64EncodeVbmi(const unsigned char* in, size_t groups, const char* alphabet, char* out) {
    static constexpr Table kSpread = makeSpread();
    constexpr size_t kGroups = kBytes / 3;
    const __m512i spread = loadTable(kSpread.at), characters = loadTable(alphabet);
    // From which bit on each character has its six, for two groups in 64 bits.
    const __m512i shifts = _mm512_set1_epi64(0x3036242A1016040A);
    size_t done = 0;
    for (; groups - done >= kGroups; done += kGroups) {
        const __m512i bytes = _mm512_maskz_loadu_epi8((uint64_t{1} << kBytes) - 1, in + 3 * done);
        const __m512i values = _mm512_multishift_epi64_epi8(shifts, _mm512_permutexvar_epi8(spread, bytes));
        _mm512_storeu_si512(out + 4 * done, _mm512_permutexvar_epi8(values, characters));
    }
    return done;
}

VBMI size_t base64DecodeVbmi(const unsigned char*& text, const unsigned char* end, unsigned char* out) {
    static constexpr Table kPack = makePack();
    const __m512i lowValues = loadTable(kBase64StandardValues.of),
                  highValues = loadTable(kBase64StandardValues.of + 64);
    const __m512i pack = loadTable(kPack.at);
    const unsigned char* const start = out;
    while (end - text >= kCharacters) {
        const __m512i chars = _mm512_loadu_si512(text);
        const __m512i values = _mm512_permutex2var_epi8(lowValues, chars, highValues);
        const __m512i pairs = _mm512_maddubs_epi16(values, _mm512_set1_epi32(0x01400140));
        const __m512i groups = _mm512_madd_epi16(pairs, _mm512_set1_epi32(0x00011000));
        const __m512i bytes = _mm512_permutexvar_epi8(pack, groups);

        const uint64_t foreign = _mm512_movepi8_mask(_mm512_or_si512(values, chars));
        const int digits = foreign ? __builtin_ctzll(foreign) : kCharacters;
        const int size = digits / 4 * 3;
        _mm512_mask_storeu_epi8(out, (uint64_t{1} << size) - 1, bytes);
        out += size;
        text += digits / 4 * 4;
        if (!foreign) continue;
        // A line break behind whole groups is skipped here.
        if (digits % 4 || text[0] != '\r' || text[1] != '\n') break;
        text += 2;
    }
    return out - start;
}
#else
size_t base64EncodeVbmi(const unsigned char*, size_t, const char*, char*) { return 0; }
size_t base64DecodeVbmi(const unsigned char*&, const unsigned char*, unsigned char*) { return 0; }
#endif
