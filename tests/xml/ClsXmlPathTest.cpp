/*
 * Follows paths from an element to others, to read, create, count or find them, and builds such
 * paths from a position in the tree. Steps are separated by | and are tags, indexes, moves to a
 * parent or sibling, or searches among descendants. Tables pair a path with its expected outcome,
 * and the same path goes through several members, which must agree. Failed steps are checked too:
 * the handle must stay where it was, and the log names the reason when verbose logging is on.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "core/log/LogNull.h"
#include "objects/ClsStringBuilder.h"
#include "xml/XmlObjects.h"

namespace {

// The third set has three Cert elements that differ only in their prefix, so that an exact tag and
// *:Cert give different results.
const char* const kCertificate =
    "<sequence><set><oid>2.5.4.6</oid><printable>DE</printable></set>"
    "<set><oid>2.5.4.3</oid><printable>Anna &amp; Co</printable></set>"
    "<set id='x'><a:Cert>1</a:Cert><Cert>2</Cert><b:Cert n='a,b'>3</b:Cert></set></sequence>";

// Each path leads to a content, or nowhere; with a reason in the verbose log.
TEST(ClsXmlPath, LeadsToAContent) {
    static const struct {
        const char* path;
        const char* content;
        // Empty when no reason is checked, as for paths that are found.
        const char* reason = "";
    } cases[] = {
        {"set|oid", "2.5.4.6"},
        {"set[1]|oid", "2.5.4.3"},
        {"set[1]|[1]", "Anna & Co"},
        {"1|1", "Anna & Co"},
        {"1 ||1|", "Anna & Co"},
        {" set [ 1 ] more|printable", "Anna & Co"},
        {"set[i]|*:Cert[J]", "2"},
        {"[2]|*:Cert[k]", "3"},
        {"set|oid|++", "DE"},
        {"set|printable|--", "2.5.4.6"},
        {"/C/oid,2.5.4.3|..|printable", "Anna & Co"},
        {"/C/oid,*.3|..|printable", "Anna & Co"},
        {"/T/a:Cert", "1"},
        {"/T/*:Cert|++|++", "3"},
        {"/A/*:Cert,n,a,*", "3"},
        {"set[1]|{Anna & Co}", "Anna & Co"},
        {"set[1]|anything{2.5.4.3}", "2.5.4.3"},
        {"..", "(none)", "no parent element."},
        {"set|--", "(none)", "no previous sibling."},
        {"set[2]|++", "(none)", "no next sibling."},
        {"Set", "(none)", "No child with this tag."},
        {"set[3]", "(none)"},
        {"set[1]|oid[1]", "(none)", "No child with this tag."},
        {"set[4294967296]", "(none)"},
        {"set[-1]", "(none)", "No child with this tag."},
        {"set[]", "(none)", "Invalid array index."},
        {"set[1x]", "(none)", "Invalid array index."},
        {"1x|1", "(none)", "No child with this tag."},
        {"set[*]", "(none)"},
        {"/T/none", "(none)", "No descendent with this tag."},
        {"/C/oid", "(none)", "No descendent with this tag and content."},
        {"/A/set,id,y", "(none)", "No descendent with this tag and attribute + value."},
        {"/C/oid,2.5.4.6|..|{2.5.4.6", "(none)", "No child with this content."},
    };
    XmlHandle xml = load(kCertificate);
    // The letters i, j and k in brackets, in either case, stand for these numbers:
    // "set[i]|*:Cert[J]" is the third set and in it the second Cert of any prefix, with content 2.
    xml->put_I(2);
    xml->put_J(1);
    xml->put_K(2);
    for (const auto& c : cases) {
        StringBuffer content;
        bool found = xml->getChildContentUtf8(c.path, content, false);
        EXPECT_STREQ(found ? content.getString() : "(none)", c.content) << c.path;

        XString result;
        std::string path = std::string(c.path) + (content.getSize() ? "|*" : "");
        xml->put_VerboseLogging(true);
        // The elements that are found here are leaves and have 0 children; -1 tells that the path
        // leads nowhere.
        EXPECT_EQ(xml->NumChildrenAt(X(c.path)), found ? 0 : -1) << c.path;
        // An empty reason is found in any text, so the cases without one pass here.
        EXPECT_NE(lastErrorText(*xml).find(c.reason), std::string::npos) << c.path << "\n" << lastErrorText(*xml);
        xml->put_VerboseLogging(false);
        // The last step * asks for the content, so this must give the same as getChildContentUtf8
        // above.
        EXPECT_EQ(xml->ZelvanePath(X((std::string(c.path) + "|*").c_str()), result), found) << c.path;
        EXPECT_STREQ(result.getUtf8(), content.getString()) << c.path;
        // Without verbose logging the reason must be absent. An empty reason is found at position
        // 0, hence the two expected values.
        EXPECT_EQ(lastErrorText(*xml).find(c.reason), *c.reason ? std::string::npos : 0) << c.path;
    }
    XString result;
    // The search by attribute needs tag, name and value. With one missing the step is invalid, and
    // the log quotes it.
    EXPECT_FALSE(xml->ZelvanePath(X("/A/item,id|*"), result));
    EXPECT_NE(lastErrorText(*xml).find("InvalidCmd: /A/item,id"), std::string::npos);
}

TEST(ClsXmlPath, SaysWhatToDoAtTheEnd) {
    XmlHandle xml = load(kCertificate);
    XString result;
    EXPECT_TRUE(xml->ZelvanePath(X("set[2]|(id)"), result));
    EXPECT_STREQ(result.getUtf8(), "x");
    // These lack the attribute, or end without saying what to do, or lead nowhere. Each must clear
    // the result, which still holds "x" from above, and leave the handle at the root.
    for (const char* path : {"set|(id)", "set|oid", "set|oid|x", "none|$"}) {
        EXPECT_FALSE(xml->ZelvanePath(X(path), result)) << path;
        EXPECT_TRUE(result.isEmpty()) << path;
        EXPECT_TRUE(xml->tagEquals("sequence")) << path;
    }
    // The step $ moves the handle itself to the element and gives no text, so the calls after this
    // one start from printable.
    EXPECT_TRUE(xml->ZelvanePath(X("set[1]|printable|$"), result));
    EXPECT_TRUE(result.isEmpty());
    EXPECT_EQ(written(xml), "<printable>Anna &amp; Co</printable>");
    EXPECT_TRUE(xml->ZelvanePath(X("*"), result));
    EXPECT_STREQ(result.getUtf8(), "Anna & Co");
}

// What a path doesn't find is created.
TEST(ClsXmlPath, CreatesElements) {
    // A missing b[3] is made as a single b, without filling up the indexes before it. A bare
    // number names no tag, so "a|3|c" stops after a has been made.
    static const struct {
        const char* path;
        const char* result;
    } cases[] = {
        {"a|b[3]|c", "<r><a><b><c>x</c></b></a></r>"},
        {"a|b|c", "<r><a><b><c>x</c></b></a></r>"},
        {"a[*]|b", "<r><a><b>x</b></a></r>"},
        {"", "<r>x</r>"},
        {"a|..|b", "<r><a/><b>x</b></r>"},
        {"a|3|c", "<r><a/></r>"},
        {"..|a", "<r/>"},
        {"\"<a>\" b|c", "<r><ab><c>x</c></ab></r>"},
    };
    for (const auto& c : cases) {
        XmlHandle xml = load("<r/>");
        // Without permission to create, only the empty path succeeds, since it means the element
        // itself.
        EXPECT_EQ(xml->UpdateAt(X(c.path), false, X("x")), !*c.path) << c.path;
        EXPECT_EQ(written(xml), *c.path ? "<r/>" : c.result) << c.path;
        // The x is in the expected text exactly when the path could be followed to its end, so it
        // also tells the expected return value.
        EXPECT_EQ(xml->updateChildContent(c.path, "x"), strchr(c.result, 'x') != nullptr) << c.path;
        // What was created before a step failed stays: "a|3|c" returns false but leaves <a/>.
        EXPECT_EQ(written(xml), c.result) << c.path;
    }

    XmlHandle xml = load("<r/>");
    for (int i = 0; i < 2; ++i) {
        xml->put_I(i);
        // With i = 1 the first path finds no second e and appends one; the other two calls then
        // find it by the same index.
        EXPECT_TRUE(xml->updateChildContentInt("e[i]|n", i) && xml->updateChildContentBool("e[i]|b", i));
        EXPECT_TRUE(xml->UpdateAttrAt(X("e[i]"), false, X("id"), X("\"")));
    }
    EXPECT_EQ(written(xml), "<r><e id=\"&quot;\"><n>0</n><b>0</b></e><e id=\"&quot;\"><n>1</n><b>1</b></e></r>");
    EXPECT_FALSE(xml->UpdateAttrAt(X("f"), false, X("id"), X("1")));
    EXPECT_NE(lastErrorText(*xml).find("Failed."), std::string::npos);
}

// Members that name children take the path's last step for a tag.
TEST(ClsXmlPath, NamesChildren) {
    // One element really has the tag "..". It shows below that FindChild takes the last step for a
    // tag and doesn't go to the parent.
    XmlHandle xml = load("<r><a><x>1</x><y/><x n='v'>2</x><p:x>3</p:x></a><.. /><a><x>4</x></a></r>");
    EXPECT_EQ(written(xml->GetNthChildWithTag(X(" a|x "), 1)), "<x n=\"v\">2</x>");
    // *:x matches with any prefix and with none, so index 2 counts both plain x before it.
    EXPECT_EQ(written(xml->GetNthChildWithTag(X("a|*:x"), 2)), "<p:x>3</p:x>");
    EXPECT_EQ(written(xml->GetNthChildWithTag(X("a[1]|x"), 0)), "<x>4</x>");
    // An index in brackets works in the steps before the last one. In the last step it isn't read
    // as an index here, since the number is an argument of its own.
    EXPECT_EQ(xml->GetNthChildWithTag(X("a[1]"), 0), nullptr);
    EXPECT_EQ(written(xml->GetNthChildWithTag(X(""), 5)), written(xml));
    EXPECT_EQ(written(xml->FindChild(X(".."))), "<../>");
    EXPECT_EQ(xml->NumChildrenHavingTag(X("a")), 2);
    EXPECT_EQ(xml->NumChildrenHavingTag(X("a|*:x")), 3);
    EXPECT_EQ(xml->NumChildrenHavingTag(X("a|x[1]")), 1);
    // Other than in GetNthChildWithTag, the last step may have an index here, and the count is
    // then 1 or 0.
    EXPECT_EQ(xml->NumChildrenHavingTag(X("a|x[7]")), 0);
    EXPECT_EQ(xml->NumChildrenHavingTag(X("a|x|")), 1);
    EXPECT_TRUE(xml->HasChildWithTag(X("a|y")) && xml->HasChildWithTag(X("a[1]|x[0]")));
    EXPECT_FALSE(xml->HasChildWithTag(X("b")) || xml->HasChildWithTag(X("a[1]|y")) || xml->HasChildWithTag(X("")));
    // Without an index every x is tried, and the second has the content 2. With x[0] only the
    // first is compared.
    EXPECT_TRUE(xml->HasChildWithTagAndContent(X("a|x"), X("2")));
    EXPECT_FALSE(xml->HasChildWithTagAndContent(X("a|x[0]"), X("2")));
    EXPECT_EQ(written(xml->GetChildWithAttr(X("a|x"), X("n"), X("*"))), "<x n=\"v\">2</x>");
    EXPECT_EQ(written(xml->GetChildWithAttr(X("a|x[1]"), X("n"), X("v"))), "<x n=\"v\">2</x>");
    // With an index the value is compared literally, so * is no wildcard as it is without one.
    EXPECT_EQ(xml->GetChildWithAttr(X("a|x[1]"), X("n"), X("*")), nullptr);
    // The position is counted among all children: a, "..", a gives 2 for the second a.
    EXPECT_EQ(xml->TagIndex(X("a[1]")), 2);
    EXPECT_EQ(xml->TagIndex(X("b")), -1);
    EXPECT_EQ(written(xml->FindNextRecord(X("x"), X("4"))), "(none)");
    XmlHandle first(xml->FirstChild());
    // The search goes forward through the siblings after the handle's element and returns the
    // record, not the field that matched. The root has no siblings, hence "(none)" above.
    EXPECT_EQ(written(first->FindNextRecord(X("x"), X("4"))), "<a><x>4</x></a>");
    EXPECT_EQ(written(xml->FindNextRecord(X("a|x"), X("4"))), "<a><x>4</x></a>");
}

TEST(ClsXmlPath, LeadsBackFromTheRoot) {
    XmlHandle xml = load("<r><a/><b><c/><c/><d><c/></d></b><b/></r>");
    // Document order, each parent before its children. An index is written only where siblings
    // share the tag, so a and d have none.
    static const char* const paths[] = {"a", "b[0]", "b[0]|c[0]", "b[0]|c[1]", "b[0]|d", "b[0]|d|c", "b[1]"};
    // A second handle does the walking, so that xml stays at the root, from which the paths are
    // resolved.
    XmlHandle walker(xml->GetSelf());
    ClsStringBuilder state;
    XString path;
    for (const char* expected : paths) {
        ASSERT_TRUE(walker->NextInTraversal2(state));
        walker->get_TagPath(path);
        EXPECT_STREQ(path.getUtf8(), expected);
        XmlHandle found(xml->FindChild(path));
        EXPECT_EQ(found->getChildTagPtr(0), walker->getChildTagPtr(0));
    }
    // At the end of the walk the state is emptied and the handle is back at the root, so the same
    // pair could start again.
    EXPECT_FALSE(walker->NextInTraversal2(state));
    EXPECT_TRUE(state.m_str.isEmpty());
    walker->get_TagPath(path);
    EXPECT_TRUE(path.isEmpty());

    // A state from elsewhere leads nowhere.
    state.SetString(X("5|5|5"));
    // The steps up that the state asks for can't be made from the root. The call must fail without
    // moving the handle.
    EXPECT_FALSE(walker->NextInTraversal2(state));
    EXPECT_TRUE(lastErrorText(*walker).find("cannot move up from root.") != std::string::npos);
    EXPECT_TRUE(walker->tagEquals("r"));
}

}  // namespace
