#include "core/base/MemoryWatch.h"

#include <utility>

static thread_local char current = 0;

MemoryWatch::State MemoryWatch::replaceState(State state) {
    return static_cast<State>(std::exchange(current, static_cast<char>(state)));
}
void MemoryWatch::noteLoss() {
    if (current != kUnwatched) current = kLost;
}
bool MemoryWatch::hasLost() { return current == kLost; }
