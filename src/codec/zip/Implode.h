#pragma once

class DataBuffer;
class LogBase;

// Expands imploded data: compression method 6 of ZIP archives, which old programs wrote. Nothing marks their end, so
// they stop where the data do.
class Implode {
  public:
    virtual ~Implode() = default;

    // Not copied.
    void SetCompressedData(const void* data, unsigned int n);
    // Appends. The two options are bits 1 and 2 of the entry's flags: a window of 8 KB in place of 4 KB, and codes for
    // literals, too. What was decoded before a failure is in the output. It stops once it has `enough` bytes.
    bool UnImplode2(bool dict8K, bool literalTree, LogBase& log, DataBuffer& out, unsigned int enough = ~0u) const;

  private:
    const unsigned char* m_data = nullptr;
    unsigned int m_size = 0;
};
