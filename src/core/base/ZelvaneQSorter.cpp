/*
 * Compares StringBuffer elements for the sort functions, by a code for the order.
 */
#include "core/base/ZelvaneQSorter.h"

#include "core/strings/StringBuffer.h"

static const StringBuffer* textIn(const void* slot) {
    // The slot holds a pointer to the text, hence the second dereference.
    return slot ? *static_cast<const StringBuffer* const*>(slot) : nullptr;
}

int ZelvaneQSorter::compareSbAscending(const void* a, const void* b) {
    const StringBuffer* left = textIn(a);
    const StringBuffer* right = textIn(b);
    return left && right ? left->compare(right->getString()) : 0;
}

// Swapping the arguments reverses the order and still leaves equal texts equal.
int ZelvaneQSorter::compareSbDescending(const void* a, const void* b) { return compareSbAscending(b, a); }

int ZelvaneQSorter::qsortCompare(int how, const void* a, const void* b) {
    if (how == 1) return compareSbAscending(a, b);
    if (how == 2) return compareSbDescending(a, b);
    // With an unknown code all elements are equal, so the stable sort changes nothing.
    return 0;
}
