/*
 * Looks up children by tag path, tag, content, attribute or number, and returns a new handle,
 * moves this one, or reads a value from what was found. Lookups by path go through getAtTagPath
 * when the path names one element, or through dereferenceTagPath when its last step is a tag to be
 * counted or searched for under the parent. The methods ending in 2 move the handle itself with
 * moveTo instead of making a new one. Where orNotFound is used, it stands between the lookup and
 * the result and gets the log.
 */
#include "core/log/LogNull.h"
#include "xml/ClsXmlCall.h"

// Children by their tag, content or attributes.

// ---- The element that a path leads to ----

ClsXml* ClsXml::findChild(const char* tagPath) const {
    Call call(*this);
    LogNull log;
    // The log is a LogNull, so a missing child leaves no trace beyond the result; FindChild passes
    // the result through orNotFound with m_log instead.
    return call ? createFromTn(getAtTagPath(tagPath, log)) : nullptr;
}

ClsXml* ClsXml::FindChild(const XString& tagPath) {
    Call call(*this, "FindChild");
    return call ? createFromTn(orNotFound(getAtTagPath(tagPath.getUtf8(), m_log), m_log)) : nullptr;
}

bool ClsXml::findChild2(const char* tagPath) {
    Call call(*this);
    LogNull log;
    // No new handle is made: this one points at the child afterwards, and later calls on it start
    // from there.
    return call && moveTo(getAtTagPath(tagPath, log));
}

bool ClsXml::FindChild2(const XString& tagPath) {
    Call call(*this, "FindChild2");
    return call && moveTo(orNotFound(getAtTagPath(tagPath.getUtf8(), m_log), m_log));
}

ClsXml* ClsXml::FindOrAddNewChild(const XString& tagPath) {
    Call call(*this, "FindOrAddNewChild");
    if (!call) return nullptr;
    TreeNode* found = getAtTagPath(tagPath.getUtf8(), m_log);
    // Only a node from appendAtTagPath goes through withLegalTags; a found one is returned
    // unchanged. For "a|b" where a has no b, the existing a is reused and an empty b is added to
    // it.
    return createFromTn(found ? found : withLegalTags(appendAtTagPath(tagPath.getUtf8(), "", m_log, true), m_tree));
}

int ClsXml::TagIndex(const XString& tagPath) {
    Call call(*this, "TagIndex");
    const TreeNode* found = call ? getAtTagPath(tagPath.getUtf8(), m_log) : nullptr;
    // -1 stands for a path that leads nowhere as well as for a call that could not start, since 0
    // is a real index.
    return found ? found->getMyIndex() : -1;
}

bool ClsXml::ChildContentMatches(const XString& tagPath, const XString& pattern, bool caseSensitive) {
    Call call(*this, "ChildContentMatches");
    const TreeNode* found = call ? getAtTagPath(tagPath.getUtf8(), m_log) : nullptr;
    return found && found->contentMatches(pattern.getUtf8(), caseSensitive);
}

// ---- The children that a path's last step names ----

TreeNode* ClsXml::nthChildWithTag(const char* tagPath, int index, LogBase& log) const {
    // A blank path means the element itself, whatever the index.
    if (StringBuffer(tagPath).allWhitespace()) return m_tree;
    PathEnd end;
    // The index needs a tag to count: "a|b" with index 2 gives the third b in a. A path such as
    // "a|b[1]" has already chosen its element, so it gives null here.
    return dereferenceTagPath(tagPath, end, log) && !end.isElement
               ? end.node->getNthChildWithTag(index, end.tag.getString())
               : nullptr;
}

ClsXml* ClsXml::getNthChildWithTagUtf8(const char* tagPath, int index) const {
    Call call(*this);
    LogNull log;
    return call ? createFromTn(nthChildWithTag(tagPath, index, log)) : nullptr;
}

ClsXml* ClsXml::GetNthChildWithTag(const XString& tagPath, int index) {
    Call call(*this, "GetNthChildWithTag");
    return call ? createFromTn(orNotFound(nthChildWithTag(tagPath.getUtf8(), index, m_log), m_log)) : nullptr;
}

bool ClsXml::GetNthChildWithTag2(const XString& tag, int index) {
    Call call(*this, "GetNthChildWithTag2");
    // The tag is passed straight to the node, so this takes no path, unlike GetNthChildWithTag.
    return call && moveTo(orNotFound(call->getNthChildWithTag(index, tag.getUtf8()), m_log));
}

int ClsXml::numChildrenHavingTag(const char* tagPath, LogBase& log) const {
    Call call(*this);
    PathEnd end;
    if (!call || !dereferenceTagPath(tagPath, end, log)) return 0;
    // "a|b" counts the children b of a. "a|b[1]" names a single element, which dereferenceTagPath
    // has already found, so the count is 1. A path that leads nowhere gives 0.
    return end.isElement ? 1 : end.node->numChildrenHavingTag(end.tag.getString());
}

int ClsXml::numChildrenHavingTagUtf8(const char* tagPath) const {
    LogNull log;
    return numChildrenHavingTag(tagPath, log);
}

int ClsXml::NumChildrenHavingTag(const XString& tagPath) {
    // The Call on the tree is opened inside numChildrenHavingTag, so this method needs only a
    // Frame.
    Frame frame(*this, "NumChildrenHavingTag");
    return frame ? numChildrenHavingTag(tagPath.getUtf8(), m_log) : 0;
}

bool ClsXml::hasChildWithTag(const char* tag) const {
    Call call(*this);
    return call && call->hasChildWithTag(tag);
}

bool ClsXml::HasChildWithTag(const XString& tagPath) {
    Call call(*this, "HasChildWithTag");
    PathEnd end;
    // If the path ends at an element, dereferenceTagPath has succeeded only because that element
    // exists, so nothing is left to check.
    return call && dereferenceTagPath(tagPath.getUtf8(), end, m_log) &&
           (end.isElement || end.node->hasChildWithTag(end.tag.getString()));
}

bool ClsXml::HasChildWithTagAndContent(const XString& tagPath, const XString& content) {
    Call call(*this, "HasChildWithTagAndContent");
    PathEnd end;
    if (!call || !dereferenceTagPath(tagPath.getUtf8(), end, m_log)) return false;
    const char* text = content.getUtf8();
    // For "a|b[0]" the content of that b is compared; for "a|b" the children b of a are searched
    // for one with the text.
    return end.isElement ? end.node->contentEquals(text, true)
                         : end.node->hasChildWithTagAndContent(end.tag.getString(), text);
}

TreeNode* ClsXml::childWithAttr(const char* tagPath, const char* name, const char* pattern, LogBase& log) const {
    PathEnd end;
    if (!dereferenceTagPath(tagPath, end, log)) return nullptr;
    if (!end.isElement) return end.node->getChildWithAttr(end.tag.getString(), name, pattern);
    // The path names the element itself, so it is the one tested for the attribute; its children
    // are not searched.
    return end.node->hasAttributeWithValue(name, pattern) ? end.node : nullptr;
}

ClsXml* ClsXml::getChildWithAttr(const char* tagPath, const char* name, const char* pattern) const {
    Call call(*this);
    LogNull log;
    return call ? createFromTn(childWithAttr(tagPath, name, pattern, log)) : nullptr;
}

ClsXml* ClsXml::GetChildWithAttr(const XString& tagPath, const XString& name, const XString& pattern) {
    Call call(*this, "GetChildWithAttr");
    return call ? createFromTn(
                      orNotFound(childWithAttr(tagPath.getUtf8(), name.getUtf8(), pattern.getUtf8(), m_log), m_log))
                : nullptr;
}

ClsXml* ClsXml::FindNextRecord(const XString& tagPath, const XString& pattern) {
    Call call(*this, "FindNextRecord");
    PathEnd end;
    // The last step has to be a tag: "x|rec" asks x for its next matching rec, while "x|rec[0]"
    // ends at an element and gives null.
    if (!call || !dereferenceTagPath(tagPath.getUtf8(), end, m_log) || end.isElement) return nullptr;
    return createFromTn(orNotFound(end.node->nextMatchingRecord(end.tag.getString(), pattern.getUtf8()), m_log));
}

// ---- Children by content, without a path ----

ClsXml* ClsXml::getChildWithContent(const char* content) const {
    Call call(*this);
    // Number 0 asks for the first child with this content.
    return call ? createFromTn(call->getNthChildWithContent(0, content)) : nullptr;
}

ClsXml* ClsXml::GetChildWithContent(const XString& content) {
    Call call(*this, "GetChildWithContent");
    return call ? createFromTn(orNotFound(call->getNthChildWithContent(0, content.getUtf8()), m_log)) : nullptr;
}

ClsXml* ClsXml::GetChildExact(const XString& tag, const XString& content) {
    Call call(*this, "GetChildExact");
    return call ? createFromTn(orNotFound(call->getNthChildExact(0, tag.getUtf8(), content.getUtf8()), m_log))
                : nullptr;
}

bool ClsXml::HasChildWithContent(const XString& content) {
    Call call(*this, "HasChildWithContent");
    return call && call->hasChildWithContent(content.getUtf8());
}

// ---- What stands in a child, by its number or its tag ----

int ClsXml::get_NumChildren() const {
    Call call(*this);
    return call ? call->getNumChildren() : 0;
}

const char* ClsXml::getChildTagPtr(int index) const {
    Call call(*this);
    const TreeNode* child = call ? call->getChild(index) : nullptr;
    // An index without a child gives an empty string, never null, so callers can use the result as
    // text right away.
    return child ? child->getTag() : "";
}

const char* ClsXml::getChildContentPtr_careful(int index) const {
    Call call(*this);
    const TreeNode* child = call ? call->getChild(index) : nullptr;
    // This is the raw content; getChildContentByIndex gives the decoded one. The pointer is used
    // after the Call has ended, so it must not be kept across a change to the child.
    return child ? child->getContentPtr() : "";
}

bool ClsXml::getChildContentByIndex(int index, StringBuffer& out) const {
    Call call(*this);
    const TreeNode* child = call ? call->getChild(index) : nullptr;
    // The text is added to out, which is not cleared here. Without a child out stays as it was.
    return child && child->copyDecodeContent(out);
}

bool ClsXml::GetChildTag(int index, XString& out) {
    Call call(*this, "GetChildTag");
    // out is set before call is tested, so no old text stays in it when the call cannot start.
    return out.setFromUtf8(getChildTagPtr(index)) && call;
}

bool ClsXml::GetChildContentByIndex(int index, XString& out) {
    Frame frame(*this, "GetChildContentByIndex");
    StringBuffer text;
    bool found = frame && orNotFound(getChildContentByIndex(index, text), m_log);
    // out takes the buffer before found is tested, so it becomes empty when there is no such
    // child. With the operands swapped it would keep its old text.
    return out.takeFromUtf8Sb(text) && found;
}

bool ClsXml::childContentEquals(const char* tag, const char* text) const {
    Call call(*this);
    StringBuffer name(tag);
    // Blanks around the tag are dropped before the lookup; the methods below pass the tag as
    // given.
    name.trim2();
    const TreeNode* child = call ? call->getChild(name.getString()) : nullptr;
    return child && child->contentEquals(text, true);
}

int ClsXml::getChildContentI(const char* tag) const {
    Call call(*this);
    const TreeNode* child = call ? call->getChild(tag) : nullptr;
    // 0 is also the answer when there is no such child, so it does not prove that one exists.
    return child ? child->getContentIntValue() : 0;
}

bool ClsXml::getChildAttrValue(const char* tag, const char* name, StringBuffer& out) const {
    Call call(*this);
    const TreeNode* child = call ? call->getChild(tag) : nullptr;
    const char* value = child ? child->attributeValue(name) : nullptr;
    // A null value means no child or no such attribute, and leaves out untouched. An attribute
    // with an empty value still counts as found.
    return value && out.append(value);
}

bool ClsXml::transferChildContentUtf8_sc(const char* tag, StringBuffer& out) {
    Call call(*this);
    // Cleared even if the child turns out to be missing, unlike in getChildAttrValue, which only
    // appends.
    out.clear();
    TreeNode* child = call ? call->getChild(tag) : nullptr;
    return child && child->transferTnContent_sc(out);
}
