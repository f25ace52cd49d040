#pragma once

#include "core/files/_zvFindFile.h"

class _zvFileIterator : public _zvFindFile {
  public:
    static _zvFileIterator* createNewObject();
    bool openDirectory(const XString& dir, LogBase& log);
    bool advanceToNext(LogBase& log) { return ffNextDirEntry2(log); }
    bool noMoreDirEntries() const { return !m_hasEntry; }
    void closeDirectory() { ffCloseDir2(); }
};
