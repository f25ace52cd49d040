#pragma once

#include <cstdint>

class BitInput;

// The codes of imploded data, of 1 to 16 bits. The longer a code, the smaller it is as a number, and among those of one
// length the symbols fall as the codes rise.
class ShannonFanoTree {
  public:
    // False when more symbols are described than the tree may have.
    bool read(BitInput& in, unsigned int maxSymbols);
    // -1 when no code begins like the input.
    int decode(BitInput& in) const;

  private:
    static constexpr unsigned int kMaxLength = 16;

    struct Codes {
        unsigned int count;
        unsigned int lowest;
        unsigned int end;  // in m_symbols, where the symbol of the lowest one is the last
    };
    Codes m_codes[kMaxLength + 1];  // for each length
    uint8_t m_symbols[256];
};
