#include <zelvane/ZvSettings.h>

#include <memory>

#include "asn1/Asn1Build.h"
#include "asn1/BerSlice.h"
#include "core/containers/ExtPtrArray.h"
#include "core/log/FailWith.h"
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

bool bulkEncryptData(_zvDataSource& source, long long size, const AlgorithmIdentifier& algorithm, const DataBuffer& key,
                     DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "bulkEncryptData");
    _zvSymSettings settings;
    const std::unique_ptr<_zvCrypt> cipher(algorithm.getByAlgorithmIdentifier(settings, false, log));
    if (!cipher || !settings.m_secretKey.append(key)) return false;
    if (size < 0 || !DerFrame::reserve(static_cast<uint64_t>(size), out))
        return failWith(log, "The data is too large for an envelope.");
    if (size == 0) {
        // Nothing is encrypted to nothing, but readers want the padding.
        DataBuffer padding;
        if (cipher->m_blockSize > 1) padding.padForEncryption(_zvSymSettings::kPkcs7, cipher->m_blockSize);
        if (!cipher->encryptAll(settings, padding, out, log)) return false;
        return out.resize(padding.getSize());
    }
    OutputDataBuffer sink(&out);
    _zvIoParams params(nullptr);
    const uint64_t before = source.getByteCount64();
    if (!cipher->encryptSourceToOutput(settings, source, size, sink, params, log)) return false;
    return source.getByteCount64() - before == static_cast<uint64_t>(size) || failWith(log, "The data ends too early.");
}

unsigned int contentKeySize(int cipher, int keyBits) {
    constexpr int kDesKeySize = 8, kLongestRc4Key = 256;
    if (cipher == _zvCrypt::kDes && keyBits == 40) return kDesKeySize;
    return keyBits > 0 && keyBits / 8 <= kLongestRc4Key ? static_cast<unsigned int>(keyBits / 8) : 0;
}

}  // namespace

bool Pkcs7::createPkcs7Enveloped(_zvDataSource& source, long long sourceSize, bool closeSource, const Enveloping& how,
                                 const ExtPtrArray& recipientCerts, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "createPkcs7Enveloped");
    out.clear();
    if (SystemMessages::takesEncrypting(log)) return SystemMessages::encrypt(source, recipientCerts, out, log);
    if (!CryptDefs::isCipher(how.cipher, how.keyBits, log)) return false;
    AlgorithmIdentifier algorithm;
    const int cipher = CryptDefs::cipherOf(how.cipher);
    const int keyBits = cipher == _zvCrypt::kDes && how.keyBits != 40 ? 192 : how.keyBits;
    const unsigned int keySize =
        algorithm.fillAlgorithmIdentifier(cipher, keyBits, log) ? contentKeySize(cipher, algorithm.m_keyBits) : 0;
    if (!keySize) return failWith(log, "Unsupported PKCS7 encryption algorithm");
    if (log.m_verboseLogging) algorithm.logAlgorithm(log);

    DataBuffer contentKey, recipients;
    contentKey.m_secure = true;
    if (!ZelvaneRand::randomBytes2(keySize, contentKey, log) ||
        !buildRecipientInfos(contentKey, recipientCerts, how, recipients, log))
        return failWith(log, "Failed to build PKCS7 enveloped.");
    if (!bulkEncryptData(source, sourceSize, algorithm, contentKey, out, log)) {
        out.clear();
        return failWith(log, "Symmetric encryption of data failed.");
    }
    log.LogDataUint32("symmetricEncryptedDataSize", out.getSize());
    if (closeSource) source.disposeSrc();

    DerFrame frame(out);
    if (ZvSettings::m_usePkcsConstructedEncoding) {
        frame.wrapOctets(true).wrap(BerSlice::constructedTag(0));
    } else {
        frame.wrap(BerSlice::primitiveTag(0));
    }
    frame.prepend(algorithm.generateEncryptAsn(log)).prepend(Asn1::newOid(CmsOid::kData)).wrap(BerSlice::kSequence);
    frame.prepend(recipients.getData2(), recipients.getSize()).prepend(Asn1::newInteger(0)).wrap(BerSlice::kSequence);
    return frame.wrapContentInfo(CmsOid::kEnvelopedData).finish() || failWith(log, "Failed to build PKCS7 enveloped.");
}
