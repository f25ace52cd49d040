#pragma once

#include <atomic>
#include <cstdint>

#include "core/base/ClsRef.h"
#include "core/buffers/DataBufferView.h"
#include "core/streams/_zvDataSource.h"
#include "core/streams/_zvOutput.h"
#include "core/streams/_zvStreamIo.h"
#include "core/streams/ReadUntilMatchSrc.h"
#include "net/connection/TunnelTransport.h"
#include "net/tcp/ZelvaneSocket.h"

class _clsTls;
class _zvSendOnSocketCb;
class Certificate;
class SChannelZelvane;
class SharedCertChain;
class SystemCerts;
class TlsArrivals;
class TlsSessionInfo;

// What SendOnSocketFromSource is to do, and how far it has come.
struct SourceSend {
    unsigned int chunkSize = 0;  // 0: 65,535; else 4,000 to 2,000,000
    unsigned int timeoutMs = 0;
    int64_t totalExpected = 0;    // for percentDone
    bool reportProgress = false;  // a progress info for each chunk
    PerformanceMon* perfMon = nullptr;
    DataBuffer* lastBytes = nullptr;  // gets the last 16 bytes that were sent
    _zvSendOnSocketCb* callback = nullptr;

    // Kept up to date chunk by chunk.
    int64_t totalSent = 0;  // is added to
    unsigned int bytesPerSec = 0;
    unsigned int percentDone = 0;
};

// How a connection is closed.
enum class Farewell {
    kNone,  // at once, and without waiting for anything
    kTcp,   // the peer is told that nothing more comes, and may close first
    kTls,   // the same, after an exchange of close_notify where there is TLS
};

// One network connection as the protocols see it: plain TCP, TLS, a channel of an SSH tunnel, or TLS inside such a
// channel, made directly or through a SOCKS or HTTP proxy. It is a sink and a source too.
//
// - It is shared by references, and starts with none. The last release closes it.
// - Failure, outcome flags and time-outs are as ZelvaneSocket describes them. Only m_connectionClosed without
//   m_fatalError is the orderly end of the peer's data.
// - What has arrived and isn't consumed yet waits in the read-ahead ("rum") buffer. Every receive serves that first,
//   except receiveBytes2a, receiveSome and receiveAtLeastNBytes.
// - One thread may send while another receives. Connecting and changing the layer need the object for themselves.
class Socket2 : public _zvOutput, public _zvDataSource, public ReadUntilMatchSrc, public _zvStreamIo {
  public:
    // The first read of a search for a match, in text and in bytes.
    static constexpr unsigned int kLineRead = 4096, kBlockRead = 65536;

    static Socket2* createNewSocket2();  // null when memory is short
    ~Socket2() override;

    // ---- Connecting ----
    // Through the tunnel that this object holds, else the options' SOCKS proxy, else their HTTP proxy, else directly.
    // idleTimeoutMs becomes the object's own, and limits each step of the proxy's and of the TLS handshake.
    bool socket2Connect(const StringBuffer& host, int port, bool useTls, _clsTls& options, unsigned int idleTimeoutMs,
                        SocketParams& params, LogBase& log);
    // Without regard to proxies.
    bool connect2(const StringBuffer& host, int port, bool useTls, _clsTls& options, SocketParams& params,
                  LogBase& log);
    // The destination, whatever the way there.
    const StringBuffer& getLastConnectedHost() const { return m_lastConnectedHost; }
    int getLastConnectedPort() const { return m_lastConnectedPort; }
    bool isConnectedViaProxy() const { return m_connectedViaProxy; }  // SOCKS or CONNECT
    // At the other end is an HTTP proxy without a tunnel: it takes whole URLs, and its login with each request.
    bool isForwarded() const { return m_isForwarded; }
    // Whether a failed connect is worth another on a fresh connection with SslProtocol at TLS 1.2.
    static bool shouldRetryWithTls12(const _clsTls& options, const SocketParams& params);

    // ---- Listening ----
    bool bindAndListen(const _clsTcp& options, int& port, int backlog, SocketParams& params, LogBase& log);
    bool NewSocketAndListen(const _clsTcp& options, LogBase& log);
    bool NewSocketAndListenAtPort(const _clsTcp& options, int port, LogBase& log);
    bool NewSocketAndListenAtPortRange(const _clsTcp& options, int first, int last, int backlog, int& port,
                                       LogBase& log);
    bool isListening() const { return m_tcpSocket.isListening(); }
    // The next client's connection with one reference for the caller, or null. useTls runs the server's handshake
    // first, for which a client has the idle time-out; when it fails, the wait goes on, and the connect fail reason
    // tells of it at the end. Without useTls, forTls says whether a later convertToTls takes the server's part.
    Socket2* acceptNextConnectionHB(bool useTls, _clsTls& options, bool forTls, unsigned int maxWaitMs,
                                    SocketParams& params, LogBase& log);

    // ---- Sending: all bytes or false. chunkSize and noWait are as in ZelvaneSocket::sockSend. ----
    bool s2_SendBytes2(const void* data, unsigned int n, unsigned int chunkSize, bool noWait, unsigned int timeoutMs,
                       unsigned int& numSent, LogBase& log, SocketParams& params);
    bool s2_SendBytes(const DataBuffer& bytes, unsigned int chunkSize, bool noWait, unsigned int timeoutMs,
                      unsigned int& numSent, LogBase& log, SocketParams& params);
    bool s2_SendString(const StringBuffer& text, unsigned int chunkSize, unsigned int timeoutMs, unsigned int& numSent,
                       LogBase& log, SocketParams& params);
    bool s2_SendSmallString(const StringBuffer& text, unsigned int chunkSize, unsigned int timeoutMs, LogBase& log,
                            SocketParams& params);
    // Waits 3 s at least.
    bool s2_sendFewBytes(const void* data, unsigned int n, unsigned int timeoutMs, LogBase& log, SocketParams& params);
    bool s2_sendManyBytes(const void* data, unsigned int n, unsigned int chunkSize, unsigned int timeoutMs,
                          LogBase& log, SocketParams& params);
    // All that the source has, as it is, or as a zlib stream with the idle time-out.
    bool SendOnSocketFromSource(_zvDataSource& source, SourceSend& send, LogBase& log, SocketParams& params);
    bool SendZlibOnSocketFromSource(_zvDataSource& source, LogBase& log, SocketParams& params);

    // ---- Receiving ----
    // Appends what one read of the layer brings: perhaps nothing, and from TLS and SSH perhaps more than maxBytes.
    bool receiveBytes2a(DataBuffer& out, unsigned int maxBytes, unsigned int timeoutMs, SocketParams& params,
                        LogBase& log);
    // The same, but reads on until at least one byte has come, and asks for an abort.
    bool receiveSome(DataBuffer& out, unsigned int maxBytes, unsigned int timeoutMs, SocketParams& params,
                     LogBase& log);
    // Reads on until `out` holds n bytes or more.
    bool receiveAtLeastNBytes(DataBuffer& out, unsigned int n, unsigned int maxBytes, unsigned int timeoutMs,
                              SocketParams& params, LogBase& log);
    // Pass every read on to the sink. True when the peer closed in good order, or when maxBytes (0: no limit) have
    // come; the last read may bring more. totalReceived is added to; perfMon may be null.
    bool receiveToOutput(_zvOutput& sink, unsigned int bufSize, unsigned int timeoutMs, PerformanceMon* perfMon,
                         SocketParams& params, bool& sinkFailed, unsigned int& bytesPerSec, int64_t& totalReceived,
                         LogBase& log);
    bool receiveToOutput_N(_zvOutput& sink, unsigned int bufSize, int64_t maxBytes, unsigned int timeoutMs,
                           PerformanceMon* perfMon, SocketParams& params, bool& sinkFailed, unsigned int& bytesPerSec,
                           int64_t& totalReceived, LogBase& log);
    // Replace `out` by everything up to and with the match, or the alternative, which may be null. After a failure the
    // bytes stay buffered. mostBytes (0: no limit): readers of lines and headers pass kMostOfAHeader.
    bool receiveUntilMatchSb(const StringBuffer& match, StringBuffer& out, unsigned int timeoutMs, SocketParams& params,
                             LogBase& log, unsigned int mostBytes = 0);
    bool receiveUntilMatchDb(const char* match, const char* altMatch, DataBuffer& out, unsigned int timeoutMs,
                             SocketParams& params, LogBase& log, unsigned int mostBytes = 0);
    // The same for text in a charset (null or empty: ANSI); this one appends.
    bool receiveUntilMatch2(const XString& match, XString& out, const char* charset, unsigned int timeoutMs,
                            SocketParams& params, LogBase& log, unsigned int mostBytes = 0);

    // True at once while any buffer holds bytes. Else true when a read would find something, which may be the close or
    // a TLS message without data.
    bool pollDataAvailable(SocketParams& params, LogBase& log);
    bool waitForDataHB(unsigned int timeoutMs, SocketParams& params, LogBase& log);
    // Bytes wait in the read-ahead buffer, in TLS or in the tunnel, where a wait on the socket doesn't see them.
    bool hasBufferedData();

    uint64_t getBytesReceived() const { return m_bytesReceived; }
    void setBytesReceived(uint64_t n) { m_bytesReceived = n; }

    // ---- The read-ahead buffer ----
    DataBufferView* rumGetBuffer() override { return &m_rumBuffer; }
    unsigned int getRumAlreadyBufferedSize() const { return m_rumBuffer.getViewSize(); }
    void clearRumBuffer() { m_rumBuffer.clear(); }
    bool takeRumBuffered(DataBuffer& out);  // these two append
    bool copyRumBuffered(DataBuffer& out);
    bool addRumBuffered(const void* data, unsigned int n) { return m_rumBuffer.append(data, n); }
    // Before what is there. Leaves `bytes` empty.
    bool putBackRumBuffered(DataBuffer& bytes);

    // ---- As a receiver, a source and a sink. They want SocketParams; the sink waits for the idle time-out. ----
    // At least one byte. Here a wait of 0 means not to wait.
    bool rumReceiveBytes(DataBuffer& out, unsigned int maxBytes, unsigned int waitMs, bool& eof, _zvIoParams& params,
                         LogBase& log) override;
    bool rumIsConnected(LogBase& log) override;
    bool _readSource(char* buf, unsigned int max, unsigned int& got, bool& eof, _zvIoParams& params,
                     unsigned int waitMs, LogBase& log) override;
    bool _readSourceDb(DataBuffer& out, bool& eof, _zvIoParams& params, unsigned int maxBytes, unsigned int waitMs,
                       LogBase& log) override;
    bool _endOfStream() override;
    bool _writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) override;

    // ---- Closing. Buffered bytes are dropped. ----
    // In a tunnel only the channel is closed.
    void sockClose(Farewell farewell, unsigned int maxWaitMs, LogBase& log, ProgressMonitor* monitor = nullptr);
    void sockCloseNoLogging(Farewell farewell, unsigned int maxWaitMs);  // waits 100 ms at most
    // Without a farewell; closes a tunnel too.
    void forcefulClose2(LogBase& log);

    // ---- State ----
    // True while any buffer holds bytes. In a tunnel, checkChannel asks for an open channel too.
    bool isSock2Connected(bool checkChannel, LogBase& log);
    bool isTls() const { return m_connType == SocketParams::kTls; }
    bool isSsh() { return getSshTunnel() != nullptr; }
    bool isTcpSsh() const { return m_sshTransport != nullptr; }  // in a tunnel, without TLS
    bool isNonTunneledTls() { return isTls() && !isSsh(); }
    void logConnectionType(LogBase& log);

    // ---- The TCP socket at the bottom, of the tunnel when there is one; never null. And short ways to it. ----
    ZelvaneSocket* getUnderlyingZelvaneSocket2();
    bool isInvalidSocket() { return bottom().isInvalidSocket(); }
    NetHandle getSocketHandle64() { return bottom().getSocketHandle64(); }
    bool assertSocketExists(LogBase& log) { return bottom().assertSocketExists(log); }
    bool addToFdSet(ZelvaneFdSet& set, int objectId);
    bool isFdSet(const ZelvaneFdSet& set);

    bool GetSockName2(StringBuffer& ip, int& port, LogBase& log) { return bottom().GetSockName2(ip, port, log); }
    bool GetPeerName(StringBuffer& ip, int& port) { return bottom().GetPeerName(ip, port); }
    void get_LastConnectedIpAddress(StringBuffer& out) { out.setString(bottom().m_lastConnectedIp); }
    void get_RemoteIpAddress(XString& out);
    int get_RemotePort();
    void get_LocalIpAddress(XString& out, LogBase& log);
    int get_LocalPort(LogBase& log);

    unsigned int get_IdleTimeoutMs() const { return m_idleTimeoutMs; }
    void put_IdleTimeoutMs(unsigned int ms);
    bool getTcpNoDelay() const { return m_tcpNoDelay; }
    void setTcpNoDelay(bool on, LogBase& log);
    bool SetKeepAlive(bool on) { return bottom().SetKeepAlive(on); }
    void put_SoReuseAddr(bool on) { bottom().put_SoReuseAddr(on); }
    void setSoSndBuf(unsigned int size, LogBase& log) { bottom().setSoSndBuf(size, log); }
    void setSoRcvBuf(unsigned int size, LogBase& log) { bottom().setSoRcvBuf(size, log); }
    void put_sock2SndBufSize(unsigned int size, LogBase& log) { bottom().put_sockSndBufSize(size, log); }
    void put_sock2RcvBufSize(unsigned int size, LogBase& log) { bottom().put_sockRcvBufSize(size, log); }
    void setBulkSendBehavior(bool enable, bool slowStart) { bottom().setBulkSendBehavior(enable, slowStart); }
    void logSocketOptions(LogBase& log) { bottom().logSocketOptions(log); }

    void setMaxSendBandwidth(int bytesPerSec) { bottom().setMaxSendBandwidth(bytesPerSec); }
    void setMaxRecvBandwidth(int bytesPerSec) { bottom().setMaxRecvBandwidth(bytesPerSec); }
    BandwidthThrottle* getSendBandwidthThrottle() { return &bottom().m_sendThrottle; }
    BandwidthThrottle* getRecvBandwidthThrottle() { return &bottom().m_recvThrottle; }
    bool get_EnablePerf() const { return m_tcpSocket.m_enablePerf; }
    void put_EnablePerf(bool on) { bottom().m_enablePerf = m_tcpSocket.m_enablePerf = on; }
    void resetPerformanceMon(bool forReceive, LogBase& log) { bottom().resetPerformanceMon(forReceive, log); }
    void beginPerformanceChunk(bool forReceive, LogBase& log) { bottom().beginPerformanceChunk(forReceive, log); }
    void endPerformanceChunk(bool forReceive, ProgressMonitor* monitor, LogBase& log) {
        bottom().endPerformanceChunk(forReceive, monitor, log);
    }
    void forcePerfUpdate(bool forReceive, ProgressMonitor* monitor, LogBase& log) {
        bottom().forcePerfUpdate(forReceive, monitor, log);
    }

    // ---- TLS ----
    // Starts TLS on the connection. Bytes that were read ahead become the handshake's first input. The host, which may
    // be empty, is the name that the server is told.
    bool convertToTls(const StringBuffer& host, _clsTls& options, unsigned int idleTimeoutMs, SocketParams& params,
                      LogBase& log);
    // Exchanges close_notify and goes on without TLS. Data that came before and behind it can still be received.
    bool convertFromTls(unsigned int timeoutMs, SocketParams& params, LogBase& log);
    bool tlsRenegotiate(_clsTls& options, unsigned int timeoutMs, LogBase& log, SocketParams& params);
    // The name that the server's certificate must have. Without it: the host given to convertToTls, else the one that
    // was connected to.
    void setCertHostName(const StringBuffer& name) { m_certHostName.setString(name); }
    void set_tls13_enabled(bool on);  // for the next handshake

    // Without TLS these answer false, null or 0. Certificates stay the connection's.
    bool getSslSessionInfo(TlsSessionInfo& info);
    bool getRemoteServerCertVerified();
    // The server's own certificate; all that it sent are added to `certs`. Both arguments may be null.
    Certificate* getRemoteServerCerts(SystemCerts* certs, LogBase* log);

    // As a server. A client is asked for a certificate once a CA is named.
    bool InitSslServer(SharedCertChain* chain, LogBase& log);
    Certificate* GetLocalSslServerCert(LogBase& log);
    bool AddSslAcceptableClientCaDn(const char* dn);
    // Those that were added, or on a client those that the server named.
    int get_NumSslAcceptableClientCAs();
    bool GetSslAcceptableClientCaDn(int index, XString& out);
    int get_NumReceivedClientCerts();
    Certificate* getReceivedClientCert(int index, LogBase& log);  // with one reference for the caller

    // ---- SSH tunnels. Once the object holds one, it connects through it; the tunnel outlives its channels. ----
    bool sshTunnel(const StringBuffer& host, int port, _clsTcp& options, LogBase& log, SocketParams& params);
    bool sshAuthenticatePw(const XString& login, const XString& password, LogBase& log, SocketParams& params);
    bool sshAuthenticatePk(const XString& login, const char* password, _zvPublicKey& key, LogBase& log,
                           SocketParams& params);
    bool sshOpenChannel(const StringBuffer& host, int port, unsigned int maxPacketSize, SshReadParams& read,
                        SocketParams& params, LogBase& log);
    bool sshCloseChannel(SshReadParams& read, SocketParams& params, LogBase& log);
    // Lets go of the tunnel, and disconnects it when nobody else holds it.
    bool sshCloseTunnel(SocketParams& params, LogBase& log);
    // Another connection in the same tunnel, without a channel yet, with one reference for the caller; or null.
    Socket2* cloneForNewSshChannel(LogBase& log);

    // Also the one below TLS. No new reference; null when there is none.
    TunnelTransport* getSshTunnel();
    // Takes the caller's reference over, unless it is the transport that is held already. -1: no channel.
    void takeSshTunnel(TunnelTransport* transport, int channelNum);
    // Hands the reference to the caller, and leaves the channel open.
    TunnelTransport* extractSshTunnel();
    void dropSshTunnel();
    int getSshChannelNum();  // -1 without a channel, 0 without a tunnel
    void setSshChannelNum(int channelNum);

  private:
    Socket2();
    ZelvaneSocket& bottom() { return *getUnderlyingZelvaneSocket2(); }

    bool connectByRoute(const StringBuffer& host, int port, bool useTls, _clsTls& options, SocketParams& params,
                        LogBase& log);
    bool socksConnect(const StringBuffer& host, int port, bool useTls, _clsTls& options, SocketParams& params,
                      LogBase& log);
    bool httpProxyConnect(const StringBuffer& host, int port, bool useTls, _clsTls& options, SocketParams& params,
                          LogBase& log);
    bool connectToForwardingProxy(const StringBuffer& host, int port, bool useTls, _clsTls& options,
                                  SocketParams& params, LogBase& log);
    bool finishProxyConnect(const StringBuffer& host, int port, bool useTls, _clsTls& options, const char* tlsFailure,
                            SocketParams& params, LogBase& log);
    bool connectThroughTunnel(int port, bool useTls, _clsTls& options, SocketParams& params, LogBase& log);
    bool connectTlsWithRetry(int port, _clsTls& options, SocketParams& params, LogBase& log);
    void applyThrottles(const _clsTcp& options);
    void becomePlainTcp(LogBase& log);
    Socket2* acceptPlain(bool forTls, unsigned int maxWaitMs, SocketParams& params, LogBase& log);

    static SocketParams* socketParamsOf(_zvIoParams& params, LogBase& log);
    bool sendOnLayer(const void* data, unsigned int n, unsigned int chunkSize, bool noWait, unsigned int timeoutMs,
                     unsigned int& numSent, SocketParams& params, LogBase& log);
    bool sendPatiently(const void* data, unsigned int n, unsigned int chunkSize, unsigned int timeoutMs,
                       SocketParams& params, LogBase& log);
    bool sendSourceChunks(_zvDataSource& source, SourceSend& send, const char*& failureInfo, SocketParams& params,
                          LogBase& log);
    bool receiveTcp(DataBuffer& out, unsigned int maxBytes, unsigned int timeoutMs, SocketParams& params, LogBase& log);

    class Tunnel;
    bool sendOnChannel(const void* data, unsigned int n, unsigned int timeoutMs, SocketParams& params, LogBase& log);
    bool receiveFromChannel(DataBuffer& out, unsigned int timeoutMs, SocketParams& params, LogBase& log);
    bool waitOnChannel(unsigned int timeoutMs, SocketParams& params, LogBase& log);
    bool channelHasBufferedData();
    bool isTunnelConnected(bool checkChannel, LogBase& log);
    void closeChannel(ProgressMonitor* monitor, LogBase& log);
    void releaseChannel();
    bool finishSshLogin(bool ok, const char* failure, const char* loss, const SocketParams& params, LogBase& log);
    bool startTlsInChannel(const StringBuffer& host, _clsTls& options, const DataBuffer& received,
                           unsigned int idleTimeoutMs, SocketParams& params, LogBase& log);
    void takeChannelBackFromTls();

    // Only these, and the public members that ask about certificates and sessions, know the TLS layer.
    SChannelZelvane* tlsChannel();
    bool tlsConnect(int port, _clsTls& options, SocketParams& params, LogBase& log);
    bool tlsStart(const StringBuffer& host, _clsTls& options, const DataBuffer& received, unsigned int idleTimeoutMs,
                  SocketParams& params, LogBase& log);
    Socket2* tlsAcceptNext(_clsTls& options, unsigned int maxWaitMs, SocketParams& params, LogBase& log);
    bool tlsAccept(ZelvaneSocket& accepted, Socket2& listener, _clsTls& options, SocketParams& params, LogBase& log);
    TlsArrivals* tlsArrivals();  // null unless this listens for TLS
    bool tlsOffers13() const;
    bool tlsSend(const void* data, unsigned int n, unsigned int timeoutMs, unsigned int& numSent, SocketParams& params,
                 LogBase& log);
    bool tlsReceive(DataBuffer& out, unsigned int timeoutMs, SocketParams& params, LogBase& log);
    bool tlsWaitForData(unsigned int timeoutMs, SocketParams& params, LogBase& log);
    bool tlsHasBufferedData();
    bool tlsIsConnected(LogBase& log);
    bool tlsRunRenegotiation(_clsTls& options, unsigned int timeoutMs, SocketParams& params, LogBase& log);
    bool tlsLeave(DataBuffer& unread, unsigned int timeoutMs, SocketParams& params, LogBase& log);
    void tlsShutDown(unsigned int maxWaitMs, ProgressMonitor* monitor, LogBase& log);
    void tlsCloseSocket(bool skipFin, LogBase& log);
    void tlsLetGoOfChannel();
    ZelvaneSocket* tlsSocket();
    void tlsDestroy();

    ZelvaneCritSec m_sendLock;  // taken before the other by who needs both
    ZelvaneCritSec m_receiveLock;
    DataBufferView m_rumBuffer;
    std::atomic<int> m_connType{SocketParams::kTcp};
    ZelvaneSocket m_tcpSocket;                              // idle while TLS or a tunnel carries the connection
    SChannelZelvane* m_tlsChannel = nullptr;                // owned; made when it is first needed, and kept
    std::atomic<TunnelTransport*> m_sshTransport{nullptr};  // one reference
    std::atomic<int> m_sshChannelNum{-1};
    ClsRef<Socket2> m_innerChannel;  // holds those two while TLS runs in the channel
    std::atomic<unsigned int> m_idleTimeoutMs{30000};
    std::atomic<uint64_t> m_bytesReceived{0};
    bool m_tcpNoDelay = false;
    bool m_connectedViaProxy = false;
    bool m_isForwarded = false;
    int m_lastConnectedPort = 0;
    StringBuffer m_lastConnectedHost;
    StringBuffer m_certHostName;
};
