#pragma once

class Certificate;
class LogBase;
class StringBuffer;

// What an application asks of its server's certificate with SetSslCertRequirement. The name is SAN (the e-mail
// entries), SubjectDN, IssuerDN, SubjectCN or IssuerCN; any other asks nothing. In the pattern '*' stands for any text,
// dots too, so this is no check of a host name.
bool checkServerCertRequirement(const Certificate& cert, const StringBuffer& name, const StringBuffer& pattern,
                                LogBase& log);
