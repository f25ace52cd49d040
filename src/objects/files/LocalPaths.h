#pragma once

class LogBase;
class XString;

// What transfers check of the local paths that they are given.

// False for a directory, with the reason in the log. A new file would take the place of an empty one.
bool mayHoldFile(const XString& path, LogBase& log);
// Those who take a tree of files somewhere leave its links out. That may surprise, so it is logged.
void logSkippedLinks(const char* dir, LogBase& log);
