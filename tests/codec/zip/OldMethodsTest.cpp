#include "archive/zip/BasicZip.h"
#include "codec/CodecTest.h"
#include "codec/zip/Implode.h"
#include "codec/zip/OldMethods.h"
#include "codec/zip/Unshrink.h"
#include "support/Command.h"
#include "support/Hex.h"
#include "support/Mutations.h"
#include "support/ZipEntry.h"

namespace {

class OldMethods : public CodecTest {
  protected:
    static constexpr int kDict8K = 2, kLiteralTree = 4;  // flags of an imploded entry

    bool unshrink(const std::string& stream, std::string& data) {
        DataBuffer out;
        const bool ok = Unshrink::unshrink(stream.data(), static_cast<unsigned int>(stream.size()), out);
        data = textOf(out);
        return ok;
    }
    bool explode(const std::string& stream, bool dict8K, bool literalTree, std::string& data) {
        Implode implode;
        implode.SetCompressedData(stream.data(), static_cast<unsigned int>(stream.size()));
        DataBuffer out;
        out.append("before", 6);
        const bool ok = implode.UnImplode2(dict8K, literalTree, log, out);
        data = textOf(out).substr(6);
        return ok;
    }
    // Makes sure that the streams are what other programs take them for.
    void peerReads(const ZipEntry& entry) {
        std::string printed;
        EXPECT_EQ(runCommand("7z t " + temp.write("old.zip", entry.archive()), &printed), 0) << printed;
    }
};

TEST_F(OldMethods, Shrunk) {
    for (const std::string& data : samples()) {
        const std::string stream = shrink(data);
        std::string back;
        EXPECT_TRUE(unshrink(stream, back));
        EXPECT_TRUE(back == data) << data.size();
        peerReads(ZipEntry(1, 0, stream, data));
    }
}

TEST_F(OldMethods, Imploded) {
    for (const std::string& data : samples()) {
        for (const int flags : {0, kDict8K, kLiteralTree, kDict8K | kLiteralTree}) {
            const bool dict8K = flags & kDict8K, literalTree = flags & kLiteralTree;
            const std::string stream = implode(data, dict8K, literalTree);
            std::string back;
            EXPECT_TRUE(explode(stream, dict8K, literalTree, back));
            EXPECT_TRUE(back == data) << data.size() << ' ' << flags;
            if (!data.empty()) peerReads(ZipEntry(6, flags, stream, data));
        }
    }
}

TEST_F(OldMethods, ArchivesGiveThem) {
    const std::string data = "abcabcabc, and abcabc once more";
    for (const ZipEntry& entry :
         {ZipEntry(1, 0, shrink(data), data), ZipEntry(6, kDict8K, implode(data, true, false), data)}) {
        const std::unique_ptr<BasicZip> zip(BasicZip::createNewObject());
        const std::string archive = entry.archive();
        DataBuffer out;
        ASSERT_TRUE(zip->openFromMemory(archive.data(), static_cast<unsigned int>(archive.size()), log));
        EXPECT_TRUE(zip->inflateEntryToDb(0, out, nullptr, log));
        EXPECT_EQ(textOf(out), data);
    }
}

// Codes of 9 bits, the lowest first: bytes, and from 257 on strings, each the one before it and a byte more. Behind 256
// stands a command: 1 for codes with another bit, 2 to free the strings that begin no other. 7z and unzip read these
// alike.
TEST_F(OldMethods, RareShrunkStreams) {
    struct {
        const char* stream;
        bool ok;
        const char* text;
    } const cases[] = {
        {"", true, ""},
        {"6100", true, "a"},
        // a, b, c, 258, 256, 2, x, 257: a string whose prefix comes into being with the string itself.
        {"61c48c110850009e80", true, "abcbcxxxx"},
        // a, b, 257, 256, 2, x, 257: one that is its own prefix.
        {"61c4040428004f40", false, "ababx"},
        {"0101", false, ""},                             // 257, which nobody entered
        {"610006002800800400200200200400", false, "a"},  // a, then 256 and 1 until codes have 14 bits
    };
    for (const auto& c : cases) {
        std::string back;
        EXPECT_EQ(unshrink(fromHex(c.stream), back), c.ok) << c.stream;
        EXPECT_EQ(back, c.text) << c.stream;
    }
}

// Behind the trees, a 1 and the 8 bits of a byte, or a 0, the distance's low bits and the codes of the rest and of the
// length: for both, 63 less the number.
TEST_F(OldMethods, RareImplodedStreams) {
    const std::string even = "03f5f5f5f5", trees = even + even;  // 64 codes of 6 bits
    struct {
        std::string stream;
        bool ok;
        std::string text;
    } const cases[] = {
        {"", true, ""},
        {trees, true, ""},
        {trees + "7e8005", true, std::string(52, '\0')},  // 52 bytes from 4096 before, where nothing is
        // a, b, 10 bytes from 4 before
        {trees + "c38a19fe1d", true, std::string("ab\0\0ab\0\0ab\0\0", 12)},
        {trees + "c3003f5000", true, std::string(71, 'a')},  // a, 70 bytes from 1 before: a length with another byte
        {trees + "c3003f50", true, "a"},                     // that ends early
        {trees + "c3", true, ""},
        {"04f5f5f5f5f5" + even + "c300", false, ""},  // more codes than there are lengths
        {"0000" + even + "80ffffffff", false, ""},    // a code that isn't described
    };
    for (const auto& c : cases) {
        std::string back;
        EXPECT_EQ(explode(fromHex(c.stream), false, false, back), c.ok) << c.stream;
        EXPECT_EQ(toHex(back), toHex(c.text)) << c.stream;
    }
}

TEST_F(OldMethods, DamagedStreams) {
    const std::string data = words(3000) + noise(300) + std::string(500, 'a');
    std::string back;
    Mutations(2000).of({shrink(data)}, [&](const std::string& damaged) { unshrink(damaged, back); });
    for (const bool flag : {false, true})
        Mutations(2000).of({implode(data, flag, flag)},
                           [&](const std::string& damaged) { explode(damaged, flag, flag, back); });
}

}  // namespace
