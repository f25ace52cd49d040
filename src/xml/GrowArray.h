#pragma once

#include <cstddef>
#include <cstdlib>

#include "core/base/MemoryWatch.h"

// Makes room for one more element in an array from malloc. False when memory is short: then it is as it was.
template <class Item>
bool growArray(Item*& items, size_t size, size_t& capacity) {
    constexpr size_t kFirstCapacity = 16;
    if (size < capacity) return true;
    size_t grownCapacity = capacity ? 2 * capacity : kFirstCapacity;
    void* grown = realloc(static_cast<void*>(items), grownCapacity * sizeof(Item));
    if (!MemoryWatch::noted(grown)) return false;
    items = static_cast<Item*>(grown);
    capacity = grownCapacity;
    return true;
}
