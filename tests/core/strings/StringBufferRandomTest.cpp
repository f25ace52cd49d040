/*
 * Feeds generated texts to StringBuffer and checks properties instead of fixed results. One test
 * compares entity decoding with a slower sequence of replacements, one compares record values
 * before and after a delimiter change, and one runs many operations just to see that the buffer
 * stays well formed. Each draws its texts from its own Pieces, and the trace or message shows the
 * text that failed.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <functional>
#include <random>

#include "core/containers/ExtPtrArraySb.h"
#include "core/strings/StringBuffer.h"

// Texts put together at random from what the parsers look for. ZV_RANDOM_ROUNDS raises their number.

namespace {

// A value that isn't a number reads as 0, and then the loops don't run at all.
int rounds() {
    const char* wanted = getenv("ZV_RANDOM_ROUNDS");
    return wanted ? atoi(wanted) : 3000;
}

// The fixed seed gives the same texts on each run, so a failure can be repeated. The generator is
// used directly with "%" because the standard's distributions may differ between libraries. The
// list must not be empty, and a piece listed twice comes up twice as often.
class Pieces {
  public:
    explicit Pieces(std::vector<const char*> pieces) : m_pieces(std::move(pieces)) {}
    StringBuffer next() {
        StringBuffer text;
        // Takes 0 to 39 pieces, so empty texts occur too.
        for (unsigned int n = m_random() % 40; n > 0; --n) text.append(m_pieces[m_random() % m_pieces.size()]);
        return text;
    }

  private:
    std::mt19937 m_random{1};
    std::vector<const char*> m_pieces;
};

// One pass over the text gives what replacing one entity after the other gives.
TEST(StringBufferRandom, EntitiesAreDecodedInOrder) {
    Pieces pieces({"&", "&", "amp;", "amp;", "lt;", "quot;", "apos;", "eacute;", "#8482;", ";", "a"});
    for (int i = rounds(); i > 0; --i) {
        StringBuffer decoded = pieces.next();
        StringBuffer expected(decoded);
        // Recorded before the replacements below, so a failure shows the raw text.
        SCOPED_TRACE(expected.getString());
        // The order is the rule under test. Quotes go before "&amp;", so "&amp;quot;" stops at
        // "&quot;"; "&lt;" goes after it, so "&amp;lt;" becomes "<". The last "&amp;" pass turns
        // "&amp;amp;lt;" into "&lt;", which nothing decodes further.
        expected.replaceAllWithUcharUtf8("&quot;", '"');
        expected.replaceAllWithUcharUtf8("&apos;", '\'');
        expected.replaceAllWithUcharUtf8("&amp;", '&');
        expected.replaceAllWithUcharUtf8("&lt;", '<');
        // 0x99 is the trademark sign in Windows-1252, the character U+2122, or 8482.
        expected.replaceAllWithUcharUtf8("&#8482;", 0x99);
        expected.replaceAllWithUcharUtf8("&eacute;", 0xE9);
        expected.replaceAllWithUcharUtf8("&amp;", '&');
        decoded.decodeAllXmlSpecialUtf8();
        ASSERT_STREQ(decoded.getString(), expected.getString());
    }
}

// Changing the delimiter keeps every value of a record.
TEST(StringBufferRandom, RecordsKeepTheirValues) {
    // The new delimiter is also a piece, so values may already contain it and would fall apart
    // after the change unless quoted.
    Pieces pieces({",", ",", ";", "\"", "\"", "a", "b"});
    for (int i = rounds(); i > 0; --i) {
        StringBuffer record = pieces.next();
        SCOPED_TRACE(record.getString());
        // An odd number of quotes leaves a value open, so its columns aren't well defined; such
        // texts and empty ones are skipped.
        if (record.countCharOccurances('"') % 2 || record.getSize() == 0) continue;
        StringBuffer changed(record);
        ASSERT_TRUE(changed.changeDelimiter(',', ';', true, false));
        SCOPED_TRACE(changed.getString());
        unsigned int count = record.countColumns(',', true, false);
        // Checked first, because the loop below uses one index for both records.
        ASSERT_EQ(changed.countColumns(';', true, false), count);
        for (unsigned int n = 0; n < count; ++n) {
            StringBuffer before;
            StringBuffer after;
            record.getNthDelimited(n, ',', true, false, before);
            changed.getNthDelimited(n, ';', true, false, after);
            ASSERT_STREQ(after.getString(), before.getString());
        }
    }
}

// Nothing reads or writes outside the text; the sanitizers watch.
TEST(StringBufferRandom, OperationsStayInsideTheText) {
    // Openings and endings are separate pieces, so sequences often break off or lack their start.
    Pieces pieces({"&#x", "&#",   "41",      ";",     "\\",     "u",      "d83d", "%", "\"", "<a",
                   "</a", ">",    "http://", "<body", "\x1B$B", "\x1B(B", "{$",   "}", "\r", "\n",
                   " ",   "\xC3", "\xFF",    "s",     "ies",    "=",      ",",    "--"});
    std::function<void(StringBuffer&)> operations[] = {
        [](auto& sb) { sb.decodeAllXmlSpecialUtf8(); },
        [](auto& sb) { sb.decodeAllXmlSpecialIso(); },
        [](auto& sb) { sb.encodeXMLSpecial(); },
        [](auto& sb) { sb.autoLinkUrls(); },
        [](auto& sb) { sb.nonAwsNormalizeQueryParamValue(); },
        [](auto& sb) { sb.jsonEscape(); },
        [](auto& sb) { sb.unpluralize(); },
        [](auto& sb) { sb.toCRLF(); },
        [](auto& sb) { sb.removeDelimited("<a", "</a", false); },
        [](auto& sb) { sb.replaceAllOccurancesBetween("<a", "</a", "\"", "'"); },
        [](auto& sb) {
            // Decoding goes to a separate buffer, since the input is read from sb itself.
            StringBuffer out;
            StringBuffer::jsonDecode(sb.getString(), sb.getSize(), out);
            sb.takeSb(out);
        },
        [](auto& sb) {
            // One array collects the results of all four calls and frees them at the end.
            ExtPtrArraySb runs;
            runs.m_ownsObjects = true;
            sb.iso2022Replace(runs);
            sb.tokenize(runs, "=;");
            sb.splitUsingBoundary("--", runs, 0);
            sb.splitByLineEndings(runs, true, true);
        },
    };
    // A tenth of the rounds, 300 by default, because each text goes through the whole list of
    // operations. Fewer than ten rounds leave nothing to run.
    for (int i = rounds() / 10; i > 0; --i) {
        StringBuffer text = pieces.next();
        for (auto& operation : operations) {
            // A fresh copy each time, so one operation's changes don't reach the next and a
            // failure depends on the text alone.
            StringBuffer sb(text);
            operation(sb);
            ASSERT_FALSE(sb.isNonTerminated()) << text.getString();
        }
    }
}

}  // namespace
