#include "pki/cms/signer/SignerInfo.h"

#include <initializer_list>

#include "asn1/Asn1.h"
#include "asn1/Der.h"
#include "core/log/LogContextExitor.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/hash/HashState.h"
#include "pki/cms/CmsOid.h"
#include "pki/cms/JsonReport.h"
#include "pki/pkcs/AlgorithmIdentifier.h"
#include "pki/x509/ZelvaneX509.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/rsa/Rsa2.h"

CmsAttribute::CmsAttribute(const BerSlice& element) {
    const BerSlice type = element.as(BerSlice::kSequence).first();
    if (type.getOid(oid)) values = type.next().as(BerSlice::kSet);
}

// ---- Reading ----

static bool isOctetString(const BerSlice& element) {
    return element.asnClass() == Asn1::kUniversal && element.tag() == Asn1::kOctetString;
}

bool SignerInfo::load(const BerSlice& signerInfo, LogBase& log) {
    LogContextExitor context(log, "signerInfoLoad");
    if (!signerInfo.isWellFormed() || !signerInfo.appendTo(m_der)) return failWith(log, "Failed to decode DER.");
    BerSlice at = BerSlice(m_der).as(BerSlice::kSequence).first().as(BerSlice::kInteger).next();
    if (!at) return failWith(log, "Failed to get SignerIdentifier in SignerInfo");
    if (!m_cert.load(at, log))
        return failWith(log, "Failed to get signing certificate's serial number from SignerInfo.");
    if (m_cert.serialNumber.getSize() && !m_cert.issuerCN.getSize()) {
        log.LogInfo("Warning: The IssuerCN is not present in the SignerInfo.");
        log.LogDataSb("issuerDN", m_cert.issuerDN);
    }

    m_digestAlgorithm = at = at.next();
    if (!at.as(BerSlice::kSequence).first().getOid(m_digestAlgOid))
        return failWith(log, "Failed to get digest algorithm identifier in SignerInfo");
    at = at.next();
    if (at.is(BerSlice::constructedTag(0))) {
        m_signedAttrs = at;
        readSignedAttributes(log);
        at = at.next();
    }
    if (!at.as(BerSlice::kSequence).first().getOid(m_signerAlgOid))
        return failWith(log, "Failed to get digest encryption algorithm identifier in SignerInfo");
    if (isPss()) readPssParameters(at.part(1), log);
    if (log.m_verboseLogging) {
        log.LogDataSb("serialNumber2", m_cert.serialNumber);
        log.LogDataSb("issuerCN", m_cert.issuerCN);
        log.LogDataSb("digestAlgorithmOid", m_digestAlgOid);
        log.LogDataSb("signerAlgorithmOid", m_signerAlgOid);
    }

    at = at.next();
    if (!isOctetString(at) || !at.getOctets(m_signature))
        return failWith(log, "Failed to get encrypted digest bytes in SignerInfo");
    if (at.next().is(BerSlice::constructedTag(1))) m_unsignedAttrs = at = at.next();
    return at.isLast() || failWith(log, "Unexpected element in SignerInfo");
}

void SignerInfo::readSignedAttributes(LogBase& log) {
    for (const BerSlice& element : m_signedAttrs) {
        const CmsAttribute attribute(element);
        const BerSlice value = attribute.values.first();
        if (attribute.oid.equals(CmsOid::kMessageDigest)) {
            if (m_numDigests == 0 && isOctetString(value)) value.getOctets(m_messageDigest);
            ++m_numDigests;
            if (value.next()) ++m_numDigests;  // a second value is a second digest
        } else if (attribute.oid.equals(CmsOid::kContentType) && !m_contentType.getSize()) {
            if (value.getOid(m_contentType)) log.LogDataSb("contentType", m_contentType);
        } else if (attribute.oid.equals(CmsOid::kSigningTime) && !m_signingTime.getSize()) {
            if (value.as(BerSlice::kUtcTime).getText(m_signingTime)) log.LogDataSb("signingTime", m_signingTime);
        }
    }
    if (m_messageDigest.empty()) log.LogError("No SignerInfo message digest found.");
}

bool SignerInfo::mayBelongTo(const ZelvaneX509& cert) const {
    for (const BerSlice& element : m_signedAttrs) {
        const CmsAttribute attribute(element);
        const bool second = attribute.oid.equals(CmsOid::kSigningCertificateV2);
        if (!second && !attribute.oid.equals(CmsOid::kSigningCertificate)) continue;
        int hashId = second ? _zvHash::idSha256 : _zvHash::idSha1;
        BerSlice hash = attribute.values.first().first().first().first();  // the first certificate is the signer's
        if (StringBuffer oid; hash.first().getOid(oid)) {
            hashId = _zvHash::oidToHashAlg(oid);
            hash = hash.next();
        }
        const unsigned int size = hashId ? _zvHash::hashLen(hashId) : 0;
        if (size == 0 || hash.contentSize() != size) continue;  // nothing to compare with
        Digest digest;
        _zvHash::doHash(cert.der().getData2(), cert.der().getSize(), hashId, digest);
        if (!hash.contentEquals(digest, size)) return false;
    }
    return true;
}

bool SignerInfo::isPss() const { return m_signerAlgOid.equals(AlgorithmIdentifier::kRsaPssOid); }

void SignerInfo::readPssParameters(const BerSlice& parameters, LogBase& log) {
    auto field = [&parameters](unsigned char n) { return parameters.find(BerSlice::constructedTag(n)).first(); };
    field(0).first().getOid(m_pssHashAlg);
    field(1).first().getOid(m_maskGenAlg);
    field(1).part(1).first().getOid(m_maskGenHashAlg);
    uint32_t saltLength = 0;
    field(2).getUint32(saltLength);
    m_pssSaltLen = static_cast<int>(saltLength & 0xFFFF);
    log.LogDataSb("m_pssHashAlg", m_pssHashAlg);
    log.LogDataSb("m_maskGenAlg", m_maskGenAlg);
    log.LogDataSb("m_maskGenHashAlg", m_maskGenHashAlg);
    log.LogDataLong("m_pssSaltLen", m_pssSaltLen);
}

// ---- The signature ----

// The signer hashed them as a SET, before they got the tag that they have here.
void SignerInfo::hashSignedAttributes(int hashId, unsigned char* digest) const {
    const unsigned char set = BerSlice::kSet;
    HashState hash(_zvHash::algorithmOfPieces(hashId));
    hash.add(&set, 1);
    hash.add(m_signedAttrs.data() + 1, m_signedAttrs.size() - 1);
    hash.finish(digest);
}

bool SignerInfo::getSignedAttributes(DataBuffer& out) const {
    out.clear();
    if (!m_signedAttrs || !m_signedAttrs.appendTo(out)) return false;
    *out.getData2() = BerSlice::kSet;
    return true;
}

bool SignerInfo::unsignSignature(const _zvPublicKey& key, StringBuffer& digestOid, DataBuffer& digest,
                                 LogBase& log) const {
    LogContextExitor context(log, "unsignSignature");
    digest.clear();
    digestOid.setString(m_digestAlgOid);
    if (key.isDsa() || key.isEcc() || key.isEd25519()) return true;
    if (!key.isRsa()) return failWith(log, "Unrecognized key");

    DataBuffer block;
    if (!Rsa2::unsignSslSig(m_signature.getData2(), m_signature.getSize(), nullptr, 0, *key.getRsaKey_careful(),
                            Rsa2::kPkcs15, 0, block, log))
        return failWith(log, "Failed to RSA unsign digest.");
    int hashId = 0;
    if (Der::readDigestInfo(block.getData2(), block.getSize(), hashId, digest))
        return AlgorithmIdentifier::getHashAlgorithmOid(hashId, digestOid);
    if (readShortDigestInfo(block, digest)) return true;
    log.LogError("Invalid digest ASN.1");
    log.LogDataHexDb("ASN1_data", block);
    return false;
}

// Some signers take the digest for a number, and drop a zero byte at its beginning.
bool SignerInfo::readShortDigestInfo(const DataBuffer& block, DataBuffer& digest) const {
    const int hashId = _zvHash::oidToHashAlg(m_digestAlgOid);
    const unsigned int n = _zvHash::hashLen(hashId) - 1;
    if (!hashId || !m_signedAttrs || block.getSize() <= n) return false;
    const unsigned char* rest = block.getData2() + block.getSize() - n;
    for (const bool withNull : {true, false}) {
        DataBuffer expected;
        if (Der::encodeDigestInfo(hashId, withNull, rest, n, expected) && expected.equals(block))
            return digest.appendChar(0) && digest.append(rest, n);
    }
    return false;
}

// ---- The report ----

static const char* signatureAlgorithmName(const StringBuffer& oid) {
    if (oid.equals(AlgorithmIdentifier::kRsaPssOid)) return "RSASSA-PSS";
    if (oid.equals(AlgorithmIdentifier::kRsaOid)) return "RSA-PKCSV-1_5";
    if (oid.equals("1.2.840.113549.1.1.11")) return "RSA-SHA256-PKCSV-1_5";
    return oid.equals("1.3.14.3.2.29") ? " SHA1 with RSA signature" : nullptr;
}

void SignerInfo::logSignerInfoToJson(const JsonReport& signer) const {
    signer.putUnlessEmpty("cert.subjectKeyIdentifier", m_cert.subjectKeyId);
    signer.putUnlessEmpty("cert.serialNumber", m_cert.serialNumber);
    signer.putUnlessEmpty("cert.issuerCN", m_cert.issuerCN);
    if (!m_cert.issuerCN.getSize()) signer.putUnlessEmpty("cert.issuerDN", m_cert.issuerDN);
    signer.put("cert.digestAlgOid", m_digestAlgOid.getString());
    if (const int hashId = _zvHash::oidToHashAlg(m_digestAlgOid)) {
        StringBuffer name;
        _zvHash::hashNameNoHyphen(hashId, name);
        signer.put("cert.digestAlgName", name.getString());
    }
    signer.putUnlessEmpty("contentType", m_contentType);
    signer.putUnlessEmpty("signingTime", m_signingTime);
    signer.putBase64("messageDigest", m_messageDigest.getData2(), m_messageDigest.getSize());
    signer.put("signingAlgOid", m_signerAlgOid.getString());
    if (const char* name = signatureAlgorithmName(m_signerAlgOid)) signer.put("signingAlgName", name);
    if (!isPss()) return;
    signer.putUnlessEmpty("pss.hashAlg", m_pssHashAlg);
    signer.putUnlessEmpty("pss.maskGenAlg", m_maskGenAlg);
    signer.putUnlessEmpty("pss.maskGenHashAlg", m_maskGenHashAlg);
    signer.putInt("pss.saltLen", m_pssSaltLen);
}
