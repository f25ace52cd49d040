#pragma once

#include "core/buffers/zvSecureString.h"
#include "core/progress/PerformanceMon.h"
#include "core/strings/XString.h"
#include "ftp/engine/FtpIo.h"
#include "ftp/engine/FtpSettings.h"
#include "ftp/engine/FtpTexts.h"
#include "ftp/listing/FtpListing.h"
#include "net/tls/TlsSessionInfo.h"

class _zvDataSource;
class _zvOutput;
class Certificate;
class FtpDataConnection;
class FtpDownloadTarget;
class Socket2;
class SystemCerts;
class ZelvaneSysTime;

// The FTP proxy that stands between us and the server, and the way to tell it where to go.
struct FtpProxy {
    FtpProxy() { password.setSecureX(true); }
    int method = 0;  // 1 to 9; 0 for no proxy
    XString hostname;
    int port = 21;
    XString username;
    XString password;
};

struct FtpDownload {
    const char* remotePath;
    FtpDownloadTarget& target;
    bool resetsProgress = true;  // the percentage is this file's, and not that of many
    int64_t sizeHint = -1;       // as a listing has it, where the server announces no size; or kAskServer
    int mostAttempts = 6;        // while the server says that its address is in use
    static constexpr int64_t kAskServer = -2;

    // ---- The outcome ----
    int64_t bytesReceived = 0;
    bool accessDenied = false;  // by the server
    bool wasRefused = false;    // for good
};

struct FtpUpload {
    const char* remotePath;
    bool append = false;

    // ---- The outcome ----
    int finalCode = 0;
    bool sourceFailed = false;  // the local file couldn't be read, or not whole
    bool peerReset = false;     // another try may do better
};

// How far the transfers in one direction have come. Any thread may read the numbers.
struct FtpProgress {
    std::atomic<int64_t> bytes{0};
    std::atomic<int> bytesPerSec{0};
    PerformanceMon events;
};

// The FTP protocol (RFC 959) with TLS (RFC 4217): one control connection, and what is known of the server behind it.
//
// - Paths and other texts are UTF-8. Failure is false, with the reason in the log.
// - Every command waits first for the replies that earlier ones still owe, and closes the connection when they don't
//   come. So any operation may give up at any point, and no reply is ever taken for that of another command.
// - It has no lock, and works for one thread at a time. Others may use the settings and what is atomic or shared.
class _zvFtp2 : public FtpSettings {
  public:
    _zvFtp2();
    ~_zvFtp2();  // closes without QUIT
    _zvFtp2(const _zvFtp2&) = delete;
    _zvFtp2& operator=(const _zvFtp2&) = delete;

    // ---- Connecting and logging in ----

    // To the proxy when there is one. Reads the greeting, and starts TLS as the settings say.
    bool ftpConnect(const FtpProxy& proxy, const FtpIo& io);
    bool brokeBeforeGreeting() const { return m_brokeBeforeGreeting; }  // why that has failed
    bool authTls(bool afterLogin, const FtpIo& io);
    bool clearControlChannel(const FtpIo& io);
    void closeControlConnection(bool sendQuit, const FtpIo& io);
    bool isConnected(LogBase& log);  // lets go of a connection that is found closed
    Certificate* getRemoteServerCert(SystemCerts* certs, LogBase& log);

    void put_FtpPassword(const XString& password, LogBase& log);
    void get_FtpPassword(XString& out);
    bool Login(const FtpIo& io);
    bool LoginProxy(const FtpProxy& proxy, const FtpIo& io);
    // What follows a login: SYST, FEAT and OPTS as the settings say; and the PBSZ that had to wait for it.
    bool learnAboutServer(bool proxyInUse, const FtpIo& io);
    bool sendPbszAfterLogin(const FtpIo& io);

    bool hasQuirk(FtpQuirk quirk) const { return (m_greetingQuirks | m_systemQuirks) & quirk; }
    void logFtpServerInfo(LogBase& log) const;

    // ---- Commands. Outputs are replaced. ----

    // The command may be a whole line; only with an argument, which may be null, is it put into the command charset.
    bool simpleCommandUtf8(const char* command, const char* argument, FtpReply& reply, const FtpIo& io);  // wants 2xx
    bool simpleCommandUtf8(const char* command, const char* argument, const FtpIo& io);
    bool noop(const FtpIo& io);
    bool quote(const char* line, const FtpIo& io);
    bool site(const char* text, const FtpIo& io);
    bool feat(bool proxyInUse, StringBuffer& out, const FtpIo& io);
    bool syst(StringBuffer& systemType, const FtpIo& io);
    bool stat(StringBuffer& out, const FtpIo& io);
    bool setTransferMode(bool binary, bool acceptReply500, const FtpIo& io);
    bool setMode(const char* mode, const FtpIo& io);

    bool pwd(StringBuffer& path, const FtpIo& io);
    // CWD and MKD may try an absolute path that is refused without its slash. That may name another directory.
    enum PathRule { kMayGuess, kExactly };
    bool changeWorkingDirUtf8(const char* path, const FtpIo& io, PathRule rule = kMayGuess);
    // From a subdirectory to where PWD has said we were. Behind a link, ".." is somewhere else.
    bool returnToDir(const StringBuffer& path, const FtpIo& io);
    bool createRemoteDirUtf8(const char* path, const FtpIo& io, PathRule rule = kMayGuess);
    bool removeRemoteDirUtf8(const char* path, const FtpIo& io);
    bool deleteFileUtf8(const char* path, const FtpIo& io);
    bool renameFileUtf8(const char* from, const char* to, const FtpIo& io);
    int64_t sizeCmd(const char* path, const FtpIo& io);  // -1 after a failure
    bool getMdtm(const char* path, ZelvaneSysTime& utc, const FtpIo& io);
    bool setRemoteFileDateTime(const ZelvaneSysTime& time, const char* path, const FtpIo& io);

    // ---- Transfers. True means that all bytes have arrived, as far as anything shows. ----

    bool downloadToOutput(FtpDownload& download, const FtpIo& io);
    // The file gets the time that it has on the server.
    bool downloadToFile(const char* remotePath, const XString& localPath, int64_t sizeHint, int64_t& bytesReceived,
                        const FtpIo& io);
    bool uploadFromLocalFile(FtpUpload& upload, const char* localPath, const FtpIo& io);
    bool uploadFromMemory(FtpUpload& upload, const DataBuffer& data, const FtpIo& io);
    // Uses RestartNext up. `offset` gets what the server has of a file of that size, or -1 when it doesn't say; false
    // when nothing is left to send.
    bool setupResumeUpload(const char* remotePath, int64_t size, int64_t& offset, const FtpIo& io);
    void resetPerformanceMon(LogBase& log);
    void beginCounting(FtpProgress& direction, LogBase& log);  // from 0, for a single file

    // ---- Listings. The engine holds the last one; "no such file" is an empty one. ----

    bool fetchDirListing(const char* pattern, const FtpIo& io);
    bool checkDirCache(const FtpIo& io);  // fetches that of m_listPattern, unless the one that is held is fresh
    bool getDirectoryAsTextUtf8(const char* pattern, StringBuffer& text, const FtpIo& io);
    bool getDirectoryAsXml(const char* pattern, StringBuffer& xml, const FtpIo& io);
    bool nlstXml(const char* pattern, StringBuffer& xml, const FtpIo& io);
    // Hands a listing over, with the type of each entry settled, to those who go on to change the directory.
    bool takeDirListing(const char* pattern, FtpListing& out, const FtpIo& io);
    // The same for all of the current directory, with the names that begin with a dot if the server can show them.
    bool takeWholeDir(FtpListing& out, const FtpIo& io);
    // Where the listing doesn't say whether an entry is a directory, tries to enter it. False when we are lost.
    bool settleType(int index, const FtpIo& io);
    void setListPattern(const char* pattern);
    // What a listing shows for the file that a command makes under this name.
    StringBuffer shownAs(const char* name) const;
    bool changesNewName(const StringBuffer& path) const;  // the server; such a file or directory isn't made
    void testParse(const char* text, LogBase& log);

    FtpListing m_listing;
    // Our own changes leave it so: applications delete and move files while they go through the entries by index.
    std::atomic<bool> m_dirCacheFresh{false};
    // Whether it may no longer tell of this name, by an upload or a rename since.
    bool hasChanged(const char* path) const;
    bool hasRenamed() const { return m_hasRenamed; }
    // But some move files away round after round over one connection, delete them, or upload others beside them. So it
    // is fetched anew before a count that begins a loop, and before an entry whose file has gone or that begins again.
    // Behind a loop that has only downloaded, another one mustn't move what came since: newcomers wait for the next.
    // Each condition has a program behind it, which would get files twice, late or never: change none alone. The
    // programs are in tools/honest/ftp.py.
    void renewForCount(LogBase& log);
    bool renewForEntry(int index, bool isName, LogBase& log);  // whether fetchBehindMove must follow
    // What has moved from the entry last asked for may be a file of that name elsewhere. Then the listing stays.
    bool fetchBehindMove(const FtpIo& io);
    void noteAsked(int index);

    // ---- What the application sets and reads ----

    SharedText m_username{"anonymous"};
    SharedText m_account;
    SharedText m_greeting;
    SharedText m_lastReply;
    SharedText m_sessionLog;
    std::atomic<bool> m_seemsConnected{false};  // without a look at the socket
    std::atomic<bool> m_connectVerified{false};
    std::atomic<bool> m_loginVerified{false};
    std::atomic<bool> m_serverCertVerified{false};
    std::atomic<bool> m_partialTransfer{false};
    std::atomic<int> m_percentDone{0};
    FtpProgress m_sent;
    FtpProgress m_received;

    // As the last FEAT has said.
    std::atomic<bool> m_hasRestart{false}, m_hasXcrc{false}, m_hasModeZ{false};
    bool m_supportsMdtm = false, m_supportsMfmt = false, m_supportsMlsd = false, m_supportsSize = false;
    bool m_supportsUtf8 = false;

  private:
    class Meter;
    class CountedOutput;
    struct Reception;
    struct Retrieval;
    enum FileTimeMethod { kNotFoundYet, kByMdtm, kBySiteUtime };

    // The control channel
    bool checkConnected(LogBase& log);
    void releaseControlSocket();
    unsigned int idleTimeoutUpTo(unsigned int mostMs) const;
    void logSession(const char* text);
    bool sendCommandUtf8(const char* command, const char* argument, const FtpIo& io);
    bool sendLine(const StringBuffer& bytes, const FtpIo& io);
    bool checkLastStatusCode(const FtpIo& io);
    bool prepControlChannel(const FtpIo& io);
    bool readCommandResponse(FtpReply& reply, const FtpIo& io) { return readReply(reply, m_idleTimeoutMs, io); }
    bool readReply(FtpReply& reply, unsigned int timeoutMs, const FtpIo& io);
    bool readReplyLines(FtpReply& reply, unsigned int timeoutMs, const FtpIo& io);
    bool readNextResponseLine(StringBuffer& line, unsigned int timeoutMs, const FtpIo& io);
    bool readUnformattedResponse(FtpReply& reply, const FtpIo& io);
    void readRepliesAfterFailedDataConn(const FtpIo& io);
    bool exchange(const char* command, const char* argument, FtpReply& reply, const FtpIo& io);  // any reply will do
    bool simplePathCommandUtf8(const char* command, const char* path, const FtpIo& io, PathRule rule = kExactly);
    // Of a binary file; -1 when the server's word proves nothing.
    int64_t trustedSize(const char* path, const FtpIo& io);

    // Connecting and logging in
    void forgetServer();
    bool openControlSocket(const StringBuffer& host, int port, const FtpIo& io);
    void findIndirectDest(const FtpIo& io);
    bool readGreeting(FtpReply& greeting, const FtpIo& io);
    void saveTlsSession();
    bool isPbszDueAfterLogin(const LogBase& log) const;
    bool sendPbszAndProt(bool mayPostpone, const FtpIo& io);
    bool sendProt(bool protect, FtpReply& reply, const FtpIo& io);
    bool checkSendPbszProtp(bool& protectData, const FtpIo& io);
    void setFeatures(bool proxyInUse, const StringBuffer& reply);
    bool sendUserPassUtf8(const char* user, const char* pass, const char* acct, const FtpIo& io);
    bool tellProxy(const FtpProxy& proxy, const FtpIo& io);
    void chooseLoginCharset(const StringBuffer& user, const StringBuffer& password, const FtpIo& io);
    bool afterSuccessfulLogin(const FtpIo& io);

    // Data connections
    bool setupDataConnection(FtpDataConnection& data, const char* failure, const FtpIo& io);
    Socket2* setupPassiveDataSocket(const FtpIo& io);
    bool askForPassivePort(bool& extended, FtpReply& reply, const FtpIo& io);
    Socket2* connectToPasvAddress(const StringBuffer& named, int port, const FtpIo& io);
    Socket2* dataConnect(const StringBuffer& host, int port, bool probe, const FtpIo& io);
    bool setupActiveDataSocket(FtpReply& reply, const FtpIo& io);
    bool listenForData(bool ipv6, const FtpIo& io);
    bool announcePort(StringBuffer address, int port, FtpReply& reply, const FtpIo& io);
    StringBuffer forcedPortAddress();
    void releaseListenSocket(bool evenIfKept);
    bool completeDataConnection(FtpDataConnection& data, const FtpIo& io);
    bool acceptDataConnection(FtpDataConnection& data, const FtpIo& io);
    bool waitBesideControl(Socket2& socket, unsigned int maxWaitMs, bool& socketIsReady, const FtpIo& io);
    bool isFromServer(Socket2& connection);
    bool convertDataConnToSsl(FtpDataConnection& data, const FtpIo& io);
    bool readFirstReply(FtpDataConnection& data, const FtpIo& io);
    bool readFinalReply(FtpDataConnection& data, const FtpIo& io, bool serverBrokeOff = false);

    // Transfers
    bool ensureCorrectMode(const FtpIo& io);
    bool keepAlive(const FtpIo& io);
    void receiveData(FtpDataConnection& data, _zvOutput& output, Reception& reception, const FtpIo& io);
    bool downloadToOutput2(Retrieval& retrieval, const FtpIo& io);
    bool beginRetrieval(Retrieval& retrieval, FtpDataConnection& data, const FtpIo& io);
    void initDownloadProgress(Retrieval& retrieval, const FtpReply& reply, const FtpIo& io);
    bool receiveFile(Retrieval& retrieval, FtpDataConnection& data, _zvOutput& output, const FtpIo& io);
    bool staysEmpty(FtpDataConnection& data, const FtpIo& io);
    bool hasAllBytes(const Retrieval& retrieval, const Reception& reception, int finalCode, const FtpIo& io);
    bool uploadFromDataSource(FtpUpload& upload, _zvDataSource& source, int64_t size, const FtpIo& io);
    bool beginUpload(const char* command, FtpUpload& upload, FtpDataConnection& data, const FtpIo& io);
    bool sendAndClose(FtpUpload& upload, FtpDataConnection& data, _zvDataSource& source, Meter& meter, bool& endedEarly,
                      const FtpIo& io);
    bool readUploadResult(FtpUpload& upload, FtpDataConnection& data, const FtpIo& io);
    bool isStored(const FtpUpload& upload, int64_t size, FtpDataConnection& data, bool endedEarly, const FtpIo& io);
    bool sendUploadFileData(Socket2& socket, _zvDataSource& source, Meter& meter, const FtpIo& io);
    bool xcrc(const char* path, unsigned int localCrc, const FtpIo& io);

    // Names, whose charsets may differ between commands and listings
    void rememberNames();
    void noteChange(const char* path);
    void noteGone(const char* path);
    void noteDownload(const char* path);
    bool looksLikeHome(const StringBuffer& path) const;
    bool appendPathForServer(const StringBuffer& path, StringBuffer& bytes) const;
    bool appendPathFromServer(const StringBuffer& bytes, StringBuffer& path) const;

    // Listings
    const char* chooseListCommand() const { return m_preferNlst ? "NLST" : "LIST"; }
    bool listByPattern(const char* pattern, StringBuffer* textOnly, const FtpIo& io);
    bool fetchDirListing2(const char* command, const char* argument, const char* pattern, StringBuffer* textOnly,
                          FtpReply& reply, const FtpIo& io);
    bool receiveListing(const char* command, const char* argument, StringBuffer& text, FtpReply& reply,
                        const FtpIo& io);
    bool readListingText(FtpDataConnection& data, const char* command, StringBuffer& text, const FtpIo& io);
    bool parseListing(const char* command, const char* argument, const char* pattern, const StringBuffer& text,
                      const FtpIo& io);
    bool settleTypes(const FtpIo& io);
    bool fetchWholeDir(const FtpIo& io);
    bool handOver(FtpListing& out, bool isFetched, const FtpIo& io);
    bool answersFor(const char* pattern) const;
    bool renews() const { return m_hasRenamed || m_movesFiles; }
    bool lastHasMoved() const { return m_lastIsGone && renews(); }
    void renewForLoop();
    void keepListedDownloads();
    bool fetchWithoutNewcomers(const FtpIo& io);
    bool hasOnlyFolders() const;

    DataBuffer m_secretKey;
    zvSecureString m_password;

    // One reference each. An event handler may disconnect, so who uses one holds another meanwhile.
    Socket2* m_controlSocket = nullptr;
    Socket2* m_dataListenSocket = nullptr;
    int m_repliesDue = 0;  // final ones
    int m_preliminariesInARow = 0;
    unsigned int m_lastNoopTick = 0;
    bool m_brokeBeforeGreeting = false;

    // These begin anew with each connection.
    StringBuffer m_controlHost;    // the name that certificates must have
    StringBuffer m_serverAddress;  // where data connections go; behind a proxy it may be a name
    bool m_viaProxyIndirect = false;
    bool m_hadDataConnection = false;
    bool m_controlWasTls = false;  // and stays so for the data after CCC
    TlsSessionInfo m_tlsSession;
    bool m_dataHadOther = false;  // the data connection whose reply is due got another session than that one
    bool m_pbszSent = false;
    bool m_pbszBeforeLogin = true;
    char m_protLevel = ' ';
    bool m_typeIsBinary = false;
    bool m_modeZActive = false;
    bool m_lacksSize = false;   // the SIZE command
    bool m_tellsSizes = false;  // it announced that of the last download
    enum { kNotTried, kUnknown, kUnderstood } m_listOptionA = kNotTried;
    FileTimeMethod m_fileTimeMethod = kNotFoundYet;
    unsigned int m_greetingQuirks = 0, m_systemQuirks = 0;
    StringBuffer m_systType;
    StringBuffer m_featReply;
    FtpListing::Format m_listingFormat = FtpListing::kUnix;  // of the last answer to LIST
    _zvHashMap m_listedNames;                                // to their bytes, where commands would have others
    _zvHashMap m_listedTildes;                               // listed names that servers take for a home directory
    _zvHashMap m_changedNames;                               // since the listing, without their directories
    int m_lastAsked = -1;                                    // the entry; -1 behind a fetch
    bool m_goesUp = false;                                   // it stands behind the one asked for before
    int m_numAsked = 0;            // how often it was another one since the last count; 2 when the first came again
    bool m_lastIsGone = false;     // its file was renamed or deleted
    bool m_askedForAnEnd = false;  // whether the entry last asked for was the first or the last, also before a fetch
    bool m_hasRenamed = false;     // any file since the fetch
    bool m_movesFiles = false;     // listed ones, also over earlier connections
    bool m_hasTaken = false;       // a listed file since the fetch, by a rename or deletion
    bool m_hasDownloaded = false;  // a listed file since the fetch that wasn't among these:
    _zvHashMap m_downloadedNames;  // each fetch drops those that it doesn't show
    bool m_skipsNewFiles = false;  // whether the fetch that is due leaves out newcomers
    bool m_mayCountAgain = false;  // behind that one, before its loop begins
    StringBuffer m_listingDir;     // as PWD has said for the first probe; else empty
};
