/*
 * Enters the critical sections of the documents that one or two nodes belong to. A node may change
 * its document during the wait, so both constructors compare again afterwards; if a node has
 * moved, they leave and start over.
 */
#include "xml/tree/TreeLock.h"

#include <functional>
#include <utility>

#include "xml/tree/TreeNode.h"

TreeLock::TreeLock(const TreeNode* node) {
    while (node) {
        m_first = node->m_info.load(std::memory_order_acquire);
        if (m_first) m_first->enterCriticalSection();
        if (node->info() == m_first) return;
        unlock();
    }
}

TreeLock::TreeLock(const TreeNode* a, const TreeNode* b) {
    if (!a || !b) return;
    for (;;) {
        m_first = a->m_info.load(std::memory_order_acquire);
        m_second = b->m_info.load(std::memory_order_acquire);
        // One document is entered once and left once.
        if (m_first == m_second) m_second = nullptr;
        // Threads that want the same pair enter it in address order, whichever node is named
        // first.
        if (m_second && std::less<TreeInfo*>()(m_second, m_first)) std::swap(m_first, m_second);
        if (m_first) m_first->enterCriticalSection();
        if (m_second) m_second->enterCriticalSection();

        TreeInfo* infoA = a->info();
        TreeInfo* infoB = b->info();
        bool stayed = m_second ? (infoA == m_first && infoB == m_second) || (infoA == m_second && infoB == m_first)
                               : infoA == m_first && infoB == m_first;
        if (stayed) return;
        unlock();
    }
}

TreeLock::~TreeLock() { unlock(); }

void TreeLock::unlock() {
    if (m_second) m_second->leaveCriticalSection();
    if (m_first) m_first->leaveCriticalSection();
}
