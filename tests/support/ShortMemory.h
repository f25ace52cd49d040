#pragma once

// From the n-th allocation on, the library gets no memory: a program that links this has its own operator new for those
// who can do without. What the library takes from malloc stays available.
class ShortMemory {
  public:
    explicit ShortMemory(int n);
    ~ShortMemory();
    bool wasShort() const;  // whether it got as far as that

    ShortMemory(const ShortMemory&) = delete;
    ShortMemory& operator=(const ShortMemory&) = delete;
};
