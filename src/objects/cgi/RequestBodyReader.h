#pragma once

#include <atomic>
#include <cstdint>

#include "core/buffers/DataBuffer.h"

class LogBase;
class StringBuffer;
class _zvOutput;

// Reads the body of a CGI request from the process's standard input, never past its end. Whatever its size, no more
// than a chunk is held. Every operation fails when the body ends early, and once abort is set; explain() then logs it.
class RequestBodyReader {
  public:
    RequestBodyReader(uint64_t length, unsigned int chunkSize, const std::atomic<bool>& abort);

    bool isAtEnd() const { return m_unread == 0 && held() == 0; }
    bool readSome(DataBuffer& out);  // appends what there is, a chunk at most
    bool readN(unsigned int n, DataBuffer& out);
    // Passes on what stands in front of the delimiter, and drops the delimiter. Fails when that is more than `most`
    // bytes, unless it is 0.
    bool readUntilBoundary(const StringBuffer& delimiter, _zvOutput& out, uint64_t most, LogBase& log);
    // Whether "--" follows, which stays there.
    bool peekFinal(bool& isFinal);
    void explain(LogBase& log) const;  // why there was nothing more to read, if that was wanted

  private:
    unsigned int held() const { return m_data.getSize() - m_start; }
    bool receive();
    bool passOn(unsigned int n, _zvOutput& out, LogBase& log);

    const std::atomic<bool>& m_abort;
    uint64_t m_unread;  // of what is still to come on standard input
    unsigned int m_chunkSize;
    DataBuffer m_data;
    unsigned int m_start = 0;  // of what isn't consumed
    bool m_ranOut = false;
};
