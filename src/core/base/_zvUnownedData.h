#pragma once

#include "core/base/NonRefCountedObj.h"

// Refers to bytes that belong to somebody else.
class _zvUnownedData : public NonRefCountedObj {
  public:
    _zvUnownedData() = default;
    _zvUnownedData(const unsigned char* data, unsigned int length) : m_data(data), m_length(length) {}

    const unsigned char* m_data = nullptr;
    unsigned int m_length = 0;
};
