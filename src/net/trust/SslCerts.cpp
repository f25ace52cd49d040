/*
 * Three ways of loading a certificate end in buildFrom, which has the chain constructed and wraps
 * it in a shared object for the caller. The PFX and PEM variants load a file, add its content to
 * the caller's repository and need a certificate with its private key, the primary. The object
 * variant works on a temporary repository instead. Each step that fails gives null.
 */
#include "net/trust/SslCerts.h"

#include "core/base/ObjectOwner.h"
#include "pki/cert/ClsCert.h"
#include "pki/cert/ClsCertChain.h"
#include "pki/cert/SharedCertChain.h"
#include "pki/store/CertMgr.h"
#include "pki/store/CertMgrHolder.h"
#include "pki/store/SystemCerts.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"

static SharedCertChain* buildFrom(Certificate* cert, SystemCerts& repository, LogBase& log) {
    const bool includeRoot = !log.hasOption("TlsNoClientRootCert");
    ClsCertChain* chain = ClsCertChain::constructCertChain(cert, repository, false, includeRoot, log);
    return chain ? SharedCertChain::createWithRefcount1(chain) : nullptr;
}

// Takes the holder over.
static SharedCertChain* buildFromPrimary(CertificateHolder* primary, SystemCerts& repository, LogBase& log) {
    // The owner keeps the holder until this function returns, so the pointer from getCertPtr
    // serves buildFrom for its whole run.
    ObjectOwner owner;
    owner.m_object = primary;
    if (primary) return buildFrom(primary->getCertPtr(log), repository, log);
    log.LogError("There is no certificate with its private key: a client needs both.");
    return nullptr;
}

// The issuers that came with the certificate belong into the chain. They stay out of the caller's repository, where a
// root among them would be trusted for its peers too.
SharedCertChain* SslCerts::buildSslClientCertChain(ClsCert& cert, SystemCerts& repository, LogBase& log) {
    LogContextExitor context(log, "buildSslClientCertChain");
    SystemCertsHolder both;
    if (!both.getSystemCertsPtr()) return nullptr;
    // Held up to the return, because buildFrom still uses the certificate that belongs to cert.
    CritSecExitor lock(&cert);
    if (!cert.getCertificateDoNotDelete()) log.LogError("No certificate");
    both.mergeSysCerts(cert, log);
    // Copies from the caller's repository into the temporary one, not the other way round.
    both.getSystemCertsPtr()->mergeSysCerts(repository, log);
    return buildFrom(cert.getCertificateDoNotDelete(), *both.getSystemCertsPtr(), log);
}

SharedCertChain* SslCerts::buildSslClientCertChainPfx(const XString& path, const XString& password,
                                                      SystemCerts& repository, LogBase& log) {
    LogContextExitor context(log, "buildSslClientCertChainPfx");
    DataBuffer pfx;
    CertificateHolder* primary = nullptr;
    // A PFX without a private key may leave primary null, which buildFromPrimary reports.
    if (!pfx.loadFileX(path, log) || !repository.addPfxSource(pfx, password.getUtf8(), &primary, log)) return nullptr;
    return buildFromPrimary(primary, repository, log);
}

SharedCertChain* SslCerts::buildSslClientCertChainPem(const XString& path, const XString& password,
                                                      SystemCerts& repository, LogBase& log) {
    LogContextExitor context(log, "buildSslClientCertChainPem");
    CertMgrHolder holder;
    CertMgr* vault = holder.getCreateCertMgr();
    CertificateHolder* primary = nullptr;
    if (!vault || !vault->importPemFile2(path, password.getUtf8(), &primary, log)) return nullptr;
    // Must come before the chain is built, as buildFrom looks for issuers in the repository.
    repository.addCertVault(vault, log);
    return buildFromPrimary(primary, repository, log);
}
