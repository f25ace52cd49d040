#pragma once

// The names of the glyphs for the bytes 128 to 255 of a Windows code page, each behind a "/". Pages other than 1250 to
// 1258 count as 1252.
const char* pdfGlyphNames(int codePage);
