#pragma once

#include <link.h>
#include <zlib.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "Beside.h"

// What compression is measured on: C++ headers (text), a shared library (binary), and short pieces of the text, each a
// stream of its own (messages). zlib has deflated them, so that nobody reads what it has written itself.

constexpr size_t kSampleSize = 5000000;

// Fills `out` from its start and answers how much of it was needed.
inline size_t packByZlib(const std::string& data, int windowBits, int level, std::string& out) {
    z_stream z{};
    deflateInit2(&z, level, Z_DEFLATED, windowBits, 8, Z_DEFAULT_STRATEGY);
    out.resize(deflateBound(&z, data.size()));
    z.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(data.data()));
    z.avail_in = static_cast<uInt>(data.size());
    z.next_out = reinterpret_cast<Bytef*>(&out[0]);
    z.avail_out = static_cast<uInt>(out.size());
    deflate(&z, Z_FINISH);
    deflateEnd(&z);
    return z.total_out;
}

inline std::string byZlib(const std::string& data, int windowBits, int level = 6) {
    std::string out;
    out.resize(packByZlib(data, windowBits, level, out));
    return out;
}

struct Stream {
    explicit Stream(std::string content) : data(std::move(content)), raw(byZlib(data, -15)), zlib(byZlib(data, 15)) {}
    std::string data;
    std::string raw;
    std::string zlib;  // the same as a zlib stream
};

struct Corpus {
    const char* name;
    std::vector<Stream> streams;
};

struct Samples {
    std::string text, binary;

    Samples() {
        for (const auto& entry : std::filesystem::recursive_directory_iterator("/usr/include/c++"))
            if (entry.is_regular_file() && text.size() < kSampleSize) addFile(text, entry.path());
        dl_iterate_phdr(
            [](dl_phdr_info* info, size_t, void* to) {
                if (strstr(info->dlpi_name, "libstdc++")) addFile(*static_cast<std::string*>(to), info->dlpi_name);
                return 0;
            },
            &binary);
    }

    // And one more
    std::vector<Corpus> corpora(const char* name, const std::string& data) const {
        constexpr size_t kMessageSize = 1500;
        std::vector<Stream> messages;
        for (size_t i = 0; i < 1000; ++i) messages.emplace_back(text.substr(i * 2 * kMessageSize, kMessageSize));
        return {{"text", {Stream(text.substr(0, kSampleSize))}},
                {"binary", {Stream(binary.substr(0, kSampleSize))}},
                {name, {Stream(data.substr(0, kSampleSize))}},
                {"messages", messages}};
    }

  private:
    static void addFile(std::string& to, const std::filesystem::path& path) {
        std::ifstream file(path, std::ios::binary);
        to.append(std::istreambuf_iterator<char>(file), {});
    }
};

// "MB/s" is ours, of uncompressed data.
inline void rate(benchmark::State& state, const Corpus& corpus) {
    size_t size = 0;
    for (const Stream& s : corpus.streams) size += s.data.size();
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * size));
}

// Both take one stream and answer whether it came out whole.
template <typename Ours, typename Theirs>
void eachStream(benchmark::State& state, const Corpus& corpus, Ours ours, Theirs theirs) {
    const std::vector<Stream>& all = corpus.streams;
    beside(
        state, [&] { return std::all_of(all.begin(), all.end(), ours); },
        [&] { return std::all_of(all.begin(), all.end(), theirs); });
    rate(state, corpus);
}

template <typename Measure>
void addRow(const std::string& name, Measure measure) {
    benchmark::RegisterBenchmark(name.c_str(), measure)->UseManualTime()->Unit(benchmark::kMillisecond);
}
