#pragma once

// Marks what the library offers to programs, in C and in C++. The Windows library offers its C functions only, by a
// list.
#if defined(__GNUC__) && !defined(_WIN32)
#define ZV_API __attribute__((visibility("default")))
#else
#define ZV_API
#endif
