// The REST object's ways of authorization.
#include "http/auth/ClsAuthAws.h"
#include "http/auth/ClsAuthAzureAD.h"
#include "http/auth/ClsAuthAzureSAS.h"
#include "http/auth/ClsAuthAzureStorage.h"
#include "http/auth/ClsAuthGoogle.h"
#include "http/auth/ClsOAuth1.h"
#include "http/EventCall.h"
#include "http/oauth2/ClsOAuth2.h"
#include "http/rest/ClsRest.h"
#include "http/signing/MwsSignature.h"
#include "objects/ClsSecureString.h"

bool ClsRest::SetAuthBasic(const XString& user, const XString& password) {
    EventCall call(*this, "SetAuthBasic");
    return call.end(m_auth.setBasic(user, password, call.log));
}

bool ClsRest::SetAuthBasicSecure(const ClsSecureString& user, const ClsSecureString& password) {
    EventCall call(*this, "SetAuthBasicSecure");
    XBurnAfterUsing plainUser, plainPassword;
    return call.end(user.getSecStringX(plainUser, call.log) && password.getSecStringX(plainPassword, call.log) &&
                    m_auth.setBasic(plainUser, plainPassword, call.log));
}

bool ClsRest::setAuth(const char* methodName, RestAuth::Kind kind, ClsBase& object) {
    EventCall call(*this, methodName);
    m_auth.set(kind, object);
    return call.end(true);
}

bool ClsRest::ClearAuth() {
    EventCall call(*this, "ClearAuth");
    m_auth.clear();
    return call.end(true);
}

bool ClsRest::SetAuthAws(ClsAuthAws& auth) { return setAuth("SetAuthAws", RestAuth::kAws, auth); }
bool ClsRest::SetAuthAzureAD(ClsAuthAzureAD& auth) { return setAuth("SetAuthAzureAD", RestAuth::kAzureAd, auth); }
bool ClsRest::SetAuthAzureSas(ClsAuthAzureSAS& auth) { return setAuth("SetAuthAzureSas", RestAuth::kAzureSas, auth); }
bool ClsRest::SetAuthGoogle(ClsAuthGoogle& auth) { return setAuth("SetAuthGoogle", RestAuth::kGoogle, auth); }
bool ClsRest::SetAuthOAuth2(ClsOAuth2& auth) { return setAuth("SetAuthOAuth2", RestAuth::kOAuth2, auth); }

bool ClsRest::SetAuthAzureStorage(ClsAuthAzureStorage& auth) {
    return setAuth("SetAuthAzureStorage", RestAuth::kAzureStorage, auth);
}

bool ClsRest::SetAuthOAuth1(ClsOAuth1& auth, bool inQuery) {
    return setAuth("SetAuthOAuth1", inQuery ? RestAuth::kOAuth1InQuery : RestAuth::kOAuth1, auth);
}

bool ClsRest::AddMwsSignature(const XString& verb, const XString& path, const XString& domain,
                              const XString& secretKey) {
    EventCall call(*this, "AddMwsSignature");
    m_queryParams.removeParam("Signature", true);
    m_queryParams.removeParam("Timestamp", true);
    MwsSignature made;
    return call.end(
        made.compute(verb.getUtf8(), domain.getUtf8(), path.getUtf8(), secretKey, m_queryParams, call.log) &&
        addQueryParam("Timestamp", made.timestamp.getString()) &&
        addQueryParam("Signature", made.signature.getString()));
}
