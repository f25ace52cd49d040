#pragma once

#include <cstdint>
#include <new>

#include "core/strings/StringBuffer.h"
#include "ssh/transport/SshByteQueue.h"

// The figures of a channel at one moment.
struct SshChannelInfo {
    int m_clientChannelNum = -1;
    unsigned int m_serverChannelNum = 0;
    unsigned int m_serverInitialWindow = 0;
    unsigned int m_serverWindow = 0;  // what we may still send
    unsigned int m_serverMaxPacket = 0;
    bool m_receivedEof = false, m_receivedClose = false;
    bool m_sentEof = false, m_sentClose = false;
    bool m_hasExitStatus = false;
    unsigned int m_exitStatus = 0;
    unsigned int m_numUnread = 0;  // of both streams; only in a copy
};

// One channel. Its opener fills in the first block and hands it to SshTransport::openChannel; from then on it is the
// transport's, and is touched under that one's lock alone.
class SshChannel : public SshChannelInfo {
  public:
    static constexpr unsigned int kWindow = 2097152, kUsualPacket = 32768, kLargestPacket = 262000;
    static constexpr char kSession[] = "session", kDirectTcpIp[] = "direct-tcpip";

    static SshChannel* createNewObject() { return new (std::nothrow) SshChannel; }

    StringBuffer m_type{kSession};
    unsigned int m_initialWindow = kWindow;
    unsigned int m_maxPacket = kUsualPacket;
    StringBuffer m_destHost;  // of "direct-tcpip"
    int m_destPort = 0;
    bool m_isSftp = false;
    bool m_mergesStderr = false;

    // ---- The transport's ----
    enum State { kOpening, kRefused, kOpen };

    bool isClosed() const { return m_sentClose || m_receivedClose; }
    bool maySend() const { return !m_sentEof && !isClosed(); }
    bool hasEnded() const { return m_receivedEof || m_receivedClose; }
    bool hasBytes() const { return !m_data.empty() || !m_errors.empty(); }
    bool hasNewExitStatus() const { return m_hasExitStatus && !m_reportedExitStatus; }
    bool hasNews() const {
        return hasBytes() || hasNewExitStatus() || m_receivedEof != m_reportedEof || m_receivedClose != m_reportedClose;
    }

    State m_state = kOpening;
    bool m_isReleased = false;  // it only waits for the server's CLOSE
    unsigned int m_failCode = 0;
    StringBuffer m_failReason;

    unsigned int m_window = 0;   // what the server may still send
    unsigned int m_numOwed = 0;  // taken by the owner, and not yet given back to the window
    SshByteQueue m_data, m_errors;
    unsigned int m_numErrorsCredited = 0;  // the first of m_errors, which no longer count against the window

    // Replies carry no number, but come in the order of the requests.
    uint64_t m_numRequests = 0, m_numReplies = 0;
    bool m_lastReplyWasSuccess = false;

    bool m_reportedEof = false, m_reportedClose = false, m_reportedExitStatus = false;
    bool m_loggedSignal = false;  // once, or a server could fill the memory through the log
};
