/*
 * Runs the client's part of a handshake up to the point where the versions part ways, and holds
 * the certificate steps they can share. run builds the offer, sends the hello, reads the answer
 * and, after a HelloRetryRequest, does both once more before it goes on with TLS 1.3 or the older
 * versions. m_offer keeps what we proposed, m_agreed what came out of it, and m_transcript the
 * messages, whose exact bytes the handshake hashes depend on. With m_previous set, this is a
 * renegotiation, which may change neither the version nor the server's certificate.
 */
#include "net/tls/handshake/TlsClientHandshake.h"

#include "core/log/LogContextExitor.h"
#include "core/progress/SocketParams.h"
#include "pki/x509/ZelvaneX509.h"

bool TlsClientHandshake::run() {
    m_preMasterSecret.m_secure = true;
    if (!initClientHello()) return fail(TlsAlert::kInternalError, Reason::kInternal, "Failed to build ClientHello");
    if (!sendClientHello("Failed to build ClientHello", "Failed to send ClientHello") ||
        !readServerHello(Reason::kReadServerHello, "Did not receive the ServerHello.")) {
        m_log.LogData("tlsProtocol", m_settings.versions->text);
        if (m_settings.allowedCiphers.getSize()) m_log.LogDataSb("allowedTlsCiphers", m_settings.allowedCiphers);
        if (m_settings.ownChain) m_log.LogInfo("TLS 1.3 isn't possible here with a client certificate.");
        // A server that takes only TLS 1.3 answers our older offer with this alert, which alone
        // wouldn't tell the user that the client certificate is the cause.
        if (m_settings.ownChain && m_settings.versions->highest == kTls13 &&
            m_call.peersAlert == TlsAlert::kProtocolVersion)
            m_log.LogData("cause", "The server wants TLS 1.3, and client certificates need TLS 1.2.");
        return false;
    }
    // On success m_serverHello and m_agreed come from the second ServerHello, so what follows
    // needn't know of the retry.
    if (m_serverHello.isHelloRetryRequest && !processHelloRetryRequest()) return false;

    m_log.updateLastJsonData("tls.negotiatedTlsVersion", tlsVersionName(m_agreed.version));
    if (m_log.m_verboseLogging && !m_settings.quietServerHello) {
        m_log.LogData("negotiatedTlsVersion", tlsVersionName(m_agreed.version));
        m_log.LogData("negotiatedCipherSuite", m_agreed.suite->name);
        m_log.LogDataUint32("minAcceptableRsaKeySize", m_settings.minRsaKeyBits);
    }
    if (m_agreed.version == kTls13 ? finishTls13() : finishTls12()) return true;
    if (m_certRequest && m_credentials.isEmpty())
        m_log.LogInfo("The server had asked for a client certificate, and none is set.");
    return false;
}

// ---- The ClientHello ----

bool TlsClientHandshake::initClientHello() {
    m_offer.version = m_settings.versions->helloVersion();
    m_offer.lowestVersion = m_settings.versions->lowest;
    m_offer.serverName = TlsBytes::ofText(m_settings.serverName.getString());
    m_offer.alpnProtocol = TlsBytes::ofText(m_settings.alpnProtocol.getString());
    // Ties this handshake to the one before: the renegotiation extension repeats the verify data
    // of our last Finished.
    if (m_previous) m_offer.renegotiationData = m_previous->clientVerifyData;

    const TlsSuitePolicy policy(m_settings.allowedCiphers.getString(), m_log);
    // The suites must be in the offer before offerSession and offersTls13, which both search them.
    policy.buildOffer(m_offer.version, m_offer.cipherSuites);
    m_offer.withEcExtensions = policy.offersEcdhe();
    if (m_offer.cipherSuites.empty()) {
        return failWith(m_log, "SslAllowedCiphers allows no cipher suite for this TLS version.");
    }
    // Must come before offerSession, which compares this digest with the one in the saved session.
    // Without a client certificate both are empty and so equal.
    m_credentials.getDigest(m_agreed.session.m_clientCertDigest);
    offerSession();
    const unsigned int group = strstr(m_log.uncommonOptions(), "Tls13KeyShareSecp256r1") ? kSecp256r1 : kX25519;
    return createRandom(m_offer.random) && (!offersTls13() || makeKeyShare(group));
}

// We present a certificate only in TLS 1.2 and below.
bool TlsClientHandshake::offersTls13() const {
    // TLS 1.3 has no renegotiation, so a handshake with m_previous stays below it.
    if (m_previous || !m_settings.allowsTls13 || m_settings.versions->highest < kTls13 || m_settings.ownChain)
        return false;
    for (TlsReader ids(m_offer.cipherSuites); !ids.atEnd();) {
        // Suite ids take two bytes each. The result is used without a test, so the offer may hold
        // only ids that findCipherSuite knows.
        if (findCipherSuite(ids.number(2))->fitsVersion(kTls13)) return true;
    }
    return false;
}

void TlsClientHandshake::offerSession() {
    SocketParams& params = m_call.params;
    const TlsSessionInfo* session = params.m_tlsSessionToResume;
    if (m_previous || !params.m_resumeTlsSession || !session || m_log.hasOption("TlsNoReuseSession")) return;
    // A session is offered only if it fits the present settings: with TLS 1.2 as the lowest
    // version, one saved from TLS 1.0 is passed over. The flag goes back into the caller's
    // parameters, and false leads to a full handshake.
    params.m_resumeTlsSession = session->containsValidSessionInfo() &&
                                session->m_masterSecret.getSize() == kTlsMasterSecretSize && session->m_serverCerts &&
                                session->m_clientCertDigest.equals(m_agreed.session.m_clientCertDigest) &&
                                session->m_version >= m_offer.lowestVersion && session->m_version <= m_offer.version &&
                                tlsListHas(m_offer.cipherSuites, session->m_cipherSuiteId);
    if (!params.m_resumeTlsSession) return;
    if (m_log.m_verboseTls) m_log.LogInfo("Attempting to re-use SSL/TLS session.");
    m_offeredSession = session;
    m_offer.sessionId.append(session->m_sessionId);
}

bool TlsClientHandshake::makeKeyShare(unsigned int group) {
    // After a retry this replaces the first share, so that m_keyShare and the public value in
    // m_offer belong together.
    m_keyShare = TlsKeyShare::onGroup(group, m_log);
    if (!m_keyShare) return false;
    m_offer.keyShareGroup = group;
    m_offer.keyShare = m_keyShare->publicValue();
    return true;
}

bool TlsClientHandshake::sendClientHello(const char* buildError, const char* sendError) {
    LogContextExitor context(m_log, "sendClientHello");
    if (m_log.m_verboseTls && !m_offer.serverName.empty()) m_log.LogDataSb("SNI_hostname", m_settings.serverName);
    // Before a second hello the transcript already holds the hash of the first and the
    // HelloRetryRequest. Only the bytes from here on are to be sent.
    const unsigned int start = m_transcript.getSize();
    if (!m_offer.buildClientHelloMessage(m_transcript) || !queueTranscriptFrom(start)) {
        return fail(TlsAlert::kInternalError, Reason::kInternal, buildError);
    }
    return sendFlight(Reason::kSendClientHello, sendError);
}

// ---- The ServerHello ----

bool TlsClientHandshake::readServerHello(Reason reason, const char* error) {
    if (!expect(TlsMessage::kServerHello, error, reason)) return false;
    // Clears what a HelloRetryRequest left, such as its cookie and group, before the second hello
    // is parsed.
    m_serverHello = TlsServerHello();
    // The version is judged before the other choices, so a server outside our window gets the
    // protocol version alert.
    if (!check(m_serverHello.parse(take(), m_offer, m_log), reason) || !checkVersion() ||
        !check(m_serverHello.checkChoices(m_offer, m_log), reason)) {
        return false;
    }
    m_agreed.version = m_serverHello.version;
    m_agreed.suite = findCipherSuite(m_serverHello.cipherSuiteId);
    m_records.setVersion(m_agreed.version);
    // TLS 1.3 servers may send a ChangeCipherSpec for the sake of middleboxes. It means nothing
    // there, whereas older versions need it to switch keys.
    m_records.setDropChangeCipherSpec(m_agreed.version == kTls13);
    return true;
}

bool TlsClientHandshake::checkVersion() {
    const unsigned int version = m_serverHello.version;
    // SSL 3.0 is 0x0300 and TLS 1.3 is 0x0304, so all of them share the major number 3.
    if (version >> 8 != kSsl30 >> 8) {
        return fail(TlsAlert::kProtocolVersion, Reason::kMajorVersion,
                    "Unexpected major version number received from server.");
    }
    if (!m_previous && version <= kTls12) m_records.setVersion(version);  // so that the server understands an alert
    const TlsVersionWindow& allowed = *m_settings.versions;
    const char* error = nullptr;
    if (version < allowed.lowest) error = "Server did not choose a high enough version of SSL/TLS.";
    if (version > allowed.highest) error = "Server chose a higher version of SSL/TLS than what we want";
    if (error && allowed.isExact()) error = "Server did not choose the exact version of SSL/TLS that is required.";
    // A later line overrides the earlier errors, so in a renegotiation a changed version is
    // reported as such even when it is also outside the window.
    if (m_previous && version != m_previous->version) error = "The server changed the TLS version in a renegotiation.";
    return !error || fail(TlsAlert::kProtocolVersion, Reason::kVersionNotAllowed, error);
}

// The second hello is the first with another key share, a cookie, or both.
bool TlsClientHandshake::processHelloRetryRequest() {
    LogContextExitor context(m_log, "ProcessHelloRetryRequest");
    const unsigned int group = m_serverHello.keyShareGroup;
    // After an offer of X25519, a request for secp256r1 is fine, and so is a cookie without a
    // group, which keeps the first share. X25519 again is refused, even with a cookie.
    if (group == kNoTlsGroup ? m_serverHello.cookie.empty() : group == m_offer.keyShareGroup) {
        return fail(TlsAlert::kIllegalParameter, Reason::kReadServerHello,
                    "The HelloRetryRequest asks for nothing new.");
    }

    // In the transcript, the first hello gives way to its hash.
    const HashAlgorithm& hash = *m_agreed.suite->prfHash;
    Digest digest;
    // The transcript ends with the HelloRetryRequest, which must stay out of the hash. With a
    // hello of 250 bytes and a request of 88, the first 250 of 338 are hashed. With SHA-256, the
    // new transcript then has 4 + 32 + 88 = 124 bytes.
    digestOf(hash, m_transcript.getData2(), m_transcript.getSize() - m_next.whole.size, digest);
    m_transcript.clear();
    TlsWriter writer(m_transcript);
    writer.message(TlsMessage::kMessageHash, [&] { writer.bytes({digest, hash.digestSize}); });
    writer.bytes(m_next.whole);

    const char* const buildError = "Failed to build 2nd TLS 1.3 ClientHello";
    if (!m_serverHello.cookie.appendTo(m_offer.cookie) || (group != kNoTlsGroup && !makeKeyShare(group))) {
        return fail(TlsAlert::kInternalError, Reason::kInternal, buildError);
    }
    // Remembered here because readServerHello overwrites m_agreed.suite, and the second hello must
    // keep the suite of the first.
    const TlsCipherSuite* suite = m_agreed.suite;
    if (!sendClientHello(buildError, "Failed to send 2nd TLS 1.3 ClientHello") ||
        !readServerHello(Reason::kReadSecondServerHello, "Did not receive the 2nd ServerHello.")) {
        return false;
    }
    if (m_serverHello.isHelloRetryRequest) {
        return fail(TlsAlert::kUnexpectedMessage, Reason::kUnexpectedMessage, "Received a second HelloRetryRequest.");
    }
    return m_agreed.suite == suite || fail(TlsAlert::kIllegalParameter, Reason::kReadSecondServerHello,
                                           "The ServerHello does not keep to the HelloRetryRequest.");
}

void TlsClientHandshake::applyRecordSizeLimit(unsigned int limit) {
    // A limit of 1025 leaves 1024 bytes of content in TLS 1.3. Zero means that the peer set none,
    // and larger limits are cut to the protocol's own maximum.
    if (limit && m_agreed.version == kTls13) --limit;  // there it counts the type byte
    m_records.setMostContent(limit && limit < kTlsMostContent ? limit : kTlsMostContent);
}

// ---- Certificates ----

bool TlsClientHandshake::readServerCertificate(const char* error) {
    if (!expect(TlsMessage::kCertificate, error) || !takePeerCertificates(Reason::kReadMessages)) return false;
    const ZelvaneX509* cert = m_agreed.peerCerts->getCertificate(0);
    // An empty list gets this far. The pin check below relies on there being a first certificate.
    if (!cert) return fail(TlsAlert::kDecodeError, Reason::kUnexpectedMessage, "No server certificate.");
    // Compared byte for byte, so even a renewed certificate with the same key ends the
    // renegotiation.
    if (m_previous && !cert->der().equals(m_previous->peerCerts->getCertificate(0)->der())) {
        return fail(TlsAlert::kHandshakeFailure, Reason::kServerCertNotVerified,
                    "The server changed its certificate in a renegotiation.");
    }
    // The pins come first, so m_peerKey is loaded only from a certificate that meets them.
    if (!checkTlsPinSet()) return false;
    return cert->loadPublicKey(m_peerKey, m_log) ||
           fail(TlsAlert::kBadCertificate, Reason::kInternal, "Failed to get the server cert's public key.");
}

bool TlsClientHandshake::checkTlsPinSet() {
    return m_settings.pinSet.isEmpty() ||
           m_agreed.peerCerts->getCertificate(0)->matchesPinSet(m_settings.pinSet, m_log) ||
           fail(TlsAlert::kHandshakeFailure, Reason::kNoPinMatches,
                "Server certificate does not match any SPKI fingerprints in the TlsPinSet");
}

// If one comes.
bool TlsClientHandshake::readCertificateRequest() {
    if (!peek()) return false;
    // Any other message stays for the next reader, and m_certRequest stays empty, which is how
    // later steps know that no certificate was asked for.
    if (!nextIs(TlsMessage::kCertificateRequest)) return true;
    return check(m_certRequest.emplace().parse(take(), m_agreed.version, m_agreed.requestedCaDns.emplace(), m_log),
                 Reason::kReadMessages);
}
