#include "core/base/ZelvaneQSorter.h"

#include <algorithm>
#include <cstddef>

#include "core/strings/StringBuffer.h"

static const StringBuffer* textIn(const void* slot) {
    return slot ? *static_cast<const StringBuffer* const*>(slot) : nullptr;
}

int ZelvaneQSorter::compareSbAscending(const void* a, const void* b) {
    const StringBuffer* left = textIn(a);
    const StringBuffer* right = textIn(b);
    return left && right ? left->compare(right->getString()) : 0;
}

int ZelvaneQSorter::compareSbDescending(const void* a, const void* b) { return compareSbAscending(b, a); }

int ZelvaneQSorter::qsortCompare(int how, const void* a, const void* b) {
    if (how == 1) return compareSbAscending(a, b);
    if (how == 2) return compareSbDescending(a, b);
    return 0;
}

namespace {

// A heap sort: in place, and n log n steps at most, also for lists that an attacker made.
struct HeapSort {
    char* base;
    size_t size;
    int how;
    ZelvaneQSorter& sorter;

    char* at(size_t i) const { return base + i * size; }
    bool isBefore(size_t i, size_t j) const { return sorter.qsortCompare(how, at(i), at(j)) < 0; }
    void swap(size_t i, size_t j) const { std::swap_ranges(at(i), at(i) + size, at(j)); }

    // Brings the element at the top of a heap of n to its place. It mostly belongs near the bottom: so first the larger
    // children move up all the way, then it climbs, which takes half the comparisons of testing it at each level.
    void settle(size_t top, size_t n) const {
        size_t i = top;
        for (size_t child; (child = 2 * i + 1) < n; i = child) {
            if (child + 1 < n && isBefore(child, child + 1)) ++child;
            swap(i, child);
        }
        for (size_t parent; i > top && isBefore(parent = (i - 1) / 2, i); i = parent) swap(i, parent);
    }
};

}  // namespace

void zv_qsort(void* base, int count, int elementSize, int how, ZelvaneQSorter& sorter) {
    if (!base || count < 2 || elementSize < 1) return;
    HeapSort heap{static_cast<char*>(base), static_cast<size_t>(elementSize), how, sorter};
    size_t n = static_cast<size_t>(count);
    for (size_t i = n / 2; i-- > 0;) heap.settle(i, n);
    while (--n > 0) {
        heap.swap(0, n);
        heap.settle(0, n);
    }
}
