#pragma once

#include "core/platform/Portable.h"
#include "core/strings/StringBuffer.h"

class ExtPtrArraySb;

// What a pattern for files, or a path, means on a system. On Windows "*.*" is every file, also one without a dot, and
// '\\' parts directories as '/' does, which then stands in its place.
StringBuffer filePatternHere(const char* pattern, bool isWindows = kIsWindows);

// Whether a file's name or path matches such a pattern.
bool matchesFilePattern(const char* path, const char* pattern, bool caseSensitive);
// One of them, whatever the case. Empty patterns don't count.
bool matchesAnyFilePattern(const StringBuffer& name, const ExtPtrArraySb& patterns);
