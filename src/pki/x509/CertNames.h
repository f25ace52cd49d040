#pragma once

#include <algorithm>
#include <string_view>

#include "core/log/LogBase.h"
#include "core/strings/XString.h"
#include "pki/x509/X509Oids.h"
#include "pki/x509/ZelvaneX509.h"

// The names of hosts in certificates, as they are compared.
namespace certnames {

// With their length, so that a zero byte inside is only a byte that no host has.
using Name = std::string_view;

inline constexpr unsigned char kDnsName = BerSlice::primitiveTag(2), kIpAddress = BerSlice::primitiveTag(7);

inline Name contentOf(const BerSlice& slice) {
    return {reinterpret_cast<const char*>(slice.content()), slice.contentSize()};
}

inline Name withoutLastDot(Name name) {
    return !name.empty() && name.back() == '.' ? name.substr(0, name.size() - 1) : name;
}

inline bool equalNames(Name a, Name b) {
    auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? c + ('a' - 'A') : c; };
    return std::equal(a.begin(), a.end(), b.begin(), b.end(), [&](char x, char y) { return lower(x) == lower(y); });
}

// A host's name, or one with '*' for its first label.
inline bool matchesName(Name pattern, Name host) {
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

}  // namespace certnames
