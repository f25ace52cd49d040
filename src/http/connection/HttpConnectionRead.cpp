#include <algorithm>
#include <initializer_list>
#include <string_view>

#include "core/log/LogContextExitor.h"
#include "core/progress/PercentPause.h"
#include "core/streams/OutputDataBuffer.h"
#include "core/strings/chars/HexDigit.h"
#include "http/connection/HttpConnectionRc.h"
#include "http/HttpControl.h"
#include "http/HttpText.h"
#include "http/response/GunzipOutput.h"
#include "http/response/HttpResult.h"
#include "net/tcp/ZelvaneSocket.h"

namespace {

constexpr unsigned int kMostHeaderBytes = 1 << 20;
constexpr unsigned int kLongestSizeLine = 8192;
constexpr int kMostInterimResponses = 32;
constexpr int kContinueTimeoutMs = 1000;  // many servers never say that the body may come

// Behind the empty line; 0 when there is none from that place on.
size_t findHeaderEnd(std::string_view text, size_t from) {
    for (size_t at = text.find('\n', from); at != text.npos; at = text.find('\n', at + 1)) {
        if (text.substr(at + 1, 1) == "\n") return at + 2;
        if (text.substr(at + 1, 2) == "\r\n") return at + 3;
    }
    return 0;
}

bool parseChunkSize(std::string_view line, int64_t& size) {
    size_t at = std::min(line.find_first_not_of(" \t"), line.size());
    if (line.substr(at, 2) == "0x" || line.substr(at, 2) == "0X") at += 2;
    const size_t first = at;
    for (size = 0; at < line.size() && hexDigitValue(line[at]) >= 0; ++at) {
        if (size > INT64_MAX / 16) return false;
        size = size * 16 + hexDigitValue(line[at]);
    }
    return at > first && (at == line.size() || line[at] == ';' || line[at] == ' ' || line[at] == '\t');
}

// A server that speaks nothing else begins with its settings, on stream 0.
bool beginsAsHttp2(std::string_view received) {
    constexpr char kSettings = 4;
    return received.size() >= 9 && received[0] == 0 && received[3] == kSettings &&
           received.substr(5, 4) == std::string_view("\0\0\0\0", 4);
}

// An alert, in answer to a request that isn't encrypted.
bool beginsAsTls(std::string_view received) { return received.substr(0, 2) == "\x15\x03"; }

bool checkPacking(const HttpResponseHeader& header, LogBase& log) {
    const bool isCoded = header.hasHeaderField("Transfer-Encoding");
    for (const char* coding : {"gzip", "x-gzip", "deflate", "compress", "x-compress"}) {
        if (isCoded && header.listsToken("Transfer-Encoding", coding))
            return failWith(log, "The response was packed for its transfer, though nobody asked for that.");
    }
    return header.numGzipCodings() <= GunzipOutput::kMostCodings ||
           failWith(log, "The response was packed more often than anybody does it.");
}

void tell(ProgressMonitor* monitor, const char* text) {
    if (monitor) monitor->progressInfo("HttpInfo", text);
}

}  // namespace

void HttpConnectionRc::dropReceived() {
    received.clear();
    m_numRead = 0;
}

// At least one more byte. A time-out of 0 is none.
bool HttpConnectionRc::receiveMore(unsigned int timeoutMs, SocketParams& params, LogBase& log) {
    if (numUnread() == 0) {
        received.clear();
    } else {
        received.removeHead(m_numRead);
    }
    m_numRead = 0;
    Socket2* const layer = socket.getSock2_careful();
    if (!layer) {
        params.m_fatalError = true;
        return false;
    }
    const PercentPause pause(params.m_progressMonitor);
    bool eof = false, ok;
    if (layer->getRumAlreadyBufferedSize() > 0) {
        ok = layer->takeRumBuffered(received);
    } else {
        const unsigned int waitMs = timeoutMs ? timeoutMs : INT32_MAX;  // there 0 doesn't wait
        ok = socket.rumReceiveBytes(received, ZelvaneSocket::kBulkChunk, waitMs, eof, params, log);
    }
    m_heardFromPeer |= ok;
    returnAfterReceive(params);
    return ok;
}

// ---- The header ----

bool HttpConnectionRc::failHeaderRead(const HttpControl& control, OnSilence onSilence, SocketParams& params,
                                      LogBase& log) {
    readHeaderFailed = true;
    noteLoss(params);
    if (params.hasOnlyTimeout()) {
        if (onSilence == kStayOpenOnSilence) return false;
        StringBuffer message, hint;
        message.append_d("The server did not respond in %d milliseconds.", control.ReadTimeoutMs);
        log.LogError(message.getString());
        hint.append3("Try increasing the value of your ", control.timeoutProperty, " property.");
        log.LogError(hint.getString());
    } else {
        log.LogError("Failed to read response header.");
        params.logSocketResults("readResponseHeader", log);
        ZelvaneSocket::logWhyNothingCame(params, 0, log);
    }
    quickCloseHttpConnection(params.m_progressMonitor, log, Farewell::kNone);
    StringBuffer first, shown;
    first.appendN(unread(), std::min(numUnread(), 2000u));
    first.replaceNullsWithSpaces();
    MimeField::appendMaskedHeader(first.getString(), shown);
    if (shown.getSize() > 0) log.LogDataQP_sb("receivedBytesQP", shown);
    if (first.containsSubstring("Unexpected HTTP/1.x request") || beginsAsHttp2({unread(), numUnread()}))
        log.LogInfo("This server or URL expects an HTTP/2 request.  Zelvane does not yet support HTTP/2.");
    dropReceived();
    return false;
}

bool HttpConnectionRc::readResponseHeader(const HttpControl& control, DataBuffer& header, SocketParams& params,
                                          LogBase& log, OnSilence onSilence) {
    LogContextExitor context(log, "readResponseHeader");
    header.clear();
    readHeaderFailed = false;
    size_t length = 0;
    for (size_t searched = 0;;) {
        length = findHeaderEnd({unread(), numUnread()}, searched);
        if (m_headerBytes + (length ? length : numUnread()) > kMostHeaderBytes) {
            log.LogError("The response header is too large.");
            params.initFlags();
            return failHeaderRead(control, kCloseOnSilence, params, log);
        }
        if (length) break;
        if (beginsAsTls({unread(), numUnread()})) {
            log.LogData("cause", "The server wants TLS on this port: the URL has to begin with https://");
            return failHeaderRead(control, kCloseOnSilence, params, log);
        }
        searched = std::max(numUnread(), 2u) - 2;
        const int timeoutMs = onSilence == kStayOpenOnSilence ? kContinueTimeoutMs : control.ReadTimeoutMs;
        if (!receiveMore(timeoutMs, params, log)) return failHeaderRead(control, onSilence, params, log);
    }
    const auto n = static_cast<unsigned int>(length);
    header.append(unread(), n);
    m_numRead += n;
    m_headerBytes += n;
    if (log.m_verboseLogging || params.m_progressMonitor) {
        StringBuffer text;
        text.append(header);
        if (log.m_verboseLogging) logMaskedHeader("responseHdr", text, log);
        if (params.m_progressMonitor) params.m_progressMonitor->progressInfo("ResponseHeader", text.getString());
    }
    return !header.isIncomplete();
}

bool HttpConnectionRc::readOneHeader(const HttpCall& call, OnSilence onSilence) {
    ProgressMonitor* const monitor = call.params.m_progressMonitor;
    HttpResponseHeader& parsed = call.result.responseHeader;
    DataBuffer header;
    parsed.clearResponseHeader();
    if (!readResponseHeader(call.control, header, call.params, call.log, onSilence)) return false;
    StringBuffer text;
    if (!parsed.setRhFromDb(header, call.log)) {
        text.append(header);
        call.log.LogError("Failed to set response header.");
        logMaskedHeader("responseHeader", text, call.log);
        quickCloseHttpConnection(monitor, call.log, Farewell::kNone);
        return false;
    }
    m_savedCookies |= checkSaveCookies(call.result, origin.host.getString(), call.control, call.log, monitor);
    if (monitor) monitor->progressInfoInt("HttpStatusCode", parsed.getStatusCode());
    parsed.getStatusText(text);
    call.log.LogDataLong("statusCode", parsed.getStatusCode());
    call.log.LogDataSb("statusText", text);
    return true;
}

bool HttpConnectionRc::readFinalResponseHeader(const HttpCall& call) {
    for (int skipped = 0; skipped <= kMostInterimResponses; ++skipped) {
        if (!readOneHeader(call, kCloseOnSilence)) return false;
        if (!call.result.isInterim()) return true;
    }
    quickCloseHttpConnection(call.params.m_progressMonitor, call.log, Farewell::kNone);
    return failWith(call.log, "The server sends interim responses without end.");
}

// False when the connection has failed. Else the result has status 100, none after silence, or the final response.
bool HttpConnectionRc::awaitContinue(const HttpCall& call) {
    LogContextExitor context(call.log, "expect100Continue");
    ProgressMonitor* const monitor = call.params.m_progressMonitor;
    tell(monitor, "Begin reading 100-continue response.");
    fireHttpEndSend(true, monitor);
    fireHttpBeginReceive(monitor);
    for (int skipped = 0; skipped <= kMostInterimResponses; ++skipped) {
        if (!readOneHeader(call, kStayOpenOnSilence)) {
            if (m_isOpen) call.log.LogInfo("Failed to receive the 100-continue response, continuing anyway...");
            return m_isOpen;
        }
        if (call.result.getStatusCode() == 100 || !call.result.isInterim()) return true;
    }
    return true;
}

// ---- The body ----

class HttpConnectionRc::BodyReader {
  public:
    BodyReader(HttpConnectionRc& connection, const HttpControl& control, _zvOutput* sink, SocketParams& params,
               LogBase& log)
        : m_connection(connection),
          m_control(control),
          m_sink(sink),
          m_params(params),
          m_log(log),
          m_monitor(params.m_progressMonitor) {}

    bool readFixed(int64_t length) {
        if (!admit(length) || !reserve(length)) return false;
        m_countsProgress = m_monitor && m_control.percentDoneOnReceive && length > 0;
        if (m_countsProgress)
            m_monitor->progressReset(std::min(length, INT64_MAX / 2) + m_monitor->m_resumeAmount, m_log);
        return pass(length) || failWith(m_log, "Failed to read response body to output.");
    }

    bool readChunkedResponse() {
        LogContextExitor context(m_log, "readChunkedResponse");
        tell(m_monitor, "Reading chunked response.");
        if (ProgressEvent* events = m_monitor ? m_monitor->getProgEvent_CAREFUL() : nullptr) events->pevHttpChunked();
        for (std::string_view line;;) {
            int64_t size = 0;
            if (!readLine(kLongestSizeLine, line) || !parseChunkSize(line, size))
                return failWith(m_log, "Failed to get next chunk size.");
            if (m_monitor) m_monitor->progressInfoInt64("ChunkSize", size);
            if (size == 0) return skipTrailers();
            if (!admit(size)) return refuseChunk(size);
            if (!pass(size)) return failWith(m_log, "Failed to read chunk data.");
            if (!readLine(2, line) || !line.empty())
                return failWith(m_log, m_params.hasAnyError() ? "Failed to read trailing CRLF after chunk."
                                                              : "chunk response error 2");
        }
    }

    // Where the server hasn't said that it will close, some never do: a short silence ends the body then.
    bool readUntilClose(bool isAnnounced) {
        constexpr int kShortSilenceMs = 5000;
        m_log.LogInfo("Non-chunked response with no Content-Length.");
        m_log.LogInfo(
            "For servers that send responses with no Content-Length, try adding the \"Connection: close\" header by "
            "calling SetRequestHeader(\"Connection\",\"close\")");
        LogContextExitor context(m_log, "readingUntilServerClosesConnection");
        m_log.LogInfo("Any errors reported within this context are not actual errors...");
        int timeoutMs = m_control.ReadTimeoutMs;
        if (!isAnnounced && !m_log.hasOption("WaitForHttpServerToCloseSocket") &&
            (timeoutMs <= 0 || timeoutMs > kShortSilenceMs))
            timeoutMs = kShortSilenceMs;
        do {
            if (!admit(m_connection.numUnread()) || !pass(m_connection.numUnread())) return false;
        } while (m_connection.receiveMore(timeoutMs, m_params, m_log));
        if (m_params.hasOnlyTimeout()) return !isAnnounced;
        return m_params.m_connectionClosed && !m_params.m_fatalError && !m_params.m_aborted &&
               m_params.m_socketErrorKind == SocketParams::kNoError;
    }

  private:
    bool admit(int64_t n) {
        m_admitted += static_cast<uint64_t>(n);
        if (m_control.MaxResponseSize == 0 || m_admitted <= m_control.MaxResponseSize) return true;
        m_log.LogError("Response body larger than MaxResponseSize property set by application.");
        m_log.LogDataInt64("MaxResponseSize", static_cast<int64_t>(m_control.MaxResponseSize));
        return false;
    }

    bool refuseChunk(int64_t size) {
        m_log.LogDataInt64("maxContentLength", static_cast<int64_t>(m_control.MaxResponseSize));
        m_log.LogDataInt64("receivedSoFar", static_cast<int64_t>(m_admitted - static_cast<uint64_t>(size)));
        return failWith(m_log, "Chunked response is too large.");
    }

    bool reserve(int64_t length) {
        constexpr int64_t kMostOnTrust = 64 << 20;
        if (!m_sink || m_sink->getOutputKind() != _zvOutput::kMemory) return true;
        if (length > UINT32_MAX) {
            m_log.LogDataInt64("responseSize", length);
            return failWith(m_log, "Response is too large for memory.");
        }
        return length == 0 ||
               static_cast<OutputDataBuffer*>(m_sink)->ensureBuffer(
                   static_cast<unsigned int>(std::min(length, kMostOnTrust))) ||
               failWith(m_log, "Failed to allocate memory for HTTP response data.");
    }

    bool receive() { return m_connection.receiveMore(m_control.ReadTimeoutMs, m_params, m_log); }

    bool pass(int64_t length) {
        while (length > 0) {
            if (m_connection.numUnread() == 0 && !receive()) return false;
            const auto n = static_cast<unsigned int>(std::min<int64_t>(length, m_connection.numUnread()));
            if (m_sink && !m_sink->writeBytes(m_connection.unread(), n, m_params, m_log)) return false;
            m_connection.m_numRead += n;
            length -= n;
            if (m_countsProgress && m_monitor->consumeProgress(n, m_log)) {
                m_log.LogData("cause", "Stopped by the application.");
                m_params.m_aborted = true;
                return false;
            }
        }
        return true;
    }

    // Without its CR LF; good until the next read.
    bool readLine(size_t most, std::string_view& line) {
        for (size_t searched = 0;;) {
            line = std::string_view(m_connection.unread(), std::min<size_t>(m_connection.numUnread(), most));
            if (const size_t end = line.find('\n', searched); end != line.npos) {
                m_connection.m_numRead += static_cast<unsigned int>(end + 1);
                if (end == 0 || line[end - 1] != '\r') return false;
                line = line.substr(0, end - 1);
                return true;
            }
            searched = line.size();
            if (searched == most || !receive()) return false;
        }
    }

    bool skipTrailers() {
        unsigned int& used = m_connection.m_headerBytes;
        for (std::string_view line; readLine(kMostHeaderBytes - used, line);
             used += static_cast<unsigned int>(line.size() + 2)) {
            if (line.empty()) return true;
        }
        return failWith(m_log, "Failed to read the end of the chunked response.");
    }

    HttpConnectionRc& m_connection;
    const HttpControl& m_control;
    _zvOutput* const m_sink;  // null: the bytes are dropped
    SocketParams& m_params;
    LogBase& m_log;
    ProgressMonitor* const m_monitor;
    uint64_t m_admitted = 0;
    bool m_countsProgress = false;
};

bool HttpConnectionRc::readResponseBody(const HttpControl& control, const HttpResult& result, _zvOutput& sink,
                                        bool discard, SocketParams& params, LogBase& log) {
    const HttpResponseHeader& header = result.responseHeader;
    const int status = header.getStatusCode();
    if (status < 200 || status == 204 || status == 304) return true;
    LogContextExitor context(log, "readResponseBody");
    ProgressMonitor* const monitor = params.m_progressMonitor;
    if (log.m_verboseLogging && !header.hasContentLength())
        log.LogInfo(header.isChunked() ? "Response is chunked." : "Response has no content-length.");
    if (monitor && header.hasContentLength())
        monitor->progressInfoInt64("ResponseContentLength", header.getContentLength());
    tell(monitor, "Begin reading response body...");

    if (!discard && !checkPacking(header, log)) {
        quickCloseHttpConnection(monitor, log, Farewell::kNone);
        return false;
    }
    BodyReader reader(*this, control, discard ? nullptr : &sink, params, log);
    bool ok = true;
    if (header.hasContentLength() && header.hasHeaderField("Transfer-Encoding")) m_mustClose = true;
    if (header.isChunked()) {
        ok = reader.readChunkedResponse();
    } else if (header.hasBadContentLength()) {
        ok = failWith(log, "The response has an invalid Content-Length.");
    } else if (header.hasContentLength()) {
        ok = reader.readFixed(header.getContentLength());
    } else {
        m_mustClose = true;
        const bool announcesClose = result.announcesClose();
        // The page of a redirect isn't worth a long wait.
        if (status < 300 || announcesClose)
            ok = reader.readUntilClose((announcesClose && !result.isRedirect()) || header.isEventStream());
    }
    if (!ok) {
        params.logSocketResults("readResponseBody", log);
        ZelvaneSocket::logWhyNothingCame(params, static_cast<unsigned int>(control.ReadTimeoutMs), log);
        quickCloseHttpConnection(monitor, log, Farewell::kNone);
    }
    return ok;
}

// ---- After the response ----

void HttpConnectionRc::checkCloseConnection(bool force, const HttpResult& result, ProgressMonitor* monitor,
                                            LogBase& log) {
    const HttpResponseHeader& header = result.responseHeader;
    if (result.announcesClose() || (route == HttpRoute::kForwarded && header.listsToken("Proxy-Connection", "close"))) {
        log.LogInfo("Response includes connection:close header (or proxy-connection:close header)");
        tell(monitor, "Connection:close header is present (or proxy-connection:close header)");
        cleanCloseHttpConnection(false, 0, monitor, log);
    } else if (force || m_mustClose || numUnread() > 0 || header.getStatusCode() == 101) {
        quickCloseHttpConnection(monitor, log);
    }
}

bool HttpConnectionRc::checkRequiredContentType(const HttpControl& control, const HttpResult& result,
                                                ProgressMonitor* monitor, LogBase& log) {
    if (control.RequiredContentType.getSize() == 0) return true;
    StringBuffer required(control.RequiredContentType), actual;
    result.responseHeader.getHeaderFieldUtf8("Content-Type", actual);
    for (StringBuffer* type : {&required, &actual}) {
        type->chopAtFirstChar(';');
        type->trim2();
    }
    if (required.equalsIgnoreCase(actual)) return true;
    log.LogError("Content-Type does not match the required content type");
    log.LogDataSb("requiredContentType", required);
    log.LogDataSb("receivedContentType", actual);
    quickCloseHttpConnection(monitor, log, Farewell::kNone);
    return false;
}
