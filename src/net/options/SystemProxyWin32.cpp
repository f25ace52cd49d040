#include "core/log/LogContextExitor.h"
#include "net/options/_clsHttpProxyClient.h"
// The system's header comes last.
#include "windows/platform/Registry.h"

void _clsHttpProxyClient::adoptSystemProxy(bool forTls, LogBase& log) {
    if (!m_useIEProxy || !m_httpProxyHostname.isEmpty()) return;
    LogContextExitor context(log, "GetIEProxySetting");
    StringBuffer proxy;
    bool enabled = false;
    if (!getIEProxySettings(forTls ? "https" : "http", proxy, enabled, log)) return;
    if (log.m_verboseLogging) {
        log.LogDataSb("IE_Proxy", proxy);
        log.LogDataLong("IE_ProxyEnabled", enabled);
    }
    // The system's dialog takes "http://host:port/", too.
    proxy.replaceAllOccurances("http://", "");
    proxy.removeCharOccurances('/');
    proxy.trim2();
    if (enabled && proxy.getSize() > 0) setProxyHostnameAndPort(proxy.getString());
}
