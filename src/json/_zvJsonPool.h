#pragma once

#include <cstddef>

// The memory of one JSON document. Blocks lie side by side without headers, so whoever gives one back says its size.
// All of them go at once with the pool. What answers a pointer answers null when memory is short.
class _zvJsonPool {
  public:
    _zvJsonPool() = default;
    // Begins with memory that the owner keeps, aligned to 8 bytes.
    _zvJsonPool(char* first, size_t size) : m_first(first), m_firstSize(size) { useFirst(); }
    ~_zvJsonPool() { clear(); }

    _zvJsonPool(const _zvJsonPool&) = delete;
    _zvJsonPool& operator=(const _zvJsonPool&) = delete;

    // From now on it holds secrets: no memory is given up before it is zeroed.
    void setSecure() { m_secure = true; }
    bool isSecure() const { return m_secure; }

    void* allocate(size_t size) {  // aligned to 8 bytes
        size = roundUp(size);
        if (size > static_cast<size_t>(m_end - m_next) || size > kMaxSmall || m_free) return allocateSlow(size);
        char* block = m_next;
        m_next += size;
        return block;
    }
    void release(void* block, size_t size);
    // Moves the contents to a block of the new size.
    void* resize(void* block, size_t oldSize, size_t newSize);
    void clear();
    // Whether its contents would leave most of its memory unused.
    bool isSmall() const { return m_numChunks <= 2 && !m_large; }
    // Takes over all blocks of the other one, which had no first memory.
    void absorb(_zvJsonPool& other);

  private:
    struct Chunk;  // of small blocks
    struct Large;  // the header of a large block
    struct Free;   // a small block that was given back

    // Larger blocks come from the heap one by one.
    static constexpr size_t kMaxSmall = 256;
    static constexpr size_t kUnit = 8;
    static size_t roundUp(size_t size) { return (size + kUnit - 1) & ~(kUnit - 1); }

    void useFirst() { m_next = m_first, m_end = m_first + m_firstSize; }
    void* allocateSlow(size_t size);
    bool addChunk();
    void freeMemory(void* block, size_t size) const;

    char* m_next = nullptr;  // the rest of the current chunk
    char* m_end = nullptr;
    Chunk* m_chunks = nullptr;
    Large* m_large = nullptr;
    Free** m_free = nullptr;  // lists by size; created by the first release
    unsigned int m_numChunks = 0;
    char* m_first = nullptr;
    size_t m_firstSize = 0;
    bool m_secure = false;
};
