#include <algorithm>

#include "codec/deflate/ZelvaneDeflate.h"
#include "core/base/CritSecExitor.h"
#include "core/log/LogContextExitor.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/BufferedOutput.h"
#include "net/connection/_zvSendOnSocketCb.h"
#include "net/connection/RateMeter.h"
#include "net/connection/Socket2.h"

static constexpr unsigned int kSmallChunk = 2048;

bool Socket2::sendOnLayer(const void* data, unsigned int n, unsigned int chunkSize, bool noWait, unsigned int timeoutMs,
                          unsigned int& numSent, SocketParams& params, LogBase& log) {
    CritSecExitor lock(&m_sendLock);
    numSent = 0;
    params.initFlags();
    params.m_sendConnType = m_connType;
    if (isTls()) return tlsSend(data, n, timeoutMs, numSent, params, log);
    if (!isTcpSsh()) {
        return m_tcpSocket.sockSend(data, n, std::min(chunkSize, ZelvaneSocket::kUsualChunk), noWait, timeoutMs,
                                    numSent, log, params);
    }
    if (!sendOnChannel(data, n, noWait ? kNoWait : timeoutMs, params, log)) return false;
    numSent = n;
    return true;
}

static bool goesOnAfterSend(const char* abortText, SocketParams& params, LogBase& log) {
    if (!params.m_progressMonitor || !params.m_progressMonitor->abortCheck(log)) return true;
    log.LogError(abortText);
    params.m_aborted = true;
    return false;
}

bool Socket2::s2_SendBytes2(const void* data, unsigned int n, unsigned int chunkSize, bool noWait,
                            unsigned int timeoutMs, unsigned int& numSent, LogBase& log, SocketParams& params) {
    return sendOnLayer(data, n, chunkSize, noWait, timeoutMs, numSent, params, log) &&
           goesOnAfterSend("Socket SendBytes2 aborted by application.", params, log);
}

bool Socket2::s2_SendBytes(const DataBuffer& bytes, unsigned int chunkSize, bool noWait, unsigned int timeoutMs,
                           unsigned int& numSent, LogBase& log, SocketParams& params) {
    return sendOnLayer(bytes.getData2(), bytes.getSize(), chunkSize, noWait, timeoutMs, numSent, params, log) &&
           goesOnAfterSend("Socket SendBytes aborted by application.", params, log);
}

bool Socket2::s2_SendString(const StringBuffer& text, unsigned int chunkSize, unsigned int timeoutMs,
                            unsigned int& numSent, LogBase& log, SocketParams& params) {
    return sendOnLayer(text.getString(), text.getSize(), chunkSize, false, timeoutMs, numSent, params, log) &&
           goesOnAfterSend("Socket SendString aborted by application.", params, log);
}

bool Socket2::s2_SendSmallString(const StringBuffer& text, unsigned int chunkSize, unsigned int timeoutMs, LogBase& log,
                                 SocketParams& params) {
    unsigned int numSent = 0;
    return s2_SendString(text, chunkSize, timeoutMs, numSent, log, params);
}

bool Socket2::s2_sendFewBytes(const void* data, unsigned int n, unsigned int timeoutMs, LogBase& log,
                              SocketParams& params) {
    constexpr unsigned int kShortestWaitMs = 3000;
    if (n == 0) return true;
    if (timeoutMs != 0) timeoutMs = std::max(timeoutMs, kShortestWaitMs);
    unsigned int numSent = 0;
    const bool ok = s2_SendBytes2(data, n, kSmallChunk, false, timeoutMs, numSent, log, params);
    if (numSent != n) {
        log.LogError("Did not send all of the bytes.");
        log.LogDataUint32("numBytesToSend", n);
        log.LogDataUint32("numActuallySent", numSent);
    }
    return ok;
}

static bool timedOutHalfway(unsigned int n, unsigned int numSent, const SocketParams& params, LogBase& log) {
    if (numSent == 0 || !params.hasOnlyTimeout()) return false;
    log.LogError("Timeout after partial send.");
    log.LogDataUint32("numBytesSent", numSent);
    log.LogDataUint32("numBytesUnsent", n - numSent);
    return true;
}

bool Socket2::s2_sendManyBytes(const void* data, unsigned int n, unsigned int chunkSize, unsigned int timeoutMs,
                               LogBase& log, SocketParams& params) {
    unsigned int numSent = 0;
    if (s2_SendBytes2(data, n, chunkSize, false, timeoutMs, numSent, log, params)) return true;
    timedOutHalfway(n, numSent, params, log);
    return false;
}

// A very short time-out gets a second chance, once the peer has shown that it reads.
bool Socket2::sendPatiently(const void* data, unsigned int n, unsigned int chunkSize, unsigned int timeoutMs,
                            SocketParams& params, LogBase& log) {
    constexpr unsigned int kLongEnoughMs = 1500;
    unsigned int numSent = 0;
    if (s2_SendBytes2(data, n, chunkSize, false, timeoutMs, numSent, log, params)) return true;
    return timedOutHalfway(n, numSent, params, log) && timeoutMs > 0 && timeoutMs < kLongEnoughMs &&
           s2_sendManyBytes(static_cast<const char*>(data) + numSent, n - numSent, chunkSize, timeoutMs, log, params);
}

SocketParams* Socket2::socketParamsOf(_zvIoParams& params, LogBase& log) {
    if (params.m_isSocketParams) return static_cast<SocketParams*>(&params);
    log.LogError("Internal error: Socket/IO params not valid.");
    log.LogError("Please report this to the makers of the library.");
    return nullptr;
}

bool Socket2::_writeBytes(const char* data, unsigned int n, _zvIoParams& ioParams, LogBase& log) {
    constexpr unsigned int kChunk = 4096;
    SocketParams* const params = socketParamsOf(ioParams, log);
    return params && sendPatiently(data, n, kChunk, m_idleTimeoutMs, *params, log);
}

// ---- From a source ----

static void report(const SourceSend& send, const char* text, SocketParams& params) {
    if (send.reportProgress && params.m_progressMonitor)
        params.m_progressMonitor->progressInfo("SendOnSocketFromSource", text);
}

static void reportChunk(const SourceSend& send, unsigned int n, SocketParams& params) {
    if (!send.reportProgress) return;
    StringBuffer text;
    text.append(n);
    text.append(" bytes");
    report(send, text.getString(), params);
}

static void noteSent(SourceSend& send, const char* chunk, unsigned int n) {
    constexpr unsigned int kLastBytes = 16;
    constexpr int64_t kFineEnough = 1000000;
    if (DataBuffer* const last = send.lastBytes) {
        const unsigned int tail = std::min(n, kLastBytes);
        last->append(chunk + n - tail, tail);
        if (last->getSize() > kLastBytes) last->slideTailToFront(kLastBytes);
    }
    send.totalSent += n;
    int64_t sent = send.totalSent, expected = send.totalExpected;
    for (; expected > kFineEnough; expected /= 10) sent /= 10;
    send.percentDone = expected > 0 ? static_cast<unsigned int>(sent * 100 / expected) : 0;
}

bool Socket2::sendSourceChunks(_zvDataSource& source, SourceSend& send, const char*& failureInfo, SocketParams& params,
                               LogBase& log) {
    const unsigned int chunkSize = send.chunkSize == 0 ? 65535 : std::clamp(send.chunkSize, 4000u, 2000000u);
    DataBuffer room;
    auto* const chunk = reinterpret_cast<char*>(room.getAppendPtr(chunkSize));
    if (!chunk) return failWith(log, "Failed to allocate send buffer.");
    if (send.lastBytes) send.lastBytes->clear();
    RateMeter rate(send.bytesPerSec, send.perfMon, params.m_progressMonitor, log);
    for (bool eof = false; !eof && !source.endOfStream();) {
        unsigned int n = 0;
        if (!source._readSource(chunk, chunkSize, n, eof, params, send.timeoutMs, log)) return false;
        if (n > 0) {
            reportChunk(send, n, params);
            if (!sendPatiently(chunk, n, n, send.timeoutMs, params, log)) {
                log.LogError("Failed to send on socket from source.");
                failureInfo = "Failed.";
                return false;
            }
            rate.add(n);
            noteSent(send, chunk, n);
        }
        if (params.spAbortCheck(log)) {
            log.LogError("Socket send aborted by heartbeat callback");
            params.m_aborted = true;
            failureInfo = "Aborted by application callback.";
            return false;
        }
        if (n > 0 && send.callback && !send.callback->_sendOnSock_cb(params, log)) return false;
    }
    return true;
}

bool Socket2::SendOnSocketFromSource(_zvDataSource& source, SourceSend& send, LogBase& log, SocketParams& params) {
    LogContextExitor context(log, "sendOnSocketFromSource", log.m_verboseLogging);
    const char* failureInfo = "Finished, success=0";
    const bool ok = sendSourceChunks(source, send, failureInfo, params, log);
    report(send, ok ? "Finished, success=1" : failureInfo, params);
    return ok;
}

bool Socket2::SendZlibOnSocketFromSource(_zvDataSource& source, LogBase& log, SocketParams& params) {
    constexpr int kLevel = 6;
    BufferedOutput gathered;
    gathered.put_Output(this);
    if (ZelvaneDeflate::deflateFromSource(true, source, gathered, kLevel, params, log))
        return gathered.flush(params, log);
    return failWith(log, "deflateFromSource failed.");
}
