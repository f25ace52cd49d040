#pragma once

struct dirent;
class StringBuffer;

enum class DirEntryType { kFile, kDirectory, kOther };

// What a directory entry is. Links are never followed, also where the file system's listings carry no types.
DirEntryType dirEntryType(const dirent& entry, const char* dir);

// The entry's name without the byte-order mark that some programs put there.
const char* dirEntryName(const dirent& entry);

void joinPath(const char* dir, const char* name, StringBuffer& out);
