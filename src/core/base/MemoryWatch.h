#pragma once

// Tells whether content was lost on this thread because memory was short. Buffers know that of themselves, but a text
// that was cut deep below looks like a shorter one to whoever gets it. So each exported call is watched: when something
// was lost it has failed, and no file takes the place of another.
class MemoryWatch {
  public:
    MemoryWatch() : m_outer(replaceState(kWhole)) {}
    ~MemoryWatch() { replaceState(m_outer); }
    MemoryWatch(const MemoryWatch&) = delete;
    MemoryWatch& operator=(const MemoryWatch&) = delete;

    static void noteLoss();
    // Passes on what an allocation has answered: a pointer, or whether there is room.
    template <class T>
    static T noted(T got) {
        if (!got) noteLoss();
        return got;
    }
    static bool hasLost();  // since the innermost watch began; false when there is none

  private:
    enum State : char { kUnwatched, kWhole, kLost };
    static State replaceState(State state);

    const State m_outer;
};
