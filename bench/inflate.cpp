// Deflate data beside libdeflate, as raw data, as gzip, and as the entry of an archive in memory; random bytes (stored)
// besides what Deflated.h has. Both keep their buffers between calls; libdeflate is told how large the result is.
#include <libdeflate.h>

#include <random>

#include "archive/zip/ClsZip.h"
#include "archive/zip/ClsZipEntry.h"
#include "codec/ClsCompression.h"
#include "codec/deflate/ZelvaneDeflate.h"
#include "codec/gzip/ClsGzip.h"
#include "core/base/ClsRef.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/streams/_zvIoParams.h"
#include "Deflated.h"
#include "objects/ClsBinData.h"

namespace {

// Measures how fast our classes unpack deflate data, with libdeflate doing the same work as the
// peer. main() prepares the corpora and adds rows; each row's function sets up its objects once
// and passes eachStream() one callable for our side and one for the peer. This class is the peer:
// it owns one decoder and one output buffer, reused from stream to stream, and can add a checksum
// or merely copy, to match what the container format asks of our side. Copying it would free the
// decoder twice, so it is passed by reference.
class Theirs {
  public:
    ~Theirs() { libdeflate_free_decompressor(m_decoder); }
    bool operator()(const Stream& s) {
        // libdeflate does not grow its output, so the buffer gets the exact size of the result
        // first. A string keeps its memory when it shrinks, so later streams rarely allocate.
        m_out.resize(s.data.size());
        return libdeflate_deflate_decompress(m_decoder, s.raw.data(), s.raw.size(), &m_out[0], m_out.size(), nullptr) ==
               LIBDEFLATE_SUCCESS;
    }
    // Gzip and zip carry a CRC-32 of the content, so the peer computes one as well. Comparing it
    // with a constant puts the value to use, which keeps the call from being dropped.
    bool withChecksum(const Stream& s) { return (*this)(s) && libdeflate_crc32(0, m_out.data(), m_out.size()) != 1; }
    // A stored entry needs no decoding: what is left is a copy and the checksum.
    bool stored(const Stream& s) {
        m_out.assign(s.data);
        return libdeflate_crc32(0, m_out.data(), m_out.size()) != 1;
    }

  private:
    libdeflate_decompressor* const m_decoder = libdeflate_alloc_decompressor();
    std::string m_out;
};

void engine(benchmark::State& state, const Corpus& corpus) {
    LogNull log;
    _zvIoParams params;
    DataBuffer in, out;
    Theirs theirs;
    eachStream(
        state, corpus,
        [&](const Stream& s) {
            in.borrowData(s.raw.data(), static_cast<unsigned int>(s.raw.size()));
            // Emptied each time, so that the size check counts this stream alone, while the object
            // stays the same between calls.
            out.clear();
            return ZelvaneDeflate::inflateDb(false, in, out, false, params, log) && out.getSize() == s.data.size();
        },
        std::ref(theirs));
}

// The class makes a new result each time.
void compression(benchmark::State& state, const Corpus& corpus) {
    const ClsRef<ClsCompression> object(ClsCompression::createNewCls());
    object->put_Algorithm(XString("deflate"));
    DataBuffer in, out;
    Theirs theirs;
    eachStream(
        state, corpus,
        [&](const Stream& s) {
            in.borrowData(s.raw.data(), static_cast<unsigned int>(s.raw.size()));
            return object->DecompressBytes(in, out, nullptr) && out.getSize() == s.data.size();
        },
        std::ref(theirs));
}

void gunzip(benchmark::State& state, const Corpus& corpus) {
    const ClsRef<ClsGzip> object(ClsGzip::createNewCls());
    std::vector<std::string> packed;
    // Packed before the timing starts, in the order of the corpus, so a stream and its gzip form
    // share an index.
    for (const Stream& s : corpus.streams) packed.push_back(byZlib(s.data, 31));
    DataBuffer in, out;
    Theirs theirs;
    eachStream(
        state, corpus,
        [&](const Stream& s) {
            // The distance from the first stream is the index: the third stream gives 2. This
            // holds only while eachStream() passes references to the corpus's own elements and not
            // copies.
            const std::string& data = packed[static_cast<size_t>(&s - &corpus.streams[0])];
            in.borrowData(data.data(), static_cast<unsigned int>(data.size()));
            out.clear();
            return object->UncompressMemory(in, out, nullptr) && out.getSize() == s.data.size();
        },
        [&](const Stream& s) { return theirs.withChecksum(s); });
}

void zipEntry(benchmark::State& state, const Corpus& corpus, bool isStored) {
    const ClsRef<ClsZip> zip(ClsZip::createNewCls());
    zip->NewZip(XString("bench.zip"));
    for (const Stream& s : corpus.streams) {
        DataBuffer data;
        data.append(s.data.data(), static_cast<unsigned int>(s.data.size()));
        // The index serves as the name, so that no two entries share one.
        const XString name(std::to_string(&s - &corpus.streams[0]).c_str());
        const ClsRef<ClsZipEntry> entry(zip->AppendData(name, data));
        // Method 0 means "stored" in the zip format.
        if (isStored) entry->put_CompressionMethod(0);
    }
    DataBuffer archive;
    // The archive is written and opened again, so that the entries are read from archive data and
    // not from what was just appended.
    if (!zip->WriteToMemory(archive, nullptr) || !zip->OpenFromMemory(archive)) state.SkipWithError("no archive");
    // Looked up in advance, which keeps the search for an entry out of the timing. Entry i belongs
    // to stream i, because they were appended in that order.
    std::vector<ClsRef<ClsZipEntry>> entries;
    for (size_t i = 0; i < corpus.streams.size(); ++i) entries.emplace_back(zip->GetEntryByIndex(static_cast<int>(i)));
    const ClsRef<ClsBinData> out(ClsBinData::createNewCls());
    Theirs theirs;
    eachStream(
        state, corpus,
        [&](const Stream& s) {
            // The output object is shared by all the entries, so the previous result has to go
            // first.
            out->Clear();
            return entries[static_cast<size_t>(&s - &corpus.streams[0])]->UnzipToBd(*out, nullptr);
        },
        [&](const Stream& s) { return isStored ? theirs.stored(s) : theirs.withChecksum(s); });
}

}  // namespace

int main(int argc, char** argv) {
    std::string random;
    // The fixed seed gives the same bytes in every run.
    std::mt19937 generator(1);
    while (random.size() < kSampleSize) random += static_cast<char>(generator());
    // The rows keep references to these elements, so the vector must not change after this. Being
    // static, it can also be used by the last lambda, which captures nothing.
    static const std::vector<Corpus> corpora = Samples().corpora("stored", random);
    for (const Corpus& c : corpora) {
        const std::string name = c.name;
        addRow("inflate " + name, [&c](benchmark::State& s) { engine(s, c); });
        addRow("compression object, " + name, [&c](benchmark::State& s) { compression(s, c); });
        addRow("gunzip " + name, [&c](benchmark::State& s) { gunzip(s, c); });
        addRow("zip entry, " + name, [&c](benchmark::State& s) { zipEntry(s, c, false); });
    }
    addRow("zip entry, stored by method", [](benchmark::State& s) { zipEntry(s, corpora[2], true); });
    // The rows have to be added before this point, since the library runs what is registered by
    // then.
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
