#include "support/ShortMemory.h"

#include <cerrno>
#include <new>

static thread_local int left = -1;  // allocations that still succeed; below 0 there is no limit
static thread_local bool refused = false;
static thread_local bool recovers = false;

ShortMemory::ShortMemory(int n, Refusal refusal) {
    left = n;
    recovers = refusal == kOne;
    refused = false;
}

ShortMemory::~ShortMemory() { left = -1; }

bool ShortMemory::wasShort() const { return refused; }

static bool isShort() {
    if (left > 0)
        --left;
    else if (left == 0) {
        refused = true;
        if (recovers) left = -1;
        errno = ENOMEM;  // as malloc has it
        return true;
    }
    return false;
}

void* operator new(std::size_t n, const std::nothrow_t&) noexcept {
    try {
        return isShort() ? nullptr : operator new(n);
    } catch (...) {
        return nullptr;
    }
}

void* operator new[](std::size_t n, const std::nothrow_t&) noexcept {
    try {
        return isShort() ? nullptr : operator new[](n);
    } catch (...) {
        return nullptr;
    }
}
