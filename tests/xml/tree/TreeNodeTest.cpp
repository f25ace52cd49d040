/*
 * Exercises TreeNode, the node that XML documents are built of: its content, names and attributes,
 * the order of children, handles, lookups, cleaning, writing, size and threads. Most tests build a
 * tree, change it and compare the text written from it. The lookup test sets the quick searches
 * against slow plain walks over the same tree. Where nodes are made without a Document, the test
 * counts handles itself and has to release them.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <thread>
#include <vector>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/StringPair.h"
#include "support/Mutations.h"
#include "Xml.h"
#include "xml/tree/TreeLock.h"

using namespace std::string_literals;

namespace {

// The content with its references resolved, whereas getContentPtr shows it as it is stored.
std::string decoded(const TreeNode* node) {
    StringBuffer out;
    node->copyDecodeContent(out);
    return out.getString();
}

TEST(TreeNode, KeepsContentInItsStoredForm) {
    Document doc(TreeNode::createRoot2("r", "a<b & \"c\""));
    EXPECT_STREQ(doc->getContentPtr(), "a&lt;b &amp; \"c\"");
    EXPECT_EQ(decoded(doc.root()), "a<b & \"c\"");
    EXPECT_TRUE(doc->contentEquals("a<b & \"c\"", true));
    EXPECT_TRUE(doc->contentMatches("A<*&*", false));

    // Appended text is taken literally: "&#65;" stays five characters and does not become an A. As
    // CDATA the content is stored plain, and leaving CDATA escapes it again, so each & turns into
    // &amp;.
    EXPECT_TRUE(doc->appendTnContent("&#65;&gt;"));
    EXPECT_TRUE(doc->setCdata(true));
    EXPECT_STREQ(doc->getContentPtr(), "a<b & \"c\"&#65;&gt;");
    EXPECT_TRUE(doc->setCdata(false));
    EXPECT_STREQ(doc->getContentPtr(), "a&lt;b &amp; \"c\"&amp;#65;&amp;gt;");
    // The text may be the node's own.
    EXPECT_TRUE(doc->setTnContentUtf8(doc->getContentPtr() + doc->getContentSize() - 3));
    EXPECT_TRUE(doc->appendTnContent(doc->getContentPtr()));
    EXPECT_STREQ(doc->getContentPtr(), "gt;gt;");

    // A zero byte would be the end of the whole document.
    DataBuffer bytes;
    EXPECT_TRUE(bytes.append("x\0y", 3) && !doc->setTnContentUtf8Data(bytes));
    StringBuffer moved;
    EXPECT_TRUE(doc->transferTnContent_sc(moved));
    EXPECT_STREQ(moved.getString(), "gt;gt;");
    // Having no content differs from having empty content. Both equal "", but the pattern "*"
    // matches only once a content object exists.
    EXPECT_TRUE(!doc->hasContent() && doc->contentEquals("", true) && !doc->contentMatches("*", true));
    EXPECT_TRUE(doc->ensureContentObj() && doc->contentMatches("*", true));
}

TEST(TreeNode, CleansNames) {
    Document doc(TreeNode::createRoot("a b<c>"));
    EXPECT_STREQ(doc->getTag(), "abc");
    EXPECT_TRUE(doc->setTnTag("a tag that is longer than the one before"));
    EXPECT_STREQ(doc->getTag(), "atagthatislongerthantheonebefore");
    // A name may not begin with a digit, so an a is put in front. Lowercasing then leaves the two
    // bytes of the non-ASCII letter alone.
    EXPECT_TRUE(doc->setTnTag("1\xC3\x84") && doc->ensureLegalTag());
    doc->toLowercaseTag();
    EXPECT_STREQ(doc->getTag(), "a1\xC3\x84");
    // The name "1x" gets an A in front. Of the second name no character is legal, so the call
    // succeeds but no attribute is added.
    EXPECT_TRUE(doc->addAttribute2("1x", 2, "1", 1) && doc->addAttribute2("\"?>", 3, "2", 1));
    // The illegal characters drop out of the first name, which leaves yz, while a leading hyphen
    // is kept.
    EXPECT_TRUE(doc->updateAttribute2("y\"><z", 5, "3", 1) && doc->updateAttribute2("-y", 2, "4", 1));
    EXPECT_EQ(written(doc), "<a1\xC3\x84 A1x=\"1\" yz=\"3\" -y=\"4\"/>");
    EXPECT_TRUE(doc->setTnTag(nullptr));
    EXPECT_STREQ(doc->getTag(), "");
}

TEST(TreeNode, EditsAttributes) {
    // Without options, attributes of the same name are all kept. Reading by name gives the first,
    // while hasAttributeWithValue also looks at the later ones. Valid numbers here are 0 to 3.
    Document doc("<r a='1' b='2' a='3' x:c='&#9;&apos;'/>");
    StringBuffer name, value;
    EXPECT_TRUE(doc->getAttributeValue("a", value) && value.equals("1"));
    EXPECT_TRUE(doc->getAttributePair(3, name, value) && name.equals("x:c") && value.equals("\t'"));
    EXPECT_FALSE(doc->getAttributeValue(4, value) || doc->getAttributeValue(-1, value));
    EXPECT_TRUE(doc->hasAttributeWithValue("a", "3"));
    EXPECT_TRUE(doc->hasMatchingAttribute("*:C", false, "*'") && !doc->hasMatchingAttribute("*:C", true, "*"));
    EXPECT_FALSE(doc->hasMatchingAttribute("a", true, ""));

    // The new value points into the node's own attributes, which the update rewrites. Both
    // attributes named a go, and a single new one is put at the end.
    const char* own = doc->attributeValue("x:c");
    EXPECT_TRUE(doc->updateAttribute2("a", 1, own, 2));
    EXPECT_EQ(written(doc), "<r b=\"2\" x:c=\"&#x9;&apos;\" a=\"&#x9;&apos;\"/>");
    EXPECT_TRUE(doc->removeAttribute("b") && !doc->removeAttribute("b"));
    Document copy("<s d='1'/>");
    // Copying replaces what was there: d is gone and the two attributes of doc remain. Copying a
    // node to itself must not lose them.
    EXPECT_TRUE(copy->copyAttributes(*doc.root()) && copy->copyAttributes(*copy.root()));
    EXPECT_EQ(copy->getNumAttributes(), 2);

    // With these options names are lowercased and a repeated one drops the earlier and goes to the
    // end. Reading gives a=3, b=4, c=5, and adding B=6 moves b behind c.
    Document unique("<r a='1' B='2' A='3' b='4' c='5'/>", {true, true, true});
    EXPECT_TRUE(unique->addAttribute2("B", 1, "6", 1));
    EXPECT_EQ(written(unique), R"(<r a="3" c="5" b="6"/>)");
}

TEST(TreeNode, PutsChildrenWhereTheyBelong) {
    Document doc("<r><a/><b/><c/></r>");
    // The word before the comma names the sibling to insert after. With "*" the node goes first,
    // and with a name that no child has it goes last. Likewise an index below 0 means the front
    // and one beyond the count the end.
    TreeNode::createNode2(doc.root(), "*,z", nullptr);
    TreeNode::createNode2(doc.root(), "b,y", nullptr);
    TreeNode::createNode2(doc.root(), "none,x", "");
    TreeNode::createNode2i(doc.root(), -1, "w", nullptr);
    TreeNode::createNode2i(doc.root(), 100, "v", nullptr);
    EXPECT_EQ(written(doc), "<r><w/><z/><a/><b/><y/><c/><x/><v/></r>");

    Document sorted("<r><b>1</b><b>3</b><c/></r>");
    sorted->insertAscending("b", "2");
    sorted->insertAscending("a", nullptr);
    StringPair pair("id", "7");
    // The second call finds the b that the first one inserted with id="7" and returns it, so only
    // one is added.
    EXPECT_EQ(sorted->checkInsertAscending("b", pair), sorted->checkInsertAscending("b", pair));
    EXPECT_EQ(written(sorted), "<r><a/><b>1</b><b>2</b><b>3</b><b id=\"7\"/><c/></r>");
}

TEST(TreeNode, Sorts) {
    const char* text =
        "<r><b i='10'><k a='x'>10</k></b><A><k a='Y'>9</k></A><c i='9.10'/><d i='100'><k>100</k></d><e i='9.5'/></r>";
    // Sorts a fresh tree and reads the order in both directions, so that a previous-sibling link
    // left wrong by the relinking shows up too.
    auto order = [text](bool (*sort)(TreeNode&)) {
        Document doc(text);
        EXPECT_TRUE(sort(*doc.root()));
        std::string tags, backwards;
        for (TreeNode* child = doc->getFirstChild(); child; child = child->getNextSibling()) tags += child->getTag();
        for (TreeNode* child = doc->getLastChild(); child; child = child->getPrevSibling())
            backwards += child->getTag();
        std::reverse(backwards.begin(), backwards.end());
        EXPECT_EQ(tags, backwards);
        return tags;
    };
    EXPECT_EQ(order([](TreeNode& n) { return n.sortByTag(true, false); }), "Abcde");
    EXPECT_EQ(order([](TreeNode& n) { return n.sortByTag(false, true); }), "edcbA");
    // As text, "10" < "100" < "9.10" < "9.5", and A comes first because it has no i.
    EXPECT_EQ(order([](TreeNode& n) { return n.sortByAttribute("i", true, false); }), "Abdce");
    // Here true puts the greatest number first, while for sortByTag and sortByAttribute it means
    // ascending. A child without the attribute counts as least.
    EXPECT_EQ(order([](TreeNode& n) { return n.sortByAttributeInt("i", true); }), "dbecA");
    EXPECT_EQ(order([](TreeNode& n) { return n.sortByAttributeInt("i", false); }), "Acebd");
    // Children are ordered by the content of their k. c and e have none and come first, in
    // document order, followed by "10", "100" and "9" as text.
    EXPECT_EQ(order([](TreeNode& n) { return n.sortRecordsByContent("k", true, false); }), "cebdA");
    // By number and descending: 100, 10, 9, then the two without k. In this method false means
    // descending, unlike in sortByAttributeInt.
    EXPECT_EQ(order([](TreeNode& n) { return n.sortRecordsByContentInt("*:k", false); }), "dbAce");
    // Descending without regard to case, so Y comes before x, and the children without the
    // attribute follow in document order.
    EXPECT_EQ(order([](TreeNode& n) { return n.sortRecordsByAttribute("k", "a", false, true); }), "Abcde");
}

// ---- Handles ----

TEST(TreeNode, HandlesKeepTheirPartAlive) {
    // There is no Document around this tree, so from here on the handles taken below decide how
    // long it lives. 22 is the length of the text.
    TreeNode* root = TreeNode::customParse("<r><a><b/></a><c/></r>", 22, {});
    TreeNode* a = root->getChild(0);
    TreeNode* b = a->getFirstChild();
    root->incTreeRefCount();
    b->incTreeRefCount();
    b->incTreeRefCount();
    // Handles are counted for the whole tree: one on root and two on b.
    EXPECT_EQ(root->getTreeRefCount(), 3);

    // The child a stays, as the root of a tree of its own, because b below it has handles. They
    // leave the count of the old tree, 3 - 2 = 1, and become that of the new one.
    EXPECT_TRUE(root->removeAllChildren());
    EXPECT_EQ(root->getNumChildren(), 0);
    EXPECT_EQ(root->getTreeRefCount(), 1);
    EXPECT_EQ(b->getRoot(), a);
    EXPECT_EQ(b->getTreeRefCount(), 2);

    // The first document goes with the tree that leaves it.
    EXPECT_FALSE(a->moveHere(0, a) || b->moveHere(0, a));
    EXPECT_TRUE(b->moveHere(-1, root));
    EXPECT_EQ(written(a), "<a><b><r/></b></a>");
    EXPECT_TRUE(a->verifyRefCounts());
    // The counts of both trees add up when they are joined: 2 for b and 1 for root.
    EXPECT_EQ(a->getTreeRefCount(), 3);

    Document other("<x><y/></x>");
    // A node cannot change places with its own descendant.
    EXPECT_FALSE(a->swapTree(*b));
    // The nodes exchange what they hold and not their addresses, so the pointer a now leads to
    // <y/> in a tree of its own, while b and root have moved to other.
    EXPECT_TRUE(other->getFirstChild()->swapTree(*a));
    EXPECT_EQ(written(other), "<x><a><b><r/></b></a></x>");
    EXPECT_EQ(written(a), "<y/>");
    EXPECT_TRUE(other->verifyRefCounts() && a->verifyRefCounts());
    // This tree has no handles whose release could free it, so it is destroyed by hand.
    a->getInfo()->destroy();
    root->releaseHandle();
    b->releaseHandle();
    // Only the second handle on b is left, and the Document adds none of its own. When b is taken
    // out, that handle goes along, and the call returns the info of the tree it left.
    EXPECT_EQ(other->getTreeRefCount(), 1);
    EXPECT_EQ(b->removeFromTree(false), other->getInfo());
    b->releaseHandle();
}

// ---- What lookups remember ----

TreeNode* slowChild(const TreeNode* parent, const char* tag, int n) {
    for (TreeNode* child = parent->getFirstChild(); child; child = child->getNextSibling()) {
        if ((!tag || child->tagEquals(tag)) && n-- == 0) return child;
    }
    return nullptr;
}

// Goes level by level and returns the first match that comes after the given node. The match is
// tested before found is updated, so after itself is never returned. If it is not in the tree,
// nothing is found.
TreeNode* slowSearch(TreeNode* start, const TreeNode* after, const char* tag) {
    std::vector<TreeNode*> level{start};
    bool found = !after;
    while (!level.empty()) {
        std::vector<TreeNode*> below;
        for (TreeNode* node : level) {
            if (found && node->tagEquals(tag)) return node;
            found = found || node == after;
            for (TreeNode* child = node->getFirstChild(); child; child = child->getNextSibling())
                below.push_back(child);
        }
        level = below;
    }
    return nullptr;
}

// Makes random changes to two trees and compares lookups with the slow walks in between, so that a
// remembered position which a change has made stale shows up as a wrong answer. The fixed seed
// makes a failing run repeatable.
TEST(TreeNode, LookupsFollowEveryChange) {
    static const char* const tags[] = {"a", "b", "c"};
    std::mt19937 random(1);
    auto next = [&random](int n) { return static_cast<int>(random() % static_cast<unsigned int>(n)); };
    // Half of the tags come from three names and half from sixty, which gives tags with many
    // matches among the children and tags with few or none.
    auto someTag = [&next] { return next(2) ? std::string(tags[next(3)]) : "t" + std::to_string(next(60)); };
    Document doc("<r/>");
    Document other("<s/>");
    // The nodes that get children. They may be moved and swapped but are never dropped or renamed,
    // so these pointers stay valid throughout.
    std::vector<TreeNode*> parents{doc.root(), other.root()};
    for (int i = 0; i < 3; ++i) parents.push_back(TreeNode::createNode(doc.root(), "p"));
    TreeNode* last = nullptr;
    for (int step = 0; step < 60000; ++step) {
        TreeNode* parent = parents[static_cast<size_t>(next(static_cast<int>(parents.size())))];
        int count = parent->getNumChildren();
        // The number may equal the count, in which case child is null.
        TreeNode* child = parent->getChild(next(count + 1));
        bool isParent = std::find(parents.begin(), parents.end(), child) != parents.end();
        int action = next(40);
        if (action < 8 && count < 100) {
            TreeNode::createNode2i(parent, action < 4 ? count : next(count + 1), someTag().c_str(), nullptr);
        } else if (action == 8 && child && !isParent) {
            // last is where the search goes on. It must be forgotten before it, or a node above
            // it, is freed.
            if (last && (last == child || child->isPredecessor(last))) last = nullptr;
            child->removeAndDrop();
        } else if (action == 9 && child && !isParent) {
            child->setTnTag(someTag().c_str());
        } else if (action == 10 && next(20) == 0) {
            parent->sortByTag(next(2) == 0, false);
        } else if (action == 11 && child) {
            // A move into the node itself or below it is refused and changes nothing, so the
            // result is not looked at. The same goes for the swap.
            parents[static_cast<size_t>(next(static_cast<int>(parents.size())))]->moveHere(next(100), child);
        } else if (action == 12 && next(20) == 0) {
            parent->swapTree(*parents[static_cast<size_t>(next(static_cast<int>(parents.size())))]);
        } else if (action == 13) {
            const std::string tag = "t" + std::to_string(next(60));
            // removeChild takes out each child with this tag, and last may be one of them.
            if (last && last->getParent() == parent && last->tagEquals(tag.c_str())) last = nullptr;
            parent->removeChild(tag.c_str());
            ASSERT_EQ(slowChild(parent, tag.c_str(), 0), nullptr);
        } else if (action < 17) {
            const std::string tag = someTag();
            ASSERT_EQ(parent->getChild(tag.c_str()), slowChild(parent, tag.c_str(), 0));
            int number = 0;
            while (slowChild(parent, tag.c_str(), number)) ++number;
            ASSERT_EQ(parent->numChildrenHavingTag(tag.c_str()), number);
        } else if (action < 20) {
            const char* tag = tags[next(3)];
            // last may have moved to the other tree, from where a search in this one finds
            // nothing, so the search starts over.
            if (last && last->getRoot() != doc.root()) last = nullptr;
            TreeNode* expected = slowSearch(doc.root(), last, tag);
            last = doc->searchForTag(last, tag);
            ASSERT_EQ(last, expected);
        } else {
            // Reaches up to two past the last child, where both ways have to give null.
            int n = next(count + 2);
            const char* tag = next(2) ? tags[next(3)] : nullptr;
            TreeNode* expected = slowChild(parent, tag, n);
            ASSERT_EQ(tag ? parent->getNthChildWithTag(n, tag) : parent->getChild(n), expected);
            // Only without a tag is n the index among all the children.
            if (expected && !tag) {
                ASSERT_EQ(expected->getMyIndex(), n);
            }
        }
    }
}

TEST(TreeNode, SearchesLevelByLevel) {
    Document doc("<r><a><c><x i='1'/></c></a><b><x i='2'>t</x></b><n:x i='3'/></r>");
    std::string found;
    // n:x is on the first level below the root, the x with 2 on the second and the one with 1 on
    // the third, though that one comes first in the text.
    for (TreeNode* x = nullptr; (x = doc->searchForTag(x, "*:x"));) found += x->attributeValue("i");
    EXPECT_EQ(found, "321");
    EXPECT_EQ(doc->searchForTag(nullptr, "*"), nullptr);
    Document elsewhere("<r><x/></r>");
    // The search can go on only from a node of its own tree.
    EXPECT_EQ(doc->searchForTag(elsewhere.root(), "x"), nullptr);
    EXPECT_STREQ(doc->searchForAttribute(nullptr, nullptr, "I", false, "*")->getTag(), "n:x");
    EXPECT_STREQ(doc->searchForMatchingNode(nullptr, "x", "T*") ? "found" : "none", "none");
    // The pattern "*" needs content to match, so nodes without any are passed over until the x
    // that holds t.
    EXPECT_STREQ(doc->searchAllForMatchingNode(nullptr, "*")->getTag(), "x");
    EXPECT_NE(doc->searchExactAttrAndContent(nullptr, "x", "i", "2", "t"), nullptr);
}

// ---- Collecting and cleaning ----

TEST(TreeNode, CollectsContent) {
    Document doc("<r><p>1</p><q><p>2</p></q><p src='ext'>0</p>YWJj\nZGVm</r>");
    StringBuffer all, skipping, levels;
    LogNull log;
    // The spaces around the tag do not count, and the pieces follow document order with a space in
    // between.
    EXPECT_TRUE(doc->accumulateTagContent(" p ", all, "", log) && all.equals("1 2 0"));
    log.setUncommonOptions("AccumNoAddSpace");
    // The whole of q is skipped, and the option leaves out the space, so 1 and 0 run together.
    EXPECT_TRUE(doc->accumulateTagContent("p", skipping, "x|q", log) && skipping.equals("10"));
    // Goes by levels, so the 0 directly under r comes before the 2 inside q.
    EXPECT_TRUE(doc->accumulateTagContent_bf("*", levels, "") && levels.equals("YWJj\nZGVm 1 0 2"));
    levels.clear();
    // q has no content of its own, which leaves an empty piece between the two bars.
    EXPECT_TRUE(doc->getAllContent(levels, '|') && levels.equals("YWJj\nZGVm|1||0|2"));

    DataBuffer part, bytes;
    ExtPtrArray parts;
    part.appendStr("-part-");
    parts.appendPtr(&part);
    doc->pruneTag("q");
    doc->removeChildByIndex(0);
    // Only the text of r and the p with src='ext' are left by now. The text decodes to the 6 bytes
    // abcdef, and for the p the 6 bytes of the given part are taken instead of its content, making
    // 12.
    EXPECT_TRUE(doc->accumulateBase64Content(bytes, &parts));
    EXPECT_TRUE(bytes.getSize() == 12 && memcmp(bytes.getData2(), "abcdef-part-", 12) == 0);
}

TEST(TreeNode, Cleans) {
    Document doc("<R A='1'> a \t b<X a=' x  y '/><Y><X/><b A='x&#9;y'/></Y></R>", {false, false, false});
    EXPECT_EQ(doc->pruneTag("X"), 2);
    // The case of the name counts, and only A is left at this point.
    EXPECT_EQ(doc->pruneAttribute("a"), 0);
    // The options may be separated by commas, semicolons or spaces, and their case does not count.
    // Trimming inside attributes leaves a tab that was written as a reference.
    EXPECT_TRUE(doc->scrubXml("CONTENTTRIMINSIDE,contenttrimends;attrtriminside lowercaseattrs LowerCaseTags"));
    EXPECT_EQ(written(doc), "<r a=\"1\">a b<y><b a=\"x&#x9;y\"/></y></r>");
    EXPECT_EQ(doc->pruneAttribute("a"), 2);
    EXPECT_EQ(doc->pruneTag("r"), 1);
    EXPECT_EQ(written(doc), "<r>a b<y><b/></y></r>");
}

TEST(TreeNode, KnowsSignatures) {
    // A signature needs both SignedInfo and SignatureValue. Under d:Signature they may have the
    // prefix d or none, but not another one. Under AuthSignature other prefixes are taken as well.
    const struct {
        const char* text;
        bool isSignature;
    } cases[] = {
        {"<Signature><SignedInfo/><SignatureValue/></Signature>", true},
        {"<d:Signature><d:SignedInfo/><SignatureValue/></d:Signature>", true},
        {"<d:Signature><x:SignedInfo/><x:SignatureValue/></d:Signature>", false},
        {"<AuthSignature><x:SignedInfo/><x:SignatureValue/></AuthSignature>", true},
        {"<Signature><SignedInfo/></Signature>", false},
        {"<Signatures><SignedInfo/><SignatureValue/></Signatures>", false},
    };
    for (const auto& c : cases) {
        Document doc(std::string("<r>") + c.text + "</r>");
        EXPECT_EQ(doc->searchForSignature(nullptr) != nullptr, c.isSignature) << c.text;
    }
}

// ---- The document ----

TEST(TreeNode, WritesTheProlog) {
    Document doc(
        "<?xml standalone='yes' version='1.0'?><?xml-stylesheet href='a'?><?p?><!DOCTYPE r><r><a>x</a>y<b/></r>");
    EXPECT_TRUE(doc->checkSetDocEncoding("utf-8") && doc->addStyleSheet(" <?xml-stylesheet href=\"b\"?>\n"));
    StringBuffer lines, compact, unversionedText;
    EXPECT_TRUE(doc->createXML(false, lines));
    // The version goes first and the encoding before standalone, whatever order they were read or
    // set in. The added style sheet joins the existing one ahead of the DOCTYPE, and the other
    // instruction comes after it.
    EXPECT_STREQ(lines.getString(),
                 "<?xml version=\"1.0\" encoding=\"utf-8\" standalone=\"yes\"?>\r\n<?xml-stylesheet href='a'?>\r\n"
                 "<?xml-stylesheet href=\"b\"?>\r\n<!DOCTYPE r>\n\r\n<?p?>\n\r\n"
                 "<r>y\r\n    <a>x</a>\r\n    <b/>\r\n</r>\r\n");
    // The last argument leaves the declaration out.
    EXPECT_TRUE(doc->createXML(true, compact, true));
    EXPECT_STREQ(
        compact.getString(),
        "<?xml-stylesheet href='a'?>\r\n<?xml-stylesheet href=\"b\"?>\r\n<!DOCTYPE r>\n<?p?>\n<r>y<a>x</a><b/></r>");
    EXPECT_EQ(written(doc->getChild(0), false), "\r\n<a>x</a>\r\n");
    EXPECT_EQ(doc->removeStyleSheet("href", "b"), 1);
    EXPECT_EQ(doc->removeStyleSheet("*", "*"), 1);

    Document unversioned("<?xml a='1' encoding='x' standalone='no' a='2'?><r/>");
    // A version is put in because the declaration has none. The old encoding is replaced, and the
    // repeated attribute a is kept.
    EXPECT_TRUE(unversioned->setDocEncoding("y") && unversioned->createXML(true, unversionedText));
    EXPECT_STREQ(unversionedText.getString(),
                 "<?xml version=\"1.0\" a=\"1\" a=\"2\" encoding=\"y\" standalone=\"no\"?>\r\n<r/>");

    Document nested("<r/>");
    TreeNode* node = nested.root();
    for (int i = 0; i < 60; ++i) node = TreeNode::createNode(node, "a");
    std::string text = written(nested.root(), false);
    // Each level is indented by 4 spaces, which would make 240 for the innermost of 60 elements,
    // but the indentation stops growing at 200. At 120 levels the innermost element has none.
    EXPECT_NE(text.find("\r\n" + std::string(200, ' ') + "<a/>"), std::string::npos);
    for (int i = 0; i < 60; ++i) node = TreeNode::createNode(node, "a");
    EXPECT_NE(written(nested.root(), false).find("\r\n<a/>"), std::string::npos);
}

// ---- Size ----

TEST(TreeNode, NestsWithoutLimit) {
    // A million levels would overflow the stack if parsing, writing, searching, moving or freeing
    // called itself once for each level.
    constexpr int kDepth = 1000000;
    std::string text;
    for (int i = 0; i < kDepth; ++i) text += "<a>";
    // The end tags are missing and the tree is closed at the end of the text, so each level is
    // written as the 7 characters <a></a>, with a single x in the middle.
    Document doc(text + "x");
    StringBuffer out;
    EXPECT_TRUE(doc->createXML(true, out));
    EXPECT_EQ(out.getSize(), kDepth * 7 + 1 + strlen("<?xml?>\r\n"));
    EXPECT_NE(doc->searchAllForMatchingNode(nullptr, "x"), nullptr);
    Document other("<b/>");
    EXPECT_TRUE(other->moveHere(0, doc->getChild(0)));
    EXPECT_TRUE(other->verifyRefCounts() && other->scrubXml("lowercasetags,contenttrimends"));
}

TEST(TreeNode, StaysFastWhateverTheTextIs) {
    constexpr int kCount = 200000;
    auto repeated = [](const char* piece) {
        std::string text;
        for (int i = 0; i < kCount; ++i) text += piece;
        return text;
    };
    // In some of these the end mark is missing or far away. Looking for it anew from each start
    // would take time that grows with the square of the length.
    const std::string texts[] = {"<r>" + repeated("<?"), "<r>" + repeated("x<b/>"), "<r>" + repeated("<![CDATA["),
                                 "<r>" + repeated("<![CDATA[x]]>y"), "<r " + repeated("a='1' b=\"2\" ")};
    for (const std::string& text : texts) {
        EXPECT_NE(Document(text, {false, true, true}).root(), nullptr);
        EXPECT_NE(Document(text).root(), nullptr);
    }
    Document declared("<?xml " + repeated("a='1' ") + "?><r " + repeated("b='2' ") + "/>");
    StringBuffer value;
    EXPECT_TRUE(declared->setDocEncoding("utf-8"));
    // Reading by number must not walk from the first attribute each time, which would be some 20
    // billion steps here.
    for (int i = 0; i < kCount; ++i) EXPECT_TRUE(declared->getAttributeValue(i, value));
    Document longTag("<r><" + std::string(1000000, 'x') + "/><b/></r>");
    EXPECT_TRUE(longTag->setTnTag("s"));  // from now on its nodes are freed one by one
    // By number, in any order, while other parts of the document change.
    Document doc("<r>" + repeated("<x/>") + "</r>");
    for (int i = 0; i < kCount; ++i) {
        TreeNode::createNode(doc->getChild(i), "y");
        // One lookup runs up from the front while the other runs down from the back, with nodes
        // added in between, so a single remembered position that each change discards would not
        // do.
        TreeNode::createNode(doc->getNthChildWithTag(kCount - 1 - i, "*:x"), "z");
        EXPECT_EQ(doc->getChild(i)->getMyIndex(), i);
    }
    int count = 0;
    // The removed y lies one level below the x elements, so the search goes on from node
    // undisturbed.
    for (TreeNode* node = nullptr; (node = doc->searchForTag(node, "x")); ++count) node->removeChild("y");
    EXPECT_EQ(count, kCount);
    EXPECT_TRUE(doc->sortByTag(true, false));
    while (doc->getNumChildren() > kCount / 2) doc->removeChildByIndex(0);
    EXPECT_TRUE(doc->removeAllChildren());
}

TEST(TreeNode, SurvivesDamagedText) {
    const std::string good =
        "<?xml version='1.0'?><?xml-stylesheet href='x'?><!DOCTYPE r [<!ENTITY a 'b'>]><r a='1' b=\"&lt;&#65;\">"
        "text<!-- c --><![CDATA[<x>]]> more &amp; more<b><c/></b ></r>";
    Mutations damaged(40000, "<>/!?&;='\" -[]\0x#"s);
    while (damaged.next()) {
        // What is written reads the same again.
        Document doc(damaged.copyOf(good), {damaged.below(2) == 0, damaged.below(2) == 0, damaged.below(2) == 0});
        StringBuffer out;
        ASSERT_TRUE(doc->createXML(true, out));
        // The options above may change what is read, so the comparison starts from the text as it
        // stands after one reading with the default options.
        std::string again = written(Document(written(doc)));
        ASSERT_EQ(written(Document(again)), again);
    }
}

// ---- Threads ----

TEST(TreeNode, MovesWhileOthersRead) {
    TreeNode* roots[2] = {TreeNode::createRoot("a"), TreeNode::createRoot("b")};
    TreeNode* moving = TreeNode::createNode(roots[0], "m");
    // Keeps the three nodes alive for the threads, above all moving, which for part of the time is
    // in neither of the two trees.
    for (TreeNode* node : {roots[0], roots[1], moving}) node->incTreeRefCount();
    std::vector<std::thread> threads;
    for (int i = 0; i < 2; ++i) {
        threads.emplace_back([&, i] {
            for (int k = 0; k < 20000; ++k) {
                // A move changes the tree that is left and the one that is entered, so the lock
                // covers both. The two movers start at different roots and so pull the node back
                // and forth.
                TreeLock lock(roots[(i + k) % 2], moving);
                EXPECT_TRUE(roots[(i + k) % 2]->moveHere(0, moving));
                // Every third turn leaves the node as the root of its own tree, so the other
                // threads also meet it alone.
                if (k % 3 == 0) moving->removeFromTree(true);
            }
        });
        threads.emplace_back([&] {
            for (int k = 0; k < 20000; ++k) {
                // The tree to lock is the one that moving is in, and that can change while this
                // thread waits. The lock has to end up on the right one, or the counts would be
                // checked in the middle of a move.
                TreeLock lock(moving);
                moving->setTnContentUtf8("x");
                EXPECT_TRUE(moving->getRoot()->verifyRefCounts());
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    // Only after the threads have ended, as the release may free the trees.
    for (TreeNode* node : {roots[0], roots[1], moving}) node->releaseHandle();
}

}  // namespace
