// Archive methods beside the programs that share them, on C++ headers (text) and shared libraries (binary). "MB/s" is
// ours, of uncompressed data; "size" is the ratio of what ours and theirs compress to.
#include <link.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>

#include "Beside.h"
#include "codec/lzw/ZelvaneLzw.h"
#include "codec/ppmd/PpmdDriver.h"
#include "codec/ppmd/PpmdI1Platform.h"
#include "codec/ZelvaneBzip2.h"
#include "codec/zip/Lzma.h"
#include "core/log/LogNull.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "core/streams/OutputDataBuffer.h"

namespace {

// Both samples are brought to exactly this many bytes, and the LZMA calls get it as the size of
// the data.
constexpr size_t kSize = 10000000;
LogNull noLog;
_zvIoParams noParams;

using Codec = std::function<bool(_zvDataSource& source, _zvOutput& output)>;

// One archive method from both sides: ours as functions from a source to an output, theirs as
// shell commands. The commands find their files through the environment variables that main()
// sets.
struct Method {
    std::string name;
    Codec encode, decode;
    std::string theirEncode, theirDecode;  // from $in to $packed, and from there to nowhere
};

// Order and memory go into our calls and into the 7z switches alike, so both sides use the same
// model. The lambdas capture them by value because they outlive this call.
Method ppmd(int order, int megabytes) {
    const std::string model = "o=" + std::to_string(order) + ":mem=" + std::to_string(megabytes) + "m";
    return {"PPMd " + model,
            [=](_zvDataSource& source, _zvOutput& output) {
                return PpmdI1Platform::EncodeSourceToOutput(0, order, megabytes, source, output, noParams, noLog);
            },
            [=](_zvDataSource& source, _zvOutput& output) {
                return PpmdI1Platform::DecodeSourceToOutput(0, order, megabytes, source, output, noParams, noLog);
            },
            "rm -f $packed && 7z a -tzip -mmt=off -mm=PPMd:" + model + " $packed $in >/dev/null",
            "7z t -tzip -mmt=off $packed >/dev/null"};
}

const Method kMethods[] = {
    ppmd(4, 10),
    ppmd(8, 16),
    ppmd(16, 192),
    {"LZMA",
     [](_zvDataSource& source, _zvOutput& output) { return _zvLzmaEncode(source, output, kSize, noParams, noLog); },
     [](_zvDataSource& source, _zvOutput& output) { return LzmaDecodeSrcOut(output, source, kSize, noParams, noLog); },
     "xz -c --format=lzma --lzma1=dict=16MiB,mode=normal,nice=32,mf=bt4,depth=32 $in > $packed",
     "xz -dc --format=lzma < $packed >/dev/null"},
    {"bzip2",
     [](_zvDataSource& source, _zvOutput& output) {
         return ZelvaneBzip2::CompressStream(source, output, noLog, nullptr);
     },
     [](_zvDataSource& source, _zvOutput& output) {
         return ZelvaneBzip2::DecompressStream(source, output, noLog, nullptr);
     },
     "bzip2 -3 -c $in > $packed", "bzip2 -dc < $packed >/dev/null"},
    {"LZW",
     [](_zvDataSource& source, _zvOutput& output) {
         return ZelvaneLzw::compressLzwSource64(source, output, true, noParams, noLog);
     },
     [](_zvDataSource& source, _zvOutput& output) {
         return ZelvaneLzw::decompressLzwSource64(source, output, true, noParams, noLog);
     },
     "compress -c $in > $packed", "compress -dc < $packed >/dev/null"},
};

bool run(const Codec& codec, const void* data, size_t n, DataBuffer& out) {
    _zvMemoryDataSource source;
    source.initializeMemSource(static_cast<const char*>(data), static_cast<unsigned int>(n));
    // Emptied first, so that repeated runs don't pile up and the size afterwards is that of one
    // run.
    out.clear();
    OutputDataBuffer output(&out);
    return codec(source, output);
}

// True if the command exits with status 0. The shell inherits the environment, and with it $in and
// $packed.
bool peer(const std::string& command) { return system(command.c_str()) == 0; }

// The temporary stream is closed at the end of the statement, so the file is complete before a
// program reads it.
void writeInput(const std::string& data) { std::ofstream(getenv("in"), std::ios::binary) << data; }

// How long the program takes for nothing.
double startOf(const Method& method, bool decoding) {
    writeInput("");
    std::vector<double> all;
    for (int i = 0; i < 5; ++i) {
        // A decoder needs a packed file, so the empty input is packed first, outside the timed
        // span.
        if (decoding) peer(method.theirEncode);
        const auto start = std::chrono::steady_clock::now();
        peer(decoding ? method.theirDecode : method.theirEncode);
        all.push_back(seconds(std::chrono::steady_clock::now() - start));
    }
    return median(all);
}

void measure(benchmark::State& state, const Method& method, const std::string& data, bool decoding) {
    // This leaves an empty input file behind, so it has to come before the real data is written.
    const double theirStart = startOf(method, decoding);
    writeInput(data);
    DataBuffer packed, plain;
    auto encode = [&] { return run(method.encode, data.data(), data.size(), packed); };
    auto decode = [&] { return run(method.decode, packed.getData2(), packed.getSize(), plain); };
    auto theirEncode = [&] { return peer(method.theirEncode); };
    auto theirDecode = [&] { return peer(method.theirDecode); };
    // Both sides encode once even when decoding is measured: the decoders need their packed data,
    // and the size ratio below needs both results.
    if (!encode() || !theirEncode()) {
        state.SkipWithError("encoding failed");
    } else if (decoding) {
        beside(state, decode, theirDecode, theirStart);
    } else {
        beside(state, encode, theirEncode, theirStart);
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * data.size()));
    // Below 1 ours is smaller: 2.0 MB beside 2.5 MB gives 0.8. Their side is the whole file, with
    // the headers of its container.
    state.counters["size"] = packed.getSize() / static_cast<double>(std::filesystem::file_size(getenv("packed")));
}

void addFile(std::string& to, const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    to.append(std::istreambuf_iterator<char>(file), {});
}

std::string text() {
    std::string all;
    // Once enough is collected, the remaining files are passed over unread. The last one is taken
    // whole, so the text can be longer than needed until main() cuts it.
    for (const auto& entry : std::filesystem::recursive_directory_iterator("/usr/include/c++"))
        if (entry.is_regular_file() && all.size() < kSize) addFile(all, entry.path());
    return all;
}

std::string binary() {
    std::string all;
    // Goes through the objects loaded into this process and reads the files of those with "/lib"
    // in their path. The callback gets the string as a plain pointer, since a lambda with captures
    // doesn't convert to a function pointer. Returning 0 continues the walk.
    dl_iterate_phdr(
        [](dl_phdr_info* info, size_t, void* to) {
            if (strstr(info->dlpi_name, "/lib")) addFile(*static_cast<std::string*>(to), info->dlpi_name);
            return 0;
        },
        &all);
    return all;
}

}  // namespace

int main(int argc, char** argv) {
    // mkdtemp writes the final name over the six X's, so this has to be a writable array.
    char folder[] = "/tmp/packersXXXXXX";
    if (!mkdtemp(folder)) return 1;
    const std::string in = std::string(folder) + "/in", packed = std::string(folder) + "/packed.zip";
    setenv("in", in.c_str(), 1);
    setenv("packed", packed.c_str(), 1);

    static std::string data[] = {text(), binary()};
    for (std::string& d : data) {
        // Appends copies of the original until the size is reached, then cuts: 4 MB grows to 8 and
        // 12 and ends at 10. The copy is needed because the string itself grows.
        for (const std::string once = d; d.size() < kSize;) d += once;
        d.resize(kSize);
        const std::string kind = &d == data ? " text" : " binary";
        for (const Method& method : kMethods) {
            for (const bool decoding : {false, true}) {
                const std::string name = method.name + (decoding ? " decode" : " encode") + kind;
                // The benchmarks run after these loops have ended, so the flag is captured by
                // value. The method and the data are captured by reference, and both are static
                // objects that still exist then.
                auto body = [&, decoding](benchmark::State& state) { measure(state, method, d, decoding); };
                benchmark::RegisterBenchmark(name.c_str(), body)
                    ->UseManualTime()
                    ->Unit(benchmark::kMillisecond)
                    ->Iterations(5);
            }
        }
    }
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
    std::filesystem::remove_all(folder);
}
