#include "xml/tree/TreeIndex.h"

#include <algorithm>
#include <cstdlib>
#include <new>

#include "xml/GrowArray.h"
#include "xml/tree/TreeNode.h"

struct TreeIndex::Entry {
    const TreeNode* parent = nullptr;  // null: free
    bool anyTag = false;
    StringBuffer tag;
    uint32_t lastUse = 0;

    // The children that fit, from the first up to `scanned`, which is the last one looked at (null: none yet).
    TreeNode** nodes = nullptr;
    uint32_t count = 0;
    size_t capacity = 0;
    const TreeNode* scanned = nullptr;

    // The child whose number was asked for last.
    const TreeNode* numbered = nullptr;
    uint32_t number = 0;

    ~Entry() { free(nodes); }

    bool isFor(const TreeNode* wantedParent, const char* wantedTag) const {
        return parent == wantedParent && anyTag == !wantedTag && (anyTag || tag.equals(wantedTag));
    }
    bool fits(const TreeNode* child) const { return anyTag || child->tagMatches(tag.getString(), false); }

    void reset(const TreeNode* newParent) {
        parent = newParent;
        keepUpTo(0, nullptr);
    }
    void keepUpTo(uint32_t newCount, const TreeNode* last) {
        count = newCount;
        scanned = last;
        numbered = nullptr;
    }

    bool append(TreeNode* child) {
        if (!growArray(nodes, count, capacity)) return false;
        nodes[count++] = child;
        return true;
    }

    // What changes is mostly what was reached last, or stands at the beginning. The child, or -1.
    int64_t findNearEnds(const TreeNode* child) const {
        constexpr uint32_t kReach = 32;
        for (uint32_t i = 0; i < std::min(count, kReach); ++i) {
            if (nodes[count - 1 - i] == child) return count - 1 - i;
            if (nodes[i] == child) return i;
        }
        return -1;
    }

    // Forgets the children from this one on.
    void cutBefore(const TreeNode* child, const TreeNode* previous) {
        int64_t position = findNearEnds(child);
        if (position < 0) {
            reset(parent);
        } else {
            keepUpTo(static_cast<uint32_t>(position), previous);
        }
    }
};

TreeIndex::~TreeIndex() { delete[] m_entries; }

TreeIndex::Entry* TreeIndex::find(const TreeNode* parent, const char* tag) {
    for (int i = 0; m_entries && i < kNumEntries; ++i) {
        if (m_entries[i].isFor(parent, tag)) return &m_entries[i];
    }
    return nullptr;
}

// Takes the place of the one that nobody has used for longest.
TreeIndex::Entry* TreeIndex::obtain(const TreeNode* parent, const char* tag) {
    if (!m_entries) m_entries = new (std::nothrow) Entry[kNumEntries];
    if (!m_entries) return nullptr;
    Entry* entry = find(parent, tag);
    if (!entry) {
        entry = m_entries;
        for (int i = 1; i < kNumEntries; ++i) {
            if (m_entries[i].lastUse < entry->lastUse) entry = &m_entries[i];
        }
        entry->reset(nullptr);
        if (!entry->tag.setString(tag)) return nullptr;
        entry->anyTag = !tag;
        entry->parent = parent;
    }
    entry->lastUse = ++m_clock;
    return entry;
}

TreeNode* TreeIndex::child(const TreeNode* parent, const char* tag, uint32_t n) {
    Entry* entry = obtain(parent, tag);
    if (entry && n < entry->count) return entry->nodes[n];

    uint32_t passed = entry ? entry->count : 0;
    TreeNode* child = entry && entry->scanned ? entry->scanned->getNextSibling() : parent->getFirstChild();
    for (; child; child = child->getNextSibling()) {
        bool fits = !tag || child->tagMatches(tag, false);
        if (entry && fits && !entry->append(child)) entry = nullptr;
        if (entry) entry->scanned = child;
        if (fits && passed++ == n) return child;
    }
    return nullptr;
}

int TreeIndex::count(const TreeNode* parent, const char* tag) {
    const int64_t known = m_tags.count(parent, tag);
    if (known >= 0) return static_cast<int>(known);
    child(parent, tag, UINT32_MAX);
    const Entry* entry = find(parent, tag);
    return entry && entry->scanned == parent->getLastChild() ? static_cast<int>(entry->count) : -1;
}

uint32_t TreeIndex::numberOf(const TreeNode* child) {
    Entry* entry = obtain(child->getParent(), nullptr);
    const TreeNode* known = entry ? entry->numbered : nullptr;
    uint32_t number = 0;
    if (known && child->getNextSibling() == known) {
        number = entry->number - 1;
    } else {
        const TreeNode* sibling = child;
        while (sibling != known && sibling->getPrevSibling()) {
            sibling = sibling->getPrevSibling();
            ++number;
        }
        if (sibling == known) number += entry->number;
    }
    if (entry) {
        entry->numbered = child;
        entry->number = number;
    }
    return number;
}

// ---- Changes ----

void TreeIndex::childLeaves(const TreeNode* child) {
    m_tags.childLeaves(child);
    for (int i = 0; m_entries && i < kNumEntries; ++i) {
        Entry& entry = m_entries[i];
        if (entry.parent != child->getParent()) continue;
        entry.numbered = nullptr;
        if (!child->getNextSibling() && entry.scanned != child) continue;
        if (entry.fits(child)) {
            entry.cutBefore(child, child->getPrevSibling());
        } else if (entry.scanned == child) {
            entry.scanned = child->getPrevSibling();
        }
    }
}

void TreeIndex::childCame(TreeNode* child) {
    m_tags.childCame(child);
    if (!child->getNextSibling()) return;
    for (int i = 0; m_entries && i < kNumEntries; ++i) {
        Entry& entry = m_entries[i];
        if (entry.parent != child->getParent()) continue;
        entry.numbered = nullptr;
        bool isBehind = !entry.scanned || entry.scanned == child->getPrevSibling();
        if (!isBehind && entry.fits(child)) entry.cutBefore(child->getNextSibling(), child->getPrevSibling());
    }
}

void TreeIndex::childLosesTag(const TreeNode* child) { m_tags.childLeaves(child); }

void TreeIndex::childGotTag(TreeNode* child) {
    if (child->getParent()) m_tags.childCame(child);
    for (int i = 0; m_entries && i < kNumEntries; ++i) {
        Entry& entry = m_entries[i];
        if (entry.parent && entry.parent == child->getParent() && !entry.anyTag) entry.reset(entry.parent);
    }
}

void TreeIndex::forget(const TreeNode* parent) {
    m_tags.forget(parent);
    for (int i = 0; m_entries && i < kNumEntries; ++i) {
        if (m_entries[i].parent == parent) m_entries[i].reset(parent);
    }
}

void TreeIndex::subtreeLeft(const void* document) {
    m_tags.subtreeLeft(document);
    for (int i = 0; m_entries && i < kNumEntries; ++i) {
        Entry& entry = m_entries[i];
        if (entry.parent && entry.parent->getInfo() != document) entry.reset(nullptr);
    }
}
