// The text path of every public call, beside plain copies of the same bytes.
#include "core/strings/XString.h"

#include <benchmark/benchmark.h>

#include <cstring>

static const char16_t kText[] = u"A text of forty characters, plain ASCII.";
static_assert(sizeof kText == 82);

// An argument comes as UTF-16, an engine reads it as UTF-8, its answer goes back as UTF-16.
static void textPath(benchmark::State& state) {
    XString answer;  // lives as long as the caller's object
    for (auto _ : state) {
        XString argument;
        argument.setFromUtf16_xe(reinterpret_cast<const unsigned char*>(kText));
        answer.setFromSbUtf8(argument.getUtf8Sb());
        benchmark::DoNotOptimize(answer.getUtf16_xe());
    }
}
BENCHMARK(textPath);

static void textPathBesideMemcpy(benchmark::State& state) {
    char argument[82], inside[41], answer[82];
    size_t units = 41;
    for (auto _ : state) {
        benchmark::DoNotOptimize(units);
        memcpy(argument, kText, units * 2);
        benchmark::DoNotOptimize(argument);
        memcpy(inside, argument, units);
        benchmark::DoNotOptimize(inside);
        memcpy(answer, argument, units * 2);
        benchmark::DoNotOptimize(answer);
    }
}
BENCHMARK(textPathBesideMemcpy);
