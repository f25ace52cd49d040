#pragma once

#include <cstddef>

// Whether one part of a path names, on Windows, the file that it seems to name. It doesn't with a colon (a drive or a
// stream), a wildcard or a control character, as a device's name with any extension, or with a dot or blank at its end.
bool isPlainWindowsName(const char* part, size_t length);
