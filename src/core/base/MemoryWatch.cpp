#include "core/base/MemoryWatch.h"

#include <utility>

std::atomic<MemoryWatch::Process> MemoryWatch::s_process{kUnwatched};

static thread_local bool hasThreadLost = false;

bool MemoryWatch::begin() {
    Process expected = kUnwatched;
    return !s_process.compare_exchange_strong(expected, kWhole) && std::exchange(hasThreadLost, false);
}

bool MemoryWatch::isLost() { return hasThreadLost; }
void MemoryWatch::setLost(bool lost) { hasThreadLost = lost; }

void MemoryWatch::noteLoss() {
    if (process() == kUnwatched) return;
    hasThreadLost = true;
    s_process.store(kHasLost, std::memory_order_relaxed);
}
