#pragma once

#include <cstdint>

#include "codec/ppmd/PpmdInput.h"
#include "core/streams/BufferedOutput.h"

// The carry-less range coder of the PPMd models. A symbol takes a part of the interval [low, low + range) that is as
// large as the symbol is likely; bytes leave at the top as soon as they are settled.
class PpmdRangeCoder {
  public:
    static constexpr unsigned int kBinBits = 14;  // the total of a choice between two

    // True when no symbol could be told from another any more; the data are beyond what a model can express.
    bool isExhausted() const { return m_exhausted; }

  protected:
    static constexpr uint32_t kTop = 1u << 24, kBottom = 1u << 15;

    // A range too small to divide is cut off where its top byte changes.
    bool settled() {
        if ((m_low ^ (m_low + m_range)) < kTop) return true;
        if (m_range >= kBottom) return false;
        m_range = -m_low & (kBottom - 1);
        return true;
    }
    void divide(uint32_t total) {
        m_range /= total;
        if (m_range != 0) return;
        m_range = 1;
        m_exhausted = true;
    }

    uint32_t m_low = 0, m_range = 0xFFFFFFFF;
    bool m_exhausted = false;
};

class PpmdRangeEncoder : public PpmdRangeCoder {
  public:
    void encode(uint32_t start, uint32_t size, uint32_t total) {
        divide(total);
        m_low += start * m_range;
        m_range *= size;
    }
    void encodeBin(uint32_t start, uint32_t size) {
        m_range >>= kBinBits;
        m_low += start * m_range;
        m_range *= size;
    }
    void normalize(BufferedOutput& out, _zvIoParams& params, LogBase& log) {
        for (; settled(); m_low <<= 8, m_range <<= 8) out.putChar(static_cast<int>(m_low >> 24), params, log);
    }
    void finish(BufferedOutput& out, _zvIoParams& params, LogBase& log) {
        for (int i = 0; i < 4; ++i, m_low <<= 8) out.putChar(static_cast<int>(m_low >> 24), params, log);
    }
};

// Suspends when the input has no more bytes for now: whatever answers false is called again once there are some.
class PpmdRangeDecoder : public PpmdRangeCoder {
  public:
    bool normalize(PpmdInput& in) {
        for (; settled(); m_low <<= 8, m_range <<= 8) {
            if (!addByte(in)) return false;
        }
        return true;
    }
    // Where in the total the next symbol lies. Damaged data may point beyond it: then at its end, which is an escape.
    uint32_t threshold(uint32_t total) {
        divide(total);
        const uint32_t at = m_code / m_range;
        return at < total ? at : total - 1;
    }
    bool isBelow(uint32_t size) {
        m_range >>= kBinBits;
        return m_code < size * m_range;
    }
    void take(uint32_t start, uint32_t size) {
        start *= m_range;
        m_low += start;
        m_code -= start;
        m_range *= size;
    }
    bool hasHadInput() const { return m_begun > 0; }
    bool begin(PpmdInput& in) {
        for (; m_begun < 4; ++m_begun) {
            if (!addByte(in)) return false;
        }
        return true;
    }

  private:
    bool addByte(PpmdInput& in) {
        const int byte = in.next();
        if (byte < 0) return false;
        m_code = m_code << 8 | static_cast<uint32_t>(byte);
        return true;
    }

    uint32_t m_code = 0;  // counted from low
    int m_begun = 0;
};
