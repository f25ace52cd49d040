#include <gtest/gtest.h>

#include "Json.h"
#include "support/Texts.h"

namespace {

TEST(JsonArray, LoadsArraysOnly) {
    const struct {
        const char* text;
        const char* emitted;  // null: refused
    } cases[] = {
        {R"([1,"a",true,null,{"x":1},[2]])", R"([1,"a",true,null,{"x":1},[2]])"},
        {" [1,2", "[1,2]"},
        {"[", "[]"},
        {"[tr", "[]"},
        {"[1,[2,nul", "[1,[2]]"},
        {R"({"a":1})", nullptr},
        {"", nullptr},
        {"nothing", nullptr},
    };
    for (const auto& c : cases) {
        JsonArray json = jsonArray("[0]");
        EXPECT_EQ(json->Load(x(c.text)), c.emitted != nullptr) << c.text;
        if (!c.emitted) {
            EXPECT_NE(errorText(json).find("Unable to get array at index 0."), std::string::npos);
        }
        EXPECT_EQ(emitted(json), c.emitted ? c.emitted : "[0]");
    }
}

TEST(JsonArray, LoadReplacesTheElementsInItsDocument) {
    JsonObject document = jsonObject(R"({"a":[1,[2]],"b":3})");
    JsonArray outer(document->ArrayOf(x("a"))), inner(outer->ArrayAt(1));
    EXPECT_TRUE(inner->Load(x(R"([{"x":"\/"}])")) && inner->AddIntAt(-1, 5));
    EXPECT_FALSE(inner->Load(x("{}")));
    EXPECT_EQ(emitted(document), R"({"a":[1,[{"x":"\/"},5]],"b":3})");
    EXPECT_TRUE(outer->Load(x("[]")) && outer->AddIntAt(-1, 6));
    EXPECT_EQ(emitted(document), R"({"a":[6],"b":3})");

    // One that stands alone leaves its former elements to those who hold them.
    JsonArray alone = jsonArray(R"([{"x":1}])");
    const JsonObject former(alone->ObjectAt(0));
    EXPECT_TRUE(alone->Load(x("[2]")));
    EXPECT_EQ(emitted(former), R"({"x":1})");
}

TEST(JsonArray, TellsOfFaults) {
    const struct {
        const char* text;
        const char* warning;
    } cases[] = {{"\xEF\xBB\xBF[1,\n2 3]", "line 2, column 3 on. Nothing was lost."},
                 {"[1,2] // end", "line 1, column 7 on. Nothing"},
                 {"[{\"a\":[1,2", "line 1, column 11 on. Some"}};
    for (const auto& c : cases) {
        const std::string log = errorText(jsonArray(c.text));
        EXPECT_NE(log.find(c.warning), std::string::npos) << log;
    }
}

TEST(JsonArray, Elements) {
    JsonArray json = jsonArray("");
    EXPECT_EQ(json->get_Size(), 0);
    EXPECT_EQ(json->TypeAt(0), -1);
    EXPECT_FALSE(json->Swap(0, 0));
    EXPECT_TRUE(json->AddIntAt(-1, 5));
    EXPECT_TRUE(json->AddStringAt(0, x("say \"hi\"\n")));
    EXPECT_TRUE(json->AddBoolAt(99, true));
    EXPECT_TRUE(json->AddObjectAt(1));
    EXPECT_TRUE(json->AddArrayAt(-1));
    EXPECT_TRUE(json->AddNullAt(-1));
    EXPECT_EQ(emitted(json), R"(["say \"hi\"\n",{},5,true,[],null])");
    XString text;
    EXPECT_TRUE(json->StringAt(0, text));
    EXPECT_STREQ(text.getUtf8(), "say \"hi\"\n");
    EXPECT_FALSE(json->StringAt(6, text));
    EXPECT_EQ(json->IntAt(2), 5);
    EXPECT_TRUE(json->BoolAt(3) && json->IsNullAt(5));
    EXPECT_EQ(json->ArrayAt(0), nullptr);
    EXPECT_EQ(json->ObjectAt(4), nullptr);

    JsonObject object(json->ObjectAt(1));
    EXPECT_TRUE(object->AppendString(x("Name"), x("Joe")));
    EXPECT_EQ(json->FindObject(x("Name"), x("j*"), false), 1);
    EXPECT_EQ(json->FindObject(x("Name"), x("j*"), true), -1);
    EXPECT_EQ(json->FindString(x("S*"), false), 0);
    EXPECT_EQ(json->FindString(x("5"), true), 2);
    EXPECT_FALSE(json->SetIntAt(1, 1));  // an object stays
    EXPECT_TRUE(json->SetIntAt(4, 1));   // an array doesn't
    EXPECT_TRUE(json->Swap(0, 4) && json->Swap(0, 6));
    EXPECT_TRUE(json->AddObjectCopyAt(0, *object));
    EXPECT_TRUE(json->DeleteAt(2));
    EXPECT_FALSE(json->DeleteAt(6));
    EXPECT_EQ(emitted(json), R"([{"Name":"Joe"},1,5,true,"say \"hi\"\n",null])");
    EXPECT_EQ(object->get_Size(), 0);

    JsonArray copy = jsonArray(R"(["first"])");
    EXPECT_TRUE(copy->AppendArrayItems(*json));
    json->Clear();
    EXPECT_EQ(emitted(json), "[]");
    EXPECT_EQ(emitted(copy), R"(["first",{"Name":"Joe"},1,5,true,"say \"hi\"\n",null])");
}

}  // namespace
