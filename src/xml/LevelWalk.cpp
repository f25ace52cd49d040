#include "xml/LevelWalk.h"

#include <cstdlib>
#include <cstring>

#include "xml/TreeNode.h"

LevelWalk::~LevelWalk() { free(m_parents); }

TreeNode* LevelWalk::next() {
    TreeNode* last = m_current;
    m_current = nullptr;
    if (!last) {
        if (!m_started) m_current = m_start;
        m_started = true;
        return m_current;
    }
    if (!m_skip && last->getFirstChild() && !pushParent(last)) return nullptr;
    m_skip = false;
    if (last != m_start) m_current = last->getNextSibling();
    if (!m_current && m_head < m_tail) m_current = m_parents[m_head++]->getFirstChild();
    return m_current;
}

bool LevelWalk::pushParent(TreeNode* node) {
    constexpr size_t kFirstCapacity = 32;
    if (m_tail == m_capacity && m_head > m_capacity / 2) {
        memmove(m_parents, m_parents + m_head, (m_tail - m_head) * sizeof(TreeNode*));
        m_tail -= m_head;
        m_head = 0;
    }
    if (m_tail == m_capacity) {
        size_t capacity = m_capacity ? 2 * m_capacity : kFirstCapacity;
        void* grown = realloc(m_parents, capacity * sizeof(TreeNode*));
        if (!grown) return false;
        m_parents = static_cast<TreeNode**>(grown);
        m_capacity = capacity;
    }
    m_parents[m_tail++] = node;
    return true;
}
