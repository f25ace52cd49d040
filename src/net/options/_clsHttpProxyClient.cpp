#include "net/options/_clsHttpProxyClient.h"

#include <cstring>
#include <initializer_list>

#include "core/log/LogContextExitor.h"
#include "core/strings/chars/CStrings.h"

void _clsHttpProxyClient::put_HttpProxyHostname(const XString& host) {
    m_httpProxyHostname.copyFromX(host);
    m_httpProxyHostname.toLowerCase();
    StringBuffer& bare = m_httpProxyHostname.getUtf8Sb_rw();
    bare.replaceAllOccurances("http://", "");
    bare.replaceAllOccurances("https://", "");
    bare.removeCharOccurances('/');
    if (const char* const at = strrchr(bare.getString(), '@'))  // a login has its properties, and this is logged
        bare.removeChunk(0, static_cast<unsigned int>(at + 1 - bare.getString()));
}

void _clsHttpProxyClient::setProxyHostnameAndPort(const char* hostAndPort) {
    const char* const colon = zvStrChr(hostAndPort, ':');
    const int port = colon ? zvIntValue(colon + 1) : 0;
    m_httpProxyPort = port > 0 ? port : kDefaultProxyPort;
    m_httpProxyHostname.setFromUtf8(hostAndPort);
    m_httpProxyHostname.getUtf8Sb_rw().chopAtFirstChar(':');
}

bool _clsHttpProxyClient::httpProxyAuthRequiresConnectTunnel() const {
    for (const char* method : {"ntlm", "negotiate"}) {
        if (m_httpProxyAuthMethod.equalsIgnoreCaseUsAscii(method)) return true;
    }
    return false;
}

const char* _clsHttpProxyClient::chosenHttpProxyLogin() const {
    for (const char* known : {"basic", "digest", "ntlm", "negotiate"}) {
        if (m_httpProxyAuthMethod.equalsIgnoreCaseUsAscii(known)) return known;
    }
    return "";
}

bool _clsHttpProxyClient::checkHttpProxy(LogBase& log) const {
    return m_httpProxyHostname.getUtf8Sb().countCharOccurances(':') != 1 ||
           failWith(log, "The host name of the HTTP proxy has a port in it, which belongs into its own property.");
}

void _clsHttpProxyClient::getEffectiveProxy(StringBuffer& host, int& port) const {
    host.setString(m_httpProxyHostname.getUtf8());
    port = m_httpProxyPort;
}

void _clsHttpProxyClient::copyHttpProxyInfo(const _clsHttpProxyClient& from) {
    if (&from == this) return;
    m_httpProxyAuthMethod.copyFromX(from.m_httpProxyAuthMethod);
    m_httpProxyUsername.copyFromX(from.m_httpProxyUsername);
    m_httpProxyPassword.copyFromX(from.m_httpProxyPassword);
    m_httpProxyDomain.copyFromX(from.m_httpProxyDomain);
    m_httpProxyHostname.copyFromX(from.m_httpProxyHostname);
    m_httpProxyPort = from.m_httpProxyPort;
    m_httpProxyDirectTls = from.m_httpProxyDirectTls;
    m_useIEProxy = from.m_useIEProxy;
}

void _clsHttpProxyClient::clearHttpProxy() {
    for (XString* text : {&m_httpProxyAuthMethod, &m_httpProxyUsername, &m_httpProxyDomain, &m_httpProxyHostname})
        text->clear();
    m_httpProxyPassword.secureClear();
    m_httpProxyPort = kDefaultProxyPort;
    m_httpProxyDirectTls = false;
}

void _clsHttpProxyClient::logHttpProxyInfo(LogBase& log) const {
    LogContextExitor context(log, "httpProxyInfo");
    log.LogDataX("HttpProxyAuthMethod", m_httpProxyAuthMethod);
    log.LogDataX("HttpProxyUsername", m_httpProxyUsername);
    log.LogDataX("HttpProxyNtlmDomain", m_httpProxyDomain);
    log.LogDataX("HttpProxyHostname", m_httpProxyHostname);
    log.LogDataLong("HttpProxyPort", m_httpProxyPort);
    log.LogDataBool("HttpProxyDirectTls", m_httpProxyDirectTls);
}
