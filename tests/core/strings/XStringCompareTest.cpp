#include <gtest/gtest.h>

#include "core/strings/XString.h"
#include "support/AnsiCodePage.h"

namespace {

TEST(XStringCompare, BeginningsAndEnds) {
    XString x("Caf\xC3\xA9 au lait");
    EXPECT_TRUE(x.beginsWithUtf8("", false));
    EXPECT_FALSE(x.beginsWithUtf8(nullptr, false));
    EXPECT_TRUE(x.tailEqualsUtf8(nullptr));
    EXPECT_TRUE(
        x.beginsWithUtf8("\xEF\xBB\xBF"
                         "Caf",
                         false));
    EXPECT_FALSE(x.beginsWithUtf8("caf", false));
    EXPECT_TRUE(x.beginsWithUtf8("caf", true));
    EXPECT_TRUE(x.endsWithUtf8("LAIT", true));
    EXPECT_FALSE(x.endsWithUtf8("LAIT", false));
    EXPECT_FALSE(x.endsWithUtf8("xCaf\xC3\xA9 au lait", true));
    EXPECT_TRUE(x.tailEqualsUtf8("lait"));
}

TEST(XStringCompare, FindsTexts) {
    XString x(
        "a\xF0\x9F\x98\x80"
        "b");
    EXPECT_EQ(2, x.indexOfUtf8("b"));  // in code points
    EXPECT_EQ(0, x.indexOfUtf8(""));
    EXPECT_EQ(-1, x.indexOfUtf8(nullptr));
    EXPECT_EQ(-1, x.indexOfUtf8("c"));
    EXPECT_TRUE(x.containsAnyOf(XString("xyb")));
    EXPECT_FALSE(x.containsAnyOf(XString("xyz")));
    EXPECT_FALSE(x.containsAnyOf(XString()));
    EXPECT_TRUE(XString("the cat sat").containsWord(XString("cat"), true, 1252));
    EXPECT_FALSE(XString("concatenate").containsWord(XString("cat"), true, 1252));

    XString out("old"), tagged("x<a>yz</a>");
    EXPECT_TRUE(tagged.getDelimited("<a>", "", "</a>", out));
    EXPECT_STREQ("yz", out.getUtf8());
    EXPECT_FALSE(tagged.getDelimited("<a>", nullptr, "</b>", out));
    EXPECT_TRUE(out.isEmpty());
    EXPECT_TRUE(tagged.getDelimited("<a>", "y", "<", tagged));
    EXPECT_STREQ("z", tagged.getUtf8());
}

TEST(XStringCompare, EqualAcrossForms) {
    AnsiCodePage latin(1252);
    XString utf8("caf\xC3\xA9"), ansi, wide, other("cafe");
    ansi.setFromAnsi("caf\xE9");
    wide.setFromWideStr(L"caf\u00E9");
    for (XString* a : {&utf8, &ansi, &wide}) {
        for (XString* b : {&utf8, &ansi, &wide}) {
            EXPECT_TRUE(a->equalsX(*b));
            EXPECT_EQ(0, a->compareX(*b));
        }
        EXPECT_FALSE(a->equalsX(other));
        EXPECT_LT(0, a->compareX(other));
    }
    EXPECT_TRUE(XString().equalsUtf8(nullptr));
    EXPECT_FALSE(utf8.equalsIgnoreCaseUsAscii("caf\xC3\xA9"));
    EXPECT_TRUE(other.equalsIgnoreCaseUsAscii("CAFE"));
}

}  // namespace
