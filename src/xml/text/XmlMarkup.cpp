/*
 * Compares, searches and skips in raw XML between a pointer and an end, so the text needs no zero
 * byte behind it.
 */
#include "xml/text/XmlMarkup.h"

#include "core/log/LogBase.h"
#include "core/platform/Portable.h"

bool xmlIsAt(const char* p, const char* end, const char* what) {
    size_t size = strlen(what);
    return static_cast<size_t>(end - p) >= size && memcmp(p, what, size) == 0;
}

const char* xmlSkipPast(const char* p, const char* end, const char* what) {
    size_t size = strlen(what);
    const void* found = findBytes(p, static_cast<size_t>(end - p), what, size);
    return found ? static_cast<const char*>(found) + size : nullptr;
}

const char* xmlSkipBom(const char* p, const char* end) {
    // Stops at the first byte that differs, so a text that begins with just two of the three bytes
    // loses those two.
    for (const char* byte = "\xEF\xBB\xBF"; *byte && p != end && *p == *byte; ++byte) ++p;
    return p;
}

bool xmlIsDeclaration(const char* p, const char* end) {
    // The length is checked first, as p[5] would lie behind a text that ends here. In
    // xml-stylesheet the name goes on, so that is an ordinary processing instruction.
    return xmlIsAt(p, end, "<?xml") && (end - p == 5 || !isXmlNameByte(p[5]));
}

const char* xmlSkipMisc(const char* p, const char* end, LogBase& log) {
    const char* behind = nullptr;
    if (xmlIsDeclaration(p, end)) {
        behind = xmlSkipPast(p + 2, end, "?>");
        if (!behind) log.LogError("XML declaration was not terminated.");
    } else if (xmlIsAt(p, end, "<?")) {
        behind = xmlSkipPast(p + 2, end, "?>");
        if (!behind) log.LogError("Unclosed processing instruction.");
    } else if (xmlIsAt(p, end, "<!--")) {
        // The search begins behind the opening mark, whose own dashes must not count towards the
        // closing one.
        behind = xmlSkipPast(p + 4, end, "-->");
        if (!behind) log.LogError("Unterminated XML comment.");
    } else {
        log.LogError("Expected an XML comment.");
    }
    return behind;
}

bool xmlAppendLines(const XmlSlice& text, StringBuffer& out) {
    for (const char* p = text.begin; p != text.end;) {
        const char* lineEnd = xmlFind(p, text.end, '\r');
        if (!XmlSlice(p, lineEnd).appendTo(out)) return false;
        p = lineEnd;
        if (p == text.end) break;
        if (!out.appendChar('\n')) return false;
        // A pair is one end of line: a CR LF b CR c becomes a LF b LF c.
        p += xmlIsAt(p, text.end, "\r\n") ? 2 : 1;
    }
    return true;
}
