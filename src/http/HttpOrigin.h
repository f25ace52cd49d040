#pragma once

#include "core/strings/StringBuffer.h"

class UrlObject;

// Scheme, host and port: what connections are matched by, and what credentials belong to.
struct HttpOrigin {
    HttpOrigin() = default;
    // The host may be written loosely: scheme, slashes, brackets and a port are taken off. Port 0 is 80.
    HttpOrigin(const char* hostText, int portNumber, bool useTls);
    explicit HttpOrigin(const UrlObject& url);

    bool isEmpty() const { return host.getSize() == 0; }
    void clear() { host.clear(); }
    bool equals(const HttpOrigin& other) const;
    // Whether what is meant for this origin may go to the other: it is the same, or the step from http to https on the
    // default ports.
    bool extendsTo(const HttpOrigin& other) const;

    // These append; an IPv6 address gets its brackets.
    void appendHost(StringBuffer& out) const;
    void appendHostValue(StringBuffer& out) const;  // of a Host field: with the port, unless that is 80 or 443
    void appendUrl(StringBuffer& out) const;        // with the port, unless that is the scheme's own

    StringBuffer host;  // in lower case
    int port = 80;
    bool tls = false;
};
