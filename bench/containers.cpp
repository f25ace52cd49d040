// The hot paths of strings and containers, each beside its yardstick.
#include <benchmark/benchmark.h>

#include <cstring>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "core/base/ZelvaneInt.h"
#include "core/containers/_zvHashMap.h"
#include "core/strings/chars/CStrings.h"
#include "Keys.h"

// One million keys in, each looked up, all of them out.
static void hashMap(benchmark::State& state) {
    // Fetched before the loop, so that making the keys is not timed.
    const auto& keys = millionKeys();
    for (auto _ : state) {
        // Local to the loop body, so every iteration grows an empty map and its destruction is
        // timed too.
        _zvHashMap map;
        for (const auto& key : keys) map.hashInsert(key.c_str(), new ZelvaneInt(1));
        for (const auto& key : keys) benchmark::DoNotOptimize(map.hashLookup(key.c_str()));
    }
}
BENCHMARK(hashMap)->Unit(benchmark::kMillisecond);

static void hashMapBesideUnorderedMap(benchmark::State& state) {
    const auto& keys = millionKeys();
    for (auto _ : state) {
        // unique_ptr gives each value an allocation of its own, like the `new` on our side.
        std::unordered_map<std::string, std::unique_ptr<ZelvaneInt>> map;
        // Passing c_str() makes a std::string for each access, so both maps start from a C string.
        for (const auto& key : keys) map[key.c_str()] = std::make_unique<ZelvaneInt>(1);
        for (const auto& key : keys) benchmark::DoNotOptimize(map.find(key.c_str()));
    }
}
BENCHMARK(hashMapBesideUnorderedMap)->Unit(benchmark::kMillisecond);

// 10 MB of HTML, to be searched to its end.
static const std::string& html() {
    static const std::string text = [] {
        std::string made;
        while (made.size() < 10000000)
            made += "<tr class=\"row\"><td><a href=\"/page/" + std::to_string(made.size()) +
                    "\">A title, &amp; more</a></td></tr>\r\n";
        return made;
    }();
    return text;
}

static void searchNoCase(benchmark::State& state) {
    // The text has no such tag, so the search runs to the end. Each "</td>" and "</tr>" matches
    // three characters before it fails.
    for (auto _ : state) benchmark::DoNotOptimize(stristr(html().c_str(), "</TABLE>"));
}
BENCHMARK(searchNoCase)->Unit(benchmark::kMillisecond);

static void searchNoCaseBesideStrcasestr(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(strcasestr(html().c_str(), "</TABLE>"));
}
BENCHMARK(searchNoCaseBesideStrcasestr)->Unit(benchmark::kMillisecond);

static void searchNoCaseBesideStrstr(benchmark::State& state) {
    // In lower case, as strstr is exact: the same full scan without folding case.
    for (auto _ : state) benchmark::DoNotOptimize(strstr(html().c_str(), "</table>"));
}
BENCHMARK(searchNoCaseBesideStrstr)->Unit(benchmark::kMillisecond);
