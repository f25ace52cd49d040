#include <utility>

#include "core/base/ClsRef.h"
#include "core/strings/chars/CStrings.h"
#include "pki/cert/ClsCertCall.h"
#include "pki/cert/ClsCertChain.h"
#include "pki/keystore/ClsXmlCertVault.h"
#include "pki/store/SystemCerts.h"
#include "pki/store/TrustedRoots.h"
#include "pki/system/SystemStores.h"
#include "zelvane/ZvSettings.h"

// ---- The issuer ----

Certificate* ClsCert::findIssuerCertificate(Certificate* cert, LogBase& log) {
    CritSecExitor lock(this);
    if (!cert) log.LogError("No certificate");
    return cert && getSystemCertsPtr() ? cert->findIssuerCertificate(*getSystemCertsPtr(), log) : nullptr;
}

ClsCert* ClsCert::findIssuerIn(SystemCerts* repository, LogBase& log) {
    if (m_cert->isIssuerSelf(log)) {
        incRefCount();
        return this;
    }
    Certificate* issuer = repository ? repository->sysCertsFindIssuer(*m_cert, log) : nullptr;
    return issuer ? createRelative(issuer, repository) : nullptr;
}

ClsCert* ClsCert::findClsCertIssuer(LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "findIssuer");
    return certOrLog(log) ? findIssuerIn(getSystemCertsPtr(), log) : nullptr;
}

ClsCert* ClsCert::findClsCertIssuer2(SystemCerts* searchedFirst, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "findIssuer2");
    if (!certOrLog(log)) return nullptr;
    ClsCert* issuer = findIssuerIn(searchedFirst, log);
    return issuer || !searchedFirst || searchedFirst == getSystemCertsPtr() ? issuer : findClsCertIssuer(log);
}

ClsCert* ClsCert::FindIssuer() {
    const Call cert(*this, "FindIssuer");
    ClsCert* const issuer = cert ? findClsCertIssuer(m_log) : nullptr;
    if (cert && !issuer) m_log.LogError("The issuer's certificate isn't here. UseCertVault gives more.");
    return cert.finish(issuer);
}

bool ClsCert::UseCertVault(ClsXmlCertVault& vault) {
    CertMgr* contents = vault.getCertMgr();
    const Call call(*this, "UseCertVault", nullptr);
    dropCachedChain();
    return call.finish(addVault(contents, m_log));
}

// ---- The chain ----

ClsCertChain* ClsCert::getCertChain(bool mustReachRoot, LogBase& log) {
    CritSecExitor lock(this);
    if (!certOrLog(log)) return nullptr;
    if (!getSystemCertsPtr()) {
        log.LogError("No system certs.");
        return nullptr;
    }
    ClsCertChain* const chain =
        ClsCertChain::constructCertChain(m_cert, *getSystemCertsPtr(), mustReachRoot, true, log);
    if (chain && !chain->get_ReachesRoot())
        log.LogData("warning",
                    "The chain isn't complete: an issuer's certificate isn't here. UseCertVault gives more.");
    return chain;
}

ClsCertChain* ClsCert::GetCertChain() {
    const Call cert(*this, "GetCertChain");
    return cert.finish(cert ? getCertChain(false, m_log) : nullptr);
}

bool ClsCert::constructCertChain(ExtPtrArray& holders, LogBase& log) {
    const ClsRef<ClsCertChain> chain(getCertChain(false, log));
    return chain && chain->copyToChain(holders);
}

bool ClsCert::VerifySignature() {
    const Call cert(*this, "VerifySignature");
    if (!cert) return cert.finish(false);
    const unsigned int roots = 2 * TrustedRoots::m_numChanges + ZvSettings::m_trustSystemCaRoots;
    if (std::exchange(m_cachedRoots, roots) != roots) dropCachedChain();
    if (m_cachedChain && !zvStrStr(m_log.uncommonOptions(), "NoCachedVerify")) {
        m_log.LogInfo("Cert chain previously built and signatures previously verified.  Using the cached result.");
    } else {
        if (!m_cachedChain) m_cachedChain = getCertChain(true, m_log);
        m_cachedVerified = m_cachedChain && m_cachedChain->verifyCertSignatures(false, m_log);
    }
    m_log.LogDataBool("signaturesVerified", m_cachedVerified);
    return cert.finish(m_cachedVerified);
}

bool ClsCert::get_TrustedRoot() {
    const Call cert(*this, "TrustedRoot");
    if (!cert) return false;
    if (ZvSettings::m_trustSystemCaRoots && SystemStores::leadsToRoot(*cert, m_log)) return true;
    const ClsRef<ClsCertChain> chain(getCertChain(true, m_log));
    // Names alone would lead there from any certificate that somebody has made up.
    const bool trusted = chain && chain->isRootTrusted(m_log) && chain->verifyCertSignatures(false, m_log);
    if (chain)
        m_log.LogDataBool("bTrustedRoot2", trusted);
    else
        m_log.LogInfo("Unable to construct certificate chain.");
    m_log.LogDataBool("isTrustedRoot", trusted);
    return trusted;
}
