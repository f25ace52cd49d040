// One file on a thread of its own, which works without the object's lock.

#include <memory>
#include <new>

#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "ftp/object/ClsFtp2Call.h"

// What the thread needs of the object, copied, since the application may change it meanwhile.
struct ClsFtp2::Background {
    enum Kind { kGet, kPut, kAppend };

    Background(ClsFtp2& owner, Kind what, const XString& local, const XString& remote) : object(owner), kind(what) {
        localPath.copyFromX(local);
        remotePath.copyFromX(remote);
    }
    ~Background() {
        if (options) options->deleteSelf();
    }

    bool copyOptions() {
        options = new (std::nothrow) _clsTls;
        if (!options) return false;
        options->copyTcpOptions(object);
        options->copyFromTlsOptions(object);
        options->copySocksInfo(object);
        options->setSystemCerts(object.getSystemCertsPtr());
        options->m_httpProxyForHttp = false;
        options->m_clientIpAddress.setString(object.m_clientIpAddress);
        return options->m_sniHostname.copyFromX(object.m_sniHostname);
    }

    static void* run(void* argument) {
        std::unique_ptr<Background> transfer(static_cast<Background*>(argument));
        ClsFtp2& owner = transfer->object;
        owner.runInBackground(*transfer);
        transfer.reset();
        owner.m_asyncInProgress = false;
        owner.deleteSelf();
        return nullptr;
    }

    ClsFtp2& object;  // the thread has a reference
    const Kind kind;
    XString localPath, remotePath;
    _clsTls* options = nullptr;
};

void ClsFtp2::runInBackground(Background& transfer) {
    constexpr unsigned int kHeartbeatMs = 100;
    static constexpr const char* kNames[] = {"AsyncGetFile", "AsyncPutFile", "AsyncAppendFile"};
    enterContextBase2(kNames[transfer.kind], m_asyncLog);
    ProgressMonitor monitor(&m_asyncEvent, kHeartbeatMs, 100, 0);
    SocketParams params(&monitor);
    const FtpIo io{*transfer.options, params, m_asyncLog};
    const char* const remotePath = transfer.remotePath.getUtf8();
    bool ok;
    if (transfer.kind == Background::kGet) {
        const int64_t size = m_asyncMayList ? autoGetSizeForProgress(remotePath, io) : -1;
        int64_t numBytes = 0;
        ok = m_ftp.downloadToFile(remotePath, transfer.localPath, size, numBytes, io);
    } else {
        FtpUpload job{remotePath, transfer.kind == Background::kAppend};
        ok = m_ftp.uploadFromLocalFile(job, transfer.localPath.getUtf8(), io);
    }
    m_ftp.m_restartNext = false;
    logSuccessFailure2(ok, m_asyncLog);
    m_asyncLog.LeaveContext();
    m_asyncSuccess = ok;
}

// Takes the transfer over; it may be null.
bool ClsFtp2::startInBackground(const char* method, Background* given) {
    std::unique_ptr<Background> transfer(given);
    TransferCall call(*this, method);
    if (!call.mayRun() || !transfer || !transfer->copyOptions()) return false;
    call.log.LogDataX("remoteFilepath", transfer->remotePath);
    call.log.LogDataX("localFilepath", transfer->localPath);
    XString debugLogPath;
    m_log.get_DebugLogFilePath(debugLogPath);
    m_asyncLog.put_DebugLogFilePath(debugLogPath);
    m_asyncLog.m_verboseLogging = m_log.m_verboseLogging;
    m_asyncLog.setUncommonOptions(m_log.uncommonOptions());

    const bool gets = transfer->kind == Background::kGet;
    m_ftp.beginCounting(gets ? m_ftp.m_received : m_ftp.m_sent, call.log);
    m_asyncMayList = gets && m_autoGetSizeForProgress;
    m_asyncEvent.m_abortRequested = m_asyncSuccess = false;
    m_asyncInProgress = true;
    incRefCount();
    if (Psdk::startThread(Background::run, transfer.get())) {
        transfer.release();  // the thread's now, as is the reference
        return true;
    }
    m_asyncInProgress = false;
    decRefCount();
    return failWith(call.log, "Failed to start thread");
}

bool ClsFtp2::AsyncGetFileStart(const XString& remotePath, const XString& localPath) {
    return startInBackground("AsyncGetFileStart",
                             new (std::nothrow) Background(*this, Background::kGet, localPath, remotePath));
}

bool ClsFtp2::AsyncPutFileStart(const XString& localPath, const XString& remotePath) {
    return startInBackground("AsyncPutFileStart",
                             new (std::nothrow) Background(*this, Background::kPut, localPath, remotePath));
}

bool ClsFtp2::AsyncAppendFileStart(const XString& localPath, const XString& remotePath) {
    return startInBackground("AsyncAppendFileStart",
                             new (std::nothrow) Background(*this, Background::kAppend, localPath, remotePath));
}

void ClsFtp2::get_AsyncLog(XString& out) const {
    StringBuffer text;
    m_asyncLog.getText(text);
    text.toCRLF();
    out.setFromSbUtf8(text);
}

void ClsFtp2::dotNetDispose() {
    constexpr int kPollMs = 5;
    if (!checkObjectValidity()) return;
    CritSecExitor lock(this);
    for (AsyncAbort(); m_asyncInProgress;) Psdk::sleepMs(kPollMs);
    LogNull quiet;
    SocketParams params(nullptr);
    m_ftp.closeControlConnection(false, {*this, params, quiet});
}
