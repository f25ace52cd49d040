#pragma once

class LogBase;
class XString;

// What transfers check of the local paths that they are given.

// False for a directory, with the reason in the log: before the peer is asked for anything.
bool mayHoldFile(const XString& path, LogBase& log);
// Those who take a tree of files somewhere leave its links out. That may surprise, so it is logged.
void logSkippedLinks(const char* dir, LogBase& log);
