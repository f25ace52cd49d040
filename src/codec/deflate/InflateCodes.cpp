#include "codec/deflate/InflateCodes.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "core/base/Lasting.h"

namespace {

using Codes = InflateCodes;

constexpr uint32_t special(uint32_t value) { return Codes::kSpecial | value << 16; }

// What the entry of each symbol holds before the length of its code is added.
struct SymbolEntries {
    std::array<uint32_t, Codes::kMaxLitLenCodes> litLen{};
    std::array<uint32_t, Codes::kMaxDistCodes> dist{};
    std::array<uint32_t, Codes::kPrecodes> precode{};
};

constexpr SymbolEntries makeSymbolEntries(bool deflate64) {
    SymbolEntries e;
    for (uint32_t i = 0; i < 256; ++i) e.litLen[i] = Codes::kLiteral | i << 16;
    e.litLen[256] = special(Codes::kEndOfBlock);
    for (uint32_t i = 257, base = 3; i < 285; ++i) {
        const uint32_t extraBits = i < 265 ? 0 : (i - 261) / 4;
        e.litLen[i] = extraBits | base << 16;
        base += 1u << extraBits;
    }
    e.litLen[285] = deflate64 ? 16 | 3u << 16 : 258u << 16;
    e.litLen[286] = e.litLen[287] = special(Codes::kIgnored);

    for (uint32_t i = 0, base = 1; i < Codes::kMaxDistCodes; ++i) {
        const uint32_t extraBits = i < 4 ? 0 : (i - 2) / 2;
        e.dist[i] = i < 30 || deflate64 ? extraBits | base << 16 : special(Codes::kNoCode);
        base += 1u << extraBits;
    }
    for (uint32_t i = 0; i < 16; ++i) e.precode[i] = i << 16;
    e.precode[16] = 2 | (Codes::kRepeatLast + 3) << 16;
    e.precode[17] = 3 | (Codes::kRepeatZero + 3) << 16;
    e.precode[18] = 7 | (Codes::kRepeatZero + 11) << 16;
    return e;
}

constexpr SymbolEntries kEntries = makeSymbolEntries(false);
constexpr SymbolEntries kEntries64 = makeSymbolEntries(true);

// Fills a table in the order of the codes. Codes are kept with their first bit lowest, as the input brings them.
class TableBuilder {
  public:
    TableBuilder(uint32_t* table, unsigned int size, unsigned int indexBits)
        : m_table(table), m_size(size), m_indexBits(indexBits) {}

    bool build(const uint8_t* lengths, unsigned int count, const uint32_t* entries) {
        if (!sortSymbols(lengths, count)) return false;
        fillIndex(entries);
        return fillSubtables(entries);
    }

    // The length of nearly all codes, weighted by how often they come, or 0: one of n bits stands for one symbol in
    // 2^n.
    unsigned int usualLength() const {
        constexpr unsigned int kLongest = 9;  // the decoder takes five of them at a time
        for (unsigned int n = 1; n <= kLongest; ++n)
            if (m_count[n] * 8 >= 7u << n) return n;
        return 0;
    }

  private:
    bool sortSymbols(const uint8_t* lengths, unsigned int count) {
        countLengths(lengths, count);
        unsigned int next[Codes::kMaxCodeLength + 1];
        unsigned int start = 0;
        int unused = 1;
        for (unsigned int length = 1; length <= Codes::kMaxCodeLength; ++length) {
            next[length] = start;
            start += m_count[length];
            unused = unused * 2 - static_cast<int>(m_count[length]);
            if (unused < 0) return false;
            if (m_count[length]) m_longest = length;
        }
        for (unsigned int i = 0; i < count; ++i)
            if (lengths[i]) m_sorted[next[lengths[i]]++] = static_cast<uint16_t>(i);
        return true;
    }

    // Neighbours mostly have the same length, and one counter can't be raised twice at once.
    void countLengths(const uint8_t* lengths, unsigned int count) {
        unsigned int others[3][Codes::kMaxCodeLength + 1] = {};
        unsigned int i = 0;
        for (; i + 4 <= count; i += 4) {
            ++m_count[lengths[i]];
            for (int k = 0; k < 3; ++k) ++others[k][lengths[i + k + 1]];
        }
        for (; i < count; ++i) ++m_count[lengths[i]];
        for (unsigned int n = 0; n <= Codes::kMaxCodeLength; ++n)
            m_count[n] += others[0][n] + others[1][n] + others[2][n];
    }

    // Each length begins as a copy of the shorter ones, once for either value of the new bit.
    void fillIndex(const uint32_t* entries) {
        m_table[0] = m_table[1] = special(Codes::kNoCode);
        for (unsigned int length = 1;; ++length) {
            for (unsigned int n = m_count[length]; n; --n) {
                m_table[m_code] = nextEntry(entries, length);
                advanceCode(length);
            }
            if (length == m_indexBits) return;
            const size_t filled = size_t{1} << length;
            memcpy(m_table + filled, m_table, filled * sizeof *m_table);
        }
    }

    bool fillSubtables(const uint32_t* entries) {
        const unsigned int indexSize = 1u << m_indexBits;
        unsigned int end = indexSize;
        unsigned int prefix = indexSize;  // that of the subtable under way; none yet
        unsigned int bits = 0;
        for (unsigned int length = m_indexBits + 1; length <= m_longest; ++length) {
            for (unsigned int n = m_count[length]; n; --n) {
                if ((m_code & (indexSize - 1)) != prefix) {
                    prefix = m_code & (indexSize - 1);
                    bits = subtableBits(length, n);
                    if (end + (1u << bits) > m_size) return false;
                    std::fill_n(m_table + end, 1u << bits, special(Codes::kNoCode));
                    m_table[prefix] = special(end) | bits << 8 | m_indexBits;
                    end += 1u << bits;
                }
                const uint32_t entry = nextEntry(entries, length - m_indexBits);
                uint32_t* subtable = m_table + end - (1u << bits);
                for (unsigned int i = m_code >> m_indexBits; i < 1u << bits; i += 1u << (length - m_indexBits))
                    subtable[i] = entry;
                advanceCode(length);
            }
        }
        return true;
    }

    // As many as its longest code needs; `left` codes of the first length are still to come.
    unsigned int subtableBits(unsigned int length, unsigned int left) const {
        unsigned int bits = length - m_indexBits;
        for (unsigned int used = left; used < 1u << bits && length < m_longest; ++bits)
            used = used * 2 + m_count[++length];
        return bits;
    }

    uint32_t nextEntry(const uint32_t* entries, unsigned int bits) { return entries[*m_next++] + (bits << 8 | bits); }

    // Adds one at the far end: the highest bit that is 0 becomes 1, and those above it 0.
    void advanceCode(unsigned int length) {
        const unsigned int zeros = ~m_code & ((1u << length) - 1);
        if (!zeros) return;  // that was the last one
        const unsigned int highest = 1u << (31 - __builtin_clz(zeros));
        m_code = (m_code & (highest - 1)) | highest;
    }

    uint32_t* m_table;
    unsigned int m_size;
    unsigned int m_indexBits;
    unsigned int m_count[Codes::kMaxCodeLength + 1] = {};
    unsigned int m_longest = 0;
    uint16_t m_sorted[Codes::kMaxLitLenCodes];
    const uint16_t* m_next = m_sorted;
    unsigned int m_code = 0;
};

template <bool deflate64>
struct FixedCodes {
    FixedCodes() {
        uint8_t litLen[Codes::kMaxLitLenCodes];
        memset(litLen, 8, sizeof litLen);
        memset(litLen + 144, 9, 256 - 144);
        memset(litLen + 256, 7, 280 - 256);
        uint8_t dist[Codes::kMaxDistCodes];
        memset(dist, 5, sizeof dist);
        codes.build(litLen, sizeof litLen, dist, sizeof dist, deflate64);
    }
    InflateCodes codes;
};

}  // namespace

bool InflateCodes::build(const uint8_t* litLenLengths, unsigned int litLenCount, const uint8_t* distLengths,
                         unsigned int distCount, bool deflate64) {
    const SymbolEntries& entries = deflate64 ? kEntries64 : kEntries;
    TableBuilder litLenBuilder(litLen, std::size(litLen), kLitLenBits);
    TableBuilder distBuilder(dist, std::size(dist), kDistBits);
    if (!litLenBuilder.build(litLenLengths, litLenCount, entries.litLen.data())) return false;
    const unsigned int usual = litLenBuilder.usualLength();
    usualLiteral = usual ? kLiteral | usual << 8 | usual : 0;
    return distBuilder.build(distLengths, distCount, entries.dist.data());
}

bool InflateCodes::buildPrecode(const uint8_t* lengths, uint32_t* table) {
    return TableBuilder(table, 1u << kPrecodeBits, kPrecodeBits).build(lengths, kPrecodes, kEntries.precode.data());
}

const InflateCodes& InflateCodes::fixed(bool deflate64) {
    return deflate64 ? lasting<FixedCodes<true>>().codes : lasting<FixedCodes<false>>().codes;
}
