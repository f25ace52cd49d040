// Connecting, logging in, and trying out what a server or a proxy wants.

#include "core/log/LogNull.h"
#include "ftp/object/ClsFtp2Call.h"
#include "pki/cert/ClsCert.h"

static constexpr int kPlainPort = 21, kImplicitTlsPort = 990;

void ClsFtp2::getProxy(FtpProxy& proxy) {
    proxy.method = m_proxyMethod;
    proxy.port = m_proxyPort;
    proxy.hostname.copyFromX(m_proxyHostname);
    proxy.username.copyFromX(m_proxyUsername);
    get_ProxyPassword(proxy.password);
}

void ClsFtp2::autoFixConnectSettings(LogBase& log) {
    if (!m_autoFix) return;
    if (m_ftp.m_port == kImplicitTlsPort && (m_ftp.m_authTls || m_ftp.m_authSsl || !m_ftp.m_ssl)) {
        log.LogInfo("AutoFix: Using implicit SSL/TLS because port is 990.");
        m_ftp.m_authTls = m_ftp.m_authSsl = false;
        m_ftp.m_ssl = true;
    } else if (m_ftp.m_port == kPlainPort && m_ftp.m_ssl) {
        log.LogInfo("AutoFix: Port is 21, thefore should not be implicit SSL/TLS.");
        if (!m_ftp.m_authSsl) m_ftp.m_authTls = true;  // it is TLS that was asked for
        m_ftp.m_ssl = false;
    } else {
        return;
    }
    log.LogInfo("To prevent auto-fix, set the AutoFix property = False/0");
}

bool ClsFtp2::connect(const FtpIo& io) {
    constexpr unsigned int kRetryAfterMs = 500;
    if (io.log.hasOption("PersistDataListenSocket"))
        m_ftp.m_persistDataListenSocket = !io.log.hasOption("NoPersistDataListenSocket");
    autoFixConnectSettings(io.log);
    io.log.LogDataBool("ImplicitSsl", m_ftp.m_ssl);
    io.log.LogDataBool("AuthTls", m_ftp.m_authTls);
    io.log.LogDataBool("AuthSsl", m_ftp.m_authSsl);
    if (m_clientIpAddress.getSize() > 0) io.log.LogDataSb("ClientIpAddr", m_clientIpAddress);

    FtpProxy proxy;
    getProxy(proxy);
    const bool ok = m_ftp.ftpConnect(proxy, io) ||
                    (m_ftp.brokeBeforeGreeting() && io.pause(kRetryAfterMs) && m_ftp.ftpConnect(proxy, io));
    m_connectFailReason = ok ? 0 : io.params.m_connectFailReason;
    return ok ||
           failWith(io.log, proxy.method ? "Failed to connect to FTP proxy." : "Failed to connect to FTP server.");
}

bool ClsFtp2::logIn(const FtpIo& io) {
    constexpr int kLoginFailed = 301;  // a value of ConnectFailReason
    StringBuffer user = m_ftp.m_username.copy();
    const bool hasUser = user.getSize() > 0;
    user.trim2();
    if (user.equalsIgnoreCase("site-auth")) {
        io.log.LogInfo("Sending SITE AUTH ");
        return m_ftp.site("AUTH", io) && m_ftp.sendPbszAfterLogin(io);
    }

    FtpProxy proxy;
    getProxy(proxy);
    io.log.LogInfo(proxy.method || hasUser ? "Logging in..." : "Skipping authentication, no username");
    const bool isLoggedIn = proxy.method ? m_ftp.LoginProxy(proxy, io) : !hasUser || m_ftp.Login(io);
    if (!isLoggedIn) {
        m_connectFailReason = kLoginFailed;
        if (!proxy.method) m_ftp.closeControlConnection(false, io);
        return false;
    }
    io.log.LogInfo("Login successful.");
    return m_ftp.learnAboutServer(proxy.method != 0, io) && m_ftp.sendPbszAfterLogin(io);
}

bool ClsFtp2::Connect(ProgressEvent* event) {
    Call call(*this, "Connect_Ftp2", event);
    return call.mayRun() && call.finish(connect(call.io) && logIn(call.io));
}

bool ClsFtp2::ConnectOnly(ProgressEvent* event) {
    Call call(*this, "ConnectOnly_Ftp2", event);
    return call.mayRun() && call.finish(connect(call.io));
}

bool ClsFtp2::LoginAfterConnectOnly(ProgressEvent* event) {
    Call call(*this, "LoginAfterConnectOnly", event);
    return call.mayRun() && call.finish(logIn(call.io));
}

bool ClsFtp2::ConvertToTls(ProgressEvent* event) {
    Call call(*this, "ConvertToTls", event);
    return call.mayRun() && call.finish(m_ftp.authTls(true, call.io));
}

bool ClsFtp2::ClearControlChannel(ProgressEvent* event) {
    Call call(*this, "ClearControlChannel", event);
    return call.mayRun() && call.finish(m_ftp.clearControlChannel(call.io));
}

bool ClsFtp2::Disconnect(ProgressEvent* event) {
    Call call(*this, "Disconnect", event);
    if (!call.isFree()) return false;
    m_ftp.closeControlConnection(true, call.io);
    return call.finish(true);
}

bool ClsFtp2::get_IsConnected() {
    if (!enterIfFree()) return m_ftp.m_seemsConnected;
    LogNull quiet(m_log);
    const bool connected = m_asyncInProgress ? m_ftp.m_seemsConnected.load() : m_ftp.isConnected(quiet);
    leaveCriticalSection();
    return connected;
}

ClsCert* ClsFtp2::GetSslServerCert() {
    Call call(*this, "GetSslServerCert");
    if (!call.mayRun()) return nullptr;
    Certificate* const certificate = m_ftp.getRemoteServerCert(getSystemCertsPtr(), call.log);
    ClsCert* const cert = certificate ? ClsCert::createFromCert(certificate, call.log) : nullptr;
    if (cert)
        cert->setSystemCerts(getSystemCertsPtr());
    else
        call.log.LogError(certificate ? "Failed to create cert." : "Failed to get remote server cert.");
    call.finish(cert);
    return cert;
}

// ---- Trying out ----

int ClsFtp2::DetermineProxyMethod(ProgressEvent* event) {
    Call call(*this, "DetermineProxyMethod", event);
    if (!call.mayRun()) return -1;
    FtpProxy proxy;
    getProxy(proxy);
    for (const int method : {3, 1, 2, 4, 5, 6, 7, 8}) {
        StringBuffer name("ProxyMethod_");
        name.append(method);
        LogContextExitor context(call.log, name.getString());
        m_proxyMethod = proxy.method = method;
        if (!connect(call.io)) return -1;
        const bool works = m_ftp.LoginProxy(proxy, call.io);
        if (call.io.isAborted()) return -1;
        m_ftp.closeControlConnection(false, call.io);
        if (works) return method;
    }
    return 0;
}

struct ClsFtp2::Trial {
    enum Tls { kNone, kAuthTls, kAuthSsl, kImplicit };
    enum Twist { kAsItIs, kUseHostAddr, kClearsControl, kNoEpsv };

    const char* name;
    int port;
    bool passive;
    Tls tls;
    const char* moreAttributes = "";
    Twist twist = kAsItIs;
};

bool ClsFtp2::runTrial(const Trial& trial, StringBuffer& report, const FtpIo& io) {
    static constexpr const char* kConnectTypes[] = {"nonsecure", "auth tls", "auth ssl", "implicit ssl"};
    if (io.isAborted()) return false;
    LogContextExitor context(io.log, trial.name);
    m_ftp.m_port = trial.port;
    m_ftp.m_passive = trial.passive;
    m_ftp.m_authTls = trial.tls == Trial::kAuthTls;
    m_ftp.m_authSsl = trial.tls == Trial::kAuthSsl;
    m_ftp.m_ssl = trial.tls == Trial::kImplicit;
    m_ftp.m_passiveUseHostAddr = trial.twist == Trial::kUseHostAddr;

    bool works = connect(io) && logIn(io) && (trial.twist != Trial::kClearsControl || m_ftp.clearControlChannel(io));
    if (works && trial.twist == Trial::kNoEpsv) put_UseEpsv(false);
    StringBuffer listing;
    works = works && m_ftp.getDirectoryAsTextUtf8("*", listing, io);
    m_ftp.closeControlConnection(true, io);

    const char* const result = works ? "Success" : "Failed";
    report.append_d("<result port=\"%d\" mode=\"", trial.port);
    report.append3(trial.passive ? "passive" : "active", "\" connectType=\"", kConnectTypes[trial.tls]);
    report.append3("\"", trial.moreAttributes, ">");
    report.append2(result, "</result>\r\n");
    io.log.LogDataSb("sessionLog", m_ftp.m_sessionLog.copy());
    io.log.LogData("result", result);
    return works;
}

bool ClsFtp2::DetermineSettings(XString& out, ProgressEvent* event) {
    using Switch = Temporarily<bool, std::atomic<bool>>;
    using Number = Temporarily<int, std::atomic<int>>;
    constexpr int kBriefMs = 4000;
    constexpr bool kPassive = true, kActive = false;
    Call call(*this, "DetermineSettings", event);
    out.clear();
    if (!call.mayRun()) return false;
    m_ftp.closeControlConnection(false, call.io);

    const StringBuffer sessionLog = m_ftp.m_sessionLog.copy();
    const Switch passive(m_ftp.m_passive, true), authTls(m_ftp.m_authTls, false), authSsl(m_ftp.m_authSsl, false),
        ssl(m_ftp.m_ssl, false), useHostAddr(m_ftp.m_passiveUseHostAddr, false), keepLog(m_ftp.m_keepSessionLog, true),
        autoFix(m_autoFix, false);
    const Number port(m_ftp.m_port, kPlainPort), readTimeout(m_ftp.m_receiveTimeoutMs, kBriefMs),
        idleTimeout(m_ftp.m_idleTimeoutMs, kBriefMs);
    const Temporarily<int> connectTimeout(m_connectTimeoutMs, kBriefMs);

    StringBuffer report("<?xml version=\"1.0\" encoding=\"utf-8\"?>\r\n<FtpSettingsReport>\r\n");
    bool anyWorks = false;
    const auto run = [&](const Trial& trial) {
        const bool works = runTrial(trial, report, call.io);
        if (works) anyWorks = true;
        return works;
    };
    if (!run({"NonSecure_Passive", kPlainPort, kPassive, Trial::kNone}))
        run({"NonSecure_Passive_UseHostAddr", kPlainPort, kPassive, Trial::kNone, " useHostAddr=\"true\"",
             Trial::kUseHostAddr});
    run({"NonSecure_Active", kPlainPort, kActive, Trial::kNone});
    run({"AuthTls_Passive", kPlainPort, kPassive, Trial::kAuthTls, " ccc=\"false\""});
    run({"AuthTls_Active", kPlainPort, kActive, Trial::kAuthTls, " ccc=\"false\""});
    const bool implicitPassive = run({"ImplicitSSL_Passive_Port990", kImplicitTlsPort, kPassive, Trial::kImplicit});
    const bool implicitActive = run({"ImplicitSSL_Active_Port990", kImplicitTlsPort, kActive, Trial::kImplicit});
    run({"AuthSsl_Passive", kPlainPort, kPassive, Trial::kAuthSsl});
    run({"AuthSsl_Active", kPlainPort, kActive, Trial::kAuthSsl});
    run({"AuthTls_Active_CCC", kPlainPort, kActive, Trial::kAuthTls, " ccc=\"true\"", Trial::kClearsControl});
    run({"AuthSsl_Active_CCC", kPlainPort, kActive, Trial::kAuthSsl, " ccc=\"true\"", Trial::kClearsControl});
    if (!implicitPassive) run({"ImplicitSSL_Passive_Port21", kPlainPort, kPassive, Trial::kImplicit});
    if (!implicitActive) run({"ImplicitSSL_Active_Port21", kPlainPort, kActive, Trial::kImplicit});
    if (!anyWorks)
        run({"ImplicitSSL_Passive_Port990_NoEpsv", kImplicitTlsPort, kPassive, Trial::kImplicit, " useEpsv=\"0\"",
             Trial::kNoEpsv});
    report.append("</FtpSettingsReport>\r\n");
    m_ftp.m_sessionLog.setString(sessionLog);
    return call.finish(out.setFromSbUtf8(report) && !call.io.isAborted());
}
