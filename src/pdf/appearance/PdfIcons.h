#pragma once

#include <cstdint>

class PdfSyntax;

// A picture that a signature can show by its name. It is drawn from the top left corner downward, `height` units high,
// with the proportions of its size in pixels.
struct PdfIcon {
    class Pen;

    static const PdfIcon* find(const char* name);  // in any case; null when there is none
    void appendOperators(PdfSyntax& out) const;

    const char* name;
    double height;
    uint32_t pixelWidth, pixelHeight;
    const char* fillOperator;
    struct Layer {
        const char* colour;  // null for none
        void (*draw)(Pen&);
    } layers[2];
};
