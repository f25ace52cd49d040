#pragma once

// The host names and addresses that a certificate is good for.

class LogBase;
class StringBuffer;
class ZelvaneX509;
struct NetAddress;

// Whether the host is an IP address; one of IPv6 may have brackets and a zone.
bool parseHostAddress(const char* host, NetAddress& address);

// By RFC 6125. Case and a last dot don't count. '*' stands for one whole first label with at least two behind it. An
// address matches only an iPAddress entry, and the common name counts only without any dNSName and iPAddress.
bool certMatchesHost(const ZelvaneX509& cert, const char* host, LogBase& log);

// For an application whose host isn't among them.
void appendCertNames(const ZelvaneX509& cert, StringBuffer& out, LogBase& log);
