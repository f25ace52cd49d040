#pragma once

#include "core/progress/AsyncProgressEvent.h"

class LogBase;

// Turns the work that an operation has done into percent events, and asks at intervals whether to stop. A request to
// stop comes from the event sink, from the object's AbortCurrent (through the log), from a cancelled task or from the
// end of the worker pool; it stays until the monitor is reset.
//
// It is used by the thread that runs the call. Engines get a pointer to it, null when nobody listens.
class ProgressMonitor : public ZelvaneObject {
  public:
    ProgressMonitor();
    // A null sink is replaced by an event of the monitor's own. The scale is the percent value that means "complete".
    ProgressMonitor(ProgressEvent* sink, unsigned int heartbeatMs, unsigned int scale, int64_t total);
    ~ProgressMonitor() override;
    static ProgressMonitor* createNewObject(ProgressEvent* sink, unsigned int heartbeatMs, unsigned int scale,
                                            int64_t total);
    void initializePm(ProgressEvent* sink, unsigned int heartbeatMs, unsigned int scale, int64_t total);

    // ---- Work done. Answers of true ask the operation to stop. ----
    void progressReset(int64_t total, LogBase& log);
    void addToTotal_32(unsigned int n);
    bool consumeProgress(int64_t n, LogBase& log);
    bool consumeProgressA(int64_t n, LogBase& log);        // counts even while m_suppressPercent is set
    void consumeProgressNoAbort(int64_t n, LogBase& log);  // asks nobody
    void consumeRemaining(LogBase& log);                   // the operation is complete
    void setAmountConsumed(int64_t n, bool& abort, LogBase& log);

    int64_t amountConsumed_64() const { return isAlive() ? m_consumed : 0; }
    int64_t amountRemaining_64() const { return isAlive() ? m_totalAmount - m_consumed : 0; }
    unsigned int currentPercentDone() const { return percentConsumed64(m_consumed, m_totalAmount); }
    unsigned int percentConsumed64(int64_t consumed, int64_t total) const;

    // ---- Requests to stop ----
    unsigned int getHeartbeatMs() const { return m_heartbeatMs; }  // 0: no abort-check events
    bool abortCheck(LogBase& log);                                 // asks everybody, the event sink once each heartbeat
    bool get_Aborted(LogBase& log);                                // raises no event
    void fireAbortCheck();
    void clearAbort();
    void forceAsyncAbort();  // sets the own event's flag, from any thread
    bool isWithinThreadPoolBgTask() const { return isAlive() && m_inPoolTask; }

    // ---- Events passed on ----
    void progressInfo(const char* name, const char* value);
    void progressInfoInt(const char* name, int value) { progressInfoInt64(name, value); }
    void progressInfoInt64(const char* name, int64_t value);
    void textData(const char* text);
    static void pprogressInfo(ProgressEvent* sink, const char* name, const char* value);
    ProgressEvent* getProgressEvent() const { return m_event; }
    ProgressEvent* getProgEvent_CAREFUL() const { return isAlive() ? m_event : nullptr; }

    int64_t m_resumeAmount = 0;       // there before the operation began; counts again after each progressReset
    bool m_suppressPercent = false;   // set around command exchanges: nothing is counted or reported
    bool m_holdFinalPercent = false;  // set for batches: only consumeRemaining reports that all is done

  private:
    bool advanceTo(int64_t consumed, const char* logName, LogBase& log);
    void reportPercent(unsigned int percent, const char* logName, LogBase& log);
    bool stopRequested(LogBase& log);
    void obeyRequest(LogBase& log);

    AsyncProgressEvent m_ownEvent;
    ProgressEvent* m_event;  // not owned
    bool m_inPoolTask = false;
    bool m_aborted = false;
    bool m_saidWhy = false;
    bool m_noAbortCheck = false;
    unsigned int m_lastPercent = 0;
    unsigned int m_heartbeatMs = 0;  // 0: no abort-check events
    unsigned int m_percentScale = 100;
    unsigned int m_lastCallbackTick = 0;
    unsigned int m_lastAbortCheckTick = 0;
    int64_t m_totalAmount = 100;
    int64_t m_consumed = 0;
};
