#pragma once

#include "core/strings/StringBuffer.h"

// A URL in its pieces. Path, query and fragment stay as they were written.
class UrlObject {
  public:
    UrlObject() { m_password.setSecureBuf(true); }
    virtual ~UrlObject() = default;

    // Trims the text and percent-encodes spaces and control characters, so that no piece can break a request's line.
    // False when there is no host or one that can't be, when the port is no number from 1 to 65535, and for what looks
    // like a URL but names a mailbox, such as "mailto:a@b.test".
    bool loadUrlUtf8(const char* url, LogBase& log);
    void clearUrlObj();

    // These append: the path with the query; the host, in brackets when it is an IPv6 address.
    void getPathWithExtra(StringBuffer& out) const;
    void appendHost(StringBuffer& out) const;

    StringBuffer m_host;  // in lower case, without brackets
    int m_port = 80;      // as written; else 443 for https and wss, else 80
    bool m_hasPort = false;
    bool m_isTls = false;  // https only; not wss
    bool m_isIpv6Literal = false;
    StringBuffer m_login;  // both percent-decoded
    StringBuffer m_password;
    StringBuffer m_path;
    StringBuffer m_query;
    StringBuffer m_fragment;
    StringBuffer m_url;             // as loaded, without login and password
    const char* m_fault = nullptr;  // a sentence that says why no request can go there
};
