#pragma once

// Whether the process ends and its other threads are gone already, as on Windows when the libraries clean up. Nobody
// answers then, or gives back a lock.
#ifdef _WIN32
bool isProcessEnding();
#else
constexpr bool isProcessEnding() { return false; }
#endif
