/*
 * Exercises JSON objects and arrays as a caller sees them: reading and changing members by index
 * and name, copying, loading and writing files. Handles fetched from a document are views into one
 * shared tree, so several tests change one handle and compare the text of another. The steps of a
 * test build on each other, so moving or dropping one changes the texts expected further down.
 */
#include <gtest/gtest.h>

#include "core/buffers/DataBuffer.h"
#include "Json.h"
#include "support/TempDir.h"
#include "support/Texts.h"

namespace {

TEST(JsonObject, NewOnesHaveNoDocument) {
    JsonObject json = jsonObject("");
    EXPECT_EQ(json->get_Size(), 0);
    EXPECT_EQ(json->TypeAt(0), 0);
    EXPECT_EQ(json->JsonTypeOf(x("a")), 0);
    EXPECT_EQ(json->GetDocRoot(), nullptr);
    EXPECT_FALSE(json->DeleteAt(0));
    // Emitting gives the object an empty document, which is why GetDocRoot and DeleteAt, refused
    // above, succeed from here on.
    EXPECT_EQ(emitted(json), "{}");
    EXPECT_TRUE(JsonObject(json->GetDocRoot()));
    // No member stands at index 0, yet the call succeeds: with a document in place, an index past
    // the end counts as already deleted.
    EXPECT_TRUE(json->DeleteAt(0));
}

TEST(JsonObject, MembersByIndex) {
    JsonObject json = jsonObject(R"({"s":"a\"\u0062","n":-12.5,"t":true,"o":{"x":null},"l":[1],"u":null,"q":"null"})");
    // Seven rows match the members in order. The eighth is for index 7, one past the end, where
    // the type is -1 and the text empty.
    const struct {
        int type;
        const char* text;
        int number;
    } members[] = {{1, "a\"b", 0}, {2, "-12.5", -12}, {5, "true", 0}, {3, R"({"x":null})", 0},
                   {4, "[1]", 0},  {6, "null", 0},    {1, "null", 0}, {-1, "", 0}};
    // The old content shows that the failing read at index 7 clears the text instead of leaving
    // it.
    XString text("old");
    for (int i = 0; i < 8; ++i) {
        EXPECT_EQ(json->TypeAt(i), members[i].type) << i;
        EXPECT_EQ(json->StringAt(i, text), i < 7) << i;
        EXPECT_STREQ(text.getUtf8(), members[i].text);
        // Fractions are cut off towards zero, so -12.5 gives -12. Values that are no number, such
        // as true, give 0.
        EXPECT_EQ(json->IntAt(i), members[i].number);
        EXPECT_EQ(json->BoolAt(i), i == 2);
        // Index 6 holds the string "null", which counts as null here although its type is that of
        // a string.
        EXPECT_EQ(json->IsNullAt(i), i == 5 || i == 6);
        EXPECT_EQ(JsonObject(json->ObjectAt(i)) != nullptr, i == 3);
        EXPECT_EQ(JsonArray(json->ArrayAt(i)) != nullptr, i == 4);
    }
    EXPECT_TRUE(json->NameAt(3, text));
    EXPECT_STREQ(text.getUtf8(), "o");
    EXPECT_EQ(json->ObjectAt(-1), nullptr);  // the last one is a string
    // With q and u gone the array l is last, so index -1 reaches it in the next line.
    EXPECT_TRUE(json->Delete(x("q")) && json->Delete(x("u")));
    EXPECT_TRUE(JsonArray(json->ArrayAt(-1)));
}

TEST(JsonObject, IntegersMayHaveAnExponent) {
    JsonObject json = jsonObject(R"({"a":[1e3,-1.5E3,25e-1,1e99,"1 e3"]})");
    // 25e-1 is 2.5 and is cut to 2, 1e99 does not fit and gives 0, and the string "1 e3" is read
    // up to its blank, which gives 1.
    const int numbers[] = {1000, -1500, 2, 0, 1};
    for (int i = 0; i < 5; ++i) EXPECT_EQ(json->IntOf(x(("a[" + std::to_string(i) + "]").c_str())), numbers[i]) << i;
}

TEST(JsonObject, ChangesMembers) {
    JsonObject json = jsonObject(R"({"a":1,"b":{"c":2}})");
    EXPECT_TRUE(json->AddStringAt(0, x("first"), x("tab\t\x01 \"q\" \\")));
    // An index past the end appends, as -1 does. The name a is taken already, but adding by index
    // does not look for duplicates.
    EXPECT_TRUE(json->AddIntAt(99, x("a"), -5));
    EXPECT_TRUE(json->AddNullAt(-1, x("z")));
    // A single decimal comma is accepted and stored as a point, so 1,5 becomes 1.5.
    EXPECT_TRUE(json->AddNumberAt(1, x("n"), x("1,5")));
    EXPECT_EQ(emitted(json), R"({"first":"tab\t\u0001 \"q\" \\","n":1.5,"a":1,"b":{"c":2},"a":-5,"z":null})");
    EXPECT_TRUE(json->SetNumberAt(1, x("1,25e3")));
    // Index 3 is b, an object until now. Setting a value replaces the whole subtree.
    EXPECT_TRUE(json->SetBoolAt(3, true));
    EXPECT_EQ(json->IndexOf(x("a")), 2);
    // Of two members named a, the first is meant. Once it is called A, the lookup below finds the
    // other one at index 4.
    EXPECT_TRUE(json->Rename(x("a"), x("A")));
    EXPECT_TRUE(json->RenameAt(0, x("0")));
    EXPECT_FALSE(json->Rename(x("missing"), x("A")));
    EXPECT_EQ(json->IndexOf(x("a")), 4);
    EXPECT_TRUE(json->DeleteAt(0));
    // Past the end deletion by index succeeds, whereas deletion by a missing name fails.
    EXPECT_TRUE(json->DeleteAt(7));
    EXPECT_FALSE(json->Delete(x("missing")));
    EXPECT_EQ(emitted(json), R"({"n":1.25e3,"A":1,"b":true,"a":-5,"z":null})");

    // The order goes from n,A,b,a,z to A,b,a,z,n.
    EXPECT_TRUE(json->MoveMember(0, -1));
    // Taking z from index 3 to 1 gives A,z,b,a,n, and the swap of both ends then gives n,z,b,a,A.
    EXPECT_TRUE(json->MoveMember(3, 1));
    EXPECT_TRUE(json->Swap(0, 4));
    EXPECT_EQ(emitted(json), R"({"n":1.25e3,"z":null,"b":true,"a":-5,"A":1})");
    // Five members make 4 the last valid index, so 5 is refused as a target.
    EXPECT_FALSE(json->MoveMember(0, 5));
    EXPECT_FALSE(json->Swap(0, 5));
    EXPECT_TRUE(json->Swap(5, 5));
    EXPECT_FALSE(json->Swap(-1, -1));
    EXPECT_FALSE(jsonObject("{}")->Swap(0, 0));
}

// Whatever a caller gives as a name or number, the text stays valid and has no more members than were added.
TEST(JsonObject, NothingIsInjected) {
    // Quotes and control characters are escaped on storing. A backslash that begins a valid escape
    // is kept, while one before q, before the incomplete u12 or at the end is doubled.
    const struct {
        const char* name;
        const char* stored;
    } names[] = {{R"(a":1,"b)", R"(a\":1,\"b)"}, {"a\x01\"", R"(a\u0001\")"}, {R"(a\"b)", R"(a\"b)"},
                 {R"(a\qb)", R"(a\\qb)"},        {R"(a\u12)", R"(a\\u12)"},   {"end\\", R"(end\\)"},
                 {R"(\u0041)", R"(\u0041)"}};
    for (const auto& c : names) {
        JsonObject json = jsonObject("");
        EXPECT_TRUE(json->AppendInt(x(c.name), 1));
        EXPECT_EQ(emitted(json), std::string("{\"") + c.stored + "\":1}");
        // The lookup has to convert the name just as storing did, or a name with a quote would
        // never be found again.
        EXPECT_EQ(json->IndexOf(x(c.name)), 0);
        JsonObject byPath = jsonObject("");
        EXPECT_TRUE(byPath->UpdateInt(x(c.name), 1));
        // The second update must find the first member. If it did not, a duplicate would appear
        // and the texts would differ.
        EXPECT_TRUE(byPath->UpdateInt(x(c.name), 1));
        EXPECT_EQ(emitted(byPath), emitted(json));
    }
    // One comma may stand for the decimal point, but two may not. A leading plus or zero is
    // refused as in JSON, and so is anything that would close the value and begin another.
    for (const char* number : {R"(0},{"admin":true)", "1]", "1:2", "1,234,5", "abc", "", "+1", "01"}) {
        JsonObject json = jsonObject(R"({"a":0})");
        EXPECT_FALSE(json->AddNumberAt(-1, x("n"), x(number)));
        EXPECT_FALSE(json->SetNumberAt(0, x(number)));
        EXPECT_FALSE(json->UpdateNumber(x("a"), x(number)));
        EXPECT_FALSE(jsonArray("[]")->AddNumberAt(0, x(number)));
        EXPECT_EQ(emitted(json), R"({"a":0})");
    }
    // Copies carry names as they are stored.
    JsonObject source = jsonObject(R"({"\",\"admin\":\"":"\/\ud83d\ude00","\\n":1})");
    JsonObject copy = jsonObject("");
    EXPECT_TRUE(copy->appendCopyMembers(*source, source->mlog()));
    // In the copy the value is decoded: the escaped slash becomes a plain one and the surrogate
    // pair the four bytes of one UTF-8 character. The names keep their escapes.
    EXPECT_EQ(emitted(copy), "{\"\\\",\\\"admin\\\":\\\"\":\"/\xF0\x9F\x98\x80\",\"\\\\n\":1}");
    // So do those of strings that only escapes can hold.
    JsonArray escapes = jsonArray(R"(["a\u0000","\ud83d\/"])"), copies = jsonArray("");
    // A zero character and a lone surrogate have no decoded form to store, so these strings stay
    // escaped as a whole, even the slash that could be decoded.
    EXPECT_TRUE(copies->AppendArrayItems(*escapes));
    EXPECT_EQ(emitted(copies), emitted(escapes));
}

TEST(JsonObject, HandlesShareOneDocument) {
    JsonObject root = jsonObject(R"({"a":{"b":{}},"l":[[1]]})");
    JsonObject a(root->ObjectAt(0));
    JsonObject b(a->ObjectAt(0));
    EXPECT_TRUE(b->AppendString(x("x"), x("a text that needs memory")));
    EXPECT_EQ(emitted(root), R"({"a":{"b":{"x":"a text that needs memory"}},"l":[[1]]})");
    // From a node at any depth GetDocRoot leads back to the whole document, not to the parent.
    EXPECT_EQ(emitted(JsonObject(b->GetDocRoot())), emitted(root));

    // The document outlives the handle that made it.
    JsonArray l(root->ArrayAt(1));
    JsonArray inner(l->ArrayAt(0));
    root.reset();
    EXPECT_EQ(emitted(b), R"({"x":"a text that needs memory"})");

    // A node that was removed is gone for its handles.
    EXPECT_TRUE(a->SetNullAt(0));
    // b still refers to the replaced node. Reads on it give zeros and changes fail, rather than
    // reaching the null that now stands in its place.
    EXPECT_EQ(b->get_Size(), 0);
    EXPECT_EQ(b->TypeAt(0), 0);
    EXPECT_FALSE(b->AppendInt(x("y"), 1));
    // A removed node cannot be emitted at all, unlike an object without a document, which gives
    // empty braces.
    EXPECT_EQ(emitted(b), "(failed)");
    EXPECT_TRUE(l->DeleteAt(0));
    EXPECT_FALSE(inner->AddIntAt(0, 1));
    EXPECT_EQ(emitted(a), R"({"b":null})");
    // Loading gives such a handle a document of its own.
    EXPECT_TRUE(b->Load(x(R"({"new":1})")));
    EXPECT_EQ(emitted(b), R"({"new":1})");
    // What b loaded is not attached here. The old document is still whole, though the handle
    // called root was reset long ago.
    EXPECT_EQ(emitted(JsonObject(a->GetDocRoot())), R"({"a":{"b":null},"l":[]})");
}

TEST(JsonObject, LoadsAgainAndAgain) {
    JsonObject json = jsonObject(R"({"a":{"b":1},"text":"a text that needs memory"})");
    JsonObject a(json->ObjectAt(0));
    for (int i = 0; i < 3; ++i) {
        // Loading into the root discards the old tree, and a, which pointed into it, becomes
        // empty.
        EXPECT_TRUE(json->Load(x(R"({"a":{"c":"another text that needs memory"}})")));
        EXPECT_EQ(a->get_Size(), 0);
        // The handle has to be fetched anew, since it does not follow the name to the new node.
        a.reset(json->ObjectAt(0));
        // Loading into a node inside a document replaces just that node's content and keeps its
        // place in the tree.
        EXPECT_TRUE(a->Load(x(R"({"d":"yet another text that needs memory"})")));
        EXPECT_EQ(emitted(json), R"({"a":{"d":"yet another text that needs memory"}})");
    }
    // A failed load empties the node but leaves it attached, so the root shows an empty object
    // under a.
    EXPECT_FALSE(a->Load(x("nothing")));
    EXPECT_EQ(emitted(json), R"({"a":{}})");
    json->Clear();
    EXPECT_EQ(emitted(json), "{}");
}

TEST(JsonObject, CopiesOfItselfEnd) {
    JsonObject json = jsonObject(R"({"a":{"b":[1,{"c":"x"}]}})");
    JsonObject a(json->ObjectAt(0));
    JsonArray b(a->ArrayAt(0));
    // The source contains the target. The copy must be that of the tree before the append, because
    // one that followed its own growth would not end.
    EXPECT_TRUE(a->AppendObjectCopy(x("copy"), *json));
    // Just the two items present at the start are appended, giving four. The copy made above keeps
    // its two.
    EXPECT_TRUE(b->AppendArrayItems(*b));
    EXPECT_EQ(emitted(json), R"({"a":{"b":[1,{"c":"x"},1,{"c":"x"}],"copy":{"a":{"b":[1,{"c":"x"}]}}}})");
    b->Clear();
    EXPECT_EQ(emitted(b), "[]");
}

TEST(JsonObject, ClonesItself) {
    JsonObject json = jsonObject(R"({"a":{"b":"a text that needs memory"}})");
    JsonObject a(json->ObjectAt(0));
    JsonObject clone(a->Clone());
    // a lies inside the tree that is overwritten, so its content has to be taken before the old
    // tree goes.
    EXPECT_TRUE(a->cloneJsonTo(*json));
    EXPECT_EQ(emitted(json), R"({"b":"a text that needs memory"})");
    EXPECT_EQ(emitted(clone), emitted(json));
    // Source and target are the same object here, and the content must survive.
    EXPECT_TRUE(json->cloneJsonTo(*json));
    EXPECT_EQ(emitted(clone), emitted(json));
}

TEST(JsonObject, ReadsOnlyNamedFiles) {
    TempDir dir;
    const char* text = R"({"from":"file"})";
    std::string path = dir.write("file.json", text);
    JsonObject json = jsonObject("");
    // Load takes JSON text or the path of a file. The lower-case load further down takes text
    // alone, so the same path fails there.
    EXPECT_TRUE(json->Load(x(path.c_str())));
    EXPECT_EQ(emitted(json), text);
    EXPECT_TRUE(json->WriteFile(x(path.c_str())));
    EXPECT_TRUE(json->LoadFile(x(path.c_str())));
    EXPECT_EQ(emitted(json), text);
    EXPECT_FALSE(json->LoadFile(x(dir.path("missing").c_str())));
    // Text from outside is text, whatever it looks like.
    LogNull log;
    EXPECT_FALSE(json->load(path.data(), static_cast<unsigned int>(path.size()), log));
    DataBuffer bytes;
    bytes.append(path.data(), static_cast<unsigned int>(path.size()));
    EXPECT_FALSE(jsonArray("")->loadJsonArray(bytes, log));
}

TEST(JsonObject, WritesWhatItEmits) {
    const TempDir dir;
    // NaN, .5, 007 and the raw line break are no valid JSON. They must still reach the file byte
    // for byte, with nothing normalized.
    const std::string path = dir.path("f.json"), text = "{\"a\":NaN,\"b\":[.5,007,1.50],\"c\":\"\\u00e4\n\\/\"}";
    EXPECT_TRUE(jsonObject(text)->WriteFile(x(path.c_str())));
    EXPECT_EQ(TempDir::read(path), text);
}

TEST(JsonObject, ReadsFilesInAnyCharset) {
    // The lengths are given because both texts contain zero bytes, at which a plain literal would
    // end. They are UTF-16 with a byte order mark: 2 bytes for the mark and 2 for each of 9 or 4
    // characters.
    const std::string little("\xFF\xFE{\0\"\0a\0\"\0:\0\"\0\xAC\x20\"\0}\0", 20), big("\xFE\xFF\0[\0{\0}\0]", 10);
    const TempDir dir;
    JsonObject json = jsonObject("");
    EXPECT_TRUE(json->LoadFile(x(dir.write("little.json", little).c_str())));
    EXPECT_EQ(emitted(json), "{\"a\":\"\xE2\x82\xAC\"}");
    EXPECT_EQ(emitted(jsonArray(dir.write("big.json", big).c_str())), "[{}]");
    // The three bytes in front are the UTF-8 byte order mark, which is skipped.
    EXPECT_EQ(emitted(jsonArray(dir.write("utf8.json", "\xEF\xBB\xBF[1]").c_str())), "[1]");
    // Of letters that are no Unicode none is lost.
    EXPECT_TRUE(json->LoadFile(x(dir.write("latin.json", "{\"\xFC\":\"\x80\"}").c_str())));
    // Bytes that are no UTF-8 are read as in Windows-1252, where FC is a u with diaeresis and 80
    // the euro sign.
    EXPECT_EQ(emitted(json), "{\"\xC3\xBC\":\"\xE2\x82\xAC\"}");
    EXPECT_EQ(emitted(jsonArray(dir.write("latin.json", "[\"\xFC\"]").c_str())), "[\"\xC3\xBC\"]");
}

TEST(JsonObject, TellsOfAnArray) {
    JsonObject json = jsonObject("");
    // The load succeeds with an array on top, and the log mentions it so that a caller can learn
    // of it.
    EXPECT_TRUE(json->Load(x(" [{\"a\":1},{\"a\":2}]")));
    EXPECT_NE(errorText(json).find("JSON array"), std::string::npos);
    // An array inside an object is ordinary, so the note must be gone after this call.
    EXPECT_TRUE(json->Load(x("{\"a\":[1]}")));
    EXPECT_EQ(errorText(json).find("JSON array"), std::string::npos);
}

TEST(JsonObject, Templates) {
    JsonObject json = jsonObject(R"({"a":[1]})");
    // A setting other than the default shows whether Predefine, which has to write the object out,
    // leaves it alone.
    json->put_EmitCompact(false);
    EXPECT_TRUE(json->Predefine(x("JsonObjectTest")));
    EXPECT_FALSE(json->get_EmitCompact());
    JsonObject loaded = jsonObject(R"({"b":1})");
    // Template names are case-sensitive, and a failed lookup keeps the present content.
    EXPECT_FALSE(loaded->LoadPredefined(x("jsonobjecttest")));
    EXPECT_EQ(emitted(loaded), R"({"b":1})");
    EXPECT_TRUE(loaded->LoadPredefined(x("JsonObjectTest")));
    EXPECT_EQ(emitted(loaded), R"({"a":[1]})");
}

TEST(JsonObject, ManyMembersByName) {
    JsonObject json = jsonObject("");
    LogNull log;
    char name[40];
    // Odd numbers give short names and even ones long names. The result points into the one shared
    // buffer, so it must be used before the next call.
    auto nameOf = [&name](int i) {
        snprintf(name, sizeof name, i % 2 ? "%d" : "a longer name for number %d", i);
        return name;
    };
    for (int i = 0; i < 2000; ++i) EXPECT_TRUE(json->updateInt(nameOf(i), i, log));
    for (int i = 0; i < 2000; ++i) EXPECT_EQ(json->intOf(nameOf(i), log), i);
    EXPECT_EQ(json->get_Size(), 2000);
    // Inserting at the front shifts the index of all members, and the lookup must now prefer this
    // duplicate to the older one.
    EXPECT_TRUE(json->AddIntAt(0, x("1"), -1));  // the first of a name counts
    EXPECT_EQ(json->intOf("1", log), -1);
    EXPECT_TRUE(json->AppendInt(x("1"), -2));
    EXPECT_EQ(json->intOf("1", log), -1);
    // The front member and the original go, in this order, which leaves the appended one with -2.
    EXPECT_TRUE(json->Delete(x("1")) && json->Delete(x("1")));
    EXPECT_EQ(json->intOf("1", log), -2);
    // Member 1999 stands before the appended "1", so after the rename it is the first of that name
    // and its value counts.
    EXPECT_TRUE(json->Rename(x("1999"), x("1")));
    EXPECT_EQ(json->intOf("1", log), 1999);
    EXPECT_FALSE(json->hasMember("1999", log));

    json = jsonObject("");
    for (int i = 0; i < 40; ++i) EXPECT_TRUE(json->updateInt(nameOf(i), i, log));
    for (int i = 0; i < 40; ++i) EXPECT_EQ(json->intOf(nameOf(i), log), i);
    for (int i = 40; i < 140; ++i) EXPECT_TRUE(json->AppendInt(x("same"), i));
    // Rename takes the first member still called same, so the names are given out in the order of
    // the values and number i ends up with value i.
    for (int i = 40; i < 140; ++i) EXPECT_TRUE(json->Rename(x("same"), XString(nameOf(i))));
    for (int i = 0; i < 140; ++i) EXPECT_EQ(json->intOf(nameOf(i), log), i);
}

}  // namespace
