/*
 * Gathers CRLs and OCSP replies over HTTP and puts them into the lists that go along with a
 * signature. For each signer the CRL comes first and is optional: trouble with it is at most
 * logged. The OCSP reply decides the result, and is kept only if it calls the certificate good.
 */
#include "pdf/signing/PdfRevocation.h"

#include "asn1/BerSlice.h"
#include "asn1/Der.h"
#include "core/log/LogNull.h"
#include "http/client/ClsHttp.h"
#include "json/ClsJsonObject.h"
#include "pki/cms/_clsCades.h"
#include "pki/store/SystemCerts.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"

// The list owns the element only once appendObject has succeeded. Until then it has to be deleted
// here.
static bool moveInto(ExtPtrArray& list, DataBuffer& bytes) {
    DataBuffer* element = DataBuffer::createNewObject();
    if (element) element->takeData(bytes);
    if (element && list.appendObject(element)) return true;
    delete element;
    return false;
}

bool PdfRevocation::collectForSigners(const ExtPtrArray& signers, _clsCades& out) {
    bool allGood = true;
    for (int i = 0; i < signers.getSize(); ++i) {
        Certificate* signer = CertificateHolder::getNthCert(signers, i, m_log);
        if (!signer) continue;
        collectCrl(*signer, out.m_crls);
        // This form calls collectOcspReply even after an earlier signer has failed, so the replies
        // for the others are still gathered.
        allGood &= collectOcspReply(*signer, out);
    }
    return allGood || failWith(m_log, "OCSP check(s) failed.");
}

void PdfRevocation::collectCrl(Certificate& signer, ExtPtrArray& crls) {
    constexpr unsigned int kSmallest = 21, kLargest = 65536;
    const Certificate* issuer = m_repository.sysCertsFindIssuer(signer, m_log);
    // A certificate that is its own issuer may lack an entry in the store without an error in the
    // log.
    if (!issuer && !signer.isIssuerSelf(m_log))
        m_log.LogError("Unable to find the issuer certificate for a signing certificate.");
    StringBuffer url;
    DataBuffer crl;
    // The list about the issuer: the signer has an OCSP reply.
    if (!issuer || !issuer->getCrlDistPoint(url, m_log) ||
        !m_http.quickGet(XString(url.getString()), crl, ClsHttp::kStrangersUrl, m_progress, m_log))
        return;
    m_log.LogDataUint32("crlSize", crl.getSize());
    // A server may answer with a web page instead of a list. Sizes out of range are dropped
    // silently; contents that aren't a single SEQUENCE are logged below.
    if (crl.getSize() < kSmallest || crl.getSize() > kLargest) return;
    // Under an EC key a whole list may have less than 256 bytes.
    if (BerSlice(crl).as(BerSlice::kSequence).isLast()) {
        moveInto(crls, crl);
    } else {
        m_log.LogError("Unexpected CRL contents");
        m_log.LogDataBase64Db("crlBase64", crl);
    }
}

bool PdfRevocation::collectOcspReply(Certificate& signer, _clsCades& out) {
    StringBuffer url;
    if (!signer.getOcspUrl(url, m_log)) {
        m_log.LogData("warning", "A signing certificate names no responder: \"ltvOcsp\" gets no reply for it.");
        return true;
    }
    LogContextExitor context(m_log, "OCSP_request");
    XString name;
    signer.getSubjectPart("CN", name, m_log);
    m_log.LogDataX("certCommonName", name);
    m_log.LogDataSb("ocspUrl", url);
    DataBuffer reply;
    // The order matters: only a reply that was found good gets into the list.
    return fetchGoodOcspReply(signer, url.getString(), reply, &out.m_ocspCerts) && moveInto(out.m_ocspResponses, reply);
}

bool PdfRevocation::fetchGoodOcspReply(Certificate& cert, const char* url, DataBuffer& reply,
                                       ExtPtrArrayRc* responderCerts) {
    constexpr char kStatusPath[] = "response.cert[0].status";
    if (!cert.doOcspCheck(m_http, url, m_repository, reply, m_log, m_progress) || reply.empty())
        return failWith(m_log, "Failed to do OCSP check for this certificate.");
    ClsJsonObject json;
    LogNull quiet;
    // This status is about the request as a whole: anything but 0 means that the responder gave no
    // answer. The certificate's own status is a separate value, read further down.
    if (const int status = Der::parseOcspReply(reply, json, responderCerts, m_log.m_verboseLogging ? m_log : quiet)) {
        m_log.LogDataLong("ocspStatus", status);
        m_log.LogError("OCSP request failed.");
        ClsHttp::logOcspStatus(status, m_log);
        return false;
    }
    // kGood is 0, so a missing member has to be ruled out first, whatever intOf makes of it.
    if (!json.hasMember(kStatusPath, quiet)) {
        StringBuffer text;
        json.emitToSb(text, quiet);
        m_log.LogError("Could not find cert status in OCSP response.");
        m_log.LogDataSb("ocspResponseJson", text);
        return false;
    }
    const int status = json.intOf(kStatusPath, quiet);
    constexpr int kGood = 0, kRevoked = 1;
    // Stands for all values but 0 and 1. Such a status fails just as a revoked one does.
    const char* meaning = "OCSP reply indicates certificate status is Unknown.";
    if (status == kGood) meaning = "OCSP reply indicates certificate status is Good.";
    if (status == kRevoked) meaning = "OCSP reply indicates certificate status is Revoked.";
    m_log.LogInfo(meaning);
    return status == kGood;
}
