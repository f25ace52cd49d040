#include "core/text/WholeCharacters.h"

#include <cstring>

#include "core/text/CodePages.h"
#include "core/text/CodePageTables.h"
#include "core/text/HashConvert.h"
#include "core/text/LongCodes.h"

static unsigned int wholeUtf8(const unsigned char* text, unsigned int n) {
    unsigned int last = n;  // where the last character begins
    while (last > 0 && n - last < 4 && (text[--last] & 0xC0) == 0x80) {
    }
    if (last == n || text[last] < 0xC2 || text[last] > 0xF4) return n;
    const unsigned int length = text[last] >= 0xF0 ? 4 : text[last] >= 0xE0 ? 3 : 2;
    return n - last >= length ? n : last;
}

static unsigned int wholeUnits(const unsigned char* text, unsigned int n, int codePage) {
    const unsigned int unit = codeUnitSize(codePage);
    n -= n % unit;
    const bool endsInHalf = unit == 2 && n >= 2 && (text[codePage == 1200 ? n - 1 : n - 2] & 0xFC) == 0xD8;
    return endsInHalf ? n - 2 : n;
}

static unsigned int wholeLines(const unsigned char* text, unsigned int n) {
    while (n > 0 && text[n - 1] != '\n') --n;
    return n;
}

bool isConvertedByLines(int codePage) {
    constexpr int kMacArabic = 10004;  // whose lines are put in order as wholes
    return codePage == 65000 || codePage == 52936 || (codePage >= 50220 && codePage <= 50229) || codePage == kMacArabic;
}

unsigned int wholeCharacters(const unsigned char* text, unsigned int n, int codePage) {
    if (codePage == 65001) return wholeUtf8(text, n);
    if (codeUnitSize(codePage) > 1) return wholeUnits(text, n, codePage);
    if (codePage == 936 || codePage == 54936 || codePage == 51932) return wholeLongCodes(codePage, text, n);
    if (isConvertedByLines(codePage)) return wholeLines(text, n);

    const HashConvert* table = nullptr;
    if (!ensureHashToUnicode(codePage, table) || !table || !table->isDoubleByte()) return n;
    // Behind a byte that can't begin a pair, a character begins. From there on the bytes go in twos.
    unsigned int start = n;
    while (start > 0 && table->isLeadByte(text[start - 1])) --start;
    return n - (n - start) % 2;
}
