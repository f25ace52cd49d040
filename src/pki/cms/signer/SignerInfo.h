#pragma once

#include "asn1/BerSlice.h"
#include "core/buffers/DataBuffer.h"
#include "pki/cms/signer/CertificateId.h"

class JsonReport;
class ZelvaneX509;
class _zvPublicKey;

// One attribute of a signer, or of a bag in a PFX: SEQUENCE { OID, SET of values }.
struct CmsAttribute {
    explicit CmsAttribute(const BerSlice& element);
    explicit operator bool() const { return bool(values); }  // false for what has another shape

    StringBuffer oid;
    BerSlice values;
};

// One signer of a SignedData, as it was read. Every element is found by its place, and every signed attribute is read
// from the very octets that the signature covers. Identifiers are dotted texts.
class SignerInfo : public ZelvaneObject {
  public:
    bool load(const BerSlice& signerInfo, LogBase& log);
    void logSignerInfoToJson(const JsonReport& signer) const;

    bool hasOneDigest() const { return m_numDigests == 1 && !m_messageDigest.empty(); }
    // False when the signed attributes have the hash of another certificate (RFC 5035).
    bool mayBelongTo(const ZelvaneX509& cert) const;
    bool isPss() const;
    // The digest that an RSA signature holds, and its hash. For DSA and EC keys only the hash, which is the signer's.
    bool unsignSignature(const _zvPublicKey& key, StringBuffer& digestOid, DataBuffer& digest, LogBase& log) const;
    void hashSignedAttributes(int hashId, unsigned char* digest) const;
    bool getSignedAttributes(DataBuffer& out) const;  // as the signer had them; false when there are none

    CertificateId m_cert;
    BerSlice m_digestAlgorithm;
    StringBuffer m_digestAlgOid;
    BerSlice m_signedAttrs;  // none when there are none, as the next
    BerSlice m_unsignedAttrs;
    StringBuffer m_contentType;
    StringBuffer m_signingTime;  // the text of a UTCTime
    DataBuffer m_messageDigest;
    int m_numDigests = 0;
    StringBuffer m_signerAlgOid;
    DataBuffer m_signature;
    StringBuffer m_pssHashAlg;
    StringBuffer m_maskGenAlg;
    StringBuffer m_maskGenHashAlg;
    int m_pssSaltLen = 20;

  private:
    void readSignedAttributes(LogBase& log);
    void readPssParameters(const BerSlice& parameters, LogBase& log);
    bool readShortDigestInfo(const DataBuffer& block, DataBuffer& digest) const;

    DataBuffer m_der;  // what the slices point into
};
