/*
 * Turns file names from bytes in a charset into text and back, and checks that nothing is lost on
 * the way. A byte that the charset can't read becomes the character U+EF00 plus its value, so FC
 * shows as U+EFFC and can be restored. Fixed cases come first, then names whose accents are
 * written in different ways, and last random names in eleven charsets.
 */
#include <gtest/gtest.h>

#include <map>
#include <random>
#include <string>

#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"
#include "core/text/Accents.h"
#include "core/text/NameBytes.h"

namespace {

std::string textOf(const std::string& bytes, const char* charset) {
    StringBuffer text;
    EXPECT_TRUE(appendNameText(bytes.c_str(), charset, text));
    return text.getString();
}

// Leaves the return value of appendNameBytes unchecked, as tests also pass text that the charset
// can't hold.
std::string bytesOf(const std::string& text, const char* charset) {
    StringBuffer bytes;
    appendNameBytes(text.c_str(), charset, bytes);
    return bytes.getString();
}

TEST(NameBytes, ShowsWhatTheCharsetHas) {
    // A name that contains U+EFFC itself has its three bytes marked one by one, or it would come
    // back as the single byte FC. In shift_jis the second byte of 表 is 5C, a backslash, and has to
    // stay part of the character.
    const struct {
        const char *charset, *bytes, *text;
    } cases[] = {
        {"utf-8", "Grüße", "Grüße"},
        {"utf-8", "e\xCC\x81", "e\u0301"},
        {"utf-8", "Gr\374\337e", "Gr\uEFFC\uEFDFe"},
        {"utf-8", "cut\xE6\x96", "cut\uEFE6\uEF96"},
        {"utf-8", "\uEFFC", "\uEFEE\uEFBF\uEFBC"},
        {"utf-8", "\uFEFFa\uFEFF", "\uEFEF\uEFBB\uEFBFa\uFEFF"},
        {"windows-1252", "Gr\374\337e", "Grüße"},
        {"windows-1252", "a文", "a文"},
        {"windows-1252", "x\x81", "x\uEF81"},
        {"windows-1251", "\xFF\xF1\x98", "яс\uEF98"},
        {"shift_jis", "\x95\x5C\xFF.txt", "表\uEFFF.txt"},
        {"shift_jis", "a\x95", "a\uEF95"},
        {"no-such-charset", "\xE9", "\uEFE9"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(textOf(c.bytes, c.charset), c.text) << c.charset;
        EXPECT_EQ(bytesOf(c.text, c.charset), c.bytes) << c.charset << " " << c.text;
    }
    EXPECT_EQ(bytesOf("é文", "windows-1252"), "é文");  // whole, as others would read it
    StringBuffer path, back;
    EXPECT_TRUE(appendPathText("/\xE9/a文//", "windows-1252", path));
    EXPECT_STREQ(path.getString(), "/é/a文//");
    // Each part of a path is converted by itself: é fits and becomes E9, a文 doesn't and stays
    // UTF-8, which the false reports. Slashes are kept, doubled ones too.
    EXPECT_FALSE(appendPathBytes(path, "windows-1252", back));
    EXPECT_STREQ(back.getString(), "/\xE9/a文//");
    EXPECT_EQ(bytesOf("\uEF0Aa\uEF2F", "utf-8"), "\uEF0Aa\uEF2F");  // stand for no line end and no slash
}

TEST(NameBytes, AccentsCompareHoweverTheyAreWritten) {
    const std::pair<const char*, const char*> cases[] = {
        {"é č ệ ά й", "e\u0301 c\u030C e\u0323\u0302 \u03B1\u0301 \u0438\u0306"},
        {"がパ 각가", "か\u3099ハ\u309A \u1100\u1161\u11A8\u1100\u1161"},
        {"a ø Å 𝄞", "a ø A\u030A 𝄞"},
    };
    for (const auto& [composed, decomposed] : cases) {
        EXPECT_STREQ(comparableName(composed).getString(), decomposed);
        // Text that is already decomposed has to stay as it is, or two comparable names could
        // still differ.
        EXPECT_STREQ(comparableName(decomposed).getString(), decomposed);
    }
    // Marks may come in either order: the dot below sorts before the circumflex, so both spellings
    // of ệ give one character. x has no accented form and keeps its mark.
    EXPECT_STREQ(composedText("e\u0302\u0323 \u1EB9\u0302 u\u0301\u031B x\u0301 𝄞각").getString(), "ệ ệ ứ x\u0301 𝄞각");
}

// Whatever the bytes are, the text is one that the application can hold, leads back to them, and is no other name's.
TEST(NameBytes, EveryNameComesBack) {
    std::mt19937 random(3);
    // Five bytes hold the longest piece, four bytes and the closing zero. Pieces can join, as C3
    // and 81 do to Á, and in shift_jis FA 54 and 87 90 are second codes for characters that have
    // another, which must come back as they were.
    const char pieces[][5] = {"a",      "é",    "文",       "\xE9",     "\xC3", "\x81",         "\xBE",  "\xEE",
                              "\uEFFC", "\x5C", "\xFA\x54", "\x87\x90", "𝄞",    "\xED\xA0\x80", "\uFEFF"};
    for (const char* charset : {"utf-8", "ansi", "windows-1252", "windows-1251", "shift_jis", "gb2312", "gb18030",
                                "big5", "euc-jp", "euc-kr", "iso-8859-15"}) {
        std::map<std::string, std::string> known;
        for (int round = 0; round < 400; ++round) {
            std::string bytes;
            for (int n = 1 + random() % 4; n > 0; --n) bytes += pieces[random() % std::size(pieces)];
            const std::string text = textOf(bytes, charset);
            EXPECT_EQ(XString(text.c_str()).getUtf8(), text);
            ASSERT_EQ(bytesOf(text, charset), bytes) << charset << " " << text;
            // try_emplace keeps the first entry for a text, so a second name with the same text
            // shows up as different bytes.
            ASSERT_EQ(known.try_emplace(text, bytes).first->second, bytes);
        }
    }
}

}  // namespace
