/*
 * Remembers, for a few pairs of parent and tag, the fitting children passed so far and the last
 * sibling looked at, so that the next search goes on from there. The entry for any tag also keeps
 * the number asked for last and, once searches have walked far enough, a table of all tags. An
 * entry that can't be had for lack of memory costs child, first and numberOf only a longer walk.
 * Entries hold bare pointers to nodes, so each change of a child list has to be reported, before
 * or after it as the method needs.
 */
#include "xml/tree/TreeIndex.h"

#include <algorithm>
#include <cstdlib>
#include <new>

#include "core/containers/FirstItems.h"
#include "core/containers/KeyedHash.h"
#include "xml/GrowArray.h"
#include "xml/tree/TreeNode.h"

static uint64_t hashOf(const char* tag) { return zvKeyedHash(tag, strlen(tag)); }

struct TreeIndex::Entry {
    using Tags = FirstItems<TreeNode>;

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

    // When it is for any tag: all of them, and as long as nobody needs that, the children that were passed for one.
    Tags* tags = nullptr;
    uint64_t passed = 0;

    ~Entry() {
        free(nodes);
        delete tags;
    }

    bool isFor(const TreeNode* wantedParent, const char* wantedTag) const {
        return parent == wantedParent && anyTag == !wantedTag && (anyTag || tag.equals(wantedTag));
    }
    bool fits(const TreeNode* child) const { return anyTag || child->tagMatches(tag.getString(), false); }

    void reset(const TreeNode* newParent) {
        parent = newParent;
        keepUpTo(0, nullptr);
        forgetTags();
    }
    void forgetTags() {
        delete tags;
        tags = nullptr;
        passed = 0;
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
        // With 100 children remembered, positions 99 to 68 and 0 to 31 are looked at. One at 50
        // isn't found, just like one that isn't in the list.
        constexpr uint32_t kReach = 32;
        for (uint32_t i = 0; i < std::min(count, kReach); ++i) {
            if (nodes[count - 1 - i] == child) return count - 1 - i;
            if (nodes[i] == child) return i;
        }
        return -1;
    }

    // Forgets the children from this one on.
    void cutBefore(const TreeNode* child, const TreeNode* previous) {
        // Found at position 5, the first five stay and `previous` becomes the last one looked at.
        // When it isn't found, its place is unknown, so all is dropped and the next search starts
        // at the first child.
        int64_t position = findNearEnds(child);
        keepUpTo(static_cast<uint32_t>(std::max<int64_t>(position, 0)), position < 0 ? nullptr : previous);
    }

    void addTag(TreeNode* child, Tags::Where where) {
        if (tags && !tags->add(hashOf(child->getTag()), child, where)) forgetTags();
    }

    bool knowsTags() {
        constexpr int kWalks = 8;  // to know them costs about as much
        // With 100 children the table is built once 800 were passed. addTag drops it again when
        // memory is short, which ends the loop.
        if (!tags && passed / kWalks >= static_cast<uint64_t>(parent->getNumChildren())) {
            tags = new (std::nothrow) Tags;
            for (TreeNode* child = parent->getFirstChild(); child && tags; child = child->getNextSibling())
                addTag(child, Tags::kAtEnd);
        }
        return tags != nullptr;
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
        // Freed before the tag is set, so that a failure leaves no entry that claims a parent with
        // a wrong tag.
        entry->reset(nullptr);
        if (!entry->tag.setString(tag)) return nullptr;
        entry->anyTag = !tag;
        entry->parent = parent;
    }
    entry->lastUse = ++m_clock;
    return entry;
}

// With three fitting children known and n = 5, the walk goes on behind `scanned` with passed = 3
// and returns the third one that fits from there.
TreeNode* TreeIndex::child(const TreeNode* parent, const char* tag, uint32_t n) {
    Entry* entry = obtain(parent, tag);
    if (entry && n < entry->count) return entry->nodes[n];

    uint32_t passed = entry ? entry->count : 0;
    TreeNode* child = entry && entry->scanned ? entry->scanned->getNextSibling() : parent->getFirstChild();
    for (; child; child = child->getNextSibling()) {
        bool fits = !tag || child->tagMatches(tag, false);
        // Without room for this child the entry stays at the one before, so that its list and
        // `scanned` still agree, and the walk goes on without it.
        if (entry && fits && !entry->append(child)) entry = nullptr;
        if (entry) entry->scanned = child;
        if (fits && passed++ == n) return child;
    }
    return nullptr;
}

TreeNode* TreeIndex::first(const TreeNode* parent, const char* tag) {
    Entry* const entry = obtain(parent, nullptr);
    Entry::Tags::Group* const group = entry && entry->knowsTags() ? entry->tags->find(hashOf(tag)) : nullptr;
    // A group may have lost its first child without a known successor; then the walk below finds
    // it and puts it there. Once the table exists, a tag without a group has no child at all.
    if (group && group->first) return group->first;
    if (entry && entry->tags && !group) return nullptr;
    TreeNode* child = parent->getFirstChild();
    uint32_t passed = 0;
    for (; child && !child->tagEquals(tag); child = child->getNextSibling()) ++passed;
    if (entry) entry->passed += passed;
    if (group) group->first = child;
    return child;
}

int TreeIndex::count(const TreeNode* parent, const char* tag) {
    const auto numChildren = static_cast<uint32_t>(parent->getNumChildren());
    const bool isOneOfMany = numChildren >= kManyChildren && !TreeNode::hasAnyPrefix(tag);
    if (Entry* const all = isOneOfMany ? obtain(parent, nullptr) : nullptr) {
        // A count would pass all children, so with their number unchanged the eighth at the latest
        // builds the table.
        all->passed += numChildren;
        if (all->knowsTags()) {
            const Entry::Tags::Group* const group = all->tags->find(hashOf(tag));
            return group ? static_cast<int>(group->count) : 0;
        }
    }
    // No child has this number, so the walk runs to the end and leaves all that fit in the entry.
    // When memory runs short, `scanned` stops before the last child and the answer is -1. Without
    // children both are null and it is 0.
    child(parent, tag, UINT32_MAX);
    const Entry* entry = find(parent, tag);
    return entry && entry->scanned == parent->getLastChild() ? static_cast<int>(entry->count) : -1;
}

// Walks back to the child numbered last or to the first one. If the last had number 40, the child
// three further on gets 3 + 40 = 43, and the one right before it gets 39 without a walk.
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

// The next one of that tag, if it is near.
static TreeNode* nextLike(const TreeNode* child) {
    // Null can also mean that the next one stands more than 32 siblings away.
    int reach = 32;
    TreeNode* next = child->getNextSibling();
    while (next && !next->tagEquals(child->getTag())) next = --reach > 0 ? next->getNextSibling() : nullptr;
    return next;
}

void TreeIndex::childLosesTag(const TreeNode* child) {
    Entry* const entry = find(child->getParent(), nullptr);
    if (entry && entry->tags) entry->tags->remove(hashOf(child->getTag()), child, nextLike(child));
}

void TreeIndex::childGotTag(TreeNode* child) {
    const TreeNode* const parent = child->getParent();
    for (int i = 0; m_entries && parent && i < kNumEntries; ++i) {
        Entry& entry = m_entries[i];
        if (entry.parent != parent) continue;
        // The child may have joined or left those of this tag at any place, so the list starts
        // anew. A list for any tag stays right, as the order is the same.
        if (!entry.anyTag) entry.keepUpTo(0, nullptr);
        const bool isFirst = parent->getFirstChild() == child, isLast = !child->getNextSibling();
        entry.addTag(child, isFirst ? Entry::Tags::kAtFront : isLast ? Entry::Tags::kAtEnd : Entry::Tags::kBetween);
    }
}

void TreeIndex::childLeaves(const TreeNode* child) {
    childLosesTag(child);
    for (int i = 0; m_entries && i < kNumEntries; ++i) {
        Entry& entry = m_entries[i];
        if (entry.parent != child->getParent()) continue;
        entry.numbered = nullptr;
        // A last child that isn't `scanned` has not been looked at yet, so the list can't contain
        // it.
        if (!child->getNextSibling() && entry.scanned != child) continue;
        if (entry.fits(child)) {
            entry.cutBefore(child, child->getPrevSibling());
        } else if (entry.scanned == child) {
            // The next search goes on from `scanned`, which must not stay on a child that leaves.
            entry.scanned = child->getPrevSibling();
        }
    }
}

void TreeIndex::childCame(TreeNode* child) {
    const TreeNode* const next = child->getNextSibling();
    for (int i = 0; m_entries && i < kNumEntries; ++i) {
        Entry& entry = m_entries[i];
        if (entry.parent != child->getParent()) continue;
        const bool isFirst = !child->getPrevSibling();
        entry.addTag(child, isFirst ? Entry::Tags::kAtFront : next ? Entry::Tags::kBetween : Entry::Tags::kAtEnd);
        // A child at the end shifts no number and lies behind all that was looked at.
        if (!next) continue;
        entry.numbered = nullptr;
        const bool isBehind = !entry.scanned || entry.scanned == child->getPrevSibling();
        if (!isBehind && entry.fits(child)) entry.cutBefore(next, child->getPrevSibling());
    }
}

void TreeIndex::forget(const TreeNode* parent) {
    for (int i = 0; m_entries && i < kNumEntries; ++i) {
        if (m_entries[i].parent == parent) m_entries[i].reset(parent);
    }
}

void TreeIndex::subtreeLeft(const void* document) {
    for (int i = 0; m_entries && i < kNumEntries; ++i) {
        Entry& entry = m_entries[i];
        // This asks the parents for their document, so it has to come after the move has changed
        // it.
        if (entry.parent && entry.parent->getInfo() != document) entry.reset(nullptr);
    }
}
