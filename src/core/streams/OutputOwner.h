#pragma once

#include "core/streams/_zvOutput.h"

// Deletes the sink that it holds at the end of its scope.
class OutputOwner {
  public:
    OutputOwner() = default;
    virtual ~OutputOwner() { delete m_object; }

    OutputOwner(const OutputOwner&) = delete;
    OutputOwner& operator=(const OutputOwner&) = delete;

    _zvOutput* m_object = nullptr;
};
