// Reading the REST object's responses.
#include "core/log/LogNull.h"
#include "core/streams/OutputDataBuffer.h"
#include "http/AbortWatch.h"
#include "http/connection/HttpConnectionRc.h"
#include "http/EventCall.h"
#include "http/response/GunzipOutput.h"
#include "http/rest/ClsRest.h"
#include "http/rest/ClsUrl.h"
#include "http/rest/EventStreamOutput.h"
#include "http/rest/ResponseText.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"
#include "objects/stream/ClsStream.h"
#include "objects/stream/OutputStream.h"

namespace {

// Ends the wait for events when their reader closes the stream.
class StreamWatch : public AbortWatch {
  public:
    // Keeps a reference only, so the stream has to outlive the watch; in readEvents both last for
    // the one call.
    StreamWatch(const ClsStream& stream, ProgressMonitor* outer, int percentScale, LogBase& log)
        : AbortWatch(outer, percentScale, log), m_stream(stream) {}

  private:
    bool wantsToStop() override { return m_stream.get_IsWriteClosed(); }
    const ClsStream& m_stream;
};

}  // namespace

// ---- The header ----

int ClsRest::readResponseHeader(SocketParams& params, LogBase& log) {
    // fullRequestGetResponse calls in here with this lock already held, so the lock has to be
    // re-entrant.
    CritSecExitor lock(this);
    // A header is read once for each request. The stage moves on below whether the read works or
    // not, so a second call ends here with -1.
    if (m_stage != Stage::kAwaitsHeader) {
        log.LogError("No request awaits a response.");
        return -1;
    }
    const bool ok = m_connection->readFinalResponseHeader({m_control, *this, m_result, params, log});
    m_stage = ok ? Stage::kAwaitsBody : Stage::kIdle;
    // Leaves nothing of a header that failed halfway for the getters to report.
    if (!ok) m_result.clearHttpResult();
    return ok ? m_result.getStatusCode() : -1;
}

int ClsRest::ReadResponseHeader(ProgressEvent* event) {
    EventCall call(*this, "ReadResponseHeader", event);
    const int status = readResponseHeader(call.params, call.log);
    // Only -1 means failure, so a 404 or a 500 that was read in full counts as a successful call.
    call.end(status >= 0);
    return status;
}

void ClsRest::get_ResponseStatusText(XString& out) const {
    out.clear();
    m_result.responseHeader.getStatusText(out.getUtf8Sb_rw());
}

void ClsRest::get_ResponseHeader(XString& out) const {
    LogNull quiet;
    out.clear();
    m_result.responseHeader.getHeaderUtf8(out.getUtf8Sb_rw(), quiet);
}

bool ClsRest::ResponseHdrName(int index, XString& out) {
    EventCall call(*this, "ResponseHdrName");
    out.clear();
    return call.end(m_result.responseHeader.GetHeaderName(index, out.getUtf8Sb_rw()) ||
                    notFoundAt(call.log, "header field", index));
}

bool ClsRest::ResponseHdrValue(int index, XString& out) {
    EventCall call(*this, "ResponseHdrValue");
    out.clear();
    return call.end(m_result.responseHeader.GetHeaderValue(index, out.getUtf8Sb_rw()) ||
                    notFoundAt(call.log, "header field", index));
}

bool ClsRest::ResponseHdrByName(const XString& name, XString& out) {
    EventCall call(*this, "ResponseHdrByName");
    out.clear();
    return call.end(m_result.responseHeader.getHeaderFieldUtf8(name.getUtf8(), out.getUtf8Sb_rw()) ||
                    notFound(call.log, "header field", name.getUtf8()));
}

ClsUrl* ClsRest::RedirectUrl() {
    EventCall call(*this, "RedirectUrl");
    LogNull quiet;  // a query may hold secrets
    StringBuffer location, text;
    m_result.responseHeader.getHeaderFieldUtf8("Location", location);
    // A Location may be a relative reference, which means something only beside the URL of the
    // request. Without the field `text` stays empty, and the parse below judges that.
    if (location.getSize() > 0) HttpResult::newLocationUtf8(m_url, location, text, quiet);
    ClsUrl* const url = ClsUrl::createNewCls();
    // On success the new object passes to the caller. A null `url`, from a failed allocation, ends
    // the call without the log message, as && stops before it.
    if (call.end(url && (url->parseUrl(text.getString(), quiet) ||
                         failWith(call.log, "The last response has no Location that names a URL."))))
        return url;
    if (url) url->deleteSelf();
    return nullptr;
}

// ---- The body ----

bool ClsRest::reachBody(SocketParams& params, LogBase& log) {
    // A caller may skip ReadResponseHeader: a header that is still due is read here first. Once
    // the stage is kAwaitsBody this passes without touching the connection, so readIntoStream can
    // call it ahead of readBody.
    if (m_stage == Stage::kAwaitsHeader) return readResponseHeader(params, log) >= 0;
    return m_stage == Stage::kAwaitsBody || failWith(log, "There is no response body to read.");
}

// Every way of reading a body ends here, and they differ only in the sink. Bytes go from the
// connection through `gunzip`, if the header names gzip codings, and then to `sink`.
bool ClsRest::readBody(_zvOutput& sink, SocketParams& params, LogBase& log) {
    if (!reachBody(params, log)) return false;
    const bool isUpgraded = m_result.getStatusCode() == 101;
    // Set before the first byte is read, so a body that fails halfway can't be asked for again:
    // the next call stops in reachBody. After a 101 no body is read, the sink gets nothing and the
    // connection is left as it is.
    m_stage = isUpgraded ? Stage::kUpgraded : Stage::kIdle;
    if (isUpgraded) return true;
    const int numCodings = m_result.responseHeader.numGzipCodings();
    const bool isPacked = numCodings > 0;
    GunzipOutput gunzip(sink, 0, numCodings);
    // The response to a HEAD request has no body, whatever its header says of a length, so waiting
    // for one would hang or take bytes of the next response.
    if (!m_isHead && !m_connection->readResponseBody(m_control, m_result, isPacked ? gunzip : sink, false, params, log))
        return failWith(log, "Failed to read response body.");
    m_connection->checkCloseConnection(false, m_result, params.m_progressMonitor, log);
    // The end of the compressed data shows only after the last byte has come, so success has to
    // wait for finish().
    return !isPacked || gunzip.finish(params, log) || failWith(log, "Failed to ungzip response body.");
}

bool ClsRest::readBytes(DataBuffer& out, SocketParams& params, LogBase& log) {
    out.clear();
    OutputDataBuffer sink(&out);
    if (readBody(sink, params, log)) return true;
    // Drops the part that came before the failure, so callers get the whole body or none of it.
    out.clear();
    return false;
}

bool ClsRest::readText(XString& out, SocketParams& params, LogBase& log) {
    out.clear();
    DataBuffer bytes;
    return readBytes(bytes, params, log) && takeResponseText(bytes, m_result, out, log);
}

// Passes the body on to `sink` through EventStreamOutput, which raises the events on the way.
// Compressed events work too, since readBody puts its gunzip step in front of the sink that it is
// given.
bool ClsRest::readEvents(ClsStream& stream, _zvOutput& sink, SocketParams& params, LogBase& log) {
    StreamWatch watch(stream, params.m_progressMonitor, get_PercentDoneScale(), log);
    // The read gets parameters with the watch's monitor instead of the caller's, so that closing
    // the stream can end a wait for the next event.
    SocketParams watched(&watch.monitor);
    EventStreamOutput events(sink);
    // Event streams may have no end of their own. A reader that closes the stream has had enough,
    // so the read that breaks off for it counts as success.
    return readBody(events, watched, log) || stream.get_IsWriteClosed();
}

bool ClsRest::readIntoStream(ClsStream& stream, bool setCharset, SocketParams& params, LogBase& log) {
    // The header has to be here before the body is read, since the charset and the choice between
    // events and plain bytes both come from it. A failure doesn't return at once: the stream still
    // has to be finished below.
    bool ok = stream.setupForOutputDriven(true, log) && reachBody(params, log);
    if (ok) {
        StringBuffer charset;
        m_result.responseHeader.getCharset(charset);
        if (setCharset && charset.getSize() > 0) stream.put_StringCharset(XString(charset.getString()));
        OutputStream sink(&stream);
        ok = m_result.responseHeader.isEventStream() ? readEvents(stream, sink, params, log)
                                                     : readBody(sink, params, log);
    }
    if (!stream.hasSink()) return stream.finalizeOutputDriven(ok, log);
    // The sink stays open for later responses. After a failure a file that nothing was written to stays as it was.
    return (ok || stream.get_NumSent() > 0) && stream.flushSink(log) && ok;
}

// Expects one of `text` and `bytes` to be set, and uses `text` if both are. A status from the
// first to the last streamed one, both included, sends the body to the stream, while other
// responses are returned as usual.
bool ClsRest::readFullResponse(XString* text, DataBuffer* bytes, SocketParams& params, LogBase& log) {
    const int status = m_result.getStatusCode();
    if (!m_responseStream || status < m_firstStreamedStatus || status > m_lastStreamedStatus)
        return text ? readText(*text, params, log) : readBytes(*bytes, params, log);
    const bool ok = readIntoStream(*m_responseStream, m_setsStreamCharset, params, log);
    // The body went to the stream, so the text tells only how that ended. With `bytes` the buffer
    // is left untouched.
    if (text) text->setFromUtf8(ok ? "OK" : "FAIL");
    return ok;
}

bool ClsRest::ReadRespBodyBinary(DataBuffer& out, ProgressEvent* event) {
    EventCall call(*this, "ReadRespBodyBinary", event);
    return call.end(readBytes(out, call.params, call.log));
}

bool ClsRest::ReadRespBd(ClsBinData& out, ProgressEvent* event) {
    EventCall call(*this, "ReadRespBd", event);
    return call.end(readBytes(out.m_data, call.params, call.log));
}

bool ClsRest::ReadRespBodyString(XString& out, ProgressEvent* event) {
    EventCall call(*this, "ReadRespBodyString", event);
    return call.end(readText(out, call.params, call.log));
}

// Does without an EventCall: it takes the lock, builds the monitor from the object's settings and
// logs to the caller's log.
bool ClsRest::readRespBodyString(XString& out, ProgressEvent* event, LogBase& log) {
    CritSecExitor lock(this);
    ProgressMonitorPtr monitor(event, m_heartbeatMs, m_percentDoneScale, 0);
    SocketParams params(monitor.getPm());
    return readText(out, params, log);
}

bool ClsRest::ReadRespSb(ClsStringBuilder& out, ProgressEvent* event) {
    EventCall call(*this, "ReadRespSb", event);
    return call.end(readText(out.m_str, call.params, call.log));
}

bool ClsRest::ReadRespBodyStream(ClsStream& stream, bool setCharset, ProgressEvent* event) {
    EventCall call(*this, "ReadRespBodyStream", event);
    return call.end(readIntoStream(stream, setCharset, call.params, call.log));
}

bool ClsRest::fullRequestGetResponse(bool headOnly, XString& out, SocketParams& params, LogBase& log) {
    CritSecExitor lock(this);
    out.clear();
    // With `headOnly` the body stays unread and the stage stays kAwaitsBody, so a later call can
    // still fetch it.
    return readResponseHeader(params, log) >= 0 && (headOnly || readFullResponse(&out, nullptr, params, log));
}

// A negative status names a range by its trailing zeros: -200 covers 200 to 299, -210 covers 210
// to 219, and -404 just 404. A status of 0 or more stands for itself.
bool ClsRest::SetResponseBodyStream(int status, bool setCharset, ClsStream& stream) {
    EventCall call(*this, "SetResponseBodyStream");
    // Holds a share of the stream until another one replaces it or ClearResponseBodyStream drops
    // it; reading a response doesn't use it up.
    m_responseStream = ClsRef<ClsStream>::sharing(&stream);
    m_setsStreamCharset = setCharset;
    // Widened before the sign changes, as the lowest int has no positive counterpart in an int.
    m_firstStreamedStatus = status < 0 ? -int64_t{status} : status;
    m_lastStreamedStatus = m_firstStreamedStatus;
    // Hundreds are tested first, because -200 is a multiple of 10 as well and would otherwise
    // cover only 200 to 209.
    if (status < 0 && status % 100 == 0) {
        m_lastStreamedStatus += 99;
    } else if (status < 0 && status % 10 == 0) {
        m_lastStreamedStatus += 9;
    }
    return call.end(true);
}

void ClsRest::ClearResponseBodyStream() {
    EventCall call(*this, "ClearResponseBodyStream");
    m_responseStream = nullptr;
    call.end(true);
}
