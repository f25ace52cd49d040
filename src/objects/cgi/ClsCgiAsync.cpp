// Reading on a thread of its own.

#include <algorithm>

#include "core/platform/Psdk.h"
#include "objects/cgi/ClsCgi.h"

bool ClsCgi::AsyncReadRequest() {
    LogContextExitor context(*this, "AsyncReadRequest");
    if (m_asyncInProgress) return failWith(m_log, "Asynchronous read already in progress.");
    StringBuffer method;
    zvGetEnv("REQUEST_METHOD", method);
    if (method.getSize() == 0) return failWith(m_log, "No request method.");
    if (!method.equalsIgnoreCase("POST")) return consumeWithoutBody(method, m_log);
    m_method = kPost;
    const uint64_t length = getContentLength();
    if (length == 0) return failWith(m_log, "No content length.");
    return startThread(length);
}

bool ClsCgi::startThread(uint64_t length) {
    if (m_asyncInProgress.exchange(true)) return false;  // another call was faster
    m_asyncPostSize = static_cast<unsigned int>(std::min<uint64_t>(length, UINT32_MAX));
    m_asyncSuccess = false;
    m_asyncBytesRead = 0;
    m_abort = false;

    incRefCount();  // the thread's
    const bool isUpload = hasContentType("multipart/form-data");
    if (Psdk::startThread(isUpload ? ConsumeUploadThreadProc : ConsumePostThreadProc, this)) return true;
    m_log.LogError("Failed to start the thread.");
    m_asyncInProgress = false;
    decRefCount();
    return false;
}

void* ClsCgi::ConsumeUploadThreadProc(void* cgi) {
    static_cast<ClsCgi*>(cgi)->runInBackground("ConsumeUpload", &ClsCgi::doConsumeUpload);
    return nullptr;
}

void* ClsCgi::ConsumePostThreadProc(void* cgi) {
    static_cast<ClsCgi*>(cgi)->runInBackground("ConsumePost", &ClsCgi::consumePost);
    return nullptr;
}

// It has a log of its own, since the application uses the object meanwhile.
void ClsCgi::runInBackground(const char* name, bool (ClsCgi::*consume)(LogBase&)) {
    {
        _zvLogger log;
        log.m_verboseLogging = get_VerboseLogging();
        enterContextBase2(name, log);
        const bool ok = (this->*consume)(log);
        logSuccessFailure2(ok, log);
        log.LeaveContext();
        CritSecExitor lock(this);  // a call of the application's has the log until it ends
        m_log.takeLogger(log);
        m_asyncSuccess = ok;
    }
    m_asyncInProgress = false;
    deleteSelf();  // gives back the thread's reference
}

void ClsCgi::AbortAsync() {
    if (m_asyncInProgress) m_abort = true;
}
