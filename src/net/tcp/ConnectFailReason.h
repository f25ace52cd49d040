#pragma once

// Values of SocketParams::m_connectFailReason, which applications read as ConnectFailReason. TLS has more from 100 on.
enum ConnectFailReason {
    kConnectEmptyHost = 1,
    kConnectDnsFailed = 2,
    kConnectDnsTimedOut = 3,
    kConnectAborted = 4,
    kConnectInternalError = 5,
    kConnectTimedOut = 6,
    kConnectRejected = 7,
    kConnectMalformedUrl = 8,
    kConnectTunnelDown = 9,
    kConnectProxyLoginFailed = 50,
    kConnectAsyncInProgress = 98,
    kConnectNoServerHello = 103,
    kConnectNoServerCert = 104,
    kConnectCertNotVerified = 106,
    kConnectCertRequirementFailed = 108,
    kConnectTls13Failed = 127,
    kConnectTls13RetryFailed = 129,
};
