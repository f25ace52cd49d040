#pragma once

#include <cstddef>
#include <cstdint>

// The attributes of an element, one behind the other in one block of memory.
struct TreeAttributes {
    struct Item {
        uint32_t nameSize;
        uint32_t valueSize;

        // Both end in a zero byte.
        const char* name() const { return reinterpret_cast<const char*>(this + 1); }
        const char* value() const { return name() + nameSize + 1; }
        size_t size() const { return itemSize(nameSize, valueSize); }
        Item* next() { return reinterpret_cast<Item*>(reinterpret_cast<char*>(this) + size()); }
        const Item* next() const { return const_cast<Item*>(this)->next(); }
        bool isNamed(const char* text, size_t size) const;
    };

    uint32_t capacity;  // bytes behind this header
    uint32_t used;
    uint32_t count;
    // Of the item that was asked for by its number last, since callers go from one to the next.
    mutable uint32_t lastNumber;
    mutable uint32_t lastOffset;

    static size_t itemSize(size_t nameSize, size_t valueSize) {
        return (sizeof(Item) + nameSize + 1 + valueSize + 1 + 3) & ~size_t{3};
    }

    Item* begin() { return reinterpret_cast<Item*>(this + 1); }
    Item* end() { return reinterpret_cast<Item*>(reinterpret_cast<char*>(this + 1) + used); }
    const Item* begin() const { return const_cast<TreeAttributes*>(this)->begin(); }
    const Item* end() const { return const_cast<TreeAttributes*>(this)->end(); }
    bool holds(const char* text) const {
        return text >= reinterpret_cast<const char*>(begin()) && text < reinterpret_cast<const char*>(end());
    }
    const Item* find(const char* name, size_t size) const;  // null when there is none
    const Item* at(int i) const;                            // likewise
    bool remove(const char* name, size_t size);             // all of that name
    void lowercaseNames();
    void setEnd(const void* newEnd);  // after items before it were moved
};
