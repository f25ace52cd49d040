// What follows the first handshake: data, the messages that may come between, and the close.
#include <algorithm>

#include "core/base/CritSecExitor.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/progress/ProgressMonitor.h"
#include "net/tcp/SlicedWait.h"
#include "net/tcp/SocketDataReceiver.h"
#include "net/tcp/ZelvaneSocket.h"
#include "net/tls/TlsEndpoint.h"
#include "net/tls/TlsProtocol.h"

static constexpr unsigned int kRecordsOfAWrite = 4;

// ---- Sending ----

bool TlsProtocol::sendApplicationData(TlsBytes data, const TlsCall& call, unsigned int& numSent) {
    const bool listens = call.params.m_dataReceiver != nullptr;
    const unsigned int most = listens ? kTlsMostContent : kRecordsOfAWrite * kTlsMostContent;
    for (TlsReader rest(data);;) {
        const TlsBytes piece = rest.bytes(std::min(rest.rest().size, most));
        if (!checkWaitForTlsRenegotiate(call)) return false;
        if (!m_records.sendData(piece, call)) {
            if (listens && !call.params.m_aborted && !call.params.m_timedOut) receiveLastWords(call);
            return false;
        }
        numSent += piece.size;
        if (rest.atEnd()) return true;
        if (listens && !receiveWhileSending(call)) return false;
    }
}

// The write lock would do, but it knows no time-out and no abort.
bool TlsProtocol::checkWaitForTlsRenegotiate(const TlsCall& call) const {
    if (!m_renegotiateInProgress) return true;
    constexpr unsigned int kSliceMs = 10;
    for (SlicedWait wait(ReadUntilMatchSrc::toWaitMs(call.idleTimeoutMs), kSliceMs); m_renegotiateInProgress;) {
        if (wait.isOver()) {
            call.log.LogError("Timeout waiting for another thread to finish renegotiation.");
            call.params.m_timedOut = true;
            return false;
        }
        if (call.params.spAbortCheck(call.log)) {
            call.log.LogError("Application aborted while waiting for another thread to finish renegotiation.");
            call.params.m_aborted = true;
            return false;
        }
        Psdk::sleepMs(static_cast<int>(wait.nextSliceMs()));
    }
    return true;
}

bool TlsProtocol::receiveWhileSending(const TlsCall& sending) {
    constexpr unsigned int kWaitMs = 10;
    SocketParams& params = sending.params;
    LogBase& log = sending.log;
    if (!(hasHeldData() || m_endpoint.pollDataAvailable(params, log)) ||
        !m_records.m_readLock.tryEnterCriticalSection()) {
        return true;
    }
    DataBuffer data;
    TlsCall call = {kWaitMs, params, log};
    const bool logsTimeouts = std::exchange(params.m_logTimeouts, false);
    const bool received = receiveApplicationData(data, true, call);
    params.m_logTimeouts = logsTimeouts;
    m_records.m_readLock.leaveCriticalSection();

    bool abort = false;
    if (!data.empty()) params.m_dataReceiver->handleReceivedData(data.getData2(), data.getSize(), abort, params, log);
    const char* error = nullptr;
    if (abort) error = "Aborting the TLS send..";
    if (closeNotifyReceived()) {
        error = "Aborting the TLS send because the peer sent the TLS close-notify alert.";
        params.m_connectionClosed = true;
    }
    if (!received && params.hasNonTimeoutError()) error = "Failed to receive TLS application data while sending.";
    if (error) log.LogError(error);
    return !error;
}

// When the line has broken, the peer may have said why.
void TlsProtocol::receiveLastWords(const TlsCall& sending) {
    LogNull quiet(sending.log);
    SocketParams params(nullptr);
    TlsCall call = {ZelvaneSocket::kPollOnce, params, quiet};
    DataBuffer data;
    for (bool abort = false; !abort && receiveApplicationData(data, true, call) && !data.empty(); data.clear())
        sending.params.m_dataReceiver->handleReceivedData(data.getData2(), data.getSize(), abort, sending.params,
                                                          sending.log);
}

// ---- Receiving ----

bool TlsProtocol::takeHeldData(DataBuffer& out, const TlsCall& call) {
    if (!out.append(m_appDataPending)) {
        call.params.m_fatalError = true;
        return false;
    }
    m_appDataPending.clearWithDeallocate();
    m_hasHeldData = false;
    return true;
}

bool TlsProtocol::receiveApplicationData(DataBuffer& out, bool stopAfterRenegotiation, TlsCall& call) {
    CritSecExitor reading(&m_records.m_readLock);
    for (;;) {
        if (hasHeldData() && !m_records.hasFailed()) return takeHeldData(out, call);
        if (closeNotifyReceived() && !m_records.hasFailed()) {
            constexpr unsigned int kCloseWaitMs = 50;
            call.log.LogError("Already received close-notify.");
            answerCloseNotify(call.log);
            m_endpoint.terminateEndpoint(kCloseWaitMs, call.params.m_progressMonitor, call.log);
            call.params.m_tlsCloseNotifyReceived = call.params.m_connectionClosed = true;
            return false;
        }
        const Step step = readOn(out, true, call);
        if (step == Step::kFailed) break;
        if (step == Step::kCloseNotify && call.log.m_verboseLogging) call.log.LogInfo("Received close-notify.");
        if (step != Step::kGoOn && (step != Step::kRenegotiated || stopAfterRenegotiation)) return true;
    }
    if (call.params.m_logTimeouts || !call.params.hasOnlyTimeout()) {
        call.log.LogError("Failed to receive more TLS application data.");
        call.params.logSocketResults("tlsApp", call.log);
    }
    return false;
}

// One message that is waiting, or else one record.
TlsProtocol::Step TlsProtocol::readOn(DataBuffer& out, bool mayRenegotiate, TlsCall& call) {
    if (!m_agreement) {
        call.log.LogError("No incoming security params.");
        call.params.m_fatalError = true;
        return Step::kFailed;
    }
    TlsHandshakeMessage message;
    if (m_records.peekMessage(message)) return processLateMessage(message, mayRenegotiate, call);
    switch (m_records.readRecord(call, &out)) {
        case TlsRecordLayer::Arrival::kFailure:
            return Step::kFailed;
        case TlsRecordLayer::Arrival::kData:
            return Step::kData;
        case TlsRecordLayer::Arrival::kCloseNotify:
            return Step::kCloseNotify;
        case TlsRecordLayer::Arrival::kChangeCipherSpec:
            call.log.LogError("Received a ChangeCipherSpec when expecting application data.");
            m_records.sendFatalAlert(TlsAlert::kUnexpectedMessage, call);
            return Step::kFailed;
        default:
            return Step::kGoOn;
    }
}

// We resume no session by ticket, so only its frame is looked at.
static bool processNewSessionTicket(TlsBytes body, TlsRecordLayer& records, const TlsCall& call) {
    TlsReader reader(body);
    reader.bytes(8);  // its lifetime, and what hides its age
    reader.field(1);
    reader.field(2);
    reader.field(2);
    if (reader.isComplete()) return true;
    call.log.LogError("Invalid NewSessionTicket handshake message.");
    return records.sendFatalAlert(TlsAlert::kDecodeError, call);
}

TlsProtocol::Step TlsProtocol::processLateMessage(const TlsHandshakeMessage& message, bool mayRenegotiate,
                                                  TlsCall& call) {
    if (!m_records.checkUsable(call) || !m_records.countFruitless(call)) return Step::kFailed;
    const bool isTls13 = m_agreement->version == kTls13;
    const bool asksToRenegotiate =
        !isTls13 && (m_isServer ? message.type == TlsMessage::kClientHello
                                : message.type == TlsMessage::kHelloRequest && message.body.empty());
    const bool renegotiates = asksToRenegotiate && mayRenegotiate && m_agreement->secureRenegotiation;
    if (!renegotiates || !m_isServer) m_records.dropMessage(message);  // a ClientHello stays for the handshake
    if (renegotiates) return answerRenegotiation(call);

    bool goesOn;
    if (asksToRenegotiate) {
        goesOn = !mayRenegotiate || m_records.sendWarning(TlsAlert::kNoRenegotiation, call);
    } else if (isTls13 && message.type == TlsMessage::kNewSessionTicket) {
        goesOn = processNewSessionTicket(message.body, m_records, call);
    } else if (isTls13 && message.type == TlsMessage::kKeyUpdate) {
        goesOn = m_records.processKeyUpdate(message.body, call);
    } else {
        call.log.LogError("Received unexpected handshake message when expecting application data..");
        goesOn = m_records.sendFatalAlert(TlsAlert::kUnexpectedMessage, call);
    }
    return goesOn ? Step::kGoOn : Step::kFailed;
}

TlsProtocol::Step TlsProtocol::answerRenegotiation(TlsCall& call) {
    SocketParams& params = call.params;
    if (!m_isServer) {
        m_tls13Enabled = false;
        call.log.LogInfo("Not re-using the session for re-negotiation...");
        params.m_resumeTlsSession = false;
        if (params.m_tlsSessionToResume) params.m_tlsSessionToResume->clearSessionInfo();
    }
    if (params.m_progressMonitor) params.m_progressMonitor->progressInfo("TlsRenegotiate", "starting");
    const bool succeeded = m_agreement && runHandshake(Start::kByPeer, nullptr, call);
    if (params.m_progressMonitor) params.m_progressMonitor->progressInfo("TlsRenegotiate", "finished");
    if (!succeeded)
        return params.hasAnyError() ? Step::kFailed : Step::kGoOn;  // a server may decline what it asked for
    params.m_tlsRenegotiated = true;
    return Step::kRenegotiated;
}

// ---- The close ----

bool TlsProtocol::sendCloseNotify(const TlsCall& call) {
    LogContextExitor context(call.log, "sendCloseNotify");
    return m_records.sendWarning(TlsAlert::kCloseNotify, call);
}

void TlsProtocol::answerCloseNotify(const LogBase& log) {
    if (closeNotifyReceived() && !m_records.hasFailed()) m_records.answerCloseNotify(log);
}

bool TlsProtocol::readCloseNotify(DataBuffer* data, const TlsCall& given) {
    constexpr unsigned int kMostData = 16 * 1024 * 1024;
    LogContextExitor context(given.log, "readCloseNotify");
    // A thread that is receiving will get it itself.
    if (!m_records.m_readLock.tryEnterCriticalSection()) return false;
    CritSecExitor reading(&m_records.m_readLock);  // which leaves it at the end; so the first entry can go
    m_records.m_readLock.leaveCriticalSection();

    DataBuffer dropped;
    DataBuffer& out = data ? *data : dropped;
    const SlicedWait wait(ReadUntilMatchSrc::toWaitMs(given.idleTimeoutMs), nullptr);
    TlsCall call = {ZelvaneSocket::kPollOnce, given.params, given.log};
    const bool logsTimeouts = std::exchange(call.params.m_logTimeouts, false);
    bool goesOn = takeHeldData(out, call);
    while (goesOn && !closeNotifyReceived()) {
        const Step step = readOn(out, false, call);
        if (step == Step::kData) call.numFruitless = 0;
        dropped.clear();
        if (out.getSize() > kMostData) m_records.sendFatalAlert(TlsAlert::kNone, call);
        if (wait.isOver()) break;
        if (step == Step::kFailed) {
            goesOn = call.params.hasOnlyTimeout() &&
                     m_endpoint.waitForMoreData(std::max(wait.leftMs(), 1u), call.params, call.log);
        }
    }
    call.params.m_logTimeouts = logsTimeouts;
    if (!closeNotifyReceived()) call.log.LogError("Failed to read TLS close-notify");
    return closeNotifyReceived();
}
