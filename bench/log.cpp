/*
 * Times what logging adds to a locked method call, what calls on a discarding log cost, how long
 * such a log takes to create and how long the last error text takes to read. Adder's two methods
 * take the same lock and update the same sum, so the gap between the first two benchmarks is the
 * log's share. DoNotOptimize keeps each result in use, or the compiler could drop the measured
 * work.
 */
#include <benchmark/benchmark.h>

#include "core/base/ClsBase.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"

// What the log costs a public method, beside the same method without one.
struct Adder : ClsBase {
    int add(int a) {
        CritSecExitor lock(this);
        LogContextExitor context(*this, "Add");
        m_log.LogDataLong("a", a);
        m_sum += a;
        logSuccessFailure(true);
        return m_sum;
    }
    int addWithoutLog(int a) {
        CritSecExitor lock(this);
        return m_sum += a;
    }
    int m_sum = 0;
};

static void PublicMethod(benchmark::State& state) {
    Adder adder;
    for (auto _ : state) benchmark::DoNotOptimize(adder.add(1));
}
BENCHMARK(PublicMethod);

static void PublicMethod_WithoutLog(benchmark::State& state) {
    Adder adder;
    for (auto _ : state) benchmark::DoNotOptimize(adder.addWithoutLog(1));
}
BENCHMARK(PublicMethod_WithoutLog);

// An engine's entries into a log that discards them must not depend on what they would have to write.
static void Discarded(benchmark::State& state) {
    StringBuffer bytes;
    bytes.appendCharN('x', static_cast<unsigned int>(state.range(0)));
    LogNull log;
    for (auto _ : state) {
        LogContextExitor context(log, "engine");
        log.LogDataLong("size", 5);
        log.LogDataHex("bytes", bytes.getString(), bytes.getSize());
        log.LogDataSb_copyTrim("text", bytes);
    }
}
// Once with 1 byte and once with 1,000,000: about equal times mean that the size of the data
// doesn't matter.
BENCHMARK(Discarded)->Arg(1)->Arg(1000000);

static void NewDiscardingLog(benchmark::State& state) {
    for (auto _ : state) {
        LogNull log;
        benchmark::DoNotOptimize(&log);
    }
}
BENCHMARK(NewDiscardingLog);

static void LastErrorText(benchmark::State& state) {
    Adder adder;
    // One logged call comes first, so that the timed reads follow a call that has logged
    // something.
    adder.add(1);
    XString text;
    for (auto _ : state) {
        adder.get_LastErrorText(text);
        benchmark::DoNotOptimize(text.getUtf8());
    }
}
BENCHMARK(LastErrorText);
