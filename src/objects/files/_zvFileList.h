#pragma once

#include "core/containers/FileMatchingSpec.h"

class ProgressMonitor;

// Hears of each directory while a tree is sized. A connection that waits for the result is kept alive here.
class _zvTreeSizeCb {
  public:
    virtual ~_zvTreeSizeCb() = default;
    virtual bool _treeSize_cb(LogBase&) { return true; }  // false stops the sizing
};

struct TreeSize {
    long long numBytes = 0;
    unsigned int numFiles = 0;
    unsigned int numDirs = 0;  // without the root
};

// What lies in one local directory, and how much below it. Links are left out.
class _zvFileList {
  public:
    _zvFileList() : m_dir(".") {}

    void put_AppendFromDir(const XString& dir) { m_dir.copyFromX(dir); }
    void put_AppendFromDirUtf8(const char* dir) { m_dir.setFromUtf8(dir); }
    void get_AppendFromDir(XString& out) const { out.copyFromX(m_dir); }

    // Append the full paths in that directory, sorted. The pattern is for the names of files. False when the directory
    // can't be read.
    bool getFilesInDirectory_3(const XString& pattern, ExtPtrArraySb& out, LogBase& log);
    bool getDirsInDirectory_3(const XString& pattern, ExtPtrArraySb& out, LogBase& log);

    // What can't be read counts nothing. False when the callback or the monitor, both of which may be null, stops it;
    // the monitor then says that it was aborted.
    static bool treeSize(const XString& dir, bool recurse, const FileMatchingSpec& spec, TreeSize& out,
                         _zvTreeSizeCb* callback, ProgressMonitor* monitor, LogBase& log);

    FileMatchingSpec m_spec;  // lets everything through unless somebody fills it

  private:
    XString m_dir;
};
