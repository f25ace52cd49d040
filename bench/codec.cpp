// Deflate data beside zlib, on what Deflated.h has and on data that are compressed already (packed).
#include "codec/deflate/ZelvaneDeflate.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/ZipCRC.h"
#include "Deflated.h"

namespace {

// Inflating, deflating and CRC-32 are timed against zlib over several corpora, one of them made of
// data that are already compressed. main builds the corpora and adds a row for each operation,
// format and level. Inflating goes stream by stream through eachStream, while deflateIt and
// checksum give beside one function per side. A side reports failure by returning false, which
// also covers a wrong size after inflating.
LogNull noLog;
_zvIoParams noParams;

bool unpackByZlib(const std::string& packed, int windowBits, std::string& out) {
    z_stream z{};
    // 15 makes zlib expect its own header and checksum around the data, -15 bare deflate data.
    inflateInit2(&z, windowBits);
    z.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(packed.data()));
    z.avail_in = static_cast<uInt>(packed.size());
    z.next_out = reinterpret_cast<Bytef*>(&out[0]);
    // The caller must have sized out to the unpacked length. Z_FINISH asks for everything in one
    // call, and a buffer that is too short ends without Z_STREAM_END and so returns false.
    z.avail_out = static_cast<uInt>(out.size());
    const bool ok = inflate(&z, Z_FINISH) == Z_STREAM_END;
    inflateEnd(&z);
    return ok;
}

void inflateIt(benchmark::State& state, const Corpus& corpus, bool zlib) {
    DataBuffer in, out;
    std::string theirs;
    eachStream(
        state, corpus,
        [&](const Stream& s) {
            const std::string& packed = zlib ? s.zlib : s.raw;
            in.borrowData(packed.data(), static_cast<unsigned int>(packed.size()));
            // Emptied first, so that the size compared below is that of this stream alone.
            out.clear();
            return ZelvaneDeflate::inflateDb(zlib, in, out, false, noParams, noLog) && out.getSize() == s.data.size();
        },
        [&](const Stream& s) {
            // unpackByZlib takes the string's size as the room it has, so it is set to the exact
            // length.
            theirs.resize(s.data.size());
            return unpackByZlib(zlib ? s.zlib : s.raw, zlib ? 15 : -15, theirs);
        });
}

// With the same result: no larger than zlib's.
void deflateIt(benchmark::State& state, const Corpus& corpus, int level) {
    DataBuffer in, out;
    std::string theirs;
    size_t size = 0;
    beside(
        state,
        [&] {
            // Carries our total to the other function, so ours has to run first in a turn. The
            // totals of the whole corpus are compared: one stream may come out larger than zlib's
            // if others make up for it.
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
    // Comparing with 0 puts each checksum to use; a checksum of 0 would count as a failure.
    beside(
        state, [&] { return ZipCRC::getCRC(data, n) != 0; }, [&] { return crc32_z(0, data, n) != 0; });
    rate(state, corpus);
}

}  // namespace

int main(int argc, char** argv) {
    const Samples samples;
    // Six compressed pieces end up back to back: text and binary at each of three levels.
    std::string packed;
    for (int level : {1, 6, 9})
        for (const std::string* data : {&samples.text, &samples.binary}) packed += byZlib(*data, 31, level);
    // Static, because the CRC-32 lambda uses it without a capture. The other rows keep references
    // to its elements, so it must stay unchanged until the benchmarks have run.
    static const std::vector<Corpus> corpora = samples.corpora("packed", packed);
    for (const Corpus& c : corpora) {
        const std::string name = c.name;
        addRow("inflate " + name, [&c](benchmark::State& s) { inflateIt(s, c, false); });
        addRow("inflate zlib " + name, [&c](benchmark::State& s) { inflateIt(s, c, true); });
        // The level is captured by value, since the loop variable is gone when the row runs.
        for (int level : {1, 6, 9})
            addRow("deflate " + name + " at " + std::to_string(level),
                   [&c, level](benchmark::State& s) { deflateIt(s, c, level); });
    }
    addRow("CRC-32", [](benchmark::State& s) { checksum(s, corpora[1]); });
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
