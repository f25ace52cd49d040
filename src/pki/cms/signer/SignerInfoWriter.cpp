#include "pki/cms/signer/SignerInfoWriter.h"

#include "asn1/Asn1Build.h"
#include "asn1/BerSlice.h"
#include "asn1/Der.h"
#include "core/base/ClsRef.h"
#include "core/log/LogNull.h"
#include "crypto/CryptDefs.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/random/_zvPrngR250.h"
#include "json/ClsJsonObject.h"
#include "json/JsonSettings.h"
#include "pki/cms/_clsCades.h"
#include "pki/cms/CmsOid.h"
#include "pki/cms/DerFrame.h"
#include "pki/cms/Pkcs7.h"
#include "pki/cms/signer/CertificateId.h"
#include "pki/cms/signer/SignedAttributes.h"
#include "pki/pkcs/AlgorithmIdentifier.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/SignatureOids.h"
#include "pki/x509/X509Oids.h"
#include "publickey/curve25519/_zvEd25519Key.h"
#include "publickey/curve25519/_zvSignEd25519.h"
#include "publickey/dsa/_zvDsa.h"
#include "publickey/ec/_zvEccKey.h"
#include "publickey/rsa/Pkcs1.h"
#include "publickey/rsa/Rsa2.h"
#include "publickey/rsa/rsa_key.h"

namespace {

Asn1* algorithmOf(const char* oid, bool withNull) {
    return withNull ? sequenceOf({Asn1::newOid(oid), Asn1::newNull()}) : sequenceOf({Asn1::newOid(oid)});
}

// The private key, or the public one when the private one stays on a token.
bool getSigningKey(const Certificate& signer, _zvPublicKey& key, LogBase& log) {
    if (!signer.hasPrivateKey(log)) {
        XString subject;
        signer.getSubjectDN(subject, log);
        log.LogError("Certificate does not have the associated private key.");
        log.LogDataX("CertDN", subject);
        if (signer.hasPkcs11Session()) log.LogInfo("A token shows its private keys only after a login.");
        return false;
    }
    if (signer.fetchPrivateKey(log))
        return (signer.getPrivateKey(key) && key.isPrivateKey()) || failWith(log, "No private key is available.");
    LogContextExitor context(log, "pkcs11GetPublicKey");
    return signer.getCertPublicKey(key, log);
}

}  // namespace

bool SignerInfoWriter::usesPss() const { return CryptDefs::isPss(m_signingAlg); }

Asn1* SignerInfoWriter::digestAlgorithm() const {
    AlgorithmIdentifier algorithm;
    return algorithm.setHashAlgorithm(m_hashAlg) ? algorithm.generateDigestAsn(m_nullParams) : nullptr;
}

Asn1* SignerInfoWriter::getSignatureAlgorithm(const _zvPublicKey& key, LogBase& log) const {
    if (key.isRsa() && usesPss()) {
        StringBuffer hashOid;
        AlgorithmIdentifier::getHashAlgorithmOid(m_hashAlg, hashOid);
        const auto saltLength = static_cast<int>(Pkcs1::pss_selectSaltLen(m_hashAlg, key.getBitLength()));
        return AlgorithmIdentifier::generateRsaPssAsn(hashOid.getString(), hashOid.getString(), saltLength);
    }
    // With RSA the message's digest algorithm says it, and of SHA-2 alone readers expect it here.
    const bool namesHash =
        m_hashAlg == _zvHash::idSha256 || m_hashAlg == _zvHash::idSha384 || m_hashAlg == _zvHash::idSha512;
    const char* oid = SignatureOids::of(key.getKeyType(), m_hashAlg);
    if (key.isRsa() && (!namesHash || log.hasOption("CmsForceSha1Oid"))) oid = AlgorithmIdentifier::kRsaOid;
    if (key.isEd25519()) oid = X509Oids::kEd25519;
    return oid ? algorithmOf(oid, key.isRsa() && m_nullParams) : nullptr;
}

bool SignerInfoWriter::suitsToken(const Certificate& signer, LogBase& log) const {
    return !usesPss() || !tokenLacksPss(signer) ||
           failWith(log, "This card does not support PSS. It makes signatures of the kind PKCS1-V1_5.");
}

bool SignerInfoWriter::suitsPssKey(const _zvPublicKey& key, LogBase& log) const {
    const int hashId = key.isRsa() ? key.getRsaKey_careful()->pssHash(m_hashAlg) : m_hashAlg;
    if (hashId == m_hashAlg) return true;
    _zvHash::logHashName(hashId, log);
    return failWith(log, "This key makes signatures with another hash algorithm only.");
}

bool SignerInfoWriter::addSignerInfo(Certificate& signer, DataBuffer& signerInfos, LogBase& log) const {
    LogContextExitor context(log, "addSignerInfo");
    const ClsRef<ClsJsonObject> choice(m_options.referenceSigningAttributes(log));
    _zvPublicKey key;
    if (!choice || !getSigningKey(signer, key, log) || !suitsPssKey(key, log)) return false;
    if (key.isRsa() && !CryptDefs::isSigningAlg(m_signingAlg, m_hashAlg, log)) return false;
    if (!usesPss() && key.isForPssOnly()) {
        SignerInfoWriter withPss(*this);
        withPss.m_signingAlg = CryptDefs::kPss;
        return withPss.suitsToken(signer, log) && withPss.addSignerInfo(signer, signerInfos, log);
    }
    DataBuffer digestAlg, signatureAlg;
    if (!encodeAndRelease(digestAlgorithm(), digestAlg, log) ||
        !encodeAndRelease(getSignatureAlgorithm(key, log), signatureAlg, log))
        return failWith(log, "Failed to get signerInfo AlgorithmIdentifier.");

    const SignedAttributes::Subject subject{signer.x509(), m_contentType.getString(), m_contentDigest, digestAlg,
                                            signatureAlg};
    DataBuffer signedAttrs, signedDigest, signature, unsignedAttrs;
    if (!SignedAttributes::createAuthenticatedAttributes(subject, *choice, m_options, signedAttrs, log)) return false;
    if (signedAttrs.empty()) {
        log.LogDataHexDb("signerInfo_messageDigest", m_contentDigest);
        signedDigest.copy(m_contentDigest);
    } else {
        _zvHash::doHash(signedAttrs.getData2(), signedAttrs.getSize(), m_hashAlg, signedDigest);
    }
    const bool isSigned = key.isEd25519() ? signWithEd25519(key, signedAttrs, signature, log)
                                          : sign(signer, key, signedDigest, signature, log);
    if (!isSigned) return false;
    if (!signedAttrs.empty()) *signedAttrs.getData2() = BerSlice::constructedTag(0);  // signed as a SET
    if (!createUnauthenticatedAttributes(*choice, signature, unsignedAttrs, log))
        return failWith(log, "Some or all of the unauthenticated attributes could not be created.");

    DataBuffer der;
    DerFrame frame(der);
    frame.append(Asn1::newInteger(1)).append(CertificateId::createIssuerAndSerialNumber(signer.x509()));
    frame.append(digestAlg).append(signedAttrs).append(signatureAlg).append(octetsOf(signature)).append(unsignedAttrs);
    return frame.wrap(BerSlice::kSequence).finish() && signerInfos.append(der);
}

bool SignerInfoWriter::sign(Certificate& signer, const _zvPublicKey& key, const DataBuffer& digest,
                            DataBuffer& signature, LogBase& log) const {
    if (digest.getSize() != _zvHash::hashLen(m_hashAlg)) return false;
    if (!key.isPrivateKey()) return signOnToken(signer, key.getKeyType(), digest, signature, log);
    if (key.isRsa()) {
        if (!signWithRsa(key, digest, signature, log))
            return failWith(log, "Failed to RSA sign digest of authenticated attributes.");
        log.LogDataUint32("rsaSigLen", signature.getSize());
    } else if (key.isEcc()) {
        _zvPrngR250 random;
        if (!key.getEccKey_careful()->eccSignHash(digest.getData2(), digest.getSize(), random, true, signature, log))
            return failWith(log, "Failed to ECC sign digest of authenticated attributes.");
        log.LogDataUint32("eccSigLen", signature.getSize());
    } else {
        if (!_zvDsa::sign_hash(digest.getData2(), digest.getSize(), *key.getDsaKey_careful(), signature, log))
            return failWith(log, "Failed to DSA sign digest of authenticated attributes.");
        log.LogDataUint32("dsaSigLen", signature.getSize());
    }
    return true;
}

bool SignerInfoWriter::signWithRsa(const _zvPublicKey& key, const DataBuffer& digest, DataBuffer& signature,
                                   LogBase& log) const {
    const rsa_key& rsa = *key.getRsaKey_careful();
    if (usesPss()) return Rsa2::signPss(digest.getData2(), digest.getSize(), rsa, m_hashAlg, -1, signature, log);
    // Here the NULL always stands, whatever the message has: verifiers refuse the signature without it.
    DataBuffer digestInfo;
    if (!Der::encodeDigestInfo(m_hashAlg, true, digest.getData2(), digest.getSize(), digestInfo)) return false;
    if (log.m_verboseLogging) log.LogDataBase64Db("asnAuthAttrDer", digestInfo);
    return Rsa2::signSslSig(digestInfo.getData2(), digestInfo.getSize(), rsa, signature, log);
}

// It signs the attributes themselves. Verifiers take no other hash for the content.
bool SignerInfoWriter::signWithEd25519(const _zvPublicKey& key, const DataBuffer& signedAttrs, DataBuffer& signature,
                                       LogBase& log) const {
    constexpr unsigned int kSignatureSize = 64;
    const _zvEd25519Key& pair = *key.getEd25519Key_careful();
    if (m_hashAlg != _zvHash::idSha512) return failWith(log, "With an Ed25519 key the hash algorithm must be SHA-512.");
    if (signedAttrs.empty()) return failWith(log, "With an Ed25519 key there must be signed attributes.");
    return pair.isPrivate() && signature.resize(kSignatureSize) &&
           _zvSignEd25519::ed25519_sign_2(signature.getData2(), signedAttrs.getData2(), signedAttrs.getSize(),
                                          pair.m_private.getData2(), pair.m_public.getData2());
}

bool SignerInfoWriter::createUnauthenticatedAttributes(ClsJsonObject& choice, const DataBuffer& signature,
                                                       DataBuffer& out, LogBase& log) const {
    LogNull quiet;
    if (!choice.hasMember("timestampToken.enabled", quiet) && choice.hasMember("timestampToken.tsaUrl", quiet))
        log.LogData("warning", "No time stamp is asked for: \"timestampToken.enabled\" isn't set.");
    if (!jsonSettings::isOn(choice, "timestampToken.enabled")) return true;
    LogContextExitor context(log, "createUnauthenticatedAttributes");
    if (!Pkcs7::getTimestampToken(choice, signature, m_options, out, log)) return false;
    DerFrame frame(out);
    frame.wrap(BerSlice::kSet).prepend(Asn1::newOid(CmsOid::kTimestampToken)).wrap(BerSlice::kSequence);
    return frame.wrap(BerSlice::constructedTag(1)).finish();
}
