// Deflate data beside zlib, on C++ headers (text), a shared library (binary), and both of them
// compressed (packed). "MB/s" is ours, of uncompressed data.
#include <benchmark/benchmark.h>
#include <link.h>
#include <zlib.h>

#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "Beside.h"
#include "codec/ZelvaneDeflate.h"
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

struct Corpus {
    const char* name;
    std::string data;
    std::string raw;   // deflated by zlib at level 6
    std::string zlib;  // the same as a zlib stream
};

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

std::vector<Corpus> makeCorpora() {
    std::vector<Corpus> all(3);
    all[0].name = "text";
    all[1].name = "binary";
    all[2].name = "packed";
    for (const auto& entry : std::filesystem::recursive_directory_iterator("/usr/include/c++"))
        if (entry.is_regular_file() && all[0].data.size() < kSize) addFile(all[0].data, entry.path());
    dl_iterate_phdr(
        [](dl_phdr_info* info, size_t, void* to) {
            if (strstr(info->dlpi_name, "libstdc++")) addFile(*static_cast<std::string*>(to), info->dlpi_name);
            return 0;
        },
        &all[1].data);
    for (int level : {1, 6, 9})
        for (int i : {0, 1}) all[2].data += byZlib(all[i].data, 31, level);
    for (Corpus& c : all) {
        if (c.data.size() > kSize) c.data.resize(kSize);
        c.raw = byZlib(c.data, -15);
        c.zlib = byZlib(c.data, 15);
    }
    return all;
}

void rate(benchmark::State& state, const Corpus& corpus) {
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * corpus.data.size()));
}

void inflateIt(benchmark::State& state, const Corpus& corpus, bool zlib) {
    const std::string& packed = zlib ? corpus.zlib : corpus.raw;
    DataBuffer in, out;
    in.borrowData(packed.data(), static_cast<unsigned int>(packed.size()));
    std::string theirs(corpus.data.size(), 0);
    beside(
        state,
        [&] {
            out.clear();
            return ZelvaneDeflate::inflateDb(zlib, in, out, false, noParams, noLog) && out.getSize() == theirs.size();
        },
        [&] { return unpackByZlib(packed, zlib ? 15 : -15, theirs); });
    rate(state, corpus);
}

// With the same result: no larger than zlib's.
void deflateIt(benchmark::State& state, const Corpus& corpus, int level) {
    DataBuffer in, out;
    in.borrowData(corpus.data.data(), static_cast<unsigned int>(corpus.data.size()));
    std::string theirs;
    beside(
        state,
        [&] {
            out.clear();
            return ZelvaneDeflate::deflateDb(false, in, out, level, nullptr, noLog);
        },
        [&] { return packByZlib(corpus.data, -15, level, theirs) >= out.getSize(); });
    rate(state, corpus);
}

void checksum(benchmark::State& state, const Corpus& corpus) {
    const auto* data = reinterpret_cast<const Bytef*>(corpus.data.data());
    const auto n = static_cast<unsigned int>(corpus.data.size());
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
    // One message at a time, as in a protocol.
    static const Corpus message{"", corpora[0].data.substr(100000, 1500),
                                byZlib(corpora[0].data.substr(100000, 1500), -15), ""};
    add("inflate message", [](benchmark::State& s) { inflateIt(s, message, false); });
    add("deflate message", [](benchmark::State& s) { deflateIt(s, message, 6); });
    add("CRC-32", [](benchmark::State& s) { checksum(s, corpora[1]); });
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
