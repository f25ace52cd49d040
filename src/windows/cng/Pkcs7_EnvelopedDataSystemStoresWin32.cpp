#include "core/base/MethodCall.h"
#include "core/log/LogNull.h"
#include "pki/cms/Pkcs7_EnvelopedData.h"
#include "pki/store/SystemCerts.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"
#include "windows/cng/HeldKey.h"

// False when CNG has no such key. A block that doesn't decrypt leaves the content's key empty, and no trace in the log.
static bool decryptKey(const RecipientInfo& recipient, const Certificate& cert, DataBuffer& contentKey, LogBase& log) {
    const AlgorithmIdentifier& algorithm = recipient.m_keyAlgorithm;
    const bool isOaep = algorithm.m_oid.equals(AlgorithmIdentifier::kRsaOaepOid);
    if (!isOaep && !algorithm.m_oid.equals(AlgorithmIdentifier::kRsaOid)) return false;
    HeldKey key(cert, log);
    if (!key.openForDecrypting()) return false;
    LogNull silent;
    if (!key.decrypt({isOaep, algorithm.m_paddingHashId, &algorithm.m_oaepLabel}, recipient.m_encryptedKey, contentKey,
                     silent))
        contentKey.secureClear();
    return true;
}

bool Pkcs7_EnvelopedData::decrypt_nonExportable(SystemCerts& repository, DataBuffer& out, CertificateHolder** used,
                                                LogBase& log) const {
    LogContextExitor context(log, "decrypt_nonExportable");
    logRecipients(log);
    for (int i = 0; i < getNumRecipients(); ++i) {
        const CertificateId& id = recipientAt(i).m_cert;
        Certificate* cert = id.subjectKeyId.getSize()
                                ? repository.findBySubjectKeyId(id.subjectKeyId.getString(), log)
                                : repository.findCertificate(id.serialNumber.getString(), id.issuerCN.getString(),
                                                             id.issuerDN.getString(), log);
        SecretBytes contentKey;
        if (!cert || !SystemKeys::has(*cert, log) || !decryptKey(recipientAt(i), *cert, contentKey, log)) continue;
        if (used) *used = CertificateHolder::createFromCert(cert, log);
        return symmetricDecrypt(contentKey, out, log);
    }
    return failWith(log, "Failed to decrypt with non-exportable private key.");
}
