#pragma once

#include "ssh/transport/SshMessage.h"

// Bytes that are appended at one end and taken at the other. Taking moves nothing.
class SshByteQueue {
  public:
    const unsigned char* data() const { return m_bytes.getData2() + m_offset; }
    unsigned int size() const { return m_bytes.getSize() - m_offset; }
    bool empty() const { return size() == 0; }
    SshBytes bytes() const { return {data(), size()}; }

    // To append to. Pointers into the queue stay good until this is called.
    DataBuffer& tail() {
        if (m_offset && m_offset >= size()) {
            m_bytes.removeHead(m_offset);
            m_offset = 0;
        }
        return m_bytes;
    }

    void consume(unsigned int n) {
        m_offset += n;
        m_numLeft = 0;
    }
    // For who can't use the rest before more has come: from then on only that is news.
    void leaveRest() { m_numLeft = size(); }
    bool hasNews() const { return size() > m_numLeft; }
    void clear() { consume(size()); }
    // Appends the first n bytes to `out`.
    bool moveTo(DataBuffer& out, unsigned int n) {
        if (!out.append(data(), n)) return false;
        consume(n);
        return true;
    }

  private:
    DataBuffer m_bytes;
    unsigned int m_offset = 0, m_numLeft = 0;
};
