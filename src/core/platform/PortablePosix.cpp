#include <sys/mman.h>

#include <cstdint>
#include <cstdlib>

#include "core/platform/Portable.h"

// Gives the advice for the whole pages of that size that lie in the block.
static void advise(const void* block, size_t size, uintptr_t pageSize, int advice) {
    const uintptr_t first = (reinterpret_cast<uintptr_t>(block) + pageSize - 1) & ~(pageSize - 1);
    const uintptr_t end = (reinterpret_cast<uintptr_t>(block) + size) & ~(pageSize - 1);
    if (first < end) madvise(reinterpret_cast<void*>(first), end - first, advice);
}

void preferHugePages(void* block, size_t size) { advise(block, size, kHugePageSize, MADV_HUGEPAGE); }

void* allocateHugePages(size_t size) {
    void* block = aligned_alloc(kHugePageSize, size);
    if (block) preferHugePages(block, size);
    return block;
}

void discardPages(const void* unused, size_t size) {
    constexpr uintptr_t kPage = 1 << 16;  // at least that of any system
    advise(unused, size, kPage, MADV_DONTNEED);
}
