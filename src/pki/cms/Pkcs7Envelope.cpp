#include <zelvane/ZvSettings.h>

#include <memory>

#include "asn1/Asn1Build.h"
#include "asn1/BerSlice.h"
#include "core/containers/ExtPtrArray.h"
#include "core/log/LogContextExitor.h"
#include "core/streams/_zvDataSource.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/OutputDataBuffer.h"
#include "crypto/cipher/_zvCrypt.h"
#include "crypto/CryptDefs.h"
#include "crypto/random/ZelvaneRand.h"
#include "pki/cms/CmsOid.h"
#include "pki/cms/DerFrame.h"
#include "pki/cms/Pkcs7.h"
#include "pki/cms/signer/CertificateId.h"
#include "pki/pkcs/AlgorithmIdentifier.h"
#include "pki/system/SystemMessages.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"
#include "publickey/rsa/Rsa2.h"
#include "publickey/rsa/RsaExponent.h"

namespace {

bool loadRsaKey(const Certificate& cert, _zvPublicKey& key, LogBase& log) {
    int bits;
    if (cert.getCertKeyType2(bits, key, log) == _zvPublicKey::kRsa) return true;
    XString subject;
    cert.getSubjectDN(subject, log);
    log.LogError("This certificate is not RSA-based.  Only RSA certificates can be used for encryption.");
    log.LogDataX("certDN", subject);
    log.LogData("certKeyType", key.keyTypeStr());
    return false;
}

Asn1* buildOneRecipientInfo(const DataBuffer& contentKey, const Certificate& cert, const Pkcs7::Enveloping& how,
                            LogBase& log) {
    LogContextExitor context(log, "buildOneRecipientInfo");
    _zvPublicKey key;
    if (!loadRsaKey(cert, key, log)) return nullptr;
    DataBuffer encryptedKey;
    if (!Rsa2::padAndEncrypt(contentKey.getData2(), contentKey.getSize(), nullptr, 0, how.oaepHash, how.oaepMgfHash,
                             how.useV15 ? Rsa2::kPkcs15 : Rsa2::kOaep, *key.getRsaKey_careful(), RsaExponent::kPublic,
                             true, encryptedKey, log)) {
        log.LogInfo("Failed to RSA encrypt symmetric key.");
        return nullptr;
    }
    AlgorithmIdentifier algorithm;
    algorithm.m_oid.setString(how.useV15 ? AlgorithmIdentifier::kRsaOid : AlgorithmIdentifier::kRsaOaepOid);
    algorithm.m_paddingHashId = how.oaepHash;
    algorithm.m_mgfHashId = how.oaepMgfHash;
    return sequenceOf({Asn1::newInteger(0), CertificateId::createIssuerAndSerialNumber(cert.x509()),
                       algorithm.generateEncryptAsn(log), octetsOf(encryptedKey)});
}

// Every recipient is tried, so that the log names all that can't be served.
bool buildRecipientInfos(const DataBuffer& contentKey, const ExtPtrArray& certs, const Pkcs7::Enveloping& how,
                         DataBuffer& set, LogBase& log) {
    DerFrame frame(set);
    for (int i = 0; i < certs.getSize(); ++i) {
        if (!certs.elementAt(i)) continue;
        const Certificate* cert = CertificateHolder::getNthCert(certs, i, log);
        Asn1* recipient = cert ? buildOneRecipientInfo(contentKey, *cert, how, log) : nullptr;
        if (!recipient) log.LogError("Failed to build RecipientInfo ASN.1");
        frame.append(recipient);
    }
    const bool hasAny = !set.empty();
    return frame.wrap(BerSlice::kSet).finish() && (hasAny || failWith(log, "There is no recipient."));
}

unsigned int contentKeySize(int cipher, int keyBits) {
    constexpr int kDesKeySize = 8, kLongestRc4Key = 256;
    if (cipher == _zvCrypt::kDes && keyBits == 40) return kDesKeySize;
    return keyBits > 0 && keyBits / 8 <= kLongestRc4Key ? static_cast<unsigned int>(keyBits / 8) : 0;
}

// What an envelope has beside its content.
class Envelope {
  public:
    bool prepare(const Pkcs7::Enveloping& how, const ExtPtrArray& recipientCerts, LogBase& log);
    bool encrypt(_zvDataSource& source, long long size, _zvOutput& out, _zvIoParams& params, LogBase& log);
    uint64_t encryptedSize(uint64_t size) const {
        const uint64_t block = m_cipher->m_blockSize;
        return block > 1 ? (size / block + 1) * block : size;
    }
    bool closeAround(DerFrame& content, LogBase& log);

  private:
    AlgorithmIdentifier m_algorithm;
    DataBuffer m_recipients;
    std::unique_ptr<_zvCrypt> m_cipher;
    _zvSymSettings m_settings;
};

bool Envelope::prepare(const Pkcs7::Enveloping& how, const ExtPtrArray& recipientCerts, LogBase& log) {
    if (!CryptDefs::isCmsCipher(how.cipher, log)) return false;
    int keyBits = how.keyBits;
    const int cipher = CryptDefs::cmsCipherOf(how.cipher, keyBits);
    if (cipher == _zvCrypt::kDes && keyBits != 40) keyBits = 192;
    const unsigned int keySize =
        m_algorithm.fillAlgorithmIdentifier(cipher, keyBits, log) ? contentKeySize(cipher, m_algorithm.m_keyBits) : 0;
    if (!keySize) return failWith(log, "Unsupported PKCS7 encryption algorithm");
    if (log.m_verboseLogging) m_algorithm.logAlgorithm(log);

    m_cipher.reset(m_algorithm.getByAlgorithmIdentifier(m_settings, false, log));
    return (m_cipher && ZelvaneRand::randomBytes2(keySize, m_settings.m_secretKey, log) &&
            buildRecipientInfos(m_settings.m_secretKey, recipientCerts, how, m_recipients, log)) ||
           failWith(log, "Failed to build PKCS7 enveloped.");
}

bool Envelope::encrypt(_zvDataSource& source, long long size, _zvOutput& out, _zvIoParams& params, LogBase& log) {
    LogContextExitor context(log, "bulkEncryptData");
    if (size == 0) {  // a source of nothing is encrypted to nothing, but readers want the padding
        DataBuffer padding;
        return m_cipher->encryptAll(m_settings, DataBuffer(), padding, log) && out.writeDb(padding, params, log);
    }
    const uint64_t before = source.getByteCount64();
    if (!m_cipher->encryptSourceToOutput(m_settings, source, size, out, params, log))
        return failWith(log, "Symmetric encryption of data failed.");
    return source.getByteCount64() - before == static_cast<uint64_t>(size) || failWith(log, "The data ends too early.");
}

bool Envelope::closeAround(DerFrame& content, LogBase& log) {
    content.prepend(m_algorithm.generateEncryptAsn(log))
        .prepend(Asn1::newOid(CmsOid::kData))
        .wrap(BerSlice::kSequence)
        .prepend(m_recipients.getData2(), m_recipients.getSize())
        .prepend(Asn1::newInteger(0))
        .wrap(BerSlice::kSequence);
    return content.wrapContentInfo(CmsOid::kEnvelopedData).finish() ||
           failWith(log, "Failed to build PKCS7 enveloped.");
}

}  // namespace

bool Pkcs7::createPkcs7Enveloped(_zvDataSource& source, long long sourceSize, bool closeSource, const Enveloping& how,
                                 const ExtPtrArray& recipientCerts, DataBuffer& out, LogBase& log) {
    out.clear();
    if (sourceSize > 0) DerFrame::reserve(static_cast<uint64_t>(sourceSize), out);
    OutputDataBuffer sink(&out);
    _zvIoParams params(nullptr);
    if (!writePkcs7Enveloped(source, sourceSize, how, recipientCerts, sink, params, log)) {
        out.clear();
        return false;
    }
    if (closeSource) source.disposeSrc();
    return true;
}

bool Pkcs7::writePkcs7Enveloped(_zvDataSource& source, long long sourceSize, const Enveloping& how,
                                const ExtPtrArray& recipientCerts, _zvOutput& out, _zvIoParams& params, LogBase& log) {
    constexpr long long kLargest = UINT32_MAX - 65536;  // nobody could open more
    LogContextExitor context(log, "createPkcs7Enveloped");
    if (sourceSize < 0 || sourceSize > kLargest) return failWith(log, "The data is too large for an envelope.");
    DataBuffer head;  // or all of it
    if (SystemMessages::takesEncrypting(log))
        return SystemMessages::encrypt(source, recipientCerts, head, log) && out.writeDb(head, params, log);
    Envelope envelope;
    if (!envelope.prepare(how, recipientCerts, log)) return false;
    if (ZvSettings::m_usePkcsConstructedEncoding) {
        OutputDataBuffer content(&head);
        if (!envelope.encrypt(source, sourceSize, content, params, log)) return false;
        DerFrame frame(head);
        frame.wrapOctets(true).wrap(BerSlice::constructedTag(0));
        return envelope.closeAround(frame, log) && out.writeDb(head, params, log);
    }
    const uint64_t encryptedSize = envelope.encryptedSize(static_cast<uint64_t>(sourceSize));
    log.LogDataInt64("symmetricEncryptedDataSize", static_cast<int64_t>(encryptedSize));
    DerFrame frame(head, encryptedSize);
    return envelope.closeAround(frame.wrap(BerSlice::primitiveTag(0)), log) && out.writeDb(head, params, log) &&
           envelope.encrypt(source, sourceSize, out, params, log);
}
