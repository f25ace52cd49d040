#pragma once

#include "core/base/ClsRef.h"
#include "core/files/ZelvaneHandle.h"
#include "core/strings/XString.h"
#include "net/connection/Socket2.h"

// A connection for the protocols that write all their traffic to a session log file. Each connect makes a new
// connection, and one that is found lost is let go of; but one that holds an SSH tunnel is kept, so that the next
// connect goes through the tunnel too. Without a connection everything fails or does nothing. It has no lock.
class LoggedSocket2 : public _zvOutput, public ReadUntilMatchSrc {
  public:
    LoggedSocket2() : _zvOutput(kLoggedConnection) {}
    ~LoggedSocket2() override { discardSock2(); }

    // ---- The connection ----
    bool socket2Connect(const StringBuffer& host, int port, bool useTls, _clsTls& options, unsigned int idleTimeoutMs,
                        SocketParams& params, LogBase& log);
    bool sshTunnel(const StringBuffer& host, int port, _clsTcp& options, LogBase& log, SocketParams& params);
    void takeSshTunnel(TunnelTransport* transport, int channelNum);  // with the caller's reference; null is ignored
    void adoptSocket(Socket2* connection) {
        m_socket2 = ClsRef<Socket2>::sharing(connection);
    }  // takes a reference of its own
    bool convertToTls(const StringBuffer& host, _clsTls& options, unsigned int idleTimeoutMs, SocketParams& params,
                      LogBase& log);
    // Plain TCP waits 5 ms at most.
    void sockClose(Farewell farewell, unsigned int maxWaitMs, LogBase& log, ProgressMonitor* monitor = nullptr);
    void discardSock2();  // a tunnel too

    // For options and all else that isn't logged. No new reference; may be null.
    Socket2* getSock2_careful() const { return m_socket2.get(); }
    bool isNullSocketPtr() const { return !m_socket2; }
    bool isSock2Connected(bool checkChannel, LogBase& log);
    bool isConnectedAndWriteable(SocketParams& params, LogBase& log);

    void put_IdleTimeoutMs(unsigned int ms);
    void setBulkSendBehavior(bool enable, bool slowStart);
    void setSoRcvBuf(unsigned int size, LogBase& log);
    void setSoSndBuf(unsigned int size, LogBase& log);
    bool SetKeepAlive(bool on) { return !m_socket2 || m_socket2->SetKeepAlive(on); }
    void SetTcpNoDelay(bool on, LogBase& log);
    void put_EnablePerf(bool on);
    void put_BandwidthThrottleUp(int bytesPerSec);
    void put_BandwidthThrottleDown(int bytesPerSec);
    void logSocketOptions(LogBase& log);
    bool getSslSessionInfo(TlsSessionInfo& info) { return m_socket2 && m_socket2->getSslSessionInfo(info); }
    void beginPerformanceChunk(bool forReceive, LogBase& log);
    void endPerformanceChunk(bool forReceive, ProgressMonitor* monitor, LogBase& log);

    // ---- Sending. Those that take options apply their upload limit. ----
    bool _writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) override;
    bool s2_sendFewBytes(const void* data, unsigned int n, unsigned int timeoutMs, LogBase& log, SocketParams& params);
    bool sendBytes(const void* data, unsigned int n, unsigned int chunkSize, unsigned int timeoutMs,
                   const _clsTcp& options, LogBase& log, SocketParams& params);
    // At the upload limit that is set.
    bool sendLogged(const void* data, unsigned int n, unsigned int chunkSize, unsigned int timeoutMs, LogBase& log,
                    SocketParams& params);
    bool sendString(const StringBuffer& text, unsigned int chunkSize, unsigned int timeoutMs, const _clsTcp& options,
                    LogBase& log, SocketParams& params);
    // numBytes 0: to the end. The contents aren't logged.
    bool sendFile(const XString& path, int64_t offset, int64_t numBytes, unsigned int timeoutMs, bool reportProgress,
                  const _clsTcp& options, LogBase& log, SocketParams& params);

    // ---- Receiving ----
    // As Socket2's receiveUntilMatchSb and receiveUntilMatchDb.
    bool receiveUntilMatchSb(const StringBuffer& match, StringBuffer& out, unsigned int timeoutMs, SocketParams& params,
                             LogBase& log, unsigned int mostBytes = 0);
    bool readUntilMatch(const char* match, const char* altMatch, DataBuffer& out, unsigned int timeoutMs,
                        SocketParams& params, LogBase& log, unsigned int mostBytes = 0);
    // Exactly n bytes, each read passed on at once, or dropped with `discard`. With closeEndsRead fewer will do when
    // the peer closes in good order.
    bool readNToOutput(int64_t n, _zvOutput& sink, bool discard, bool closeEndsRead, unsigned int timeoutMs,
                       SocketParams& params, LogBase& log);
    bool readNToDb(unsigned int n, DataBuffer& out, unsigned int timeoutMs, SocketParams& params, LogBase& log);

    DataBufferView* rumGetBuffer() override { return m_socket2 ? m_socket2->rumGetBuffer() : nullptr; }
    bool rumReceiveBytes(DataBuffer& out, unsigned int maxBytes, unsigned int waitMs, bool& eof, _zvIoParams& params,
                         LogBase& log) override;
    bool rumIsConnected(LogBase& log) override { return m_socket2 && m_socket2->rumIsConnected(log); }

    // ---- The session log. It is appended to; errors are ignored. ----
    void logSocketData(const void* data, unsigned int n);
    void logAsSent(const void* data, unsigned int n);  // in place of what goes out while the log is paused

    bool m_logToFile = false;  // may be cleared for a moment, to keep a secret out of the file
    XString m_sessionLogPath;

  private:
    enum Delimiter { kNone, kSending, kReceived, kNotConnected };

    void writeDelimiter(Delimiter delimiter);
    bool renewConnection();
    void releaseUnlessTunnel();
    bool connectOnce(const StringBuffer& host, int port, bool useTls, _clsTls& options, unsigned int idleTimeoutMs,
                     SocketParams& params, LogBase& log);
    bool finishSend(bool ok, const void* data, unsigned int n, LogBase& log);
    bool beginReceive(SocketParams& params);
    bool finishMatch(bool ok, const SocketParams& params);
    bool receiveBlock(DataBuffer& out, unsigned int most, unsigned int timeoutMs, SocketParams& params, LogBase& log);

    ClsRef<Socket2> m_socket2;
    Delimiter m_lastDelim = kNone;
    ZelvaneHandle m_logFile;
    StringBuffer m_logFilePath;  // of the file that is open
};
