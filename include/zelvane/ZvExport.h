#pragma once

// Marks what the library offers to programs, in C and in C++. The Windows library offers its C functions only, by a
// list.
#ifndef ZV_API  // -DZV_API= is for tools that don't know the attribute, such as PHP's FFI and Python's cffi
#if defined(__GNUC__) && !defined(_WIN32)
#define ZV_API __attribute__((visibility("default")))
#else
#define ZV_API
#endif
#endif
