/*
 * Puts ClsStringBuilder through edits, extractions, comparisons, appends and file access, and
 * reads the result from its m_str. Three tables hold small cases: a text, a call and what must
 * come of it. Other tests keep one builder alive through many steps and compare it with a running
 * count, a vector of fields or a new builder with the same text, since a wrong remembered length
 * or position would only show then. The file tests compare bytes on disk or warnings in the log;
 * where ANSI bytes are expected, the code page is set first.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <functional>
#include <string>
#include <vector>

#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"
#include "support/AnsiCodePage.h"
#include "support/TempDir.h"

namespace {

using X = XString;
using Sb = ClsStringBuilder;

std::string textOf(const Sb& sb) { return sb.m_str.getUtf8(); }

TEST(StringBuilder, ChangesItsText) {
    static const struct {
        const char* name;
        const char* before;
        // int holds both kinds of answer: a bool as 0 or 1, and the count of a Replace. Calls
        // joined by && must each succeed, those joined by || or + must each give 0.
        std::function<int(Sb&)> change;
        // The count isn't one of replaced strings in each case: ReplaceBetween gives 2 for x<x
        // x>x<x>x<x, one per closed pair of marks, though three x change. The x behind the last,
        // unclosed < stays as it is.
        int result;
        // The ReplaceWord cases show where a word ends: cat is left alone next to é, ж, an
        // underscore or a combining mark, so letters beyond ASCII count too. Lengths are in UTF-16
        // units: Shorten(2) takes just the one character U+1F600 off.
        const char* after;
    } cases[] = {
        {"AppendSb itself", "ab", [](Sb& s) { return s.AppendSb(s); }, 1, "abab"},
        {"AppendLine", "a", [](Sb& s) { return s.AppendLine(X("b"), true) && s.AppendLine(X("c"), false); }, 1,
         "ab\r\nc\n"},
        {"AppendInt", "", [](Sb& s) { return s.AppendInt(-5) && s.AppendInt64(1LL << 40); }, 1, "-51099511627776"},
        {"Prepend", "b",
         [](Sb& s) {
             // The mark EF BB BF in front of the added text is dropped and doesn't become part of
             // the text.
             return s.Prepend(
                 X("\xEF\xBB\xBF"
                   "a"));
         },
         1, "ab"},
        {"put_IntValue", "x",
         [](Sb& s) {
             // Replaces the text by the digits of the number, so the x is gone.
             s.put_IntValue(-12);
             return s.get_IntValue();
         },
         -12, "-12"},
        {"ToCRLF", "a\rb\nc\r\n", [](Sb& s) { return s.ToCRLF(); }, 1, "a\r\nb\r\nc\r\n"},
        {"ToLF", "a\rb\r\n", [](Sb& s) { return s.ToLF(); }, 1, "a\rb\n"},
        {"ToUppercase", "a\xC3\xA9\xD0\xB6", [](Sb& s) { return s.ToUppercase(); }, 1, "A\xC3\x89\xD0\x96"},
        {"Trim", " \r\n a b\t", [](Sb& s) { return s.Trim(); }, 1, "a b"},
        {"TrimInsideSpaces", "  a \r\n\tb ", [](Sb& s) { return s.TrimInsideSpaces(); }, 1, " a b "},
        {"EntityDecode", "&lt;&eacute;&#x416;", [](Sb& s) { return s.EntityDecode(); }, 1, "<\xC3\xA9\xD0\x96"},
        {"Obfuscate", "secret",
         [](Sb& s) {
             s.Obfuscate();
             // Taken between the two calls, so both the change and the way back are tested.
             bool hidden = textOf(s) != "secret";
             s.Unobfuscate();
             return hidden;
         },
         1, "secret"},
        {"PunyEncode", "m\xC3\xBCnchen", [](Sb& s) { return s.PunyEncode(); }, 1, "mnchen-3ya"},
        {"PunyDecode", "no\xC3\xA9", [](Sb& s) { return s.PunyDecode(); }, 0, "no\xC3\xA9"},

        {"Replace", "aXbX", [](Sb& s) { return s.Replace(X("X"), X("--")); }, 2, "a--b--"},
        {"ReplaceNoCase", "aXbx", [](Sb& s) { return s.ReplaceNoCase(X("x"), X("")); }, 2, "ab"},
        {"ReplaceI", "a?", [](Sb& s) { return s.ReplaceI(X("?"), -7); }, 1, "a-7"},
        {"ReplaceFirst", "aXbX", [](Sb& s) { return s.ReplaceFirst(X("X"), X("1")); }, 1, "a1bX"},
        {"ReplaceFirst absent", "a",
         [](Sb& s) { return s.ReplaceFirst(X("X"), X("1")) || s.ReplaceFirst(X(""), X("1")); }, 0, "a"},
        {"ReplaceWord",
         "cat \xD0\xB6 cat, concat \xC3\xA9"
         "cat cat\xD0\xB6",
         [](Sb& s) { return s.ReplaceWord(X("cat"), X("dog")); }, 2,
         "dog \xD0\xB6 dog, concat \xC3\xA9"
         "cat cat\xD0\xB6"},
        {"ReplaceWord absent", "concat cat_ cat\xCC\x88",
         [](Sb& s) { return s.ReplaceWord(X("cat"), X("dog")) + s.ReplaceWord(X(""), X("dog")); }, 0,
         "concat cat_ cat\xCC\x88"},
        {"ReplaceBetween", "x<x x>x<x>x<x", [](Sb& s) { return s.ReplaceBetween(X("<"), X(">"), X("x"), X("yy")); }, 2,
         "x<yy yy>x<yy>x<x"},
        {"ReplaceAllBetween", "<a><b>", [](Sb& s) { return s.ReplaceAllBetween(X("<"), X(">"), X("-"), false); }, 1,
         "<-><b>"},
        {"ReplaceAllBetween and marks", "<a><b>",
         [](Sb& s) { return s.ReplaceAllBetween(X("<"), X(">"), X("-"), true); }, 1, "-<b>"},
        {"ReplaceAfterFinal", "a/b/c", [](Sb& s) { return s.ReplaceAfterFinal(X("/"), X("d")); }, 1, "a/b/d"},
        {"RemoveAfterFinal", "a//b//c", [](Sb& s) { return s.RemoveAfterFinal(X("//")); }, 1, "a//b"},
        {"RemoveBefore", "a//b//c", [](Sb& s) { return s.RemoveBefore(X("//")); }, 1, "b//c"},
        {"Remove without marker", "ab",
         [](Sb& s) { return s.RemoveBefore(X("x")) || s.RemoveAfterFinal(X("")) || s.RemoveAfterFinal(X("x")); }, 0,
         "ab"},
        {"Shorten", "a\xC3\xA9\xF0\x9F\x98\x80", [](Sb& s) { return s.Shorten(2); }, 1, "a\xC3\xA9"},
        {"Shorten all", "abcde", [](Sb& s) { return s.Shorten(-1) && s.Shorten(100); }, 1, ""},
        {"RemoveCharsAt",
         "\xC3\xA9"
         "bcd",
         [](Sb& s) { return s.RemoveCharsAt(1, 2) && s.RemoveCharsAt(-1, 2); }, 1,
         "\xC3\xA9"
         "d"},

        {"SetNth", "a,b", [](Sb& s) { return s.SetNth(3, X("v"), X(","), false, false); }, 1, "a,b,,v"},
        {"SetNth empty", "", [](Sb& s) { return s.SetNth(0, X(""), X(","), false, false); }, 1, ","},
        {"SetNth quoted", "a,\"b,c\",d", [](Sb& s) { return s.SetNth(1, X("x"), X(",;"), true, false); }, 1, "a,x,d"},
        {"SetNth non-ASCII delimiter",
         "\xC2\xA7"
         "1\xC2\xA7\xC3\xA7",
         [](Sb& s) { return s.SetNth(1, X("2"), X("\xC2\xA7"), false, false); }, 1,
         "\xC2\xA7"
         "2\xC2\xA7\xC3\xA7"},
        {"SetNth far", "a",
         [](Sb& s) {
             // SetNth adds the delimiters that are missing, as in a,b,,v. An index past a million
             // is refused, like a negative one, and the text stays as it was.
             return s.SetNth(1000001, X("x"), X(","), false, false) || s.SetNth(-1, X("x"), X(","), false, false);
         },
         0, "a"},

        {"Encode", "\xC3\xA9", [](Sb& s) { return s.Encode(X("hex"), X("iso-8859-1")); }, 1, "E9"},
        {"Decode", "E9", [](Sb& s) { return s.Decode(X("hex"), X("iso-8859-1")); }, 1, "\xC3\xA9"},
        {"DecodeAndAppend", "a", [](Sb& s) { return s.DecodeAndAppend(X("Yg=="), X("?"), X("utf-8")); }, 1, "ab"},
    };
    for (const auto& c : cases) {
        Sb sb;
        sb.SetString(X(c.before));
        EXPECT_EQ(c.change(sb), c.result) << c.name;
        EXPECT_EQ(textOf(sb), c.after) << c.name;
    }
}

TEST(StringBuilder, Extracts) {
    static const struct {
        const char* name;
        const char* before;
        // GetRange takes a start of -3 as 0 and a count of -1 as up to the end. When the range is
        // also to be removed, though, a negative start gives nothing and removes nothing.
        std::function<bool(Sb&, X&)> extract;
        // A missing end mark in GetBetween or a field past the last one is a failure. A field that
        // exists but is empty isn't, and neither is an absent marker in GetBefore, which gives the
        // whole text.
        bool ok;
        // LastNLines counts what follows the last line end as a line: with a, b and a final line
        // feed, the last two lines are b and the empty one behind it.
        const char* out;
        // Null where the text must stay as it was before.
        const char* after;
    } cases[] = {
        {"GetBefore", "a::b::c", [](Sb& s, X& o) { return s.GetBefore(X("::"), true, o); }, true, "a", "b::c"},
        {"GetBefore kept", "a::b", [](Sb& s, X& o) { return s.GetBefore(X("::"), false, o); }, true, "a", "a::b"},
        {"GetBefore absent", "ab", [](Sb& s, X& o) { return s.GetBefore(X("::"), true, o); }, true, "ab", ""},
        {"GetAfterFinal", "a::b::c", [](Sb& s, X& o) { return s.GetAfterFinal(X("::"), true, o); }, true, "c", "a::b"},
        {"GetAfterFinal empty", "ab", [](Sb& s, X& o) { return s.GetAfterFinal(X(""), true, o); }, true, "ab", ""},
        {"GetBetween", "a<b>c", [](Sb& s, X& o) { return s.GetBetween(X("<"), X(">"), o); }, true, "b", "a<b>c"},
        {"GetBetween half", "a<b", [](Sb& s, X& o) { return s.GetBetween(X("<"), X(">"), o); }, false, "", "a<b"},
        {"GetAfterBetween", "<1>x<2>", [](Sb& s, X& o) { return s.GetAfterBetween(X("x"), X("<"), X(">"), o); }, true,
         "2", "<1>x<2>"},
        {"GetAfterBetween rest", "a=b", [](Sb& s, X& o) { return s.GetAfterBetween(X(""), X("="), X(""), o); }, true,
         "b", "a=b"},
        {"GetRange", "abcde", [](Sb& s, X& o) { return s.GetRange(-3, 2, false, o); }, true, "ab", "abcde"},
        {"GetRange to the end", "abcde", [](Sb& s, X& o) { return s.GetRange(3, -1, false, o); }, true, "de", "abcde"},
        {"GetRange removed", "abcde", [](Sb& s, X& o) { return s.GetRange(3, 100, true, o); }, true, "de", "abc"},
        {"GetRange nothing", "abcde", [](Sb& s, X& o) { return s.GetRange(-1, 2, true, o); }, true, "", "abcde"},
        {"LastNLines 1", "a\nb\n", [](Sb& s, X& o) { return s.LastNLines(1, false, o); }, true, "", "a\nb\n"},
        {"LastNLines 2", "a\nb\n", [](Sb& s, X& o) { return s.LastNLines(2, true, o); }, true, "b\r\n", "a\nb\n"},
        {"LastNLines all", "a\r\nb", [](Sb& s, X& o) { return s.LastNLines(9, false, o); }, true, "a\nb", "a\r\nb"},
        {"GetNth quoted", "a,\"b,c\",d", [](Sb& s, X& o) { return s.GetNth(1, X(","), true, false, o); }, true, "b,c",
         nullptr},
        {"GetNth beyond", "a,\"b,c\",d", [](Sb& s, X& o) { return s.GetNth(3, X(","), true, false, o); }, false, "",
         nullptr},
        {"GetNth escaped", "x\\,y,z", [](Sb& s, X& o) { return s.GetNth(0, X(","), false, true, o); }, true, "x,y",
         nullptr},
        {"GetNth empty field", "a,,b", [](Sb& s, X& o) { return s.GetNth(1, X(","), false, false, o); }, true, "",
         nullptr},
        {"GetNth non-ASCII delimiter",
         "\xC3\xA7\xC2\xA7"
         "2",
         [](Sb& s, X& o) { return s.GetNth(0, X("\xC2\xA7"), false, false, o); }, true, "\xC3\xA7", nullptr},
        {"GetEncoded", "\xC3\xA9", [](Sb& s, X& o) { return s.GetEncoded(X("url"), X("utf-8"), o); }, true, "%C3%A9",
         nullptr},
        {"GetEncoded word", "\xC3\xA9", [](Sb& s, X& o) { return s.GetEncoded(X("Q"), X("ISO-8859-1"), o); }, true,
         "=?iso-8859-1?Q?=E9?=", nullptr},
    };
    for (const auto& c : cases) {
        Sb sb;
        // Filled first, so an output that is merely left alone or appended to can't pass.
        X out("old");
        sb.SetString(X(c.before));
        EXPECT_EQ(c.extract(sb, out), c.ok) << c.name;
        EXPECT_STREQ(out.getUtf8(), c.out) << c.name;
        EXPECT_EQ(textOf(sb), c.after ? c.after : c.before) << c.name;
    }
}

TEST(StringBuilder, Compares) {
    AnsiCodePage ansi(1252);
    static const struct {
        const char* name;
        const char* text;
        // With the flag false, case is ignored beyond ASCII as well: É matches é. Letters beyond
        // ASCII don't bound a word either, so tat isn't one in état.
        std::function<bool(const Sb&)> question;
        // Base64 may have line ends and spaces in it, but no further data behind the first =.
        bool answer;
    } cases[] = {
        {"ContentsEqual", "\xC3\x89t\xC3\xA9",
         [](const Sb& s) { return s.ContentsEqual(X("\xC3\xA9t\xC3\xA9"), false); }, true},
        {"ContentsEqual case", "A", [](const Sb& s) { return s.ContentsEqual(X("a"), true); }, false},
        {"Contains", "x\xC3\x89y", [](const Sb& s) { return s.Contains(X("\xC3\xA9"), false); }, true},
        {"Contains case", "x\xC3\x89y", [](const Sb& s) { return s.Contains(X("\xC3\xA9"), true); }, false},
        {"StartsWith", "\xC3\x89t",
         [](const Sb& s) { return s.StartsWith(X("\xC3\xA9"), false) && s.StartsWith(X(""), true); }, true},
        {"EndsWith", "aB", [](const Sb& s) { return s.EndsWith(X("b"), false) && !s.EndsWith(X("b"), true); }, true},
        {"ContainsWord", "a \xC3\x89t\xC3\xA9.",
         [](const Sb& s) { return s.ContainsWord(X("\xC3\xA9t\xC3\xA9"), false); }, true},
        {"ContainsWord part",
         "\xC3\xA9tat a\xD0\xB6"
         "b",
         [](const Sb& s) { return s.ContainsWord(X("tat"), true) || s.ContainsWord(X("ab"), true); }, false},
        {"IsBase64", "AB+/\r\nC= =", [](const Sb& s) { return s.get_IsBase64(); }, true},
        {"IsBase64 text behind", "AB=C", [](const Sb& s) { return s.get_IsBase64(); }, false},
    };
    for (const auto& c : cases) {
        Sb sb;
        sb.SetString(X(c.text));
        EXPECT_EQ(c.question(sb), c.answer) << c.name;
    }
}

// Appends in every form, some of them cut through a character.
TEST(StringBuilder, CountsWhatWasAppended) {
    Sb sb;
    // Counts UTF-16 units alongside: one round adds 2 + 3 + 2 + 3 = 10, so there are 30 after
    // three rounds.
    int expected = 0;
    // The high and the low half of U+1F600, with a zero behind them.
    const uint16_t halves[] = {0xD83D, 0xDE00, 0};
    for (int i = 0; i < 3; ++i) {
        sb.Append(X("ab"));
        EXPECT_EQ(sb.get_Length(), expected += 2);
        sb.Append(X("\xC3\xA9\xF0\x9F\x98\x80"));
        // é is one unit and U+1F600 two, though together they take 6 bytes in UTF-8.
        EXPECT_EQ(sb.get_Length(), expected += 3);
        for (int half = 0; half < 2; ++half) {
            X text;
            // Takes a single unit, from position half. Alone it is no character but still counts
            // as one unit, and the second has to join the first to a whole character.
            text.setFromUtf16N_xe(reinterpret_cast<const unsigned char*>(halves + half), 1);
            sb.Append(text);
            EXPECT_EQ(sb.get_Length(), ++expected);
        }
        sb.AppendLine(X("\xD0\xB6"), true);
        // One unit for ж and two for CR LF.
        EXPECT_EQ(sb.get_Length(), expected += 3);
    }
    // 17 bytes reach into the second round: 2 for ab, 2 for é, 4 and 4 for the whole and the
    // joined character, 2 for ж, 2 for the line end and 1 for the next a.
    EXPECT_EQ(textOf(sb).substr(0, 17), "ab\xC3\xA9\xF0\x9F\x98\x80\xF0\x9F\x98\x80\xD0\xB6\r\na");
    sb.Replace(X("\xC3\xA9"), X("e!"));
    // Each é becomes two characters, and there is one per round, hence 3 more.
    EXPECT_EQ(sb.get_Length(), expected + 3);
}

// What a builder remembers of its text from one call to the next must not show: one with the same text knows nothing.
TEST(StringBuilder, WorksThroughATextAsAFreshOneDoes) {
    using Step = std::function<bool(Sb&, X&)>;
    // Captured by value, as the arguments are gone when the step runs.
    auto field = [](int i, const char* delimiter, bool quoted) -> Step {
        return [=](Sb& s, X& out) { return s.GetNth(i, X(delimiter), quoted, false, out); };
    };
    auto remove = [](int at, int n) -> Step { return [=](Sb& s, X&) { return s.RemoveCharsAt(at, n); }; };
    auto range = [](int at, int n, bool removed) -> Step {
        return [=](Sb& s, X& out) { return s.GetRange(at, n, removed, out); };
    };
    // Ends the text with one more field for either delimiter, the comma and the §.
    const Step add = [](Sb& s, X&) { return s.Append(X(",\xC2\xA7z")); };
    // Changes the length of the first field, so the start of each later one moves.
    const Step edit = [](Sb& s, X&) { return s.SetNth(0, X("longer"), X(","), false, false); };
    // The new string contains the old one and must not be replaced again; the fields move but keep
    // their number.
    const Step replace = [](Sb& s, X&) { return s.Replace(X(","), X(";,")) >= 0; };
    const Step clear = [](Sb& s, X&) { return s.SetString(X("7,8")); };
    // The order is the test: changes come between lookups that go forward, backward or past the
    // end, or switch the delimiter or the quoting, so a remembered position has to be right or
    // dropped by then.
    const std::vector<Step> steps = {field(0, ",", false),
                                     field(2, ",", false),
                                     field(3, ",", true),
                                     field(3, ",", false),
                                     add,
                                     field(5, ",", false),
                                     field(1, ",", false),
                                     edit,
                                     field(2, ",", false),
                                     field(1, "\xC2\xA7", false),
                                     field(2, "\xC2\xA7", 0),
                                     replace,
                                     field(3, ",", false),
                                     remove(0, 1),
                                     field(3, ",", false),
                                     range(0, 3, false),
                                     range(2, 2, true),
                                     remove(0, 3),
                                     range(3, 100, false),
                                     remove(1, 1),
                                     range(1, 1, true),
                                     range(5, 1, false),
                                     field(1, ",", false),
                                     remove(4, 100),
                                     field(0, ",", false),
                                     clear,
                                     field(1, ",", false),
                                     remove(0, 9),
                                     range(0, 1, true),
                                     add};
    // The texts have a quoted comma, characters of two UTF-16 units and a delimiter beyond ASCII,
    // and U+FEFF inside the text, where it is no mark.
    for (const char* text : {"a,b,\"c,d\",e,f",
                             "\xC3\xA9,\xF0\x9F\x98\x80\xF0\x9F\x98\x80,\xC2\xA7"
                             "1\xC2\xA7,x",
                             "a\xEF\xBB\xBF"
                             "b,\xEF\xBB\xBF\xEF\xBB\xBF,c,d,e"}) {
        Sb sb;
        sb.Append(X(text));
        for (size_t i = 0; i < steps.size(); ++i) {
            // Gets the same text before each step and has been through no earlier one, so it shows
            // what the step should do.
            Sb fresh;
            X copy;
            copy.copyFromX(sb.m_str);
            // The UTF-16 form is taken from a copy, so that the check itself doesn't make sb
            // convert its text.
            fresh.m_str.setFromUtf16_xe(copy.getUtf16_xe());
            X out, expected;
            const bool ok = steps[i](sb, out);
            // Whether a step works isn't fixed: one out of range may fail, but then it has to fail
            // for both.
            EXPECT_EQ(ok, steps[i](fresh, expected)) << text << " " << i;
            EXPECT_STREQ(out.getUtf8(), expected.getUtf8()) << text << " " << i;
            EXPECT_EQ(sb.get_Length(), fresh.get_Length()) << text << " " << i;
            EXPECT_EQ(textOf(sb), textOf(fresh)) << text << " " << i;
        }
    }
}

TEST(StringBuilder, FindsManyFieldsInAnyOrder) {
    const X comma(",");
    std::vector<std::string> fields;
    Sb sb;
    unsigned int random = 1;
    for (int step = 0; step < 5000; ++step) {
        // Wraps modulo 2 to the power of 32; the start value is fixed, so a failing run can be
        // repeated.
        random = random * 1664525 + 1013904223;
        // The upper five bits give a shift of 0 to 31, so values have between 1 and 10 digits, and
        // overwriting one can move the fields behind it.
        const std::string value = std::to_string(random >> (random >> 27));
        // 0 is right even for the empty list: step 0 adds the first field before the lookup below.
        const size_t at = fields.empty() ? 0 : (random >> 8) % fields.size();
        // Every fifth step appends, which makes 1000 fields in the end; one step in 50 overwrites
        // a field instead.
        if (step % 5 == 0) {
            fields.push_back(value);
            // The value is already in fields here, so a size above 1 means that a comma is needed
            // in front.
            sb.Append(X(((fields.size() > 1 ? "," : "") + value).c_str()));
        } else if (step % 50 == 1) {
            fields[at] = value;
            sb.SetNth(static_cast<int>(at), X(value.c_str()), comma, false, false);
        }
        X out;
        ASSERT_TRUE(sb.GetNth(static_cast<int>(at), comma, false, false, out));
        ASSERT_EQ(out.getUtf8(), fields[at]) << step;
        // The index just past the last field must fail after each step, even after one that added
        // a field.
        ASSERT_FALSE(sb.GetNth(static_cast<int>(fields.size()), comma, false, false, out));
    }
}

TEST(StringBuilder, AppendsBytes) {
    ClsBinData data;
    Sb sb;
    // Without data even offset 0 lies outside.
    EXPECT_FALSE(sb.AppendBd(data, X("utf-8"), 0, 0));
    // Stored as the three bytes 30 E9 32, which the offsets below refer to.
    data.AppendString(X("0\xC3\xA9"
                        "2"),
                      X("iso-8859-1"));
    static const struct {
        // n = 0 means up to the end. A range has to lie within the three bytes: 1 + 3 goes past
        // them, and offset 3 is refused as well, as it points behind the last.
        int offset, n;
        const char* added;
    } cases[] = {{0, 0,
                  "0\xC3\xA9"
                  "2"},
                 {1, 0,
                  "\xC3\xA9"
                  "2"},
                 {0, 2, "0\xC3\xA9"},
                 {1, 3, nullptr},
                 {3, 0, nullptr},
                 {-1, 1, nullptr}};
    for (const auto& c : cases) {
        sb.Clear();
        EXPECT_EQ(sb.AppendBd(data, X("iso-8859-1"), c.offset, c.n), c.added != nullptr) << c.offset;
        // A refused range must add nothing, not even the part that would fit.
        EXPECT_EQ(textOf(sb), c.added ? c.added : "") << c.offset;
    }
}

TEST(StringBuilder, KeepsFiles) {
    AnsiCodePage ansi(1252);
    TempDir dir;
    const std::string path = dir.path("x");
    X file(path.c_str());
    Sb sb;
    sb.SetString(X("a\xC3\xA9"));
    EXPECT_TRUE(sb.WriteFile(file, X("utf-16"), true));
    // The length is given since the zero bytes would end the string early: 2 bytes of mark and 2
    // for each character.
    EXPECT_EQ(TempDir::read(path), std::string("\xFF\xFE"
                                               "a\0\xE9\0",
                                               6));
    EXPECT_TRUE(sb.WriteFile(file, X(""), true));
    EXPECT_EQ(TempDir::read(path), "a\xE9");
    EXPECT_TRUE(sb.WriteFile(file, X("ansi"), true));
    // In code page 1252 é is the single byte E9, and no mark is written although one is asked for.
    EXPECT_EQ(TempDir::read(path), "a\xE9");
    // The file ends in E9, which in UTF-8 only begins a longer character, so the check fails; as
    // ISO-8859-1 the same bytes load.
    EXPECT_FALSE(sb.LoadFile(file, X("utf-8-verify")));
    EXPECT_EQ(textOf(sb), "");
    EXPECT_TRUE(sb.LoadFile(file, X("iso-8859-1")));
    EXPECT_EQ(textOf(sb), "a\xC3\xA9");

    // A text that the charset can't hold leaves the file alone.
    sb.SetString(X("x\xD0\x96"));
    // Ж is in neither charset. The old bytes are still expected afterwards, so the file may not be
    // emptied before the conversion has worked.
    EXPECT_FALSE(sb.WriteFile(file, X("us-ascii"), false));
    EXPECT_FALSE(sb.WriteFile(file, X("windows-1252"), false));
    EXPECT_FALSE(sb.WriteFileIfModified(file, X("us-ascii"), false));
    EXPECT_EQ(TempDir::read(path), "a\xE9");

    // This call writes, so that file and text agree when the second one comes.
    EXPECT_TRUE(sb.WriteFileIfModified(file, X("utf-8"), false));
    // Two things would show a write: the file is read-only, and its time is set to one second
    // after the epoch. The permission alone isn't enough, as root may write anyway.
    ASSERT_EQ(chmod(path.c_str(), 0400), 0);
    timespec times[] = {{1, 0}, {1, 0}};
    ASSERT_EQ(utimensat(AT_FDCWD, path.c_str(), times, 0), 0);
    EXPECT_TRUE(sb.WriteFileIfModified(file, X("utf-8"), false));
    struct stat info;
    ASSERT_EQ(stat(path.c_str(), &info), 0);
    // The contents were the same, so the file must not have been touched and keeps its old time.
    EXPECT_EQ(info.st_mtime, 1);
}

TEST(StringBuilder, WritesAnsiWithoutAMark) {
    // ANSI is UTF-8 here, so ansi and utf-8 give the same bytes for é, and only the mark EF BB BF
    // tells them apart.
    const AnsiCodePage ansi(65001);
    const TempDir dir;
    const X file(dir.path("x").c_str());
    Sb sb;
    sb.SetString(X("\xC3\xA9"));
    // Only the first element names std::pair; it settles the type for the others.
    for (const auto& [charset, bytes] :
         {std::pair{"", "\xC3\xA9"}, {"ansi", "\xC3\xA9"}, {"utf-8", "\xEF\xBB\xBF\xC3\xA9"}}) {
        EXPECT_TRUE(sb.WriteFile(file, X(charset), true));
        EXPECT_EQ(TempDir::read(dir.path("x")), bytes);
        // Must neither add a mark to the ansi file nor take it from the utf-8 one.
        EXPECT_TRUE(sb.WriteFileIfModified(file, X(charset), true));
        EXPECT_EQ(TempDir::read(dir.path("x")), bytes);
    }
}

TEST(StringBuilder, TellsOfBytesThatAreNoText) {
    const TempDir dir;
    static const struct {
        const char* charset;
        const char* bytes;
        // A byte that doesn't fit is no failure: loading succeeds, and only the log tells of it.
        // In shift_jis 82 A0 is one character, but a space can't follow 82.
        const char* warning;  // null for none
    } cases[] = {
        {"utf-8", "\xEF\xBB\xBF\xC3\xA4\n\xF0\x9F\x98\x80", nullptr},
        {"utf-8", "\xC3\xA4\xE4", nullptr},  // which is kept
        {"us-ascii", "a\xE9", "are missing from the text."},
        {"shift_jis", "\x82\xA0", nullptr},
        {"shift_jis", "\x82\xA0\x82 ", "are missing from the text."},
    };
    for (const auto& c : cases) {
        Sb sb;
        ClsBinData data;
        X fromFile, fromBytes, text;
        const X file(dir.write("a.txt", c.bytes).c_str());
        EXPECT_TRUE(sb.LoadFile(file, X(c.charset)));
        sb.get_LastErrorText(fromFile);
        EXPECT_TRUE(data.LoadFile(file));
        // The same bytes go through ClsBinData too, which has to warn in the same cases.
        EXPECT_TRUE(data.GetString(X(c.charset), text));
        data.get_LastErrorText(fromBytes);
        for (const X* log : {&fromFile, &fromBytes}) {
            const char* const warning = strstr(log->getUtf8(), "warning: ");
            // The expected words must come behind the first warning, and where none is expected
            // there may be no warning of any kind.
            EXPECT_TRUE(c.warning ? warning && strstr(warning, c.warning) : !warning) << c.bytes << log->getUtf8();
        }
    }
}

}  // namespace
