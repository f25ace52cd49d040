/*
 * Times calls through the exported classes and C functions, and compares many of them with the
 * same work done by the standard library, RapidJSON or libcrypto. Most cases prepare their objects
 * first and then give two callables to beside(), which runs them in turn and sets the time itself,
 * so these need UseManualTime. Small calls go through thousand() and long texts through
 * besideCopy(), whose peer is a plain copy. The removal cases time themselves by processor time at
 * growing sizes, and the last case times loading the library.
 */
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
#include "zelvane/ZvEmailU.h"
#include "zelvane/ZvHttpRequestU.h"
#include "zelvane/ZvJsonObjectU.h"
#include "zelvane/ZvString.h"
#include "zelvane/ZvStringArrayU.h"
#include "zelvane/ZvStringBuilderU.h"

// What the exported layer adds to a call, and what it costs to load the library.

static void implementationGetter(benchmark::State& state) {
    ClsStringBuilder* object = ClsStringBuilder::createNewCls();
    // DoNotOptimize uses the result, so that the compiler can't drop the call.
    for (auto _ : state) benchmark::DoNotOptimize(object->get_Length());
    object->deleteSelf();
}
BENCHMARK(implementationGetter);

static void cGetter(benchmark::State& state) {
    ZvStringBuilderU* object = ZvStringBuilderU_CreateW();
    // The same question as in implementationGetter, but through the C function and its handle; the
    // difference between the two is the cost of the layer.
    for (auto _ : state) benchmark::DoNotOptimize(ZvStringBuilderU_getLengthW(object));
    ZvStringBuilderU_DisposeW(object);
}
BENCHMARK(cGetter);

// ---- Calls that do little, a thousand at a time, beside the same in the peer's own types ----

static const uint16_t* utf16(const char16_t* text) { return reinterpret_cast<const uint16_t*>(text); }

template <typename Call>
static auto thousand(Call call) {
    // The lambda is mutable because calling a copied callable may change it, which a const copy
    // wouldn't allow.
    return [call]() mutable {
        bool ok = true;
        // The call stands before "&& ok", so it still runs after an earlier failure and each turn
        // has its full thousand calls. One failure is enough to make the answer false.
        for (int i = 0; i < 1000; ++i) ok = call() && ok;
        return ok;
    };
}

static void smallNumBytes(benchmark::State& state) {
    ZvBinDataU data;
    std::string theirs;
    beside(state, thousand([&] { return data.get_NumBytes() == 0; }), thousand([&] {
               // Makes the compiler assume that the string may have changed, so that empty() is
               // worked out in each call and not once for the whole loop.
               benchmark::DoNotOptimize(theirs.data());
               return theirs.empty();
           }));
}
BENCHMARK(smallNumBytes)->UseManualTime();

static void smallJsonRead(benchmark::State& state) {
    const char text[] = R"({"name":"value","n":5,"address":{"city":"Berlin"}})";
    ZvJsonObjectU json;
    // The same text is parsed by each side before the timing starts, so only the lookup and the
    // copy of the value are measured.
    json.Load(utf16(uR"({"name":"value","n":5,"address":{"city":"Berlin"}})"));
    rapidjson::Document theirs;
    theirs.Parse(text);
    ZvString out;
    std::string city;
    beside(state, thousand([&] { return json.StringOf(utf16(u"address.city"), out); }), thousand([&] {
               city = theirs["address"]["city"].GetString();
               // "Berlin" has 6 letters, so a wrong or cut value fails the turn.
               return city.size() == 6;
           }));
}
BENCHMARK(smallJsonRead)->UseManualTime();

static void smallHash(benchmark::State& state) {
    // 64 bytes fill one SHA-256 block exactly, and the padding then needs a second, so each hash
    // works through two blocks.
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
    // Index 5 lies within the ten entries made above. Both sides write to an output that is kept
    // between calls.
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
            // The builder starts empty in each turn, so its growth is part of the time. 100000
            // pieces of 10 characters must give a length of 1000000.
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

// ---- Long texts, beside a copy of the same UTF-16 text ----

static const std::string& someBytes() {
    // Made once, at the first call, and shared by the encoding and decoding cases. 300000 is a
    // multiple of 3, so its base64 has 400000 digits and no padding.
    static const std::string bytes = [] {
        std::string all;
        // The product is taken before the shift, and the cast keeps the low eight bits: i = 1
        // gives 7919 >> 3 = 989, which is 0x3DD and leaves 0xDD. The last product is about 2.4
        // billion, which fits an unsigned int but not a signed one.
        for (unsigned int i = 0; i < 300000; ++i) all += static_cast<char>(i * 7919 >> 3);
        return all;
    }();
    return bytes;
}

static std::u16string inBase64() {
    ZvByteData data;
    data.append2(someBytes().data(), static_cast<uint32_t>(someBytes().size()));
    ZvBinDataU object;
    object.LoadBinary(data);
    ZvString text;
    object.GetEncoded(utf16(u"base64"), text);
    // The result is copied up to its terminating zero, because the buffer belongs to the local
    // ZvString and can't be used after the return.
    return reinterpret_cast<const char16_t*>(text.getUtf16());
}

template <typename Ours>
static void besideCopy(benchmark::State& state, const std::u16string& text, Ours ours) {
    // Kept between rounds, so that after the first assignment the peer copies into memory that it
    // already has.
    std::u16string copy;
    ours();  // the first one pays for new pages
    beside(state, ours, [&] {
        copy.assign(text);
        benchmark::DoNotOptimize(copy.data());
        benchmark::ClobberMemory();
        return true;
    });
}

static void base64Encode(benchmark::State& state) {
    const std::u16string text = inBase64();
    ZvBinDataU data;
    // The bytes are decoded before the timing; only the encoding is measured.
    data.LoadEncoded(utf16(text.c_str()), utf16(u"base64"));
    besideCopy(state, text, [&] {
        ZvString out;
        // Comparing the last character shows that the output reached its full length without the
        // cost of comparing it all. The index needs a text that isn't empty.
        return data.GetEncoded(utf16(u"base64"), out) && out.getUtf16()[text.size() - 1] == text.back();
    });
}
BENCHMARK(base64Encode)->UseManualTime()->Unit(benchmark::kMicrosecond);

static void base64Decode(benchmark::State& state) {
    const std::u16string text = inBase64();
    ZvBinDataU data;
    besideCopy(state, text, [&] {
        // The same object is loaded in each round, so the size check also fails if the new bytes
        // were added to the old ones.
        return data.LoadEncoded(utf16(text.c_str()), utf16(u"base64")) &&
               data.get_NumBytes() == static_cast<int>(someBytes().size());
    });
}
BENCHMARK(base64Decode)->UseManualTime()->Unit(benchmark::kMicrosecond);

static std::u16string words(const char16_t* piece) {
    // Whole pieces are added until there are at least 400000 UTF-16 units. The ASCII piece has 31,
    // so it is added 12904 times and gives 400024.
    std::u16string text;
    while (text.size() < 400000) text += piece;
    return text;
}

static void utf8ToUtf16(benchmark::State& state, const char16_t* piece) {
    const std::u16string text = words(piece);
    ZvString source;
    source.setStringUtf16(utf16(text.c_str()));
    // An own copy of the UTF-8 form, made before the timing, is the input of each round.
    const std::string utf8 = source.getUtf8();
    besideCopy(state, text, [&] {
        ZvString string;
        string.setStringUtf8(utf8.c_str());
        return string.getUtf16()[text.size() - 1] == text.back();
    });
}
// The three texts differ in UTF-8 bytes for each UTF-16 unit: one here, one or two with accents,
// three in Chinese, where 400000 units become 1200000 bytes.
BENCHMARK_CAPTURE(utf8ToUtf16, ascii, u"Plain words, and more of them. ")->UseManualTime();
BENCHMARK_CAPTURE(utf8ToUtf16, accents, u"Un caf\u00E9 \u00E0 la cr\u00E8me, s'il vous pla\u00EEt. ")->UseManualTime();
BENCHMARK_CAPTURE(utf8ToUtf16, chinese, u"\u4E2D\u56FD\u7684\u4EBA\u6C11\u5728\u5B66\u4E60")->UseManualTime();

static void utf16ToUtf8(benchmark::State& state, const char16_t* piece) {
    const std::u16string text = words(piece);
    besideCopy(state, text, [&] {
        ZvString string;
        string.setStringUtf16(utf16(text.c_str()));
        // UTF-8 never has fewer bytes than the text has UTF-16 units, so this index lies within a
        // complete result. A zero there means that the result was cut short.
        return string.getUtf8()[text.size() - 1] != 0;
    });
}
BENCHMARK_CAPTURE(utf16ToUtf8, ascii, u"Plain words, and more of them. ")->UseManualTime();
BENCHMARK_CAPTURE(utf16ToUtf8, accents, u"Un caf\u00E9 \u00E0 la cr\u00E8me, s'il vous pla\u00EEt. ")->UseManualTime();
BENCHMARK_CAPTURE(utf16ToUtf8, chinese, u"\u4E2D\u56FD\u7684\u4EBA\u6C11\u5728\u5B66\u4E60")->UseManualTime();

// ---- Many calls on many entries: four times as many take about four times as long ----

static std::vector<std::u16string> fieldNames(int64_t n) {
    std::vector<std::u16string> names;
    for (int64_t i = 0; i < n; ++i) {
        // 7919 is odd and the sizes used are powers of two, so each number below n comes up once,
        // in mixed order: for n = 2048 they begin 0, 1775, 1502.
        const std::string name = "X-Field-" + std::to_string(i * 7919 % n);
        // Widens each char to a UTF-16 unit, which is right because the names are plain ASCII.
        names.emplace_back(name.begin(), name.end());
    }
    return names;
}

template <typename Add, typename Remove>
static void addedAndRemoved(benchmark::State& state, Add add, Remove remove) {
    const auto names = fieldNames(state.range(0));
    for (auto _ : state) {
        // Filling again before each round isn't timed; the clock starts after it.
        add(names);
        const double start = processorSeconds();
        for (const auto& name : names) remove(utf16(name.c_str()));
        // Processor time, not elapsed time, so that waiting for a busy machine doesn't distort the
        // growth from one size to the next.
        state.SetIterationTime(processorSeconds() - start);
    }
}

static void requestHeadersRemoved(benchmark::State& state) {
    ZvHttpRequestU request;
    addedAndRemoved(
        state,
        [&](const auto& names) {
            // 31 is odd too, so each name is added once, but in another order than the one in
            // which they are removed: names[0], names[31], names[62].
            for (size_t i = 0; i < names.size(); ++i)
                request.AddHeader(utf16(names[i * 31 % names.size()].c_str()), utf16(u"value"));
        },
        [&](const uint16_t* name) { request.RemoveHeader(name); });
}
// The library takes both ends and the powers of 4 between them: 2048, 4096, 16384 and 32768. All
// are powers of two, which the index arithmetic above relies on.
BENCHMARK(requestHeadersRemoved)->RangeMultiplier(4)->Range(2048, 32768)->UseManualTime();

static void mailFieldsRemoved(benchmark::State& state) {
    ZvEmailU email;
    addedAndRemoved(
        state,
        [&](const auto& names) {
            for (size_t i = 0; i < names.size(); ++i) {
                const uint16_t* name = utf16(names[i * 31 % names.size()].c_str());
                // Each name is added twice with different values, so removal works on names that
                // occur more than once.
                email.AddHeaderField2(name, utf16(u"value"));
                email.AddHeaderField2(name, utf16(u"another"));
            }
        },
        [&](const uint16_t* name) { email.RemoveHeaderField(name); });
}
BENCHMARK(mailFieldsRemoved)->RangeMultiplier(4)->Range(2048, 32768)->UseManualTime();

// Copies of the library and of all that it needs, each in a namespace of its own.
static void load(benchmark::State& state) {
    for (auto _ : state) {
        // RTLD_NOW resolves the functions while loading, so that this work is part of the time and
        // isn't put off to the first calls.
        void* library = dlmopen(LM_ID_NEWLM, LIBRARY, RTLD_NOW);
        if (!library) return state.SkipWithError(dlerror());
        state.PauseTiming();
        // Unloading is left out of the time.
        dlclose(library);
        state.ResumeTiming();
    }
}
BENCHMARK(load)->Unit(benchmark::kMicrosecond)->Iterations(8);  // more namespaces than that are a problem
