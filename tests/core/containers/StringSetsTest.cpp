#include <gtest/gtest.h>
#include <unistd.h>

#include <random>
#include <set>
#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/containers/_zvParamSet.h"
#include "core/containers/_zvStringTable.h"
#include "core/containers/FileMatchingSpec.h"
#include "core/containers/ScoredStrings.h"
#include "core/containers/StringSeen.h"
#include "core/log/LogNull.h"
#include "core/platform/Portable.h"

namespace {

LogNull noLog;

std::string shown(const _zvParamSet& set) {
    std::string out;
    for (int i = 0; i < set.getNumParams(); ++i) {
        StringBuffer name, value;
        EXPECT_TRUE(set.getParamByIndex(i, name, value));
        out += std::string(name.getString()) + "=" + value.getString() + " ";
    }
    return out;
}

TEST(ParamSet, QueryString) {
    _zvParamSet set;
    EXPECT_TRUE(set.loadUrlQueryParamString("a=1&b=%41%42&c&=x&&a=2=3", false));
    EXPECT_EQ(shown(set), "a=1 b=AB c= a=2=3 ");
    set.clearAllParams();
    set.loadUrlQueryParamString("NAM%C3%89%41=X", true);
    EXPECT_EQ(shown(set), "nam\xC3\x89\x61=X ");
}

TEST(ParamSet, DuplicatesRemovalAndOrder) {
    _zvParamSet set;
    for (const char* value : {"x", "y", "z"}) set.addParam("k", value, true);
    set.addParam("B", "1", true);
    EXPECT_TRUE(set.removeParam("k", false));
    EXPECT_EQ(shown(set), "k=y k=z B=1 ");
    EXPECT_TRUE(set.addParam("k", "new", false));
    EXPECT_EQ(shown(set), "B=1 k=new ");
    set.sortParams(false);
    EXPECT_EQ(shown(set), "k=new B=1 ");
    EXPECT_TRUE(set.copyFrom(set));
    _zvParamSet copy;
    copy.addParam("old", "", true);
    EXPECT_TRUE(copy.copyFrom(set));
    EXPECT_EQ(shown(copy), "k=new B=1 ");
    EXPECT_EQ(copy.hasParam("B"), 1);
    EXPECT_EQ(copy.hasParam("b"), -1);
}

TEST(ParamSet, LaterNamesReplaceEarlierValues) {
    _zvParamSet set;
    set.addParam("ab", "X", true);
    set.addParam("X", "Y", true);
    StringBuffer text("ab");
    set.substituteParams(text);
    EXPECT_STREQ(text.getString(), "Y");
}

TEST(FileMatchingSpec, Decides) {
    static const struct {
        const char *mustMatch, *mustNotMatch, *name;
        bool skipped;
    } cases[] = {
        {"", "", "any", false},
        {"*.txt; *.log", "", "a.TXT", false},
        {"*.txt; *.log", "", "b.log", false},
        {"*.txt; *.log", "", "c.doc", true},
        {"*.txt", "secret*", "secret1.txt", true},
        {"*.txt", "secret*", "notes.txt", false},
        {";", "", "any", true},
        {"", ";", "any", false},
    };
    for (const auto& c : cases) {
        FileMatchingSpec spec;
        spec.m_mustMatch.setFromUtf8(c.mustMatch);
        spec.m_mustNotMatch.setFromUtf8(c.mustNotMatch);
        EXPECT_FALSE(spec.skipFile(c.name));  // nothing counts before the patterns are built
        spec.rebuildMustMatchArrays();
        EXPECT_EQ(spec.skipFile(c.name), c.skipped) << c.mustMatch << " " << c.name;
        EXPECT_FALSE(spec.skipDirectory(c.name));
    }
    FileMatchingSpec spec;
    spec.m_mustMatch.setFromUtf8("*.*");
    spec.rebuildMustMatchArrays();
    EXPECT_EQ(spec.skipFile("README"), !kIsWindows);
    EXPECT_TRUE(spec.skipFile("README", true));  // what would be deleted
    spec.m_mustMatch.clear();
    spec.m_mustNotMatch.setFromUtf8("*.*");
    spec.rebuildMustMatchArrays();
    EXPECT_EQ(spec.skipFile("README", true), kIsWindows);  // what isn't uploaded isn't deleted either
}

TEST(ScoredStrings, SortByNumber) {
    ScoredStrings strings;
    strings.SetScore(10, "b");
    strings.SetScore(-5, "c");
    strings.SetScore(5, "a");
    strings.sortScoredStrings(true);
    EXPECT_STREQ(static_cast<IntStr*>(strings.m_strings.elementAt(1))->m_text.getString(), "a");
    strings.sortScoredStrings(false);
    EXPECT_EQ(static_cast<IntStr*>(strings.m_strings.elementAt(0))->m_score, 10);
}

TEST(StringSeen, AgreesWithASet) {
    StringSeen* seen = StringSeen::createNewObject(1);
    std::set<std::string> expected;
    std::mt19937 random(1);
    for (int i = 0; i < 50000; ++i) {
        std::string text = std::string(300, 'x') + std::to_string(random() % 3000);
        if (random() % 3) {
            EXPECT_EQ(seen->addSeen(text.c_str()), expected.insert(text).second);
        } else {
            seen->removeSeen(text.c_str());
            expected.erase(text);
        }
        ASSERT_EQ(seen->alreadySeenStr(text.c_str()), expected.count(text) == 1);
    }
    EXPECT_TRUE(seen->addSeenStr(nullptr));
    EXPECT_TRUE(seen->alreadySeen(""));
    delete seen;
    EXPECT_EQ(StringSeen::createNewObject(0), nullptr);
}

std::string shown(const _zvStringTable& table) {
    std::string out;
    for (unsigned int i = 0; i < table.numStrings(); ++i) {
        StringBuffer text;
        EXPECT_TRUE(table.getStringUtf8(i, text));
        out += std::string(text.getString()) + "|";
    }
    return out;
}

TEST(StringTable, LinesAndFields) {
    static const struct {
        const char* text;
        bool quotes, escapes;
        const char* fields;
    } cases[] = {
        {"a,b,,c", false, false, "a|b||c|"},
        {"a,", false, false, "a||"},
        {"", false, false, "|"},
        {"\"a,b\",c", true, false, "\"a,b\"|c|"},
        {"\"a,b\",c", false, false, "\"a|b\"|c|"},
        {"a\\,b,\\\"c,d", true, true, "a\\,b|\\\"c|d|"},
        {"a\\", true, true, "a\\|"},
    };
    for (const auto& c : cases) {
        _zvStringTable table;
        EXPECT_TRUE(table.splitToTable(c.text, ',', c.quotes, c.escapes));
        EXPECT_EQ(shown(table), c.fields);
    }
    _zvStringTable lines;
    EXPECT_TRUE(lines.appendStFromUtf8("one\r\n\ntwo\r\nlast"));
    EXPECT_EQ(shown(lines), "one||two|last|");
    EXPECT_FALSE(lines.appendStrToTable(false, ""));
    EXPECT_TRUE(lines.appendStrToTable(true, ""));
    StringBuffer out;
    EXPECT_TRUE(lines.saveStToSbUtf8_2(out, 2, 0, false));
    EXPECT_STREQ(out.getString(), "two\nlast\n\n");
    out.clear();
    EXPECT_TRUE(lines.saveStToSbUtf8_2(out, 3, 4294967295u, true));
    EXPECT_STREQ(out.getString(), "last\r\n\r\n");
    EXPECT_FALSE(lines.getStringUtf8(5, out));
}

TEST(StringTable, FilesInAnyCharset) {
    std::string name = testing::TempDir() + "stringtable" + std::to_string(getpid());
    XString path(name.c_str());
    _zvStringTable table;
    // The second letter has a byte that looks like a line end in UTF-16.
    for (const char* text : {"\xC3\xA4", "\xC4\x8A", ""}) table.appendStrToTable(true, text);
    for (const char* charset : {"utf-8", "utf-16", "utf-32be"}) {
        EXPECT_TRUE(table.saveStToFile(charset, path, noLog));
        _zvStringTable back;
        EXPECT_TRUE(back.appendStFromFile(100, charset, path, noLog));
        EXPECT_EQ(shown(back), shown(table)) << charset;
    }
    EXPECT_FALSE(table.saveStToFile("no such charset", path, noLog));
    EXPECT_FALSE(table.appendStFromFile(1, "utf-8", path, noLog));

    DataBuffer bytes;
    bytes.appendStr(
        "\xEF\xBB\xBF"
        "abcdefg\r\n12345\n\n12\xC3\xA4\xC3\xA4z");
    EXPECT_TRUE(bytes.saveToFileUtf8(name.c_str(), nullptr));
    _zvStringTable pieces;
    EXPECT_TRUE(pieces.appendStFromFile(6, "utf-8", path, noLog));
    EXPECT_EQ(shown(pieces), "abcde|fg|12345|||12\xC3\xA4|\xC3\xA4z|");
    remove(name.c_str());
    EXPECT_FALSE(pieces.appendStFromFile(6, "utf-8", path, noLog));
}

TEST(StringTable, SortsAndFinds) {
    _zvStringTable table;
    for (const char* text : {"b", "A", "ab", "a"}) table.appendStrToTable(true, text);
    table.sortStringTable(true, true);
    EXPECT_EQ(shown(table), "A|a|ab|b|");
    EXPECT_EQ(table.findSubstring2(0, "B", true), -1);
    EXPECT_EQ(table.findSubstring2(0, "B", false), 2);
    EXPECT_EQ(table.findSubstring2(3, "b", true), 3);
    table.sortStringTable(false, false);
    EXPECT_EQ(shown(table).substr(0, 5), "b|ab|");
    for (const char* text : {"\xE3\x82\xA2", "x\xC3\xA2"}) table.appendStrToTable(true, text);
    EXPECT_EQ(table.findSubstring2(0, "\xC3\x82", false), 5);
}

}  // namespace
