#include <algorithm>

#include "core/base/ZelvaneQSorter.h"

// A merge sort: its time is bounded for lists that an attacker made too, and it stays inside them when null elements or
// a comparison contradict the order, which std::sort wouldn't.
template <class Slot>
static void sortSlots(Slot* slots, int count, int how, ZelvaneQSorter& sorter) {
    if (!slots || count < 2) return;
    std::stable_sort(slots, slots + count,
                     [&](const Slot& a, const Slot& b) { return sorter.qsortCompare(how, &a, &b) < 0; });
}

void zv_qsort(ZelvaneObject** elements, int count, int how, ZelvaneQSorter& sorter) {
    sortSlots(elements, count, how, sorter);
}

void zv_qsort(int* numbers, int count, int how, ZelvaneQSorter& sorter) { sortSlots(numbers, count, how, sorter); }
