/*
 * Decodes single GB18030 characters and finds where a piece of such text can be cut, with two-byte
 * codes going straight to a run table and four-byte codes turned into a linear number first.
 */
#include "core/text/Gb18030.h"

#include <algorithm>

static bool isLead(unsigned char b) { return b >= 0x81 && b <= 0xFE; }
static bool isDigit(unsigned char b) { return b >= '0' && b <= '9'; }

static char32_t find(const Gb18030Run* runs, int n, unsigned int code) {
    // The rows must ascend by code: the one before the first greater code is the run that covers
    // this code.
    const Gb18030Run* behind =
        std::upper_bound(runs, runs + n, code, [](unsigned int c, const Gb18030Run& run) { return c < run.code; });
    if (behind == runs || behind[-1].character == 0) return 0;
    return behind[-1].character + (code - behind[-1].code);
}

static char32_t findQuad(unsigned int number) {
    constexpr unsigned int kNumLow = 39420, kFirstHigh = 189000, kNumHigh = 0x100000;
    if (number < kNumLow) return find(gb18030Quads, numGb18030Quads, number);
    // Here the numbers simply follow Unicode: 90 30 81 30 has the number 15 * 10 * 1260 = 189000,
    // which is U+10000.
    return number >= kFirstHigh && number - kFirstHigh < kNumHigh ? 0x10000 + number - kFirstHigh : 0;
}

char32_t readGb18030(const unsigned char* p, const unsigned char* end, unsigned int& length) {
    if (end - p < 2 || !isLead(p[0])) return 0;
    length = 2;
    if (!isDigit(p[1])) return find(gb18030Pairs, numGb18030Pairs, p[0] << 8 | p[1]);
    length = 4;
    if (end - p < 4 || !isLead(p[2]) || !isDigit(p[3])) return 0;
    return findQuad(((p[0] - 0x81) * 10 + p[1] - '0') * 1260 + (p[2] - 0x81) * 10 + p[3] - '0');
}

unsigned int wholeGb18030(const unsigned char* text, unsigned int n) {
    // A byte below the digits is always a character of its own.
    unsigned int start = n;
    while (start > 0 && text[start - 1] >= '0') --start;
    while (start < n) {
        const unsigned int left = n - start;
        unsigned int length = 1;
        if (isLead(text[start])) {
            // Missing bytes count in favour of four, so a text that ends in 81 30 is cut before
            // the 81.
            const bool mayBeQuad = left > 1 && isDigit(text[start + 1]) && (left < 3 || isLead(text[start + 2]));
            length = mayBeQuad ? 4 : left > 1 && isDigit(text[start + 1]) ? 1 : 2;
        }
        if (length > left) return start;
        start += length;
    }
    return n;
}
