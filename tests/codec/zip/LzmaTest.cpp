/*
 * Tests the LZMA encoder and decoder against 7z and xz, and with wrong sizes, broken headers, an
 * abort and damaged streams. Both directions go through one private template that sets up a memory
 * source and an output buffer and runs the codec given to it as a lambda. Our streams are five
 * bytes of properties followed directly by the coded data, without the length. The size is
 * therefore always passed beside the stream, and the tests can state a wrong one on purpose.
 */
#include "codec/CodecTest.h"
#include "codec/zip/Lzma.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "core/streams/OutputDataBuffer.h"
#include "support/Command.h"
#include "support/Hex.h"
#include "support/Mutations.h"
#include "support/ZipEntry.h"

namespace {

// Given as a size, this says that the length is not known. The decoder then needs an end marker in
// the stream and fails without one.
constexpr uint64_t kUnknown = ~uint64_t{0};

class Lzma : public CodecTest {
  protected:
    // The size is only what the encoder is told; it may differ from the length of the data.
    bool encode(const std::string& data, uint64_t size, std::string& stream) {
        return run(data, stream, [&](_zvDataSource& source, _zvOutput& output) {
            return _zvLzmaEncode(source, output, size, params, log);
        });
    }
    std::string encode(const std::string& data) {
        std::string stream;
        EXPECT_TRUE(encode(data, data.size(), stream));
        return stream;
    }
    // LzmaDecodeSrcOut takes the output before the source, the other way round from _zvLzmaEncode.
    bool decode(const std::string& stream, uint64_t size, std::string& data) {
        return run(stream, data, [&](_zvDataSource& source, _zvOutput& output) {
            return LzmaDecodeSrcOut(output, source, size, params, log);
        });
    }

  private:
    // The result is set before success is reported, so that a test can see how much came out ahead
    // of a failure.
    template <class Codec>
    bool run(const std::string& in, std::string& result, Codec codec) {
        _zvMemoryDataSource source;
        source.initializeMemSource(in.data(), static_cast<unsigned int>(in.size()));
        source.m_consumeProgress = true;
        DataBuffer out;
        OutputDataBuffer output(&out);
        const bool ok = codec(source, output);
        result = textOf(out);
        return ok;
    }
};

TEST_F(Lzma, ThePeerReadsOursAndWeReadIts) {
    // The length is given because the string holds a zero byte; without it the constructor would
    // stop there and drop the fourth byte.
    const std::string inArchive("\x17\x01\x05\0", 4);  // a version, and the size of the properties
    for (const std::string& data : samples()) {
        const std::string ours = encode(data);
        std::string printed, back;
        // 5d is 93 = (2 * 5 + 0) * 9 + 3, which means pb 2, lp 0 and lc 3. The other four bytes
        // are the dictionary size, low byte first: 01000000 hex, or 16 MiB.
        EXPECT_EQ(toHex(ours.substr(0, 5)), "5d00000001");
        temp.write("ours.zip", ZipEntry(14, 0, inArchive + ours, data).archive());
        EXPECT_EQ(runCommand("7z t " + temp.path("ours.zip"), &printed), 0) << printed;
        EXPECT_TRUE(decode(ours, data.size(), back));
        EXPECT_TRUE(back == data) << data.size();
    }
    const std::string data = words(400000) + noise(70000), zip = temp.path("its.zip");
    ASSERT_EQ(runCommand("7z a -tzip -mm=LZMA " + zip + " " + temp.write("data", data)), 0);
    const ZipEntry its(TempDir::read(zip));
    std::string back;
    EXPECT_EQ(its.method, 14);
    // The four bytes skipped are the version and the size of the properties, which the decoder
    // does not expect.
    EXPECT_TRUE(decode(its.stream.substr(4), data.size(), back));
    EXPECT_TRUE(back == data);
}

// With an end marker, and dictionaries that are full several times.
TEST_F(Lzma, OfUnknownLength) {
    const std::string data = words(300000) + noise(50000) + words(200000), path = temp.write("data", data);
    for (const char* options : {"dict=4KiB,lc=0,lp=4,pb=0", "dict=100000", "dict=1MiB,pb=4"}) {
        ASSERT_EQ(runCommand("xz -c --format=lzma --lzma1=" + std::string(options) + " " + path + " > " + path + "z"),
                  0);
        std::string stream = TempDir::read(path + "z"), back;
        // The .lzma format has eight bytes of length between the properties and the data. Without
        // them the stream has the form that the decoder takes.
        stream.erase(5, 8);  // the length
        EXPECT_TRUE(decode(stream, kUnknown, back)) << options;
        EXPECT_TRUE(back == data) << options;
        // An end marker must do no harm when the size is known as well.
        EXPECT_TRUE(decode(stream, data.size(), back)) << options;
        EXPECT_TRUE(back == data) << options;
    }
}

// A wrong size costs no more than some bytes.
TEST_F(Lzma, ASourceThatGrew) {
    const std::string data = words(300000) + noise(50000) + words(200000);
    // The first two sizes are too small. The encoder must still read the source to its end, and
    // the decoder gets the true size.
    for (const uint64_t size : {uint64_t{0}, uint64_t{70000}, kUnknown}) {
        std::string stream, back;
        EXPECT_TRUE(encode(data, size, stream));
        EXPECT_TRUE(decode(stream, data.size(), back));
        EXPECT_TRUE(back == data) << size;
    }
}

TEST_F(Lzma, Failures) {
    const std::string data = words(200000), stream = encode(data), empty = encode("");
    // The last field is the number of bytes that must come out, even from a stream that fails. E1
    // is 225, the first properties byte out of range, as the highest valid one is (4 * 5 + 4) * 9
    // + 8 = 224.
    struct {
        std::string stream;
        uint64_t size;
        bool ok;
        size_t decoded;
    } const cases[] = {
        {empty, 0, true, 0},
        {fromHex("5d00000000") + stream.substr(5), 4096, false, 4096},  // goes on behind the size
        {stream, data.size(), true, data.size()},
        {stream, kUnknown, false, data.size()},  // has no end marker
        {stream, data.size() + 1, false, data.size()},
        {stream.substr(0, 4), 1, false, 0},
        {stream.substr(0, 5), 1, false, 0},
        {"\xE1" + stream.substr(1), data.size(), false, 0},
        {"", 0, false, 0},
    };
    for (const auto& c : cases) {
        std::string back;
        EXPECT_EQ(decode(c.stream, c.size, back), c.ok) << c.stream.size() << ' ' << c.size;
        EXPECT_TRUE(back == data.substr(0, c.decoded)) << c.stream.size() << ' ' << c.size << ' ' << back.size();
    }
}

struct StopAtOnce : ProgressEvent {
    void pevPercentDone(int, bool& abort) override { abort = true; }
};

TEST_F(Lzma, StopsWhenAsked) {
    // The stream has to be made before the monitor is set, or this encoding would be stopped too.
    const std::string data = noise(500000), stream = encode(data);
    StopAtOnce stop;
    ProgressMonitor monitor(&stop, 0, 100, data.size());
    params.m_progressMonitor = &monitor;
    std::string result;
    EXPECT_FALSE(encode(data, data.size(), result));
    // This replaces what the encoder left in result, so the comparison below is about the decoder
    // stopping early.
    EXPECT_FALSE(decode(stream, data.size(), result));
    EXPECT_LT(result.size(), data.size());
}

TEST_F(Lzma, DamagedStreams) {
    const std::string data = words(3000) + noise(300), stream = encode(data);
    Mutations(2000).of({stream}, [&](const std::string& damaged) {
        std::string back;
        decode(damaged, data.size(), back);
        // The size passed in is a limit that no damage to the stream may lift.
        EXPECT_LE(back.size(), data.size());
    });
}

}  // namespace
