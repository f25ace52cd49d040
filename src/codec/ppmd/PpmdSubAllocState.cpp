/*
 * Manages the heap by offsets, where 0 means no block. start gets the memory, and reset must lay
 * it out before anything is allocated. Requests go to the free list of their class, then to the
 * gap between blocks and contexts, and last to allocUnitsRare, which splits larger blocks, merges
 * neighbours or takes room from the text. The functions at the end move the border between text
 * and blocks upwards instead.
 */
#include "codec/ppmd/PpmdSubAllocState.h"

#include <algorithm>
#include <cstring>

#include "core/strings/chars/CStrings.h"

static constexpr unsigned int kClasses = PpmdTables::kClasses, kLargest = PpmdTables::kLargest;

bool PpmdSubAllocState::start(unsigned int megabytes) {
    const uint32_t size = megabytes << 20;
    // m_size is set only once the allocation has succeeded, so a failed start is tried again by
    // the next call.
    if (size == m_size) return true;
    stop();
    m_heap = zvNewUnsignedChar(size);
    if (!m_heap) return false;
    m_size = size;
    return true;
}

void PpmdSubAllocState::stop() {
    delete[] m_heap;
    m_heap = nullptr;
    m_size = 0;
}

void PpmdSubAllocState::reset() {
    memset(m_free, 0, sizeof m_free);
    m_glueCount = m_glueRounds = 0;
    m_text = 0;
    m_hiUnit = m_size;
    // Counted in whole units from the end: of 10485760 bytes, blocks and contexts get 9174984, and
    // the text the first 1310776. No block can thus lie at 0.
    m_unitsStart = m_loUnit = m_hiUnit - m_size / 8 / kUnit * 7 * kUnit;
}

// Puts up to 128 units back into the lists: in one block, or in one of the next smaller size and the few left over.
void PpmdSubAllocState::freeRun(uint32_t block, unsigned int units) {
    unsigned int sizeClass = classOf(units);
    if (unitsOf(sizeClass) != units) {
        --sizeClass;
        const unsigned int first = unitsOf(sizeClass);
        // The rest must fit a class exactly, since free records the size of the class. If there
        // are classes for 4 and 6 units but none for 5, 5 become 4 and 1.
        free(block + first * kUnit, classOf(units - first));
    }
    free(block, sizeClass);
}

void PpmdSubAllocState::split(uint32_t block, unsigned int sizeClass, unsigned int newClass) {
    freeRun(block + unitsOf(newClass) * kUnit, unitsOf(sizeClass) - unitsOf(newClass));
}

void PpmdSubAllocState::glueFreeBlocks() {
    // Blocks may reach up to the room that was never handed out.
    if (m_loUnit != m_hiUnit) node(m_loUnit)->stamp = 0;

    uint32_t merged = 0;
    uint32_t* last = &merged;
    for (FreeList& list : m_free) {
        for (uint32_t at = list.head; at != 0; at = node(at)->next) {
            PpmdBlkNode* const block = node(at);
            if (block->units == 0) continue;  // part of another one by now
            *last = at;
            last = &block->next;
            // A node is as large as a unit, so adding units to the pointer leads to the neighbour.
            // Absorbed blocks get 0 units, by which both loops know them.
            for (PpmdBlkNode* next = block + block->units; next->stamp == kFreeStamp; next = block + block->units) {
                block->units += next->units;
                next->units = 0;
            }
        }
        list = {0, 0};
    }
    *last = 0;

    for (uint32_t at = merged, next; at != 0; at = next) {
        // Read before free writes a list link into the same node.
        next = node(at)->next;
        unsigned int units = node(at)->units;
        // A block already chained may have been absorbed by one from a later list.
        if (units == 0) continue;
        for (; units > kLargest; units -= kLargest, at += kLargest * kUnit) free(at, kClasses - 1);
        freeRun(at, units);
    }
    m_glueCount = 1u << (13 + m_glueRounds);
    if (m_gluing == kAfterSearch && m_glueRounds < 18) ++m_glueRounds;
}

// For when neither a free block of the size nor unused room is left.
uint32_t PpmdSubAllocState::allocUnitsRare(unsigned int sizeClass) {
    if (m_gluing == kBeforeSearch && m_glueCount == 0) {
        glueFreeBlocks();
        if (m_free[sizeClass].head) return take(sizeClass);
    }
    for (;;) {
        for (unsigned int larger = sizeClass + 1; larger < kClasses; ++larger) {
            if (!m_free[larger].head) continue;
            const uint32_t block = take(larger);
            split(block, larger, sizeClass);
            return block;
        }
        // Each failed search counts down to the next merging. After reset the count is 0, so the
        // first one merges at once; with kAfterSearch the waits then double from 8192 up to 2^31,
        // the largest that fits.
        if (m_glueCount-- != 0 || m_gluing == kBeforeSearch) break;
        glueFreeBlocks();
        if (m_free[sizeClass].head) return take(sizeClass);
    }
    const uint32_t size = unitsOf(sizeClass) * kUnit;
    // The comparison is strict because addText needs m_text to stay below m_unitsStart.
    return m_unitsStart - m_text > size ? m_unitsStart -= size : 0;
}

uint32_t PpmdSubAllocState::grow(uint32_t block, unsigned int units) {
    const unsigned int oldClass = classOf(units), newClass = classOf(units + 1);
    if (oldClass == newClass) return block;
    const uint32_t larger = allocUnits(newClass);
    if (larger == 0) return 0;
    // The copy must come before free, which overwrites the first unit of the old block. If no room
    // was found, the old block is still intact.
    memcpy(m_heap + larger, m_heap + block, units * kUnit);
    free(block, oldClass);
    return larger;
}

uint32_t PpmdSubAllocState::shrink(uint32_t block, unsigned int units, unsigned int newUnits) {
    const unsigned int oldClass = classOf(units), newClass = classOf(newUnits);
    if (oldClass == newClass) return block;
    // Without a free block of the smaller size the data stay and the tail is freed; otherwise they
    // move, and the larger block is freed whole.
    if (!m_free[newClass].head) {
        split(block, oldClass, newClass);
        return block;
    }
    const uint32_t smaller = take(newClass);
    memcpy(m_heap + smaller, m_heap + block, newUnits * kUnit);
    free(block, oldClass);
    return smaller;
}

// ---- Giving up contexts ----

uint32_t PpmdSubAllocState::usedMemory() const {
    // The text counts as used; only the two gaps and the listed blocks don't.
    uint32_t freeUnits = 0;
    for (unsigned int i = 0; i < kClasses; ++i) freeUnits += m_free[i].count * unitsOf(i);
    return m_size - (m_hiUnit - m_loUnit) - (m_unitsStart - m_text) - freeUnits * kUnit;
}

void PpmdSubAllocState::freeUnit(uint32_t block) {
    if (block != m_unitsStart) {
        free(block, 0);
        return;
    }
    node(block)->stamp = kFreeStamp;  // who still refers to it can tell
    m_unitsStart += kUnit;
}

uint32_t PpmdSubAllocState::moveUp(uint32_t block, unsigned int units) {
    constexpr uint32_t kNearText = 16 * 1024;
    const unsigned int sizeClass = classOf(units);
    // The head of an empty list is 0 and so below the block, which makes this the check for an
    // empty list, too.
    if (block > m_unitsStart + kNearText || block > m_free[sizeClass].head) return block;
    const uint32_t higher = take(sizeClass);
    memcpy(m_heap + higher, m_heap + block, units * kUnit);
    if (block == m_unitsStart) {
        m_unitsStart += unitsOf(sizeClass) * kUnit;
    } else {
        free(block, sizeClass);
    }
    return higher;
}

void PpmdSubAllocState::expandText() {
    uint32_t taken[kClasses] = {};
    // Keeps the walk from running into the gap, where an old stamp may remain.
    if (m_loUnit != m_hiUnit) node(m_loUnit)->stamp = 0;
    for (; node(m_unitsStart)->stamp == kFreeStamp; m_unitsStart += node(m_unitsStart)->units * kUnit) {
        node(m_unitsStart)->stamp = 0;
        ++taken[classOf(node(m_unitsStart)->units)];
    }
    for (unsigned int i = 0; i < kClasses; ++i) {
        // The lists are linked one way only, so the blocks passed over were marked with stamp 0
        // and are unlinked here. After a removal the link stays, since the next block may be
        // marked as well.
        for (uint32_t* link = &m_free[i].head; taken[i] != 0;) {
            PpmdBlkNode* const block = node(*link);
            if (block->stamp != 0) {
                link = &block->next;
                continue;
            }
            *link = block->next;
            --m_free[i].count;
            --taken[i];
        }
    }
}
