/*
 * Holds one way of authenticating at a time and applies it to a request. setBasic and set replace
 * the credentials, and sign has makeValue build the value for the current kind, then adds it as
 * the Authorization field. Some kinds change the request's query instead and leave the value
 * empty. The kind also tells the real class of `m_object`, so the two have to change together.
 */
#include "http/rest/RestAuth.h"

#include "core/codings/ContentCoding.h"
#include "http/auth/ClsAuthAws.h"
#include "http/auth/ClsAuthAzureAD.h"
#include "http/auth/ClsAuthAzureSAS.h"
#include "http/auth/ClsAuthAzureStorage.h"
#include "http/auth/ClsAuthGoogle.h"
#include "http/auth/ClsOAuth1.h"
#include "http/HttpText.h"
#include "http/oauth2/ClsOAuth2.h"
#include "http/Pieces.h"
#include "http/rest/RestRequest.h"
#include "http/rest/RestSigners.h"

void RestAuth::clear() {
    m_object = nullptr;
    m_basic.secureClear();
    m_kind = kNone;
}

bool RestAuth::setBasic(const XString& user, const XString& password, LogBase& log) {
    clear();
    XBurnAfterUsing both;
    // `m_kind` is still kNone here, so a failure leaves no credentials in force, not even the
    // earlier ones.
    if (!both.appendX(user) || !both.appendUtf8(":") || !both.appendX(password) ||
        !m_basic.setSecString(m_basicKey, both.getUtf8(), log))
        return false;
    m_kind = kBasic;
    return true;
}

void RestAuth::set(Kind kind, ClsBase& object) {
    clear();
    m_object = ClsRef<ClsBase>::sharing(&object);
    m_kind = kind;
}

bool RestAuth::makeBasic(StringBuffer& value, LogBase& log) {
    XBurnAfterUsing both;
    // For user "a" and password "b" the value is "Basic YTpi", the Base64 form of "a:b".
    return m_basic.getSecStringX(m_basicKey, both, log) && value.append("Basic ") &&
           ContentCoding::encodeBase64_noCrLf(both.getUtf8(), both.getSizeUtf8(), value);
}

// Works for each class that has get_AccessToken. An empty token is a failure, so that no request
// goes out with a bare type as its credentials.
template <typename Holder>
static bool makeBearer(const Holder& holder, const char* type, const char* complaint, StringBuffer& value,
                       LogBase& log) {
    XBurnAfterUsing token;
    holder.get_AccessToken(token);
    return token.isEmpty() ? failWith(log, complaint) : value.append3(type, " ", token.getUtf8());
}

static bool makeOAuth2(const ClsOAuth2& oauth, StringBuffer& value, LogBase& log) {
    XString type;
    oauth.get_TokenType(type);
    // A missing type counts as bearer, and "bearer" in whatever case is sent as "Bearer". Another
    // type goes out as the server spelled it.
    const bool isBearer = type.isEmpty() || type.equalsIgnoreCaseUtf8("bearer");
    return makeBearer(oauth, isBearer ? "Bearer" : type.getUtf8(), "No OAuth 2.0 access token.", value, log);
}

// Looks at the start of each piece between '&' signs, so "sv=" isn't found in "resv=1".
static bool hasParam(const StringBuffer& query, const char* name) {
    for (const StringBuffer& piece : Pieces(query, '&')) {
        if (piece.beginsWith(name)) return true;
    }
    return false;
}

static bool makeSas(ClsAuthAzureSAS& sas, StringBuffer& query, StringBuffer& value, LogBase& log) {
    log.LogInfo("Using Azure SAS Authorization...");
    XBurnAfterUsing token;
    if (!sas.generateSasToken(token, log)) return failWith(log, "Failed to generate SAS token.");
    // Azure Storage takes it in the query only. Its tokens name a version, unlike those of other services.
    if (!hasParam(token.getUtf8Sb(), "sv=")) return value.append2("SharedAccessSignature ", token.getUtf8());
    // A query that is signed already stays as it is, which keeps a repeated call from adding a
    // second token. Otherwise "a=1" becomes "a=1&" and the token, and an empty query becomes the
    // token alone.
    return hasParam(query, "sig=") || query.append2(query.getSize() > 0 ? "&" : "", token.getUtf8());
}

bool RestAuth::makeValue(RestRequest& request, StringBuffer& value, SocketParams& params, LogBase& log) {
    // Has to come before the lock and the casts, as Basic has no object behind it.
    if (m_kind == kBasic) return makeBasic(value, log);
    ClsBase* const object = m_object.get();
    CritSecExitor lock(object);
    switch (m_kind) {
        case kAws:
            return signForAws(*static_cast<ClsAuthAws*>(object), request, value, params, log);
        case kAzureAd:
            return makeBearer(*static_cast<ClsAuthAzureAD*>(object), "Bearer", "No Azure AD access token.", value, log);
        case kAzureSas:
            return makeSas(*static_cast<ClsAuthAzureSAS*>(object), request.query, value, log);
        case kAzureStorage:
            return signForAzureStorage(*static_cast<ClsAuthAzureStorage*>(object), request, value, params, log);
        case kGoogle:
            return makeBearer(*static_cast<ClsAuthGoogle*>(object), "Bearer", "No Google API access token.", value,
                              log);
        case kOAuth2:
            return makeOAuth2(*static_cast<ClsOAuth2*>(object), value, log);
        default:
            // Takes both OAuth 1.0 kinds. kNone doesn't get this far, because sign returns first.
            return signByOAuth1(*static_cast<ClsOAuth1*>(object), m_kind == kOAuth1InQuery, request, value, log);
    }
}

bool RestAuth::sign(RestRequest& request, SocketParams& params, LogBase& log) {
    // An Authorization field that the request already has is kept, and nothing is signed.
    // kOAuth1InQuery goes ahead all the same.
    if (m_kind == kNone || (m_kind != kOAuth1InQuery && request.fields.hasField("Authorization"))) return true;
    StringBuffer value;
    value.setSecureBuf(true);
    if (!makeValue(request, value, params, log) || !checkFieldValue("Authorization", value, log)) return false;
    // An empty value is no failure: an Azure Storage token, for one, went into the query.
    if (value.getSize() > 0) request.fields.addMimeField("Authorization", value.getString(), false, log);
    return true;
}
