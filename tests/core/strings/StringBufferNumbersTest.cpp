/*
 * Tests number parsing and formatting, hex and Base64 text, and the takeover of a DataBuffer's
 * bytes. Several writing tests append different forms to one buffer and compare the joined text,
 * so a stray or missing blank shows at the seams. The takeover test runs in order, each step
 * starting from the string the previous one left.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/strings/StringBuffer.h"

namespace {

// Reading skips leading blanks and stops at the first character that doesn't fit, so "1G" gives 1
// and "x1" gives 0.
TEST(StringBufferNumbers, Reads) {
    EXPECT_EQ(StringBuffer(" -42x").intValue(), -42);
    EXPECT_EQ(StringBuffer("4294967295").uintValue(), 4294967295u);
    // Written as a subtraction because 9223372036854775808 by itself doesn't fit a signed 64-bit
    // literal.
    EXPECT_EQ(StringBuffer("-9223372036854775808").int64Value(), -9223372036854775807 - 1);
    EXPECT_EQ(StringBuffer("1.5x").doubleValue(), 1.5);
    EXPECT_EQ(StringBuffer().doubleValue(), 0.0);
    EXPECT_EQ(StringBuffer::hexValueUint32("1f"), 31u);
    EXPECT_EQ(StringBuffer::hexValueUint32("1G"), 1u);
    EXPECT_EQ(StringBuffer::hexValueUint32("x1"), 0u);
}

TEST(StringBufferNumbers, Writes) {
    StringBuffer sb;
    sb.append(-42);
    sb.append(4294967295u);
    sb.appendInt64(-9223372036854775807 - 1);
    EXPECT_STREQ(sb.getString(), "-424294967295-9223372036854775808");

    sb.clear();
    // The last argument is the number of digits: short values are padded with zeros and long ones
    // lose their upper digits, so 0x1234 becomes "34". With 0, a zero value still yields one
    // digit.
    sb.appendHex(0x1A, false, 2);
    sb.appendHex(0x1A, true, 4);
    sb.appendHex(0x1234, false, 2);
    sb.appendHex(0, false, 0);
    EXPECT_STREQ(sb.getString(), "1A001a340");

    sb.clear();
    sb.append_d("n=%d;", 5);
    // One argument fills one placeholder; the second "%s" stays as text.
    sb.append_s("%s%s", "x");
    sb.appendNameValue("a", "x\"y");
    EXPECT_STREQ(sb.getString(), "n=5;x%sa=\"x\\\"y\"");
}

// The whole part is limited to the int range, hence 2147483647 for 1e300. -0.05 needs its sign
// written separately, since its whole part is just 0.
TEST(StringBufferNumbers, WritesFixedDecimals) {
    struct {
        double x;
        int decimals;
        const char* text;
    } cases[] = {
        {12.5, 1, "12.5"}, {3.14159, 2, "3.14"}, {-0.05, 2, "-0.05"}, {7, 2, "7.00"}, {1e300, 1, "2147483647.0"}};
    for (auto& c : cases) {
        StringBuffer sb;
        zv_ftoa(c.x, c.decimals, sb);
        EXPECT_STREQ(sb.getString(), c.text);
    }
}

// Anything but hex digits is dropped before pairing, as is a leading "0x". With an odd count the
// first digit stands alone: "4:14" leaves 4, 1, 4 and gives 04 14.
TEST(StringBufferNumbers, ReadsHexText) {
    struct {
        const char* hex;
        std::string bytes;
    } cases[] = {{"0a0B", "\x0A\x0B"}, {"abc", "\x0A\xBC"},  {"f", "\x0F"}, {"0x", ""}, {"0x41", "A"}, {"", ""},
                 {" 41 42\r\n", "AB"}, {"4:14", "\x04\x14"}, {"-", ""}};
    for (auto& c : cases) {
        DataBuffer out;
        EXPECT_TRUE(StringBuffer(c.hex).hexStringToBinary(out));
        EXPECT_TRUE(out.equals2(c.bytes.data(), c.bytes.size())) << c.hex;
    }
    // A length beyond the text reads no further than the text.
    DataBuffer out;
    EXPECT_TRUE(StringBuffer::hexStringToBinary2("41", 100, out));
    EXPECT_EQ(out.getSize(), 1u);
}

TEST(StringBufferNumbers, DumpsBytes) {
    unsigned char bytes[18];
    for (int i = 0; i < 18; ++i) bytes[i] = i;
    StringBuffer sb;
    // Bytes are grouped in twos, sixteen to a line. A full line ends without a blank, a partial
    // one keeps it.
    sb.appendHexData(bytes, 18);
    EXPECT_STREQ(sb.getString(), "0001 0203 0405 0607 0809 0A0B 0C0D 0E0F\n1011 ");
    sb.clear();
    // With true, a blank precedes each byte; the next call puts it after each byte instead.
    sb.appendHexDataNoWS(bytes + 10, 2, true);
    sb.appendSmallDataAsSpacedHexString(bytes + 10, 2);
    EXPECT_STREQ(sb.getString(), " 0A 0B0A 0B ");
}

// Line breaks may even stand between padding signs, but no data may follow padding. The URL
// variant's "-" and "_" are refused.
TEST(StringBufferNumbers, RecognisesBase64) {
    for (const char* yes : {"", "QUJD\r\n", "QQ==", "QQ=\n="}) EXPECT_TRUE(StringBuffer(yes).isBase64()) << yes;
    for (const char* no : {"QQ=A", "QQ-_"}) EXPECT_FALSE(StringBuffer(no).isBase64()) << no;
}

TEST(StringBufferNumbers, TakesBytesOver) {
    DataBuffer owned;
    owned.append("abc\0\0", 5);
    StringBuffer sb("old");
    // The old text is replaced, trailing zeros are cut off and the source is left empty. The
    // append afterwards shows that the string can still grow.
    EXPECT_TRUE(sb.takeFromDb(owned));
    EXPECT_EQ(std::string(sb.getString(), sb.getSize()), "abc");
    EXPECT_EQ(owned.getSize(), 0u);
    EXPECT_TRUE(sb.append("d"));

    // Bytes that the buffer only borrows are copied.
    char lent[] = "xyz";
    DataBuffer borrowing;
    borrowing.borrowData(lent, sizeof lent);
    EXPECT_TRUE(sb.takeFromDb(borrowing));
    EXPECT_NE(sb.getString(), lent);
    EXPECT_STREQ(sb.getString(), "xyz");

    // Even when they are the string's own.
    sb.append(std::string(100, 'z').c_str());
    // The pointer is taken after the append, which may have moved the text. The string is now
    // "xyz" and 100 z, so 100 bytes from offset 1 are "y" and 99 z. They must be copied before the
    // old storage is released.
    borrowing.borrowData(sb.getString() + 1, 100);
    EXPECT_TRUE(sb.takeFromDb(borrowing));
    EXPECT_STREQ(sb.getString(), ("y" + std::string(99, 'z')).c_str());
}

}  // namespace
