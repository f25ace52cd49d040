#pragma once

#include "core/base/ZelvaneObject.h"

// Frees a byte array, allocated with new[], at the end of a scope. Set m_bytes to null to take it back.
class ByteArrayOwner : public ZelvaneObject {
  public:
    ByteArrayOwner() = default;
    explicit ByteArrayOwner(unsigned char* bytes) : m_bytes(bytes) {}
    ~ByteArrayOwner() override {
        delete[] m_bytes;
        m_bytes = nullptr;
    }

    unsigned char* m_bytes = nullptr;
};
