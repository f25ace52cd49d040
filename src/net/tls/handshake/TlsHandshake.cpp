/*
 * Holds the state and the steps that the client's and the server's handshakes share: fetching
 * messages, keeping the transcript, sending flights, and changing keys around the Finished
 * messages. Incoming messages pass from the record layer through peek into m_next, where expect
 * checks their type and take adds them to the transcript. Outgoing ones are written straight into
 * the transcript and queued from there until sendFlight flushes them. startKeySchedule must have
 * run before anything uses m_keys or the randoms.
 */
#include "net/tls/handshake/TlsHandshake.h"

#include <new>

#include "core/log/LogBase.h"
#include "core/platform/Psdk.h"
#include "core/progress/SocketParams.h"
#include "crypto/ConstantTime.h"
#include "crypto/random/ZelvaneRand.h"

static constexpr unsigned int kMostHeldData = 16 * 1024 * 1024;

TlsHandshake::TlsHandshake(TlsSide side, const Context& context, const TlsCall& call)
    : m_side(side),
      m_records(context.records),
      m_settings(context.settings),
      m_previous(context.previous),
      m_agreed(context.agreement),
      m_call{call.idleTimeoutMs, call.params, call.log},
      m_log(call.log),
      m_credentials(context.settings.ownChain.get(), call.log),
      m_heldData(context.heldData) {
    constexpr unsigned int kUsualTranscript = 6 * 1024;
    m_transcript.ensureBuffer(kUsualTranscript);
}

// Only the first fail reason is kept, so a caller that fails again on the way out doesn't hide the
// cause. kNone is for failures that call for no particular alert, such as a read or a flush that
// didn't work.
bool TlsHandshake::fail(TlsAlert alert, Reason reason, const char* error) {
    if (error) m_log.LogError(error);
    SocketParams& params = m_call.params;
    if (!params.m_connectFailReason) params.m_connectFailReason = static_cast<int>(reason);
    // The connection is lost either way, but a first handshake that only ran out of time or was stopped says so.
    const bool wasGivenUp =
        !m_previous && alert == TlsAlert::kNone && !params.m_fatalError && (params.m_timedOut || params.m_aborted);
    if (wasGivenUp) return false;
    return m_records.sendFatalAlert(alert, m_call);
}

// ---- Receiving ----

bool TlsHandshake::dropsHelloRequest() const {
    // A HelloRequest means nothing to a client that is already in a handshake. One with a body is
    // not dropped; it stays in m_next and doesn't match what expect asks for.
    return m_side == TlsSide::kClient && m_agreed.version != kTls13 && nextIs(TlsMessage::kHelloRequest) &&
           m_next.body.empty();
}

bool TlsHandshake::readRecord(Reason reason) {
    // Application data is accepted only during a renegotiation, and only until the peer's
    // ChangeCipherSpec. Otherwise the record layer gets no buffer for it.
    const bool dataIsWelcome = m_previous && !m_peerChangedKeys;
    switch (m_records.readRecord(m_call, dataIsWelcome ? &m_heldData : nullptr)) {
        case TlsRecordLayer::Arrival::kFailure:
            if (m_call.peersAlert != TlsAlert::kNone) m_log.LogError("Aborting handshake because of fatal alert.");
            if (!m_call.params.m_fatalError) m_call.params.logSocketResults("tlsHandshake", m_log);
            return fail(TlsAlert::kNone, reason);
        case TlsRecordLayer::Arrival::kCloseNotify:
            m_call.params.m_connectionClosed = true;
            return fail(TlsAlert::kNone, reason, "The peer closed the TLS connection during the handshake.");
        case TlsRecordLayer::Arrival::kData:
            m_call.numFruitless = 0;
            // Checked after each record of data. A buffer of exactly 16,777,216 bytes still
            // passes.
            return m_heldData.getSize() <= kMostHeldData ||
                   fail(TlsAlert::kUnexpectedMessage, reason, "Received too much data during the renegotiation.");
        case TlsRecordLayer::Arrival::kChangeCipherSpec:
            // Presented as a message so that expect can demand it at its place in the order. Both
            // byte ranges are empty, so take() adds nothing to the transcript.
            m_next = {TlsMessage::kChangeCipherSpec, {}, {}};
            m_hasNext = true;
            return true;
        case TlsRecordLayer::Arrival::kNoRenegotiation:
            // A refusal counts only as the first answer to a renegotiation. It goes through
            // failWith, which gets only the log, and not through fail, which would send an alert
            // and end the connection.
            if (!m_previous || m_hasTakenAny) return true;
            return failWith(m_log, "The peer declined to renegotiate.");
        default:
            return true;
    }
}

bool TlsHandshake::peek(Reason reason) {
    while (!m_hasNext) {
        // Looks at what has already arrived before reading, since one record can hold several
        // messages and one message can span several records.
        if (!m_records.peekMessage(m_next)) {
            if (!readRecord(reason)) return false;
        } else if (dropsHelloRequest()) {
            // Dropped without take(), because a HelloRequest doesn't belong in the transcript. It
            // is counted, so that a peer can't keep this loop going with them.
            m_records.dropMessage(m_next);
            if (!m_records.countFruitless(m_call)) return fail(TlsAlert::kNone, reason);
        } else {
            m_hasNext = true;
        }
    }
    return true;
}

// The given reason is only for a failed read; a message of the wrong type is reported as
// kUnexpectedMessage.
bool TlsHandshake::expect(TlsMessage type, const char* error, Reason reason) {
    if (!peek(reason)) return false;
    if (nextIs(type)) return true;
    m_log.LogError(error);
    logHandshakeMessageType("receivedMsgType", m_next.type, m_log);
    logHandshakeMessageType("expectedMsgType", type, m_log);
    return fail(TlsAlert::kUnexpectedMessage, Reason::kUnexpectedMessage);
}

// A transcript that memory was too short for fails at the Finished.
TlsBytes TlsHandshake::take() {
    if (m_log.m_verboseTls) logHandshakeMessageType("DequeuedMessageType", m_next.type, m_log);
    // The whole message goes in, header included, because the handshake hashes cover both.
    m_next.whole.appendTo(m_transcript);
    m_records.dropMessage(m_next);
    m_hasNext = false;
    m_hasTakenAny = true;
    m_call.numFruitless = 0;
    return m_next.body;
}

bool TlsHandshake::takePeerCertificates(Reason reason) {
    m_agreed.peerCerts = ClsRef<TlsCertificates>::sharing(new (std::nothrow) TlsCertificates);
    if (!m_agreed.peerCerts) return fail(TlsAlert::kInternalError, Reason::kInternal);
    return check(m_agreed.peerCerts->parse(take(), m_agreed.version, m_log), reason);
}

// ---- Sending ----

bool TlsHandshake::queueTranscriptFrom(unsigned int start) {
    // This points into the transcript, so it must not be used after a later append, which may move
    // the buffer.
    const TlsBytes message(m_transcript.getData2() + start, m_transcript.getSize() - start);
    if (m_log.m_verboseTls)
        logHandshakeMessageType("sendingMessageType", static_cast<TlsMessage>(message.data[0]), m_log);
    return m_records.queue(TlsContent::kHandshake, message, m_log);
}

bool TlsHandshake::sendFlight(Reason reason, const char* error) {
    return m_records.flush(m_call.patient()) || fail(TlsAlert::kNone, reason, error);
}

bool TlsHandshake::createRandom(DataBuffer& out) {
    // Four bytes of time and 32 - 4 = 28 random ones.
    if (out.appendUint32_be(static_cast<uint32_t>(Psdk::getCurrentUnixTime())) &&
        ZelvaneRand::randomBytes(kTlsRandomSize - 4, out)) {
        return true;
    }
    return failWith(m_log, "Failed to generate random bytes.");
}

// ---- TLS 1.2 and below ----

void TlsHandshake::startKeySchedule(TlsBytes clientRandom, TlsBytes serverRandom) {
    // The randoms are copied because the key schedule and digestOfKeyExchange use them long after
    // the hello was read. Version and suite must be agreed by now, as the schedule is made from
    // them.
    memcpy(m_randoms, clientRandom.data, kTlsRandomSize);
    memcpy(m_randoms + kTlsRandomSize, serverRandom.data, kTlsRandomSize);
    m_keys.emplace(m_agreed.version, *m_agreed.suite, m_randoms, m_randoms + kTlsRandomSize);
}

bool TlsHandshake::digestOfKeyExchange(const TlsSignatureScheme& scheme, TlsBytes parameters,
                                       DataBuffer& digest) const {
    DataBuffer data;
    return data.append(m_randoms, sizeof m_randoms) && parameters.appendTo(data) && scheme.digest(data, digest);
}

bool TlsHandshake::digestForCertVerify(const TlsSignatureScheme& scheme, DataBuffer& digest) const {
    if (m_agreed.version != kSsl30) return scheme.digest(m_transcript, digest);
    if (!m_keys->calcSsl3CertVerify(m_transcript, digest)) return false;
    // The SSL 3.0 digest is MD5 followed by SHA-1, 16 + 20 = 36 bytes. An ECC key signs only the
    // SHA-1 part, the last 20.
    if (scheme.keyType == _zvPublicKey::kEcc) digest.removeHead(kMd5.digestSize);
    return true;
}

// The verify data is kept in the agreement because the next renegotiation has to prove that it
// follows this handshake.
DataBuffer& TlsHandshake::verifyDataOf(TlsSide side) const {
    return side == TlsSide::kClient ? m_agreed.clientVerifyData : m_agreed.serverVerifyData;
}

bool TlsHandshake::sendFinished(Reason reason, const char* error) {
    static const unsigned char kChange = 1;
    DataBuffer& verifyData = verifyDataOf(m_side);
    // The order matters: the ChangeCipherSpec is queued before the new keys are installed, the
    // Finished after. The verify data is calculated before queueMessage adds the Finished to the
    // transcript.
    const bool queued =
        m_records.queue(TlsContent::kChangeCipherSpec, {&kChange, 1}, m_log) &&
        m_records.installNewOutgoingParams(m_keys->deriveKeys(m_side, TlsSecurityParams::kSealing, m_log), m_call) &&
        m_keys->calcVerify(m_side, m_transcript, verifyData) &&
        queueMessage(TlsMessage::kFinished, [&](TlsWriter& writer) { writer.bytes(verifyData); });
    return queued ? sendFlight(reason, error) : fail(TlsAlert::kInternalError, Reason::kInternal, error);
}

bool TlsHandshake::receiveFinished(const char* noChangeError, const char* noFinishedError, const char* invalidError) {
    const TlsSide peer = m_side == TlsSide::kClient ? TlsSide::kServer : TlsSide::kClient;
    if (!expect(TlsMessage::kChangeCipherSpec, noChangeError)) return false;
    take();
    // From here on readRecord no longer accepts application data.
    m_peerChangedKeys = true;
    DataBuffer& expected = verifyDataOf(peer);
    // The new keys must be in place before the next read, as the peer's Finished is already
    // encrypted with them. The expected value is calculated before that message enters the
    // transcript.
    if (!m_records.installNewIncomingParams(m_keys->deriveKeys(peer, TlsSecurityParams::kOpening, m_log), m_call) ||
        !m_keys->calcVerify(peer, m_transcript, expected)) {
        return fail(TlsAlert::kInternalError, Reason::kInternal, "Failed to calculate expected FINISHED verify data.");
    }
    return expect(TlsMessage::kFinished, noFinishedError) && takeFinished(expected, invalidError);
}

bool TlsHandshake::takeFinished(const DataBuffer& expected, const char* invalidError) {
    const TlsBytes received = take();
    if (received.size != expected.getSize()) {
        m_log.LogError("The verify data is not the expected size.");
        m_log.LogDataUint32("verifyDataSz", received.size);
    } else if (!m_transcript.isIncomplete() && equalInConstantTime(received.data, expected.getData2(), received.size)) {
        return true;
    }
    return fail(TlsAlert::kDecryptError, Reason::kWrongFinished, invalidError);
}
