/*
 * Runs StringBuffer against real files, then against two replacements that work in memory:
 * ISO-2022 runs and environment variables. The file tests share a fixture that creates an empty
 * temporary file before each test and removes it afterwards. They write raw bytes or save through
 * StringBuffer, then read the file back and compare.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <string>

#include "core/containers/ExtPtrArraySb.h"
#include "core/log/LogNull.h"
#include "core/strings/parse/ParseEngine.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"

namespace {

// A file of its own for each test.
class StringBufferFile : public testing::Test {
  protected:
    // mkstemp fills in the X characters, so the name must be a writable array. It also creates and
    // opens the file; just the name is needed, so the descriptor is closed at once.
    void SetUp() override {
        char name[] = "/tmp/stringbuffer.XXXXXX";
        close(mkstemp(name));
        m_path = name;
    }
    // The result is ignored, so a test may already have removed the file itself.
    void TearDown() override { unlink(m_path.c_str()); }

    // Mode "w" truncates, so each call replaces what the previous case left. Writing by length
    // keeps zero bytes.
    void write(const std::string& bytes) {
        FILE* file = fopen(m_path.c_str(), "w");
        fwrite(bytes.data(), 1, bytes.size(), file);
        fclose(file);
    }

    std::string m_path;
};

// UTF-16 in either byte order becomes UTF-8, and a UTF-8 mark is dropped, except when nothing
// follows it. Bytes with zeros need an explicit length, or std::string would stop at the first
// one. Literals are split where a following letter would be read as part of the hex escape.
TEST_F(StringBufferFile, LoadsWhatTheByteOrderMarkSays) {
    struct {
        std::string bytes;
        std::string text;
    } cases[] = {{std::string("\xFF\xFE"
                              "A\0",
                              4),
                  "A"},
                 {std::string("\xFE\xFF\0A\x26\x3A", 6), "A\xE2\x98\xBA"},
                 {"\xEF\xBB\xBF"
                  "a",
                  "a"},
                 {"\xEF\xBB\xBF", "\xEF\xBB\xBF"},
                 {"", ""}};
    for (auto& c : cases) {
        write(c.bytes);
        StringBuffer sb;
        EXPECT_TRUE(sb.loadFromFile(XString(m_path.c_str()), nullptr));
        EXPECT_EQ(std::string(sb.getString(), sb.getSize()), c.text);
    }
}

TEST_F(StringBufferFile, SavesAppendsAndCompares) {
    StringBuffer sb("ab");
    EXPECT_TRUE(sb.saveToFileUtf8(m_path.c_str(), nullptr));
    EXPECT_TRUE(sb.equalsFileContents(m_path.c_str()));
    EXPECT_TRUE(sb.appendToFileUtf8(m_path.c_str(), nullptr));
    EXPECT_FALSE(sb.equalsFileContents(m_path.c_str()));
    // Loading appends to what the buffer holds: "ab" plus the file's "abab" gives "ababab".
    EXPECT_TRUE(sb.loadFromFile(XString(m_path.c_str()), nullptr));
    EXPECT_STREQ(sb.getString(), "ababab");
    bool loaded = false;
    EXPECT_STREQ(ParseEngine(m_path.c_str(), loaded, nullptr).current(), "abab");
    EXPECT_TRUE(loaded);
}

TEST_F(StringBufferFile, ReportsMissingFiles) {
    // SetUp has already created the file, so it must go first.
    unlink(m_path.c_str());
    StringBuffer sb("ab");
    EXPECT_FALSE(sb.loadFromFile(XString(m_path.c_str()), nullptr));
    EXPECT_FALSE(sb.equalsFileContents(m_path.c_str()));
    EXPECT_EQ(StringBuffer::createFromFileUtf8(m_path.c_str(), nullptr), nullptr);
    EXPECT_STREQ(sb.getString(), "ab");
}

// A run from ESC $ B to ESC ( B moves into the array and leaves a placeholder numbered from 1;
// restoring puts it back. A run that is never closed stays in the text.
TEST(StringBufferIso2022, KeepsRunsAside) {
    const char* texts[][2] = {{"x\x1B$Byz\x1B(Bw", "xZV_ISO2022_1w"},
                              {"\x1B$By\x1B(B\x1B$Bz\x1B(B", "ZV_ISO2022_1ZV_ISO2022_2"},
                              {"B$\x1B$Bz", "B$\x1B$Bz"}};
    for (auto& t : texts) {
        ExtPtrArraySb runs;
        // The array frees the runs stored in it.
        runs.m_ownsObjects = true;
        StringBuffer sb(t[0]);
        sb.iso2022Replace(runs);
        EXPECT_STREQ(sb.getString(), t[1]);
        sb.iso2022Restore(runs);
        EXPECT_STREQ(sb.getString(), t[0]);
    }
}

// An unset variable becomes nothing and a lone percent sign stays. Inserted values aren't scanned
// again: the value ends in "%", so a second look at "value%value%" would find another name between
// the signs.
TEST(StringBufferEnv, ReplacesVariables) {
    setenv("ZV_TEST_NAME", "value%", 1);
    unsetenv("ZV_TEST_NONE");
    const char* texts[][2] = {
        {"x%ZV_TEST_NONE%y", "xy"}, {"%ZV_TEST_NAME%%ZV_TEST_NAME%", "value%value%"}, {"50%", "50%"}};
    for (auto& t : texts) {
        StringBuffer sb(t[0]);
        sb.envReplace();
        EXPECT_STREQ(sb.getString(), t[1]);
    }
}

}  // namespace
