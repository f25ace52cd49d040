#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <utility>
#include <vector>

#include "Json.h"
#include "json/JsonSyntax.h"
#include "support/Mutations.h"

namespace {

std::mt19937 random32(1);
unsigned int below(unsigned int n) { return random32() % n; }

int numRounds(int usual) {
    const char* count = getenv("MUTATIONS");
    return count ? atoi(count) : usual;
}

std::string randomString() {
    static const char* const pieces[] = {"a",        "name", "\\\"", "\\\\", "\\n", "\\u00e4",
                                         "\xC3\xA4", "{",    "]",    ":",    ", "};
    std::string text = "\"";
    for (unsigned int n = below(8); n; --n) text += pieces[below(11)];
    return text + "\"";
}

std::string randomValue(unsigned int depth) {
    static const char* const words[] = {"true",
                                        "false",
                                        "null",
                                        "0",
                                        "-1",
                                        "1.50",
                                        "1e400",
                                        "-0.000001234567",
                                        "12345678901234567890",
                                        "3.141592653589793",
                                        "1700000000000"};
    unsigned int kind = below(depth > 5 ? 2 : 5);
    if (kind == 0) return randomString();
    if (kind == 1) return words[below(11)];
    std::string text = kind == 2 ? "[" : "{";
    for (unsigned int n = below(6); n; --n) {
        if (text.size() > 1) text += ',';
        if (kind > 2) text += randomString() + ":";
        text += randomValue(depth + 1);
    }
    return text + (kind == 2 ? "]" : "}");
}

std::string randomObject() { return "{\"first\":" + randomValue(0) + ",\"second member\":" + randomValue(0) + "}"; }

TEST(JsonRandom, ValidDocumentsComeBackEqual) {
    for (int i = 0; i < 3000; ++i) {
        std::string text = randomObject();
        JsonObject json = jsonObject(text);
        ASSERT_EQ(emitted(json), text);
        json->put_EmitCompact(false);
        std::string indented = emitted(json);
        // Into a document that has others, where texts are copied.
        JsonObject outer = jsonObject(R"({"x":{}})");
        JsonObject inner(outer->ObjectAt(0));
        LogNull log;
        ASSERT_TRUE(inner->load(indented.data(), static_cast<unsigned int>(indented.size()), log));
        ASSERT_EQ(emitted(outer), "{\"x\":" + text + "}");
    }
}

TEST(JsonRandom, MutatedTextIsHarmless) {
    Mutations damaged(20000, "\"\\{}[]:,");
    while (damaged.next()) {
        JsonObject json = jsonObject(damaged.copyOf(randomObject()));
        std::string once = emitted(json);
        ASSERT_TRUE(emitted(jsonObject(once)) == once);
        JsonObject copy = jsonObject("");
        ASSERT_TRUE(copy->AppendObjectCopy(XString("copy"), *json));
        JsonObject part(json->FindObjectWithMember(XString("name")));
        if (part) part->Clear();
        ASSERT_NE(emitted(json), "(failed)");
    }
}

TEST(JsonRandom, GoodJsonGetsNoWarning) {
    Mutations damaged(20000, "\"\\{}[]:, ");
    while (damaged.next()) {
        const std::string text = below(8) ? damaged.copyOf(randomObject()) : randomObject();
        if (text[0] != '{' || !isStrictJson(text.c_str())) continue;
        JsonObject json = jsonObject("");
        ASSERT_TRUE(json->Load(XString(text.c_str())));
        ASSERT_EQ(errorText(json).find("warning: "), std::string::npos) << text;
    }
}

// The same changes to an object and to a plain list of its members.
TEST(JsonRandom, ChangesAreKept) {
    using Member = std::pair<std::string, std::string>;
    std::vector<Member> members;
    JsonObject json = jsonObject("");
    auto nameOf = [](unsigned int i) { return (i % 2 ? "n" : "a longer name ") + std::to_string(i); };
    auto find = [&members](const std::string& name) {
        auto found = std::find_if(members.begin(), members.end(), [&name](const Member& m) { return m.first == name; });
        return found == members.end() ? -1 : static_cast<int>(found - members.begin());
    };
    for (int i = 0; i < 40000; ++i) {
        std::string name = nameOf(below(300)), value(below(40), 'v');
        XString xname(name.c_str()), xvalue(value.c_str());
        auto size = static_cast<unsigned int>(members.size());
        int at = size ? static_cast<int>(below(size)) : 0;
        const bool orderStays = i % 16000 < 8000;  // then an index may live on
        switch (below(i % 2000 < 1000 ? 6 : 10)) {
            case 0:
            case 1:
                json->AddStringAt(-1, xname, xvalue);
                members.emplace_back(name, value);
                break;
            case 2:
                if (orderStays) at = 0;
                json->AddStringAt(at, xname, xvalue);
                members.insert(members.begin() + at, {name, value});
                break;
            case 3:
            case 4:
                ASSERT_EQ(json->IndexOf(xname), find(name));
                break;
            case 5:
                if (size == 0) break;
                json->RenameAt(at, xname);
                members[static_cast<size_t>(at)].first = name;
                break;
            case 6:
            case 7:
                if (size == 0) break;
                if (i % 3 == 0) at /= 10;
                json->DeleteAt(at);
                members.erase(members.begin() + at);
                break;
            case 8:
                if (size == 0) break;
                json->Swap(at, static_cast<int>(size / 2));
                std::swap(members[static_cast<size_t>(at)], members[size / 2]);
                break;
            default:
                if (size == 0 || orderStays) break;
                json->MoveMember(at, 0);
                std::rotate(members.begin(), members.begin() + at, members.begin() + at + 1);
                break;
        }
    }
    std::string expected = "{";
    for (const Member& m : members) {
        expected += (expected.size() > 1 ? ",\"" : "\"") + m.first + "\":\"" + m.second + "\"";
    }
    ASSERT_GT(members.size(), 100u);
    EXPECT_TRUE(emitted(json) == expected + "}");
}

// Many short lives: what holds for an object with members may not hold for the first and the last one.
TEST(JsonRandom, FewMembersAreKept) {
    for (int life = 0; life < 2000; ++life) {
        std::vector<std::string> names;
        JsonObject json = jsonObject(life % 2 ? "{}" : R"({"o":{}})");
        JsonObject object(life % 2 ? json->GetDocRoot() : json->ObjectAt(0));
        for (int step = 0; step < 8; ++step) {
            const std::string name(1, static_cast<char>('a' + below(4)));
            const XString xname(name.c_str());
            const auto size = static_cast<unsigned int>(names.size());
            const auto found = std::find(names.begin(), names.end(), name);
            const unsigned int at = below(size + 1), change = below(6);
            if (change < 2) {
                ASSERT_TRUE(object->AddIntAt(static_cast<int>(at), xname, 1));
                names.insert(names.begin() + at, name);
            } else if (change == 2) {
                ASSERT_EQ(object->Delete(xname), found != names.end());
                if (found != names.end()) names.erase(found);
            } else if (change == 3 && at < size) {
                ASSERT_TRUE(object->RenameAt(static_cast<int>(at), xname));
                names[at] = name;
            } else if (change == 4 && at < size) {
                ASSERT_TRUE(object->MoveMember(static_cast<int>(at), 0));
                std::rotate(names.begin(), names.begin() + at, names.begin() + at + 1);
            } else if (change == 5 && below(4) == 0) {
                object->Clear();
                names.clear();
            }
            std::string expected;
            for (const std::string& n : names) expected += (expected.empty() ? "\"" : ",\"") + n + "\":1";
            ASSERT_EQ(emitted(object), "{" + expected + "}");
        }
    }
}

// Members that are removed by name leave holes, which nobody may see.
TEST(JsonRandom, RemovalsByNameAreKept) {
    using Member = std::pair<std::string, int>;
    std::vector<Member> members;
    JsonObject json = jsonObject(R"({"x":[{}]})");
    JsonObject object(json->ObjectOf(XString("x[0]")));
    XString whole;
    int next = 0;
    const auto add = [&](bool first) {
        const std::string name = (next % 2 ? "n" : "a longer name ") + std::to_string(next % 3000);
        ASSERT_TRUE(object->AddIntAt(first ? 0 : -1, XString(name.c_str()), next));
        members.insert(first ? members.begin() : members.end(), {name, next++});
    };
    const auto text = [&members] {
        std::string all = "{";
        for (const Member& m : members)
            all += (all.size() > 1 ? ",\"" : "\"") + m.first + "\":" + std::to_string(m.second);
        return all + "}";
    };
    for (int i = 0; i < 2000; ++i) add(false);
    for (int i = 0, n = numRounds(15000); i < n; ++i) {
        if (members.size() < 600) {
            for (int k = 0; k < 1500; ++k) add(i % 2);
        }
        const size_t at = below(static_cast<unsigned int>(members.size()));
        const std::string name = members[at].first;
        const XString xname(name.c_str());
        const auto first =
            std::find_if(members.begin(), members.end(), [&](const Member& m) { return m.first == name; });
        switch (below(i % 4000 < 3000 ? 5 : 10)) {
            case 0:
            case 1:
                ASSERT_TRUE(object->Delete(xname));
                members.erase(first);
                break;
            case 2:
                ASSERT_EQ(object->IntOf(xname), first->second);
                break;
            case 3:
                ASSERT_TRUE(object->UpdateInt(xname, i));
                first->second = i;
                break;
            case 4:
                add(i % 2);
                break;
            case 5:
                ASSERT_EQ(object->IndexOf(xname), first - members.begin());
                break;
            case 6:
                ASSERT_EQ(object->IntAt(static_cast<int>(at)), members[at].second);
                break;
            case 7:
                ASSERT_TRUE(object->DeleteAt(static_cast<int>(at)));
                members.erase(members.begin() + static_cast<ptrdiff_t>(at));
                break;
            case 8:
                ASSERT_TRUE(object->Rename(xname, XString("other")) && object->Rename(XString("other"), xname));
                break;
            default:
                if (below(20)) break;
                ASSERT_TRUE(json->StringOf(XString("x"), whole));
                ASSERT_TRUE(whole.getUtf8() == "[" + text() + "]");
                ASSERT_TRUE(emitted(object) == text());
        }
        ASSERT_EQ(object->get_Size(), static_cast<int>(members.size()));
    }
    EXPECT_TRUE(emitted(json) == "{\"x\":[" + text() + "]}");
}

}  // namespace
