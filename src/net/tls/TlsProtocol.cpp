#include "net/tls/TlsProtocol.h"

#include <new>

#include "core/base/CritSecExitor.h"
#include "core/log/LogContextExitor.h"
#include "core/progress/PercentPause.h"
#include "net/options/_clsTls.h"
#include "net/tcp/ZelvaneSocket.h"
#include "net/tls/handshake/TlsClientHandshake.h"
#include "net/tls/handshake/TlsServerHandshake.h"
#include "net/tls/TlsProtocolNames.h"

void TlsProtocol::tlsClearAll(const LogBase& log) {
    if (log.hasOption("EnableTls13")) {
        m_tls13Enabled = true;
    } else if (log.hasOption("DisableTls13")) {
        m_tls13Enabled = false;
    }
    CritSecExitor reading(&m_records.m_readLock);
    m_records.reset();
    m_settings.ownChain = nullptr;
    m_settings.repository = nullptr;
    m_appDataPending.clearWithDeallocate();
    m_hasHeldData = false;
    CritSecExitor lock(&m_agreementLock);
    m_agreement.reset();
}

// ---- Handshakes ----

void TlsProtocol::takeOptions(_clsTls& options, LogBase& log) {
    m_settings.copyFromTlsOptions(options);
    log.updateLastJsonData("tls.params.allowConnectionOnlyIfServerChooses", m_settings.versions->text);
    if (log.m_verboseTls) log.LogData("tlsProtocol", m_settings.versions->text);
    if (options.m_sslProtocol == kUnknownProtocol) {
        StringBuffer warning;
        warning.append3("SslProtocol \"", options.m_unknownSslProtocol.getString(),
                        "\" names no TLS versions, so that the default holds.");
        log.LogDataSb("warning", warning);
    }
    if (m_isServer) return;

    m_settings.allowsTls13 = m_tls13Enabled;
    m_settings.ownChain = ClsRef<SharedCertChain>::sharing(options.getClientCertChain());
    if (!m_settings.ownChain) return;
    if (log.m_verboseLogging) m_settings.ownChain->logCertChain(log);
    m_settings.ownChain->ljdCertChain("tls.params", log);
}

bool TlsProtocol::clientHandshake(const StringBuffer& host, _clsTls& options, const TlsCall& call) {
    CritSecExitor reading(&m_records.m_readLock);
    m_isServer = false;
    m_settings.chooseServerName(host, options, call.log);
    if (m_settings.serverName.getSize())
        call.log.updateLastJsonData("tls.params.sniHostname", m_settings.serverName.getString());
    return runHandshake(Start::kFirst, &options, call);
}

bool TlsProtocol::serverHandshake(SharedCertChain* chain, _clsTls& options, const TlsCall& call) {
    CritSecExitor reading(&m_records.m_readLock);
    m_isServer = true;
    m_settings.ownChain = ClsRef<SharedCertChain>::sharing(chain);
    return runHandshake(Start::kFirst, &options, call);
}

bool TlsProtocol::initiateRenegotiate(_clsTls& options, const TlsCall& call) {
    LogContextExitor context(call.log, "initiateRenegotiate");
    CritSecExitor reading(&m_records.m_readLock);
    if (m_agreement && m_agreement->secureRenegotiation && !closeNotifyReceived())
        return runHandshake(Start::kByUs, &options, call);
    call.log.LogError(!m_agreement || closeNotifyReceived() ? "There is no TLS connection to renegotiate."
                      : m_agreement->version == kTls13      ? "TLS 1.3 has no renegotiation."
                                                            : "The peer does not support secure renegotiation.");
    return false;
}

// Without options, those of the handshake before hold.
bool TlsProtocol::runHandshake(Start start, _clsTls* options, const TlsCall& given) {
    LogContextExitor logContext(given.log, m_isServer ? "serverHandshake" : "clientHandshake");
    const bool isFirst = start == Start::kFirst;
    // A read that only polls may meet a renegotiation, which can't be left half done.
    const TlsCall call =
        start == Start::kByPeer || given.idleTimeoutMs == ZelvaneSocket::kPollOnce ? given.patient() : given;
    if (options) takeOptions(*options, call.log);
    if (isFirst) call.params.m_connectFailReason = 0;
    std::unique_ptr<TlsAgreement> agreement(new (std::nothrow) TlsAgreement);
    if (!agreement) return m_records.sendFatalAlert(TlsAlert::kInternalError, call);

    m_renegotiateInProgress = !isFirst;
    bool succeeded;
    {
        CritSecExitor writing(&m_records.m_writeLock);
        const PercentPause pause(call.params.m_progressMonitor);
        // Ours meanwhile, in case that one of the application's callbacks closes the connection.
        const std::shared_ptr<const TlsAgreement> previous = m_agreement;
        const ClsRef<SharedCertChain> ownChain = m_settings.ownChain;
        const TlsHandshake::Context context = {m_records, m_settings, previous.get(), m_appDataPending, *agreement};
        if (m_isServer) {
            TlsServerHandshake handshake(context, m_acceptableCaDns, call);
            succeeded = (start != Start::kByUs || handshake.sendHelloRequest()) && handshake.run();
        } else {
            succeeded = TlsClientHandshake(context, call).run();
        }
        m_records.releaseBuffers();
    }
    m_hasHeldData = !m_appDataPending.empty();
    m_renegotiateInProgress = false;

    if (options && (isFirst || succeeded)) {
        options->m_tlsVersion.setString(agreement->suite ? tlsVersionName(agreement->version) : "");
        options->m_tlsCipherSuite.setString(agreement->suite ? agreement->suite->name : "");
    }
    if (!succeeded) return false;
    if (call.log.m_verboseTls) call.log.LogInfo("Handshake completed successfully.");
    CritSecExitor lock(&m_agreementLock);
    m_agreement = std::move(agreement);
    return true;
}

void TlsProtocol::refuseServer(const TlsCall& call) {
    m_records.sendFatalAlert(TlsAlert::kNone, call);
    tlsClearAll(call.log);
}

// ---- What was agreed ----

ClsRef<TlsCertificates> TlsProtocol::peerCerts() const {
    CritSecExitor lock(&m_agreementLock);
    return m_agreement ? m_agreement->peerCerts : nullptr;
}

bool TlsProtocol::getSslSessionInfo(TlsSessionInfo& info) const {
    CritSecExitor lock(&m_agreementLock);
    info.clearSessionInfo();
    if (!m_agreement || m_records.hasFailed()) return false;
    info.copySessionInfo(m_agreement->session);
    return true;
}

bool TlsProtocol::sessionWasReused() const {
    CritSecExitor lock(&m_agreementLock);
    return m_agreement && m_agreement->sessionReused;
}

void TlsProtocol::addAcceptedCA(const char* dn) {
    StringBuffer trimmed(dn);
    trimmed.trim2();
    m_acceptableCaDns.appendToTable(false, trimmed);
}

const _zvStringTable& TlsProtocol::caDns() const {
    return m_agreement && m_agreement->requestedCaDns ? *m_agreement->requestedCaDns : m_acceptableCaDns;
}

int TlsProtocol::getNumAcceptedCAs() const {
    CritSecExitor lock(&m_agreementLock);
    return static_cast<int>(caDns().numStrings());
}

bool TlsProtocol::getAcceptedCA(int index, StringBuffer& out) const {
    CritSecExitor lock(&m_agreementLock);
    out.clear();
    return index >= 0 && caDns().getStringUtf8(static_cast<unsigned int>(index), out);
}
