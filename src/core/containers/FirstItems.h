#pragma once

#include <cstdint>
#include <cstdlib>

// For a long list whose items have names: the first item of each name, and how many there are, at some 40 bytes a name.
// Names come as their zvKeyedHash; two are taken for the same once in 10^19 pairs.
//
// Its owner tells it of every change, serialises access, and drops it when memory is short.
template <typename Item>
class FirstItems {
  public:
    struct Group {
        uint64_t hash;
        Item* first;     // null when only a look at the list can tell; whoever looks puts it here
        uint32_t count;  // 0 in a free place
    };

    FirstItems() = default;
    ~FirstItems() { clear(); }
    FirstItems(const FirstItems&) = delete;
    FirstItems& operator=(const FirstItems&) = delete;

    void clear() {
        free(m_groups);
        m_groups = nullptr;
        m_size = m_used = 0;
    }

    Group* find(uint64_t hash) const {  // or null
        Group* group = m_groups ? placeOf(hash) : nullptr;
        return group && group->count ? group : nullptr;
    }

    enum Where { kAtEnd, kAtFront, kBetween };
    bool add(uint64_t hash, Item* item, Where where) {  // false when memory is short
        if ((m_used + 1) * 4 > m_size * 3 && !grow()) return false;
        Group* group = placeOf(hash);
        if (group->count == 0) {
            *group = {hash, item, 0};
            ++m_used;
        } else if (where != kAtEnd) {
            group->first = where == kAtFront ? item : nullptr;
        }
        ++group->count;
        return true;
    }

    // `next` is the one behind the item that has the same name, or null when the caller doesn't know it.
    void remove(uint64_t hash, const Item* item, Item* next) {
        Group* group = find(hash);
        if (!group) return;
        if (group->first == item) group->first = next;
        if (--group->count == 0) erase(group);
    }

  private:
    Group* placeOf(uint64_t hash) const {
        uint64_t i = hash & (m_size - 1);
        while (m_groups[i].count && m_groups[i].hash != hash) i = (i + 1) & (m_size - 1);
        return m_groups + i;
    }

    bool grow() {
        Group* old = m_groups;
        const uint64_t oldSize = m_size;
        const uint64_t size = oldSize ? oldSize * 2 : 64;
        auto* groups = static_cast<Group*>(calloc(size, sizeof(Group)));
        if (!groups) return false;
        m_groups = groups;
        m_size = size;
        for (uint64_t i = 0; i < oldSize; ++i) {
            if (old[i].count) *placeOf(old[i].hash) = old[i];
        }
        free(old);
        return true;
    }

    void erase(Group* hole) {
        const uint64_t mask = m_size - 1;
        auto at = static_cast<uint64_t>(hole - m_groups);
        // Later groups of the run move up when the hole would cut them off from where their search starts.
        for (uint64_t i = (at + 1) & mask; m_groups[i].count; i = (i + 1) & mask) {
            if (((i - m_groups[i].hash) & mask) < ((i - at) & mask)) continue;
            m_groups[at] = m_groups[i];
            at = i;
        }
        m_groups[at].count = 0;
        --m_used;
    }

    Group* m_groups = nullptr;  // a power of two of places
    uint64_t m_size = 0;
    uint64_t m_used = 0;
};
