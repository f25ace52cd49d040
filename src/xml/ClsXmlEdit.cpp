/*
 * Adds, removes, extracts, moves and sorts nodes below the element that a handle points at,
 * m_tree. Methods open a call object on the stack first and go on only if it tests true; PairCall
 * does this for two handles at once. New elements come from appendAtTagPath, which reads a tag
 * path, or from insertChild, which takes a position. The creating methods with a capital letter
 * then send the node through withLegalTags, while those with a small letter skip that and log to a
 * LogNull. Where a handle is returned, createFromTn makes it from the node.
 */
#include <algorithm>
#include <climits>

#include "core/log/LogNull.h"
#include "core/strings/chars/CStrings.h"
#include "xml/ClsXmlCall.h"

// New children, and elements that go or move.

// ---- New children ----

ClsXml* ClsXml::newChild(const char* tagPath, const char* content) {
    // The call has to be tested before appendAtTagPath runs, because that method starts from
    // m_tree.
    Call call(*this);
    LogNull log;
    return call ? createFromTn(appendAtTagPath(tagPath, content, log)) : nullptr;
}

ClsXml* ClsXml::NewChild(const XString& tagPath, const XString& content) {
    Call call(*this, "NewChild");
    return call ? createFromTn(withLegalTags(appendAtTagPath(tagPath.getUtf8(), content.getUtf8(), m_log), m_tree))
                : nullptr;
}

bool ClsXml::appendNewChild2(const char* tagPath, const char* content) {
    Call call(*this);
    LogNull log;
    return call && appendAtTagPath(tagPath, content, log);
}

bool ClsXml::NewChild2(const XString& tagPath, const XString& content) {
    Call call(*this, "NewChild2");
    return call && withLegalTags(appendAtTagPath(tagPath.getUtf8(), content.getUtf8(), m_log), m_tree);
}

bool ClsXml::NewChildInt2(const XString& tagPath, int value) {
    Call call(*this, "NewChildInt2");
    // Content is text, so the number is turned into decimal digits first: 42 is stored as "42".
    return call && withLegalTags(appendAtTagPath(tagPath.getUtf8(), decimal(value).getString(), m_log), m_tree);
}

// Beyond the children the tag is a tag path.
TreeNode* ClsXml::insertChild(int index, const char* tag, const char* content, LogBase& log) {
    // With three children, index 3 still goes to createNode2i and takes a plain tag, while index 4
    // goes to appendAtTagPath, where "a|b" is read as a path.
    if (index > m_tree->getNumChildren()) return appendAtTagPath(tag, content, log);
    StringBuffer name(tag);
    name.trim2();
    // The ends are trimmed before this, so only blanks inside the tag turn into "_": " my tag "
    // becomes "my_tag".
    name.replaceCharAnsi(' ', '_');
    return TreeNode::createNode2i(m_tree, index, name.getString(), content);
}

ClsXml* ClsXml::createChildAtUtf8(int index, const char* tag, const char* content) {
    Call call(*this);
    LogNull log;
    return call ? createFromTn(insertChild(index, tag, content, log)) : nullptr;
}

ClsXml* ClsXml::NewChildBefore(int index, const XString& tag, const XString& content) {
    Call call(*this, "NewChildBefore");
    return call ? createFromTn(withLegalTags(insertChild(index, tag.getUtf8(), content.getUtf8(), m_log), m_tree))
                : nullptr;
}

ClsXml* ClsXml::NewChildAfter(int index, const XString& tag, const XString& content) {
    Call call(*this, "NewChildAfter");
    if (!call) return nullptr;
    // With three children, index 0 gives position 1, and index 2, the last child, gives INT_MAX,
    // which sends insertChild to its appending branch. A negative index counts as 0, so the new
    // child follows the first one. Testing for the last child before adding 1 also keeps a huge
    // index from overflowing.
    bool isInside = index < call->getNumChildren() - 1;
    int position = isInside ? std::max(index, 0) + 1 : INT_MAX;
    return createFromTn(withLegalTags(insertChild(position, tag.getUtf8(), content.getUtf8(), m_log), m_tree));
}

void ClsXml::AddToChildContent(const XString& tag, int value) {
    Call call(*this, "AddToChildContent");
    if (!call) return;
    TreeNode* child = getAtTagPath(tag.getUtf8(), m_log);
    // The last argument makes appendAtTagPath return a child that is already there. That matters
    // for "my rec|n": the lookup above fails on the blank each time, but the second call finds n
    // under "my_rec" and adds to it instead of creating another.
    if (!child) child = withLegalTags(appendAtTagPath(tag.getUtf8(), "", m_log, true), m_tree);
    if (child) child->setTnContentUtf8(sumOf(child->getContentPtr(), value, m_log).getString());
}

// ---- Removing ----

bool ClsXml::removeChild(const char* tag) {
    // The tag goes to the node as it stands; unlike RemoveChild, this reads no path.
    Call call(*this);
    return call && call->removeChild(tag);
}

void ClsXml::RemoveChild(const XString& tagPath) {
    RemovingCall call(*this, "RemoveChild");
    PathEnd end;
    if (!call) return;
    // "a|b[2]" and "a|b|" end at an element, which is itself removed. "a|b" ends at a tag, so
    // end.node is a, and a is asked to remove its child b.
    if (!dereferenceTagPath(tagPath.getUtf8(), end, m_log)) {
        logNoElement(tagPath);
    } else if (end.isElement) {
        end.node->removeAndDrop();
    } else {
        end.node->removeChild(end.tag.getString());
    }
}

void ClsXml::RemoveChildByIndex(int index) {
    Call call(*this, "RemoveChildByIndex");
    if (call) call->removeChildByIndex(index);
}

void ClsXml::RemoveChildWithContent(const XString& content) {
    Call call(*this, "RemoveChildWithContent");
    if (call) call->removeChildWithContent(content.getUtf8());
}

bool ClsXml::removeAllChildren() {
    Call call(*this);
    return call && call->removeAllChildren();
}

void ClsXml::RemoveAllChildren() {
    Call call(*this, "RemoveAllChildren");
    if (call) call->removeAllChildren();
}

void ClsXml::RemoveFromTree() {
    RemovingCall call(*this, "RemoveFromTree");
    if (call) call->removeFromTree(false);
}

// The new handle comes first: it keeps the element alive.
ClsXml* ClsXml::extract(TreeNode* node) const {
    ClsXml* xml = createFromTn(node);
    if (!xml) return nullptr;
    // A root has no parent to be taken from, so its handle is returned as it is. A path such as
    // "..|" can lead here from a child of the root.
    bool isRoot = !node->getParent();
    if (isRoot || node->removeFromTree(false)) return xml;
    // The element is still in its tree, so the handle made above is given up and the caller gets
    // null.
    xml->deleteSelf();
    return nullptr;
}

ClsXml* ClsXml::ExtractChildByIndex(int index) {
    RemovingCall call(*this, "ExtractChildByIndex");
    return call ? extract(orNotFound(call->getChild(index), m_log)) : nullptr;
}

ClsXml* ClsXml::ExtractChildByName(const XString& tagPath, const XString& name, const XString& pattern) {
    RemovingCall call(*this, "ExtractChildByName");
    PathEnd end;
    if (!call || !dereferenceTagPath(tagPath.getUtf8(), end, m_log)) return nullptr;
    const StringBuffer attribute = trimmed(name);
    // A blank name means that attributes do not matter; the pattern is then not looked at.
    bool anyAttribute = attribute.getSize() == 0;
    if (end.isElement) {
        // The path has already picked one element, so only the presence of the attribute decides.
        bool fits = anyAttribute || end.node->hasAttribute(attribute.getString());
        return orNotFound(fits, m_log) ? extract(end.node) : nullptr;
    }
    const char* tag = end.tag.getString();
    if (anyAttribute) return extract(orNotFound(end.node->getChild(tag), m_log));
    // With an attribute given, the lookup is the same search that a "/A/" step in a path uses, not
    // a plain getChild.
    return extract(
        orNotFound(end.node->searchForAttribute(nullptr, tag, attribute.getString(), true, pattern.getUtf8()), m_log));
}

// ---- Moving ----

static bool moveInto(TreeNode& parent, int index, TreeNode* node) {
    // A negative index means the end: with three children, -1 becomes 3.
    return parent.moveHere(index < 0 ? parent.getNumChildren() : index, node);
}

bool ClsXml::addChildTree(int index, ClsXml& tree) {
    PairCall call(*this, &tree);
    return call && moveInto(*call.node(), index, call.other());
}

bool ClsXml::AddChildTree(ClsXml& tree) {
    PairCall call(*this, &tree, "AddChildTree");
    return call && moveInto(*call.node(), -1, call.other());
}

bool ClsXml::InsertChildTreeBefore(int index, ClsXml& tree) {
    PairCall call(*this, &tree, "InsertChildTreeBefore");
    return call && moveInto(*call.node(), index, call.other());
}

bool ClsXml::InsertChildTreeAfter(int index, ClsXml& tree) {
    PairCall call(*this, &tree, "InsertChildTreeAfter");
    // The place after 2 is 3. INT_MAX stays as it is, because adding 1 would overflow. An index of
    // -1 becomes 0, the first place, while -2 becomes -1, which moveInto takes as the end.
    return call && moveInto(*call.node(), index < INT_MAX ? index + 1 : index, call.other());
}

bool ClsXml::SwapNode(ClsXml& other) {
    PairCall call(*this, &other, "SwapNode");
    return call && call->swapNode(*call.other());
}

bool ClsXml::SwapTree(ClsXml& other) {
    PairCall call(*this, &other, "SwapTree");
    return call && call->swapTree(*call.other());
}

void ClsXml::Copy(const ClsXml& other) {
    PairCall call(*this, &other, "Copy");
    // Two handles can point at the same element; then source and target are one node and there is
    // nothing to copy.
    if (!call || call.other() == call.node()) return;
    call->setTnTag(call.other()->getTag());
    call->cloneContent(*call.other());
    call->copyAttributes(*call.other());
}

// ---- Sorting ----

void ClsXml::SortByTag(bool ascending) {
    Call call(*this, "SortByTag");
    // The handle's case setting is passed on to the sorts that compare text; the sorts by integer
    // take no such argument.
    if (call) call->sortByTag(ascending, m_sortCaseInsensitive);
}

void ClsXml::SortByContent(bool ascending) {
    Call call(*this, "SortByContent");
    if (call) call->sortByContent(ascending, m_sortCaseInsensitive);
}

void ClsXml::SortByAttribute(const XString& name, bool ascending) {
    Call call(*this, "SortByAttribute");
    if (call) call->sortByAttribute(name.getUtf8(), ascending, m_sortCaseInsensitive);
}

void ClsXml::SortByAttributeInt(const XString& name, bool ascending) {
    Call call(*this, "SortByAttributeInt");
    if (call) call->sortByAttributeInt(name.getUtf8(), ascending);
}

void ClsXml::SortRecordsByContent(const XString& recordTag, bool ascending) {
    Call call(*this, "SortRecordsByContent");
    if (call) call->sortRecordsByContent(recordTag.getUtf8(), ascending, m_sortCaseInsensitive);
}

void ClsXml::SortRecordsByContentInt(const XString& recordTag, bool ascending) {
    Call call(*this, "SortRecordsByContentInt");
    if (call) call->sortRecordsByContentInt(recordTag.getUtf8(), ascending);
}

void ClsXml::SortRecordsByAttribute(const XString& recordTag, const XString& name, bool ascending) {
    Call call(*this, "SortRecordsByAttribute");
    if (call) call->sortRecordsByAttribute(recordTag.getUtf8(), name.getUtf8(), ascending, m_sortCaseInsensitive);
}
