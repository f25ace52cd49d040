#include <algorithm>

#include "core/base/CritSecExitor.h"
#include "core/log/LogNull.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/XString.h"
#include "net/connection/RateMeter.h"
#include "net/connection/Socket2.h"
#include "net/tcp/SlicedWait.h"
#include "net/tls/TlsArrivals.h"

// ---- One read ----

bool Socket2::receiveTcp(DataBuffer& out, unsigned int maxBytes, unsigned int timeoutMs, SocketParams& params,
                         LogBase& log) {
    unsigned int n = std::clamp(maxBytes, 1u, ZelvaneSocket::kLargestChunk);
    unsigned char* const room = out.getAppendPtr(n);
    if (!room) {
        log.LogError("Unable to allocate memory for reading the socket.");
        log.LogDataUint32("bufSize", n);
        params.m_fatalError = true;
        return false;
    }
    if (!m_tcpSocket.sockRecv_nb(room, n, false, timeoutMs, params, log)) return false;
    out.addToSize(n);
    return true;
}

bool Socket2::receiveBytes2a(DataBuffer& out, unsigned int maxBytes, unsigned int timeoutMs, SocketParams& params,
                             LogBase& log) {
    CritSecExitor lock(&m_receiveLock);
    params.initFlags();
    const unsigned int before = out.getSize();
    const bool ok = isTls()      ? tlsReceive(out, timeoutMs, params, log)
                    : isTcpSsh() ? receiveFromChannel(out, timeoutMs, params, log)
                                 : receiveTcp(out, maxBytes, timeoutMs, params, log);
    m_bytesReceived += out.getSize() - before;
    return ok;
}

bool Socket2::receiveSome(DataBuffer& out, unsigned int maxBytes, unsigned int timeoutMs, SocketParams& params,
                          LogBase& log) {
    const unsigned int before = out.getSize();
    const SlicedWait wait(timeoutMs == 0 ? UINT32_MAX : timeoutMs, params.m_progressMonitor);
    while (true) {
        // A peer that never pauses would otherwise never be waited for, and so never be asked about.
        if (params.spAbortCheck(log)) {
            log.LogError("socket read aborted by application callback");
            params.initFlags();
            params.m_aborted = true;
            return false;
        }
        if (!receiveBytes2a(out, maxBytes, timeoutMs, params, log)) return false;
        if (out.getSize() > before) return true;
        if (params.m_sshChannelEof || params.m_sshChannelClosed) {
            params.m_connectionClosed = true;
            return false;
        }
        if (wait.isOver()) {
            log.LogError("Timed out......");
            params.m_timedOut = true;
            return false;
        }
    }
}

bool Socket2::receiveAtLeastNBytes(DataBuffer& out, unsigned int n, unsigned int maxBytes, unsigned int timeoutMs,
                                   SocketParams& params, LogBase& log) {
    while (out.getSize() < n) {
        if (!receiveSome(out, maxBytes, timeoutMs, params, log)) return false;
    }
    return true;
}

// ---- Waiting ----

bool Socket2::waitForDataHB(unsigned int timeoutMs, SocketParams& params, LogBase& log) {
    params.initFlags();
    if (m_rumBuffer.getViewSize() > 0) return true;
    if (isTls()) return tlsWaitForData(timeoutMs, params, log);
    if (isTcpSsh()) return waitOnChannel(timeoutMs, params, log);
    if (TlsArrivals* const arrivals = tlsArrivals(); arrivals && arrivals->hasNext()) return true;
    return m_tcpSocket.waitReadableMsHB(timeoutMs, params, log);
}

bool Socket2::pollDataAvailable(SocketParams& params, LogBase& log) { return waitForDataHB(kNoWait, params, log); }

// ---- The read-ahead buffer ----

bool Socket2::copyRumBuffered(DataBuffer& out) { return out.appendView(m_rumBuffer); }

bool Socket2::takeRumBuffered(DataBuffer& out) {
    CritSecExitor lock(&m_rumBuffer);
    return m_rumBuffer.takeNBytes(m_rumBuffer.getViewSize(), out);
}

bool Socket2::putBackRumBuffered(DataBuffer& bytes) {
    CritSecExitor lock(&m_rumBuffer);
    return takeRumBuffered(bytes) && m_rumBuffer.appendTaking(bytes);
}

// ---- Into a sink ----

bool Socket2::receiveToOutput(_zvOutput& sink, unsigned int bufSize, unsigned int timeoutMs, PerformanceMon* perfMon,
                              SocketParams& params, bool& sinkFailed, unsigned int& bytesPerSec, int64_t& totalReceived,
                              LogBase& log) {
    return receiveToOutput_N(sink, bufSize, 0, timeoutMs, perfMon, params, sinkFailed, bytesPerSec, totalReceived, log);
}

bool Socket2::receiveToOutput_N(_zvOutput& sink, unsigned int bufSize, int64_t maxBytes, unsigned int timeoutMs,
                                PerformanceMon* perfMon, SocketParams& params, bool& sinkFailed,
                                unsigned int& bytesPerSec, int64_t& totalReceived, LogBase& log) {
    CritSecExitor lock(&m_receiveLock);
    params.initFlags();
    sinkFailed = false;
    RateMeter rate(bytesPerSec, perfMon, params.m_progressMonitor, log);
    DataBuffer bytes;
    if (!takeRumBuffered(bytes)) return false;
    for (; maxBytes <= 0 || rate.total() < maxBytes; bytes.clear()) {
        if (bytes.empty() && !receiveSome(bytes, bufSize, timeoutMs, params, log))
            return params.m_connectionClosed && !params.m_fatalError;
        totalReceived += bytes.getSize();
        rate.add(bytes.getSize());
        sinkFailed = !sink.writeDb(bytes, params, log);
        if (sinkFailed) return false;
    }
    return true;
}

// ---- Up to a match ----

bool Socket2::receiveUntilMatchSb(const StringBuffer& match, StringBuffer& out, unsigned int timeoutMs,
                                  SocketParams& params, LogBase& log, unsigned int mostBytes) {
    if (match.getSize() == 0) return false;
    CritSecExitor lock(&m_receiveLock);
    params.initFlags();
    bool reachedEof = false;
    return rumReceiveUntilMatchSb(*this, match, out, kLineRead, timeoutMs, mostBytes, reachedEof, params, log);
}

bool Socket2::receiveUntilMatchDb(const char* match, const char* altMatch, DataBuffer& out, unsigned int timeoutMs,
                                  SocketParams& params, LogBase& log, unsigned int mostBytes) {
    if (zvStrLen(match) == 0) return false;
    CritSecExitor lock(&m_receiveLock);
    params.initFlags();
    bool reachedEof = false;
    return rumReceiveUntilMatchDb(*this, match, zvStrLen(match), altMatch, zvStrLen(altMatch), out, kBlockRead,
                                  timeoutMs, mostBytes, reachedEof, params, log);
}

bool Socket2::receiveUntilMatch2(const XString& match, XString& out, const char* charset, unsigned int timeoutMs,
                                 SocketParams& params, LogBase& log, unsigned int mostBytes) {
    if (zvStrLen(charset) == 0) charset = "ansi";
    if (match.isEmpty()) return failWith(log, "Match string is zero length..");
    DataBuffer matchBytes, received;
    match.getConverted(charset, matchBytes);
    if (matchBytes.empty()) {
        log.LogData("charset", charset);
        log.LogDataX("matchString", match);
        return failWith(log, "Match string is zero length after converting to charset..");
    }
    CritSecExitor lock(&m_receiveLock);
    params.initFlags();
    bool reachedEof = false;
    return rumReceiveUntilMatchDb(*this, reinterpret_cast<const char*>(matchBytes.getData2()), matchBytes.getSize(),
                                  nullptr, 0, received, kLineRead, timeoutMs, mostBytes, reachedEof, params, log) &&
           out.appendFromEncodingDb(received, charset, &log);
}

// ---- As a receiver and a source ----

bool Socket2::rumReceiveBytes(DataBuffer& out, unsigned int maxBytes, unsigned int waitMs, bool& eof,
                              _zvIoParams& ioParams, LogBase& log) {
    SocketParams* const params = socketParamsOf(ioParams, log);
    const bool ok = params && receiveSome(out, maxBytes, waitMs == 0 ? kNoWait : waitMs, *params, log);
    eof = params && params->iop_endOfStream();
    return ok;
}

// It is asked before every read, which finds a close by itself, and tells a loss from an orderly end.
bool Socket2::rumIsConnected(LogBase& log) {
    const ZelvaneSocket& socket = bottom();
    return socket.isMarkedConnected() || socket.wasLost() || isSock2Connected(true, log);
}

bool Socket2::_readSource(char* buf, unsigned int max, unsigned int& got, bool& eof, _zvIoParams& ioParams,
                          unsigned int waitMs, LogBase& log) {
    got = 0;
    eof = false;
    SocketParams* const params = socketParamsOf(ioParams, log);
    if (!params || !buf || max == 0) return false;
    CritSecExitor lock(&m_receiveLock);
    if (m_rumBuffer.getViewSize() == 0) {
        DataBuffer bytes;
        m_rumBuffer.lendBlock(bytes);
        const bool ok = receiveSome(bytes, std::clamp(max, 4096u, ZelvaneSocket::kBulkChunk), waitMs, *params, log);
        if (!m_rumBuffer.appendTaking(bytes) || !ok) {
            params->logSocketResults("receiveBytesFailure", log);
            eof = true;
            return false;
        }
    }
    got = std::min(max, m_rumBuffer.getViewSize());
    return m_rumBuffer.takeNBytesP(got, buf);
}

bool Socket2::_readSourceDb(DataBuffer& out, bool& eof, _zvIoParams& ioParams, unsigned int maxBytes,
                            unsigned int waitMs, LogBase& log) {
    eof = false;
    SocketParams* const params = socketParamsOf(ioParams, log);
    if (!params) return false;
    CritSecExitor lock(&m_receiveLock);
    if (m_rumBuffer.getViewSize() > 0) return takeRumBuffered(out);
    if (receiveSome(out, std::clamp(maxBytes, 4096u, ZelvaneSocket::kBulkChunk), waitMs, *params, log)) return true;
    if (log.m_verboseLogging) params->logSocketResults("_readSourceDb", log);
    eof = true;
    return false;
}

// A connection that was lost has no end: the next read fails.
bool Socket2::_endOfStream() {
    LogNull quiet;
    return !isSock2Connected(true, quiet) && !bottom().wasLost();
}
