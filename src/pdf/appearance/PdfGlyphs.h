#pragma once

#include <cstdint>

#include "core/text/_zvUtf.h"
#include "pdf/syntax/PdfTypes.h"

// The letters that Helvetica has in today's viewers: those of Latin, Greek and Cyrillic. Lengths are in thousandths of
// the font size.
struct PdfGlyph {
    uint16_t code, width;
    char name[22];

    static const PdfGlyph* find(uint32_t code);
};

// A letter of Vietnamese that it lacks, and what it is put together from.
struct PdfComposedLetter {
    uint16_t code, letter, tone;  // the tone as the character that is drawn for it; 0 for none
    bool hasHorn;

    static const PdfComposedLetter* find(uint32_t code);
};

int pdfLetterWidth(uint32_t code);  // 0 for one that can't be drawn

template <class Visit>
void forEachLetter(PdfText utf8, Visit visit) {
    DataBuffer units;
    _zvUtf::utf8toUtf32(false, bytesOf(utf8), sizeOf(utf8), units);
    for (unsigned int i = 0; i + 4 <= units.getSize(); i += 4) {
        const unsigned char* const p = units.getData2() + i;
        visit(p[0] | uint32_t{p[1]} << 8 | uint32_t{p[2]} << 16 | uint32_t{p[3]} << 24);
    }
}
