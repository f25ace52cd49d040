// Waiting, sending and receiving.
#include "core/base/BusyFlag.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "net/tcp/SlicedWait.h"
#include "net/tcp/SocketDataReceiver.h"
#include "net/tcp/ZelvaneSocketUse.h"

static bool fatal(const char* text, SocketParams& params, LogBase& log) {
    log.LogError(text);
    params.m_fatalError = true;
    return false;
}

static bool aborted(const char* text, SocketParams& params, LogBase& log) {
    log.LogError(text);
    params.m_aborted = true;
    return false;
}

// ---- Waiting ----

// Longer than other waits: a listener may have no client for a whole weekend.
unsigned int ZelvaneSocket::toReceiveWaitMs(unsigned int timeoutMs) {
    constexpr unsigned int kLongestMs = 201600000;
    return timeoutMs == 0 ? kLongestMs : ReadUntilMatchSrc::toWaitMs(timeoutMs);
}

bool ZelvaneSocket::isBeingClosed(const Use& use, SocketParams& params, LogBase& log) const {
    if (!m_closing && !use.wasGivenUp()) return false;
    fatal("Another thread is closing this socket.", params, log);
    return true;
}

// Looks at least once. When it fails, a flag of the params says why.
bool ZelvaneSocket::waitFor(const Use& use, NetSystem::Readiness what, unsigned int totalMs, SocketParams& params,
                            LogBase& log) {
    NetWaitEntry entry{use.handle()};
    for (SlicedWait wait(totalMs, params.m_progressMonitor);;) {
        int numReady = 0;
        if (const NetError error = NetSystem::wait(&entry, 1, what, wait.nextSliceMs(), numReady)) {
            reportSocketError(error, &params, log);
            return fatal("socket poll failed.", params, log);
        }
        if (isBeingClosed(use, params, log)) return false;
        if (numReady > 0) return true;
        if (params.spAbortCheck(log)) {
            return aborted(what == NetSystem::kReadable ? "socket operation aborted by application"
                                                        : "socket write aborted by application..",
                           params, log);
        }
        if (wait.isOver()) {
            params.m_timedOut = true;
            return false;
        }
    }
}

bool ZelvaneSocket::waitUntilReady(NetSystem::Readiness what, unsigned int ms, SocketParams& params, LogBase& log) {
    params.initFlags();
    const Use use(*this);
    if (!use) {
        return failWithoutSocket(
            what == NetSystem::kWritable ? "invalid socket, not ready for writing." : "Invalid socket.", params, log);
    }
    return waitFor(use, what, ms, params, log);
}

bool ZelvaneSocket::waitReadableMsHB(unsigned int timeoutMs, SocketParams& params, LogBase& log) {
    return waitUntilReady(NetSystem::kReadable, toReceiveWaitMs(timeoutMs), params, log);
}

bool ZelvaneSocket::pollDataAvailable(SocketParams& params, LogBase& log) {
    params.initFlags();
    if (params.spAbortCheck(log)) return aborted("Wait for data on socket aborted by app", params, log);
    const Use use(*this);
    if (!use) return failWithoutSocket("Cannot wait for socket data: not connected (invalid socket)", params, log);
    return waitFor(use, NetSystem::kReadable, 0, params, log);
}

bool ZelvaneSocket::waitWriteableMsHB(unsigned int timeoutMs, SocketParams& params, LogBase& log) {
    return waitUntilReady(NetSystem::kWritable, ReadUntilMatchSrc::toWaitMs(timeoutMs), params, log);
}

// For a reader, who is told again how the connection ended.
bool ZelvaneSocket::failWithoutSocket(const char* text, SocketParams& params, LogBase& log) const {
    if (m_peerClosed && !wasLost()) {
        params.m_connectionClosed = true;
        return false;
    }
    params.m_socketErrorKind = m_lostBy;
    return fatal(text, params, log);
}

// ---- Sending ----

struct ZelvaneSocket::Send {
    const unsigned char* next;
    unsigned int leftOfChunk;
    unsigned int waitMs;
    bool noWait;
    bool listens;  // a data receiver takes what arrives meanwhile
    unsigned int& numSent;
};

bool ZelvaneSocket::sockSend(const void* data, unsigned int n, unsigned int chunkSize, bool noWait,
                             unsigned int timeoutMs, unsigned int& numSent, LogBase& log, SocketParams& params) {
    constexpr unsigned int kSmallestChunk = 1024;
    params.initFlags();
    numSent = 0;
    const Use use(*this);
    if (!use) {
        log.LogError("No socket exists for sending.");
        params.m_socketErrorKind = m_lostBy;
        if (m_peerClosed) {
            params.m_connectionClosed = true;
        } else {
            params.m_fatalError = true;
        }
        return false;
    }
    const BusyFlag sending(m_sending);
    if (!sending) return failWith(log, "Another thread is already sending on this socket.");

    const bool listens = params.m_dataReceiver && params.m_sendConnType == SocketParams::kTcp;
    // Listening needs no small pieces: it goes on while the send waits.
    const bool watched =
        (params.m_dataReceiver && !listens) || params.m_progressMonitor || m_sendThrottle.getMaxBytesPerSec() > 0;
    if (chunkSize == 0) chunkSize = kUsualChunk;
    chunkSize = watched ? std::max(chunkSize, kSmallestChunk) : kLargestChunk;
    Send send{
        static_cast<const unsigned char*>(data), 0, ReadUntilMatchSrc::toWaitMs(timeoutMs), noWait, listens, numSent};
    while (numSent < n) {
        send.leftOfChunk = std::min(chunkSize, n - numSent);
        if (params.spAbortCheck(log)) return aborted("Socket SendBytes2 aborted by application. (1a)", params, log);
        if (m_sendThrottle.waitForGo(send.leftOfChunk, params.m_progressMonitor, log))
            return aborted("Aborted by application while upload throttling (1b)", params, log);
        if (!sendChunk(use, send, params, log)) return false;
    }
    return true;
}

static StringBuffer lossText(const NetError& error) {
    StringBuffer text("The connection is lost: ");
    NetSystem::appendErrorText(error, text);
    return text;
}

bool ZelvaneSocket::sendChunk(const Use& use, Send& send, SocketParams& params, LogBase& log) {
    ProgressMonitor* const monitor = params.m_progressMonitor;
    const bool paced = NetSystem::kPacesBulkSends && m_bulkSend.isEnabled();
    if (paced && !m_bulkSend.beforeSend(send.leftOfChunk, monitor, log))
        return aborted("Aborted by application while upload throttling (1c)", params, log);

    while (send.leftOfChunk > 0) {
        if (isBeingClosed(use, params, log) || (send.listens && !receiveWhileSending(params, log))) return false;
        unsigned int sent = 0;
        const NetError error = NetSystem::send(use.handle(), send.next, send.leftOfChunk, sent);
        if (error && error.kind != NetError::kWouldBlock) {
            if (isBeingClosed(use, params, log)) return false;
            // The peer may have said why it left.
            if (send.listens) {
                receiveWhileSending(params, log);
            } else if (params.m_dataReceiver) {
                keepLastWords(use);
            }
            log.LogError(lossText(error).getString());
            log.LogError("Error sending on socket (1)");
            noteLoss(error, &params, log);
            log.LogDataUint32("send_size", send.leftOfChunk);
            ensureSocketClosed();
            return false;
        }
        if (sent == 0) {
            if (paced && !send.noWait) m_bulkSend.afterWouldBlock();
            if (!waitToSend(use, send, params, log)) return false;
            continue;
        }
        send.next += sent;
        send.leftOfChunk -= sent;
        send.numSent += sent;
        if (paced) m_bulkSend.afterSend(sent);
        if (m_enablePerf) m_sendPerf.updatePerformance32(sent, monitor, log);
        if (monitor && m_reportSendProgress && monitor->consumeProgress(sent, log))
            return aborted("Socket send aborted by application", params, log);
    }
    return true;
}

// A peer that has answered may read no more, so who listens is woken by its answer too.
bool ZelvaneSocket::waitToSend(const Use& use, Send& send, SocketParams& params, LogBase& log) {
    if (send.noWait) {
        params.m_sendWouldBlock = true;
        return false;
    }
    if (waitFor(use, send.listens ? NetSystem::kReadableOrWritable : NetSystem::kWritable, send.waitMs, params, log))
        return true;
    if (params.m_aborted) {
        log.LogError("Socket send aborted by application");
    } else if (params.m_timedOut) {
        log.LogDataUint32("idleTimeoutMs_wf", send.waitMs);
        StringBuffer cause;
        cause.append_d("Socket send idle timeout: the other side has taken no more data for %d ms.",
                       static_cast<int>(send.waitMs));
        log.LogError(cause.getString());
    } else {
        log.LogError("Socket send failed.");
    }
    return false;
}

bool ZelvaneSocket::receiveWhileSending(SocketParams& params, LogBase& log) {
    unsigned char bytes[16384];
    unsigned int n = sizeof bytes;
    if (!sockRecv_nb(bytes, n, true, 0, params, log)) {
        const bool nothingThere = params.hasOnlyTimeout();
        params.m_timedOut = false;
        if (!nothingThere) log.LogError("Failed to receive TCP data while sending.");
        return nothingThere;
    }
    bool abort = false;
    params.m_dataReceiver->handleReceivedData(bytes, n, abort, params, log);
    if (abort) log.LogError("Aborting the TLS send..");
    return !abort;
}

void ZelvaneSocket::keepLastWords(const Use& use) {
    const BusyFlag receiving(m_receiving);
    unsigned char bytes[65536];
    unsigned int n = 0;
    if (receiving && !NetSystem::receive(use.handle(), bytes, sizeof bytes, n)) m_lastWords.append(bytes, n);
}

bool ZelvaneSocket::takeLastWords(void* buffer, unsigned int most, unsigned int& n) {
    const BusyFlag receiving(m_receiving);
    if (!receiving || m_lastWords.empty()) return false;
    n = std::min(most, m_lastWords.getSize());
    memcpy(buffer, m_lastWords.getData2(), n);
    m_lastWords.removeHead(n);
    return true;
}

bool ZelvaneSocket::tcpSendBytes(const DataBuffer& bytes, unsigned int chunkSize, bool noWait, unsigned int timeoutMs,
                                 unsigned int& numSent, LogBase& log, SocketParams& params) {
    return sockSend(bytes.getData2(), bytes.getSize(), chunkSize, noWait, timeoutMs, numSent, log, params) &&
           !bytes.empty();
}

bool ZelvaneSocket::tcpSendString(const StringBuffer& text, unsigned int chunkSize, bool noWait, unsigned int timeoutMs,
                                  LogBase& log, SocketParams& params) {
    unsigned int numSent = 0;
    return sockSend(text.getString(), text.getSize(), chunkSize, noWait, timeoutMs, numSent, log, params);
}

// ---- Receiving ----

StringBuffer ZelvaneSocket::whyNothingCame(const SocketParams& params, unsigned int waitedMs) {
    StringBuffer reason;
    if (params.hasOnlyTimeout()) {
        reason.append("Timed out: the other side has sent nothing");
        if (waitedMs > 0) reason.append_d(" for %d milliseconds", static_cast<int>(waitedMs));
        reason.appendChar('.');
    } else if (params.m_connectionClosed) {
        reason.append("The other side has closed the connection.");
    }
    return reason;
}

void ZelvaneSocket::logWhyNothingCame(const SocketParams& params, unsigned int waitedMs, LogBase& log) {
    const StringBuffer cause = whyNothingCame(params, waitedMs);
    if (cause.getSize() > 0) log.LogDataSb("cause", cause);
}

void ZelvaneSocket::logNoGreeting(const SocketParams& params, const char* tlsProperty, LogBase& log) {
    if (!params.hasOnlyTimeout()) return;
    StringBuffer cause;
    cause.append3("Timed out: the server hasn't greeted. If it wants TLS from the start on this port, set ",
                  tlsProperty, ".");
    log.LogDataSb("cause", cause);
}

bool ZelvaneSocket::receiveOrPeek(void* buffer, unsigned int& n, bool peek, unsigned int waitMs, SocketParams& params,
                                  LogBase& log) {
    const unsigned int most = n;
    n = 0;
    const Use use(*this);
    if (!use || wasLost()) {
        return (!peek && takeLastWords(buffer, most, n)) ||
               failWithoutSocket("This socket is not connected", params, log);
    }
    const BusyFlag receiving(m_receiving);
    if (!receiving) return failWith(log, "Another thread is already receiving on this socket.");
    if (isBeingClosed(use, params, log)) return false;
    if (most == 0) return true;

    const auto read = peek ? NetSystem::peek : NetSystem::receive;
    NetError error = read(use.handle(), buffer, most, n);
    if (error.kind == NetError::kWouldBlock && waitMs == 0) {
        params.m_timedOut = true;
        return false;
    }
    if (error.kind == NetError::kWouldBlock) {
        const SlicedWait wait(waitMs, params.m_progressMonitor);
        do {
            if (!waitFor(use, NetSystem::kReadable, wait.leftMs(), params, log)) {
                if (!params.m_timedOut)
                    log.LogError(params.m_aborted ? "Socket recv aborted by application" : "Socket recv failed.");
                return false;
            }
            error = read(use.handle(), buffer, most, n);
        } while (error.kind == NetError::kWouldBlock);
    }
    return n > 0 || endOfData(use, error, params, log);
}

bool ZelvaneSocket::endOfData(const Use& use, const NetError& error, SocketParams& params, LogBase& log) {
    if (isBeingClosed(use, params, log)) return false;
    if (error) {
        noteLoss(error, &params, log);
        log.LogDataSb("cause", lossText(error));
        return fatal("Failed to receive data on the TCP socket", params, log);
    }
    if (m_sendsAfterPeersEnd) {
        params.m_connectionClosed = true;
        return false;
    }
    if (log.m_verboseLogging) log.LogError("Connection closed by peer.");
    passiveClose(log);
    return failWithoutSocket("This socket is not connected", params, log);
}

bool ZelvaneSocket::sockRecv_nb(void* buffer, unsigned int& n, bool noWait, unsigned int timeoutMs,
                                SocketParams& params, LogBase& log) {
    constexpr int kReserved = 4096;
    params.initFlags();
    ProgressMonitor* const monitor = params.m_progressMonitor;
    n = buffer ? std::min(n, kLargestChunk) : 0;
    if (!buffer) return false;

    const long long limit = m_recvThrottle.getMaxBytesPerSec();
    if (limit > 0) {
        // A read of many seconds' worth would have left the throttle's memory before it is paid for.
        n = std::min(n, static_cast<unsigned int>(std::max<long long>(limit / 8, kReserved)));
        if (m_recvThrottle.waitForGo(kReserved, monitor, log)) {
            n = 0;
            return aborted("Aborted by application while download throttling (2)", params, log);
        }
    }
    const bool ok = receiveOrPeek(buffer, n, false, noWait ? 0 : toReceiveWaitMs(timeoutMs), params, log);
    if (limit > 0) m_recvThrottle.adjustLastBucket(static_cast<int>(n) - kReserved);
    if (!ok) return false;
    if (m_enablePerf) m_recvPerf.updatePerformance32(n, monitor, log);
    if (monitor && m_reportRecvProgress) monitor->consumeProgressNoAbort(n, log);
    return true;
}

bool ZelvaneSocket::sockRecvN_nb(void* buffer, unsigned int& n, bool noWait, unsigned int timeoutMs,
                                 SocketParams& params, LogBase& log) {
    const unsigned int wanted = n;
    n = 0;
    if (!buffer) return false;
    while (n < wanted) {
        unsigned int got = wanted - n;
        if (!sockRecv_nb(static_cast<unsigned char*>(buffer) + n, got, noWait && n == 0, timeoutMs, params, log))
            return false;
        n += got;
    }
    return true;
}

bool ZelvaneSocket::sockRecvN_buf(void* buffer, unsigned int n, unsigned int timeoutMs, SocketParams& params,
                                  LogBase& log) {
    return sockRecvN_nb(buffer, n, false, timeoutMs, params, log);
}

// Is shown the bytes one by one, and tells which is the last.
class ZelvaneSocket::LineEnd {
  public:
    enum Kind { kEmptyLine, kCrlf, kByte };
    explicit LineEnd(Kind kind, unsigned char byte = '\n') : m_kind(kind), m_byte(byte) {}

    bool isLast(unsigned char byte) {
        if (byte == m_byte && (m_kind == kByte || !m_behindText)) return true;
        if (byte != '\r' || m_kind == kCrlf) m_behindText = byte != '\r' && byte != '\n';
        return false;
    }

  private:
    Kind m_kind;
    unsigned char m_byte;
    bool m_behindText = false;
};

// Peeks, so that what follows the end stays in the socket.
bool ZelvaneSocket::readUntil(LineEnd end, StringBuffer& out, unsigned int mostBytes, unsigned int timeoutMs,
                              SocketParams& params, LogBase& log) {
    for (unsigned int total = 0; total < mostBytes;) {
        params.initFlags();
        if (params.spAbortCheck(log)) return aborted("Socket recv aborted by application", params, log);
        unsigned char bytes[4096];
        unsigned int n = std::min<unsigned int>(sizeof bytes, mostBytes - total);
        if (!receiveOrPeek(bytes, n, true, toReceiveWaitMs(timeoutMs), params, log)) return false;

        unsigned int length = 0;
        bool found = false;
        while (length < n && !found) found = end.isLast(bytes[length++]);
        if (!sockRecvN_buf(bytes, length, timeoutMs, params, log) ||
            !out.appendN(reinterpret_cast<const char*>(bytes), length))
            return false;
        if (found) return true;
        total += length;
    }
    return fatal("Too many bytes were received without the expected delimiter.", params, log);
}

bool ZelvaneSocket::ReadToDoubleCRLF(StringBuffer& out, unsigned int timeoutMs, LogBase& log, SocketParams& params) {
    return readUntil(LineEnd(LineEnd::kEmptyLine), out, kMostOfALine, timeoutMs, params, log);
}

bool ZelvaneSocket::ReadToNextCRLF(StringBuffer& out, unsigned int timeoutMs, LogBase& log, SocketParams& params) {
    return readUntil(LineEnd(LineEnd::kCrlf), out, kMostOfALine, timeoutMs, params, log);
}

bool ZelvaneSocket::ReadUntilByte(StringBuffer& out, unsigned char last, unsigned int timeoutMs, LogBase& log,
                                  SocketParams& params, unsigned int mostBytes) {
    return readUntil(LineEnd(LineEnd::kByte, last), out, mostBytes, timeoutMs, params, log);
}
