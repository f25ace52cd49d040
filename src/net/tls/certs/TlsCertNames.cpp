#include "net/tls/certs/TlsCertNames.h"

#include <algorithm>
#include <string_view>

#include "core/containers/ExtPtrArraySb.h"
#include "core/log/LogBase.h"
#include "core/strings/XString.h"
#include "net/system/NetAddress.h"
#include "pki/x509/X509Oids.h"
#include "pki/x509/ZelvaneX509.h"

namespace {

// With their length, so that a zero byte inside is only a byte that no host has.
using Name = std::string_view;

constexpr unsigned char kDnsName = BerSlice::primitiveTag(2), kIpAddress = BerSlice::primitiveTag(7);

Name contentOf(const BerSlice& slice) { return {reinterpret_cast<const char*>(slice.content()), slice.contentSize()}; }

Name withoutLastDot(Name name) { return !name.empty() && name.back() == '.' ? name.substr(0, name.size() - 1) : name; }

bool equalNames(Name a, Name b) {
    auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? c + ('a' - 'A') : c; };
    return std::equal(a.begin(), a.end(), b.begin(), b.end(), [&](char x, char y) { return lower(x) == lower(y); });
}

bool matchesName(Name pattern, Name host) {
    if (pattern.substr(0, 2) != "*.") return equalNames(pattern, host);
    const size_t dot = host.find('.');
    const bool hasTwoLabels = pattern.find('.', 3) < pattern.size() - 1;
    return hasTwoLabels && dot != 0 && dot != Name::npos && equalNames(pattern.substr(1), host.substr(dot));
}

// Whether `test(kind, name)` holds for one of the certificate's names.
template <class Test>
bool anyName(const ZelvaneX509& cert, bool withCommonName, LogBase& log, Test test) {
    const BerSlice entries = cert.extension(X509Oids::kSubjectAltName);
    if (cert.hasExtension(X509Oids::kSubjectAltName) && !entries.isWellFormed()) withCommonName = false;
    for (const BerSlice& entry : entries) {
        if (!entry.is(kDnsName) && !entry.is(kIpAddress)) continue;
        withCommonName = false;
        if (entry.is(kDnsName) ? test(kDnsName, withoutLastDot(contentOf(entry)))
                               : test(kIpAddress, contentOf(entry))) {
            return true;
        }
    }
    XString commonName;
    return withCommonName && cert.get_SubjectCN(commonName, log) &&
           test(kDnsName, withoutLastDot(commonName.getUtf8()));
}

// A subtree is a domain with all below it; with a dot in front, only what is below.
bool isInDomain(Name name, Name domain) {
    if (domain.empty()) return true;
    if (name.size() < domain.size() || !equalNames(name.substr(name.size() - domain.size()), domain)) return false;
    return name.size() == domain.size() || domain.front() == '.' || name[name.size() - domain.size() - 1] == '.';
}

// A subtree is an address followed by its mask.
bool isInNetwork(Name address, Name network) {
    if (network.size() != 2 * address.size()) return false;
    for (size_t i = 0; i < address.size(); ++i) {
        if ((address[i] ^ network[i]) & network[address.size() + i]) return false;
    }
    return true;
}

bool breaksConstraints(unsigned char kind, Name name, const BerSlice& constraints) {
    auto isIn = [&](Name base) {
        return kind == kDnsName ? isInDomain(name, withoutLastDot(base)) : isInNetwork(name, base);
    };
    for (const BerSlice& excluded : constraints.find(BerSlice::constructedTag(1))) {
        if (!excluded.first().is(kind)) continue;
        const Name base = contentOf(excluded.first());
        if (isIn(base) || (kind == kDnsName && matchesName(name, withoutLastDot(base)))) return true;
    }
    bool isLimited = false;
    for (const BerSlice& permitted : constraints.find(BerSlice::constructedTag(0))) {
        if (!permitted.first().is(kind)) continue;
        if (isIn(contentOf(permitted.first()))) return false;
        isLimited = true;
    }
    return isLimited;
}

}  // namespace

bool parseHostAddress(const char* host, NetAddress& address) {
    StringBuffer text(host);
    if (text.containsChar(':')) {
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
    if (wanted.empty() || wanted.find('*') != Name::npos) return false;
    return anyName(cert, true, log,
                   [&](unsigned char kind, Name name) { return kind == kDnsName && matchesName(name, wanted); });
}

void logCertNames(const ZelvaneX509& cert, LogBase& log) {
    constexpr unsigned int kMostText = 500;
    ExtPtrArraySb names;
    names.m_ownsObjects = true;
    XString joined;
    if (cert.getDnsNames(names, log)) {
        names.toDelimitedString(", ", joined);
    } else {
        cert.get_SubjectCN(joined, log);
    }
    log.LogStringMax("certificateNames", joined, kMostText);
}

bool certObeysNameConstraints(const ZelvaneX509& cert, const ZelvaneX509& authority, bool withCommonName,
                              LogBase& log) {
    static const char kNameConstraints[] = "2.5.29.30";
    if (!authority.hasExtension(kNameConstraints)) return true;
    const BerSlice constraints = authority.extension(kNameConstraints);
    return constraints.isWellFormed() && !anyName(cert, withCommonName, log, [&](unsigned char kind, Name name) {
               return breaksConstraints(kind, name, constraints);
           });
}
