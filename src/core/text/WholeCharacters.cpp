/*
 * Cuts a piece of text behind its last whole character, in a way that wholeCharacters picks by
 * code page, so that the bytes after the cut can wait for the next piece.
 */
#include "core/text/WholeCharacters.h"

#include <cstring>

#include "core/text/_zvUtf.h"
#include "core/text/CodePages.h"
#include "core/text/CodePageTable.h"
#include "core/text/CodePageTables.h"
#include "core/text/LongCodes.h"

static unsigned int wholeUtf8(const unsigned char* text, unsigned int n) {
    unsigned int last = n;  // where the last character begins
    while (last > 0 && n - last < 4 && (text[--last] & 0xC0) == 0x80) {
    }
    // The end is ASCII or malformed, and waiting for more bytes wouldn't complete it.
    if (last == n || text[last] < 0xC2 || text[last] > 0xF4) return n;
    // With E2 82 at the end, two of three bytes are there, so the cut is before E2.
    return n - last >= _zvUtf::lengthByLead(text[last]) ? n : last;
}

static unsigned int wholeUnits(const unsigned char* text, unsigned int n, int codePage) {
    const unsigned int unit = codeUnitSize(codePage);
    n -= n % unit;
    // The first half of a surrogate pair has D8 to DB as its high byte, which comes second in
    // kUtf16.
    const bool endsInHalf = unit == 2 && n >= 2 && (text[codePage == kUtf16 ? n - 1 : n - 2] & 0xFC) == 0xD8;
    return endsInHalf ? n - 2 : n;
}

static unsigned int wholeLines(const unsigned char* text, unsigned int n) {
    while (n > 0 && text[n - 1] != '\n') --n;
    return n;
}

bool isConvertedByLines(int codePage) {
    return codePage == kUtf7 || codePage == kHz || (codePage >= 50220 && codePage <= 50229) ||
           codePage == kMacArabic;  // its lines are put in order as wholes
}

unsigned int wholeCharacters(const unsigned char* text, unsigned int n, int codePage) {
    if (codePage == kUtf8) return wholeUtf8(text, n);
    if (codeUnitSize(codePage) > 1) return wholeUnits(text, n, codePage);
    if (codePage == kGbk || codePage == kGb18030 || codePage == kEucJp) return wholeLongCodes(codePage, text, n);
    if (isConvertedByLines(codePage)) return wholeLines(text, n);

    const CodePageTable* table = nullptr;
    if (!ensureTableToUnicode(codePage, table) || !table || !table->isDoubleByte()) return n;
    // Behind a byte that can't begin a pair, a character begins. From there on the bytes go in twos.
    unsigned int start = n;
    while (start > 0 && table->isLeadByte(text[start - 1])) --start;
    // An odd run ends in a lead byte whose partner is still to come: 41 83 in Shift-JIS gives 1.
    return n - (n - start) % 2;
}
