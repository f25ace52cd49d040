#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <string>

#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "support/AnsiCodePage.h"
#include "support/Hex.h"
#include "support/TempDir.h"

namespace {

TEST(XStringCharsets, BytesToText) {
    AnsiCodePage latin(1252);
    static const struct {
        const char* charset;
        std::string bytes;
        const char* text;
    } cases[] = {
        {"utf-8",
         {"\xEF\xBB\xBF"
          "A"},
         "A"},
        {"utf-8",
         {"\xFF\xFE"
          "A\0",
          4},
         "A"},  // the mark says otherwise
        {"iso-8859-1", {"caf\xE9"}, "caf\xC3\xA9"},
        {"no such charset", {"caf\xE9"}, "caf\xC3\xA9"},  // as ANSI
        {"utf-16be", {"\x20\xAC", 2}, "\xE2\x82\xAC"},
        {"shift_jis", {"\x93\xFA"}, "\xE6\x97\xA5"},
        {"utf-8", {}, ""},
    };
    for (const auto& c : cases) {
        DataBuffer bytes;
        bytes.append(c.bytes.data(), static_cast<unsigned int>(c.bytes.size()));
        XString x("old");
        x.setFromDb(c.charset, bytes);
        EXPECT_STREQ(c.text, x.getUtf8()) << c.charset;
    }
}

TEST(XStringCharsets, TakesAndAppendsBytesOfACharset) {
    AnsiCodePage latin(1252);
    static const struct {
        const char *charset, *bytes, *text;
    } cases[] = {
        {" utf-8 ", "\xC3\xA9", "\xC3\xA9"}, {"UTF-8", "\xC3\xA9", "\xC3\xA9"},  {nullptr, "\xC3\xA9", "\xC3\xA9"},
        {"ansi", "\xE9", "\xC3\xA9"},        {"iso-8859-1", "\xE9", "\xC3\xA9"},
    };
    for (const auto& c : cases) {
        DataBuffer bytes;
        bytes.appendChar('\0');  // is left out
        bytes.appendStr(c.bytes);
        XString x("a");
        EXPECT_TRUE(x.appendFromEncodingDb(bytes, c.charset));
        EXPECT_TRUE(x.appendFromEncoding(c.bytes, c.charset));
        EXPECT_EQ(std::string("a") + c.text + c.text, x.getUtf8());
        EXPECT_TRUE(x.takeFromEncodingDb(bytes, c.charset));
        EXPECT_STREQ(c.text, x.getUtf8());
        EXPECT_TRUE(bytes.empty());
        EXPECT_TRUE(x.takeFromEncodingDb(bytes, c.charset));
        EXPECT_TRUE(x.isEmpty());
    }
    DataBuffer bytes;
    bytes.appendStr("\xE9");
    XString x;
    x.appendFromEncodingDb(bytes, "\"iso-8859-1\"");
    EXPECT_STREQ("\xC3\xA9", x.getUtf8());
}

TEST(XStringCharsets, TextToBytes) {
    AnsiCodePage latin(1252);
    static const struct {
        const char* charset;
        bool preamble;
        std::string bytes;
    } cases[] = {
        {"utf-8", true, {"\xEF\xBB\xBF\xC3\xA9"}}, {"utf-8", false, {"\xC3\xA9"}},
        {"utf-16", true, {"\xFF\xFE\xE9\0", 4}},   {"utf-16be", false, {"\0\xE9", 2}},
        {"utf-32", false, {"\xE9\0\0\0", 4}},      {"utf-32", true, {"\xFF\xFE\0\0\xE9\0\0\0", 8}},
        {"windows-1252", true, {"\xE9"}},
    };
    for (const auto& c : cases) {
        for (bool wide : {false, true}) {
            XString x;
            if (wide) {
                x.setFromWideStr(L"\u00E9");
            } else {
                x.setFromUtf8("\xC3\xA9");
            }
            DataBuffer out;
            out.appendChar('<');
            EXPECT_TRUE(x.toStringBytes(c.charset, c.preamble, out));
            EXPECT_EQ("<" + c.bytes, stringOf(out)) << c.charset;
            if (c.preamble) continue;
            EXPECT_TRUE(x.extractToDb(c.charset, out));
            EXPECT_EQ(c.bytes, stringOf(out)) << c.charset;
            EXPECT_TRUE(x.isEmpty());
        }
    }
}

// A text that begins as a PDF file does is still text in the wide charsets.
TEST(XStringCharsets, PdfFilesPassAndWideFormsStayWide) {
    const std::string pdf = "%PDF-1.4 \xE9\xFF\x80";
    DataBuffer bytes, back, wide;
    bytes.append(pdf.data(), static_cast<unsigned int>(pdf.size()));
    XString x;
    x.setFromDb("windows-1252", bytes);
    x.getConverted("windows-1252", back);
    EXPECT_EQ(pdf, stringOf(back));
    XString("%PDF-1").getConverted("utf-16", wide);
    XString("%PDF-1.4").getConverted("utf-16", wide);
    EXPECT_EQ(28u, wide.getSize());
}

TEST(XStringCodings, EncodeAndDecodeTheBytesOfACharset) {
    static const struct {
        bool (XString::*encode)(const char*);
        bool (XString::*decode)(const char*);
        const char *charset, *encoded;
    } cases[] = {
        {&XString::base64Encode, &XString::base64Decode, "utf-8", "w6kgPQ=="},
        {&XString::urlEncode, &XString::urlDecode, "iso-8859-1", "%E9%20%3D"},
        {&XString::qpEncode, &XString::qpDecode, "utf-8", "=C3=A9 =3D"},
        {&XString::hexEncode, &XString::hexDecode, "utf-16", "E90020003D00"},
    };
    for (const auto& c : cases) {
        XString x("\xC3\xA9 =");
        EXPECT_TRUE((x.*c.encode)(c.charset));
        EXPECT_STREQ(c.encoded, x.getUtf8());
        EXPECT_TRUE((x.*c.decode)(c.charset));
        EXPECT_STREQ("\xC3\xA9 =", x.getUtf8());
        XString lacking("&😀");
        EXPECT_TRUE((lacking.*c.encode)("iso-8859-1"));
        EXPECT_TRUE((lacking.*c.decode)("utf-8"));
        EXPECT_STREQ("&😀", lacking.getUtf8());
    }
    XString x("w6k=");
    EXPECT_TRUE(x.reencode("base64", "hex"));
    EXPECT_STREQ("C3A9", x.getUtf8());
    EXPECT_FALSE(x.reencode("nonsense", "hex"));
    EXPECT_STREQ("C3A9", x.getUtf8());
    DataBuffer bytes;
    EXPECT_TRUE(x.getConverted_cp(3, bytes));  // as hex
    EXPECT_EQ("\xC3\xA9", stringOf(bytes));
    x.setFromUtf8("=?utf-8?B?w6k=?= a");
    EXPECT_TRUE(x.qbDecode());
    EXPECT_STREQ("\xC3\xA9 a", x.getUtf8());
}

TEST(XStringCodings, ObfuscationComesBack) {
    for (const char* text : {"", "a", "secret \xC3\xA9 of some length, with = and more than one block"}) {
        XString x(text);
        x.obfus();
        EXPECT_EQ(!*text, !strcmp(text, x.getUtf8()));
        x.unobfus();
        EXPECT_STREQ(text, x.getUtf8());
    }
}

TEST(XStringFiles, WriteAndReadInACharset) {
    AnsiCodePage latin(1252);
    TempDir dir;
    const std::string path = dir.path("text");
    static const struct {
        const char* charset;
        std::string bytes;
    } cases[] = {
        {"utf-8", "\xEF\xBB\xBF\xC3\xA9"},
        {"utf-16", std::string("\xFF\xFE\xE9\0", 4)},
        {"ansi", "\xE9"},
        {nullptr, "\xE9"},
        {"iso-8859-1", "\xE9"},
    };
    LogNull log;
    for (const auto& c : cases) {
        XString x("\xC3\xA9"), back;
        EXPECT_TRUE(x.saveToFile(path.c_str(), c.charset));
        DataBuffer bytes;
        EXPECT_TRUE(bytes.loadFileUtf8(path.c_str(), nullptr));
        EXPECT_EQ(c.bytes, stringOf(bytes));
        EXPECT_TRUE(back.readFile(path.c_str(), c.charset, &log));
        EXPECT_STREQ("\xC3\xA9", back.getUtf8());
    }
    XString x, name(path.c_str());
    EXPECT_TRUE(XString("\xC3\xA9").writeToFile(name, XString("iso-8859-1"), &log));
    EXPECT_FALSE(x.readFile(path.c_str(), "utf-8-verify", &log));
    EXPECT_FALSE(x.readFile(path.c_str(), "shift_jis-verify", &log));
    EXPECT_TRUE(x.readFile(path.c_str(), "iso-8859-1-verify", &log));
    EXPECT_STREQ("\xC3\xA9", x.getUtf8());
    EXPECT_FALSE(x.readFile(dir.path("missing").c_str(), "utf-8", &log));
}

TEST(XStringFiles, LoseNoLetter) {
    TempDir dir;
    const std::string path = dir.path("text");
    const auto written = [&](const XString& x, const char* charset) {
        DataBuffer bytes;
        return x.saveToFile2(path.c_str(), charset, false) && bytes.loadFileUtf8(path.c_str(), nullptr)
                   ? stringOf(bytes)
                   : "failed";
    };
    const XString notUtf8("Gr\xFC€\x80");
    EXPECT_EQ("Gr\xFC€\x80", written(notUtf8, "utf-8"));
    EXPECT_EQ("Gr\xFC\x80\x80", written(notUtf8, "windows-1252"));
    EXPECT_EQ(std::string("G\0r\0\xFC\0\xAC\x20\xAC\x20", 10), written(notUtf8, "utf-16"));
    EXPECT_EQ("failed", written(notUtf8, "us-ascii"));
    EXPECT_EQ("%PDF-1.4 \xFC", written(XString("%PDF-1.4 \xFC"), "utf-8"));

    XString back;
    dir.write("text",
              "Gr\xFC\xDF"
              "e");
    EXPECT_TRUE(back.readFile(path.c_str(), "utf-8", nullptr));
    XString letters;
    letters.setFromUtf16_xe(back.getUtf16_xe());
    EXPECT_STREQ("Grüße", letters.getUtf8());

    XString half;
    half.setFromUtf16_xe(reinterpret_cast<const unsigned char*>(u"a\xD800"));
    EXPECT_EQ("a\uFFFD", written(half, "utf-8"));
    EXPECT_EQ("failed", written(half, "windows-1252"));

    // Wide text says more than the name.
    for (const char* charset : {"utf-16", "utf-16be", "utf-32"}) {
        for (const char* named : {"utf-8", "utf-32", "iso-8859-1"}) {
            EXPECT_TRUE(XString("ü😀").saveToFile(path.c_str(), charset));
            EXPECT_TRUE(back.readFile(path.c_str(), named, nullptr));
            EXPECT_STREQ("ü😀", back.getUtf8()) << charset << " as " << named;
        }
    }
    EXPECT_TRUE(XString("üÁ😀").saveToFile(path.c_str(), "utf-8"));
    EXPECT_TRUE(back.readFile(path.c_str(), "windows-1252", nullptr));
    EXPECT_EQ("\xEF\xBB\xBFüÁ😀", written(back, "windows-1252"));
    EXPECT_TRUE(XString("ü😀").saveToFile(path.c_str(), "utf-8"));
    EXPECT_TRUE(back.readFile(path.c_str(), "shift_jis", nullptr));  // which lacks some of the bytes
    EXPECT_STREQ("ü😀", back.getUtf8());

    // Only code page 949 has the first letter.
    const std::string korean = "\x8C\x63 \xC7\xD1";
    dir.write("text", korean);
    EXPECT_TRUE(back.readFile(path.c_str(), "euc-kr", nullptr));
    EXPECT_STREQ("똠 한", back.getUtf8());
    EXPECT_EQ(korean, written(back, "euc-kr"));
}

TEST(XStringFiles, LeavesAnUnchangedFileAlone) {
    TempDir dir;
    const std::string path = dir.path("text");
    XString x("a");
    EXPECT_TRUE(x.saveIfModified(path.c_str(), "utf-8", false));
    ASSERT_EQ(0, chmod(path.c_str(), 0400));
    const timespec old[] = {{1000, 0}, {1000, 0}};
    ASSERT_EQ(0, utimensat(AT_FDCWD, path.c_str(), old, 0));
    EXPECT_TRUE(x.saveIfModified(path.c_str(), "utf-8", false));
    struct stat st;
    ASSERT_EQ(0, stat(path.c_str(), &st));
    EXPECT_EQ(1000, st.st_mtime);
    chmod(path.c_str(), 0600);
    x.appendUtf8("b");
    EXPECT_TRUE(x.saveIfModified(path.c_str(), "utf-8", false));
    EXPECT_TRUE(x.readFile(path.c_str(), "utf-8", nullptr));
    EXPECT_STREQ("ab", x.getUtf8());
}

}  // namespace
