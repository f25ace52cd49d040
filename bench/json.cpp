// JSON documents beside RapidJSON's DOM, and beside simdjson's where that is installed.

#define RAPIDJSON_SSE2
#include <malloc.h>
#include <rapidjson/document.h>
#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>
#if __has_include(<simdjson.h>)
#include <simdjson.h>
#define HAS_SIMDJSON
#endif

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <memory>
#include <numeric>
#include <random>
#include <string>
#include <vector>

#include "Beside.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"
#include "json/_zvJsonDoc.h"
#include "json/ClsJsonObject.h"
#include "Memory.h"

namespace {

// Times parsing, writing and editing JSON. makeText() produces repeatable input of three kinds,
// and small structs with the same parse() and emit() wrap each library, so that templates can run
// any pair of them. Parsing is measured by parseOnce(), which also tracks memory, while writing
// and the small documents go through beside(). The later benchmarks have no peer: they build,
// read, change, load and copy a ClsJsonObject, and show how the time grows with its size.
constexpr size_t kTextSize = 100000000;

// The last name is the number of the others, and serves as the upper end of the ranges below.
enum Corpus { kRecords, kNumbers, kTexts, kNumCorpora };

// Records as web services send them; lists of coordinates; articles with escapes.
std::string makeText(int corpus, size_t size) {
    static const char* words[] = {"alpha", "river", "Monday", "invoice", "customer", "x", "quarterly", "Zürich"};
    std::string text = "{\"items\":[";
    unsigned int seed = 1;
    // A simple generator with a fixed start, so that a given compiler's program makes the same
    // text each time. The seed wraps at 32 bits, and dropping the weak low 8 leaves 0 to
    // 16,777,215. The first value is (1103515245 + 12345) >> 8 = 4310654.
    auto next = [&seed] { return (seed = seed * 1103515245 + 12345) >> 8; };
    char buffer[400];
    // The size is tested between elements, so the text ends up a little longer than asked for, but
    // is always complete JSON.
    while (text.size() < size) {
        // An element ends in a brace or a bracket that closes, so an opening bracket at the end
        // means that this is the first one and takes no comma.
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
            for (double range : {360.0, 180.0}) {
                // The second draw fills in the digits below the first, which gives a fraction from
                // 0 up to but not including 1, with 48 random bits. With draws of 4194304 and 0
                // and a range of 360, that is 360 * 0.25 - 180 = -90.
                double coordinate = range * (next() + next() / 16777216.0) / 16777216.0 - range / 2;
                // The first pass opens the pair and the second separates it, so the result reads
                // [longitude,latitude].
                text += range == 360 ? '[' : ',';
                // to_chars() writes the shortest digits that read back as the same double, so most
                // numbers are long, which is hard on a parser.
                text.append(buffer, std::to_chars(buffer, buffer + sizeof buffer, coordinate).ptr);
            }
            text += ']';
        } else {
            text += "{\"title\":\"";
            // Starting at 0 to 5 and ending at 8 gives titles of 3 to 8 words.
            for (unsigned int i = next() % 6; i < 8; ++i) text.append(words[next() % 8]).append(" ");
            text += "\",\"body\":\"";
            // The two characters \n, a JSON escape and not a line break, follow the words 0, 20,
            // 40, 60 and 80. Every body thus has five places where a parser must decode.
            for (unsigned int i = 0; i < 100; ++i) text.append(words[next() % 8]).append(i % 20 ? " " : "\\n");
            text += "\"}";
        }
    }
    return text + "]}";
}

// One text is kept at a time, as each takes 100 MB. Asking for another corpus overwrites the
// string, so a reference from an earlier call then shows the new text.
const std::string& text(int corpus) {
    static std::string made;
    static int madeCorpus = -1;
    if (corpus != madeCorpus) made = makeText(corpus, kTextSize);
    madeCorpus = corpus;
    return made;
}

struct Ours {
    // The text is copied, so an object owns its input and the shared source stays unchanged.
    explicit Ours(const std::string& text) { m_text.append(text.data(), static_cast<unsigned int>(text.size())); }
    // The pointer is null if parse() was never called.
    ~Ours() {
        if (m_doc) m_doc->decRefCount();
    }
    // To be called once per object: a second call would replace m_doc without releasing the first
    // document. The flag true is what sets this apart from OursCopying.
    bool parse() {
        m_doc = _zvJsonDoc::createNewObject();
        return m_doc->parse(m_text, true, m_doc->root(), _zvJsonDoc::ParseOptions()) == _zvJsonDoc::kParsed;
    }
    // Needs a document from parse(). Returning the size lets the caller check that something was
    // written.
    size_t emit() {
        StringBuffer out;
        m_doc->emit(m_doc->root(), _zvJsonEmitParams(), out);
        return out.getSize();
    }
    DataBuffer m_text;
    _zvJsonDoc* m_doc = nullptr;
};

struct RapidInSitu {
    // The extra byte holds the closing zero, by which RapidJSON finds the end of the text.
    explicit RapidInSitu(const std::string& text) : m_text(static_cast<char*>(malloc(text.size() + 1))) {
        memcpy(m_text, text.c_str(), text.size() + 1);
    }
    ~RapidInSitu() { free(m_text); }
    // The parser decodes strings inside m_text and the tree points there, so the buffer is spent
    // after one parse and must outlive each use of the tree.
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

// From a text that stays with the caller
struct OursCopying : Ours {
    using Ours::Ours;
    // This hides the base's parse() and does not override it. That is enough, because the
    // templates call it on the concrete type.
    bool parse() {
        m_doc = _zvJsonDoc::createNewObject();
        return m_doc->parse(m_text, false, m_doc->root(), _zvJsonDoc::ParseOptions()) == _zvJsonDoc::kParsed;
    }
};

// The same text and output, but the tree copies its strings and leaves the buffer alone, as
// OursCopying's counterpart.
struct Rapid : RapidInSitu {
    using RapidInSitu::RapidInSitu;
    bool parse() { return !m_doc.Parse(m_text).HasParseError(); }
};

#ifdef HAS_SIMDJSON
struct Simd {
    // simdjson reads past the end in wide steps, and padded_string provides the spare bytes for
    // that.
    explicit Simd(const std::string& text) : m_text(text) {}
    // The root refers to memory inside the parser, so it is valid only while m_parser lives and
    // parses nothing else.
    bool parse() { return m_parser.parse(m_text).get(m_root) == simdjson::SUCCESS; }
    size_t emit() { return simdjson::minify(m_root).size(); }
    simdjson::padded_string m_text;
    simdjson::dom::parser m_parser;
    simdjson::dom::element m_root;
};
#endif

// A parse that failed comes back with all four values zero, and parse() recognises it by its
// seconds.
struct Parsed {
    double seconds, cpu, heldMb, peakMb;
};

template <class Dom>
Parsed parseOnce(const std::string& source) {
    // Returns freed memory to the system. Otherwise the new tree could move into pages still
    // counted from the previous one, and would seem to cost nothing.
    malloc_trim(0);
    const double before = memoryMb("VmRSS:");
    // The peak starts again after the base value is taken, so it covers the copy of the text as
    // well as the parsing.
    resetPeak();
    // Built before the clock starts: copying the text counts as memory but not as time.
    Dom dom(source);
    const auto start = std::chrono::steady_clock::now();
    const double cpuStart = processorSeconds();
    if (!dom.parse()) return {};
    const double cpu = processorSeconds() - cpuStart;
    const double time = seconds(std::chrono::steady_clock::now() - start);
    // Read while dom is still alive. With 300 MB in use before and 550 after, 250 MB are held; the
    // source was there before and cancels out.
    return {time, cpu, memoryMb("VmRSS:") - before, memoryMb("VmHWM:") - before};
}

// "MB" is what a text and its tree hold together, "peak" the most that was in use on the way: ours and their ratio.
template <class Mine, class Theirs>
void parse(benchmark::State& state) {
    const std::string& source = text(static_cast<int>(state.range(0)));
    std::vector<double> times[2], cpu[2], held[2], peak[2];
    for (auto _ : state) {
        // The braces are evaluated from left to right, so ours runs first, and its tree is gone
        // before the peer's begins.
        const Parsed parsed[] = {parseOnce<Mine>(source), parseOnce<Theirs>(source)};
        for (int i = 0; i < 2; ++i) {
            if (parsed[i].seconds == 0) state.SkipWithError("not parsed");
            times[i].push_back(parsed[i].seconds);
            cpu[i].push_back(parsed[i].cpu);
            held[i].push_back(parsed[i].heldMb);
            peak[i].push_back(parsed[i].peakMb);
        }
        // With manual time the library reports what it is told here, which is our time alone; the
        // peer shows up in the ratios.
        state.SetIterationTime(parsed[0].seconds);
    }
    // Medians keep one disturbed round from counting. 0.4 s against 0.5 s gives 0.8, so below 1 we
    // are faster.
    state.counters["ratio"] = median(times[0]) / median(times[1]);
    state.counters["cpu"] = median(cpu[0]) / median(cpu[1]);
    state.counters["MB"] = median(held[0]);
    state.counters["MB_ratio"] = median(held[0]) / median(held[1]);
    state.counters["peak"] = median(peak[0]);
    state.counters["peak_ratio"] = median(peak[0]) / median(peak[1]);
}

void eachCorpus(benchmark::internal::Benchmark* b) {
    b->DenseRange(0, kNumCorpora - 1)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(9);
}
// Like is set beside like: both sides may use up the text in the first pair, and both leave it
// intact in the second.
BENCHMARK_TEMPLATE(parse, Ours, RapidInSitu)->Apply(eachCorpus);
BENCHMARK_TEMPLATE(parse, OursCopying, Rapid)->Apply(eachCorpus);

template <class Theirs>
void emit(benchmark::State& state) {
    const std::string& source = text(static_cast<int>(state.range(0)));
    // Both trees are parsed once, ahead of the measuring, so the rounds contain nothing but
    // writing.
    Ours ours(source);
    Theirs theirs(source);
    if (!ours.parse() || !theirs.parse()) state.SkipWithError("not parsed");
    beside(
        state, [&] { return ours.emit() > 0; }, [&] { return theirs.emit() > 0; });
}
BENCHMARK_TEMPLATE(emit, RapidInSitu)->Apply(eachCorpus);

#ifdef HAS_SIMDJSON
BENCHMARK_TEMPLATE(parse, OursCopying, Simd)->Apply(eachCorpus);
BENCHMARK_TEMPLATE(emit, Simd)->Apply(eachCorpus);

// ---- Two thousand answers of a web service, one after the other; the peer goes on with the memory of the last ----

std::vector<std::string> makeAnswers(int corpus) {
    std::vector<std::string> answers;
    // The requested sizes go from 200 to 200 + 1999 * 5 = 10,195 bytes, so short and longer
    // answers are mixed in one round.
    for (int i = 0; i < 2000; ++i) answers.push_back(makeText(corpus, static_cast<size_t>(200 + i * 5)));
    return answers;
}

void parseAnswers(benchmark::State& state) {
    const std::vector<std::string> answers = makeAnswers(static_cast<int>(state.range(0)));
    // It lives outside the lambda, so its buffers serve all the answers, while our side creates
    // and releases a document for each.
    simdjson::dom::parser parser;
    auto ours = [&answers] {
        bool ok = true;
        for (const std::string& answer : answers) {
            DataBuffer text;
            text.borrowData(answer.data(), static_cast<unsigned int>(answer.size()));
            _zvJsonDoc* doc = _zvJsonDoc::createNewObject();
            // ok stands last, so that the parse still runs after an earlier failure; the other way
            // round, && would skip it.
            ok = doc->parse(text, false, doc->root(), {}) == _zvJsonDoc::kParsed && ok;
            doc->decRefCount();
        }
        return ok;
    };
    auto theirs = [&] {
        bool ok = true;
        for (const std::string& answer : answers) ok = parser.parse(answer).error() == simdjson::SUCCESS && ok;
        return ok;
    };
    beside(state, ours, theirs);
}
BENCHMARK(parseAnswers)->DenseRange(0, kNumCorpora - 1)->Unit(benchmark::kMicrosecond)->UseManualTime();

void emitAnswers(benchmark::State& state) {
    const std::vector<std::string> answers = makeAnswers(static_cast<int>(state.range(0)));
    // Ours holds a plain pointer that its destructor releases, so it must not be copied when the
    // vector grows. Behind unique_ptr the objects stay where they are.
    std::vector<std::unique_ptr<Ours>> ours;
    std::vector<std::unique_ptr<Simd>> theirs;
    for (const std::string& answer : answers) {
        ours.push_back(std::make_unique<Ours>(answer));
        theirs.push_back(std::make_unique<Simd>(answer));
        if (!ours.back()->parse() || !theirs.back()->parse()) state.SkipWithError("not parsed");
    }
    // Adding up the sizes uses every result. The lambda is generic, because the two vectors hold
    // unrelated types.
    auto emitAll = [](auto& all) {
        size_t size = 0;
        for (auto& one : all) size += one->emit();
        return size > 0;
    };
    beside(
        state, [&] { return emitAll(ours); }, [&] { return emitAll(theirs); });
}
BENCHMARK(emitAnswers)->DenseRange(0, kNumCorpora - 1)->Unit(benchmark::kMicrosecond)->UseManualTime();
#endif

// ---- A log's tiny documents: what a call records, and its release ----

void thousandTinyDocuments(benchmark::State& state) {
    static constexpr int kDocuments = 1000;
    LogNull log;
    auto ours = [&log] {
        for (int i = 0; i < kDocuments; ++i) {
            log.updateLastJsonData("hostKeyAlg", "ssh-ed25519");
            log.updateLastJsonInt("auth.tries", 2);
            // Clearing belongs to the measured work, as the peer's document is also destroyed at
            // the end of each turn.
            log.clearLastJsonData();
        }
        return true;
    };
    auto theirs = [] {
        for (int i = 0; i < kDocuments; ++i) {
            rapidjson::Document json(rapidjson::kObjectType);
            json.AddMember("hostKeyAlg", "ssh-ed25519", json.GetAllocator());
            // The peer builds the nested object by hand, where our side writes the path
            // "auth.tries".
            rapidjson::Value auth(rapidjson::kObjectType);
            auth.AddMember("tries", 2, json.GetAllocator());
            json.AddMember("auth", auth, json.GetAllocator());
            // Without this the compiler could drop a document that nobody reads.
            benchmark::DoNotOptimize(json);
        }
        return true;
    };
    beside(state, ours, theirs);
}
BENCHMARK(thousandTinyDocuments)->Unit(benchmark::kMicrosecond)->UseManualTime();

// ---- Many members: the time for one must not depend on their number ----

ClsJsonObject* withMembers(int64_t n) {
    // The caller owns the result and has to call deleteSelf(). Member i is called "member number
    // i" and has the value i, and the other benchmarks build the same names to find it.
    LogNull log;
    ClsJsonObject* json = ClsJsonObject::createNewCls();
    for (int64_t i = 0; i < n; ++i) {
        json->updateInt(("member number " + std::to_string(i)).c_str(), static_cast<int>(i), log);
    }
    return json;
}

void buildMembers(benchmark::State& state) {
    // The release is part of the time.
    for (auto _ : state) withMembers(state.range(0))->deleteSelf();
    // The library turns this into members per second, which should stay level from row to row if
    // the cost of one member does not depend on their number.
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(buildMembers)->RangeMultiplier(10)->Range(1000, 1000000);

void readMembers(benchmark::State& state) {
    LogNull log;
    ClsJsonObject* json = withMembers(state.range(0));
    for (auto _ : state) {
        for (int64_t i = 0; i < state.range(0); ++i) {
            // Putting the name together is timed too, at about the same cost for every size.
            benchmark::DoNotOptimize(json->intOf(("member number " + std::to_string(i)).c_str(), log));
        }
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
    json->deleteSelf();
}
BENCHMARK(readMembers)->RangeMultiplier(10)->Range(1000, 1000000);

// A change by each member's name in random order, with a look at the next one in between. Four times as many should
// take about four times as long.
template <class Change>
void changeMembers(benchmark::State& state, Change change) {
    const int64_t n = state.range(0);
    LogNull log;
    std::vector<int64_t> order(static_cast<size_t>(n));
    std::iota(order.begin(), order.end(), 0);
    // The fixed seed gives the same order in every run. Random order keeps a search that goes on
    // from the last place found from looking better than it is.
    std::shuffle(order.begin(), order.end(), std::mt19937(1));
    std::vector<std::string> names;
    // Made in advance, so that the loop does not pay for joining strings.
    for (int64_t i : order) names.push_back("member number " + std::to_string(i));
    for (auto _ : state) {
        // Each round uses up its object, so a new one is built with the clock stopped.
        state.PauseTiming();
        ClsJsonObject* json = withMembers(n);
        state.ResumeTiming();
        for (size_t i = 0; i < names.size(); ++i) {
            change(*json, XString(names[i].c_str()));
            // The look comes right after a change, so an index that is thrown away by a change and
            // rebuilt by a lookup would show as quadratic time. The last turn wraps round to the
            // first name, which has already been changed.
            benchmark::DoNotOptimize(json->intOf(names[(i + 1) % names.size()].c_str(), log));
        }
        state.PauseTiming();
        json->deleteSelf();
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * n);
}
// The steps grow by four, so that the times of neighbouring rows can be compared directly.
void growing(benchmark::internal::Benchmark* b) { b->Arg(2000)->Arg(8000)->Arg(32000)->Unit(benchmark::kMillisecond); }
BENCHMARK_CAPTURE(changeMembers, delete, [](ClsJsonObject& json, const XString& name) {
    json.Delete(name);
})->Apply(growing);
// The index is looked up anew each time, because every deletion moves the members behind it.
BENCHMARK_CAPTURE(changeMembers, deleteByIndex, [](ClsJsonObject& json, const XString& name) {
    json.DeleteAt(json.IndexOf(name));
})->Apply(growing);
// The number of members stays the same, but each insertion at the front moves the others up by one
// place.
BENCHMARK_CAPTURE(changeMembers, replaceByFirst, [](ClsJsonObject& json, const XString& name) {
    json.Delete(name);
    json.AddIntAt(0, name, 1);
})->Apply(growing);
// Neither the number nor the names change, only the places of two members.
BENCHMARK_CAPTURE(changeMembers, swap, [](ClsJsonObject& json, const XString& name) {
    json.Swap(0, json.IndexOf(name));
})->Apply(growing);
// The new name starts with "new", so it cannot meet a name still waiting for its turn.
BENCHMARK_CAPTURE(changeMembers, rename, [](ClsJsonObject& json, const XString& name) {
    json.Rename(name, XString(("new " + std::string(name.getUtf8())).c_str()));
})->Apply(growing);

// ---- Ten megabytes of records: loading them again, copying them, deleting half of them ----

ClsJsonObject* loadRecords() {
    // The text is made at the first call and kept; later calls load from it. The caller releases
    // the object.
    static const std::string source = makeText(kRecords, 10000000);
    LogNull log;
    ClsJsonObject* json = ClsJsonObject::createNewCls();
    json->load(source.data(), static_cast<unsigned int>(source.size()), log);
    return json;
}

void firstLoad(benchmark::State& state) {
    for (auto _ : state) loadRecords()->deleteSelf();
}
BENCHMARK(firstLoad)->Unit(benchmark::kMillisecond);

void nextLoad(benchmark::State& state) {
    LogNull log;
    ClsJsonObject* json = loadRecords();
    StringBuffer source;
    // The object writes its own text first, because it cannot be loaded from a buffer that it may
    // be replacing.
    json->emitToSb(source, log);
    // The object still holds the records of the last round, so replacing them is part of the time,
    // unlike in firstLoad.
    for (auto _ : state) json->load(source.getString(), source.getSize(), log);
    json->deleteSelf();
}
BENCHMARK(nextLoad)->Unit(benchmark::kMillisecond);

void clone(benchmark::State& state) {
    ClsJsonObject* json = loadRecords();
    // Copying and releasing the copy are timed together, and the original is left for the next
    // round.
    for (auto _ : state) json->Clone()->deleteSelf();
    json->deleteSelf();
}
BENCHMARK(clone)->Unit(benchmark::kMillisecond);

void copyIntoAnother(benchmark::State& state) {
    ClsJsonObject* json = loadRecords();
    for (auto _ : state) {
        // A new target each time keeps copies from piling up under the same name.
        ClsJsonObject* target = ClsJsonObject::createNewCls();
        target->AppendObjectCopy(XString("copy"), *json);
        target->deleteSelf();
    }
    json->deleteSelf();
}
BENCHMARK(copyIntoAnother)->Unit(benchmark::kMillisecond);

void deleteHalf(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        // Deleting changes the document, so each round needs a fresh one; loading and releasing it
        // are left out of the time.
        ClsJsonObject* json = loadRecords();
        state.ResumeTiming();
        // The result goes into a counter, which shows whether about half of the records matched:
        // makeText() sets "active" by a random even or odd number.
        state.counters["deleted"] = json->DeleteRecords(XString("items"), XString("active"), XString("true"), true);
        state.PauseTiming();
        json->deleteSelf();
        state.ResumeTiming();
    }
}
BENCHMARK(deleteHalf)->Unit(benchmark::kMillisecond);

}  // namespace
