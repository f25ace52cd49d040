/*
 * Checks how XString stores text: setting it from one encoding and reading it in another,
 * byte-order marks, appending, clearing, and which forms are ready after a call. Strings also get
 * pointers into their own buffers and data they don't own, where overwriting or freeing too early
 * would spoil the text. The AsciiText tests compare the fast ASCII and UTF-16 helpers with known
 * results at many lengths and positions. To catch reads past the end of a text, one of them puts
 * it against a protected page, and another runs this same program again under valgrind.
 */
#include <gtest/gtest.h>
#ifndef _WIN32
#include <sys/mman.h>
#endif
#include <unistd.h>

#include <algorithm>
#include <memory>
#include <string>

#include "core/strings/chars/AsciiText.h"
#include "core/strings/XString.h"
#include "support/AnsiCodePage.h"
#include "support/Command.h"

namespace {

const unsigned char* units(const char16_t* p) { return reinterpret_cast<const unsigned char*>(p); }
// Copies the units up to the first zero, so the result stays valid when x changes later.
std::u16string utf16(const XString& x) { return reinterpret_cast<const char16_t*>(x.getUtf16_xe()); }

const char kMixed[] = "a\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80z";  // one character of each UTF-8 length

TEST(XString, EveryFormGivesTheSameTextWhateverItWasSetFrom) {
    static const struct {
        const char* utf8;
        const char16_t* utf16;
        const wchar_t* wide;
    } texts[] = {
        {"", u"", L""},
        {"plain", u"plain", L"plain"},
        {"a plain text of more than thirty-two characters", u"a plain text of more than thirty-two characters",
         L"a plain text of more than thirty-two characters"},
        {kMixed, u"a\u00E9\u20AC\U0001F600z", L"a\u00E9\u20AC\U0001F600z"},
        {"%PDF-1 caf\xC3\xA9", u"%PDF-1 caf\u00E9", L"%PDF-1 caf\u00E9"},
    };
    for (const auto& text : texts) {
        // Each origin gets a fresh string, so no form is left over from the one before. The wide
        // form is read first and the others after it, whatever conversions that takes.
        for (int from = 0; from < 3; from++) {
            SCOPED_TRACE(std::string(text.utf8) + " from " + std::to_string(from));
            XString x;
            if (from == 0) {
                EXPECT_TRUE(x.setFromUtf8(text.utf8));
            }
            if (from == 1) {
                EXPECT_TRUE(x.setFromUtf16_xe(units(text.utf16)));
            }
            if (from == 2) {
                EXPECT_TRUE(x.setFromWideStr(text.wide));
            }
            EXPECT_EQ(std::wstring(text.wide), x.getWideStr());
            EXPECT_EQ(std::u16string(text.utf16), utf16(x));
            EXPECT_STREQ(text.utf8, x.getUtf8());
            // Sizes are in bytes without the terminating zero. kMixed has 6 units, two of them for
            // the emoji, so 12 bytes here and 1 + 2 + 3 + 4 + 1 = 11 in UTF-8.
            EXPECT_EQ(std::u16string(text.utf16).size() * 2, x.getSizeUtf16());
            EXPECT_EQ(std::wstring(text.wide).size() * sizeof(wchar_t), x.getSizeWideChar());
            EXPECT_EQ(std::string(text.utf8).size(), x.getSizeUtf8());
            EXPECT_EQ(!*text.utf8, x.isEmpty());
        }
    }
}

TEST(XString, AMarkInFrontIsSkippedAndNotObeyed) {
    XString x;
    EXPECT_TRUE(
        x.setFromUtf8("\xEF\xBB\xBF"
                      "A"));
    EXPECT_STREQ("A", x.getUtf8());
    EXPECT_TRUE(x.setFromUtf8N("\xEF\xBB\xBF", 3));
    EXPECT_TRUE(x.isEmpty());
    EXPECT_TRUE(x.setFromUtf8("\xEF\xBD\xB1"));  // shares its first byte only
    EXPECT_EQ(3u, x.getSizeUtf8());
    // The second text starts with the mark as it looks with its bytes swapped. It is skipped as
    // well, but the units behind it are still read in the machine's order.
    for (const char16_t* text : {u"\uFEFF\u0141x", u"\uFFFE\u0141x"}) {
        EXPECT_TRUE(x.setFromUtf16_xe(units(text)));
        EXPECT_EQ(u"\u0141x", utf16(x));
    }
    // The count is in units and includes the mark, so 2 leaves just the "a".
    EXPECT_TRUE(x.setFromUtf16N_xe(units(u"\uFEFF"
                                         u"ab"),
                                   2));
    EXPECT_STREQ("a", x.getUtf8());
    DataBuffer bytes;
    // Three bytes of mark and five of text, with no zero at the end, so the string has to supply
    // its own.
    bytes.append("\xEF\xBB\xBFtaken", 8);
    EXPECT_TRUE(x.takeFromUtf8Db(bytes));
    EXPECT_STREQ("taken", x.getUtf8());
    EXPECT_TRUE(bytes.empty());
}

TEST(XString, CountsCharactersInTheWideFormThatItHolds) {
    AnsiCodePage latin(1252);
    XString x;
    x.setFromAnsi("caf\xE9!");
    EXPECT_EQ(5u, x.getNumChars());
    EXPECT_STREQ("caf\xC3\xA9!", x.getUtf8());
    x.setFromUtf8("\xF0\x9F\x98\x80");
    EXPECT_EQ(2u, x.getNumChars());
    // The answer of getNumChars() depends on this call: the emoji counts as 2 while UTF-16 is held
    // and as 1 once UTF-32 is. A copy takes the wide form along, and the count with it.
    x.getUtf32_xe();
    EXPECT_EQ(1u, x.getNumChars());
    XString y;
    EXPECT_TRUE(y.copyFromX(x));
    EXPECT_EQ(1u, y.getNumChars());
}

TEST(XString, AppendsToWhateverFormIsThere) {
    XString x;
    x.setFromUtf16_xe(units(u"\u20AC"));
    EXPECT_TRUE(x.appendWideStr(L"b"));
    EXPECT_TRUE(x.appendUtf16N_xe(units(u"cd"), 1));
    // The literal is in the machine's own byte order, so this line expects a little-endian
    // machine.
    EXPECT_TRUE(x.appendUtf16_le(units(u"\u00E9")));
    // Appending null succeeds and adds nothing.
    EXPECT_TRUE(x.appendUtf16_xe(nullptr));
    EXPECT_STREQ(
        "\xE2\x82\xAC"
        "bc\xC3\xA9",
        x.getUtf8());
}

TEST(XString, ItsOwnTextMayBeTheArgument) {
    XString x;
    std::string text(200, 'x');
    x.setFromUtf8(("ab" + text).c_str());
    // The source is inside the buffer that is about to be overwritten. The text has to come
    // through whole, less its first character.
    EXPECT_TRUE(x.setFromUtf8(x.getUtf8() + 1));
    EXPECT_EQ("b" + text, x.getUtf8());
    EXPECT_TRUE(x.setFromUtf16_xe(x.getUtf16_xe() + 2));
    EXPECT_EQ(text, x.getUtf8());
    x.setFromUtf16_xe(units(u"\u20AC\u00E9"));
    // The string may need a larger buffer while its old one is still the source. "€é" becomes
    // "€é€é", and the next line drops the first unit, which is two bytes.
    EXPECT_TRUE(x.appendUtf16_xe(x.getUtf16_xe()));
    EXPECT_TRUE(x.setFromUtf16_xe(x.getUtf16_xe() + 2));
    EXPECT_EQ(u"\u00E9\u20AC\u00E9", utf16(x));
    EXPECT_TRUE(x.copyFromX(x));
    EXPECT_EQ(u"\u00E9\u20AC\u00E9", utf16(x));
}

TEST(XString, TakesLargeTextsOverAndLeavesLentOnesAlone) {
    const std::string text(100000, 'x');
    XString x;
    DataBuffer bytes;
    // The size counts the terminating zero, so the buffer already holds a complete C string when
    // it is taken over.
    bytes.append(text.c_str(), static_cast<unsigned int>(text.size() + 1));
    EXPECT_TRUE(x.takeFromUtf8Db(bytes));
    EXPECT_TRUE(bytes.empty());
    EXPECT_TRUE(text == x.getUtf8());
    // Now the buffer only points at the text of x and doesn't own it. Taking it over as if it did
    // would leave x with its own memory released or overwritten.
    bytes.borrowData(x.getUtf8(), x.getSizeUtf8());
    EXPECT_TRUE(x.takeFromUtf8Db(bytes));
    EXPECT_TRUE(text == x.getUtf8());
}

// They are measured before they are converted.
TEST(XString, ConvertsLongTextsWhole) {
    const struct {
        const char* utf8;
        const char16_t* utf16;
    } pieces[] = {{"plain, caf\xC3\xA9 ", u"plain, caf\u00E9 "},
                  {"\xE2\x82\xAC", u"\u20AC"},
                  {"\xF0\x9F\x98\x80", u"\U0001F600"},
                  {kMixed, u"a\u00E9\u20AC\U0001F600z"}};
    // The pieces differ in UTF-8 bytes for each unit: € takes three for one unit, the emoji four
    // for two. A size worked out from the units alone would be wrong for some of them.
    for (const auto& piece : pieces) {
        std::string utf8;
        std::u16string text;
        while (text.size() < 70001) utf8 += piece.utf8, text += piece.utf16;
        XString x;
        EXPECT_TRUE(x.setFromUtf16_xe(units(text.c_str())));
        EXPECT_TRUE(utf8 == x.getUtf8()) << piece.utf8;
        EXPECT_EQ(utf8.size(), x.getSizeUtf8());
        EXPECT_TRUE(x.setFromUtf8(utf8.c_str()));
        EXPECT_TRUE(text == utf16(x)) << piece.utf8;
    }
}

TEST(XString, ModifiedUtf8ReplacesTheUtf8Form) {
    for (bool fromUtf8 : {true, false}) {
        XString x;
        x.setFromUtf8("\xF0\x9F\x98\x80\xC3\xA9");
        if (!fromUtf8) x.setFromUtf16_xe(units(u"\U0001F600\u00E9"));
        // Modified UTF-8 writes each half of a surrogate pair as three bytes of its own: U+1F600
        // is D83D DE00, hence ED A0 BD and ED B8 80. The next line shows that getUtf8() returns
        // this text from then on.
        EXPECT_STREQ("\xED\xA0\xBD\xED\xB8\x80\xC3\xA9", x.getModifiedUtf8());
        EXPECT_STREQ("\xED\xA0\xBD\xED\xB8\x80\xC3\xA9", x.getUtf8());
    }
}

TEST(XString, GivesUnitsInEitherByteOrder) {
    XString x;
    x.setFromUtf8("\xE2\x82\xAC");
    DataBuffer out;
    // The flag asks for a zero unit at the end, so the one character gives four bytes. The second
    // call replaces what out holds and leaves the zero off.
    EXPECT_TRUE(x.getUtf16_le(true, out));
    EXPECT_TRUE(out.equals2("\xAC\x20\0\0", 4));
    EXPECT_TRUE(x.getUtf16_be(false, out));
    EXPECT_TRUE(out.equals2("\x20\xAC", 2));
}

TEST(XString, ClearsAndMinimizes) {
    AnsiCodePage latin(1252);
    XString x;
    for (void (XString::*clear)() :
         {&XString::weakClear, &XString::strongClear, &XString::clear, &XString::secureClear}) {
        x.setFromUtf16_xe(units(u"\u20AC"));
        (x.*clear)();
        EXPECT_TRUE(x.isEmpty());
        EXPECT_STREQ("", x.getUtf8());
        EXPECT_EQ(u"", utf16(x));
    }
    x.setFromAnsi("caf\xE9");
    x.getUtf8();
    x.getUtf16_xe();
    // UTF-8 is the form that stays; ANSI and UTF-16 are dropped and have to be converted again
    // when asked for.
    x.minimizeMemory();
    EXPECT_TRUE(x.getUtf8Ready());
    EXPECT_FALSE(x.getAnsiReady() || x.getUtf16Ready());
    EXPECT_STREQ("caf\xC3\xA9", x.getUtf8());
}

// Lengths around the width of a step, and a character that isn't plain at every place.
TEST(AsciiText, AgreesWithAByteByByteLoop) {
    for (size_t n = 0; n < 70; n++) {
        std::string text(n, 'k');
        // One unit more than the text, filled with '!', so that the end is marked by the zero
        // stored below and not by luck.
        std::u16string wide(n + 1, u'!');
        EXPECT_TRUE(asciiToUnits16(text.data(), n, &wide[0]));
        wide[n] = 0;
        EXPECT_EQ(std::u16string(n, u'k'), wide.substr(0, n));
        EXPECT_EQ(n, units16Length(wide.data()));
        EXPECT_EQ(0u, units16Length(wide.data() + n));
        std::string back(n, '?');
        EXPECT_TRUE(units16ToAscii(wide.data(), n, &back[0]));
        EXPECT_EQ(text, back);
        for (size_t bad = 0; bad < n; bad++) {
            // Zero is refused too. Both bytes of 0x4141 are plain letters, and 0x8041 and 0xFF41
            // have a plain low byte, so a check on single bytes would let them pass.
            for (const int unit : {0, 0x80, 0x4141, 0x8041, 0xFF41}) {
                wide[bad] = static_cast<char16_t>(unit);
                EXPECT_FALSE(units16ToAscii(wide.data(), n, &back[0])) << n << " " << bad << " " << unit;
            }
            wide[bad] = u'k';
            for (char byte : {'\x80', '\xFF'}) {
                text[bad] = byte;
                EXPECT_FALSE(asciiOnly(text.data(), n));
                EXPECT_FALSE(asciiToUnits16(text.data(), n, &wide[0]));
            }
            text[bad] = 'k';
            // The failed conversion may have stopped halfway, so the wide text is made whole again
            // before the next position is tried.
            asciiToUnits16(text.data(), n, &wide[0]);
        }
    }
}

#ifndef _WIN32
// At every alignment, and with what follows out of reach.
TEST(AsciiText, FindsTheEndOfWideText) {
    const size_t page = static_cast<size_t>(sysconf(_SC_PAGESIZE));
    char* pages =
        static_cast<char*>(mmap(nullptr, 2 * page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    ASSERT_NE(MAP_FAILED, pages);
    // A read that touches the second page ends the program, so going past the terminator can't go
    // unnoticed.
    ASSERT_EQ(0, mprotect(pages + page, page, PROT_NONE));
    for (size_t n = 0; n < 40; n++) {
        for (size_t room = 0; room < 17; room++) {
            // Leaves room bytes between the terminator and the protected page. With n = 3 and room
            // = 0 the text starts 8 bytes before it; room up to 16 gives odd addresses as well.
            char* units = pages + page - room - 2 * n - 2;
            memset(units, 'u', 2 * n);
            memset(units + 2 * n, 0, 2);
            EXPECT_EQ(n, units16Length(units)) << room;
        }
    }
    munmap(pages, 2 * page);
}

TEST(AsciiText, DISABLED_UnderValgrind) {
    // Takes each length up to 100 and then steps of 13, which keeps the slow run under valgrind
    // short.
    for (size_t n = 0; n < 2000; n += n < 100 ? 1 : 13) {
        // The block ends right behind the terminator, which the () sets to zero, so one unit read
        // too many is outside the allocation.
        const std::unique_ptr<char16_t[]> text(new char16_t[n + 1]());
        std::fill_n(text.get(), n, u'u');
        EXPECT_EQ(n, units16Length(text.get()));
        XString x;
        // Skipping n % 7 units stays within the text, since that is at most n: for n = 10 it skips
        // 3 and leaves 7.
        x.setFromUtf16_xe(units(text.get() + n % 7));  // at any place in a block
        EXPECT_EQ(n - n % 7, x.getSizeUtf8());
    }
}

// Applications look for their own faults so, and want to see no others.
TEST(SlowAsciiText, ReadsNothingBehindTheText) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "valgrind can't run this build";
#endif
    std::string output;
    // The process id is put in here, so the path names this test program; /proc/self would name
    // whichever process opens it. Valgrind exits with 9 when it finds a memory error, and its
    // output is then shown with the failure.
    EXPECT_EQ(
        runCommand("valgrind -q --error-exitcode=9 /proc/" + std::to_string(getpid()) +
                       "/exe --gtest_also_run_disabled_tests --gtest_filter=AsciiText.DISABLED_UnderValgrind 2>&1",
                   &output),
        0)
        << output;
}
#endif

}  // namespace
