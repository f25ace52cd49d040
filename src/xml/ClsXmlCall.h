#pragma once

#include <algorithm>
#include <cstring>

#include "core/base/_clsPairLock.h"
#include "core/strings/XString.h"
#include "xml/ClsXml.h"
#include "xml/tree/TreeLock.h"
#include "xml/tree/TreeNode.h"
#include "xml/XmlText.h"

// How members of an XML object begin: they take the lock of the handle, open their log context when they are public
// methods, and look whether the handle has an element. All of these are false when it has none; the member then fails.
class ClsXml::Frame {
  public:
    explicit Frame(const ClsXml& xml) : m_lock(&xml), m_isUsable(xml.assert_m_tree(nullptr)) {}
    Frame(ClsXml& xml, const char* methodName) : m_lock(&xml), m_log(&xml.m_log) {
        m_log->beginMethod(methodName, _zvLogger::kVersionOnly);
        m_isUsable = xml.assert_m_tree(m_log);
    }
    ~Frame() {
        if (m_log) m_log->LeaveContext();
    }
    Frame(const Frame&) = delete;
    Frame& operator=(const Frame&) = delete;

    explicit operator bool() const { return m_isUsable; }

  private:
    CritSecExitor m_lock;
    _zvLogger* m_log = nullptr;
    bool m_isUsable;
};

// With the document's lock, too.
class ClsXml::Call {
  public:
    explicit Call(const ClsXml& xml) : m_frame(xml), m_node(m_frame ? xml.m_tree : nullptr), m_lock(m_node) {}
    Call(ClsXml& xml, const char* methodName)
        : m_frame(xml, methodName), m_node(m_frame ? xml.m_tree : nullptr), m_lock(m_node) {}

    explicit operator bool() const { return m_node != nullptr; }
    TreeNode* operator->() const { return m_node; }
    TreeNode* node() const { return m_node; }

  private:
    Frame m_frame;
    TreeNode* m_node;
    TreeLock m_lock;
};

// For members that take elements out, perhaps the handle's own: a document that has no handle then goes at the end.
class ClsXml::RemovingCall : public Call {
  public:
    explicit RemovingCall(const ClsXml& xml) : Call(xml), m_document(node() ? node()->getInfo() : nullptr) {}
    RemovingCall(ClsXml& xml, const char* methodName)
        : Call(xml, methodName), m_document(node() ? node()->getInfo() : nullptr) {}
    ~RemovingCall() {
        if (m_document && m_document->getHandleCount() == 0) m_document->destroy();
    }

  private:
    TreeInfo* m_document;
};

// With the locks of a second handle and its document. Both pairs are always taken in the same order, whichever handle
// the member belongs to. The other handle may be null; then there is no other element.
class ClsXml::PairCall {
  public:
    PairCall(const ClsXml& xml, const ClsXml* other)
        : m_handles(xml, other ? *other : xml),
          m_frame(xml),
          m_other(other ? other->m_tree : nullptr),
          m_node(m_frame && (!other || other->assert_m_tree(nullptr)) ? xml.m_tree : nullptr),
          m_documents(m_node, m_other ? m_other : m_node) {}
    PairCall(ClsXml& xml, const ClsXml* other, const char* methodName)
        : m_handles(xml, other ? *other : xml),
          m_frame(xml, methodName),
          m_other(other ? other->m_tree : nullptr),
          m_node(m_frame && (!other || other->assert_m_tree(&xml.m_log)) ? xml.m_tree : nullptr),
          m_documents(m_node, m_other ? m_other : m_node) {}

    explicit operator bool() const { return m_node != nullptr; }
    TreeNode* operator->() const { return m_node; }
    TreeNode* node() const { return m_node; }
    TreeNode* other() const { return m_other; }

  private:
    _clsPairLock m_handles;
    Frame m_frame;
    TreeNode* m_other;
    TreeNode* m_node;
    TreeLock m_documents;
};

// Where the steps of a tag path lead but for the last one, and the tag there. A path that ends with "]" or "|" leads
// to the element itself, and there is no tag.
struct ClsXml::PathEnd {
    TreeNode* node = nullptr;
    bool isElement = false;
    StringBuffer tag;
};

// Engines may keep names of their own kind in a tree; what an application makes is read by others.
// `from` is the element whose path has made this one, and perhaps some between them.
inline TreeNode* withLegalTags(TreeNode* node, const TreeNode* from) {
    for (TreeNode* at = node; at && at != from; at = at->getParent())
        if (!at->ensureLegalTag()) return nullptr;
    return node;
}

// For look-ups, which pass on what was found.
template <class Found>
Found orNotFound(Found found, LogBase& log) {
    if (!found) log.LogError("There is no such element or attribute.");
    return found;
}

// ---- Texts that several members need ----

// A name loses what may not stand in one: something must be left.
inline bool isXmlName(const char* name, LogBase& log) {
    return std::any_of(name, name + strlen(name), isXmlNameByte) || failWith(log, "The attribute needs a name.");
}

inline StringBuffer trimmed(const XString& text) {
    StringBuffer result(text.getUtf8());
    result.trim2();
    return result;
}

inline StringBuffer decimal(long long value) {
    StringBuffer digits;
    digits.appendInt64(value);
    return digits;
}

// The whole number that the text begins with, plus another one.
inline StringBuffer sumOf(const char* text, int value, LogBase& log) {
    auto number = static_cast<uint64_t>(StringBuffer(text).int64Value());
    if (text && text[strspn(text, " \t\r\n+-0123456789")])
        log.LogData("warning", "Only the whole number at the beginning of the text counts. The rest of it is gone.");
    return decimal(static_cast<long long>(number + static_cast<uint64_t>(value)));
}
