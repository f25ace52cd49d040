#pragma once

class TreeInfo;
class TreeNode;

// Holds, for the length of a scope, the lock of the document that a node belongs to. Another thread may move the node
// to another document until the lock is there; so look at nothing in the tree before. The caller's handle keeps the
// node alive.
class TreeLock {
  public:
    explicit TreeLock(const TreeNode* node);
    // Both documents, in an order that cannot lead to a deadlock, provided that the thread holds neither yet.
    TreeLock(const TreeNode* a, const TreeNode* b);
    ~TreeLock();

    TreeLock(const TreeLock&) = delete;
    TreeLock& operator=(const TreeLock&) = delete;

  private:
    void unlock();

    TreeInfo* m_first = nullptr;
    TreeInfo* m_second = nullptr;  // null when it's one document
};
