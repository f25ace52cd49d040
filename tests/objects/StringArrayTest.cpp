/*
 * Drives ClsStringArray through changes, searches, line files and serialised text. fill builds a
 * list from one string with | between the entries and textOf turns a list back into one, so a
 * small case is a before, a change and an after. A long random run compares the class with a
 * std::vector through thousands of removals and insertions, with and without lookups in between.
 * At the end two threads join two lists in opposite directions.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "core/strings/XString.h"
#include "objects/ClsStringArray.h"
#include "support/AnsiCodePage.h"
#include "support/TempDir.h"

namespace {

using X = XString;
using Array = ClsStringArray;

// An empty list and a list of one empty string look alike here, so tests in which that matters
// check get_Count() too.
std::string textOf(const Array& strings) {
    X out;
    strings.toDelimitedString("|", out);
    return out.getUtf8();
}

// SplitAndAppend drops empty parts, so a list with empty strings can't be built this way.
void fill(Array& strings, const char* joined) { strings.SplitAndAppend(X(joined), X("|")); }

TEST(StringArray, ChangesItsStrings) {
    // Positions outside the list aren't errors for InsertAt and ReplaceAt, which then append: y at
    // -5 and z at 9 both land behind b. RemoveAt refuses them, whereas Remove succeeds even if
    // nothing is equal.
    static const struct {
        const char* name;
        const char* before;
        std::function<bool(Array&)> change;
        bool ok;
        const char* after;
    } cases[] = {
        {"InsertAt", "a|b",
         [](Array& s) { return s.InsertAt(1, X("x")) && s.InsertAt(-5, X("y")) && s.InsertAt(9, X("z")); }, true,
         "a|x|b|y|z"},
        {"Prepend", "a", [](Array& s) { return s.Prepend(X("x")); }, true, "x|a"},
        {"ReplaceAt", "a|b", [](Array& s) { return s.ReplaceAt(0, X("x")) && s.ReplaceAt(7, X("y")); }, true, "x|b|y"},
        {"SplitAndAppend", "",
         [](Array& s) {
             s.SplitAndAppend(X("||a||b|"), X("|"));
             return true;
         },
         true, "a|b"},
        {"SplitAndAppend without boundary", "",
         [](Array& s) {
             s.SplitAndAppend(X("ab"), X(""));
             return true;
         },
         true, "ab"},
        {"RemoveAt", "a|b|c", [](Array& s) { return s.RemoveAt(1) && !s.RemoveAt(2) && !s.RemoveAt(-1); }, true, "a|c"},
        {"Remove", "a|b|a|A", [](Array& s) { return s.Remove(X("a")) && s.Remove(X("none")); }, true, "b|A"},
        {"Sort", "b|a|\xC3\xA9|B",
         [](Array& s) {
             // Sorted by bytes: B is 0x42, a is 0x61, and é begins with 0xC3.
             s.Sort(true);
             return true;
         },
         true, "B|a|b|\xC3\xA9"},
        {"Union with itself", "a|b",
         [](Array& s) {
             // The list grows while it is being read; only the two entries it had at the start may
             // be added.
             s.Union(s);
             return true;
         },
         true, "a|b|a|b"},
        {"Subtract itself", "a|b",
         [](Array& s) {
             s.Subtract(s);
             return true;
         },
         true, ""},
        {"Subtract", "c|a|b|a|d",
         [](Array& s) {
             // Both a go, not just the first, and x, which isn't there, is passed over.
             Array other;
             fill(other, "a|c|x");
             s.Subtract(other);
             return true;
         },
         true, "b|d"},
        {"null", "a",
         [](Array& s) {
             return s.appendUtf8(nullptr) || s.appendAnsi(nullptr) || s.takeSbUtf8(nullptr) || s.appendMime(nullptr) ||
                    s.removeUtf8(nullptr);
         },
         false, "a"},
    };
    for (const auto& c : cases) {
        Array strings;
        fill(strings, c.before);
        EXPECT_EQ(c.change(strings), c.ok) << c.name;
        EXPECT_EQ(textOf(strings), c.after) << c.name;
    }
}

TEST(StringArray, Searches) {
    Array strings;
    fill(strings, "xAB1|ABc|abd|caf\xC3\xA9");
    // With a star the case counts and the pattern has to fit from the first character on: xAB1 and
    // ABc are passed over.
    EXPECT_EQ(strings.FindFirstMatch(X("ab*"), 0), 2);
    EXPECT_EQ(strings.FindFirstMatch(X("AB*1"), 0), -1);
    // Without a star the case doesn't count, so abC finds ABc.
    EXPECT_EQ(strings.FindFirstMatch(X("abC"), 0), 1);
    EXPECT_EQ(strings.Find(X("abd"), -1), 2);
    EXPECT_EQ(strings.Find(X("abd"), 3), -1);
    // Characters are counted, not bytes: café has 4 in 5 bytes.
    EXPECT_EQ(strings.GetStringLen(3), 4);
    EXPECT_EQ(strings.GetStringLen(4), 0);
    StringBuffer found;
    // Works the other way round: it looks for an entry that occurs inside the given text.
    EXPECT_TRUE(strings.findSubstring("xx abc", false, found));
    EXPECT_TRUE(found.equals("ABc"));
    EXPECT_FALSE(strings.findSubstring("xx abc", true, found));
    X last;
    EXPECT_TRUE(strings.Pop(last));
    EXPECT_EQ(strings.get_Count(), 3);
    EXPECT_STREQ(last.getUtf8(), "caf\xC3\xA9");
    strings.Clear();
    EXPECT_FALSE(strings.Pop(last));
    EXPECT_STREQ(last.getUtf8(), "");
}

// Beside a plain list, through thousands of removals and what comes between them.
// Whatever the output holds, in any form: nothing stays of it, also in the memory of a secure one.
TEST(StringArray, ReplacesTheOutput) {
    const std::string longText(300, 'l'), texts[] = {"", "short", "caf\xC3\xA9", longText};
    Array strings;
    for (const std::string& text : texts) strings.appendUtf8(text.c_str());
    for (const std::string& old : texts) {
        // Goes to 4, one past the last entry, where GetString must fail and still clear the
        // output.
        for (int i = 0; i <= 4; ++i) {
            for (bool isWide : {false, true}) {
                X out;
                out.setFromUtf8(old.c_str());
                // Makes the output hold a UTF-16 form as well, which would be stale if only the
                // UTF-8 one were replaced.
                if (isWide) out.getUtf16_xe();
                EXPECT_EQ(strings.GetString(i, out), i < 4);
                const std::string expected = i < 4 ? texts[i] : "";
                EXPECT_EQ(out.getUtf8(), expected);
                EXPECT_EQ(out.getNumChars(), i == 2 ? 4 : expected.size());
                EXPECT_TRUE(out.equalsX(X(expected.c_str())));
                // 301 is the long text and its end mark. When a shorter one replaces it, that
                // memory must have been given back.
                EXPECT_LE(out.getUtf8Sb().memoryUsage(), sizeof(StringBuffer) + (i == 3 ? 301 : 0));
            }
        }
    }
    XBurnAfterUsing secret;
    secret.setFromUtf8("a text that is a secret");
    ASSERT_TRUE(strings.GetString(1, secret));
    // Reads past the end of short in the same buffer: the old text had 23 characters, so 5 + 18
    // covers it, and the zero bytes show that its rest was wiped.
    const std::string rest(secret.getUtf8() + 5, 18);
    EXPECT_EQ(rest, std::string(18, '\0'));
}

// asksOften decides whether lookups come between the changes; without them the list goes through
// long runs of changes with little more than its count being read.
TEST(StringArray, LosesManyStrings) {
    for (bool asksOften : {false, true}) {
        Array strings;
        std::vector<std::string> expected;
        auto add = [&](const std::string& s) {
            strings.appendUtf8(s.c_str());
            expected.push_back(s);
        };
        unsigned int seed = 1;
        // The fixed seed makes each run the same. Unsigned arithmetic wraps by definition, the
        // division takes the better mixed upper bits, and an empty list gives 0 instead of a
        // division by zero.
        auto below = [&seed](size_t n) { return n ? (seed = seed * 1103515245 + 12345) / 65536 % n : 0; };
        // 0 to 499 are in the list twice, so a Remove has equal entries to find.
        for (int i = 0; i < 3000; ++i) add(std::to_string(i % 2500));
        for (int round = 0; round < 6000; ++round) {
            const size_t at = below(expected.size());
            // A copy, since the entry it comes from is erased further down.
            const std::string victim = expected.empty() || round % 7 == 0 ? "absent" : expected[at];
            if (round % 5 == 4) {
                ASSERT_EQ(strings.RemoveAt(static_cast<int>(at)), !expected.empty());
                if (!expected.empty()) expected.erase(expected.begin() + static_cast<long>(at));
            } else {
                ASSERT_TRUE(strings.Remove(X(victim.c_str())));
                expected.erase(std::remove(expected.begin(), expected.end(), victim), expected.end());
            }
            if (round % 3 == 0) add(std::to_string(round % 50));
            // In the second, fourth and sixth thousand each odd round also puts an entry in front;
            // in the others this happens once, at their round 500.
            if (round % 1000 == 500 || (round / 1000 % 2 && round % 2)) {
                const std::string first = std::to_string(round % 90);
                strings.Prepend(X(first.c_str()));
                expected.insert(expected.begin(), first);
            }
            ASSERT_EQ(strings.get_Count(), static_cast<int>(expected.size()));
            if (asksOften && !expected.empty()) {
                const size_t asked = below(expected.size());
                ASSERT_STREQ(strings.getStringUtf8(static_cast<int>(asked)), expected[asked].c_str()) << round;
                ASSERT_EQ(strings.containsUtf8(victim.c_str()),
                          std::find(expected.begin(), expected.end(), victim) != expected.end());
                const auto from = expected.begin() + static_cast<long>(asked);
                const auto found = std::find(from, expected.end(), std::to_string(round % 60));
                // Find must give the first match at or behind asked, counted from the start of the
                // list and not from asked.
                ASSERT_EQ(strings.Find(X(std::to_string(round % 60).c_str()), static_cast<int>(asked)),
                          found == expected.end() ? -1 : found - expected.begin());
            }
            if (round % 997 != 0) continue;
            std::string joined;
            for (const auto& s : expected) joined += (joined.empty() ? "" : "|") + s;
            ASSERT_EQ(textOf(strings), joined) << round;
        }
    }
}

TEST(StringArray, KnowsWhatItHolds) {
    Array strings;
    strings.put_Unique(true);
    EXPECT_TRUE(strings.Append(X("abc")));
    // A duplicate isn't added, yet this counts as success; ABC differs in case and is added.
    EXPECT_TRUE(strings.Append(X("abc")));
    EXPECT_TRUE(strings.Append(X("ABC")));
    EXPECT_EQ(strings.get_Count(), 2);

    strings.put_Unique(false);
    strings.Append(X("abc"));
    // The list was abc, ABC, abc; dropping the first must not make the class forget the last.
    strings.RemoveAt(0);
    EXPECT_TRUE(strings.Contains(X("abc"))) << "an equal one is left";
    strings.ReplaceAt(1, X("x"));
    EXPECT_FALSE(strings.Contains(X("abc")));
    EXPECT_TRUE(strings.Contains(X("x")));
    strings.Append(X(" y "));
    // Trims what is already held, so lookups have to follow the new text.
    strings.put_Trim(true);
    EXPECT_TRUE(strings.Contains(X("y")));
    EXPECT_FALSE(strings.Contains(X(" y ")));
}

TEST(StringArray, NormalisesLineEnds) {
    Array strings;
    strings.Append(X("a\nb\rc"));
    EXPECT_EQ(textOf(strings), "a\r\nb\r\nc");
    // Rewrites the strings held so far. While it's off, new ones keep their own line ends, as the
    // lone return below shows.
    strings.put_Crlf(false);
    EXPECT_EQ(textOf(strings), "a\nb\nc");
    strings.Append(X("a\rb"));
    EXPECT_STREQ(strings.getStringUtf8(1), "a\rb");
    // The switch acts on strings already in the list; the two added after it keep their spaces.
    strings.put_Trim(true);
    strings.appendMime(StringBuffer::createNewSB(" x\r\n"));
    strings.Append(X(" y "));
    EXPECT_STREQ(strings.getStringUtf8(2), " x\r\n");
    EXPECT_STREQ(strings.getStringUtf8(3), " y ");
}

TEST(StringArray, ReadsAndWritesLines) {
    AnsiCodePage ansi(1252);
    TempDir dir;
    static const struct {
        const char* text;
        const char* strings;
        int count;
    } cases[] = {{"a\r\n\r\nb\r\n", "a||b", 3}, {"", "", 0}, {"\n", "", 0}, {"\n\n", "|", 2}, {"a", "a", 1}};
    for (const auto& c : cases) {
        Array strings;
        strings.LoadFromText(X(c.text));
        EXPECT_EQ(textOf(strings), c.strings);
        EXPECT_EQ(strings.get_Count(), c.count);
    }
    static const struct {
        // Built with a length where zero bytes occur, which would end a C string early. The four
        // hold the same two lines: in the ANSI code page, with a UTF-8 mark and a stray zero byte
        // that is dropped, as big-endian UTF-16, and in UTF-8 without a mark, where the charset is
        // named.
        std::string bytes;
        const char* charset;  // null: as LoadFromFile finds it
    } files[] = {{"\xC4\xE9\nb", nullptr},
                 {std::string("\xEF\xBB\xBF\xC3\x84\0\xC3\xA9\r\nb\n", 12), nullptr},
                 {std::string("\xFE\xFF\0\xC4\0\xE9\0\n\0b", 10), nullptr},
                 {"\xC3\x84\xC3\xA9\nb", "utf-8"}};
    for (const auto& f : files) {
        Array strings;
        X path(dir.write("in", f.bytes).c_str());
        EXPECT_TRUE(f.charset ? strings.LoadFromFile2(path, X(f.charset)) : strings.LoadFromFile(path));
        EXPECT_EQ(textOf(strings), "\xC3\x84\xC3\xA9|b");
    }
    {
        // The byte DF followed by e isn't valid UTF-8, and still has to be read as ß. The block
        // ends this code page, so ansi further down means 1252 again.
        const AnsiCodePage unicode(65001);
        Array strings;
        EXPECT_TRUE(strings.LoadFromFile(X(dir.write("in",
                                                     "Stra\xDF"
                                                     "e\nb")
                                               .c_str())));
        EXPECT_TRUE(strings.Contains(X("Straße")));
    }

    Array strings;
    strings.Append(X("a\n"));
    strings.Append(X("\xC3\xA9"));
    const std::string out = dir.path("new/folder/out");
    EXPECT_TRUE(strings.SaveToFile(X(out.c_str())));
    // The first string is held as a, CR, LF, and each string gets a line end of its own, hence the
    // empty line.
    EXPECT_EQ(TempDir::read(out), "a\r\n\r\n\xC3\xA9\r\n");
    EXPECT_TRUE(strings.SaveNthToFile(1, X(out.c_str())));
    EXPECT_EQ(TempDir::read(out), "\xC3\xA9");
    EXPECT_FALSE(strings.SaveNthToFile(2, X(out.c_str())));
    X text;
    EXPECT_TRUE(strings.SaveToText(text));
    EXPECT_STREQ(text.getUtf8(), "a\r\n\xC3\xA9");
    // SaveToText also takes the line end off the string in the list itself, so the saves below
    // write just one.
    EXPECT_STREQ(strings.getStringUtf8(0), "a");
    EXPECT_TRUE(strings.SaveToFile2(X(out.c_str()), X("ansi")));
    EXPECT_EQ(TempDir::read(out), "a\r\n\xE9");
    EXPECT_TRUE(strings.SaveToFile2(X(out.c_str()), X("bom-utf-8")));
    EXPECT_EQ(TempDir::read(out),
              "\xEF\xBB\xBF"
              "a\r\n\xC3\xA9");
    strings.Clear();
    strings.Append(X("\xD0\x96"));
    EXPECT_FALSE(strings.SaveToFile2(X(out.c_str()), X("us-ascii")));
    // Still the 8 bytes of the save before: 3 for the mark, 5 for the text.
    EXPECT_EQ(TempDir::read(out).size(), 8u);
}

TEST(StringArray, Serialises) {
    Array strings, back;
    strings.Append(X(""));
    strings.Append(X("x"));
    strings.Append(X(std::string(100, 'y').c_str()));
    strings.Append(X(""));
    X text;
    EXPECT_TRUE(strings.Serialize(text));
    // Fields are Base64 with commas between: nothing for the first string, which is empty, then
    // eA== for x.
    EXPECT_EQ(std::string(text.getUtf8()).substr(0, 6), ",eA==,");
    EXPECT_TRUE(back.AppendSerialized(text));
    EXPECT_EQ(textOf(back), textOf(strings));
    EXPECT_EQ(back.get_Count(), 4);
    EXPECT_TRUE(back.AppendSerialized(X("")));
    EXPECT_EQ(back.get_Count(), 4);
}

TEST(StringArray, TwoListsJoinFromTwoThreads) {
    Array a, b;
    fill(a, "1|2");
    fill(b, "3");
    // Each thread reads the list that the other one changes. Were each to lock its own list first
    // and then the other's, both could wait forever.
    auto join = [](Array& to, const Array& from) {
        for (int i = 0; i < 200; ++i) {
            to.Union(from);
            while (to.get_Count() > 3) to.RemoveAt(0);
        }
    };
    std::thread other([&] { join(b, a); });
    join(a, b);
    other.join();
    // Only this thread changes a, and b never gets empty, so a has 3 after the last trim.
    EXPECT_EQ(a.get_Count(), 3);
}

}  // namespace
