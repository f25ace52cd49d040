#pragma once

#include <atomic>
#include <cstdint>

#include "core/base/SystemLock.h"

// What a method has done so far, as long as that is no more than to open and leave contexts, to succeed and to end.
// Most short calls do just that, and nobody reads their log: so it is written only when somebody does, or another entry
// comes.
//
// The thread that runs the method changes this without a lock. Any other may take it at any moment, to write it. Then
// it is gone, and each change answers false: what the method does has to be written from there on.
class UnwrittenMethod {
  public:
    enum Header : uint8_t { kNone, kWholeHeader, kVersionOnly };
    // Aligned, or Clang would need libatomic.
    struct alignas(uint32_t) State {
        Header header = kNone;  // kNone: there is nothing to write
        bool hasSucceeded = false;
        bool hasEnded = false;
        uint8_t numContexts = 0;  // that are open
    };

    // All names must be literals: only their addresses are kept.
    void begin(const char* name, Header header, int progLang) {
        m_name.store(name, std::memory_order_relaxed);
        m_progLang.store(progLang, std::memory_order_relaxed);
        m_state.store({header, false, false, 0}, std::memory_order_release);
    }
    void forget() { m_state.store({}, std::memory_order_relaxed); }

    bool succeed() {
        const State before = state();
        State after = before;
        after.hasSucceeded = true;
        return isOutside(before) && !before.hasSucceeded && replace(before, after);
    }
    bool end() {
        const State before = state();
        State after = before;
        after.hasEnded = true;
        return isOutside(before) && replace(before, after);
    }
    bool enter(const char* context) {
        const State before = state();
        if (before.header == kNone || before.hasSucceeded || before.hasEnded || before.numContexts == kMostContexts)
            return false;
        m_contexts[before.numContexts].store(context, std::memory_order_relaxed);
        State after = before;
        ++after.numContexts;
        return replace(before, after);
    }
    bool leave() {  // and no trace remains of the context
        const State before = state();
        if (before.numContexts == 0) return false;
        State after = before;
        --after.numContexts;
        return replace(before, after);
    }

    bool isThere() const { return state().header != kNone; }
    State take() { return m_state.exchange({}, std::memory_order_acquire); }
    // Of the one that was taken.
    const char* name() const { return m_name.load(std::memory_order_relaxed); }
    int progLang() const { return m_progLang.load(std::memory_order_relaxed); }
    const char* context(int i) const { return m_contexts[i].load(std::memory_order_relaxed); }

  private:
    static constexpr int kMostContexts = 7;

    State state() const { return m_state.load(std::memory_order_relaxed); }
    static bool isOutside(const State& state) {
        return state.header != kNone && !state.hasEnded && state.numContexts == 0;
    }
    bool replace(State before, State after) {
        if (!processHasOneThread()) return m_state.compare_exchange_strong(before, after, std::memory_order_release);
        m_state.store(after, std::memory_order_relaxed);
        return true;
    }

    std::atomic<State> m_state{State()};
    std::atomic<int> m_progLang{0};
    std::atomic<const char*> m_name{nullptr};
    std::atomic<const char*> m_contexts[kMostContexts];
};
