/*
 * Tests JSON together with the library's other objects: text and byte holders, string tables,
 * variables and dates. Output goes to the end of what a holder contains, so the tests clear
 * holders where they need a fresh start. Dates are read from ISO texts or Unix seconds, and a
 * failed read must leave the earlier time in place.
 */
#include <gtest/gtest.h>

#include "Json.h"
#include "objects/ClsBinData.h"
#include "objects/ClsDateTime.h"
#include "objects/ClsDtObj.h"
#include "objects/ClsHashtable.h"
#include "objects/ClsStringBuilder.h"
#include "objects/ClsStringTable.h"
#include "support/Texts.h"
#include "support/Zone.h"

namespace {

TEST(JsonWithObjects, TextsAndBytes) {
    const char* text = R"({"a":"aGk=","b":"x"})";
    auto sb = make<ClsStringBuilder>();
    auto bd = make<ClsBinData>();
    sb->m_str.setFromUtf8(text);
    bd->m_data.appendStr(text);
    JsonObject json = jsonObject("");
    EXPECT_TRUE(json->LoadSb(*sb));
    EXPECT_EQ(emitted(json), text);
    EXPECT_TRUE(json->LoadBd(*bd));
    EXPECT_EQ(emitted(json), text);
    // Both holders still contain the loaded text, so each now has it twice.
    EXPECT_TRUE(json->EmitSb(*sb) && json->EmitBd(*bd));
    EXPECT_EQ(sb->m_str.getUtf8(), std::string(text) + text);
    EXPECT_EQ(bd->m_data.getSize(), 2 * strlen(text));
    bd->Clear();
    EXPECT_TRUE(json->EmitBd(*bd));
    EXPECT_TRUE(bd->m_data.equals2(text, strlen(text)));

    bd->Clear();
    sb->m_str.clear();
    // Blanks around the encoding name are ignored. Base64 turns aGk= into hi, and an empty
    // encoding takes the characters as they are, which together makes hiaGk=.
    EXPECT_TRUE(json->BytesOf(x("a"), x(" base64 "), *bd) && json->BytesOf(x("a"), x(""), *bd));
    EXPECT_TRUE(bd->m_data.equals2("hiaGk=", 6));
    EXPECT_TRUE(json->UpdateBd(x("hex"), x("hex"), *bd));
    // An unknown encoding fails before anything is added, so no member called none appears below.
    EXPECT_FALSE(json->UpdateBd(x("none"), x("no encoding"), *bd));
    EXPECT_TRUE(json->StringOfSb(x("b"), *sb) && json->UpdateSb(x("b"), *sb));
    EXPECT_EQ(emitted(json), R"({"a":"aGk=","b":"x","hex":"686961476B3D"})");

    JsonArray array = jsonArray("");
    sb->m_str.setFromUtf8("[1,2]");
    EXPECT_TRUE(array->LoadSb(*sb) && array->EmitSb(*sb));
    EXPECT_STREQ(sb->m_str.getUtf8(), "[1,2][1,2]");
}

TEST(JsonWithObjects, TablesAndVariables) {
    auto table = make<ClsStringTable>();
    table->Append(x("\"one\""));
    table->Append(x(""));
    JsonObject json = jsonObject("");
    EXPECT_TRUE(json->AppendStringArray(x("l"), *table));
    // The i in the placeholder asks for an integer. The quotes vanish with it, and 7 is emitted as
    // a number.
    EXPECT_TRUE(json->AppendString(x("n"), x("{$i.n}")));
    auto vars = make<ClsHashtable>();
    vars->AddInt(x("n"), 7);
    XString text;
    EXPECT_TRUE(json->EmitWithSubs(*vars, false, text));
    EXPECT_STREQ(text.getUtf8(), R"({"l":["\"one\"",""],"n":7})");
}

TEST(JsonWithObjects, Dates) {
    JsonObject json = jsonObject(R"({"d":["2024-03-05T07:08:09Z","no date"],"none":["",1709622489123]})");
    JsonArray dates(json->ArrayOf(x("d")));
    auto time = make<ClsDateTime>();
    auto parts = make<ClsDtObj>();
    EXPECT_TRUE(json->DateOf(x("d[0]"), *time));
    EXPECT_EQ(time->GetAsUnixTime64(false), 1709622489);
    // Both calls must fail for an empty text and for a number too large to be seconds.
    for (const char* path : {"none[0]", "none[1]"})  // the latter in milliseconds
        EXPECT_FALSE(json->DateOf(x(path), *time) || json->DtOf(x(path), true, *parts)) << path;
    EXPECT_EQ(time->GetAsUnixTime64(false), 1709622489);
    EXPECT_FALSE(json->DateOf(x("d[1]"), *time));
    EXPECT_FALSE(json->DateOf(x("e"), *time));
    EXPECT_NE(errorText(json).find("Invalid path."), std::string::npos);
    EXPECT_TRUE(json->DtOf(x("d[0]"), false, *parts));
    // With false as the second argument the time stays in UTC, so the hour is that of the text.
    EXPECT_EQ(parts->m_hour, 7);
    EXPECT_TRUE(parts->m_utc);
    // Here true asks for local time, and the parts are no longer marked as UTC.
    EXPECT_TRUE(dates->DateAt(0, *time) && dates->DtAt(0, true, *parts));
    EXPECT_FALSE(parts->m_utc);
    // Index 2 is past the end, and index 1 holds a text that is no date.
    EXPECT_FALSE(dates->DateAt(2, *time) || dates->DtAt(1, true, *parts));

    // Seconds since 1970 are those of UTC, wherever the reader is.
    const Zone zone("Asia/Tokyo");
    json = jsonObject(R"({"exp":1709622489})");
    EXPECT_TRUE(json->DateOf(x("exp"), *time) && json->DtOf(x("exp"), true, *parts));
    EXPECT_EQ(time->GetAsUnixTime64(false), 1709622489);
    // Tokyo is nine hours ahead of UTC, so 07:08 becomes 16:08.
    EXPECT_EQ(parts->m_hour, 16);
}

}  // namespace
