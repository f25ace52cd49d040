#include "core/strings/chars/CStrings.h"
#include "objects/ClsStringBuilder.h"
#include "xml/ClsXmlCall.h"

// From the handle's element to its relatives, one step at a time.

// ---- New handles ----

ClsXml* ClsXml::getChild(int index) const {
    Call call(*this);
    return call ? createFromTn(call->getChild(index)) : nullptr;
}

ClsXml* ClsXml::GetChild(int index) {
    Call call(*this, "GetChild");
    return call ? createFromTn(orNotFound(call->getChild(index), m_log)) : nullptr;
}

ClsXml* ClsXml::FirstChild() {
    Call call(*this, "FirstChild");
    return call ? createFromTn(orNotFound(call->getFirstChild(), m_log)) : nullptr;
}

ClsXml* ClsXml::LastChild() {
    Call call(*this, "LastChild");
    return call ? createFromTn(orNotFound(call->getLastChild(), m_log)) : nullptr;
}

ClsXml* ClsXml::NextSibling() {
    Call call(*this, "NextSibling");
    return call ? createFromTn(orNotFound(call->getNextSibling(), m_log)) : nullptr;
}

ClsXml* ClsXml::PreviousSibling() {
    Call call(*this, "PreviousSibling");
    return call ? createFromTn(orNotFound(call->getPrevSibling(), m_log)) : nullptr;
}

ClsXml* ClsXml::GetParent() {
    Call call(*this, "GetParent");
    return call ? createFromTn(orNotFound(call->getParent(), m_log)) : nullptr;
}

ClsXml* ClsXml::GetRoot() {
    Call call(*this, "GetRoot");
    return call ? createFromTn(call->getRoot()) : nullptr;
}

ClsXml* ClsXml::GetSelf() {
    Call call(*this, "GetSelf");
    return call ? createFromTn(call.node()) : nullptr;
}

// ---- Moving this one ----

bool ClsXml::getChild2(int index) {
    Call call(*this);
    return call && moveTo(call->getChild(index));
}

bool ClsXml::GetChild2(int index) {
    Call call(*this, "GetChild2");
    return call && moveTo(orNotFound(call->getChild(index), m_log));
}

bool ClsXml::FirstChild2() {
    Call call(*this, "FirstChild2");
    return call && moveTo(orNotFound(call->getFirstChild(), m_log));
}

bool ClsXml::LastChild2() {
    Call call(*this, "LastChild2");
    return call && moveTo(orNotFound(call->getLastChild(), m_log));
}

bool ClsXml::NextSibling2() {
    Call call(*this, "NextSibling2");
    return call && moveTo(orNotFound(call->getNextSibling(), m_log));
}

bool ClsXml::PreviousSibling2() {
    Call call(*this, "PreviousSibling2");
    return call && moveTo(orNotFound(call->getPrevSibling(), m_log));
}

bool ClsXml::getParent2() {
    Call call(*this);
    return call && moveTo(call->getParent());
}

bool ClsXml::GetParent2() {
    Call call(*this, "GetParent2");
    return call && moveTo(orNotFound(call->getParent(), m_log));
}

void ClsXml::GetRoot2() {
    Call call(*this, "GetRoot2");
    if (call) moveTo(call->getRoot());
}

// ---- Walking through all below ----

// The state is the index of the child taken at each level, and behind them that of the child to visit next, with "|"
// between. Only its end changes from one step to the next, however deep the walk is.
bool ClsXml::NextInTraversal2(ClsStringBuilder& walk) {
    Call call(*this, "NextInTraversal2");
    if (!call) return false;
    StringBuffer& state = walk.m_str.getUtf8Sb_rw();
    if (state.getSize() == 0) return moveTo(call->getFirstChild()) && state.append("0|0");

    const char* text = state.getString();
    const char* end = text + state.getSize();
    auto lastNumber = [text, &end] {
        while (end != text && end[-1] != '|') --end;
        return static_cast<long long>(zvIntValue(end));
    };
    long long next = lastNumber();
    TreeNode* node = call.node();
    while (next >= node->getNumChildren()) {
        if (end == text) {
            state.clear();
            moveTo(node);
            return false;
        }
        --end;
        next = lastNumber() + 1;
        node = node->getParent();
        if (!node) {
            m_log.LogInfo("cannot move up from root.");
            return false;
        }
    }
    state.chopAt(static_cast<unsigned int>(end - text));
    return state.appendInt64(next) && state.append("|0") && moveTo(node->getChild(static_cast<int>(next)));
}
