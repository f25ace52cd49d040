#pragma once

#include <cstdint>

// One direction of a code page's mapping: codes to UTF-16 units, or units to codes. Both are 16-bit numbers; a two-byte
// code has its lead byte in the low half, as it stands in memory. 0 means that there is no mapping, so the pair of
// U+0000 and the zero byte is left to the callers. The key is the index, which leaves nothing to search.
class CodePageTable {
  public:
    unsigned int lookup(unsigned int key) const { return m_values[key]; }

    // A key that is there keeps its value.
    void insert(unsigned int key, unsigned int value) {
        if (!m_values[key]) m_values[key] = static_cast<uint16_t>(value);
    }

    // 00 to 7F stand for themselves.
    void put_IsLowerAscii();
    bool get_IsLowerAscii() const { return m_isLowerAscii; }

    // The bytes that begin codes of two bytes, in tables from codes to units: up to two ranges, which may hold unused
    // bytes, too.
    struct Range {
        unsigned char low, high;
    };
    const Range* leadBytes() const { return m_leadBytes; }
    bool isLeadByte(unsigned char b) const {
        return (b >= m_leadBytes[0].low && b <= m_leadBytes[0].high) ||
               (b >= m_leadBytes[1].low && b <= m_leadBytes[1].high);
    }
    bool isDoubleByte() const { return m_leadBytes[0].high != 0; }

    // To be called when a table from codes to units is complete. From then on a code of one byte is also found with any
    // byte behind it, so that two bytes of text are a key, whatever they hold.
    void finishToUnicode();

  private:
    uint16_t m_values[65536] = {};
    Range m_leadBytes[2] = {{1, 0}, {1, 0}};  // {1, 0} is empty
    bool m_isLowerAscii = false;
};
