/*
 * Tests the paths that name a place in a document, first for reading and then for writing. A path
 * is a chain of names and bracketed indexes, and quotes protect dots and blanks in a name. Reading
 * reports in the log why a path failed, while writing creates missing parts on the way. The last
 * test covers the prefix and the delimiter, which change how paths are read.
 */
#include <gtest/gtest.h>

#include "Json.h"
#include "support/Texts.h"

namespace {

TEST(JsonPath, Reads) {
    JsonObject json = jsonObject(R"({"a":{"b.c":[10,{"d":"x"},[20,30]]," e ":1},"s":"t","t\"":2,"":3,"e":{},"cut)"
                                 R"(":)");
    // These three values stand in for the letters i, j and k in brackets.
    json->put_I(2);
    json->put_J(1);
    json->put_K(9);
    // The first letter of a word in brackets decides, so Item reads i and Jot reads j: with 2 and
    // 1 the path leads to [20,30] and on to 30. An array is given as text, but an object is
    // refused. Blanks before a path are skipped, while a name with blanks of its own needs quotes.
    const struct {
        const char* path;
        const char* text;   // null when nothing is found
        const char* error;  // a line of the log
    } cases[] = {
        {"s", "t", nullptr},
        {".s", "t", nullptr},
        {"  s", "t", nullptr},
        {R"(a."b.c"[0])", "10", nullptr},
        {R"( a. "b.c" [1])", nullptr, "JSON path syntax error (2)."},
        {R"(a."b.c"[ 1 ] .d)", "x", nullptr},
        {R"(a."b.c"[i][j])", "30", nullptr},
        {R"(a."b.c"[Item][Jot])", "30", nullptr},
        {R"(a."b.c"[2])", "[20,30]", nullptr},
        {R"(a."b.c"[1])", nullptr, R"(cause: a."b.c"[1]: The path leads to an object.)"},
        {"a. e ", nullptr, "cause: a. e : JSON member not found."},
        {R"(a." e ")", "1", nullptr},
        {R"("t\"")", "2", nullptr},
        {R"("t\)", nullptr, "JSON path syntax error.."},
        {R"("s)", "t", nullptr},
        {R"("s"x)", nullptr, "Expected a '.' or '[' char."},
        {R"("")", "3", nullptr},
        {"", nullptr, nullptr},
        {" ", nullptr, nullptr},
        {"s.", nullptr, "Value expected to be an object."},
        {"a.", nullptr, nullptr},
        {"s[0]", nullptr, "Value expected to be an array."},
        {"e.x", nullptr, "memberName: x"},
        {"cut", nullptr, "cause: cut: The JSON that was loaded ended within this member."},
        {R"(a."b.c"[k])", nullptr, "index: 9"},
        {R"(a."b.c"[])", nullptr, "index: -1"},
        {R"(a."b.c"[*])", nullptr, "JSON array index out-of-bounds"},
        {R"(a."b.c"[1)", nullptr, "Did not find closing ']' in JSON path."},
        {R"(a."b.c"[0].x)", nullptr, "JSON path error: expected an object."},
        {R"(a."b.c"[1][0])", nullptr, "JSON path error: expected an array."},
        {R"(a."b.c"[0][0])", nullptr, "Not an array value"},
        {R"(a."b.c"[1]d)", nullptr, "JSON path syntax error (1)."},
    };
    for (const auto& c : cases) {
        // The old text must be cleared when a path fails.
        XString text("old");
        EXPECT_EQ(json->StringOf(x(c.path), text), c.text != nullptr) << c.path;
        EXPECT_STREQ(text.getUtf8(), c.text ? c.text : "") << c.path;
        if (c.error) {
            EXPECT_NE(errorText(json).find(c.error), std::string::npos) << c.path << errorText(json);
        }
    }
    EXPECT_EQ(json->JsonTypeOf(x("a")), 3);
    // The input ended right after the colon, so cut has a name but no value, and its type is that
    // of something not found.
    EXPECT_EQ(json->JsonTypeOf(x("cut")), -1);
    EXPECT_EQ(json->SizeOfArray(x(R"(a."b.c")")), 3);
    EXPECT_EQ(json->SizeOfArray(x("s")), -1);
    EXPECT_NE(errorText(json).find("cause: s: Path did not end at a JSON array."), std::string::npos);
    EXPECT_EQ(JsonArray(json->ArrayOf(x(R"(a."b.c")")))->get_Size(), 3);
    EXPECT_EQ(JsonObject(json->ObjectOf(x(R"(a."b.c"[1])")))->get_Size(), 1);
    EXPECT_EQ(json->ObjectOf(x("s")), nullptr);
}

TEST(JsonPath, Writes) {
    // An index past the end appends one item without filling the gap, so y[2] in an empty object
    // becomes the first item. The index 18446744073709551616 is 2 to the power of 64: wrapped
    // around it would be 0 and overwrite the 1, but it appends too. A plain value may replace an
    // array but not an object, and a number is not turned into a container.
    const struct {
        const char* before;
        const char* path;
        const char* after;  // null: false, and nothing changes
    } cases[] = {
        {"", "a", R"({"a":"v"})"},
        {"", "x.y[2].z", R"({"x":{"y":[{"z":"v"}]}})"},
        {R"({"l":[1,2]})", "l[]", R"({"l":[1,2,"v"]})"},
        {R"({"l":[1,2]})", "l[1]", R"({"l":[1,"v"]})"},
        {R"({"l":[1,2]})", "l[99][*]", R"({"l":[1,2,["v"]]})"},
        {R"({"l":[1,2]})", "l", R"({"l":"v"})"},
        {R"({"o":{}})", "o", nullptr},
        {R"({"o":1})", "o.p", nullptr},
        {R"({"o":1})", "o[0]", nullptr},
        {R"({"l":[1,2]})", "l[ 1 ]", R"({"l":[1,"v"]})"},
        {R"({"l":[1,2]})", "l[n]", nullptr},
        {R"({"l":[1,2]})", "l[1x]", nullptr},
        {R"({"l":[1,2]})", "l[18446744073709551616]", R"({"l":[1,2,"v"]})"},
        {R"({"o":{"p":{}}})", "o.p.q", R"({"o":{"p":{"q":"v"}}})"},
    };
    for (const auto& c : cases) {
        JsonObject json = jsonObject(c.before);
        EXPECT_EQ(json->UpdateString(x(c.path), x("v")), c.after != nullptr) << c.path;
        // A refused path must leave no half-built parts behind.
        EXPECT_EQ(emitted(json), c.after ? c.after : c.before);
    }

    JsonObject json = jsonObject("");
    EXPECT_TRUE(json->UpdateNumber(x("n"), x("  1,5\n")));
    EXPECT_TRUE(json->UpdateNewArray(x("l")) && json->UpdateInt(x("l[]"), 1));
    EXPECT_TRUE(json->UpdateNewObject(x("o")) && json->UpdateBool(x("o.t"), true));
    // An object that exists already is kept with its members, so t is still there when u is added.
    EXPECT_TRUE(json->UpdateNewObject(x("o")) && json->UpdateNull(x("o.u")));
    EXPECT_EQ(emitted(json), R"({"n":1.5,"l":[1],"o":{"t":true,"u":null}})");
    // An existing array is emptied, unlike an existing object, and the number in n gives way to a
    // new object.
    EXPECT_TRUE(json->UpdateNewArray(x("l")) && json->UpdateNewObject(x("n")));
    EXPECT_FALSE(json->UpdateNewArray(x("o")));
    EXPECT_EQ(emitted(json), R"({"n":{},"l":[],"o":{"t":true,"u":null}})");
}

TEST(JsonPath, PrefixAndDelimiter) {
    JsonObject json = jsonObject("");
    LogNull log;
    // Blanks and line breaks around the prefix are trimmed, and the rest is put before the path,
    // so c means a.b.c.
    json->put_PathPrefix(x(" a.b. \r\n"));
    EXPECT_TRUE(json->UpdateString(x("c"), x("public")));
    // This call applies the prefix as well, whereas hasMember below takes its path as it stands.
    EXPECT_TRUE(json->updateString("d", "engine", log));
    EXPECT_EQ(emitted(json), R"({"a":{"b":{"c":"public","d":"engine"}}})");
    EXPECT_TRUE(json->HasMember(x("c")));
    EXPECT_FALSE(json->hasMember("c", log));
    EXPECT_TRUE(json->hasMember("a.b.c", log));
    // A blank prefix is trimmed to nothing, which switches it off.
    json->put_PathPrefix(x(" "));
    json->put_DelimiterChar(x("/"));
    // A blank is not accepted as delimiter, so the slash stays in force.
    json->put_DelimiterChar(x(" "));
    EXPECT_TRUE(json->HasMember(x("/a/b/c")));
    // With the slash as delimiter a dot is part of a name, and no member is called a.b.
    EXPECT_FALSE(json->HasMember(x("a.b")));
}

}  // namespace
