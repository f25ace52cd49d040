#pragma once

#include "core/platform/Portable.h"
#include "core/strings/StringBuffer.h"

// What a pattern for files, or a path, means on a system. On Windows '\\' parts directories as '/' does, which then
// stands in its place.
StringBuffer filePatternHere(const char* pattern, bool isWindows = kIsWindows);

// Whether a file's name or path matches such a pattern.
bool matchesFilePattern(const char* path, const char* pattern, bool caseSensitive);
