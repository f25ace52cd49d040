#pragma once

#include <cstdint>
#include <new>

#include "core/base/Wipe.h"

// 64-bit limbs on the heap, least significant first: zero at first and wiped at the end of the scope. They begin at a
// cache line. Test it before use: there are none when memory is short.
class LimbArray {
  public:
    explicit LimbArray(int count) : m_size(static_cast<size_t>(count) * sizeof(uint64_t)) {
        m_limbs = static_cast<uint64_t*>(operator new(m_size, kAlignment, std::nothrow));
        wipeMemory(m_limbs, m_size);
    }
    ~LimbArray() {
        wipeMemory(m_limbs, m_size);
        operator delete(m_limbs, kAlignment);
    }
    LimbArray(const LimbArray&) = delete;
    LimbArray& operator=(const LimbArray&) = delete;

    operator uint64_t*() const { return m_limbs; }

  private:
    static constexpr std::align_val_t kAlignment{64};

    size_t m_size;
    uint64_t* m_limbs;
};

// Big-endian bytes from and to limbs; what doesn't fit is left out.
inline void limbsFromBytes(uint64_t* limbs, int count, const unsigned char* bytes, unsigned int n) {
    for (int i = 0; i < count; ++i) limbs[i] = 0;
    for (unsigned int i = 0; i < n && i / 8 < static_cast<unsigned int>(count); ++i)
        limbs[i / 8] |= static_cast<uint64_t>(bytes[n - 1 - i]) << i % 8 * 8;
}

inline void limbsToBytes(unsigned char* bytes, unsigned int n, const uint64_t* limbs) {
    for (unsigned int i = 0; i < n; ++i) bytes[n - 1 - i] = static_cast<unsigned char>(limbs[i / 8] >> i % 8 * 8);
}
