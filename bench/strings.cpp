// The byte string beside its yardsticks: read each pair's times as a ratio.

#include <benchmark/benchmark.h>

#include <cstring>
#include <string>

#include "core/strings/StringBuffer.h"

namespace {

// ---- Short appends, as headers and log lines are built ----

struct StdString {
    // The methods below bear StringBuffer's names, so that one template measures both classes.
    std::string text;
    void append(const char* s) { text.append(s); }
    void appendN(const char* p, unsigned int n) { text.append(p, n); }
    void appendChar(char c) { text.push_back(c); }
    // clear keeps the memory in the common libraries, so later appends of the same size need no
    // allocation.
    void weakClear() { text.clear(); }
    unsigned int getSize() const { return static_cast<unsigned int>(text.size()); }
};

template <class Text>
void appendHeaders(benchmark::State& state) {
    const char* names[] = {"Host", "Content-Type", "Accept", "User-Agent"};
    const char* values[] = {"example.com", "text/html; charset=utf-8", "*/*", "Zelvane/9.5"};
    // Hides the pointers' values from the optimizer, which could otherwise work out the lengths of
    // the literals in advance.
    benchmark::DoNotOptimize(names);
    benchmark::DoNotOptimize(values);
    // One text serves all passes and is emptied each time; the append benchmarks below build
    // theirs inside the loop, so growth from nothing and release are part of their time.
    Text text;
    for (auto _ : state) {
        text.weakClear();
        for (int i = 0; i < 4; ++i) {
            text.append(names[i]);
            text.append(": ");
            text.append(values[i]);
            text.append("\r\n");
        }
        benchmark::DoNotOptimize(text);
    }
}
BENCHMARK_TEMPLATE(appendHeaders, StringBuffer);
BENCHMARK_TEMPLATE(appendHeaders, StdString);

template <class Text>
void appendCounted(benchmark::State& state) {
    const char* piece = "0123456789";
    benchmark::DoNotOptimize(piece);
    for (auto _ : state) {
        Text text;
        while (text.getSize() < 1000000) text.appendN(piece, 10);
        benchmark::DoNotOptimize(text);
    }
}
BENCHMARK_TEMPLATE(appendCounted, StringBuffer);
BENCHMARK_TEMPLATE(appendCounted, StdString);

template <class Text>
void appendBytes(benchmark::State& state) {
    for (auto _ : state) {
        Text text;
        for (int i = 0; i < 100000; ++i) text.appendChar('x');
        benchmark::DoNotOptimize(text);
    }
}
BENCHMARK_TEMPLATE(appendBytes, StringBuffer);
BENCHMARK_TEMPLATE(appendBytes, StdString);

// A text of 100 MB, from nothing.
template <class Text>
void appendLarge(benchmark::State& state) {
    // A million appends of 100 bytes make the 100 MB.
    std::string piece(100, 'x');
    for (auto _ : state) {
        Text text;
        while (text.getSize() < 100000000) text.appendN(piece.data(), 100);
        benchmark::DoNotOptimize(text);
    }
}
BENCHMARK_TEMPLATE(appendLarge, StringBuffer)->Unit(benchmark::kMillisecond);
BENCHMARK_TEMPLATE(appendLarge, StdString)->Unit(benchmark::kMillisecond);

// ---- 10 MB of HTML: searching, replacing and entities, beside one pass of the C library ----

const std::string& html() {
    // Built once on the first call and shared by all later ones; whole lines are added, so it ends
    // less than one line beyond 10,000,000 bytes.
    static const std::string text = [] {
        std::string all;
        while (all.size() < 10000000)
            all += "<p class=\"row\">Caf&eacute; &amp; bar, open <b>daily</b> from 9 to 5</p>\r\n";
        return all;
    }();
    return text;
}

void searchNoCase_StringBuffer(benchmark::State& state) {
    StringBuffer text(html().c_str());
    // The text has no such tag, so the search runs to the end; the closing b tag in each line
    // agrees with its first three characters and then fails.
    for (auto _ : state) benchmark::DoNotOptimize(text.containsSubstringNoCase("</BODY>"));
}
BENCHMARK(searchNoCase_StringBuffer)->Unit(benchmark::kMillisecond);

void searchNoCase_strcasestr(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(strcasestr(html().c_str(), "</BODY>"));
}
BENCHMARK(searchNoCase_strcasestr)->Unit(benchmark::kMillisecond);

void replaceAll_StringBuffer(benchmark::State& state) {
    for (auto _ : state) {
        // Replacing changes the text, so each pass needs a fresh copy, and copying is part of the
        // time.
        StringBuffer text(html().c_str());
        benchmark::DoNotOptimize(text.replaceAllOccurances("daily", "every day"));
    }
}
BENCHMARK(replaceAll_StringBuffer)->Unit(benchmark::kMillisecond);

void decodeEntities_StringBuffer(benchmark::State& state) {
    for (auto _ : state) {
        // Decoding works in place too, hence the copy; each line holds two entities.
        StringBuffer text(html().c_str());
        text.decodeAllXmlSpecialUtf8();
        benchmark::DoNotOptimize(text);
    }
}
BENCHMARK(decodeEntities_StringBuffer)->Unit(benchmark::kMillisecond);

// The yardstick for the two above: the same kind of copy and one search through it, without
// changing it.
void countAndCopy_strstr(benchmark::State& state) {
    for (auto _ : state) {
        std::string copy = html();
        int count = 0;
        // Moving on by 5, the length of the word, starts the next search behind the match.
        for (const char* p = copy.c_str(); (p = strstr(p, "daily")); p += 5) ++count;
        benchmark::DoNotOptimize(count);
    }
}
BENCHMARK(countAndCopy_strstr)->Unit(benchmark::kMillisecond);

}  // namespace
