#pragma once

#include "net/tls/TlsCodes.h"

// The versions that a value of SslProtocol allows.
struct TlsVersionWindow {
    static const TlsVersionWindow& ofProtocolCode(int code);  // an unknown one is the default

    bool isExact() const { return lowest == highest; }
    // A hello says no more than TLS 1.2 in its version field, and our server speaks no more.
    unsigned int helloVersion() const { return highest < kTls12 ? highest : kTls12; }

    int code;
    const char* text;
    TlsVersion lowest, highest;
};
