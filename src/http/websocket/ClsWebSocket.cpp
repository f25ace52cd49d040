/*
 * Runs a client's WebSocket session on a connection that a REST object has upgraded. The handshake
 * fields go into that object's request; when the server's answer has passed the checks, the socket
 * moves here, and frames are written through m_writer and read through m_reader. ReadFrame
 * receives and parses until m_frame holds a whole frame, answers a Ping or Close where the
 * settings ask for it, and leaves the frame to the getters. UseConnection comes first, then
 * AddClientHeaders, the request and ValidateServerHandshake. Once a Close has gone each way, in
 * either order, the connection ends.
 */
#include "http/websocket/ClsWebSocket.h"

#include <algorithm>
#include <new>
#include <utility>

#include "core/log/LogNull.h"
#include "core/progress/PercentPause.h"
#include "core/text/CodePages.h"
#include "core/text/WholeCharacters.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/random/ZelvaneRand.h"
#include "http/EventCall.h"
#include "http/Pieces.h"
#include "http/rest/ClsRest.h"
#include "http/signing/SigningText.h"
#include "net/connection/Socket2.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"

namespace {

constexpr char kKeyField[] = "Sec-WebSocket-Key", kProtocolField[] = "Sec-WebSocket-Protocol";
constexpr struct {
    const char *name, *value;
} kFixedFields[] = {{"Upgrade", "websocket"}, {"Connection", "Upgrade"}, {"Sec-WebSocket-Version", "13"}};

// Splits the request's own list at the commas: "chat, superchat" gives "chat" and " superchat",
// whose space must go before the comparison. The caller asks only about a name that isn't empty,
// so a request without the field has nothing to match.
bool wasOffered(const StringBuffer& protocol, const MimeHeader& request) {
    StringBuffer offered;
    request.getMimeFieldUtf8(kProtocolField, offered);
    for (StringBuffer& name : Pieces(offered, ',')) {
        name.trim2();
        if (name.equals(protocol)) return true;
    }
    return false;
}

bool checkHandshake(const ClsRest& rest, LogBase& log) {
    const HttpResponseHeader& response = rest.responseHeader();
    if (!response.hasFieldWithValueIgnoreCaseUtf8("Upgrade", "websocket") ||
        !response.listsToken("Connection", "upgrade"))
        return failWith(log, "The server hasn't upgraded the connection to a WebSocket.");
    // The key comes from the text of the request as it was sent, since AddClientHeaders keeps no
    // copy. This also works when ValidateServerHandshake has already removed the field from the
    // REST object.
    XString sent;
    rest.get_LastRequestHeader(sent);
    MimeHeader request;
    request.m_control.m_httpHeader = true;
    request.loadWholeText(sent.getUtf8(), sent.getSizeUtf8(), kUtf8, nullptr, log);

    StringBuffer key, expected, accept, extensions, protocol;
    if (!request.getMimeFieldUtf8(kKeyField, key))
        return failWith(log, "The last request had no Sec-WebSocket-Key. Call AddClientHeaders before it.");
    // RFC 6455 fixes this text. It is joined to the key's 24 Base64 characters, not to the 16
    // bytes behind them, and the 20 bytes of the SHA-1 become the 28 characters to compare.
    key.append("258EAFA5-E914-47DA-95CA-C5AB0DC85B11");
    DataBuffer digest;
    _zvHash::doHash(key.getString(), key.getSize(), _zvHash::idSha1, digest);
    appendPlainBase64(digest, expected);
    if (!response.getHeaderFieldUtf8("Sec-WebSocket-Accept", accept) || !accept.equals(expected))
        return failWith(log, "The server's Sec-WebSocket-Accept doesn't answer the key that was sent.");
    response.getHeaderFieldUtf8("Sec-WebSocket-Extensions", extensions);
    // AddClientHeaders offers no extension, and the reader refuses a frame with a reserved bit, so
    // frames changed by an extension couldn't be read.
    if (extensions.getSize() > 0) return failWith(log, "The server wants an extension, and none is supported.");
    response.getHeaderFieldUtf8(kProtocolField, protocol);
    // The server may leave the protocol out even when some were offered, but a name that it gives
    // must be one of them.
    return protocol.getSize() == 0 || wasOffered(protocol, request) ||
           failWith(log, "The server has chosen a protocol that wasn't offered.");
}

}  // namespace

ClsWebSocket::ClsWebSocket() {
    constexpr int kClassId = 30;
    m_clsType = kClassId;
}

ClsWebSocket::~ClsWebSocket() = default;

// Null when memory is short, as this form of new doesn't throw.
ClsWebSocket* ClsWebSocket::createNewCls() { return new (std::nothrow) ClsWebSocket; }

// ---- The connection ----

void ClsWebSocket::closeConnection(Farewell farewell, LogBase& log) {
    constexpr unsigned int kFarewellMs = 50;
    // Set before the early return, so a second call is harmless. The last frame, the Close status
    // and m_closeSent are kept, and the getters can still be asked after the connection has ended.
    m_isConnected = false;
    // The start of a half-received frame would otherwise be read as the beginning of the next
    // connection's data.
    m_reader.reset();
    if (!m_socket) return;
    m_socket->sockClose(farewell, kFarewellMs, log);
    m_socket.reset();
}

// Also forgets what closeConnection keeps. The settings and m_rest don't belong to a session and
// stay.
void ClsWebSocket::resetSession(LogBase& log) {
    closeConnection(Farewell::kTls, log);
    m_frame.clear();
    m_unansweredPing.clear();
    m_closeReason.clear();
    m_failReason = m_unreportedLoss = kNoFailure;
    // If m_sendingKind survived, the first frame on a new connection would go out as a
    // continuation of a message that the new server has never seen.
    m_closeStatus = m_sendingKind = 0;
    m_needSendPong = m_pongConsumed = m_hasFrame = m_closeSent = false;
}

bool ClsWebSocket::UseConnection(ClsRest& rest) {
    EventCall call(*this, "UseConnection");
    resetSession(call.log);
    m_rest = ClsRef<ClsRest>::sharing(&rest);
    return call.end(true);
}

bool ClsWebSocket::AddClientHeaders() {
    constexpr unsigned int kKeySize = 16;
    EventCall call(*this, "AddClientHeaders");
    if (!m_rest) return call.end(failWith(call.log, "Call UseConnection first."));
    bool ok = true;
    // After the first failure no further field is added, and the key isn't made either.
    for (const auto& field : kFixedFields) ok = ok && m_rest->addHeader(field.name, field.value);
    DataBuffer random;
    StringBuffer key;
    return call.end(ok && ZelvaneRand::randomBytes(kKeySize, random) && appendPlainBase64(random, key) &&
                    m_rest->addHeader(kKeyField, key.getString()));
}

bool ClsWebSocket::ValidateServerHandshake() {
    EventCall call(*this, "ValidateServerHandshake");
    if (!m_rest) return call.end(failWith(call.log, "Call UseConnection first."));
    // Held to the end of the method, so that the status, the released connection and the headers
    // that checkHandshake reads belong to the same request, even if another thread uses the REST
    // object.
    CritSecExitor restLock(m_rest.get());
    const int status = m_rest->get_ResponseStatusCode();
    call.log.LogDataLong("statusCode", status);
    if (status != 0 && status < 500) {  // a server that wasn't there is asked again, also behind a gateway
        // So 101 or 404 takes the fields away, and later requests no longer ask for an upgrade;
        // after 0 or 503 they stay, key included, and the request can simply be repeated.
        for (const auto& field : kFixedFields) m_rest->removeHeader(field.name);
        m_rest->removeHeader(kKeyField);
    }
    Socket2* const connection = m_rest->releaseUpgradedConnection();
    if (!connection) return call.end(failWith(call.log, "The REST object has no connection that got status 101."));
    // Comes after the test for null: when there is no new connection to take, a session that is
    // still running goes on undisturbed.
    resetSession(call.log);
    m_socket.reset(connection);
    if (!checkHandshake(*m_rest, call.log)) {
        closeConnection(Farewell::kNone, call.log);
        return call.end(false);
    }
    // Small frames such as a Pong then leave at once and don't wait to be gathered with later
    // data.
    m_socket->setTcpNoDelay(true, call.log);
    // Set last, because get_IsConnected reads it without the lock and must not see true before the
    // handshake has been checked.
    m_isConnected = true;
    return call.end(true);
}

bool ClsWebSocket::CloseConnection() {
    EventCall call(*this, "CloseConnection");
    closeConnection(Farewell::kTls, call.log);
    // A loss that PollDataAvailable found is dropped here, so the next ReadFrame reports
    // kNoConnection and not the older reason.
    m_unreportedLoss = kNoFailure;
    return call.end(true);
}

// ---- Sending ----

bool ClsWebSocket::send(int opcode, bool isFinal, const void* data, unsigned int n, SocketParams& params,
                        LogBase& log) {
    if (!m_socket) return failWith(log, "There is no WebSocket connection.");
    // Nothing has been sent at this point, so the connection stays usable after this failure.
    if (!m_writer.begin(opcode, isFinal, data, n)) return failWith(log, "Failed to make the frame's mask.");
    // The header alone keeps the writer from being done, so a frame without payload still goes out
    // as one piece.
    while (!m_writer.isDone()) {
        const DataBuffer* const piece = m_writer.nextPiece();
        if (piece && m_socket->s2_sendManyBytes(piece->getData2(), piece->getSize(), piece->getSize(),
                                                static_cast<unsigned int>(m_idleTimeoutMs), log, params))
            continue;
        // Part of the frame may be out already. The server would take whatever is sent next for
        // the rest of it, so the connection can't be used again, not even after a time-out.
        closeConnection(Farewell::kNone, log);
        return failWith(log, "Failed to send the frame.");
    }
    return true;
}

bool ClsWebSocket::sendData(int kind, bool isFinal, const void* data, unsigned int n, SocketParams& params,
                            LogBase& log) {
    if (m_closeSent) return failWith(log, "Already sent the Close frame.");
    if (m_sendingKind != 0 && m_sendingKind != kind)
        return failWith(log, "Text and binary frames can't be mixed in one message.");
    if (params.m_progressMonitor) params.m_progressMonitor->progressReset(n, log);
    // Only the first frame of a message names its kind. Three text frames, the last one final, go
    // out with the opcodes 1, 0 and 0, while m_sendingKind is 1, 1 and then 0.
    if (!send(m_sendingKind ? WebSocketFrame::kContinuation : kind, isFinal, data, n, params, log)) return false;
    // Changed only after success: when the mask couldn't be made, the same frame can be sent again
    // with the right opcode.
    m_sendingKind = isFinal ? 0 : kind;
    return true;
}

bool ClsWebSocket::SendFrame(const XString& text, bool isFinal, ProgressEvent* event) {
    EventCall call(*this, "SendFrame", event);
    return call.end(
        sendData(WebSocketFrame::kText, isFinal, text.getUtf8(), text.getSizeUtf8(), call.params, call.log));
}

bool ClsWebSocket::SendFrameSb(const ClsStringBuilder& text, bool isFinal, ProgressEvent* event) {
    EventCall call(*this, "SendFrameSb", event);
    return call.end(sendData(WebSocketFrame::kText, isFinal, text.m_str.getUtf8(), text.m_str.getSizeUtf8(),
                             call.params, call.log));
}

bool ClsWebSocket::SendFrameBd(const ClsBinData& data, bool isFinal, ProgressEvent* event) {
    EventCall call(*this, "SendFrameBd", event);
    return call.end(sendData(WebSocketFrame::kBinary, isFinal, data.m_data.getData2(), data.m_data.getSize(),
                             call.params, call.log));
}

bool ClsWebSocket::SendPing(const XString& text, ProgressEvent* event) {
    EventCall call(*this, "SendPing", event);
    if (text.getSizeUtf8() > WebSocketFrame::kLargestControl)
        return call.end(failWith(call.log, "A Ping frame has at most 125 bytes."));
    // Goes past sendData, because a control frame may stand between the frames of a message and
    // must leave m_sendingKind alone.
    return call.end(send(WebSocketFrame::kPing, true, text.getUtf8(), text.getSizeUtf8(), call.params, call.log));
}

// Sends back the payload of the latest Ping. When none is waiting, the Pong is empty. After a
// failure the payload and m_needSendPong stay as they are.
bool ClsWebSocket::sendPong(SocketParams& params, LogBase& log) {
    if (!send(WebSocketFrame::kPong, true, m_unansweredPing.getData2(), m_unansweredPing.getSize(), params, log))
        return false;
    m_unansweredPing.clear();
    m_needSendPong = false;
    return true;
}

bool ClsWebSocket::SendPong(ProgressEvent* event) {
    EventCall call(*this, "SendPong", event);
    return call.end(sendPong(call.params, call.log));
}

bool ClsWebSocket::sendClose(int status, const char* reason, SocketParams& params, LogBase& log) {
    if (m_closeSent) return failWith(log, "Already sent the Close frame.");
    DataBuffer payload;
    if (status != WebSocketFrame::kNoStatus) {
        const size_t length = strlen(reason);
        // Two of the 125 bytes are for the status. With 122 ASCII letters and an "é", the reason
        // has 124 bytes and room is 123; that would split the "é", so wholeCharacters brings it
        // down to 122.
        const auto room = static_cast<unsigned int>(std::min<size_t>(length, WebSocketFrame::kLargestControl - 2));
        if (length > room) log.LogData("warning", "The reason was cut off: a Close frame has room for 123 bytes.");
        payload.appendUint16_be(static_cast<unsigned int>(status));
        payload.append(reason, wholeCharacters(reinterpret_cast<const unsigned char*>(reason), room, kUtf8));
    }
    m_closeSent = send(WebSocketFrame::kClose, true, payload.getData2(), payload.getSize(), params, log);
    // This Close was the answer to the server's, so both sides are finished. If the server's
    // hasn't come yet, the socket stays open for ReadFrame to fetch it.
    if (get_CloseReceived()) closeConnection(Farewell::kTls, log);
    return m_closeSent;
}

bool ClsWebSocket::SendClose(bool withStatus, int status, const XString& reason, ProgressEvent* event) {
    EventCall call(*this, "SendClose", event);
    // 1005 is refused here, so a caller can't pass the kNoStatus that makes sendClose leave the
    // payload empty; withStatus does that.
    if (withStatus && !WebSocketFrame::isSendableStatus(status)) {
        call.log.LogDataLong("statusCode", status);
        return call.end(failWith(call.log, "A Close frame can't carry this status code."));
    }
    return call.end(
        sendClose(withStatus ? status : WebSocketFrame::kNoStatus, reason.getUtf8(), call.params, call.log));
}

// ---- Reading ----

ClsWebSocket::FailReason ClsWebSocket::noteFailure(const SocketParams& params, LogBase& log) {
    params.logSocketResults("readFrame", log);
    // An abort and a time-out leave the socket and the bytes received so far, which lets the next
    // ReadFrame go on in the middle of a frame. The other failures end the connection.
    if (params.m_aborted) return kAborted;
    if (params.hasOnlyTimeout()) return kTimedOut;
    closeConnection(Farewell::kNone, log);
    if (params.m_socketErrorKind == SocketParams::kReset) return kReset;
    if (params.m_fatalError) return kSocketError;
    return params.m_connectionClosed ? kClosed : kOtherFailure;
}

ClsWebSocket::FailReason ClsWebSocket::readOneFrame(SocketParams& params, LogBase& log) {
    if (!m_socket) {
        log.LogError("There is no WebSocket connection.");
        // A loss that PollDataAvailable met is handed out once; calls after that get
        // kNoConnection.
        return m_unreportedLoss ? std::exchange(m_unreportedLoss, kNoFailure) : kNoConnection;
    }
    const PercentPause pause(params.m_progressMonitor);
    WebSocketFrameReader::Outcome outcome;
    // The reader is asked before the socket, as one receive can bring several frames and the next
    // one may be here already.
    while ((outcome = m_reader.next(m_frame)) == WebSocketFrameReader::kNeedsMore) {
        // Bytes that the socket object already holds come first. Waiting for new ones could time
        // out although the frame has arrived.
        const bool ok = m_socket->getRumAlreadyBufferedSize() > 0
                            ? m_socket->takeRumBuffered(m_reader.input())
                            : m_socket->receiveSome(m_reader.input(), ZelvaneSocket::kBulkChunk,
                                                    static_cast<unsigned int>(m_idleTimeoutMs), params, log);
        if (!ok) return noteFailure(params, log);
    }
    if (outcome == WebSocketFrameReader::kFrame) return kNoFailure;
    log.LogError(m_reader.failure);
    // Must come before the closing, while there is still a socket to tell the server the reason,
    // such as 1007 for bad UTF-8.
    if (!m_closeSent) sendClose(m_reader.failureStatus, "", params, log);
    closeConnection(Farewell::kTls, log);
    return kProtocolError;
}

// The frame is the result also when the answer can't be sent.
void ClsWebSocket::answerFrame(SocketParams& params, LogBase& log) {
    if (m_frame.opcode == WebSocketFrame::kPing) {
        // Copied, since the next read overwrites m_frame. A newer Ping replaces one that is still
        // unanswered.
        m_unansweredPing.copy(m_frame.payload);
        m_needSendPong = true;
        if (m_pingAutoRespond) sendPong(params, log);
    } else if (m_frame.opcode == WebSocketFrame::kClose) {
        m_closeReason.clear();
        m_closeReason.appendN(reinterpret_cast<const char*>(m_frame.payload.getDataAt2(2)),
                              m_frame.payload.getSize() - 2);
        // A Close without a status gives 1005 and not 0, so get_CloseReceived is true for it as
        // well.
        m_closeStatus = m_frame.closeStatus();
        // If the own Close went out earlier, this one completes the exchange. Otherwise sendClose
        // answers with the same status and then closes; without the automatic answer, the socket
        // waits for SendClose.
        if (m_closeSent) {
            closeConnection(Farewell::kTls, log);
        } else if (m_closeAutoRespond) {
            sendClose(m_closeStatus, "", params, log);
        }
    }
}

bool ClsWebSocket::ReadFrame(ProgressEvent* event) {
    EventCall call(*this, "ReadFrame", event);
    m_pongConsumed = false;
    FailReason reason;
    // Skipped Pongs set the flag even if the read then fails, so m_pongConsumed can be true after
    // a time-out.
    while ((reason = readOneFrame(call.params, call.log)) == kNoFailure && m_frame.opcode == WebSocketFrame::kPong &&
           m_pongAutoConsume)
        m_pongConsumed = true;
    m_failReason = reason;
    m_hasFrame = reason == kNoFailure;
    if (m_hasFrame) {
        answerFrame(call.params, call.log);
    } else {
        // The getters must not show a frame from an earlier call, or one whose payload was refused
        // after it had been copied.
        m_frame.clear();
    }
    return call.end(m_hasFrame);
}

// Receives without waiting until peek finds a whole frame. A broken header ends the loop too and
// gives true, so that ReadFrame is called and reports it; peek takes nothing out of the buffer.
bool ClsWebSocket::PollDataAvailable() {
    EventCall call(*this, "PollDataAvailable");
    LogNull quiet;
    while (m_socket && m_reader.peek() == WebSocketFrameReader::kNeedsMore) {
        const bool ok = m_socket->getRumAlreadyBufferedSize() > 0
                            ? m_socket->takeRumBuffered(m_reader.input())
                            : m_socket->pollDataAvailable(call.params, quiet) &&
                                  m_socket->receiveBytes2a(m_reader.input(), ZelvaneSocket::kBulkChunk,
                                                           ReadUntilMatchSrc::kNoWait, call.params, quiet);
        if (ok) continue;
        if (!call.params.hasNonTimeoutError()) return false;
        // Kept for ReadFrame, which would otherwise find no socket and could say no more than
        // kNoConnection.
        m_unreportedLoss = noteFailure(call.params, call.log);
    }
    return m_socket || m_unreportedLoss;
}

// ---- The last frame ----

int ClsWebSocket::get_FrameOpcodeInt() const {
    CritSecExitor lock(this);
    return m_frame.opcode;
}

void ClsWebSocket::get_FrameOpcode(XString& out) const {
    static constexpr const char* kNames[] = {"Continuation", "Text", "Binary", "", "", "", "", "",
                                             "Close",        "Ping", "Pong"};
    CritSecExitor lock(this);
    // A cleared frame has opcode 0, which would read as "Continuation"; m_hasFrame tells the two
    // apart. The reader refuses 3 to 7 and those above 10, so the index stays within the table.
    out.setFromUtf8(m_hasFrame ? kNames[m_frame.opcode] : "");
}

bool ClsWebSocket::get_FinalFrame() const {
    CritSecExitor lock(this);
    return m_frame.isFinal;
}

int ClsWebSocket::get_FrameDataLen() const {
    CritSecExitor lock(this);
    // Fits an int, as the reader refuses payloads above INT32_MAX. These are raw bytes, so the
    // text can be longer or shorter where a character was cut.
    return static_cast<int>(m_frame.payload.getSize());
}

void ClsWebSocket::get_CloseReason(XString& out) const {
    CritSecExitor lock(this);
    out.setFromSbUtf8(m_closeReason);
}

bool ClsWebSocket::getFrameText(const char* methodName, XString& out) {
    EventCall call(*this, methodName);
    out.clear();
    DataBuffer text;
    // The reader has checked text frames already, so bad UTF-8 turns up here for other kinds, such
    // as a binary frame.
    if (!m_frame.getText(text)) return call.end(failWith(call.log, "The data of the frame are no UTF-8."));
    return call.end(text.empty() || out.getUtf8Sb_rw().takeFromDb(text));
}

bool ClsWebSocket::GetFrameData(XString& out) { return getFrameText("GetFrameData", out); }
bool ClsWebSocket::GetFrameDataSb(ClsStringBuilder& out) { return getFrameText("GetFrameDataSb", out.m_str); }

bool ClsWebSocket::GetFrameDataBd(ClsBinData& out) {
    EventCall call(*this, "GetFrameDataBd");
    out.m_data.clear();
    // Gives the payload just as it came, with the bytes of a cut character left in the frame that
    // brought them.
    return call.end(out.m_data.append(m_frame.payload));
}
