/*
 * Checks that a CRC-32 object gives the same value whichever way the bytes reach it: in pieces, as
 * binary data, as text in a charset or from a file. Pieces go in through MoreData, and EndStream
 * then gives the result.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/strings/XString.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"
#include "objects/ClsZipCrc.h"
#include "support/TempDir.h"

namespace {

using X = XString;

constexpr unsigned int kCrcOfDigits = 0xCBF43926;  // "123456789"

TEST(ZipCrc, OfBytesTextsAndFiles) {
    ClsZipCrc crc;
    ClsBinData data;
    data.AppendString(X("123456789"), X("utf-8"));
    EXPECT_EQ(crc.EndStream(), 0u);
    DataBuffer piece;
    piece.borrowData("1234", 4);
    crc.MoreData(piece);
    piece.borrowData("56789", 5);
    crc.MoreData(piece);
    EXPECT_EQ(crc.EndStream(), kCrcOfDigits);
    // Asking again gives the same value, so EndStream doesn't reset the checksum.
    EXPECT_EQ(crc.EndStream(), kCrcOfDigits);
    EXPECT_EQ(crc.CrcBd(data), kCrcOfDigits);
    EXPECT_EQ(crc.CalculateCrc(data.m_data), kCrcOfDigits);
    EXPECT_EQ(crc.CalculateCrc(DataBuffer()), 0u);
    ClsStringBuilder sb;
    sb.SetString(X("123456789"));
    // An unknown charset name is no error here: the digits still count as the same nine bytes.
    EXPECT_EQ(crc.CrcSb(sb, X("no charset")), kCrcOfDigits);
    data.Clear();
    data.AppendString(X("\xC3\xA9"), X("utf-16"));
    EXPECT_EQ(crc.CrcString(X("\xC3\xA9"), X("utf-16le")), crc.CrcBd(data));
    X hex("x");
    // ToHex appends to its output and pads to eight digits, so 0xABCD after x becomes x0000ABCD.
    EXPECT_TRUE(ClsZipCrc::ToHex(0xABCD, hex));
    EXPECT_STREQ(hex.getUtf8(), "x0000ABCD");

    TempDir dir;
    static const struct {
        const char* name;
        const char* content;
        unsigned int crc;
        const char* outcome;
    } files[] = {{"digits", "123456789", kCrcOfDigits, "Success."},
                 {"empty", "", 0, "Success."},
                 {"missing", nullptr, 0, "Failed."}};
    for (const auto& f : files) {
        if (f.content) dir.write(f.name, f.content);
        // An empty file and a missing one both give 0, so only the log tells them apart.
        EXPECT_EQ(crc.FileCrc(X(dir.path(f.name).c_str()), nullptr), f.crc) << f.name;
        X log;
        crc.get_LastErrorText(log);
        EXPECT_TRUE(log.containsSubstringUtf8(f.outcome)) << f.name;
    }
}

}  // namespace
