// The control connection's beginning, its TLS, and what the server can do.

#include "core/base/RefCountedObjectOwner.h"
#include "ftp/engine/_zvFtp2.h"
#include "net/connection/Socket2.h"
#include "net/dns/HostnameResolve.h"
#include "net/options/_clsTls.h"
#include "net/tcp/ConnectFailReason.h"

static constexpr int kNoGreeting = 200, kNoTlsAfterAuth = 201;  // values of ConnectFailReason

void _zvFtp2::forgetServer() {
    releaseControlSocket();
    m_connectVerified = m_loginVerified = false;
    m_viaProxyIndirect = m_hadDataConnection = m_controlWasTls = m_pbszSent = m_typeIsBinary = m_modeZActive =
        m_lacksSize = m_tellsSizes = false;
    m_tlsSession.clearSessionInfo();
    m_protLevel = ' ';
    m_fileTimeMethod = kNotFoundYet;
    m_listOptionA = kNotTried;
    m_greetingQuirks = m_systemQuirks = 0;
    m_greeting.clear();
    m_sessionLog.clear();
    m_systType.clear();
    m_featReply.clear();
    m_hasRestart = m_hasXcrc = m_hasModeZ = false;
    m_supportsMdtm = m_supportsMfmt = m_supportsMlsd = m_supportsSize = m_supportsUtf8 = false;
    m_listingFormat = FtpListing::kUnix;
    m_listing.clear();
    m_listedNames.hashClear();
    m_listedTildes.hashClear();
    m_dirCacheFresh = false;
    if (const StringBuffer chosen = m_chosenCharset.copy(); chosen.getSize() > 0) m_commandCharset.setString(chosen);
}

bool _zvFtp2::ftpConnect(const FtpProxy& proxy, const FtpIo& io) {
    constexpr unsigned int kRetryAfterMs = 50;
    const bool direct = proxy.method == 0;
    LogContextExitor context(io.log, direct ? "ftpConnect" : "ProxyConnect");
    const StringBuffer host = direct ? m_hostname.copy() : proxy.hostname.getUtf8Sb();
    const int port = direct ? m_port.load() : proxy.port;
    io.log.LogDataSb(direct ? "Hostname" : "proxyHostname", host);
    io.log.LogDataLong("Port", port);
    if (m_ssl) io.log.LogInfo("Connecting via SSL/TLS");
    io.log.LogDataLong("IdleTimeoutMs", m_idleTimeoutMs);

    m_brokeBeforeGreeting = false;
    FtpReply greeting;
    if (!openControlSocket(host, port, io) || !readGreeting(greeting, io)) return false;
    if (direct && greeting.code == 221) {
        io.log.LogInfo("Retrying after 221 initial response...");
        releaseControlSocket();
        if (!io.pause(kRetryAfterMs) || !openControlSocket(host, port, io) || !readGreeting(greeting, io)) return false;
    }
    if (m_ssl || (!m_authTls && !m_authSsl)) return true;

    io.log.LogInfo("converting to secure connection...");
    if (!authTls(false, io)) {
        releaseControlSocket();  // a login mustn't follow in the clear
        io.params.m_connectFailReason = kNoTlsAfterAuth;
        return false;
    }
    io.log.LogInfo("successfully converted to secure connection...");
    return true;
}

bool _zvFtp2::openControlSocket(const StringBuffer& host, int port, const FtpIo& io) {
    forgetServer();
    Socket2* const socket = Socket2::createNewSocket2();
    const RefCountedObjectOwner held(socket);
    if (!socket) return false;
    // Servers want data connections to resume this one's session, which we can do up to TLS 1.2.
    socket->set_tls13_enabled(false);
    if (!socket->socket2Connect(host, port, m_ssl, io.options, m_idleTimeoutMs, io.params, io.log)) {
        io.log.LogDataLong("ConnectFailReason", io.params.m_connectFailReason);
        if (m_ssl && io.params.m_connectFailReason == kConnectNoServerHello)
            io.log.LogInfo("If TLS begins with the AUTH command at this server, set AuthTls, and not Ssl.");
        return false;
    }
    socket->setTcpNoDelay(true, io.log);
    socket->SetKeepAlive(true);
    socket->logSocketOptions(io.log);

    releaseControlSocket();  // an event handler may have connected meanwhile
    socket->incRefCount();
    m_controlSocket = socket;
    m_seemsConnected = true;
    m_controlHost.setString(socket->getLastConnectedHost());
    socket->get_LastConnectedIpAddress(m_serverAddress);
    saveTlsSession();
    m_viaProxyIndirect = socket->isConnectedViaProxy();
    if (m_viaProxyIndirect) findIndirectDest(io);
    return true;
}

// The socket knows only the proxy's address. A name that isn't known here is left to the proxy.
void _zvFtp2::findIndirectDest(const FtpIo& io) {
    NetAddressList addresses;
    SocketParams params(io.monitor());
    const MutedLog muted(io.log, !io.log.m_verboseLogging);
    m_serverAddress.clear();
    if (HostnameResolve::resolveHostname(m_controlHost.getString(), NetAddress::kIpv4,
                                         HostnameResolve::waitToConnect(io.options.m_connectTimeoutMs), addresses,
                                         params, io.log))
        addresses.items[0].appendText(m_serverAddress);
    else
        m_serverAddress.append(m_controlHost);
    io.log.LogDataSb("indirectDestIp", m_serverAddress);
}

bool _zvFtp2::readGreeting(FtpReply& greeting, const FtpIo& io) {
    bool ok = readCommandResponse(greeting, io);
    while (ok && greeting.isPreliminary()) ok = readCommandResponse(greeting, io);  // "120 Ready in 1 minute"
    ok = ok && greeting.isSuccess();
    m_greeting.setString(greeting.text);
    io.log.LogDataLong("initialStatus", greeting.code);
    io.log.LogDataSb("initialResponse", greeting.text);
    if (!ok) {
        if (!m_ssl) ZelvaneSocket::logNoGreeting(io.params, "Ssl", io.log);
        if (greeting.code == 0 && greeting.text.getSize() > 0) {
            StringBuffer cause("What answers is no FTP server.  It says: ");
            cause.append(greeting.text);
            io.log.LogDataSb("cause", cause);
        }
        m_brokeBeforeGreeting = io.params.m_fatalError && greeting.text.getSize() == 0;
        io.params.m_connectFailReason = kNoGreeting;
        releaseControlSocket();
        return false;
    }
    m_connectVerified = true;
    m_greetingQuirks = quirksOfGreeting(greeting.text);
    if (io.log.hasOption("IGNORE_INTERMEDIATE_REPLY_BYTE_COUNT")) m_greetingQuirks |= kAnnouncesWrongSizes;
    m_pbszBeforeLogin = !hasQuirk(kPbszOnlyAfterLogin);
    if (hasQuirk(kNoTypeAfterLogin)) io.log.LogInfo("Skipping the TYPE I command that is normally sent after login.");
    return true;
}

void _zvFtp2::logFtpServerInfo(LogBase& log) const {
    LogContextExitor context(log, "ftpServerInfo");
    const StringBuffer greeting = m_greeting.copy();
    if (greeting.getSize() > 0) log.LogDataSb("greeting", greeting);
    if (m_featReply.getSize() > 0) log.LogDataSb("features", m_featReply);
    if (m_systType.getSize() > 0) log.LogDataSb("syst", m_systType);
}

// ---- TLS ----

void _zvFtp2::saveTlsSession() {
    if (!m_controlSocket || !m_controlSocket->isTls()) return;
    m_controlWasTls = true;
    m_serverCertVerified = m_controlSocket->getRemoteServerCertVerified();
    m_controlSocket->getSslSessionInfo(m_tlsSession);
}

Certificate* _zvFtp2::getRemoteServerCert(SystemCerts* certs, LogBase& log) {
    if (m_controlSocket) return m_controlSocket->getRemoteServerCerts(certs, &log);
    log.LogError("Must be connected to get the server cert.");
    return nullptr;
}

bool _zvFtp2::authTls(bool afterLogin, const FtpIo& io) {
    LogContextExitor context(io.log, "authTls");
    FtpReply reply;
    if (!exchange("AUTH", m_authTls ? "TLS" : "SSL", reply, io)) return false;
    if (!reply.isSuccess() && !reply.wantsMore()) return failWith(io.log, "The server refuses to begin TLS.");
    const RefCountedObjectOwner held(m_controlSocket);
    if (!m_controlSocket ||
        !m_controlSocket->convertToTls(StringBuffer(), io.options, m_idleTimeoutMs, io.params, io.log)) {
        releaseControlSocket();
        return failWith(io.log, "Failed to convert channel to SSL/TLS");
    }
    saveTlsSession();
    m_pbszSent = false;
    m_protLevel = ' ';
    // Otherwise it follows with the login, or with the first data connection.
    const bool isPbszDue = afterLogin == isPbszDueAfterLogin(io.log);
    return !isPbszDue || sendPbszAndProt(true, io);
}

bool _zvFtp2::clearControlChannel(const FtpIo& io) {
    LogContextExitor context(io.log, "clearControlChannel");
    if (!simpleCommandUtf8("CCC", nullptr, io) || !m_controlSocket) return false;
    const RefCountedObjectOwner held(m_controlSocket);
    return m_controlSocket->convertFromTls(m_idleTimeoutMs, io.params, io.log);
}

bool _zvFtp2::isPbszDueAfterLogin(const LogBase& log) const {
    return !m_pbszBeforeLogin || log.hasOption("PbszAfterLogin");
}

bool _zvFtp2::sendPbszAfterLogin(const FtpIo& io) {
    return !m_controlWasTls || m_pbszSent || !isPbszDueAfterLogin(io.log) || sendPbszAndProt(false, io);
}

// What the server answers counts only once there is a file to protect.
bool _zvFtp2::sendPbszAndProt(bool mayPostpone, const FtpIo& io) {
    FtpReply reply;
    if (!exchange("PBSZ", "0", reply, io)) return false;
    if (mayPostpone && reply.code == 530) {
        io.log.LogDataSb("PBSZ_reply", reply.text);
        io.log.LogInfo("Will retry PBSZ after the login...");
        m_pbszBeforeLogin = false;
        return true;
    }
    m_pbszSent = true;
    if (!sendProt(true, reply, io)) return false;
    if (reply.says("Fallback")) io.log.LogInfo("Server chooses to fallback to unencrypted channel..");
    return true;
}

bool _zvFtp2::sendProt(bool protect, FtpReply& reply, const FtpIo& io) {
    if (!exchange("PROT", protect ? "P" : "C", reply, io)) return false;
    if (reply.code == 200) m_protLevel = protect && !reply.says("Fallback") ? 'P' : 'C';
    return true;
}

bool _zvFtp2::checkSendPbszProtp(bool& protectData, const FtpIo& io) {
    const bool insists = m_dataProtection.equals("private");
    const bool wanted = insists || (m_controlWasTls && !m_dataProtection.equals("clear"));
    protectData = wanted;
    if ((!wanted && !m_controlWasTls) || hasQuirk(kNoPbszAndProt) || m_protLevel == (wanted ? 'P' : 'C')) return true;

    LogContextExitor context(io.log, "pbsz_protp", io.showsSteps());
    FtpReply reply;
    if (wanted && !m_pbszSent) {
        m_pbszSent = exchange("PBSZ", "0", reply, io);
        if (!m_pbszSent) return false;
    }
    if (!sendProt(wanted, reply, io)) return false;
    const bool isRefused = reply.code / 100 == 5;
    if (insists && (isRefused || reply.says("Fallback")))
        return failWith(io.log, "The server refuses to protect the data, and DataProtection is \"private\".");
    if (isRefused) {
        protectData = !wanted;
        if (!sendProt(protectData, reply, io)) return false;
    }
    if (reply.says("Fallback")) protectData = false;
    if (wanted && !protectData) io.log.LogError("Server chooses to fallback to unencrypted channel.");
    return true;
}

// ---- What the server is, and can do ----

bool _zvFtp2::syst(StringBuffer& systemType, const FtpIo& io) {
    LogContextExitor context(io.log, "syst");
    FtpReply reply;
    const bool ok = simpleCommandUtf8("SYST", nullptr, reply, io);
    m_systType.setString(ok ? reply.afterCode() : "");
    m_systemQuirks = quirksOfSystem(m_systType);
    systemType.setString(m_systType);
    return ok;
}

bool _zvFtp2::feat(bool proxyInUse, StringBuffer& out, const FtpIo& io) {
    FtpReply reply;
    const bool ok = simpleCommandUtf8("FEAT", nullptr, reply, io);
    if (ok) setFeatures(proxyInUse, reply.text);
    out.takeSb(reply.text);
    return ok;
}

void _zvFtp2::setFeatures(bool proxyInUse, const StringBuffer& reply) {
    m_featReply.setString(reply);
    m_supportsUtf8 = reply.containsSubstringNoCase("UTF8");
    m_commandCharset.setString(m_supportsUtf8 ? "utf-8" : "ansi");
    m_dirListingCharset.setString(m_supportsUtf8 ? "utf-8" : "ansi");
    if (reply.containsSubstring("EPSV") && m_autoSetUseEpsv && !proxyInUse && !m_useEpsvSetByApp) m_useEpsv = true;
    m_supportsMdtm = reply.containsSubstring("MDTM");
    m_supportsMfmt = reply.containsSubstring("MFMT");
    m_supportsMlsd = reply.containsSubstring("MLST") || reply.containsSubstring("MLSD");
    m_supportsSize = reply.containsSubstring("SIZE");
    m_hasXcrc = reply.containsSubstring("XCRC");
    m_hasModeZ = reply.containsSubstring("MODE Z");
    m_hasRestart = reply.containsSubstring("REST STREAM");
}

bool _zvFtp2::learnAboutServer(bool proxyInUse, const FtpIo& io) {
    StringBuffer text;
    if (!m_autoSyst)
        io.log.LogInfo("Did not automatically send SYST command after connect.");
    else if (syst(text, io))
        io.log.LogDataSb("Syst", text);
    else
        io.log.LogError("SYST command failed");
    if (hasQuirk(kNoFeat)) {
        io.log.LogInfo("FEAT command not supported on this type of FTP server.");
        m_autoFeat = false;
    }

    if (!m_autoFeat)
        io.log.LogInfo("Did not automatically send FEAT command after connect.");
    else if (!feat(proxyInUse, text, io))
        io.log.LogError("FEAT command failed");

    if (m_autoOptsUtf8 && m_supportsUtf8) {
        io.log.LogInfo("Sending OPTS UTF8 ON");
        if (simpleCommandUtf8("OPTS", "UTF8 ON", io)) m_commandCharset.setString("utf-8");
    }
    return m_controlSocket && !io.params.hasNonTimeoutError();
}
