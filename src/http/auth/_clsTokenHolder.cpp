/*
 * Posts a form over the application's connection and keeps the access token from the JSON reply,
 * with its lifetime and the time of the request. That time also serves as the mark of validity, so
 * it is written last and cleared first.
 */
#include "http/auth/_clsTokenHolder.h"

#include "core/base/ClsRef.h"
#include "core/containers/_zvParamSet.h"
#include "core/platform/Psdk.h"
#include "core/progress/ProgressMonitorPtr.h"
#include "core/progress/SocketParams.h"
#include "http/auth/ServiceAccountToken.h"
#include "http/HttpText.h"
#include "http/rest/ClsRest.h"

static bool failAbout(const char* text, const char* tokenName, LogBase& log) {
    StringBuffer message;
    message.append3(text, tokenName, ".");
    return failWith(log, message.getString());
}

// Quietly: a verbose log would show it.
static bool readSecretBody(ClsRest& rest, XString& out, ProgressEvent* progress, LogBase& log) {
    // The level is restored before the result is returned, so a failed read doesn't leave the log
    // quiet.
    log.pushVerboseLogging(false);
    const bool ok = rest.readRespBodyString(out, progress, log);
    log.popVerboseLogging();
    return ok;
}

void _clsTokenHolder::forgetToken() {
    m_timeObtained = 0;
    m_accessToken.clear();
}

bool _clsTokenHolder::requestToken(ClsSocket& socket, const TokenRequest& request, ProgressEvent* progress) {
    const ClsRef<ClsRest> rest(ClsRest::createNewCls());
    if (!rest || !rest->useConnection(socket, false, m_log)) return failWith(m_log, "Unable to use the connection.");
    for (int i = 0; i < request.form.getNumParams(); ++i) {
        StringBuffer name, value;
        // Set before the value is filled in, as a form may carry a secret.
        value.setSecureBuf(true);
        request.form.getParamByIndex(i, name, value);
        // The form's fields are handed over as query parameters, which sendReqFormUrlEncoded then
        // sends.
        rest->addQueryParam(name.getString(), value.getString());
    }
    rest->put_Host(XString(request.host));
    rest->put_HeartbeatMs(get_HeartbeatMs());
    ProgressMonitorPtr monitor(progress, m_heartbeatMs, m_percentDoneScale, 0);
    SocketParams params(monitor.getPm());
    if (!rest->sendReqFormUrlEncoded(XString("POST"), XString(request.path), params, m_log))
        return failAbout("Failed to send HTTP request to get ", request.tokenName, m_log);

    // Taken before the wait for the reply, so the wait counts against the lifetime: 3600 seconds
    // after a wait of 5 leave 3595.
    const int64_t sentAt = Psdk::getCurrentUnixTime();
    const int status = rest->readResponseHeader(params, m_log);
    m_log.LogDataLong("responseCode", status);
    XBurnAfterUsing body;
    if (status < 0 || !readSecretBody(*rest, body, progress, m_log))
        return failAbout("Failed to get the HTTP response for the ", request.tokenName, m_log);
    if (status != 200) {
        logErrorBody("errResponseBody", status, body.getUtf8Sb(), m_log);
        return failWith(m_log, "non-success response status code.");
    }
    int lifetime = 0;
    if (!readAccessToken(body.getUtf8Sb(), m_accessToken, lifetime, m_log)) return false;
    m_lifetime = lifetime;
    m_timeObtained = sentAt;
    return true;
}

// With a lifetime of 3600, 600 elapsed seconds give 3000, and 3600 or more give 0. A clock set
// back behind the time of the request also gives 0.
int _clsTokenHolder::secondsRemainingOf(int lifetime) const {
    const int64_t obtained = m_timeObtained, elapsed = Psdk::getCurrentUnixTime() - obtained;
    return obtained == 0 || elapsed < 0 || elapsed >= lifetime ? 0 : static_cast<int>(lifetime - elapsed);
}
