#include "core/containers/ExtPtrArrayRc.h"
#include "core/log/LogBase.h"
#include "xml/ClsXmlCall.h"

// Searches through all below the element.

ClsXml* ClsXml::searchForTag(const ClsXml* after, const char* tag) const {
    PairCall call(*this, after);
    return call ? createFromTn(call->searchForTag(call.other(), tag)) : nullptr;
}

ClsXml* ClsXml::SearchForTag(const ClsXml* after, const XString& tag) {
    PairCall call(*this, after, "SearchForTag");
    return call ? createFromTn(orNotFound(call->searchForTag(call.other(), trimmed(tag).getString()), m_log)) : nullptr;
}

bool ClsXml::SearchForTag2(const ClsXml* after, const XString& tag) {
    PairCall call(*this, after, "SearchForTag2");
    return call && moveTo(orNotFound(call->searchForTag(call.other(), trimmed(tag).getString()), m_log));
}

// ---- By attribute ----

// No tag, and "*", stand for any.
static TreeNode* findAttribute(TreeNode& start, const TreeNode* after, const XString& tag, const XString& name,
                               const XString& pattern) {
    const StringBuffer wanted = trimmed(tag);
    bool anyTag = wanted.getSize() == 0 || wanted.equals("*");
    return start.searchForAttribute(after, anyTag ? nullptr : wanted.getString(), trimmed(name).getString(), true,
                                    pattern.getUtf8());
}

ClsXml* ClsXml::searchForAttribute(const ClsXml* after, const char* tag, const char* name, bool caseSensitiveName,
                                   const char* pattern) const {
    PairCall call(*this, after);
    return call ? createFromTn(call->searchForAttribute(call.other(), tag, name, caseSensitiveName, pattern)) : nullptr;
}

ClsXml* ClsXml::SearchForAttribute(const ClsXml* after, const XString& tag, const XString& name,
                                   const XString& pattern) {
    PairCall call(*this, after, "SearchForAttribute");
    return call ? createFromTn(orNotFound(findAttribute(*call.node(), call.other(), tag, name, pattern), m_log))
                : nullptr;
}

bool ClsXml::SearchForAttribute2(const ClsXml* after, const XString& tag, const XString& name, const XString& pattern) {
    PairCall call(*this, after, "SearchForAttribute2");
    return call && moveTo(orNotFound(findAttribute(*call.node(), call.other(), tag, name, pattern), m_log));
}

// ---- By content ----

static TreeNode* findContent(TreeNode& start, const TreeNode* after, const XString& tag, const XString& pattern) {
    return start.searchForMatchingNode(after, trimmed(tag).getString(), pattern.getUtf8());
}

ClsXml* ClsXml::SearchForContent(const ClsXml* after, const XString& tag, const XString& pattern) {
    PairCall call(*this, after, "SearchForContent");
    return call ? createFromTn(orNotFound(findContent(*call.node(), call.other(), tag, pattern), m_log)) : nullptr;
}

bool ClsXml::SearchForContent2(const ClsXml* after, const XString& tag, const XString& pattern) {
    PairCall call(*this, after, "SearchForContent2");
    return call && moveTo(orNotFound(findContent(*call.node(), call.other(), tag, pattern), m_log));
}

ClsXml* ClsXml::SearchAllForContent(const ClsXml* after, const XString& pattern) {
    PairCall call(*this, after, "SearchAllForContent");
    return call ? createFromTn(orNotFound(call->searchAllForMatchingNode(call.other(), pattern.getUtf8()), m_log))
                : nullptr;
}

bool ClsXml::SearchAllForContent2(const ClsXml* after, const XString& pattern) {
    PairCall call(*this, after, "SearchAllForContent2");
    return call && moveTo(orNotFound(call->searchAllForMatchingNode(call.other(), pattern.getUtf8()), m_log));
}

// ---- Signatures ----

bool ClsXml::findSignatures(ExtPtrArrayRc& out, LogBase& log) const {
    Call call(*this);
    if (!call) return false;
    for (TreeNode* node = nullptr; (node = call->searchForSignature(node));) {
        ClsXml* xml = createFromTn(node);
        if (!xml || !out.appendRefCounted(xml)) {
            if (xml) xml->deleteSelf();
            return false;
        }
    }
    log.LogDataLong("numSignaturesFound", out.getSize());
    return true;
}
