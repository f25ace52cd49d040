// The one member of the chain that asks an object of a higher floor.

#include "core/base/MethodCall.h"
#include "net/trust/ClsTrustedRoots.h"
#include "pki/cert/ClsCertChain.h"
#include "pki/x509/Certificate.h"

bool ClsCertChain::IsRootTrusted(ClsTrustedRoots& roots) {
    MethodCall call(*this, "IsRootTrusted");
    const Certificate* last = lastCert(m_log);
    XString subject;
    if (!last || !last->getSubjectDN_noTags(subject, m_log)) return false;
    m_log.LogDataX("rootSubjectDN", subject);
    const bool trusted = roots.containsRoot(*last, m_log);
    m_log.LogDataBool("trusted", trusted);
    return trusted;
}
