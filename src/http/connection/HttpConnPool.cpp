#include "http/connection/HttpConnPool.h"

#include <initializer_list>
#include <new>
#include <utility>

#include "core/platform/Psdk.h"
#include "http/connection/HttpConnectionRc.h"
#include "http/HttpControl.h"
#include "http/ServiceHosts.h"
#include "net/options/_clsTls.h"
#include "net/tls/TlsSessionInfo.h"

namespace {

constexpr int kMostSessions = 16;

struct RecentTlsSession : ZelvaneObject {
    RecentTlsSession() { key.setSecureBuf(true); }

    StringBuffer key;
    std::unique_ptr<TlsSessionInfo> session;
};

// All that decides whom a connection reaches, and how well that was checked.
void makeKey(const HttpOrigin& origin, const _clsTls& options, StringBuffer& key, const LogBase& log) {
    const auto addNumber = [&](int number) {
        key.append(number);
        key.appendChar(' ');
    };
    const auto add = [&](const char* text) {
        addNumber(static_cast<int>(strlen(text)));
        key.append(text);
    };
    addNumber(static_cast<int>(Psdk::numForks()));  // what a process shares with its parent is the parent's
    add(origin.host.getString());
    for (const int number : {origin.port, int{origin.tls}, static_cast<int>(httpRouteOf(options, origin.tls, log)),
                             options.get_SocksVersion()})
        addNumber(number);
    add(options.m_clientIpAddress.getString());
    if (options.get_SocksVersion() != 0) {
        for (const char* text :
             {options.getSocksHostnameAnsi(), options.getSocksUsernameAnsi(), options.getSocksPasswordAnsi()})
            add(text);
        addNumber(options.get_SocksPort());
    } else if (options.hasHttpProxy()) {
        for (const XString* text : {&options.m_httpProxyHostname, &options.m_httpProxyUsername,
                                    &options.m_httpProxyPassword, &options.m_httpProxyDomain})
            add(text->getUtf8());
        addNumber(options.m_httpProxyPort);
    }
    if (!origin.tls) return;
    for (const XString* text :
         {&options.m_tlsPinSet, &options.m_sslAllowedCiphers, &options.m_sniHostname, &options.m_alpnProtocol})
        add(text->getUtf8());
    add(options.m_certReqName.getString());
    add(options.m_certReqValue.getString());
    addNumber(static_cast<int>(options.certCheck(log)));
    addNumber(options.m_sslProtocol);
}

bool servesAnotherUser(const HttpConnectionRc& connection, HttpControl& control, LogBase& log) {
    if (connection.authOwner.empty()) return false;
    DataBuffer user;
    control.getLoginDigest(connection.origin, user, log);
    return !user.equals(connection.authOwner);
}

}  // namespace

HttpConnPool::~HttpConnPool() {
    CritSecExitor lock(this);
    for (int i = 0; i < m_connections.getSize(); ++i) connectionAt(i)->closeIdle();
    m_connections.removeAllObjects();
}

HttpConnectionRc* HttpConnPool::connectionAt(int i) const {
    return static_cast<HttpConnectionRc*>(m_connections.elementAt(i));
}

void HttpConnPool::removeAt(int i) {
    auto* const connection = static_cast<HttpConnectionRc*>(m_connections.removeRefCountedAt(i));
    saveTlsSessionInfo(*connection);
    connection->decRefCount();
}

bool HttpConnPool::logInvalidHttpConnection(int calledFrom, LogBase& log) {
    log.LogError("Invalid HTTP connection object found.");
    log.LogDataLong("calledFrom", calledFrom);
    Psdk::badObjectFound("HttpConnectionRc");
    return false;
}

// ---- Finding ----

bool HttpConnPool::inactiveForTooLong(const HttpConnectionRc& connection, const LogBase& log) const {
    constexpr unsigned int kShortLimitMs = 20000;
    if (connection.lastUsedMs == 0 || log.hasOption("KeepInactiveConnections")) return false;
    const bool isShort = ServiceHosts::isOf(ServiceHosts::kShortIdleLimit, connection.origin.host.getString());
    return Psdk::getTickCount() - connection.lastUsedMs > (isShort ? kShortLimitMs : maxIdleMs);
}

HttpConnectionRc* HttpConnPool::findReusable(const StringBuffer& key, bool forceNew, HttpControl& control,
                                             LogBase& log) {
    for (int i = 0; i < m_connections.getSize(); ++i) {
        HttpConnectionRc* const connection = connectionAt(i);
        if (!connection->poolKey.equals(key)) continue;
        if (forceNew || connection->isNonConnectedHttp() || inactiveForTooLong(*connection, log) ||
            servesAnotherUser(*connection, control, log)) {
            removeAt(i);
            return nullptr;
        }
        // A Digest answer is good for one request.
        if (!connection->authValue.beginsWith("Basic")) connection->authValue.secureClear();
        connection->incRefCount();
        if (m_maxConnections != 0 && i + 1 < m_connections.getSize() &&
            !m_connections.appendRefCounted(m_connections.removeRefCountedAt(i)))
            connection->decRefCount();
        return connection;
    }
    return nullptr;
}

HttpConnectionRc* HttpConnPool::findAddHttpConn(const char* host, int port, bool tls, bool forceNew,
                                                HttpControl& control, const _clsTls& options, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "findAddHttpConn", log.m_verboseLogging);
    const HttpOrigin origin(host, port, tls);
    StringBuffer key;
    key.setSecureBuf(true);
    makeKey(origin, options, key, log);
    HttpConnectionRc* connection = key.isIncomplete() ? nullptr : findReusable(key, forceNew, control, log);
    if (!connection) {
        while (m_maxConnections > 0 && m_connections.getSize() >= m_maxConnections) {
            // To close one of the parent's would end it there, too: it stays open.
            if (connectionAt(0)->poolKey.uintValue() != Psdk::numForks()) connectionAt(0)->releaseSocket();
            removeAt(0);
        }
        connection = HttpConnectionRc::createNewObject();
        if (!connection) return nullptr;
        connection->origin = origin;
        connection->poolKey.append(key);
        if (tls) connection->tlsSession = grabRecentTlsSession(key, log);
        connection->incRefCount();
        if (m_connections.appendRefCounted(connection)) connection->incRefCount();
    }
    connection->lastUsedMs = Psdk::getTickCount();
    connection->setSessionLogFilename(sessionLogFilename);
    return connection;
}

// ---- TLS sessions ----

void HttpConnPool::saveTlsSessionInfo(HttpConnectionRc& connection) {
    if (!connection.tlsSession || !connection.tlsSession->containsValidSessionInfo()) return;
    auto* const recent = new (std::nothrow) RecentTlsSession;
    if (!recent) return;
    recent->key.append(connection.poolKey);
    recent->session = std::move(connection.tlsSession);
    if (!m_recentTlsSessions.appendPtr(recent)) delete recent;
    if (m_recentTlsSessions.getSize() > kMostSessions) deleteObject(m_recentTlsSessions.removeAt(0));
}

std::unique_ptr<TlsSessionInfo> HttpConnPool::grabRecentTlsSession(const StringBuffer& key, LogBase& log) {
    for (int i = 0; i < m_recentTlsSessions.getSize(); ++i) {
        auto* const recent = static_cast<RecentTlsSession*>(m_recentTlsSessions.elementAt(i));
        if (!recent->key.equals(key)) continue;
        if (log.m_verboseLogging) log.LogInfo("Returning matching recent TLS session.");
        std::unique_ptr<TlsSessionInfo> session = std::move(recent->session);
        deleteObject(m_recentTlsSessions.removeAt(i));
        return session;
    }
    return nullptr;
}

void HttpConnPool::removeAllTlsSessions() {
    CritSecExitor lock(this);
    m_recentTlsSessions.removeAllObjects();
}

// ---- Dropping ----

void HttpConnPool::removeNonConnected() {
    CritSecExitor lock(this);
    for (int i = m_connections.getSize(); i-- > 0;) {
        if (connectionAt(i)->isNonConnectedHttp()) removeAt(i);
    }
}

void HttpConnPool::removeAllHttpConnections(bool immediate, ProgressMonitor* monitor, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "removeAllHttpConnections");
    while (m_connections.getSize() > 0) {
        connectionAt(0)->quickCloseHttpConnection(monitor, log, immediate ? Farewell::kNone : Farewell::kTls);
        removeAt(0);
    }
}

void HttpConnPool::closeConnectionForDomain(const char* domain, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "closeConnectionForDomain");
    log.LogData("domain", domain);
    const HttpOrigin wanted(domain, 0, false);
    for (int i = 0; i < m_connections.getSize(); ++i) {
        if (connectionAt(i)->origin.host.equals(wanted.host)) return removeAt(i);
    }
}

void HttpConnPool::put_BandwidthThrottleUp(int bytesPerSec) {
    CritSecExitor lock(this);
    for (int i = 0; i < m_connections.getSize(); ++i) connectionAt(i)->put_BandwidthThrottleUp(bytesPerSec);
}

void HttpConnPool::put_BandwidthThrottleDown(int bytesPerSec) {
    CritSecExitor lock(this);
    for (int i = 0; i < m_connections.getSize(); ++i) connectionAt(i)->put_BandwidthThrottleDown(bytesPerSec);
}
