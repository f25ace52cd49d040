#include "core/base/MethodCall.h"
#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "core/progress/ProgressMonitorPtr.h"
#include "core/streams/_zvFileDataSource.h"
#include "core/streams/SizedFile.h"
#include "http/client/ClsHttp.h"
#include "http/client/Temporarily.h"
#include "http/s3/S3Request.h"
#include "http/signing/SigningText.h"
#include "objects/ClsBinData.h"

// ---- Downloads ----

void ClsHttp::s3_takeErrorBody(const DataBuffer& body) {
    constexpr unsigned int kMostLogged = 8192;
    m_log.LogDataUint32("responseBodySize", body.getSize());
    decodeBody(body, m_lastResult, "utf-8", m_lastResponseBody, m_log);
    checkSetAwsTimeSkew(body);
    if (!body.empty() && (m_log.m_verboseLogging || body.getSize() <= kMostLogged))
        m_log.LogDataX("errResponseBody1", m_lastResponseBody);
}

bool ClsHttp::s3__downloadData(const char* verb, const XString& bucket, const XString& object, DataBuffer& out,
                               ProgressEvent* progress) {
    out.clear();
    clearLastResult();
    S3Request request(verb, m_awsSubResources);
    const bool ok = request.setObject(bucket, object, m_log) && s3_send(request, [&](const XString& url) {
                        return quickRequestDb(verb, url, out, progress, m_log);
                    });
    if (m_lastResult.getStatusCode() >= 300) s3_takeErrorBody(out);
    return ok && checkLastStatus(m_log, 200);
}

int ClsHttp::S3_FileExists(const XString& bucket, const XString& object, ProgressEvent* progress) {
    MethodCall call(*this, "S3_FileExists");
    DataBuffer nothing;
    call.ends(s3__downloadData("HEAD", bucket, object, nothing, progress));
    const int status = m_lastResult.getStatusCode();
    if (!m_lastResult.complete) return -1;
    if (status / 100 == 2) return 1;
    return status == 403 || status == 404 ? 0 : -1;
}

bool ClsHttp::S3_DownloadFile(const XString& bucket, const XString& object, const XString& path,
                              ProgressEvent* progress) {
    MethodCall call(*this, "S3_DownloadFile");
    m_log.LogDataX("localFilePath", path);
    clearLastResult();
    S3Request request("GET", m_awsSubResources);
    DataBuffer errorBody;
    const bool ok = request.setObject(bucket, object, m_log) && s3_send(request, [&](const XString& url) {
                        return downloadInner(url, path, HttpConnectionRc::kReplaceFile, errorBody, progress);
                    });
    if (ok && m_lastResult.getStatusCode() == 200) return call.ends(true);
    m_log.LogError("S3 download directly to local file failed.");
    s3_takeErrorBody(errorBody);
    return call.ends(false);
}

bool ClsHttp::S3_DownloadBytes(const XString& bucket, const XString& object, DataBuffer& out, ProgressEvent* progress) {
    MethodCall call(*this, "S3_DownloadBytes");
    return call.ends(s3__downloadData("GET", bucket, object, out, progress));
}

bool ClsHttp::S3_DownloadBd(const XString& bucket, const XString& object, ClsBinData& out, ProgressEvent* progress) {
    MethodCall call(*this, "S3_DownloadBd");
    return call.ends(s3__downloadData("GET", bucket, object, out.m_data, progress));
}

bool ClsHttp::S3_DownloadString(const XString& bucket, const XString& object, const XString& charset, XString& out,
                                ProgressEvent* progress) {
    MethodCall call(*this, "S3_DownloadString");
    out.clear();
    m_log.LogDataX("charset", charset);
    DataBuffer bytes;
    if (!s3__downloadData("GET", bucket, object, bytes, progress)) return call.ends(false);
    m_log.LogDataUint32("numContentBytes", bytes.getSize());
    return call.ends(out.appendFromEncodingDb(bytes, charset.getUtf8(), &m_log));
}

// ---- Uploads ----

bool ClsHttp::s3_hashFile(const char* path, S3Request& request, ProgressEvent* progress) {
    constexpr unsigned int kMostIdleMs = 8000;
    const unsigned int startTick = Psdk::getTickCount();
    const bool isVersion2 = m_awsS3.signatureVersion == 2;
    DataBuffer digest;
    {
        LogContextExitor context(m_log, "hashFile");
        _zvFileDataSource file;
        if (!file.openDataSourceFileUtf8(path, m_log)) return false;
        ProgressMonitorPtr monitor(progress, m_heartbeatMs, m_percentDoneScale, 0);
        if (!_zvHash::hashDataSource(file, isVersion2 ? _zvHash::idMd5 : _zvHash::idSha256, nullptr, digest,
                                     monitor.getPm(), m_log))
            return false;
    }
    if (Psdk::getTickCount() - startTick > kMostIdleMs) {
        StringBuffer host;
        s3_getHost(request.bucket, host);
        m_connPool.closeConnectionForDomain(HttpOrigin(host.getString(), 0, false).host.getString(), m_log);
    }
    if (isVersion2) {
        appendPlainBase64(digest, request.digest);
    } else {
        appendLowerHex(digest, request.digest);
    }
    m_log.LogDataSb(isVersion2 ? "fileMd5" : "fileSha256", request.digest);
    return true;
}

// All that an upload may do to a bucket itself: it is created in a region.
static bool createsBucket(const char* path, const DataBuffer& bytes, LogBase& log) {
    constexpr char kStart[] = "<CreateBucketConfiguration";
    constexpr unsigned int kSize = sizeof kStart - 1;
    DataBuffer start;
    if (path) return start.loadFileChunk(path, 0, kSize, log) && start.equals2(kStart, kSize);
    return bytes.beginsWith(kStart, kSize);
}

// With a path, the bytes are none.
bool ClsHttp::s3__uploadData(const char* path, const DataBuffer& bytes, const XString& contentType,
                             const XString& bucket, const XString& object, ProgressEvent* progress) {
    LogContextExitor context(m_log, "s3__uploadData");
    m_log.LogDataX("contentType", contentType);
    clearLastResult();
    S3Request request("PUT", m_awsSubResources);
    request.body = &bytes;
    request.contentType.setString(contentType.getUtf8());
    request.contentType.trim2();
    if (!request.setObject(bucket, object, m_log)) return false;
    // The sub-resources of a bucket can be set, unlike its content.
    if (request.isOfBucket() && request.subResources.getSize() == 0 && !createsBucket(path, bytes, m_log))
        return failWith(m_log, "The object to upload has no name.");
    if (path && !s3_hashFile(path, request, progress)) return false;

    const Temporarily<bool> toRegionalHost(m_control.FollowRedirects, true);
    XString answer;
    const bool ok = s3_send(request, [&](const XString& url) {
        return binaryRequestX("PUT", url, kAsWritten, {bytes, request.contentType.getString(), {}, path}, answer,
                              progress);
    });
    if (ok && checkLastStatus(m_log, 200)) return true;
    DataBuffer errorBody;
    errorBody.borrowData(answer.getUtf8(), answer.getSizeUtf8());
    checkSetAwsTimeSkew(errorBody);
    return false;
}

bool ClsHttp::S3_UploadFile(const XString& path, const XString& contentType, const XString& bucket,
                            const XString& object, ProgressEvent* progress) {
    MethodCall call(*this, "S3_UploadFile");
    m_log.LogDataX("localFilePath", path);
    // It is read twice, to sign and to send it, which a pipe doesn't allow.
    _zvFileDataSource file;
    SizedFile content;
    DataBuffer bytes;
    LogNull quiet;
    const bool isRead =
        file.openDataSourceFile(path, quiet) && content.measure(file, quiet) && content.takeContent(bytes);
    return call.ends(s3__uploadData(isRead ? nullptr : path.getUtf8(), bytes, contentType, bucket, object, progress));
}

bool ClsHttp::S3_UploadBytes(const DataBuffer& data, const XString& contentType, const XString& bucket,
                             const XString& object, ProgressEvent* progress) {
    MethodCall call(*this, "S3_UploadBytes");
    m_log.LogDataUint32("numBytes", data.getSize());
    return call.ends(s3__uploadData(nullptr, data, contentType, bucket, object, progress));
}

bool ClsHttp::S3_UploadBd(ClsBinData& data, const XString& contentType, const XString& bucket, const XString& object,
                          ProgressEvent* progress) {
    MethodCall call(*this, "S3_UploadBd");
    m_log.LogDataUint32("numBytes", data.m_data.getSize());
    return call.ends(s3__uploadData(nullptr, data.m_data, contentType, bucket, object, progress));
}

bool ClsHttp::S3_UploadString(const XString& text, const XString& charset, const XString& contentType,
                              const XString& bucket, const XString& object, ProgressEvent* progress) {
    MethodCall call(*this, "S3_UploadString");
    m_log.LogDataX("charset", charset);
    DataBuffer bytes;
    if (!prepInputString2(charset, text, bytes, true, false, m_log)) return call.ends(false);
    m_log.LogDataUint32("numBytesToUpload", bytes.getSize());
    return call.ends(s3__uploadData(nullptr, bytes, contentType, bucket, object, progress));
}
