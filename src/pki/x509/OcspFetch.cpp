#include "pki/x509/OcspFetch.h"

#include "core/log/LogBase.h"

bool fetchOcspReply(ClsHttp&, const char*, ClsJsonObject&, DataBuffer&, LogBase& log, ProgressEvent*) {
    log.LogError("OCSP over HTTP is not available yet.");
    log.LogError("OCSP POST failed.");
    return false;
}
