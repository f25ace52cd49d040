/*
 * Looks for a path from the peer's certificate up to a trusted root, by a depth-first search that
 * backtracks. run starts reachesRoot on certificate 0. That either ends the path at a self-issued
 * certificate through endsThePath, or goes on through continuesUpwards, which calls reachesRoot
 * again for the issuers that findIssuers returns. Failed checks go through deadEnd, which keeps
 * the first fault, and run logs it when the whole search has failed. A PathSearch is good for one
 * run, because the fault and the count of signature checks are not reset.
 */
#include "net/tls/certs/TlsCertPath.h"

#include <algorithm>
#include <vector>

#include "core/base/ClsRef.h"
#include "core/containers/_zvStringTable.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/time/ZelvaneSysTime.h"
#include "net/tls/certs/TlsCertificates.h"
#include "pki/store/SystemCerts.h"
#include "pki/store/TrustedRoots.h"
#include "pki/system/SystemStores.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/PathRules.h"
#include "pki/x509/X509Oids.h"
#include "pki/x509/ZelvaneX509.h"
#include "zelvane/ZvSettings.h"

namespace {

constexpr size_t kMostLinks = 20;
// Counts over the whole search, including ways that were given up. Many certificates with the same
// name could otherwise multiply the work at each level.
constexpr int kMostSignatureChecks = 100;

bool isSignedWithBrokenHash(const ZelvaneX509& cert) {
    XString algorithm;
    // An algorithm that can't be read counts as broken.
    if (!cert.get_SignatureAlgorithm(algorithm)) return true;
    // MD2, MD4 and MD5 with RSA, by the identifiers of PKCS #1 and of OIW.
    for (const char* broken : {"1.2.840.113549.1.1.2", "1.2.840.113549.1.1.3", "1.2.840.113549.1.1.4", "1.3.14.3.2.2",
                               "1.3.14.3.2.3", "1.3.14.3.2.4", "1.3.14.3.2.24", "1.3.14.3.2.25"}) {
        if (!strcmp(algorithm.getUtf8(), broken)) return true;
    }
    return false;
}

// What the search judges, what only names a key, and what matters only to somebody who insists on a policy.
bool hasUnknownCriticalExtension(const ZelvaneX509& cert) {
    // RFC 5280 has a certificate refused for a critical extension that isn't processed, so adding
    // an identifier here lets certificates through that were refused before.
    static const char* const kKnown[] = {X509Oids::kKeyUsage,
                                         X509Oids::kSubjectAltName,
                                         X509Oids::kBasicConstraints,
                                         X509Oids::kExtendedKeyUsage,
                                         X509Oids::kCrlDistributionPoints,
                                         X509Oids::kSubjectKeyId,
                                         X509Oids::kAuthorityKeyId,
                                         "2.5.29.30",  // name constraints
                                         "2.5.29.32",  // policies, their mappings and their constraints
                                         "2.5.29.33",
                                         "2.5.29.36",
                                         "2.5.29.54",
                                         "2.16.840.1.113730.1.1",  // the old certificate type
                                         nullptr};
    return cert.hasCriticalExtensionBeside(kKnown);
}

bool isNotValidYet(const ZelvaneX509& cert, LogBase& log) {
    ZelvaneSysTime start, now;
    now.getCurrentGmt();
    return cert.get_Valid_To_or_From_UTC(ZelvaneX509::kFrom, start, log) &&
           start.toUnixTime_gmt64() > now.toUnixTime_gmt64();
}

// Searches depth first, from the peer's own certificate up.
class PathSearch {
  public:
    // Without acceptable names, the peer is a server.
    PathSearch(const TlsCertificates& received, SystemCerts* repository, const _zvStringTable* acceptableCaDns,
               LogBase& log)
        : m_received(received),
          m_repository(repository),
          m_acceptableCaDns(acceptableCaDns),
          m_log(log),
          m_quiet(log) {}

    bool run();

  private:
    struct Link {
        ClsRef<ZelvaneX509> cert;
        bool isStoredRoot;  // these very bytes are in one of the sets of roots
    };

    bool allowsThisUse(const ZelvaneX509& cert);
    bool reachesRoot(const Link& link);
    bool isUsable(const ZelvaneX509& cert);
    bool continuesUpwards(const ZelvaneX509& cert);
    std::vector<Link> findIssuers(const ZelvaneX509& cert, const XString& issuerDN);
    bool isOnPath(const ZelvaneX509& cert) const;
    bool isSignedBy(const ZelvaneX509& cert, const ZelvaneX509& issuer);
    bool endsThePath(const Link& root);
    bool isTrusted(const ZelvaneX509& root);
    bool isAcceptable(const ZelvaneX509& root);
    bool obeysConstraints();
    bool deadEnd(const char* fault, const char* tag, const ZelvaneX509& cert, const char* sentence = nullptr);
    void logFault() const;

    const TlsCertificates& m_received;
    SystemCerts* const m_repository;
    const _zvStringTable* const m_acceptableCaDns;
    LogBase& m_log;
    LogNull m_quiet;
    // Runs from the peer's certificate to the one being tried. The pointers own nothing: the Links
    // held by the calls in progress keep the certificates alive.
    std::vector<const ZelvaneX509*> m_path;
    int m_numSignatureChecks = 0;

    // Why the first way that was tried failed. It is told only when no other leads on.
    const char* m_fault = nullptr;  // the end of a sentence about the certificate of that name
    const char* m_faultTag = nullptr;
    const char* m_faultSentence = nullptr;  // that programs look for, if there is one
    XString m_faultName;
};

constexpr char kIssuerNotFound[] = "issuerDN_notFound";
constexpr char kNoWayToRoot[] = "Unable to build certificate chain to root..";

// Returns false in every case, so that a check can be written as a condition or else a dead end.
// Later faults are mostly echoes of the first: when an issuer has expired, the certificate below
// it then also "leads to no trusted root", and that is dropped.
bool PathSearch::deadEnd(const char* fault, const char* tag, const ZelvaneX509& cert, const char* sentence) {
    if (m_fault) return false;
    m_fault = fault;
    m_faultTag = tag;
    m_faultSentence = sentence;
    // When an issuer is missing, the sentence has to name the issuer and not the certificate in
    // hand. The labelled form is the one that isAcceptable compares.
    const auto whose = strcmp(tag, kIssuerNotFound) ? ZelvaneX509::kSubject : ZelvaneX509::kIssuer;
    const auto form = strcmp(tag, "ClientCert_Root_CA_DN") ? ZelvaneX509::kValuesOnly : ZelvaneX509::kLabelled;
    cert.getDN(whose, form, m_faultName, m_quiet);
    return false;
}

void PathSearch::logFault() const {
    StringBuffer error;
    error.append3("The certificate \"", m_faultName.getUtf8(), "\" ");
    error.append2(m_fault, ".");
    if (strcmp(m_faultTag, kIssuerNotFound) == 0 && !SysTrustedRoots::isFilled()) {
        error.append(" No roots of the system are in use: ");
        if (!ZvSettings::m_trustSystemCaRoots || !SystemStores::appendRootsFault(error))
            error.append("its package ca-certificates is missing, or TrustSystemCaRoots is false");
        error.append(".");
    }
    m_log.LogDataX(m_faultTag, m_faultName);
    m_log.LogError(error.getString());
    if (m_faultSentence) m_log.LogError(m_faultSentence);
}

bool PathSearch::run() {
    LogContextExitor context(m_log, "validateCerts");
    ZelvaneX509* leaf = m_received.getCertificate(0);
    if (!leaf) return false;
    if (m_log.m_verboseLogging) m_received.logCerts(m_log);
    // The peer's certificate doesn't count as a stored root, so if it is self-issued and ends the
    // path, endsThePath checks its signature.
    if (reachesRoot({ClsRef<ZelvaneX509>::sharing(leaf), false})) {
        if (m_log.m_verboseLogging) m_log.LogInfo("All certificate signatures verified.");
        return true;
    }
    // Whenever reachesRoot fails, deadEnd has been called, so the fault and its tag are set. A new
    // check must keep to this, because logFault passes the tag to strcmp.
    logFault();
    return false;
}

// An authority whose certificate lists uses can't hand out others.
bool PathSearch::allowsThisUse(const ZelvaneX509& cert) {
    const char* const role = m_acceptableCaDns ? X509Oids::kClientAuth : X509Oids::kServerAuth;
    const char* const anyRole = "2.5.29.37.0";
    return !cert.hasExtension(X509Oids::kExtendedKeyUsage) || cert.hasExtendedKeyUsage(role) ||
           cert.hasExtendedKeyUsage(anyRole) || deadEnd("is not for this use", "subjectDN", cert);
}

bool PathSearch::reachesRoot(const Link& link) {
    const ZelvaneX509& cert = *link.cert;
    // Has to be read before the push below: an empty path means that this is the peer's own
    // certificate.
    const bool isSelfIssued = cert.isIssuerSelf(m_quiet), isLeaf = m_path.empty();
    if (isSelfIssued && isLeaf && ZvSettings::m_rejectSelfSignedCerts) {
        const char* const sentence =
            "Rejecting self-signed TLS server certificate because TrustedRoots.RejectSelfSigned is true.";
        return deadEnd("is self-signed, and RejectSelfSignedCerts of ZvTrustedRootsU is true", "subjectDN", cert,
                       m_acceptableCaDns ? nullptr : sentence);
    }
    // Pushed before the checks, because continuesUpwards counts it and obeysConstraints needs the
    // path complete. It is popped on either outcome, so the next issuer starts from the same path.
    m_path.push_back(&cert);
    // An authority that renews its key signs the new one with the old one: a link that looks like a root.
    const bool reached = (isSelfIssued && (!isLeaf || isUsable(cert)) && endsThePath(link)) ||
                         (isUsable(cert) && continuesUpwards(cert));
    m_path.pop_back();
    return reached;
}

// A root is trusted for its key, not for what it says of itself.
bool PathSearch::isUsable(const ZelvaneX509& cert) {
    // A self-issued issuer that ends the path doesn't get here, so its uses and repeated
    // extensions don't matter, and its dates only with CheckTrustAnchorExpiration. A self-issued
    // peer certificate does get here.
    if (cert.isCertExpired(m_quiet)) {
        return isNotValidYet(cert, m_quiet) ? deadEnd("is not valid yet by this computer's clock", "subjectDN", cert)
                                            : deadEnd("has expired", "expiredCert", cert);
    }
    if (!allowsThisUse(cert)) return false;
    return !cert.hasRepeatedExtension() || deadEnd("has an extension twice", "subjectDN", cert);
}

bool PathSearch::continuesUpwards(const ZelvaneX509& cert) {
    // The certificate is already on the path, so the 20th may still look for an issuer and the
    // 21st may not. A root in 21st place is still accepted, as reachesRoot tries to end the path
    // first.
    if (m_path.size() > kMostLinks) {
        return deadEnd("has too many issuers above it", "subjectDN", cert,
                       "The chain of authentication is too long.  This is likely an infinite loop..");
    }
    // This check and the one for the hash come only when an issuer is needed, so they don't refuse
    // a root that ends the path.
    if (hasUnknownCriticalExtension(cert))
        return deadEnd("has a critical extension that is not known here", "subjectDN", cert);
    if (isSignedWithBrokenHash(cert)) return deadEnd("is signed with a broken hash", "subjectDN", cert);
    XString issuerDN;
    cert.getDN(ZelvaneX509::kIssuer, ZelvaneX509::kValuesOnly, issuerDN, m_quiet);
    const std::vector<Link> issuers = findIssuers(cert, issuerDN);
    for (const Link& issuer : issuers) {
        // Two authorities that have certified each other would otherwise lead in circles. This
        // also skips a self-issued certificate that turns up as its own issuer.
        if (isOnPath(*issuer.cert)) continue;
        if (!issuer.cert->mayIssueCertificates(m_quiet)) {
            // The result is ignored on purpose: the fault is noted, and the next issuer gets its
            // turn.
            deadEnd("may not issue others", "subjectDN", *issuer.cert);
        } else if (isSignedBy(cert, *issuer.cert) && reachesRoot(issuer)) {
            return true;
        }
    }
    // With issuers found, this fault is kept only if all of them were on the path already;
    // otherwise a more exact one was recorded before.
    return deadEnd(
        issuers.empty() ? "is neither a trusted root nor among those that were sent" : "leads to no trusted root",
        kIssuerNotFound, cert, kNoWayToRoot);
}

// All that have the issuer's name: our roots first, then what the peer sent, then what else is known.
std::vector<PathSearch::Link> PathSearch::findIssuers(const ZelvaneX509& cert, const XString& issuerDN) {
    std::vector<Link> issuers;
    auto add = [&](ZelvaneX509* candidate, bool isStoredRoot) {
        auto isSame = [&](const Link& link) { return link.cert->der().equals(candidate->der()); };
        XString subjectDN;
        // The null test must come first, because the conditions after it and isSame use the
        // candidate.
        if (candidate && candidate->getDN(ZelvaneX509::kSubject, ZelvaneX509::kValuesOnly, subjectDN, m_quiet) &&
            subjectDN.equalsX(issuerDN) && cert.isIssuedBy(*candidate, m_quiet) &&
            std::none_of(issuers.begin(), issuers.end(), isSame)) {
            // The first copy of a certificate wins. Stored roots are added before the rest, so a
            // root that the peer sends as well keeps its isStoredRoot mark. The mark only spares
            // the check of its own signature; isTrusted still decides about trust.
            issuers.push_back({ClsRef<ZelvaneX509>::sharing(candidate), isStoredRoot});
        }
    };
    const auto addStoredRoots = [&](bool (*getRoot)(const char*, int, DataBuffer&)) {
        DataBuffer der;
        for (int n = 0; getRoot(issuerDN.getUtf8(), n, der); ++n) {
            const auto root = ClsRef<ZelvaneX509>::sharing(ZelvaneX509::createNewX509());
            if (root && root->loadX509Der(der, m_quiet)) add(root.get(), true);
        }
    };
    addStoredRoots(&TrustedRoots::getRoot);
    if (ZvSettings::m_trustSystemCaRoots) {
        SystemCerts::checkLoadSystemCaCerts();
        addStoredRoots(&SysTrustedRoots::getRoot);
    }
    for (int i = 1; i < m_received.getNumCertificates(); ++i) add(m_received.getCertificate(i), false);
    if (!m_repository) return issuers;
    StringBuffer keyId;
    // A match by key identifier isn't enough, as add still compares the names.
    if (cert.getAuthorityKeyIdentifier(keyId, m_quiet)) {
        if (Certificate* known = m_repository->findBySubjectKeyId(keyId.getString(), m_quiet))
            add(known->getX509Ptr(), false);
    }
    m_repository->findBySubjectDN_x509(issuerDN, m_quiet);  // which may bring one in
    const CertRepository& known = m_repository->repository();
    for (int n = 0; const Certificate* issuer = known.crpFindNthBySubjectDN(issuerDN.getUtf8(), n); ++n)
        add(issuer->getX509Ptr(), false);
    // Self-issued candidates go first, since they may end the path at once. The partition is
    // stable, so within both groups the order of the sources holds.
    std::stable_partition(issuers.begin(), issuers.end(),
                          [&](const Link& link) { return link.cert->isIssuerSelf(m_quiet); });
    return issuers;
}

bool PathSearch::isOnPath(const ZelvaneX509& cert) const {
    // Compares whole certificates and not names, so an authority's old and new certificates can
    // both be on one path.
    return std::any_of(m_path.begin(), m_path.end(),
                       [&](const ZelvaneX509* used) { return used->der().equals(cert.der()); });
}

bool PathSearch::isSignedBy(const ZelvaneX509& cert, const ZelvaneX509& issuer) {
    // The 101st call fails, and so does each one after it, which soon brings the search to its
    // end.
    if (++m_numSignatureChecks > kMostSignatureChecks)
        return deadEnd("could come from too many issuers", "subjectDN", cert);
    return cert.isSignedBy(issuer, m_quiet) ||
           deadEnd("has a wrong signature", "subjectDN", cert, "Certificate signature verification failed...");
}

// Anybody can copy a root's name and key; its own signature shows that the rest is the root's too.
bool PathSearch::endsThePath(const Link& link) {
    const ZelvaneX509& root = *link.cert;
    if (m_log.hasOption("CheckTrustAnchorExpiration") && root.isCertExpired(m_quiet))
        return deadEnd("has expired", "expiredCert", root);
    // Trust is tested first, so that no signature check is spent on a root that doesn't count. The
    // constraints come last and see the whole path, root included.
    return isTrusted(root) && (link.isStoredRoot || isSignedBy(root, root)) && isAcceptable(root) && obeysConstraints();
}

// Once the application has activated roots, no others count.
bool PathSearch::isTrusted(const ZelvaneX509& root) {
    if (TrustedRoots::contains(root, m_quiet)) return true;
    if (!ZvSettings::m_trustSystemCaRoots || !m_repository || !m_repository->isOwnRoot(root, m_quiet)) {
        return deadEnd("leads to no trusted root", kIssuerNotFound, root, kNoWayToRoot);
    }
    XString subjectDN;
    DataBuffer der;
    bool noneAreListed = false;
    root.getDN(ZelvaneX509::kSubject, ZelvaneX509::kValuesOnly, subjectDN, m_quiet);
    // isTrustedRoot also tells whether the application has listed no roots at all, and a root of
    // the system passes only then. The call has to stand left of &&, because it sets
    // noneAreListed.
    return (TrustedRoots::isTrustedRoot(subjectDN.getUtf8(), der, noneAreListed) && noneAreListed) ||
           deadEnd("is not among the roots that the application trusts", "subjectDN", root,
                   "This is not a trusted root certificate.");
}

bool PathSearch::isAcceptable(const ZelvaneX509& root) {
    if (!m_acceptableCaDns) return true;
    XString subjectDN;
    root.getDN(ZelvaneX509::kSubject, ZelvaneX509::kLabelled, subjectDN, m_quiet);
    // An empty table differs from a null one: it accepts no root.
    for (unsigned int i = 0; i < m_acceptableCaDns->numStrings(); ++i) {
        StringBuffer acceptable;
        if (m_acceptableCaDns->getStringUtf8(i, acceptable) && acceptable.equals(subjectDN.getUtf8())) return true;
    }
    return deadEnd("is none of the acceptable authorities", "ClientCert_Root_CA_DN", root,
                   "Client's root CA DN does not match any acceptable CA DN.");
}

bool PathSearch::obeysConstraints() {
    // An authority's constraints bear on the certificates below it, so they can't be judged link
    // by link. A violation only closes this way, and the search tries the others.
    const PathFault fault = findPathFault(m_path, !m_acceptableCaDns, m_quiet);
    return !fault.what || deadEnd(fault.what, "subjectDN", *fault.cert);
}

}  // namespace

// The repository may be null; then only roots in TrustedRoots can end a path.
bool validateServerCerts(const TlsCertificates& certs, SystemCerts* repository, LogBase& log) {
    return PathSearch(certs, repository, nullptr, log).run();
}

// Passing the names is what marks the peer as a client: it selects the required key usage and
// limits the roots.
bool validateClientCerts(const TlsCertificates& certs, SystemCerts* repository, const _zvStringTable& acceptableCaDns,
                         LogBase& log) {
    return PathSearch(certs, repository, &acceptableCaDns, log).run();
}
