// What XAdES properties need from the net.
#include "asn1/Der.h"
#include "core/log/LogNull.h"
#include "http/client/ClsHttp.h"
#include "json/ClsJsonObject.h"
#include "pki/cert/ClsCert.h"
#include "pki/cms/_clsCades.h"
#include "pki/x509/Certificate.h"
#include "xmlsig/create/Xades.h"

// An HTTP object that the options already hold goes before a new one, so the application's own
// connection settings apply. The result is null when a new one can't be created, and both callers
// test for that.
static ClsRef<ClsHttp> httpOf(const _clsCades& options, LogBase& log) {
    ClsBase* given = options.referenceTsaHttp();
    ClsRef<ClsHttp> http(given ? static_cast<ClsHttp*>(given) : ClsHttp::createNewCls());
    if (!http) log.LogError("Unable to create HTTP object.");
    return http;
}

bool Xades::fetchCrl(const StringBuffer& url, DataBuffer& der) {
    LogContextExitor context(m_log, "fetchCrlRevocationRef");
    const ClsRef<ClsHttp> http = httpOf(m_http, m_log);
    if (!http) return false;
    // Held until the status has been read: the object may be shared, and another request in
    // between would replace LastStatus.
    CritSecExitor lock(http.get());
    const bool ok = http->quickGet(XString(url.getString()), der, ClsHttp::kStrangersUrl, nullptr, m_log);
    m_log.LogDataLong("responseStatusCode", http->get_LastStatus());
    m_log.LogDataUint32("responseSize", der.getSize());
    // A finished transfer isn't enough. A 404 whose body is an error page makes quickGet succeed,
    // yet that page must not pass for a revocation list. On false, der may still hold such a body.
    if (ok && http->get_LastStatus() == 200) return true;
    m_log.LogDataHex("responseData", der.getData2(), der.getSize() < 1000 ? der.getSize() : 1000);
    return false;
}

static void logOcspOutcome(const DataBuffer& reply, LogBase& log) {
    static constexpr char kCertStatus[] = "response.cert[0].status";
    const ClsRef<ClsJsonObject> json(ClsJsonObject::createNewCls());
    if (!json) return;
    LogNull quiet;
    // Non-zero means that the reply carries no certificate status to look for; with zero, the JSON
    // is searched for that of the first certificate.
    if (const int status = Der::parseOcspReply(reply, *json, log)) {
        log.LogDataLong("ocspStatus", status);
        log.LogError("OCSP request failed.");
        ClsHttp::logOcspStatus(status, log);
    } else if (json->hasMember(kCertStatus, quiet)) {
        const int certStatus = json->intOf(kCertStatus, log);
        log.LogInfo(certStatus == 0   ? "OCSP reply indicates certificate status is Good."
                    : certStatus == 1 ? "OCSP reply indicates certificate status is Revoked."
                                      : "OCSP reply indicates certificate status is Unknown.");
    } else {
        log.LogError("Could not find cert status in OCSP response.");
        StringBuffer text;
        if (json->emitToSb(text, log)) log.LogDataSb("ocspResponseJson", text);
    }
}

// The outcome goes to the log and nowhere else, so a revoked certificate doesn't stop the caller.
// m_settings.cert must be set.
void Xades::checkByOcsp(Certificate& cert, const StringBuffer& url) {
    m_log.LogDataSb("OcspUrl", url);
    m_log.LogInfo("Doing OCSP check...");
    const ClsRef<ClsHttp> http = httpOf(m_http, m_log);
    SystemCerts* repository = m_settings.cert->getSystemCertsPtr();
    DataBuffer reply;
    if (!repository) {
        m_log.LogError("Cert has no sys certs ref.");
    } else if (!http || !cert.doOcspCheck(*http, url.getString(), *repository, reply, m_log, nullptr) ||
               reply.empty()) {
        m_log.LogError("Failed to do OCSP check for this certificate.");
    } else {
        logOcspOutcome(reply, m_log);
    }
}
