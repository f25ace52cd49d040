#pragma once

// Marks what the library offers to programs, in C and in C++.
#ifdef __GNUC__
#define ZV_API __attribute__((visibility("default")))
#else
#define ZV_API
#endif
