#pragma once

#include "core/base/ClsBase.h"
#include "core/containers/_zvQueue.h"
#include "core/files/_zvFileIterator.h"

// Steps through the files and directories below a base directory, one at a time: first what lies in a directory, in the
// file system's order, then what lies in its subdirectories. Links are left out.
//
// While DoneIterating is true there is no current entry; texts are empty then and sizes 0.
class ClsDirTree : public ClsBase {
  public:
    ClsDirTree();
    ~ClsDirTree() override;
    static ClsDirTree* createNewCls();

    // Changes take effect with the next BeginIterate; Recurse also for the directories that are still to come.
    void get_BaseDir(XString& out) const;
    void put_BaseDir(const XString& path);  // is made absolute
    bool get_Recurse() const;
    void put_Recurse(bool recurse);

    // False when there is no entry any more.
    bool BeginIterate();
    bool AdvancePosition();
    bool get_DoneIterating() const;

    // ---- The current entry ----
    bool get_IsDirectory() const;
    int get_FileSize32() const;  // 0 when the size needs more bits
    long long get_FileSize64() const;
    void get_FileSizeStr(XString& out);
    void get_FullPath(XString& out);
    void get_FullUncPath(XString& out);   // differs only on Windows
    void get_RelativePath(XString& out);  // from the base directory

    // ---- For other objects ----
    bool beginIterate(LogBase& log);
    bool advancePosition(LogBase& log);

  private:
    bool push(StringBuffer* dir);
    bool readNextEntry(LogBase& log);
    void getPath(StringBuffer& out) const;
    void setPathText(const StringBuffer& path, XString& out) const;

    XString m_baseDir;
    bool m_recurse = true;
    bool m_done = true;
    _zvQueue m_pending;             // of StringBuffers that we own: the directories still to read
    StringBuffer m_dir;             // the one that is being read
    unsigned int m_rootLength = 0;  // of the base directory's path at the start
    _zvFileIterator m_reader;
};
