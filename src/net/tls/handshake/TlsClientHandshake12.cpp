// The client's handshake behind the ServerHello, from SSL 3.0 to TLS 1.2.
#include <algorithm>

#include "core/log/LogContextExitor.h"
#include "net/tls/handshake/TlsClientHandshake.h"
#include "net/tls/messages/TlsServerKeyExchange.h"

// The text for the ChangeCipherSpec and Finished steps is shared by the full and the resumed
// handshake; the number in brackets at the end of the verify data errors tells the two apart in a
// log.
static const char kNoChange[] = "Did not receive the expected ChangeCipherSpec (3)";
static const char kNoFinished[] = "Expected FINISHED message from server, but received something else.";
static const char kFinishedNotSent[] = "Failed to send client Finished message.";
static const char kNoKeyExchange[] = "Failed to build ClientKeyExchange";

// The order of the two Finished messages depends on the branch taken here: in a resumption the
// server's comes first, in a full handshake ours does. The session is saved only after both have
// passed, so a failed handshake never puts its master secret into m_agreed.session.
bool TlsClientHandshake::finishTls12() {
    if (!checkRenegotiationInfo()) return false;
    startKeySchedule(m_offer.random, m_serverHello.random);
    applyRecordSizeLimit(m_serverHello.recordSizeLimit);
    m_serverHello.sessionId.appendTo(m_agreed.session.m_sessionId);

    // An echoed session id does not settle the resumption yet; the server's next message does. A
    // Certificate means a full handshake, and anything else is treated as a resumption, where
    // receiveFinished then insists on a ChangeCipherSpec. peek leaves the message in m_next, so
    // the following expect finds it there.
    if (m_offeredSession && m_agreed.session.m_sessionId.equals(m_offer.sessionId)) {
        if (!peek()) return false;
        m_agreed.sessionReused = !nextIs(TlsMessage::kCertificate);
        if (!m_agreed.sessionReused)
            m_log.LogInfo("Server sent certificates.  Apparently it is not going to re-use the session.");
    }
    if (!(m_agreed.sessionReused ? finishClientHandshakeForReuse() : finishFullHandshake())) return false;
    saveSession();
    return true;
}

// Without the extension, an attacker could have put a handshake and a request of his own before ours.
bool TlsClientHandshake::checkRenegotiationInfo() {
    const TlsRenegotiationInfo& info = m_serverHello.renegotiationInfo;
    m_agreed.secureRenegotiation = info.isPresent;
    // A missing extension is tolerated only in a first handshake, and only if the settings don't
    // insist on it. A renegotiation needs it in any case.
    if (!info.isPresent && (m_previous || m_settings.requiresSecureRenegotiation)) {
        return fail(TlsAlert::kHandshakeFailure, Reason::kReadServerHello,
                    "The server does not support secure renegotiation.");
    }
    // In a first handshake this stays empty, so the server's verify data must be empty too. In a
    // renegotiation it is the client's verify data followed by the server's: with 12 bytes each,
    // as TLS 1.2 has them, 24 bytes have to match.
    DataBuffer expected;
    if (m_previous &&
        (!expected.append(m_previous->clientVerifyData) || !expected.append(m_previous->serverVerifyData))) {
        return fail(TlsAlert::kInternalError, Reason::kInternal);
    }
    return info.verifyData.equals(expected) || fail(TlsAlert::kHandshakeFailure, Reason::kReadServerHello,
                                                    "Server renegotiation verify data does not match.");
}

// Serves both kinds of handshake. After a resumption m_keys holds the master secret of the offered
// session, so that same secret is saved again. The session id is already in place from the start
// of finishTls12.
void TlsClientHandshake::saveSession() {
    TlsSessionInfo& session = m_agreed.session;
    m_keys->masterSecret().appendTo(session.m_masterSecret);
    session.m_version = m_agreed.version;
    session.m_cipherSuiteId = m_agreed.suite->id;
    session.m_extendedMasterSecret = m_serverHello.hasExtendedMasterSecret;
    session.setServerCerts(m_agreed.peerCerts.get());
}

bool TlsClientHandshake::finishClientHandshakeForReuse() {
    LogContextExitor context(m_log, "finishClientHandshakeForReuse");
    const TlsSessionInfo& session = *m_offeredSession;
    // A resumed session keeps the parameters it was made with. If it was made with the extended
    // master secret, for example, and the server resumes it without that extension, the handshake
    // ends here, before any key is derived from the old secret.
    if (session.m_version != m_agreed.version || session.m_cipherSuiteId != m_agreed.suite->id ||
        session.m_extendedMasterSecret != m_serverHello.hasExtendedMasterSecret) {
        return fail(TlsAlert::kIllegalParameter, Reason::kReadServerHello,
                    "The server resumed the session with other parameters.");
    }
    // No Certificate message comes in a resumption, so the certificates of the stored session take
    // its place.
    m_agreed.peerCerts = session.m_serverCerts;
    // The master secret has to be in m_keys before receiveFinished, which derives the server's
    // keys and the expected verify data from it.
    m_keys->resume(session.m_masterSecret.getData2());
    return checkTlsPinSet() &&
           receiveFinished(kNoChange, kNoFinished, "Verify data in Server FINISHED message is invalid (1).") &&
           sendFinished(Reason::kSendFinished, kFinishedNotSent);
}

// ---- The full handshake: the server's flight ----

bool TlsClientHandshake::finishFullHandshake() {
    const bool isRsa = m_agreed.suite->keyExchange == TlsCipherSuite::kRsa;
    // The terms stand in the order of the messages on the wire, and each runs only if the one
    // before it succeeded. checkServerKey comes before m_peerKey is used to encrypt or to verify.
    // With RSA key exchange no ServerKeyExchange is read; the premaster secret is made on our side
    // instead.
    if (!readServerCertificate("Expected server certificates, but did not receive it.") || !checkServerKey() ||
        !readCertificateStatus() || !(isRsa ? buildClientKeyExchangeRsa() : readServerKeyExchange()) ||
        !readCertificateRequest() ||
        !expect(TlsMessage::kServerHelloDone, "Expected ServerHelloDone, but did not receive it.")) {
        return false;
    }
    // The message has no content, but take() is needed all the same: it puts the message into the
    // transcript that our CertificateVerify and Finished cover.
    if (!take().empty()) return fail(TlsAlert::kDecodeError, Reason::kReadMessages, "Invalid ServerHelloDone message.");
    // queueClientFlight only queues. The flush in sendFinished sends its messages together with
    // the ChangeCipherSpec and the Finished.
    return queueClientFlight() && sendFinished(Reason::kSendFinished, kFinishedNotSent) &&
           receiveFinished(kNoChange, kNoFinished, "Verify data in Server FINISHED message is invalid (2).");
}

bool TlsClientHandshake::checkServerKey() {
    // The suite fixes the kind of key. An RSA certificate under a suite that calls for an ECC key,
    // for example, is refused here.
    if (m_peerKey.getKeyType() != m_agreed.suite->certificateKeyType()) {
        return fail(TlsAlert::kIllegalParameter, Reason::kInternal, "The server's key does not fit the cipher suite.");
    }
    return m_settings.verifyRsaKeySize(m_peerKey, m_log) ||
           fail(TlsAlert::kInsufficientSecurity, Reason::kInternal, "RSA key size is not correct.");
}

// If it was announced and comes. The OCSP response in it isn't looked at.
bool TlsClientHandshake::readCertificateStatus() {
    constexpr unsigned char kOcsp = 1;
    if (!peek()) return false;
    // Even an announced message may be left out, so its absence is no error. One that was not
    // announced stays in m_next for the steps that follow.
    if (!m_serverHello.hasStatusRequest || !nextIs(TlsMessage::kCertificateStatus)) return true;
    const TlsBytes body = take();
    // The size has to be checked before the type is read, because an empty body has no byte 0.
    if (body.size <= 2) return fail(TlsAlert::kDecodeError, Reason::kReadMessages, "Invalid CertificateStatus message");
    if (body.data[0] == kOcsp) return true;
    m_log.LogDataUint32("statusType", body.data[0]);
    return fail(TlsAlert::kIllegalParameter, Reason::kReadMessages, "Unrecognized CerticateStatusType");
}

// The signature is verified before a key share is made or agreed on with the server's values. Like
// buildClientKeyExchangeRsa, this leaves the secret in m_preMasterSecret and the value for the
// ClientKeyExchange in m_exchangeValue, where queueClientFlight picks them up.
bool TlsClientHandshake::readServerKeyExchange() {
    if (!expect(TlsMessage::kServerKeyExchange, "Expected ServerKeyExchange message, but did not receive it."))
        return false;
    TlsServerKeyExchange message;
    const bool isEcdhe = m_agreed.suite->isEcdhe();
    if (!check(message.parse(take(), isEcdhe, m_agreed.version, m_log), Reason::kReadMessages) ||
        !verifyServerKeyExchange(message)) {
        return false;
    }

    constexpr unsigned int kLeastDhBits = 1024;
    // The ECDHE branch doesn't touch this, so a share that can't be made there is reported as an
    // internal error.
    TlsAlert alert = TlsAlert::kInternalError;
    if (!isEcdhe) {
        // The smaller of the two numbers is passed on: a setting of 2048 bits still gives 1024
        // here, and one of 512 gives 512.
        m_keyShare = TlsKeyShare::inPeersDhGroup(message.p, message.g, std::min(kLeastDhBits, m_settings.minRsaKeyBits),
                                                 alert, m_log);
    } else if (message.curve != m_offer.keyShareGroup) {  // else the share made for TLS 1.3 serves: it is still unused
        m_keyShare = TlsKeyShare::onGroup(message.curve, m_log);
    }
    if (!m_keyShare || !m_exchangeValue.append(m_keyShare->publicValue()))
        return fail(alert, Reason::kInternal, kNoKeyExchange);
    return m_keyShare->agree(message.publicValue, m_preMasterSecret, m_log) ||
           fail(TlsAlert::kIllegalParameter, Reason::kInternal,
                isEcdhe ? "Failed to load server's ECDH public key." : "Invalid Diffie-Hellman value of the server.");
}

bool TlsClientHandshake::verifyServerKeyExchange(const TlsServerKeyExchange& message) {
    LogContextExitor context(m_log, "verifyServerKeyExchange");
    const TlsSignatureScheme* scheme = message.signature.schemeFor(m_peerKey, m_agreed.version);
    if (!scheme) {
        m_log.LogHex("sigAlg", message.signature.code);
        return fail(TlsAlert::kIllegalParameter, Reason::kInternal, "Unsupported kex signature algorithm.");
    }
    DataBuffer digest;
    // The digest covers both randoms and then the parameters as received, so a signature made for
    // another connection doesn't fit this one.
    return (digestOfKeyExchange(*scheme, message.signedParameters, digest) &&
            scheme->verify(m_peerKey, digest, message.signature.value, m_log)) ||
           fail(TlsAlert::kDecryptError, Reason::kInternal, "Server key exchange signature was not valid.");
}

bool TlsClientHandshake::buildClientKeyExchangeRsa() {
    // The version passed is the offered one, not the agreed one, because TLS puts it into the
    // first two bytes of the premaster secret. After an offer of TLS 1.2 and an agreement on TLS
    // 1.0 it is still TLS 1.2. Dereferencing the RSA key relies on checkServerKey having compared
    // the key's type with the suite's.
    return encryptPreMasterSecret(*m_peerKey.getRsaKey_careful(), m_offer.version, m_preMasterSecret, m_exchangeValue,
                                  m_log) ||
           fail(TlsAlert::kInternalError, Reason::kInternal, "Failed to encrypt with server certificate's public key.");
}

// ---- Our flight ----

// SSL 3.0 knows no empty list.
bool TlsClientHandshake::queueClientCertificates() {
    // This goes out as an alert instead of a handshake message, so nothing is added to the
    // transcript for it.
    if (m_agreed.version == kSsl30 && m_credentials.isEmpty())
        return m_records.queueWarning(TlsAlert::kNoCertificate, m_log);
    return queueMessage(TlsMessage::kCertificate,
                        [&](TlsWriter& writer) { m_credentials.writeCertificateList(writer, m_log); });
}

bool TlsClientHandshake::queueClientFlight() {
    if (m_certRequest && !queueClientCertificates()) {
        return fail(TlsAlert::kInternalError, Reason::kSendClientCertificate, "Failed to send client certificate.");
    }
    const bool queued = queueMessage(TlsMessage::kClientKeyExchange, [&](TlsWriter& writer) {
        // SSL 3.0 sends the RSA-encrypted secret without a length. For a 2048-bit key that makes a
        // body of 256 bytes, against 2 + 256 = 258 from TLS 1.0 on. An ECDHE point has a length of
        // one byte, a DHE value one of two.
        const bool isBare = m_agreed.version == kSsl30 && m_agreed.suite->keyExchange == TlsCipherSuite::kRsa;
        if (isBare) {
            writer.bytes(m_exchangeValue);
        } else {
            writer.field(m_agreed.suite->isEcdhe() ? 1 : 2, m_exchangeValue);
        }
    });
    if (!queued)
        return fail(TlsAlert::kInternalError, Reason::kSendClientKeyExchange, "Failed to send ClientKeyExchange");

    // The extended master secret hashes the transcript up to and including the ClientKeyExchange,
    // so this must come after that message was queued and before a CertificateVerify is. The SSL
    // 3.0 CertificateVerify also needs m_keys to be ready.
    if (m_serverHello.hasExtendedMasterSecret) {
        m_keys->computeExtendedMasterSecret(m_preMasterSecret, m_transcript);
    } else {
        m_keys->computeMasterSecret(m_preMasterSecret);
    }
    m_preMasterSecret.secureClear();
    // A CertificateVerify proves possession of the key of a certificate just sent, so it is left
    // out if none was requested or we have none.
    return !m_certRequest || m_credentials.isEmpty() || queueCertificateVerify();
}

const TlsSignatureScheme* TlsClientHandshake::chooseOwnScheme() {
    const _zvPublicKey& key = m_credentials.key();
    if (!key.isRsa() && !key.isEcc()) {
        m_log.LogError("Not a supported private key type.");
        m_log.LogDataLong("privateKeyType", key.getKeyType());
        return nullptr;
    }
    if (!m_settings.verifyRsaKeySize(key, m_log)) return nullptr;
    // Before TLS 1.2 the scheme isn't negotiated but follows from the type of the key. From TLS
    // 1.2 on, and for a key that allows only PSS, it is chosen from what the server's request
    // names.
    if (m_agreed.version < kTls12 && !key.isForPssOnly()) return &TlsSignatureScheme::impliedBy(key.getKeyType());
    return m_certRequest->chooseCertVerifyHash(key, m_log);
}

bool TlsClientHandshake::queueCertificateVerify() {
    LogContextExitor context(m_log, "sendCertificateVerify");
    // Must come before chooseOwnScheme, which looks at the type and size of the loaded key.
    if (!m_credentials.loadKey(m_log)) {
        m_log.LogError("The client certificate that is set has no private key.");
        return fail(TlsAlert::kInternalError, Reason::kNoClientKey,
                    "Failed to get certificate's private key for sending the CertificateVerify");
    }
    const TlsSignatureScheme* scheme = chooseOwnScheme();
    DataBuffer digest, signature;
    // This captures by reference and runs only as the last term below, when scheme is known not to
    // be null and sign has filled the signature. The digest is taken before that, so it covers the
    // transcript without the CertificateVerify itself.
    auto write = [&](TlsWriter& writer) { TlsSignature{scheme->code, signature}.write(writer, m_agreed.version); };
    return (scheme && digestForCertVerify(*scheme, digest) && m_credentials.sign(*scheme, digest, signature, m_log) &&
            queueMessage(TlsMessage::kCertificateVerify, write)) ||
           fail(TlsAlert::kInternalError, Reason::kSendCertificateVerify,
                "Failed to send client certificate verify message.");
}
