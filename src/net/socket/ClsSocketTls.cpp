// Starting, ending and renewing TLS.
#include "core/base/BusyFlag.h"
#include "core/log/DataLog.h"
#include "net/socket/ClsSocketCall.h"

unsigned int ClsSocket::handshakeWaitMs() const { return sendIdleMs() ? sendIdleMs() : answerWaitMs(); }

bool ClsSocket::ConvertToSsl(ProgressEvent* event) {
    Call call(*this, "ConvertToSsl", event);
    const BusyFlag reading(call->m_readInProgress);
    const ClsRef<Socket2> held = call->connection();
    int& reason = call->m_receiveFailReason;
    if (!call->checkReady(kBothWays, held, reason, call.log)) return call.finish(false);
    if (!held->isSock2Connected(true, call.log)) {
        reason = kNotConnected;
        return call.fail("No connection is established (2)");
    }
    const bool ok = held->convertToTls("", *call, call->handshakeWaitMs(), call.params, call.log);
    if (!ok) reason = failReasonOf(call.params, kOtherFailure);
    return call.finish(ok);
}

bool ClsSocket::ConvertFromSsl(ProgressEvent* event) {
    Call call(*this, "ConvertFromSsl", event);
    const BusyFlag reading(call->m_readInProgress);
    const ClsRef<Socket2> held = call->connection();
    int& reason = call->m_receiveFailReason;
    if (!call->checkReady(kBothWays, held, reason, call.log)) return call.finish(false);
    const bool ok = held->convertFromTls(call->readIdleMs(), call.params, call.log);
    if (!ok) reason = kOtherFailure;
    return call.finish(ok);
}

bool ClsSocket::TlsRenegotiate(ProgressEvent* event) {
    Call call(*this, "TlsRenegotiate", event);
    const ClsRef<Socket2> held = call->connection();
    int& reason = call->m_sendFailReason;
    if (!call->checkReady(kBothWays, held, reason, call.log)) return call.finish(false);
    const BusyFlag reading(call->m_readInProgress), sending(call->m_sendInProgress);
    if (!reading) {
        call->m_receiveFailReason = kBusy;
        return call.fail("Another thread is already reading this socket.");
    }
    if (!sending) {
        reason = kBusy;
        return call.fail("Another thread is already writing this socket.");
    }
    const unsigned char mark = '-';
    if (DataLog* const kept = call->sessionLog()) kept->append2("Renegotiate", &mark, 1, 0);
    if (held->tlsRenegotiate(*call, call->handshakeWaitMs(), call.log, call.params)) return call.finish(true);
    reason = failReasonOf(call.params, kOtherFailure);
    call->checkDeleteDisconnected(false, call.log);
    return call.finish(false);
}

// ---- The authorities whose clients a server accepts ----

bool ClsSocket::AddSslAcceptableClientCaDn(const XString& dn) {
    const BusyFlag exclusive(m_inExclusiveCall);
    if (!exclusive) return false;
    Call call(*this, "AddSslAcceptableClientCaDn", nullptr, Call::kOnItself);
    StringBuffer name(dn.getUtf8());
    name.trim2();
    call.log.LogDataSb("dn", name);
    if (name.getSize() > 0) return m_acceptableCaDns.appendString(name.getString());
    return failWith(call.log, "Empty string passed in argument.");
}

int ClsSocket::get_NumSslAcceptableClientCAs() {
    CritSecExitor lock(this);
    const ClsRef<Socket2> held = connection();
    return held ? held->get_NumSslAcceptableClientCAs() : 0;
}

bool ClsSocket::GetSslAcceptableClientCaDn(int index, XString& out) {
    Call call(*this, "GetSslAcceptableClientCaDn", nullptr, Call::kOnItself);
    out.clear();
    const ClsRef<Socket2> held = connection();
    if (!held) call.log.LogError("Not connected.");
    return held && (held->GetSslAcceptableClientCaDn(index, out) || notFoundAt(call.log, "name", index));
}

int ClsSocket::get_NumReceivedClientCerts() {
    const ClsRef<Socket2> held = connection();
    return held ? held->get_NumReceivedClientCerts() : 0;
}
