#pragma once

#include <cstdint>

// One direction of a code page's mapping: codes to UTF-16 units, or units to codes. Both are 16-bit numbers; a
// two-byte code has its lead byte in the high half. 0 means that there is no mapping, so the pair of U+0000 and the zero
// byte is left to the callers.
//
// The high byte of a key selects one of 256 blocks, so that a look-up is two loads and a table takes little more room
// than what it holds.
class HashConvert {
  public:
    HashConvert();
    ~HashConvert();
    HashConvert(const HashConvert&) = delete;
    HashConvert& operator=(const HashConvert&) = delete;

    unsigned int hcLookup(unsigned int key) const { return m_blocks[key >> 8][key & 0xFF]; }

    // A key that is there keeps its value. False when memory is short.
    bool hcInsert(unsigned int key, unsigned int value);

    // 00 to 7F stand for themselves.
    bool get_IsLowerAscii() const { return m_isLowerAscii; }
    bool put_IsLowerAscii();

    // Some codes have two bytes.
    bool isDoubleByte() const { return m_isDoubleByte; }
    void setDoubleByte() { m_isDoubleByte = true; }

  private:
    const uint16_t* m_blocks[256];
    bool m_isLowerAscii = false;
    bool m_isDoubleByte = false;
};
