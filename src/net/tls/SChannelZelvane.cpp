/*
 * Carries one TLS connection at a time from its start to its close. Each start goes through
 * startAnew, which closes and clears what was there, then gives m_endpoint a carrier (a new
 * connection, a socket taken over or an SSH channel) and ends in runClient or runServer. The
 * handshake, the data and close_notify are the work of m_tls, which gets the time-out, the params
 * and the log together as a TlsCall. A client's certificate checks come after its handshake, in
 * runClient. The chain and the server's certificates are shared between threads under m_certsLock.
 */
#include "net/tls/SChannelZelvane.h"

#include "core/base/CritSecExitor.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/progress/ProgressMonitor.h"
#include "net/options/_clsTls.h"
#include "net/tcp/ZelvaneSocket.h"
#include "net/tls/certs/TlsCertNames.h"
#include "net/tls/certs/TlsCertPath.h"
#include "net/tls/certs/TlsCertRequirement.h"
#include "pki/x509/Certificate.h"

static constexpr unsigned int kCloseWaitMs = 300;

// The ways in which a client starts, as its errors number them.
enum { kConverted = 1, kThroughSsh = 2, kImplicit = 3 };

static void tellProgress(const SocketParams& params, const char* name, const char* value) {
    if (params.m_progressMonitor) params.m_progressMonitor->progressInfo(name, value);
}

// The result is always false, so that a start can log, set the reason and leave in one statement.
// It serves failures ahead of the handshake; runClient sets the reasons that come from its checks.
static bool failToStart(TlsFailReason reason, const char* error, SocketParams& params, LogBase& log) {
    log.LogError(error);
    params.m_connectFailReason = static_cast<int>(reason);
    return false;
}

// The number tells which start failed: connectImplicitSsl gives "Client handshake failed. (3)".
static void logNumbered(const char* error, int way, LogBase& log) {
    StringBuffer text(error);
    text.append_d(" (%d)", way);
    log.LogError(text.getString());
}

SChannelZelvane::SChannelZelvane() = default;

// Nobody is left to read a log or to abort, hence the silent log and no monitor. The engine isn't
// asked to answer a close_notify here, as scCloseSocket would do.
SChannelZelvane::~SChannelZelvane() {
    LogNull quiet;
    m_endpoint.terminateEndpoint(kCloseWaitMs, nullptr, quiet);
}

// ---- Starting ----

void SChannelZelvane::startAnew(SocketParams& params, LogBase& log, bool asServer) {
    // A server's acceptable CA names are settings made before the start, and its handshake still
    // needs them. A client's are what the last server sent, so they go with that connection.
    if (asServer) {
        closeSocketKeepAcceptableCaDNs(log);
    } else {
        scCloseSocket(log);
    }
    m_endpoint.initializeEndpoint();
    params.initFlags();
    params.m_tlsCloseNotifyReceived = false;
    m_serverCertVerified = false;
    // Pointers that getRemoteServerCerts gave out end here, unless somebody else holds the
    // certificate. m_ownServerCertChain is left alone, because it is a setting and not a part of
    // the connection.
    CritSecExitor lock(&m_certsLock);
    m_remoteServerCerts = nullptr;
    m_remoteServerCert = nullptr;
}

bool SChannelZelvane::connectImplicitSsl(const StringBuffer& host, int port, _clsTls& options,
                                         unsigned int idleTimeoutMs, SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "connectImplicitSsl");
    startAnew(params, log);
    ZelvaneSocket* socket = getUnderlyingZelvaneSocket2();
    if (!socket) return failToStart(TlsFailReason::kInternal, "No socket connection.", params, log);
    if (!socket->connectSocket(host, port, options, params, log)) {
        if (log.m_verboseLogging) log.LogError("pmConnect failed.");
        return false;
    }
    if (!runClient(host, options, kImplicit, {idleTimeoutMs, params, log})) return false;
    if (log.m_verboseLogging) log.LogInfo("SSL/TLS Channel Established.");
    return true;
}

bool SChannelZelvane::convertToTls(const StringBuffer& host, _clsTls& options, ZelvaneSocket& tcpSocket,
                                   const DataBuffer& received, unsigned int idleTimeoutMs, SocketParams& params,
                                   LogBase& log) {
    LogContextExitor context(log, "convertToTls", log.m_verboseLogging);
    // startAnew does this too, but a missing chain returns before it runs, and params would then
    // still show the flags of an earlier call.
    params.initFlags();
    const bool asServer = tcpSocket.m_acceptedForTls;
    // Looked up before startAnew and TakeSocket, so that without a chain both this channel and
    // tcpSocket stay as they were. The reference keeps the chain alive through the handshake, even
    // if InitializeServer replaces it meanwhile.
    const ClsRef<SharedCertChain> chain = ownServerCertChain();
    if (asServer && !chain) {
        return failToStart(TlsFailReason::kNoServerCertificate, "No server certificate has been specified.", params,
                           log);
    }
    startAnew(params, log, asServer);
    ZelvaneSocket* socket = getUnderlyingZelvaneSocket2();
    // The order matters: the connection is taken first, then the bytes that were already read from
    // it are put ahead of whatever the handshake will read itself. Without them the peer's first
    // message would lack its beginning.
    if (!socket || !socket->TakeSocket(tcpSocket) || !m_endpoint.addReadAhead(received)) {
        return failToStart(TlsFailReason::kInternal, "No socket connection.", params, log);
    }
    if (asServer) {
        tellProgress(params, "SslHandshake", "Starting");
        if (!runServer(*chain, options, idleTimeoutMs, params, log)) {
            log.LogError("Server handshake failed. (1)");
            log.LogDataBool("connectionClosed", params.m_connectionClosed);
            // The acceptable CA names survive a failed handshake, since they were set before this
            // call and nothing in it would set them again.
            closeSocketKeepAcceptableCaDNs(log);
            return false;
        }
        tellProgress(params, "SslHandshake", "Finished");
    } else if (!runClient(host, options, kConverted, {idleTimeoutMs, params, log})) {
        return false;
    }
    if (log.m_verboseLogging) log.LogInfo("Secure Channel Established.");
    return true;
}

bool SChannelZelvane::establishChannelThroughSsh(const StringBuffer& host, _clsTls& options, Socket2* sshChannel,
                                                 const DataBuffer& received, unsigned int idleTimeoutMs,
                                                 SocketParams& params, LogBase& log) {
    startAnew(params, log);
    // Only possible after startAnew, which terminates and initializes the endpoint.
    m_endpoint.setSshTunnel(sshChannel);
    if (!m_endpoint.addReadAhead(received) || !runClient(host, options, kThroughSsh, {idleTimeoutMs, params, log}))
        return false;
    log.LogInfo("Secure Channel through SSH Established.");
    return true;
}

// A resumed session is checked like any other, on the certificates that were saved with it.
bool SChannelZelvane::runClient(const StringBuffer& host, _clsTls& options, int way, const TlsCall& call) {
    LogBase& log = call.log;
    tellProgress(call.params, "SslHandshake", "Starting");
    const bool shookHands = m_tls.clientHandshake(host, options, call);
    // A reference of its own, so that the list outlives the checks below whatever happens to the
    // engine's. A handshake that leaves no certificates counts as failed.
    const ClsRef<TlsCertificates> certs = m_tls.peerCerts();
    if (!shookHands || !certs) {
        logNumbered("Client handshake failed.", way, log);
        if (way == kConverted) log.LogDataBool("connectionClosed", call.params.m_connectionClosed);
        scCloseSocket(log, true);
        return false;
    }
    const auto cert = ClsRef<Certificate>::sharing(Certificate::createFromZelvaneX509_2(certs->getCertificate(0)));
    {
        // Stored before the checks, so that the caller can still look at the certificate of a
        // server that gets refused. The block ends the lock before the slow part, the validation.
        CritSecExitor lock(&m_certsLock);
        m_remoteServerCerts = certs;
        m_remoteServerCert = cert;
    }

    // The pins have been checked, or there would be no handshake.
    const bool hasPin = !options.m_tlsPinSet.isEmpty();
    const _clsTls::CertCheck check = options.certCheck(log);
    // kChain asks for a valid chain even when a pin has matched; kPinOrChain does so only without
    // a pin. With kPinOrChain and a pin, needsChain is false and the server counts as verified at
    // once. With neither a pin nor a need for the chain, the connection is accepted but
    // m_serverCertVerified stays false.
    const bool needsChain =
        check == _clsTls::CertCheck::kChain || (check == _clsTls::CertCheck::kPinOrChain && !hasPin);
    m_serverCertVerified = hasPin && !needsChain;
    TlsFailReason reason = TlsFailReason::kNone;
    // The first check that fails gives the reason. The user's requirement is tested even where the
    // chain isn't, so a pin doesn't replace it. An unreadable certificate must be caught first,
    // because the requirement check dereferences it.
    if (!cert) {
        logNumbered("The server's certificate can't be read.", way, log);
        reason = TlsFailReason::kNoServerCertificate;
    } else if (needsChain && !checkServerCert(host, *certs, log)) {
        logNumbered("Server certificate verification failed.", way, log);
        reason = TlsFailReason::kServerCertNotVerified;
    } else if (!checkServerCertRequirement(*cert, options.m_certReqName, options.m_certReqValue, log)) {
        logNumbered("Server certificate did not have the user-specified requirement.", way, log);
        reason = TlsFailReason::kServerCertRequirement;
    } else if (!m_serverCertVerified && log.m_verboseLogging) {
        log.LogInfo("Not verifying server certificate...");
    }
    if (reason != TlsFailReason::kNone) {
        call.params.m_connectFailReason = static_cast<int>(reason);
        m_tls.refuseServer(call);
    }
    // Tells that the handshake is over, not that the server was accepted: it is sent after a
    // refusal too, but not after a failed handshake, which has returned above.
    tellProgress(call.params, "SslHandshake", "Finished");
    return reason == TlsFailReason::kNone;
}

bool SChannelZelvane::checkServerCert(const StringBuffer& host, const TlsCertificates& certs, LogBase& log) {
    LogContextExitor context(log, "checkServerCert");
    const TlsSettings& settings = m_tls.settings();
    // A name from setCertHostName takes the place of the host, for example when the connection
    // goes to an IP address but the certificate is made out to a name.
    StringBuffer name(m_certHostName.getSize() ? m_certHostName : host);
    name.trim2();
    const ZelvaneX509& cert = *certs.getCertificate(0);
    // Names are compared only once the chain is valid. Otherwise m_serverCertVerified is still
    // false here: runClient calls this only when needsChain is true, and has then just set it to
    // false.
    if (validateServerCerts(certs, settings.repository.get(), log)) {
        // Either name will do. The second counts only if the options set the server name, so a
        // certificate for that name passes although the host is called something else.
        m_serverCertVerified =
            certMatchesHost(cert, name.getString(), log) ||
            (settings.serverNameIsOfOptions && certMatchesHost(cert, settings.serverName.getString(), log));
        if (!m_serverCertVerified) {
            StringBuffer error("The server's certificate isn't for ");
            error.append2(name.getString(), ", but for ");
            appendCertNames(cert, error, log);
            log.LogError(error.getString());
        }
    }
    if (!m_serverCertVerified) {
        log.LogError("SSL server certificate verification failed.");
        log.LogInfo(
            "Trust a private CA by activating its root with ZvTrustedRootsU, or this server by its key with TlsPinSet. "
            "RequireSslCertVerify turns the check off, or the uncommon option NoSslCertVerify.");
    } else if (log.m_verboseLogging) {
        log.LogInfo("Server certificate is verified.");
    }
    return m_serverCertVerified;
}

void SChannelZelvane::setCertHostName(const char* name) { m_certHostName.setString(name); }

bool SChannelZelvane::is_tls13_enabled() const {
    // Both must hold: with the switch on but TLS 1.2 as the highest version of the settings, the
    // answer is false. set_tls13_enabled changes the switch alone.
    return m_tls.isTls13Enabled() && m_tls.settings().versions->highest == kTls13;
}

void SChannelZelvane::set_tls13_enabled(bool on) { m_tls.setTls13Enabled(on); }

// ---- As a server ----

bool SChannelZelvane::runServer(SharedCertChain& chain, _clsTls& options, unsigned int handshakeMs,
                                SocketParams& params, LogBase& log) {
    constexpr unsigned int kUsualMs = 10000;
    // Zero would mean no limit to limitReading, as the call after the handshake shows, so a server
    // gets 10000 ms instead.
    if (handshakeMs == 0) handshakeMs = kUsualMs;
    // Limits the handshake as a whole. The idle time-out alone wouldn't: a client that sends one
    // byte every 9 s never stays silent for 10 s and could hold the server for hours.
    m_endpoint.limitReading(handshakeMs);
    const bool shookHands = m_tls.serverHandshake(&chain, options, {handshakeMs, params, log});
    // Lifted after success and failure alike, or the handshake's limit would go on to cut off
    // reads of application data.
    m_endpoint.limitReading(0);
    return shookHands;
}

bool SChannelZelvane::scAcceptConnection(_clsTls& options, ZelvaneSocket& accepted, SChannelZelvane& listener,
                                         unsigned int handshakeMs, SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "scAcceptConnection");
    // Starts as a server to keep the acceptable CA names. When the listener is this same object,
    // copyServerSettings copies nothing, and the names would be lost.
    startAnew(params, log, true);
    copyServerSettings(listener);
    const ClsRef<SharedCertChain> chain = ownServerCertChain();
    if (!chain)
        return failToStart(TlsFailReason::kNoServerCertificate, "No server certificate has been specified.", params,
                           log);
    // Taken only when there is a chain, so that until then the accepted connection stays with the
    // caller.
    ZelvaneSocket* socket = getUnderlyingZelvaneSocket2();
    if (!socket || !socket->TakeSocket(accepted))
        return failToStart(TlsFailReason::kInternal, "No socket connection.", params, log);

    tellProgress(params, "SslHandshake", "Starting");
    const bool shookHands = runServer(*chain, options, handshakeMs, params, log);
    if (!shookHands) {
        log.LogError("Server handshake failed.");
        scCloseSocket(log, true);
    }
    tellProgress(params, "TlsHandshake", shookHands ? "Finished" : "Failed");
    return shookHands;
}

bool SChannelZelvane::InitializeServer(SharedCertChain* chain, LogBase& log) {
    // Clears the acceptable CA names as well, so addAcceptedCA has to come after this call.
    scCloseSocket(log);
    CritSecExitor lock(&m_certsLock);
    m_ownServerCertChain = ClsRef<SharedCertChain>::sharing(chain);
    return true;
}

// Returns a reference of its own, taken under the lock. A caller can go on using the chain without
// the lock while another thread sets a new one.
ClsRef<SharedCertChain> SChannelZelvane::ownServerCertChain() const {
    CritSecExitor lock(&m_certsLock);
    return m_ownServerCertChain;
}

void SChannelZelvane::copyServerSettings(SChannelZelvane& listener) {
    // Without this the next line would wipe the very names that are to be copied.
    if (&listener == this) return;
    m_tls.clearAcceptedCAs();
    StringBuffer dn;
    for (int i = 0; listener.getAcceptedCA(i, dn); ++i) addAcceptedCA(dn.getString());
    // Fetched before this channel's lock is taken. The two locks are never held together, so two
    // channels that copy from each other can't block one another.
    const ClsRef<SharedCertChain> chain = listener.ownServerCertChain();
    CritSecExitor lock(&m_certsLock);
    m_ownServerCertChain = chain;
}

// The local reference ends on return, so the certificate lasts only as long as the chain is held
// elsewhere, normally by m_ownServerCertChain. Another InitializeServer can end that.
Certificate* SChannelZelvane::getMySslServerCert(LogBase& log) {
    const ClsRef<SharedCertChain> chain = ownServerCertChain();
    return chain ? chain->getCert_doNotDelete(0, log) : nullptr;
}

int SChannelZelvane::get_NumReceivedClientCerts() {
    const ClsRef<TlsCertificates> certs = m_tls.peerCerts();
    // The engine keeps the peer's certificates in both roles. As a client those are the server's,
    // so the count is 0 then.
    return certs && m_tls.isServer() ? certs->getNumCertificates() : 0;
}

ZelvaneX509* SChannelZelvane::getReceivedClientCert(int index, LogBase& log) {
    const ClsRef<TlsCertificates> certs = m_tls.peerCerts();
    ZelvaneX509* cert = certs && m_tls.isServer() ? certs->getCertificate(index) : nullptr;
    if (!cert) log.LogError("Certificate not available in TlsCertificates object.");
    return cert;
}

void SChannelZelvane::addAcceptedCA(const char* dn) { m_tls.addAcceptedCA(dn); }

int SChannelZelvane::getNumAcceptedCAs() { return m_tls.getNumAcceptedCAs(); }

bool SChannelZelvane::getAcceptedCA(int index, StringBuffer& out) { return m_tls.getAcceptedCA(index, out); }

// ---- Data ----

bool SChannelZelvane::scSendBytes(const unsigned char* data, unsigned int n, unsigned int idleTimeoutMs,
                                  unsigned int& numSent, LogBase& log, SocketParams& params) {
    numSent = 0;
    params.initFlags();
    // Nothing to send is a success, with numSent 0 and without a call to the engine, whatever the
    // state of the connection.
    return !data || !n || m_tls.sendApplicationData({data, n}, {idleTimeoutMs, params, log}, numSent);
}

bool SChannelZelvane::scReceiveBytes(DataBuffer& out, unsigned int idleTimeoutMs, SocketParams& params, LogBase& log,
                                     bool stopAfterRenegotiation) {
    params.initFlags();
    TlsCall call = {idleTimeoutMs, params, log};
    return m_tls.receiveApplicationData(out, stopAfterRenegotiation, call);
}

// Data can wait in two places: in the engine, or as bytes read ahead from the carrier that the
// engine hasn't taken yet. The latter may be less than a whole record, so a read can still have to
// wait.
bool SChannelZelvane::hasBufferedData() const { return m_tls.hasHeldData() || m_endpoint.numReadAhead(); }

// Held data counts as connected even if the carrier has ended, so that a reader fetches the rest
// before it gives up.
bool SChannelZelvane::scIsConnected(LogBase& log) { return m_tls.hasHeldData() || m_endpoint.tlsIsConnected(log); }

bool SChannelZelvane::pollDataAvailable(SocketParams& params, LogBase& log) {
    return waitForDataHB(ZelvaneSocket::kPollOnce, params, log);
}

// After the peer's close_notify a read doesn't wait either.
bool SChannelZelvane::waitForDataHB(unsigned int maxWaitMs, SocketParams& params, LogBase& log) {
    params.initFlags();
    // The endpoint comes last because only it can wait. A close_notify counts only while the
    // carrier is there.
    return m_tls.hasHeldData() || (m_tls.closeNotifyReceived() && !isInvalidSocket()) ||
           m_endpoint.waitForDataHB(maxWaitMs, params, log);
}

bool SChannelZelvane::tlsRenegotiate(_clsTls& options, unsigned int idleTimeoutMs, LogBase& log, SocketParams& params) {
    params.initFlags();
    return m_tls.initiateRenegotiate(options, {idleTimeoutMs, params, log});
}

bool SChannelZelvane::isRenegotiateInProgress() const { return m_tls.isRenegotiateInProgress(); }

// ---- Ending ----

bool SChannelZelvane::sendCloseNotify(unsigned int idleTimeoutMs, SocketParams& params, LogBase& log) {
    return m_tls.sendCloseNotify({idleTimeoutMs, params, log});
}

bool SChannelZelvane::leaveTls(DataBuffer& unread, unsigned int idleTimeoutMs, SocketParams& params, LogBase& log) {
    const TlsCall call = {idleTimeoutMs, params, log};
    if (!m_tls.sendCloseNotify(call)) return false;
    // Data that arrives ahead of the peer's close_notify goes into `unread`. A time-out is let
    // pass, while any other error ends the attempt.
    if (!m_tls.readCloseNotify(&unread, call) && params.hasNonTimeoutError()) return false;
    // Clears the flags of a time-out that was let pass, which would otherwise make a success look
    // like a failure.
    params.initFlags();
    params.m_tlsCloseNotifyReceived = false;
    m_tls.tlsClearAll(log);
    // Last, so that the bytes stay in the order in which they came: if the peer sends "abc" in a
    // record, then close_notify, then a plain "220", `unread` gets "abc220".
    return m_endpoint.takeReadAhead(unread);
}

bool SChannelZelvane::shutdownChannel(unsigned int idleTimeoutMs, LogBase& log, ProgressMonitor* monitor) {
    LogContextExitor context(log, "shutdownChannel");
    if (isInvalidSocket()) return true;
    SocketParams params(monitor);
    // A failure here is only logged, since the peer's close_notify may still arrive.
    if (!m_tls.sendCloseNotify({idleTimeoutMs, params, log})) log.LogError("Failed to send SSL/TLS close notify.");
    // Ends the sending side alone, so that the peer learns that no more will come while its
    // close_notify can still be read. It has to follow our own close_notify, which couldn't go out
    // afterwards. The socket itself stays for scCloseSocket.
    m_endpoint.sendFinOnly(log);
    LogNull quiet(log);
    // A missing close_notify is common, so its details are logged only on request.
    LogBase& details = log.m_verboseLogging || log.m_verboseTls ? log : quiet;
    if (m_tls.readCloseNotify(nullptr, {idleTimeoutMs, params, details})) return true;
    if (log.m_verboseLogging) log.LogError("Did not receive SSL/TLS close notify (this is common and not an error).");
    return false;
}

void SChannelZelvane::scCloseSocket(LogBase& log, bool skipFin) {
    // Has to come first: the answer needs both the carrier, which the next line ends, and the TLS
    // state, which is cleared after that. After a failed handshake callers pass skipFin to leave
    // it out.
    if (!skipFin && !isInvalidSocket()) m_tls.answerCloseNotify(log);
    m_endpoint.terminateEndpoint(kCloseWaitMs, nullptr, log, skipFin);
    m_tls.tlsClearAll(log);
    m_tls.clearAcceptedCAs();
}

void SChannelZelvane::closeSocketKeepAcceptableCaDNs(LogBase& log) {
    m_endpoint.terminateEndpoint(kCloseWaitMs, nullptr, log);
    m_tls.tlsClearAll(log);
}

// ---- What is known of the server ----

Certificate* SChannelZelvane::getRemoteServerCerts(SystemCerts* repository, LogBase* log) {
    CritSecExitor lock(&m_certsLock);
    LogNull quiet;
    LogBase& out = log ? *log : quiet;
    // Without a repository the loop is skipped and only the first certificate is returned. One
    // that can't be read is left out, and the rest are still added.
    for (int i = 0; repository && m_remoteServerCerts && i < m_remoteServerCerts->getNumCertificates(); ++i) {
        const auto cert =
            ClsRef<Certificate>::sharing(Certificate::createFromZelvaneX509_2(m_remoteServerCerts->getCertificate(i)));
        if (cert) repository->addReceivedCert(cert.get(), out);
    }
    return m_remoteServerCert.get();
}

bool SChannelZelvane::getSslSessionInfo(TlsSessionInfo& info) { return m_tls.getSslSessionInfo(info); }

bool SChannelZelvane::sessionWasReused() const { return m_tls.sessionWasReused(); }

// ---- Inside an SSH tunnel ----

TunnelTransport* SChannelZelvane::sshCloseChannel(SshReadParams& readParams, SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "sshTlsCloseChannel");
    // The channel is closed while the TLS state still exists; the state is cleared next.
    // sshCloseTunnel leaves that state as it is.
    TunnelTransport* transport = m_endpoint.sshCloseChannel(readParams, params, log);
    m_tls.tlsClearAll(log);
    return transport;
}

bool SChannelZelvane::sshCloseTunnel(SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "sshTlsCloseTunnel");
    return m_endpoint.sshCloseTunnel(params, log);
}
