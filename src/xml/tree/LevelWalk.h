#pragma once

#include <cstddef>

class TreeNode;

// Visits a node, its children, its grandchildren and so on, each level in document order. What is below the node
// visited last may change between two steps; other children may not come or go.
class LevelWalk {
  public:
    explicit LevelWalk(TreeNode* start) : m_start(start) {}
    ~LevelWalk();

    LevelWalk(const LevelWalk&) = delete;
    LevelWalk& operator=(const LevelWalk&) = delete;

    TreeNode* next();                       // null at the end, and when memory is short
    void skipChildren() { m_skip = true; }  // of the node visited last
    TreeNode* start() const { return m_start; }
    TreeNode* current() const { return m_current; }  // the node visited last; null before the first and at the end

  private:
    bool pushParent(TreeNode* node);

    TreeNode* m_start;
    TreeNode* m_current = nullptr;
    bool m_started = false;
    bool m_skip = false;
    // Visited nodes whose children come later: those from m_head to m_tail.
    TreeNode** m_parents = nullptr;
    size_t m_head = 0;
    size_t m_tail = 0;
    size_t m_capacity = 0;
};
