#pragma once

#include <cstdint>

class TreeNode;

// Finds the first child with a tag without walking to it, for the parents with many children that were asked often of
// late. Its owner tells it of every change of a child list. `first` takes no tag of the form "*:name".
class TreeTags {
  public:
    static constexpr uint32_t kManyChildren = 64;  // below it, walking is as good

    TreeTags() = default;
    ~TreeTags();
    TreeTags(const TreeTags&) = delete;
    TreeTags& operator=(const TreeTags&) = delete;

    TreeNode* first(const TreeNode* parent, const char* tag);  // null when there is none
    int64_t count(const TreeNode* parent, const char* tag);    // -1: the caller has to walk

    void childLeaves(const TreeNode* child);  // or loses its tag: to be called before it does
    void childCame(TreeNode* child);          // or got its tag: after it did
    void forget(const TreeNode* parent);
    void subtreeLeft(const void* document);  // as in TreeIndex

  private:
    struct Entry;

    static constexpr int kNumEntries = 8;

    Entry* find(const TreeNode* parent) const;
    Entry* obtain(const TreeNode* parent);

    Entry* m_entries = nullptr;  // an array of kNumEntries
    uint32_t m_clock = 0;
};
