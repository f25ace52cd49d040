#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <string>

#include "core/text/_zvUtf.h"
#include "support/TempDir.h"
#include "zelvane/c/ZvString.h"
#include "zelvane/ZvSettings.h"
#include "zelvane/ZvString.h"
#include "zelvane/ZvStringArray.h"
#include "zelvane/ZvStringArrayW.h"

namespace {

class String : public testing::Test {
  protected:
    String() { ZvSettings::setAnsiCodePage(1252); }
    ~String() override { ZvSettings::setAnsiCodePage(m_before); }

  private:
    const int m_before = ZvSettings::getAnsiCodePage();
};

// With char texts in UTF-8.
ZvString utf8(const char* text) {
    ZvString s;
    s.put_Utf8(true);
    s.setString(text);
    return s;
}

TEST_F(String, Edits) {
    const struct {
        const char* before;
        std::function<void(ZvString&)> edit;
        const char* after;
    } cases[] = {
        {"ä",
         [](ZvString& s) {
             s.append("ö");
             s.prepend("ü");
             for (wchar_t unit : std::wstring(L"\U0001F600")) s.appendCharU(unit);
         },
         "üäö\U0001F600"},
        {"x",
         [](ZvString& s) {
             s = 7;
             s.appendInt(-1);
         },
         "7-1"},
        {"x", [](ZvString& s) { s = true; }, "true"},
        {"x", [](ZvString& s) { s.appendHexData("0123456789ABCDEF", 16); }, "x3031 3233 3435 3637 3839 4142 4344 4546"},
        {"x", [](ZvString& s) { s.appendEnc("\xE4", "iso-8859-1"); }, "xä"},
        {"x",
         [](ZvString& s) {
             s.appendN("yzä", 2);
             s.appendNU(L"abc", 0);
             s.appendNU(L"abc", 1);
         },
         "xyza"},
        {"aXbX", [](ZvString& s) { s.chopAtStr("X"); }, "a"},
        {"aXb",
         [](ZvString& s) {
             s.chopAtStr("");
             s.chopAtStr("-");
         },
         "aXb"},
        {"hello", [](ZvString& s) { s.shorten(10); }, ""},
        {"hello",
         [](ZvString& s) {
             s.removeChunk(1, 0);
             s.removeChunk(5, 1);
             s.removeChunk(3, 99);
         },
         "hel"},
#if WCHAR_MAX > 0xFFFF
        {"a\U0001F600b\U0001F601", [](ZvString& s) { s.removeCharOccurancesU(0x1F600); }, "ab\U0001F601"},
#endif
        {"a-b-", [](ZvString& s) { s.replaceCharU(L'-', L'→'); }, "a→b→"},
        {"aaa", [](ZvString& s) { EXPECT_EQ(s.replaceAllOccurances("a", "bb"), 3); }, "bbbbbb"},
        {"aaa", [](ZvString& s) { EXPECT_EQ(s.replaceAllOccurances("", "b"), 0); }, "aaa"},
        {"abab", [](ZvString& s) { EXPECT_EQ(s.replaceAll(s, utf8("c")), 1); }, "c"},
        {"ab", [](ZvString& s) { s.appendStr(s); }, "abab"},
        {"ab",
         [](ZvString& s) {
             s.put_SecureClear(true);  // what it returned is wiped when it changes
             s.appendU(s.getUnicode());
             s.prependW(s.getUnicode());
             s.setStringU(s.getUnicode());
             s.replaceAllOccurancesW(s.getUnicode(), s.getUnicode());
         },
         "abababab"},
        {"<a>x</a>y<a></a>", [](ZvString& s) { s.removeDelimited("<A>", "</A>", false); }, "y"},
        {"アxア«y»", [](ZvString& s) { s.removeDelimited("Â", "Â", false); }, "アxア«y»"},
        {"アxア«y»", [](ZvString& s) { s.removeDelimited("«", "»", false); }, "アxア"},
        {"a [a] a", [](ZvString& s) { s.replaceAllOccurancesBetween("[", "]", "a", "b"); }, "a [b] a"},
        {"ä", [](ZvString& s) { s.base64Encode("utf-8"); }, "w6Q="},
        {"ä", [](ZvString& s) { s.hexEncode("no such charset"); }, "E4"},
        {"E4", [](ZvString& s) { s.hexDecode(nullptr); }, "ä"},
        {"%C3%A4+b", [](ZvString& s) { s.urlDecode("utf-8"); }, "ä b"},
        {"ä=b", [](ZvString& s) { s.qpEncode("utf-8"); }, "=C3=A4=3Db"},
        {"a<b", [](ZvString& s) { s.entityEncode(); }, "a&lt;b"},
        {"&auml;&lt;", [](ZvString& s) { s.entityDecode(); }, "ä<"},
        {"bücher", [](ZvString& s) { s.punyEncode(); }, "bcher-kva"},
        {"bcher-kva", [](ZvString& s) { s.punyDecode(); }, "bücher"},
        {"ä secret",
         [](ZvString& s) {
             s.obfuscate();
             EXPECT_FALSE(s.containsSubstring("secret"));
             s.unobfuscate();
         },
         "ä secret"},
        {"",
         [](ZvString& s) {
             s.obfuscate();
             s.unobfuscate();
         },
         ""},
    };
    for (const auto& c : cases) {
        ZvString s = utf8(c.before);
        c.edit(s);
        EXPECT_STREQ(s.getUtf8(), c.after) << c.before;
    }
}

TEST_F(String, CharTextFollowsUtf8AndAnsiNames) {
    ZvString s("\xE4");
    s.put_Utf8(true);
    EXPECT_STREQ(s.getString(), "\xC3\xA4");
    EXPECT_TRUE(s.equals("\xC3\xA4"));
    s.put_Utf8(false);
    EXPECT_STREQ(s.getString(), "\xE4");
    EXPECT_TRUE(s.equals("\xE4"));
    EXPECT_TRUE(s.beginsWith("\xE4"));
    EXPECT_FALSE(s.beginsWith(nullptr));
    EXPECT_TRUE(s.endsWith(nullptr));
    ZvSettings::m_utf8 = true;
    EXPECT_TRUE(ZvString().get_Utf8());
    ZvSettings::m_utf8 = false;
    EXPECT_FALSE(ZvString().get_Utf8());
}

TEST_F(String, ReturnedTextsStayUntilItChanges) {
    ZvString s = utf8("a\U0001F600");
    const char* ansi = s.getAnsi();
    const char* text = s.getUtf8();
    const uint16_t* units = s.getUtf16();
    const wchar_t* wide = s.getUnicode();
    EXPECT_EQ(s.charAtU(1), L"\U0001F600"[0]);
    EXPECT_EQ(s.charAtU(2), L"\U0001F600"[1]);
    EXPECT_TRUE(s.equalsW(L"a\U0001F600"));
    ZvString other;
    other.setStringU(L"a\U0001F600");
    EXPECT_TRUE(s.equalsStr(other));
    EXPECT_EQ(s.indexOfW(L"\U0001F600"), 1);
    EXPECT_EQ(ansi[0], 'a');
    EXPECT_STREQ(text, "a\U0001F600");
    EXPECT_TRUE(units[0] == 'a' && units[1] == 0xD83D && units[2] == 0xDE00 && units[3] == 0);
    EXPECT_TRUE(wide == std::wstring(L"a\U0001F600"));
    s.appendChar('b');
    EXPECT_TRUE(s.getUnicode() == std::wstring(L"a\U0001F600b"));
}

TEST_F(String, OtherCharsets) {
    ZvString s = utf8("aä");
    EXPECT_EQ(std::string(s.getEnc("utf-16"), 6), std::string("a\0\xE4\0\0\0", 6));
    EXPECT_STREQ(s.getEncW(L"iso-8859-1"), "a\xE4");

    s.setStringUtf8("\U0001F600");
    g_allow_4byte_utf8 = false;
    EXPECT_STREQ(s.getUtf8(), "\xED\xA0\xBD\xED\xB8\x80");
    EXPECT_EQ(s.getSizeUtf8(), 6);
    g_allow_4byte_utf8 = true;
}

TEST_F(String, Parts) {
    const ZvString s = utf8("hello");
    const struct {
        int start, count;
        const char* part;
    } cases[] = {{-3, 2, "he"}, {2, 100, "llo"}, {2, -1, "llo"}, {9, 2, ""}};
    for (const auto& c : cases) {
        std::unique_ptr<ZvString> part(s.substring(c.start, c.count));
        EXPECT_STREQ(part->getUtf8(), c.part);
    }
    const ZvString xml = utf8("<a x='1'><b x='2'>");
    std::unique_ptr<ZvString> part(xml.getDelimited("<b", "'", "'"));
    ASSERT_TRUE(part);
    EXPECT_STREQ(part->getUtf8(), "2");
    EXPECT_EQ(xml.getDelimited("<c", "'", "'"), nullptr);
}

std::string joined(ZvStringArray* array) {
    std::unique_ptr<ZvStringArray> owner(array);
    array->put_Utf8(true);
    std::string all;
    for (int i = 0; i < array->get_Count(); i++) all += std::string(array->getString(i)) + "|";
    return all;
}

TEST_F(String, Splitting) {
    EXPECT_EQ(joined(utf8("a;;b;").split(';', false, false, true)), "a||b||");
    EXPECT_EQ(joined(utf8("a;;b;").split(';', false, false, false)), "a|b|");
    EXPECT_EQ(joined(utf8("").split(';', false, false, true)), "");
    EXPECT_EQ(joined(utf8("a;\"b;c\"").split(';', true, false, true)), "a|\"b;c\"|");
    EXPECT_EQ(joined(utf8("a\\;b;a\\;b").split(';', false, true, true)), "a\\;b|a\\;b|");
    EXPECT_EQ(joined(utf8(" a\t\"b c\" \r\n").splitAtWS()), "a|\"b c\"|");
    EXPECT_EQ(joined(utf8("f(a, b)").tokenize("(),")), "f|(|a|,|b|)|");
    // The last letter has two of the mark's bytes.
    EXPECT_EQ(joined(utf8("あ、\"い、う\"、䀁").split2(";、", true, false, true)), "あ|\"い、う\"|䀁|");
    EXPECT_EQ(joined(utf8("あ、い").split2W(L"、", false, false, true)), "あ|い|");
    EXPECT_EQ(joined(utf8("あ、い う").tokenize("、")), "あ|、|い|う|");
    std::unique_ptr<ZvStringArrayW> wide(utf8("ä b").w_tokenizeW(L""));
    EXPECT_TRUE(wide->getString(0) == std::wstring(L"ä"));
}

TEST_F(String, Files) {
    TempDir dir;
    const std::string path = dir.path("text");
    const struct {
        const char* saveAs;
        const char* loadAs;
        std::string bytes;
    } cases[] = {
        {"utf-8", "utf-8", "\xC3\xA4"},
        {"bom-utf-8", "iso-8859-1", "\xEF\xBB\xBF\xC3\xA4"},
        {nullptr, "ansi", "\xE4"},
        {"bom-utf-16", nullptr, {"\xFF\xFE\xE4\0", 4}},
    };
    for (const auto& c : cases) {
        ZvString s = utf8("ä");
        ASSERT_TRUE(s.saveToFile(path.c_str(), c.saveAs));
        EXPECT_TRUE(TempDir::read(path) == c.bytes) << c.bytes.size();
        s.clear();
        ASSERT_TRUE(s.loadFile(path.c_str(), c.loadAs));
        EXPECT_STREQ(s.getUtf8(), "ä") << c.bytes.size();
    }
    ZvString kept = utf8("kept");
    EXPECT_FALSE(kept.loadFile(dir.path("missing").c_str(), "utf-8"));
    EXPECT_FALSE(kept.loadFile(path.c_str(), "no such charset"));
    EXPECT_STREQ(kept.getUtf8(), "kept");
    EXPECT_FALSE(kept.saveToFile("", "utf-8"));
    const std::string named = dir.path("prüf");
    EXPECT_TRUE(kept.saveToFile(named.c_str(), "utf-8") && kept.loadFileW(utf8(named.c_str()).getUnicode(), L"utf-8"));
}

TEST_F(String, CFunctions) {
    ZvString* s = ZvString_CreateA();
    EXPECT_STREQ(ZvString_getString(s), "");
    ZvString_setStringU(s, L"a,,b");
    ZvStringArray* parts = ZvString_split(s, ',', 0, 0, 2);
    EXPECT_EQ(joined(parts), "a||b|");
    EXPECT_EQ(ZvString_indexOf(s, "b"), 3);
    EXPECT_EQ(ZvString_equalsStr(s, nullptr), 0);
    EXPECT_EQ(ZvString_compareStr(s, nullptr), -1);
    EXPECT_EQ(ZvString_getNumLatin(nullptr), -1);
    EXPECT_EQ(ZvString_getStringUtf8(nullptr), nullptr);
    ZvString_DisposeA(s);
}

}  // namespace
