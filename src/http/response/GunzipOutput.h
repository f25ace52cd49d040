#pragma once

#include <memory>

#include "core/buffers/DataBuffer.h"
#include "core/streams/_zvOutput.h"

class InflateState;

// Unpacks gzip data on their way to another sink, member after member; other bytes behind the last one are dropped.
// What isn't gzip passes as it is, since some servers mark everything so. Only finish tells whether all is well.
class GunzipOutput : public _zvOutput {
  public:
    static constexpr int kMostCodings = 5;
    // numCodings: how often the data were packed. Only kMostCodings of them are undone. Each has a decoder, m_inner,
    // that gets what this one has unpacked.
    // maxSize is for what is unpacked. Without one (0), a sink in memory has a limit all the same, since a few
    // kilobytes can become gigabytes. No honest text reaches it: it is beyond both a size and a ratio.
    GunzipOutput(_zvOutput& sink, uint64_t maxSize, int numCodings = 1);
    ~GunzipOutput() override;

    static bool hasMagic(const DataBuffer& bytes);
    bool _writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) override;
    // False when the last member is cut off.
    bool finish(_zvIoParams& params, LogBase& log);

  private:
    enum State { kStart, kPlain, kHeader, kData, kTrailer, kBetween, kRest };
    enum Step { kGoOn, kNeedsMore, kFailed };

    class Limiter : public _zvOutput {
      public:
        Limiter(_zvOutput& sink, uint64_t maxSize) : m_sink(sink), m_maxSize(maxSize) {}
        bool _writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) override;

        uint64_t received = 0;  // by the outermost decoder

      private:
        _zvOutput& m_sink;
        const uint64_t m_maxSize;
        uint64_t m_unpacked = 0;
    };

    Step step(_zvIoParams& params, LogBase& log);
    Step pass(_zvIoParams& params, LogBase& log);
    Step readHeader(LogBase& log);
    Step inflate(_zvIoParams& params, LogBase& log);
    const unsigned char* next() const { return m_pending.getData2() + m_used; }
    unsigned int available() const { return m_pending.getSize() - m_used; }

    const std::unique_ptr<GunzipOutput> m_inner;  // undoes the codings before the last one
    bool m_isInner = false;
    Limiter m_sink;
    State m_state = kStart;
    DataBuffer m_pending;
    unsigned int m_used = 0;  // of those bytes
    std::unique_ptr<InflateState> m_member;
};
