/*
 * Checks how text becomes a tree: what the parser keeps, repairs, reports as lost or refuses. It
 * is lenient, so many inputs are no valid JSON, and the tests compare what is emitted after
 * loading them. Faults are read from the log of the last call. Other tests change the options of
 * an object before loading, or the processor features used, which have to be set back.
 */
#include <gtest/gtest.h>

#include "core/platform/CpuFeatures.h"
#include "Json.h"
#include "support/TempDir.h"

namespace {

struct Case {
    const char* text;
    // Null means the same as the input, but just in tests that check for it. The others compare
    // this field directly and need it set.
    const char* emitted;
};

TEST(JsonParser, KeepsWhatItUnderstands) {
    // Numbers and escapes come back as written, even twenty digits or an unquoted hello. Comments,
    // blanks and words around the object are dropped. Where text ends too early, open brackets are
    // closed and an incomplete value goes: with 2. at the end, b is lost and a stays.
    const Case cases[] = {
        {R"({"a":1,"b":"x","c":[true,null,{"d":{}},[]],"e":-1.50e+3})", nullptr},
        {"{ \"a\" :\t1 ,\r\n\"b\": [ 1 , 2 ] }", R"({"a":1,"b":[1,2]})"},
        {R"({"long enough":"to be stored outside","12345678":12345678901234567890})", nullptr},
        {R"({"a":"\"\\\/\u0041","\u0062\"":"","":"x"})", nullptr},
        {"{\"a\":\"0123456789abcde\\\"0123456789\\\\\",\"b\":1}", nullptr},
        {"\xEF\xBB\xBFsome words {\"a\":1} more", R"({"a":1})"},
        {R"([{"a":1},{"b":2}])", R"({"a":1})"},
        {R"({"a":1,"a":2})", nullptr},
        {"{\"a\"/* \"b\": */ : 1}", R"({"a":1})"},
        {"// {\"no\":1}\n{\"a\":1, // \"b\":\"2,\n\"c\":/* x */[ // 2,\n3, /*4*/ 5] /* \"d\":6 */} // end",
         R"({"a":1,"c":[3,5]})"},
        {R"({"a":hello,"b":,"c":})", R"({"a":hello,"b":,"c":})"},
        {R"({"a":[1|2,|3 4]})", R"({"a":[1|2,3,4]})"},
        {R"({"a":[1,2},"b":3})", R"({"a":[1,2],"b":3})"},
        // Text that ends too early
        {"{", "{}"},
        {R"({"a)", "{}"},
        {R"({"a")", "{}"},
        {R"({"a":1)", R"({"a":1})"},
        {R"({"a":"x)", "{}"},
        {R"({"a":"x")", R"({"a":"x"})"},
        {R"({"a":"x\)", "{}"},
        {R"({"a":[1,2)", R"({"a":[1,2]})"},
        {R"({"a":[true,tru)", R"({"a":[true]})"},
        {R"({"a":1,"b":2.)", R"({"a":1})"},
        {R"({"a":[{"b":[{"c":"x")", R"({"a":[{"b":[{"c":"x"}]}]})"},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(emitted(jsonObject(c.text)), c.emitted ? c.emitted : c.text) << c.text;
        // Into an object that stands inside a document, texts are copied.
        JsonObject outer = jsonObject(R"({"x":{"old":1},"y":2})");
        JsonObject inner(outer->ObjectAt(0));
        EXPECT_TRUE(inner->Load(XString(c.text))) << c.text;
        // The loaded text must replace the old member of x alone, while y behind it stays intact.
        EXPECT_EQ(emitted(outer), std::string("{\"x\":") + (c.emitted ? c.emitted : c.text) + ",\"y\":2}");
    }
}

// The parser looks at the text in pieces; none of their borders may part an escape or a string.
TEST(JsonParser, EscapesAtAnyPlaceOfALongText) {
    // The first letter selects the code path: o leaves out AVX-512, a forces the portable code,
    // and t changes nothing.
    for (const char* processor : {"this", "older", "any"}) {
        CpuFeatures::leaveOutAvx512(*processor == 'o');
        CpuFeatures::forcePortable(*processor == 'a');
        // Each length moves the escapes behind the run by one byte, so a border in this range
        // falls on a different part of them each time.
        for (size_t n = 1900; n < 2100; ++n) {
            const std::string text = "{\"a\":\"" + std::string(n, 'x') + R"(\\\"y","b":["\"","\\",""],"c":12345.678})";
            EXPECT_EQ(emitted(jsonObject(text)), text) << n << " " << processor;
        }
    }
    // The switches are static, so without this they would stay set for the tests that follow.
    CpuFeatures::leaveOutAvx512(false);
    CpuFeatures::forcePortable(false);
}

// One warning tells of a text that is taken otherwise than it stands there.
TEST(JsonParser, TellsOfFaults) {
    // Columns count characters, not bytes. In the second case the two-byte letter is one column,
    // which puts the 3 that lacks its comma at column 13. A missing comma is reported where the
    // next value begins, not at the blank before it.
    const struct {
        const char* text;
        const char* emitted;  // the same when null
        const char* place;    // of the first fault
        // True when something in the text did not get into the tree, such as the stray 50 or the
        // words around the object. Wrong or missing separators alone are no loss.
        bool isLoss = false;
    } cases[] = {
        {R"({"a":1 "b":2,,})", R"({"a":1,"b":2})", "line 1, column 8"},
        {"{\"a\":1,\n\"\xC3\xA4\":[[1],[2\t3]]}", "{\"a\":1,\"\xC3\xA4\":[[1],[2,3]]}", "line 2, column 13"},
        {R"({"a":["x"|"y"]})", R"({"a":["x","y"]})", "line 1, column 11"},
        {R"({"a":1, })", R"({"a":1})", "line 1, column 7"},
        {R"({,"a":1})", R"({"a":1})", "line 1, column 2"},
        {R"({"a":[,1]})", R"({"a":[1]})", "line 1, column 7"},
        {R"({"a":[1,2},"b":3})", R"({"a":[1,2],"b":3})", "line 1, column 10"},
        {R"({"a":,"c":3})", nullptr, "line 1, column 6"},
        {R"({"a":1;"longname":2,"b":3})", nullptr, "line 1, column 6"},
        {R"({"a":[1,01]})", nullptr, "line 1, column 9"},
        {R"({"a":1 /* 50 */ })", R"({"a":1})", "line 1, column 8"},
        {R"({"a":1,50,"c":3})", R"({"a":1,"c":3})", "line 1, column 8", true},
        {R"({"a":1} x)", R"({"a":1})", "line 1, column 9", true},
        {R"(x {"a":1})", R"({"a":1})", "line 1, column 1", true},
        {R"({"a":[{"b":1,)", R"({"a":[{"b":1}]})", "line 1, column 14", true},
        // A name without a colon takes the value behind the next one, as the default attributes of signatures need it.
        {R"({"a":1,"b","c":2,"d":3})", R"({"a":1,"b":2,"d":3})", "line 1, column 11", true},
    };
    const TempDir dir;
    for (const auto& c : cases) {
        const std::string path = dir.write("a.json", c.text);
        // Text and file go in by different calls but must report the same place and the same
        // losses.
        for (const bool fromFile : {false, true}) {
            JsonObject json = jsonObject("");
            EXPECT_TRUE(fromFile ? json->LoadFile(XString(path.c_str())) : json->Load(XString(c.text)));
            // The search begins at the word Success, so the warning has to follow the outcome.
            const std::string log = errorText(json), end = log.substr(log.find("Success."));
            EXPECT_NE(end.find(c.place + std::string(" on. ") + (c.isLoss ? "Some" : "Nothing")), std::string::npos)
                << c.text << log;
            EXPECT_EQ(json->hasLosses(), c.isLoss) << c.text;
            // A clone carries the mark of losses too, so a caller can ask the copy.
            EXPECT_EQ(JsonObject(json->Clone())->hasLosses(), c.isLoss) << c.text;
            EXPECT_EQ(emitted(json), c.emitted ? c.emitted : c.text);
        }
    }
}

TEST(JsonParser, WarnsOfNothingInGoodJson) {
    for (
        const char* text :
        {R"({"a":[true,false,null,0,-1,1.5,1e5,-1.5E+3,1234567,123456789,12345678901234567890,-0.5],"a":"http://x/*"})",
         " { \"a\" : [ ] , \"b\" : [ [ ] , { } , 1 , \"\\u00e4\\\\\" ] , \"c\" : { \"a\" : { } } } \n"}) {
        JsonObject json = jsonObject("");
        EXPECT_TRUE(json->Load(XString(text)));
        EXPECT_EQ(errorText(json).find("warning"), std::string::npos) << errorText(json);
    }
}

TEST(JsonParser, ZeroBytesCutNothingOff) {
    // The length of 18 covers the zero byte within the string and the one after the closing brace.
    // The first is kept as an escape and the second ignored.
    const std::string text("{\"a\":\"x\0y\",\"b\":1}\0", 18);
    EXPECT_EQ(emitted(jsonObject(text)), R"({"a":"x\u0000y","b":1})");
}

TEST(JsonParser, NeedsAnObject) {
    // Plain words before an object are skipped elsewhere, but text that begins like markup is
    // refused even if braces or a whole object stand in it.
    for (const char* text : {"", "[1,2]", "no json", "<b>x{y}</b>", R"( <!DOCTYPE html><script>{"a":1}</script>)"}) {
        JsonObject json = jsonObject(R"({"a":1})");
        EXPECT_FALSE(json->Load(XString(text)));
        EXPECT_NE(errorText(json).find("No top JSON object."), std::string::npos);
        // The member from the start must be gone: a failed load leaves an empty object, not the
        // old one.
        EXPECT_EQ(json->get_Size(), 0);
        EXPECT_EQ(emitted(json), "{}");
    }
}

TEST(JsonParser, LowerCasesNames) {
    const Case cases[] = {
        {R"({"Name":"Value","Long Enough Name":{"INNER":1}})", R"({"name":"Value","long enough name":{"inner":1}})"},
        {"{\"\xC3\x84\xC3\x96\":1}", "{\"\xC3\xA4\xC3\xB6\":1}"},
    };
    for (const Case& c : cases) {
        JsonObject json(ClsJsonObject::createNewCls());
        // Set before loading, as the names are changed while the text is read. Values keep their
        // case.
        json->put_LowerCaseNames(true);
        EXPECT_TRUE(json->Load(XString(c.text)));
        EXPECT_EQ(emitted(json), c.emitted);
        // A second load replaces the first, and the option still applies.
        EXPECT_TRUE(json->Load(XString(c.text)));
        EXPECT_EQ(emitted(json), c.emitted);
    }
}

TEST(JsonParser, ReadsTemplatesWithVariables) {
    // The variable's own name is not kept: userId gets the number 123 and x a string in double
    // braces. Text in parentheses becomes a string with its quote escaped. Ordinary nested objects
    // must not be mistaken for variables, as the last case shows.
    const Case cases[] = {
        {R"({"userId":{{anything}},"x":{{y}},"z":(abc),"e":1})", R"~({"userId":123,"x":"{{x}}","z":"(abc)","e":1})~"},
        {R"({"x":{{y})", R"({"x":"{{x}}"})"},
        {R"({"x":(y)", "{}"},
        {R"({"x":("\n),"e":1})", R"~({"x":"(\"\n)","e":1})~"},
        {R"({"x":{"y":[{"z":1}]}})", R"({"x":{"y":[{"z":1}]}})"},
    };
    for (const Case& c : cases) {
        JsonObject json(ClsJsonObject::createNewCls());
        json->put_UncommonOptions(XString("PostmanVariables"));
        EXPECT_TRUE(json->Load(XString(c.text)));
        EXPECT_EQ(emitted(json), c.emitted);
    }
}

TEST(JsonParser, RefusesEndlessNesting) {
    JsonObject json = jsonObject(R"({"a":1})");
    // Five million levels are refused, while the next test loads a million, so the limit lies
    // between them.
    EXPECT_FALSE(json->Load(XString(("{\"a\":" + std::string(5000000, '[')).c_str())));
    EXPECT_EQ(json->get_Size(), 0);
}

// Nothing may recurse: neither parsing nor what is done with the tree.
TEST(JsonParser, BearsAnyDepth) {
    static constexpr unsigned int kDepth = 1000000;
    // Arrays and objects are both nested, since each kind could have its own way of descending.
    // The text has no closing brackets, which the parser supplies at its end.
    for (const char* opening : {"[", "{\"a\":"}) {
        std::string text = "{\"a\":";
        for (unsigned int i = 0; i < kDepth; ++i) text += opening;
        JsonObject json = jsonObject(text);
        EXPECT_GT(emitted(json).size(), kDepth * strlen(opening));
        // No member is called b, so the search has to walk the tree to its bottom.
        EXPECT_EQ(json->FindObjectWithMember(XString("b")), nullptr);
        JsonObject copy = jsonObject("");
        EXPECT_TRUE(copy->AppendObjectCopy(XString("copy"), *json));
        // Deleting frees the whole chain at once, where a recursive release would exhaust the
        // stack.
        EXPECT_TRUE(copy->Delete(XString("copy")));
        EXPECT_TRUE(json->Delete(XString("a")));
        EXPECT_EQ(emitted(json), "{}");
    }
}

}  // namespace
