#pragma once

#include <atomic>

#include "core/base/ClsRef.h"
#include "core/containers/ExtIntArray.h"
#include "core/containers/ExtPtrArrayRc.h"
#include "core/containers/ExtPtrArraySb.h"
#include "net/options/_clsTls.h"
#include "net/tls/TlsSessionInfo.h"

class Certificate;
class ClsBinData;
class ClsSsh;
class ClsSshKey;
class ClsStringBuilder;
class DataLog;
class ProgressEvent;
class ProgressMonitor;
class Socket2;
class SocketParams;
class SocketReader;
class TunnelTransport;
class ZelvaneFdSet;

// The socket that applications use: a TCP or TLS client, a listener, or a set of other sockets to wait on together.
//
// - Once a selector index names a member of the set, most members act on that one; those that never do say so.
// - A method holds the object's lock through its waits, so one thread's receive keeps another's send waiting. For both
//   at once, give one thread a clone. IsConnected and AbortCurrent take no lock.
// - Objects that are returned have one reference, which is the caller's.
class ClsSocket : public _clsTls {
  public:
    // Of accepting, receiving and sending.
    enum FailReason {
        kNoFailure = 0,
        kAsyncInProgress = 1,
        kNotConnected = 2,
        kOtherFailure = 3,
        kBadArgument = 4,
        kTimedOut = 5,
        kAborted = 6,
        kReset = 7,
        kConnectionAborted = 8,
        kFatalError = 9,
        kClosed = 10,
        kUndecodable = 11,
        kBusy = 12,
        kNotListening = 20,
    };

    static ClsSocket* createNewCls();
    ~ClsSocket() override;

    // ---- Connecting, listening and closing ----
    bool Connect(const XString& host, int port, bool ssl, int maxWaitMs, ProgressEvent* event);
    bool BindAndListen(int port, int backlog, ProgressEvent* event);
    int BindAndListenPortRange(int first, int last, int backlog, ProgressEvent* event);  // the port, or -1
    ClsSocket* AcceptNextConnection(int maxWaitMs, ProgressEvent* event);
    // False only while another thread accepts or closes. A member of the set leaves it.
    bool Close(int maxWaitMs, ProgressEvent* event);
    int CheckWriteable(int maxWaitMs, ProgressEvent* event);  // 1, 0, or -1 without a connection
    bool PollDataAvailable(ProgressEvent* event);
    ClsSocket* CloneSocket();
    bool TakeConnection(ClsSocket& other);  // never the selected socket

    // ---- Receiving. Byte arguments are cut to 0 to 255. ----
    // What has come, at least one byte. The first and the last replace their output.
    bool ReceiveBytes(DataBuffer& out, ProgressEvent* event);
    bool ReceiveBd(ClsBinData& out, ProgressEvent* event);
    bool ReceiveBytesToFile(const XString& path, ProgressEvent* event);
    bool ReceiveBytesENC(const XString& encoding, XString& out, ProgressEvent* event);
    // These append, after a failure too.
    bool ReceiveBytesN(unsigned int n, DataBuffer& out, ProgressEvent* event);
    bool ReceiveBdN(unsigned int n, ClsBinData& out, ProgressEvent* event);
    bool ReceiveUntilByte(int last, DataBuffer& out, ProgressEvent* event);
    bool ReceiveUntilByteBd(int last, ClsBinData& out, ProgressEvent* event);
    // When one of the following fails, the next receive gets what has come.
    bool ReceiveNBytesENC(unsigned int n, const XString& encoding, XString& out, ProgressEvent* event);
    bool ReceiveByte(bool isUnsigned, ProgressEvent* event);  // these three into ReceivedInt
    bool ReceiveInt16(bool bigEndian, bool isUnsigned, ProgressEvent* event);
    bool ReceiveInt32(bool bigEndian, ProgressEvent* event);
    int ReceiveCount(ProgressEvent* event, bool* succeeded = nullptr);  // -1 for failure
    bool ReceiveString(XString& out, ProgressEvent* event);
    bool ReceiveSb(ClsStringBuilder& out, ProgressEvent* event);  // appends
    // Waits for the network unless maxBytes are there already.
    bool ReceiveStringMaxN(int maxBytes, XString& out, ProgressEvent* event);
    bool ReceiveStringUntilByte(int last, XString& out, ProgressEvent* event);  // appends, without that byte
    bool ReceiveToCRLF(XString& out, ProgressEvent* event);
    bool ReceiveUntilMatch(const XString& match, XString& out, ProgressEvent* event);

    // ---- Sending. Nothing to send is a failure. ----
    bool SendBytes(const DataBuffer& bytes, ProgressEvent* event);
    bool SendBytes2(const DataBuffer& bytes) { return SendBytes(bytes, nullptr); }
    bool SendBd(const ClsBinData& data, unsigned int offset, unsigned int n, ProgressEvent* event);  // n 0: to the end
    bool SendBytesENC(const XString& encoded, const XString& encoding, ProgressEvent* event);
    bool SendString(const XString& text, ProgressEvent* event);
    bool SendSb(const ClsStringBuilder& text, ProgressEvent* event);
    bool SendByte(int value, ProgressEvent* event);
    bool SendInt16(int value, bool bigEndian, ProgressEvent* event);
    bool SendInt32(int value, bool bigEndian, ProgressEvent* event);
    bool SendCount(int count, ProgressEvent* event);

    // ---- The set; never that of the selected socket ----
    // Moves the other's connection into a new member. True, and nothing, when it has none.
    bool TakeSocket(ClsSocket& other);
    int get_NumSocketsInSet() const { return m_numMembers; }
    // The number of members that are ready; 0 after a time-out or an abort; -1 when none has a connection. Members
    // without one leave the set. A time-out of 0 only looks.
    int SelectForReading(int maxWaitMs, ProgressEvent* event);
    int SelectForWriting(int maxWaitMs, ProgressEvent* event);
    // A place in the set, or among those that the last select found. Setting one index ends the others.
    int get_SelectorIndex() const { return selectorIndex(kInSet); }
    void put_SelectorIndex(int index) { setSelector(kInSet, index); }
    int get_SelectorReadIndex() const { return selectorIndex(kAmongReadable); }
    void put_SelectorReadIndex(int index) { setSelector(kAmongReadable, index); }
    int get_SelectorWriteIndex() const { return selectorIndex(kAmongWritable); }
    void put_SelectorWriteIndex(int index) { setSelector(kAmongWritable, index); }

    // ---- TLS ----
    bool ConvertToSsl(ProgressEvent* event);
    bool ConvertFromSsl(ProgressEvent* event);
    bool TlsRenegotiate(ProgressEvent* event);
    bool InitSslServer(ClsCert& cert);
    ClsCert* GetSslServerCert();
    ClsCert* GetMyCert();
    // These never act on the selected socket. A name takes effect with the next InitSslServer.
    bool AddSslAcceptableClientCaDn(const XString& dn);
    int get_NumSslAcceptableClientCAs();
    bool GetSslAcceptableClientCaDn(int index, XString& out);
    int get_NumReceivedClientCerts();
    ClsCert* GetReceivedClientCert(int index);

    // ---- SSH. Connect goes through the tunnel from then on, and Close ends only the channel. ----
    bool SshOpenTunnel(const XString& host, int port, ProgressEvent* event);
    bool SshAuthenticatePw(const XString& login, XString& password, ProgressEvent* event);
    bool SshAuthenticatePk(const XString& login, ClsSshKey& key, ProgressEvent* event);
    bool UseSsh(ClsSsh& ssh);  // shares that object's connection as the tunnel
    ClsSocket* SshOpenChannel(const XString& host, int port, bool ssl, int maxWaitMs, ProgressEvent* event);
    bool SshCloseTunnel(ProgressEvent* event);

    // ---- Tools ----
    bool DnsLookup(const XString& host, int maxWaitMs, XString& out, ProgressEvent* event);
    void DnsCacheClear();
    bool BuildHttpGetRequest(const XString& url, XString& out);
    bool SendWakeOnLan(const XString& mac, int port, const XString& broadcastIp);
    bool SendWakeOnLan2(const XString& mac, int port, const XString& broadcastIp, const XString& password);
    void SleepMs(int ms);
    void StartTiming();
    void ClearSessionLog();
    void ResetPerf(bool receiving);  // never the selected socket

    // ---- Properties of the selected socket ----
    int get_AcceptFailReason() const;
    int get_ReceiveFailReason() const;
    int get_SendFailReason() const;
    bool get_LastMethodFailed() const;
    bool get_IsConnected() const;
    int get_ObjectId() const;
    int get_ElapsedSeconds() const;
    void get_LocalIpAddress(XString& out);
    int get_LocalPort();
    void get_RemoteIpAddress(XString& out) const;
    int get_RemotePort() const;
    // True, as at first, makes SendCount and ReceiveCount put the LOWEST byte first. Peers rely on it.
    bool get_BigEndian() const;
    void put_BigEndian(bool on);
    bool get_KeepAlive() const;
    void put_KeepAlive(bool on);
    bool get_SoReuseAddr() const;
    void put_SoReuseAddr(bool on);
    bool get_Ssl() const;
    void put_Ssl(bool on);
    int get_MaxReadIdleMs() const;
    void put_MaxReadIdleMs(int ms);
    int get_MaxSendIdleMs() const;
    void put_MaxSendIdleMs(int ms);
    int get_ReceivePacketSize() const;
    void put_ReceivePacketSize(int size);
    int get_SendPacketSize() const;
    void put_SendPacketSize(int size);
    int get_ReceivedCount() const;
    void put_ReceivedCount(int count);
    int get_ReceivedInt() const;
    void put_ReceivedInt(int value);
    void get_StringCharset(XString& out) const;
    void put_StringCharset(const XString& charset);
    void get_UserData(XString& out) const;
    void put_UserData(const XString& text);
    bool get_KeepSessionLog() const;
    void put_KeepSessionLog(bool on);
    void get_SessionLog(XString& out) const;
    void get_SessionLogEncoding(XString& out) const;
    void put_SessionLogEncoding(const XString& encoding);
    bool get_TcpNoDelay() const;
    void put_TcpNoDelay(bool on) override;
    void put_BandwidthThrottleUp(int limit) override;
    void put_BandwidthThrottleDown(int limit) override;

    bool get_VerboseLogging() const override;
    void put_VerboseLogging(bool verbose) override;
    void get_DebugLogFilePath(XString& out) const override;
    void put_DebugLogFilePath(const XString& path) override;
    void get_LastErrorText(XString& out) const override;
    void get_LastErrorXml(XString& out) const override;
    void get_LastErrorHtml(XString& out) const override;
    bool SaveLastError(const XString& path) const override;

    // ---- Properties of this object ----
    void put_AbortCurrent(bool abort);  // stops the selected socket too
    int get_ListenPort() const { return m_listenPort; }
    bool get_ListenIpv6() const { return m_preferIpv6; }
    void put_ListenIpv6(bool on) { m_preferIpv6 = on; }
    void get_MyIpAddress(XString& out) const;
    int get_RcvBytesPerSec() const { return bytesPerSec(true); }
    int get_SendBytesPerSec() const { return bytesPerSec(false); }
    void put_SoSndBuf(int size) override;
    void put_SoRcvBuf(int size) override;

    // ---- For other objects of the library, with their log; never the selected socket ----
    bool clsSocketConnect(const XString& host, int port, bool ssl, int maxWaitMs, SocketParams& params, LogBase& log);
    bool bindAndListen(int port, int backlog, ProgressEvent* event, LogBase& log);
    int bindAndListenPortRange(int first, int last, int backlog, LogBase& log);
    bool forceClose(int maxWaitMs, LogBase& log);
    // Each with a reference for the caller, or null.
    Socket2* getSocket2();
    TunnelTransport* getSshTransport(LogBase& log);
    // Later connects go through the tunnel. Takes a reference of its own.
    bool useTunnel(TunnelTransport& tunnel, LogBase& log);
    // These two do ask the selected socket.
    bool isTlsConnection() const;
    bool getLastConnectedHost(StringBuffer& out) const;

    // ---- The older background operations, each on a thread of its own. A start is true when the thread runs; the
    // caller then polls. Connect and accept rule out all others but the lookup, and make methods fail meanwhile. ----
    enum AsyncKind { kAsyncConnect, kAsyncAccept, kAsyncSend, kAsyncReceive, kAsyncDns, kNumAsyncKinds };

    bool AsyncDnsStart(const XString& host, int maxWaitMs);
    bool AsyncConnectStart(const XString& host, int port, bool ssl, int maxWaitMs);
    bool AsyncAcceptStart(int maxWaitMs);
    bool AsyncSendBytes(const DataBuffer& bytes);
    bool AsyncSendString(const XString& text);
    bool AsyncReceiveBytes();
    bool AsyncReceiveBytesN(unsigned int n);
    bool AsyncReceiveString();
    bool AsyncReceiveToCRLF();
    bool AsyncReceiveUntilMatch(const XString& match);

    bool asyncFinished(AsyncKind kind) const;  // before the first start too
    bool asyncSucceeded(AsyncKind kind) const;
    void asyncAbort(AsyncKind kind);
    // Empty or null until the operation has finished.
    void asyncLog(AsyncKind kind, XString& out) const;
    void get_AsyncDnsResult(XString& out) const;
    void get_AsyncReceivedBytes(DataBuffer& out) const;
    void get_AsyncReceivedString(XString& out) const;
    ClsSocket* AsyncAcceptSocket();

  private:
    class Selected;
    class Call;
    struct Async;
    struct AsyncOperation;
    enum Selector { kInSet, kAmongReadable, kAmongWritable };
    enum Direction { kReading = 1, kSending = 2, kBothWays = 3 };

    // What a clone and the taker of a connection get.
    struct Settings {
        bool bigEndian = true;
        bool ssl = false;
        bool isSslServer = false;  // the connection has the certificate, so that listening must keep it
        bool wantsTunnel = false;  // until the application closes it, whatever has become of it
        bool keepSessionLog = false;
        int maxReadIdleMs = 0;
        int maxSendIdleMs = 0;
        int sendPacketSize = 65535;
        int receivePacketSize = 4096;
        int64_t startTime = 0;
    };

    ClsSocket();
    ClsSocket* createClone();
    void copySettings(const ClsSocket& other);
    bool takeSocket(ClsSocket& other, LogBase& log);
    bool isInsideMethod() const;

    ClsRef<Socket2> connection() const;
    void setConnection(ClsRef<Socket2> connection);
    bool checkCreate(LogBase& log);
    bool checkRecreate(bool keepSshTunnel, ProgressMonitor* monitor, LogBase& log);
    void checkDeleteDisconnected(bool knownClosed, LogBase& log);
    void applyOptions(Socket2& connection, LogBase& log);
    unsigned int answerWaitMs() const;     // while connecting
    unsigned int handshakeWaitMs() const;  // on a connection that exists
    unsigned int readIdleMs() const { return static_cast<unsigned int>(m_settings.maxReadIdleMs); }
    unsigned int sendIdleMs() const { return static_cast<unsigned int>(m_settings.maxSendIdleMs); }
    unsigned int receivePacketSize() const;
    DataLog* sessionLog();  // null unless it is to be kept
    int bytesPerSec(bool forReceive) const;

    bool checkAsyncInProgress(Direction direction, LogBase& log) const;
    bool checkReady(Direction direction, const ClsRef<Socket2>& connection, int& failReason, LogBase& log) const;
    static int failReasonOf(const SocketParams& params, int otherwise);

    bool connectToHost(const StringBuffer& host, int port, bool ssl, SocketParams& params, LogBase& log);
    bool connectOnce(const StringBuffer& host, int port, bool ssl, SocketParams& params, LogBase& log);
    ClsRef<Socket2> prepareListening(LogBase& log);
    Socket2* accept(int maxWaitMs, SocketParams& params, LogBase& log);
    ClsSocket* wrapAccepted(const ClsRef<Socket2>& accepted, LogBase& log);
    bool closeOwnConnection(int maxWaitMs, ProgressEvent* event);

    enum AfterFailure { kKeepConnection, kDropIfDead };
    SocketReader readerOf(Socket2& connection, SocketParams& params, LogBase& log);
    template <typename Core>
    bool receive(Call& call, AfterFailure afterFailure, Core core);
    bool receiveBytesN(const char* method, unsigned int n, DataBuffer& out, XString* encoded, const XString* encoding,
                       ProgressEvent* event);
    bool receiveUntilByte(const char* method, int last, DataBuffer& out, ProgressEvent* event);
    bool receiveInt(const char* method, unsigned int size, bool bigEndian, bool isUnsigned, ProgressEvent* event);

    template <typename Core>
    bool send(Call& call, Core core);
    int clsSockSendBytes(Call& call, Socket2& connection, const char* tag, const unsigned char* data, unsigned int n);
    bool toBytes(const XString& text, DataBuffer& out, LogBase& log) const;
    bool sendStringX(const char* method, const XString& text, ProgressEvent* event);
    bool sendNumber(const char* method, int value, unsigned int size, bool bigEndian, ProgressEvent* event);

    ClsRef<ClsSocket> getSelectorSocket() const;
    ClsSocket* memberAt(int index) const { return static_cast<ClsSocket*>(m_childSockets.elementAt(index)); }
    int findSocketWithObjectId(int objectId) const;
    void deleteSocketInSet(int index);
    void hurryMembersClosing();
    int selectorIndex(Selector selector) const;
    void setSelector(Selector selector, int index);
    int select(Selector selector, const char* method, int maxWaitMs, ProgressEvent* event);
    bool buildFdSet(ZelvaneFdSet& set);
    void collectReady(bool forRead, const ZelvaneFdSet* signalled, ExtIntArray& ready);
    int waitForMembers(bool forRead, unsigned int maxWaitMs, ExtIntArray& ready, Call& call);
    bool hasSomethingToReceive(Socket2& connection);

    bool initSslServer(ClsCert& cert, LogBase& log);
    ClsCert* wrapCertificate(Call& call, Certificate* certificate);
    bool sshOpenTunnel(const XString& host, int port, SocketParams& params, LogBase& log);
    ClsSocket* clsSocketSshOpenChannel(const XString& host, int port, bool ssl, int maxWaitMs, SocketParams& params,
                                       LogBase& log);

    AsyncOperation* asyncOperation(AsyncKind kind) const;
    AsyncOperation* prepareAsync(AsyncKind kind, LogBase& log);
    bool isAsyncRunning(AsyncKind kind) const;
    void abortOwnAsync(AsyncKind kind);
    void deleteAsync();
    template <typename Body>
    bool startAsync(AsyncOperation& operation, const char* name, LogBase& log, Body body);
    template <typename Core>
    bool startAsyncReceive(const char* method, Core core);
    bool startAsyncSend(const DataBuffer& bytes, LogBase& log);
    template <typename Read>
    void readAsyncResult(AsyncKind kind, Read read) const;

    // For the fields down to the selector, which some members read without the object's lock. Never held in a wait.
    ZelvaneCritSec m_stateLock;
    ClsRef<Socket2> m_socket2;      // clones share it
    ExtPtrArrayRc m_childSockets;   // of ClsSocket, in the order of their object ids
    ExtIntArray m_readableMembers;  // object ids, as the last selects found them
    ExtIntArray m_writableMembers;
    Selector m_selector = kInSet;
    int m_selectorIndex = -1;
    std::atomic<int> m_numMembers{0};

    const int m_objectId;
    Settings m_settings;
    bool m_soReuseAddr = true;
    bool m_keepAlive = true;
    XString m_stringCharset{"ansi"};
    StringBuffer m_sessionLogEncoding{"esc"};
    StringBuffer m_userData;
    std::atomic<DataLog*> m_sessionLog{nullptr};  // owned; made when it is first written to
    StringBuffer m_tlsSessionHost;
    TlsSessionInfo m_tlsSessionInfo;  // of the last TLS connect, to that host
    ExtPtrArraySb m_acceptableCaDns;

    std::atomic<bool> m_peerHasClosed{false};  // and a receive that failed for it has left bytes for the next
    std::atomic<int> m_listenPort{0};
    int m_receivedInt = 0;
    int m_acceptFailReason = kNoFailure;
    int m_receiveFailReason = kNoFailure;
    int m_sendFailReason = kNoFailure;
    bool m_lastMethodFailed = false;

    // The lock is recursive, so these are what stops an event handler from calling in again.
    std::atomic<bool> m_readInProgress{false};
    std::atomic<bool> m_sendInProgress{false};
    std::atomic<bool> m_connectInProgress{false};
    std::atomic<bool> m_inExclusiveCall{false};  // an accept or a close, which others don't wait for
    std::atomic<Async*> m_async{nullptr};        // owned; made by the first background operation
};
