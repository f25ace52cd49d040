#pragma once

#include <mutex>

// A lock that the whole process shares, made by lasting(). A fork waits until it has them all, so that the child finds
// them free, and whole what they guard. Hold one briefly, and never while the application is called. A std::once_flag
// needs none: the child begins anew what was under way.
class ProcessLock : public std::mutex {
  public:
    ProcessLock();

    // Before and after a fork.
    static void takeAll();
    static void releaseAll(bool inChild);

  private:
    // Frees what the parent's other threads have left there. The child has one thread then, and holds this lock.
    virtual void forgetParent() {}
    static ProcessLock* takeFreeOnes(const ProcessLock* own);

    ProcessLock* const m_next;
};
