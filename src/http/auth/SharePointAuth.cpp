/*
 * Signs a user in by a chain of four requests, each of which leaves in a member or a header what a
 * later one needs. The site's 401 gives an endpoint path, the identity provider tells whether the
 * account is federated, a token service trades the password for a token, and the site answers the
 * token with a cookie. The order is fixed, and the first failing step ends the chain. The requests
 * with the name or the password go through m_ownClient; only the last one uses the caller's
 * client, because the cookie has to end up there.
 */
#include "http/auth/SharePointAuth.h"

#include "core/base/ClsRef.h"
#include "http/client/ClsHttpRequest.h"
#include "http/client/ClsHttpResponse.h"
#include "http/HttpText.h"
#include "http/ServiceHosts.h"
#include "json/ClsJsonObject.h"
#include "net/url/UrlObject.h"
#include "objects/ClsSecureString.h"
#include "xml/ClsXml.h"

namespace {

// Sent with the value t in the first and the last request, the two that go to the site.
constexpr char kAcceptedField[] = "X-IDCRL_ACCEPTED";

// The path has to bring its leading slash, since nothing is put between the host and it.
void getProviderUrl(const char* path, StringBuffer& out) {
    ServiceHosts::getFirst(ServiceHosts::kIdentityProvider, out);
    out.prepend("https://");
    out.append(path);
}

// Only the text passes through appendXmlText; the markup goes in as it stands. A password such as
// a<b thus remains character data and can't open an element.
void appendText(const char* markup, const char* text, StringBuffer& out) {
    out.append(markup);
    appendXmlText(text, out);
}

// A WS-Trust issue request in SOAP 1.2.
void buildStsXml(const XString& username, const XString& password, const XString& siteUrl,
                 const StringBuffer& serviceUrl, StringBuffer& out) {
    // The envelope names the address it is posted to, so serviceUrl must be the final URL,
    // federated or not.
    appendText(
        "<?xml version=\"1.0\" encoding=\"utf-8\"?>\r\n"
        "<s:Envelope xmlns:s=\"http://www.w3.org/2003/05/soap-envelope\""
        " xmlns:a=\"http://www.w3.org/2005/08/addressing\""
        " xmlns:u=\"http://docs.oasis-open.org/wss/2004/01/oasis-200401-wss-wssecurity-utility-1.0.xsd\">"
        "<s:Header>"
        "<a:Action s:mustUnderstand=\"1\">http://schemas.xmlsoap.org/ws/2005/02/trust/RST/Issue</a:Action>"
        "<a:ReplyTo><a:Address>http://www.w3.org/2005/08/addressing/anonymous</a:Address></a:ReplyTo>"
        "<a:To s:mustUnderstand=\"1\">",
        serviceUrl.getString(), out);
    appendText(
        "</a:To>"
        "<o:Security s:mustUnderstand=\"1\""
        " xmlns:o=\"http://docs.oasis-open.org/wss/2004/01/oasis-200401-wss-wssecurity-secext-1.0.xsd\">"
        "<o:UsernameToken><o:Username>",
        username.getUtf8(), out);
    appendText("</o:Username><o:Password>", password.getUtf8(), out);
    // AppliesTo names the site that the token is meant for, as opposed to the service that issues
    // it.
    appendText(
        "</o:Password></o:UsernameToken></o:Security></s:Header>"
        "<s:Body><t:RequestSecurityToken xmlns:t=\"http://schemas.xmlsoap.org/ws/2005/02/trust\">"
        "<wsp:AppliesTo xmlns:wsp=\"http://schemas.xmlsoap.org/ws/2004/09/policy\">"
        "<a:EndpointReference><a:Address>",
        siteUrl.getUtf8(), out);
    // NoProofKey asks for a bearer token. The last step sends the token alone and has no key to
    // prove possession with.
    out.append(
        "</a:Address></a:EndpointReference></wsp:AppliesTo>"
        "<t:KeyType>http://schemas.xmlsoap.org/ws/2005/05/identity/NoProofKey</t:KeyType>"
        "<t:RequestType>http://schemas.xmlsoap.org/ws/2005/02/trust/Issue</t:RequestType>"
        "<t:TokenType>urn:oasis:names:tc:SAML:1.0:assertion</t:TokenType>"
        "</t:RequestSecurityToken></s:Body></s:Envelope>\r\n");
}

}  // namespace

// The two clients talk to different hosts. The site's pins and SNI name would not fit the identity
// provider, so they are taken out again after the copy, while proxies, TLS options and time-outs
// stay.
SharePointAuth::SharePointAuth(ClsHttp& client, ProgressEvent* progress, LogBase& log)
    : m_client(client), m_progress(progress), m_log(log) {
    // Set before any bytes arrive, since the reply holds the token.
    m_tokenResponse.m_secure = true;
    m_ownClient.copyConnectionSettings(client);
    // These two name the site.
    m_ownClient.put_TlsPinSet(XString());
    m_ownClient.put_SniHostname(XString());
}

// The operands run from left to right and stop at the first false. The password is therefore not
// taken out of its secure string until the site and the identity provider have answered as
// expected.
bool SharePointAuth::sharepointAuth(const XString& siteUrl, const XString& username, ClsSecureString& password) {
    LogContextExitor context(m_log, "sharepointAuth");
    m_log.LogDataUrl("siteUrl", siteUrl.getUtf8());
    m_log.LogDataX("username", username);
    XBurnAfterUsing plain;
    return getWwwAuthenticateEndpoint(siteUrl) && getUserRealm(username) && password.getSecStringX(plain, m_log) &&
           getBinarySecurityToken(siteUrl, username, plain) && getSpOidCrlCookie(siteUrl);
}

// The header is logged with masking in any case, the body only on request: a token service's reply
// is kept out.
void SharePointAuth::logClsHttpResponse(ClsHttpResponse& response, bool withBody) {
    LogContextExitor context(m_log, "httpResponse");
    XString header, body;
    response.getHeaderText(header, m_log);
    m_log.LogDataLong("responseStatusCode", response.get_StatusCode());
    logMaskedHeader("responseHeader", header.getUtf8Sb(), m_log);
    if (!withBody) return;
    response.getBodyText(body, m_log);
    m_log.LogDataX("responseBody", body);
}

// A null response means that the request itself failed, and is turned into false without a further
// log entry here. With another status than the expected one, the log gets the expected number
// first and then the real one with the header.
bool SharePointAuth::expectStatus(ClsHttpResponse* response, int status, bool mayLogBody) {
    if (!response) return false;
    if (response->get_StatusCode() == status) return true;
    StringBuffer message;
    message.append_d("Expected %d response status code.", status);
    m_log.LogError(message.getString());
    logClsHttpResponse(*response, mayLogBody);
    return false;
}

bool SharePointAuth::getWwwAuthenticateEndpoint(const XString& siteUrl) {
    LogContextExitor context(m_log, "getWwwAuthenticateEndpoint");
    // A new client carries no login, cookies or default header fields of the caller, so that the
    // site answers with its challenge. It keeps the caller's pins and SNI name, as it does go to
    // the site.
    ClsHttp anonymous;
    anonymous.copyConnectionSettings(m_client);
    anonymous.setRequestHeader(kAcceptedField, "t", m_log);
    const ClsRef<ClsHttpResponse> response(anonymous.quickRequest("GET", siteUrl, m_progress, m_log));
    // Here 401 is the success. A 200 would bring no challenge, and so no endpoint for the last
    // step.
    if (!expectStatus(response.get(), 401)) return false;
    XString header, body, challenge;
    response->getHeaderText(header, m_log);
    response->getBodyText(body, m_log);
    m_log.LogDataLong("responseStatus", response->get_StatusCode());
    logMaskedHeader("xResponseHeader", header.getUtf8Sb(), m_log);
    m_log.LogDataX("xResponseBody", body);

    if (!response->GetHeaderField(XString("WWW-Authenticate"), challenge))
        return failWith(m_log, "Expected a WWW-Authenticate header.");
    m_log.LogDataX("WWW_Authenticate", challenge);
    // From EndPoint="/a/b" in the challenge this takes /a/b.
    XString path;
    // Anything but a path would lead the token to another host.
    if (!challenge.getDelimited("EndPoint=", "\"", "\"", path) || !path.beginsWithUtf8("/", false))
        return failWith(m_log, "Expected an EndPoint in the WWW-Authenticate header.");
    m_log.LogDataX("wwwAuthEndpoint", path);
    m_endpointPath.setString(path.getUtf8());
    // Escaping the opening brace is enough, because a variable is written {$name}.
    m_endpointPath.replaceAllOccurances("{", "%7B");  // no reference to the client's variables
    return true;
}

// Keeps the answer as text without parsing it. A 200 with something other than the expected JSON
// passes here, and the account then counts as not federated.
bool SharePointAuth::getUserRealm(const XString& username) {
    LogContextExitor context(m_log, "getUserRealm");
    StringBuffer url;
    getProviderUrl("/GetUserRealm.srf", url);
    ClsHttpRequest form;
    form.put_Charset(XString("utf-8"));
    form.addParam("login", username.getUtf8());
    form.addParam("handler", "1");
    const ClsRef<ClsHttpResponse> response(m_ownClient.postUrlEncodedUtf8(url.getString(), form, m_progress, m_log));
    if (!expectStatus(response.get(), 200)) return false;
    response->getBodyText(m_userRealm, m_log);
    m_log.LogDataX("userRealmJson", m_userRealm);
    return true;
}

// False is no error: it sends the caller to the common token service, and leaves url untouched.
bool SharePointAuth::getFederatedService(StringBuffer& url) {
    ClsJsonObject realm;
    StringBuffer type, authUrl;
    UrlObject parts;
    if (!realm.load(m_userRealm.getUtf8(), m_userRealm.getSizeUtf8(), m_log) ||
        !realm.sbOfPathUtf8("NameSpaceType", type, m_log) || !type.equals("Federated") ||
        !realm.sbOfPathUtf8_nonEmpty("AuthURL", authUrl, m_log) || !parts.loadUrlUtf8(authUrl.getString(), m_log))
        return false;
    // Of AuthURL only the host and perhaps the port are used, always with TLS, because the
    // password follows. An http URL with port 80 becomes port 443, while an https URL with port
    // 8443 keeps 8443.
    HttpOrigin(parts.m_host.getString(), parts.m_isTls ? parts.m_port : 443, true).appendUrl(url);
    url.append("/adfs/services/trust/13/usernamemixed");
    m_log.LogInfo("Using Federated AuthURL...");
    m_log.LogDataSb("AuthURL", url);
    return true;
}

// Posts the SOAP request to the account's own federation service or to the common one, and stores
// the raw reply. The token is taken out of it in the next step.
bool SharePointAuth::getBinarySecurityToken(const XString& siteUrl, const XString& username, const XString& password) {
    LogContextExitor context(m_log, "getBinarySecurityToken");
    StringBuffer url, request;
    const bool isFederated = getFederatedService(url);
    if (!isFederated) getProviderUrl("/extSTS.srf", url);
    // Must come before buildStsXml, which writes the password into this buffer.
    request.setSecureBuf(true);
    buildStsXml(username, password, siteUrl, url, request);

    m_ownClient.put_CookieDir(XString("memory"));
    m_ownClient.setRequestHeader("Content-Type",
                                 isFederated ? "application/soap+xml; charset=utf-8" : "application/xml", m_log);
    // The body has the password: it goes to no other address, and into no log.
    m_ownClient.put_FollowRedirects(false);
    // The path came over from the caller's client in the constructor.
    m_ownClient.put_SessionLogFilename(XString());
    m_log.pushVerboseLogging(false);
    const ClsRef<ClsHttpResponse> response(
        m_ownClient.postBody(url.getString(), request.getString(), m_progress, m_log));
    // Done before the response is looked at, so that a failed request also gets its logging level
    // back.
    m_log.popVerboseLogging();
    if (!expectStatus(response.get(), 200, false)) return false;
    response->GetResponseDb().m_secure = true;
    // Adds to the buffer rather than replacing it, so one object serves one sign-in.
    return m_tokenResponse.append(response->getBody());
}

bool SharePointAuth::extractBinarySecurityToken(StringBuffer& out) {
    LogContextExitor context(m_log, "extractBinarySecurityToken");
    ClsXml xml;
    xml.loadDb(m_tokenResponse, m_log);
    const ClsRef<ClsXml> element(xml.searchForTag(nullptr, "wsse:BinarySecurityToken"));
    // A SOAP fault that comes with status 200 has no such element and ends here.
    if (!element) return failWith(m_log, "Could not find wsse:BinarySecurityToken in SOAP XML.");
    element->get_Content(out);
    return out.getSize() > 0 || failWith(m_log, "Token is empty.");
}

// Trades the token for the cookie on the caller's client. Cookies stay switched on afterwards,
// since later requests must send the one received here.
bool SharePointAuth::getSpOidCrlCookie(const XString& siteUrl) {
    LogContextExitor context(m_log, "getSpOidCrlCookie");
    StringBuffer authorization, url(siteUrl.getUtf8()), cookieDir;
    authorization.setSecureBuf(true);
    if (!extractBinarySecurityToken(authorization)) return false;
    authorization.prepend("BPOSIDCRL ");
    url.trim2();
    while (url.lastChar() == '/') url.shorten(1);
    // The slashes at the end of the site URL are gone and the path is known to begin with one, so
    // exactly one slash joins them.
    url.append(m_endpointPath);

    m_client.put_SaveCookies(true);
    m_client.put_SendCookies(true);
    m_client.get_CookieDirSb(cookieDir);
    // A folder that the application has chosen is kept.
    if (cookieDir.allWhitespace()) m_client.put_CookieDir(XString("memory"));
    m_client.setRequestHeader("Authorization", authorization.getString(), m_log);
    m_client.setRequestHeader(kAcceptedField, "t", m_log);
    const ClsRef<ClsHttpResponse> response(m_client.quickRequest("GET", XString(url.getString()), m_progress, m_log));
    // Both fields are default ones and would go out with the caller's later requests, the token
    // included. They are removed before the status is checked, so a failure leaves none behind
    // either.
    m_client.removeRequestHeader("Authorization");
    m_client.removeRequestHeader(kAcceptedField);
    return expectStatus(response.get(), 200);
}
