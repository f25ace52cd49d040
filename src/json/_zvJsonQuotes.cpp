/*
 * Lists where the quotes of a text stand that no backslash escapes, so that the end of a string is
 * found without looking at each byte again. The text is taken in blocks of 64 bytes: a search
 * gives one bit per byte, unescaped removes the escaped quotes, and the rest become 32-bit offsets
 * into the text. list does this for one stretch at a time, with the fastest variant the processor
 * has, and closingBehindList calls it until a quote at or behind the wanted place turns up.
 * m_listedTo and m_escapesNext carry the state from one stretch to the next, so stretches must
 * follow in order.
 */
#include "json/_zvJsonQuotes.h"

#include <cstring>

#include "core/base/Wipe.h"
#include "core/platform/CpuFeatures.h"
#ifdef __SSE2__
#include "core/platform/Avx512.h"
#endif

namespace {

constexpr size_t kBlock = 64;

// One bit for each byte of a block that is this one.
#ifdef __SSE2__
inline uint64_t find16(const char* p, char c) {
    const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
    return static_cast<uint32_t>(_mm_movemask_epi8(_mm_cmpeq_epi8(bytes, _mm_set1_epi8(c))));
}
// Bit 0 stands for the first byte and bit 63 for the last; the other variants number them the same
// way.
inline uint64_t find(const char* p, char c) {
    return find16(p, c) | find16(p + 16, c) << 16 | find16(p + 32, c) << 32 | find16(p + 48, c) << 48;
}
#else
inline uint64_t find(const char* p, char c) {
    uint64_t found = 0;
    for (size_t i = 0; i < kBlock; ++i) found |= static_cast<uint64_t>(p[i] == c) << i;
    return found;
}
#endif

// The quotes without those that a backslash takes with it.
__attribute__((always_inline)) inline uint64_t unescaped(uint64_t quotes, uint64_t backslashes, uint64_t& escapesNext) {
    if (!(backslashes | escapesNext)) return quotes;
    uint64_t taken = escapesNext;
    escapesNext = 0;
    for (backslashes &= ~taken; backslashes; backslashes &= backslashes - 1) {
        const uint64_t next = (backslashes & -backslashes) << 1;
        // The shift has pushed bit 63 out, so the escaped byte is the first of the next block.
        if (!next) escapesNext = 1;
        taken |= next;
        backslashes &= ~next;
    }
    return quotes & ~taken;
}

// Adds up neighbouring bits in pairs, then in fours, then in bytes; the multiplication sums the
// bytes into the highest one. The largest result, 64, fits there.
inline unsigned int countBits(uint64_t bits) {
    bits -= bits >> 1 & 0x5555555555555555;
    bits = (bits & 0x3333333333333333) + (bits >> 2 & 0x3333333333333333);
    return static_cast<unsigned int>(((bits + (bits >> 4)) & 0x0F0F0F0F0F0F0F0F) * 0x0101010101010101 >> 56);
}

// Writes eight places at a time, however many there are: a branch for each would cost more.
__attribute__((always_inline)) inline uint32_t* write(uint64_t bits, uint32_t at, uint32_t* place) {
    uint32_t* const behind = place + countBits(bits);
    for (; place < behind; place += 8) {
        for (int i = 0; i < 8; ++i) {
            constexpr uint64_t kAny = uint64_t{1} << 63;
            // Counting the trailing zeros of 0 is undefined, so bit 63 is set for the count. It
            // changes no real result, as a lower bit is still found first.
            place[i] = at + static_cast<uint32_t>(__builtin_ctzll(bits | kAny));
            bits &= bits - 1;
        }
    }
    return behind;
}

// These list the quotes of whole blocks, the first of which begins at this place of the text.
using List = uint32_t*(const char* p, uint32_t at, size_t numBlocks, uint32_t* place, uint64_t& escapesNext);

uint32_t* listBlocks(const char* p, uint32_t at, size_t numBlocks, uint32_t* place, uint64_t& escapesNext) {
    for (; numBlocks; --numBlocks, p += kBlock, at += kBlock)
        place = write(unescaped(find(p, '"'), find(p, '\\'), escapesNext), at, place);
    return place;
}

#ifdef __x86_64__
__attribute__((target("avx2"))) inline uint64_t findAvx2(__m256i low, __m256i high, char c) {
    const __m256i wanted = _mm256_set1_epi8(c);
    // The mask is a signed int. Without the cast, a match in byte 31 would fill the upper half
    // with ones when widened to 64 bits.
    const auto lower = static_cast<uint32_t>(_mm256_movemask_epi8(_mm256_cmpeq_epi8(low, wanted))),
               upper = static_cast<uint32_t>(_mm256_movemask_epi8(_mm256_cmpeq_epi8(high, wanted)));
    return lower | uint64_t{upper} << 32;
}

__attribute__((target("avx2,bmi,bmi2,popcnt"))) uint32_t* listBlocksAvx2(const char* p, uint32_t at, size_t numBlocks,
                                                                         uint32_t* place, uint64_t& escapesNext) {
    for (; numBlocks; --numBlocks, p += kBlock, at += kBlock) {
        const __m256i low = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(p)),
                      high = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(p + kBlock / 2));
        place = write(unescaped(findAvx2(low, high, '"'), findAvx2(low, high, '\\'), escapesNext), at, place);
    }
    return place;
}

// Holds the numbers 0 to 63, from which the AVX-512 variant picks those of the quotes.
constexpr struct PlacesInBlock {
    constexpr PlacesInBlock() {
        for (unsigned char i = 0; i < kBlock; ++i) at[i] = i;
    }
    unsigned char at[kBlock] = {};
} kPlacesInBlock;

__attribute__((target("avx512f,avx512bw,avx512vl,avx512vbmi2,bmi,popcnt"))) uint32_t* listBlocksVbmi(
    const char* p, uint32_t at, size_t numBlocks, uint32_t* place, uint64_t& escapesNext) {
    const __m512i places = _mm512_loadu_si512(kPlacesInBlock.at);
    const __m512i quote = _mm512_set1_epi8('"'), backslash = _mm512_set1_epi8('\\');
    for (; numBlocks; --numBlocks, p += kBlock, at += kBlock) {
        const __m512i bytes = _mm512_loadu_si512(p);
        const uint64_t quotes =
            unescaped(_mm512_cmpeq_epi8_mask(bytes, quote), _mm512_cmpeq_epi8_mask(bytes, backslash), escapesNext);
        const __m512i start = _mm512_set1_epi32(static_cast<int>(at));
        // Moves the numbers of the set bits together at the front: quotes at 3, 10 and 40 give 3,
        // 10, 40 and then zeros.
        __m512i found = _mm512_maskz_compress_epi8(quotes, places);
        uint32_t* const behind = place + __builtin_popcountll(quotes);
        // Each store widens 16 numbers and adds the offset of the block. Up to 15 places behind
        // the last quote are overwritten, so the array needs that much room.
        for (; place < behind; place += 16) {
            _mm512_storeu_si512(place, _mm512_add_epi32(start, _mm512_cvtepu8_epi32(_mm512_castsi512_si128(found))));
            // Rotates by 16 bytes, which brings the next 16 numbers to the front.
            found = _mm512_alignr_epi64(found, found, 2);
        }
        place = behind;
    }
    return place;
}
#endif

// The variants use instructions that other processors lack, so each may be called only after its
// test here.
List& fastestList() {
#ifdef __x86_64__
    const CpuFeatures& cpu = CpuFeatures::get();
    if (cpu.vbmi) return listBlocksVbmi;
    if (cpu.avx2 && cpu.bmi2) return listBlocksAvx2;
#endif
    return listBlocks;
}

}  // namespace

bool _zvJsonQuotes::list(size_t from) {
    // Jumping ahead skips the text between unread and drops the pending escape, so from must not
    // be a byte that a backslash takes. Otherwise the listing goes on where it stopped.
    if (from > m_listedTo) {
        m_listedTo = from;
        m_escapesNext = 0;
    }
    if (m_listedTo >= m_size) return false;
    List& listBlocks = fastestList();
    const size_t left = m_size - m_listedTo, numBlocks = (left < kListed ? left : kListed) / kBlock;
    uint32_t* place =
        listBlocks(m_text + m_listedTo, static_cast<uint32_t>(m_listedTo), numBlocks, m_places, m_escapesNext);
    m_listedTo += numBlocks * kBlock;
    // The variants read 64 bytes at once, which would run past the end of the text, so the rest is
    // copied into a zeroed block. If nothing is left, that block holds only zeros and adds no
    // quotes.
    if (m_size - m_listedTo < kBlock) {  // the end of the text, filled up
        char last[kBlock] = {};
        memcpy(last, m_text + m_listedTo, m_size - m_listedTo);
        place = listBlocks(last, static_cast<uint32_t>(m_listedTo), 1, place, m_escapesNext);
        // The copy may hold a piece of a secret text and must not stay on the stack.
        wipeMemory(last, sizeof last);
        m_listedTo = m_size;
    }
    end(place);
    return true;
}

// Each call of list overwrites the places, so this is for when the current ones hold none at or
// behind from. The scan has no bound of its own and relies on a kNoPlace at the end that is not
// below from.
const char* _zvJsonQuotes::closingBehindList(uint32_t from) {
    while (list(from)) {
        m_next = m_places;
        while (*m_next < from) ++m_next;
        // No quote in this stretch: the next round lists the following one, as m_listedTo has by
        // now reached from or passed it.
        if (*m_next != kNoPlace) return m_text + *m_next;
    }
    return nullptr;
}
