#pragma once

#include "core/strings/XString.h"

class LogBase;

// What a Windows shortcut (a .lnk file) says. The path of one may come without its extension.
class _zvShortcutInfo {
  public:
    // What the file doesn't say is empty.
    bool readShortcut(const XString& path, LogBase& log);
    // Whether there is such a file, of a reasonable size and sound to its end.
    static bool parseableShortcut(const XString& path, LogBase& log);

    XString m_name;          // a description
    XString m_target;        // its full path
    XString m_relativePath;  // counts from the shortcut's own folder
    XString m_workingDir;
    XString m_arguments;
    XString m_iconLocation;
};
