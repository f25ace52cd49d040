/*
 * Finds the children of a node by position, tag, attribute or content, mostly by walking the
 * sibling list from m_firstChild. With enough children, several lookups by number or tag turn to
 * the document's TreeIndex instead; when index() gives null, the walk does the same work. Some tag
 * lookups first go through tagOfChildren, so that a name with blanks is also found in the spelling
 * with which the element was created.
 */
#include "core/strings/StringPair.h"
#include "xml/tree/TreeIndex.h"
#include "xml/tree/TreeNode.h"
#include "xml/XmlText.h"

// ---- By number ----

TreeNode* TreeNode::getChild(int index) const {
    auto n = static_cast<uint32_t>(index);
    // With no children any n is refused here, so m_numChildren - 1 below can't wrap round.
    if (index < 0 || n >= m_numChildren) return nullptr;
    if (n == m_numChildren - 1) return getLastChild();
    TreeIndex* lookup = n >= TreeIndex::kMinNumber ? info()->index() : nullptr;
    if (lookup) return lookup->child(this, nullptr, n);
    TreeNode* child = m_firstChild;
    while (n-- > 0) child = child->m_next;
    return child;
}

int TreeNode::indexOf(const TreeNode* child) const {
    return child && child->m_parent == this ? child->getMyIndex() : -1;
}

int TreeNode::getMyIndex() const {
    if (!m_parent || m_parent->m_firstChild == this) return 0;
    // The first and the last child are told by their links alone; those between need the index or
    // a count back to m_firstChild.
    if (!m_next) return m_parent->getNumChildren() - 1;
    if (TreeIndex* lookup = info()->index()) return static_cast<int>(lookup->numberOf(this));
    int index = 0;
    for (const TreeNode* sibling = this; sibling != m_parent->m_firstChild; sibling = sibling->m_previous) ++index;
    return index;
}

// ---- By tag ----

TreeNode* TreeNode::getChild(const char* tag) const {
    TreeNode* const found = tag ? findChild(tag) : nullptr;
    if (found || !tag) return found;
    if (const char* comma = strchr(tag, ',')) return getChild(comma + 1);
    StringBuffer asCreated;
    const char* const other = tagOfChildren(tag, asCreated);
    // tagOfChildren hands back the same pointer when there is no other spelling to try, so
    // comparing pointers spares a second search.
    return other != tag ? findChild(other) : nullptr;
}

TreeNode* TreeNode::findChild(const char* tag) const {
    const bool anyPrefix = hasAnyPrefix(tag);
    const size_t size = strlen(tag);
    int few = 32;
    for (TreeNode* child = m_firstChild; child; child = child->m_next) {
        if (anyPrefix ? child->tagMatches(tag, false) : child->hasTag(tag, size)) return child;
        // The first 32 children are tested one by one; after that the index takes over if there
        // are at least kManyChildren. It isn't asked for a tag with any prefix. Its answer is
        // final, even when null.
        if (--few > 0 || m_numChildren < TreeIndex::kManyChildren || anyPrefix) continue;
        if (TreeIndex* lookup = info()->index()) return lookup->first(this, tag);
    }
    return nullptr;
}

TreeNode* TreeNode::getChild(const char* tag, const StringPair& attribute) const {
    for (TreeNode* child = m_firstChild; child; child = child->m_next) {
        if (child->tagMatches(tag, false) && child->hasAttributeWithValue(attribute.getKey(), attribute.getValue())) {
            return child;
        }
    }
    return nullptr;
}

TreeNode* TreeNode::getChildWithAttr(const char* tag, const char* name, const char* pattern) const {
    StringBuffer asCreated;
    tag = tagOfChildren(tag, asCreated);
    for (TreeNode* child = m_firstChild; child; child = child->m_next) {
        if (child->tagMatches(tag, false) && child->hasMatchingAttribute(name, true, pattern)) return child;
    }
    return nullptr;
}

// As getChild finds them: some of those who create elements write "_" for a blank, others leave it out.
const char* TreeNode::tagOfChildren(const char* tag, StringBuffer& asCreated) const {
    // For "first name" the order is the tag itself, then "first_name", then "firstname"; the last
    // is handed back even if no child has it. The result may point into asCreated, which must
    // therefore outlive it.
    if (!tag || !replaceXmlName(tag, asCreated, '_') || findChild(tag)) return tag;
    if (!findChild(asCreated.getString())) replaceXmlName(tag, asCreated);
    return asCreated.getString();
}

int TreeNode::numChildrenHavingTag(const char* tag) const {
    StringBuffer asCreated;
    tag = tagOfChildren(tag, asCreated);
    // Loops ask for it in every round.
    TreeIndex* lookup = tag && m_numChildren > TreeIndex::kMinNumber ? info()->index() : nullptr;
    // A negative count means that the index can't tell, and the walk below counts.
    if (const int known = lookup ? lookup->count(this, tag) : -1; known >= 0) return known;
    int count = 0;
    for (const TreeNode* child = m_firstChild; child; child = child->m_next) {
        if (child->tagMatches(tag, false)) ++count;
    }
    return count;
}

TreeNode* TreeNode::getNthChildWithTag(int n, const char* tag) const {
    if (n < 0 || !tag || static_cast<uint32_t>(n) >= m_numChildren) return nullptr;
    StringBuffer asCreated;
    tag = tagOfChildren(tag, asCreated);
    if (TreeIndex* lookup = m_numChildren > TreeIndex::kMinNumber ? info()->index() : nullptr) {
        return lookup->child(this, tag, static_cast<uint32_t>(n));
    }
    for (TreeNode* child = m_firstChild; child; child = child->m_next) {
        // n falls only at a child that fits: with n = 1 the first hit makes it 0 and the second is
        // returned.
        if (child->tagMatches(tag, false) && n-- == 0) return child;
    }
    return nullptr;
}

int TreeNode::getIndexOfNthChildWithTag(int n, const char* tag) const { return indexOf(getNthChildWithTag(n, tag)); }

// ---- By content ----

TreeNode* TreeNode::getNthChildExact(int n, const char* tag, const char* content) const {
    for (TreeNode* child = m_firstChild; child; child = child->m_next) {
        if (child->tagEquals(tag) && child->contentEquals(content, true) && n-- == 0) return child;
    }
    return nullptr;
}

TreeNode* TreeNode::getNthChildWithContent(int n, const char* content) const {
    for (TreeNode* child = m_firstChild; child; child = child->m_next) {
        if (child->contentEquals(content, true) && n-- == 0) return child;
    }
    return nullptr;
}

TreeNode* TreeNode::nextMatchingRecord(const char* tag, const char* pattern) {
    // Begins with this record itself, so a caller that wants the one after a hit has to start from
    // its next sibling. Just the child that getChild finds for the tag is compared.
    for (TreeNode* record = this; record; record = record->m_next) {
        const TreeNode* child = record->getChild(tag);
        if (child && child->contentMatches(pattern, true)) return record;
    }
    return nullptr;
}
