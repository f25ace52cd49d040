/*
 * Checks a table of strings: how text is split into entries, read by index, searched, sorted,
 * loaded from and saved to files, and filled from the keys of a hash map. Several tests compare
 * the whole table as one text through linesOf, which puts a newline after each entry, so an empty
 * entry shows as an empty line. Splitting, Append and AppendFromFile add to what the table holds,
 * which is why a test calls Clear before it starts on new contents.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/containers/_zvHashMap.h"
#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "objects/ClsStringBuilder.h"
#include "objects/ClsStringTable.h"
#include "support/TempDir.h"

namespace {

using X = XString;

// A count of 0 asks for all entries from the first index on. The false gives bare \n line ends,
// where true gives \r\n.
std::string linesOf(ClsStringTable& table) {
    X out;
    EXPECT_TRUE(table.GetStrings(0, 0, false, out));
    return out.getUtf8();
}

TEST(StringTable, SplitsText) {
    // A delimiter between quotes or after a backslash doesn't split when that flag is on, and the
    // marks stay in the entry. Empty text still makes one empty entry. In the last case ç (C3 A7)
    // shares its second byte with the delimiter § (C2 A7), so splitting by single bytes would cut
    // it.
    static const struct {
        const char* text;
        const char* delimiter;
        bool quotes, escapes;
        const char* lines;
    } cases[] = {
        {"a,\"b,c\",,d\\,e", ",", true, true, "a\n\"b,c\"\n\nd\\,e\n"},
        {"a,\"b,c\"", ",;", false, false, "a\n\"b\nc\"\n"},
        {"", ",", false, false, "\n"},
        {"x,", ",", true, true, "x\n\n"},
        {"\xC3\xA7\xC2\xA7\"\xC2\xA7\"\xC2\xA7", "\xC2\xA7", true, false, "\xC3\xA7\n\"\xC2\xA7\"\n\n"},
    };
    for (const auto& c : cases) {
        ClsStringTable table;
        EXPECT_TRUE(table.SplitAndAppend(X(c.text), X(c.delimiter), c.quotes, c.escapes));
        EXPECT_EQ(linesOf(table), c.lines);
    }
}

TEST(StringTable, ReadsItsStrings) {
    ClsStringTable table;
    ClsStringBuilder sb;
    sb.SetString(X("b\r\nA\n -12x"));
    EXPECT_TRUE(table.AppendFromSb(sb));
    // Leading blanks are skipped and the number ends at the x. Text without a number gives 0, an
    // index outside the table -1.
    EXPECT_EQ(table.IntAt(2), -12);
    EXPECT_EQ(table.IntAt(0), 0);
    X out("old");
    EXPECT_TRUE(table.StringAt(1, out));
    // StringAt appends to its output.
    EXPECT_STREQ(out.getUtf8(), "oldA");
    for (int outside : {-1, 3}) {
        EXPECT_EQ(table.IntAt(outside), -1);
        EXPECT_FALSE(table.StringAt(outside, out));
        EXPECT_TRUE(table.GetStrings(outside, 2, true, out));
        EXPECT_STREQ(out.getUtf8(), "");
    }
    // Nine are asked for but two are left, so the count is cut to the end of the table.
    EXPECT_TRUE(table.GetStrings(1, 9, true, out));
    EXPECT_STREQ(out.getUtf8(), "A\r\n -12x\r\n");
    EXPECT_EQ(table.FindSubstring(-1, X("a"), false), 1);
    EXPECT_EQ(table.FindSubstring(0, X("a"), true), -1);
    table.Sort(true, false);
    EXPECT_EQ(linesOf(table), " -12x\nA\nb\n");
    table.Sort(false, true);
    EXPECT_EQ(linesOf(table), "b\nA\n -12x\n");
    table.Clear();
    for (const char* word : {"Ölz", "öla", "ÖLM", "öl", "Zz"}) table.Append(X(word));
    // With false as the second argument case is ignored, beyond ASCII too: otherwise Ö (C3 96)
    // would come before ö (C3 B6).
    table.Sort(true, false);
    EXPECT_EQ(linesOf(table), "Zz\nöl\nöla\nÖLM\nÖlz\n");
}

TEST(StringTable, KeepsFiles) {
    TempDir dir;
    ClsStringTable table;
    X path(dir.write("x", std::string("abc\0def\n", 8)).c_str());  // the zero byte is left out
    EXPECT_TRUE(table.AppendFromFile(4, X("utf-8"), path));
    EXPECT_EQ(linesOf(table), "abc\ndef\n\n");
    EXPECT_FALSE(table.AppendFromFile(1, X("utf-8"), path) || table.AppendFromFile(-1, X("utf-8"), path));
    EXPECT_FALSE(table.AppendFromFile(100, X("klingon"), path));

    table.Clear();
    table.Append(X("\xC3\xA9"));
    table.Append(X("\xE6\x97\xA5"));
    EXPECT_TRUE(table.SaveToFile(X("utf-16"), true, path));
    // The characters take two bytes each, low byte first, while the line ends are the single bytes
    // 0D 0A.
    EXPECT_EQ(TempDir::read(dir.path("x")), std::string("\xE9\0\r\n\xE5\x65\r\n", 8));
    // Back in, and the same lines as others write them.
    EXPECT_TRUE(table.AppendFromFile(100, X("utf-16"), path));
    // Here the file has a byte order mark, line ends of two bytes a character, and no line end
    // after the last entry.
    path.setFromUtf8(dir.write("x", std::string("\xFF\xFE\xE9\0\r\0\n\0\xE5\x65", 10)).c_str());
    EXPECT_TRUE(table.AppendFromFile(100, X("utf-16"), path));
    EXPECT_EQ(linesOf(table), "\xC3\xA9\n\xE6\x97\xA5\n\xC3\xA9\n\xE6\x97\xA5\n\xC3\xA9\n\xE6\x97\xA5\n");
}

TEST(StringTable, ListsKeys) {
    LogNull log;
    _zvHashMap map(0);
    ClsStringTable table;
    map.hashInsertString("a", "1");
    map.hashInsertString("b", "2");
    EXPECT_TRUE(table.appendHashMapKeys(map, log));
    EXPECT_EQ(linesOf(table), "a\nb\n");
}

}  // namespace
