/*
 * Opens an envelope with a key from a CertMgr. unEnvelope1 has findMatchingPrivateKey go through
 * the recipients for the first one whose key the vault holds, then passes recipient and key to
 * open, which all such ways of opening share.
 */
#include "core/log/LogContextExitor.h"
#include "pki/cms/Pkcs7_EnvelopedData.h"
#include "pki/store/CertMgr.h"

const RecipientInfo* Pkcs7_EnvelopedData::findMatchingPrivateKey(CertMgr& vault, DataBuffer& keyDer,
                                                                 DataBuffer& certDer, LogBase& log) const {
    LogContextExitor context(log, "findMatchingPrivateKey");
    log.LogDataLong("NumRecipientInfos", getNumRecipients());
    for (int i = 0; i < getNumRecipients(); ++i) {
        const CertificateId& id = recipientAt(i).m_cert;
        if (id.subjectKeyId.getSize()) {
            if (!vault.findPrivateKeyBySubjectKeyId(id.subjectKeyId.getString(), keyDer, log)) continue;
            // The result isn't checked: the key alone is enough to decrypt, so a certificate that
            // can't be found doesn't stop the search from succeeding.
            vault.findCertDerBySubjectKeyId(id.subjectKeyId.getString(), certDer, log);
        } else {
            if (!vault.findPrivateKey(id.serialNumber.getString(), id.issuerCN.getString(), keyDer, log)) continue;
            vault.findCertDer(id.serialNumber.getString(), id.issuerCN.getString(), certDer, log);
            log.LogDataSb("RecipientCertSerialNum", id.serialNumber);
            log.LogDataSb("RecipientCertIssuerCN", id.issuerCN);
        }
        log.LogInfo("Found matching private key");
        return &recipientAt(i);
    }
    return nullptr;
}

bool Pkcs7_EnvelopedData::unEnvelope1(CertMgr& vault, DataBuffer& out, DataBuffer& certDer, LogBase& log) const {
    LogContextExitor context(log, "UnEnvelope");
    DataBuffer keyDer;
    keyDer.m_secure = true;
    // Keeps a certificate from an earlier call from being taken for this recipient's.
    certDer.clear();
    if (const RecipientInfo* recipient = findMatchingPrivateKey(vault, keyDer, certDer, log))
        return open(*recipient, keyDer, out, log);
    // Together with the recipients that noKeyFound lists, this shows which side lacks the match.
    if (log.m_verboseLogging) vault.logCertsWithPrivateKeys(log);
    return noKeyFound(log);
}
