// What kind of text the bytes are, and filters for text of doubtful origin.
#include <algorithm>

#include "core/buffers/DataBuffer.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"
#include "core/text/_zvUtf.h"
#include "core/text/CodePages.h"

// Of UTF-16: whether Latin characters separate words in it or stand side by side, as in numbers and line ends. Where
// nearly all others would be two Latin bytes, the text is in an older charset.
static bool hasLatinParts(const unsigned char* p, unsigned int n, unsigned int high) {
    constexpr uint64_t kMostPairs = 4;  // for each other character; Chinese has some, too
    const auto isLatin = [](unsigned char c) { return c < 0x7F && (c >= ' ' || strchr("\t\r\n", c)); };  // or zero
    const auto isHiragana = [=](const unsigned char* c) { return c[high] == 0x30 && c[1 - high] > 0x40; };
    bool wasLatin = false, found = false;
    uint64_t pairs = 0, others = 0;
    for (const unsigned char* const end = p + n; p < end; p += 2) {
        if (p[high] >= 0xE0 && p[high] < 0xF9) return false;  // for private use: rather letters of an older charset
        const unsigned char latin = p[high] ? 0 : p[1 - high];
        if (latin && (wasLatin || strchr("\t\n ,;", latin))) found = true;
        wasLatin = latin != 0;
        if (p[high]) ++(isLatin(p[0]) && isLatin(p[1]) && !isHiragana(p) ? pairs : others);
    }
    return found && pairs <= others * kMostPairs;
}

// Text with zero bytes between its words, as lists of file names have them, isn't UTF-16: there most characters are
// Latin, or many have a byte that other text hasn't. In Japanese, Chinese and Korean neither may be so, but that isn't
// valid UTF-8, and nobody says that it is in an older charset. Binary files, which have zero characters or halves of
// surrogate pairs, aren't UTF-16 either. `high` is where a unit has its high byte.
static bool looksLikeUtf16(const unsigned char* text, unsigned int n, unsigned int high, bool isOlder) {
    constexpr unsigned int kPlenty = 32;
    const auto isControl = [](unsigned char c) { return c && c < 0x20 && !strchr("\t\n\f\r\x1B", c); };
    while (n > 0 && !text[n - 2] && !text[n - 1]) n -= 2;  // some write the end of a string, too
    const uint64_t units = n / 2;
    uint64_t latin = 0, foreign = 0, zeros = 0;
    bool isPairOpen = false;
    for (const unsigned char *p = text, *const end = p + n; p < end; p += 2) {
        const unsigned int kind = p[high] & 0xFC;
        if ((kind == 0xDC) != isPairOpen) return false;
        isPairOpen = kind == 0xD8;
        if (p[high] == 0)
            ++(p[1 - high] ? latin : zeros);
        else if (isControl(p[0]) || isControl(p[1]))
            ++foreign;
    }
    const bool hasZeros = latin > kPlenty || latin >= std::max(n / 8, 1u);
    if (!hasZeros || zeros * 16 > units) return false;
    return latin * 4 >= units * 3 || foreign * 16 >= units ||
           (!isOlder && !_zvUtf::isWellFormedUtf8(text, n) && hasLatinParts(text, n, high));
}

int DataBuffer::detectObviousCodePage(int named) const {
    if (!alive() || m_size == 0) return -1;
    if (const _zvUtf::Mark* const mark = _zvUtf::markAt(m_data, m_size)) return mark->codePage;
    if (m_size % 2 || !memchr(m_data, 0, m_size)) return -1;
    const bool isOlder = named && named != kUtf8 && !isWideCodePage(named);
    if (looksLikeUtf16(m_data, m_size, 1, isOlder)) return kUtf16;
    if (looksLikeUtf16(m_data, m_size, 0, isOlder)) return kUtf16BigEndian;
    return -1;
}

bool DataBuffer::containsBareCRLF() const {
    if (!alive()) return false;
    for (unsigned int i = 0; i < m_size; i++) {
        if (m_data[i] == '\n') return true;
        if (m_data[i] != '\r') continue;
        if (++i == m_size || m_data[i] != '\n') return true;
    }
    return false;
}

bool DataBuffer::is7bit(unsigned int limit) const {
    if (!alive()) return false;
    const unsigned char* const end = m_data + calcSegmentSize(0, limit);
    return std::none_of(static_cast<const unsigned char*>(m_data), end, [](unsigned char c) { return c >= 0x80; });
}

void DataBuffer::drop_non_usascii() {
    if (!alive()) return;
    const unsigned char* end =
        std::remove_if(m_data, m_data + m_size, [](unsigned char c) { return c == 0 || c >= 0x80; });
    m_size = static_cast<unsigned int>(end - m_data);
}

void DataBuffer::dropNullBytes() {
    if (!alive()) return;
    unsigned int kept = 0;
    for (uint64_t i = 0; i < m_size; i += 2) m_data[kept++] = m_data[i];
    m_size = kept;
}

bool DataBuffer::altBytesNull() const {
    if (!alive() || m_size == 0) return false;
    for (uint64_t i = 1; i < m_size; i += 2) {
        if (m_data[i] != 0) return false;
    }
    return true;
}

// ---- The encoding that an XML declaration names ----

static bool findXmlCharset(const char* p, const char* end, StringBuffer& out) {
    auto isQuote = [](char c) { return c == '"' || c == '\''; };
    out.clear();
    p = stristrN(p, end - p, "encoding");
    if (p) p = std::find(p, end, '=');
    if (!p || p == end) return false;
    p = std::find_if(p + 1, end, [](char c) { return c != ' ' && c != '\t' && c != '\r' && c != '\n'; });
    if (p < end && isQuote(*p)) p++;
    const char* close = std::find_if(p, end, isQuote);
    return close < end && close > p && out.appendN(p, static_cast<unsigned int>(close - p));
}

bool DataBuffer::getXmlCharset(StringBuffer& out) const {
    const char* text = reinterpret_cast<const char*>(m_data);
    return alive() && m_size && findXmlCharset(text, text + m_size, out);
}

bool DataBuffer::getXmlCharset2(const char* text, StringBuffer& out) {
    if (!text) text = "";
    return findXmlCharset(text, text + strlen(text), out);
}

// ---- Filters ----

// The second byte of the UTF-8 form of a letter with a combining mark, whose first byte is C3. 0 when there is none.
static unsigned char composedLetter(char letter, unsigned char mark) {
    static const struct {
        unsigned char mark;  // U+0300 and up, by the second byte of its UTF-8 form
        const char *letters, *composed;
    } marks[] = {
        {0x80, "AEIOUaeiou", "\x80\x88\x8C\x92\x99\xA0\xA8\xAC\xB2\xB9"},            // grave
        {0x81, "AEIOUYaeiouy", "\x81\x89\x8D\x93\x9A\x9D\xA1\xA9\xAD\xB3\xBA\xBD"},  // acute
        {0x82, "AEIOUaeiou", "\x82\x8A\x8E\x94\x9B\xA2\xAA\xAE\xB4\xBB"},            // circumflex
        {0x83, "ANOano", "\x83\x91\x95\xA3\xB1\xB5"},                                // tilde
        {0x88, "AEIOUaeiouy", "\x84\x8B\x8F\x96\x9C\xA4\xAB\xAF\xB6\xBC\xBF"},       // diaeresis
        {0x8A, "Aa", "\x85\xA5"},                                                    // ring above
        {0xA7, "Cc", "\x87\xA7"},                                                    // cedilla
    };
    for (const auto& m : marks) {
        if (m.mark != mark || letter == 0) continue;
        const char* found = strchr(m.letters, letter);
        return found ? static_cast<unsigned char>(m.composed[found - m.letters]) : 0;
    }
    return 0;
}

void DataBuffer::consumeUtf8CombiningMarks() {
    if (!alive() || m_size < 3) return;
    unsigned int kept = 0;
    for (unsigned int i = 0; i < m_size; i++) {
        const unsigned char c = m_data[i];
        if (m_size - i > 2 && m_data[i + 1] == 0xCC) {
            const unsigned char mark = m_data[i + 2];
            const bool isYDiaeresis = c == 'Y' && mark == 0x88;
            const unsigned char composed = isYDiaeresis ? 0xB8 : composedLetter(static_cast<char>(c), mark);
            if (composed) {
                m_data[kept++] = isYDiaeresis ? 0xC5 : 0xC3;
                m_data[kept++] = composed;
                i += 2;
                continue;
            }
        }
        m_data[kept++] = c;
    }
    m_size = kept;
}

// The length of the escape sequence at p that is to be dropped, or 0.
static unsigned int colorCodeLength(const unsigned char* p, size_t available) {
    // Asks the terminal for its size: to the last row and column, and back after a position report.
    static const char sizeQuery[] = "\x1B\x37\x1B[r\x1B[999;999H\x1B[6n\x1B\x38";
    constexpr unsigned int kQueryLength = sizeof sizeQuery - 1;
    constexpr size_t kLongest = 23;  // from the ESC to the "m"
    if (available >= kQueryLength && memcmp(p, sizeQuery, kQueryLength) == 0) return kQueryLength;
    if (available < 3 || p[1] != '[') return 0;
    const unsigned char* const end = p + std::min(available, kLongest);
    const unsigned char* const m = std::find_if(p + 2, end, [](unsigned char c) { return c < '0' || c > '?'; });
    return m != end && *m == 'm' ? static_cast<unsigned int>(m - p + 1) : 0;
}

void DataBuffer::stripTerminalColorCodes() {
    if (!alive()) return;
    unsigned int kept = 0;
    for (unsigned int i = 0; i < m_size;) {
        const unsigned int dropped = m_data[i] == 0x1B ? colorCodeLength(m_data + i, m_size - i) : 0;
        if (dropped) {
            i += dropped;
        } else {
            m_data[kept++] = m_data[i++];
        }
    }
    m_size = kept;
}
