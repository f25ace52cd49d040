#pragma once

#include <atomic>

#include "core/base/ZelvaneCritSec.h"
#include "core/buffers/DataBuffer.h"
#include "core/progress/PerformanceMon.h"
#include "core/progress/SocketParams.h"
#include "core/streams/ReadUntilMatchSrc.h"
#include "core/strings/StringBuffer.h"
#include "net/system/NetSystem.h"
#include "net/tcp/_zvSockBulkSendBehavior.h"
#include "net/tcp/BandwidthThrottle.h"
#include "net/tcp/ConnectFailReason.h"

class _clsTcp;
class XString;
class ZelvaneFdSet;

// One TCP socket, IPv4 or IPv6, at the bottom of every connection. It can be used for one connection after another.
//
// - Failure is false, with text in the log and the outcome in the SocketParams, whose flags each operation clears
//   first. Only m_connectionClosed without m_fatalError is the orderly end of the peer's data.
// - Time-outs are milliseconds without progress. 0 waits for hours, kPollOnce not at all. Every wait asks for an abort
//   at least three times a second, and once a heartbeat.
// - One thread may send while another receives, and a third may close: the others then fail. A second sender or
//   receiver is refused. The owner keeps the object alive for as long as calls are inside it.
class ZelvaneSocket {
  public:
    static constexpr unsigned int kPollOnce = ReadUntilMatchSrc::kNoWait;
    static constexpr unsigned int kUsualChunk = 16800;
    // What one call of the system is given or asked for when nobody watches the pieces.
    static constexpr unsigned int kBulkChunk = 256 * 1024;
    // The same where the bytes, or the room for them, are there anyway.
    static constexpr unsigned int kLargestChunk = 1024 * 1024;

    ZelvaneSocket();
    virtual ~ZelvaneSocket();
    ZelvaneSocket(const ZelvaneSocket&) = delete;
    ZelvaneSocket& operator=(const ZelvaneSocket&) = delete;

    // Ends this object's connection and takes the other's over, with its options and limits.
    bool TakeSocket(ZelvaneSocket& other);

    // ---- State ----
    NetHandle getSocketHandle64() const { return m_handle; }
    bool isInvalidSocket() const { return m_handle == kNoNetHandle; }
    bool assertSocketExists(LogBase& log) const;
    bool isListening() const { return m_listening; }
    // As far as is known without asking the system.
    bool isMarkedConnected() const { return m_connected; }
    // The connection ended by an error, such as a reset, so that data may be missing.
    bool wasLost() const { return m_lostBy != SocketParams::kNoError; }
    // Looks whether the peer has closed, unless a call is inside or the log says "NoMsgPeek"; if so, closes too.
    bool sockIsConnected(LogBase& log);
    // These replace the text.
    bool GetPeerName(StringBuffer& ip, int& port) const;
    bool GetSockName2(StringBuffer& ip, int& port, LogBase& log) const;
    bool addToFdSet(ZelvaneFdSet& set, int objectId) const;
    bool isFdSet(const ZelvaneFdSet& set) const;

    // ---- Options. Each is remembered for sockets that are opened later. ----
    void setNoDelay(bool on, LogBase& log);
    bool SetKeepAlive(bool on);  // on at first; false while there is no socket
    void put_SoReuseAddr(bool on);
    // Sizes are cut to whole pages of 4,096 bytes and to 8 MiB; smaller ones are ignored. While a size is the built-in
    // default, the system tunes the buffer by itself.
    void setSoSndBuf(unsigned int size, LogBase& log);
    void setSoRcvBuf(unsigned int size, LogBase& log);
    // The same, but a size outside that range leaves later sockets to the system.
    void put_sockSndBufSize(unsigned int size, LogBase& log);
    void put_sockRcvBufSize(unsigned int size, LogBase& log);
    void setMaxSendBandwidth(int bytesPerSec) { m_sendThrottle.setMaxBytesPerSec(bytesPerSec); }  // 0: no limit
    void setMaxRecvBandwidth(int bytesPerSec) { m_recvThrottle.setMaxBytesPerSec(bytesPerSec); }
    void setBulkSendBehavior(bool enable, bool slowStart) { m_bulkSend.enable(enable, slowStart); }
    void logSocketOptions(LogBase& log) const;

    // ---- Transfer rates, measured while m_enablePerf is on ----
    PerformanceMon& performanceMon(bool forReceive) { return forReceive ? m_recvPerf : m_sendPerf; }
    void resetPerformanceMon(bool forReceive, LogBase& log);
    void beginPerformanceChunk(bool forReceive, LogBase& log);
    void endPerformanceChunk(bool forReceive, ProgressMonitor* monitor, LogBase& log);
    void forcePerfUpdate(bool forReceive, ProgressMonitor* monitor, LogBase& log);

    // ---- Connecting and listening. Each closes the socket that was open. ----
    // Tries the host's addresses in turn, the preferred family first, until one connects or the application aborts. One
    // that doesn't answer leaves half of the time to the others, and gets what they don't need.
    bool connectSocket(const StringBuffer& host, int port, const _clsTcp& options, SocketParams& params, LogBase& log);
    static void logConnectFailReason(int reason, LogBase& log);
    static int connectFailReasonOf(const SocketParams& params);  // of a connect that got as far as the peer
    // As the cause: the other side was silent for so long, or has closed the connection. Nothing for other failures.
    static StringBuffer whyNothingCame(const SocketParams& params, unsigned int waitedMs);
    static void logWhyNothingCame(const SocketParams& params, unsigned int waitedMs, LogBase& log);
    // After a greeting that hasn't come on a connection without TLS. `tlsProperty` would have begun with it.
    static void logNoGreeting(const SocketParams& params, const char* tlsProperty, LogBase& log);
    // Refuses a port outside 0 to 65,535 and a host with a space or a control character, which could write into the
    // request to a proxy.
    static bool checkDestination(const StringBuffer& host, int port, SocketParams& params, LogBase& log);

    // At the options' ClientIpAddress. A port of 0 becomes the one that the system chose; one that is in use is tried
    // again for two seconds.
    bool listenOnPort(const _clsTcp& options, int& port, int backlog, SocketParams& params, LogBase& log);
    // For a single client.
    bool NewSocketAndListen(const _clsTcp& options, LogBase& log) { return NewSocketAndListenAtPort(options, 0, log); }
    bool NewSocketAndListenAtPort(const _clsTcp& options, int port, LogBase& log);
    // Begins with a port of the range that is drawn at random.
    bool NewSocketAndListenAtPortRange(const _clsTcp& options, int first, int last, int backlog, int& port,
                                       LogBase& log);
    // Waits for a client when none is there. forTls: TLS that is started on the connection takes the server's part.
    bool acceptNextConnection(ZelvaneSocket& target, bool forTls, unsigned int maxWaitMs, SocketParams& params,
                              LogBase& log);

    // ---- Waiting ----
    bool waitReadableMsHB(unsigned int timeoutMs, SocketParams& params, LogBase& log);
    bool waitWriteableMsHB(unsigned int timeoutMs, SocketParams& params, LogBase& log);
    static unsigned int toReceiveWaitMs(unsigned int timeoutMs);  // how long such a time-out waits
    // Here 0 only looks.
    bool waitUntilReady(NetSystem::Readiness what, unsigned int ms, SocketParams& params, LogBase& log);
    bool pollDataAvailable(SocketParams& params, LogBase& log);  // "no" is a time-out

    // ---- Sending. All bytes or false; numSent tells how many went out. ----
    // chunkSize (0: kUsualChunk) counts only while a throttle, a data receiver or a monitor watches the pieces. With
    // noWait a full socket fails with m_sendWouldBlock.
    bool sockSend(const void* data, unsigned int n, unsigned int chunkSize, bool noWait, unsigned int timeoutMs,
                  unsigned int& numSent, LogBase& log, SocketParams& params);
    // An empty buffer is false.
    bool tcpSendBytes(const DataBuffer& bytes, unsigned int chunkSize, bool noWait, unsigned int timeoutMs,
                      unsigned int& numSent, LogBase& log, SocketParams& params);
    bool tcpSendString(const StringBuffer& text, unsigned int chunkSize, bool noWait, unsigned int timeoutMs,
                       LogBase& log, SocketParams& params);

    // ---- Receiving. n is the room in the buffer, and afterwards what has arrived. ----
    // At least one byte.
    bool sockRecv_nb(void* buffer, unsigned int& n, bool noWait, unsigned int timeoutMs, SocketParams& params,
                     LogBase& log);
    // Exactly n bytes; noWait holds only for the first.
    bool sockRecvN_nb(void* buffer, unsigned int& n, bool noWait, unsigned int timeoutMs, SocketParams& params,
                      LogBase& log);
    bool sockRecvN_buf(void* buffer, unsigned int n, unsigned int timeoutMs, SocketParams& params, LogBase& log);
    // These append everything up to and with the delimiter and take no byte behind it. They fail beyond mostBytes.
    bool ReadToDoubleCRLF(StringBuffer& out, unsigned int timeoutMs, LogBase& log, SocketParams& params);
    bool ReadToNextCRLF(StringBuffer& out, unsigned int timeoutMs, LogBase& log, SocketParams& params);
    bool ReadUntilByte(StringBuffer& out, unsigned char last, unsigned int timeoutMs, LogBase& log,
                       SocketParams& params, unsigned int mostBytes = kMostOfALine);

    // ---- Closing ----
    // Tells the peer that nothing more comes, and drops what it still sends until it closes too, for maxWaitMs at most
    // (30 s for 0). skipFin closes at once. With the option "AbortiveClose" the peer sees a reset. True when it was
    // clean.
    bool terminateConnection(bool skipFin, unsigned int maxWaitMs, ProgressMonitor* monitor, LogBase& log);
    bool sendFinOnly(LogBase& log);
    bool passiveClose(LogBase& log);  // after the peer has closed
    void ensureSocketClosed();

    // Logs the error, and notes its kind when there are params.
    static void reportSocketError(const NetError& error, SocketParams* params, LogBase& log);

    // ---- Names and addresses ----
    static bool isDottedIpAddress(const StringBuffer& host);
    // Loopback, or an address of a private network.
    static bool isNonRoutableAddress(const StringBuffer& host);
    // The host's first IPv4 address. A name that isn't found is tried again cleaned, and then with "www." before it.
    // On Windows connects do so, too, and this uses the DNS cache as they do.
    static bool dnsLookup(const StringBuffer& host, unsigned int timeoutMs, SocketParams& params, LogBase& log,
                          XString& ip);
    // On Windows both also take a host with a port, or in a web address: this leaves the host. IPv6 addresses and other
    // schemes stay as they are, and on Linux everything does. False when there is no host; then all of it stays, too.
    static bool keepName(StringBuffer& host);
    static bool GetFirstIpAddress(const StringBuffer& host, StringBuffer& out);  // appends
    static bool ZvGetOfficialHostname(const StringBuffer& host, StringBuffer& out);
    // False when the name can't be looked up in that time, 0 for any; `out` has it all the same.
    static bool GetLocalHostName(StringBuffer& out, unsigned int maxWaitMs, SocketParams& params, LogBase& log);
    static bool GetMyIp(StringBuffer& out, LogBase& log);
    // A URL as a crawler compares it: without credentials, fragment, default port or index page. Looks the host up.
    static void canonicalize2(const char* url, StringBuffer& out);
    // Port 0 is 9. The password may be empty.
    static bool SendWakeOnLan(const char* macHex, int port, const char* broadcastIp, const char* passwordHex,
                              LogBase& log);

    // Set for good once IPv4 connected where the preferred IPv6 didn't: from then on IPv4 is tried first.
    static std::atomic<bool> m_discoveredOnlyIpv4;

    StringBuffer m_lastConnectedIp;
    PerformanceMon m_recvPerf;
    PerformanceMon m_sendPerf;
    BandwidthThrottle m_sendThrottle;
    BandwidthThrottle m_recvThrottle;
    std::atomic<bool> m_enablePerf{false};
    bool m_reportSendProgress = true;  // whether bytes count for the monitor's percentage
    bool m_reportRecvProgress = true;
    bool m_acceptedForTls = false;
    bool m_sendsAfterPeersEnd = false;  // the end of the peer's data doesn't close the socket

  private:
    static constexpr unsigned int kMostOfALine = 16 * 1024 * 1024;

    struct Descriptor;
    class Use;
    struct Send;
    class LineEnd;

    void adopt(Descriptor* descriptor);
    bool adoptHandle(NetHandle handle);
    Descriptor* detach();
    NetError closeDescriptor();
    void noteLoss(const NetError& error, SocketParams* params, LogBase& log);
    bool setOption(NetSystem::Option option, int value);
    void applyBufferSize(NetSystem::Option option, unsigned int size, LogBase& log);
    void applyOwnBufferSizes(bool send, bool receive, LogBase& log);

    bool createSocket(NetAddress::Family family, const _clsTcp& options, LogBase& log);
    bool bindToClientAddress(NetAddress::Family family, const _clsTcp& options, LogBase& log);
    NetError bindToPort2(NetAddress::Family family, int port, const StringBuffer& ip, LogBase& log);
    bool createForListening(const _clsTcp& options, LogBase& log);
    NetError bindForListening(const _clsTcp& options, int port, LogBase& log);
    bool startListening(int backlog, const char* failure, LogBase& log);
    static bool lookUpTolerantly(const StringBuffer& host, NetAddress::Family family, unsigned int timeoutMs,
                                 NetAddressList& addresses, SocketParams& params, LogBase& log);
    bool connectToHost(const StringBuffer& host, int port, const _clsTcp& options, SocketParams& params, LogBase& log);
    bool connectToAny(NetAddressList& addresses, int port, unsigned int timeoutMs, const _clsTcp& options,
                      SocketParams& params, LogBase& log);
    bool connectToAddress(NetAddress address, int port, unsigned int timeoutMs, const _clsTcp& options,
                          SocketParams& params, LogBase& log);
    bool connectSocketInner(const NetAddress& address, unsigned int timeoutMs, SocketParams& params, LogBase& log);

    bool waitFor(const Use& use, NetSystem::Readiness what, unsigned int totalMs, SocketParams& params, LogBase& log);
    bool isBeingClosed(const Use& use, SocketParams& params, LogBase& log) const;
    bool sendChunk(const Use& use, Send& send, SocketParams& params, LogBase& log);
    bool waitToSend(const Use& use, Send& send, SocketParams& params, LogBase& log);
    bool receiveWhileSending(SocketParams& params, LogBase& log);
    void keepLastWords(const Use& use);
    bool takeLastWords(void* buffer, unsigned int most, unsigned int& n);
    bool receiveOrPeek(void* buffer, unsigned int& n, bool peek, unsigned int waitMs, SocketParams& params,
                       LogBase& log);
    bool endOfData(const Use& use, const NetError& error, SocketParams& params, LogBase& log);
    bool failWithoutSocket(const char* text, SocketParams& params, LogBase& log) const;
    bool readUntil(LineEnd end, StringBuffer& out, unsigned int mostBytes, unsigned int timeoutMs, SocketParams& params,
                   LogBase& log);
    bool receiveAfterFin(const Use& use, unsigned int maxWaitMs, ProgressMonitor* monitor, LogBase& log);

    ZelvaneCritSec m_descriptorLock;
    Descriptor* m_descriptor = nullptr;             // one reference; null without a socket
    std::atomic<NetHandle> m_handle{kNoNetHandle};  // the descriptor's, for those who only ask
    std::atomic<bool> m_sending{false};
    std::atomic<bool> m_receiving{false};
    std::atomic<bool> m_closing{false};
    std::atomic<bool> m_connected{false};
    std::atomic<bool> m_listening{false};
    std::atomic<bool> m_finSent{false};
    // The system tells of a reset once and then only of a close, so how the connection ended is kept here.
    std::atomic<bool> m_peerClosed{false};
    std::atomic<int> m_lostBy{SocketParams::kNoError};
    DataBuffer m_lastWords;  // what had arrived when a send found the connection lost, for a layer that listens
    bool m_noDelay = false;
    bool m_keepAlive = true;
    bool m_reuseAddress = false;
    unsigned int m_sndBufSize;
    unsigned int m_rcvBufSize;
    _zvSockBulkSendBehavior m_bulkSend;
};
