/*
 * Posts a form of parameters and files and keeps the response. A Job copies the settings, builds
 * the request and measures the files before anything is sent; then it is run on the caller's
 * thread, run on a new one, or only rendered to memory. While it runs, it reports its progress
 * through atomics in the upload object and reads the abort flag and the pacing from there. At the
 * end keepResponse moves the outcome from the job into the object, and m_inProgress falls only
 * after a background job is gone.
 */
#include "http/upload/ClsUpload.h"

#include <algorithm>
#include <new>

#include "core/base/_clsOwner.h"
#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "http/AbortWatch.h"
#include "http/connection/HttpConnectionRc.h"
#include "http/connection/HttpConnPool.h"
#include "http/EventCall.h"
#include "http/HttpControl.h"
#include "http/HttpText.h"
#include "http/request/_zvHttpRequest.h"
#include "http/rest/ResponseText.h"
#include "net/proxy/LoginChallenges.h"

// One upload, with its own copy of all that it needs, and a reference to the object.
class ClsUpload::Job : public _clsTls, private BodyWatcher {
  public:
    // The reference keeps the upload object alive until the job is gone, even if the application
    // lets go of it while the thread runs.
    explicit Job(ClsUpload& upload) : owner(upload) { owner.incRefCount(); }
    ~Job() override { owner.decRefCount(); }

    // Under the owner's lock.
    bool prepare(LogBase& log) {
        if (owner.m_hostname.isEmpty()) return failWith(log, "The Hostname property is empty.");
        m_server = HttpOrigin(owner.m_hostname.getUtf8(), owner.m_port, owner.m_ssl);
        copyTcpOptions(owner);
        copyFromTlsOptions(owner);
        m_clientIpAddress = owner.m_clientIpAddress;
        m_httpProxyForHttp = true;
        // A redirect therefore comes back as a plain status, which run judges.
        m_control.FollowRedirects = false;
        m_control.percentDoneOnReceive = false;
        m_control.ReadTimeoutMs = owner.m_idleTimeoutMs;
        m_control.timeoutProperty = "IdleTimeoutMs";
        m_control.Login.copyFromX(owner.m_login);
        XBurnAfterUsing password;
        owner.get_Password(password);
        m_control.setPasswordX(password, log);
        // The header must come last, as it describes the finished request. A bad setting or file
        // fails here, before any thread is started.
        return fillRequest(log) && makeHeader(log);
    }

    // Valid only after prepare, because making the header is what measures the body.
    uint64_t bodySize() const { return static_cast<uint64_t>(m_request.reqData.multipartSize); }

    bool render(DataBuffer& out, LogBase& log) {
        _zvIoParams params;
        // Uses the m_rqdType that makeHeader obtained, so that the body is of the kind the header
        // announces.
        return out.append(m_header) && m_request.reqData.genRequestBody(m_rqdType, out, params, log);
    }

    bool run(ProgressMonitor* outer, int percentScale, LogBase& log) {
        // The outer monitor is null for a background upload; the watch still serves to stop it and
        // to follow the file name.
        Watch watch(owner, outer, percentScale, log);
        SocketParams params(&watch.monitor);
        // Makes this job the one that is asked for the piece size and the rate, and told how much
        // was sent.
        m_request.reqData.watcher = this;
        post(params, log);
        // The engine answers no Basic challenge without TLS unless it is told to.
        if (result.complete && result.getStatusCode() == 401 && !m_server.tls && !m_control.Login.isEmpty() &&
            offersBasic() && !wasAuthorized()) {
            m_control.AuthMethod.setString("basic");
            post(params, log);
        }
        // Stands before the returns below, so that the connections are dropped after a failure as
        // well.
        m_pool.removeAllHttpConnections(false, nullptr, log);
        const int status = result.getStatusCode();
        // A response that broke off is a failure even if its status was 200.
        if (!result.complete) return false;
        // Many scripts answer an upload with a redirect to their next page.
        if (status / 100 != 2 && status != 302 && status != 303) {
            result.logRefusal(log);
            return false;
        }
        watch.monitor.consumeRemaining(log);
        return true;
    }

    ClsUpload& owner;
    HttpResult result;
    DataBuffer responseBody;

  private:
    class Watch : public AbortWatch {
      public:
        Watch(ClsUpload& upload, ProgressMonitor* outer, int percentScale, LogBase& log)
            : AbortWatch(outer, percentScale, log), m_upload(upload) {}
        void pevProgressInfo(const char* name, const char* value) override {
            // Picks the file name out of the event stream for get_CurrentFilename, then passes the
            // event on unchanged.
            if (strcmp(name, "UploadFilename") == 0) m_upload.setCurrentFilename(value);
            AbortWatch::pevProgressInfo(name, value);
        }

      private:
        // Either flag stops the upload: the one set by AbortUpload or the general AbortCurrent
        // property.
        bool wantsToStop() override { return m_upload.m_abort || m_upload.get_AbortCurrent(); }
        ClsUpload& m_upload;
    };

    // Stops with false at the first pair that can't be read or that take refuses. A take that must
    // visit all pairs returns true.
    template <typename Take>
    static bool forEach(const _zvParamSet& pairs, Take take) {
        for (int i = 0; i < pairs.getNumParams(); ++i) {
            StringBuffer name, value;
            if (!pairs.getParamByIndex(i, name, value) || !take(name.getString(), value.getString())) return false;
        }
        return true;
    }

    bool fillRequest(LogBase& log) {
        m_request.setRequestVerb("POST");
        m_request.setPathUtf8(owner.m_path.getUtf8());
        m_request.put_Charset("utf-8");
        forEach(owner.m_fields, [&](const char* name, const char* value) {
            m_request.setHeaderFieldUtf8(name, value, false, log);
            return true;
        });
        m_request.setHeaderFieldUtf8("Content-Type", "multipart/form-data", false, log);
        if (owner.m_expect100) m_request.setHeaderFieldUtf8("Expect", "100-continue", false, log);
        forEach(owner.m_params, [&](const char* name, const char* value) {
            m_request.addRequestDataUtf8(name, value);
            return true;
        });
        return forEach(owner.m_files, [&](const char* name, const char* path) {
            return (*path || failWith(log, "The path of a file to upload is empty.")) &&
                   m_request.addUploadFile(name, path, nullptr, log);
        });
    }

    // Which also measures the files.
    bool makeHeader(LogBase& log) {
        StringBuffer target, fields;
        // There is no monitor yet, since preparing is not part of the progress.
        SocketParams params(nullptr);
        return m_request.generateRequestHeader(false, m_server.host.getString(), m_server.port, m_server.tls, nullptr,
                                               m_control, *this, m_header, target, fields, m_rqdType, log, params) &&
               m_header.append(fields);
    }

    void post(SocketParams& params, LogBase& log) {
        // Both attempts of run use the same request, result and body buffer.
        HttpConnectionRc::a_synchronousRequest(m_pool, m_control, *this, m_server.host.getString(), m_server.port,
                                               m_server.tls, m_request, result, responseBody, params, log);
    }

    bool offersBasic() const {
        LoginChallenges offered;
        result.responseHeader.getLoginChallenges(offered);
        return offered.has("Basic");
    }

    // A stronger method that has failed is no reason to show the password.
    bool wasAuthorized() const {
        StringBuffer header;
        result.getLastRequestHeader(header);
        return hasHeaderLine(header, "Authorization");
    }

    // Pacing is read from the owner and not from a copy, so a new value takes effect during the
    // upload. Both values are atomics, so the uploading thread needs no lock.
    unsigned int pieceSize() override { return static_cast<unsigned int>(owner.m_chunkSize); }
    int bytesPerSecond() override { return owner.m_throttle; }
    void sent(uint64_t soFar) override {
        owner.m_totalSize = bodySize();
        owner.m_numSent = soFar;
    }

    HttpOrigin m_server;
    HttpControl m_control;
    HttpConnPool m_pool;
    _zvHttpRequest m_request;
    StringBuffer m_header;
    int m_rqdType = kRqdNone;
};

ClsUpload::ClsUpload() {
    constexpr int kClassId = 31;
    m_clsType = kClassId;
}

// Gives null when memory is short, and the caller must check.
ClsUpload* ClsUpload::createNewCls() { return new (std::nothrow) ClsUpload; }

// ---- Settings ----

void ClsUpload::get_Password(XString& out) {
    CritSecExitor lock(this);
    m_password.get(out);
}

void ClsUpload::put_Password(const XString& password) {
    CritSecExitor lock(this);
    m_password.set(password.getUtf8());
}

void ClsUpload::put_ProxyDomain(const XString& host) {
    CritSecExitor lock(this);
    put_HttpProxyHostname(host);
}

void ClsUpload::put_ChunkSize(int size) {
    constexpr int kLargest = 16 << 20;
    // Zero or less brings back 65536, and more than 16 MiB is cut to 16777216. The value is thus
    // always positive and fits the cast in pieceSize.
    m_chunkSize = size > 0 ? std::min(size, kLargest) : kFirstChunkSize;
}

void ClsUpload::put_BandwidthThrottleUp(int limit) {
    _clsTls::put_BandwidthThrottleUp(limit);
    // The second copy is the one that a running upload reads without a lock.
    m_throttle = limit;
}

void ClsUpload::AddParam(const XString& name, const XString& value) {
    CritSecExitor lock(this);
    m_params.addParam(name.getUtf8(), value.getUtf8(), true);
}

// Only notes the path. The file is looked at when a job is prepared, so a wrong path shows up at
// the upload and not here.
void ClsUpload::AddFileReference(const XString& name, const XString& path) {
    CritSecExitor lock(this);
    m_files.addParam(name.getUtf8(), path.getUtf8(), true);
}

void ClsUpload::AddCustomHeader(const XString& name, const XString& value) {
    CritSecExitor lock(this);
    m_fields.addParam(name.getUtf8(), value.getUtf8(), false);
}

// Starting or ending an upload doesn't empty the list, so without this call the next one sends the
// same parameters again.
void ClsUpload::ClearParams() {
    CritSecExitor lock(this);
    m_params.clearAllParams();
}

void ClsUpload::ClearFileReferences() {
    CritSecExitor lock(this);
    m_files.clearAllParams();
}

// ---- Uploading ----

ClsUpload::Job* ClsUpload::newJob(LogBase& log) {
    Job* const job = new (std::nothrow) Job(*this);
    if (!job || job->prepare(log)) return job;
    job->deleteSelf();
    return nullptr;
}

ClsUpload::Job* ClsUpload::beginJob(LogBase& log) {
    // Checked before anything is reset, so a refused call leaves the progress and state of the
    // running upload alone.
    if (m_inProgress) {
        log.LogError("An upload is in progress already.");
        return nullptr;
    }
    // Clearing m_abort means that an AbortUpload made before the start has no effect on this
    // upload.
    m_abort = m_success = false;
    m_responseStatus = 0;
    m_numSent = 0;
    m_result.clearHttpResult();
    m_responseBody.clear();
    setCurrentFilename("");
    Job* const job = newJob(log);
    // Known before the start, so the size can be asked for as soon as BeginUpload returns.
    m_totalSize = job ? job->bodySize() : 0;
    return job;
}

// Also keeps the response of a failed upload, so the caller can see why a server refused. The body
// is taken out of the job, which must not use it afterwards.
bool ClsUpload::keepResponse(Job& job, bool ok) {
    m_result.copyHttpResultFrom(job.result);
    m_responseBody.takeData(job.responseBody);
    m_responseStatus = m_result.getStatusCode();
    m_success = ok;
    return ok;
}

bool ClsUpload::BlockingUpload(ProgressEvent* event) {
    EventCall call(*this, "BlockingUpload", event);
    Job* const job = beginJob(call.log);
    _clsOwner holder;
    // The holder releases the job when the method returns, after keepResponse has taken its
    // outcome.
    holder.m_object = job;
    return call.end(job && keepResponse(*job, job->run(call.monitor(), get_PercentDoneScale(), call.log)));
}

bool ClsUpload::BeginUpload() {
    EventCall call(*this, "BeginUpload");
    Job* const job = beginJob(call.log);
    if (!job) return call.end(false);
    job->put_VerboseLogging(get_VerboseLogging());
    // Must be set before the thread starts. A quick upload could end before startThread returns,
    // and a flag set after that would stay true for good.
    m_inProgress = true;
    if (Psdk::startThread(runInBackground, job)) return call.end(true);
    m_inProgress = false;
    // The thread never took the job over, so it is released here. After a successful start the job
    // belongs to the thread and must not be touched.
    job->deleteSelf();
    return call.end(failWith(call.log, "Failed to start the thread."));
}

void* ClsUpload::runInBackground(void* argument) {
    Job& job = *static_cast<Job*>(argument);
    ClsUpload& upload = job.owner;
    {
        // The run logs into a logger of its own and holds no lock, so other calls can go on. The
        // lock is taken only to hand over the log and the response.
        _zvLogger log;
        log.m_verboseLogging = job.get_VerboseLogging();
        job.enterContextBase2("BackgroundUpload", log);
        const bool ok = job.run(nullptr, job.get_PercentDoneScale(), log);
        logSuccessFailure2(ok, log);
        log.LeaveContext();
        CritSecExitor lock(&upload);
        upload.m_log.takeLogger(log);
        upload.keepResponse(job, ok);
    }
    // The application may end as soon as it sees the flag, so all that can be is released before.
    upload.incRefCount();
    // This drops the job's reference to the upload. The extra one taken just before keeps the
    // object alive for the flag, and after its release the object may be gone.
    job.deleteSelf();
    upload.m_inProgress = false;
    upload.decRefCount();
    return nullptr;
}

bool ClsUpload::UploadToMemory(DataBuffer& out) {
    EventCall call(*this, "UploadToMemory");
    out.clear();
    // Uses newJob and not beginJob, so the progress and last response stay as they are, and a
    // running upload is no obstacle.
    Job* const job = newJob(call.log);
    _clsOwner holder;
    holder.m_object = job;
    const bool ok = job && job->render(out, call.log);
    // Leaves nothing of a request that was only partly written.
    if (!ok) out.clear();
    return call.end(ok);
}

void ClsUpload::SleepMs(int ms) {
    if (ms > 0) Psdk::sleepMs(ms);
}

// ---- Progress and the response ----

static unsigned int atMost32Bits(uint64_t n) { return static_cast<unsigned int>(std::min<uint64_t>(n, UINT32_MAX)); }

unsigned int ClsUpload::get_TotalUploadSize() const { return atMost32Bits(m_totalSize); }
unsigned int ClsUpload::get_NumBytesSent() const { return atMost32Bits(m_numSent); }

unsigned int ClsUpload::get_PercentUploaded() const {
    // Read once, so that the test for zero and the division see the same value.
    const uint64_t total = m_totalSize;
    // An empty total gives nothing to divide by, so only success decides between 0 and 100.
    if (total == 0) return m_success ? 100 : 0;
    // Works on the 64-bit counts, so large bodies come out right: 150 of 600 bytes give 25. The
    // minimum keeps the result at 100 or less.
    return static_cast<unsigned int>(std::min<uint64_t>(m_numSent, total) * 100 / total);
}

void ClsUpload::setCurrentFilename(const char* path) {
    // A string can't be an atomic as the counters are, so it has a small lock that is held only
    // for the copy.
    CritSecExitor lock(&m_filenameLock);
    m_currentFilename.setString(path);
}

void ClsUpload::get_CurrentFilename(XString& out) const {
    CritSecExitor lock(&m_filenameLock);
    out.setFromSbUtf8(m_currentFilename);
}

void ClsUpload::get_ResponseHeader(XString& out) const {
    LogNull quiet;
    out.clear();
    m_result.responseHeader.getHeaderUtf8(out.getUtf8Sb_rw(), quiet);
}

void ClsUpload::get_ResponseBody(DataBuffer& out) const {
    CritSecExitor lock(this);
    out.copy(m_responseBody);
}

void ClsUpload::get_ResponseBodyStr(XString& out) const {
    CritSecExitor lock(this);
    LogNull quiet;
    // takeResponseText gets a copy because its buffer is not const; the stored body stays whole
    // for later calls.
    DataBuffer bytes(m_responseBody);
    takeResponseText(bytes, m_result, out, quiet);
}
