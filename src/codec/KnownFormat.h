#pragma once

#include <cstddef>

class LogBase;

// For data that a reader refuses: logs as the cause what they look like instead. False when their first bytes don't
// show it. Sixteen bytes are enough for all formats but TAR, which takes 512.
bool logKnownFormat(const void* start, unsigned int n, LogBase& log);

// Whether a text begins as an HTML page does.
bool isHtmlPage(const void* start, size_t n);

// For data that end where a format has more.
void logCutOff(LogBase& log);
