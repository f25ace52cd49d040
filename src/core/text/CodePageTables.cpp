/*
 * Builds the mapping tables from compact lists of runs when they are first asked for, and shares
 * them between threads. ensure finds the code page's text, whose index is also that of its slot in
 * the array for the direction, and returns the table there or fills and publishes a new one.
 * Published tables are no longer changed, so they are read without a lock.
 */
#include "core/text/CodePageTables.h"

#include <algorithm>
#include <atomic>
#include <new>

#include "core/text/CodePageTable.h"
#include "core/text/tables/CodePages.h"

static std::atomic<const CodePageTable*> toUnicode[kMaxCodePageTexts];
static std::atomic<const CodePageTable*> fromUnicode[kMaxCodePageTexts];

static const CodePageText* find(int codePage) {
    const CodePageText* end = codePageTexts + numCodePageTexts;
    const CodePageText* found = std::lower_bound(
        codePageTexts, end, codePage, [](const CodePageText& text, int number) { return text.codePage < number; });
    return found != end && found->codePage == codePage ? found : nullptr;
}

// Reads a list of runs and answers where the next one begins.
static const char16_t* insertRuns(CodePageTable& table, const char16_t* run, bool toUnicode) {
    // A run is its first code, a count and that many units; a zero in place of a first code ends
    // the list. Codes above FF are swapped, so that the lead byte comes to the low half: a run
    // from 8140 with two units fills the keys 4081 and 4181.
    while (const unsigned int first = *run++) {
        const unsigned int n = *run++;
        for (unsigned int i = 0; i < n; ++i) {
            unsigned int code = first + i;
            if (code > 0xFF) code = __builtin_bswap16(static_cast<uint16_t>(code));
            const unsigned int unit = *run++;
            if (toUnicode) {
                table.insert(code, unit);
            } else {
                table.insert(unit, code);
            }
        }
    }
    return run;
}

static void fill(CodePageTable& table, const CodePageText* text, bool toUnicode) {
    if (text->isLowerAscii) table.put_IsLowerAscii();
    // A text may name another code page in rest, whose runs fill what is still free. As insert
    // keeps the first value, ASCII wins over the runs, and a text over those that follow it.
    for (; text; text = find(text->rest)) {
        const char16_t* written = insertRuns(table, text->runs, toUnicode);
        // A second list follows the first one directly and holds mappings that count only from
        // units to codes.
        if (!toUnicode) insertRuns(table, written, toUnicode);
    }
    if (toUnicode) table.finishToUnicode();
}

// Threads that come first together each build a table; one is published, the others are dropped.
static bool ensure(std::atomic<const CodePageTable*>* slots, int codePage, const CodePageTable*& table) {
    table = nullptr;
    const CodePageText* const text = find(codePage);
    if (!text) return true;
    std::atomic<const CodePageTable*>& slot = slots[text - codePageTexts];
    table = slot.load(std::memory_order_acquire);
    if (table) return true;

    CodePageTable* fresh = new (std::nothrow) CodePageTable;
    if (!fresh) return false;
    fill(*fresh, text, slots == toUnicode);
    // If another thread was faster, the exchange fails and puts that thread's table into table, so
    // the caller gets the published one and the new one can go.
    if (slot.compare_exchange_strong(table, fresh, std::memory_order_acq_rel)) {
        table = fresh;
    } else {
        delete fresh;
    }
    return true;
}

bool ensureTableToUnicode(int codePage, const CodePageTable*& table) { return ensure(toUnicode, codePage, table); }
bool ensureTableFromUnicode(int codePage, const CodePageTable*& table) { return ensure(fromUnicode, codePage, table); }

bool hasCodePageTable(int codePage) { return find(codePage) != nullptr; }

void releaseCodePageTables() {
    for (int i = 0; i < kMaxCodePageTexts; ++i) {
        // The slot is left null, so a later request builds the table again.
        delete toUnicode[i].exchange(nullptr);
        delete fromUnicode[i].exchange(nullptr);
    }
}
