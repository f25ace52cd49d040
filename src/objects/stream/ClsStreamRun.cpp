// Pumps: whoever moves the bytes from source to sink while the application writes and reads at the two ends.
#include <algorithm>

#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "core/progress/ProgressMonitor.h"
#include "core/threads/_clsTaskBase.h"
#include "objects/stream/StreamCall.h"

static constexpr char kUsedUp[] = "The stream has been read to its end already.";
static constexpr char kBeingRead[] = "Another thread reads the stream's source.";

bool ClsStream::beginPump(LogBase& log) { return takeReservation() || begin(false, log); }

// The mark comes first: a writer that waits for a sink mustn't take the new queue for one of its own.
bool ClsStream::begin(bool byTask, LogBase& log) {
    if (!m_wasAbandoned.exchange(false)) return claim(byTask, log);
    reopenEnds();
    return cls_checkCreateSrcSnk(log);
}

// A read that another thread has begun ends first.
bool ClsStream::claim(bool byTask, LogBase& log) {
    constexpr int kMostMs = 1000;
    bool isFed, isRead;
    {
        CritSecExitor lock(this);
        if (m_running.exchange(true)) return false;
        isFed = !hasSource();
        isRead = !hasSink();
        cls_checkCreateSrcSnk(log);
    }
    for (int i = 0; i < kMostMs && m_plainReads > 0; ++i) {
        if (LockedStreamBuf queue(m_source); queue) queue->dismissReader(log);
        Psdk::sleepMs(1);
    }
    CritSecExitor lock(this);
    returnLeftover();
    m_obstacle = findObstacle(isFed, isRead, byTask);
    return true;
}

void ClsStream::returnLeftover() {
    CritSecExitor lock(this);
    if (m_leftover.getViewSize() == 0) return;
    m_numSent -= m_leftover.getViewSize();
    m_returned.takeView(m_leftover);
    m_sourceEnded = false;
}

// ---- Too late ----

// Threads are told apart by where each has this.
const void* ClsStream::thisThread() {
    static thread_local char mark;
    return &mark;
}

bool ClsStream::writesPlainly(unsigned int n) {
    CritSecExitor lock(this);
    if (m_running || (m_outputDriven && !hasSink())) return false;
    if (n > 0 && hasSink() && !m_sinkClosed) m_plainWriter = thisThread();
    return true;
}

// One thread may write a header, start a task that encrypts, and write on. Who writes in another thread than the one
// that starts the pump can't know what the pump gets.
const char* ClsStream::findObstacle(bool isFed, bool isRead, bool byTask) const {
    if (m_plainReads > 0) return kBeingRead;
    if (m_sourceEnded && m_numReceived > 0 && !m_plainReader && !m_isCopied) return kUsedUp;
    const bool isInOrder = byTask && !m_isWriteClosed && m_plainWriter == thisThread();
    if (isFed && m_plainWriter && !isInOrder)
        return "Bytes were written to the stream before this call had begun. They are in its sink as they were.";
    if (isFed && m_isWriteClosed && m_writeFailReason == kFailed)
        return "Bytes were written to the stream before it had a sink, and are lost.";
    if (isRead && m_plainReader && m_plainReader != thisThread())
        return "Bytes were read from the stream before this call had begun. They came from its source as they were.";
    return nullptr;
}

bool ClsStream::meetsObstacle(LogBase& log) {
    const char* const obstacle = m_obstacle.exchange(nullptr);
    if (!obstacle) return false;
    log.LogError(obstacle);
    m_readFailReason = kFailed;
    return true;
}

bool ClsStream::endPump(bool succeeded, LogBase& log) {
    if (succeeded && meetsObstacle(log)) succeeded = false;
    if (succeeded && m_hasSinkFile && !m_sinkClosed) succeeded = openSinkFile(log);
    if (LockedStreamBuf queue(m_sink); queue && !succeeded) queue->markBroken();
    if (LockedStreamBuf queue(m_source); queue && !succeeded && !m_sourceEnded) queue->refuseMore(log);
    return cls_closeSink(log) && succeeded;
}

// ---- Tasks ----

// Somebody else may have the stream. Then the task fails when it comes to it, or it has to wait.
void ClsStream::reserveFor(const _clsTaskBase& task, Use use) {
    LogNull log;
    if (m_reservedFor || (use == kInput && hasSource())) return;
    if (use == kOutput ? setupForOutputDriven(true, log) : begin(true, log)) m_reservedFor = &task;
}

bool ClsStream::takeReservation() {
    const _clsTaskBase* task = _clsTaskBase::current();
    return task && m_reservedFor.compare_exchange_strong(task, nullptr);
}

void ClsStream::releaseFrom(const _clsTaskBase& task) {
    const _clsTaskBase* expected = &task;
    if (!m_reservedFor.compare_exchange_strong(expected, nullptr)) return;
    LogNull log;
    if (m_running)
        endPump(false, log);
    else
        finalizeOutputDriven(false, log);
    m_wasAbandoned = true;
}

// For the next one, who gets what the application has written so far.
void ClsStream::reopenEnds() {
    if (LockedStreamBuf queue(m_sink); queue) queue->reopen();
    if (LockedStreamBuf queue(m_source); queue) queue->acceptMore();
    m_sinkClosed = false;
}

bool ClsStream::cls_checkCreateSrcSnk(LogBase& log) {
    CritSecExitor lock(this);
    if (!hasSource()) {
        LockedStreamBuf source(m_source.ensureStreamBuf(log));
        if (source && m_isWriteClosed) {  // the application had nothing to write
            source->setEndOfStream(log);
            if (m_numSent == 0) m_sinkClosed = false;
        }
    }
    if (!hasSink()) {
        LockedStreamBuf sink(m_sink.ensureStreamBuf(log));
        m_sinkClosed = false;
    }
    return true;
}

// Once both files are open, the system can copy the rest by itself. Copies nothing where it can't.
unsigned int ClsStream::copyFile() {
    constexpr unsigned int kPiece = 1 << 20;
    if (m_returned.getViewSize() > 0 || !m_hasSourceFile || !m_hasSinkFile || !m_openSource.isOpen() ||
        !m_openSink.isOpen())
        return 0;
    const unsigned int copied = m_openSource.copyTo(m_openSink, kPiece);
    countRead(copied);
    countWritten(copied);
    m_sourceEnded = m_openSource.getRemaining() == 0;
    return copied;
}

bool ClsStream::moveChunk(DataBuffer& chunk, unsigned int& moved, SocketParams& params, LogBase& log) {
    constexpr unsigned int kLeastWaitMs = 1000;  // with a time-out of 0 the run would spin
    bool eof = false;
    chunk.clear();
    const bool ok = cls_readBytes(chunk, true, std::max(m_readTimeoutMs.load(), kLeastWaitMs), eof, params, log);
    const int reason = m_readFailReason;
    if (!ok && (reason == kAborted || reason == kFailed || reason == kInternal)) return false;
    moved = chunk.getSize();
    // After a time-out, too: part of the chunk may have gone out, so that a second try could repeat it.
    return moved == 0 || writeSink(chunk.getData2(), moved, &chunk, params, log);
}

bool ClsStream::pump(SocketParams& params, LogBase& log) {
    if (m_obstacle != kUsedUp && m_obstacle != kBeingRead)
        m_obstacle = nullptr;  // what goes past a mere copy is the same
    if (meetsObstacle(log)) return false;
    DataBuffer chunk;
    while (!m_sourceEnded) {
        if (isAborted(params, log)) {
            m_readFailReason = kAborted;
            return false;
        }
        params.initFlags();
        unsigned int moved = copyFile();
        if (moved == 0 && !moveChunk(chunk, moved, params, log)) return false;
        if (moved > 0 && params.m_progressMonitor) params.m_progressMonitor->consumeProgress(moved, log);
    }
    if (log.m_verboseLogging) log.LogInfo("endOfStream..");
    return true;
}

bool ClsStream::RunStream(ProgressEvent* progress) {
    CritSecExitor run(&m_runLock);
    enterContextBase2("RunStream", m_runLog);
    m_log.m_abortCurrent = false;
    bool ok = beginPump(m_runLog);
    if (ok) {
        ProgressMonitorPtr monitor(progress, m_heartbeatMs, m_percentDoneScale, get_Length());
        SocketParams params(monitor.getPm());
        if (monitor.getPm()) monitor.getPm()->progressInfo("stream", "starting");
        ok = endPump(pump(params, m_runLog), m_runLog);
        m_plainReader = nullptr;
        m_isCopied = ok;
        m_running = false;
        if (!ok && m_readFailReason == kAborted) failRead(m_runLog);
        if (monitor.getPm()) {
            monitor.getPm()->progressInfo("stream", "finished");
            monitor.getPm()->progressInfoInt("success", ok);
        }
    } else {
        m_runLog.LogError("Stream is already running.");
    }
    logSuccessFailure2(ok, m_runLog);
    m_runLog.LeaveContext();
    m_log.takeLogger(m_runLog);
    return ok;
}
