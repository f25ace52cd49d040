#include <gtest/gtest.h>

#include <cstdlib>
#include <functional>
#include <string>

#include "support/TempDir.h"
#include "zelvane/c/ZvByteData.h"
#include "zelvane/ZvBigFileAccess.h"
#include "zelvane/ZvByteData.h"
#include "zelvane/ZvString.h"

namespace {

void fill(ZvByteData& data, const std::string& bytes) {
    data.append2(bytes.data(), static_cast<uint32_t>(bytes.size()));
}
std::string bytesOf(const ZvByteData& data) {
    return std::string(reinterpret_cast<const char*>(data.getData()), data.getSize());
}

TEST(ByteData, Edits) {
    using std::string;
    const struct {
        string before;
        std::function<void(ZvByteData&)> edit;
        string after;
    } cases[] = {
        {"",
         [](ZvByteData& d) {
             d.appendInt(258, true);
             d.appendInt(258, false);
         },
         string("\2\1\0\0\0\0\1\2", 8)},
        {"",
         [](ZvByteData& d) {
             d.appendShort(-2, false);
             d.appendCharN('x', 2);
             d.appendCharN('y', -1);
         },
         "\xFF\xFExx"},
        {"ab",
         [](ZvByteData& d) {
             d.appendRange(d, 1, 99);
             d.appendRange(d, 9, 1);
             d.appendRange(d, 0, 0);
         },
         "abb"},
        {"\1\2\3\4\5\6", [](ZvByteData& d) { d.byteSwap4321(); }, "\4\3\2\1\6\5"},
        {"abcde",
         [](ZvByteData& d) {
             d.removeChunk(3, 99);
             d.removeChunk(9, 1);
             d.shorten(1);
         },
         "ab"},
        {"ab", [](ZvByteData& d) { d.shorten(99); }, ""},
        {"",
         [](ZvByteData& d) {
             EXPECT_TRUE(d.appendEncoded("YWI=", "base64"));
             EXPECT_FALSE(d.appendEncoded("YWI=", nullptr));
         },
         "ab"},
        {"",
         [](ZvByteData& d) {
             d.appendEncoded("\xC3\xA4", "iso-8859-1");
             d.appendStrW(L"\u00E4", L"utf-8");
         },
         "\xE4\xC3\xA4"},
        {"0123456789abcdef",
         [](ZvByteData& d) {
             d.pad(16, 3);
             d.pad(12, 0);
             d.unpad(16, 0);
         },
         "0123456789abcdef"},
        {"abc\x11", [](ZvByteData& d) { d.unpad(16, 0); }, "abc\x11"},
    };
    for (const auto& c : cases) {
        ZvByteData data;
        fill(data, c.before);
        c.edit(data);
        EXPECT_TRUE(bytesOf(data) == c.after) << c.before;
    }
}

TEST(ByteData, NothingIsReadOutside) {
    ZvByteData data;
    fill(data, "\xFF\1\2");
    EXPECT_EQ(data.getInt(0), 0);
    EXPECT_EQ(data.getInt(0xFFFFFFFE), 0);
    EXPECT_EQ(data.getShort(0), 0x1FF);
    EXPECT_EQ(data.getByte(0), 255);
    EXPECT_EQ(data.getByte(3), 0);
    EXPECT_EQ(data.getDataAt(3), nullptr);
    EXPECT_EQ(data.findBytes2("\2", 1), 2);
    EXPECT_EQ(data.findBytes2("\3", 1), -1);
    EXPECT_STREQ(data.getRange(1, 0xFFFFFFFF), "\1\2");
    EXPECT_STREQ(data.getRange(5, 1), "");
    EXPECT_TRUE(ZvByteData().equals2(nullptr, 0));
}

TEST(ByteData, TextForms) {
    ZvByteData data;
    fill(data, "\xC3\xA4");
    ZvString out("x");
    data.encode("hex", out);
    data.encodeW(L"base64", out);
    EXPECT_STREQ(out.getUtf8(), "xC3A4w6Q=");
    EXPECT_TRUE(data.getEncodedW(L"hex") == std::wstring(L"C3A4"));
    EXPECT_STREQ(data.getEncodedRange("hex", 1, 9), "A4");
    const uint16_t* units = data.to_ws("utf-8");
    EXPECT_TRUE(units[0] == 0xE4 && units[1] == 0);
    EXPECT_STREQ(data.getXmlCharset(), "ansi");
    data.clear();
    fill(data, "abc");
    EXPECT_STREQ(data.computeHash("SHA-1", "hex"), "A9993E364706816ABA3E25717850C26C9CD0D89D");
    EXPECT_FALSE(data.computeHash("no such hash", "hex"));
}

TEST(ByteData, LentBytesAreNeverChanged) {
    static const char lent[] = "abcd";  // in memory that can't be written
    ZvByteData data;
    data.borrowData(lent, 4);
    data.replaceChar('a', 'x');
    EXPECT_TRUE(bytesOf(data) == "xbcd");
    data.borrowData(lent, 4);
    ZvByteData taken;
    taken.takeByteData(data);
    taken.byteSwap4321();
    EXPECT_TRUE(bytesOf(taken) == "dcba");
    EXPECT_EQ(data.getSize(), 0u);
    data.borrowData(lent, 4);
    unsigned char* block = ZvByteData_removeData(&data);
    EXPECT_EQ(memcmp(block, lent, 4), 0);
    free(block);
}

TEST(ByteData, Files) {
    TempDir dir;
    const std::string path = dir.path("data");
    ZvByteData data;
    fill(data, "0123456789");
    ASSERT_TRUE(data.saveFile(path.c_str()));
    ASSERT_TRUE(data.appendFileW(std::wstring(path.begin(), path.end()).c_str()));

    ZvBigFileAccess file;
    ASSERT_TRUE(file.openFile(path.c_str()));
    EXPECT_EQ(file.fileSize(), 20);
    data.clear();
    EXPECT_TRUE(file.readBytes(8, 4, data));
    EXPECT_FALSE(file.readBytes(10, 11, data));
    EXPECT_FALSE(file.readBytes(-1, 1, data));
    EXPECT_TRUE(bytesOf(data) == "8901");
    EXPECT_TRUE(file.closeFile());
    EXPECT_FALSE(file.openFile(path.c_str()));

    EXPECT_FALSE(data.loadFile(dir.path("missing").c_str()));
    EXPECT_EQ(data.getSize(), 0u);
}

TEST(ByteData, CFunctionsAnswerForNull) {
    EXPECT_EQ(ZvByteData_getSize(nullptr), 0u);
    EXPECT_EQ(ZvByteData_getInt(nullptr, 0), -1);
    EXPECT_EQ(ZvByteData_getShort(nullptr, 0), -1);
    EXPECT_EQ(ZvByteData_getUShort(nullptr, 0), 0);
    ZvByteData* data = ZvByteData_CreateA();
    EXPECT_NE(ZvByteData_getData(data), nullptr);
    EXPECT_EQ(ZvByteData_findBytes(data, nullptr), -1);
    ZvByteData_DisposeA(data);
}

}  // namespace
