/*
 * Reads and writes the codes of more than two bytes: four in GB18030, three behind 8F in EUC-JP. A
 * four-byte code is turned into a linear number, which arithmetic, a few exceptions or a table of
 * runs tie to its character, while EUC-JP has a code page table for this. readLongCode also
 * handles some pairs, and for GBK it looks them up in the table of GB18030. wholeLongCodes goes by
 * the shape of the bytes alone and needs no table.
 */
#include "core/text/LongCodes.h"

#include <algorithm>

#include "core/text/CodePages.h"
#include "core/text/CodePageTable.h"
#include "core/text/CodePageTables.h"
#include "core/text/kernels/UtfKernels.h"

static constexpr int kJisX0212 = 990212;            // the codes of three bytes, in a table of their own
static constexpr unsigned char kThreeBytes = 0x8F;  // begins them in EUC-JP

static bool isLead(unsigned char b) { return b >= 0x81 && b <= 0xFE; }
static bool isDigit(unsigned char b) { return b >= '0' && b <= '9'; }
static bool isPrivate(unsigned int c) { return c >= 0xE000 && c < 0xF900; }

// ---- GB18030 ----

static constexpr unsigned int kFirstBeyond = 189000, kNumBeyond = 0x100000;  // in the order of Unicode from U+10000 on
static constexpr unsigned int kOddNumber = 7457, kOddCharacter = 0xE7C7;     // the one that the runs leave out

// The edition of 2005 has four bytes for these. Today's has two, and those are written.
static constexpr Gb18030Run kOlderQuads[] = {{0x4A71, 0x9FB4, 8}, {0x98A4, 0xFE10, 10}};

static char32_t findQuad(unsigned int number) {
    if (number >= kFirstBeyond) return number - kFirstBeyond < kNumBeyond ? 0x10000 + number - kFirstBeyond : 0;
    // The exceptions come before the search, since the runs don't give these characters for these
    // numbers.
    if (number == kOddNumber) return kOddCharacter;
    for (const Gb18030Run& run : kOlderQuads) {
        if (number >= run.number && number - run.number < run.size) return run.character + (number - run.number);
    }
    const Gb18030Run* const behind =
        std::upper_bound(gb18030Quads, gb18030Quads + numGb18030Quads, number,
                         [](unsigned int wanted, const Gb18030Run& run) { return wanted < run.number; });
    // Runs may have gaps between them, so the number must also lie within the size of the run
    // found.
    if (behind == gb18030Quads || number - behind[-1].number >= behind[-1].size) return 0;
    return behind[-1].character + (number - behind[-1].number);
}

static bool findNumber(char32_t c, unsigned int& number) {
    if (c >= 0x10000) {
        number = kFirstBeyond + static_cast<unsigned int>(c) - 0x10000;
        return c < 0x110000;
    }
    number = kOddNumber;
    if (c == kOddCharacter) return true;
    // The same table is searched by character here, so its rows must ascend in both columns.
    const Gb18030Run* const behind =
        std::upper_bound(gb18030Quads, gb18030Quads + numGb18030Quads, c,
                         [](char32_t wanted, const Gb18030Run& run) { return wanted < run.character; });
    if (behind == gb18030Quads || c - behind[-1].character >= behind[-1].size) return false;
    number = behind[-1].number + static_cast<unsigned int>(c) - behind[-1].character;
    return true;
}

static char32_t findPair(int codePage, const unsigned char* p) {
    static constexpr struct {
        uint16_t code;
        char32_t character;
    } beyond[] = {{0xFE51, 0x20087}, {0xFE52, 0x20089}, {0xFE53, 0x200CC},
                  {0xFE6C, 0x215D7}, {0xFE76, 0x2298F}, {0xFE91, 0x241FE}};
    const unsigned int code = p[0] << 8 | p[1];
    // These six lie beyond U+FFFF and are known without a table, for both code pages.
    for (const auto& pair : beyond) {
        if (pair.code == code) return pair.character;
    }
    const CodePageTable* table = nullptr;
    if (codePage != kGbk || !ensureTableToUnicode(kGb18030, table) || !table) return 0;
    const unsigned int unit = table->lookup(loadUnit(p));
    // A private-use character counts as none.
    return isPrivate(unit) ? 0 : unit;
}

static char32_t readGb18030(int codePage, const unsigned char* p, const unsigned char* end, unsigned int& length) {
    // The length is set before each check, so even with the answer 0 it tells how far the bytes
    // had the shape of a code.
    length = 1;
    if (end - p < 2 || !isLead(p[0])) return 0;
    length = 2;
    if (!isDigit(p[1])) return findPair(codePage, p);
    length = 4;
    if (end - p < 4 || !isLead(p[2]) || !isDigit(p[3])) return 0;
    // The four bytes are digits of a mixed number with 126, 10, 126 and 10 values: 90 30 81 30
    // gives 15 * 10 * 1260 = 189000, which is U+10000.
    return findQuad(((p[0] - 0x81) * 10 + p[1] - '0') * 1260 + (p[2] - 0x81) * 10 + p[3] - '0');
}

static unsigned int writeGb18030(char32_t c, unsigned char* out) {
    unsigned int number;
    if (!findNumber(c, number)) return 0;
    // Takes apart what readGb18030 puts together: 189000 / 12600 = 15 gives 90, and the other
    // digits are 0, so 30 81 30 follow. The caller provides room for four bytes.
    out[0] = static_cast<unsigned char>(0x81 + number / 12600);
    out[1] = static_cast<unsigned char>('0' + number / 1260 % 10);
    out[2] = static_cast<unsigned char>(0x81 + number / 10 % 126);
    out[3] = static_cast<unsigned char>('0' + number % 10);
    return 4;
}

// ---- Both ----

char32_t readLongCode(int codePage, const unsigned char* p, const unsigned char* end, unsigned int& length) {
    if (codePage == kGbk || codePage == kGb18030) return readGb18030(codePage, p, end, length);
    const CodePageTable* table = nullptr;
    if (codePage != kEucJp || end - p < 3 || p[0] != kThreeBytes || !ensureTableToUnicode(kJisX0212, table) || !table ||
        !table->isLeadByte(p[1]))
        return 0;
    // For EUC-JP the length is set only from here on; the return above leaves the caller's value
    // alone.
    length = 3;
    return table->lookup(loadUnit(p + 1));
}

unsigned int writeLongCode(int codePage, char32_t c, unsigned char* out) {
    if (codePage == kGb18030) return writeGb18030(c, out);
    const CodePageTable* table = nullptr;
    if (codePage != kEucJp || c > 0xFFFF || !ensureTableFromUnicode(kJisX0212, table) || !table) return 0;
    const unsigned int code = table->lookup(static_cast<unsigned int>(c));
    // The buffer is written even when the table has no code for the character, so only the answer
    // tells whether the bytes count.
    out[0] = kThreeBytes;
    storeUnit(out + 1, code);
    return code ? 3 : 0;
}

static unsigned int lengthAt(int codePage, const unsigned char* p, unsigned int left) {
    if (codePage == kEucJp) return *p == kThreeBytes ? 3 : *p == 0x8E || *p >= 0xA1 ? 2 : 1;
    if (!isLead(*p)) return 1;
    // A lone lead byte at the end counts as two, which is more than is left, so the caller holds
    // it back.
    if (left < 2 || !isDigit(p[1])) return 2;
    // With a digit second, the third byte decides: missing or a lead byte means four, anything
    // else leaves the first byte on its own.
    return left < 3 || isLead(p[2]) ? 4 : 1;
}

unsigned int wholeLongCodes(int codePage, const unsigned char* text, unsigned int n) {
    unsigned int start = 0;
    while (start < n) {
        const unsigned int length = lengthAt(codePage, text + start, n - start);
        // The answer is where the unfinished character begins: for 41 81 30 in GB18030 it is 1, as
        // the 81 30 could still become four bytes.
        if (length > n - start) return start;
        start += length;
    }
    return n;
}
