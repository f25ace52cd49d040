/*
 * Counts the handles on nodes, and moves or removes nodes with their subtrees, within a document
 * or between two. A handle is counted both in its node and in the node's TreeInfo, and
 * releaseHandle destroys the document when its total reaches zero, so a subtree that changes
 * documents must take its handles to the other total. Such a node is unlinked first, then handOver
 * changes the owner and answers whether the old document lost its last handle.
 */
#include <algorithm>
#include <utility>

#include "core/platform/Psdk.h"
#include "xml/tree/TreeIndex.h"
#include "xml/tree/TreeNode.h"
#include "xml/XmlText.h"

// ---- Handles ----

// Without a look at the document: another thread may just be moving the node to another one.
bool TreeNode::checkTreeNodeValidity() const {
    if (m_validity == kAlive) return true;
    Psdk::badObjectFound(nullptr);
    return false;
}

bool TreeNode::incTreeRefCount() {
    ++m_handleCount;
    ++info()->m_handleCount;
    return true;
}

bool TreeNode::decTreeRefCount() {
    // Both counts are tested before either is changed, so a refused call leaves them in agreement.
    if (m_handleCount <= 0 || info()->m_handleCount <= 0) {
        Psdk::badObjectFound(nullptr);
        return false;
    }
    --m_handleCount;
    --info()->m_handleCount;
    return true;
}

void TreeNode::releaseHandle() {
    TreeInfo* document = info();
    if (decTreeRefCount() && document->m_handleCount == 0) document->destroy();
}

int TreeNode::localRefcountSum() const {
    int sum = 0;
    for (const TreeNode* node = this; node; node = node->nextBelow(this)) sum += node->m_handleCount;
    return sum;
}

bool TreeNode::verifyRefCounts() const { return getRoot()->localRefcountSum() == info()->m_handleCount; }

// ---- Detaching ----

// Other threads may have handles below, and take the new document's lock as soon as the first node belongs to it.
TreeInfo* TreeNode::removeFromTree(bool freeOld) {
    TreeInfo* old = info();
    TreeInfo* created = m_parent ? TreeInfo::createLocked() : nullptr;
    // Null can mean two things: nothing was done, as the node is a root or no document could be
    // made, or the old document was destroyed at the end. With freeOld false just the first
    // remains, on which removeAndDrop relies.
    if (!created) return nullptr;
    created->m_root = this;
    unlink();
    bool lostLastHandle = old->handOver(this, created);
    created->leaveCriticalSection();
    if (!freeOld || !lostLastHandle) return old;
    old->destroy();
    return nullptr;
}

bool TreeNode::removeAndDrop() {
    if (!m_parent) return true;
    // With handles below, the node is theirs from then on: another thread may delete it at once.
    if (localRefcountSum() > 0) return removeFromTree(false) != nullptr;
    TreeInfo* document = info();
    unlink();
    document->handOver(this, nullptr);
    destroyAll(this);
    return true;
}

bool TreeNode::removeChild(const char* tag) {
    TreeNode* child = tag ? findChild(tag) : nullptr;
    StringBuffer asWritten;
    if (!child && tag && putBehindA(tag, asWritten)) return removeChild(asWritten.getString());
    TreeIndex* lookup = child && m_numChildren >= TreeIndex::kManyChildren ? info()->index() : nullptr;
    // Knowing the number of hits spares the walk behind the last one: from 3, left goes to 2, 1
    // and then 0, where next becomes null. From -1 it only moves away from 0, and the list is
    // walked to its end.
    int left = lookup ? lookup->count(this, tag) : -1;
    while (child) {
        TreeNode* next = --left == 0 ? nullptr : child->m_next;
        while (next && !next->tagMatches(tag, false)) next = next->m_next;
        if (!child->removeAndDrop()) return false;
        child = next;
    }
    return true;
}

bool TreeNode::removeChildWithContent(const char* content) {
    for (TreeNode *child = m_firstChild, *next; child; child = next) {
        next = child->m_next;
        if (child->contentEquals(content, true) && !child->removeAndDrop()) return false;
    }
    return true;
}

bool TreeNode::removeChildByIndex(int index) {
    TreeNode* child = getChild(index);
    return child && child->removeAndDrop();
}

bool TreeNode::removeAllChildren() {
    while (TreeNode* last = getLastChild()) {
        if (!last->removeAndDrop()) return false;
    }
    return true;
}

int TreeNode::pruneTag(const char* tag) {
    int count = 0;
    for (TreeNode *node = this, *next; node; node = next) {
        bool fits = node->tagEquals(tag);
        // Taken before the node is removed, as its links are of no use afterwards. Nothing below a
        // node that fits is visited, since the subtree goes with it.
        next = fits ? node->nextAfterSubtree(this) : node->nextBelow(this);
        if (!fits) continue;
        ++count;
        node->removeAndDrop();
    }
    return count;
}

// ---- Moving ----

bool TreeNode::isPredecessor(const TreeNode* node) const {
    // Begins at the parent, so a node is not its own predecessor. Null gives false.
    do {
        if (node) node = node->m_parent;
    } while (node && node != this);
    return node != nullptr;
}

bool TreeNode::moveHere(int index, TreeNode* node) {
    // Putting a node below one of its own descendants would make a ring that no root reaches.
    if (!node || node == this || node->isPredecessor(this)) return false;
    TreeInfo* old = node->info();
    if (node->m_parent) node->unlink();
    if (old != info()) {
        bool isWhole = old->m_root == node;
        // The root has moved on, so the old document must let go of it before it is destroyed
        // below.
        if (isWhole) old->m_root = nullptr;
        if (old->handOver(node, info()) || isWhole) old->destroy();
    }
    // The index counts the children without the moved node: among A, B and C, moving A to 1 finds
    // C. An index past the end finds null, which is what appendChildTree passes on for the last
    // place.
    node->link(this, getChild(std::max(index, 0)));
    return true;
}

bool TreeNode::insertChildTree(int index, TreeInfo* document) {
    if (document && document->isAlive() && document != info() && document->m_root) {
        return moveHere(index, document->m_root);
    }
    Psdk::badObjectFound(nullptr);
    return false;
}

bool TreeNode::appendChildTree(TreeInfo* document) { return insertChildTree(getNumChildren(), document); }

bool TreeNode::swapNode(TreeNode& other) {
    if (&other == this) return true;
    // The swap exchanges pointers, so both nodes need texts of their own first. If a copy fails,
    // nothing has been swapped.
    if (!ownTexts() || !other.ownTexts()) return false;
    // The document has to hear of the old tags before the swap and of the new ones after it.
    info()->childLosesTag(this);
    other.info()->childLosesTag(&other);
    std::swap(m_tag, other.m_tag);
    std::swap(m_content, other.m_content);
    std::swap(m_contentSize, other.m_contentSize);
    std::swap(m_attributes, other.m_attributes);
    std::swap(m_flags, other.m_flags);
    info()->childGotTag(this);
    other.info()->childGotTag(&other);
    return true;
}

bool TreeNode::swapTree(TreeNode& other) {
    if (&other == this) return true;
    if (isPredecessor(&other) || other.isPredecessor(this) || !swapNode(other)) return false;
    TreeInfo* info1 = info();
    TreeInfo* info2 = other.info();
    info1->childrenReordered(this);
    info2->childrenReordered(&other);
    std::swap(m_firstChild, other.m_firstChild);
    std::swap(m_numChildren, other.m_numChildren);
    int came = takeOverChildren();
    int left = other.takeOverChildren();
    // Within one document the total stays the same. Otherwise, if 3 handles came and 1 left, info1
    // gains 2 and info2 loses 2.
    if (info1 == info2) return true;
    info1->m_handleCount += came - left;
    info2->m_handleCount += left - came;
    for (TreeInfo* info : {info1, info2}) {
        info->forgetChunks();
        info->forgetLookups();
    }
    return true;
}

// Of a list that belonged to another node. Answers the sum of the handle counts.
int TreeNode::takeOverChildren() {
    int numHandles = 0;
    for (TreeNode* child = m_firstChild; child; child = child->m_next) {
        child->m_parent = this;
        numHandles += child->moveSubtreeTo(info());
    }
    return numHandles;
}
