/*
 * Runs long random sequences against simple expectations. The first test applies each operation
 * both to an XString and to a std::u16string that serves as the model, then compares the two as
 * UTF-16. The second builds texts from pieces that mean something to the expression and parameter
 * parsers, and mainly demands that parsing comes to an end. Both generators have fixed seeds, so a
 * failure comes back on the next run with the same number of rounds.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <random>
#include <string>

#include "core/log/LogNull.h"
#include "core/strings/parse/_zvExpression.h"
#include "core/strings/parse/ExpressionTermSource.h"
#include "core/strings/parse/ParamString.h"
#include "core/strings/XString.h"
#include "support/AnsiCodePage.h"

// Operations in random order, and texts put together at random. ZV_RANDOM_ROUNDS raises their number.

namespace {

// The variable replaces the usual number and isn't added to it. Text that is no number makes atoi
// return 0, so the loops don't run at all.
int rounds(int usual) {
    const char* wanted = getenv("ZV_RANDOM_ROUNDS");
    return wanted ? atoi(wanted) : usual;
}

// The pointer is into s and lasts no longer than s does. With a literal as argument, the temporary
// string lives until the end of the full expression, which covers the call it is passed to.
const unsigned char* bytes(const std::u16string& s) { return reinterpret_cast<const unsigned char*>(s.c_str()); }

// Whatever forms the string happens to hold, its text is what a plain list of UTF-16 units has.
TEST(XStringRandom, FormsNeverDisagree) {
    AnsiCodePage latin(1252);
    static const struct {
        const char* utf8;
        const char16_t* utf16;
    } letters[] = {{"a", u"a"},
                   {"B", u"B"},
                   {"\xC3\xA9", u"\u00E9"},
                   {"\xE2\x82\xAC", u"\u20AC"},
                   {"\xE6\x97\xA5", u"\u65E5"},
                   {"\xF0\x9F\x98\x80", u"\U0001F600"},
                   {"plain text of some length", u"plain text of some length"}};
    std::mt19937 random(7);
    const auto below = [&](size_t n) { return static_cast<int>(random() % n); };
    for (int round = rounds(2000); round > 0; round--) {
        XString x, out;
        std::u16string model;
        std::string trace;
        for (int step = 0; step < 20; step++) {
            const int what = below(18);
            const auto& letter = letters[random() % 7];
            // Notes each step before it is carried out, so a failure shows the operations and
            // letters that led to it. A letter is drawn even for operations that don't use one.
            trace += std::to_string(what) + letter.utf8 + " ";
            SCOPED_TRACE(trace);
            // Positions where no character falls apart.
            const size_t n = model.size();
            size_t at = random() % (n + 1);
            // A unit from 0xDC00 to 0xDFFF is the second half of a pair, so the position moves
            // back to the first half. In "a" and an emoji, 2 becomes 1.
            if (at < n && at > 0 && (model[at] & 0xFC00) == 0xDC00) at--;
            switch (what) {
                case 0:
                    x.appendUtf8(letter.utf8), model += letter.utf16;
                    break;
                case 1:
                    x.appendUtf16_xe(bytes(letter.utf16)), model += letter.utf16;
                    break;
                case 2:
                    x.appendAnsi("\xE9x"), model += u"\u00E9x";
                    break;
                case 3:
                    x.setFromUtf16_xe(bytes(letter.utf16)), model = letter.utf16;
                    break;
                case 4:
                    x.setFromUtf8(letter.utf8), model = letter.utf16;
                    break;
                case 5:
                    x.setFromAnsi("caf\xE9"), model = u"caf\u00E9";
                    break;
                case 6:
                    x.prependUtf8(letter.utf8), model = letter.utf16 + model;
                    break;
                case 7:
                    // The count reaches far past the end, which means everything from the position
                    // on.
                    x.removeChunk(static_cast<int>(at), 1 << 30), model.resize(at);
                    break;
                case 8:
                    x.shortenNumChars(static_cast<int>(n - at)), model.resize(at);
                    break;
                case 9:
                    x.appendX(x), model += model;
                    break;
                case 10:
                    x.setFromUtf8(x.getUtf8());
                    break;
                case 11:
                    // Hands the string a pointer into its own UTF-16 text, at two bytes for each
                    // unit, so the source lies in the buffer that is being replaced.
                    x.setFromUtf16_xe(x.getUtf16_xe() + 2 * at), model.erase(0, at);
                    break;
                case 12:
                    out.copyFromX(x), x.weakClear(), x.copyFromX(out);
                    break;
                case 13:
                    x.minimizeMemory();
                    break;
                case 14:
                    x.getWideStr();
                    break;
                case 15:
                    // Code page 1252 can't hold every letter of the table, 日 for one. Asking for
                    // ANSI must not damage the text itself, so the model stays unchanged.
                    x.getAnsi();
                    break;
                case 16:
                    x.getUtf8();
                    break;
                default:
                    x.getSubstring(static_cast<int>(at), -1, out), x.copyFromX(out), model.erase(0, at);
                    break;
            }
            // Appending the string to itself doubles it: 25 units doubled in each of the 19 steps
            // left would come to about 13 million.
            if (model.size() > 4000) x.clear(), model.clear();
            // Asking for one form only leaves the others as they are.
            if (random() % 3 == 0) {
                ASSERT_EQ(model, reinterpret_cast<const char16_t*>(x.getUtf16_xe()));
            }
        }
        ASSERT_EQ(model, reinterpret_cast<const char16_t*>(x.getUtf16_xe())) << trace;
    }
}

// Gives each term its own name as its value, so an expression can be evaluated whatever words it
// contains.
class AnyTerm : public ExpressionTermSource {
  public:
    void supplyTermValue(const char* term, StringBuffer& out) override { out.append(term); }
};

TEST(ParsersRandom, EndOnEveryText) {
    static const char* const pieces[] = {"(",    ")", "\"", "\\", " ", "not",     "and", "or",
                                         "like", "=", "<",  "x",  "*", "<[[0]]>", "\n"};
    std::mt19937 random(3);
    AnyTerm source;
    for (int round = rounds(5000); round > 0; round--) {
        std::string text;
        for (unsigned int n = random() % 30; n > 0; n--) text += pieces[random() % 15];
        // The result isn't looked at, since a random text has no known answer; evaluate() only has
        // to return.
        _zvExpression(text.c_str()).evaluate(source);

        // Without escapes and line ends, what was set aside comes back.
        ParamString params;
        // Odd rounds pass true and are not compared below; there setString() and expand() just
        // have to finish.
        params.setString(text.c_str(), round % 2);
        StringBuffer back(params.getString());
        params.expand(back, true);
        if (round % 2 == 0 && text.find('\n') == std::string::npos && text.find("<[[") == std::string::npos &&
            std::count(text.begin(), text.end(), '"') % 2 == 0) {
            // Texts with "<[[" of their own, a line end or an odd number of quotes are left out,
            // since for them the way back isn't promised.
            ASSERT_EQ(text, back.getString());
        }
    }
}

}  // namespace
