/*
 * Builds the plain text in m_out, in two modes that m_last tells apart. Preformatted text is
 * appended line by line as it comes. Running text is laid out anew from m_settled with each call:
 * tidy joins the unsettled end with the new text in m_piece, wrap puts it back with line breaks,
 * and settle marks what later calls may leave alone. newLine ends a line in both modes and resets
 * the offsets that the next call starts from. Once isComplete is false, no more running text is
 * written.
 */
#include "html/TextLayout.h"

#include <algorithm>

#include "xml/XmlText.h"

static constexpr char kLineEnd[] = "\r\n", kBlanks[] = " \t\r\n";

// In UTF-8 these bytes follow the first one of a character. Leaving them out makes columns count
// characters: "é" is C3 A9 and takes one column.
static bool continuesCharacter(char c) { return (c & 0xC0) == 0x80; }
// As a signed char, a byte from 0x80 on is negative, so a character beyond ASCII ends an address,
// and so does the zero byte.
static bool isAddressCharacter(char c) { return static_cast<signed char>(c) > ' '; }

// ---- Line ends ----

bool TextLayout::endsWith(const char* end) const {
    const size_t n = strlen(end);
    return m_out.getSize() >= n && memcmp(m_out.getString() + m_out.getSize() - n, end, n) == 0;
}

void TextLayout::newLine() {
    m_out.append(kLineEnd);
    m_settled = m_lineStart = m_out.getSize();
    m_wholeEnd = 0;
}

// This may cut the text below m_lineStart and m_settled, so a caller must go on with newLine,
// which sets both anew.
void TextLayout::dropAtEnd(const char* characters) {
    while (m_out.getSize() > 0 && strchr(characters, m_out.lastChar())) m_out.shorten(1);
}

void TextLayout::ensureLineEnd() {
    if (!endsWith(kLineEnd)) newLine();
}

void TextLayout::ensureBlankLine() {
    if (endsWith("\r\n\r\n")) return;
    ensureLineEnd();
    newLine();
}

void TextLayout::breakLine() {
    dropAtEnd(" ");
    newLine();
}

void TextLayout::trimAndBreakLine() {
    dropAtEnd(kBlanks);
    const auto leading = static_cast<unsigned int>(strspn(m_out.getString(), kBlanks));
    if (leading > 0) m_out.removeChunk(0, leading);
    newLine();
}

void TextLayout::drawRule(unsigned int indent) {
    constexpr unsigned int kUsualWidth = 80, kMostWidth = 200;
    const unsigned int width = m_margin > 0 ? std::min<unsigned int>(m_margin, kMostWidth) : kUsualWidth;
    if (m_margin > 0 && indent > width) indent = 0;
    ensureLineEnd();
    m_out.appendCharN(' ', indent);
    // With margin 72 and indent 4 there are 68 dashes. Without a margin the indent may exceed the
    // width; one dash is drawn then, as the unsigned difference would wrap around.
    m_out.appendCharN('-', indent < width ? width - indent : 1);
    newLine();
}

// ---- Preformatted text ----

void TextLayout::beginPreformatted() {
    if (m_out.getSize() > 0) ensureLineEnd();
    m_last = kNewPreformatted;
}

void TextLayout::writePreformatted(const StringBuffer& text, unsigned int indent) {
    // Gives 2 for CR LF, 1 for a lone CR or LF and 0 for the final zero byte, so p can't step past
    // the end.
    const auto lineEndSize = [](const char* p) { return p[0] == '\r' && p[1] == '\n' ? 2 : *p == '\r' || *p == '\n'; };
    const char* p = text.getString();
    if (m_last == kNewPreformatted && endsWith(kLineEnd)) p += lineEndSize(p);
    m_last = kPreformatted;
    while (*p) {
        const auto n = static_cast<unsigned int>(strcspn(p, kLineEnd));
        // Empty lines get no indentation, nor does text that continues a line from an earlier
        // call.
        if (n > 0 && endsWith(kLineEnd)) m_out.appendCharN(' ', indent);
        m_out.appendN(p, n);
        p += n;
        if (*p) newLine();
        p += lineEndSize(p);
    }
}

// ---- Running text ----

// Makes m_piece of the line's unsettled end and the new text.
void TextLayout::tidy(const StringBuffer& text, Join join) {
    static constexpr char kNbsp[] = "&nbsp;";
    constexpr size_t kNbspSize = sizeof kNbsp - 1;
    m_piece.weakClear();
    char* const begin = m_piece.getAppendPtr(m_out.getSize() - m_settled + 1 + text.getSize());
    m_isComplete = m_isComplete && begin;
    if (!begin) return;

    char* to = begin;
    bool isBlankDue = false;
    const auto add = [&](const char* p) {
        for (; *p; ++p) {
            if (isXmlSpace(*p)) {
                isBlankDue = true;
                continue;
            }
            // White space is written only once a character follows it, so it never ends the piece,
            // and it is dropped at the start of a line.
            if (isBlankDue && (to != begin || m_settled != m_lineStart)) *to++ = ' ';
            isBlankDue = false;
            const bool isNbsp = *p == '&' && strncmp(p, kNbsp, kNbspSize) == 0;
            *to++ = isNbsp ? ' ' : *p;
            if (isNbsp) p += kNbspSize - 1;
        }
    };
    add(m_out.getString() + m_settled);
    isBlankDue = isBlankDue || join == Join::kAfterBlank;
    add(text.getString());
    m_piece.addToSize(static_cast<unsigned int>(to - begin));
}

// Whether m_out ends within an address, or in what touches one.
bool TextLayout::endsInAddress() const {
    const char* const text = m_out.getString();
    const unsigned int first = std::max(m_lineStart, m_wholeEnd);
    unsigned int word = m_out.getSize();
    while (word > first && isAddressCharacter(text[word - 1])) --word;
    // A word that begins right behind the part kept whole belongs to it. The test for 0 is needed
    // because m_wholeEnd is 0 when there is no such part.
    return (word > 0 && word == m_wholeEnd) || strstr(text + word, "://") || strstr(text + word, "www.");
}

// Appends m_piece, broken at the last blank within reach of the margin.
void TextLayout::wrap(unsigned int indent) {
    const auto margin = static_cast<unsigned int>(m_margin);
    const char* const end = m_piece.getString() + m_piece.getSize();
    unsigned int column = m_column;
    for (const char* p = m_piece.getString(); p != end && isComplete();) {
        const char* const start = p;
        // Takes characters until one is beyond the margin, then looks back for a blank. With
        // margin 10, "hello world" passes it at the "d", and "world" is carried to the next line;
        // "abcdefghijklmno" has no blank and is cut behind the "k".
        do {
            while (++p != end && continuesCharacter(*p)) continue;
        } while (++column <= margin && p != end);
        m_out.appendN(start, static_cast<unsigned int>(p - start));
        if (column <= margin || !isComplete()) return;

        const unsigned int size = m_out.getSize();
        // The blank must lie behind the first character of the text, or an empty line would arise,
        // behind the part kept whole, and within the last `margin` bytes.
        const unsigned int reach = std::max({m_textStart + 1, m_wholeEnd, size - std::min(size, margin)});
        unsigned int behindBlank = size;
        while (behindBlank > reach && m_out.charAt(behindBlank - 1) != ' ') --behindBlank;
        if (behindBlank <= reach && endsInAddress()) {
            const char* const rest = p;
            while (p != end && isAddressCharacter(*p)) ++p;
            m_out.appendN(rest, static_cast<unsigned int>(p - rest));
            m_wholeEnd = m_out.getSize();
            continue;  // the next character is beyond the margin, too
        }
        StringBuffer carried;
        if (behindBlank > reach) {
            m_isComplete = carried.appendN(m_out.getString() + behindBlank, size - behindBlank);
            m_out.rollback(behindBlank - 1);
        }
        newLine();
        m_out.appendCharN(' ', indent);
        m_out.appendN(carried.getString(), carried.getSize());
        column = carried.getSize();
    }
}

// Up to the first blank that wouldn't survive the next tidying.
void TextLayout::settle(unsigned int from) {
    const char* const text = m_out.getString();
    unsigned int at = from;
    // In "ab  c" this stops behind the "b", as tidy would shrink the two blanks to one.
    for (; text[at] && (text[at] != ' ' || (at > m_textStart && text[at + 1] && text[at + 1] != ' ')); ++at)
        m_column += !continuesCharacter(text[at]);
    // When nothing settles in a new line, m_settled stays in front of the indentation, which the
    // next call then writes again.
    if (at > from) m_settled = at;
}

void TextLayout::writeRunning(const StringBuffer& text, unsigned int indent, Join join, bool wraps) {
    if (!isComplete()) return;
    if (m_last != kRunning) {
        if (strspn(text.getString(), kBlanks) == text.getSize()) return;
        ensureLineEnd();
        m_last = kRunning;
    }
    // tidy reads the unsettled end from m_out, so it has to run before the rollback removes it.
    tidy(text, join);
    m_out.rollback(m_settled);
    if (m_wholeEnd > m_settled) m_wholeEnd = 0;
    if (m_settled == m_lineStart) {
        m_column = m_lineStart > 0 ? indent : 0;
        m_out.appendCharN(' ', m_column);
        m_textStart = m_out.getSize();
    }
    const unsigned int line = m_lineStart, from = m_out.getSize();
    if (m_margin > 0 && wraps)
        wrap(indent);
    else
        m_out.appendN(m_piece.getString(), m_piece.getSize());
    // After a break in wrap, `from` lies in an earlier line, and the new line stays unsettled as a
    // whole.
    if (line == m_lineStart) settle(from);
    if (!wraps) m_wholeEnd = m_out.getSize();
}
