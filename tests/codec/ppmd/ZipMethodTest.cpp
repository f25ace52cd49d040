/*
 * Tries the PPMd coder for zip archives against the 7z program in both directions, and against
 * itself where 7z takes no part. Order, memory and method reach the codec as arguments, while an
 * archive keeps them in a word of two bytes before the stream. Parameters translates between the
 * two, so the tests put the word in front for 7z and cut it off for our decoder. The fixture's run
 * helper drives encoder and decoder alike over memory buffers.
 */
#include "codec/CodecTest.h"
#include "codec/ppmd/PpmdI1Platform.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "core/streams/OutputDataBuffer.h"
#include "support/Command.h"
#include "support/Mutations.h"
#include "support/ZipEntry.h"

namespace {

// The word in front of the stream in an archive.
struct Parameters {
    // The word has room for orders from 1 to 16 and for 1 to 256 megabytes, both stored less one,
    // with the method in the top four bits.
    int order, megabytes, method;
    // The low byte comes first. Order 8 with 16 megabytes and method 0 gives 7 | 15 << 4 = 247,
    // the bytes F7 00.
    std::string word() const {
        const int value = (order - 1) | (megabytes - 1) << 4 | method << 12;
        return {static_cast<char>(value), static_cast<char>(value >> 8)};
    }
    // Needs a stream of at least two bytes. The casts to unsigned char keep a byte such as F7 from
    // becoming negative and setting all the higher bits.
    static Parameters of(const std::string& stream) {
        const int value = static_cast<unsigned char>(stream[0]) | static_cast<unsigned char>(stream[1]) << 8;
        return {(value & 15) + 1, (value >> 4 & 255) + 1, value >> 12};
    }
};

class PpmdZip : public CodecTest {
  protected:
    // The type is taken from the decoder, but the encoder has the same signature and goes through
    // here too. The result is filled in even when the codec fails.
    bool run(decltype(PpmdI1Platform::DecodeSourceToOutput)* codec, const Parameters& p, const std::string& data,
             std::string& result) {
        _zvMemoryDataSource source;
        source.initializeMemSource(data.data(), static_cast<unsigned int>(data.size()));
        DataBuffer out;
        OutputDataBuffer output(&out);
        const bool ok = codec(p.method, p.order, p.megabytes, source, output, params, log);
        result = textOf(out);
        return ok;
    }
    std::string encode(const Parameters& p, const std::string& data) {
        std::string stream;
        EXPECT_TRUE(run(PpmdI1Platform::EncodeSourceToOutput, p, data, stream));
        return stream;
    }
};

// Fills the smallest heap several times.
std::string muchData() { return CodecTest::words(600000) + CodecTest::noise(200000) + CodecTest::words(300000); }

TEST_F(PpmdZip, ThePeerReadsOurs) {
    struct {
        Parameters p;
        std::string data;
    } const cases[] = {{{8, 16, 0}, ""},        {{8, 16, 0}, "a"},        {{8, 16, 0}, muchData()},
                       {{6, 1, 0}, muchData()}, {{16, 1, 1}, muchData()}, {{2, 1, 1}, muchData()}};
    for (const auto& c : cases) {
        // 98 is the number of PPMd among the zip methods. Only the archive gets the word; our own
        // decoder below is given the bare stream.
        const std::string stream = encode(c.p, c.data),
                          archive = ZipEntry(98, 0, c.p.word() + stream, c.data).archive();
        std::string printed, back;
        EXPECT_EQ(runCommand("7z t " + temp.write("ours.zip", archive), &printed), 0) << printed;
        EXPECT_TRUE(run(PpmdI1Platform::DecodeSourceToOutput, c.p, stream, back));
        EXPECT_TRUE(back == c.data) << c.data.size();
    }
}

TEST_F(PpmdZip, WeReadThePeers) {
    const std::string data = muchData(), path = temp.write("data", data);
    for (const char* options : {"o=8:mem=16m -mx=5", "o=5:mem=1m -mx=5", "o=12:mem=1m -mx=9"}) {
        const std::string zip = temp.path("its.zip");
        // 7z would add to an archive left from the round before, so that is removed first.
        ASSERT_EQ(runCommand("rm -f " + zip + " && 7z a -tzip -mm=PPMd:" + options + " " + zip + " " + path), 0);
        const std::string stream = ZipEntry(TempDir::read(zip)).stream;
        std::string back;
        // The parameters come from the archive and not from the options, so this also checks that
        // the word is read correctly.
        EXPECT_TRUE(run(PpmdI1Platform::DecodeSourceToOutput, Parameters::of(stream), stream.substr(2), back));
        EXPECT_TRUE(back == data) << options;
    }
}

TEST_F(PpmdZip, AFrozenModel) {
    const std::string data = muchData();
    for (int order : {2, 5, 16}) {
        std::string back;
        EXPECT_TRUE(run(PpmdI1Platform::DecodeSourceToOutput, {order, 1, 2}, encode({order, 1, 2}, data), back));
        EXPECT_TRUE(back == data) << order;
    }
}

TEST_F(PpmdZip, RefusesOtherParameters) {
    std::string back;
    // Each set is just outside one limit: orders 2 to 16 and 1 to 256 megabytes. In the word, 257
    // megabytes would spill into the method, as 256 << 4 is 1 << 12.
    for (const Parameters& p : {Parameters{1, 16, 0}, {17, 16, 0}, {8, 0, 0}, {8, 257, 0}})
        EXPECT_FALSE(run(PpmdI1Platform::DecodeSourceToOutput, p, "any data", back));
}

// All three methods are tried with the smallest heap. Success or failure does not matter, only
// that each call comes back.
TEST_F(PpmdZip, DamagedStreams) {
    for (int method : {0, 1, 2}) {
        const Parameters p = {6, 1, method};
        Mutations(2000).of({encode(p, words(3000) + noise(300))}, [&](const std::string& damaged) {
            std::string back;
            run(PpmdI1Platform::DecodeSourceToOutput, p, damaged, back);
        });
    }
}

}  // namespace
