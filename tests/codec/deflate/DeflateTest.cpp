/*
 * Checks a deflate codec for raw, zlib and Deflate64 streams against the zlib library, the 7z
 * command and short streams written in hex. The fixture has our side in compress and expand and
 * zlib's in byZlib and zlibReads, so a test can write with one and read with the other. Each
 * expand sends the same bytes through three decoding paths, which must agree on result and output,
 * even for damaged data. Later tests feed codec objects piece by piece, where the calls go begin,
 * more, end.
 */
#include <zlib.h>

#include <algorithm>

#include "codec/CodecTest.h"
#include "codec/deflate/InflateState.h"
#include "codec/deflate/ZelvaneDeflate.h"
#include "core/log/_zvLogger.h"
#include "core/platform/CpuFeatures.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "core/streams/OutputDataBuffer.h"
#include "support/Command.h"
#include "support/Hex.h"
#include "support/Mutations.h"

namespace {

enum Format { kRaw, kZlib, kDeflate64 };

// A source that brings little at a time, and now and then nothing.
class SlowSource : public _zvMemoryDataSource {
  public:
    explicit SlowSource(const std::string& data) {
        initializeMemSource(data.data(), static_cast<unsigned int>(data.size()));
    }
    // Whenever the counter divides by 3, the read succeeds with no bytes and no end of data, so a
    // decoder mustn't take an empty read for the end. Other reads are capped at 1 to 997 bytes.
    // The counter has already gone up when the cap is worked out: the second call tests 1 % 3,
    // then allows 1 + 2 % 997 = 3 bytes.
    bool _readSource(char* buf, unsigned int max, unsigned int& got, bool& eof, _zvIoParams& p, unsigned int waitMs,
                     LogBase& l) override {
        got = 0;
        eof = false;
        return m_reads++ % 3 == 0 ||
               _zvMemoryDataSource::_readSource(buf, std::min(max, 1 + m_reads % 997), got, eof, p, waitMs, l);
    }
    // Refuses direct access to the memory, which would let a decoder get round the small and empty
    // reads above.
    const char* _takeInPlace(unsigned int, unsigned int& got) override {
        got = 0;
        return nullptr;
    }

  private:
    unsigned int m_reads = 0;
};

// Keeps nothing where a decoder could look back.
struct PlainOutput : _zvOutput {
    // The string is out of the decoder's reach, so it must keep its own copy of recent output for
    // matches that point back.
    bool _writeBytes(const char* data, unsigned int n, _zvIoParams&, LogBase&) override {
        text.append(data, n);
        return true;
    }
    std::string text;
};

// In the two zlib helpers windowBits picks the format: -15 is a raw stream with a 32 KB window, 15
// the same with zlib's header and checksum. It has to fit the Format given to expand.
class Deflate : public CodecTest {
  protected:
    std::string compress(const std::string& data, bool zlib = false, int level = 6) {
        DataBuffer in, out;
        fill(in, data);
        EXPECT_TRUE(ZelvaneDeflate::deflateDb(zlib, in, out, level, nullptr, log));
        return textOf(out);
    }

    // Whole, and from sources to outputs that are in memory or not, which must all agree. Behind the stream follow
    // `left` bytes.
    bool expand(const std::string& data, std::string& result, Format format = kRaw, int* left = nullptr) {
        const bool zlib = format == kZlib, deflate64 = format == kDeflate64;
        DataBuffer out;
        unsigned int bytesLeft = 0;
        // This run is the yardstick for the two below. Its output is kept on failure too, since
        // callers compare what came out before the error.
        const bool ok = ZelvaneDeflate::inflateMemory(zlib, data.data(), static_cast<unsigned int>(data.size()),
                                                      bytesLeft, out, deflate64, params, log);
        result = textOf(out);
        if (left) *left = static_cast<int>(bytesLeft);

        SlowSource source(data);
        DataBuffer fromSource;
        OutputDataBuffer output(&fromSource);
        EXPECT_EQ(ZelvaneDeflate::inflateFromSource(zlib, source, output, deflate64, params, 0, log), ok);
        EXPECT_TRUE(textOf(fromSource) == result) << fromSource.getSize() << " not " << result.size();
        _zvMemoryDataSource inMemory;
        inMemory.initializeMemSource(data.data(), static_cast<unsigned int>(data.size()));
        PlainOutput plain;
        EXPECT_EQ(ZelvaneDeflate::inflateFromSource(zlib, inMemory, plain, deflate64, params, 0, log), ok);
        EXPECT_TRUE(plain.text == result) << plain.text.size() << " not " << result.size();
        // Each source must be left right behind the stream, even if the decoder read ahead. With a
        // 10-byte stream and 4 bytes behind it, 14 - 10 must equal bytesLeft.
        if (ok && bytesLeft) {
            EXPECT_EQ(data.size() - source._getCurIdx64(), bytesLeft);
            EXPECT_EQ(data.size() - inMemory._getCurIdx64(), bytesLeft);
        }
        return ok;
    }

    static std::string byZlib(const std::string& data, int level, int strategy, int windowBits = -15) {
        z_stream z{};
        deflateInit2(&z, level, Z_DEFLATED, windowBits, 8, strategy);
        // deflateBound comes after deflateInit2 because the bound depends on the stream's
        // settings. With this much room a single call with Z_FINISH reaches Z_STREAM_END.
        std::string out(deflateBound(&z, data.size()) + 100, 0);
        z.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(data.data()));
        z.avail_in = static_cast<uInt>(data.size());
        z.next_out = reinterpret_cast<Bytef*>(&out[0]);
        z.avail_out = static_cast<uInt>(out.size());
        EXPECT_EQ(deflate(&z, Z_FINISH), Z_STREAM_END);
        out.resize(z.total_out);
        deflateEnd(&z);
        return out;
    }
    // True when zlib reads the whole stream.
    static bool zlibReads(const std::string& data, std::string& result, int windowBits = -15) {
        z_stream z{};
        inflateInit2(&z, windowBits);
        z.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(data.data()));
        z.avail_in = static_cast<uInt>(data.size());
        result.clear();
        int status = Z_OK;
        // A cut stream ends the loop too: once the input is used up and nothing more comes out,
        // inflate returns Z_BUF_ERROR instead of Z_OK.
        while (status == Z_OK) {
            char piece[32768];
            z.next_out = reinterpret_cast<Bytef*>(piece);
            z.avail_out = sizeof piece;
            status = inflate(&z, Z_NO_FLUSH);
            result.append(piece, sizeof piece - z.avail_out);
        }
        inflateEnd(&z);
        return status == Z_STREAM_END;
    }
};

TEST_F(Deflate, ZlibReadsOurs) {
    for (const std::string& data : samples()) {
        // Goes one step beyond 0 to 9 at both ends; these levels must give valid streams as well.
        for (int level = -1; level <= 10; ++level) {
            std::string back;
            EXPECT_TRUE(zlibReads(compress(data, false, level), back));
            EXPECT_TRUE(back == data) << data.size() << " at " << level;
        }
        const std::string stream = compress(data, true);
        EXPECT_EQ(toHex(stream.substr(0, 2)), "789c");
        std::string back;
        EXPECT_TRUE(zlibReads(stream, back, 15));
        EXPECT_TRUE(back == data) << data.size();
    }
}

TEST_F(Deflate, WeReadZlibs) {
    for (bool portable : {false, true}) {
        CpuFeatures::forcePortable(portable);
        for (const std::string& data : samples()) {
            for (int level : {0, 1, 6, 9}) {
                // Level 0 gives stored blocks, Z_HUFFMAN_ONLY no matches, Z_RLE just matches at
                // distance 1 and Z_FIXED no dynamic tables, so one sample reaches the decoder in
                // quite different forms.
                for (int strategy : {Z_DEFAULT_STRATEGY, Z_HUFFMAN_ONLY, Z_RLE, Z_FIXED}) {
                    std::string back;
                    int left = 0;
                    EXPECT_TRUE(expand(byZlib(data, level, strategy) + "more", back, kRaw, &left));
                    EXPECT_TRUE(back == data) << data.size() << " at " << level << " by " << strategy;
                    EXPECT_EQ(left, 4);
                }
            }
            std::string back;
            EXPECT_TRUE(expand(byZlib(data, 6, Z_DEFAULT_STRATEGY, 15), back, kZlib));
            EXPECT_TRUE(back == data) << data.size();
        }
    }
    // The setting outlives the test, so without this line later tests would run with it.
    CpuFeatures::forcePortable(false);
}

// The entry of an archive with one file.
TEST_F(Deflate, Reads7zipsDeflate64) {
    // Two equal blocks of 65536 bytes in a row put a repeat twice as far back as the 32768 bytes
    // plain deflate can reach. The run of 300000 x allows matches longer than its limit of 258.
    const std::string block = noise(65536, 7);
    for (const std::string& data : {std::string(300000, 'x') + "end", block + block + words(100000) + block}) {
        const std::string path = temp.write("data", data), archive = temp.path("a.zip");
        // 7z adds to an archive that is already there, and both rounds use the same name, hence
        // the rm.
        ASSERT_EQ(runCommand("cd " + temp.dir() + " && rm -f a.zip && 7z a -tzip -mm=Deflate64 a.zip data"), 0);
        const std::string zip = TempDir::read(archive);
        // The packed data begin behind 30 fixed bytes, the name and the extra field. Just the low
        // bytes of the two lengths are read, enough below 256: the name "data" without an extra
        // field gives 30 + 4 = 34.
        const size_t header = 30 + static_cast<unsigned char>(zip[26]) + static_cast<unsigned char>(zip[28]);
        EXPECT_EQ(zip[8], 9);
        std::string back;
        EXPECT_TRUE(expand(zip.substr(header), back, kDeflate64));
        EXPECT_TRUE(back == data) << back.size();
    }
}

// A raw stream that is cut counts as success with what came out so far, while a zlib stream needs
// its header and its whole checksum. Bad data fail in both forms.
TEST_F(Deflate, WhatIsAccepted) {
    const std::string zeros = "000000ffff";  // an empty stored block that isn't the last one
    // text is the expected output even where ok is false. In 4b the low three bits announce a last
    // block with fixed codes and the other five begin the code of 'a', so nothing comes out.
    // 4b044200 writes 'a', then asks for 3 bytes from distance 2, where just one byte exists.
    struct {
        const char* what;
        Format format;
        std::string stream;
        bool ok;
        const char* text;
    } const cases[] = {
        {"nothing", kRaw, "", true, ""},
        {"empty", kRaw, "0300", true, ""},
        {"empty stored blocks", kRaw, zeros + zeros + "4b0400", true, "a"},
        {"a run of one byte", kRaw, "4b840100", true, "aaaaaaaaa"},
        {"reserved block type", kRaw, "07", false, ""},
        {"wrong complement", kRaw, "010100ffff61", false, ""},
        {"stored data that end early", kRaw, "010300fcff6162", true, "ab"},
        {"ends inside a symbol", kRaw, "4b", true, ""},
        {"empty", kZlib, "789c030000000001", true, ""},
        {"the other levels' headers", kZlib, "78da4b040000620062", true, "a"},
        {"a smaller window", kZlib, "48894b040000620062", true, "a"},
        {"wrong check bits", kZlib, "789d4b040000620062", false, ""},
        {"needs a dictionary", kZlib, "78bb4b040000620062", false, ""},
        {"other method", kZlib, "77854b040000620062", false, ""},
        {"wrong checksum", kZlib, "789c4b040000620063", false, "a"},
        {"checksum cut off", kZlib, "789c4b0400006200", false, "a"},
        {"nothing", kZlib, "", false, ""},
        {"refers to before the start", kRaw, "4b044200", false, "a"},
    };
    for (const auto& c : cases) {
        std::string back;
        EXPECT_EQ(expand(fromHex(c.stream), back, c.format), c.ok) << c.what << ' ' << c.stream;
        EXPECT_EQ(back, c.text) << c.what << ' ' << c.stream;
    }
}

// Some peers only flush, and send no final block.
TEST_F(Deflate, DataThatEndWithinABlockAreAWarning) {
    // 000000ffff stops exactly between two blocks, as a flush leaves it, so no warning is due. 4b
    // stops inside a code, and the stored block brings 2 of its 3 bytes.
    for (const auto& [stream, isCut] :
         {std::pair("4b", true), {"010300fcff6162", true}, {"000000ffff", false}, {"", false}}) {
        _zvLogger logger;
        StringBuffer all;
        DataBuffer in, out;
        fill(in, fromHex(stream));
        EXPECT_TRUE(ZelvaneDeflate::inflateDbPM(false, in, out, false, nullptr, logger));
        logger.getText(all);
        EXPECT_EQ(all.containsSubstring("warning"), isCut) << stream;
    }
}

// Output goes behind what the buffer holds, even when that is the input. Growing the buffer
// mustn't cost the codec the bytes it is still reading.
TEST_F(Deflate, OneBufferForBoth) {
    const std::string data = words(200000), packed = compress(data);
    DataBuffer buffer;
    fill(buffer, data);
    EXPECT_TRUE(ZelvaneDeflate::deflateDb(false, buffer, buffer, 6, nullptr, log));
    EXPECT_TRUE(textOf(buffer) == data + packed);
    fill(buffer, packed);
    EXPECT_TRUE(ZelvaneDeflate::inflateDbPM(false, buffer, buffer, false, nullptr, log));
    EXPECT_TRUE(textOf(buffer) == packed + data);
}

TEST_F(Deflate, InPieces) {
    const std::string data = words(300000) + noise(50000);
    for (size_t size : {1, 77, 100000}) {
        ZelvaneDeflate codec;
        DataBuffer piece, packed, out;
        EXPECT_TRUE(codec.BeginCompress(piece, packed, log, nullptr));
        for (size_t at = 0; at < data.size(); at += size) {
            fill(piece, data.substr(at, size));
            EXPECT_TRUE(codec.MoreCompress(piece, packed, log, nullptr));
        }
        EXPECT_TRUE(codec.EndCompress(packed, log, nullptr));
        EXPECT_FALSE(codec.MoreCompress(piece, packed, log, nullptr));
        std::string back;
        EXPECT_TRUE(zlibReads(textOf(packed), back));
        EXPECT_TRUE(back == data);

        // Pieces that come after the end must be accepted and ignored: at size 1 the last 12 calls
        // bring nothing but these 12 bytes.
        const std::string stream = textOf(packed) + "what follows";
        for (size_t at = 0; at < stream.size(); at += size) {
            fill(piece, stream.substr(at, size));
            EXPECT_TRUE(at ? codec.MoreDecompress(piece, out, log, nullptr)
                           : codec.BeginDecompress(false, piece, out, log, nullptr));
        }
        codec.EndDecompress(log);
        EXPECT_FALSE(codec.MoreDecompress(piece, out, log, nullptr));
        EXPECT_TRUE(textOf(out) == data) << size;
    }
}

// Sender and receiver each keep one zlib stream over the whole exchange, and the receiver must get
// each packet in full without waiting for the next. whole collects the sender's bytes, to show
// that together they form one valid stream.
TEST_F(Deflate, PacketsDecodeAtOnce) {
    ZelvaneDeflate sender, receiver;
    DataBuffer packet, wire, whole, out;
    EXPECT_TRUE(sender.zlibMoreCompress(whole, false, wire, log, nullptr)) << "there is nothing to do";
    EXPECT_FALSE(sender.EndCompress(wire, log, nullptr)) << "nothing has begun";
    EXPECT_TRUE(sender.zlibStartCompress(wire));
    EXPECT_TRUE(receiver.BeginDecompress(true, wire, out, log, nullptr));
    whole.append(wire);
    std::string sent;
    for (size_t size : {1, 5, 63, 64, 1000, 20, 100000, 3, 500, 70000}) {
        const std::string data = size == 70000 ? noise(size) : words(size);
        sent += data;
        fill(packet, data);
        wire.clear();
        EXPECT_TRUE(sender.zlibMoreCompress(packet, size == 500, wire, log, nullptr));
        EXPECT_TRUE(receiver.MoreDecompress(wire, out, log, nullptr));
        EXPECT_TRUE(textOf(out) == sent) << size;
        whole.append(wire);
    }
    // The deflate data are finished first and the zlib wrapper second, as the checksum stands
    // behind the final block.
    EXPECT_TRUE(sender.EndCompress(whole, log, nullptr));
    EXPECT_TRUE(sender.endCompressZlib(whole, log));
    std::string back;
    EXPECT_TRUE(zlibReads(textOf(whole), back, 15));
    EXPECT_TRUE(back == sent);
    EXPECT_FALSE(sender.zlibMoreCompress(packet, false, wire, log, nullptr));
}

TEST_F(Deflate, AnAbortIsNoSuccess) {
    const std::string data(3000000, 'x'), packed = compress(data);
    DataBuffer in, out;
    fill(in, packed);
    ProgressMonitor monitor;
    monitor.forceAsyncAbort();
    EXPECT_FALSE(ZelvaneDeflate::inflateDbPM(false, in, out, false, &monitor, log));
    EXPECT_LT(out.getSize(), data.size());
    out.clear();
    SlowSource source(packed);
    OutputDataBuffer output(&out);
    EXPECT_FALSE(ZelvaneDeflate::inflateFromSourcePM(false, source, output, false, &monitor, log));
    fill(in, data);
    EXPECT_FALSE(ZelvaneDeflate::deflateDb(false, in, out, 6, &monitor, log));
}

TEST_F(Deflate, AsCode) {
    const std::string in = temp.write("in", "abc"), out = temp.path("out");
    EXPECT_TRUE(ZelvaneDeflate::createCodeBinary(in.c_str(), out.c_str()));
    EXPECT_EQ(TempDir::read(out),
              "\tstatic unsigned char g_saPayload_0[] = {75,76,74,6,0\t };\nstatic int g_saCount = 1;\n");
    EXPECT_FALSE(ZelvaneDeflate::createCodeBinary(out.c_str(), temp.path("no/such/folder").c_str()));
}

// What zlib reads of damaged data, we read the same.
TEST_F(Deflate, DamagedStreams) {
    struct {
        Format format;
        std::string stream;
    } const cases[] = {
        {kRaw, byZlib(words(3000), 6, Z_DEFAULT_STRATEGY)},
        {kRaw, byZlib(noise(500), 6, Z_HUFFMAN_ONLY)},
        {kRaw, byZlib(words(2000), 9, Z_FIXED)},
        {kRaw, byZlib(noise(100) + std::string(100000, 'x') + words(1000), 6, Z_DEFAULT_STRATEGY)},
        {kZlib, byZlib(words(1000), 6, Z_DEFAULT_STRATEGY, 15)},
    };
    int accepted = 0;
    for (const auto& c : cases) {
        Mutations(2000).of({c.stream}, [&](const std::string& damaged) {
            std::string ours, theirs;
            // There is no reference for Deflate64 here, so just the agreement inside expand
            // counts; the next call overwrites ours.
            expand(damaged, ours, kDeflate64);
            const bool ok = expand(damaged, ours, c.format);
            // The comparison goes one way. Where zlib refuses, ours may still succeed, for
            // instance on a raw stream that is cut.
            if (!zlibReads(damaged, theirs, c.format == kZlib ? 15 : -15)) return;
            ++accepted;
            EXPECT_TRUE(ok && ours == theirs) << toHex(damaged);
        });
    }
    EXPECT_GT(accepted, 0);
}

}  // namespace
