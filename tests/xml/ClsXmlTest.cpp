/*
 * Exercises the XML object as a whole: handles and the documents they share, edits of elements and
 * attributes, parsing and its warnings, names, searches, files and charsets. A handle points to
 * one element and keeps it alive; several handles may point into one document, see each other's
 * edits and share its settings. Most tests load a short text, act through one or more handles and
 * compare the written result as text. Members whose name ends in 2 often move the handle itself
 * instead of returning a new one, which decides what later lines of a test refer to. Tables of
 * lambdas give each case a fresh document, so that cases can't influence each other.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "core/containers/ExtPtrArrayRc.h"
#include "core/log/LogNull.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"
#include "support/TempDir.h"
#include "xml/tree/TreeNode.h"
#include "xml/XmlObjects.h"

// Hands out the handle's own pointer by reference, so that a test can replace it as well as read
// it.
struct ClsXmlTestAccess {
    static TreeNode*& element(ClsXml& xml) { return xml.m_tree; }
};

namespace {

// ---- Handles and documents ----

TEST(ClsXml, BeginsWithAnEmptyDocument) {
    XmlHandle xml(ClsXml::createNewCls());
    XString text;
    EXPECT_TRUE(xml->GetXml(text));
    EXPECT_STREQ(text.getUtf8(), "<?xml version=\"1.0\" encoding=\"utf-8\"?>\r\n<unnamed/>\r\n");
    // Handles on the same document report the same id, and Clear begins a new document, which is
    // why the id must change.
    int id = xml->get_TreeId();
    XmlHandle self(xml->GetSelf());
    EXPECT_EQ(self->get_TreeId(), id);
    EXPECT_TRUE(xml->Clear());
    EXPECT_NE(xml->get_TreeId(), id);
}

TEST(ClsXml, HandlesKeepTheirElements) {
    XmlHandle xml = load("<r><a><b>1</b></a><c/></r>");
    xml->put_EmitCompact(true);
    xml->put_EmitXmlDecl(false);
    XmlHandle b(xml->findChild("a|b"));
    // The settings belong to the document, so a handle that was made later sees what was set
    // through the first.
    EXPECT_FALSE(b->get_EmitXmlDecl());
    b->put_EmitXmlDecl(true);

    // What is removed becomes a document, without the settings of the old one.
    xml->RemoveChild(X("a"));
    EXPECT_EQ(written(xml), "<r><c/></r>");
    XString text;
    EXPECT_FALSE(b->get_EmitCompact());
    // GetParent2 moves b up to a, the root of the removed part, so GetXml writes from a. The call
    // below finds no further parent.
    EXPECT_TRUE(b->GetParent2() && b->GetXml(text));
    EXPECT_STREQ(text.getUtf8(), "<?xml version=\"1.0\" encoding=\"utf-8\"?>\r\n<a>\r\n    <b>1</b>\r\n</a>\r\n");
    EXPECT_FALSE(b->GetParent2());

    // A load moves one handle to a new document and leaves the others.
    XmlHandle c(xml->FirstChild());
    EXPECT_TRUE(c->LoadXml(X("<new/>")));
    // Unlike a part that is removed, a document that is loaded takes over the settings of the one
    // that the handle leaves.
    EXPECT_TRUE(c->get_EmitCompact());
    EXPECT_EQ(written(xml), "<r><c/></r>");
    // An empty text is refused before the handle lets go of its element.
    EXPECT_FALSE(c->LoadXml(X("")));
    EXPECT_EQ(written(c), "<new/>");

    c->CopyRef(*xml);
    EXPECT_EQ(c->get_TreeId(), xml->get_TreeId());
    // Moves the element from xml to b and leaves xml with none. Taking from itself must change
    // nothing, or b would lose its element in the next line.
    b->takeXml(*xml);
    b->takeXml(*b);
    EXPECT_EQ(written(b), "<r><c/></r>");
    // Each member must cope with a handle that has no element, and so must those that get such a
    // handle as an argument.
    EXPECT_FALSE(xml->Clear() || xml->LoadXml(X("<x/>")) || xml->FirstChild2() || xml->AddChildTree(*b));
    EXPECT_FALSE(b->AddChildTree(*xml) || b->SearchForTag2(xml.get(), X("c")));
    EXPECT_NE(lastErrorText(*b).find("m_tree is null."), std::string::npos);
    // Copying from a handle without an element leaves the target as it is.
    b->CopyRef(*xml);
    EXPECT_EQ(written(b), "<r><c/></r>");
}

// As after a miscount: what a handle points at is no element any more.
TEST(ClsXml, HandlesSurviveTheirElements) {
    // Zeroed memory of the right size and alignment, so that it can be read as an element but
    // doesn't look like a valid one.
    alignas(TreeNode) static char remains[sizeof(TreeNode)];
    // The handle unused is never called again. It shows that the destructor alone copes with such
    // a pointer.
    XmlHandle loud = load("<r/>"), silent = load("<r/>"), unused = load("<r/>");
    for (const XmlHandle* handle : {&loud, &silent, &unused}) {
        TreeNode*& element = ClsXmlTestAccess::element(**handle);
        // The count is given back first, since the handle forgets this element in the next line
        // and couldn't release it later.
        element->releaseHandle();
        element = reinterpret_cast<TreeNode*>(remains);
    }
    EXPECT_FALSE(loud->Clear());
    EXPECT_NE(lastErrorText(*loud).find("m_tree is invalid."), std::string::npos);
    EXPECT_FALSE(silent->hasChildWithTag("r"));
    // By now both have a new small document in place of the bad pointer, so the call succeeds; the
    // tags rRoot and rroot come from there.
    EXPECT_TRUE(silent->AddChildTree(*loud));
    EXPECT_EQ(written(silent), "<rRoot><rroot/></rRoot>");
}

// The last handle may leave its document by taking its own element out.
TEST(ClsXml, TakesItselfOut) {
    // In each way the handle begins at b. The third removes the parent a, so b stays inside a and
    // is merely cut off from r.
    void (*const ways[])(ClsXml&) = {
        [](ClsXml& b) { b.RemoveFromTree(); },
        [](ClsXml& b) { b.RemoveChild(X("..|b[0]")); },
        [](ClsXml& b) { b.RemoveChild(X("..|..|a[0]")); },
        [](ClsXml& b) { EXPECT_EQ(b.PruneTag(X("b")), 1); },
        [](ClsXml& b) { EXPECT_EQ(written(b.ExtractChildByName(X("b"), X("n"), X("1"))), "<b n=\"1\"><c/></b>"); },
    };
    for (auto way : ways) {
        XmlHandle xml = load("<r><a><b n='1'><c/></b><d/></a></r>");
        // Moves the only handle to b. Nothing else holds the document then, so taking b out must
        // not release b along with the rest.
        ASSERT_TRUE(xml->findChild2("a|b"));
        way(*xml);
        EXPECT_EQ(written(xml), "<b n=\"1\"><c/></b>");
    }
}

TEST(ClsXml, SharesADocumentBetweenThreads) {
    XmlHandle xml = load("<r><a/><b/></r>");
    XmlHandle a(xml->GetChild(0)), b(xml->GetChild(1));
    // Either thread puts its element under the other's. AddChildTree may be refused when the
    // opposite move came first, since that would make a circle, so its result isn't checked;
    // NewChild2 must work wherever the element is.
    auto move = [](ClsXml& into, ClsXml& what) {
        for (int i = 0; i < 3000; ++i) {
            into.AddChildTree(what);
            into.NewChild2(X("x"), X("text"));
            what.RemoveFromTree();
        }
    };
    std::thread other(move, std::ref(*b), std::ref(*a));
    move(*a, *b);
    other.join();
    // Two threads add 3000 children each. A lost update or a child in the wrong place would make
    // the sum smaller than 6000.
    EXPECT_EQ(a->NumChildrenHavingTag(X("x")) + b->NumChildrenHavingTag(X("x")), 6000);
}

// One thread removes elements while another gives its handles on them back.
TEST(ClsXml, RemovesElementsThatOtherThreadsLeave) {
    XmlHandle xml = load("<r/>");
    std::atomic<bool> isDone{false};
    std::thread remover([&] {
        while (!isDone) xml->removeAllChildren();
    });
    // Each thread works through a handle of its own; what they share is the document.
    XmlHandle own(xml->GetSelf());
    // The temporary handle is destroyed at once, often when the other thread has already removed
    // the element, and then it may be the last one to hold it.
    for (int i = 0; i < 20000; ++i) XmlHandle(own->newChild("x", "text"));
    isDone = true;
    remover.join();
    // The other thread may have stopped before the last child was added, so the rest is removed
    // here.
    xml->removeAllChildren();
    EXPECT_EQ(written(own), "<r/>");
}

// A million levels, each seen once.
TEST(ClsXml, WalksThroughDeepDocuments) {
    constexpr int kDepth = 1000000;
    std::string text;
    // End tags are left out, since the parser closes what is open at the end of the text. Code
    // that used one call per level would need a million stack frames here.
    for (int i = 0; i < kDepth; ++i) text += "<a>";
    XmlHandle xml = load(text.c_str());
    ClsStringBuilder state;
    int count = 0;
    XString path;
    while (xml->NextInTraversal2(state)) {
        // Takes the path at the deepest element. The root isn't counted, as the walk begins below
        // it.
        if (++count == kDepth - 1) xml->get_TagPath(path);
    }
    EXPECT_EQ(count, kDepth - 1);
    // The path has 999999 letters with 999998 separators between them, 1999997 characters in all.
    EXPECT_EQ(path.getSizeUtf8(), 2u * (kDepth - 1) - 1);
    EXPECT_TRUE(xml->FindChild2(path) && xml->get_NumChildren() == 0);
    // The handle is at the deepest element now. Putting the root below it would make a circle,
    // which is noticed only by looking through all the levels above.
    EXPECT_FALSE(xml->AddChildTree(*XmlHandle(xml->GetRoot())));
}

// ---- Elements ----

// What members do to <r p:a='1' b='2'><x>1</x><y/><x>2</x>text</r>, or to its first child.
TEST(ClsXml, Edits) {
    // Positions count after the moved element has been taken out: InsertChildTreeAfter(0, x)
    // leaves y and the second x, and puts the first x behind y. An index before the first child or
    // behind the last one is brought into range. In a tag such as "y,z" the new z goes behind the
    // existing y, or to the end if there is none.
    static const struct {
        void (*edit)(ClsXml& r, ClsXml& x);
        // SwapNode exchanges tags and contents but not children, so r then begins with <x>1 and
        // has an r as its first child. SwapTree moves whole subtrees and is refused when one
        // contains the other.
        const char* result;
    } cases[] = {
        {[](ClsXml& r, ClsXml&) { r.NewChild2(X(" new tag|s,t "), X("<")); },
         "<r><x>1</x><y/><x>2</x><new_tag><t>&lt;</t></new_tag></r>"},
        {[](ClsXml& r, ClsXml&) { r.NewChildInt2(X("y,z"), -1); }, "<r><x>1</x><y/><z>-1</z><x>2</x></r>"},
        {[](ClsXml& r, ClsXml&) { written(r.NewChildBefore(-5, X("a b"), X(""))); },
         "<r><a_b/><x>1</x><y/><x>2</x></r>"},
        {[](ClsXml& r, ClsXml&) { written(r.NewChildBefore(3, X("a|b"), X(""))); }, "<r><x>1</x><y/><x>2</x><ab/></r>"},
        {[](ClsXml& r, ClsXml&) { written(r.NewChildBefore(4, X("a|b"), X(""))); },
         "<r><x>1</x><y/><x>2</x><a><b/></a></r>"},
        {[](ClsXml& r, ClsXml&) { written(r.NewChildAfter(-1, X("a"), X(""))); }, "<r><x>1</x><a/><y/><x>2</x></r>"},
        {[](ClsXml& r, ClsXml&) { written(r.NewChildAfter(2, X("a|b"), X(""))); },
         "<r><x>1</x><y/><x>2</x><a><b/></a></r>"},
        {[](ClsXml& r, ClsXml&) { written(r.FindOrAddNewChild(X("x[1]"))); }, "<r><x>1</x><y/><x>2</x></r>"},
        {[](ClsXml& r, ClsXml&) { written(r.FindOrAddNewChild(X("y|a"))); }, "<r><x>1</x><y><a/></y><x>2</x></r>"},
        {[](ClsXml& r, ClsXml&) {
             // 1 + 2147483647 is beyond 32 bits and must be written as 2147483648 without
             // wrapping. A missing child is created and counts from 0.
             r.AddToChildContent(X("x"), 2147483647);
             r.AddToChildContent(X("n"), 5);
         },
         "<r><x>2147483648</x><y/><x>2</x><n>5</n></r>"},
        {[](ClsXml& r, ClsXml&) { r.RemoveChild(X("x")); }, "<r><y/></r>"},
        {[](ClsXml& r, ClsXml&) {
             // With an index only that child goes, while a plain tag removes all that have it. A
             // path that leads nowhere removes nothing and creates nothing.
             r.RemoveChild(X("x[1]"));
             r.RemoveChild(X("a|b"));
         },
         "<r><x>1</x><y/></r>"},
        {[](ClsXml& r, ClsXml&) {
             // An index out of range is ignored.
             r.RemoveChildByIndex(0);
             r.RemoveChildByIndex(7);
         },
         "<r><y/><x>2</x></r>"},
        {[](ClsXml& r, ClsXml&) { r.RemoveChildWithContent(X("1")); }, "<r><y/><x>2</x></r>"},
        {[](ClsXml& r, ClsXml&) { r.RemoveAllChildren(); }, "<r/>"},
        {[](ClsXml& r, ClsXml&) { EXPECT_EQ(written(r.ExtractChildByIndex(2)), "<x>2</x>"); }, "<r><x>1</x><y/></r>"},
        {[](ClsXml& r, ClsXml&) { EXPECT_EQ(written(r.ExtractChildByName(X("x[1]"), X(""), X(""))), "<x>2</x>"); },
         "<r><x>1</x><y/></r>"},
        {[](ClsXml& r, ClsXml& x) { EXPECT_FALSE(x.AddChildTree(r) || r.AddChildTree(r)); },
         "<r><x>1</x><y/><x>2</x></r>"},
        {[](ClsXml& r, ClsXml& x) { EXPECT_TRUE(r.AddChildTree(x)); }, "<r><y/><x>2</x><x>1</x></r>"},
        {[](ClsXml& r, ClsXml& x) { EXPECT_TRUE(r.InsertChildTreeAfter(0, x)); }, "<r><y/><x>1</x><x>2</x></r>"},
        {[](ClsXml& r, ClsXml& x) { EXPECT_TRUE(r.InsertChildTreeBefore(-1, x)); }, "<r><y/><x>2</x><x>1</x></r>"},
        {[](ClsXml& r, ClsXml& x) { EXPECT_TRUE(r.InsertChildTreeAfter(-1, x)); }, "<r><x>1</x><y/><x>2</x></r>"},
        {[](ClsXml& r, ClsXml& x) { EXPECT_TRUE(r.AddChildTree(*load("<n><m/></n>")) && x.NextSibling2()); },
         "<r><x>1</x><y/><x>2</x><n><m/></n></r>"},
        {[](ClsXml& r, ClsXml& x) { EXPECT_TRUE(x.SwapNode(r) && x.SwapNode(x)); }, "<x>1<r/><y/><x>2</x></x>"},
        {[](ClsXml& r, ClsXml& x) { EXPECT_FALSE(x.SwapTree(r) || r.SwapTree(x)); }, "<r><x>1</x><y/><x>2</x></r>"},
        {[](ClsXml&, ClsXml& x) { EXPECT_TRUE(x.SwapTree(*load("<n><m/></n>"))); }, "<r><n><m/></n><y/><x>2</x></r>"},
        {[](ClsXml&, ClsXml& x) {
             // Copy takes tag, attributes and content, but not the child m. Copying an element
             // onto itself, even through a second handle, must not erase it first.
             x.Copy(*load("<n a='1'>t<m/></n>"));
             x.Copy(x);
             x.Copy(*XmlHandle(x.GetSelf()));
         },
         "<r><n a=\"1\">t</n><y/><x>2</x></r>"},
        {[](ClsXml& r, ClsXml&) { r.SortByContent(false); }, "<r><x>2</x><x>1</x><y/></r>"},
        {[](ClsXml&, ClsXml& x) {
             x.AddToContent(4);
             x.AppendToContent(X("&"));
         },
         "<r><x>5&amp;</x><y/><x>2</x></r>"},
    };
    for (const auto& c : cases) {
        XmlHandle r = load("<r><x>1</x><y/><x>2</x></r>");
        // The second handle holds on to the first child, so it can be used even after the edit has
        // taken the child out.
        XmlHandle x(r->FirstChild());
        c.edit(*r, *x);
        EXPECT_EQ(written(r), c.result);
    }
}

TEST(ClsXml, TagsHavePrefixes) {
    static const struct {
        const char* tag;
        void (*put)(ClsXml&);
        const char* result;
    } cases[] = {
        {"p:item", [](ClsXml& xml) { xml.put_TagNsPrefix(X("q")); }, "q:item"},
        {"p:item", [](ClsXml& xml) { xml.put_TagNsPrefix(X("")); }, "item"},
        {"p:item", [](ClsXml& xml) { xml.put_TagUnprefixed(X("x")); }, "p:x"},
        {"item", [](ClsXml& xml) { xml.put_TagNsPrefix(X("q")); }, "q:item"},
        {"item", [](ClsXml& xml) { xml.put_TagUnprefixed(X("x")); }, "x"},
    };
    XmlHandle xml = load("<r/>");
    for (const auto& c : cases) {
        xml->put_TagUtf8(c.tag);
        // The tags in the table are "p:item" and "item", so the second character tells whether
        // there is a prefix.
        bool hasPrefix = c.tag[1] == ':';
        EXPECT_TRUE(xml->TagNsEquals(X(hasPrefix ? "p" : "")) && xml->TagUnpEquals(X("item")));
        // *: accepts any prefix or none. The flag says whether upper and lower case count as the
        // same.
        EXPECT_TRUE(xml->tagMatches("*:ITEM", true) && !xml->tagMatches("*:ITEM", false));
        c.put(*xml);
        EXPECT_TRUE(xml->TagEquals(X(c.result))) << written(xml);
    }
}

TEST(ClsXml, Attributes) {
    XmlHandle xml = load("<r/>");
    // Blanks around the name are dropped, and A is put before the digit, as a name can't begin
    // with one: " 1a " becomes A1a.
    EXPECT_TRUE(xml->AddAttribute(X(" 1a "), X("<\">")) && xml->AddAttributeInt(X("b"), 1));
    // Characters that no name may have are dropped from "><A1a, so this changes the attribute from
    // above. The changed one moves to the end, which is why b comes first below.
    EXPECT_TRUE(xml->AddAttribute(X("b"), X("7x")) && xml->UpdateAttribute(X("\"><A1a"), X("2")));
    EXPECT_EQ(written(xml), "<r b=\"7x\" A1a=\"2\"/>");
    // The number at the start of "7x" counts, so b becomes 7 + 2 = 9. A missing attribute begins
    // at 0, so c is -3 until the next line sets it.
    EXPECT_TRUE(xml->AddToAttribute(X("b"), 2) && xml->AddToAttribute(X("c"), -3));
    EXPECT_TRUE(xml->AddOrUpdateAttribute(X("c"), X("z")) && xml->AddOrUpdateAttributeI(X("d"), 4));
    EXPECT_EQ(written(xml), "<r A1a=\"2\" b=\"9\" c=\"z\" d=\"4\"/>");
    XString text("old");
    // A position that is out of range gives an empty name but still true, whereas
    // GetAttributeValue returns false.
    EXPECT_TRUE(xml->GetAttributeName(9, text) && text.isEmpty());
    EXPECT_FALSE(xml->GetAttributeValue(-1, text) || xml->GetAttrValue(X("x"), text));
    EXPECT_TRUE(xml->GetAttrValue(X(" c\n"), text) && text.equalsUtf8("z"));
    // 9 from b at position 1, 4 from d, and 0 for the attribute that isn't there.
    EXPECT_EQ(xml->GetAttributeValueInt(1) + xml->GetAttrValueInt(X("d")) + xml->GetAttrValueInt(X("x")), 13);
    // Removing what isn't there counts as success.
    EXPECT_TRUE(xml->RemoveAttribute(X("none")) && xml->RemoveAttribute(X(" b")));
    EXPECT_FALSE(xml->HasAttribute(X("b")) || xml->UpdateAttributeInt(X(""), 1));
    EXPECT_TRUE(xml->HasAttrWithValue(X("d"), X("4")) && xml->RemoveAllAttributes());
    EXPECT_EQ(written(xml), "<r/>");
    // Only whole numbers are added. The fraction of 10.50 is cut off, which gives 10 + 5 = 15 and
    // a warning; blanks around the number cause none.
    for (const char* price : {" 10 ", "10.50", "10,50"}) {
        EXPECT_TRUE(xml->AddOrUpdateAttribute(X("p"), X(price)) && xml->AddToAttribute(X("p"), 5));
        EXPECT_EQ(lastErrorText(*xml).find("warning:") == std::string::npos, *price == ' ') << price;
        EXPECT_TRUE(xml->HasAttrWithValue(X("p"), X("15"))) << price;
    }
}

TEST(ClsXml, ReferencesKeepTheirMeaning) {
    const struct {
        // Three views of one text: the source, the content as a caller gets it, and the stored
        // form as it is written again. References in contents are kept as they were written, while
        // those in attributes are resolved and escaped anew.
        const char *text, *content, *written;
    } cases[] = {
        {"<r a='caf&#233;'>caf&#233; R&#38;D &#38;#38; &x;</r>", "caf\xC3\xA9 R&D &#38; &x;",
         "<r a=\"caf\xC3\xA9\">caf&#233; R&#38;D &#38;#38; &x;</r>"},
        {"<r a='x\r\n\ty\rz&#13;&#10;&#9;'/>", "", "<r a=\"x  y z&#xD;&#xA;&#x9;\"/>"},
        // The document's own entities; one that holds elements stays, and so does a circle.
        {"<!DOCTYPE r [<!ENTITY c \"R&#38;#38;D's\n\">]><r a='&c;&c;'><b>&c;</b></r>", "",
         "<!DOCTYPE r [<!ENTITY c \"R&#38;#38;D's\n\">]>\n<r a=\"R&amp;D&apos;s R&amp;D&apos;s "
         "\"><b>R&#38;D's</b></r>"},
        {"<!DOCTYPE r [<!ENTITY d 'x&e;'><!ENTITY e '<b/>'><!ENTITY f '&f;'>]><r>&d;&f;</r>", "&d;&f;",
         "<!DOCTYPE r [<!ENTITY d 'x&e;'><!ENTITY e '<b/>'><!ENTITY f '&f;'>]>\n<r>&d;&f;</r>"},
        {"<!DOCTYPE r [<!ENTITY c 'x'>]><r><!--&c;--><![CDATA[&c;]]>&c;</r>", "&c;x",
         "<!DOCTYPE r [<!ENTITY c 'x'>]>\n<r><![CDATA[&c;x]]></r>"},
    };
    for (const auto& c : cases) {
        XmlHandle xml = load(c.text);
        // A reference is resolved once: &#38;#38; gives &#38; and not a bare ampersand. In an
        // entity's value it is resolved once more, at the declaration, so R&#38;#38;D is R&D where
        // the entity is used.
        XString content;
        xml->get_Content(content);
        EXPECT_STREQ(content.getUtf8(), c.content);
        EXPECT_EQ(written(xml), c.written);
    }

    // Of honest ones there may be many.
    std::string companies = "<!DOCTYPE r [<!ENTITY co 'Acme &#38;#38; Co'>]><r>";
    // Each use adds 10 characters, so about ten million come out of a text of five million. The
    // blank at the end is trimmed, hence the 1 that is subtracted below.
    for (int i = 0; i < 1000000; ++i) companies += "&co; ";
    XString content;
    load((companies + "</r>").c_str())->get_Content(content);
    EXPECT_EQ(content.getSizeUtf8(), 1000000 * strlen("Acme & Co ") - 1);

    std::string laughs = "<!DOCTYPE r [<!ENTITY e0 'ha'>";
    // Each entity uses the one before it twice, so e20 would be 2 * 2^20 = 2097152 characters from
    // a short text. That is less than the million uses above produce, so a fixed length alone
    // couldn't tell the two apart.
    for (int i = 0; i < 20; ++i) {
        const std::string n = std::to_string(i);
        laughs += "<!ENTITY e" + std::to_string(i + 1) + " '&e" + n + ";&e" + n + ";'>";
    }
    XmlHandle xml(ClsXml::createNewCls());
    EXPECT_FALSE(xml->LoadXml(X((laughs + "]><r>&e20;</r>").c_str())));
    EXPECT_NE(lastErrorText(*xml).find("too much text"), std::string::npos);
}

// What was given is written, and comes back.
TEST(ClsXml, ContentsKeepLineEndsAndControlCharacters) {
    // Has a line end of two characters, a lone carriage return and two control characters, which a
    // parser or writer might normalize or drop.
    const X text("1\r\n2\r\x1D\x07");
    // The line ends between the elements are only layout and are gone in the result; the one
    // inside a is content and must stay.
    XmlHandle xml = load("<r>\r\n<a>0\r\n1</a>\r\n</r>");
    XmlHandle a(xml->findChild("a")), b(xml->NewChild(X("b"), text));
    EXPECT_TRUE(b && a->ContentMatches(X("0\r\n1"), true) && b->ContentMatches(text, true));
    EXPECT_TRUE(a->AppendToContent(text) && b->AddAttribute(X("c"), X("\x1D")));
    xml->UpdateChildContent(X("d"), text);
    EXPECT_EQ(written(xml),
              "<r><a>0\r\n11\r\n2\r\x1D\x07</a><b c=\"\x1D\">1\r\n2\r\x1D\x07</b><d>1\r\n2\r\x1D\x07</d></r>");
    XString content;
    EXPECT_TRUE(xml->GetXml(content));
    // XML 1.0 doesn't allow such characters, so they are written as they are, but with a warning.
    EXPECT_NE(lastErrorText(*xml).find("warning: There are control characters"), std::string::npos);
    EXPECT_TRUE(load(written(b).c_str())->contentEquals(text.getUtf8()));
    EXPECT_TRUE(b->GetAttrValue(X("c"), content) && content.equalsUtf8("\x1D"));

    // Base64 of any program's.
    XmlHandle encoded = load("<r>YWJj&#13;\nZGVm&#xD;\n</r>");
    DataBuffer bytes;
    EXPECT_TRUE(encoded->get_IsBase64() && encoded->GetBinaryContent(false, false, X(), bytes));
    EXPECT_TRUE(bytes.equals2("abcdef", 6));
}

TEST(ClsXml, ATextThatWasCutOffIsLoadedAndSaidToBe) {
    const std::string whole = "<r><a b='1'>x</a><c></r>\n";  // one that leaves out an end tag is whole
    // Begins with 3 characters, the complete start tag <r>, and cuts the text at each later place,
    // inside tags, values and contents.
    for (size_t n = 3; n <= whole.size(); ++n) {
        XmlHandle xml(ClsXml::createNewCls());
        EXPECT_TRUE(xml->LoadXml(X(whole.substr(0, n).c_str())));
        // The text ends with a line end, which isn't needed: a cut just before it must give no
        // warning, hence the 1 that is subtracted.
        EXPECT_EQ(lastErrorText(*xml).find("is missing") != std::string::npos, n < whole.size() - 1) << n;
    }
}

// Where the first one is, and whether something is missing. Without a place: as XML has it.
TEST(ClsXml, TellsOfFaults) {
    const struct {
        // Line and column count from 1: in "<r>1 < 2</r>" the stray < is column 6. A null place
        // means that no warning may appear.
        const char *text, *place;
        // Tells whether some of the text isn't in the document afterwards. A bare < is kept as
        // content, while a second root element is dropped.
        bool isLoss;
    } cases[] = {
        {"<r/>\n<!-- x --> \n<!-- y -->\n", nullptr, false},
        {"\xEF\xBB\xBF<?xml version='1.0'?>\n<r a='1' b=\"2\" ab='&lt;' ba=''><a >&#65;&amp;</a\n><b/></r>", nullptr,
         false},
        {"<!DOCTYPE r [<!ENTITY e 'x'>]><r><!-- & --><![CDATA[& <]]><?p &?>&e;</r>", nullptr, false},
        {"<r/><!-- x --><?pi?>", "line 1, column 5", true},
        {"<r><a></a></a><b/></r>", "line 1, column 11", true},
        {"x\n<r/>", "line 1, column 1", true},
        {"<r>\n<a><b>x</a>\n<c>y</c></r>", "line 2, column 8", false},
        {"<r>1 < 2</r>", "line 1, column 6", false},
        {"<r a=1 b='2'/>", "line 1, column 6", true},
        {"<r a/>", "line 1, column 4", false},
        {"<r>\n<a$/></r></r>", "line 2, column 2", true},
        {"<r><!ELEMENT a ANY></r>", "line 1, column 4", true},
        {"</r><r/>", "line 1, column 1", false},
        {"<r>\n<b", "line 2, column 3", true},
    };
    for (const auto& c : cases) {
        XmlHandle xml(ClsXml::createNewCls());
        EXPECT_TRUE(xml->LoadXml(X(c.text)));
        const std::string log = lastErrorText(*xml);
        // Joins place and loss into the words that are expected in the log. Without a place, it
        // looks for any warning at all.
        const std::string warning =
            c.place ? c.place + std::string(c.isLoss ? " on. Some" : " on. Nothing") : "warning";
        // The two sides must differ: with a place the words must be found, and without one they
        // must not.
        EXPECT_NE(log.find(warning) != std::string::npos, !c.place) << c.text << log;
    }
    XmlHandle xml(ClsXml::createNewCls());
    // Data without any bytes is no document, so this is a failure and not merely a warning.
    EXPECT_FALSE(xml->LoadBd(ClsBinData(), true));
}

TEST(ClsXml, FindsTheChildThatItHasMade) {
    XmlHandle xml = load("<r/>");
    // The second round uses the same names, so each call must find what the first round made.
    // Otherwise there would be doubles in the result.
    for (int i = 0; i < 2; ++i) {
        for (const char* path : {"my tag", " a b|c&d ", "*,first"})
            EXPECT_TRUE(XmlHandle(xml->FindOrAddNewChild(X(path))));
        // Sets 1, then 2, and the addition below makes that 2, then 3. The two that are only added
        // to reach 2.
        for (const char* path : {"my tag", "x y|z&"}) xml->UpdateChildContent(X(path), X(i ? "2" : "1"));
        for (const char* path : {"my tag", "x y|z&", "x y|s t", "fir|st"}) xml->AddToChildContent(X(path), 1);
    }
    // A blank becomes an underscore in the last step of a path and is dropped in the steps before
    // it. So "x y" must find xy, which was made as a first step, and "my tag" must find my_tag.
    for (const char* tag : {"my tag", "x y"}) EXPECT_TRUE(xml->UpdateAttrAt(X(tag), true, X("i"), X("1")));
    for (const char* tag : {"my tag", "x y"}) EXPECT_TRUE(XmlHandle(xml->GetChildWithAttr(X(tag), X("i"), X("1"))));
    // 3 from z and one child xy.
    EXPECT_EQ(xml->GetChildIntValue(X("x y|z")) + xml->NumChildrenHavingTag(X("x y")), 4);
    EXPECT_EQ(written(xml),
              "<r><first/><my_tag i=\"1\">3</my_tag><a_b><cd/></a_b><xy "
              "i=\"1\"><z>3</z><s_t>2</s_t></xy><fir><st>2</st></fir></r>");
}

// Whatever names are set, others can read the document.
TEST(ClsXml, WritesNamesThatXmlAllows) {
    XmlHandle xml = load("<r/>");
    // Nothing is left of these names once the forbidden characters are gone, so each call must
    // refuse them and create nothing.
    for (const char* name : {"", " ", "<>"})
        EXPECT_FALSE(xml->AddAttribute(X(name), X("b")) || xml->UpdateAttribute(X(name), X("b")) ||
                     xml->UpdateAttributeInt(X(name), 1) || xml->UpdateAttrAt(X("x"), true, X(name), X("b")));
    xml->NewChild2(X("1a"), X("a"));
    EXPECT_TRUE(xml->UpdateAttribute(X("2"), X("b")));
    const std::string text = written(xml);
    EXPECT_EQ(text, "<r A2=\"b\"><A1a>a</A1a></r>");
    // The document is read again, so that the names are found by their written form and not by
    // anything that was remembered. "1a" finds A1a, the first "2b" makes A2b and the second finds
    // it.
    xml = load(text.c_str());
    for (const char* tag : {"1a", "2b", "2b"}) EXPECT_TRUE(XmlHandle(xml->FindOrAddNewChild(X(tag))));
    // Cuts off the four characters of </r> to put the new element before it.
    EXPECT_EQ(written(xml), text.substr(0, text.size() - 4) + "<A2b/></r>");

    // Those who use the name that they gave find it again.
    xml = load("<r/>");
    // A superscript two isn't allowed in names and is dropped; a digit or a combining accent is
    // allowed, but not at the start, so it gets an A. The last name is valid as it is.
    for (const char* name : {"m\u00B2", "0D", "\u0301e", "\u540D"}) {
        xml->NewChild2(X(name), X("1"));
        xml->AddToChildContent(X(name), 1);
        for (int i = 0; i < 2; ++i) xml->AddToAttribute(X(name), 1);
        // The child counts 1 + 1 and the attribute 0 + 1 + 1. A name that wasn't found again would
        // make the sum smaller.
        EXPECT_EQ(xml->GetChildIntValue(X(name)) + xml->GetAttrValueInt(X(name)), 4) << name;
    }
    // What is removed has exactly the name.
    for (const char* name : {"m\u00B2", "A 0D", "A0D", "A\u0301e", "\u540D"}) {
        // The first name differs from the stored m, so m must stay although the calls above found
        // it by that name. Removing is stricter than finding, since it can't be undone.
        xml->RemoveAttribute(X(name));
        xml->RemoveChild(X(name));
    }
    EXPECT_EQ(written(xml), "<r m=\"2\"><m>2</m></r>");

    xml = load("<r/>");
    const X words("two w\u00F6rds");
    // An attribute name loses its blanks, while a tag gets underscores for them; both must be
    // found by the name with the blank.
    EXPECT_TRUE(xml->UpdateAttribute(words, X("1")) && xml->HasAttribute(words) &&
                xml->HasAttrWithValue(words, X("1")));
    xml->NewChild2(words, X("1"));
    xml->NewChild2(words, X("2"));
    EXPECT_EQ(xml->GetChildIntValue(words), 1);
    EXPECT_EQ(xml->GetChildIntValue(X("two w\u00F6rds[1]")), 2);
    EXPECT_EQ(xml->NumChildrenHavingTag(words), 2);
    // Without an index the first of the two is changed, so it ends as 4 and the other keeps 2.
    for (const char* value : {"3", "4"}) xml->UpdateChildContent(words, X(value));
    // Makes end with 1 and adds 1. The next line reads 2 and writes 3, with the blanks in other
    // places each time.
    for (int i = 0; i < 2; ++i) xml->AddToChildContent(X(" end "), 1);
    xml->UpdateChildContentInt(X(" end"), xml->GetChildIntValue(X("end ")) + 1);
    // Neither stored name is exactly this one, so these two calls leave everything as it is.
    xml->RemoveAttribute(words);
    xml->RemoveChild(words);
    EXPECT_EQ(
        written(xml),
        "<r twow\u00F6rds=\"1\"><two_w\u00F6rds>4</two_w\u00F6rds><two_w\u00F6rds>2</two_w\u00F6rds><end>3</end></r>");
}

// Each member that makes or names an element or an attribute.
TEST(ClsXml, NamesAreThoseOfXml) {
    using Way = void (*)(ClsXml&, const XString&);
    // A new member that takes a name belongs in this list, so that it is held to the same rules as
    // the others.
    const Way ways[] = {
        [](ClsXml& xml, const XString& name) { xml.put_Tag(name); },
        [](ClsXml& xml, const XString& name) { xml.put_TagUnprefixed(name); },
        [](ClsXml& xml, const XString& name) { xml.put_TagNsPrefix(name); },
        [](ClsXml& xml, const XString& name) { xml.NewChild2(name, X("1")); },
        [](ClsXml& xml, const XString& name) { xml.NewChildInt2(name, 1); },
        [](ClsXml& xml, const XString& name) { XmlHandle(xml.NewChildBefore(0, name, X("1"))); },
        [](ClsXml& xml, const XString& name) { XmlHandle(xml.NewChildAfter(0, name, X("1"))); },
        [](ClsXml& xml, const XString& name) { XmlHandle(xml.FindOrAddNewChild(name)); },
        [](ClsXml& xml, const XString& name) { xml.AddToChildContent(name, 1); },
        [](ClsXml& xml, const XString& name) { xml.UpdateChildContentInt(name, 1); },
        [](ClsXml& xml, const XString& name) {
            // Uses the name as a step before the last one too, where it is cleaned separately from
            // a final tag.
            const X path((std::string(name.getUtf8()) + "|x").c_str());
            xml.UpdateChildContent(path, X("1"));
            xml.UpdateAt(path, true, X("1"));
            xml.UpdateAttrAt(path, true, name, X("1"));
            xml.NewChild2(path, X("1"));
        },
        [](ClsXml& xml, const XString& name) { xml.AddAttributeInt(name, 1); },
        [](ClsXml& xml, const XString& name) { xml.UpdateAttribute(name, X("1")); },
        [](ClsXml& xml, const XString& name) { xml.UpdateAttributeInt(name, 1); },
        [](ClsXml& xml, const XString& name) { xml.AddOrUpdateAttributeI(name, 1); },
        [](ClsXml& xml, const XString& name) { xml.AddToAttribute(name, 1); },
    };
    for (const Way way : ways) {
        XmlHandle xml = load("<r><x/></r>");
        // The hyphen may not come first and gets an A, and the other special characters are
        // dropped, which leaves A-ab. The second call meets the name that the first one made.
        for (int i = 0; i < 2; ++i) way(*xml, X("-a!\u00B2\u00A0\u2013b"));
        const std::string text = written(xml);
        EXPECT_NE(text.find("A-ab"), text.npos) << text;
        // No tag and no attribute may begin with the hyphen.
        EXPECT_TRUE(text.find("<-") == text.npos && text.find(" -") == text.npos) << text;
    }
}

TEST(ClsXml, Contents) {
    XmlHandle xml = load("<r>12abc<a> 1 </a><b>no<a>2</a></b><a>3\n4</a><t>TRUE</t><u>False</u><v>2</v><w/></r>");
    // The number at the start counts, and the letters after it are ignored.
    EXPECT_EQ(xml->get_ContentInt(), 12);
    // True is the word in any case, or a number such as 2. An empty content and a missing child
    // are false.
    for (const char* path : {"t", "v"}) EXPECT_TRUE(xml->GetChildBoolValue(X(path)));
    for (const char* path : {"u", "w", "x"}) EXPECT_FALSE(xml->GetChildBoolValue(X(path)));
    XString text;
    // Contents are trimmed, line ends inside become blanks, and one blank joins them, in document
    // order.
    EXPECT_TRUE(xml->AccumulateTagContent(X("a"), X(""), text));
    EXPECT_STREQ(text.getUtf8(), "1 2 3 4");
    xml->put_UncommonOptions(X("AccumBreadthFirst"));
    // The option goes level by level. The second argument names a tag whose subtree is skipped, so
    // the 2 inside b is missing.
    EXPECT_TRUE(xml->AccumulateTagContent(X("a"), X("b"), text));
    EXPECT_STREQ(text.getUtf8(), "1 3 4");
    EXPECT_TRUE(xml->TagContent(X("u"), text) && text.equalsUtf8("False"));
    // The literal is split because the hexadecimal escape would otherwise take in the A that
    // follows it.
    EXPECT_TRUE(xml->DecodeEntities(X("&lt;&eacute;&#65;"), text) && text.equalsUtf8("<\xC3\xA9"
                                                                                     "A"));

    xml->put_Content(X("<&"));
    EXPECT_TRUE(xml->ContentMatches(X("<*"), true) && xml->contentEquals("<&"));
    EXPECT_STREQ(xml->getContentPtr_careful(), "&lt;&amp;");
    // Changing the kind of content converts the stored form as well: references aren't read inside
    // CDATA, so they must be resolved. The content that a caller gets stays the same.
    xml->put_Cdata(true);
    EXPECT_STREQ(xml->getContentPtr_careful(), "<&");
    xml->get_Content(text);
    EXPECT_STREQ(text.getUtf8(), "<&");
}

// A tag "1" is written as "A1". The exact one goes first.
TEST(ClsXml, FindsAndRemovesTagsThatGotAnA) {
    const struct {
        // The field found joins the contents in the order of the search. It goes level by level: a
        // and b below the root come before the deeper c.
        const char *children, *tag, *found, *left;
    } cases[] = {{"<A1>a</A1><x><A1>c</A1></x><A1>b</A1>", "1", "abc", "<x><A1>c</A1></x>"},
                 {"<A1>a</A1><1>b</1><A1>c</A1><1>d</1>", "1", "bd", "<A1>a</A1><A1>c</A1>"},
                 {"<AB>a</AB><A12>b</A12>", "A B", "", "<AB>a</AB><A12>b</A12>"},
                 {"<AB>a</AB><A12>b</A12>", "1 2", "", "<AB>a</AB><A12>b</A12>"}};
    for (const auto& c : cases) {
        XmlHandle xml = load(("<r>" + std::string(c.children) + "</r>").c_str());
        const X tag(c.tag);
        std::string found;
        // Each search goes on behind the element that the last one returned, and a null result
        // ends the loop.
        for (XmlHandle x(xml->SearchForTag(nullptr, tag)); x; x.reset(xml->SearchForTag(x.get(), tag)))
            found += x->getContentPtr_careful();
        EXPECT_EQ(found, c.found);
        X content;
        // TagContent must agree with the search: it takes the first match and fails when there is
        // none.
        EXPECT_EQ(xml->TagContent(tag, content), !found.empty());
        EXPECT_EQ(content.getUtf8(), found.substr(0, 1));
        // Removes direct children only, so the nested A1 stays. Where elements are stored with the
        // exact tag 1, those go and A1 is left alone.
        xml->RemoveChild(tag);
        EXPECT_EQ(written(xml), "<r>" + std::string(c.left) + "</r>");
    }
}

TEST(ClsXml, SearchesFromWhereItWas) {
    XmlHandle xml = load("<r><a i='1'><x>1</x></a><b><x i='2'>2</x><w:x>3</w:x></b></r>");
    std::string found;
    // Blanks around the tag are dropped, so the loop below can go on without them.
    XmlHandle x(xml->SearchForTag(nullptr, X(" *:x ")));
    for (; x; x.reset(xml->SearchForTag(x.get(), X("*:x")))) found += written(x);
    EXPECT_EQ(found, "<x>1</x><x i=\"2\">2</x><w:x>3</w:x>");
    found.clear();
    x.reset(xml->SearchForAttribute(nullptr, X("*"), X("i"), X("*")));
    for (; x; x.reset(xml->SearchForAttribute(x.get(), X(""), X("i"), X("*")))) found += x->getChildTagPtr(0);
    EXPECT_EQ(found, "x");
    EXPECT_EQ(written(xml->SearchForContent(nullptr, X("x"), X("2"))), "<x i=\"2\">2</x>");
    // For this search * is no wildcard for the tag, so it finds nothing. The element from which a
    // search starts isn't found itself.
    EXPECT_FALSE(xml->SearchForContent2(nullptr, X("*"), X("2")) || xml->SearchForTag2(xml.get(), X("r")));
    // This one takes no tag at all, and it moves the handle to what it finds.
    EXPECT_TRUE(xml->SearchAllForContent2(nullptr, X("3")));
    EXPECT_EQ(written(xml), "<w:x>3</w:x>");

    XmlHandle other = load("<a><Signature><SignedInfo/><SignatureValue/></Signature><Signature/></a>");
    ExtPtrArrayRc signatures;
    LogNull log;
    EXPECT_TRUE(other->findSignatures(signatures, log));
    // The second Signature lacks the parts of a signature and isn't counted.
    EXPECT_EQ(signatures.getSize(), 1);
}

// ---- Texts, bytes and files ----

// As everywhere, what should be UTF-8 and isn't.
TEST(ClsXml, TakesOtherBytesForWindows1252) {
    TempDir dir;
    for (const char* declaration : {"", "<?xml version='1.0'?>", "<?xml version='1.0' encoding='utf-8'?>"}) {
        // The byte FC is u with dots and 80 is the euro sign in Windows-1252. Neither can stand
        // like this in UTF-8, so even a declaration of utf-8 is overruled.
        const std::string text = declaration + std::string("<b>M\xFCller \x80</b>");
        const X path(dir.write("a.xml", text).c_str());
        XmlHandle xml = load("<old/>");
        EXPECT_TRUE(xml->LoadXmlFile(path) && xml->contentEquals("M\u00FCller \u20AC")) << text;
        // LoadXml takes a text that looks like the path of an XML file for a path, and must then
        // read it in the same way.
        EXPECT_TRUE(xml->LoadXml(path) && xml->contentEquals("M\u00FCller \u20AC")) << text;
    }
}

TEST(ClsXml, ReadsOnlyNamedFiles) {
    TempDir dir;
    std::string path = dir.write("a.XML", "<?xml version='1.0' encoding='iso-8859-1'?><r>\xE9 </r>");
    // A long text isn't taken for a path. The case at the end of this test relies on that, so the
    // directory's own path must be short enough.
    ASSERT_LT(path.size(), 100u);
    XmlHandle xml = load("<old/>");
    EXPECT_TRUE(xml->LoadXml(X(path.c_str())));
    EXPECT_TRUE(xml->contentEquals("\xC3\xA9"));
    // With false the content isn't trimmed, so the blank at the end stays.
    EXPECT_TRUE(xml->LoadXmlFile2(X(path.c_str()), false));
    EXPECT_TRUE(xml->contentEquals("\xC3\xA9 "));
    // The text looks like a path, so a missing file is a failure and isn't parsed as a document.
    // The old document stays.
    EXPECT_FALSE(xml->LoadXml(X("/no/such/file.xml")) || xml->LoadXmlFile(X("/no/such/file.xml")));
    EXPECT_TRUE(xml->contentEquals("\xC3\xA9 "));
    // Text from outside is text, whatever it looks like.
    EXPECT_TRUE(xml->loadXml(path.c_str(), true));
    EXPECT_FALSE(xml->contentEquals("\xC3\xA9"));
    // Ends like a file name but is too long for one, so it is loaded as text and succeeds.
    EXPECT_TRUE(xml->LoadXml(X((path + std::string(100, ' ') + ".xml").c_str())));
    EXPECT_FALSE(xml->contentEquals("\xC3\xA9"));
}

// Every charset comes back; what it lacks is written as a reference, where there may be one.
TEST(ClsXml, PassesThroughCharsets) {
    const char* text = "<r a=\"\xC3\xA9\xE2\x82\xAC'>\">\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80</r>";
    static const struct {
        const char* encoding;
        bool bom;
        // The bytes that the output must begin with. Lengths are given for UTF-16, whose zero
        // bytes would end a C string.
        std::string begin;
        const char* content;
    } cases[] = {
        {" <UTF-8/>", false, "<?xml", "\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80"},
        {"utf-8", true, "\xEF\xBB\xBF<?xml", "\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80"},
        {"utf-16", true, std::string("\xFF\xFE<\0", 4), "\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80"},
        {"utf-16", false, std::string("<\0?\0", 4), "\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80"},
        {"iso-8859-1", true, "<?xml", "\xC3\xA9&#8364;&#128512;"},
        {"us-ascii", false, "<?xml", "&#233;&#8364;&#128512;"},
    };
    TempDir dir;
    std::string path = dir.path("a.xml");
    for (const auto& c : cases) {
        XmlHandle xml = load(text);
        xml->put_Encoding(X(c.encoding));
        // Has an effect only for the Unicode charsets; iso-8859-1 has no such mark, so its output
        // begins with the declaration.
        xml->put_EmitBom(c.bom);
        ClsBinData bytes;
        // Something is in the buffer beforehand to show that GetXmlBd appends. It must go before
        // the bytes are loaded.
        bytes.m_data.appendStr("!");
        EXPECT_TRUE(xml->GetXmlBd(bytes));
        bytes.m_data.removeHead(1);
        EXPECT_EQ(std::string(reinterpret_cast<const char*>(bytes.m_data.getData2()), c.begin.size()), c.begin);
        // Loads the saved file into the same handle, so the bytes must still come from the first
        // document and were fetched before.
        EXPECT_TRUE(xml->SaveXml(X(path.c_str())) && xml->LoadXmlFile(X(path.c_str())));
        EXPECT_STREQ(xml->getContentPtr_careful(), c.content) << c.encoding;
        EXPECT_TRUE(xml->LoadBd(bytes, true));
        EXPECT_STREQ(xml->getContentPtr_careful(), c.content) << c.encoding;
        // Attribute values come back as the characters themselves, whereas the stored content
        // shows the references that the charset made necessary.
        EXPECT_TRUE(xml->hasAttrWithValue("a", "\xC3\xA9\xE2\x82\xAC'>")) << c.encoding;
    }
    // Other programs refuse a document whose charset they don't know.
    XmlHandle unknown = load("<r>\xC3\xA9</r>");
    for (const char* name : {"klingon", "base64"}) {
        unknown->put_Encoding(X(name));
        EXPECT_TRUE(unknown->SaveXml(X(path.c_str())));
        // For a name that is no known charset, both the declaration and the bytes fall back to
        // UTF-8, so that they agree.
        EXPECT_EQ(TempDir::read(path), "<?xml version=\"1.0\" encoding=\"utf-8\"?>\r\n<r>\xC3\xA9</r>\r\n");
    }
    // Some charsets use the bytes of ASCII for everything.
    XmlHandle japanese = load("<r>\xE3\x81\x82</r>");
    japanese->put_Encoding(X("iso-2022-jp"));
    ClsBinData sevenBit;
    EXPECT_TRUE(japanese->GetXmlBd(sevenBit) && japanese->LoadBd(sevenBit, true));
    EXPECT_TRUE(japanese->contentEquals("\xE3\x81\x82"));
    // Elsewhere there can't be one: then nothing is written.
    for (const char* bad : {"<\xC3\xA9/>", "<r \xC3\xA9='1'/>", "<r><![CDATA[\xC3\xA9]]></r>", "<?x \xC3\xA9?><r/>",
                            "<!DOCTYPE r [<!ENTITY e '\xC3\xA9'>]><r/>"}) {
        XmlHandle xml = load(bad);
        xml->put_Encoding(X("us-ascii"));
        ClsBinData bytes;
        // Read anew for each case, to show that a refused SaveXml hasn't emptied or replaced the
        // existing file.
        std::string before = TempDir::read(path);
        EXPECT_FALSE(xml->GetXmlBd(bytes) || xml->SaveXml(X(path.c_str()))) << bad;
        EXPECT_TRUE(bytes.m_data.empty() && TempDir::read(path) == before) << bad;
    }
}

TEST(ClsXml, Prolog) {
    XmlHandle xml = load("<?xml standalone='YES' version='1.0'?><r><a/></r>");
    xml->put_EmitCompact(true);
    EXPECT_TRUE(xml->get_Standalone());
    // False is written as standalone="no" and isn't the same as leaving it out.
    xml->put_Standalone(false);
    xml->put_DocType(X("<!DOCTYPE r>"));
    xml->AddStyleSheet(X(" <?xml-stylesheet href=\"a\"?> "));
    xml->AddStyleSheet(X("<?xml-stylesheet href=\"b\"?>"));
    // Returns how many were removed. Only the one whose href is b goes.
    EXPECT_EQ(xml->RemoveStyleSheet(X("href"), X("b")), 1);
    XString text;
    EXPECT_TRUE(xml->GetXml(text));
    // Style sheets come after the declaration and before the document type, each on its own line
    // even in compact form, and the blanks around the first are gone.
    EXPECT_STREQ(text.getUtf8(),
                 "<?xml version=\"1.0\" encoding=\"utf-8\" standalone=\"no\"?>\r\n<?xml-stylesheet href=\"a\"?>\r\n"
                 "<!DOCTYPE r><r><a/></r>");
    XmlHandle a(xml->FirstChild());
    // From an element below the root, only that element is written, without declaration, style
    // sheets or document type.
    EXPECT_TRUE(a->GetXml(text));
    EXPECT_STREQ(text.getUtf8(), "<a/>");
    // Style sheets belong to the document, so they can be removed through any of its handles; *
    // matches any name and any value.
    EXPECT_EQ(a->RemoveStyleSheet(X("*"), X("*")), 1);
}

}  // namespace
