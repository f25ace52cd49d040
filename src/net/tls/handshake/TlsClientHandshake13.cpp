// The client's handshake behind the ServerHello, in TLS 1.3.
#include "core/log/LogContextExitor.h"
#include "core/progress/SocketParams.h"
#include "net/tls/handshake/TlsClientHandshake.h"

static const char kOutOfOrder[] = "Dequeued unexpected handshake message.";

// The deriveSecret calls hash the transcript as it stands at that moment, so their places between
// the reading and sending steps are part of the protocol. Moving one past a message gives keys
// that the server doesn't have.
bool TlsClientHandshake::finishTls13() {
    m_call.params.m_resumeTlsSession = false;
    if (!computeTls13SharedSecret(m_preMasterSecret)) {
        return fail(TlsAlert::kIllegalParameter, Reason::kReadServerHello, "Failed to compute TLS 1.3 shared secret.");
    }
    const Tls13Secret handshake = Tls13Secret::handshakeSecret(*m_agreed.suite, m_preMasterSecret);
    // Both secrets cover the transcript up to the ServerHello. They have to be installed before
    // the next read, because the server encrypts everything after its ServerHello.
    const Tls13Secret client = handshake.deriveSecret("c hs traffic", m_transcript);
    const Tls13Secret server = handshake.deriveSecret("s hs traffic", m_transcript);
    if (!m_records.installOutgoingSecret(client, m_call) || !m_records.installIncomingSecret(server, m_call)) {
        return fail(TlsAlert::kNone, Reason::kTls13Step, "Failed to install TLS13 keys after ServerHello.");
    }
    if (!readEncryptedExtensions() || !readCertificateRequest() || !readServerCertificate(kOutOfOrder) ||
        !tls13ProcessCertificateVerify() || !tls13ProcessFinished(server)) {
        return false;
    }

    // TLS 1.3 lets a peer send a meaningless ChangeCipherSpec during the handshake. With the
    // server's Finished verified, that allowance ends.
    m_records.setDropChangeCipherSpec(false);
    const Tls13Secret master = handshake.masterSecret();
    // The application secrets cover the transcript up to the server's Finished, so they are
    // derived before tls13SendFinished adds our messages. The incoming one is installed at once,
    // as the server may go on with application data. The outgoing one waits until our Finished has
    // left under the handshake key.
    const Tls13Secret sending = master.deriveSecret("c ap traffic", m_transcript);
    const char* const error = "Failed to install TLS13 keys after Finished.";
    if (!m_records.installIncomingSecret(master.deriveSecret("s ap traffic", m_transcript), m_call)) {
        return fail(TlsAlert::kNone, Reason::kTls13Step, error);
    }
    return tls13SendFinished(client) &&
           (m_records.installOutgoingSecret(sending, m_call) || fail(TlsAlert::kNone, Reason::kTls13Step, error));
}

bool TlsClientHandshake::computeTls13SharedSecret(DataBuffer& secret) {
    // m_keyShare belongs to the offered group, so a ServerHello that names another group gives
    // nothing to agree on.
    if (m_serverHello.keyShareGroup != m_offer.keyShareGroup) {
        m_log.LogError("Invalid ServerHello key_share group");
        m_log.LogDataUint32("key_share_group", m_serverHello.keyShareGroup);
        return false;
    }
    return m_keyShare->agree(m_serverHello.keyShare, secret, m_log);
}

bool TlsClientHandshake::readEncryptedExtensions() {
    unsigned int limit = 0;
    if (!expect(TlsMessage::kEncryptedExtensions, kOutOfOrder, Reason::kTls13Step) ||
        !check(processEncryptedExtensions(take(), m_offer, limit, m_log), Reason::kTls13Step)) {
        return false;
    }
    applyRecordSizeLimit(limit);
    return true;
}

bool TlsClientHandshake::tls13ProcessCertificateVerify() {
    if (!expect(TlsMessage::kCertificateVerify, kOutOfOrder)) return false;
    LogContextExitor context(m_log, "tls13ProcessCertificateVerify");
    static const char kPurpose[] = "TLS 1.3, server CertificateVerify";  // signed with its zero byte
    const HashAlgorithm& hash = *m_agreed.suite->prfHash;
    // The signature covers the transcript up to the server's Certificate. expect has only peeked,
    // so the hash has to be made here, before take() adds the CertificateVerify.
    Digest transcriptHash;
    digestOf(hash, m_transcript, transcriptHash);

    TlsReader reader(take());
    TlsSignature signature;
    signature.read(reader, kTls13);
    if (!reader.isComplete()) {
        return fail(TlsAlert::kDecodeError, Reason::kReadMessages, "Invalid certificate verify signature length.");
    }
    const TlsSignatureScheme* scheme = signature.schemeFor(m_peerKey, kTls13);
    if (!scheme) {
        m_log.LogHex("unsupportedHashAlg", signature.code);
        return fail(TlsAlert::kIllegalParameter, Reason::kInternal,
                    "Unable to verify the CertificateVerify signature.");
    }
    if (!m_settings.verifyRsaKeySize(m_peerKey, m_log)) return fail(TlsAlert::kInsufficientSecurity, Reason::kInternal);
    DataBuffer content, digest;
    // The signed content is 64 spaces, the purpose with its zero byte and the transcript hash.
    // With SHA-256 that is 64 + 34 + 32 = 130 bytes.
    return (content.appendCharN(' ', 64) && content.append(kPurpose, sizeof kPurpose) &&
            content.append(transcriptHash.bytes, hash.digestSize) && scheme->digest(content, digest) &&
            scheme->verify(m_peerKey, digest, signature.value, m_log)) ||
           fail(TlsAlert::kDecryptError, Reason::kInternal, "The CertificateVerify signature was invalid.");
}

bool TlsClientHandshake::tls13ProcessFinished(const Tls13Secret& serverSecret) {
    // Calculated before takeFinished, because take() adds the server's Finished to the transcript,
    // and that message doesn't cover itself.
    DataBuffer expected;
    if (!serverSecret.calcVerify(m_transcript, expected)) return fail(TlsAlert::kInternalError, Reason::kInternal);
    return expect(TlsMessage::kFinished, kOutOfOrder) &&
           takeFinished(expected, "Finished verify data does not match calculated verify data.");
}

bool TlsClientHandshake::tls13SendFinished(const Tls13Secret& clientSecret) {
    // A request is answered with its own context and an empty list. If the context is empty, the
    // body is four zero bytes: one of length for the context and three for the list. Without a
    // certificate there is no CertificateVerify to send.
    auto writeNoCertificates = [&](TlsWriter& writer) {
        writer.field(1, m_certRequest->m_context);
        writer.field(3, {});
    };
    if (m_certRequest && !queueMessage(TlsMessage::kCertificate, writeNoCertificates)) {
        return fail(TlsAlert::kInternalError, Reason::kSendClientCertificate, "Failed to send 0-length certificate.");
    }
    const char* const error = "Failed to send our TLS 1.3 Finished message.";
    DataBuffer verifyData;
    // Comes after the Certificate was queued, since our Finished has to cover that message too.
    const bool queued = clientSecret.calcVerify(m_transcript, verifyData) &&
                        queueMessage(TlsMessage::kFinished, [&](TlsWriter& writer) { writer.bytes(verifyData); });
    return queued ? sendFlight(Reason::kTls13Step, error) : fail(TlsAlert::kInternalError, Reason::kTls13Step, error);
}
