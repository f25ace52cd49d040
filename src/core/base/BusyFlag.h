#pragma once

#include <atomic>

// Raises a flag for the length of a scope, unless somebody else has: then it is false, and leaves the flag alone.
class BusyFlag {
  public:
    explicit BusyFlag(std::atomic<bool>& flag) : m_flag(flag.exchange(true) ? nullptr : &flag) {}
    ~BusyFlag() {
        if (m_flag) m_flag->store(false, std::memory_order_release);
    }
    BusyFlag(const BusyFlag&) = delete;
    BusyFlag& operator=(const BusyFlag&) = delete;

    explicit operator bool() const { return m_flag != nullptr; }

  private:
    std::atomic<bool>* m_flag;
};
