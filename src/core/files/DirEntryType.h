#pragma once

struct dirent;
class StringBuffer;

enum class DirEntryType { kFile, kDirectory, kOther };

// What a directory entry is. Links are never followed, also where the file system's listings carry no types.
DirEntryType dirEntryType(const dirent& entry, const char* dir);

void joinPath(const char* dir, const char* name, StringBuffer& out);
