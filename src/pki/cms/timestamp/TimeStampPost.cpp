// The one place where signatures reach up to HTTP.
#include "core/base/ClsRef.h"
#include "http/client/ClsHttp.h"
#include "pki/cms/timestamp/TimeStampProtocol.h"
#include "pki/store/SystemCerts.h"

bool TimeStampProtocol::post(const Post& how, const DataBuffer& request, DataBuffer& reply, SystemCerts& repository,
                             LogBase& log) {
    // Made only when the caller gave no object, and released at the end; a given one stays the
    // caller's.
    const ClsRef<ClsHttp> own(how.http ? nullptr : ClsHttp::createNewCls());
    ClsHttp* const http = how.http ? static_cast<ClsHttp*>(how.http) : own.get();
    if (!http) return false;
    // Declared after own, so that the lock is let go before the object is.
    CritSecExitor lock(http);
    if (const SystemCerts* const known = http->getSystemCertsPtr()) repository.mergeSysCerts(*known, log);

    const XString url(how.url.getString());
    const ClsHttp::Body body{request, "application/timestamp-query"};
    HttpResult result;
    if (!how.login) return http->binaryRequest("POST", url, body, result, reply, ClsHttp::kOwnUrl, how.progress, log);
    XBurnAfterUsing password;
    // Whoever gives a login must give a password too, since only the login is tested for null.
    password.setFromSbUtf8(*how.password);
    return http->postAs(XString(how.login->getString()), password, url, body, reply, how.progress, log);
}
