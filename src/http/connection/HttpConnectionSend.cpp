#include <algorithm>

#include "core/log/LogContextExitor.h"
#include "core/platform/Psdk.h"
#include "core/progress/PercentPause.h"
#include "http/connection/HttpConnectionRc.h"
#include "http/request/HttpRequestData.h"
#include "net/options/_clsTcp.h"

static constexpr unsigned int kWriteSize = 65536;

// Gathers a body's small pieces into large writes.
class HttpConnectionRc::BodySender : public _zvOutput {
  public:
    BodySender(LoggedSocket2& socket, BodyWatcher* watcher, unsigned int timeoutMs, const _clsTcp& options,
               SocketParams& params)
        : m_socket(socket), m_watcher(watcher), m_timeoutMs(timeoutMs), m_options(options), m_params(params) {}

    bool _writeBytes(const char* data, unsigned int n, _zvIoParams&, LogBase& log) override {
        if (gathers && n < kWriteSize / 2)
            return m_gathered.append(data, n) && (m_gathered.getSize() < kWriteSize || flush(log));
        return flush(log) && send(data, n, log);
    }

    bool flush(LogBase& log) {
        const bool ok = send(reinterpret_cast<const char*>(m_gathered.getData2()), m_gathered.getSize(), log);
        m_gathered.clear();
        return ok;
    }

    bool gathers = true;

  private:
    bool send(const char* data, unsigned int n, LogBase& log) {
        for (unsigned int piece; n > 0; data += piece, n -= piece) {
            const int limit = m_watcher ? m_watcher->bytesPerSecond() : m_options.m_bandwidthThrottleUp;
            piece = std::min(n, m_watcher ? std::max(m_watcher->pieceSize(), 1u) : ZelvaneSocket::kBulkChunk);
            m_socket.put_BandwidthThrottleUp(limit);
            constexpr unsigned int kThrottledWrite = 4000;
            if (!m_socket.sendLogged(data, piece, limit > 0 ? kThrottledWrite : piece, m_timeoutMs, log, m_params))
                return false;
            m_sent += piece;
            if (m_watcher) m_watcher->sent(m_sent);
        }
        return true;
    }

    LoggedSocket2& m_socket;
    BodyWatcher* const m_watcher;
    const unsigned int m_timeoutMs;
    const _clsTcp& m_options;
    SocketParams& m_params;
    DataBuffer m_gathered;
    uint64_t m_sent = 0;
};

static void appendForSessionLog(const StringBuffer& header, StringBuffer& out) {
    for (const char* rest = header.getString(); *rest;) {
        StringBuffer line;
        size_t length = strcspn(rest, "\n");
        if (rest[length]) ++length;
        line.appendN(rest, static_cast<unsigned int>(length));
        rest += line.getSize();
        if (line.beginsWithIgnoreCase("Authorization:") || line.beginsWithIgnoreCase("Proxy-Authorization:")) {
            MimeField::appendMaskedHeader(line.getString(), out);
        } else {
            out.append(line);
        }
    }
}

bool HttpConnectionRc::sendRequestHeader(const StringBuffer& header, unsigned int idleTimeoutMs, SocketParams& params,
                                         const _clsTcp& options, LogBase& log, const DataBuffer* smallBody) {
    LogContextExitor context(log, "sendRequestHeader");
    const unsigned int start = Psdk::getTickCount();
    m_headerBytes = 0;
    readHeaderFailed = lostBeforeResponse = m_heardFromPeer = m_answeredEarly = m_mustClose = m_savedCookies = false;
    DataBuffer bytes;
    bytes.append(header);
    if (smallBody) bytes.append(*smallBody);

    const bool logsToFile = socket.m_logToFile;
    if (logsToFile) {
        StringBuffer shown;
        appendForSessionLog(header, shown);
        socket.logAsSent(shown.getString(), shown.getSize());
        if (smallBody) socket.logAsSent(smallBody->getData2(), smallBody->getSize());
    }
    const PercentPause pause(params.m_progressMonitor);
    socket.m_logToFile = false;
    sendHeaderFailed = bytes.isIncomplete() ||
                       !socket.sendBytes(bytes.getData2(), bytes.getSize(), 0, idleTimeoutMs, options, log, params);
    socket.m_logToFile = logsToFile;
    log.LogElapsedMs("sendHeaderElapsedMs", start);
    returnAfterReceive(params);
    if (!sendHeaderFailed) return true;
    noteLoss(params);
    log.LogError("Failed to send HTTP request header.");
    quickCloseHttpConnection(params.m_progressMonitor, log);
    return false;
}

template <typename Write>
bool HttpConnectionRc::sendBody(Write write, SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "sendRequestBody");
    const unsigned int start = Psdk::getTickCount();
    params.initFlags();
    params.m_dataReceiver = this;
    const bool ok = write();
    params.m_dataReceiver = nullptr;
    log.LogElapsedMs("sendBodyElapsedMs", start);
    returnAfterReceive(params);
    m_answeredEarly = numUnread() > 0;
    if (ok) return true;
    noteLoss(params);
    m_mustClose = true;
    log.LogError("Failed to send HTTP request body.");
    quickCloseHttpConnection(params.m_progressMonitor, log, Farewell::kNone);
    return false;
}

bool HttpConnectionRc::sendRequestBody(int rqdType, HttpRequestData& data, unsigned int idleTimeoutMs,
                                       SocketParams& params, const _clsTcp& options, LogBase& log) {
    if (rqdType == kRqdNone) return true;
    if (log.m_verboseLogging) log.LogDataLong("rqdType", rqdType);
    BodySender sender(socket, data.watcher, idleTimeoutMs, options, params);
    return sendBody([&] { return data.genRequestBodyOut(rqdType, sender, params, log) && sender.flush(log); }, params,
                    log);
}

bool HttpConnectionRc::sendRequestBody(HttpBodySource& source, unsigned int idleTimeoutMs, SocketParams& params,
                                       const _clsTcp& options, LogBase& log) {
    BodySender sender(socket, nullptr, idleTimeoutMs, options, params);
    sender.gathers = false;
    return sendBody([&] { return source.writeBody(sender, params, log); }, params, log);
}

bool HttpConnectionRc::handleReceivedData(const unsigned char* data, unsigned int n, bool& stop, SocketParams&,
                                          LogBase& log) {
    constexpr unsigned int kMostWhileSending = 256u << 20;
    m_heardFromPeer |= n > 0;
    stop = numUnread() > kMostWhileSending || !received.append(data, n);
    if (stop) log.LogError("The server says too much before it has the whole request.");
    return true;
}
