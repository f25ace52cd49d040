#pragma once

#include "core/buffers/DataBuffer.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "core/streams/OutputDataBuffer.h"

// The two ends of a call that appends to a buffer what it makes of some bytes. These may stand in the same buffer.
class BufferToBuffer {
  public:
    BufferToBuffer(const void* data, unsigned int n, DataBuffer& out) : m_output(&out) {
        if (data && data == out.getData2()) {
            m_copy.append(data, n);
            data = m_copy.getData2();
            n = m_copy.getSize();
        }
        m_source.initializeMemSource(static_cast<const char*>(data), n);
        m_source.m_consumeProgress = true;
    }
    BufferToBuffer(const DataBuffer& in, DataBuffer& out) : BufferToBuffer(in.getData2(), in.getSize(), out) {}

    _zvMemoryDataSource m_source;
    OutputDataBuffer m_output;

  private:
    DataBuffer m_copy;
};
