#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <vector>

// Measures us beside another library. The two run in turn, so that a busy machine slows both alike: "Time" is ours, and
// "ratio" is ours by theirs, below 1 when we are faster. Each is a function that answers whether it worked. What theirs
// spends on something else, such as the start of a program, is left out.

inline double seconds(const std::chrono::steady_clock::duration& d) { return std::chrono::duration<double>(d).count(); }

inline double median(std::vector<double>& v) {
    std::nth_element(v.begin(), v.begin() + v.size() / 2, v.end());
    return v[v.size() / 2];
}

template <typename Ours, typename Theirs>
void beside(benchmark::State& state, Ours ours, Theirs theirs, double theirStart = 0,
            const std::function<void()>& cleanUp = {}) {
    std::vector<double> a, b;
    for (auto _ : state) {
        const auto start = std::chrono::steady_clock::now();
        if (!ours()) state.SkipWithError("ours failed");
        const auto middle = std::chrono::steady_clock::now();
        if (!theirs()) state.SkipWithError("the peer failed");
        const auto end = std::chrono::steady_clock::now();
        a.push_back(seconds(middle - start));
        b.push_back(seconds(end - middle) - theirStart);
        state.SetIterationTime(a.back());
        if (cleanUp) cleanUp();
    }
    if (a.empty()) return;
    state.counters["peer_us"] = median(b) * 1e6;
    state.counters["ratio"] = median(a) / median(b);
}
