#include <gtest/gtest.h>

#include "core/containers/_zvHashMap.h"
#include "Json.h"

namespace {

TEST(JsonEmitter, Indents) {
    JsonObject json = jsonObject(R"({"a":1,"b":[1,[],{"c":{}}],"d":{"e":"x"},"f":{},"cut)"
                                 R"(":)");
    json->put_EmitCompact(false);
    json->put_EmitCrLf(false);
    EXPECT_EQ(emitted(json), R"({
  "a": 1,
  "b": [
    1,
    [
    ],
    {
      "c": {}
    }
  ],
  "d": {
    "e": "x"
  },
  "f": {}
}
)");
    JsonObject empty = jsonObject("{}");
    empty->put_EmitCompact(false);
    EXPECT_EQ(emitted(empty), "{}");
    empty->AppendInt(XString("a"), 1);
    empty->DeleteAt(0);
    EXPECT_EQ(emitted(empty), "{\r\n}\r\n");
    JsonArray array = jsonArray("[1]");
    array->put_EmitCompact(false);
    EXPECT_EQ(emitted(array), "[\r\n  1\r\n]\r\n");
}

// Few levels, many or deep lines: most of it would be blanks.
TEST(JsonEmitter, IndentsNoHostileText) {
    const std::string levels(90, '['), ends(90, ']'), deep(100000, '[');
    std::string numbers = "1";
    for (int i = 0; i < 100000; ++i) numbers += ",1";
    for (const std::string& text : {levels + numbers + ends, deep}) {
        JsonArray array = jsonArray(text.c_str());
        array->put_EmitCompact(false);
        EXPECT_LT(emitted(array).size(), (2 << 20) + 20 * text.size());
    }
}

TEST(JsonEmitter, FillsInVariables) {
    JsonObject json = jsonObject(
        R"({"n":"{$i.count}","b":"{$b.flag}","name":"{$name}","text":"a{$i.count}b{$missing}c","none":"{$missing}",)"
        R"("bare":"{$i.missing}","bad":"{$i.evil}","plain":"","o":{},"l":[],"last":""})");
    _zvHashMap vars;
    vars.hashInsertString("count", "5");
    vars.hashInsertString("flag", "true");
    vars.hashInsertString("name", "\"Bob\"");
    vars.hashInsertString("evil", "1,2");
    LogNull log;
    StringBuffer all, filled;
    EXPECT_TRUE(json->emitToSbWithSubs(all, vars, false, log));
    EXPECT_STREQ(all.getString(),
                 R"({"n":5,"b":true,"name":"\"Bob\"","text":"a5bc","none":"","bare":"","bad":"1,2","plain":"",)"
                 R"("o":{},"l":[],"last":""})");
    json->put_EmitCompact(false);
    json->put_EmitCrLf(false);
    EXPECT_TRUE(json->emitToSbWithSubs(filled, vars, true, log));
    EXPECT_STREQ(filled.getString(),
                 "{\n  \"n\": 5,\n  \"b\": true,\n  \"name\": \"\\\"Bob\\\"\",\n  \"text\": \"a5bc\",\n"
                 "  \"bad\": \"1,2\"\n}\n");
}

TEST(JsonEmitter, AppendsToWhatIsThere) {
    JsonObject json = jsonObject(R"({"a":"?>~"})");
    LogNull log;
    StringBuffer out("x");
    EXPECT_TRUE(json->emitToSb(out, log));
    EXPECT_TRUE(json->emitAsBase64Url(out, log));
    EXPECT_STREQ(out.getString(), R"(x{"a":"?>~"}eyJhIjoiPz5-In0)");
}

}  // namespace
