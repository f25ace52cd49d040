#pragma once

#include "core/base/ClsBase.h"
#include "core/base/ClsRef.h"
#include "core/containers/FileMatchingSpec.h"

class ClsBinData;
class ClsSsh;
class ProgressEvent;

// Copies files and trees by SCP, over the connection of an SSH object. Each transfer has a channel of its own, so that
// other threads may use that object meanwhile; the time-out and the charset of names are that object's. Remote paths
// have no wildcards, and no other command than scp is ever run.
class ClsScp : public ClsBase {
  public:
    static ClsScp* createNewCls();
    ~ClsScp() override;

    // NAME=value pairs, separated by ";" or line ends.
    void get_SendEnv(XString& out) const { copyLocked(m_sendEnv, out); }
    void put_SendEnv(const XString& pairs) { copyLocked(pairs, m_sendEnv); }
    void get_UnixPermOverride(XString& out) const { copyLocked(m_unixPermOverride, out); }
    void put_UnixPermOverride(const XString& octal) { copyLocked(octal, m_unixPermOverride); }
    void get_SyncedFiles(XString& out) const { copyLocked(m_syncedFiles, out); }
    void put_SyncedFiles(const XString& lines) { copyLocked(lines, m_syncedFiles); }
    void get_SyncMustMatch(XString& out) const { copyLocked(m_syncSpec.m_mustMatch, out); }
    void put_SyncMustMatch(const XString& patterns) { copyLocked(patterns, m_syncSpec.m_mustMatch); }
    void get_SyncMustNotMatch(XString& out) const { copyLocked(m_syncSpec.m_mustNotMatch, out); }
    void put_SyncMustNotMatch(const XString& patterns) { copyLocked(patterns, m_syncSpec.m_mustNotMatch); }
    void get_SyncMustMatchDir(XString& out) const { copyLocked(m_syncSpec.m_mustMatchDir, out); }
    void put_SyncMustMatchDir(const XString& patterns) { copyLocked(patterns, m_syncSpec.m_mustMatchDir); }
    void get_SyncMustNotMatchDir(XString& out) const { copyLocked(m_syncSpec.m_mustNotMatchDir, out); }
    void put_SyncMustNotMatchDir(const XString& patterns) { copyLocked(patterns, m_syncSpec.m_mustNotMatchDir); }

    bool UseSsh(ClsSsh& ssh);

    // A text that can't be converted uploads nothing.
    bool UploadFile(const XString& localPath, const XString& remotePath, ProgressEvent* event);
    bool UploadBinary(const XString& remotePath, const DataBuffer& data, ProgressEvent* event);
    bool UploadBd(const XString& remotePath, const ClsBinData& data, ProgressEvent* event);
    bool UploadString(const XString& remotePath, const XString& text, const XString& charset, ProgressEvent* event);
    bool UploadBinaryEncoded(const XString& remotePath, const XString& encoded, const XString& encoding,
                             ProgressEvent* event);

    // The local file is created only once the server offers the remote one.
    bool DownloadFile(const XString& remotePath, const XString& localPath, ProgressEvent* event);
    bool DownloadBinary(const XString& remotePath, DataBuffer& out, ProgressEvent* event);
    bool DownloadBd(const XString& remotePath, ClsBinData& out, ProgressEvent* event);  // appends
    bool DownloadString(const XString& remotePath, const XString& charset, XString& out, ProgressEvent* event);
    bool DownloadBinaryEncoded(const XString& remotePath, const XString& encoding, XString& out, ProgressEvent* event);

    bool SyncTreeUpload(const XString& localRoot, const XString& remoteRoot, int mode, bool recurse,
                        ProgressEvent* event);
    bool SyncTreeDownload(const XString& remoteRoot, const XString& localRoot, int mode, bool recurse,
                          ProgressEvent* event);

  private:
    static constexpr int kClassId = 39;
    class Transfer;

    ClsScp();
    void copyLocked(const XString& from, XString& to) const;

    ClsRef<ClsSsh> m_ssh;
    XString m_sendEnv, m_unixPermOverride, m_syncedFiles;
    FileMatchingSpec m_syncSpec;
};
