#include <zelvane/ZvSettings.h>

#include "asn1/Asn1Build.h"
#include "core/log/LogContextExitor.h"
#include "core/streams/_zvDataSource.h"
#include "core/streams/OutputDataBuffer.h"
#include "crypto/CryptDefs.h"
#include "crypto/hash/_zvHash.h"
#include "pki/cms/_clsCades.h"
#include "pki/cms/CmsOid.h"
#include "pki/cms/ContentDigests.h"
#include "pki/cms/DerFrame.h"
#include "pki/cms/Pkcs7.h"
#include "pki/cms/Pkcs7_SignedData.h"
#include "pki/cms/signer/SignedAttributes.h"
#include "pki/cms/signer/SignerInfoWriter.h"
#include "pki/pkcs/AlgorithmIdentifier.h"
#include "pki/store/SystemCerts.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"
#include "pki/x509/ZelvaneX509.h"

namespace {

// The certificates that go into a message, each once.
class CertificateSet {
  public:
    CertificateSet(SystemCerts& repository, LogBase& log) : m_repository(repository), m_log(log) {}

    bool keep(const BerSlice& existing) { return !existing || existing.appendContent(m_der); }

    bool contains(const ZelvaneX509& cert) const {
        const BerSlice wanted(cert.der());
        for (BerSlice held(m_der); held; held = held.next()) {
            if (held.equals(wanted)) return true;
        }
        return false;
    }

    bool add(const ZelvaneX509& cert) {
        XString serial, subject;
        cert.get_SerialNumber(serial);
        cert.getDN(ZelvaneX509::kSubject, ZelvaneX509::kLabelled, subject, m_log);
        m_log.LogDataX("AddingCertWithSerialNum", serial);
        if (contains(cert)) {
            m_log.LogInfo("Skipping this cert because it was already added...");
            m_log.LogDataX("distinguishedName", subject);
            return true;
        }
        m_log.LogDataX("addingCert", subject);
        return cert.getCertDer(m_der) || failWith(m_log, "Failed to add certificate to ASN");
    }

    // From the top down to the signer, who is added also when he is a root that isn't wanted.
    bool addChain(Certificate& signer, bool includeRoot, const char* failure) {
        ExtPtrArray chain;
        chain.m_ownsObjects = true;
        bool reachedRoot;
        if (!m_repository.buildCertChain(signer, includeRoot, false, chain, reachedRoot, m_log))
            return failWith(m_log, failure);
        m_log.LogDataLong("numCertsInChain", chain.getSize());
        for (int i = chain.getSize(); i-- > 1;) {
            const Certificate* cert = CertificateHolder::getNthCert(chain, i, m_log);
            if (!cert || !add(cert->x509())) return false;
        }
        return add(signer.x509());
    }

    // The element of the SignedData; nothing when there are none.
    bool finish() {
        int count = 0;
        for (BerSlice held(m_der); held; held = held.next()) ++count;
        m_log.LogDataLong("numCertsAdded", count);
        return m_der.empty() || DerFrame(m_der).wrap(BerSlice::constructedTag(0)).finish();
    }
    const DataBuffer& der() const { return m_der; }

  private:
    SystemCerts& m_repository;
    LogBase& m_log;
    DataBuffer m_der;
};

bool collectCertificates(const ExtPtrArray& signers, const Pkcs7::Signing& how, const _clsCades& options,
                         CertificateSet& set, LogBase& log) {
    bool ok = true, withChains = how.includeChain;
    for (int i = 0; i < signers.getSize(); ++i) {
        Certificate* signer = CertificateHolder::getNthCert(signers, i, log);
        if (!signer || set.contains(signer->x509())) continue;
        const bool isSelfIssued = signer->isIssuerSelf(log);
        if (isSelfIssued || !withChains) {
            log.LogInfo(isSelfIssued ? "This is a self-signed certificate..." : "Not embedding certificate chain..");
            withChains = false;  // for those that follow, too, whose chains might make the call fail
        }
        const bool added = withChains ? set.addChain(*signer, how.includeRoot, "Failed to build certificate chain")
                                      : set.add(signer->x509());
        if (!added) ok = false;
    }
    for (int i = 0; i < options.m_ocspCerts.getSize(); ++i) {
        const auto* responder = static_cast<const ZelvaneX509*>(options.m_ocspCerts.elementAt(i));
        if (responder && !set.add(*responder)) ok = failWith(log, "Failed to add OCSP certificate to ASN");
    }
    return ok && set.finish();
}

bool isCmsHash(int hashId, LogBase& log) {
    if (!CryptDefs::isHash(hashId, log)) return false;
    StringBuffer name, oid;
    _zvHash::hashName(hashId, name);
    log.LogDataSb("hashAlgorithm", name);
    if (AlgorithmIdentifier::getHashAlgorithmOid(hashId, oid) && _zvHash::oidToHashAlg(oid) == hashId) return true;
    return failWith(log, "This hash algorithm cannot be used in a PKCS7 signature.");
}

bool digestSource(_zvDataSource& data, int hashId, DataBuffer& digest, LogBase& log) {
    ContentDigests digests;
    digests.choose(hashId);
    return digests.read(data, log) && digest.append(digests.digest(hashId), _zvHash::hashLen(hashId));
}

// What a source has in memory is copied once, into a block that the whole message fits in.
bool readContent(_zvDataSource& data, DataBuffer& content, LogBase& log) {
    unsigned int size = 0;
    const char* inMemory = data._takeInPlace(UINT32_MAX, size);
    if (inMemory && !(DerFrame::reserve(size, content) && content.append(inMemory, size))) return false;
    OutputDataBuffer sink(&content);
    long long copied = 0;
    return sink.seekToEnd(log) && data.copyToOutputPM(sink, copied, nullptr, log);
}

bool addSigners(const ExtPtrArray& signers, const SignerInfoWriter& writer, DataBuffer& set, LogBase& log) {
    log.LogDataLong("numSigningCerts", signers.getSize());
    for (int i = 0; i < signers.getSize(); ++i) {
        const Certificate* signer = CertificateHolder::getNthCert(signers, i, log);
        if (signer && !writer.suitsToken(*signer, log)) return false;
    }
    // A token that has refused a PIN isn't tried with it again for the next signer.
    for (int i = 0; i < signers.getSize(); ++i) {
        Certificate* signer = CertificateHolder::getNthCert(signers, i, log);
        if (!signer || !writer.addSignerInfo(*signer, set, log)) return false;
    }
    return !set.empty() && DerFrame(set).wrap(BerSlice::kSet).finish();
}

bool wantsConstructedOctets(const _clsCades& options, LogBase& log) {
    const bool constructed = options.cmsConstructedOctets() || ZvSettings::m_usePkcsConstructedEncoding ||
                             options.detectUseConstructedOctets() || log.hasOption("UseConstructedOctets");
    if (log.m_verboseLogging)
        log.LogInfo(constructed ? "Using ASN.1 constructed octets for data in 1.2.840.113549.1.7.1."
                                : "Using ASN.1 octet string for data in 1.2.840.113549.1.7.1.");
    return constructed;
}

// ---- Co-signing ----

bool readSignedData(const DataBuffer& cms, SignedDataParts& parts, LogBase& log) {
    const BerSlice root = BerSlice(cms).as(BerSlice::kSequence);
    StringBuffer oid;
    if (!root.first().getOid(oid)) return failWith(log, "No ContentType (Object-Identifier) found in CMS.");
    if (!oid.equals(CmsOid::kSignedData)) {
        log.LogError("The ContentInfo OID must equal 1.2.840.113549.1.7.2 (SignedData)");
        log.LogDataSb("oid", oid);
        return false;
    }
    if (!root.part(1)) return failWith(log, "No ContextSpecific found in CMS.");
    if (!root.part(1).first().isWellFormed()) return failWith(log, "No SignedData found in CMS.");
    return parts.read(root.part(1).first(), log);
}

// Who is shown the content of a message must not be made to sign the digest of another.
bool contentHasDigest(const SignedDataParts& parts, const SignerInfoWriter& writer, LogBase& log) {
    if (parts.isDetached()) return true;
    DataBuffer content, digest;
    if (!parts.getContent(content)) return failWith(log, "Unexpected ContentInfo..");
    _zvHash::doHash(content.getData2(), content.getSize(), writer.m_hashAlg, digest);
    return digest.equals(writer.m_contentDigest) ||
           failWith(log, "The digest of the existing (1st) SignerInfo is not that of the content.");
}

bool followFirstSigner(const SignedDataParts& parts, SignerInfoWriter& writer, LogBase& log) {
    if (!parts.signerInfos.first()) return failWith(log, "Needs one or more existing signatures to CoSign.");
    SignerInfo first;
    if (!first.load(parts.signerInfos.first(), log)) return false;
    log.LogDataSb("existingOid", first.m_digestAlgOid);
    writer.m_hashAlg = _zvHash::oidToHashAlg(first.m_digestAlgOid);
    if (!writer.m_hashAlg) return failWith(log, "Existing (1st) SignerInfo has unrecognizable DigestAlgorithm OID");
    _zvHash::logHashName(writer.m_hashAlg, log);
    if (!first.m_signedAttrs) return failWith(log, "Existing (1st) SignerInfo has invalid authenticated attributes");
    if (!first.hasOneDigest() || first.m_messageDigest.getSize() != _zvHash::hashLen(writer.m_hashAlg))
        return failWith(log, "MessageDigest authenticated attribute contains no digest.");
    log.LogDataBase64Db("digest", first.m_messageDigest);
    writer.m_nullParams = first.m_digestAlgorithm.part(1).is(BerSlice::kNull);
    writer.m_contentDigest.takeData(first.m_messageDigest);
    return parts.encapsulated.first().getOid(writer.m_contentType) && contentHasDigest(parts, writer, log);
}

bool writeCoSigned(const DataBuffer& cms, const Pkcs7::Signing& how, _clsCades& options, Certificate& signer,
                   SystemCerts& repository, DataBuffer& out, LogBase& log) {
    SignedDataParts parts;
    SignerInfoWriter writer(options);
    writer.m_signingAlg = how.signingAlg;
    if (!writer.suitsToken(signer, log) || !readSignedData(cms, parts, log) || !followFirstSigner(parts, writer, log))
        return false;

    log.LogDataLong("numExistingCerts", parts.certificates.numParts());
    if (signer.isIssuerSelf(log)) log.LogInfo("The co-signing cert is a self-signed certificate...");
    CertificateSet certificates(repository, log);
    if (!certificates.keep(parts.certificates)) return false;
    const bool added = how.includeChain ? certificates.addChain(signer, how.includeRoot,
                                                                "Unable to build full co-signer certificate chain")
                                        : certificates.add(signer.x509());
    DataBuffer signerInfos;
    if (!added || !certificates.finish() || !parts.signerInfos.appendContent(signerInfos) ||
        !writer.addSignerInfo(signer, signerInfos, log) || !DerFrame(signerInfos).wrap(BerSlice::kSet).finish() ||
        !DerFrame::reserve(cms.getSize(), out))
        return false;

    DerFrame frame(out);
    frame.append(parts.version).append(parts.digestAlgorithms).append(parts.encapsulated);
    frame.append(certificates.der()).append(parts.crls).append(signerInfos);
    return frame.wrap(BerSlice::kSequence).wrapContentInfo(CmsOid::kSignedData).finish();
}

bool writeSigned(_zvDataSource& data, const DataBuffer& precomputedDigest, const Pkcs7::Signing& how,
                 _clsCades& options, const ExtPtrArray& signers, SystemCerts& repository, DataBuffer& out,
                 LogBase& log) {
    const bool digestData = options.pkcs7DigestData(), detached = how.detached || !precomputedDigest.empty();
    SignerInfoWriter writer(options);
    writer.m_contentType.setString(digestData ? CmsOid::kDigestedData : CmsOid::kData);
    writer.m_hashAlg = how.hashAlg;
    writer.m_signingAlg = how.signingAlg;
    writer.m_nullParams = options.emitAlgorithmIdNull(log) && !options.isIcpBrasilPolicy();
    if (!isCmsHash(how.hashAlg, log)) return false;

    DataBuffer& digest = writer.m_contentDigest;
    if (!precomputedDigest.empty()) {
        digest.copy(precomputedDigest);
    } else if (detached ? !digestSource(data, how.hashAlg, digest, log) : !readContent(data, out, log)) {
        return failWith(log, "Failed to digest data for PKCS7 signature.");
    }
    if (!detached) _zvHash::doHash(out.getData2(), out.getSize(), how.hashAlg, digest);
    if (digest.getSize() != _zvHash::hashLen(how.hashAlg))
        return failWith(log, "The digest does not have the length of the hash algorithm.");
    log.LogDataLong("isDetachedSignature", detached);
    if (!detached) log.LogDataUint32("dataContentSize", out.getSize());

    DataBuffer signerInfos;
    if (!addSigners(signers, writer, signerInfos, log))
        return failWith(log, "Failed to create one or more SignerInfos...");
    CertificateSet certificates(repository, log);
    if (!collectCertificates(signers, how, options, certificates, log)) return false;

    DerFrame frame(out);
    if (!detached) frame.wrapOctets(wantsConstructedOctets(options, log)).wrap(BerSlice::constructedTag(0));
    frame.prepend(Asn1::newOid(writer.m_contentType.getString())).wrap(BerSlice::kSequence);
    frame.prepend(setOf({writer.digestAlgorithm()})).prepend(Asn1::newInteger(digestData ? 3 : 1));
    frame.append(certificates.der()).append(signerInfos);
    return frame.wrap(BerSlice::kSequence).wrapContentInfo(CmsOid::kSignedData).finish();
}

// Until the message is whole it stays out of `out`, which may be what the input lies in.
bool handOver(bool ok, DataBuffer& message, DataBuffer& out) {
    out.clear();
    if (ok) out.takeData(message);
    return ok;
}

}  // namespace

bool Pkcs7::createPkcs7Signature(_zvDataSource& data, const DataBuffer& precomputedDigest, const Signing& how,
                                 _clsCades& options, const ExtPtrArray& signingCerts, SystemCerts& repository,
                                 DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "createPkcs7Signature");
    DataBuffer message;
    return handOver(writeSigned(data, precomputedDigest, how, options, signingCerts, repository, message, log), message,
                    out);
}

bool Pkcs7::coSign(const DataBuffer& existingCms, const Signing& how, _clsCades& options, Certificate& signer,
                   SystemCerts& repository, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "coSign");
    DataBuffer message;
    const bool ok = writeCoSigned(existingCms, how, options, signer, repository, message, log);
    return (ok || &out != &existingCms) && handOver(ok, message, out);
}

Asn1* Pkcs7::createSigningCertV2_content(Certificate& cert) {
    return SignedAttributes::createIssuerSerial(cert.x509());
}
