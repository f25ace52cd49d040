// What becomes of letters and bytes in files whose charset is named, and in texts for which nobody names one.
#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "archive/zip/ClsZip.h"
#include "core/buffers/DataBuffer.h"
#include "core/strings/XString.h"
#include "core/text/AnsiText.h"
#include "core/text/CodePages.h"
#include "objects/ClsCharset.h"
#include "objects/ClsStringArray.h"
#include "objects/ClsStringBuilder.h"
#include "objects/csv/ClsCsv.h"
#include "objects/files/ClsFileAccess.h"
#include "support/AnsiCodePage.h"
#include "support/Owned.h"
#include "support/TempDir.h"

namespace {

// Whatever it is in truth.
TEST(FileText, AFileKeepsItsBytesUnderOneName) {
    const TempDir dir;
    const XString file(dir.path("x").c_str());
    const std::string text = " Gr\xFC\xDF e\xF2\xFC \xE5\xAD\xA6\xE6\xA0\xA1 \x81\x8D\x8F\x90\x9D";
    const struct {
        int ansi;
        const char* charset;
    } cases[] = {{1252, "utf-8"}, {1252, "ansi"}, {1252, ""}, {1251, "windows-1252"}, {65001, "ansi"}, {1251, "ansi"}};
    for (const auto& c : cases) {
        const AnsiCodePage ansi(c.ansi);
        dir.write("x", "old" + text);
        const auto builder = make<ClsStringBuilder>();
        EXPECT_TRUE(builder->LoadFile(file, XString(c.charset)));
        EXPECT_EQ(builder->Replace(XString("old"), XString("new")), 1);
        EXPECT_TRUE(builder->WriteFile(file, XString(c.charset), false));
        EXPECT_TRUE(TempDir::read(dir.path("x")) == "new" + text) << c.ansi << c.charset;
    }
}

TEST(FileText, ANamedCharsetRefusesOtherLetters) {
    const AnsiCodePage western(1252);
    const TempDir dir;
    const XString file(dir.write("x", "old").c_str()), ansi("ansi"), text("\xD0\x9F");
    const auto builder = make<ClsStringBuilder>();
    const auto access = make<ClsFileAccess>();
    const auto strings = make<ClsStringArray>();
    const auto table = make<ClsCsv>();
    EXPECT_TRUE(builder->SetString(text));
    EXPECT_TRUE(strings->Append(text));
    EXPECT_TRUE(table->SetCell(0, 0, text));
    EXPECT_FALSE(builder->WriteFile(file, ansi, false) || strings->SaveToFile2(file, ansi) ||
                 table->SaveFile2(file, ansi) || access->WriteEntireTextFile(file, text, ansi, false));
    EXPECT_EQ(TempDir::read(dir.path("x")), "old");
}

TEST(AnsiText, ShowsThatItIsUtf8) {
    const struct {
        int ansi;
        const char* bytes;
        bool isUtf8;
    } cases[] = {
        {1252, "Zo\xC3\xAB", true},   {1252, "Zo\xEB", false},
        {1252, "Zoe", false},         {932, "\xC3\xB1", false},  // two half-width katakana
        {932, "\xE5\xAD\xA6", true},  {949, "\xC8\xAB", false},  // a syllable
        {874, "\xE0\xA4\x85", false}, {874, "\xE0\xB8\x81", true},
        {874, "\xC3\xAB", false},     {65001, "Zo\xEB", true},
    };
    for (const auto& c : cases) {
        const AnsiCodePage ansi(c.ansi);
        const int codePage = ansiCodePageOf(c.bytes, static_cast<unsigned int>(strlen(c.bytes)));
        EXPECT_EQ(codePage, c.isUtf8 ? kUtf8 : c.ansi) << c.bytes;
    }
}

TEST(AnsiText, ComesBackFromFiles) {
    const AnsiCodePage western(1252);
    const TempDir dir;
    const XString file(dir.path("x").c_str());
    for (const char* const letters : {"Zoe", "Zo\xC3\xAB", "\xD0\x9F\xD1\x80", "Zo\xC3\xAB \xE2\x99\xA5",
                                      "\xC3\x83\xC2\xAB",  // two letters that would be read as one
                                      "\xF0\x9F\x98\x80"}) {
        const XString text(letters);
        XString back;
        auto table = make<ClsCsv>();
        EXPECT_TRUE(table->SetCell(0, 0, text) && table->SaveFile(file) && table->LoadFile(file) &&
                    table->GetCell(0, 0, back));
        EXPECT_STREQ(back.getUtf8(), letters);

        auto list = make<ClsStringArray>();
        EXPECT_TRUE(list->Append(text) && list->SaveToFile(file) && list->Clear() && list->LoadFromFile(file) &&
                    list->GetString(0, back));
        EXPECT_STREQ(back.getUtf8(), letters);

        auto charset = make<ClsCharset>();
        EXPECT_TRUE(charset->UrlDecodeStr(text, back));
        EXPECT_STREQ(back.getUtf8(), letters);

        auto zip = make<ClsZip>();
        EXPECT_TRUE(zip->NewZip(file));
        zip->put_Comment(text);
        EXPECT_TRUE(zip->WriteZip(nullptr));
        zip = make<ClsZip>();
        EXPECT_TRUE(zip->OpenZip(file, nullptr));
        zip->get_Comment(back);
        EXPECT_STREQ(back.getUtf8(), letters);
    }
    XString decoded;
    EXPECT_TRUE(make<ClsCharset>()->UrlDecodeStr(XString("\xC3\xA9%C3%A9%20%E2%99%A5"), decoded));
    EXPECT_STREQ(decoded.getUtf8(), "\xC3\xA9\xC3\xA9 \xE2\x99\xA5");
    EXPECT_TRUE(make<ClsCharset>()->UrlDecodeStr(XString("\xC3\xA9%E9"), decoded));
    EXPECT_STREQ(decoded.getUtf8(), "\xC3\xA9\xC3\xA9");
}

}  // namespace
