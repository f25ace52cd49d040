#pragma once

#include "pdf/syntax/PdfTypes.h"

class StringBuffer;

// PDF's strings: from their tokens to bytes and text, and back. Outputs are appended to.

// A literal or hexadecimal string at the start of the text.
bool unescapePdfString(PdfText token, DataBuffer& out, LogBase& log);
// A literal one as content streams have it, in which each line end is one LF. Answers the length of its token, or 0.
size_t unescapeShownString(PdfText text, DataBuffer& out);

// What stands between the parentheses. With escapeAll it is printable ASCII.
bool pdfEscapeString(PdfText bytes, bool escapeAll, DataBuffer& out);

// The bytes of a text string as UTF-8. They are UTF-16 behind its mark, UTF-8, or else PDFDocEncoding.
bool decodePdfTextString(PdfText bytes, StringBuffer& out);

// In quoted-printable form.
void logRawPdfBytesQP(const char* name, PdfText bytes, size_t maxLen, LogBase& log);
