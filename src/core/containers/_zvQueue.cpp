/*
 * A first-in, first-out queue of object pointers in a singly linked list under one lock. pop and
 * the destructor call methods that take the lock again, so it must allow the same thread to enter
 * repeatedly. The queue owns its nodes but not the objects: discarding a node leaves its object
 * alone.
 */
#include "core/containers/_zvQueue.h"

#include <new>

#include "core/base/CritSecExitor.h"
#include "core/base/ZelvaneObject.h"

struct _zvQueue::Node {
    ZelvaneObject* object;
    Node* next;
};

_zvQueue::~_zvQueue() {
    CritSecExitor lock(m_lock);
    while (hasObjects()) discard();
}

bool _zvQueue::push(ZelvaneObject* object) {
    auto* node = new (std::nothrow) Node{object, nullptr};
    if (!node) return false;
    CritSecExitor lock(m_lock);
    // m_tail means something only while there are nodes, because discard doesn't reset it after
    // the last one.
    if (hasObjects())
        m_tail->next = node;
    else
        m_head = node;
    m_tail = node;
    return true;
}

ZelvaneObject* _zvQueue::pop() {
    CritSecExitor lock(m_lock);
    // One lock spans both steps, so no two threads get the same node.
    ZelvaneObject* object = peek();
    discard();
    return object;
}

ZelvaneObject* _zvQueue::peek() const {
    CritSecExitor lock(m_lock);
    const Node* head = m_head;
    return head ? head->object : nullptr;
}

void _zvQueue::discard() {
    CritSecExitor lock(m_lock);
    Node* head = m_head;
    if (!head) return;
    m_head = head->next;
    delete head;
}

int _zvQueue::queueSize() const {
    CritSecExitor lock(m_lock);
    int size = 0;
    for (const Node* node = m_head; node; node = node->next) ++size;
    return size;
}

int _zvQueue::heapUsage() const {
    CritSecExitor lock(m_lock);
    size_t usage = 0;
    for (const Node* node = m_head; node; node = node->next)
        usage += sizeof *node + static_cast<size_t>(node->object ? node->object->heapUsage() : 0);
    return static_cast<int>(usage);
}
