#pragma once

#include "core/base/ZelvaneObject.h"

// A single-owner object: containers hold it and its owner deletes it.
class NonRefCountedObj : public ZelvaneObject {
  public:
    // An object without contents, a placeholder value in maps that serve as sets. Null when memory is short.
    static NonRefCountedObj* _createNewNRF();
};
