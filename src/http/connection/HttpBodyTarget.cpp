#include "http/connection/HttpBodyTarget.h"

#include <algorithm>
#include <new>
#include <utility>

#include "core/log/LogBase.h"
#include "core/streams/ReplacingOutput.h"
#include "http/HttpControl.h"
#include "http/response/GunzipOutput.h"
#include "http/response/HttpResult.h"

HttpBodyTarget::HttpBodyTarget() = default;
HttpBodyTarget::~HttpBodyTarget() = default;

_zvOutput* HttpBodyTarget::unpackingInto(_zvOutput& sink, const HttpResult& result, const HttpControl& control) {
    const int numCodings = result.responseHeader.numGzipCodings();
    if (numCodings == 0) return &sink;
    m_gunzip.reset(new (std::nothrow) GunzipOutput(sink, control.MaxResponseSize, numCodings));
    return m_gunzip.get();
}

bool HttpBodyTarget::finishUnpacking(bool whole, _zvIoParams& params, LogBase& log) {
    const bool ok = !m_gunzip || !whole || m_gunzip->finish(params, log);
    m_gunzip.reset();
    return ok || failWith(log, "Failed to ungzip response body.");
}

_zvOutput* HttpMemoryTarget::open(const HttpResult& result, const HttpControl& control, LogBase& log) {
    m_body.clear();
    if (!*m_path) {
        m_sink.reset(new (std::nothrow) OutputDataBuffer(&m_body));
        return m_sink.get();
    }
    log.LogData("streamResponseBodyPath", m_path);
    auto* const file = new (std::nothrow) ReplacingOutput;
    m_sink.reset(file);
    return file && file->create(m_path, log) ? unpackingInto(*file, result, control) : nullptr;
}

bool HttpMemoryTarget::close(bool whole, _zvIoParams& params, LogBase& log) {
    const bool unpacked = finishUnpacking(whole, params, log);
    return *m_path ? static_cast<ReplacingOutput*>(m_sink.get())->close(whole && unpacked, log) : unpacked;
}

bool HttpDownloadTarget::ErrorSink::_writeBytes(const char* data, unsigned int n, _zvIoParams&, LogBase&) {
    constexpr unsigned int kMostKept = 8191;
    return m_kept.append(data, std::min(n, kMostKept - m_kept.getSize()));
}

static bool hasRange(const HttpResponseHeader& header, int64_t first, int64_t last = -1) {
    StringBuffer range, expected("bytes");
    header.getHeaderFieldUtf8("Content-Range", range);
    range.removeFws();
    range.removeCharOccurances('=');
    expected.appendInt64(first);
    expected.appendChar('-');
    if (last >= 0) {
        expected.appendInt64(last);
        expected.appendChar('/');
    }
    return range.beginsWithIgnoreCase(expected.getString());
}

// Some servers call everything a part, and not all tell the size.
static bool isWhole(const HttpResponseHeader& header) {
    const int64_t size = header.getWholeSize();
    return hasRange(header, 0, size > 0 ? size - 1 : -1);
}

// Servers may ignore If-Range.
static bool hasChanged(const HttpResponseHeader& header, const HttpContentVersion* known) {
    if (!known) return false;
    const int64_t size = header.getWholeSize();
    if (known->size >= 0 && size >= 0 && size != known->size) return true;
    for (const auto& [name, former] : {std::pair("ETag", &known->etag), {"Last-Modified", &known->lastModified}}) {
        StringBuffer present;
        if (former->getSize() == 0 || !header.getHeaderFieldUtf8(name, present) || present.getSize() == 0) continue;
        if (!present.equals(*former)) return true;
        // A weak tag stays when the content still means the same.
        if (!present.beginsWith("W/")) return false;
    }
    return false;
}

// Why a 2xx response isn't the content that was asked for; null when it is.
static const char* faultOf(const HttpResult& result, int64_t resumePoint) {
    const HttpResponseHeader& header = result.responseHeader;
    const int status = result.getStatusCode();
    // Only status 200 brings the whole content; no other may take the place of what is there.
    if (resumePoint != 0)
        return status == 200 || (status == 206 && hasRange(header, resumePoint))
                   ? nullptr
                   : "The response doesn't begin where the download is to be resumed.";
    StringBuffer sent;
    result.getLastRequestHeader(sent);
    const bool isWanted = status != 206 || sent.containsSubstringNoCase("\nRange:") ||
                          !header.hasHeaderField("Content-Range") || isWhole(header);
    return isWanted ? nullptr : "The server has sent a part of the content, though it was asked for the whole.";
}

static bool namesGzFile(StringBuffer url) {
    for (const char end : {'#', '?'}) {
        url.chopAtFirstChar(end);
        if (url.endsWithIgnoreCase(".gz") || url.endsWithIgnoreCase(".tgz")) return true;
    }
    return false;
}

// Old servers mark a .tar.gz as "x-gzip", since that is how it lies there, and also a page that they pack for the way.
static bool isGzFile(const HttpResult& result, const StringBuffer& url) {
    const HttpResponseHeader& header = result.responseHeader;
    if (!header.hasFieldWithValueIgnoreCaseUtf8("Content-Encoding", "x-gzip")) return false;
    for (const char* type :
         {"*gzip*", "*tgz*", "application/x-tar*", "application/x-gtar*", "application/x-compressed*"})
        if (header.hasHeaderMatchingUtf8("Content-Type", type)) return true;
    return namesGzFile(url) || namesGzFile(result.finalRedirectUrl);
}

_zvOutput* HttpDownloadTarget::open(const HttpResult& result, const HttpControl& control, LogBase& log) {
    errorBody.clear();
    const int status = result.getStatusCode();
    m_isContent = status >= 200 && status < 300;
    // A part that was left is never whole.
    const int64_t size = result.responseHeader.getWholeSize();
    isOutdated =
        status == 416 && control.ResumePoint > 0 && (control.resumed || (size >= 0 && size < control.ResumePoint));
    if (!m_isContent) return unpackingInto(m_errorSink, result, control);
    if (const char* const fault = faultOf(result, control.ResumePoint)) {
        log.LogError(fault);
        return nullptr;
    }
    const bool continues = control.ResumePoint != 0 && status != 200;
    isOutdated = continues && hasChanged(result.responseHeader, control.resumed);
    if (isOutdated) return nullptr;
    _zvOutput* const sink = openContent(continues, log);
    const bool keepsPacked = m_keepsPacked || isGzFile(result, url);
    if (keepsPacked && result.responseHeader.numGzipCodings() > 0)
        log.LogInfo("Skipped ungzip because the file downloaded is a .gz/.tgz");
    return sink && !keepsPacked ? unpackingInto(*sink, result, control) : sink;
}

bool HttpDownloadTarget::close(bool whole, _zvIoParams& params, LogBase& log) {
    const bool unpacked = finishUnpacking(whole, params, log);
    return !m_isContent || (closeContent(whole && unpacked, log) && unpacked);
}
