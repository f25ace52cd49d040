#pragma once

#include <cstdint>

#include "core/base/NonRefCountedObj.h"

class ClsZip;
class DataBuffer;
class LogBase;
class ProgressEvent;
class ProgressMonitor;
class XString;

// ZIP archives for other parts of the library, without passwords. Entries go by their index. Events and monitors may be
// null.
class BasicZip : public NonRefCountedObj {
  public:
    static BasicZip* createNewObject();
    ~BasicZip() override;

    bool newZip(const XString& path, LogBase& log);
    bool openZip(const XString& path, LogBase& log);  // adds to the entries that are there
    bool openFromMemory(const void* data, unsigned int n, LogBase& log);
    bool appendData(const XString& name, const void* data, unsigned int n, LogBase& log);
    bool writeZip(ProgressEvent* event, LogBase& log);
    bool writeToMemory(DataBuffer& out, ProgressEvent* event, LogBase& log);  // replaces

    int get_NumEntries() const;  // directories, too
    bool isDirectoryEntry(int index) const;
    bool getEntryFilename(int index, XString& out) const;
    uint64_t getEntrySize(int index) const;  // the next method never gives more
    bool inflateEntryToDb(int index, DataBuffer& out, ProgressMonitor* monitor, LogBase& log);  // appends

  private:
    explicit BasicZip(ClsZip& zip) : m_zip(zip) {}
    ClsZip& m_zip;  // owned
};
