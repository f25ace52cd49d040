#pragma once

#include "core/containers/ExtPtrArray.h"
#include "pki/cms/signer/CertificateId.h"
#include "pki/pkcs/AlgorithmIdentifier.h"

class CertMgr;
class CertificateHolder;
class SystemCerts;
class _zvIoParams;
class _zvOutput;

// A recipient to whose RSA key the content's key is encrypted.
class RecipientInfo : public ZelvaneObject {
  public:
    bool load(const BerSlice& recipientInfo, LogBase& log);
    void logCertificate(LogBase& log) const;

    CertificateId m_cert;
    AlgorithmIdentifier m_keyAlgorithm;
    DataBuffer m_encryptedKey;
};

// An envelope that was read, to be opened any number of times. Pkcs7 is its face, and says what the operations do.
//
// Whoever sends envelopes mustn't learn whether an RSA block had the right padding, or he can decrypt other blocks with
// that key. So a bad block, a key of the wrong length and damaged content do the same work and leave the same log.
class Pkcs7_EnvelopedData {
  public:
    // With a sink, the content goes there instead of into `out`.
    explicit Pkcs7_EnvelopedData(_zvOutput* sink = nullptr, _zvIoParams* sinkParams = nullptr)
        : m_sink(sink), m_sinkParams(sinkParams) {
        m_recipients.m_ownsObjects = true;
    }

    // Recipients of other kinds are passed over. With `borrow`, the message's bytes must outlast this object.
    bool load(const BerSlice& envelopedData, bool borrow, LogBase& log);
    int getNumRecipients() const { return m_recipients.getSize(); }
    const RecipientInfo& recipientAt(int index) const {
        return *static_cast<RecipientInfo*>(m_recipients.elementAt(index));
    }
    void logRecipients(LogBase& log) const;

    bool unEnvelope_encrypted(SystemCerts& repository, DataBuffer& out, DataBuffer& certDer, bool& keyOnToken,
                              LogBase& log) const;
    bool unEnvelope1(CertMgr& vault, DataBuffer& out, DataBuffer& certDer, LogBase& log) const;
    bool unEnvelope2(const StringBuffer& serialHex, const StringBuffer& issuerCN, const DataBuffer& privateKeyDer,
                     DataBuffer& out, LogBase& log) const;
    bool decrypt_nonExportable(SystemCerts& repository, DataBuffer& out, CertificateHolder** cert, LogBase& log) const;

    // With the key that came out of the RSA block; an empty one stands for a block that didn't decrypt.
    bool symmetricDecrypt(const DataBuffer& contentKey, DataBuffer& out, LogBase& log) const;

  private:
    bool loadRecipients(const BerSlice& set, LogBase& log);
    const RecipientInfo* findMatchingPrivateKeyFromSysCerts(SystemCerts& repository, DataBuffer& keyDer,
                                                            DataBuffer& certDer, bool& keyOnToken, LogBase& log) const;
    const RecipientInfo* findMatchingPrivateKey(CertMgr& vault, DataBuffer& keyDer, DataBuffer& certDer,
                                                LogBase& log) const;
    const RecipientInfo* findMatchingRecipientInfo(const StringBuffer& serialHex, const StringBuffer& issuerCN,
                                                   LogBase& log) const;
    bool noKeyFound(LogBase& log) const;
    bool open(const RecipientInfo& recipient, const DataBuffer& privateKeyDer, DataBuffer& out, LogBase& log) const;
    bool decryptContent(_zvCrypt& cipher, _zvSymSettings& settings, bool isKey, DataBuffer& out, LogBase& log) const;

    _zvOutput* const m_sink;
    _zvIoParams* const m_sinkParams;
    ExtPtrArray m_recipients;  // one at least
    AlgorithmIdentifier m_contentAlgorithm;
    DataBuffer m_encryptedContent;
};
