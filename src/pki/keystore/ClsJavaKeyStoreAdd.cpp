#include <memory>
#include <new>

#include "core/base/ClsRef.h"
#include "core/base/MethodCall.h"
#include "pki/cert/ClsCert.h"
#include "pki/cert/ClsCertChain.h"
#include "pki/keys/ClsPrivateKey.h"
#include "pki/keystore/ClsJavaKeyStore.h"
#include "pki/keystore/ClsPfx.h"
#include "pki/keystore/ClsXmlCertVault.h"
#include "pki/keystore/JksEntry.h"
#include "pki/store/SystemCerts.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"
#include "pki/x509/ZelvaneX509.h"

namespace {

struct LowerCase : XString {
    explicit LowerCase(const XString& text) {
        copyFromX(text);
        toLowerCase();
    }
};

void removeQuotes(XString& alias) {
    alias.removeCharOccurances('\'');
    alias.removeCharOccurances('"');
}

void subjectInLowerCase(const Certificate& cert, XString& out, LogBase& log) {
    cert.getSubjectDN(out, log);
    out.trim2();
    out.toLowerCase();
}

// The first of these that isn't blank.
void chooseAlias(const XString& given, ClsCert& object, const Certificate& cert, XString& alias, LogBase& log) {
    auto isBlank = [&alias] {
        alias.trim2();
        return alias.isEmpty();
    };
    alias.copyFromX(given);
    if (isBlank()) cert.x509().get_SubjectCN(alias, log);
    if (isBlank()) cert.x509().get_SubjectE(alias, log);
    if (isBlank()) object.getAlias(alias, log);
    if (isBlank()) cert.getSerialNumber(alias, log);
    removeQuotes(alias);
    alias.removeCharOccurances('=');
}

}  // namespace

// ---- Trusted certificates ----

bool ClsJavaKeyStore::addTrustedCertificate(Certificate* cert, const XString& alias, LogBase& log) {
    CritSecExitor lock(this);
    if (!cert) return failWith(log, "no certificate.");
    std::unique_ptr<JksTrustedCert> entry(new (std::nothrow) JksTrustedCert);
    return entry && entry->m_alias.append(alias.getUtf8()) && entry->setCertificate(*cert, log) &&
           keep(entry.release());
}

bool ClsJavaKeyStore::trustUnderSubject(Certificate* cert, LogBase& log) {
    XString alias;
    if (cert) subjectInLowerCase(*cert, alias, log);
    return addTrustedCertificate(cert, alias, log);
}

bool ClsJavaKeyStore::AddTrustedCert(ClsCert& cert, const XString& alias) {
    MethodCall call(*this, "AddTrustedCert");
    CritSecExitor certLock(&cert);
    return call.ends(addTrustedCertificate(cert.getCertificateDoNotDelete(), LowerCase(alias), m_log));
}

// ---- Private keys ----

bool ClsJavaKeyStore::addKeyEntry(ClsPrivateKey& key, ClsCertChain& chain, const XString& alias,
                                  const XString& password, LogBase& log) {
    log.LogDataX("alias", alias);
    std::unique_ptr<JksPrivateKey> entry(new (std::nothrow) JksPrivateKey);
    if (!entry || !key.toJksProtectedKey(password, entry->m_protectedKey, log))
        return failWith(log, "Failed to create JKS protected key.");
    if (m_requireCompleteChain && !chain.get_ReachesRoot())
        return failWith(log, "The certificate chain was not completed to a root.");
    if (!entry->setChain(chain, log) || !entry->m_alias.append(alias.getUtf8())) return false;
    log.LogDataLong("privateKeyCertChainLen", entry->m_chain.getSize());
    log.LogInfo("success.");
    return keep(entry.release());
}

bool ClsJavaKeyStore::addPrivateKey(ClsCert& cert, const XString& givenAlias, const XString& password, LogBase& log) {
    LogContextExitor context(log, "addJksPrivateKey");
    log.LogInfo("has private key...");
    CritSecExitor certLock(&cert);
    const ClsRef<ClsPrivateKey> key(cert.exportPrivateKey(log));
    if (!key) return failWith(log, "Failed to export private key.");
    XString alias;
    chooseAlias(givenAlias, cert, *cert.getCertificateDoNotDelete(), alias, log);
    cert.mergeSysCerts(*this, log);
    const ClsRef<ClsCertChain> chain(cert.getCertChain(false, log));
    return chain ? addKeyEntry(*key, *chain, alias, password, log) : failWith(log, "Failed to get cert chain.");
}

bool ClsJavaKeyStore::addPrivateKey2(ClsPrivateKey& key, ClsCertChain& chain, const XString& givenAlias,
                                     const XString& password, LogBase& log) {
    LogContextExitor context(log, "addPrivateKey2");
    log.LogDataLong("numCertsInChain", chain.get_NumCerts());
    const Certificate* first = chain.getCert_doNotDelete(0, log);
    if (!first) return failWith(log, "The certificate chain is empty.");
    XString alias;
    alias.copyFromX(givenAlias);
    if (alias.isEmpty()) subjectInLowerCase(*first, alias, log);
    removeQuotes(alias);
    return addKeyEntry(key, chain, alias, password, log);
}

static bool hasPrivateKey(ClsCert& cert, LogBase& log) {
    XString subject;
    cert.getSubjectDn(0, false, subject, log);
    log.LogDataX("certSubjectDN", subject);
    return cert.hasPrivateKey(log);
}

bool ClsJavaKeyStore::AddPrivateKey(ClsCert& cert, const XString& alias, const XString& password) {
    MethodCall call(*this, "AddPrivateKey");
    if (!hasPrivateKey(cert, m_log)) return call.ends(failWith(m_log, "This cert has no private key."));
    return call.ends(addPrivateKey(cert, LowerCase(alias), password, m_log));
}

// ---- From other containers ----

bool ClsJavaKeyStore::addPfx(ClsPfx& pfx, const XString& alias, const XString& password, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "addPfx");
    log.LogDataLong("numPfxCerts", pfx.get_NumCerts());
    log.LogDataLong("numPfxPrivateKeys", pfx.get_NumPrivateKeys());
    const XString derived;
    int numAdded = 0;
    for (int i = 0; i < pfx.get_NumCerts(); ++i) {
        LogContextExitor certContext(log, "certWithinPfx");
        const ClsRef<ClsCert> cert(pfx.getCert(i, log));
        if (!cert) return false;
        if (!hasPrivateKey(*cert, log)) continue;
        // Only the first gets the alias that was given.
        if (!addPrivateKey(*cert, numAdded == 0 ? alias : derived, password, log) ||
            !trustUnderSubject(cert->getCertificateDoNotDelete(), log))
            return false;
        ++numAdded;
    }
    log.LogDataLong("numCertsWithPrivateKeys", numAdded);
    return numAdded > 0 || pfx.get_NumPrivateKeys() == 0 ||
           failWith(log, "No private key of the PFX has a certificate.");
}

bool ClsJavaKeyStore::AddPfx(ClsPfx& pfx, const XString& alias, const XString& password) {
    MethodCall call(*this, "AddPfx");
    return call.ends(addPfx(pfx, alias, password, m_log));
}

ClsJavaKeyStore* ClsPfx::ToJavaKeyStore(const XString& alias, const XString& password) {
    MethodCall call(*this, "ToJavaKeyStore");
    ClsJavaKeyStore* store = ClsJavaKeyStore::createNewCls();
    return call.ends(keptIf(store && store->addPfx(*this, alias, secret(password), m_log), store));
}

bool ClsJavaKeyStore::addPemKeys(ClsPem& pem, const XString& alias, const XString& password, LogBase& log) {
    log.LogDataLong("numPrivateKeys", pem.get_NumPrivateKeys());
    const XString derived;
    int numAdded = 0;
    for (int i = 0; i < pem.get_NumPrivateKeys(); ++i) {
        const ClsRef<ClsPrivateKey> key(pem.getClsPrivateKey(i, log));
        const ClsRef<ClsCertChain> chain(key ? pem.getPrivateKeyChain(i, log) : nullptr);
        if (!chain) log.LogDataLong(key ? "failedToGetCertChain" : "failedToGetPrivateKey", i);
        if (!key) continue;
        if (!chain || !addPrivateKey2(*key, *chain, numAdded == 0 ? alias : derived, password, log)) return false;
        ++numAdded;
    }
    return numAdded > 0;
}

bool ClsJavaKeyStore::addClsPem(ClsPem& pem, const XString& alias, const XString& password, LogBase& log) {
    CritSecExitor lock(this), pemLock(&pem);
    LogContextExitor context(log, "addClsPem");
    if (pem.get_NumPrivateKeys() > 0) return addPemKeys(pem, alias, password, log);
    log.LogDataLong("numTrustedCerts", pem.get_NumCerts());
    int numAdded = 0;
    for (int i = 0; i < pem.get_NumCerts(); ++i) {
        Certificate* cert = pem.getCertificate(i, log);
        if (cert && addTrustedCertificate(cert, alias, log)) {
            ++numAdded;
            continue;
        }
        log.LogDataLong(cert ? "failedToAddTrustedCert" : "failedToGetTrustedCert", i);
        if (cert) return false;
    }
    return numAdded > 0 || failWith(log, "There are no keys and certificates to add.");
}

ClsJavaKeyStore* ClsPem::ToJks(const XString& alias, const XString& password) {
    MethodCall call(*this, "ToJks");
    ClsJavaKeyStore* store = ClsJavaKeyStore::createNewCls();
    if (store) store->put_RequireCompleteChain(false);
    return call.ends(keptIf(store && store->addClsPem(*this, alias, secret(password), m_log), store));
}

// ---- Secret keys ----

bool ClsJavaKeyStore::addSecretKey(const XString& encoded, const XString& encoding, const XString& algorithm,
                                   const XString& alias, const XString& password, LogBase& log) {
    constexpr unsigned int kShortestKey = 4;
    LogContextExitor context(log, "addSecretKey");
    SecretBytes key;
    if (!key.appendEncoded(secret(encoded).getUtf8(), encoding.getUtf8(), m_log))
        return failWith(log, "Invalid encoded string.");
    if (key.getSize() < kShortestKey)
        return failWith(log, "Invalid secret key.", "The secret key has fewer than 4 bytes.");
    std::unique_ptr<JksSecretKey> entry(new (std::nothrow) JksSecretKey);
    if (!entry || !entry->m_alias.append(alias.getUtf8()) ||
        !entry->sealKey(secret(password), key, algorithm.getUtf8Sb(), log))
        return failWith(log, "Unable to seal key.");
    return keep(entry.release());
}

bool ClsJavaKeyStore::AddSecretKey(const XString& encoded, const XString& encoding, const XString& algorithm,
                                   const XString& alias, const XString& password) {
    MethodCall call(*this, "AddSecretKey");
    return call.ends(addSecretKey(encoded, encoding, algorithm, LowerCase(alias), password, m_log));
}

// ---- More certificates for chains ----

bool ClsJavaKeyStore::UseCertVault(ClsXmlCertVault& vault) {
    CertMgr* contents = vault.getCertMgr();
    MethodCall call(*this, "UseCertVault");
    return call.ends(addVault(contents, m_log));
}
