#include <gtest/gtest.h>

#include "core/containers/ExtPtrArray.h"
#include "core/strings/StringPair.h"

TEST(StringPair, KeepsEmptyPartsUnmade) {
    StringPair pair("", "");
    EXPECT_STREQ(pair.getKey(), "");
    EXPECT_FALSE(pair.replaceValue(""));
    EXPECT_TRUE(pair.replaceValue("x"));
    EXPECT_TRUE(pair.replaceValue(""));
    EXPECT_STREQ(pair.getValue(), "");
}

TEST(StringPair, FindsTheFirstOfAKey) {
    ExtPtrArray pairs;
    pairs.m_ownsObjects = true;
    pairs.appendPtr(nullptr);
    pairs.appendStringPair("K", "0");
    pairs.appendStringPair("k", "1");
    pairs.appendStringPair("k", "2");
    StringBuffer out("old");
    EXPECT_TRUE(StringPair::findInExtPtrArray(pairs, "k", out));
    EXPECT_STREQ(out.getString(), "1");
    EXPECT_FALSE(StringPair::findInExtPtrArray(pairs, "x", out));
    EXPECT_STREQ(out.getString(), "");
}
