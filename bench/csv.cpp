// A table of a million rows and 20 columns: loaded and read cell by cell, beside a single plain pass over its text.
#include <cstdio>
#include <string>

#include "Beside.h"
#include "core/strings/XString.h"
#include "objects/csv/ClsCsv.h"

namespace {

constexpr int kRows = 1000000;
constexpr int kColumns = 20;

// The cells have 1 to 12 letters or digits; every tenth is in quotes when wanted.
std::string table(bool quoted) {
    std::string text;
    uint32_t random = 1;
    for (int i = 0; i < kRows * kColumns; ++i) {
        random = random * 1664525 + 1013904223;
        const bool inQuotes = quoted && random % 10 == 0;
        const std::string value = std::to_string(random >> 8).substr(0, 1 + (random >> 24) % 12);
        text += inQuotes ? "\"" + value + ",\"" : value;
        text += i % kColumns == kColumns - 1 ? '\n' : ',';
    }
    return text;
}

// What a program does that takes the text apart by itself: each cell becomes a string of its own.
unsigned int plainPass(const std::string& text) {
    std::string cell;
    unsigned int sum = 0;
    bool quoted = false;
    for (char c : text) {
        if (c == '"') {
            quoted = !quoted;
        } else if (!quoted && (c == ',' || c == '\n')) {
            sum += static_cast<unsigned char>(cell[0]);
            cell.clear();
        } else {
            cell += c;
        }
    }
    return sum;
}

unsigned int readCells(ClsCsv& csv) {
    XString cell;
    unsigned int sum = 0;
    for (int row = 0; row < kRows; ++row) {
        for (int col = 0; col < kColumns; ++col) {
            if (csv.GetCell(row, col, cell)) sum += static_cast<unsigned char>(*cell.getUtf8());
        }
    }
    return sum;
}

void loadAndRead(benchmark::State& state) {
    const std::string text = table(state.range(0));
    const XString input(text.c_str());
    const unsigned int expected = plainPass(text);
    auto ours = [&] {
        ClsCsv csv;
        return csv.LoadFromString(input) && readCells(csv) == expected;
    };
    beside(state, ours, [&] { return plainPass(text) == expected; });
}
BENCHMARK(loadAndRead)->Arg(false)->Arg(true)->UseManualTime()->Unit(benchmark::kMillisecond)->Iterations(5);

void load(benchmark::State& state) {
    const std::string text = table(false);
    const XString input(text.c_str());
    auto ours = [&] {
        ClsCsv csv;
        return csv.LoadFromString(input);
    };
    beside(state, ours, [&] { return plainPass(text) != 0; });
}
BENCHMARK(load)->UseManualTime()->Unit(benchmark::kMillisecond)->Iterations(5);

}  // namespace
