// The members that take or give certificates.
#include "net/socket/ClsSocketCall.h"
#include "net/trust/SslCerts.h"
#include "pki/cert/ClsCert.h"
#include "pki/cert/SharedCertChain.h"
#include "pki/x509/Certificate.h"

bool ClsSocket::InitSslServer(ClsCert& cert) {
    Call call(*this, "InitSslServer");
    call->m_settings.isSslServer = call->initSslServer(cert, call.log);
    return call.finish(call->m_settings.isSslServer);
}

static bool hasPrivateKey(ClsCert& cert, LogBase& log) {
    const Certificate* const certificate = cert.getCertificateDoNotDelete();
    if (!certificate) return failWith(log, "No certificate.");
    int bits = 0;
    log.LogDataLong("certKeyType", certificate->getCertKeyType(bits, log));
    DataBuffer key;
    key.m_secure = true;
    const bool hasKey = certificate->fetchPrivateKey(log) && certificate->getPrivateKeyAsDER_noCryptoAPI(key, log);
    log.LogDataLong("bHasPrivKeyInMemory", hasKey);
    if (!hasKey) log.LogError("No private key.");
    return hasKey;
}

bool ClsSocket::initSslServer(ClsCert& cert, LogBase& log) {
    if (!hasPrivateKey(cert, log) || !getSystemCertsPtr()) return false;
    mergeSysCerts(cert, log);
    const ClsRef<SharedCertChain> chain(SslCerts::buildSslClientCertChain(cert, *getSystemCertsPtr(), log));
    if (!chain) return failWith(log, "Unable to build server certificate chain.");
    log.LogDataLong("serverCertChainLen", chain->get_NumCerts());

    checkDeleteDisconnected(false, log);
    if (!connection()) log.LogInfo("Creating internal socket...");
    if (!checkCreate(log)) return false;
    const ClsRef<Socket2> held = connection();
    const bool isConnected = held->isSock2Connected(true, log);
    log.LogInfo(isConnected ? "Socket is already connected." : "Socket not yet connected.");
    if (!held->InitSslServer(chain.get(), log)) return false;
    if (!isConnected) m_settings.ssl = true;

    if (m_acceptableCaDns.getSize() > 0) log.LogDataLong("numAcceptableCAs", m_acceptableCaDns.getSize());
    for (int i = 0; i < m_acceptableCaDns.getSize(); ++i) {
        log.LogData("acceptableCA_DN", m_acceptableCaDns.strAt(i));
        if (!held->AddSslAcceptableClientCaDn(m_acceptableCaDns.strAt(i))) return false;
    }
    return true;
}

ClsCert* ClsSocket::wrapCertificate(Call& call, Certificate* certificate) {
    ClsCert* const cert = certificate ? ClsCert::createFromCert(certificate, call.log) : nullptr;
    if (cert) cert->setSystemCerts(getSystemCertsPtr());
    if (!cert) call.log.LogError("The connection has no such certificate: perhaps it has no TLS.");
    return call.finish(cert);
}

static constexpr char kNoConnection[] = "There is no connection, or it was refused.";

ClsCert* ClsSocket::GetSslServerCert() {
    Call call(*this, "GetSslServerCert");
    const ClsRef<Socket2> held = call->connection();
    if (!held) call.log.LogError(kNoConnection);
    return call->wrapCertificate(call,
                                 held ? held->getRemoteServerCerts(call->getSystemCertsPtr(), &call.log) : nullptr);
}

ClsCert* ClsSocket::GetMyCert() {
    Call call(*this, "GetMyCert");
    const ClsRef<Socket2> held = call->connection();
    if (!held) call.log.LogError(kNoConnection);
    return call->wrapCertificate(call, held ? held->GetLocalSslServerCert(call.log) : nullptr);
}

ClsCert* ClsSocket::GetReceivedClientCert(int index) {
    Call call(*this, "GetReceivedClientCert", nullptr, Call::kOnItself);
    const ClsRef<Socket2> held = connection();
    if (!held) call.log.LogError(kNoConnection);
    const ClsRef<Certificate> certificate(held ? held->getReceivedClientCert(index, call.log) : nullptr);
    return wrapCertificate(call, certificate.get());
}
