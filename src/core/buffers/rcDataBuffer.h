#pragma once

#include "core/base/RefCountedObject.h"
#include "core/buffers/DataBuffer.h"

// A byte buffer that several owners share. They agree among themselves on who changes it.
class rcDataBuffer : public RefCountedObject {
  public:
    DataBuffer m_bytes;
};
