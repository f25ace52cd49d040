#pragma once

#include <atomic>
#include <optional>

#include "core/base/ZelvaneCritSec.h"
#include "core/buffers/DataBuffer.h"
#include "net/tcp/SlicedWait.h"

class LogBase;
class ProgressMonitor;
class Socket2;
class SocketParams;
class SshReadParams;
class TunnelTransport;
class ZelvaneSocket;

// The byte pipe beneath TLS, and beneath SSH. Its carrier is a TCP socket of its own, or a channel of an SSH tunnel.
//
// It reads ahead, and a read that fails or runs out of time keeps what has come so far for the next one. One thread may
// read while another sends and a third closes: the TCP socket lives as long as the endpoint, and every call holds a
// reference on the channel. How an operation ended is told by the call's SocketParams.
class TlsEndpoint {
  public:
    TlsEndpoint() = default;
    ~TlsEndpoint();
    TlsEndpoint(const TlsEndpoint&) = delete;
    TlsEndpoint& operator=(const TlsEndpoint&) = delete;

    // ---- The carrier ----

    // Closes the TCP socket, lets go of the channel and forgets what was read ahead.
    void initializeEndpoint();
    // For connecting, options, names and measurements: the tunnel's socket, else the own one, which is made when it is
    // first asked for. Null only when memory is short.
    ZelvaneSocket* getUnderlyingZelvaneSocket2();
    // Closes the connection, of a tunnel only the channel, and forgets what was read ahead.
    void terminateEndpoint(unsigned int maxWaitMs, ProgressMonitor* monitor, LogBase& log, bool skipFin = false);
    bool sendFinOnly(LogBase& log);     // does nothing inside a tunnel
    bool tlsIsConnected(LogBase& log);  // also while bytes wait here
    bool isInvalidSocket();

    // ---- Inside an SSH tunnel ----

    void setSshTunnel(Socket2* channel);               // takes a reference of its own
    void setSshTransport(TunnelTransport* transport);  // takes over the caller's reference; no channel is open yet
    Socket2* takeSshTunnel();                          // hands over the reference; null without a channel
    TunnelTransport* getSshTunnel();
    Socket2* sshChannel() const;  // no new reference
    bool isInsideSshTunnel() const { return sshChannel() != nullptr; }
    int getSshChannelNum();  // 0 outside a tunnel
    void setSshChannelNum(int channelNum);
    bool sshOpenChannel(const char* host, int port, SshReadParams& readParams, SocketParams& params, LogBase& log);
    // Closes the channel and hands over the reference on its transport; null without one.
    TunnelTransport* sshCloseChannel(SshReadParams& readParams, SocketParams& params, LogBase& log);
    bool sshCloseTunnel(SocketParams& params, LogBase& log);

    // ---- Sending ----

    bool tlsSendBytes(const DataBuffer& data, unsigned int idleTimeoutMs, unsigned int& numSent, LogBase& log,
                      SocketParams& params);
    bool tlsSendBytes2(const unsigned char* data, unsigned int n, unsigned int idleTimeoutMs, unsigned int& numSent,
                       LogBase& log, SocketParams& params);

    // ---- Reading: one thread at a time ----

    // From now on all reading together has so much time, whatever the calls allow; 0 ends that.
    void limitReading(unsigned int totalMs);
    // Waits until n bytes are here, and shows them without taking them; they stay in place until the next read. Null
    // when they didn't come.
    const unsigned char* peek(unsigned int n, unsigned int idleTimeoutMs, SocketParams& params, LogBase& log);
    void consume(unsigned int n);
    // Exactly n bytes, or none. What writes to a buffer appends.
    bool tlsRecvN(unsigned int n, DataBuffer& out, unsigned int idleTimeoutMs, SocketParams& params, LogBase& log);
    bool tlsRecvN_nb(unsigned char* dest, unsigned int n, unsigned int idleTimeoutMs, SocketParams& params,
                     LogBase& log);
    // Up to and including the next line feed, which must come within 64 KB.
    bool readToNextEndOfLine(DataBuffer& out, unsigned int idleTimeoutMs, LogBase& log, SocketParams& params);
    // Bytes that somebody else has read from the carrier, and the way back when the endpoint's work is over.
    bool addReadAhead(const DataBuffer& bytes);
    bool takeReadAhead(DataBuffer& out);

    // Any thread may ask these. Bytes that wait here count.
    unsigned int numReadAhead() const { return m_dropReadAhead ? 0 : m_numUnread.load(); }
    bool pollDataAvailable(SocketParams& params, LogBase& log);
    bool waitForDataHB(unsigned int maxWaitMs, SocketParams& params, LogBase& log);
    bool waitForMoreData(unsigned int maxWaitMs, SocketParams& params, LogBase& log);  // here they don't

  private:
    class Carrier;

    void obeyDropRequest();
    bool makeRoom(unsigned int needed);
    bool receiveMore(unsigned int needed, unsigned int idleTimeoutMs, SocketParams& params, LogBase& log);
    const unsigned char* firstUnread() const {
        return m_readAhead.getDataSafe4() + m_readAhead.getSize() - m_numUnread;
    }

    ZelvaneCritSec m_carrierLock;          // for the two pointers
    ZelvaneSocket* m_tcpSocket = nullptr;  // owned
    Socket2* m_sshChannel = nullptr;       // one reference

    // The buffer is the reading thread's; who closes only asks for it to be emptied.
    DataBuffer m_readAhead;
    std::atomic<unsigned int> m_numUnread{0};  // its last so many bytes
    std::atomic<bool> m_dropReadAhead{false};
    unsigned int m_lastReadSize = 0;
    std::optional<SlicedWait> m_readingLimit;
};
