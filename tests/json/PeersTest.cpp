#include <gtest/gtest.h>

#include "Json.h"
#include "support/Command.h"
#include "support/TempDir.h"

namespace {

// Others read what we write and write it their way, with all that isn't ASCII escaped; we read the same from that.
TEST(JsonPeers, ReadAndWriteTheSame) {
    std::string bytes;
    for (int c = 1; c < 128; ++c) bytes += static_cast<char>(c);
    const std::string texts[] = {bytes,   "\\n isn't a line end",  "\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80",
                                 "</x>/", "{\"a\":[1,2],\"b\":1}", "long enough to lie outside \xF0\x90\x80\x80\x7F"};
    JsonObject json = jsonObject("");
    for (const char* name : {"quotes\"\":1,\"", "\t\r\n", "\xE2\x82\xAC", "", "[0].x"}) {
        JsonArray array(json->AppendArray(XString(name)));
        for (const std::string& text : texts) array->AddStringAt(-1, XString(text.c_str()));
        array->AddNumberAt(-1, XString("-1.25"));
        array->AddObjectAt(-1);
    }
    TempDir dir;
    const std::string path = dir.path("ours.json");
    for (bool compact : {true, false}) {
        json->put_EmitCompact(compact);
        ASSERT_TRUE(json->WriteFile(XString(path.c_str())));
        for (const char* peer :
             {"python3 -c 'import json, sys; print(json.dumps(json.load(open(sys.argv[1], \"rb\"))))' ",
              "jq --ascii-output . "}) {
            std::string theirs;
            ASSERT_EQ(runCommand(peer + path, &theirs), 0) << theirs;
            JsonObject back = jsonObject(theirs);
            ASSERT_EQ(back->get_Size(), json->get_Size());
            for (int i = 0; i < json->get_Size(); ++i) {
                XString ourName, theirName;
                EXPECT_TRUE(json->NameAt(i, ourName) && back->NameAt(i, theirName));
                EXPECT_STREQ(theirName.getUtf8(), ourName.getUtf8());
                JsonArray ourArray(json->ArrayAt(i)), theirArray(back->ArrayAt(i)), copy = jsonArray("");
                EXPECT_TRUE(copy->AppendArrayItems(*theirArray));  // escaped as we do it
                ourArray->put_EmitCompact(true);
                EXPECT_EQ(emitted(copy), emitted(ourArray));
            }
        }
    }
}

}  // namespace
