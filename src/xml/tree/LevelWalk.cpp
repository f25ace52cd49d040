/*
 * Walks a tree level by level from m_start, with a queue of the parents whose children are still
 * to come; next gives null at the end and when the queue can't grow.
 */
#include "xml/tree/LevelWalk.h"

#include <cstdlib>
#include <cstring>

#include "xml/GrowArray.h"
#include "xml/tree/TreeNode.h"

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
    // Siblings of the start lie outside the walk.
    if (last != m_start) m_current = last->getNextSibling();
    if (!m_current && m_head < m_tail) m_current = m_parents[m_head++]->getFirstChild();
    return m_current;
}

bool LevelWalk::pushParent(TreeNode* node) {
    // Reuses the room of parents already taken before asking for more.
    if (m_tail == m_capacity && m_head > m_capacity / 2) {
        memmove(m_parents, m_parents + m_head, (m_tail - m_head) * sizeof(TreeNode*));
        m_tail -= m_head;
        m_head = 0;
    }
    if (!growArray(m_parents, m_tail, m_capacity)) return false;
    m_parents[m_tail++] = node;
    return true;
}
