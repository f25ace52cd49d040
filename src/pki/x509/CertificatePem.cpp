#include "pki/keys/ClsPem.h"
#include "pki/store/SystemCerts.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/PrivateKeysById.h"

bool Certificate::setPrivateKeyPem(XString& pem, LogBase& log) {
    pem.setSecureX(true);
    _zvPublicKey key;
    if (!pem.isEmpty()) key.loadPem(true, pem, log);
    return setPrivateKeyFromObj(key, log);
}

Certificate* Certificate::createFromPemBundle(const char* text, unsigned int n, SystemCerts* repository, LogBase& log) {
    StringBuffer terminated;
    terminated.setSecureBuf(true);
    ClsPem pem;
    if (terminated.appendN(text, n) && pem.loadPem(terminated.getString(), XString(), nullptr, log))
        return createFromPemMultiple(pem, repository, log);
    log.LogError("Failed to load PEM");
    return nullptr;
}

Certificate* Certificate::createFromPemMultiple(ClsPem& pem, SystemCerts* repository, LogBase& log) {
    LogContextExitor context(log, "createFromPemMultiple");
    PrivateKeysById keys;
    log.LogDataLong("numKeys", pem.get_NumPrivateKeys());
    if (!keys.addAll(pem, log)) return nullptr;
    log.LogDataLong("numCerts", pem.get_NumCerts());
    if (pem.get_NumCerts() == 0) log.LogError("The PEM has no certificate.");

    const Certificate* primary = nullptr;
    const _zvPublicKey* primaryKey = nullptr;
    XString subject;
    for (int i = 0; i < pem.get_NumCerts(); ++i) {
        Certificate* cert = pem.getCertificate(i, log);
        if (!cert) continue;
        cert->getSubjectDN(subject, log);
        log.LogDataX("subjectDN", subject);
        const _zvPublicKey* key = keys.keyOf(cert->x509(), log);
        if (key && cert->setPrivateKeyFromObj(*key, log)) log.LogDataX("hasPrivateKey", subject);
        if (repository) repository->addCertificate(cert, log);
        // The first one with a key, else the first, which in a chain is its owner's.
        if (primaryKey || (primary && !key)) continue;
        primary = cert;
        primaryKey = key;
    }
    Certificate* result = primary ? createFromZelvaneX509_2(primary->getX509Ptr()) : nullptr;
    if (!result) return nullptr;
    if (primaryKey) result->setPrivateKeyFromObj(*primaryKey, log);
    result->getSubjectDN(subject, log);
    log.LogDataX("primaryCertDN", subject);
    return result;
}
