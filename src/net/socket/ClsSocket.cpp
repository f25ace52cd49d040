// Life, the connection object, and the checks that methods begin with.
#include "net/socket/ClsSocket.h"

#include <new>
#include <utility>

#include "core/log/DataLog.h"
#include "core/log/LogNull.h"
#include "net/socket/ClsSocketCall.h"

static constexpr int kClassId = 21;

ClsSocket::Call::Call(ClsSocket& object, const char* method, ProgressEvent* event, Kind kind)
    : Selected(object, kind != kOnItself),
      m_lock(&**this),
      m_monitor(event, (*this)->m_heartbeatMs, (*this)->m_percentDoneScale, 0),
      log((*this)->m_log),
      params(m_monitor.getPm()) {
    if (kind != kTransfer) {
        (*this)->enterContextBase(method);
        return;
    }
    log.beginMethod(method, _zvLogger::kVersionOnly);
    log.clearLastJsonData();
    log.m_abortCurrent.store(false, std::memory_order_relaxed);
}

ClsSocket::Call::~Call() {
    log.LeaveContext();
    CallLog::callEnds(**this);
}

bool ClsSocket::Call::finish(bool ok) {
    (*this)->m_lastMethodFailed = !ok;
    logSuccessFailure2(ok, log);
    return ok;
}

// ---- Life ----

static int nextObjectId() {
    static std::atomic<int> next{1};
    return next++;
}

ClsSocket::ClsSocket() : m_objectId(nextObjectId()) {
    m_clsType = kClassId;
    m_httpProxyForHttp = false;
    m_acceptableCaDns.m_ownsObjects = true;
}

ClsSocket* ClsSocket::createNewCls() { return new (std::nothrow) ClsSocket; }

ClsSocket::~ClsSocket() {
    deleteAsync();
    hurryMembersClosing();
    setConnection(nullptr);
    delete m_sessionLog;
}

void ClsSocket::copySettings(const ClsSocket& other) {
    m_settings = other.m_settings;
    m_heartbeatMs = other.m_heartbeatMs;
    _clsTcp::put_SoSndBuf(other.m_soSndBuf);
    _clsTcp::put_SoRcvBuf(other.m_soRcvBuf);
    m_tcpNoDelay = other.m_tcpNoDelay;
    m_stringCharset.copyFromX(other.m_stringCharset);
    m_sessionLogEncoding.setString(other.m_sessionLogEncoding);
    m_listenPort = other.m_listenPort.load();
    copyFromTlsOptions(other);
}

ClsSocket* ClsSocket::createClone() {
    ClsSocket* const clone = createNewCls();
    if (!clone) return nullptr;
    clone->copySettings(*this);
    clone->m_soReuseAddr = m_soReuseAddr;
    clone->m_keepAlive = m_keepAlive;
    clone->setConnection(connection());
    return clone;
}

ClsSocket* ClsSocket::CloneSocket() { return Call(*this, "CloneSocket")->createClone(); }

bool ClsSocket::TakeConnection(ClsSocket& other) {
    Call call(*this, "TakeConnection", nullptr, Call::kOnItself);
    return takeSocket(other, call.log);
}

bool ClsSocket::isInsideMethod() const {
    return m_readInProgress || m_sendInProgress || m_connectInProgress || m_inExclusiveCall;
}

static bool refuse(const char* text, LogBase& log) { return failWith(log, text); }

bool ClsSocket::takeSocket(ClsSocket& other, LogBase& log) {
    constexpr char kOtherIsBusy[] = "Error: synchronous method in progress in callee.";
    if (!other.connection()) return refuse("No socket exists for taking.", log);
    if (&other == this) return true;
    if (isInsideMethod()) return refuse("Error: synchronous method in progress in caller.", log);
    if (other.isInsideMethod() || !other.tryEnterCriticalSection()) return refuse(kOtherIsBusy, log);
    CritSecExitor otherLock(&other);
    other.leaveCriticalSection();
    LogNull quiet;
    if (!checkAsyncInProgress(kBothWays, quiet))
        return refuse("Error: asynchronous method in progress in caller.", log);
    if (!other.checkAsyncInProgress(kBothWays, quiet))
        return refuse("Error: asynchronous method in progress in callee.", log);

    if (const ClsRef<Socket2> moved = other.connection(); moved.get() != connection().get()) {
        setConnection(moved);
        other.setConnection(nullptr);
    }
    copySettings(other);
    other.m_listenPort = 0;
    m_userData.setString(other.m_userData);
    ClsBase::put_VerboseLogging(other.ClsBase::get_VerboseLogging());
    m_lastMethodFailed = other.m_lastMethodFailed;
    m_connectFailReason = other.m_connectFailReason;
    m_receiveFailReason = other.m_receiveFailReason;
    m_sendFailReason = other.m_sendFailReason;
    return true;
}

// ---- The connection object ----

ClsRef<Socket2> ClsSocket::connection() const {
    CritSecExitor lock(&m_stateLock);
    return m_socket2;
}

// The former one goes after the lock.
void ClsSocket::setConnection(ClsRef<Socket2> connection) {
    CritSecExitor lock(&m_stateLock);
    std::swap(m_socket2, connection);
    m_peerHasClosed = false;
}

Socket2* ClsSocket::getSocket2() { return connection().release(); }

bool ClsSocket::checkCreate(LogBase& log) {
    if (connection()) return true;
    const auto fresh = ClsRef<Socket2>::sharing(Socket2::createNewSocket2());
    if (!fresh) return false;
    if (!m_soSndBufUnset) fresh->put_sock2SndBufSize(static_cast<unsigned int>(m_soSndBuf), log);
    if (!m_soRcvBufUnset) fresh->put_sock2RcvBufSize(static_cast<unsigned int>(m_soRcvBuf), log);
    fresh->put_IdleTimeoutMs(readIdleMs());
    fresh->SetKeepAlive(m_keepAlive);
    setConnection(fresh);
    return true;
}

bool ClsSocket::checkRecreate(bool keepSshTunnel, ProgressMonitor* monitor, LogBase& log) {
    m_listenPort = 0;
    m_settings.isSslServer = false;
    if (const ClsRef<Socket2> old = connection(); old && keepSshTunnel && old->isSsh()) {
        old->sockClose(Farewell::kTls, readIdleMs(), log, monitor);
        if (old->isSsh()) return true;
    }
    // The tunnel may be all that hides what is sent.
    if (keepSshTunnel && m_settings.wantsTunnel)
        return refuse("Lost SSH tunnel. Open another, or call SshCloseTunnel to connect without one.", log);
    setConnection(nullptr);
    return checkCreate(log);
}

void ClsSocket::checkDeleteDisconnected(bool knownClosed, LogBase& log) {
    const ClsRef<Socket2> held = connection();
    if (!held || held->isSsh() || held->isListening()) return;
    if (knownClosed || !held->isSock2Connected(true, log)) setConnection(nullptr);
}

// To a connection that has just been made.
void ClsSocket::applyOptions(Socket2& connection, LogBase& log) {
    if (m_tcpNoDelay) connection.setTcpNoDelay(true, log);
    connection.SetKeepAlive(m_keepAlive);
    connection.setSoSndBuf(static_cast<unsigned int>(m_soSndBuf), log);
    connection.setSoRcvBuf(static_cast<unsigned int>(m_soRcvBuf), log);
    connection.logSocketOptions(log);
}

DataLog* ClsSocket::sessionLog() {
    if (!m_settings.keepSessionLog) return nullptr;
    if (!m_sessionLog) m_sessionLog = new (std::nothrow) DataLog;
    return m_sessionLog;
}

// ---- Checks and fail reasons ----

bool ClsSocket::checkAsyncInProgress(Direction direction, LogBase& log) const {
    if (!m_async) return true;
    if (isAsyncRunning(kAsyncConnect)) return refuse("Async connect already in progress.", log);
    if (isAsyncRunning(kAsyncAccept)) return refuse("Async accept already in progress.", log);
    if ((direction & kSending) && isAsyncRunning(kAsyncSend)) return refuse("Async send already in progress.", log);
    if ((direction & kReading) && isAsyncRunning(kAsyncReceive))
        return refuse("Async receive already in progress.", log);
    return true;
}

bool ClsSocket::checkReady(Direction direction, const ClsRef<Socket2>& connection, int& failReason,
                           LogBase& log) const {
    failReason = kAsyncInProgress;
    if (!checkAsyncInProgress(direction, log)) return false;
    failReason = kNotConnected;
    if (!connection) return refuse("No connection is established", log);
    failReason = kNoFailure;
    return true;
}

int ClsSocket::failReasonOf(const SocketParams& params, int otherwise) {
    if (params.m_timedOut) return kTimedOut;
    if (params.m_aborted) return kAborted;
    if (params.m_socketErrorKind == SocketParams::kReset) return kReset;
    if (params.m_socketErrorKind == SocketParams::kConnAborted) return kConnectionAborted;
    if (params.m_fatalError) return kFatalError;
    return params.m_connectionClosed ? kClosed : otherwise;
}
