#include "codec/CodecTest.h"
#include "codec/lzw/ZelvaneLzw.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "core/streams/OutputDataBuffer.h"
#include "support/Command.h"
#include "support/Hex.h"
#include "support/Mutations.h"

namespace {

class Lzw : public CodecTest {
  protected:
    std::string compress(const std::string& data) {
        _zvMemoryDataSource source;
        source.initializeMemSource(data.data(), static_cast<unsigned int>(data.size()));
        DataBuffer out;
        OutputDataBuffer output(&out);
        EXPECT_TRUE(ZelvaneLzw::compressLzwSource64(source, output, true, params, log));
        return textOf(out);
    }
    bool expand(const std::string& data, std::string& result, bool withMagic = true) {
        _zvMemoryDataSource source;
        source.initializeMemSource(data.data(), static_cast<unsigned int>(data.size()));
        DataBuffer out;
        OutputDataBuffer output(&out);
        const bool ok = ZelvaneLzw::decompressLzwSource64(source, output, withMagic, params, log);
        result = textOf(out);
        return ok;
    }
};

TEST_F(Lzw, TheUnixProgramWritesTheSame) {
    std::vector<std::string> all = samples();
    // These fill the table, and give it up when the data change.
    all.push_back(words(2000000) + noise(300000) + words(1000000));
    all.push_back(std::string(600000, 'z') + noise(200000) + std::string(9000000, 'q'));
    for (const std::string& data : all) {
        const std::string ours = compress(data), path = temp.write("data", data);
        std::string back;
        EXPECT_TRUE(expand(ours, back));
        EXPECT_TRUE(back == data) << data.size();
        ASSERT_EQ(runCommand("compress -c " + path + " > " + path + ".Z"), 0);
        EXPECT_TRUE(TempDir::read(path + ".Z") == ours) << data.size();
    }
}

TEST_F(Lzw, ReadsEveryWidth) {
    const std::string data = words(300000) + noise(50000), path = temp.write("data", data);
    for (const char* width : {"10", "11", "13", "15"}) {
        ASSERT_EQ(runCommand("compress -c -b " + std::string(width) + " " + path + " > " + path + ".Z"), 0);
        std::string back;
        EXPECT_TRUE(expand(TempDir::read(path + ".Z"), back));
        EXPECT_TRUE(back == data) << width;
    }
}

// Old programs that were asked for nine bits also wrote codes of ten, though none above 511.
TEST_F(Lzw, NineBitsAreTen) {
    std::string data;  // no two neighbours come again, so that each byte is a code
    for (const int step : {1, 3, 5}) {
        for (int i = 0; i < 256; ++i) data += static_cast<char>(i * step);
    }
    std::string stream = compress(data), printed, back;
    stream[2] = '\x89';
    EXPECT_TRUE(expand(stream, back));
    EXPECT_TRUE(back == data);
    EXPECT_EQ(runCommand("gzip -dc " + temp.write("nine.Z", stream) + " | cmp - " + temp.write("data", data), &printed),
              0)
        << printed;
}

TEST_F(Lzw, Headers) {
    struct {
        const char* stream;
        bool withMagic, ok;
        const char* text;
    } const cases[] = {
        {"1f9d90", true, true, ""},
        {"90", false, true, ""},
        {"906100", false, true, "a"},
        {"1f9d90 610202", true, true, "aaa"},  // a string that is completed by its own first byte
        {"1f9d10 61 00", true, true, "a"},     // without clear codes
        {"", false, false, ""},
        {"1f9d", true, false, ""},
        {"1f8b90 6100", true, false, ""},
        {"9061", false, false, ""},      // ends within a code
        {"906180", false, false, "a"},   // and within the second one
        {"916100", false, false, ""},    // codes of 17 bits
        {"886100", false, false, ""},    // codes of 8 bits
        {"900001", false, false, ""},    // begins with a clear code
        {"90610402", false, false, ""},  // a string that nobody entered
    };
    for (const auto& c : cases) {
        std::string back;
        EXPECT_EQ(expand(fromHex(c.stream), back, c.withMagic), c.ok) << c.stream;
        EXPECT_EQ(back, c.text) << c.stream;
    }
}

TEST_F(Lzw, DamagedStreams) {
    const std::string stream = compress(words(3000) + noise(300) + std::string(500, 'a'));
    Mutations(2000).of({stream}, [&](const std::string& damaged) {
        std::string back;
        expand(damaged, back);
        EXPECT_LT(back.size(), 10000000u);
    });
}

}  // namespace
