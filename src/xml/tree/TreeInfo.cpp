/*
 * Makes and destroys documents, moves subtrees between them, and passes reports of changed child
 * lists on to the index and the walk. create takes a destroyed document from a free list that the
 * threads share under one lock, or allocates a new one; destroy empties a document and puts it
 * back there. Index and walk are made when first needed and point to nodes, so they rely on those
 * reports.
 */
#include "xml/tree/TreeInfo.h"

#include <atomic>
#include <new>
#include <utility>

#include "core/base/Lasting.h"
#include "core/base/ProcessLock.h"
#include "core/platform/Psdk.h"
#include "xml/tree/LevelWalk.h"
#include "xml/tree/TreeChunk.h"
#include "xml/tree/TreeIndex.h"
#include "xml/tree/TreeNode.h"

// ---- Life ----

static TreeInfo* s_free = nullptr;
class FreeLock : public ProcessLock {
    // Another thread may have had a document's lock.
    void forgetParent() override { m_ofParent = std::exchange(s_free, nullptr); }
    TreeInfo* m_ofParent = nullptr;  // who looks for leaks finds them here
};
static std::atomic<int> s_nextTreeId{100};

TreeInfo* TreeInfo::create() {
    TreeInfo* info = nullptr;
    {
        std::lock_guard<std::mutex> lock(lasting<FreeLock>());
        info = s_free;
        if (info) s_free = info->m_nextFree;
    }
    if (!info) info = new (std::nothrow) TreeInfo;
    if (!info) return nullptr;
    info->m_validity = kAlive;
    info->m_treeId = s_nextTreeId.fetch_add(1, std::memory_order_relaxed);
    return info;
}

// A thread that waited for the lock of an earlier document may still have it, and wait for another lock that this
// thread holds; so such a document is passed over.
TreeInfo* TreeInfo::createLocked() {
    TreeInfo* info = create();
    if (!info || info->tryEnterCriticalSection()) return info;
    // The other one is made while this one is still out of the free list. Destroyed first, it
    // would stand at the head of the list and create would hand it out again.
    TreeInfo* other = createLocked();
    info->destroy();
    return other;
}

void TreeInfo::destroy() {
    if (!isAlive()) {
        Psdk::badObjectFound(nullptr);
        return;
    }
    m_validity = kDead;
    if (m_chunks) {
        TreeChunk::destroyAll(m_chunks);
    } else if (m_root) {
        TreeNode::destroyAll(m_root);
    }
    forgetLookups();
    delete m_prolog;
    // The object is used again without being constructed anew, so whatever a document sets has to
    // be put back here.
    m_root = nullptr;
    m_chunks = nullptr;
    m_prolog = nullptr;
    m_emitBom = false;
    m_emitCompact = false;
    m_isCutOff = false;
    m_handleCount = 0;
    m_textSize = 0;

    std::lock_guard<std::mutex> lock(lasting<FreeLock>());
    m_nextFree = s_free;
    // From here on another thread may take the document as soon as the lock is released, so
    // nothing may touch it afterwards.
    s_free = this;
}

void TreeInfo::cleanupMemory() {
    std::lock_guard<std::mutex> lock(lasting<FreeLock>());
    while (TreeInfo* info = s_free) {
        s_free = info->m_nextFree;
        delete info;
    }
}

TreeOwner::~TreeOwner() {
    if (m_root && !m_root->getParent() && m_root->getTreeRefCount() == 0) m_root->getInfo()->destroy();
}

// ---- Prolog ----

TreeProlog* TreeInfo::prolog() {
    if (!m_prolog) m_prolog = new (std::nothrow) TreeProlog;
    return m_prolog;
}

void TreeInfo::appendStyleInfoToString(StringBuffer& out) const {
    for (int i = 0; m_prolog && i < m_prolog->m_styleSheets.getSize(); ++i) {
        out.append2(m_prolog->m_styleSheets.strAt(i), "\r\n");
    }
}

// ---- Handing over ----

bool TreeInfo::handOver(TreeNode* node, TreeInfo* to) {
    // The moved nodes may lie in chunks listed here, and the new document doesn't list them.
    // Freeing by chunks would take too much on this side and too little on the other, so both give
    // it up.
    forgetChunks();
    int numHandles = node->moveSubtreeTo(to);
    if (to) {
        to->forgetChunks();
        to->m_handleCount += numHandles;
    }
    if (m_index) m_index->subtreeLeft(this);
    m_handleCount -= numHandles;
    // A document that never had a handle also stands at 0, so only a subtree that took some along
    // can answer true.
    return numHandles > 0 && m_handleCount == 0;
}

// ---- What lookups remember ----

TreeIndex* TreeInfo::index() {
    if (!m_index) m_index = new (std::nothrow) TreeIndex;
    return m_index;
}

LevelWalk* TreeInfo::walkAfter(TreeNode* start, const TreeNode* after) {
    if (m_walk && after && m_walk->start() == start && m_walk->current() == after) return m_walk;
    delete m_walk;
    m_walk = new (std::nothrow) LevelWalk(start);
    // A search that continues where the last one stopped was answered above; any other one has to
    // walk from the start again until it meets `after`.
    while (m_walk && after && m_walk->current() != after) {
        if (!m_walk->next()) return nullptr;
    }
    return m_walk;
}

// A walk has yet to come to what is below its current node.
void TreeInfo::forgetWalk(const TreeNode* changed) {
    if (!m_walk || m_walk->current() == changed) return;
    delete m_walk;
    m_walk = nullptr;
}

void TreeInfo::childLeaves(const TreeNode* child) {
    if (m_index) m_index->childLeaves(child);
    forgetWalk(child->getParent());
}

void TreeInfo::childCame(TreeNode* child) {
    if (m_index) m_index->childCame(child);
    forgetWalk(child->getParent());
}

void TreeInfo::childLosesTag(const TreeNode* child) {
    if (m_index) m_index->childLosesTag(child);
}

void TreeInfo::childGotTag(TreeNode* child) {
    if (m_index) m_index->childGotTag(child);
}

void TreeInfo::childrenReordered(const TreeNode* parent) {
    // The order matters to both the remembered lists and the walk, while a new tag, reported
    // above, concerns the index alone.
    if (m_index) m_index->forget(parent);
    forgetWalk(parent);
}

void TreeInfo::forgetLookups() {
    delete m_index;
    delete m_walk;
    m_index = nullptr;
    m_walk = nullptr;
}
