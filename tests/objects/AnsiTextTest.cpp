// Texts in files and requests that name no charset: none loses a letter by the code page that the system goes by.
#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "archive/zip/ClsZip.h"
#include "core/buffers/DataBuffer.h"
#include "core/strings/XString.h"
#include "objects/ClsCharset.h"
#include "objects/ClsStringArray.h"
#include "objects/csv/ClsCsv.h"
#include "objects/files/ClsFileAccess.h"
#include "support/AnsiCodePage.h"
#include "support/Owned.h"
#include "support/TempDir.h"

namespace {

const struct {
    const char* text;
    const char* ansi;
    const char* password;
} kTexts[] = {
    {"Zoe", "Zoe", "Zoe"},
    {"Zo\xC3\xAB", "Zo\xEB", "Zo\xEB"},
    {"\xD0\x9F\xD1\x80", "\xD0\x9F\xD1\x80", ""},                       // Cyrillic
    {"Zo\xC3\xAB \xE2\x99\xA5", "Zo\xC3\xAB \xE2\x99\xA5", "Zo\xEB "},  // with a heart
    {"\xC3\x83\xC2\xAB", "\xC3\x83\xC2\xAB", "\xC3\xAB"},               // two letters that would be read as one
    {"\xF0\x9F\x98\x80", "\xF0\x9F\x98\x80", ""},
};

TEST(AnsiText, HoldsEveryText) {
    const AnsiCodePage western(1252);
    for (const auto& c : kTexts) {
        const XString text(c.text);
        DataBuffer bytes;
        EXPECT_TRUE(text.getConverted("ansi", bytes));
        EXPECT_TRUE(bytes.equals2(c.ansi, static_cast<unsigned int>(strlen(c.ansi)))) << c.text;
        EXPECT_STREQ(text.getAnsi(), c.password);
        XString back;
        EXPECT_TRUE(back.setFromDb("ansi", bytes) && back.appendFromEncoding(c.ansi, "ansi"));
        EXPECT_EQ(back.getUtf8(), std::string(c.text) + c.text);
    }
}

// As programs set it, and as it is in most containers.
TEST(AnsiText, IsReadAsWesternWhereItIsNoUtf8) {
    const AnsiCodePage utf8(65001);
    const TempDir dir;
    const struct {
        const char *bytes, *text;
    } cases[] = {{"Zo\xEB", "Zo\xC3\xAB"}, {"\x80 5", "\xE2\x82\xAC 5"}, {"Zo\xC3\xAB", "Zo\xC3\xAB"}};
    for (const auto& c : cases) {
        const XString file(dir.write("x", c.bytes).c_str());
        XString cell, text, taken;
        auto table = make<ClsCsv>();
        EXPECT_TRUE(table->LoadFile(file) && table->GetCell(0, 0, cell));
        DataBuffer bytes;
        bytes.appendStr(c.bytes);
        EXPECT_TRUE(text.appendFromEncodingDb(bytes, "ansi") && taken.takeFromEncodingDb(bytes, "ansi"));
        for (const XString* read : {&cell, &text, &taken}) EXPECT_STREQ(read->getUtf8(), c.text);
    }
    XString damaged;  // one bad byte makes no other charset of it
    damaged.appendFromEncoding("\xC3\xAB\xEB", "ansi");
    EXPECT_EQ(std::string(damaged.getUtf8()).find("\xC3\xAB"), 0U);
}

TEST(AnsiText, ComesBackFromFiles) {
    const AnsiCodePage western(1252);
    const TempDir dir;
    const XString file(dir.path("x").c_str());
    for (const auto& c : kTexts) {
        const XString text(c.text);
        XString back;
        auto table = make<ClsCsv>();
        EXPECT_TRUE(table->SetCell(0, 0, text) && table->SaveFile(file) && table->LoadFile(file) &&
                    table->GetCell(0, 0, back));
        EXPECT_STREQ(back.getUtf8(), c.text);

        auto list = make<ClsStringArray>();
        EXPECT_TRUE(list->Append(text) && list->SaveToFile(file) && list->Clear() && list->LoadFromFile(file) &&
                    list->GetString(0, back));
        EXPECT_STREQ(back.getUtf8(), c.text);

        auto access = make<ClsFileAccess>();
        EXPECT_TRUE(access->OpenForWrite(file) && access->AppendAnsi(text));
        access->FileClose();
        EXPECT_EQ(TempDir::read(dir.path("x")), c.ansi);
        EXPECT_TRUE(access->ReadEntireTextFile(file, XString("ansi"), back));
        EXPECT_STREQ(back.getUtf8(), c.text);

        auto charset = make<ClsCharset>();
        EXPECT_TRUE(charset->UrlDecodeStr(text, back));
        EXPECT_STREQ(back.getUtf8(), c.text);

        auto zip = make<ClsZip>();
        EXPECT_TRUE(zip->NewZip(file));
        zip->put_Comment(text);
        EXPECT_TRUE(zip->WriteZip(nullptr));
        zip = make<ClsZip>();
        EXPECT_TRUE(zip->OpenZip(file, nullptr));
        zip->get_Comment(back);
        EXPECT_STREQ(back.getUtf8(), c.text);
    }
    XString decoded;
    EXPECT_TRUE(make<ClsCharset>()->UrlDecodeStr(XString("\xC3\xA9%C3%A9%20%E2%99%A5"), decoded));
    EXPECT_STREQ(decoded.getUtf8(), "\xC3\xA9\xC3\xA9 \xE2\x99\xA5");
    EXPECT_TRUE(make<ClsCharset>()->UrlDecodeStr(XString("\xC3\xA9%E9"), decoded));
    EXPECT_STREQ(decoded.getUtf8(), "\xC3\xA9\xC3\xA9");
}

}  // namespace
