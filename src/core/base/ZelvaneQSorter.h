#pragma once

class ZelvaneObject;

// Gives sorting its comparison. `how` says which order is wanted; a and b are the addresses of two elements of the
// sorted array, which are object pointers or numbers. Below 0: a comes first.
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

// Sort in place; equal elements keep their order. The time is bounded whatever the data, and a comparison that
// contradicts itself does no harm.
void zv_qsort(ZelvaneObject** elements, int count, int how, ZelvaneQSorter& sorter);
void zv_qsort(int* numbers, int count, int how, ZelvaneQSorter& sorter);
