#pragma once

class LogBase;

// The system's source of randomness.
class _zvEntropy {
  public:
    // Exactly n bytes; false for a negative n and when the system doesn't deliver.
    static bool getEntropy(int n, unsigned char* out, LogBase& log);
    // The forks that led to this process since the library was loaded. One that was seeded under another number has a
    // twin in another process, which gives the same bytes.
    static unsigned int numForks();
};
