#include "xml/tree/TreeStream.h"

#include <algorithm>

#include "xml/tree/TreeNode.h"

size_t TreeStream::advance(TreeNode& current) {
    m_path.clear();
    for (const TreeNode* node = &current; node; node = node->getParent()) m_path.push_back(node);
    std::reverse(m_path.begin(), m_path.end());
    handOver(current.getLastChild());
    return m_path.size();
}

void TreeStream::finish() {
    m_path.clear();
    handOver(nullptr);
}

// Walks on from where the last call stopped: the reader is in m_open and has had its children up to m_last (null: none
// yet). enter() and leave() move both.
void TreeStream::handOver(const TreeNode* growing) {
    if (!m_open) {
        if (grows(&m_root, 0) && !m_root.getFirstChild()) return;
        enter(m_root);
    }
    while (m_open) {
        TreeNode* const next = m_last ? m_last->getNextSibling() : m_open->getFirstChild();
        if (!next) {
            if (grows(m_open, m_depth)) return;
            leave();
            continue;
        }
        // Whether an element is empty shows only at its first child.
        if (next == growing || (grows(next, m_depth + 1) && !next->getFirstChild())) return;
        TreeNode* const before = m_last;
        ++m_depth;
        enter(*next);
        if (before) before->removeAndDrop();  // only now, as the reader may look at it from its next sibling
    }
}

void TreeStream::enter(TreeNode& element) {
    m_open = &element;
    m_last = nullptr;
    if (!m_skipped && !m_reader.open(element)) m_skipped = &element;
}

void TreeStream::leave() {
    if (!m_skipped) m_reader.close(*m_open);
    if (m_skipped == m_open) m_skipped = nullptr;
    m_last = m_open;
    m_open = m_open->getParent();
    --m_depth;
}
