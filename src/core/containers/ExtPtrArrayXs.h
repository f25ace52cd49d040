/*
 * Adds a text search to the general pointer list.
 */
#pragma once

#include "core/containers/ExtPtrArray.h"

// A list of XStrings.
class ExtPtrArrayXs : public ExtPtrArray {
  public:
    ExtPtrArrayXs() = default;

    bool containsString(const char* utf8, bool noCase) const;
};
