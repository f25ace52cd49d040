#pragma once

#include "core/base/ClsBase.h"
#include "core/strings/XString.h"
#include "ssh/sftp/entries/_zvSFtpFile.h"

class ClsSFtpFile;

// The entries of a remote directory, in the server's order until they are sorted. It needs no connection.
class ClsSFtpDir : public ClsBase {
  public:
    static ClsSFtpDir* createNewCls();

    int get_NumFilesAndDirs() const;
    void get_OriginalPath(XString& out) const;

    bool GetFilename(int index, XString& out);
    ClsSFtpFile* GetFileObject(int index);  // a copy, the caller's; null when there is none
    // By the first of "lastMod", "nocase", "size", "lastAcc" and "create" that the text contains; else by name.
    void Sort(const XString& field, bool ascending);

    // Filled before the application gets the object.
    std::vector<_zvSFtpFile> m_entries;
    std::string m_originalPath;

  private:
    static constexpr int kClassId = 19;

    ClsSFtpDir() { m_clsType = kClassId; }
    bool hasEntry(int index) const { return static_cast<size_t>(index) < m_entries.size(); }
};
