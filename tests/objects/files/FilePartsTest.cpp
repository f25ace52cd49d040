/*
 * Checks the ClsFileAccess calls that handle a file in pieces: splitting and joining, block ids,
 * fragments between markers, and replacing text in place. Fragments are read from the open file
 * and need repeated calls, while splitting, joining and replacing take paths. Several cases are
 * built so that a marker or a character lies across a boundary.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <string>

#include "objects/ClsStringBuilder.h"
#include "objects/files/ClsFileAccess.h"
#include "support/TempDir.h"
#include "support/Texts.h"

namespace {

using X = XString;

class FileParts : public testing::Test {
  protected:
    X path(const std::string& name) const { return X(dir.path(name).c_str()); }
    // The fragments with a bar behind each.
    std::string fragments(const char* begin, const char* end, const char* charset) {
        std::string all;
        ClsStringBuilder sb;
        // A result of 1 means a fragment was found, 0 that none is left and -1 an error. The first
        // argument starts the search anew and must be false afterwards, or the same fragment would
        // come again.
        for (bool first = true; file.ReadNextFragment(first, X(begin), X(end), X(charset), sb) == 1; first = false) {
            all += std::string(sb.m_str.getUtf8()) + "|";
            sb.Clear();
        }
        // Asking again after the end stays at 0.
        EXPECT_EQ(file.ReadNextFragment(false, X(begin), X(end), X(charset), sb), 0);
        return all;
    }
    TempDir dir;
    ClsFileAccess file;
};

TEST_F(FileParts, SplitAndPutTogether) {
    std::string text;
    // 250 different numbers of ten digits make 2500 bytes, so lost or swapped parts can't go
    // unnoticed. Parts of 1000 bytes give two full ones and one of 500.
    for (int i = 0; i < 250; ++i) text += std::to_string(1000000000 + i);
    dir.write("f", text);
    const X here(dir.dir().c_str());
    // The blank before the prefix and the dot before the extension are dropped, so the names are
    // part1.spl and so on.
    EXPECT_TRUE(file.SplitFile(path("f"), X(" part"), X(".spl"), 1000, here));
    EXPECT_EQ(TempDir::read(dir.path("part1.spl")), text.substr(0, 1000));
    EXPECT_EQ(TempDir::read(dir.path("part3.spl")), text.substr(2000));
    EXPECT_NE(access(dir.path("part4.spl").c_str(), F_OK), 0);
    EXPECT_TRUE(file.ReassembleFile(here, X("part"), X("spl"), path("whole")));
    EXPECT_TRUE(TempDir::read(dir.path("whole")) == text);

    // Neither way may a file be written over before it is read.
    EXPECT_FALSE(file.SplitFile(path("part2.spl"), X("part"), X("spl"), 100, here));
    EXPECT_FALSE(file.ReassembleFile(here, X("part"), X("spl"), path("part2.spl")));
    EXPECT_EQ(TempDir::read(dir.path("part2.spl")), text.substr(1000, 1000));

    // First a gap is left before part 3, then even the first part is gone. Both must fail without
    // touching the whole file made earlier.
    for (const char* missing : {"part2.spl", "part1.spl"}) {
        unlink(dir.path(missing).c_str());
        EXPECT_FALSE(file.ReassembleFile(here, X("part"), X("spl"), path("whole")));
        EXPECT_TRUE(TempDir::read(dir.path("whole")) == text);
    }
    EXPECT_EQ(symlink("part1.spl", dir.path("part1.spl").c_str()), 0);  // is there, but can't be opened
    EXPECT_FALSE(file.ReassembleFile(here, X("part"), X("spl"), path("whole")));

    EXPECT_FALSE(file.SplitFile(path("f"), X("p"), X("x"), 0, here));
    // A slash in the extension would lead the parts into another directory.
    EXPECT_FALSE(file.SplitFile(path("f"), X("p"), X("x/y"), 1000, here));
    EXPECT_FALSE(file.ReassembleFile(here, X("p"), X("x/y"), path("whole")));
    dir.write("empty", "");
    // An empty file has nothing to split, which is a success without a part.
    EXPECT_TRUE(file.SplitFile(path("empty"), X("p"), X("x"), 10, here));
    EXPECT_NE(access(dir.path("p1.x").c_str(), F_OK), 0);
}

TEST_F(FileParts, BlockIds) {
    // The index is padded with zeros to the length and then encoded: 7 at length 5 becomes
    // "00007", in hex 3030303037. An index with more digits than the length fails, as does a
    // negative length.
    static const struct {
        int index, length;
        const char *encoding, *id;
    } cases[] = {
        {7, 5, "base64", "MDAwMDc="}, {7, 5, "hex", "3030303037"}, {42, 6, "hex", "303030303432"},
        {123456, 5, "hex", nullptr},  {1, -1, "hex", nullptr},
    };
    for (const auto& c : cases) {
        X out("old");
        EXPECT_EQ(file.GenBlockId(c.index, c.length, X(c.encoding), out), c.id != nullptr);
        EXPECT_STREQ(out.getUtf8(), c.id ? c.id : "");
    }
}

TEST_F(FileParts, FragmentsBetweenMarkers) {
    // The first length is more than 64 KiB. The second puts the three bytes of "<i>" at offsets
    // 65534 to 65536, across the 64 KiB border.
    const std::string gap(70000, 'x'), straddling(65534, 'y');
    // A begin marker like a tag also matches with attributes, but not as the start of a longer
    // name such as "<it/>". An end marker is used up by its fragment: in "a|b|c|d" the second bar
    // doesn't open another. A begin without an end yields nothing.
    const struct {
        std::string text;
        const char *begin, *end, *charset;
        std::string fragments;
    } cases[] = {
        {"<r><i>1</i><i>2</i></r>", "<i>", "</i>", "utf-8", "<i>1</i>|<i>2</i>|"},
        {"<it/><i\na='1'>1</i><i>2</i>", "<i>", "</i>", "utf-8", "<i\na='1'>1</i>|<i>2</i>|"},
        {gap + "<i>1</i>" + gap + "<i>2" + gap + "</i>", "<i>", "</i>", "ansi", "<i>1</i>|<i>2" + gap + "</i>|"},
        {straddling + "<i>" + straddling.substr(3) + "</i>", "<i>", "</i>", "utf-8",
         "<i>" + straddling.substr(3) + "</i>|"},
        {"a|b|c|d", "|", "|", "utf-8", "|b||"},
        {"-x--", "-", "--", "utf-8", "-x--|"},
        {"<i>1", "<i>", "</i>", "utf-8", ""},
        // Two characters whose halves make a "<" between them.
        {std::string("\0<\0<\0\0<\0i\0>\0\xE4\0<\0/\0i\0>\0", 22), "<i>", "</i>", "utf-16le", "<i>\xC3\xA4</i>|"},
    };
    for (const auto& c : cases) {
        dir.write("f", c.text);
        ASSERT_TRUE(file.OpenForRead(path("f")));
        EXPECT_TRUE(fragments(c.begin, c.end, c.charset) == c.fragments) << c.text.substr(0, 40);
    }
    ClsStringBuilder sb;
    EXPECT_EQ(file.ReadNextFragment(true, X(""), X("x"), X("utf-8"), sb), -1);
    file.FileClose();
    EXPECT_EQ(file.ReadNextFragment(true, X("x"), X("x"), X("utf-8"), sb), -1);
}

TEST_F(FileParts, ReplacesTextInFiles) {
    const std::string mark16("\xFF\xFE", 2);
    // A byte order mark outweighs the charset passed in. Matches don't overlap, so "aaa" holds
    // "aa" once. In UTF-16 they must start on a whole character: the third text has the bytes of
    // "a" at an odd offset, which doesn't count.
    const struct {
        std::string text;
        const char *charset, *from, *to;
        int count;
        std::string result;
    } cases[] = {
        {"aaa b", "utf-8", "aa", "", 1, "a b"},
        {"\xE4-\xE4", "windows-1252", "\xC3\xA4", "ae", 2, "ae-ae"},
        {mark16 + std::string("\0a\0b\0", 5) + "\0", "utf-8", "a", "\xC3\xA4", 0, ""},
        {mark16 + std::string("a\0b\0", 4), "utf-8", "b", "\xC3\xA4", 1, mark16 + std::string("a\0\xE4\0", 4)},
        {"\xEF\xBB\xBF\xC3\xA4", "windows-1252", "\xC3\xA4", "b", 1,
         "\xEF\xBB\xBF"
         "b"},
        {std::string("\0\0\xFE\xFF\0\0\0a", 8), "utf-8", "a", "b", 1, std::string("\0\0\xFE\xFF\0\0\0b", 8)},
        {"abc", "utf-8", "", "x", -1, ""},
        {"abc", "iso-8859-1", "\xE4\xB8\xAD", "x", -1, ""},
    };
    for (const auto& c : cases) {
        dir.write("f", c.text);
        EXPECT_EQ(file.ReplaceStrings(path("f"), X(c.charset), X(c.from), X(c.to)), c.count);
        // With nothing replaced or an error, the file must keep its bytes.
        EXPECT_TRUE(TempDir::read(dir.path("f")) == (c.count > 0 ? c.result : c.text));
    }
    EXPECT_EQ(file.ReplaceStrings(path("f"), X("utf-8"), X(""), X("b")), -1);
    EXPECT_TRUE(has(lastErrorText(file), "str1 is empty."));
    EXPECT_TRUE(has(lastErrorText(file), "cause: The text to replace is empty."));
    EXPECT_EQ(file.ReplaceStrings(path("missing"), X("utf-8"), X("a"), X("b")), -1);
}

}  // namespace
