#include "core/containers/_zvParamSet.h"
#include "http/auth/ClsOAuth1.h"
#include "http/HttpText.h"
#include "http/Pieces.h"
#include "http/rest/RestRequest.h"
#include "http/rest/RestSigners.h"
#include "net/url/ZelvaneUrl.h"

// Signing changes the request: the protocol's own parameters leave its query and its form, since they all travel in one
// place, the Authorization header or the query.

// Adds the text's parameters to `pairs`, and removes the protocol's own from the text.
static bool takePairs(StringBuffer& encoded, _zvParamSet& pairs) {
    if (!pairs.loadUrlQueryParamString(encoded, false)) return false;
    if (!encoded.containsSubstring("oauth_")) return true;
    StringBuffer kept;
    for (const StringBuffer& piece : Pieces(encoded, '&')) {
        if (!piece.beginsWith("oauth_")) kept.append2(kept.getSize() > 0 ? "&" : "", piece.getString());
    }
    return encoded.setString(kept);
}

// Of name="value", name="value"; the values are percent-encoded.
static void appendToQuery(const StringBuffer& credentials, StringBuffer& query) {
    for (StringBuffer& piece : Pieces(credentials, ',')) {
        piece.trim2();
        piece.removeCharOccurances('"');
        if (piece.beginsWith("oauth_")) query.append2(query.getSize() > 0 ? "&" : "", piece.getString());
    }
}

bool signByOAuth1(ClsOAuth1& settings, bool inQuery, RestRequest& request, StringBuffer& value, LogBase& log) {
    StringBuffer url(request.origin.tls ? "https://" : "http://"), uri, verb(request.verb);
    request.getField("Host", url);  // appends
    url.append(request.path);
    ZelvaneUrl::getOAuthBaseStringUri(url.getString(), uri);
    verb.toUpperCase();

    _zvParamSet pairs;
    if (!takePairs(request.query, pairs)) return false;
    if (request.isForm) {
        StringBuffer form;
        form.append(request.body.bytes());
        encodeBrackets(form);
        request.body.clear();
        if (!takePairs(form, pairs) || !request.body.append(form.getString(), form.getSize())) return false;
        request.setFraming(false, log);
    }
    if (!settings.signRequest(verb.getString(), uri.getString(), pairs, log))
        return failWith(log, "Failed to generate the OAuth 1.0a signature.");
    const StringBuffer& credentials = settings.params().AuthorizationHeader;
    if (!inQuery) return value.append2("OAuth ", credentials.getString());
    appendToQuery(credentials, request.query);
    return true;
}
