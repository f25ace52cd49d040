// Text between code pages beside iconv, and long ASCII text beside memcpy. Both sides write into memory that they have
// written before.
#include <iconv.h>

#include <cstring>
#include <iterator>
#include <string>
#include <vector>

#include "Beside.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/text/CharsetNaming.h"
#include "core/text/EncodingConvert.h"

static constexpr size_t kLong = 10'000'000;

static const unsigned char* bytesOf(const std::string& text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}

// The log and the converter are made anew for each call, so their construction is part of what is
// measured.
static bool convert(int from, int to, const std::string& text, DataBuffer& out) {
    LogNull log;
    return EncodingConvert().EncConvert(from, to, bytesOf(text), static_cast<unsigned int>(text.size()), out, log);
}

static std::string converted(int from, int to, const std::string& text) {
    DataBuffer out;
    convert(from, to, text, out);
    // The length comes from getSize because UTF-16 text is full of zero bytes, which would end a C
    // string early.
    return std::string(reinterpret_cast<const char*>(out.getData2()), out.getSize());
}

// Words in an order that no branch predictor learns.
static std::string makeText(const std::vector<std::string>& words, size_t size) {
    // x steps through a linear congruential sequence that wraps at 32 bits. The low bits of such a
    // sequence repeat quickly, so the word is picked by the upper 16. It starts at 1, so the text
    // is the same in each run: for the nine Ascii words, 1 >> 16 gives word 0, "the ", and the
    // next x, 1015568748, gives 15496 % 9 = 7, "lazy ". The text may pass the size by part of a
    // word.
    std::string text;
    for (unsigned int x = 1; text.size() < size; x = x * 1664525 + 1013904223) text += words[(x >> 16) % words.size()];
    return text;
}

// The words are UTF-8. codePage and charset must mean the same encoding, one for our converter and
// the other for iconv; charset also goes into the benchmark's name.
struct Sample {
    const char* name;
    std::vector<std::string> words;
    int codePage;  // one that holds the text
    const char* charset;
};

// Built on the first call and kept until the program ends, so the name and charset pointers can be
// handed on.
static const std::vector<Sample>& samples() {
    static const std::vector<Sample> all = {
        {"Ascii", {"the ", "quick ", "brown ", "fox, ", "jumps ", "over ", "a ", "lazy ", "dog.\n"}, 1252, "CP1252"},
        {"French",
         {"c'était ", "une ", "forêt ", "où ", "le ", "garçon ", "de ", "la ", "maison, ", "voilà.\n"},
         1252,
         "CP1252"},
        {"Russian",
         {"в ", "начале ", "было ", "слово, ", "и ", "каждый ", "день ", "читал ", "книгу.\n"},
         1251,
         "CP1251"},
        {"Chinese",
         {"中国", "的", "人民", "，", "在", "学习", "汉字", "编码", "。", "图书馆", "时间", "2024"},
         936,
         "GBK"},
        {"Taiwan",
         {"中國", "的", "人民", "，", "在", "學習", "漢字", "編碼", "。", "圖書館", "時間", "2024"},
         950,
         "BIG5"},
        {"Japanese",
         {"日本", "の", "文字", "、", "コード", "を", "変換", "する", "。", "ひらがな", "カタカナ", "ABC"},
         932,
         "CP932"},
        {"Korean",
         {"한국어 ", "문자를 ", "변환하는 ", "프로그램, ", "도서관에서 ", "책을 ", "읽었다.\n"},
         51949,
         "EUC-KR"},
    };
    return all;
}

// ---- Long texts ----

struct Way {
    // The numbers go to our converter and the names to iconv_open, so each pair has to describe
    // the same encoding. Little endian is spelled out because plain UTF-16 would let iconv add a
    // byte order mark.
    int from, to;
    const char *fromName, *toName;
};

static void besideIconv(benchmark::State& state, const Way& way, const std::string& text) {
    iconv_t descriptor = iconv_open(way.toName, way.fromName);
    DataBuffer out;
    // Three bytes out for one in is the worst case here: a single byte of CP1252, such as the euro
    // sign, takes three in UTF-8. ASCII to UTF-16 merely doubles.
    std::vector<char> theirs(text.size() * 3 + 16);
    auto convertOurs = [&] {
        out.clear();
        return convert(way.from, way.to, text, out);
    };
    auto convertTheirs = [&] {
        // iconv moves the pointers and counts down what is left, so they are set afresh for each
        // run. The cast is for its signature; the input is not written to. The descriptor can be
        // used again without a reset, as none of these encodings has shift states.
        char *in = const_cast<char*>(text.data()), *end = theirs.data();
        size_t left = text.size(), room = theirs.size();
        return iconv(descriptor, &in, &left, &end, &room) != static_cast<size_t>(-1);
    };
    beside(state, convertOurs, convertTheirs);
    iconv_close(descriptor);
}

static void besideMemcpy(benchmark::State& state, int from, int to, const std::string& text) {
    DataBuffer out;
    std::vector<char> copy(text.size());
    auto convertOurs = [&] {
        out.clear();
        return convert(from, to, text, out);
    };
    auto copyText = [&] {
        memcpy(copy.data(), text.data(), text.size());
        // Without these two the compiler could drop a copy that nobody reads.
        benchmark::DoNotOptimize(copy.data());
        benchmark::ClobberMemory();
        return true;
    };
    beside(state, convertOurs, copyText);
}

// RegisterBenchmark keeps copies of the arguments, so the texts made in the loop below may go away
// once they are registered.
template <typename Measure, typename... What>
static void add(const std::string& name, Measure measure, const What&... what) {
    benchmark::RegisterBenchmark(name.c_str(), measure, what...)->UseManualTime()->Unit(benchmark::kMillisecond);
}

// Runs during static initialization, so that the benchmarks are known by the time main starts. The
// long texts are therefore made in every run of the program, whatever filter it is given.
static const bool registered = [] {
    for (const Sample& sample : samples()) {
        const std::string name = sample.name + std::string("/"), utf8 = makeText(sample.words, kLong);
        // Input for the ways back is made by our own converter, so both sides read the same bytes.
        const std::string utf16 = converted(65001, 1200, utf8), bytes = converted(65001, sample.codePage, utf8);
        if (name == "Ascii/") {
            add("Ascii/Utf8ToUtf16/memcpy", besideMemcpy, 65001, 1200, utf8);
            add("Ascii/Utf16ToUtf8/memcpy", besideMemcpy, 1200, 65001, utf16);
        }
        const std::string page = sample.charset;
        // Way stores bare pointers, so it gets the literal from the sample and not the string
        // page, which ends with this round.
        const char* const charset = sample.charset;
        add(name + "Utf8ToUtf16", besideIconv, Way{65001, 1200, "UTF-8", "UTF-16LE"}, utf8);
        add(name + "Utf16ToUtf8", besideIconv, Way{1200, 65001, "UTF-16LE", "UTF-8"}, utf16);
        // For the Russian sample this is registered as Russian/Utf8ToCP1251.
        add(name + "Utf8To" + page, besideIconv, Way{65001, sample.codePage, "UTF-8", charset}, utf8);
        add(name + page + "ToUtf8", besideIconv, Way{sample.codePage, 65001, charset, "UTF-8"}, bytes);
        add(name + "Utf16To" + page, besideIconv, Way{1200, sample.codePage, "UTF-16LE", charset}, utf16);
        add(name + page + "ToUtf16", besideIconv, Way{sample.codePage, 1200, charset, "UTF-16LE"}, bytes);
    }
    return true;
}();

// ---- Short texts and first uses ----

// Text that fits a line, into a buffer of its own.
static void ShortText(benchmark::State& state, int from, int to) {
    // Made before the timed loop. The twenty characters are 40 bytes when from is 1200, and 20 in
    // the other encodings used below.
    const std::string text = converted(65001, from, "twenty characters ab");
    for (auto _ : state) {
        DataBuffer out;
        convert(from, to, text, out);
        benchmark::DoNotOptimize(out.getData2());
    }
}
BENCHMARK_CAPTURE(ShortText, Utf8ToUtf16, 65001, 1200);
BENCHMARK_CAPTURE(ShortText, Utf16ToUtf8, 1200, 65001);
BENCHMARK_CAPTURE(ShortText, Utf8ToCp1252, 65001, 1252);
BENCHMARK_CAPTURE(ShortText, Cp1252ToUtf8, 1252, 65001);
BENCHMARK_CAPTURE(ShortText, ShiftJisToUtf8, 932, 65001);

static void FirstUse(benchmark::State& state) {
    const int codePage = static_cast<int>(state.range(0));
    for (auto _ : state) {
        // Called inside the timed loop, so its own cost is part of the result along with the
        // conversion that follows it.
        EncodingConvert::cleanupMemory();
        converted(codePage, 65001, "\xB0\xA1");
    }
}
BENCHMARK(FirstUse)->Arg(1252)->Arg(932)->Arg(936)->Arg(949)->Arg(950)->Arg(51932)->Unit(benchmark::kMicrosecond);

static void CharsetLookup(benchmark::State& state) {
    static const char* const names[] = {"utf-8", "ISO-8859-1", "\"windows-1252\"", "Shift_JIS", "us-ascii", "GB2312"};
    size_t i = 0;
    // Takes the names in turn, so the result is an average over the six spellings, one of which
    // has its quotes still on.
    for (auto _ : state) benchmark::DoNotOptimize(CharsetNaming::GetCodePage_p(names[i++ % std::size(names)]));
}
BENCHMARK(CharsetLookup);
