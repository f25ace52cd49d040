#include "net/tls/certs/TlsCertRequirement.h"

#include "core/containers/ExtPtrArraySb.h"
#include "core/log/LogContextExitor.h"
#include "pki/x509/Certificate.h"

// "*.example.com" also takes the bare domain.
static bool _matchesWildcardDomain(const StringBuffer& subject, const StringBuffer& pattern) {
    return subject.matches(pattern.getString(), true) ||
           (pattern.beginsWith("*.") && subject.equals(pattern.getString() + 2));
}

static bool mismatch(const char* tag, const StringBuffer& value, LogBase& log) {
    log.LogError("SSL server requirement does not match.");
    log.LogDataSb(tag, value);
    return false;
}

static bool matchesAltName(const Certificate& cert, const StringBuffer& pattern, LogBase& log) {
    XString joined;
    if (!cert.getRfc822Name(joined, log)) {
        log.LogError("Failed to get SAN (Subject Alternative Name)");
        return false;
    }
    const StringBuffer all(joined.getUtf8());
    log.LogDataSb("SAN", all);
    ExtPtrArraySb names;
    names.m_ownsObjects = true;
    all.split(names, ',', true, true);
    for (int i = 0; i < names.getSize(); ++i) {
        if (!_matchesWildcardDomain(*names.sbAt(i), pattern)) continue;
        log.LogDataSb("sanMatched", *names.sbAt(i));
        return true;
    }
    return mismatch("SAN", names.getSize() ? *names.sbAt(names.getSize() - 1) : all, log);
}

static bool matchesField(const Certificate& cert, const StringBuffer& name, const StringBuffer& pattern, LogBase& log) {
    XString field;
    auto judge = [&](bool found, const char* tag, const char* missing) {
        if (!found) log.LogError(missing);
        const StringBuffer value(field.getUtf8());
        return found && (_matchesWildcardDomain(value, pattern) || mismatch(tag, value, log));
    };
    if (name.equalsIgnoreCase("SAN")) return matchesAltName(cert, pattern, log);
    if (name.equalsIgnoreCase("SubjectDN"))
        return judge(cert.getSubjectDN(field, log), "subjectDN", "Failed to get subject DN");
    if (name.equalsIgnoreCase("IssuerDN"))
        return judge(cert.getIssuerDN(field, log), "issuerDN", "Failed to get issuer DN");
    if (name.equalsIgnoreCase("SubjectCN")) {
        return judge(cert.getSubjectPart("CN", field, log), "subjectCN", "Failed to get subject CN");
    }
    if (name.equalsIgnoreCase("IssuerCN")) {
        return judge(cert.getIssuerPart("CN", field, log), "issuerCN", "Failed to get issuer CN");
    }
    return true;
}

bool checkServerCertRequirement(const Certificate& cert, const StringBuffer& name, const StringBuffer& pattern,
                                LogBase& log) {
    if (!name.getSize() || !pattern.getSize()) return true;
    LogContextExitor context(log, "checkServerCertRequirement");
    log.LogDataSb("reqName", name);
    log.LogDataSb("reqValue", pattern);
    if (!matchesField(cert, name, pattern, log)) return false;
    log.LogInfo("SSL server cert matches the requirement.");
    return true;
}
