/*
 * Finds the first certificate of a path that breaks what the authorities above it allow.
 * findPathFault climbs from the lowest certificate; at each authority it compares names, holds the
 * number of authorities passed so far against the limit, and tests the names of what lies below
 * with obeysConstraintsOf. That gathers one certificate's names and gives them to
 * obeysConstraints, which has fitName choose the comparison by kind. A name that can't be judged
 * is refused under excluded and permitted subtrees alike.
 */
#include "pki/x509/PathRules.h"

#include <string>

#include "core/strings/StringBuffer.h"
#include "pki/x509/CertNames.h"

using namespace certnames;

namespace {

// ---- Name constraints: RFC 5280, 4.2.1.10 ----

constexpr unsigned char kEmail = BerSlice::primitiveTag(1), kDirectoryName = BerSlice::constructedTag(4),
                        kUri = BerSlice::primitiveTag(6);

// kUnknown is for a name or kind that can't be compared; obeysConstraints refuses it, since taking
// it for outside would let it slip past an excluded subtree.
enum class Fit { kOutside, kInside, kUnknown };

Fit fitIf(bool isInside) { return isInside ? Fit::kInside : Fit::kOutside; }

// A domain with all below it; with a dot in front, only what is below.
bool isInDomain(Name name, Name domain) {
    if (domain.empty()) return true;
    if (name.size() < domain.size() || !equalNames(name.substr(name.size() - domain.size()), domain)) return false;
    // The match has to begin at a label: with the domain example.com, a.example.com has a dot
    // before its last 11 characters and is inside, while badexample.com has a d there and isn't.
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
    if (domain.empty() || domain.front() != '.') return equalNames(host, domain);
    return host.size() > domain.size() && isInDomain(host, domain);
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
    host = withoutLastDot(host.substr(0, host.find(':')));
    const bool isAddress = host.find_first_not_of("0123456789.") == Name::npos;
    // An IPv6 address has been cut at its first colon and still shows its bracket. An empty host
    // has no character outside the set either, so it counts as an address here and front() isn't
    // reached.
    return isAddress || host.front() == '[' ? Fit::kUnknown : fitIf(isHostOrBelow(host, withoutLastDot(base)));
}

// Case and the number of blanks don't count.
std::string plainText(const BerSlice& value) {
    StringBuffer text;
    if (!value.getText(text)) return std::string(contentOf(value));
    text.trim2();
    text.trimInsideSpaces();
    text.toLowerCase();
    return text.getString();
}

// The attributes of one part form a set, so their order doesn't count: each of a has to turn up in
// b with the same type and text.
bool isSamePart(const BerSlice& a, const BerSlice& b) {
    if (a.numParts() != b.numParts()) return false;
    for (const BerSlice& attribute : a) {
        bool isThere = false;
        for (const BerSlice& other : b) {
            if (attribute.first().equals(other.first()) && plainText(attribute.part(1)) == plainText(other.part(1)))
                isThere = true;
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
    // A base without parts takes in every name, and parts of the name beyond the base don't
    // matter.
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
    // Permitted subtrees limit only names of their own kind, and one that fits is enough. With
    // just the DNS subtree example.com, an e-mail address passes and the host a.example.org
    // doesn't.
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

bool obeysConstraintsOf(const ZelvaneX509& authority, const ZelvaneX509& cert, bool withCommonName, LogBase& log) {
    static const char kNameConstraints[] = "2.5.29.30", kEmailAttribute[] = "1.2.840.113549.1.9.1";
    if (!authority.hasExtension(kNameConstraints)) return true;
    const BerSlice constraints = authority.extension(kNameConstraints);
    const BerSlice entries = cert.extension(X509Oids::kSubjectAltName), &subject = cert.subjectName();
    // Constraints or a list of names that can't be read refuse the certificate; skipping them
    // would drop a limit that the authority has set.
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
    // The callback says true for a name that breaks the constraints, so a hit means refusal.
    return !withCommonName || !anyName(cert, true, log, [&](unsigned char kind, Name name) {
        return kind == kDnsName && !obeys({kDnsName, name, {}});
    });
}

// ---- The path ----

// Whoever links by key identifiers alone must still see that the names agree.
bool isSameName(const BerSlice& a, const BerSlice& b) {
    return a.numParts() == b.numParts() && fitDirectoryName(a, b) == Fit::kInside;
}

bool allowsAuthoritiesBelow(const ZelvaneX509& authority, size_t count) {
    const BerSlice limit = authority.extension(X509Oids::kBasicConstraints).find(BerSlice::kInteger);
    uint32_t most = 0;
    // No number means no limit; one that can't be read refuses. A limit of 0 passes with a count
    // of 0 and fails with 1.
    return !limit || (limit.getUint32(most) && count <= most);
}

}  // namespace

PathFault findPathFault(const std::vector<const ZelvaneX509*>& path, bool isOfServer, LogBase& log) {
    // A self-issued certificate only passes the same authority on.
    const auto counts = [&](size_t i) { return i == 0 || !path[i]->isIssuerSelf(log); };
    size_t numBelow = 0;
    for (size_t above = 1; above < path.size(); ++above) {
        const ZelvaneX509 &authority = *path[above], &issued = *path[above - 1];
        if (!isSameName(issued.issuerName(), authority.subjectName()))
            return {"names another issuer than the one that has signed it", &issued};
        // Tested before this authority is counted itself. In leaf, A, B, root, with none
        // self-issued, B is tested with 1 and the root with 2, so a root with limit 1 is at fault.
        if (!allowsAuthoritiesBelow(authority, numBelow)) return {"allows fewer authorities below it", &authority};
        if (counts(above)) ++numBelow;
        // Constraints bind everything below, not just the next certificate; self-issued ones in
        // between are passed over, but the lowest is always tested.
        for (size_t i = 0; i < above; ++i) {
            if (counts(i) && !obeysConstraintsOf(authority, *path[i], i == 0 && isOfServer, log))
                return {"has a name that an authority above it may not certify", path[i]};
        }
    }
    return {};
}
