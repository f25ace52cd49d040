#pragma once

#include <memory>

#include "core/base/ZelvaneCritSec.h"
#include "core/containers/ExtPtrArray.h"
#include "core/containers/ExtPtrArrayRc.h"
#include "core/strings/XString.h"

class _clsTls;
class HttpConnectionRc;
class HttpControl;
class ProgressMonitor;
class TlsSessionInfo;

// The connections of one object, and the TLS sessions of those that have left. Both serve only the origin, the proxies
// and the TLS settings under which they were made, and a connection that has logged in only the same user.
class HttpConnPool : public ZelvaneCritSec, public ZelvaneObject {
  public:
    HttpConnPool() { m_recentTlsSessions.m_ownsObjects = true; }
    ~HttpConnPool() override;

    int getMaxConnections() const { return m_maxConnections; }
    void setMaxConnections(int n) { m_maxConnections = n; }  // 0: no limit

    // With a reference for the caller; null when memory is short. A new one isn't open yet.
    HttpConnectionRc* findAddHttpConn(const char* host, int port, bool tls, bool forceNew, HttpControl& control,
                                      const _clsTls& options, LogBase& log);

    void removeNonConnected();
    void removeAllHttpConnections(bool immediate, ProgressMonitor* monitor, LogBase& log);
    void closeConnectionForDomain(const char* domain, LogBase& log);  // the first to that host
    void removeAllTlsSessions();

    void put_BandwidthThrottleUp(int bytesPerSec);
    void put_BandwidthThrottleDown(int bytesPerSec);

    static bool logInvalidHttpConnection(int calledFrom, LogBase& log);  // answers false

    XString sessionLogFilename;      // for every connection that is handed out
    unsigned int maxIdleMs = 55000;  // one that has been idle for longer is replaced

  private:
    HttpConnectionRc* connectionAt(int i) const;
    void removeAt(int i);
    HttpConnectionRc* findReusable(const StringBuffer& key, bool forceNew, HttpControl& control, LogBase& log);
    bool inactiveForTooLong(const HttpConnectionRc& connection, const LogBase& log) const;
    void saveTlsSessionInfo(HttpConnectionRc& connection);
    std::unique_ptr<TlsSessionInfo> grabRecentTlsSession(const StringBuffer& key, LogBase& log);

    int m_maxConnections = 10;
    ExtPtrArrayRc m_connections;      // the least recently used first
    ExtPtrArray m_recentTlsSessions;  // the oldest first
};
