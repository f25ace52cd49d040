#pragma once

#include <atomic>

// Tells whether content was lost on this thread because memory was short. Buffers know that of themselves, but a text
// that was cut deep below looks like a shorter one to whoever gets it. So each exported call is watched: when something
// was lost it has failed, and no file takes the place of another.
//
// To find what is the thread's own takes longer than a short call may. So nobody looks there until the process loses
// something for the first time.
class MemoryWatch {
  public:
    MemoryWatch() : m_outerHasLost(process() != kWhole && begin()) {}
    ~MemoryWatch() {
        if (process() == kHasLost) setLost(m_outerHasLost);
    }
    MemoryWatch(const MemoryWatch&) = delete;
    MemoryWatch& operator=(const MemoryWatch&) = delete;

    static void noteLoss();
    // Passes on what an allocation has answered: a pointer, or whether there is room.
    template <class T>
    static T noted(T got) {
        if (!got) noteLoss();
        return got;
    }
    static bool hasLost() { return process() == kHasLost && isLost(); }  // since the innermost watch began

  private:
    enum Process : char { kUnwatched, kWhole, kHasLost };
    static Process process() { return s_process.load(std::memory_order_relaxed); }
    static bool begin();
    static bool isLost();
    static void setLost(bool lost);

    static std::atomic<Process> s_process;

    const bool m_outerHasLost;
};
