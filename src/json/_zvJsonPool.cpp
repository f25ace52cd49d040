/*
 * Serves small blocks by moving a pointer through the current chunk, and large ones from the heap,
 * each with a header in a linked list. Small blocks that come back go to lists by size, which
 * allocateSlow tries before it takes new space from a chunk. Chunks are freed only by clear, which
 * drops everything at once, or change hands in absorb. The size that a caller passes to release or
 * resize picks the way a block is treated, so it must match the size that was allocated.
 */
#include "json/_zvJsonPool.h"

#include <cstdlib>
#include <cstring>

#include "core/base/MemoryWatch.h"
#include "core/base/Wipe.h"
#include "core/platform/Portable.h"

// The size is kept because wiping needs it when the chunk is freed.
struct _zvJsonPool::Chunk {
    Chunk* next;
    size_t size;
};

// The alignment makes the header a multiple of 16 bytes, so the block behind it stays aligned as
// well. Links in both directions let release unhook a block without a search.
struct alignas(16) _zvJsonPool::Large {
    Large* previous;
    Large* next;
    size_t size;  // with this header
};

// The link lies in the unused block itself; the smallest block, 8 bytes, has room for it.
struct _zvJsonPool::Free {
    Free* next;
};

void _zvJsonPool::freeMemory(void* block, size_t size) const {
    if (m_secure) wipeMemory(block, size);
    free(block);
}

void* _zvJsonPool::allocateSlow(size_t size) {
    // A size of zero would make the list index below wrap around.
    if (size == 0) return nullptr;
    if (size > kMaxSmall) {
        auto* header = static_cast<Large*>(malloc(sizeof(Large) + size));
        if (!MemoryWatch::noted(header)) return nullptr;
        *header = {nullptr, m_large, sizeof(Large) + size};
        if (m_large) m_large->previous = header;
        m_large = header;
        return header + 1;
    }
    // Sizes arrive rounded up to 8, so 8 bytes use list 0, 24 bytes list 2 and 256 bytes list 31.
    // A list holds blocks of exactly one size; none is split.
    if (m_free && m_free[size / kUnit - 1]) {
        Free*& list = m_free[size / kUnit - 1];
        Free* block = list;
        list = block->next;
        return block;
    }
    // A new chunk leaves the rest of the old one unused until clear. Even the smallest has room
    // for a block of 256 bytes, so no second test is needed.
    if (size > static_cast<size_t>(m_end - m_next) && !addChunk()) return nullptr;
    char* block = m_next;
    m_next += size;
    return block;
}

// Huge pages take a good part of the time off large documents.
bool _zvJsonPool::addChunk() {
    static constexpr size_t kMaxSize = 1 << 20;
    static constexpr size_t kHugeSize = 4 << 20;
    static constexpr unsigned int kFirstHuge = 25;  // so that a huge one is a small part of all
    bool huge = m_numChunks >= kFirstHuge;
    // The sizes double from 1 KiB to 512 KiB, then 15 chunks have 1 MiB each. That makes about 16
    // MiB before the first huge chunk.
    size_t size = huge ? kHugeSize : m_numChunks < 10 ? size_t{1024} << m_numChunks : kMaxSize;
    auto* chunk = static_cast<Chunk*>(huge ? allocateHugePages(size) : malloc(size));
    if (!MemoryWatch::noted(chunk)) return false;
    ++m_numChunks;
    *chunk = {m_chunks, size};
    m_chunks = chunk;
    m_next = reinterpret_cast<char*>(chunk + 1);
    m_end = reinterpret_cast<char*>(chunk) + size;
    return true;
}

void _zvJsonPool::release(void* block, size_t size) {
    size = roundUp(size);
    if (!block || size == 0) return;
    if (size > kMaxSmall) {
        Large* header = static_cast<Large*>(block) - 1;
        if (header->next) header->next->previous = header->previous;
        if (header->previous) {
            header->previous->next = header->next;
        } else {
            m_large = header->next;
        }
        freeMemory(header, header->size);
        return;
    }
    // Moving the pointer back also makes the block before it the newest, so blocks released in
    // reverse order leave no gaps.
    if (static_cast<char*>(block) + size == m_next) {  // the newest block
        m_next = static_cast<char*>(block);
        return;
    }
    if (!m_free) {
        static constexpr size_t kLists = kMaxSmall / kUnit;
        // The table of lists is a block of the pool itself and goes with it. It must be zeroed
        // before use, as a block arrives with whatever it held.
        auto** lists = static_cast<Free**>(allocate(kLists * sizeof(Free*)));
        if (!lists) return;  // the block stays unused until the pool goes
        memset(lists, 0, kLists * sizeof(Free*));
        m_free = lists;
    }
    auto* unused = static_cast<Free*>(block);
    unused->next = m_free[size / kUnit - 1];
    m_free[size / kUnit - 1] = unused;
}

void* _zvJsonPool::resize(void* block, size_t oldSize, size_t newSize) {
    // realloc may move the block and free the old memory without wiping it, so a secure pool takes
    // the copying way below.
    if (oldSize > kMaxSmall && newSize > kMaxSmall && !m_secure) {
        Large* header = static_cast<Large*>(block) - 1;
        newSize = sizeof(Large) + roundUp(newSize);
        header = static_cast<Large*>(realloc(header, newSize));
        // After a failure the old block is still valid and linked, as nothing in the list has
        // changed yet.
        if (!MemoryWatch::noted(header)) return nullptr;
        header->size = newSize;
        // The header may have moved, so both neighbours, or the head of the list, must point to
        // its new address.
        if (header->next) header->next->previous = header;
        if (header->previous) {
            header->previous->next = header;
        } else {
            m_large = header;
        }
        return header + 1;
    }
    void* larger = allocate(newSize);
    if (!larger) return nullptr;
    // The old block may be null when its size is 0, and memcpy must not get that.
    if (oldSize) memcpy(larger, block, oldSize < newSize ? oldSize : newSize);
    release(block, oldSize);
    return larger;
}

void _zvJsonPool::clear() {
    while (Chunk* chunk = m_chunks) {
        m_chunks = chunk->next;
        freeMemory(chunk, chunk->size);
    }
    while (Large* block = m_large) {
        m_large = block->next;
        freeMemory(block, block->size);
    }
    if (m_secure) wipeMemory(m_first, m_firstSize);
    // The lists lay in memory that is now freed or up for reuse, so they must be forgotten before
    // the next allocation.
    m_free = nullptr;
    m_numChunks = 0;
    useFirst();
}

// Hooks the own chains behind those of the other pool. Its lists of released blocks are not taken
// over; those blocks stay unused until this pool is cleared.
void _zvJsonPool::absorb(_zvJsonPool& other) {
    if (other.m_secure) m_secure = true;
    if (Chunk* last = other.m_chunks) {
        while (last->next) last = last->next;
        last->next = m_chunks;
        m_chunks = other.m_chunks;
        // Of the two current chunks the emptier one is used on.
        if (other.m_end - other.m_next > m_end - m_next) m_next = other.m_next, m_end = other.m_end;
        m_numChunks += other.m_numChunks;
    }
    if (Large* last = other.m_large) {
        while (last->next) last = last->next;
        last->next = m_large;
        if (m_large) m_large->previous = last;
        m_large = other.m_large;
    }
    // Without this, the clear below would free the blocks that have just moved here.
    other.m_chunks = nullptr;
    other.m_large = nullptr;
    other.clear();
}
