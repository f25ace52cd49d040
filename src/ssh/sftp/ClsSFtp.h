/*
 * Declares the SFTP client, with the state that its calls share on one channel. An Operation
 * frames a call that talks to the server: it marks the object as working, checks that the session
 * is ready, and clears up at the end. Within it a request is begun, which sets the request id and
 * the paths for the log, then completed, sent and matched with its reply. What has to last between
 * calls, such as the positions in open files, is kept by handle until the next connection is made.
 * Settings can be changed from other threads, as they are atomics or copied under the lock.
 */
#pragma once

#include <deque>
#include <map>
#include <string>

#include "core/containers/FileMatchingSpec.h"
#include "core/progress/PerformanceMon.h"
#include "ssh/auth/SshClientConnection.h"
#include "ssh/sftp/entries/_zvSFtpFile.h"
#include "ssh/sftp/SFtpChannel.h"

class _zvDataSource;
class _zvFileDataSource;
class _zvOutput;
class ClsBinData;
class ClsDateTime;
class ClsSFtpDir;
class ClsStringBuilder;
struct SFtpServerTraits;

// An SFTP client, for versions 3 to 6. Connect, log in, InitializeSftp; then all other members work.
//
// - Handles are the server's bytes in upper-case hex. Paths travel in FilenameCharset.
// - A refusal is false, and stays in LastStatusCode and LastStatusMessage. When a reply to a request that changes
//   something doesn't come, the connection is closed; so it is when an upload or a read by handle is aborted.
// - Unless UncommonOptions has "NoHomeAutoFix", a file that can't be opened for reading is tried again as "./path".
//   Nothing is written or deleted on a guess.
// - An event handler can't call members that talk to the server.
class ClsSFtp : public SshClientConnection {
  public:
    // Null when there is no memory. The constructor is private, so callers get their objects from
    // here, on the heap.
    static ClsSFtp* createNewCls();
    ~ClsSFtp() override;
    // Drops the connection under the lock but leaves the object itself alive, so its last status
    // and its settings can still be read.
    void dotNetDispose() override;

    // ---- Settings ----
    void put_ConnectTimeoutMs(int ms) { m_connectTimeoutMs = ms < 0 ? 0 : ms; }
    void put_MaxPacketSize(int size);  // ignored once SFTP has begun
    // Starts at 32000. A value that the setter ignores leaves the former one in place, so reading
    // it back shows whether a change was taken.
    int get_UploadChunkSize() const { return m_uploadChunkSize; }
    void put_UploadChunkSize(int size);  // ignored outside 1 to 999,999
    // On by default. InitializeSftp reads it when it chooses the version to offer, so a change
    // during a session counts only for the next one. When it is off, 6 is offered, or 3 to the
    // servers that are known to need it.
    bool get_ForceV3() const { return m_forceV3; }
    void put_ForceV3(bool on) { m_forceV3 = on; }
    bool get_EnableCache() const { return m_enableCache; }
    void put_EnableCache(bool on) { m_enableCache = on; }
    bool get_IncludeDotDirs() const { return m_includeDotDirs; }
    void put_IncludeDotDirs(bool on) { m_includeDotDirs = on; }
    bool get_PreserveDate() const { return m_preserveDate; }
    void put_PreserveDate(bool on) { m_preserveDate = on; }
    bool get_UtcMode() const { return m_utcMode; }
    void put_UtcMode(bool on) { m_utcMode = on; }
    bool get_SyncCreateAllLocalDirs() const { return m_syncCreateAllLocalDirs; }
    void put_SyncCreateAllLocalDirs(bool on) { m_syncCreateAllLocalDirs = on; }
    // Texts are copied under the object's lock, whereas the switches above are atomics and need
    // none.
    void get_FilenameCharset(XString& out) const { copyLocked(m_filenameCharset, out); }
    // InitializeSftp overwrites this when the server announces a filename-charset, so a value that
    // must prevail has to be set after it.
    void put_FilenameCharset(const XString& name) { copyLocked(name, m_filenameCharset); }
    void get_ReadDirMustMatch(XString& out) const { copyLocked(m_readDirMustMatch, out); }
    void put_ReadDirMustMatch(const XString& patterns) { copyLocked(patterns, m_readDirMustMatch); }
    void get_ReadDirMustNotMatch(XString& out) const { copyLocked(m_readDirMustNotMatch, out); }
    void put_ReadDirMustNotMatch(const XString& patterns) { copyLocked(patterns, m_readDirMustNotMatch); }
    // These four write into the one m_syncSpec, so that the patterns for files and directories can
    // be handed on together, as listLocalEntries takes them.
    void get_SyncMustMatch(XString& out) const { copyLocked(m_syncSpec.m_mustMatch, out); }
    void put_SyncMustMatch(const XString& patterns) { copyLocked(patterns, m_syncSpec.m_mustMatch); }
    void get_SyncMustNotMatch(XString& out) const { copyLocked(m_syncSpec.m_mustNotMatch, out); }
    void put_SyncMustNotMatch(const XString& patterns) { copyLocked(patterns, m_syncSpec.m_mustNotMatch); }
    void get_SyncMustMatchDir(XString& out) const { copyLocked(m_syncSpec.m_mustMatchDir, out); }
    void put_SyncMustMatchDir(const XString& patterns) { copyLocked(patterns, m_syncSpec.m_mustMatchDir); }
    void get_SyncMustNotMatchDir(XString& out) const { copyLocked(m_syncSpec.m_mustNotMatchDir, out); }
    void put_SyncMustNotMatchDir(const XString& patterns) { copyLocked(patterns, m_syncSpec.m_mustNotMatchDir); }
    void get_SyncDirectives(XString& out) const { copyLocked(m_syncDirectives, out); }
    void put_SyncDirectives(const XString& keywords) { copyLocked(keywords, m_syncDirectives); }

    // ---- What has happened ----
    int get_ProtocolVersion() const { return m_protocolVersion; }
    // Code and reason tell of the opening of the channel alone. If it opens but no version can be
    // agreed on, InitializeSftp fails and they stay as the opening left them. The next attempt to
    // connect resets both.
    int get_InitializeFailCode() const { return m_initializeFailCode; }
    void get_InitializeFailReason(XString& out) const { getText(m_initializeFailReason, out); }
    // The status belongs to the channel, which changes it with the replies it reads, so it is
    // fetched under the lock. Code and message are two calls, and a request on another thread may
    // come between them.
    int get_LastStatusCode() const;
    void get_LastStatusMessage(XString& out) const;
    // Set to 0 when a transfer begins, even if the call then fails because there is no session. It
    // can be read without the lock, also from another thread while a transfer runs.
    int64_t get_XferByteCount64() const { return m_xferByteCount; }
    // For transfers of 4 GiB and more it stays at 4,294,967,295; get_XferByteCount64 has the true
    // count.
    unsigned int get_XferByteCount() const;
    void get_SyncedFiles(XString& out) const;
    void put_SyncedFiles(const XString& lines) { copyLocked(lines, m_syncedFiles); }

    // ---- The session ----
    bool InitializeSftp(ProgressEvent* event);
    // Ends the SFTP session with the connection. Connecting again isn't enough afterwards: the
    // log-in and InitializeSftp have to be repeated too.
    void Disconnect();

    // ---- Paths ----
    bool RemoveFile(const XString& path, ProgressEvent* event);
    bool RemoveDir(const XString& path, ProgressEvent* event);
    bool CreateDir(const XString& path, ProgressEvent* event);
    bool RenameFileOrDir(const XString& oldPath, const XString& newPath, ProgressEvent* event);
    bool SymLink(const XString& target, const XString& linkPath, ProgressEvent* event);
    bool HardLink(const XString& target, const XString& linkPath, ProgressEvent* event);
    bool ReadLink(const XString& path, XString& out, ProgressEvent* event);
    bool RealPath(const XString& path, const XString& composePath, XString& out, ProgressEvent* event);
    bool OpenDir(const XString& path, XString& handle, ProgressEvent* event);
    ClsSFtpDir* ReadDir(const XString& handle, ProgressEvent* event);  // the caller's

    // ---- Attributes. Numbers are -1 after a failure. ----
    int FileExists(const XString& path, bool followLinks, ProgressEvent* event);  // the type; 0 when it is missing
    // With isHandle the text is decoded from hex into the server's handle; without it, it is
    // encoded as a path. Nothing is guessed from its looks, so a handle passed without the flag is
    // asked for as a file of that name.
    int64_t GetFileSize64(const XString& pathOrHandle, bool followLinks, bool isHandle, ProgressEvent* event);
    int GetFileSize32(const XString& pathOrHandle, bool followLinks, bool isHandle, ProgressEvent* event);
    bool GetFileSizeStr(const XString& pathOrHandle, bool followLinks, bool isHandle, XString& out,
                        ProgressEvent* event);
    int GetFilePermissions(const XString& pathOrHandle, bool followLinks, bool isHandle, ProgressEvent* event);
    bool GetFileOwner(const XString& pathOrHandle, bool followLinks, bool isHandle, XString& out, ProgressEvent* event);
    bool GetFileGroup(const XString& pathOrHandle, bool followLinks, bool isHandle, XString& out, ProgressEvent* event);
    bool SetPermissions(const XString& pathOrHandle, bool isHandle, unsigned int permissions, ProgressEvent* event);
    // Version 3 takes only numbers.
    bool SetOwnerAndGroup(const XString& pathOrHandle, bool isHandle, const XString& owner, const XString& group,
                          ProgressEvent* event);
    bool CopyFileAttr(const XString& localPath, const XString& pathOrHandle, bool isHandle, ProgressEvent* event);
    void ClearCache();

    // ---- Times: local ones, unless UtcMode is on. Objects are the caller's. ----
    bool GetFileLastModified(const XString& pathOrHandle, bool followLinks, bool isHandle, ZelvaneSysTime& out,
                             ProgressEvent* event);
    bool GetFileLastModifiedStr(const XString& pathOrHandle, bool followLinks, bool isHandle, XString& out,
                                ProgressEvent* event);
    ClsDateTime* GetFileLastModifiedDt(const XString& pathOrHandle, bool followLinks, bool isHandle,
                                       ProgressEvent* event);
    bool SetLastModifiedTime(const XString& pathOrHandle, bool isHandle, const ZelvaneSysTime& time,
                             ProgressEvent* event);
    bool SetLastModifiedTimeStr(const XString& pathOrHandle, bool isHandle, const XString& rfc822,
                                ProgressEvent* event);
    bool SetLastModifiedDt(const XString& pathOrHandle, bool isHandle, ClsDateTime& time, ProgressEvent* event);
    bool GetFileLastAccess(const XString& pathOrHandle, bool followLinks, bool isHandle, ZelvaneSysTime& out,
                           ProgressEvent* event);
    bool GetFileLastAccessStr(const XString& pathOrHandle, bool followLinks, bool isHandle, XString& out,
                              ProgressEvent* event);
    ClsDateTime* GetFileLastAccessDt(const XString& pathOrHandle, bool followLinks, bool isHandle,
                                     ProgressEvent* event);
    bool SetLastAccessTime(const XString& pathOrHandle, bool isHandle, const ZelvaneSysTime& time,
                           ProgressEvent* event);
    bool SetLastAccessTimeStr(const XString& pathOrHandle, bool isHandle, const XString& rfc822, ProgressEvent* event);
    bool SetLastAccessDt(const XString& pathOrHandle, bool isHandle, ClsDateTime& time, ProgressEvent* event);
    bool GetFileCreateTime(const XString& pathOrHandle, bool followLinks, bool isHandle, ZelvaneSysTime& out,
                           ProgressEvent* event);
    bool GetFileCreateTimeStr(const XString& pathOrHandle, bool followLinks, bool isHandle, XString& out,
                              ProgressEvent* event);
    ClsDateTime* GetFileCreateDt(const XString& pathOrHandle, bool followLinks, bool isHandle, ProgressEvent* event);
    bool SetCreateTime(const XString& pathOrHandle, bool isHandle, const ZelvaneSysTime& time, ProgressEvent* event);
    bool SetCreateTimeStr(const XString& pathOrHandle, bool isHandle, const XString& rfc822, ProgressEvent* event);
    bool SetCreateDt(const XString& pathOrHandle, bool isHandle, ClsDateTime& time, ProgressEvent* event);

    // ---- Open files ----
    bool OpenFile(const XString& path, const XString& access, const XString& disposition, XString& handle,
                  ProgressEvent* event);
    bool CloseHandle(const XString& handle, ProgressEvent* event);  // true without a session
    bool Fsync(const XString& handle, ProgressEvent* event);
    // Of a handle that isn't open: true, true and 0.
    bool Eof(const XString& handle);
    bool LastReadFailed(const XString& handle);  // or the last write
    int LastReadNumBytes(const XString& handle);
    bool Add64(const XString& a, const XString& b, XString& out);  // appends

    // Without an offset, or with a negative one, they go on from a position that every read moves by its count.
    bool ReadFileBytes(const XString& handle, unsigned int numBytes, DataBuffer& out, ProgressEvent* event);
    // An offset here is unsigned, so it can't be negative and ask for the kept position, and it
    // reaches no further than 4,294,967,295. Larger files need one of the 64-bit forms.
    bool ReadFileBytes32(const XString& handle, unsigned int offset, unsigned int numBytes, DataBuffer& out,
                         ProgressEvent* event);
    bool ReadFileBytes64(const XString& handle, int64_t offset, unsigned int numBytes, DataBuffer& out,
                         ProgressEvent* event);
    bool ReadFileBytes64s(const XString& handle, const XString& offset, unsigned int numBytes, DataBuffer& out,
                          ProgressEvent* event);
    // numBytes counts bytes and not characters: 10 bytes of UTF-16 hold at most 5 characters.
    bool ReadFileText(const XString& handle, unsigned int numBytes, const XString& charset, XString& out,
                      ProgressEvent* event);
    bool ReadFileText32(const XString& handle, unsigned int offset, unsigned int numBytes, const XString& charset,
                        XString& out, ProgressEvent* event);
    bool ReadFileText64(const XString& handle, int64_t offset, unsigned int numBytes, const XString& charset,
                        XString& out, ProgressEvent* event);
    bool ReadFileText64s(const XString& handle, const XString& offset, unsigned int numBytes, const XString& charset,
                         XString& out, ProgressEvent* event);
    bool ReadFileBd(const XString& handle, int numBytes, ClsBinData& out, ProgressEvent* event);  // appends
    int AccumulateBytes(const XString& handle, int numBytes, ProgressEvent* event);
    void get_AccumulateBuffer(DataBuffer& out) const;
    void ClearAccumulateBuffer();

    // Without an offset, or with a negative one, they go on behind the last write; the first appends to the file.
    bool WriteFileBytes(const XString& handle, const DataBuffer& data, ProgressEvent* event);
    // As with the 32-bit reads, an offset of 0 is a real one and means the start of the file, not
    // the place behind the last write.
    bool WriteFileBytes32(const XString& handle, unsigned int offset, const DataBuffer& data, ProgressEvent* event);
    bool WriteFileBytes64(const XString& handle, int64_t offset, const DataBuffer& data, ProgressEvent* event);
    bool WriteFileBytes64s(const XString& handle, const XString& offset, const DataBuffer& data, ProgressEvent* event);
    bool WriteFileText(const XString& handle, const XString& charset, const XString& text, ProgressEvent* event);
    bool WriteFileText32(const XString& handle, unsigned int offset, const XString& charset, const XString& text,
                         ProgressEvent* event);
    bool WriteFileText64(const XString& handle, int64_t offset, const XString& charset, const XString& text,
                         ProgressEvent* event);
    bool WriteFileText64s(const XString& handle, const XString& offset, const XString& charset, const XString& text,
                          ProgressEvent* event);
    bool WriteFileBd(const XString& handle, const ClsBinData& data, ProgressEvent* event);

    // ---- Whole files. Resuming goes by the sizes alone; what was transferred before a failure stays. ----
    bool DownloadFileByName(const XString& remotePath, const XString& localPath, ProgressEvent* event);
    bool ResumeDownloadFileByName(const XString& remotePath, const XString& localPath, ProgressEvent* event);
    bool DownloadFile(const XString& handle, const XString& localPath, ProgressEvent* event);
    bool DownloadBd(const XString& remotePath, ClsBinData& out, ProgressEvent* event);  // these two append
    bool DownloadSb(const XString& remotePath, const XString& charset, ClsStringBuilder& out, ProgressEvent* event);
    bool UploadFileByName(const XString& remotePath, const XString& localPath, ProgressEvent* event);
    bool ResumeUploadFileByName(const XString& remotePath, const XString& localPath, ProgressEvent* event);
    bool UploadFile(const XString& handle, const XString& localPath, ProgressEvent* event);
    bool UploadBd(const ClsBinData& data, const XString& remotePath, ProgressEvent* event);
    bool UploadSb(const ClsStringBuilder& text, const XString& remotePath, const XString& charset, bool emitBom,
                  ProgressEvent* event);

    // ---- Trees ----
    bool SyncTreeUpload(const XString& localBase, const XString& remoteBase, int mode, bool recurse,
                        ProgressEvent* event);
    // Takes the download numbering of SyncRule, in which an unknown mode is an error. An upload
    // takes an unknown one for 1.
    bool SyncTreeDownload(const XString& remoteBase, const XString& localBase, int mode, bool recurse,
                          ProgressEvent* event);

  private:
    static constexpr int kClassId = 40;
    // Stands for an offset that the caller has left out. If the kept read position is 500 and 100
    // bytes arrive, they are bytes 500 to 599, and the next read begins at 600.
    static constexpr int64_t kNextPosition = -1;
    // Frames one call to the server. It sets m_isWorking and puts the old value back at its end,
    // so it must live as long as the call uses the channel. At its end it also drops a transport
    // that has gone down.
    class Operation;
    class TreeSync;
    class TreeUpload;
    class TreeDownload;
    struct Download;
    using Reply = SFtpChannel::Reply;

    // A file by its path or by a handle.
    struct Target {
        // A reference, so the string has to outlive the Target. Build one in the arguments of a
        // call, as {path} or {handle, true}, and don't store it.
        const XString& name;
        // When set, name is hex and takes no part in the paths that are logged after a refusal.
        bool isHandle = false;
        // packHandleOrFilename ignores this, as it doesn't change how a name is packed. It matters
        // where attributes are asked for, which for a link can be its own or those of its target.
        bool followLinks = true;
    };
    // What is kept of an open handle.
    struct SftpLastRead {
        std::string path;
        // Text mode makes offsetsCount false for this handle. The other two begin as false, the
        // opposite of what callers are told about a handle without a record.
        bool isTextMode = false, eof = false, lastReadFailed = false;
        // Reading and writing have a position each. They are 64 bits wide because files may be
        // larger than 4 GiB.
        int64_t lastReadNumBytes = 0, nextReadOffset = 0, nextWriteOffset = 0;
    };
    struct OpenedFile {
        // For a request of "a.txt" the path can be "./a.txt". Further requests for the same file
        // should use this one, since the server has refused the other.
        XString handle, path;  // the path that has opened in the end
    };
    // path and followLinks together tell what the attributes belong to. For one link there can be
    // two entries: that of the link itself and that of the file it leads to.
    struct CachedAttrs {
        std::string path;
        bool followLinks;
        SFtpFileAttr attrs;
    };
    // The difference between the last two decides what may follow. After a refusal the channel is
    // still in step and another way can be tried; after no answer it can't be used for a second
    // try.
    enum Answer { kAnswered, kRefused, kNoAnswer };
    enum Fetch { kMayBeCached, kFresh, kSizeOnly };
    // Tells the shared helpers below which time is meant, so that the three groups of public time
    // methods need only one implementation.
    enum WhichTime { kModified, kAccessed, kCreated };

    ClsSFtp();
    // It is const so that getters can use it. Setters can as well, because they pass their member
    // as `to`, and a const method may write through a reference it was given.
    void copyLocked(const XString& from, XString& to) const;

    // ---- The session ----
    void logCallHeader(Call& call) override;
    void beforeConnect(StringBuffer& host, int port) override;
    // Closes the channel and clears m_isInitialized, so that isReady turns calls away until
    // InitializeSftp has succeeded on a new connection.
    void beforeDrop(SshTransport& transport) override;
    // Needs a connection, a finished log-in and no SFTP session yet. They are checked in this
    // order, so the log names the first step that is missing.
    bool initSftp(Operation& call);
    void limitPacketSize(LogBase& log);
    // Gives 3 or 6. This is only the offer; the server's answer decides which version is spoken.
    int highestAcceptableVersion(LogBase& log) const;
    bool negotiateVersion(SFtpIo io);
    void readExtensions(SshBytes fields, LogBase& log);
    StringBuffer serverVersion() const;
    // Made anew for each use, because m_coZServer can turn on in the middle of a session, when a
    // path reveals it.
    SFtpServerTraits serverTraits() const;
    // A plain search that ignores case, so a keyword is found anywhere in the text, even inside a
    // longer word. No keyword may therefore be part of another one.
    bool hasDirective(const char* keyword) const { return m_syncDirectives.containsSubstringNoCaseUtf8(keyword); }
    void resetRates(LogBase& log);
    // Does nothing unless the caller has aborted and the channel is still open. It can thus be
    // called without checking either first, and a second call has no effect once the channel is
    // closed.
    void checkUserAbortedAndDisconnect(SFtpIo io);

    // ---- Requests ----
    DataBuffer& beginRequest(SFtpChannel::Type type, const Target& target);
    // Appends to `out`. beginRequest has packed the first target already; for a request with two
    // paths this is called again for the second, and the log then names them as "a and b".
    void packHandleOrFilename(const Target& target, DataBuffer& out);
    // These send the request that was begun. Without a reply they close the connection.
    bool exchange(Reply& reply, const char* failure, SFtpIo io);
    // For requests that are answered with a status alone; true only for kOk. When it is false,
    // m_channel.m_lastStatus may still be that of an earlier request, if no reply came.
    bool readStatusResponse(const char* requestName, SFtpIo io);
    // Follows exchange where the reply carries data, such as a handle or attributes. Check it
    // before reading the fields, because a status has other ones.
    bool isExpected(const Reply& reply, SFtpChannel::Type type, const char* requestName, LogBase& log) const;
    void logRefusal(const char* requestName, LogBase& log) const;

    // ---- Paths and listings ----
    bool removeFile(const XString& path, SFtpIo io);
    bool createDir(const XString& path, SFtpIo io);
    bool requestExtension(const char* name, std::initializer_list<Target> targets, SFtpIo io);
    bool readFirstName(const char* requestName, const char* failure, XString& out, SFtpIo io);
    bool openDir(const XString& path, XString& handle, SFtpIo io);
    bool readDir(const XString& handle, std::vector<_zvSFtpFile>& entries, SFtpIo io);

    // ---- Attributes ----
    Answer fetchAttributes(const Target& target, Fetch how, SFtpFileAttr& attrs, SFtpIo io);
    bool findAttrInCache(const Target& target, SFtpFileAttr& attrs);
    bool query(Operation& call, const Target& target, SFtpFileAttr& attrs);
    bool getOwnerOrGroup(const char* method, bool ofGroup, const Target& target, XString& out, ProgressEvent* event);
    bool changeAttributes(const Target& target, const SFtpFileAttr& attrs, const char* requestName, SFtpIo io);
    bool localAttrs(const XString& localPath, SFtpFileAttr& attrs, LogBase& log) const;
    bool changeTime(WhichTime which, const Target& target, int64_t seconds, SFtpIo io);
    bool getTime(WhichTime which, const Target& target, ZelvaneSysTime& out, ProgressEvent* event);
    bool getTimeText(WhichTime which, const Target& target, XString& out, ProgressEvent* event);
    ClsDateTime* getTimeObject(WhichTime which, const Target& target, ProgressEvent* event);
    bool setTime(WhichTime which, const Target& target, const ZelvaneSysTime& time, ProgressEvent* event);
    bool setTimeText(WhichTime which, const Target& target, const XString& rfc822, ProgressEvent* event);

    // ---- Open files ----
    struct OpenMode;
    // Opens the file, if need be in another way when the server refuses it. The local file, which may be empty, gives a
    // new one its times.
    bool openRemoteSFtpFile(const XString& path, const char* access, const char* disposition, const XString& localPath,
                            OpenedFile& file, SFtpIo io);
    Answer openFileInner(const OpenMode& mode, const XString& localPath, OpenedFile& file, SFtpIo io);
    // These follow a refusal. One that has no other way for it gives kRefused at once.
    Answer openWithoutDotSlash(const OpenMode& mode, const XString& localPath, OpenedFile& file, SFtpIo io);
    Answer openWithoutAttrs(const OpenMode& mode, const XString& localPath, OpenedFile& file, SFtpIo io);
    Answer openFromHome(const OpenMode& mode, const XString& localPath, OpenedFile& file, SFtpIo io);
    bool adoptHandle(const Reply& reply, const XString& path, XString& handle, SFtpIo io);
    // The record lies in m_handleInfo. Adding other handles doesn't move it, as std::map keeps its
    // nodes in place, but the pointer is dead once the record is erased or beforeConnect has
    // cleared the map.
    SftpLastRead* findHandle(const XString& handle, LogBase* log);
    bool closeHandle(const XString& handle, SFtpIo io);
    // After a failure it neither waits nor changes the last status. True when both went well.
    bool closeAfter(bool ok, const XString& handle, SFtpIo io);
    bool readFileBytesToDb(Operation& call, const XString& handle, int64_t offset, unsigned int numBytes,
                           DataBuffer& out);
    bool readBytes(Operation& call, const XString& handle, int64_t offset, unsigned int numBytes, DataBuffer& out);
    // A null record counts as a file in binary mode. For a coZ server the record doesn't matter at
    // all. Where this is false, data can only be taken in sequence, and a position can't be
    // chosen.
    bool offsetsCount(const SftpLastRead* record) const { return !m_coZServer && !(record && record->isTextMode); }
    bool completeText(Operation& call, const XString& handle, int64_t offset, const XString& charset,
                      DataBuffer& bytes);
    bool readText(Operation& call, const XString& handle, int64_t offset, unsigned int numBytes, const XString& charset,
                  XString& out);
    bool writeFileBytes(Operation& call, const XString& handle, int64_t offset, const DataBuffer& data);
    bool writeText(Operation& call, const XString& handle, int64_t offset, const XString& charset, const XString& text);

    // ---- Transfers ----
    struct Range {
        // To fetch bytes 400 to 499, offset is 400 and numBytes 100.
        int64_t offset = 0, numBytes = 0;
        // For the rest of a file of 1000 bytes from 400 on, numBytes is 600. That is an
        // expectation and no limit, since the file may have grown or shrunk since its size was
        // asked for.
        bool isRestOfFile = false;  // numBytes is then what is expected; 0 when that isn't known
    };
    bool sftpDownloadLoop(const XString& handle, Range range, _zvOutput& sink, int64_t& numWritten, SFtpIo io);
    bool openForDownload(const XString& remotePath, Download& download, SFtpIo io);
    bool describeDownload(Download& download, SFtpIo io);
    bool runDownload(const Download& download, int64_t offset, _zvOutput& sink, SFtpIo io);
    bool downloadToFile(const Download& download, const XString& localPath, bool resume, SFtpIo io);
    bool endDownload(bool ok, const Download& download, SFtpIo io);
    bool downloadFileByName(Operation& call, const XString& remotePath, const XString& localPath, bool resume);
    bool downloadToDb(Operation& call, const XString& remotePath, DataBuffer& out);

    void adaptWrites(const SFtpServerTraits& traits, SFtpIo io);
    bool writeDataSource(const XString& handle, int64_t offset, _zvDataSource& source, SFtpIo io);
    bool writeMemory(const XString& handle, int64_t offset, const DataBuffer& data, SFtpIo io);
    bool openLocalFile(const XString& localPath, _zvFileDataSource& source, SFtpIo io);
    // Sends the request that was begun. It keeps the status of the failure before, and waits unless that was silence.
    void tidyUp(SFtpIo io);
    bool closeUpload(bool ok, const XString& handle, SFtpIo io);
    bool uploadFileSftp(const XString& handle, int64_t offset, int64_t numThere, _zvFileDataSource& source, SFtpIo io);
    bool createRemoteFile(const XString& remotePath, const XString& localPath, OpenedFile& file, SFtpIo io);
    bool uploadFileByName(const XString& remotePath, const XString& localPath, SFtpIo io);
    bool resumeUpload(const XString& remotePath, const XString& localPath, SFtpIo io);
    bool uploadFileFromDb(const XString& remotePath, const DataBuffer& data, SFtpIo io);
    bool beginSync(Operation& call);

    SFtpChannel m_channel;
    // There is just one, so the reply to a request has to be read before the next is begun by
    // beginRequest; otherwise exchange would wait for the wrong id.
    unsigned int m_requestId = 0;  // of the one that beginRequest has begun
    // Empty for a request by handle, and logRefusal then writes no failedPath.
    StringBuffer m_requestPaths;   // its paths, for the log
    bool m_isWorking = false;      // on the channel, further up this thread's stack
    // Atomic because put_MaxPacketSize looks at it without taking the lock.
    std::atomic<bool> m_isInitialized{false};
    // Held for one server only: beforeConnect clears it, and offsets count again until a path
    // shows otherwise.
    bool m_coZServer = false;      // a path with "+mode=" has told that it is one, which takes no offsets
    bool m_openRetryFlag = false;  // the server refuses attributes in an open
    unsigned int m_maxWritesAhead = 64;
    // Kept after a disconnect and emptied by the next attempt to connect, so Eof and the results
    // of the last read can still be asked for when the connection is gone.
    std::map<std::string, SftpLastRead> m_handleInfo;
    std::deque<CachedAttrs> m_attrCache;
    unsigned int m_cachedAtChange = 0;
    // beginsTransfer resets both, whichever way the data goes, unless the transfer is by handle.
    PerformanceMon m_downloadPerf, m_uploadPerf;
    DataBuffer m_accumulateBuffer;

    // These are set without the lock, even while a call is running. A method that needs the same
    // value throughout should read it once and keep it.
    std::atomic<bool> m_forceV3{true}, m_enableCache{false}, m_includeDotDirs{false}, m_preserveDate{false};
    std::atomic<bool> m_utcMode{false}, m_syncCreateAllLocalDirs{false};
    // m_protocolVersion is 0 until a version has first been agreed on. Neither a disconnect nor a
    // new connection resets it, so it doesn't tell whether a session is open; m_isInitialized
    // does.
    std::atomic<int> m_uploadChunkSize{32000}, m_protocolVersion{0}, m_initializeFailCode{0};
    std::atomic<int64_t> m_xferByteCount{0};
    StringBuffer m_initializeFailReason;
    // Other threads may set these through their properties, so they are to be read and written
    // under the object's lock.
    XString m_filenameCharset, m_readDirMustMatch, m_readDirMustNotMatch, m_syncDirectives, m_syncedFiles;
    FileMatchingSpec m_syncSpec;
};
