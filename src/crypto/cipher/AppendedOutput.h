#pragma once

#include "core/base/Wipe.h"
#include "core/buffers/DataBuffer.h"

// What one call appends to a buffer. That may be the buffer that it reads, which moves as it grows: then it reads a
// copy.
class AppendedOutput {
  public:
    AppendedOutput(const DataBuffer& in, DataBuffer& out) : m_in(in), m_out(out), m_start(out.getSize()) {
        m_copy.m_secure = true;
        m_ok = &in != &out || m_copy.append(in);
    }

    const DataBuffer& input() const { return &m_in == &m_out ? m_copy : m_in; }

    // Answers whether the call worked. What a failed one appended must not be taken for a result: it is wiped.
    bool settle(bool ok) {
        if (ok && m_ok) return true;
        if (m_out.getSize() > m_start) {
            wipeMemory(m_out.getData2() + m_start, m_out.getSize() - m_start);
            m_out.shorten(m_out.getSize() - m_start);
        }
        return false;
    }

  private:
    const DataBuffer& m_in;
    DataBuffer& m_out;
    const unsigned int m_start;
    DataBuffer m_copy;
    bool m_ok;
};
