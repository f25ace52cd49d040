#pragma once

#include "core/containers/FileMatchingSpec.h"
#include "core/progress/ProgressEvent.h"
#include "core/time/ZelvaneSysTime.h"
#include "ftp/engine/_zvFtp2.h"
#include "net/options/_clsTls.h"

class ClsBinData;
class ClsCert;
class ClsDateTime;
class ClsSecureString;
class ClsStream;
class ClsStringBuilder;

// The FTP client. api/interface/ZvFtp2U.api says what each member does; the protocol is _zvFtp2's, and what takes many
// files FtpWalk's. Outputs are replaced, but for those that are objects.
//
// Besides the tasks that every class has, one file can be transferred in the background. Meanwhile every method that
// needs the connection fails, and properties can be read and set.
class ClsFtp2 : public _clsTls {
  public:
    static ClsFtp2* createNewCls();
    void dotNetDispose() override;  // stops the background transfer, and disconnects

    // ---- The server and the login ----

    void get_Hostname(XString& out) const { out.setFromSbUtf8(m_ftp.m_hostname.copy()); }
    void put_Hostname(const XString& text);
    int get_Port() const { return m_ftp.m_port; }
    void put_Port(int value) { m_ftp.m_port = value ? value : get_Port(); }
    void get_Username(XString& out) const { out.setFromSbUtf8(m_ftp.m_username.copy()); }
    void put_Username(const XString& text);
    void get_Account(XString& out) const { out.setFromSbUtf8(m_ftp.m_account.copy()); }
    void put_Account(const XString& text);
    void get_Password(XString& out);
    void put_Password(const XString& password);
    bool SetPassword(ClsSecureString& password) { return setPassword("SetPassword", password); }
    bool SetSecurePassword(ClsSecureString& password) { return setPassword("SetSecurePassword", password); }
    bool get_Ssl() const { return m_ftp.m_ssl; }
    void put_Ssl(bool on) { m_ftp.m_ssl = on; }
    bool get_AuthTls() const { return m_ftp.m_authTls; }
    void put_AuthTls(bool on) { m_ftp.m_authTls = on; }
    bool get_AuthSsl() const { return m_ftp.m_authSsl; }
    void put_AuthSsl(bool on) { m_ftp.m_authSsl = on; }
    bool get_AutoSyst() const { return m_ftp.m_autoSyst; }
    void put_AutoSyst(bool on) { m_ftp.m_autoSyst = on; }
    bool get_AutoFeat() const { return m_ftp.m_autoFeat; }
    void put_AutoFeat(bool on) { m_ftp.m_autoFeat = on; }
    bool get_AutoOptsUtf8() const { return m_ftp.m_autoOptsUtf8; }
    void put_AutoOptsUtf8(bool on) { m_ftp.m_autoOptsUtf8 = on; }
    bool get_KeepSessionLog() const { return m_ftp.m_keepSessionLog; }
    void put_KeepSessionLog(bool on) { m_ftp.m_keepSessionLog = on; }
    bool get_AutoFix() const { return m_autoFix; }
    void put_AutoFix(bool on) { m_autoFix = on; }
    int get_IdleTimeoutMs() const { return m_ftp.m_idleTimeoutMs; }
    void put_IdleTimeoutMs(int value) { m_ftp.m_idleTimeoutMs = value; }
    void get_CommandCharset(XString& out) const { out.setFromSbUtf8(m_ftp.m_commandCharset.copy()); }
    void put_CommandCharset(const XString& text);

    int get_ProxyMethod() const { return m_proxyMethod; }
    void put_ProxyMethod(int value) { m_proxyMethod = value >= 0 ? value : get_ProxyMethod(); }
    int get_ProxyPort() const { return m_proxyPort; }
    void put_ProxyPort(int value) { m_proxyPort = value; }
    void get_ProxyHostname(XString& out) const { copyText(m_proxyHostname, out); }
    void put_ProxyHostname(const XString& text);
    void get_ProxyUsername(XString& out) const { copyText(m_proxyUsername, out); }
    void put_ProxyUsername(const XString& text) { copyText(text, m_proxyUsername); }
    void get_ProxyPassword(XString& out);
    void put_ProxyPassword(const XString& password);

    bool Connect(ProgressEvent* event);
    bool ConnectOnly(ProgressEvent* event);
    bool LoginAfterConnectOnly(ProgressEvent* event);
    bool ConvertToTls(ProgressEvent* event);
    bool ClearControlChannel(ProgressEvent* event);
    bool Disconnect(ProgressEvent* event);
    int DetermineProxyMethod(ProgressEvent* event);
    bool DetermineSettings(XString& report, ProgressEvent* event);

    bool CheckConnection(ProgressEvent*) { return get_IsConnected(); }
    bool get_IsConnected();  // never waits for another call
    ClsCert* GetSslServerCert();
    bool get_SslServerCertVerified() const { return m_ftp.m_serverCertVerified; }
    bool get_ConnectVerified() const { return m_ftp.m_connectVerified; }
    bool get_LoginVerified() const { return m_ftp.m_loginVerified; }
    bool get_HasModeZ() const { return m_ftp.m_hasModeZ; }
    bool get_HasRestart() const { return m_ftp.m_hasRestart; }
    bool get_HasXcrc() const { return m_ftp.m_hasXcrc; }
    void get_Greeting(XString& out) const { out.setFromAnsi(m_ftp.m_greeting.copy().getString()); }
    void get_LastReply(XString& out) const { out.setFromSbUtf8(m_ftp.m_lastReply.copy()); }
    void get_SessionLog(XString& out) const { out.setFromSbUtf8(m_ftp.m_sessionLog.copy()); }
    void ClearSessionLog() { m_ftp.m_sessionLog.clear(); }
    void SleepMs(int ms);

    // ---- Data connections ----

    bool get_Passive() const { return m_ftp.m_passive; }
    void put_Passive(bool on) { m_ftp.m_passive = on; }
    bool get_PassiveUseHostAddr() const { return m_ftp.m_passiveUseHostAddr; }
    void put_PassiveUseHostAddr(bool on) { m_ftp.m_passiveUseHostAddr = on; }
    bool get_AutoSetUseEpsv() const { return m_ftp.m_autoSetUseEpsv; }
    void put_AutoSetUseEpsv(bool on) { m_ftp.m_autoSetUseEpsv = on; }
    bool get_UseEpsv() const { return m_ftp.m_useEpsv; }
    void put_UseEpsv(bool on);
    int get_ActivePortRangeStart() const { return m_ftp.m_activePortRangeStart; }
    void put_ActivePortRangeStart(int value) { m_ftp.m_activePortRangeStart = value; }
    int get_ActivePortRangeEnd() const { return m_ftp.m_activePortRangeEnd; }
    void put_ActivePortRangeEnd(int value) { m_ftp.m_activePortRangeEnd = value; }
    void get_ForcePortIpAddress(XString& out) const { out.setFromSbUtf8(m_ftp.m_forcePortIpAddress.copy()); }
    void put_ForcePortIpAddress(const XString& text);
    void get_DataProtection(XString& out) const { out.setFromSbUtf8(m_ftp.m_dataProtection.copy()); }
    void put_DataProtection(const XString& text);
    int get_ReadTimeout() const { return m_ftp.m_receiveTimeoutMs / 1000; }
    void put_ReadTimeout(int seconds);
    int get_SendBufferSize() const { return m_ftp.m_sendBufferSize; }
    void put_SendBufferSize(int size);
    bool SetOption(const XString& keyword);

    // ---- Commands ----

    bool Noop(ProgressEvent* event);
    bool Site(const XString& text, ProgressEvent* event);
    bool Quote(const XString& command, ProgressEvent* event);
    bool SendCommand(const XString& command, XString& reply, ProgressEvent* event);
    bool Syst(XString& out, ProgressEvent* event);
    bool Feat(XString& out, ProgressEvent* event);
    bool Stat(XString& out, ProgressEvent* event);
    bool SetTypeBinary(ProgressEvent* event);
    bool SetTypeAscii(ProgressEvent* event);
    bool SetModeZ(ProgressEvent* event);
    bool ChangeRemoteDir(const XString& dir, ProgressEvent* event);
    bool GetCurrentRemoteDir(XString& out, ProgressEvent* event);
    bool CreateRemoteDir(const XString& dir, ProgressEvent* event);
    bool RemoveRemoteDir(const XString& dir, ProgressEvent* event);
    bool DeleteRemoteFile(const XString& path, ProgressEvent* event);
    bool RenameRemoteFile(const XString& path, const XString& newPath, ProgressEvent* event);
    bool SetRemoteFileDateTime(const ZelvaneSysTime& time, const XString& path, ProgressEvent* event);
    bool SetRemoteFileDateTimeStr(const XString& time, const XString& path, ProgressEvent* event);
    bool SetRemoteFileDt(ClsDateTime& time, const XString& path, ProgressEvent* event);

    // ---- Single files ----

    bool get_RestartNext() const { return m_ftp.m_restartNext; }
    void put_RestartNext(bool on) { m_ftp.m_restartNext = on; }
    bool get_AutoXcrc() const { return m_ftp.m_autoXcrc; }
    void put_AutoXcrc(bool on) { m_ftp.m_autoXcrc = on; }
    bool get_LargeFileMeasures() const { return m_ftp.m_largeFileMeasures; }
    void put_LargeFileMeasures(bool on) { m_ftp.m_largeFileMeasures = on; }
    bool get_AutoGetSizeForProgress() const { return m_autoGetSizeForProgress; }
    void put_AutoGetSizeForProgress(bool on) { m_autoGetSizeForProgress = on; }
    unsigned int get_AllocateSize() const { return m_ftp.m_allocateSize; }
    void put_AllocateSize(unsigned int value) { m_ftp.m_allocateSize = value; }
    int get_CrlfMode() const { return m_ftp.m_crlfMode; }
    void put_CrlfMode(int value) { m_ftp.m_crlfMode = value >= 0 && value <= 3 ? value : 0; }
    int64_t get_ProgressMonSize64() const { return m_ftp.m_progressMonSize; }
    void put_ProgressMonSize64(int64_t value) { m_ftp.m_progressMonSize = value; }
    int get_ProgressMonSize() const;  // -1 when it doesn't fit
    void put_ProgressMonSize(int size) { put_ProgressMonSize64(size); }
    bool get_SkipFinalReply() const { return false; }  // only the final reply tells whether a file has arrived
    void put_SkipFinalReply(bool) {}
    bool get_PartialTransfer() const { return m_ftp.m_partialTransfer; }
    int get_UploadTransferRate() const { return m_ftp.m_sent.bytesPerSec; }
    int get_DownloadTransferRate() const { return m_ftp.m_received.bytesPerSec; }

    bool GetFile(const XString& remotePath, const XString& localPath, ProgressEvent* event);
    bool GetRemoteFileBinaryData(const XString& remotePath, DataBuffer& out, ProgressEvent* event);
    bool GetFileBd(const XString& remotePath, ClsBinData& out, ProgressEvent* event);
    bool GetFileSb(const XString& remotePath, const XString& charset, ClsStringBuilder& out, ProgressEvent* event);
    bool GetRemoteFileTextData(const XString& remotePath, XString& out, ProgressEvent* event);
    bool GetRemoteFileTextC(const XString& remotePath, const XString& charset, XString& out, ProgressEvent* event);
    bool GetFileToStream(const XString& remotePath, ClsStream& stream, ProgressEvent* event);
    bool PutFile(const XString& localPath, const XString& remotePath, ProgressEvent* event);
    bool PutFileFromBinaryData(const XString& remotePath, const DataBuffer& data, ProgressEvent* event);
    bool PutFileBd(ClsBinData& data, const XString& remotePath, ProgressEvent* event);
    bool PutFileSb(ClsStringBuilder& text, const XString& charset, bool includeBom, const XString& remotePath,
                   ProgressEvent* event);
    bool PutFileFromTextData(const XString& remotePath, const XString& text, const XString& charset,
                             ProgressEvent* event);
    bool AppendFile(const XString& localPath, const XString& remotePath, ProgressEvent* event);
    bool AppendFileFromBinaryData(const XString& remotePath, const DataBuffer& data, ProgressEvent* event);
    bool AppendFileFromTextData(const XString& remotePath, const XString& text, const XString& charset,
                                ProgressEvent* event);
    bool LargeFileUpload(const XString& localPath, const XString& remotePath, int chunkSize, ProgressEvent* event);

    // ---- One file in the background. The start is true when the thread runs. ----

    bool AsyncGetFileStart(const XString& remotePath, const XString& localPath);
    bool AsyncPutFileStart(const XString& localPath, const XString& remotePath);
    bool AsyncAppendFileStart(const XString& localPath, const XString& remotePath);
    void AsyncAbort() { m_asyncEvent.m_abortRequested = true; }
    void get_AsyncLog(XString& out) const;
    bool get_AsyncFinished() const { return !m_asyncInProgress; }
    bool get_AsyncSuccess() const { return m_asyncSuccess; }
    int get_AsyncPercentDone() const { return m_ftp.m_percentDone; }
    int64_t get_AsyncBytesReceived64() const { return m_ftp.m_received.bytes; }
    unsigned int get_AsyncBytesReceived() const { return static_cast<unsigned int>(m_ftp.m_received.bytes); }
    void get_AsyncBytesReceivedStr(XString& out) const { setNumber(m_ftp.m_received.bytes, out); }
    int64_t get_AsyncBytesSent64() const { return m_ftp.m_sent.bytes; }
    unsigned int get_AsyncBytesSent() const { return static_cast<unsigned int>(m_ftp.m_sent.bytes); }
    void get_AsyncBytesSentStr(XString& out) const { setNumber(m_ftp.m_sent.bytes, out); }

    // ---- Listings. Indexes are those of the one that is held, which is fetched when it is stale. ----

    bool get_AllowMlsd() const { return m_ftp.m_allowMlsd; }
    void put_AllowMlsd(bool on) { m_ftp.m_allowMlsd = on; }
    bool get_PreferNlst() const { return m_ftp.m_preferNlst; }
    void put_PreferNlst(bool on) { m_ftp.m_preferNlst = on; }
    void get_DirListingCharset(XString& out) const { out.setFromSbUtf8(m_ftp.m_dirListingCharset.copy()); }
    void put_DirListingCharset(const XString& text) { m_ftp.m_dirListingCharset.setString(text.getUtf8()); }
    void get_ListPattern(XString& out) const { out.setFromSbUtf8(m_ftp.m_listPattern.copy()); }
    void put_ListPattern(const XString& pattern) { m_ftp.setListPattern(pattern.getUtf8()); }
    void ClearDirCache() { m_ftp.m_dirCacheFresh = false; }
    void TestParse(const char* listing);  // holds it as if the server had sent it
    int get_NumFilesAndDirs();

    bool GetXmlDirListing(const XString& pattern, XString& out, ProgressEvent* event);
    bool GetTextDirListing(const XString& pattern, XString& out, ProgressEvent* event);
    bool NlstXml(const XString& pattern, XString& out, ProgressEvent* event);
    int GetDirCount(ProgressEvent* event);
    bool GetFilename(int index, XString& out, ProgressEvent* event);
    bool GetPermType(int index, XString& out, ProgressEvent* event);
    bool GetPermissions(int index, XString& out, ProgressEvent* event);
    bool GetOwner(int index, XString& out, ProgressEvent* event);
    bool GetGroup(int index, XString& out, ProgressEvent* event);
    bool GetSizeStr(int index, XString& out, ProgressEvent* event);
    bool GetIsDirectory(int index, ProgressEvent* event);
    bool GetIsSymbolicLink(int index, ProgressEvent* event);
    int GetSize(int index, ProgressEvent* event);
    int64_t GetSize64(int index, ProgressEvent* event);
    int GetSizeByName(const XString& name, ProgressEvent* event);
    int64_t GetSizeByName64(const XString& name, ProgressEvent* event);
    bool GetSizeStrByName(const XString& name, XString& out, ProgressEvent* event);

    // Local times, but for the file times. No listing has a time of the last access: it is that of the last change.
    bool GetLastModifiedTime(int index, ZelvaneSysTime& out, ProgressEvent* event);
    bool GetLastModifiedTimeByName(const XString& name, ZelvaneSysTime& out, ProgressEvent* event);
    bool GetLastModifiedFTime(int index, ZelvaneFileTime& out, ProgressEvent* event);
    bool GetLastModifiedTimeStr(int index, XString& out, ProgressEvent* event);
    bool GetLastModifiedTimeByNameStr(const XString& name, XString& out, ProgressEvent* event);
    ClsDateTime* GetLastModDt(int index, ProgressEvent* event);
    ClsDateTime* GetLastModDtByName(const XString& name, ProgressEvent* event);
    bool GetLastAccessTime(int index, ZelvaneSysTime& out, ProgressEvent* event);
    bool GetLastAccessTimeByName(const XString& name, ZelvaneSysTime& out, ProgressEvent* event);
    bool GetLastAccessFTime(int index, ZelvaneFileTime& out, ProgressEvent* event);
    bool GetLastAccessTimeStr(int index, XString& out, ProgressEvent* event);
    bool GetLastAccessTimeByNameStr(const XString& name, XString& out, ProgressEvent* event);
    ClsDateTime* GetLastAccessDt(int index, ProgressEvent* event);
    ClsDateTime* GetLastAccessDtByName(const XString& name, ProgressEvent* event);
    bool GetCreateTime(int index, ZelvaneSysTime& out, ProgressEvent* event);
    bool GetCreateTimeByName(const XString& name, ZelvaneSysTime& out, ProgressEvent* event);
    bool GetCreateFTime(int index, ZelvaneFileTime& out, ProgressEvent* event);
    bool GetCreateTimeStr(int index, XString& out, ProgressEvent* event);
    bool GetCreateTimeByNameStr(const XString& name, XString& out, ProgressEvent* event);
    ClsDateTime* GetCreateDt(int index, ProgressEvent* event);
    ClsDateTime* GetCreateDtByName(const XString& name, ProgressEvent* event);

    // ---- Many files ----

    void get_SyncMustMatch(XString& out) const { copyText(m_syncSpec.m_mustMatch, out); }
    void put_SyncMustMatch(const XString& text) { copyText(text, m_syncSpec.m_mustMatch); }
    void get_SyncMustNotMatch(XString& out) const { copyText(m_syncSpec.m_mustNotMatch, out); }
    void put_SyncMustNotMatch(const XString& text) { copyText(text, m_syncSpec.m_mustNotMatch); }
    void get_SyncMustMatchDir(XString& out) const { copyText(m_syncSpec.m_mustMatchDir, out); }
    void put_SyncMustMatchDir(const XString& text) { copyText(text, m_syncSpec.m_mustMatchDir); }
    void get_SyncMustNotMatchDir(XString& out) const { copyText(m_syncSpec.m_mustNotMatchDir, out); }
    void put_SyncMustNotMatchDir(const XString& text) { copyText(text, m_syncSpec.m_mustNotMatchDir); }
    bool get_SyncCreateAllLocalDirs() const { return m_syncSpec.m_createAllLocalDirs; }
    void put_SyncCreateAllLocalDirs(bool on) { m_syncSpec.m_createAllLocalDirs = on; }
    void get_SyncedFiles(XString& out) const;
    void put_SyncedFiles(const XString& paths);
    void get_SyncPreview(XString& out) const;
    void SetOldestDate(const ZelvaneSysTime& time);
    void SetOldestDateStr(const XString& time);

    int DeleteMatching(const XString& pattern, ProgressEvent* event);
    int MGetFiles(const XString& pattern, const XString& localDir, ProgressEvent* event);
    int MPutFiles(const XString& pattern, ProgressEvent* event);
    bool PutTree(const XString& localDir, ProgressEvent* event);
    bool SyncRemoteTree(const XString& localDir, int mode, ProgressEvent* event);
    bool SyncRemoteTree2(const XString& localDir, int mode, bool recurse, bool previewOnly, ProgressEvent* event);
    bool CreatePlan(const XString& localDir, XString& out, ProgressEvent* event);
    bool PutPlan(const XString& plan, const XString& donePath, ProgressEvent* event);
    bool DownloadTree(const XString& localDir, ProgressEvent* event);
    bool SyncLocalTree(const XString& localDir, int mode, ProgressEvent* event);
    bool SyncLocalDir(const XString& localDir, int mode, ProgressEvent* event);
    bool SyncDeleteRemote(const XString& localDir, ProgressEvent* event);
    bool DirTreeXml(XString& out, ProgressEvent* event);
    bool DeleteTree(ProgressEvent* event);

  private:
    class Call;
    class TransferCall;
    class Walk;
    struct Background;
    struct Trial;
    enum TimeKind { kModified, kAccessed, kCreated };
    struct TimeQuery {
        const char* method;
        ProgressEvent* event;
        TimeKind kind;
        int index;
        const XString* name = nullptr;  // in the place of the index
    };

    ClsFtp2();
    void copyText(const XString& from, XString& to) const;
    static void setNumber(int64_t number, XString& out);
    bool setPassword(const char* method, ClsSecureString& password);

    void getProxy(FtpProxy& proxy);
    void autoFixConnectSettings(LogBase& log);
    bool connect(const FtpIo& io);
    bool logIn(const FtpIo& io);
    bool runTrial(const Trial& trial, StringBuffer& report, const FtpIo& io);

    int64_t autoGetSizeForProgress(const char* remotePath, const FtpIo& io);
    int64_t getSize64ByName(const char* name, const FtpIo& io);
    bool download(Call& call, const XString& remotePath, _zvOutput& output, DataBuffer* reserveIn = nullptr);
    bool download(Call& call, const XString& remotePath, DataBuffer& out);
    bool upload(Call& call, const XString& remotePath, const DataBuffer& data, bool append);
    bool uploadChunks(Call& call, const XString& localPath, const XString& remotePath, int64_t size, int chunkSize);
    bool startInBackground(const char* method, Background* transfer);
    void runInBackground(Background& transfer);

    bool checkDirCache(Call& call, bool behindMove = false, const char* failure = "Failed to get directory contents");
    bool checkEntry(Call& call, int index, bool isName = false);
    bool getEntryText(const char* method, int index, FtpListing::Field field, XString& out, ProgressEvent* event);
    int64_t getSize64(Call& call, int index);
    int64_t getSizeByName(Call& call, const XString& name);
    bool getTime(const TimeQuery& query, ZelvaneFileTime& out, const char* failure = nullptr);
    bool getTime(const TimeQuery& query, ZelvaneSysTime& out);
    bool getTime(const TimeQuery& query, XString& out);
    ClsDateTime* getDt(const TimeQuery& query);

    bool putTree(Call& call, const XString& localDir, int mode, bool recurse, bool previewOnly);
    bool syncLocalTree(Call& call, const XString& localDir, int mode, bool recurse);

    _zvFtp2 m_ftp;
    std::atomic<bool> m_autoFix{true};
    std::atomic<bool> m_autoGetSizeForProgress{false};

    std::atomic<int> m_proxyMethod{0};
    std::atomic<int> m_proxyPort{21};
    XString m_proxyHostname;
    XString m_proxyUsername;
    DataBuffer m_proxySecretKey;
    zvSecureString m_proxyPassword;

    FileMatchingSpec m_syncSpec;
    ZelvaneSysTime m_oldestDate;  // not set while its day is 0
    StringBuffer m_syncedFiles;
    SharedText m_syncPreview;

    // While the first is set, the engine belongs to the background thread. It is set only under the lock.
    std::atomic<bool> m_asyncInProgress{false};
    std::atomic<bool> m_asyncSuccess{false};
    bool m_asyncMayList = false;  // then not even the listing that is held may be read
    ProgressEvent m_asyncEvent;
    _zvLogger m_asyncLog;
};
