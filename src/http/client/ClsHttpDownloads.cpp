/*
 * Downloads a URL into a file, into memory or into a hash, and reports the outcome as a bool with
 * the reason in the log. The file methods go through downloadInner, the resuming and the hashing
 * one through downloadTo with a target that takes the content as it arrives, and the plain memory
 * ones through quickRequestDb. Each way empties the last result, lets the engine fill it and then
 * judges its status, so checkContentCame belongs after the request and before the next one.
 */
#include <optional>

#include "core/base/MethodCall.h"
#include "core/codings/_clsEncode.h"
#include "core/files/FileSys.h"
#include "core/platform/Psdk.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/hash/HashState.h"
#include "http/client/ClsHttp.h"
#include "http/connection/HttpBodyTarget.h"
#include "http/connection/HttpConnectionRc.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"

namespace {

constexpr int kNotModified = 304;

// Goes on behind the bytes that are there, or replaces them once a whole new content has come.
class ResumingTarget : public HttpDownloadTarget {
  public:
    // The former size is taken here, so the buffer must not change between this and the start of
    // the download.
    explicit ResumingTarget(DataBuffer& data) : m_data(data), m_formerSize(data.getSize()) {}

    // Gives only what this download brought. With 1000 bytes there before and 500 appended, the
    // view starts at 1000 and is 500 long; after a replacement it starts at 0. The view borrows,
    // so the data must outlive it and keep its size.
    void getReceived(DataBuffer& view) const {
        const unsigned int start = m_continues ? m_formerSize : 0;
        view.borrowData(m_data.getDataAt2(start), m_data.getSize() - start);
    }

  private:
    _zvOutput* openContent(bool continues, LogBase&) override {
        m_continues = continues;
        // Continued content goes straight into the caller's buffer. Whole new content is collected
        // apart, so that the old bytes survive until it is complete.
        return &m_sink.emplace(continues ? &m_data : &m_replacement);
    }
    bool closeContent(bool whole, LogBase&) override {
        // Cuts off a continuation that broke off, so the caller has the former bytes and can
        // resume from the same point. A broken replacement never touched them, and the size is
        // right already.
        if (!whole) m_data.resize(m_formerSize);
        if (whole && !m_continues) m_data.takeData(m_replacement);
        return true;
    }

    DataBuffer& m_data;
    const unsigned int m_formerSize;
    DataBuffer m_replacement;
    std::optional<OutputDataBuffer> m_sink;
    // True from the start, so that without any content getReceived gives an empty view and not the
    // caller's old bytes.
    bool m_continues = true;
};

// Hashes the bytes as they pass and keeps a copy up to a limit, so a large download needn't stay
// in memory. Where no running state exists for the algorithm, everything is kept and finish hashes
// it in one go.
class HashingTarget : public HttpDownloadTarget, private _zvOutput {
  public:
    HashingTarget(int hashId, unsigned int mostKept) : m_hashId(hashId), m_mostKept(mostKept) {
        if (const HashAlgorithm* const algorithm = _zvHash::algorithmOf(hashId)) {
            m_state.emplace(*algorithm);
        } else {
            m_mostKept = UINT32_MAX;  // the few others take their input at once
        }
    }

    bool finish(DataBuffer& out) {
        Digest digest;
        if (!m_state) return _zvHash::doHash(kept.getData2(), kept.getSize(), m_hashId, out);
        m_state->finish(digest);
        // Only the first hashLen bytes of the digest belong to this algorithm.
        return out.append(digest.bytes, _zvHash::hashLen(m_hashId));
    }

    DataBuffer kept;  // all, or a little more than mostKept bytes

  private:
    _zvOutput* openContent(bool, LogBase&) override { return this; }
    bool _writeBytes(const char* bytes, unsigned int n, _zvIoParams&, LogBase&) override {
        if (m_state) m_state->add(bytes, n);
        // The size is tested before the append, so the copy ends above the limit: with a limit of
        // 1000 and blocks of 600 it stops at 1200. That excess lets keepBodyIfText recognise a
        // copy that may be cut short and leave it alone. Later blocks are still hashed, and count
        // as written.
        return kept.getSize() > m_mostKept || kept.append(bytes, n);
    }

    const int m_hashId;
    unsigned int m_mostKept;
    std::optional<HashState> m_state;
};

}  // namespace

bool ClsHttp::checkContentCame(LogBase& log) const {
    const int status = m_lastResult.getStatusCode();
    // Whole-number division lets 200 to 299 through, 206 for a partial content among them.
    if (status / 100 == 2 || status == 0) return true;  // 0: "about:blank", which no server was asked for
    if (checkLastStatus(log)) log.LogDataLong("responseStatus", status);
    if (m_lastResult.isRedirect()) return failWith(log, "The URL has moved, and FollowRedirects is off.");
    StringBuffer cause;
    cause.append_d("The server has answered without the content, with status %d.", status);
    if (status == kNotModified)
        cause.append(" It hasn't changed since the date or ETag in the request: RemoveRequestHeader takes that out.");
    return failWith(log, cause.getString());
}

// ---- Into files ----

bool ClsHttp::downloadInner(const XString& given, const XString& path, HttpConnectionRc::DownloadMode mode,
                            DataBuffer& errorBody, ProgressEvent* progress) {
    XString url;
    prepareUrl(given, kFixSlashes, url, m_log);
    clearLastResult();
    m_control.percentDoneOnReceive = true;
    const unsigned int startTick = Psdk::getTickCount();
    const bool ok = callEngine(progress, m_log, [&](SocketParams& params) {
        int64_t numAdded = 0;
        return HttpConnectionRc::a_httpDownload(url.getUtf8(), m_connPool, m_control, *this, path.getUtf8(), mode,
                                                m_lastResult, errorBody, numAdded, params, m_log);
    });
    m_log.LogElapsedMs("totalElapsedMs", startTick);
    if (ok) m_log.LogDataInt64("ContentLength", m_lastResult.responseHeader.getContentLength());
    const MimeHeader& fields = m_control.requestHeaders;
    // A 304 is a success only if the request carried a condition: the file in place is then
    // current. Without one, checkContentCame turns it into a failure.
    const bool isCurrent = m_lastResult.getStatusCode() == kNotModified &&
                           (fields.hasField("If-None-Match") || fields.hasField("If-Modified-Since"));
    return ok && (isCurrent || checkContentCame(m_log));
}

bool ClsHttp::download(const char* methodName, const XString& url, const XString& path,
                       HttpConnectionRc::DownloadMode mode, ProgressEvent* progress) {
    MethodCall call(*this, methodName);
    if (mode != HttpConnectionRc::kResumeFile) addNtlmAuthWarningIfNeeded(m_log);
    if (!m_connPool.sessionLogFilename.isEmpty()) m_log.LogDataX("sessionLogFilename", m_connPool.sessionLogFilename);
    XString directory;
    FileSys::getCurrentDir(directory);
    m_log.LogDataX("toLocalPath", path);
    m_log.LogDataX("currentWorkingDir", directory);
    DataBuffer errorBody;
    return call.ends(downloadInner(url, path, mode, errorBody, progress));
}

bool ClsHttp::Download(const XString& url, const XString& path, ProgressEvent* progress) {
    return download("Download", url, path, HttpConnectionRc::kReplaceFile, progress);
}

bool ClsHttp::DownloadAppend(const XString& url, const XString& path, ProgressEvent* progress) {
    return download("DownloadAppend", url, path, HttpConnectionRc::kAppendToFile, progress);
}

bool ClsHttp::ResumeDownload(const XString& url, const XString& path, ProgressEvent* progress) {
    return download("ResumeDownload", url, path, HttpConnectionRc::kResumeFile, progress);
}

// ---- Into memory ----

bool ClsHttp::DownloadBd(const XString& url, ClsBinData& out, ProgressEvent* progress) {
    MethodCall call(*this, "DownloadBd");
    // The buffer is handed over before the status is known, so after a failure it may hold the
    // server's error page.
    return call.ends(quickRequestDb("GET", url, out.m_data, progress, m_log) && checkContentCame(m_log));
}

bool ClsHttp::DownloadSb(const XString& url, const XString& charset, ClsStringBuilder& out, ProgressEvent* progress) {
    MethodCall call(*this, "DownloadSb");
    DataBuffer bytes;
    // The order matters: bytes of an error page or bytes still packed must not reach the
    // conversion.
    if (!quickRequestDb("GET", url, bytes, progress, m_log) || !checkContentCame(m_log) ||
        !m_lastResult.isUnpacked(m_log))
        return call.ends(false);
    // Appends to what the builder holds, and goes by the caller's charset, not by the one in the
    // response header.
    if (out.m_str.appendFromEncodingDb(bytes, charset.getUtf8(), &m_log)) return call.ends(true);
    m_log.LogError("The file downloaded successfully, but..");
    m_log.LogError("Failed to convert downloaded file from specified charset.");
    m_log.LogDataX("charset", charset);
    return call.ends(false);
}

bool ClsHttp::downloadTo(const XString& given, int64_t resumePoint, HttpDownloadTarget& target,
                         ProgressEvent* progress) {
    addNtlmAuthWarningIfNeeded(m_log);
    m_control.percentDoneOnReceive = true;
    clearLastResult();
    XString url;
    prepareUrl(given, kFixSlashes, url, m_log);
    const bool ok = callEngine(progress, m_log, [&](SocketParams& params) {
        return HttpConnectionRc::downloadTo(url.getUtf8(), resumePoint, target, m_connPool,
                                            {m_control, *this, m_lastResult, params, m_log});
    });
    // Runs after a failure too, so that the server's explanation can be read as the last response
    // body. An empty buffer changes nothing.
    keepBodyIfText(target.errorBody);
    return ok && checkContentCame(m_log);
}

bool ClsHttp::ResumeDownloadBd(const XString& url, ClsBinData& data, ProgressEvent* progress) {
    MethodCall call(*this, "ResumeDownloadBd");
    const unsigned int resumePoint = data.m_data.getSize();
    if (resumePoint > 0) m_log.LogDataUint32("resumePoint", resumePoint);
    ResumingTarget target(data.m_data);
    if (!downloadTo(url, resumePoint, target, progress)) return call.ends(false);
    DataBuffer received;
    target.getReceived(received);
    // Only the new part becomes the last response body, not the bytes from earlier calls.
    keepBodyIfText(received);
    return call.ends(true);
}

bool ClsHttp::DownloadHash(const XString& url, const XString& hashAlg, const XString& encoding, XString& out,
                           ProgressEvent* progress) {
    MethodCall call(*this, "DownloadHash");
    out.clear();
    m_log.LogDataX("hashAlg", hashAlg);
    m_log.LogDataX("encoding", encoding);
    XString algorithm(hashAlg.getUtf8()), encodingName(encoding.getUtf8());
    algorithm.trim2();
    encodingName.trim2();
    const int hashId = _zvHash::hashId(algorithm.getUtf8(), m_log);
    if (hashId < 0) return call.ends(false);
    // If the application wants response bodies kept, the limit is lifted and the copy is complete.
    HashingTarget target(hashId, m_keepResponseBody ? UINT32_MAX : kMostKeptUnasked);
    if (!downloadTo(url, 0, target, progress)) return call.ends(false);
    keepBodyIfText(target.kept);
    DataBuffer digest;
    return call.ends(target.finish(digest) && _clsEncode(encodingName).encodeBinary(digest, out, false, m_log));
}
