#pragma once

#include <cstdint>

class TreeNode;

// Lets callers reach the children of a node by number or tag without walking to each from the first. It remembers what
// the parents that were asked for last have shown: the children that were passed, either all or those with a certain
// tag, and when many tags are asked for, the first child of each.
class TreeIndex {
  public:
    // Below these, walking is as good.
    static constexpr uint32_t kMinNumber = 16, kManyChildren = 64;

    TreeIndex() = default;
    ~TreeIndex();

    TreeIndex(const TreeIndex&) = delete;
    TreeIndex& operator=(const TreeIndex&) = delete;

    // A null tag stands for any. Null when there is no such child.
    TreeNode* child(const TreeNode* parent, const char* tag, uint32_t n);
    TreeNode* first(const TreeNode* parent, const char* tag);  // of no tag like "*:name"
    int count(const TreeNode* parent, const char* tag);        // -1 when memory is short
    uint32_t numberOf(const TreeNode* child);                  // among all children of its parent

    void childLeaves(const TreeNode* child);    // to be called before it does
    void childCame(TreeNode* child);            // after it did
    void childLosesTag(const TreeNode* child);  // before it does
    void childGotTag(TreeNode* child);          // after it did
    void forget(const TreeNode* parent);
    void subtreeLeft(const void* document);  // forgets the parents that don't belong to this document any more

  private:
    struct Entry;

    static constexpr int kNumEntries = 16;

    Entry* find(const TreeNode* parent, const char* tag);
    Entry* obtain(const TreeNode* parent, const char* tag);

    Entry* m_entries = nullptr;  // an array of kNumEntries
    uint32_t m_clock = 0;
};
