#pragma once

class ExtPtrArraySb;
class LogBase;
class StringBuffer;

// Creates the directories of a path that are missing. What it created can be recorded, each as its path with a 'D'
// behind it.
class DirAutoCreate {
  public:
    static bool ensureDirUtf8(const char* dir, LogBase& log) { return ensureDirUtf8_2(dir, nullptr, log); }
    static bool ensureDirUtf8_2(const char* dir, ExtPtrArraySb* created, LogBase& log);
    // The directory in which the file lies, which is also put into dirOut.
    static bool ensureFileUtf8(const char* filePath, StringBuffer& dirOut, LogBase& log) {
        return ensureFileUtf8_2(filePath, dirOut, nullptr, log);
    }
    static bool ensureFileUtf8_2(const char* filePath, StringBuffer& dirOut, ExtPtrArraySb* created, LogBase& log);
    // One level. Anything that exists there is a success.
    static bool checkCreateFinalUtf8(const char* dir, bool& created, LogBase& log);
};
