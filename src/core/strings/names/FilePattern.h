#pragma once

#include "core/platform/Portable.h"
#include "core/strings/StringBuffer.h"

// What a pattern for files, or a path, means on a system. On Windows '\\' parts directories as '/' does, which then
// stands in its place.
StringBuffer filePatternHere(const char* pattern, bool isWindows = kIsWindows);
