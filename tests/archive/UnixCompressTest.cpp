/*
 * Checks ClsUnixCompress against compress and gzip in both directions, then what its outputs hold
 * after a success and after a failure. The fixture gives each test its own directory and object;
 * shell() runs a command in that directory and returns 0 for success.
 */
#include <gtest/gtest.h>

#include "archive/ClsUnixCompress.h"
#include "core/buffers/DataBuffer.h"
#include "core/strings/XString.h"
#include "support/Command.h"
#include "support/TempDir.h"
#include "support/Texts.h"

class UnixCompress : public testing::Test {
  protected:
    ~UnixCompress() override { z->deleteSelf(); }
    XString at(const char* name) { return XString(temp.path(name).c_str()); }
    int shell(const std::string& command) { return runCommand("cd " + temp.dir() + " && " + command); }

    TempDir temp;
    ClsUnixCompress* const z = ClsUnixCompress::createNewCls();
};

TEST_F(UnixCompress, PeersAgreeInBothDirections) {
    ASSERT_EQ(shell("seq 20000 >a && mkdir d && compress -b 12 <a >b.Z && gzip <a >c.Z && tar cf - a | compress >t.Z"),
              0);
    EXPECT_TRUE(z->CompressFile(at("a"), at("d"), nullptr));
    EXPECT_TRUE(z->UncompressFile(at("b.Z"), at("d"), nullptr));
    EXPECT_TRUE(z->UncompressFile(at("c.Z"), at("d"), nullptr));
    EXPECT_TRUE(z->UnTarZ(at("t.Z"), at("e"), true, nullptr));
    // c.Z can be decompressed, as above, but holds plain numbers and no TAR archive.
    EXPECT_FALSE(z->UnTarZ(at("c.Z"), at("e"), true, nullptr));
    EXPECT_FALSE(z->CompressFile(at("a"), at("a"), nullptr));
    EXPECT_EQ(shell("compress -d <d/a.Z | cmp - a && cmp a d/b && cmp a d/c && cmp a e/a"), 0);
}

TEST_F(UnixCompress, PeerReadsZeroBytesBehindTheDataAlike) {
    ASSERT_EQ(shell("seq 3000 | compress >a.Z && mkdir d"), 0);
    for (int i = 0; i < 20; ++i) {
        // A code takes 9 to 16 bits, so one more zero byte may complete none while the next one
        // does. Growing the file byte by byte tries many remainders, and gzip tells each time what
        // is right.
        ASSERT_EQ(shell("printf '\\0' >>a.Z && gzip -dc a.Z >expected"), 0);
        EXPECT_TRUE(z->UncompressFile(at("a.Z"), at("d/a"), nullptr)) << i;
        EXPECT_EQ(shell("cmp d/a expected"), 0) << i;
    }
}

TEST_F(UnixCompress, OutputsAreAppendedToAndSurviveAFailure) {
    DataBuffer packed, out;
    ASSERT_TRUE(z->CompressString(XString("text"), XString("utf-8"), packed));
    out.append(">", 1);
    EXPECT_TRUE(z->UncompressMemory(packed, out));
    EXPECT_FALSE(z->UncompressMemory(DataBuffer(out), out));
    // 1 byte from before, 3 of the byte order mark and 4 of the text make 8; the failed call added
    // nothing.
    EXPECT_TRUE(out.equals2(">\xEF\xBB\xBFtext", 8));
    temp.write("old", "good");
    EXPECT_FALSE(z->UncompressMemToFile(out, at("old")));
    EXPECT_EQ(TempDir::read(temp.path("old")), "good");
    // Only the two magic bytes are there; the header has a third.
    temp.write("short.Z", "\x1F\x9D");
    EXPECT_FALSE(z->UncompressFile(at("short.Z"), at("old"), nullptr));
    EXPECT_TRUE(has(lastErrorText(*z), "Failed to read header.")) << lastErrorText(*z);
}
