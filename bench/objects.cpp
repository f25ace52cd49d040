// The hot paths of the utility objects: what applications call a million times in a row.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <climits>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "core/strings/XString.h"
#include "Keys.h"
#include "objects/ClsHashtable.h"
#include "objects/ClsStringArray.h"
#include "objects/ClsStringBuilder.h"

// As many strings one by one, without repeats, and each of them looked up. The argument counts the strings.
static void uniqueStrings(benchmark::State& state) {
    const auto& keys = millionKeys();
    const auto n = static_cast<size_t>(state.range(0));
    XString text;
    for (auto _ : state) {
        ClsStringArray strings;
        strings.put_Unique(true);
        for (size_t i = 0; i < n; ++i) {
            text.setFromUtf8(keys[i].c_str());
            strings.Append(text);
        }
        for (size_t i = 0; i < n; ++i) {
            text.setFromUtf8(keys[i].c_str());
            benchmark::DoNotOptimize(strings.Contains(text));
        }
    }
}
BENCHMARK(uniqueStrings)->Arg(100000)->Arg(1000000)->Unit(benchmark::kMillisecond);

static void uniqueStringsFromEngines(benchmark::State& state) {
    const auto& keys = millionKeys();
    for (auto _ : state) {
        ClsStringArray strings;
        strings.put_Unique(true);
        for (const auto& key : keys) strings.appendUtf8(key.c_str());
        for (const auto& key : keys) benchmark::DoNotOptimize(strings.containsUtf8(key.c_str()));
    }
}
BENCHMARK(uniqueStringsFromEngines)->Unit(benchmark::kMillisecond);

static void uniqueStringsBesideUnorderedSet(benchmark::State& state) {
    const auto& keys = millionKeys();
    for (auto _ : state) {
        std::unordered_set<std::string> set;
        std::vector<std::string> list;
        for (const auto& key : keys) {
            if (set.insert(key.c_str()).second) list.emplace_back(key.c_str());
        }
        for (const auto& key : keys) benchmark::DoNotOptimize(set.count(key.c_str()));
    }
}
BENCHMARK(uniqueStringsBesideUnorderedSet)->Unit(benchmark::kMillisecond);

// The argument counts the strings: ten times as many take ten times as long. The heap keeps its memory, since what the
// system takes for new pages depends on everything else that runs.
static void appendedStrings(benchmark::State& state) {
    const auto& keys = millionKeys();
    mallopt(M_TRIM_THRESHOLD, INT_MAX);
    mallopt(M_MMAP_THRESHOLD, 32 << 20);
    auto append = [&] {
        ClsStringArray strings;
        for (int64_t i = 0; i < state.range(0); ++i) strings.appendUtf8(keys[static_cast<size_t>(i)].c_str());
    };
    append();
    for (auto _ : state) append();
}
BENCHMARK(appendedStrings)->RangeMultiplier(10)->Range(10000, 1000000)->Unit(benchmark::kMillisecond);

static void hashtable(benchmark::State& state) {
    const auto& keys = millionKeys();
    StringBuffer value;
    for (auto _ : state) {
        ClsHashtable table;
        for (const auto& key : keys) table.addStr(key.c_str(), "1");
        for (const auto& key : keys) benchmark::DoNotOptimize(table.lookupStr(key.c_str(), value));
    }
}
BENCHMARK(hashtable)->Unit(benchmark::kMillisecond);

static void hashtableBesideUnorderedMap(benchmark::State& state) {
    const auto& keys = millionKeys();
    std::string value;
    for (auto _ : state) {
        std::unordered_map<std::string, std::string> map;
        for (const auto& key : keys) map[key.c_str()] = "1";
        for (const auto& key : keys) value = map.find(key.c_str())->second;
    }
}
BENCHMARK(hashtableBesideUnorderedMap)->Unit(benchmark::kMillisecond);

// A query string of 100,000 keys that all fall into one bucket: "ab" and "bA" have the same hash there.
static void hostileQuery(benchmark::State& state) {
    std::string query;
    for (unsigned int i = 0; i < 100000; ++i) {
        for (int bit = 0; bit < 17; ++bit) query += i >> bit & 1 ? "ab" : "bA";
        query += "=1&";
    }
    const XString text(query.c_str());
    for (auto _ : state) {
        ClsHashtable table;
        table.AddQueryParams(text);
    }
}
BENCHMARK(hostileQuery)->Unit(benchmark::kMillisecond);

// A length after each append; the argument counts the rounds.
static void appendAndLength(benchmark::State& state, const char* piece) {
    const XString text(piece);
    for (auto _ : state) {
        ClsStringBuilder sb;
        for (int64_t i = 0; i < state.range(0); ++i) {
            sb.Append(text);
            benchmark::DoNotOptimize(sb.get_Length());
        }
    }
}
BENCHMARK_CAPTURE(appendAndLength, ascii, "0123456789")->Arg(100000)->Arg(1000000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(appendAndLength, accents, "\xC3\xA9t\xC3\xA9")
    ->Arg(100000)
    ->Arg(1000000)
    ->Unit(benchmark::kMillisecond);

// Through a text or a list bit by bit. The argument counts the calls; four times as many take about four times as long.
static void fieldsOfText(benchmark::State& state) {
    const auto n = static_cast<int>(state.range(0));
    ClsStringBuilder text;
    for (int i = 0; i < n; ++i) text.Append(XString("field,"));
    XString out;
    for (auto _ : state) {
        for (int i = 0; i < n; ++i) text.GetNth(i, XString(","), true, true, out);
    }
}
BENCHMARK(fieldsOfText)->RangeMultiplier(4)->Range(8192, 131072)->Unit(benchmark::kMillisecond);

static void fieldsOfTextBackwards(benchmark::State& state) {
    const auto n = static_cast<int>(state.range(0));
    ClsStringBuilder text;
    for (int i = 0; i < n; ++i) text.Append(XString("field,"));
    XString out;
    for (auto _ : state) {
        for (int i = n; i-- > 0;) text.GetNth(i, XString(","), true, true, out);
    }
}
BENCHMARK(fieldsOfTextBackwards)->RangeMultiplier(4)->Range(8192, 131072)->Unit(benchmark::kMillisecond);

static void textFromItsStart(benchmark::State& state) {
    const auto n = static_cast<int>(state.range(0));
    for (auto _ : state) {
        ClsStringBuilder text;
        for (int i = 0; i < n; ++i) text.Append(XString("0123456789"));
        for (int i = 0; i < n; ++i) text.RemoveCharsAt(0, 10);
    }
}
BENCHMARK(textFromItsStart)->RangeMultiplier(4)->Range(8192, 131072)->Unit(benchmark::kMillisecond);

static void removedStrings(benchmark::State& state) {
    const auto& keys = millionKeys();
    const auto n = static_cast<size_t>(state.range(0));
    for (auto _ : state) {
        ClsStringArray strings;
        for (size_t i = 0; i < n; ++i) strings.appendUtf8(keys[i].c_str());
        for (size_t i = 0; i < n; ++i) strings.Remove(XString(keys[i * 7919 % n].c_str()));
    }
}
BENCHMARK(removedStrings)->RangeMultiplier(4)->Range(8192, 131072)->Unit(benchmark::kMillisecond);
