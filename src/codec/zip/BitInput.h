#pragma once

#include <cstdint>

// Reads memory bit by bit, each byte from its lowest one upwards.
class BitInput {
  public:
    BitInput(const unsigned char* data, unsigned int n) : m_at(data), m_end(data + n) {}

    // Up to 16 bits, the first one lowest. Behind the end all are 0.
    unsigned int take(unsigned int n) {
        for (; m_held < n; m_held += 8) {
            if (m_at == m_end) {
                m_ended = true;
                m_held = n;
                break;
            }
            m_bits |= static_cast<uint32_t>(*m_at++) << m_held;
        }
        const unsigned int bits = m_bits & ((1u << n) - 1);
        m_bits >>= n;
        m_held -= n;
        return bits;
    }
    // True once more was taken than there is.
    bool hasEnded() const { return m_ended; }

  private:
    const unsigned char *m_at, *const m_end;
    uint32_t m_bits = 0;
    unsigned int m_held = 0;
    bool m_ended = false;
};
