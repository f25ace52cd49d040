#pragma once

#include "core/base/NonRefCountedObj.h"

// An integer where a container wants an object.
class ZelvaneInt : public NonRefCountedObj {
  public:
    ZelvaneInt() = default;
    explicit ZelvaneInt(int value) : m_value(value) {}

    // Null when memory is short.
    static ZelvaneInt* createNewObject() { return createNewObject2(0); }
    static ZelvaneInt* createNewObject2(int value);

    int m_value = 0;
};
