#include "asn1/BerSliceXml.h"
#include "asn1/Der.h"
#include "core/log/LogNull.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/random/ZelvaneRand.h"
#include "json/ClsJsonObject.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/OcspFetch.h"
#include "pki/x509/X509Oids.h"
#include "pki/x509/ZelvaneX509.h"

// SEQUENCE OF SEQUENCE { [0] { [0] { GeneralName, … } }, … }
bool Certificate::getCrlDistPoint(StringBuffer& out, LogBase& log) const {
    out.clear();
    if (!m_x509->hasExtension(X509Oids::kCrlDistributionPoints)) {
        log.LogInfo("No CRL Distribution Points extension.");
        return false;
    }
    const BerSlice point = m_x509->extension(X509Oids::kCrlDistributionPoints).first().as(BerSlice::kSequence);
    const BerSlice name = point.first().as(BerSlice::constructedTag(0)).first().as(BerSlice::constructedTag(0)).first();
    return name.getText(out) && out.getSize();
}

// SEQUENCE OF SEQUENCE { method, GeneralName }
bool Certificate::getOcspUrl(StringBuffer& out, LogBase& log) const {
    out.clear();
    const BerSlice descriptions = m_x509->extension(X509Oids::kAuthorityInfoAccess);
    if (!descriptions) {
        log.LogInfo("No AuthorityAccessInfo (OCSP) extension.");
        return false;
    }
    for (const BerSlice& description : descriptions) {
        if (description.first().isOid(X509Oids::kOcsp)) return description.part(1).getText(out) && out.getSize();
    }
    log.LogError("No OCSP OID.");
    logAsXml("AuthorityAccessInfo", descriptions, log);
    return false;
}

bool Certificate::describeOcspRequest(const Certificate& issuer, const DataBuffer& nonce, ClsJsonObject& json,
                                      LogBase& log) const {
    DataBuffer name, key;
    XString serial;
    if (!getPartDer(kIssuerName, name, log)) return failWith(log, "Failed to get cert issuer DER.");
    if (!issuer.getPublicKeyBits(key)) return failWith(log, "Failed to get cert public key DER.");
    if (!getSerialNumber(serial, log)) return failWith(log, "Failed to get cert serial number.");

    LogNull quiet;
    auto setBytes = [&](const char* path, const DataBuffer& bytes) {
        StringBuffer base64;
        return bytes.encodeDB("base64", base64) && json.updateString(path, base64.getString(), quiet);
    };
    auto setHash = [&](const char* path, const DataBuffer& bytes) {
        DataBuffer digest;
        _zvHash::doHash(bytes.getData2(), bytes.getSize(), _zvHash::idSha1, digest);
        return setBytes(path, digest);
    };
    return setBytes("extensions.ocspNonce", nonce) && json.updateString("request[0].cert.hashAlg", "sha1", quiet) &&
           setHash("request[0].cert.issuerNameHash", name) && setHash("request[0].cert.issuerKeyHash", key) &&
           json.updateString("request[0].cert.serialNumber", serial.getUtf8(), quiet);
}

bool Certificate::doOcspCheck(ClsHttp& http, const char* url, SystemCerts& repository, DataBuffer& reply, LogBase& log,
                              ProgressEvent* progress) {
    LogContextExitor context(log, "doOcspCheck");
    constexpr unsigned int kNonceSize = 16;
    reply.clear();
    XString text;
    getSubjectDN(text, log);
    log.LogData("ocspUrl", url);
    log.LogDataX("certificateDN", text);
    const Certificate* issuer = findIssuerCertificate(repository, log);
    if (!issuer) return failWith(log, "Failed to find issuer this->");
    // Whoever is found here decides what is believed, and a repository has certificates from anybody.
    if (!m_x509->isSignedBy(issuer->x509(), log)) return failWith(log, "The issuer has not signed this certificate.");

    DataBuffer nonce;
    ClsJsonObject request;
    if (!ZelvaneRand::randomBytes2(kNonceSize, nonce, log) || !describeOcspRequest(*issuer, nonce, request, log))
        return false;
    if (isCertExpired(log))
        log.LogError("This certificate is expired. OCSP responder may give \"Request unauthorized\" response.");
    if (!fetchOcspReply(http, url, request, reply, log, progress)) return false;
    if (getSerialNumber(text, log) && Der::verifyOcspReply(reply, issuer->x509(), text.getUtf8(), nonce, log))
        return true;
    reply.clear();
    return false;
}
