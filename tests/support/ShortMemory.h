#pragma once

// After n allocations, the library gets no memory any more, or lacks it once: a program that links this has its own
// operator new for those who can do without. What the library takes from malloc stays available.
class ShortMemory {
  public:
    enum Refusal { kAll, kOne };
    explicit ShortMemory(int n, Refusal refusal = kAll);
    ~ShortMemory();
    bool wasShort() const;  // whether it got as far as that

    ShortMemory(const ShortMemory&) = delete;
    ShortMemory& operator=(const ShortMemory&) = delete;
};
