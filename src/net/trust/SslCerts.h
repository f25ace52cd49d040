#pragma once

class ClsCert;
class LogBase;
class SharedCertChain;
class SystemCerts;
class XString;

// Builds the chain that a TLS client or server presents: a certificate and its issuers, as far as the repository knows
// them. The repository also gets what is loaded. The root is left out under the log's option "TlsNoClientRootCert".
//
// Each gives the caller one reference, or null.
class SslCerts {
  public:
    static SharedCertChain* buildSslClientCertChain(ClsCert& cert, SystemCerts& repository, LogBase& log);
    static SharedCertChain* buildSslClientCertChainPfx(const XString& path, const XString& password,
                                                       SystemCerts& repository, LogBase& log);
    static SharedCertChain* buildSslClientCertChainPem(const XString& path, const XString& password,
                                                       SystemCerts& repository, LogBase& log);
};
