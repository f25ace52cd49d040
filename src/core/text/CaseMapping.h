#pragma once

#include <cstdint>

// Upper and lower case of single UTF-16 units, the same in every locale. A character whose other case needs more than
// one unit keeps its form, and so do surrogates.
class CaseMapping {
  public:
    virtual ~CaseMapping() {}

    static uint16_t upperToLower(uint16_t unit) { return s_lower.map(unit); }
    // For comparing without case: the same for all forms of a letter, by Unicode's simple folding. ASCII letters have
    // no others but those that they get in upperToLower.
    static uint16_t fold(uint16_t unit) { return s_folded.map(unit); }
    static uint16_t lowerToUpper(uint16_t unit) { return s_upper.map(unit); }

  private:
    // The difference to the other case, in blocks of 256 units. Units without one share the first block.
    struct Table {
        uint8_t numBlocks;
        uint8_t blockOf[256];
        uint16_t difference[20][256];

        constexpr void add(uint16_t from, uint16_t to);
        uint16_t map(uint16_t unit) const {
            return static_cast<uint16_t>(unit + difference[blockOf[unit >> 8]][unit & 0xFF]);
        }
    };
    static constexpr Table makeLower();
    static constexpr Table makeFolded();
    static constexpr Table makeUpper();
    static const Table s_lower;
    static const Table s_folded;
    static const Table s_upper;
};
