#pragma once

#include "pdf/syntax/PdfSyntax.h"

// Writes the operators that show a line in code page 1258 with the font /T1_0. Helvetica has no letters with a horn and
// hardly any with a tone mark, so they are put together from its letters and accents.
void showVietnamese(PdfText line, double fontSize, PdfSyntax& out);
