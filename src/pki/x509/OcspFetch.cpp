// The one place where certificates reach up to HTTP.
#include "pki/x509/OcspFetch.h"

#include "http/client/ClsHttp.h"

bool fetchOcspReply(ClsHttp& http, const char* url, ClsJsonObject& request, DataBuffer& reply, LogBase& log,
                    ProgressEvent* progress) {
    DataBuffer der;
    HttpResult result;
    if (!ClsHttp::createOcspRequest(request, der, log)) return failWith(log, "Failed to create OCSP request.");
    if (!http.binaryRequest("POST", XString(url), {der, "application/ocsp-request"}, result, reply,
                            ClsHttp::kStrangersUrl, progress, log))
        log.LogError("OCSP POST failed.");
    if (!result.complete) return false;
    log.LogDataLong("ocspResponseStatusCode", result.getStatusCode());
    log.LogDataBase64Db("ocspResponse", reply);
    return true;
}
