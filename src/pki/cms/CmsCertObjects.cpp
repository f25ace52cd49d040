// Where the CMS code takes or hands out certificate objects.

#include "pki/cert/ClsCert.h"
#include "pki/cert/ClsCertChain.h"
#include "pki/cms/_clsLastSignerCerts.h"
#include "pki/cms/timestamp/TimeStampProtocol.h"

// Logs the number of signers beside the index, so that a log shows how far off the index was. The
// callers open their log context first, which puts these entries under the caller's name.
Certificate* _clsLastSignerCerts::signerOrLog(int index, LogBase& log) {
    Certificate* cert = getSignerCertificate(index, log);
    if (cert) return cert;
    log.LogError("Invalid index.");
    log.LogDataLong("index", index);
    log.LogDataLong("num_signer_certs", get_NumSignerCerts());
    return nullptr;
}

ClsCert* _clsLastSignerCerts::getSignerCert(int index, LogBase& log) {
    LogContextExitor context(log, "getSignerCert");
    Certificate* cert = signerOrLog(index, log);
    return cert ? ClsCert::createFromCert(cert, log) : nullptr;
}

bool _clsLastSignerCerts::getSignerCert2(int index, ClsCert& out, LogBase& log) {
    LogContextExitor context(log, "getSignerCert2");
    Certificate* cert = signerOrLog(index, log);
    return cert && out.injectCert(cert, log);
}

// Looks the signer up directly instead of through signerOrLog, so a bad index gives a different
// message here, without the count.
ClsCertChain* _clsLastSignerCerts::getSignerCertChain(int index, SystemCerts& repository, LogBase& log) {
    LogContextExitor context(log, "getSignerCertChain");
    Certificate* cert = getSignerCertificate(index, log);
    if (!cert) log.LogError("No signer cert at the given index.");
    return cert ? ClsCertChain::constructCertChain(cert, repository, false, true, log) : nullptr;
}

int TimeStampProtocol::verifyTimestampReply(const DataBuffer& reply, ClsCert* cert, SystemCertsHolder& certsHolder,
                                            DataBuffer& token, LogBase& log, const DataBuffer* request) {
    // Cleared before the first return, so a token from an earlier call can't be taken for this
    // one's.
    token.clear();
    if (!certsHolder.getSystemCertsPtr()) {
        log.LogError("No system certs for verification.");
        return kMalformed;
    }
    // Held until the function returns, because the authority is a pointer borrowed from cert and
    // is used throughout the verification.
    CritSecExitor lock(cert);
    Certificate* authority = cert ? cert->getCertificateDoNotDelete() : nullptr;
    // Has to precede the verification, which looks for certificates in this same store.
    if (authority) certsHolder.mergeSysCerts(*cert, log);
    return verifyTimestampReply(reply, authority, *certsHolder.getSystemCertsPtr(), token, log, request);
}
