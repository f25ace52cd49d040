#pragma once

#include "core/base/NonRefCountedObj.h"
#include "core/platform/DirectoryReader.h"
#include "core/strings/XString.h"

class LogBase;
class ZelvaneFileTime;

// Steps through the files and directories of one directory, "." and ".." among them. Links and devices are passed over.
class _zvFindFile : public NonRefCountedObj {
  public:
    _zvFindFile() = default;
    ~_zvFindFile() override;

    // True for an empty directory, too; then m_hasEntry is false.
    bool ffOpenDir2(const XString& dir, LogBase& log);
    bool ffNextDirEntry2(LogBase& log);
    void ffCloseDir2();

    // Of the current entry; nothing or 0 when there is none.
    void getFfFilename(XString& out) const;
    bool isDirectory() const { return m_hasEntry && m_reader.type() == FileStatus::kDirectory; }
    unsigned int getAttributes() const;
    long long getFileSize64() const;
    void getLastWriteTime(ZelvaneFileTime& out) const;
    void getCreateTime(ZelvaneFileTime& out) const;

    static void logPassedOver(const char* dir, const char* name, LogBase& log);

    bool m_hasEntry = false;
    bool m_logsPassedOver = false;

  private:
    bool readUsableEntry(LogBase& log);
    bool statEntry(FileStatus& st) const;

    DirectoryReader m_reader;
    XString m_dir;
};
