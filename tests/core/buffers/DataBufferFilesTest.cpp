/*
 * Writes small files into a temporary directory and loads them back whole, in chunks, or split
 * into a header and a body. The messages are collected in a log of its own, so that a test can
 * tell at which step a load failed.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "support/Hex.h"
#include "support/TempDir.h"

namespace {

class ErrorLog : public LogBase {
  public:
    bool LogError(const char* text) override {
        m_errors = m_errors + text + "\n";
        return true;
    }
    std::string take() { return std::move(m_errors); }

  private:
    std::string m_errors;
};

}  // namespace

TEST(DataBufferFiles, SavesAndLoads) {
    TempDir dir;
    const std::string path = dir.path("f");
    ErrorLog log;
    DataBuffer b;
    b.appendStr("0123456789");
    ASSERT_TRUE(b.saveToFileUtf8(path.c_str(), &log));
    DataBuffer back;
    EXPECT_TRUE(back.loadFileUtf8(path.c_str(), nullptr));
    EXPECT_EQ(stringOf(back), "0123456789");
    // Loading leaves room for 32 bytes behind the 10 that were read.
    EXPECT_EQ(back.getBufSize(), 42u);

    // The length is only a limit: from offset 7 the three bytes up to the end are enough.
    EXPECT_TRUE(back.loadFileChunk(path.c_str(), 7, 100, log));
    EXPECT_EQ(stringOf(back), "789");
    EXPECT_TRUE(back.loadFileChunk(path.c_str(), 2, 3, log));
    EXPECT_EQ(stringOf(back), "234");
    // An offset right at the end fails, as there is no byte left to read.
    EXPECT_FALSE(back.loadFileChunk(path.c_str(), 10, 1, log));
    EXPECT_FALSE(back.loadFileChunk(path.c_str(), -1, 1, log));

    b.clear();
    b.saveToFileUtf8(path.c_str(), &log);
    // An empty file is no error when loaded whole, and it replaces the old content.
    EXPECT_TRUE(back.loadFileUtf8(path.c_str(), &log));
    EXPECT_TRUE(back.empty());
    // Drops the messages of the failed loads above, so that the search below sees only the next
    // one.
    log.take();
    EXPECT_FALSE(back.loadFileUtf8(dir.path("missing").c_str(), &log));
    EXPECT_NE(log.take().find("Failed to open for read."), std::string::npos);
    EXPECT_FALSE(back.loadFileUtf8(dir.dir().c_str(), &log));  // which opens
    EXPECT_TRUE(back.empty());
}

TEST(DataBufferFiles, HeaderPrefixedFiles) {
    TempDir dir;
    const std::string path = dir.path("f");
    // The first four bytes, lowest first, tell where the body begins and count themselves: 7
    // stands for a header of 7 - 4 = 3 bytes. With the limit of 100 used below, 0x65 = 101 is
    // refused at once, while 0x64 = 100 is allowed but asks for 96 bytes where the file has 4
    // more.
    const struct {
        std::string file;
        // The two loaders differ for a size of 4, a header without bytes: loading header and body
        // fails, loading the header alone succeeds. A file too short for the size itself succeeds
        // with both, though it is logged.
        bool bodyOk, headerOk;
        const char *header, *body, *error;
    } cases[] = {
        {std::string("\7\0\0\0", 4) + "abcBODY", true, true, "abc", "BODY", ""},
        {std::string("\7\0\0\0", 4) + "abc", true, true, "abc", "", ""},
        {std::string("\4\0\0\0", 4) + "BODY", false, true, "", "", "Invalid header size"},
        {std::string("\x65\0\0\0", 4) + "BODY", false, false, "", "", "Invalid header size"},
        {std::string("\x64\0\0\0", 4) + "BODY", false, false, "", "", "Failed to read the entire header"},
        {"abc", true, true, "", "", "File is empty or too small"},
    };
    for (auto& c : cases) {
        ErrorLog log;
        DataBuffer file, header, body, headerOnly;
        file.append(c.file.data(), c.file.size());
        ASSERT_TRUE(file.saveToFileUtf8(path.c_str(), &log));
        EXPECT_EQ(body.loadFileWithHeaderUtf8(path.c_str(), header, 100, &log), c.bodyOk);
        EXPECT_EQ(stringOf(header), c.header);
        EXPECT_EQ(stringOf(body), c.body);
        EXPECT_NE(log.take().find(c.error), std::string::npos);
        EXPECT_EQ(headerOnly.loadCacheHeaderUtf8(path.c_str(), 100, &log), c.headerOk);
        EXPECT_EQ(stringOf(headerOnly), c.header);
    }
}
