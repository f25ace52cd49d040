#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "core/strings/XString.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"
#include "support/Hex.h"
#include "support/TempDir.h"

namespace {

using X = XString;

TEST(BinData, ChangesItsBytes) {
    static const struct {
        const char* name;
        const char* before;
        std::function<bool(ClsBinData&)> change;
        bool ok;
        const char* after;
    } cases[] = {
        {"AppendByte", "", [](auto& b) { return b.AppendByte(7) && b.AppendByte(300) && b.AppendByte(-5); }, true,
         "07ffff"},
        {"AppendInt2", "", [](auto& b) { return b.AppendInt2(0x12345, true) && b.AppendInt2(-2, false); }, true,
         "4523fffe"},
        {"AppendInt4", "", [](auto& b) { return b.AppendInt4(1, true) && b.AppendInt4(-2, false); }, true,
         "01000000fffffffe"},
        {"AppendBd itself", "0102", [](auto& b) { return b.AppendBd(b); }, true, "01020102"},
        {"RemoveByteVal", "010201",
         [](auto& b) {
             b.RemoveByteVal(-1);
             return true;
         },
         true, "02"},
        {"RemoveByteVal 256", "000201",
         [](auto& b) {
             b.RemoveByteVal(256);
             return true;
         },
         true, "0201"},
        {"RemoveChunk", "0102030405", [](auto& b) { return b.RemoveChunk(1, 2); }, true, "010405"},
        {"RemoveChunk to the end", "0102030405", [](auto& b) { return b.RemoveChunk(2, 0x7FFFFFFF); }, true, "0102"},
        {"RemoveChunk before", "0102", [](auto& b) { return b.RemoveChunk(-1, 1); }, false, "0102"},
        {"RemoveChunk nothing", "0102", [](auto& b) { return b.RemoveChunk(1, 0) && b.RemoveChunk(9, 1); }, true,
         "0102"},
        {"AppendPadded", "01", [](auto& b) { return b.AppendPadded(X("abc"), X("utf-8"), true, 5); }, true,
         "016162632020"},
        {"AppendPadded with zeros", "", [](auto& b) { return b.AppendPadded(X("\xC3\xA9"), X("utf-16be"), false, 4); },
         true, "00e90000"},
        {"AppendPadded too long", "01", [](auto& b) { return b.AppendPadded(X("abcdef"), X("utf-8"), true, 5); }, false,
         "01"},
        {"AppendPadded lossy", "01", [](auto& b) { return b.AppendPadded(X("\xC3\xA9"), X("us-ascii"), true, 5); },
         false, "01"},
        {"AppendBom", "",
         [](auto& b) {
             return b.AppendBom(X("utf-16")) && b.AppendBom(X("utf-8")) && b.AppendBom(X("iso-8859-1")) &&
                    b.AppendBom(X("utf-32"));
         },
         true, "fffeefbbbf"},
        {"AppendBom unknown", "01", [](auto& b) { return b.AppendBom(X("klingon")); }, false, "01"},
        {"AppendString", "01", [](auto& b) { return b.AppendString(X("\xE2\x82\xAC"), X("windows-1252")); }, true,
         "0180"},
        {"AppendString unknown", "01", [](auto& b) { return b.AppendString(X("a"), X("klingon")); }, false, "01"},
        {"LoadEncoded", "01", [](auto& b) { return b.LoadEncoded(X("AQI="), X("b64")); }, true, "0102"},
        {"AppendEncoded", "01", [](auto& b) { return b.AppendEncoded(X("0Aff"), X("hex")); }, true, "010aff"},
        {"LoadFile missing", "01", [](auto& b) { return b.LoadFile(X("/dev/null/nowhere/x")); }, false, ""},
        {"SecureClear", "0102", [](auto& b) { return b.SecureClear(); }, true, ""},
    };
    for (const auto& c : cases) {
        ClsBinData data;
        data.LoadEncoded(X(c.before), X("hex"));
        EXPECT_EQ(c.change(data), c.ok) << c.name;
        EXPECT_EQ(toHex(data.m_data), c.after) << c.name;
    }
}

TEST(BinData, ReadsRanges) {
    ClsBinData data;
    data.LoadEncoded(X("FFFE0102"), X("hex"));
    EXPECT_EQ(data.GetInt2(0, false), -2);
    EXPECT_EQ(data.GetUInt2(0, false), 65534u);
    EXPECT_EQ(data.GetInt4(0, true), 0x0201FEFF);
    EXPECT_EQ(data.GetUInt4(0, false), 0xFFFE0102u);
    for (int outside : {-1, 1, 0x7FFFFFFF}) EXPECT_EQ(data.GetInt4(outside, true), 0) << outside;
    EXPECT_EQ(data.GetInt2(3, true), 0);

    data.LoadBinary(DataBuffer());
    data.AppendString(X("0123456789"), X("utf-8"));
    static const struct {
        int offset, n;
        bool ok;
        const char* chunk;
        bool textOk;  // which must lie inside as a whole
    } chunks[] = {{8, 5, true, "89", false}, {8, 2, true, "89", true},    {10, 1, false, "", false},
                  {10, 0, false, "", true},  {7, -1, true, "789", false}, {-1, 2, false, "", false},
                  {3, 0, true, "", true}};
    for (const auto& c : chunks) {
        DataBuffer bytes;
        X encoded, text;
        EXPECT_EQ(data.GetBinaryChunk(c.offset, c.n, bytes), c.ok) << c.offset << " " << c.n;
        EXPECT_TRUE(bytes.equals2(c.chunk, strlen(c.chunk))) << c.offset << " " << c.n;
        EXPECT_EQ(data.GetEncodedChunk(c.offset, c.n, X("ascii"), encoded), c.ok);
        EXPECT_STREQ(encoded.getUtf8(), c.chunk);
        EXPECT_EQ(data.GetTextChunk(c.offset, c.n, X("utf-8"), text), c.textOk) << c.offset << " " << c.n;
        EXPECT_STREQ(text.getUtf8(), c.textOk ? c.chunk : "");
    }

    EXPECT_EQ(data.FindString(X("3"), -7, X("utf-8")), 3);
    EXPECT_EQ(data.FindString(X("3"), 4, X("utf-8")), -1);
    EXPECT_EQ(data.FindString(X(""), 10, X("utf-8")), 10);
    EXPECT_EQ(ClsBinData().FindString(X(""), 0, X("utf-8")), -1);
}

TEST(BinData, PassesTextAndFiles) {
    TempDir dir;
    ClsBinData data, other;
    ClsStringBuilder text;
    text.SetString(X("\xC3\xA9t\xC3\xA9"));
    EXPECT_TRUE(data.AppendSb(text, X("iso-8859-1")));
    X path(dir.path("x").c_str()), out;
    EXPECT_TRUE(data.WriteFile(path));
    EXPECT_TRUE(other.LoadFile(path));
    EXPECT_TRUE(other.ContentsEqual(data));
    EXPECT_TRUE(other.GetString(X("\"iso-8859-1\""), out));
    EXPECT_TRUE(out.equalsX(text.m_str));
    EXPECT_TRUE(data.GetEncodedSb(X("hex"), text));
    EXPECT_STREQ(text.m_str.getUtf8(),
                 "\xC3\xA9t\xC3\xA9"
                 "E974E9");
    EXPECT_TRUE(data._toString(out));
    EXPECT_STREQ(out.getUtf8(), "6XTp");
}

}  // namespace
