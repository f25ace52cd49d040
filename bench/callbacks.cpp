#include <benchmark/benchmark.h>

#include "api/frame/PevCallbackRouter.h"
#include "core/base/_zvWeakPtr.h"
#include "zelvane/ZvHttpProgressU.h"

// Events that come with every block of a transfer: to nobody, to an object that doesn't take them, and to one that
// does.
static void RateEvent(benchmark::State& state) {
    ZvHttpProgressU listener;
    auto* link = state.range(0) ? static_cast<_zvWeakPtr*>(listener.getProgressImpl()) : nullptr;
    PevCallbackRouter router(link, static_cast<int>(state.range(0)));
    for (auto _ : state) router.pevSendRate(1, 2);
}
BENCHMARK(RateEvent)->Arg(0)->Arg(21)->Arg(23);

static void ProgressInfoEvent(benchmark::State& state) {
    ZvHttpProgressU listener;
    PevCallbackRouter router(static_cast<_zvWeakPtr*>(listener.getProgressImpl()), 23);
    for (auto _ : state) router.pevProgressInfo("SendByteCount", "123456");
}
BENCHMARK(ProgressInfoEvent);
