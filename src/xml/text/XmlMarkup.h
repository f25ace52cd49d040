#pragma once

#ifdef __SSE2__
#include <emmintrin.h>
#endif

#include "xml/text/XmlSlice.h"

class LogBase;

// What the readers of raw text have in common. `end` is the end of the text.

bool xmlIsAt(const char* p, const char* end, const char* what);
inline const char* xmlFind(const char* p, const char* end, char c) {  // the end when there is none
#ifdef __SSE2__
    constexpr ptrdiff_t kAtOnce = 16;  // most texts are short
    if (end - p >= kAtOnce) {
        const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
        const int places = _mm_movemask_epi8(_mm_cmpeq_epi8(bytes, _mm_set1_epi8(c)));
        if (places) return p + __builtin_ctz(static_cast<unsigned int>(places));
        p += kAtOnce;
    }
#endif
    const void* found = memchr(p, c, static_cast<size_t>(end - p));
    return found ? static_cast<const char*>(found) : end;
}
// Behind the next occurrence; null when there is none.
const char* xmlSkipPast(const char* p, const char* end, const char* what);
// Behind a byte-order mark, even a broken one.
const char* xmlSkipBom(const char* p, const char* end);
// An XML declaration, which stands at the beginning of a document or of one that was put into another.
bool xmlIsDeclaration(const char* p, const char* end);
// Behind the comment or processing instruction that begins at p; null, and the reason in the log, when it has no end or
// is neither.
const char* xmlSkipMisc(const char* p, const char* end, LogBase& log);
// With line feeds for all ends of lines, as readers of XML take them. False when memory is short.
bool xmlAppendLines(const XmlSlice& text, StringBuffer& out);
