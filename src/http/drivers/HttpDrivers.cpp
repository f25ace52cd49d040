#include <cstring>
#include <memory>

#include "core/files/FileSys.h"
#include "core/files/StandIn.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/PartOutput.h"
#include "crypto/hash/_zvHash.h"
#include "http/client/_clsHttp.h"
#include "http/client/Temporarily.h"
#include "http/connection/HttpBodyTarget.h"
#include "http/drivers/HttpPasses.h"
#include "http/HttpText.h"
#include "http/request/_zvHttpRequest.h"
#include "net/url/UrlObject.h"
#include "objects/files/LocalPaths.h"

// The three kinds of request: quick ones, full ones and downloads.

namespace {

bool unpack(HttpBodyTarget& target, const HttpCall& call) {
    DataBuffer* const body = target.memory();
    return !body || HttpConnectionRc::checkUngzipResponse(call.control, *body, call.result,
                                                          call.params.m_progressMonitor, call.log);
}

void logErrorBody(const char* label, const DataBuffer& body, const HttpCall& call) {
    const int status = call.result.getStatusCode();
    if (status < 400) return;
    StringBuffer text;
    text.append(body);
    logErrorBody(label, status, text, call.log);
}

class QuickPasses : public HttpPasses {
  public:
    QuickPasses(Kind kind, const UrlObject& url, const char* verbText, HttpBodyTarget& target, HttpConnPool& pool,
                const HttpCall& call)
        : HttpPasses(kind, pool, call), m_url(&url), m_verb(verbText), m_target(target) {}

    bool run() {
        m_call.control.takeLoginFromUrl(*m_url, m_call.log);
        return HttpPasses::run(HttpOrigin(*m_url));
    }

  private:
    bool exchange(HttpConnectionRc& connection, bool) override {
        if (DataBuffer* body = m_target.memory()) body->clear();
        if (ProgressMonitor* monitor = m_call.params.m_progressMonitor)
            monitor->m_resumeAmount = m_call.control.ResumePoint;
        return connection.quickHttpRequest(*m_url, verb(), m_target, m_call);
    }
    const char* verb() const override { return m_verb.getString(); }
    void getUrl(StringBuffer& out) const override { out = m_url->m_url; }
    bool moveTo(const StringBuffer& url, const UrlObject&, const char* newVerb) override {
        if (newVerb) m_verb.setString(newVerb);
        m_url = &m_redirected;
        return m_redirected.loadUrlUtf8(url.getString(), m_call.log);
    }
    bool decodeFinalResponse() override {
        if (!unpack(m_target, m_call)) return false;
        if (const DataBuffer* body = m_target.memory()) logErrorBody("errResponseBody", *body, m_call);
        return true;
    }

    const UrlObject* m_url;
    UrlObject m_redirected;
    StringBuffer m_verb;
    HttpBodyTarget& m_target;
};

class FullPasses : public HttpPasses {
  public:
    FullPasses(_zvHttpRequest& request, DataBuffer& body, HttpConnPool& pool, const HttpCall& call)
        : HttpPasses(kFull, pool, call),
          m_request(request),
          m_ownVerb(request.verb),
          m_ownPath(request.path),
          m_body(body),
          m_target(body, call.control.StreamResponseBodyPath.getString()) {}

    ~FullPasses() override {
        m_request.verb = m_ownVerb;
        m_request.path = m_ownPath;
    }

  private:
    bool exchange(HttpConnectionRc& connection, bool authOnly) override {
        m_body.clear();
        return connection.fullHttpRequest(m_origin, m_request, authOnly, m_target, m_call);
    }
    const char* verb() const override { return m_request.verb.getString(); }
    void getUrl(StringBuffer& out) const override {
        HttpRequestBuilder::composeUrl(m_origin.host.getString(), m_origin.port, m_origin.tls,
                                       m_request.path.getString(), out);
    }

    bool moveTo(const StringBuffer&, const UrlObject& url, const char* newVerb) override {
        m_request.path.clear();
        url.getPathWithExtra(m_request.path);
        if (newVerb) m_request.setRequestVerb(newVerb);
        return true;
    }

    bool decodeFinalResponse() override {
        if (!unpack(m_target, m_call)) return failWith(m_call.log, "Failed to ungzip response body.");
        logErrorBody("errResponseBody3", m_body, m_call);
        return true;
    }

    _zvHttpRequest& m_request;
    const StringBuffer m_ownVerb, m_ownPath;
    DataBuffer& m_body;
    HttpMemoryTarget m_target;
};

class FileTarget : public HttpDownloadTarget {
  public:
    FileTarget(const XString& path, const char* source, bool appends, const HttpResponseHeader& header)
        : part(path, source), m_appends(appends), m_header(header) {
        m_path.copyFromX(path);
        m_keepsPacked = path.endsWithUtf8(".gz", true) || path.endsWithUtf8(".tgz", true);
    }
    bool keepsPacked() const { return m_keepsPacked; }
    int64_t bytesAdded() const {
        return static_cast<int64_t>(m_appended ? m_appended->getByteCount64() : part.getByteCount64());
    }

    PartOutput part;  // unless it appends

  private:
    _zvOutput* openContent(bool continues, LogBase& log) override {
        if (!m_appends) return continues || part.begin(HttpContentVersion(m_header).toText(), log) ? &part : nullptr;
        m_wasThere = FileSys::fileExistsUtf8(m_path.getUtf8(), nullptr, nullptr);
        m_appended.reset(OutputFile::openForAppendUtf8(m_path.getUtf8(), log));
        m_formerSize = m_appended ? m_appended->fileSizeViaHandle64(nullptr) : 0;
        return m_appended.get();
    }
    bool closeContent(bool whole, LogBase& log) override {
        if (!m_appends) return part.finish(whole, log);
        if (m_appended->closeHandle(&log) && whole && !m_appended->m_failed) return true;
        restoreEnd();
        return false;
    }
    // Who tries again would append the beginning twice.
    void restoreEnd() {
        int code;
        ZelvaneHandle file;
        if (!StandIn::isReplaced(m_path)) return;
        if (!m_wasThere)
            FileSys::deleteFileX(m_path, nullptr);
        else if (FileSys::OpenForReadWrite3(file, m_path, code, nullptr))
            file.truncate(m_formerSize, nullptr);
    }

    XString m_path;
    const bool m_appends;
    const HttpResponseHeader& m_header;
    bool m_wasThere = false;
    long long m_formerSize = 0;
    std::unique_ptr<OutputFile> m_appended;
};

// For the record beside a part: a URL may have secrets.
StringBuffer digestOf(const char* url) {
    DataBuffer digest;
    StringBuffer text;
    _zvHash::doHash(url, static_cast<unsigned int>(strlen(url)), _zvHash::idSha256, digest);
    digest.toHexString(text);
    return text;
}

// Who is told to come back later tries again.
bool isForNow(int status) { return status >= 500 || status == 408 || status == 429; }

// A browser's empty page, for which no server is asked.
bool isBlankPage(const char* url, LogBase& log) {
    if (!StringBuffer(url).equalsIgnoreCase("about:blank")) return false;
    log.LogInfo("Skipping about:blank");
    return true;
}

}  // namespace

// ---- Quick requests ----

bool HttpConnectionRc::quickRequest(const UrlObject& url, const char* verb, HttpConnPool& pool, DataBuffer& body,
                                    const HttpCall& call) {
    LogContextExitor context(call.log, "a_quickReq");
    HttpMemoryTarget target(body);
    return QuickPasses(HttpPasses::kQuick, url, verb, target, pool, call).run();
}

bool HttpConnectionRc::a_quickReq(const char* url, HttpConnPool& pool, const char* verb, HttpControl& control,
                                  _clsTls& options, DataBuffer& body, HttpResult& result, SocketParams& params,
                                  LogBase& log) {
    body.clear();
    result.clearHttpResult();
    if (isBlankPage(url, log)) return true;
    UrlObject parts;
    return parts.loadUrlUtf8(url, log) && checkScheme(parts, log) &&
           quickRequest(parts, verb, pool, body, {control, options, result, params, log});
}

bool HttpConnectionRc::a_quickReqToUtf8(const char* url, HttpConnPool& pool, const char* verb, HttpControl& control,
                                        _clsTls& options, XString& text, HttpResult& result, SocketParams& params,
                                        LogBase& log) {
    DataBuffer body;
    const bool ok = a_quickReq(url, pool, verb, control, options, body, result, params, log);
    cvRespBodyToUf8_careful(body, result, text, log);
    return ok;
}

// ---- Full requests ----

bool HttpConnectionRc::a_synchronousRequest(HttpConnPool& pool, HttpControl& control, _clsTls& options,
                                            const char* host, int port, bool tls, _zvHttpRequest& request,
                                            HttpResult& result, DataBuffer& body, SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "a_synchronousRequest");
    const HttpCall call{control, options, result, params, log};
    const bool ok = FullPasses(request, body, pool, call).run(HttpOrigin(host, port, tls));
    log.LogDataBool("success", ok);
    return ok;
}

// ---- Downloads ----

bool HttpConnectionRc::downloadTo(const char* url, int64_t resumePoint, HttpDownloadTarget& target, HttpConnPool& pool,
                                  const HttpCall& call) {
    if (isBlankPage(url, call.log)) return target.takeNothing(resumePoint > 0, call.log);
    UrlObject parts;
    if (!parts.loadUrlUtf8(url, call.log) || !checkScheme(parts, call.log)) return false;
    LogContextExitor context(call.log, "a_httpDownload");
    call.control.ResumePoint = resumePoint;
    target.url.setString(url);
    const bool ok = QuickPasses(HttpPasses::kDownload, parts, "GET", target, pool, call).run();
    call.control.ResumePoint = 0;
    if (resumePoint > 0 && target.isOutdated) {
        call.log.LogInfo("The content has changed since its beginning was downloaded. Downloading the whole.");
        return downloadTo(url, 0, target, pool, call);
    }
    if (resumePoint > 0 && call.result.getStatusCode() == 416)
        call.log.LogError("The server has nothing to add: the local file is whole already, or a different one.");
    StringBuffer error;
    error.append(target.errorBody);
    if (error.getSize() > 0) call.log.LogDataSb("errResponseBody2", error);
    return ok || failWith(call.log, "a_httpDownload failed.");
}

bool HttpConnectionRc::a_httpDownload(const char* url, HttpConnPool& pool, HttpControl& control, _clsTls& options,
                                      const char* path, DownloadMode mode, HttpResult& result, DataBuffer& errorBody,
                                      int64_t& bytesAdded, SocketParams& params, LogBase& log) {
    errorBody.clear();
    bytesAdded = 0;
    result.clearHttpResult();
    if (isBlankPage(url, log)) return failWith(log, "There is nothing to save in a file.");
    const XString place(path);
    if (!mayHoldFile(place, log)) return false;
    log.LogData("localFilePath", path);
    log.LogDataBool("localFileAlreadyExists", FileSys::fileExistsUtf8(path, nullptr, nullptr));
    FileTarget target(place, digestOf(url).getString(), mode == kAppendToFile, result.responseHeader);
    const int64_t resumePoint = mode == kResumeFile ? target.part.resume(nullptr, log) : 0;
    if (resumePoint < 0) {
        StandIn::mayReplace(place, StandIn::kSameFile, &log);  // says why not
        return failWith(log, "Cannot resume because unable to get size of existing local file.");
    }
    if (resumePoint > 0) log.LogDataInt64("resumePoint", resumePoint);
    const HttpContentVersion version(target.part.version());
    const Temporarily<const HttpContentVersion*> resumes(control.resumed,
                                                         target.part.version().getSize() > 0 ? &version : nullptr);
    // What is marked as packed then was so before, and not for the journey.
    const Temporarily<bool> allowsGzip(control.AllowGzip, control.AllowGzip && !target.keepsPacked());
    const bool ok = downloadTo(url, resumePoint, target, pool, {control, options, result, params, log});
    if (mode == kReplaceFile && (!ok || isForNow(result.getStatusCode()))) target.part.noteEarlyEnd();
    errorBody.takeData(target.errorBody);
    bytesAdded = target.bytesAdded();
    log.LogDataInt64("numOutputBytesWritten", bytesAdded);
    return ok;
}
