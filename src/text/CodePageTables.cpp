#include "text/CodePageTables.h"

#include <algorithm>
#include <atomic>
#include <new>

#include "text/HashConvert.h"
#include "text/tables/CodePages.h"

static constexpr int kMaxCodePages = 128;
static std::atomic<const HashConvert*> toUnicode[kMaxCodePages];
static std::atomic<const HashConvert*> fromUnicode[kMaxCodePages];

static int indexOf(int codePage) {
    if (codePage == 52936) codePage = 936;  // HZ text is taken as plain GB text
    const CodePageText* end = codePageTexts + numCodePageTexts;
    const CodePageText* found = std::lower_bound(
        codePageTexts, end, codePage, [](const CodePageText& text, int number) { return text.codePage < number; });
    return found != end && found->codePage == codePage ? static_cast<int>(found - codePageTexts) : -1;
}

// Reads a list of runs and leaves `run` behind it.
static bool insertRuns(HashConvert& table, const char16_t*& run, bool toUnicode) {
    while (unsigned int code = *run++) {
        if (code > 0xFF) table.setDoubleByte();
        for (unsigned int left = *run++; left; --left, ++code) {
            const unsigned int unit = *run++;
            if (!(toUnicode ? table.hcInsert(code, unit) : table.hcInsert(unit, code))) return false;
        }
    }
    return true;
}

static bool fill(HashConvert& table, const CodePageText& text, bool toUnicode) {
    const char16_t* run = text.runs;
    return (!text.isLowerAscii || table.put_IsLowerAscii()) && insertRuns(table, run, toUnicode) &&
           (toUnicode || insertRuns(table, run, toUnicode));
}

// Threads that come first together each build a table; one is published, the others are dropped.
static bool ensure(std::atomic<const HashConvert*>* slots, int codePage, const HashConvert*& table) {
    table = nullptr;
    const int index = indexOf(codePage);
    if (index < 0) return true;
    table = slots[index].load(std::memory_order_acquire);
    if (table) return true;

    HashConvert* fresh = new (std::nothrow) HashConvert;
    if (!fresh || !fill(*fresh, codePageTexts[index], slots == toUnicode)) {
        delete fresh;
        return false;
    }
    if (slots[index].compare_exchange_strong(table, fresh, std::memory_order_acq_rel)) {
        table = fresh;
    } else {
        delete fresh;
    }
    return true;
}

bool ensureHashToUnicode(int codePage, const HashConvert*& table) { return ensure(toUnicode, codePage, table); }
bool ensureHashFromUnicode(int codePage, const HashConvert*& table) { return ensure(fromUnicode, codePage, table); }

void releaseCodePageTables() {
    for (int i = 0; i < kMaxCodePages; ++i) {
        delete toUnicode[i].exchange(nullptr);
        delete fromUnicode[i].exchange(nullptr);
    }
}
