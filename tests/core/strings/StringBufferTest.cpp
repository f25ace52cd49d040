#include <gtest/gtest.h>

#include <string>

#include "core/strings/StringBuffer.h"

namespace {

std::string text(const StringBuffer& sb) {
    EXPECT_FALSE(sb.isNonTerminated());
    return {sb.getString(), sb.getSize()};
}

TEST(StringBuffer, GrowsInStatedSteps) {
    StringBuffer sb;
    for (int i = 0; i < 81; ++i) sb.appendChar('x');
    EXPECT_EQ(sb.heapUsage(), 0);
    sb.appendChar('x');
    EXPECT_EQ(sb.heapUsage(), 285);
    EXPECT_EQ(sb.getExtendSize(), 202u);
    sb.appendCharN('x', 300);
    EXPECT_EQ(sb.getExtendSize(), unsigned(sb.heapUsage()) / 2);
    while (sb.getExtendSize() < 500000) sb.appendCharN('x', sb.heapUsage());
    sb.appendCharN('x', sb.heapUsage());
    EXPECT_EQ(sb.getExtendSize(), 500000u);
    const unsigned int length = sb.getSize();
    sb.expectNumBytes(sb.heapUsage() - length);
    EXPECT_GT(unsigned(sb.heapUsage()), 3 * length);
    EXPECT_EQ(text(sb), std::string(sb.getSize(), 'x'));
    sb.clear();
    EXPECT_EQ(sb.getExtendSize(), 202u);
    EXPECT_EQ(sb.heapUsage(), 0);
}

TEST(StringBuffer, AppendNDropsZeroBytesAtTheEnd) {
    StringBuffer sb;
    EXPECT_TRUE(sb.appendN("\0\0\0\0", 4));
    EXPECT_EQ(sb.getSize(), 0u);
    EXPECT_TRUE(sb.appendN("a\0b\0\0", 5));
    EXPECT_EQ(text(sb), std::string("a\0b", 3));
}

// Each argument lies in the string's own text, once while it fits and once while the text must move.
TEST(StringBuffer, TakesItsOwnTextAsArgument) {
    for (size_t n : {10, 81, 284}) {
        std::string all;
        for (size_t i = 0; i < n; ++i) all += char('a' + i % 26);
        StringBuffer sb(all.c_str());
        EXPECT_TRUE(sb.append(sb.getString() + 3));
        EXPECT_EQ(text(sb), all + all.substr(3));

        sb.setString(all.c_str());
        EXPECT_TRUE(sb.prepend(sb.getString() + 3));
        EXPECT_EQ(text(sb), all.substr(3) + all);

        sb.setString(all.c_str());
        EXPECT_TRUE(sb.insertAt(sb, 2));
        EXPECT_EQ(text(sb), all.substr(0, 2) + all + all.substr(2));

        sb.setString(all.c_str());
        EXPECT_TRUE(sb.setString(sb.getString() + 3));
        EXPECT_EQ(text(sb), all.substr(3));

        std::string before = text(sb);
        EXPECT_FALSE(sb.append(sb));
        sb = *&sb;
        sb.takeSb(sb);
        EXPECT_TRUE(sb.setString(sb));
        EXPECT_EQ(text(sb), before);
    }
}

TEST(StringBuffer, HandsItsStorageOver) {
    for (size_t n : {0, 5, 81, 82, 1000}) {
        std::string all(n, 'x');
        StringBuffer from(all.c_str());
        StringBuffer to("old");
        to.takeSb(from);
        EXPECT_EQ(text(to), all);
        EXPECT_EQ(text(from), "");
        EXPECT_TRUE(from.append("again"));

        unsigned int length = 0;
        char* block = to.extractString(&length);
        EXPECT_EQ(std::string(block, length), all);
        EXPECT_EQ(text(to), "");
        EXPECT_EQ(to.heapUsage(), 0);
        delete[] block;
    }
}

TEST(StringBuffer, MinimizesMemory) {
    StringBuffer sb;
    sb.appendCharN('x', 1000);
    sb.expectNumBytes(5000);
    sb.minimizeMemoryUsage();
    EXPECT_EQ(sb.heapUsage(), 1001);
    sb.chopAt(81);
    sb.minimizeMemoryUsage();
    EXPECT_EQ(sb.heapUsage(), 0);
    EXPECT_EQ(text(sb), std::string(81, 'x'));
}

TEST(StringBuffer, InsertsAndRemoves) {
    StringBuffer sb("bd");
    EXPECT_TRUE(sb.insertCharAt('c', 1));
    EXPECT_TRUE(sb.insertCharAt('a', 0));
    EXPECT_TRUE(sb.insertCharAt('e', 99));
    EXPECT_EQ(text(sb), "abcde");
    sb.removeChunk(2, 10);
    sb.removeChunk(2, 4294967295u);
    EXPECT_EQ(text(sb), "abcde");
    sb.removeChunk(1, 2);
    EXPECT_EQ(text(sb), "ade");
    sb.shorten(1);
    EXPECT_EQ(text(sb), "ad");
    sb.shorten(9);
    EXPECT_EQ(text(sb), "");
    EXPECT_TRUE(sb.appendCharN('x', 12582913));
    EXPECT_EQ(text(sb), "");
}

// Removing in front moves the text only now and then. Each step must leave a string that works.
TEST(StringBuffer, LosesItsStartBitByBit) {
    std::string all;
    for (int i = 0; i < 3000; ++i) all += static_cast<char>('a' + i % 26);
    for (int step : {1, 7, 100, 1499}) {
        StringBuffer sb(all.c_str());
        std::string expected = all;
        for (int round = 0; expected.size() > 90; ++round) {
            sb.removeChunk(0, static_cast<unsigned int>(step));
            expected.erase(0, static_cast<size_t>(step));
            ASSERT_EQ(text(sb), expected);
            StringBuffer taken, copy(sb);
            taken.takeSb(sb);
            ASSERT_EQ(text(taken), expected);
            sb.takeSb(taken);
            if (round % 5 == 4) {
                sb.append("more");
                expected += "more";
            }
            if (round % 40 == 39) copy.minimizeMemoryUsage();
            unsigned int length = 0;
            char* block = copy.extractString(&length);
            ASSERT_EQ(std::string(block, length), round % 5 == 4 ? expected.substr(0, length) : expected);
            delete[] block;
        }
    }
}

TEST(StringBuffer, SecureTextLeavesNoTrace) {
    StringBuffer sb;
    sb.setSecureBuf(true);
    sb.append("secret");
    const char* place = sb.getString();
    sb.appendCharN('x', 100);
    EXPECT_EQ(std::string(place, 6), std::string(6, '\0'));
}

}  // namespace
