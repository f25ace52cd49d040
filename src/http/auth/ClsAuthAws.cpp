#include "http/auth/ClsAuthAws.h"

#include <new>

#include "core/base/MethodCall.h"
#include "http/s3/PresignedUrl.h"
#include "http/ServiceHosts.h"
#include "http/signing/_zvAwsS3.h"

ClsAuthAws* ClsAuthAws::createNewCls() { return new (std::nothrow) ClsAuthAws; }

void ClsAuthAws::to_zvAwsS3(_zvAwsS3& engine) const {
    CritSecExitor lock(this);
    engine.accessKey.setString(m_accessKey.getUtf8());
    engine.secretKey.setString(m_secretKey.getUtf8());
    engine.signatureVersion = m_signatureVersion;
    engine.region.setString(m_region.getUtf8());
    engine.service.setString(m_serviceName.getUtf8());
}

bool ClsAuthAws::isS3() const {
    CritSecExitor lock(this);
    return m_serviceName.equalsIgnoreCaseUsAscii("s3");
}

bool ClsAuthAws::isAlibaba(const char* host) { return ServiceHosts::isOf(ServiceHosts::kAlibabaStorage, host); }

bool ClsAuthAws::GenPresignedUrl(const XString& verb, bool https, const XString& domain, const XString& path,
                                 int numSeconds, const XString& service, XString& out) {
    MethodCall call(*this, "GenPresignedUrl");
    m_log.LogDataX("domain", domain);
    m_log.LogDataX("path", path);
    m_log.LogDataX("awsService", service);
    _zvAwsS3 signer;
    to_zvAwsS3(signer);
    signer.service.setString(service.getUtf8());
    return call.ends(appendPresignedUrl({verb.getUtf8(), https, domain.getUtf8(), path.getUtf8(), numSeconds}, signer,
                                        emptiedText(out), m_log));
}
