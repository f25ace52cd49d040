/*
 * Turns the byte stream of an endpoint into TLS records and back. Reading goes from receiveRecord,
 * which fetches a whole record, through readRecord, which opens it, to dispatch, which collects
 * handshake bytes or acts on alerts; peekMessage then finds messages among the collected bytes.
 * Writing goes through seal, either into m_flight until flush sends it, or straight out from
 * sendData. Each direction has its own keys and lock. m_failed bars both directions until reset,
 * while m_writingEnded bars just our sending.
 */
#include "net/tls/record/TlsRecordLayer.h"

#include <algorithm>
#include <cstdio>

#include "core/base/CritSecExitor.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "crypto/ByteOrder.h"
#include "net/tcp/ZelvaneSocket.h"
#include "net/tls/TlsEndpoint.h"

// Bounds the length that a message claims for itself, as its three length bytes could ask us to
// collect nearly 16 MB.
static constexpr unsigned int kMostOfAMessage = 256 * 1024;
static constexpr unsigned int kMostFruitless = 32;
static constexpr unsigned int kCloseWaitMs = 300;
static constexpr unsigned char kWarning = 1, kFatal = 2;
// AES-GCM shouldn't protect many more under one key (RFC 8446, section 5.5).
static constexpr uint64_t kMostRecordsOfAKey = 1 << 24;

// Raises a short wait to 3 seconds: 500 becomes 3000, while 10000 and 0 stay as they are.
// kPollOnce is a special value and needs a test of its own.
TlsCall TlsCall::patient() const {
    constexpr unsigned int kLeastMs = 3000;
    const bool isShort = idleTimeoutMs == ZelvaneSocket::kPollOnce || (idleTimeoutMs && idleTimeoutMs < kLeastMs);
    return {isShort ? kLeastMs : idleTimeoutMs, params, log};
}

void TlsRecordLayer::reset() {
    CritSecExitor reading(&m_readLock), writing(&m_writeLock);
    m_version = kTls10;
    m_failed = m_closeNotifyReceived = m_keyUpdateOwed = false;
    m_dropChangeCipherSpec = m_writingEnded = false;
    m_readParams.reset();
    m_writeParams.reset();
    m_readSecret = m_writeSecret = Tls13Secret();
    m_mostContent = kTlsMostContent;
    // Counting the collected bytes as taken, just above, lets this drop them. Otherwise it keeps
    // handshake bytes that are still unread.
    m_messagesTaken = m_messages.getSize();
    releaseBuffers();
}

void TlsRecordLayer::releaseBuffers() {
    m_flight.clearWithDeallocate();
    if (hasHandshakeBytes()) return;
    m_messages.clearWithDeallocate();
    m_messagesTaken = 0;
}

bool TlsRecordLayer::checkUsable(const TlsCall& call) const {
    if (!m_failed) return true;
    call.log.LogError("The TLS connection has failed earlier.");
    call.params.m_fatalError = true;
    return false;
}

// ---- Keys ----

bool TlsRecordLayer::installNewIncomingParams(std::unique_ptr<TlsSecurityParams> params, const TlsCall& call) {
    if (!params) {
        call.log.LogError("Failed to derive keys.");
        return sendFatalAlert(TlsAlert::kInternalError, call);
    }
    // Bytes left over came under the old keys, and a message begun under them can't be finished
    // under new ones. So the keys may change only where a message ends and nothing follows it.
    if (hasHandshakeBytes()) {
        call.log.LogError("A handshake message reaches across a change of keys.");
        return sendFatalAlert(TlsAlert::kUnexpectedMessage, call);
    }
    m_readParams = std::move(params);
    return true;
}

bool TlsRecordLayer::installNewOutgoingParams(std::unique_ptr<TlsSecurityParams> params, const TlsCall& call) {
    if (!params) {
        call.log.LogError("Failed to derive keys.");
        // Closes without an alert, which is what kNone means to sendFatalAlert.
        return sendFatalAlert(TlsAlert::kNone, call);
    }
    m_writeParams = std::move(params);
    return true;
}

bool TlsRecordLayer::installIncomingSecret(const Tls13Secret& secret, const TlsCall& call) {
    m_readSecret = secret;
    return installNewIncomingParams(secret.deriveKeys(TlsSecurityParams::kOpening, call.log), call);
}

bool TlsRecordLayer::installOutgoingSecret(const Tls13Secret& secret, const TlsCall& call) {
    m_writeSecret = secret;
    return installNewOutgoingParams(secret.deriveKeys(TlsSecurityParams::kSealing, call.log), call);
}

// The answer waits for our next data: a reader that waited for the writer could wait for ever.
bool TlsRecordLayer::processKeyUpdate(TlsBytes body, const TlsCall& call) {
    if (body.size != 1 || body.data[0] > 1) {
        call.log.LogError("Invalid KeyUpdate message.");
        return sendFatalAlert(body.size != 1 ? TlsAlert::kDecodeError : TlsAlert::kIllegalParameter, call);
    }
    if (body.data[0]) m_keyUpdateOwed = true;
    // The KeyUpdate must already count as taken, or installNewIncomingParams would see its bytes
    // as left over and refuse the new keys.
    return installIncomingSecret(m_readSecret.updated(), call);
}

bool TlsRecordLayer::updateOwnKeys(const TlsCall& call) {
    // A handshake header with the length 1, then the body 0, which asks for no update in return;
    // otherwise two peers could go on answering each other.
    static const unsigned char kKeyUpdate[] = {static_cast<unsigned char>(TlsMessage::kKeyUpdate), 0, 0, 1, 0};
    m_keyUpdateOwed = false;
    // The message announces the new keys, so it is sealed under the old ones before they are
    // replaced. The other way round, the peer would get a record that it can't open yet.
    return queue(TlsContent::kHandshake, {kKeyUpdate, sizeof kKeyUpdate}, call.log) &&
           installOutgoingSecret(m_writeSecret.updated(), call) && flush(call.patient());
}

// ---- Reading ----

static void logHeader(const unsigned char* header, unsigned int length, LogBase& log) {
    // The index is the type less that of ChangeCipherSpec. It stays within the three names because
    // receiveRecord refuses unknown types first and doesn't log application data here.
    static const char* const kTypes[] = {"ChangeCipherSpec", "Alert", "Handshake"};
    char text[64];
    snprintf(text, sizeof text, "%s, %s, sz=%u", tlsVersionName(header[1] << 8 | header[2]),
             kTypes[header[0] - static_cast<int>(TlsContent::kChangeCipherSpec)], length);
    log.LogInfo(text);
}

// Most often a port has no TLS, or only after a command.
static void logPlainText(const unsigned char* start, LogBase& log) {
    // A greeting such as HTTP/ fills the five header bytes with such characters, whereas a TLS
    // header starts with a control character.
    auto isText = [](unsigned char c) { return (c >= ' ' && c <= '~') || c == '\r' || c == '\n'; };
    if (!std::all_of(start, start + kTlsHeaderSize, isText)) return;
    StringBuffer text;
    text.appendN(reinterpret_cast<const char*>(start), kTlsHeaderSize);
    log.LogError("The peer sent plain text and no TLS.");
    log.LogDataSb("receivedText", text);
}

TlsRecordLayer::Arrival TlsRecordLayer::refuse(TlsAlert alert, const char* error, const TlsCall& call) {
    if (error) call.log.LogError(error);
    sendFatalAlert(alert, call);
    return Arrival::kFailure;
}

// Many peers close between records without close_notify. Within a record or a message, something is missing.
bool TlsRecordLayer::noteReadFailure(const char* error, const TlsCall& call) {
    // For a caller that polls, a timeout is routine, so it is logged only on request. It also
    // leaves the connection usable, unlike a close in the middle of something.
    if (call.params.m_logTimeouts || !call.params.hasOnlyTimeout()) {
        const StringBuffer reason = ZelvaneSocket::whyNothingCame(call.params, call.idleTimeoutMs);
        if (reason.getSize() > 0) call.log.LogError(reason.getString());
        call.log.LogError(error);
        call.log.LogDataUint32("idleTimeoutMs", call.idleTimeoutMs);
    }
    if (call.params.m_connectionClosed && (m_endpoint.numReadAhead() || hasHandshakeBytes())) {
        refuse(TlsAlert::kNone, "The connection was closed in the middle of a TLS record.", call);
    }
    return false;
}

// Peeks at the header, then at the whole record, and consumes both in one go. After a timeout in
// between, the next call starts again at the same header and nothing is lost.
bool TlsRecordLayer::receiveRecord(TlsCall& call, TlsBytes& record) {
    const unsigned char* header = m_endpoint.peek(kTlsHeaderSize, call.idleTimeoutMs, call.params, call.log);
    if (!header) return noteReadFailure("Failed to read beginning of SSL/TLS record.", call);
    // An SSL 2.0 record starts with a two-byte length whose top bit is set, followed by the
    // message type, 1 for a ClientHello. The TLS record types are too small to have that bit.
    if ((header[0] & 0x80) && header[2] == 1) {
        call.log.LogError("Received SSL 2.0 ClientHello.");
        call.log.LogError("Cannot accept SSL 2.0 connections.");
        call.params.m_connectFailReason = static_cast<int>(TlsFailReason::kSsl2Hello);
        return sendFatalAlert(TlsAlert::kInsufficientSecurity, call);
    }
    const auto type = static_cast<TlsContent>(header[0]);
    if (type < TlsContent::kChangeCipherSpec || type > TlsContent::kApplicationData) {
        if (!m_readParams) logPlainText(header, call.log);
        call.log.LogError("Invalid TLS record type.");
        return sendFatalAlert(TlsAlert::kUnexpectedMessage, call);
    }
    const unsigned int length = header[3] << 8 | header[4];
    if (call.log.m_verboseTls && type != TlsContent::kApplicationData) logHeader(header, length, call.log);
    // Sealing makes a record longer than its content, here by at most 256 bytes for TLS 1.3 and
    // 2048 for older versions. An impossible length is refused before we wait for the bytes that
    // it promises.
    unsigned int mostOverhead = 0;
    if (m_readParams) mostOverhead = m_readParams->version() == kTls13 ? 256 : 2048;
    if (length > kTlsMostContent + mostOverhead) {
        call.log.LogError("TLS record is too long.");
        return sendFatalAlert(TlsAlert::kRecordOverflow, call);
    }
    record.size = kTlsHeaderSize + length;
    record.data = m_endpoint.peek(record.size, call.idleTimeoutMs, call.params, call.log);
    if (!record.data) return noteReadFailure("Failed to read TLS record (2)", call);
    // The caller still reads the record after this, so it must be done with it before the next
    // peek.
    m_endpoint.consume(record.size);
    return true;
}

TlsRecordLayer::Arrival TlsRecordLayer::readRecord(TlsCall& call, DataBuffer* data) {
    if (!checkUsable(call)) return Arrival::kFailure;
    // Drops the messages that were handled since the last record. What peekMessage gave out points
    // into this buffer and is stale from here on.
    if (m_messagesTaken) m_messages.removeHead(m_messagesTaken);
    m_messagesTaken = 0;
    // The first four bytes are the type and a 24-bit length, and the mask removes the type: 0B 00
    // 10 00 gives 4096. The test comes before more of the message is fetched.
    if (m_messages.getSize() >= 4 && (loadBe32(m_messages.getData2()) & 0xFFFFFF) > kMostOfAMessage) {
        return refuse(TlsAlert::kIllegalParameter, "Handshake message is too long.", call);
    }
    TlsBytes record;
    if (!receiveRecord(call, record)) return Arrival::kFailure;

    auto type = static_cast<TlsContent>(record.data[0]);
    // Records are plain until there are keys. Where m_dropChangeCipherSpec is set, a
    // ChangeCipherSpec may still come unprotected after that, and openRecord would fail on it.
    if (!m_readParams || (m_dropChangeCipherSpec && type == TlsContent::kChangeCipherSpec)) {
        return dispatch(type, {record.data + kTlsHeaderSize, record.size - kTlsHeaderSize}, call);
    }

    // Most records are data, so each is opened where data belongs, and moved from there if it is something else.
    DataBuffer scratch;
    DataBuffer& out = data ? *data : scratch;
    const unsigned int start = out.getSize();
    const TlsAlert alert = m_readParams->openRecord(record, type, out, call.log);
    if (alert != TlsAlert::kNone) return refuse(alert, nullptr, call);
    // openRecord appends to the buffer and may move it, so the address is taken only now. It may
    // also have changed the type, as TLS 1.3 keeps the real one inside the sealed part.
    const TlsBytes content(out.getData2() + start, out.getSize() - start);
    if (type == TlsContent::kApplicationData && data && !hasHandshakeBytes()) {
        return content.empty() ? bringsNothing(call) : Arrival::kData;
    }
    const Arrival arrival = dispatch(type, content, call);
    // The content lies in this buffer, so it is cut off only after dispatch has copied or judged
    // it. The caller's data is then as long as before.
    out.setDataSize_CAUTION(start);
    return arrival;
}

// All but data that is welcome.
TlsRecordLayer::Arrival TlsRecordLayer::dispatch(TlsContent type, TlsBytes content, TlsCall& call) {
    if (type == TlsContent::kHandshake) {
        if (content.empty()) return bringsNothing(call);
        return content.appendTo(m_messages) ? Arrival::kNothing : refuse(TlsAlert::kInternalError, nullptr, call);
    }
    // A handshake message may spread over several records, but no other kind may come between
    // them. A fatal alert is let through, since the peer may give up at any point.
    if (hasHandshakeBytes() && !(type == TlsContent::kAlert && content.size == 2 && content.data[0] == kFatal)) {
        return refuse(TlsAlert::kUnexpectedMessage, "Received another record within a handshake message.", call);
    }
    if (type == TlsContent::kAlert) return processAlert(content, call);
    if (type == TlsContent::kApplicationData) {
        return refuse(TlsAlert::kUnexpectedMessage, "Received application data before the handshake was finished.",
                      call);
    }
    if (content.size != 1 || content.data[0] != 1) {
        return refuse(TlsAlert::kUnexpectedMessage, "Unexpected messages size when processing ChangeCipherSpec.", call);
    }
    return m_dropChangeCipherSpec ? bringsNothing(call) : Arrival::kChangeCipherSpec;
}

TlsRecordLayer::Arrival TlsRecordLayer::processAlert(TlsBytes content, TlsCall& call) {
    if (content.size != 2) return refuse(TlsAlert::kDecodeError, "Invalid TLS alert.", call);
    const auto alert = static_cast<TlsAlert>(content.data[1]);
    const char* const meaning = logAlert(content.data[0], content.data[1], call.log);
    // TLS 1.3 ignores the level, so a handshake_failure marked as a warning is fatal there but not
    // in TLS 1.2.
    const bool isFatal = m_version == kTls13 ? alert != TlsAlert::kCloseNotify && alert != TlsAlert::kUserCanceled
                                             : content.data[0] == kFatal;
    if (isFatal) {
        call.peersAlert = alert;
        StringBuffer error("The other side has broken off TLS: ");
        error.append(meaning ? meaning : "unknown alert");
        call.log.LogError(error.getString());
        // A fatal alert gets no alert in return, hence kNone.
        return refuse(TlsAlert::kNone, "Closing connection in response to fatal SSL/TLS alert.", call);
    }
    if (alert == TlsAlert::kCloseNotify) {
        m_closeNotifyReceived = true;
        call.params.m_tlsCloseNotifyReceived = true;
        return Arrival::kCloseNotify;
    }
    // A peer could send warnings without end, so they use up the same allowance as other records
    // without data.
    if (!countFruitless(call)) return Arrival::kFailure;
    return alert == TlsAlert::kNoRenegotiation ? Arrival::kNoRenegotiation : Arrival::kNothing;
}

// The 32nd such record is still accepted and the 33rd ends the connection. Without a bound, a
// reader could be kept busy and never get data.
bool TlsRecordLayer::countFruitless(TlsCall& call) {
    if (++call.numFruitless <= kMostFruitless) return true;
    call.log.LogError("Too many TLS records in a row without any data.");
    return sendFatalAlert(TlsAlert::kUnexpectedMessage, call);
}

// Leaves the message where it is; m_messagesTaken decides what counts as read. The answer is also
// false while the message is incomplete, and then its fields mustn't be used. The whole includes
// the header, so a body of 10 bytes has a whole of 14.
bool TlsRecordLayer::peekMessage(TlsHandshakeMessage& message) const {
    if (!hasHandshakeBytes()) return false;
    const unsigned char* start = m_messages.getData2() + m_messagesTaken;
    TlsReader reader({start, m_messages.getSize() - m_messagesTaken});
    message.type = static_cast<TlsMessage>(reader.number(1));
    message.body = reader.field(3);
    message.whole = {start, 4 + message.body.size};
    return reader.ok();
}

// ---- Writing ----

bool TlsRecordLayer::checkWritable(const TlsCall& call) const {
    if (!checkUsable(call)) return false;
    if (!m_writingEnded) return true;
    call.log.LogError("Nothing more can be sent on this TLS connection.");
    call.params.m_fatalError = true;
    return false;
}

// Splits the content into records and appends them to the buffer. Empty content makes no record
// and still succeeds.
bool TlsRecordLayer::seal(TlsContent type, TlsBytes content, DataBuffer& out, LogBase& log) {
    const unsigned int most = m_writeParams ? m_mostContent : kTlsMostContent;
    // Makes room for the largest possible number of records. With 16384 bytes to a record, 20000
    // bytes make two, or three if the first holds a single byte, and 20000 / 16384 + 2 is three.
    if (!out.getAppendPtr(content.size + (content.size / most + 2) * TlsSecurityParams::kMostOverhead)) return false;
    // Somebody who knows the vector and can make us send a guess would see whether it is right. A first byte in a
    // record of its own, with its MAC, gives the rest a vector that nobody knew.
    const bool startsSmall = type == TlsContent::kApplicationData && m_writeParams && m_writeParams->chainsRecords();
    unsigned int size = startsSmall ? 1 : most;
    for (TlsReader rest(content); !rest.atEnd(); size = most) {
        const TlsBytes piece = rest.bytes(std::min(rest.rest().size, size));
        if (m_writeParams) {
            if (!m_writeParams->sealRecord(type, piece, out, log)) return false;
            continue;
        }
        TlsWriter record(out);
        record.number(1, static_cast<unsigned int>(type));
        // A TLS 1.3 record also says 1.2 here; the real version is settled by supported_versions.
        record.number(2, std::min<unsigned int>(m_version, kTls12));
        record.field(2, piece);
    }
    return true;
}

// With a record missing, the peer could make no sense of what follows, so a failure ends our
// writing.
bool TlsRecordLayer::queue(TlsContent type, TlsBytes content, LogBase& log) {
    if (!m_writingEnded && seal(type, content, m_flight, log)) return true;
    m_writingEnded = true;
    return false;
}

bool TlsRecordLayer::queueWarning(TlsAlert alert, LogBase& log) {
    const unsigned char content[] = {kWarning, static_cast<unsigned char>(alert)};
    return queue(TlsContent::kAlert, {content, sizeof content}, log);
}

bool TlsRecordLayer::write(const DataBuffer& records, const TlsCall& call, unsigned int& numSent) {
    if (m_endpoint.tlsSendBytes(records, call.idleTimeoutMs, numSent, call.log, call.params)) return true;
    if (numSent) {
        call.log.LogDataUint32("numBytesSent", numSent);
        call.log.LogDataUint32("idleTimeoutMs", call.idleTimeoutMs);
    }
    return failWith(call.log, numSent ? "Failed to send entire TLS message." : "Failed to send TLS message.");
}

// The flight is taken out first and is gone whether or not it can be sent. Its records can't be
// built again in the same place of the sequence, so a failure ends writing even if no byte went
// out.
bool TlsRecordLayer::flush(const TlsCall& call) {
    DataBuffer flight;
    flight.swapData(m_flight);
    unsigned int numSent = 0;
    if (!checkWritable(call)) return false;
    if (write(flight, call, numSent)) return true;
    m_writingEnded = true;
    return false;
}

bool TlsRecordLayer::sendData(TlsBytes data, const TlsCall& call) {
    CritSecExitor writing(&m_writeLock);
    if (!checkWritable(call)) return false;
    if (!m_writeParams) {
        call.log.LogError("No current output security params for sending application data.");
        call.params.m_fatalError = true;
        return false;
    }
    // KeyUpdate exists only in TLS 1.3. The limit of 1 << 24 is 16777216 records, and it is looked
    // at once before the data of a call, not between its records.
    const bool keysAreOld = m_version == kTls13 && m_writeParams->sequenceNumber() >= kMostRecordsOfAKey;
    if ((m_keyUpdateOwed || keysAreOld) && !updateOwnKeys(call)) return false;

    DataBuffer records;
    if (!seal(TlsContent::kApplicationData, data, records, call.log)) return sendFatalAlert(TlsAlert::kNone, call);
    unsigned int numSent = 0;
    if (write(records, call, numSent)) return true;
    const unsigned int numRecords = (data.size + m_mostContent - 1) / m_mostContent;
    // If no byte went out, the peer knows nothing of these records, and where takeBack can undo
    // them the caller may try again. After a partial write the peer waits for the rest of a
    // record, so anything new would be read as part of it.
    if (numSent || !m_writeParams || !m_writeParams->takeBack(numRecords)) m_writingEnded = true;
    return false;
}

// The callers hold the write lock. The alert joins the flight behind what is already queued, and
// flush sends both in that order.
bool TlsRecordLayer::sendAlert(unsigned char level, TlsAlert alert, const TlsCall& call) {
    LogContextExitor context(call.log, "sendAlert", call.log.m_verboseTls);
    const unsigned char content[] = {level, static_cast<unsigned char>(alert)};
    if (call.log.m_verboseTls) logAlert(level, content[1], call.log);
    // What ends the connection shouldn't wait for an acknowledgement.
    ZelvaneSocket* socket = m_endpoint.getUnderlyingZelvaneSocket2();
    if (socket && alert != TlsAlert::kNoRenegotiation) socket->setNoDelay(true, call.log);
    return checkWritable(call) && queue(TlsContent::kAlert, {content, sizeof content}, call.log) &&
           flush(call.patient());
}

bool TlsRecordLayer::sendWarning(TlsAlert alert, const TlsCall& call) {
    CritSecExitor writing(&m_writeLock);
    const bool sent = sendAlert(kWarning, alert, call);
    // This has to follow the alert, which checkWritable would otherwise refuse. It holds even if
    // the alert couldn't be sent.
    if (alert == TlsAlert::kCloseNotify) m_writingEnded = true;
    return sent;
}

void TlsRecordLayer::answerCloseNotify(const LogBase& log) {
    // A busy sender keeps the lock, and then the answer is left out, so that the reader doesn't
    // wait for it. sendWarning enters the lock a second time, so it must be re-entrant.
    if (!m_writeLock.tryEnterCriticalSection()) return;
    if (!m_writingEnded) {
        // The peer may be gone already, so a failed answer stays out of the log and out of the
        // reader's result.
        SocketParams ownParams(nullptr);
        LogNull quiet(log);
        sendWarning(TlsAlert::kCloseNotify, {kCloseWaitMs, ownParams, quiet});
    }
    m_writeLock.leaveCriticalSection();
}

// Ends the connection and returns false, so that callers can return its result directly. With
// kNone the peer gets no alert, just the close.
bool TlsRecordLayer::sendFatalAlert(TlsAlert alert, const TlsCall& call) {
    // A sender that has the lock may be waiting for a peer that no longer reads; then the close must do.
    if (alert != TlsAlert::kNone && !m_failed && m_writeLock.tryEnterCriticalSection()) {
        // Trouble in sending the alert is noted in these, so that the caller's own keep the error
        // that led here.
        SocketParams ownParams(nullptr);
        LogNull quiet(call.log);
        logAlert(kFatal, static_cast<unsigned int>(alert), call.log);
        sendAlert(kFatal, alert, {kCloseWaitMs, ownParams, quiet});
        m_writingEnded = true;
        m_writeLock.leaveCriticalSection();
        call.log.LogError("Closing connection after sending fatal TLS alert.");
    }
    // m_failed is set only after the alert, which checkUsable would otherwise stop. The exchange
    // lets just one thread terminate the endpoint when a reader and a writer fail together.
    if (!m_failed.exchange(true)) m_endpoint.terminateEndpoint(kCloseWaitMs, nullptr, call.log);
    call.params.m_fatalError = true;
    return false;
}
