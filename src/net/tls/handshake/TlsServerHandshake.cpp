/*
 * Runs the server's side of a handshake up to TLS 1.2, from the ClientHello to its own Finished.
 * run first settles version, suite and signature scheme, then sends everything from the
 * ServerHello to the ServerHelloDone as one flight. After that it reads the client's flight
 * message by message and answers the client's Finished with the server's. The choices are kept in
 * m_agreed, m_scheme and m_keyShare, and the later steps rely on them. A client certificate that
 * is asked for is also required.
 */
#include "net/tls/handshake/TlsServerHandshake.h"

#include <algorithm>

#include "core/log/LogContextExitor.h"
#include "net/tls/certs/TlsCertPath.h"
#include "net/tls/messages/TlsCertificateRequest.h"
#include "net/tls/messages/TlsServerKeyExchange.h"
#include "pki/x509/ZelvaneX509.h"
#include "publickey/ec/_zvEccKey.h"

bool TlsServerHandshake::sendHelloRequest() {
    // Type 0 and a length of three zero bytes. It is queued directly because queueMessage would
    // write it into the transcript.
    static const unsigned char kHelloRequest[4] = {};  // it is in no transcript
    m_records.queue(TlsContent::kHandshake, {kHelloRequest, sizeof kHelloRequest}, m_log);
    return sendFlight(Reason::kSendServerFlight, "Failed to send HelloRequest.");
}

bool TlsServerHandshake::run() {
    // svrReadClientHello has already sent the alert and set the reason, so only the log gets
    // another entry here.
    if (!svrReadClientHello()) return failWith(m_log, "Failed to receive ClientHello.");
    if (!svrChooseProtocolVersion()) {
        return fail(TlsAlert::kProtocolVersion, Reason::kNoCommonVersion, "Unable to agree on a TLS protocol version.");
    }
    if (!checkRenegotiationInfo() || !chooseCipherSuite()) return false;
    // The steps inside return false without an alert, so it is sent here.
    if (!compileToServerHelloDone()) return fail(TlsAlert::kInternalError, Reason::kInternal);
    // The flight has to leave before the first read, since the client waits for the
    // ServerHelloDone. The CertificateVerify is read after the ClientKeyExchange because it signs
    // that message too, and because its SSL 3.0 form needs the master secret.
    return sendFlight(Reason::kSendServerFlight, "Failed to send the ServerHello.") &&
           (!asksForCertificate() || svrProcessCertificate()) && svrProcessClientKeyExchange() &&
           (!asksForCertificate() || svrProcessCertificateVerify()) &&
           receiveFinished("Did not receive the expected ChangeCipherSpec",
                           "Expected FINISHED message from client, but received something else.",
                           "Verify data in client FINISHED message is invalid.") &&
           sendFinished(Reason::kSendChangeCipherSpec, "Failed to send server Finished message.");
}

// ---- The ClientHello, and our choices ----

bool TlsServerHandshake::svrReadClientHello() {
    return expect(TlsMessage::kClientHello, "Expected ClientHello but did not receive it.", Reason::kReadClientHello) &&
           check(m_clientHello.parse(take(), m_log), Reason::kReadClientHello);
}

bool TlsServerHandshake::svrChooseProtocolVersion() {
    LogContextExitor context(m_log, "svrChooseProtocolVersion");
    // Only the high byte is compared. 0x0301 and 0x0303 both have 3 there and pass, while 0x0400
    // is refused.
    if (m_clientHello.version >> 8 != kSsl30 >> 8) return failWith(m_log, "Unexpected SSL/TLS major version number.");
    const TlsVersionWindow& allowed = *m_settings.versions;
    // The lower of the client's version and our highest for a hello is taken: a client with 0x0303
    // and a server that goes up to 0x0302 get 0x0302. The lower limit is capped at TLS 1.2, the
    // highest version that this handshake deals with.
    const unsigned int version = std::min(m_clientHello.version, allowed.helloVersion());
    const unsigned int lowest = std::min<unsigned int>(allowed.lowest, kTls12);
    if (m_previous && version != m_previous->version) {
        return failWith(m_log, "The client changed the TLS version in a renegotiation.");
    }
    // Set before the lower limit is checked, so that it already applies when run sends the alert
    // for a refused version.
    m_records.setVersion(version);
    if (version < lowest) {
        m_log.LogError("Server requires higher TLS version than what client can accept.");
        // The log gets minor version numbers, counted from SSL 3.0: 0x0303 - 0x0300 = 3 for TLS
        // 1.2.
        m_log.LogDataUint32(allowed.isExact() ? "reqMinorVersion" : "minMinorVersion", lowest - kSsl30);
        m_log.LogDataUint32("clientMaxMinorVersion", m_clientHello.version - kSsl30);
        return false;
    }
    m_agreed.version = version;
    return true;
}

bool TlsServerHandshake::checkRenegotiationInfo() {
    const TlsRenegotiationInfo& info = m_clientHello.renegotiationInfo;
    // In a first handshake the signalling cipher suite says the same as an empty extension, so
    // either one counts as support.
    m_agreed.secureRenegotiation = info.isPresent || m_clientHello.hasScsv;
    // In a renegotiation the signalling suite isn't allowed, and the extension must repeat the
    // client's verify data of the previous handshake. In a first handshake there is nothing to
    // repeat, so the extension must be empty.
    const bool matches = m_previous ? !m_clientHello.hasScsv && info.verifyData.equals(m_previous->clientVerifyData)
                                    : info.verifyData.empty();
    return matches || fail(TlsAlert::kHandshakeFailure, Reason::kReadClientHello,
                           "Client renegotiation verify data does not match.");
}

// The curve of a certificate is a group that the client must take, too.
static bool takesCurveOf(const _zvPublicKey& key, const TlsClientHello& hello) {
    // The key knows its curve by name and the client lists group numbers, so the numbers in this
    // range are tried until a name fits. For a key that isn't ECC the loop doesn't run at all, and
    // the answer is true.
    for (unsigned int group = kSecp256k1; key.isEcc() && group <= kBrainpoolP512r1; ++group) {
        if (!strcmp(tlsGroupName(group), key.getEccKey_careful()->getCurveName())) return hello.takesGroup(group);
    }
    return true;
}

bool TlsServerHandshake::chooseCipherSuite() {
    LogContextExitor context(m_log, "buildServerHello");
    // The key must be loaded first: its type decides on the signature scheme, and through that on
    // the suites that can be used.
    if (!m_credentials.loadKey(m_log)) {
        return fail(TlsAlert::kInternalError, Reason::kInternal, "Failed to get the server certificate private key.");
    }
    const _zvPublicKey& key = m_credentials.key();
    if (!m_settings.verifyRsaKeySize(key, m_log)) return fail(TlsAlert::kInsufficientSecurity, Reason::kInternal);
    m_log.LogInfo(key.isRsa()   ? "Using an RSA-based server certificate..."
                  : key.isEcc() ? "Using an ECDSA-based server certificate..."
                  : key.isDsa() ? "Using an DSA-based server certificate..."
                                : "Unknown type of server certificate.");

    // Before TLS 1.2 the scheme follows from the key alone. In TLS 1.2 it is chosen from the
    // client's list, and finding none is no error yet: RSA key exchange needs no signature from
    // us, so the policy is only told whether there is a scheme.
    m_scheme = m_agreed.version < kTls12
                   ? &TlsSignatureScheme::impliedBy(key.getKeyType())
                   : TlsSignatureScheme::choose(m_clientHello.signatureSchemes, key, m_agreed.version);
    // An ECDHE exchange needs a common curve for the key share, and with an ECC certificate the
    // client must take the curve of that certificate as well.
    const bool hasCurve = m_clientHello.chooseCurve() != kNoTlsGroup && takesCurveOf(key, m_clientHello);
    const bool hasDhGroup = m_clientHello.chooseDhGroup() != kNoTlsGroup;
    const TlsSuitePolicy policy(m_settings.allowedCiphers.getString(), m_log);
    m_agreed.suite = policy.pickCipherSuite(
        m_clientHello.cipherSuites, {m_agreed.version, key.getKeyType(), m_scheme != nullptr, hasCurve, hasDhGroup});
    if (!m_agreed.suite) {
        if (!m_log.m_verboseTls) logCipherSuites(m_clientHello.cipherSuites, m_log);
        return fail(TlsAlert::kHandshakeFailure, Reason::kNoCommonSuite, "Unable to select suitable cipher suite.");
    }
    const TlsBytes methods = m_clientHello.compressionMethods;
    // compileServerHello always answers with method 0, no compression, so the client must have
    // offered it. The methods {1, 0} pass, {1} alone doesn't.
    return std::count(methods.data, methods.data + methods.size, 0) ||
           fail(TlsAlert::kHandshakeFailure, Reason::kNoCommonSuite, "Unable to select suitable compression method.");
}

// ---- Our flight ----

bool TlsServerHandshake::compileToServerHelloDone() {
    LogContextExitor context(m_log, "compileToServerHelloDone");
    DataBuffer random;
    if (!createRandom(random)) return false;
    // A client that can do TLS 1.2 and sees this knows that somebody has changed its hello.
    constexpr char kDowngraded[8] = {'D', 'O', 'W', 'N', 'G', 'R', 'D', 0};
    // The mark replaces the last 8 of the 32 random bytes, from offset 24 on. It is set only if
    // the client gets less than TLS 1.2 from a server that could do more. It must be in place
    // before startKeySchedule copies the random, or our keys would come from another random than
    // the one the client sees.
    if (m_agreed.version < kTls12 && m_settings.versions->highest >= kTls12)
        memcpy(random.getData2() + kTlsRandomSize - sizeof kDowngraded, kDowngraded, sizeof kDowngraded);
    startKeySchedule(m_clientHello.random, random);
    auto writeRequest = [&](TlsWriter& writer) {
        TlsCertificateRequest::write(writer, m_agreed.version, m_acceptableCaDns, m_log);
    };
    if (m_log.m_verboseTls && !asksForCertificate()) {
        m_log.LogInfo("Not sending a CertificateRequest because app did not provide acceptable DN's");
        m_log.LogInfo("*** Make sure to call AddSslAcceptableClientCaDn prior to calling InitSslServer.");
    }
    // The messages are queued in the order that the protocol fixes. With RSA key exchange there is
    // no ServerKeyExchange, because the client encrypts its secret with the key of the
    // certificate.
    return queueMessage(TlsMessage::kServerHello, [&](TlsWriter& writer) { compileServerHello(writer, random); }) &&
           queueMessage(TlsMessage::kCertificate,
                        [&](TlsWriter& writer) { m_credentials.writeCertificateList(writer, m_log); }) &&
           (m_agreed.suite->keyExchange == TlsCipherSuite::kRsa || queueServerKeyExchange()) &&
           (!asksForCertificate() || queueMessage(TlsMessage::kCertificateRequest, writeRequest)) &&
           queueMessage(TlsMessage::kServerHelloDone, [](TlsWriter&) {});
}

void TlsServerHandshake::compileServerHello(TlsWriter& writer, TlsBytes random) {
    constexpr unsigned int kNoCompression = 0, kUncompressedPoints = 0;
    writer.number(2, m_agreed.version);
    writer.bytes(random);
    writer.field(1, {});  // no session
    writer.number(2, m_agreed.suite->id);
    writer.number(1, kNoCompression);
    // Without secure renegotiation the hello ends here and has no extensions at all, the point
    // formats included.
    if (!m_agreed.secureRenegotiation) return;
    writer.nested(2, [&] {
        writer.extension(kExtRenegotiationInfo, [&] {
            writer.nested(1, [&] {
                // A first handshake leaves the field empty, so only its length byte of 0 is
                // written. In a renegotiation it holds the client's verify data and then the
                // server's, with 12 bytes each a length of 24.
                if (!m_previous) return;
                writer.bytes(m_previous->clientVerifyData);
                writer.bytes(m_previous->serverVerifyData);
            });
        });
        // Sent only in answer to the client's own, since a server may not send an extension that
        // the client didn't offer.
        if (m_agreed.suite->isEcdhe() && m_clientHello.hasPointFormats) {
            writer.extension(kExtPointFormats, [&] { writer.list(1, 1, {kUncompressedPoints}); });
        }
    });
}

// Writes the parameters in their wire form, because the same bytes are first signed and then sent.
// m_keyShare keeps the private half until svrProcessClientKeyExchange.
bool TlsServerHandshake::makeKeyExchangeParameters(DataBuffer& parameters) {
    TlsWriter writer(parameters);
    if (m_agreed.suite->isEcdhe()) {
        const unsigned int curve = m_clientHello.chooseCurve();
        m_keyShare = TlsKeyShare::onGroup(curve, m_log);
        if (!m_keyShare) return false;
        // For P-256 this makes 1 + 2 + 1 + 65 = 69 bytes: the curve type, the curve's number, the
        // length, and the uncompressed point.
        writer.number(1, TlsServerKeyExchange::kNamedCurve);
        writer.number(2, curve);
        writer.field(1, m_keyShare->publicValue());
        return writer.ok();
    }
    DataBuffer p, g;
    m_keyShare = TlsKeyShare::inOwnDhGroup(m_clientHello.chooseDhGroup(), p, g, m_log);
    if (!m_keyShare) return false;
    writer.field(2, p);
    writer.field(2, g);
    writer.field(2, m_keyShare->publicValue());
    return writer.ok();
}

bool TlsServerHandshake::queueServerKeyExchange() {
    // m_scheme may be null after chooseCipherSuite if the client's list had no fit, so this may
    // only run for a suite that was picked with a scheme at hand.
    DataBuffer parameters, digest, signature;
    return makeKeyExchangeParameters(parameters) && digestOfKeyExchange(*m_scheme, parameters, digest) &&
           m_credentials.sign(*m_scheme, digest, signature, m_log) &&
           queueMessage(TlsMessage::kServerKeyExchange, [&](TlsWriter& writer) {
               writer.bytes(parameters);
               TlsSignature{m_scheme->code, signature}.write(writer, m_agreed.version);
           });
}

// ---- The client's flight ----

bool TlsServerHandshake::svrProcessCertificate() {
    if (!peek()) return false;
    LogContextExitor context(m_log, "svrProcessCertificate");
    const auto refuse = [this](TlsAlert alert, const char* error) {
        m_log.LogError(
            "The client has no certificate that this server takes: one with an RSA key, from one of the authorities "
            "that it names.");
        return fail(alert, Reason::kClientCertificate, error);
    };
    // The type is checked by hand instead of with expect, so that the log also explains which
    // certificates are taken. An SSL 3.0 client without one sends no Certificate message, so its
    // ClientKeyExchange turns up here.
    if (!nextIs(TlsMessage::kCertificate))
        return refuse(TlsAlert::kUnexpectedMessage,
                      "The server requires a valid client cert, but the client provided none.");
    if (!takePeerCertificates(Reason::kClientCertificate)) return false;
    // A TLS client without a suitable certificate sends an empty list. Refusing it here also
    // guarantees svrProcessCertificateVerify its certificate 0.
    if (m_agreed.peerCerts->getNumCertificates() == 0)
        return refuse(TlsAlert::kHandshakeFailure,
                      "The server requires a valid client certificate, but the client provided none.");
    return validateClientCerts(*m_agreed.peerCerts, m_settings.repository.get(), m_acceptableCaDns, m_log) ||
           fail(TlsAlert::kCertificateUnknown, Reason::kClientCertificate, "Client certificate not verified.");
}

bool TlsServerHandshake::svrProcessClientKeyExchange() {
    if (!expect(TlsMessage::kClientKeyExchange, "Expected to receive the ClientKeyExchange message.")) return false;
    LogContextExitor context(m_log, "svrProcessClientKeyExchange");
    const bool isRsa = m_agreed.suite->keyExchange == TlsCipherSuite::kRsa, isEcdhe = m_agreed.suite->isEcdhe();
    TlsReader reader(take());
    // Taken before anything is read, because the reader moves on and the check below needs the
    // size of the whole body.
    const unsigned int size = reader.rest().size;
    // The counterpart of the client's three forms: bare for RSA in SSL 3.0, a length of one byte
    // for an ECDHE point, and one of two bytes for the rest.
    const TlsBytes value = isRsa && m_agreed.version == kSsl30 ? reader.bytes(size) : reader.field(isEcdhe ? 1 : 2);
    if (size < 2 || !reader.isComplete()) {
        return fail(
            TlsAlert::kDecodeError, Reason::kClientKeyExchange,
            size < 2 ? "Zero-length ClientKeyExchange message" : "Invalid length in the ClientKeyExchange message.");
    }
    DataBuffer secret;
    secret.m_secure = true;
    if (isRsa) {
        // The version passed below is the one from the ClientHello, not the agreed one, because
        // that is what the client puts into its premaster secret.
        const _zvPublicKey& key = m_credentials.key();
        if (!key.isPrivateKey() ||
            !decryptPreMasterSecret(*key.getRsaKey_careful(), m_clientHello.version, value, secret)) {
            return fail(TlsAlert::kInternalError, Reason::kClientKeyExchange,
                        "Server certificate does not have a private key.");
        }
    } else if (!m_keyShare->agree(value, secret, m_log)) {
        return fail(
            TlsAlert::kIllegalParameter, Reason::kClientKeyExchange,
            isEcdhe ? "Failed to load clients's ECDH public key." : "Invalid Diffie-Hellman value of the client.");
    }
    // Must be done before svrProcessCertificateVerify and receiveFinished, which both work with
    // m_keys.
    m_keys->computeMasterSecret(secret);
    return true;
}

bool TlsServerHandshake::svrProcessCertificateVerify() {
    if (!expect(TlsMessage::kCertificateVerify, "Expected CertifificateVerify, but did not receive it..")) return false;
    LogContextExitor context(m_log, "svrProcessCertificateVerify");
    auto refuse = [this](TlsAlert alert, const char* error) {
        return fail(alert, Reason::kClientCertificateVerify, error);
    };
    // The peer's own certificate is the first of its list, and the signature has to be checked
    // with the key of that one.
    if (!m_agreed.peerCerts->getCertificate(0)->loadPublicKey(m_peerKey, m_log)) {
        return refuse(TlsAlert::kCertificateUnknown, "Failed to get public key from client certificate.");
    }
    if (!m_peerKey.isRsa()) return refuse(TlsAlert::kUnsupportedCertificate, "Non-RSA keys not supported.");
    if (!m_settings.verifyRsaKeySize(m_peerKey, m_log)) return refuse(TlsAlert::kInsufficientSecurity, nullptr);

    // Read from m_next without taking the message, so that the transcript still ends with the
    // ClientKeyExchange when the digest is made.
    TlsReader reader(m_next.body);
    TlsSignature signature;
    signature.read(reader, m_agreed.version);
    if (!reader.isComplete()) return refuse(TlsAlert::kDecodeError, "Invalid certificate verify signature length.");
    const TlsSignatureScheme* const scheme = signature.schemeFor(m_peerKey, m_agreed.version);
    // In TLS 1.2 the client names its scheme, which must be one that our CertificateRequest takes.
    // Earlier versions have no such choice, so only the lookup counts for them.
    if (!scheme || (m_agreed.version == kTls12 && !TlsCertificateRequest::weTakeScheme(signature.code))) {
        // In TLS 1.2 the high byte is the hash and the low one the signature algorithm: 0x0401 is
        // logged as 4, which is SHA-256.
        m_log.LogDataUint32("unsupportedHashAlg", signature.code >> 8);
        return refuse(TlsAlert::kIllegalParameter, nullptr);
    }
    DataBuffer digest;
    if (!digestForCertVerify(*scheme, digest) || !scheme->verify(m_peerKey, digest, signature.value, m_log)) {
        return refuse(TlsAlert::kDecryptError, "CertificateVerify signature is invalid.");
    }
    take();  // only now: it signs the transcript before it
    return true;
}
