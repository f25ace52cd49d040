#pragma once

#include <cstdint>

#include "xml/tree/TreeTags.h"

class TreeNode;

// Lets callers reach the children of a node by number, one after the other, without walking to each from the first. For
// the parents that were asked for last, it remembers the children that it passed, either all or those with a certain
// tag.
class TreeIndex {
  public:
    static constexpr uint32_t kMinNumber = 16;  // below it, walking is as good

    TreeIndex() = default;
    ~TreeIndex();

    TreeIndex(const TreeIndex&) = delete;
    TreeIndex& operator=(const TreeIndex&) = delete;

    // A null tag stands for any. Null when there is no such child.
    TreeNode* child(const TreeNode* parent, const char* tag, uint32_t n);
    int count(const TreeNode* parent, const char* tag);  // -1 when memory is short
    uint32_t numberOf(const TreeNode* child);            // among all children of its parent
    TreeTags& tags() { return m_tags; }

    void childLeaves(const TreeNode* child);    // to be called before it does
    void childCame(TreeNode* child);            // after it did
    void childLosesTag(const TreeNode* child);  // before it does
    void childGotTag(TreeNode* child);          // after it did
    void forget(const TreeNode* parent);
    void subtreeLeft(const void* document);  // forgets the parents that don't belong to this document any more

  private:
    struct Entry;

    static constexpr int kNumEntries = 8;

    Entry* find(const TreeNode* parent, const char* tag);
    Entry* obtain(const TreeNode* parent, const char* tag);

    Entry* m_entries = nullptr;  // an array of kNumEntries
    uint32_t m_clock = 0;
    TreeTags m_tags;
};
