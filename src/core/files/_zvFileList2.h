#pragma once

#include "core/containers/ExtPtrArraySb.h"
#include "core/strings/XString.h"

class ExtPtrArrayXs;
class FileMatchingSpec;
class LogBase;
class ProgressMonitor;

// Lists the files below a directory, level by level, and steps through the list. Links are left out. An empty pattern
// counts as "*.*", which wants a dot in the name.
class _zvFileList2 {
  public:
    _zvFileList2();
    virtual ~_zvFileList2() = default;

    void put_Recurse(bool on) { m_recurse = on; }  // also lists the directories themselves
    void put_IncludeHidden(bool on) { m_includeHidden = on; }
    // By attributes that only Windows has.
    void put_ArchiveOnly(bool on) { m_archiveOnly = on; }  // of the files, those with changes to archive
    void put_IncludeSystem(bool on) { m_includeSystem = on; }
    // Leaves out what is in directories below the base directory that may not be read, with a warning.
    void put_IgnoreAccessDenied(bool on) { m_ignoreAccessDenied = on; }
    void setPattern(const XString& pattern) { m_pattern.copyFromX(pattern); }
    void setPatternUtf8(const char* pattern) { m_pattern.setFromUtf8(pattern); }
    void setBaseDir(const XString& dir);

    // Adds to what the list holds. The patterns for directories are for the names of those below the base directory.
    // One that can't be read ends it with false.
    bool addFiles(FileMatchingSpec& spec, ExtPtrArrayXs& excludedDirs, LogBase& log);
    void clearFileList();

    void reset() { m_position = 0; }
    bool hasMoreFiles() const { return m_position < getNumFiles(); }
    bool advanceFileListPosition() { return ++m_position < getNumFiles(); }
    int getNumFiles() const { return m_entries.getSize(); }

    // Of the current entry.
    bool isDirectory() const;
    void getFullFilenameUtf8(XString& out) const;
    void getFilenameUtf8(XString& out) const;
    void getRelativeFilenameUtf8(XString& out) const;
    long long getFileSize64() const;

    // Append the sorted full paths in one directory, hidden ones included.
    static bool getFilesInDirectory(const XString& dir, const XString& pattern, FileMatchingSpec& spec,
                                    ExtPtrArraySb& out, LogBase& log);
    static bool getDirsInDirectory(const XString& dir, const XString& pattern, FileMatchingSpec& spec,
                                   ExtPtrArraySb& out, LogBase& log);
    static bool isDirExcluded(const ExtPtrArrayXs& excludedDirs, const XString& dirPath);

  private:
    const char* currentPath() const;  // null when there is no current entry
    bool addDirectory(const char* dir, FileMatchingSpec& spec, ExtPtrArraySb& subdirectories, LogBase& log);
    static bool listOneKind(bool directories, const XString& dir, const XString& pattern, FileMatchingSpec& spec,
                            ExtPtrArraySb& out, LogBase& log);

    bool m_baseDirSet = false;
    bool m_recurse = false;
    bool m_archiveOnly = false;
    bool m_includeHidden = true;
    bool m_includeSystem = true;
    bool m_ignoreAccessDenied = false;
    bool m_directoriesOnly = false;
    XString m_pattern;
    XString m_baseDir;
    ExtPtrArraySb m_entries;  // 'r' for a file or 'd' for a directory, then its full path
    int m_position = 0;
};
