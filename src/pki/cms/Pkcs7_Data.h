#pragma once

#include "core/buffers/DataBuffer.h"

class BerSlice;

// The content type that is just bytes.
class Pkcs7_Data {
  public:
    bool load(const BerSlice& octets, LogBase& log);
    // Turns the bytes into the ContentInfo that holds them.
    static bool createPkcs7Data(DataBuffer& bytes);

    DataBuffer m_content;
};
