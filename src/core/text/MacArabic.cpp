/*
 * Finds each run of right-to-left bytes, reverses it and then maps its bytes one for one, so the
 * text keeps its length.
 */
#include "core/text/MacArabic.h"

#include <algorithm>

static bool isBetween(unsigned char b, int low, int high) { return b >= low && b <= high; }

// The right-to-left twin of an ASCII character, 80 above it.
static bool isTwin(unsigned char b) {
    return isBetween(b, 0xA0, 0xA4) || isBetween(b, 0xA6, 0xAB) || isBetween(b, 0xAD, 0xBA) ||
           isBetween(b, 0xBC, 0xBE) || isBetween(b, 0xDB, 0xDF) || isBetween(b, 0xFB, 0xFD);
}

static bool isRightToLeft(unsigned char b) {
    return isTwin(b) || b == 0x81 || b == 0x8C || b == 0x93 || b == 0x98 || b == 0x9B || b == 0xC0;
}

void reorderMacArabic(unsigned char* text, unsigned int n) {
    unsigned char* const end = text + n;
    while (text < end) {
        text = std::find_if(text, end, isRightToLeft);
        unsigned char* const runEnd = std::find_if_not(text, end, isRightToLeft);
        // The digits B1 B2 B3 come out as 33 32 31. Bytes outside the run keep their places.
        std::reverse(text, runEnd);
        std::transform(text, runEnd, text, [](unsigned char b) -> unsigned char {
            // Each byte is mapped once, so the A0 made here isn't turned into 20 as a twin.
            if (b == 0x81) return 0xA0;  // a no-break space
            return isTwin(b) ? b - 0x80 : b;
        });
        text = runEnd;
    }
}
