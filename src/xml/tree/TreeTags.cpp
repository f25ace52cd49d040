/*
 * Tells which child of a parent is the first with a tag, and how many have it, from a hash index
 * that is made only for parents whose child lists were walked a lot. A small table has a place for
 * each of the parents asked about lately, and obtain() reuses the longest unused one. Questions
 * add up the children they cost, and once the sum is high enough isIndexed() builds the index.
 * From then on childLeaves and childCame have to keep it in step with the child list.
 */
#include "xml/tree/TreeTags.h"

#include <new>

#include "core/containers/FirstItems.h"
#include "core/containers/KeyedHash.h"
#include "xml/tree/TreeNode.h"

static uint64_t hashOf(const char* tag) { return zvKeyedHash(tag, strlen(tag)); }

struct TreeTags::Entry {
    const TreeNode* parent = nullptr;  // null: free
    FirstItems<TreeNode>* children = nullptr;
    uint64_t passed = 0;  // children, as long as there is no index
    uint32_t lastUse = 0;

    ~Entry() { delete children; }

    void reset(const TreeNode* newParent) {
        delete children;
        children = nullptr;
        passed = 0;
        parent = newParent;
    }

    void add(TreeNode* child, FirstItems<TreeNode>::Where where) {
        // An index that can't take a child is dropped as a whole, since one with a gap would give
        // wrong answers. The count starts again at 0.
        if (children && !children->add(hashOf(child->getTag()), child, where)) reset(parent);
    }

    bool isIndexed() {
        constexpr int kWalks = 8;  // an index costs about as much
        // With 100 children the index is built once 800 were passed. A parent without children
        // gets an empty one at once.
        if (!children && passed / kWalks >= static_cast<uint64_t>(parent->getNumChildren())) build();
        return children != nullptr;
    }

    void build() {
        children = new (std::nothrow) FirstItems<TreeNode>;
        // add() sets children to null when it fails, which ends the loop.
        for (TreeNode* child = parent->getFirstChild(); child && children; child = child->getNextSibling())
            add(child, FirstItems<TreeNode>::kAtEnd);
    }

    TreeNode* walk(const char* tag) {
        TreeNode* child = parent->getFirstChild();
        for (; child && !child->tagEquals(tag); child = child->getNextSibling()) ++passed;
        return child;
    }
};

TreeTags::~TreeTags() { delete[] m_entries; }

TreeTags::Entry* TreeTags::find(const TreeNode* parent) const {
    // Free places have a null parent, so a search for null would match one of them.
    for (int i = 0; m_entries && parent && i < kNumEntries; ++i) {
        if (m_entries[i].parent == parent) return &m_entries[i];
    }
    return nullptr;
}

// Takes the place of the one that nobody has used for longest.
TreeTags::Entry* TreeTags::obtain(const TreeNode* parent) {
    if (!m_entries) m_entries = new (std::nothrow) Entry[kNumEntries];
    if (!m_entries) return nullptr;
    Entry* entry = find(parent);
    if (!entry) {
        entry = m_entries;
        for (int i = 1; i < kNumEntries; ++i) {
            // Places that were never used have 0 and the clock starts with 1, so they are taken
            // first.
            if (m_entries[i].lastUse < entry->lastUse) entry = &m_entries[i];
        }
        entry->reset(parent);
    }
    entry->lastUse = ++m_clock;
    return entry;
}

TreeNode* TreeTags::first(const TreeNode* parent, const char* tag) {
    Entry* entry = obtain(parent);
    if (!entry) {
        Entry walker;
        walker.parent = parent;
        return walker.walk(tag);
    }
    if (!entry->isIndexed()) return entry->walk(tag);
    auto* group = entry->children->find(hashOf(tag));
    // A group can lack its first child, as nextLike gives up early. One walk finds it again, and
    // it is kept.
    if (group && !group->first) group->first = entry->walk(tag);
    return group ? group->first : nullptr;
}

int64_t TreeTags::count(const TreeNode* parent, const char* tag) {
    const auto numChildren = static_cast<uint32_t>(parent->getNumChildren());
    Entry* entry = numChildren < kManyChildren || TreeNode::hasAnyPrefix(tag) ? nullptr : obtain(parent);
    if (!entry) return -1;
    if (!entry->isIndexed()) {
        // The caller walks all children now. With 100 of them, eight such calls make 800 and the
        // ninth builds the index.
        entry->passed += numChildren;
        return -1;
    }
    const auto* group = entry->children->find(hashOf(tag));
    return group ? group->count : 0;
}

// ---- Changes ----

// The next one of that tag, if it is near.
static TreeNode* nextLike(const TreeNode* child) {
    // At most 32 siblings are compared, so that a removal stays cheap in a long list.
    int reach = 32;
    TreeNode* next = child->getNextSibling();
    while (next && !next->tagEquals(child->getTag())) next = --reach > 0 ? next->getNextSibling() : nullptr;
    return next;
}

void TreeTags::childLeaves(const TreeNode* child) {
    const Entry* entry = find(child->getParent());
    if (entry && entry->children) entry->children->remove(hashOf(child->getTag()), child, nextLike(child));
}

void TreeTags::childCame(TreeNode* child) {
    using Children = FirstItems<TreeNode>;
    const TreeNode* parent = child->getParent();
    Entry* entry = find(parent);
    if (!entry) return;
    const bool isFirst = parent->getFirstChild() == child;
    entry->add(child, isFirst ? Children::kAtFront : child->getNextSibling() ? Children::kBetween : Children::kAtEnd);
}

void TreeTags::forget(const TreeNode* parent) {
    if (Entry* entry = find(parent)) entry->reset(parent);
}

void TreeTags::subtreeLeft(const void* document) {
    for (int i = 0; m_entries && i < kNumEntries; ++i) {
        Entry& entry = m_entries[i];
        // The parent itself is asked for its document, so it must still exist during this call.
        if (entry.parent && entry.parent->getInfo() != document) entry.reset(nullptr);
    }
}
