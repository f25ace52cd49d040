/*
 * Reads an EnvelopedData and decrypts its content with a recipient's RSA key. After load has
 * filled the recipients, the content algorithm and the ciphertext, an unEnvelope method picks a
 * recipient and a private key and hands both to open. That recovers the content key and passes it
 * to symmetricDecrypt, which lets decryptContent do the cipher work. The opening methods are const
 * and work on what load stored, so load has to succeed first. A failed RSA step isn't reported
 * where it happens but travels on as an empty content key.
 */
#include "pki/cms/Pkcs7_EnvelopedData.h"

#include <memory>
#include <new>

#include "asn1/Asn1.h"
#include "asn1/BerSlice.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "core/streams/_zvOutput.h"
#include "crypto/cipher/_zvCrypt.h"
#include "crypto/random/ZelvaneRand.h"
#include "pki/store/SystemCerts.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/rsa/Rsa2.h"
#include "publickey/rsa/RsaExponent.h"

// ---- Reading ----

bool RecipientInfo::load(const BerSlice& recipientInfo, LogBase& log) {
    LogContextExitor context(log, "RecipientInfo");
    // The parts are the version, the recipient's identifier, the key algorithm and the encrypted
    // key. Part 3 being the last rules out both missing and surplus parts.
    if (!recipientInfo.part(3).isLast()) return failWith(log, "Expected 4 parts in RecipientInfo");
    if (!m_cert.load(recipientInfo.part(1), log)) return failWith(log, "Failed to load issuer/serial ASN.1");
    logCertificate(log);
    const BerSlice algorithm = recipientInfo.part(2);
    if (!m_keyAlgorithm.loadAlgIdDer(algorithm.data(), algorithm.size(), log))
        return failWith(log, "Failed to load the algorithm identifier.");
    if (!recipientInfo.part(3).getOctets(m_encryptedKey) || m_encryptedKey.empty())
        return failWith(log, "The encrypted key is missing.");
    log.LogDataUint32("encryptedKeyNumBytes", m_encryptedKey.getSize());
    return true;
}

void RecipientInfo::logCertificate(LogBase& log) const {
    // A recipient is named either by a key identifier or by issuer and serial number. A non-empty
    // subjectKeyId tells which, here and in the searches for a key.
    if (m_cert.subjectKeyId.getSize()) return log.LogDataSb("subjectKeyIdentifier", m_cert.subjectKeyId);
    log.LogDataSb("certSerialNumber", m_cert.serialNumber);
    log.LogDataSb("certIssuerCN", m_cert.issuerCN);
    log.LogDataSb("certIssuerDN", m_cert.issuerDN);
}

bool Pkcs7_EnvelopedData::load(const BerSlice& envelopedData, bool borrow, LogBase& log) {
    LogContextExitor context(log, "Pkcs7_EnvelopedData");
    BerSlice recipients = envelopedData.as(BerSlice::kSequence).part(1);
    if (recipients.is(BerSlice::constructedTag(0))) recipients = recipients.next();  // behind the originator
    // A wrong tag on the way yields an empty slice, so the one test below covers the SET of
    // recipients and the EncryptedContentInfo behind it.
    const BerSlice info = recipients.as(BerSlice::kSet).next().as(BerSlice::kSequence);
    if (!info) return failWith(log, "No EncryptedContentInfo found.");
    const BerSlice algorithm = info.part(1), content = algorithm.next();
    if (!content.isLast()) return failWith(log, "EncryptedContentInfo not complete.");
    if (!m_contentAlgorithm.loadAlgIdDer(algorithm.data(), algorithm.size(), log))
        return failWith(log, "Invalid or unsupported AlgorithmIdentifier");
    // Constructed octets lie in pieces with headers between them, so they have to be joined in a
    // copy even when borrowing is allowed.
    const bool inOnePiece = borrow && !content.isConstructed();
    if (inOnePiece) m_encryptedContent.borrowData(content.content(), content.contentSize());
    // Besides the usual tag [0], a plain OCTET STRING is accepted. The borrowed case needs no
    // getOctets, because the slice's content already is the ciphertext.
    if (!(content.isContext(0) || content.tag() == Asn1::kOctetString) ||
        !(inOnePiece || content.getOctets(m_encryptedContent)))
        return failWith(log, "Unrecognized encrypted content ASN.1");
    return loadRecipients(recipients, log) || failWith(log, "Some RecipientInfos are not valid.");
}

bool Pkcs7_EnvelopedData::loadRecipients(const BerSlice& set, LogBase& log) {
    log.LogDataLong("numRecipients", set.numParts());
    BerSlice element = set.first();
    for (; element; element = element.next()) {
        // RSA recipients are an untagged SEQUENCE, while the other kinds have context-specific
        // tags. They count in numRecipients above but not in getNumRecipients.
        if (element.asnClass() == Asn1::kContextSpecific) continue;
        auto* recipient = new (std::nothrow) RecipientInfo;
        // The array owns a recipient only once appendObject has succeeded. Until then each way out
        // has to delete it.
        if (!recipient || !recipient->load(element, log) || !m_recipients.appendObject(recipient)) {
            delete recipient;
            return false;
        }
    }
    // The loop ends at a damaged element as it does at the end of the set, so the two are told
    // apart here. Requiring one recipient is what lets unEnvelope2 take the last one without
    // asking.
    return !element.isDamaged() &&
           (getNumRecipients() > 0 ||
            failWith(log,
                     "It was encrypted for elliptic-curve keys or passwords. Only RSA keys of recipients are "
                     "supported."));
}

void Pkcs7_EnvelopedData::logRecipients(LogBase& log) const {
    log.LogDataLong("numRecipientInfos", getNumRecipients());
    for (int i = 0; i < getNumRecipients(); ++i) {
        LogContextExitor context(log, "recipientInfo");
        recipientAt(i).logCertificate(log);
        recipientAt(i).m_keyAlgorithm.logAlgorithm(log);
        log.LogDataUint32("szEncryptedKey", recipientAt(i).m_encryptedKey.getSize());
    }
}

// ---- Finding the recipient ----

bool Pkcs7_EnvelopedData::noKeyFound(LogBase& log) const {
    log.LogError("No certificate with private key found. None of the recipients' certificates is among those given.");
    if (log.m_verboseLogging) logRecipients(log);
    return false;
}

// Tries the recipients in the order of the message and returns the first whose private key the
// repository finds. keyOnToken is written only when none was found; on success the caller's value
// stays as it was.
const RecipientInfo* Pkcs7_EnvelopedData::findMatchingPrivateKeyFromSysCerts(SystemCerts& repository,
                                                                             DataBuffer& keyDer, DataBuffer& certDer,
                                                                             bool& keyOnToken, LogBase& log) const {
    LogContextExitor context(log, "findMatchingPrivateKeyFromSysCerts");
    log.LogDataLong("numRecipientInfos", getNumRecipients());
    bool anyOnToken = false;
    for (int i = 0; i < getNumRecipients(); ++i) {
        LogContextExitor recipientContext(log, "RecipientInfo");
        recipientAt(i).logCertificate(log);
        const CertificateId& id = recipientAt(i).m_cert;
        bool onToken = false;
        if (id.subjectKeyId.getSize()
                ? repository.findPrivateKeyBySubjectKeyId(id.subjectKeyId.getString(), keyDer, &certDer, onToken, log)
                : repository.findPrivateKey(id.serialNumber.getString(), id.issuerCN.getString(),
                                            id.issuerDN.getString(), keyDer, &certDer, onToken, log))
            return &recipientAt(i);
        // Gathered over the recipients, so that a later one without a token doesn't wipe out what
        // an earlier one reported.
        anyOnToken = anyOnToken || onToken;
    }
    keyOnToken = anyOnToken;
    return nullptr;
}

bool Pkcs7_EnvelopedData::unEnvelope_encrypted(SystemCerts& repository, DataBuffer& out, DataBuffer& certDer,
                                               bool& keyOnToken, LogBase& log) const {
    LogContextExitor context(log, "unEnvelope_encrypted");
    DataBuffer keyDer;
    keyDer.m_secure = true;
    const RecipientInfo* recipient = findMatchingPrivateKeyFromSysCerts(repository, keyDer, certDer, keyOnToken, log);
    return recipient ? open(*recipient, keyDer, out, log) : noKeyFound(log);
}

// DER puts a 00 octet before a serial number whose top bit is set, and some callers leave it out.
// With it removed, "00A1B2" and "A1B2" both give "A1B2". The result points into serialHex and is
// valid only as long as that is.
static const char* withoutSignOctet(const StringBuffer& serialHex) {
    return serialHex.getString() + (serialHex.beginsWith("00") ? 2 : 0);
}

const RecipientInfo* Pkcs7_EnvelopedData::findMatchingRecipientInfo(const StringBuffer& serialHex,
                                                                    const StringBuffer& issuerCN, LogBase& log) const {
    LogContextExitor context(log, "findMatchingRecipientInfo");
    const StringBuffer wanted(withoutSignOctet(serialHex));
    log.LogDataSb("NeedSerial", wanted);
    log.LogDataSb("NeedIssuerCN", issuerCN);
    log.LogDataLong("NumRecipientInfos", getNumRecipients());
    for (int i = 0; i < getNumRecipients(); ++i) {
        const CertificateId& id = recipientAt(i).m_cert;
        // Hex digits may differ in case, but the issuer's common name has to be equal to the
        // letter.
        if (!wanted.equalsIgnoreCase(withoutSignOctet(id.serialNumber)) || !issuerCN.equals(id.issuerCN)) continue;
        log.LogInfo("Found matching RecipientInfo");
        return &recipientAt(i);
    }
    return nullptr;
}

bool Pkcs7_EnvelopedData::unEnvelope2(const StringBuffer& serialHex, const StringBuffer& issuerCN,
                                      const DataBuffer& privateKeyDer, DataBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "unEnvelope2");
    const RecipientInfo* recipient = findMatchingRecipientInfo(serialHex, issuerCN, log);
    // The only way to a recipient who is named by a key identifier.
    if (!recipient) log.LogInfo("Using the last RecipientInfo by default...");
    // The index is valid because load fails unless there is at least one recipient.
    return open(recipient ? *recipient : recipientAt(getNumRecipients() - 1), privateKeyDer, out, log);
}

// ---- Opening ----

bool Pkcs7_EnvelopedData::open(const RecipientInfo& recipient, const DataBuffer& privateKeyDer, DataBuffer& out,
                               LogBase& log) const {
    const AlgorithmIdentifier& algorithm = recipient.m_keyAlgorithm;
    algorithm.logAlgorithm(log);
    // The identifier decides between the two paddings, OAEP and PKCS #1 v1.5. Other key algorithms
    // are refused before the private key is even parsed.
    const bool isOaep = algorithm.m_oid.equals(AlgorithmIdentifier::kRsaOaepOid);
    if (!isOaep && !algorithm.m_oid.equals(AlgorithmIdentifier::kRsaOid))
        return failWith(log, "Unsupported public key algorithm");
    _zvPublicKey key;
    if (!key.loadAnyDer(privateKeyDer, log) || !key.isRsa() || !key.isPrivateKey())
        return failWith(log, "Failed to decrypt symmetric key: an RSA key is needed.");

    DataBuffer contentKey;
    contentKey.m_secure = true;
    // Takes the messages of the RSA step, whose outcome must not show in the caller's log.
    LogNull silent;
    // A failure doesn't return here. It leaves an empty key, for which symmetricDecrypt uses a
    // random one, so a bad block goes through the same steps as a good one.
    if (!Rsa2::decryptAndUnpad(recipient.m_encryptedKey.getData2(), recipient.m_encryptedKey.getSize(),
                               algorithm.m_oaepLabel.getData2(), algorithm.m_oaepLabel.getSize(),
                               algorithm.m_paddingHashId, algorithm.m_mgfHashId, isOaep ? Rsa2::kOaep : Rsa2::kPkcs15,
                               false, *key.getRsaKey_careful(), RsaExponent::kPrivate, true, contentKey, silent))
        contentKey.secureClear();
    return symmetricDecrypt(contentKey, out, log);
}

// The key's own length counts, not the one that the identifier names. Single DES was once written with 5 bytes.
static bool takesKey(int cipherId, unsigned int size) {
    // Size 0 is refused in each case, which is how the empty key of a failed RSA step is
    // recognised. A 16-byte key is accepted even if the identifier names AES with 256 bits.
    switch (cipherId) {
        case _zvCrypt::kAes:
            return size == 16 || size == 24 || size == 32;
        case _zvCrypt::kRc2:
            return size >= 1 && size <= 128;
        case _zvCrypt::kArc4:
            return size >= 1 && size <= 256;
        default:
            return size == 5 || size == 8 || size == 16 || size == 24;
    }
}

bool Pkcs7_EnvelopedData::symmetricDecrypt(const DataBuffer& contentKey, DataBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "symmetricDecrypt");
    AlgorithmIdentifier rc4;  // its identifier names no length, and the report wants one
    rc4.m_oid.setString(AlgorithmIdentifier::kRc4Oid);
    // A 5-byte key is reported as 40 bits. One that can't be an RC4 key counts as 128 bits, which
    // also gives the random key its usual 16 bytes.
    rc4.m_keyBits = takesKey(_zvCrypt::kArc4, contentKey.getSize()) ? static_cast<int>(8 * contentKey.getSize()) : 128;
    const AlgorithmIdentifier& algorithm = m_contentAlgorithm.m_oid.equals(rc4.m_oid) ? rc4 : m_contentAlgorithm;
    _zvSymSettings settings;
    const std::unique_ptr<_zvCrypt> cipher(algorithm.getByAlgorithmIdentifier(settings, true, log));
    if (!cipher) return false;
    // As long as a real key would be, so that the work takes as long.
    constexpr int kTripleDesBits = 168;  // without those for parity, which its 24 bytes have
    // 168 / 8 would give 21 bytes, but a triple DES key takes 24. AES with 256 bits gives 32 by
    // the plain division.
    const int standInSize = settings.m_keyLength == kTripleDesBits ? 24 : settings.m_keyLength / 8;
    DataBuffer standIn;
    // Drawn even when the real key is usable, so that both cases do this work.
    if (!ZelvaneRand::randomBytes2(static_cast<unsigned int>(standInSize), standIn, log)) return false;

    const bool isKey = takesKey(cipher->m_cryptAlgorithm, contentKey.getSize());
    settings.m_secretKey.copy(isKey ? contentKey : standIn);
    // The length follows the key that is really used: 16 bytes set 128 bits, whatever the
    // identifier said.
    settings.m_keyLength = static_cast<int>(8 * settings.m_secretKey.getSize());
    out.clear();
    // The reasons for a failure end in one message, and the output is wiped so that no partial or
    // meaningless plaintext stays behind.
    if (!decryptContent(*cipher, settings, isKey, out, log)) {
        out.secureClear();
        return failWith(log, "Symmetric decryption failed.");
    }
    if (log.m_verboseLogging) {
        log.LogDataUint32("symmetricKeySizeInBytes", contentKey.getSize());
        log.LogDataUint32("numBytesToDecrypt", m_encryptedContent.getSize());
        log.LogDataUint32("symmetricDecryptOutputSize", out.getSize());
    }
    return true;
}

bool Pkcs7_EnvelopedData::decryptContent(_zvCrypt& cipher, _zvSymSettings& settings, bool isKey, DataBuffer& out,
                                         LogBase& log) const {
    LogNull silent;
    const unsigned int size = m_encryptedContent.getSize();
    const auto tagSize = static_cast<unsigned int>(m_contentAlgorithm.m_gcmIcvLength);
    // An envelope has no field for GCM's tag. Some writers put it behind the ciphertext, others drop it.
    if (settings.m_cipherMode == _zvSymSettings::kGcm && tagSize <= size) {
        DataBuffer cipherText;
        cipherText.borrowData(m_encryptedContent.getData2(), size - tagSize);
        settings.m_authTag.copyData(m_encryptedContent.getData2() + size - tagSize, tagSize);
        settings.m_ignoreGcmTag = false;
        if (cipher.decryptAll(settings, cipherText, out, silent)) return isKey;
        settings.m_ignoreGcmTag = true;
    }
    // Padding that was right is removed.
    const bool isPadded = cipher.m_blockSize > 1 && settings.m_cipherMode == _zvSymSettings::kCbc;
    // What is written to a sink can't be taken back, so the padding is checked on the ending
    // before the first byte goes out. GCM content goes to out even when there is a sink.
    if (m_sink && settings.m_cipherMode != _zvSymSettings::kGcm) {
        DataBuffer ending;
        _zvCrypt::endingOf(m_encryptedContent, ending);
        // Computed before isKey is looked at, so that a random key goes through the padding check
        // too.
        const bool fits = !isPadded || (cipher.paddingBehind(settings, ending) > 0 && size % cipher.m_blockSize == 0);
        if (!fits || !isKey) return false;
        _zvMemoryDataSource source;
        source.initializeMemSource(reinterpret_cast<const char*>(m_encryptedContent.getData2()), size);
        return cipher.decryptSourceToOutput(settings, source, size, *m_sink, *m_sinkParams, log);
    }
    // decryptAll stands before isKey so that the random key does the full work as well. From 32
    // bytes of AES ciphertext, 30 bytes of output show that padding was removed, while 32 show
    // that it was wrong. Empty ciphertext fails too, as 0 isn't less than 0.
    return cipher.decryptAll(settings, m_encryptedContent, out, silent) && isKey &&
           (!isPadded || (size % cipher.m_blockSize == 0 && out.getSize() < size));
}
