/*
 * Reads and changes the tag and the content of the element at m_tree, and gathers or prunes what
 * lies below it. A tag is treated as an optional prefix and a local name, split at the first colon
 * by localName; the prefix methods take the tag apart and put it together again from these pieces.
 * Content is read decoded through getContentSb or raw through getContentPtr_careful. Calls nest,
 * since several methods use others here that open their own Call on the same object. If a call
 * cannot start, the getters give an empty string, 0 or false.
 */
#include <cstring>

#include "core/containers/ExtPtrArray.h"
#include "core/strings/chars/CStrings.h"
#include "xml/ClsXmlCall.h"

// The element that the handle points at: its tag and its content.

// ---- The tag ----

void ClsXml::get_Tag(XString& out) const {
    Call call(*this);
    out.setFromUtf8(call ? call->getTag() : "");
}

void ClsXml::get_Tag(StringBuffer& out) const {
    Call call(*this);
    out.setString(call ? call->getTag() : "");
}

void ClsXml::put_Tag(const XString& tag) {
    Call call(*this);
    // ensureLegalTag works on the tag just stored, so it runs only if storing succeeded.
    // put_TagUtf8 leaves this step out and keeps the tag as given.
    if (call && call->setTnTag(tag.getUtf8())) call->ensureLegalTag();
}

void ClsXml::put_TagUtf8(const char* tag) {
    Call call(*this);
    if (call) call->setTnTag(tag);
}

static const char* localName(const char* tag) {
    // The first colon decides: "a:b:c" gives "b:c", and "a" gives "a". The result points into the
    // text passed in and is good only as long as that text is.
    const char* colon = strchr(tag, ':');
    return colon ? colon + 1 : tag;
}

void ClsXml::getTagNamespace(StringBuffer& out) const {
    Call call(*this);
    out.weakClear();
    if (!call) return;
    const char* tag = call->getTag();
    // The colon stays with the prefix: "soap:Body" gives "soap:", five bytes, and "Body" gives
    // nothing. put_TagUnprefixed relies on this when it appends a name directly.
    out.appendN(tag, static_cast<unsigned int>(localName(tag) - tag));
}

void ClsXml::get_TagNsPrefix(XString& out) const {
    StringBuffer prefix;
    getTagNamespace(prefix);
    // Drops the colon that getTagNamespace leaves at the end, so "soap:" becomes "soap". For a tag
    // without a prefix the buffer is empty here.
    prefix.shorten(1);
    out.takeFromUtf8Sb(prefix);
}

void ClsXml::put_TagNsPrefix(const XString& prefix) {
    Call call(*this);
    if (!call) return;
    StringBuffer tag(prefix.getUtf8());
    // No colon is added for an empty prefix, so "soap:Body" becomes "Body"; with the prefix "x" it
    // becomes "x:Body". The new tag is complete in its own buffer before setTnTag replaces the old
    // one, into which localName points.
    if (tag.getSize()) tag.appendChar(':');
    tag.append(localName(call->getTag()));
    if (call->setTnTag(tag.getString())) call->ensureLegalTag();
}

void ClsXml::get_TagUnprefixed(XString& out) const {
    Call call(*this);
    out.setFromUtf8(call ? localName(call->getTag()) : "");
}

void ClsXml::put_TagUnprefixed(const XString& name) {
    Call call(*this);
    if (!call) return;
    StringBuffer tag;
    // Keeps the old prefix with its colon: "soap:Body" with the name "Header" becomes
    // "soap:Header".
    getTagNamespace(tag);
    tag.append(name.getUtf8());
    if (call->setTnTag(tag.getString())) call->ensureLegalTag();
}

bool ClsXml::tagEquals(const char* tag) const {
    Call call(*this);
    return call && call->tagEquals(tag);
}

bool ClsXml::tagMatches(const char* tag, bool ignoreCase) const {
    Call call(*this);
    return call && call->tagMatches(tag, ignoreCase);
}

bool ClsXml::TagEquals(const XString& tag) {
    Call call(*this, "TagEquals");
    return call && call->tagEquals(tag.getUtf8());
}

bool ClsXml::TagUnpEquals(const XString& tag) {
    Call call(*this, "TagUnpEquals");
    return call && strcmp(localName(call->getTag()), tag.getUtf8()) == 0;
}

bool ClsXml::TagNsEquals(const XString& prefix) {
    Call call(*this, "TagNsEquals");
    XString found;
    get_TagNsPrefix(found);
    // call is tested first because found is also empty when the call cannot start, and would then
    // equal an empty prefix. For a valid element an empty prefix matches a tag without a colon.
    return call && strcmp(found.getUtf8(), prefix.getUtf8()) == 0;
}

// ---- The path to it ----

// The tag, with its number when the parent has more than one child of that tag.
static void appendStep(const TreeNode& node, StringBuffer& out) {
    // The node must have a parent, which the loop in get_TagPath ensures. Among the children a, b,
    // a, the second a has one a before it and gives "a[1]", the first gives "a[0]", and b gives
    // just "b".
    int numBefore = 0;
    bool isAlone = true, passed = false;
    for (const TreeNode* child = node.getParent()->getFirstChild(); child; child = child->getNextSibling()) {
        if (child == &node) {
            passed = true;
        } else if (child->tagEquals(node.getTag())) {
            isAlone = false;
            numBefore += !passed;
        }
        // Once the node is passed, numBefore is final, and one other child with the tag is enough
        // to know that a number is needed.
        if (passed && !isAlone) break;
    }
    out.append(node.getTag());
    if (!isAlone) out.appendChar('[') && out.append(numBefore) && out.appendChar(']');
}

static void reverse(StringBuffer& text) { zvReverseString(text.pCharAt(0), static_cast<int>(text.getSize())); }

// Written backwards, from this element up, because there may be very many levels.
void ClsXml::get_TagPath(XString& out) const {
    Call call(*this);
    StringBuffer path, step;
    // The loop stops below the root, so the root's tag is not part of the path, and the root
    // itself has an empty path.
    for (const TreeNode* node = call.node(); node && node->getParent(); node = node->getParent()) {
        step.weakClear();
        appendStep(*node, step);
        // Each step is reversed on its own and the whole once more at the end, which restores the
        // text of the steps but turns their order round. For c inside b[1] the buffer grows from
        // "c" to "c|]1[b" and ends as "b[1]|c".
        reverse(step);
        if (path.getSize()) path.appendChar('|');
        path.append(step);
    }
    reverse(path);
    out.takeFromUtf8Sb(path);
}

// ---- The content ----

void ClsXml::get_Content(XString& out) const {
    StringBuffer text;
    getContentSb(text);
    out.takeFromUtf8Sb(text);
}

bool ClsXml::get_Content(StringBuffer& out) const {
    // copyDecodeContent adds to what the buffer holds, so it is emptied here; getContentSb itself
    // does not clear it.
    out.weakClear();
    return getContentSb(out);
}

bool ClsXml::getContentSb(StringBuffer& out) const {
    Call call(*this);
    return call && call->copyDecodeContent(out);
}

void ClsXml::put_Content(const XString& text) { put_ContentUtf8(text.getUtf8()); }

bool ClsXml::put_ContentUtf8(const char* text) {
    Call call(*this);
    return call && call->setTnContentUtf8(text);
}

int ClsXml::get_ContentInt() const {
    Call call(*this);
    return call ? call->getContentIntValue() : 0;
}

void ClsXml::put_ContentInt(int value) { put_ContentUtf8(decimal(value).getString()); }

bool ClsXml::get_Cdata() const {
    Call call(*this);
    return call && call->getCdata();
}

void ClsXml::put_Cdata(bool on) {
    Call call(*this);
    if (call) call->setCdata(on);
}

bool ClsXml::get_IsBase64() const {
    Call call(*this);
    return call && call->contentIsBase64();
}

// The text is raw, not decoded as in getContentSb. The caller uses the pointer after the Call has
// ended, so it must be done with it before the content changes.
const char* ClsXml::getContentPtr_careful() const {
    Call call(*this);
    return call ? call->getContentPtr() : "";
}

unsigned int ClsXml::getContentSize() const {
    Call call(*this);
    return call ? call->getContentSize() : 0;
}

bool ClsXml::AppendToContent(const XString& text) {
    Call call(*this, "AppendToContent");
    return call && call->appendTnContent(text.getUtf8());
}

bool ClsXml::AddToContent(int value) {
    Call call(*this, "AddToContent");
    // The sum is finished as a text of its own before setTnContentUtf8 replaces the content it was
    // read from.
    return call && call->setTnContentUtf8(sumOf(call->getContentPtr(), value, m_log).getString());
}

bool ClsXml::contentEquals(const char* text) const {
    Call call(*this);
    return call && call->contentEquals(text, true);
}

bool ClsXml::ContentMatches(const XString& pattern, bool caseSensitive) {
    Call call(*this, "ContentMatches");
    return call && call->contentMatches(pattern.getUtf8(), caseSensitive);
}

bool ClsXml::TagContent(const XString& tag, XString& out) {
    Call call(*this, "TagContent");
    // Cleared before the search, so out holds no old text if the tag is not found.
    out.clear();
    const TreeNode* found = call ? call->searchForTag(nullptr, tag.getUtf8()) : nullptr;
    StringBuffer text;
    return orNotFound(found, m_log) && found->copyDecodeContent(text) && out.takeFromUtf8Sb(text);
}

bool ClsXml::DecodeEntities(const XString& text, XString& out) {
    // Only the text passed in is used and m_tree is not touched, so a Frame is enough here.
    Frame frame(*this, "DecodeEntities");
    out.clear();
    if (!frame) return false;
    StringBuffer decoded(text.getUtf8());
    decoded.decodeAllXmlSpecialUtf8();
    return out.takeFromUtf8Sb(decoded);
}

// ---- All below ----

bool ClsXml::accumulateTagContent(const char* tag, const char* skipTags, StringBuffer& out, const LogBase& log) const {
    Call call(*this);
    if (!call) return false;
    // Gathered in a separate buffer, so that the trimming below cannot change text that out
    // already holds, and out stays as it was on failure.
    StringBuffer text;
    // The order of the walk is chosen by an option of the log, not by an argument.
    bool ok = log.hasOption("AccumBreadthFirst") ? call->accumulateTagContent_bf(tag, text, skipTags)
                                                 : call->accumulateTagContent(tag, text, skipTags, log);
    text.trim2();
    text.trimInsideSpaces();
    return ok && out.append(text);
}

bool ClsXml::AccumulateTagContent(const XString& tag, const XString& skipTags, XString& out) {
    Call call(*this, "AccumulateTagContent");
    out.clear();
    StringBuffer text;
    return call && accumulateTagContent(tag.getUtf8(), skipTags.getUtf8(), text, m_log) && out.takeFromUtf8Sb(text);
}

bool ClsXml::accumulateBase64Content(DataBuffer& out, const ExtPtrArray* parts) const {
    Call call(*this);
    return call && call->accumulateBase64Content(out, parts);
}

int ClsXml::PruneTag(const XString& tag) {
    RemovingCall call(*this, "PruneTag");
    // A result of 0 can also mean that the call could not start.
    return call ? call->pruneTag(tag.getUtf8()) : 0;
}

int ClsXml::PruneAttribute(const XString& name) {
    Call call(*this, "PruneAttribute");
    return call ? call->pruneAttribute(name.getUtf8()) : 0;
}

void ClsXml::Scrub(const XString& keywords) {
    Call call(*this, "Scrub");
    if (call) call->scrubXml(keywords.getUtf8());
}
