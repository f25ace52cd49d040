#pragma once

class DataBuffer;

// Expands shrunk data: compression method 1 of ZIP archives, which old programs wrote.
class Unshrink {
  public:
    virtual ~Unshrink() = default;
    // Appends. What was decoded before a failure is in the output. It stops once it has `enough` bytes.
    static bool unshrink(const void* data, unsigned int n, DataBuffer& out, unsigned int enough = ~0u);
};
