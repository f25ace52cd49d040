/*
 * Finds the next node of a subtree that meets a test, going on behind the node that was found
 * last. The template search gets a LevelWalk from the document and takes nodes from it until one
 * fits. The walk knows nothing of the test, so the methods differ mainly in the lambda they pass.
 * A caller begins with null for after and then passes the last hit.
 */
#include <cstring>
#include <initializer_list>

#include "xml/tree/LevelWalk.h"
#include "xml/tree/TreeNode.h"
#include "xml/XmlText.h"

// The document keeps the walk, so that the search behind the node that was found goes on where this one ended. TreeInfo
// drops the walk when the tree changes.
template <class Test>
static TreeNode* search(TreeInfo& document, TreeNode* start, const TreeNode* after, Test fits) {
    LevelWalk* walk = document.walkAfter(start, after);
    TreeNode* node = walk ? walk->next() : nullptr;
    while (node && !fits(*node)) node = walk->next();
    return node;
}

TreeNode* TreeNode::searchForTag(const TreeNode* after, const char* tag) {
    if (!tag) return nullptr;
    const auto hasTag = [tag](const TreeNode& node) { return node.tagMatches(tag, false); };
    StringBuffer asWritten;
    if (!putBehindA(tag, asWritten)) return search(*info(), this, after, hasTag);
    // Behind one that was found by its other name, the search goes on where it ended.
    const char* const other = asWritten.getString();
    // Nodes with the tag as given come first. The last search, which takes both names, runs if
    // after bears the other name, or if nothing was found and after doesn't have the tag either.
    // So a loop that began with hits for the given tag ends with null behind the last of them and
    // doesn't change over to the other name.
    TreeNode* const found = after && after->tagEquals(other) ? nullptr : search(*info(), this, after, hasTag);
    if (found || (after && hasTag(*after))) return found;
    return search(*info(), this, after, [=](const TreeNode& node) { return node.tagEquals(other) || hasTag(node); });
}

TreeNode* TreeNode::searchForAttribute(const TreeNode* after, const char* tag, const char* name, bool caseSensitiveName,
                                       const char* pattern) {
    return search(*info(), this, after, [=](const TreeNode& node) {
        // A null tag lets any element pass here, while searchForTag and searchForMatchingNode give
        // up on it.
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
    // For "ds:Signature" name begins 3 characters in, so ownPrefix is "ds:" with its colon, and
    // the parts are looked for as "ds:SignedInfo" and then as "SignedInfo".
    const char* name = colon ? colon + 1 : m_tag;
    StringBuffer ownPrefix;
    ownPrefix.appendN(m_tag, static_cast<unsigned int>(name - m_tag));
    const auto hasPart = [this](const char* prefix, const char* part) {
        StringBuffer tag(prefix);
        return tag.append(part) && hasChildWithTag(tag.getString());
    };
    if (strcmp(name, "AuthSignature") == 0) return hasPart("*:", "SignedInfo") && hasPart("*:", "SignatureValue");
    if (strcmp(name, "Signature") != 0) return false;
    for (const char* part : {"SignedInfo", "SignatureValue"}) {
        // The two parts are looked up separately, so one may have the prefix and the other none.
        if (!hasPart(ownPrefix.getString(), part) && !hasPart("", part)) return false;
    }
    return true;
}
