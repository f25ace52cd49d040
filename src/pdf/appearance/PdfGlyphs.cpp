#include "pdf/appearance/PdfGlyphs.h"

#include <algorithm>
#include <iterator>

#include "pdf/appearance/PdfGlyphs.inc"

template <class Row, size_t n>
static const Row* findRow(const Row (&rows)[n], uint32_t code) {
    const Row* const row =
        std::lower_bound(rows, std::end(rows), code, [](const Row& r, uint32_t wanted) { return r.code < wanted; });
    return row != std::end(rows) && row->code == code ? row : nullptr;
}

const PdfGlyph* PdfGlyph::find(uint32_t code) { return findRow(kGlyphs, code); }
const PdfComposedLetter* PdfComposedLetter::find(uint32_t code) { return findRow(kComposedLetters, code); }

int pdfLetterWidth(uint32_t code) {
    const PdfComposedLetter* const composed = PdfComposedLetter::find(code);
    const PdfGlyph* const glyph = PdfGlyph::find(composed ? composed->letter : code);
    return glyph ? glyph->width : 0;
}
