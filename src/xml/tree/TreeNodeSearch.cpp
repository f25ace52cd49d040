#include <cstring>
#include <initializer_list>

#include "xml/tree/LevelWalk.h"
#include "xml/tree/TreeNode.h"

template <class Test>
static TreeNode* search(TreeInfo& document, TreeNode* start, const TreeNode* after, Test fits) {
    LevelWalk* walk = document.walkAfter(start, after);
    TreeNode* node = walk ? walk->next() : nullptr;
    while (node && !fits(*node)) node = walk->next();
    return node;
}

TreeNode* TreeNode::searchForTag(const TreeNode* after, const char* tag) {
    if (!tag) return nullptr;
    return search(*info(), this, after, [tag](const TreeNode& node) { return node.tagMatches(tag, false); });
}

TreeNode* TreeNode::searchForAttribute(const TreeNode* after, const char* tag, const char* name, bool caseSensitiveName,
                                       const char* pattern) {
    return search(*info(), this, after, [=](const TreeNode& node) {
        return (!tag || node.tagMatches(tag, false)) && node.hasMatchingAttribute(name, caseSensitiveName, pattern);
    });
}

TreeNode* TreeNode::searchForMatchingNode(const TreeNode* after, const char* tag, const char* pattern) {
    if (!tag) return nullptr;
    return search(*info(), this, after,
                  [=](const TreeNode& node) { return node.tagEquals(tag) && node.contentMatches(pattern, true); });
}

TreeNode* TreeNode::searchAllForMatchingNode(const TreeNode* after, const char* pattern) {
    return search(*info(), this, after, [=](const TreeNode& node) { return node.contentMatches(pattern, true); });
}

TreeNode* TreeNode::searchExactAttrAndContent(const TreeNode* after, const char* tag, const char* name,
                                              const char* value, const char* content) {
    return search(*info(), this, after, [=](const TreeNode& node) {
        return node.tagEquals(tag) && node.hasAttributeWithValue(name, value) && node.contentEquals(content, true);
    });
}

// ---- Signatures ----

TreeNode* TreeNode::searchForSignature(const TreeNode* after) {
    return search(*info(), this, after, [](const TreeNode& node) { return node.isXmlDSig(); });
}

// An "AuthSignature" takes its parts under any prefix, other signatures under their own or none.
bool TreeNode::isXmlDSig() const {
    const char* colon = strchr(m_tag, ':');
    const char* name = colon ? colon + 1 : m_tag;
    bool anyPrefix = strcmp(name, "AuthSignature") == 0;
    if (!anyPrefix && strcmp(name, "Signature") != 0) return false;
    for (const char* part : {"SignedInfo", "SignatureValue"}) {
        StringBuffer tag;
        if (colon) tag.appendN(m_tag, static_cast<unsigned int>(name - m_tag));
        tag.append(part);
        if (hasChildWithTag(tag.getString()) || hasChildWithTag(part)) continue;
        tag.clear();
        tag.append2("*:", part);
        if (!anyPrefix || !hasChildWithTag(tag.getString())) return false;
    }
    return true;
}
