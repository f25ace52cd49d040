#include "net/tls/certs/TlsCertNames.h"

#include <algorithm>
#include <string>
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

// ---- Name constraints: RFC 5280, 4.2.1.10 ----

constexpr unsigned char kEmail = BerSlice::primitiveTag(1), kDirectoryName = BerSlice::constructedTag(4),
                        kUri = BerSlice::primitiveTag(6);

enum class Fit { kOutside, kInside, kUnknown };

Fit fitIf(bool isInside) { return isInside ? Fit::kInside : Fit::kOutside; }

// A domain with all below it; with a dot in front, only what is below.
bool isInDomain(Name name, Name domain) {
    if (domain.empty()) return true;
    if (name.size() < domain.size() || !equalNames(name.substr(name.size() - domain.size()), domain)) return false;
    return name.size() == domain.size() || domain.front() == '.' || name[name.size() - domain.size() - 1] == '.';
}

// An address followed by its mask.
bool isInNetwork(Name address, Name network) {
    if (network.size() != 2 * address.size()) return false;
    for (size_t i = 0; i < address.size(); ++i) {
        if ((address[i] ^ network[i]) & network[address.size() + i]) return false;
    }
    return true;
}

// For addresses and URLs, a domain without a dot in front is one host.
bool isHostOrBelow(Name host, Name domain) {
    return !domain.empty() && domain.front() == '.' ? host.size() > domain.size() && isInDomain(host, domain)
                                                    : equalNames(host, domain);
}

// One address, all of a host, or all below a domain.
Fit fitEmail(Name address, Name base) {
    const size_t at = address.rfind('@'), baseAt = base.rfind('@');
    if (at == Name::npos) return Fit::kUnknown;
    if (baseAt == Name::npos) return fitIf(isHostOrBelow(address.substr(at + 1), base));
    return fitIf((baseAt == 0 || address.substr(0, at) == base.substr(0, baseAt)) &&
                 equalNames(address.substr(at + 1), base.substr(baseAt + 1)));
}

Fit fitUri(Name uri, Name base) {
    const size_t start = uri.find("://");
    if (start == Name::npos) return Fit::kUnknown;
    Name host = uri.substr(start + 3);
    host = host.substr(0, host.find_first_of("/?#"));
    host.remove_prefix(host.rfind('@') + 1);  // 0 without one
    NetAddress address;
    if (host.empty() || host.front() == '[' || address.parse(std::string(host.substr(0, host.find(':'))).c_str()))
        return Fit::kUnknown;
    return fitIf(isHostOrBelow(withoutLastDot(host.substr(0, host.find(':'))), withoutLastDot(base)));
}

// Case and the number of blanks don't count.
std::string plainText(const BerSlice& value) {
    StringBuffer text;
    if (!value.getText(text)) return std::string(contentOf(value));
    std::string plain;
    for (const char* c = text.getString(); *c; ++c) {
        const bool isBlank = *c == ' ' || (*c >= '\t' && *c <= '\r');
        if (!isBlank)
            plain += *c >= 'A' && *c <= 'Z' ? static_cast<char>(*c + ('a' - 'A')) : *c;
        else if (!plain.empty() && plain.back() != ' ')
            plain += ' ';
    }
    if (!plain.empty() && plain.back() == ' ') plain.pop_back();
    return plain;
}

bool isSamePart(const BerSlice& a, const BerSlice& b) {
    if (a.numParts() != b.numParts()) return false;
    for (const BerSlice& attribute : a) {
        bool isThere = false;
        for (const BerSlice& other : b) {
            isThere = isThere || (attribute.first().equals(other.first()) &&
                                  plainText(attribute.part(1)) == plainText(other.part(1)));
        }
        if (!isThere) return false;
    }
    return true;
}

// Whether the name begins with all parts of the base.
Fit fitDirectoryName(const BerSlice& name, const BerSlice& base) {
    BerSlice part = name.first();
    for (const BerSlice& wanted : base) {
        if (!isSamePart(wanted, part)) return Fit::kOutside;
        part = part.next();
    }
    return Fit::kInside;
}

// One name of a certificate: an entry as it stands there, or what else serves as such a name.
struct CertName {
    unsigned char kind;
    Name text;
    BerSlice directoryName;
};

Fit fitName(const CertName& name, const BerSlice& base) {
    const Name text = contentOf(base);
    switch (name.kind) {
        case kEmail:
            return fitEmail(name.text, text);
        case kDnsName:
            return fitIf(isInDomain(withoutLastDot(name.text), withoutLastDot(text)));
        case kDirectoryName:
            return fitDirectoryName(name.directoryName, base.first());
        case kUri:
            return fitUri(name.text, text);
        case kIpAddress:
            return fitIf(isInNetwork(name.text, text));
        default:
            return Fit::kUnknown;
    }
}

// Whether a subtree also has a depth, which nobody uses and nothing here understands.
bool hasDepth(const BerSlice& subtree) {
    const BerSlice least = subtree.part(1);
    return least && !(least.is(BerSlice::primitiveTag(0)) && contentOf(least) == Name("", 1) && least.isLast());
}

bool obeysConstraints(const CertName& name, const BerSlice& constraints) {
    for (const BerSlice& excluded : constraints.find(BerSlice::constructedTag(1))) {
        const BerSlice base = excluded.first();
        if (!base.is(name.kind)) continue;
        if (hasDepth(excluded) || fitName(name, base) != Fit::kOutside) return false;
        // A wildcard reaches into a subtree that it doesn't lie in.
        if (name.kind == kDnsName && matchesName(withoutLastDot(name.text), withoutLastDot(contentOf(base))))
            return false;
    }
    bool isLimited = false, isPermitted = false;
    for (const BerSlice& permitted : constraints.find(BerSlice::constructedTag(0))) {
        const BerSlice base = permitted.first();
        if (!base.is(name.kind)) continue;
        const Fit fit = fitName(name, base);
        if (hasDepth(permitted) || fit == Fit::kUnknown) return false;
        isLimited = true;
        isPermitted = isPermitted || fit == Fit::kInside;
    }
    return !isLimited || isPermitted;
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
    if (cert.getDnsNames(names)) {
        names.toDelimitedString(", ", joined);
    } else {
        cert.get_SubjectCN(joined, log);
    }
    log.LogStringMax("certificateNames", joined, kMostText);
}

bool certObeysNameConstraints(const ZelvaneX509& cert, const ZelvaneX509& authority, bool withCommonName,
                              LogBase& log) {
    static const char kNameConstraints[] = "2.5.29.30", kEmailAttribute[] = "1.2.840.113549.1.9.1";
    if (!authority.hasExtension(kNameConstraints)) return true;
    const BerSlice constraints = authority.extension(kNameConstraints);
    const BerSlice entries = cert.extension(X509Oids::kSubjectAltName), &subject = cert.subjectName();
    if (!constraints.isWellFormed() || (cert.hasExtension(X509Oids::kSubjectAltName) && !entries.isWellFormed()))
        return false;

    const auto obeys = [&](const CertName& name) { return obeysConstraints(name, constraints); };
    for (const BerSlice& entry : entries) {
        if (!obeys({entry.data()[0], contentOf(entry), entry.first()})) return false;
    }
    if (subject.first() && !obeys({kDirectoryName, {}, subject})) return false;
    for (const BerSlice& part : subject) {
        for (const BerSlice& attribute : part) {
            if (!attribute.first().isOid(kEmailAttribute)) continue;
            if (!obeys({kEmail, contentOf(attribute.part(1)), {}})) return false;
        }
    }
    return !withCommonName || !anyName(cert, true, log, [&](unsigned char kind, Name name) {
        return kind == kDnsName && !obeys({kDnsName, name, {}});
    });
}
