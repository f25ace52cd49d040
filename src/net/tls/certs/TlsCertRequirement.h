#pragma once

class Certificate;
class LogBase;
class StringBuffer;

// What an application asks of its server's certificate with SetSslCertRequirement. The name is, in any case, one of
// these:
// - SAN: a host, an IP address or an e-mail address among its alternative names
// - SubjectDN, SubjectCN (or CN), IssuerDN, IssuerCN, or Issuer for either of the last two
// - Thumbprint
// No certificate meets any other. In the pattern '*' stands for any text, dots too, so this is no check of a host name.
bool checkServerCertRequirement(const Certificate& cert, const StringBuffer& name, const StringBuffer& pattern,
                                LogBase& log);
