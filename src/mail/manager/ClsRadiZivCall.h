#pragma once

// What the sources of the mail manager have in common.
#include "core/base/ClsRef.h"
#include "core/progress/ProgressMonitorPtr.h"
#include "mail/email/object/ClsEmailBundle.h"
#include "mail/email/object/ClsEmailCall.h"
#include "mail/manager/ClsRadiZiv.h"
#include "objects/ClsStringArray.h"

inline void resetProgress(SocketParams& params, int64_t total, LogBase& log) {
    if (params.m_progressMonitor) params.m_progressMonitor->progressReset(total, log);
}

inline void logAutoFix(const char* what, LogBase& log) {
    log.LogInfo(what);
    log.LogInfo("To prevent auto-fix, set the AutoFix property = False/0");
}

// The frame of a public method that talks to a server.
class ClsRadiZiv::Call {
  public:
    Call(ClsRadiZiv& object, const char* method, ProgressEvent* event)
        : m_object(object),
          m_frame(object, method),
          m_monitor(event, object.m_heartbeatMs, object.m_percentDoneScale, 0),
          params(m_monitor.getPm()) {
        object.m_log.clearLastJsonData();
        object.m_pop3.beginCall();
    }
    ~Call() { m_object.m_pop3.m_progressPerStep = 0; }

    bool ends(bool ok) {
        if (ok && !params.m_aborted) m_monitor.consumeRemaining(m_object.m_log);
        return m_frame.ends(ok);
    }
    template <typename Object>
    Object* ends(Object* result) {
        ends(result != nullptr);
        return result;
    }

  private:
    ClsRadiZiv& m_object;
    MethodCall m_frame;
    ProgressMonitorPtr m_monitor;

  public:
    SocketParams params;
};

// One that sets SmtpFailReason.
template <typename Work>
bool ClsRadiZiv::smtpCall(const char* method, ProgressEvent* event, Work work) {
    Call call(*this, method, event);
    m_smtp.initSuccess();
    const bool ok = work(call.params);
    m_smtp.updateFinalError(ok);
    return call.ends(ok);
}

// One that works in a POP3 session, which is begun when there is none.
template <typename Result, typename Work>
Result ClsRadiZiv::popCall(const char* method, ProgressEvent* event, Result failure, Work work) {
    Call call(*this, method, event);
    const Result result = ensurePopSession(call.params) ? work(call.params) : failure;
    call.ends(result != failure);
    return result;
}

constexpr ClsEmail* kNoEmail = nullptr;
constexpr ClsEmailBundle* kNoBundle = nullptr;
constexpr ClsStringArray* kNoStrings = nullptr;

// Of progress: a POP3 command counts so much when it is sent, and as much when it is answered.
constexpr int kUnitsPerStep = 10, kUnitsPerCommand = 2 * kUnitsPerStep;
