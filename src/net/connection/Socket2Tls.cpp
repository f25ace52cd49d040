// Where the connection meets its TLS layer.
#include <new>

#include "core/log/LogBase.h"
#include "core/strings/XString.h"
#include "net/connection/Socket2.h"
#include "net/tcp/SlicedWait.h"
#include "net/tls/SChannelZelvane.h"
#include "net/tls/TlsSessionInfo.h"
#include "pki/x509/CertificateHolder.h"

// Null when memory is short. While the connection is TLS there is one.
SChannelZelvane* Socket2::tlsChannel() {
    if (!m_tlsChannel) m_tlsChannel = new (std::nothrow) SChannelZelvane;
    return m_tlsChannel;
}

void Socket2::tlsDestroy() {
    delete m_tlsChannel;
    m_tlsChannel = nullptr;
}

ZelvaneSocket* Socket2::tlsSocket() { return m_tlsChannel->getUnderlyingZelvaneSocket2(); }

// ---- Starting ----

void Socket2::set_tls13_enabled(bool on) {
    if (tlsChannel()) m_tlsChannel->set_tls13_enabled(on);
}

bool Socket2::tlsOffers13() const { return m_tlsChannel && m_tlsChannel->is_tls13_enabled(); }

bool Socket2::tlsConnect(int port, _clsTls& options, SocketParams& params, LogBase& log) {
    ZelvaneSocket* const socket = tlsChannel() ? tlsSocket() : nullptr;
    if (!socket) return false;
    socket->TakeSocket(m_tcpSocket);  // for the options that were set before the connect
    m_tlsChannel->setCertHostName(m_certHostName.getString());
    return m_tlsChannel->connectImplicitSsl(m_lastConnectedHost, port, options, m_idleTimeoutMs, params, log);
}

bool Socket2::tlsStart(const StringBuffer& given, _clsTls& options, const DataBuffer& received,
                       unsigned int idleTimeoutMs, SocketParams& params, LogBase& log) {
    if (!tlsChannel()) return false;
    StringBuffer host(given);
    ZelvaneSocket::keepName(host);
    const bool hasName = m_certHostName.getSize() > 0 || host.getSize() > 0;
    m_tlsChannel->setCertHostName((hasName ? m_certHostName : m_lastConnectedHost).getString());
    if (m_innerChannel)
        return m_tlsChannel->establishChannelThroughSsh(host, options, m_innerChannel.get(), received, idleTimeoutMs,
                                                        params, log);
    return m_tlsChannel->convertToTls(host, options, m_tcpSocket, received, idleTimeoutMs, params, log);
}

TlsArrivals* Socket2::tlsArrivals() {
    return m_tlsChannel && m_tcpSocket.isListening() ? &m_tlsChannel->arrivals() : nullptr;
}

bool Socket2::tlsAccept(ZelvaneSocket& accepted, Socket2& listener, _clsTls& options, SocketParams& params,
                        LogBase& log) {
    m_idleTimeoutMs = listener.m_idleTimeoutMs.load();
    if (!tlsChannel() ||
        !m_tlsChannel->scAcceptConnection(options, accepted, *listener.m_tlsChannel, m_idleTimeoutMs, params, log))
        return false;
    m_connType = SocketParams::kTls;
    return true;
}

// Neither a silent client nor one whose handshake fails ends the wait for the next.
Socket2* Socket2::tlsAcceptNext(_clsTls& options, unsigned int maxWaitMs, SocketParams& params, LogBase& log) {
    constexpr unsigned int kUsualPatienceMs = 10000;
    constexpr int kMostLogged = 10;  // a server may wait for days
    if (!tlsChannel() || !m_tlsChannel->getMySslServerCert(log)) {
        log.LogError("No server certificate has been specified.");
        params.m_connectFailReason = static_cast<int>(TlsFailReason::kNoServerCertificate);
        return nullptr;
    }
    const unsigned int patienceMs = m_idleTimeoutMs ? m_idleTimeoutMs.load() : kUsualPatienceMs;
    const SlicedWait wait(ZelvaneSocket::toReceiveWaitMs(maxWaitMs), params.m_progressMonitor);
    int reason = 0, numFailed = 0;
    for (bool goesOn = true; goesOn; ++numFailed) {
        ZelvaneSocket accepted;
        goesOn = m_tlsChannel->arrivals().next(m_tcpSocket, accepted, patienceMs, wait.leftMs(), params, log);
        if (goesOn) {
            Socket2* const client = createNewSocket2();
            if (!client) break;
            client->incRefCount();
            log.pushNullLogging(log.m_nullLogging || numFailed >= kMostLogged);
            const bool shookHands = client->tlsAccept(accepted, *this, options, params, log);
            log.popNullLogging();
            if (shookHands) return client;
            client->decRefCount();
            goesOn = !params.m_aborted;
        }
        if (params.m_connectFailReason) reason = params.m_connectFailReason;
    }
    params.m_connectFailReason = reason;
    return nullptr;
}

bool Socket2::tlsRunRenegotiation(_clsTls& options, unsigned int timeoutMs, SocketParams& params, LogBase& log) {
    return m_tlsChannel->tlsRenegotiate(options, timeoutMs, log, params);
}

// ---- Data ----

bool Socket2::tlsSend(const void* data, unsigned int n, unsigned int timeoutMs, unsigned int& numSent,
                      SocketParams& params, LogBase& log) {
    return m_tlsChannel->scSendBytes(static_cast<const unsigned char*>(data), n, timeoutMs, numSent, log, params);
}

bool Socket2::tlsReceive(DataBuffer& out, unsigned int timeoutMs, SocketParams& params, LogBase& log) {
    const unsigned int before = out.getSize();
    params.m_tlsCloseNotifyReceived = false;
    if (!m_tlsChannel->scReceiveBytes(out, timeoutMs, params, log)) return false;
    if (out.getSize() > before || !params.m_tlsCloseNotifyReceived) return true;
    params.m_connectionClosed = true;
    return false;
}

bool Socket2::tlsWaitForData(unsigned int timeoutMs, SocketParams& params, LogBase& log) {
    return m_tlsChannel->waitForDataHB(timeoutMs, params, log);
}

bool Socket2::tlsHasBufferedData() { return m_tlsChannel->hasBufferedData(); }
bool Socket2::tlsIsConnected(LogBase& log) { return m_tlsChannel->scIsConnected(log); }

// ---- Ending ----

bool Socket2::tlsLeave(DataBuffer& unread, unsigned int timeoutMs, SocketParams& params, LogBase& log) {
    return m_tlsChannel->leaveTls(unread, timeoutMs, params, log);
}

void Socket2::tlsShutDown(unsigned int maxWaitMs, ProgressMonitor* monitor, LogBase& log) {
    m_tlsChannel->shutdownChannel(maxWaitMs, log, monitor);
}

void Socket2::tlsCloseSocket(bool skipFin, LogBase& log) {
    if (m_tlsChannel) m_tlsChannel->scCloseSocket(log, skipFin);
}

void Socket2::tlsLetGoOfChannel() {
    if (Socket2* const channel = m_tlsChannel ? m_tlsChannel->endpoint().takeSshTunnel() : nullptr)
        channel->decRefCount();
}

// ---- Sessions and certificates ----

bool Socket2::getSslSessionInfo(TlsSessionInfo& info) {
    if (isTls()) return m_tlsChannel->getSslSessionInfo(info);
    info.clearSessionInfo();
    return false;
}

bool Socket2::getRemoteServerCertVerified() { return isTls() && m_tlsChannel->getRemoteServerCertVerified(); }

Certificate* Socket2::getRemoteServerCerts(SystemCerts* certs, LogBase* log) {
    if (isTls()) return m_tlsChannel->getRemoteServerCerts(certs, log);
    if (log && log->m_verboseLogging) log->LogInfo("Connection is not SSL/TLS.");
    return nullptr;
}

bool Socket2::InitSslServer(SharedCertChain* chain, LogBase& log) {
    return tlsChannel() && m_tlsChannel->InitializeServer(chain, log);
}

Certificate* Socket2::GetLocalSslServerCert(LogBase& log) {
    return isTls() ? m_tlsChannel->getMySslServerCert(log) : nullptr;
}

bool Socket2::AddSslAcceptableClientCaDn(const char* dn) {
    if (!tlsChannel()) return false;
    m_tlsChannel->addAcceptedCA(dn);
    return true;
}

int Socket2::get_NumSslAcceptableClientCAs() { return m_tlsChannel ? m_tlsChannel->getNumAcceptedCAs() : 0; }

bool Socket2::GetSslAcceptableClientCaDn(int index, XString& out) {
    out.clear();
    return m_tlsChannel && m_tlsChannel->getAcceptedCA(index, out.getUtf8Sb_rw());
}

int Socket2::get_NumReceivedClientCerts() { return isTls() ? m_tlsChannel->get_NumReceivedClientCerts() : 0; }

Certificate* Socket2::getReceivedClientCert(int index, LogBase& log) {
    ZelvaneX509* const received = isTls() ? m_tlsChannel->getReceivedClientCert(index, log) : nullptr;
    return CertificateHolder::newCertFromX509_refcount1(received);
}
