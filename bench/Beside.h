#pragma once

#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include <algorithm>
#include <chrono>
#include <ctime>
#include <functional>
#include <vector>

// Measures us beside another library. The two run in turn, so that a busy machine slows both alike: "Time" is ours, and
// "ratio" is ours by theirs, below 1 when we are faster; "cpu" is the same of the processor time that this process and
// the programs that it has waited for spent, which says more where others keep the machine busy. Each is a function
// that answers whether it worked. "ratio" leaves out what theirs spends on something else, such as the start of a
// program.

inline double seconds(const std::chrono::steady_clock::duration& d) { return std::chrono::duration<double>(d).count(); }

inline double processorSeconds() {
    timespec t;
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &t);
    rusage programs;
    getrusage(RUSAGE_CHILDREN, &programs);
    return static_cast<double>(t.tv_sec + programs.ru_utime.tv_sec + programs.ru_stime.tv_sec) +
           static_cast<double>(t.tv_nsec) * 1e-9 +
           static_cast<double>(programs.ru_utime.tv_usec + programs.ru_stime.tv_usec) * 1e-6;
}

inline double median(std::vector<double>& v) {
    std::nth_element(v.begin(), v.begin() + v.size() / 2, v.end());
    return v[v.size() / 2];
}

template <typename Ours, typename Theirs>
void beside(benchmark::State& state, Ours ours, Theirs theirs, double theirStart = 0,
            const std::function<void()>& cleanUp = {}) {
    std::vector<double> a, b, aCpu, bCpu;
    for (auto _ : state) {
        const double cpuStart = processorSeconds();
        const auto start = std::chrono::steady_clock::now();
        if (!ours()) state.SkipWithError("ours failed");
        const auto middle = std::chrono::steady_clock::now();
        const double cpuMiddle = processorSeconds();
        const auto restart = std::chrono::steady_clock::now();
        if (!theirs()) state.SkipWithError("the peer failed");
        const auto end = std::chrono::steady_clock::now();
        a.push_back(seconds(middle - start));
        b.push_back(seconds(end - restart) - theirStart);
        aCpu.push_back(cpuMiddle - cpuStart);
        bCpu.push_back(processorSeconds() - cpuMiddle);
        state.SetIterationTime(a.back());
        if (cleanUp) cleanUp();
    }
    if (a.empty()) return;
    state.counters["peer_us"] = median(b) * 1e6;
    state.counters["ratio"] = median(a) / median(b);
    state.counters["cpu"] = median(aCpu) / median(bCpu);
}
