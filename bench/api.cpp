#include <dlfcn.h>
#include <openssl/sha.h>
#include <rapidjson/document.h>

#include <string>
#include <vector>

#include "Beside.h"
#include "objects/ClsStringBuilder.h"
#include "zelvane/c/ZvStringBuilderU.h"
#include "zelvane/ZvBinDataU.h"
#include "zelvane/ZvByteData.h"
#include "zelvane/ZvCrypt2U.h"
#include "zelvane/ZvJsonObjectU.h"
#include "zelvane/ZvString.h"
#include "zelvane/ZvStringArrayU.h"
#include "zelvane/ZvStringBuilderU.h"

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

// ---- Calls that do little, a thousand at a time, beside the same in the peer's own types ----

static const uint16_t* utf16(const char16_t* text) { return reinterpret_cast<const uint16_t*>(text); }

template <typename Call>
static auto thousand(Call call) {
    return [call]() mutable {
        bool ok = true;
        for (int i = 0; i < 1000; ++i) ok = call() && ok;
        return ok;
    };
}

static void smallNumBytes(benchmark::State& state) {
    ZvBinDataU data;
    std::string theirs;
    beside(state, thousand([&] { return data.get_NumBytes() == 0; }), thousand([&] {
               benchmark::DoNotOptimize(theirs.data());
               return theirs.empty();
           }));
}
BENCHMARK(smallNumBytes)->UseManualTime();

static void smallJsonRead(benchmark::State& state) {
    const char text[] = R"({"name":"value","n":5,"address":{"city":"Berlin"}})";
    ZvJsonObjectU json;
    json.Load(utf16(uR"({"name":"value","n":5,"address":{"city":"Berlin"}})"));
    rapidjson::Document theirs;
    theirs.Parse(text);
    ZvString out;
    std::string city;
    beside(state, thousand([&] { return json.StringOf(utf16(u"address.city"), out); }), thousand([&] {
               city = theirs["address"]["city"].GetString();
               return city.size() == 6;
           }));
}
BENCHMARK(smallJsonRead)->UseManualTime();

static void smallHash(benchmark::State& state) {
    const std::string text(64, 'x');
    ZvCrypt2U crypt;
    crypt.put_HashAlgorithm(utf16(u"sha256"));
    ZvByteData data, digest;
    data.append2(text.data(), 64);
    unsigned char theirs[SHA256_DIGEST_LENGTH];
    beside(state, thousand([&] { return crypt.HashBytes(data, digest); }), thousand([&] {
               return SHA256(reinterpret_cast<const unsigned char*>(text.data()), text.size(), theirs) != nullptr;
           }));
}
BENCHMARK(smallHash)->UseManualTime();

static void smallStringArray(benchmark::State& state) {
    ZvStringArrayU array;
    std::vector<std::string> theirs;
    for (int i = 0; i < 10; ++i) {
        array.Append(utf16(u"some text"));
        theirs.emplace_back("some text");
    }
    ZvString out;
    std::string copy;
    beside(state, thousand([&] { return array.GetString(5, out); }), thousand([&] {
               copy = theirs[5];
               return !copy.empty();
           }));
}
BENCHMARK(smallStringArray)->UseManualTime();

static void stringBuilderAppend(benchmark::State& state) {
    beside(
        state,
        [] {
            ZvStringBuilderU text;
            bool ok = true;
            for (int i = 0; i < 100000; ++i) ok = text.Append(utf16(u"0123456789")) && ok;
            return ok && text.get_Length() == 1000000;
        },
        [] {
            std::string text;
            for (int i = 0; i < 100000; ++i) benchmark::DoNotOptimize(text.append("0123456789").data());
            return text.size() == 1000000;
        });
}
BENCHMARK(stringBuilderAppend)->UseManualTime()->Unit(benchmark::kMicrosecond);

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
