#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <cstring>

#include "core/base/MemoryWatch.h"
#include "core/base/Wipe.h"

// Words for walks through a tree of any depth. The first ones need no allocation.
class _zvJsonStack {
  public:
    explicit _zvJsonStack(bool secure = false) : m_secure(secure) {}
    ~_zvJsonStack() { freeWords(); }

    _zvJsonStack(const _zvJsonStack&) = delete;
    _zvJsonStack& operator=(const _zvJsonStack&) = delete;

    // Room for n more words; false when memory is short. The words may move.
    bool reserve(size_t n) {
        if (n <= m_capacity - m_size) return true;
        size_t capacity = m_capacity * 2 + n;
        bool inPlace = m_words != m_first && !m_secure;
        auto* words = static_cast<uint64_t*>(realloc(inPlace ? m_words : nullptr, capacity * sizeof *m_words));
        if (!MemoryWatch::noted(words)) return false;
        if (!inPlace) {
            memcpy(words, m_words, m_size * sizeof *m_words);
            freeWords();
        }
        m_words = words;
        m_capacity = capacity;
        return true;
    }
    bool push(uint64_t a, uint64_t b) {
        if (!reserve(2)) return false;
        m_words[m_size++] = a;
        m_words[m_size++] = b;
        return true;
    }
    bool push(const void* a, uint64_t b) { return push(reinterpret_cast<uintptr_t>(a), b); }
    uint64_t pop() { return m_words[--m_size]; }
    void* popPointer() { return reinterpret_cast<void*>(static_cast<uintptr_t>(pop())); }

    uint64_t* m_words = m_first;
    size_t m_size = 0;
    size_t m_capacity = kFirst;

  private:
    void freeWords() {
        if (m_secure) wipeMemory(m_words, m_capacity * sizeof *m_words);
        if (m_words != m_first) free(m_words);
    }

    static constexpr size_t kFirst = 64;
    bool m_secure;  // short texts lie in the words, too
    uint64_t m_first[kFirst];
};
