// Deflate data beside libdeflate: C++ headers (text), a shared library (binary), short pieces of the text (messages)
// and random bytes (stored), as raw data and as the entry of an archive in memory. Both keep their buffers between
// calls; libdeflate is told how large the result is. "MB/s" is ours, of uncompressed data.
#include <libdeflate.h>
#include <link.h>

#include <filesystem>
#include <fstream>
#include <random>
#include <string>
#include <vector>

#include "archive/zip/ClsZip.h"
#include "archive/zip/ClsZipEntry.h"
#include "Beside.h"
#include "codec/ClsCompression.h"
#include "codec/deflate/ZelvaneDeflate.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/streams/_zvIoParams.h"
#include "objects/ClsBinData.h"

namespace {

constexpr size_t kSize = 5000000;
LogNull noLog;
_zvIoParams noParams;

struct Stream {
    std::string data;
    DataBuffer raw;
};

struct Corpus {
    const char* name;
    std::vector<Stream> streams;
};

Corpus pack(const char* name, const std::string& data, size_t piece, size_t pieces) {
    Corpus corpus{name, std::vector<Stream>(pieces)};
    for (size_t i = 0; i < pieces; ++i) {
        Stream& s = corpus.streams[i];
        s.data = data.substr(i * piece, piece);
        DataBuffer in;
        in.borrowData(s.data.data(), static_cast<unsigned int>(s.data.size()));
        ZelvaneDeflate::deflateDb(false, in, s.raw, 6, nullptr, noLog);
    }
    return corpus;
}

void addFile(std::string& to, const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    to.append(std::istreambuf_iterator<char>(file), {});
}

std::vector<Corpus> makeCorpora() {
    std::string text, binary, random;
    for (const auto& entry : std::filesystem::recursive_directory_iterator("/usr/include/c++"))
        if (entry.is_regular_file() && text.size() < kSize) addFile(text, entry.path());
    dl_iterate_phdr(
        [](dl_phdr_info* info, size_t, void* to) {
            if (strstr(info->dlpi_name, "libstdc++")) addFile(*static_cast<std::string*>(to), info->dlpi_name);
            return 0;
        },
        &binary);
    std::mt19937 generator(1);
    while (random.size() < kSize) random += static_cast<char>(generator());
    std::vector<Corpus> all;
    all.push_back(pack("text", text, kSize, 1));
    all.push_back(pack("binary", binary, kSize, 1));
    all.push_back(pack("messages", text, 1500, 1000));
    all.push_back(pack("stored", random, kSize, 1));
    return all;
}

// What libdeflate needs for the same.
class Theirs {
  public:
    ~Theirs() { libdeflate_free_decompressor(m_decoder); }
    bool inflate(const Stream& s, bool checksum) {
        m_out.resize(s.data.size());
        return libdeflate_deflate_decompress(m_decoder, s.raw.getData2(), s.raw.getSize(), &m_out[0], m_out.size(),
                                             nullptr) == LIBDEFLATE_SUCCESS &&
               (!checksum || libdeflate_crc32(0, m_out.data(), m_out.size()) != 1);
    }

  private:
    libdeflate_decompressor* const m_decoder = libdeflate_alloc_decompressor();
    std::string m_out;
};

void rate(benchmark::State& state, const Corpus& corpus) {
    size_t size = 0;
    for (const Stream& s : corpus.streams) size += s.data.size();
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * size));
}

void engine(benchmark::State& state, const Corpus& corpus) {
    DataBuffer out;
    Theirs theirs;
    beside(
        state,
        [&] {
            for (const Stream& s : corpus.streams) {
                out.clear();
                if (!ZelvaneDeflate::inflateDb(false, s.raw, out, false, noParams, noLog) ||
                    out.getSize() != s.data.size())
                    return false;
            }
            return true;
        },
        [&] {
            for (const Stream& s : corpus.streams)
                if (!theirs.inflate(s, false)) return false;
            return true;
        });
    rate(state, corpus);
}

// The class makes a new result each time.
void compression(benchmark::State& state, const Corpus& corpus) {
    ClsCompression* const object = ClsCompression::createNewCls();
    object->put_Algorithm(XString("deflate"));
    DataBuffer out;
    Theirs theirs;
    beside(
        state,
        [&] {
            for (const Stream& s : corpus.streams)
                if (!object->DecompressBytes(s.raw, out, nullptr) || out.getSize() != s.data.size()) return false;
            return true;
        },
        [&] {
            for (const Stream& s : corpus.streams)
                if (!theirs.inflate(s, false)) return false;
            return true;
        });
    rate(state, corpus);
    object->deleteSelf();
}

void zipEntry(benchmark::State& state, const Corpus& corpus, int level) {
    ClsZip* const zip = ClsZip::createNewCls();
    zip->NewZip(XString("bench.zip"));
    for (size_t i = 0; i < corpus.streams.size(); ++i) {
        DataBuffer data;
        data.append(corpus.streams[i].data.data(), static_cast<unsigned int>(corpus.streams[i].data.size()));
        ClsZipEntry* const entry = zip->AppendData(XString(std::to_string(i).c_str()), data);
        if (level == 0) entry->put_CompressionMethod(0);
        entry->deleteSelf();
    }
    DataBuffer archive;
    if (!zip->WriteToMemory(archive, nullptr) || !zip->OpenFromMemory(archive)) state.SkipWithError("no archive");
    std::vector<ClsZipEntry*> entries;
    for (size_t i = 0; i < corpus.streams.size(); ++i) entries.push_back(zip->GetEntryByIndex(static_cast<int>(i)));
    ClsBinData* const out = ClsBinData::createNewCls();
    Theirs theirs;
    std::string copy;
    beside(
        state,
        [&] {
            for (ClsZipEntry* entry : entries) {
                out->Clear();
                if (!entry->UnzipToBd(*out, nullptr)) return false;
            }
            return true;
        },
        [&] {
            for (const Stream& s : corpus.streams) {
                if (level != 0) {
                    if (!theirs.inflate(s, true)) return false;
                } else {
                    copy.assign(s.data);
                    if (libdeflate_crc32(0, copy.data(), copy.size()) == 1) return false;
                }
            }
            return true;
        });
    rate(state, corpus);
    for (ClsZipEntry* entry : entries) entry->deleteSelf();
    out->deleteSelf();
    zip->deleteSelf();
}

}  // namespace

int main(int argc, char** argv) {
    static const std::vector<Corpus> corpora = makeCorpora();
    auto add = [](const std::string& name, auto measure) {
        benchmark::RegisterBenchmark(name.c_str(), measure)->UseManualTime()->Unit(benchmark::kMillisecond);
    };
    for (const Corpus& c : corpora) {
        const std::string name = c.name;
        add("inflate " + name, [&c](benchmark::State& s) { engine(s, c); });
        add("compression object, " + name, [&c](benchmark::State& s) { compression(s, c); });
        add("zip entry, " + name, [&c](benchmark::State& s) { zipEntry(s, c, 6); });
    }
    add("zip entry, stored by method", [](benchmark::State& s) { zipEntry(s, corpora[3], 0); });
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
