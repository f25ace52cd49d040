/*
 * Checks that PpmdDriver gives back what it was given, whether the data pass through it whole, in
 * pieces or as files. The fixture's helpers fill buffers, run the driver and hand the output back
 * as text. They share one driver, so its state carries over from call to call within a test. A
 * stream in pieces starts with a Begin call that already takes the first piece, goes on with More
 * and is closed by End. Known streams, calls out of order, an abort and damaged input are tried as
 * well.
 */
#include "codec/CodecTest.h"
#include "codec/ppmd/PpmdDriver.h"
#include "core/log/_zvLogger.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/ZipCRC.h"
#include "support/Hex.h"
#include "support/Mutations.h"
#include "support/Texts.h"

namespace {

class Ppmd : public CodecTest {
  protected:
    std::string encode(const std::string& data) {
        DataBuffer in, out;
        fill(in, data);
        EXPECT_TRUE(driver.EncodeDb(in, out, params, log));
        return textOf(out);
    }
    std::string decode(const std::string& data) {
        DataBuffer in, out;
        fill(in, data);
        EXPECT_TRUE(driver.DecodeDb(in, out, params, log));
        return textOf(out);
    }
    // With pieces of 4099 bytes, 5000 bytes go in as 4099 with BeginCompress and 901 with
    // MoreCompress, since substr cuts the last piece short. The output of the calls gathers in one
    // buffer, and EndCompress must run before it is a whole stream.
    std::string encodeInPieces(const std::string& data, size_t size) {
        DataBuffer piece, out;
        fill(piece, data.substr(0, size));
        EXPECT_TRUE(driver.BeginCompress(piece, out, params, log));
        for (size_t at = size; at < data.size(); at += size) {
            fill(piece, data.substr(at, size));
            EXPECT_TRUE(driver.MoreCompress(piece, out, params, log));
        }
        EXPECT_TRUE(driver.EndCompress(out, params, log));
        return textOf(out);
    }
    std::string decodeInPieces(const std::string& data, size_t size) {
        DataBuffer piece, out;
        fill(piece, data.substr(0, size));
        EXPECT_TRUE(driver.BeginDecompress(piece, out, params, log));
        for (size_t at = size; at < data.size(); at += size) {
            fill(piece, data.substr(at, size));
            EXPECT_TRUE(driver.MoreDecompress(piece, out, params, log));
        }
        EXPECT_TRUE(driver.EndDecompress(log));
        return textOf(out);
    }
    PpmdDriver driver;
};

TEST_F(Ppmd, ComesBackWholeAndInPieces) {
    for (const std::string& data : samples()) {
        const std::string stream = encode(data);
        EXPECT_TRUE(decode(stream) == data) << data.size();
        if (data.empty()) continue;
        // The decoder has to find the end of the stream by itself and leave what follows it alone.
        EXPECT_TRUE(decode(stream + "more") == data) << data.size();
        EXPECT_TRUE(encodeInPieces(data, 4099) == stream) << data.size();
        // Pieces of one byte put a boundary at every place in the stream, also within its first
        // bytes.
        for (size_t size : {1, 2, 5, 4096}) EXPECT_TRUE(decodeInPieces(stream, size) == data) << data.size();
    }
}

// No other program reads the format, so that only its own earlier output can tell a change. The last stream has starts
// of a new model in it.
TEST_F(Ppmd, TheFormatStays) {
    EXPECT_EQ(toHex(encode("a")), "619d671700");
    EXPECT_EQ(toHex(encode("the cat sat on the mat, the rat sat on the cat")),
              "73f26f2cd02ff915c5e117c808e38f6b1af8ea1e7b731e231b0000");
    const std::string stream = encode(words(1000000) + noise(1200000) + words(500000));
    EXPECT_EQ(stream.size(), 1402744u);
    EXPECT_EQ(ZipCRC::getCRC(stream.data(), static_cast<unsigned int>(stream.size())), 3352231405u);
}

TEST_F(Ppmd, OrderOfCalls) {
    DataBuffer empty, some, out;
    some.append("some", 4);
    // Nothing has begun on this driver yet, so these three calls must be refused.
    EXPECT_FALSE(driver.EndCompress(out, params, log));
    EXPECT_FALSE(driver.MoreCompress(some, out, params, log));
    EXPECT_FALSE(driver.MoreDecompress(some, out, params, log));
    // An empty first piece still counts as a beginning, and the stream may then be ended without
    // having given any output.
    EXPECT_TRUE(driver.BeginDecompress(empty, out, params, log));
    EXPECT_TRUE(driver.EndDecompress(log));
    EXPECT_TRUE(out.empty());

    fill(some, encode("text"));
    // The whole stream fits in the first piece and is decoded there. One more piece is then an
    // error, but EndDecompress still succeeds.
    EXPECT_TRUE(driver.BeginDecompress(some, out, params, log));
    EXPECT_EQ(textOf(out), "text");
    _zvLogger told;
    EXPECT_FALSE(driver.MoreDecompress(some, out, params, told));
    EXPECT_TRUE(has(logText(told), "PPM decode stream not yet begun, or already finished."));
    EXPECT_TRUE(driver.EndDecompress(log));
}

struct StopAtOnce : ProgressEvent {
    void pevPercentDone(int, bool& abort) override { abort = true; }
};

TEST_F(Ppmd, Files) {
    const std::string data = words(100000), in = temp.write("in", data), packed = temp.path("packed"),
                      out = temp.path("out");
    EXPECT_TRUE(driver.EncodeFileNoHeader(in.c_str(), packed.c_str(), params, log));
    EXPECT_TRUE(TempDir::read(packed) == encode(data));
    EXPECT_TRUE(driver.DecodeFileNoHeader(packed.c_str(), out.c_str(), params, log));
    EXPECT_TRUE(TempDir::read(out) == data);
    // Source and target are the same file here. The call must fail before it harms the source,
    // which the last line of the test reads again.
    EXPECT_FALSE(driver.EncodeFileNoHeader(in.c_str(), in.c_str(), params, log));
    StopAtOnce stop;
    ProgressMonitor monitor(&stop, 0, 100, 0);
    // Only the address of a local is kept here, so params must not be used for coding once this
    // test's scope is left.
    params.m_progressMonitor = &monitor;
    EXPECT_FALSE(driver.EncodeFileNoHeader(in.c_str(), out.c_str(), params, log));
    EXPECT_TRUE(TempDir::read(in) == data);
}

// The result of DecodeDb is ignored, because a changed stream may still decode to something. The
// one driver serves all the mutations, so each decoding also starts from whatever state the one
// before left behind.
TEST_F(Ppmd, DamagedStreams) {
    const std::string stream = encode(words(3000) + noise(300));
    Mutations(2000).of({stream}, [&](const std::string& damaged) {
        DataBuffer in, out;
        fill(in, damaged);
        driver.DecodeDb(in, out, params, log);
    });
}

}  // namespace
