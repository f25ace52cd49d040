#pragma once

#include <atomic>

#include "core/base/OptThreadSafe.h"

class ZelvaneObject;

// First in, first out. The queue owns none of the objects, and null may be queued too. After makeThreadSafe, threads
// may share it.
class _zvQueue : public OptThreadSafe {
  public:
    _zvQueue() = default;
    ~_zvQueue() override;

    bool push(ZelvaneObject* object);  // false when memory is short
    ZelvaneObject* pop();              // null when empty
    ZelvaneObject* peek() const;
    void discard();  // drops the oldest
    bool hasObjects() const { return m_head.load(std::memory_order_relaxed) != nullptr; }
    int queueSize() const;
    int heapUsage() const;

  private:
    struct Node;

    std::atomic<Node*> m_head{nullptr};  // the oldest
    Node* m_tail = nullptr;
};
