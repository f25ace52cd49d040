// Deflate data beside zlib, on C++ headers (text), a shared library (binary), both of them compressed (packed), and
// short pieces of the text, each a stream of its own (messages). "MB/s" is ours, of uncompressed data.
#include <benchmark/benchmark.h>
#include <link.h>
#include <zlib.h>

#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "Beside.h"
#include "codec/deflate/ZelvaneDeflate.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/ZipCRC.h"

namespace {

constexpr size_t kSize = 5000000;
LogNull noLog;
_zvIoParams noParams;

void addFile(std::string& to, const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    to.append(std::istreambuf_iterator<char>(file), {});
}

// Fills `out` from its start and answers how much of it was needed.
size_t packByZlib(const std::string& data, int windowBits, int level, std::string& out) {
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

std::string byZlib(const std::string& data, int windowBits, int level = 6) {
    std::string out;
    out.resize(packByZlib(data, windowBits, level, out));
    return out;
}

bool unpackByZlib(const std::string& packed, int windowBits, std::string& out) {
    z_stream z{};
    inflateInit2(&z, windowBits);
    z.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(packed.data()));
    z.avail_in = static_cast<uInt>(packed.size());
    z.next_out = reinterpret_cast<Bytef*>(&out[0]);
    z.avail_out = static_cast<uInt>(out.size());
    const bool ok = inflate(&z, Z_FINISH) == Z_STREAM_END;
    inflateEnd(&z);
    return ok;
}

struct Stream {
    explicit Stream(std::string content) : data(std::move(content)), raw(byZlib(data, -15)), zlib(byZlib(data, 15)) {}
    std::string data;
    std::string raw;   // deflated by zlib at level 6
    std::string zlib;  // the same as a zlib stream
};

struct Corpus {
    const char* name;
    std::vector<Stream> streams;
};

std::vector<Corpus> makeCorpora() {
    std::string text, binary, packed;
    for (const auto& entry : std::filesystem::recursive_directory_iterator("/usr/include/c++"))
        if (entry.is_regular_file() && text.size() < kSize) addFile(text, entry.path());
    dl_iterate_phdr(
        [](dl_phdr_info* info, size_t, void* to) {
            if (strstr(info->dlpi_name, "libstdc++")) addFile(*static_cast<std::string*>(to), info->dlpi_name);
            return 0;
        },
        &binary);
    for (int level : {1, 6, 9})
        for (const std::string* data : {&text, &binary}) packed += byZlib(*data, 31, level);

    constexpr size_t kMessageSize = 1500;
    std::vector<Stream> messages;
    for (size_t i = 0; i < 1000; ++i) messages.emplace_back(text.substr(i * 2 * kMessageSize, kMessageSize));
    return {{"text", {Stream(text.substr(0, kSize))}},
            {"binary", {Stream(binary.substr(0, kSize))}},
            {"packed", {Stream(packed.substr(0, kSize))}},
            {"messages", messages}};
}

void rate(benchmark::State& state, const Corpus& corpus) {
    size_t size = 0;
    for (const Stream& s : corpus.streams) size += s.data.size();
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * size));
}

void inflateIt(benchmark::State& state, const Corpus& corpus, bool zlib) {
    DataBuffer in, out;
    std::string theirs;
    beside(
        state,
        [&] {
            for (const Stream& s : corpus.streams) {
                const std::string& packed = zlib ? s.zlib : s.raw;
                in.borrowData(packed.data(), static_cast<unsigned int>(packed.size()));
                out.clear();
                if (!ZelvaneDeflate::inflateDb(zlib, in, out, false, noParams, noLog)) return false;
                if (out.getSize() != s.data.size()) return false;
            }
            return true;
        },
        [&] {
            for (const Stream& s : corpus.streams) {
                theirs.resize(s.data.size());
                if (!unpackByZlib(zlib ? s.zlib : s.raw, zlib ? 15 : -15, theirs)) return false;
            }
            return true;
        });
    rate(state, corpus);
}

// With the same result: no larger than zlib's.
void deflateIt(benchmark::State& state, const Corpus& corpus, int level) {
    DataBuffer in, out;
    std::string theirs;
    size_t size = 0;
    beside(
        state,
        [&] {
            size = 0;
            for (const Stream& s : corpus.streams) {
                in.borrowData(s.data.data(), static_cast<unsigned int>(s.data.size()));
                out.clear();
                if (!ZelvaneDeflate::deflateDb(false, in, out, level, nullptr, noLog)) return false;
                size += out.getSize();
            }
            return true;
        },
        [&] {
            size_t theirSize = 0;
            for (const Stream& s : corpus.streams) theirSize += packByZlib(s.data, -15, level, theirs);
            return size <= theirSize;
        });
    rate(state, corpus);
}

void checksum(benchmark::State& state, const Corpus& corpus) {
    const std::string& bytes = corpus.streams[0].data;
    const auto* data = reinterpret_cast<const Bytef*>(bytes.data());
    const auto n = static_cast<unsigned int>(bytes.size());
    beside(
        state, [&] { return ZipCRC::getCRC(data, n) != 0; }, [&] { return crc32_z(0, data, n) != 0; });
    rate(state, corpus);
}

}  // namespace

int main(int argc, char** argv) {
    static const std::vector<Corpus> corpora = makeCorpora();
    auto add = [](const std::string& name, auto measure) {
        benchmark::RegisterBenchmark(name.c_str(), measure)->UseManualTime()->Unit(benchmark::kMillisecond);
    };
    for (const Corpus& c : corpora) {
        const std::string name = c.name;
        add("inflate " + name, [&c](benchmark::State& s) { inflateIt(s, c, false); });
        add("inflate zlib " + name, [&c](benchmark::State& s) { inflateIt(s, c, true); });
        for (int level : {1, 6, 9})
            add("deflate " + name + " at " + std::to_string(level),
                [&c, level](benchmark::State& s) { deflateIt(s, c, level); });
    }
    add("CRC-32", [](benchmark::State& s) { checksum(s, corpora[1]); });
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
