/*
 * Holds a server's certificate against the single requirement, a name and a pattern, that an
 * application has set. The name picks a part of the certificate in matchesField, which sends
 * alternative names and thumbprints to functions of their own and the other parts through a common
 * wildcard match. When the values differ, what the certificate really has goes to the log next to
 * what was wanted. Nothing is kept between calls.
 */
#include "net/tls/certs/TlsCertRequirement.h"

#include "core/containers/ExtPtrArraySb.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "crypto/hash/_zvHash.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/X509Oids.h"
#include "pki/x509/ZelvaneX509.h"

// "*.example.com" also takes the bare domain, and names of any depth below: applications have such requirements.
static bool _matchesWildcardDomain(const StringBuffer& subject, const StringBuffer& pattern) {
    // The second test is for the bare domain: with "*.example.com", skipping two characters leaves
    // "example.com", which the pattern itself can't match for want of the dot.
    return subject.matches(pattern.getString(), true) ||
           (pattern.beginsWith("*.") && subject.equals(pattern.getString() + 2));
}

// Stands on the right of || in the callers, so it runs only after a failed comparison, and its
// false becomes their result.
static bool mismatch(const char* tag, const StringBuffer& value, LogBase& log) {
    log.LogDataSb(tag, value);
    return failWith(log, "SSL server requirement does not match.");
}

// Hosts, in any case, IP addresses and e-mail addresses.
static bool matchesAltName(const ZelvaneX509& cert, const StringBuffer& pattern, LogBase& log) {
    // Host names are compared in lower case on both sides. The other names are held against the
    // pattern as it was given.
    StringBuffer lowerCase(pattern);
    lowerCase.toLowerCase();
    ExtPtrArraySb hosts, others;
    hosts.m_ownsObjects = others.m_ownsObjects = true;
    LogNull quiet;
    cert.getDnsNames(hosts, others);
    XString addresses;
    // The e-mail addresses come as one text with commas and join the IP addresses in others. A
    // certificate without them is no error, hence the quiet log.
    if (cert.getRfc822Name(addresses, quiet)) addresses.getUtf8Sb().split(others, ',', true, true);
    for (int i = 0; i < hosts.getSize(); ++i) {
        StringBuffer host(*hosts.sbAt(i));
        host.toLowerCase();
        if (_matchesWildcardDomain(host, lowerCase)) return true;
    }
    for (int i = 0; i < others.getSize(); ++i) {
        if (_matchesWildcardDomain(*others.sbAt(i), pattern)) return true;
    }
    XString all;
    // From here on the lists serve only the log, so all names can be gathered in hosts.
    for (int i = 0; i < others.getSize(); ++i) hosts.appendString(others.strAt(i));
    hosts.toDelimitedString(", ", all);
    mismatch("SAN", all.getUtf8Sb(), log);
    if (!cert.hasExtension(X509Oids::kSubjectAltName)) log.LogError("Failed to get SAN (Subject Alternative Name)");
    return false;
}

// In hexadecimal, with or without colons and blanks: SHA-1, or SHA-256 by its length.
static bool matchesThumbprint(const ZelvaneX509& cert, const StringBuffer& wanted, LogBase& log) {
    constexpr unsigned int kSha256Digits = 64;
    StringBuffer digits(wanted), actual;
    digits.removeCharOccurances(':');
    digits.removeCharOccurances(' ');
    DataBuffer digest;
    const DataBuffer& der = cert.der();
    // "AB:CD:..." for SHA-1 has 59 characters, of which 40 digits remain. For SHA-256, 95
    // characters leave 64. Any length but 64 is compared with SHA-1, so a truncated thumbprint
    // can't match.
    _zvHash::doHash(der.getData2(), der.getSize(),
                    digits.getSize() == kSha256Digits ? _zvHash::idSha256 : _zvHash::idSha1, digest);
    digest.toHexString(actual);
    return actual.equalsIgnoreCase(digits) || mismatch("thumbprint", actual, log);
}

static bool matchesField(const Certificate& cert, const StringBuffer& name, const StringBuffer& pattern, LogBase& log) {
    const auto is = [&name](const char* known) { return name.equalsIgnoreCase(known); };
    XString field;
    // The getter in a caller's argument has filled field before this body runs, so the reference
    // sees the new text.
    const auto judge = [&](bool found, const char* tag, const char* missing) {
        if (!found) return failWith(log, missing);
        return _matchesWildcardDomain(field.getUtf8Sb(), pattern) || mismatch(tag, field.getUtf8Sb(), log);
    };
    if (is("SAN")) return matchesAltName(cert.x509(), pattern, log);
    if (is("Thumbprint")) return matchesThumbprint(cert.x509(), pattern, log);
    if (is("SubjectDN")) return judge(cert.getSubjectDN(field, log), "subjectDN", "Failed to get subject DN");
    if (is("IssuerDN")) return judge(cert.getIssuerDN(field, log), "issuerDN", "Failed to get issuer DN");
    if (is("SubjectCN") || is("CN"))
        return judge(cert.getSubjectPart("CN", field, log), "subjectCN", "Failed to get subject CN");
    if (is("IssuerCN")) return judge(cert.getIssuerPart("CN", field, log), "issuerCN", "Failed to get issuer CN");
    if (is("Issuer")) {
        // The common name is tried first, quietly, because an issuer may lack one. The whole DN
        // then decides, and it is what a mismatch logs.
        LogNull quiet;
        return (cert.getIssuerPart("CN", field, quiet) && _matchesWildcardDomain(field.getUtf8Sb(), pattern)) ||
               judge(cert.getIssuerDN(field, log), "issuerDN", "Failed to get issuer DN");
    }
    return failWith(log, "SetSslCertRequirement has a name that is not known, so no server can meet it.");
}

bool checkServerCertRequirement(const Certificate& cert, const StringBuffer& name, const StringBuffer& pattern,
                                LogBase& log) {
    // An empty name or pattern means that no requirement is set.
    if (!name.getSize() || !pattern.getSize()) return true;
    LogContextExitor context(log, "checkServerCertRequirement");
    log.LogDataSb("reqName", name);
    log.LogDataSb("reqValue", pattern);
    if (!matchesField(cert, name, pattern, log)) return false;
    log.LogInfo("SSL server cert matches the requirement.");
    return true;
}
