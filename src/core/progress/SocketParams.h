#pragma once

#include "core/streams/_zvIoParams.h"
#include "core/strings/StringBuffer.h"

class SocketDataReceiver;
class TlsSessionInfo;

// Travels with one network operation: requests go down through it, and every layer reports in it how things ended.
// Lives on the stack of the public call; what its pointers name belongs to the caller.
class SocketParams : public _zvIoParams {
  public:
    explicit SocketParams(ProgressMonitor* monitor);
    ~SocketParams() override = default;

    // An operation calls this before it starts. Requests and what is known of TLS and proxies stay.
    void initFlags();

    bool hasAnyError() const { return m_timedOut || hasNonTimeoutError(); }
    bool hasNonTimeoutError() const { return m_aborted || m_fatalError || m_connectionClosed || m_dnsLookupFailed; }
    bool hasOnlyTimeout() const { return m_timedOut && !hasNonTimeoutError(); }

    // Asks without noting the answer here.
    bool spAbortCheck(LogBase& log);
    bool isInThreadPoolBgTask() const;
    void logSocketResults(const char* tag, LogBase& log) const;

    bool iop_endOfStream() override { return m_sshChannelEof; }
    bool iop_hasAnyError() override { return hasAnyError(); }
    bool iop_wasAborted(LogBase& log) override;
    bool iop_timedOut() override { return m_timedOut; }
    void iop_setDisconnected() override { m_connectionClosed = true; }
    void iop_setTimedOut() override { m_timedOut = true; }

    enum ConnType { kTcp = 1, kTls = 2, kTcpInSsh = 3 };
    enum ErrorKind { kNoError = 0, kReset = 1, kConnAborted = 2, kWouldBlock = 3, kOther = 4 };

    int m_sendConnType = kTcp;                     // the layer that performs the current send
    SocketDataReceiver* m_dataReceiver = nullptr;  // takes data that arrives during a send
    bool m_timedOut = false;
    bool m_aborted = false;
    bool m_fatalError = false;
    bool m_connectionClosed = false;
    bool m_sendWouldBlock = false;
    bool m_sshChannelClosed = false;
    bool m_sshChannelEof = false;
    bool m_tlsCloseNotifyReceived = false;
    bool m_tlsRenegotiated = false;
    bool m_resumeTlsSession = false;  // the next client handshake offers the session below
    TlsSessionInfo* m_tlsSessionToResume = nullptr;
    int m_socketErrorKind = kNoError;
    int m_connectFailReason = 0;
    bool m_dnsLookupFailed = false;
    StringBuffer m_httpProxyResponseHeader;  // the proxy's answer to CONNECT
    bool m_logTimeouts = true;               // false: a time-out alone is expected and not logged as a failure
    StringBuffer m_proxiedDestHost;          // the destination behind a proxy
};
