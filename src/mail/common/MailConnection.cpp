/*
 * Opens and closes the socket of a mail client, sends and reads lines on it, and keeps the
 * transcript. The tunnel belongs to the socket, while m_wantsTunnel remembers separately that one
 * was asked for. open compares the two, so a lost tunnel makes it fail instead of connecting
 * directly.
 */
#include "mail/common/MailConnection.h"

#include "core/log/LogNull.h"
#include "mime/header/MimeText.h"
#include "net/connection/TunnelTransport.h"
#include "net/options/_clsTls.h"
#include "net/tcp/ConnectFailReason.h"

using namespace mimetext;

// Once noted, an abort stays: later calls answer true whatever the application says then.
bool isAborted(SocketParams& params, LogBase& log) {
    if (params.spAbortCheck(log)) params.m_aborted = true;
    return params.m_aborted;
}

bool MailConnection::open(const StringBuffer& host, int port, bool useTls, _clsTls& options, SocketParams& params,
                          LogBase& log) {
    close();
    // The tunnel may be all that hides the password.
    if (m_wantsTunnel && !getSshTransport()) {
        params.m_connectFailReason = kConnectTunnelDown;
        return failWith(log, "Lost SSH tunnel. Open another, or call SshCloseTunnel to connect without one.");
    }
    if (!socket2Connect(host, port, useTls, options, m_readTimeoutMs, params, log)) return false;
    SetTcpNoDelay(true, log);
    SetKeepAlive(true);
    // Zero or less leaves the system's buffer size alone.
    if (options.m_soRcvBuf > 0) setSoRcvBuf(options.m_soRcvBuf, log);
    if (options.m_soSndBuf > 0) setSoSndBuf(options.m_soSndBuf, log);
    logSocketOptions(log);
    return true;
}

void MailConnection::close() {
    constexpr unsigned int kFarewellMs = 60;
    LogNull log;
    sockClose(Farewell::kTls, kFarewellMs, log);
}

bool MailConnection::isConnected() {
    LogNull log;
    return isSock2Connected(true, log);
}

bool MailConnection::hasUnreadBytes() const {
    return getSock2_careful() && getSock2_careful()->getRumAlreadyBufferedSize();
}

bool MailConnection::sendCommand(const StringBuffer& text, SocketParams& params, LogBase& log) {
    const PercentPause pause(params);
    return sendLogged(text.getString(), text.getSize(), Socket2::kBlockRead, m_readTimeoutMs, log, params);
}

bool MailConnection::readLine(StringBuffer& out, unsigned int mostBytes, SocketParams& params, LogBase& log) {
    const PercentPause pause(params);
    return receiveUntilMatchSb("\r\n", out, m_readTimeoutMs, params, log, mostBytes);
}

bool MailConnection::isOneLine(const StringBuffer& line) {
    // The first CR or LF must be the last but one byte: "QUIT\r\n" gives 4 + 2 == 6, while
    // "A\r\nB\r\n" gives 1 + 2 against 6. A line without an end fails, too.
    return strcspn(line.getString(), "\r\n") + 2 == line.getSize();
}

// ---- Tunnels and TLS ----

TunnelTransport* MailConnection::getSshTransport() const {
    return getSock2_careful() ? getSock2_careful()->getSshTunnel() : nullptr;
}

void MailConnection::useSshTunnel(TunnelTransport& tunnel) {
    // Counted before the handover, as the socket keeps this reference.
    tunnel.incRefCount();
    takeSshTunnel(&tunnel, -1);
    m_wantsTunnel = true;
}

void MailConnection::useTunnelOf(const MailConnection& other) {
    if (other.getSshTransport()) useSshTunnel(*other.getSshTransport());
    // Copied last, because useSshTunnel sets it to true. If the other connection has lost its
    // tunnel, this one inherits the wish and refuses to open without one.
    m_wantsTunnel = other.m_wantsTunnel;
}

bool MailConnection::sshCloseTunnel(SocketParams& params, LogBase& log) {
    // Cleared even if there is no tunnel left, since this call is the way back to direct
    // connections.
    m_wantsTunnel = false;
    if (!getSshTransport()) return true;
    const bool ok = getSock2_careful()->sshCloseTunnel(params, log);
    // The socket goes even when closing the tunnel failed, so the result is saved first.
    discardSock2();
    return ok;
}

bool MailConnection::isEncrypted() const {
    return getSshTransport() || (getSock2_careful() && getSock2_careful()->isTls());
}

Certificate* MailConnection::getRemoteServerCert(SystemCerts* certs) const {
    return getSock2_careful() ? getSock2_careful()->getRemoteServerCerts(certs, nullptr) : nullptr;
}

bool MailConnection::getRemoteServerCertVerified() const {
    return getSock2_careful() && getSock2_careful()->getRemoteServerCertVerified();
}

// ---- What was said ----

void MailConnection::record(const char* prefix, const StringBuffer& text) {
    constexpr unsigned int kMostBytes = 25 * 1000 * 1000;
    m_sessionLog.append(prefix);
    append(m_sessionLog, textOf(text).substr(0, kMostBytes));
    // Cuts back to the newest 20,000,000 bytes rather than just to the limit, so that not every
    // further entry has to move the whole text. At 26,000,000 bytes, the first 6,000,000 go.
    if (m_sessionLog.getSize() > kMostBytes) m_sessionLog.removeChunk(0, m_sessionLog.getSize() - kMostBytes * 4 / 5);
}

void MailConnection::report(const char* name, const StringBuffer& text, SocketParams& params, LogBase& log) {
    // Without a monitor the text still reaches the log.
    if (params.m_progressMonitor) params.m_progressMonitor->progressInfo(name, text.getString());
    log.LogDataSb_copyTrim(name, text);
}
