#include "core/base/MemoryWatch.h"

#include <utility>

#include "core/base/MemoryState.h"

static thread_local MemoryState state;

MemoryState& MemoryState::ofThread() { return state; }

MemoryWatch::State MemoryWatch::replaceState(State next) {
    return static_cast<State>(std::exchange(state.value, static_cast<MemoryState::Value>(next)));
}
void MemoryWatch::noteLoss() {
    if (state.value != MemoryState::kUnwatched) state.value = MemoryState::kLost;
}
bool MemoryWatch::hasLost() { return state.value == MemoryState::kLost; }
