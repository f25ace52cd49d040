// The client certificate.
#include "core/base/MethodCall.h"
#include "net/options/_clsTls.h"
#include "net/trust/SslCerts.h"
#include "pki/cert/ClsCert.h"
#include "pki/cert/SharedCertChain.h"

bool _clsTls::installClientCertChain(SharedCertChain* built) {
    m_clientCertChain.reset(built);
    if (built) afterInstallNewClientCert(mlog());
    logSuccessFailure(built != nullptr);
    return built != nullptr;
}

bool _clsTls::SetSslClientCert(ClsCert& cert) {
    MethodCall call(*this, "SetSslClientCert");
    {
        CritSecExitor certLock(&cert);
        mergeSysCerts(cert, mlog());
    }
    SystemCerts* repository = getSystemCertsPtr();
    return installClientCertChain(repository ? SslCerts::buildSslClientCertChain(cert, *repository, mlog()) : nullptr);
}

bool _clsTls::SetSslClientCertPem(const XString& pemPath, XString& password) {
    MethodCall call(*this, "SetSslClientCertPem");
    password.setSecureX(true);
    SystemCerts* repository = getSystemCertsPtr();
    return installClientCertChain(
        repository ? SslCerts::buildSslClientCertChainPem(pemPath, password, *repository, mlog()) : nullptr);
}

bool _clsTls::SetSslClientCertPfx(const XString& pfxPath, XString& password) {
    MethodCall call(*this, "SetSslClientCertPfx");
    mlog().LogDataX("path", pfxPath);
    password.setSecureX(true);
    SystemCerts* repository = getSystemCertsPtr();
    return installClientCertChain(
        repository ? SslCerts::buildSslClientCertChainPfx(pfxPath, password, *repository, mlog()) : nullptr);
}
