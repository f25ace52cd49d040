#pragma once

#include "core/files/WindowsNames.h"
#include "core/strings/StringBuffer.h"

class LogBase;
class XString;

// What transfers check of the local paths that they are given.

// False for a directory or no path at all, with the reason in the log: before the peer is asked for anything.
bool mayHoldFile(const XString& path, LogBase& log);
// Whether a tree of files can be read from there, or compared with it.
bool isLocalTree(const XString& dir, LogBase& log);
// Those who take a tree of files somewhere leave its links out. That may surprise, so it is logged.
void logSkippedLinks(const char* dir, LogBase& log);

// The names of local files that stand for those on another machine, whose texts core/text/NameBytes.h makes; also paths
// of them. Where names are bytes, those that are no text are the same on both sides. On Windows, characters that no
// name may have there get stand-ins.
StringBuffer localNameOf(const char* text);
StringBuffer textOfLocalName(const char* name);

// The same for the files of a tree that is downloaded. On Windows those whose names differ in case only get others.
class LocalNamesOfTree {
  public:
    StringBuffer nameFor(const char* text);

  private:
    WindowsTree m_tree;
};
