// JSON documents beside RapidJSON's DOM: read each pair's times as a ratio. "MB" is what a text and its tree hold
// together, "peakMB" the most that was in use on the way.

#include <benchmark/benchmark.h>
#include <malloc.h>
#include <rapidjson/document.h>
#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>

#include <cstdio>
#include <cstring>
#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/strings/StringBuffer.h"
#include "json/_zvJsonDoc.h"

namespace {

constexpr size_t kTextSize = 100000000;

enum Corpus { kRecords, kNumbers, kTexts, kNumCorpora };

// Records as web services send them; lists of coordinates; articles with escapes.
std::string makeText(int corpus) {
    static const char* words[] = {"alpha", "river", "Monday", "invoice", "customer", "x", "quarterly", "Zürich"};
    std::string text = "{\"items\":[";
    unsigned int seed = 1;
    auto next = [&seed] { return (seed = seed * 1103515245 + 12345) >> 8; };
    char buffer[400];
    while (text.size() < kTextSize) {
        if (text.back() != '[') text += ',';
        if (corpus == kRecords) {
            snprintf(buffer, sizeof buffer,
                     "{\"id\":%u,\"name\":\"%s %s\",\"email\":\"%s.%u@example.com\",\"active\":%s,\"balance\":%u.%02u,"
                     "\"tags\":[\"%s\",\"%s\"],\"address\":{\"street\":\"%u %s street\",\"zip\":\"%u\"}}",
                     next(), words[next() % 8], words[next() % 8], words[next() % 8], next(),
                     next() % 2 ? "true" : "false", next() % 100000, next() % 100, words[next() % 8], words[next() % 8],
                     next() % 1000, words[next() % 8], next() % 100000);
            text += buffer;
        } else if (corpus == kNumbers) {
            snprintf(buffer, sizeof buffer, "[%d.%06u%09u,%u.%06u%09u]", static_cast<int>(next() % 360) - 180,
                     next() % 1000000, next(), next() % 90, next() % 1000000, next());
            text += buffer;
        } else {
            text += "{\"title\":\"";
            for (unsigned int i = next() % 6; i < 8; ++i) text.append(words[next() % 8]).append(" ");
            text += "\",\"body\":\"";
            for (unsigned int i = 0; i < 100; ++i) text.append(words[next() % 8]).append(i % 20 ? " " : "\\n");
            text += "\"}";
        }
    }
    return text + "]}";
}

const std::string& text(int corpus) {
    static std::string made;
    static int madeCorpus = -1;
    if (corpus != madeCorpus) made = makeText(corpus);
    madeCorpus = corpus;
    return made;
}

double heapMb() {
    struct mallinfo2 info = mallinfo2();
    return static_cast<double>(info.uordblks + info.hblkhd) / 1e6;
}

// Resident memory: the highest since the last reset.
void resetPeak() {
    if (FILE* f = fopen("/proc/self/clear_refs", "w")) {
        fputs("5", f);
        fclose(f);
    }
}
double peakMb() {
    char line[200];
    double mb = 0;
    FILE* f = fopen("/proc/self/status", "r");
    while (f && fgets(line, sizeof line, f)) {
        if (!strncmp(line, "VmHWM:", 6)) mb = atof(line + 6) / 1000;
    }
    if (f) fclose(f);
    return mb;
}

struct Ours {
    explicit Ours(const std::string& text) { m_text.append(text.data(), static_cast<unsigned int>(text.size())); }
    ~Ours() {
        if (m_doc) m_doc->decRefCount();
    }
    bool parse() {
        m_doc = _zvJsonDoc::createNewObject();
        return m_doc->parse(m_text, true, m_doc->root(), _zvJsonDoc::ParseOptions()) == _zvJsonDoc::kParsed;
    }
    size_t emit() {
        StringBuffer out;
        m_doc->emit(m_doc->root(), _zvJsonEmitParams(), out);
        return out.getSize();
    }
    DataBuffer m_text;
    _zvJsonDoc* m_doc = nullptr;
};

struct RapidInSitu {
    explicit RapidInSitu(const std::string& text) : m_text(static_cast<char*>(malloc(text.size() + 1))) {
        memcpy(m_text, text.c_str(), text.size() + 1);
    }
    ~RapidInSitu() { free(m_text); }
    bool parse() { return !m_doc.ParseInsitu(m_text).HasParseError(); }
    size_t emit() {
        rapidjson::StringBuffer out;
        rapidjson::Writer<rapidjson::StringBuffer> writer(out);
        m_doc.Accept(writer);
        return out.GetSize();
    }
    char* m_text;
    rapidjson::Document m_doc;
};

struct Rapid : RapidInSitu {
    using RapidInSitu::RapidInSitu;
    bool parse() { return !m_doc.Parse(m_text).HasParseError(); }
};

template <class Dom>
void parse(benchmark::State& state) {
    const std::string& source = text(static_cast<int>(state.range(0)));
    double held = 0, peak = 0;
    for (auto _ : state) {
        state.PauseTiming();
        malloc_trim(0);
        double before = heapMb();
        resetPeak();
        double peakBefore = peakMb();
        {
            Dom dom(source);
            state.ResumeTiming();
            if (!dom.parse()) state.SkipWithError("not parsed");
            state.PauseTiming();
            held = heapMb() - before;
            peak = peakMb() - peakBefore;
        }
        state.ResumeTiming();
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * source.size()));
    state.counters["MB"] = held;
    state.counters["peakMB"] = peak;
}
BENCHMARK_TEMPLATE(parse, Ours)->DenseRange(0, kNumCorpora - 1)->Unit(benchmark::kMillisecond);
BENCHMARK_TEMPLATE(parse, RapidInSitu)->DenseRange(0, kNumCorpora - 1)->Unit(benchmark::kMillisecond);
BENCHMARK_TEMPLATE(parse, Rapid)->DenseRange(0, kNumCorpora - 1)->Unit(benchmark::kMillisecond);

template <class Dom>
void emit(benchmark::State& state) {
    const std::string& source = text(static_cast<int>(state.range(0)));
    Dom dom(source);
    dom.parse();
    size_t size = 0;
    for (auto _ : state) size = dom.emit();
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * size));
}
BENCHMARK_TEMPLATE(emit, Ours)->DenseRange(0, kNumCorpora - 1)->Unit(benchmark::kMillisecond);
BENCHMARK_TEMPLATE(emit, RapidInSitu)->DenseRange(0, kNumCorpora - 1)->Unit(benchmark::kMillisecond);

}  // namespace
