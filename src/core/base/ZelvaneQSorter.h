#pragma once

// Gives sorting its comparison. `how` says which order is wanted; a and b point at two slots of the sorted array, so
// each is the address of an element pointer. Below 0: a comes first.
class ZelvaneQSorter {
  public:
    ZelvaneQSorter() = default;

    // Arrays of StringBuffer pointers: 1 sorts ascending by bytes, 2 descending. Derived classes add codes from 10 up.
    virtual int qsortCompare(int how, const void* a, const void* b);
    virtual ~ZelvaneQSorter() = default;

    ZelvaneQSorter(const ZelvaneQSorter&) = delete;
    ZelvaneQSorter& operator=(const ZelvaneQSorter&) = delete;

    // A null element equals every other.
    static int compareSbAscending(const void* a, const void* b);
    static int compareSbDescending(const void* a, const void* b);
};

// Sorts `count` elements of `elementSize` bytes in place. Equal elements may end in any order. The time is bounded
// whatever the data, and a comparison that contradicts itself does no harm.
void zv_qsort(void* base, int count, int elementSize, int how, ZelvaneQSorter& sorter);
