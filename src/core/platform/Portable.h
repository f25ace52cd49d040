#pragma once

#include <cstddef>
#include <cstring>

// What not every C library has.

#ifdef _WIN32

constexpr bool kIsWindows = true;
constexpr char kNativeSeparator = '\\';  // of paths; '/' serves everywhere

// The first place in data where the wanted bytes stand, in linear time; data itself if there are none; else null.
const void* findBytes(const void* data, size_t size, const void* wanted, size_t wantedSize);
// The last place in data where the byte stands, or null.
const void* findLastByte(const void* data, unsigned char byte, size_t size);
// The first c in the text, or its closing zero.
const char* findCharOrEnd(const char* text, char c);

#else

constexpr bool kIsWindows = false;
constexpr char kNativeSeparator = '/';

inline const void* findBytes(const void* data, size_t size, const void* wanted, size_t wantedSize) {
    return memmem(data, size, wanted, wantedSize);
}
inline const void* findLastByte(const void* data, unsigned char byte, size_t size) { return memrchr(data, byte, size); }
inline const char* findCharOrEnd(const char* text, char c) { return strchrnul(text, c); }

#endif

// ---- Advice on large blocks of memory, which a system may ignore ----

constexpr size_t kHugePageSize = 2 << 20;
void preferHugePages(void* block, size_t size);
void* allocateHugePages(size_t size);  // a multiple of their size; for free()
// The bytes won't be read again.
void discardPages(const void* unused, size_t size);
