#pragma once

// Ends the running test as skipped, from anywhere below it on its own thread: for what this system can't offer.
[[noreturn]] void skipTest(const char* reason);

// For the rest of a test that holds on Linux only.
inline void skipOnWindows([[maybe_unused]] const char* reason) {
#ifdef _WIN32
    skipTest(reason);
#endif
}
