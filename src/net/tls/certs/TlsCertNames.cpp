/*
 * Decides whether a certificate covers a host, and lists a certificate's names as text. A host
 * that parses as an IP address is compared byte for byte with the address entries; another host is
 * matched as a name.
 */
#include "net/tls/certs/TlsCertNames.h"

#include "core/containers/ExtPtrArraySb.h"
#include "net/system/NetAddress.h"
#include "pki/x509/CertNames.h"

using namespace certnames;

bool parseHostAddress(const char* host, NetAddress& address) {
    StringBuffer text(host);
    if (text.containsChar(':')) {
        // "[fe80::1%eth0]" loses its brackets and then its zone, which leaves "fe80::1" to parse.
        text.removeCharOccurances('[');
        text.removeCharOccurances(']');
        text.chopAtFirstChar('%');
    }
    return address.parse(text.getString());
}

bool certMatchesHost(const ZelvaneX509& cert, const char* host, LogBase& log) {
    NetAddress address;
    if (parseHostAddress(host, address)) {
        const Name bytes(reinterpret_cast<const char*>(address.bytes), address.family == NetAddress::kIpv4 ? 4 : 16);
        return anyName(cert, false, log,
                       [&](unsigned char kind, Name name) { return kind == kIpAddress && name == bytes; });
    }
    const Name wanted = withoutLastDot(host);
    // A wildcard has a meaning only in the certificate, so a host that contains one matches
    // nothing.
    if (wanted.empty() || wanted.find('*') != Name::npos) return false;
    return anyName(cert, true, log,
                   [&](unsigned char kind, Name name) { return kind == kDnsName && matchesName(name, wanted); });
}

void appendCertNames(const ZelvaneX509& cert, StringBuffer& out, LogBase& log) {
    constexpr unsigned int kMostText = 500;
    ExtPtrArraySb names;
    names.m_ownsObjects = true;
    XString joined;
    if (cert.getDnsNames(names)) {
        names.toDelimitedString(", ", joined);
    } else {
        cert.get_SubjectCN(joined, log);
    }
    const bool isLong = joined.getNumChars() > kMostText;
    // A text of 620 characters is shortened by 120 and then gets "...".
    if (isLong) joined.shortenNumChars(static_cast<int>(joined.getNumChars() - kMostText));
    out.append2(joined.getUtf8(), isLong ? "..." : "");
}
