#include <benchmark/benchmark.h>
#include <dlfcn.h>

#include "objects/ClsStringBuilder.h"
#include "zelvane/c/ZvStringBuilderU.h"

// What the exported layer adds to a call, and what it costs to load the library.

static void implementationGetter(benchmark::State& state) {
    ClsStringBuilder* object = ClsStringBuilder::createNewCls();
    for (auto _ : state) benchmark::DoNotOptimize(object->get_Length());
    object->deleteSelf();
}
BENCHMARK(implementationGetter);

static void cGetter(benchmark::State& state) {
    ZvStringBuilderU* object = ZvStringBuilderU_CreateW();
    for (auto _ : state) benchmark::DoNotOptimize(ZvStringBuilderU_getLengthW(object));
    ZvStringBuilderU_DisposeW(object);
}
BENCHMARK(cGetter);

// Copies of the library and of all that it needs, each in a namespace of its own.
static void load(benchmark::State& state) {
    for (auto _ : state) {
        void* library = dlmopen(LM_ID_NEWLM, LIBRARY, RTLD_NOW);
        if (!library) return state.SkipWithError(dlerror());
        state.PauseTiming();
        dlclose(library);
        state.ResumeTiming();
    }
}
BENCHMARK(load)->Unit(benchmark::kMicrosecond)->Iterations(8);  // more namespaces than that are a problem
