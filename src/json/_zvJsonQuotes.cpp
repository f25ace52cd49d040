#include "json/_zvJsonQuotes.h"

#ifdef __SSE2__
#include <immintrin.h>

#include "core/platform/CpuFeatures.h"

namespace {

constexpr size_t kBlock = 64;

// One bit for each of the next bytes that is a quote or a backslash.
inline uint64_t find16(const char* p) {
    const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
    const __m128i quotes = _mm_cmpeq_epi8(bytes, _mm_set1_epi8('"'));
    const __m128i found = _mm_or_si128(quotes, _mm_cmpeq_epi8(bytes, _mm_set1_epi8('\\')));
    return static_cast<uint32_t>(_mm_movemask_epi8(found));
}
__attribute__((target("avx2"))) inline uint64_t find32(const char* p) {
    const __m256i bytes = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(p));
    const __m256i quotes = _mm256_cmpeq_epi8(bytes, _mm256_set1_epi8('"'));
    const __m256i found = _mm256_or_si256(quotes, _mm256_cmpeq_epi8(bytes, _mm256_set1_epi8('\\')));
    return static_cast<uint32_t>(_mm256_movemask_epi8(found));
}

inline unsigned int countBits(uint64_t bits) {
    bits -= bits >> 1 & 0x5555555555555555;
    bits = (bits & 0x3333333333333333) + (bits >> 2 & 0x3333333333333333);
    return static_cast<unsigned int>(((bits + (bits >> 4)) & 0x0F0F0F0F0F0F0F0F) * 0x0101010101010101 >> 56);
}

// Writes eight places at a time, however many there are: a branch for each would cost more.
__attribute__((always_inline)) inline uint32_t* write(uint64_t bits, size_t from, uint32_t* place) {
    uint32_t* const behind = place + countBits(bits);
    for (; place < behind; place += 8) {
        for (int i = 0; i < 8; ++i) {
            constexpr uint64_t kAny = uint64_t{1} << 63;
            place[i] = static_cast<uint32_t>(from) + static_cast<uint32_t>(__builtin_ctzll(bits | kAny));
            bits &= bits - 1;
        }
    }
    return behind;
}

// These list whole blocks, and leave `from` behind them.
uint32_t* listBlocks(const char* text, size_t& from, size_t end, uint32_t* place) {
    for (; end - from >= kBlock; from += kBlock) {
        const char* p = text + from;
        place = write(find16(p) | find16(p + 16) << 16 | find16(p + 32) << 32 | find16(p + 48) << 48, from, place);
    }
    return place;
}
__attribute__((target("avx2,bmi,bmi2,popcnt"))) uint32_t* listBlocksAvx2(const char* text, size_t& from, size_t end,
                                                                         uint32_t* place) {
    for (; end - from >= kBlock; from += kBlock) {
        const char* p = text + from;
        place = write(find32(p) | find32(p + 32) << 32, from, place);
    }
    return place;
}

}  // namespace
#endif

bool _zvJsonQuotes::list(size_t from) {
    if (from < m_listedTo) from = m_listedTo;
    if (from >= m_size) return false;
    m_listedTo = m_size - from < kListed ? m_size : from + kListed;
    uint32_t* place = m_places;
#ifdef __SSE2__
    const CpuFeatures& cpu = CpuFeatures::get();
    place = (cpu.avx2 && cpu.bmi2 ? listBlocksAvx2 : listBlocks)(m_text, from, m_listedTo, place);
#endif
    for (; from < m_listedTo; ++from) {
        *place = static_cast<uint32_t>(from);
        place += m_text[from] == '"' || m_text[from] == '\\';
    }
    end(place);
    return true;
}
