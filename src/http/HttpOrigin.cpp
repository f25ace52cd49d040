#include "http/HttpOrigin.h"

#include "net/url/UrlObject.h"
#include "net/url/ZelvaneUrl.h"

HttpOrigin::HttpOrigin(const char* hostText, int portNumber, bool useTls)
    : host(hostText), port(portNumber ? portNumber : 80), tls(useTls) {
    host.trim2();
    for (char* p = host.pCharAt(0); *p; ++p) {
        if (*p >= 'A' && *p <= 'Z') *p += 'a' - 'A';
    }
    if (host.containsChar('/')) {
        host.replaceAllOccurances("http://", "");
        host.replaceAllOccurances("https://", "");
        host.removeCharOccurances('/');
    }
    if (host.charAt(0) == '[') {
        host.chopAtFirstChar(']');
        host.removeChunk(0, 1);
    } else if (host.countCharOccurances(':') == 1) {
        host.chopAtFirstChar(':');
    }
}

HttpOrigin::HttpOrigin(const UrlObject& url) : host(url.m_host), port(url.m_port), tls(url.m_isTls) {}

bool HttpOrigin::equals(const HttpOrigin& other) const {
    return port == other.port && tls == other.tls && host.equals(other.host);
}

bool HttpOrigin::extendsTo(const HttpOrigin& other) const {
    return equals(other) || (!tls && port == 80 && other.tls && other.port == 443 && host.equals(other.host));
}

void HttpOrigin::appendHost(StringBuffer& out) const { ZelvaneUrl::appendHost(host, out); }

void HttpOrigin::appendHostValue(StringBuffer& out) const {
    appendHost(out);
    if (port != 80 && port != 443) out.append_d(":%d", port);
}

void HttpOrigin::appendUrl(StringBuffer& out) const {
    out.append(tls ? "https://" : "http://");
    appendHost(out);
    if (port != (tls ? 443 : 80)) out.append_d(":%d", port);
}
