#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "core/strings/chars/CStrings.h"
#include "Json.h"
#include "support/Texts.h"

namespace {

constexpr char kUsers[] =
    R"({"users":[{"name":{}},5,{"name":"joe","id":1},{"name":"Jim"},{"name":"Ann","id":3},{"x":1}]})";

TEST(JsonRecords, AreFoundAndDeleted) {
    JsonObject json = jsonObject(kUsers);
    EXPECT_EQ(emitted(JsonObject(json->FindRecord(x("users"), x("name"), x("J*"), false))), R"({"name":"joe","id":1})");
    EXPECT_EQ(emitted(JsonObject(json->FindRecord(x("users"), x("name"), x("J*"), true))), R"({"name":"Jim"})");
    EXPECT_EQ(json->FindRecord(x("users"), x("name"), x("j"), false), nullptr);
    EXPECT_EQ(json->FindRecord(x("nobody"), x("name"), x("*"), false), nullptr);
    EXPECT_NE(errorText(json).find("Path did not end at a JSON array."), std::string::npos);

    XString id("old");
    EXPECT_TRUE(json->FindRecordString(x("users"), x("name"), x("ann"), false, x("id"), id));
    EXPECT_STREQ(id.getUtf8(), "3");
    EXPECT_FALSE(json->FindRecordString(x("users"), x("name"), x("Jim"), true, x("id"), id));
    EXPECT_STREQ(id.getUtf8(), "");
    EXPECT_NE(errorText(json).find("memberName: id"), std::string::npos);
    EXPECT_FALSE(json->FindRecordString(x("users"), x("name"), x("j"), false, x("id"), id));
    EXPECT_NE(errorText(json).find("cause: No record"), std::string::npos);

    EXPECT_EQ(json->DeleteRecords(x("users"), x("name"), x("*"), false), 3);
    EXPECT_EQ(json->DeleteRecords(x("users"), x("name"), x("*"), false), 0);
    EXPECT_EQ(json->DeleteRecords(x("nobody"), x("name"), x("*"), false), 0);
    EXPECT_EQ(emitted(json), R"({"users":[{"name":{}},5,{"x":1}]})");
}

TEST(JsonRecords, FollowARemoteDatabase) {
    const struct {
        const char* event;
        const char* data;
        const char* after;  // null: false
    } events[] = {
        {"put", R"({"path":"/","data":{"a":1}})", R"({"a":1})"},
        {" PUT ", R"({"path":"/x/y","data":{"z":[1,"2"]}})", R"({"a":1,"x":{"y":{"z":[1,"2"]}}})"},
        {"put", R"({"path":"/x/y/z","data":["a",{"b":2}]})", R"({"a":1,"x":{"y":{"z":["a",{"b":2}]}}})"},
        {"put", R"({"path":"/x/y","data":null})", R"({"a":1,"x":{}})"},
        // Strings that look like something else stay strings.
        {"put", R"({"path":"/a","data":"0123"})", R"({"a":"0123","x":{}})"},
        {"put", R"({"path":"/a","data":" {\"b\":1}"})", R"({"a":" {\"b\":1}","x":{}})"},
        {"patch", R"({"path":"/","data":{"a":{"b":1},"l":[1],"n":null}})", R"({"a":{"b":1},"x":{},"l":[1],"n":null})"},
        {"patch", R"({"path":"/a","data":{"b":"two","c":true}})",
         R"({"a":{"b":"two","c":true},"x":{},"l":[1],"n":null})"},
        {"patch", R"({"path":"/x/new","data":{"d":1}})",
         R"({"a":{"b":"two","c":true},"x":{"new":{"d":1}},"l":[1],"n":null})"},
        {"patch", R"({"path":"/l","data":{"d":1}})", nullptr},
        {"patch", R"({"path":"/","data":5})", nullptr},
        {"cancel", R"({"path":"/","data":null})", nullptr},
        {"put", R"({"path":"/"})", nullptr},
        {"put", "null", nullptr},
        {"keep-alive", "null", R"({"a":{"b":"two","c":true},"x":{"new":{"d":1}},"l":[1],"n":null})"},
        {"put", R"({"path":"/","data":null})", "{}"},
        {"put", R"({"path":"/back","data":1})", R"({"back":1})"},
    };
    JsonObject json = jsonObject(R"({"old":1})");
    JsonObject sameObject(json->GetDocRoot());
    std::string last;
    for (const auto& e : events) {
        EXPECT_EQ(json->FirebaseApplyEvent(x(e.event), x(e.data)), e.after != nullptr) << e.data;
        if (e.after) last = e.after;
        EXPECT_EQ(emitted(json), last);
    }
    EXPECT_EQ(emitted(sameObject), last);
    XString delimiter;
    json->get_DelimiterChar(delimiter);
    EXPECT_STREQ(delimiter.getUtf8(), ".");
}

TEST(JsonRecords, TakePutsWithoutTypes) {
    const struct {
        const char* value;
        const char* stored;
    } cases[] = {
        {R"( "a\tb" )", R"("a\tb")"},
        {R"("")", R"("")"},
        {"", R"("")"},
        {"12.5", "12.5"},
        {"-3", "-3"},
        {"1e5", R"("1e5")"},
        {"10.0.0.1", R"("10.0.0.1")"},
        {"2024-01-01", R"("2024-01-01")"},
        {"true", "true"},
        {"True", R"("True")"},
        {"[1]", "[1]"},
        {R"([ {"a": [-1.5e3, "\u00e9"]}, [], null ])", R"([{"a":[-1.5e3,"\u00e9"]},[],null])"},
        {"[draft] hello", R"("[draft] hello")"},
        {"[draft]", R"("[draft]")"},
        {"[1] more", R"("[1] more")"},
        {"[1,]", R"("[1,]")"},
        {R"({"a":1})", R"({"a":1})"},
        {R"("open)", R"("\"open")"},
        {R"("a":1,"b")", R"("a\":1,\"b")"},
    };
    for (const auto& c : cases) {
        JsonObject json = jsonObject(R"({"p":{"old":1}})");
        EXPECT_TRUE(json->FirebasePut(x("/p"), x(c.value)));
        EXPECT_EQ(emitted(json), std::string("{\"p\":") + c.stored + "}");
    }
    JsonObject json = jsonObject(R"({"l":[1,2]})");
    EXPECT_TRUE(json->FirebasePut(x("l[0]"), x("null")));
    EXPECT_TRUE(json->FirebasePut(x("x/y"), x("null")));
    EXPECT_EQ(emitted(json), R"({"l":[null,2],"x":{}})");
}

TEST(JsonRecords, ChangeWithWhatTheyHold) {
    JsonObject json = jsonObject("");
    for (int i = 0; i < 50; ++i) json->UpdateInt(x(("all[" + std::to_string(i) + "].id[0].n").c_str()), i);
    XString id;
    const auto has = [&](const char* text) {
        return json->FindRecordString(x("all"), x("id"), x(text), true, x("id"), id);
    };
    EXPECT_TRUE(has(R"([{"n":7}])"));
    json->UpdateInt(x("all[7].id[0].n"), 70);
    EXPECT_FALSE(has(R"([{"n":7}])"));
    EXPECT_TRUE(has(R"([{"n":70}])"));

    JsonArray texts = jsonArray("");
    for (int i = 0; i < 50; ++i) texts->AddIntAt(-1, i);
    EXPECT_EQ(texts->FindString(x("7"), true), 7);
    EXPECT_EQ(texts->FindObject(x("\""), x("7"), true), -1);
    texts->SetStringAt(7, x("Seven"));
    EXPECT_EQ(texts->FindString(x("7"), true), -1);
    EXPECT_EQ(texts->FindString(x("sEVEN"), false), 7);
}

// ---- Many searches, beside a look at every record ----

// {"all":[{"id":"A0"}, ...]}, and the ids that its records should have.
struct Records {
    static constexpr int kNumber = 100;

    Records() : json(jsonObject("")), ids(kNumber, "A0") {
        for (size_t i = 0; i < ids.size(); ++i) json->UpdateString(path(i, "id"), x("A0"));
    }
    static XString path(size_t record, const char* member) {
        return x("all[" + std::to_string(record) + "]." + member);
    }

    void setId(size_t record, const std::string& id) {
        json->UpdateString(path(record, "id"), x(id));
        ids[record] = id;
    }
    void setOther(size_t record, int value) { json->UpdateInt(path(record, "other"), value); }
    void swapWithFirst(size_t record) {
        JsonArray(json->ArrayOf(x("all")))->Swap(0, static_cast<int>(record));
        std::swap(ids[0], ids[record]);
    }
    void loseId(size_t record) {
        JsonArray all(json->ArrayOf(x("all")));
        JsonObject(all->ObjectAt(static_cast<int>(record)))->Rename(x("id"), x("no id"));
        ids[record] = "";
    }

    void expectFound(const std::string& id, bool caseSensitive) const {
        const auto found = std::find_if(ids.begin(), ids.end(), [&](const std::string& other) {
            return caseSensitive ? other == id : zvStrICmp(other.c_str(), id.c_str()) == 0;
        });
        const int index = found == ids.end() ? -1 : static_cast<int>(found - ids.begin());
        const XString all("all"), member("id"), wanted = x(id);
        ASSERT_EQ(JsonArray(json->ArrayOf(all))->FindObject(member, wanted, caseSensitive), index);
        XString text;
        ASSERT_EQ(json->FindRecordString(all, member, wanted, caseSensitive, member, text), index >= 0);
        ASSERT_EQ(text.getUtf8(), index < 0 ? "" : *found);
    }

    JsonObject json;
    std::vector<std::string> ids;
};

TEST(JsonRecords, ManySearchesFollowEveryChange) {
    Records records;
    std::mt19937 random(1);
    for (int round = 0; round < 5000; ++round) {
        const size_t record = random() % Records::kNumber;
        const std::string id = (random() % 2 ? "a" : "A") + std::to_string(random() % 150);
        switch (random() % 40) {
            case 0:
            case 1:
                records.setId(record, id);
                break;
            case 2:
            case 3:
                records.setOther(record, round);
                break;
            case 4:
                records.swapWithFirst(record);
                break;
            case 5:
                records.loseId(record);
                break;
            default:
                break;  // most searches follow another one
        }
        records.expectFound(id, true);
        records.expectFound(id, false);
        if (HasFatalFailure()) return;
    }
}

}  // namespace
