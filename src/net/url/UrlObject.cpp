/*
 * Loads a URL into its pieces: the text is trimmed and encoded, ZelvaneUrl::crackHttpUrl fills the
 * pieces, and loadUrlUtf8 then judges them by fault, host and scheme. After a failure the pieces
 * stay filled, so the result must be heeded.
 */
#include "net/url/UrlObject.h"

#include <initializer_list>

#include "core/log/LogContextExitor.h"
#include "net/url/ZelvaneUrl.h"

void UrlObject::clearUrlObj() {
    for (StringBuffer* text : {&m_host, &m_login, &m_path, &m_query, &m_fragment, &m_url}) text->clear();
    m_password.secureClear();
    m_port = 80;
    m_isTls = m_isIpv6Literal = m_hasPort = false;
    m_fault = nullptr;
}

static void appendEncoded(const StringBuffer& url, StringBuffer& out) {
    for (const char* p = url.getString(); *p; ++p) {
        // As a signed char, a byte of UTF-8 from 0x80 on would be negative and count as a control
        // character.
        const auto byte = static_cast<unsigned char>(*p);
        if (byte > ' ' && byte != 0x7F) {
            out.appendUChar(byte);
        } else {
            out.appendChar('%');
            out.appendHex(byte, false, 2);
        }
    }
}

static bool isMailbox(const StringBuffer& url) {
    for (const char* scheme : {"mailto:", "sip:", "sips:", "xmpp:", "cid:", "mid:"})
        if (url.beginsWithIgnoreCase(scheme)) return true;
    return false;
}

bool UrlObject::loadUrlUtf8(const char* url, LogBase& log) {
    LogContextExitor context(log, "urlObject_loadUrl");
    StringBuffer trimmed(url), encoded;
    trimmed.trim2();
    appendEncoded(trimmed, encoded);
    ZelvaneUrl::crackHttpUrl(encoded.getString(), *this);
    m_host.removeCharOccurances('\\');

    m_url.takeSb(encoded);
    // Must precede the logging below, which would otherwise write login and password.
    ZelvaneUrl::removeUserInfo(m_url);
    if (m_fault || m_host.getSize() == 0) {
        log.LogError(m_fault ? m_fault : "No domain in URL");
        log.LogDataUrl("url", m_url.getString());
        return false;
    }
    if (m_login.getSize() != 0 && isMailbox(trimmed))
        return failWith(log, "This is an address, not a URL with a host.");
    if (m_path.getSize() == 0) m_path.setString("/");
    return true;
}

void UrlObject::getPathWithExtra(StringBuffer& out) const {
    out.append(m_path);
    if (m_query.getSize() > 0) out.append2("?", m_query.getString());
}

void UrlObject::appendHost(StringBuffer& out) const { ZelvaneUrl::appendHost(m_host, out); }
