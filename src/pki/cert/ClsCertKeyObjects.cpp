// The members that give or take key objects and PFX files.

#include <memory>

#include "pki/cert/ClsCertCall.h"
#include "pki/keys/ClsPrivateKey.h"
#include "pki/keys/ClsPublicKey.h"
#include "pki/pkcs/Pkcs12.h"
#include "pki/pkcs/UnshroudedKey2.h"
#include "pki/x509/CertificateHolder.h"
#include "pki/x509/ZelvaneX509.h"

bool ClsCert::copyPrivateKey(_zvPublicKey& out, LogBase& log) const {
    if (!m_avoidWindowsPkAccess) m_cert->fetchPrivateKey(log);
    if (m_cert->getPrivateKey(out)) return true;
    if (m_avoidWindowsPkAccess)
        return failWith(log, "Avoiding Windows private key access because the AvoidWindowPkAccess property is true.");
    log.LogError("There is no private key with the certificate that can be exported.");
    if (m_cert->hasPkcs11Session() || m_cert->hasKnownPrivateKey(log))
        log.LogError("The private key is not exportable from the Windows protected store.");
    return false;
}

ClsPrivateKey* ClsCert::exportPrivateKey(LogBase& log) const {
    CritSecExitor lock(this);
    LogContextExitor context(log, "exportPrivateKey");
    _zvPublicKey key;
    return certOrLog(log) && copyPrivateKey(key, log) ? ClsPrivateKey::createFromKey(key, log) : nullptr;
}

ClsPublicKey* ClsCert::exportPublicKey(LogBase& log) const {
    CritSecExitor lock(this);
    LogContextExitor context(log, "exportPublicKey");
    _zvPublicKey key;
    return certOrLog(log) && m_cert->x509().loadPublicKey(key, log) ? ClsPublicKey::createFromKey(key, log) : nullptr;
}

bool ClsCert::setPrivateKey(ClsPrivateKey& key, LogBase& log) {
    _zvPublicKey copy;
    return key.toPrivateKey(copy) && setPrivateKey(copy, log);
}

bool ClsCert::exportToPfx(DataBuffer& out, const XString& password, bool includeChain, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "exportToPfx");
    out.clear();
    if (!certOrLog(log)) return false;
    ExtPtrArray chain;
    chain.m_ownsObjects = true;
    if (includeChain ? !constructCertChain(chain, log) : !CertificateHolder::appendNewCertHolder(m_cert, chain, log))
        return false;

    std::unique_ptr<UnshroudedKey2> key(UnshroudedKey2::createNewObject());
    Pkcs12 pkcs12;
    if (!key || !copyPrivateKey(key->key, log) || !key->generateLocalKeyId(log) ||
        !pkcs12.mergeAdditionalCerts(key.get(), chain, log))
        return false;
    return pkcs12.addUnshroudedKey(key.release(), log) && pkcs12.pkcs12ToDb(password, out, log);
}
