#pragma once

class LogBase;

// For data that a reader refuses: tells in the log what they look like instead, when their first bytes show it. Sixteen
// bytes are enough for all formats but TAR, which takes 512.
void logKnownFormat(const void* start, unsigned int n, LogBase& log);
