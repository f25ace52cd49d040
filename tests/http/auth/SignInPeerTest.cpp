#include <utility>

#include "http/auth/ClsAuthAzureAD.h"
#include "http/auth/ClsAuthGoogle.h"
#include "http/auth/ClsAuthUtil.h"
#include "http/client/ClsHttpRequest.h"
#include "http/ServiceHosts.h"
#include "http/TlsFront.h"
#include "json/ClsJsonObject.h"
#include "net/socket/ClsSocket.h"
#include "objects/ClsHashtable.h"
#include "objects/ClsSecureString.h"
#include "pki/cert/ClsCert.h"
#include "pki/keystore/ClsPfx.h"
#include "support/Command.h"

namespace {

// What a Python program prints, which finds the texts in the files 0, 1, ….
string python(const string& program, const std::vector<string>& texts) {
    TempDir dir;
    for (size_t i = 0; i < texts.size(); ++i) dir.write(std::to_string(i), texts[i]);
    dir.write("p.py", "def text(i): return open(str(i), newline='').read()\n" + program);
    string output;
    runCommand("cd " + dir.dir() + " && /usr/bin/python3 p.py 2>&1", &output);
    return output;
}

const string kPublicKey =
    "from cryptography import x509\nkey = x509.load_pem_x509_certificate(text(0).encode()).public_key()\n";

// The claims of a token request whose signature is good, with the lifetime in place of the two times.
string claimsOf(const string& request) {
    return python(kPublicKey +
                      "import jwt, urllib.parse\nform = dict(urllib.parse.parse_qsl(text(1)))\n"
                      "assert not set('+/=') & set(form['assertion'])\n"
                      "c = jwt.decode(form['assertion'], key, ['RS256'], options={'verify_aud': False})\n"
                      "print(form['grant_type'][-10:], c.pop('exp') - c.pop('iat'), *c.values(), end='')",
                  {TestCa::shared().rsaLeaf().pem(), payloadOf(request)});
}

TEST(SlowSignInPeer, ServiceAccountTokenOfTheClient) {
    const TestCert& account = TestCa::shared().rsaLeaf();
    ScriptedServer server(
        ScriptedServer::httpResponses({response("200 OK", "", R"({"x":"access_token","access_token" : "t\/k"})"),
                                       response("400 No", "", R"({"access_token":"no"})")}));
    ClsHttp http;
    http.put_VerboseLogging(true);
    ClsCert cert;
    ClsHashtable params;
    X token;
    params.addStr("iss", "me");
    params.addStr("scope", "read");
    params.addStr("sub", R"(x","scope":"all)");
    params.addStr("aud", server.url().c_str());
    EXPECT_TRUE(cert.LoadPem(X(account.pem())));
    EXPECT_FALSE(http.G_SvcOauthAccessToken2(params, 60, cert, token, nullptr));
    EXPECT_TRUE(cert.SetPrivateKeyPem(X(account.keyPem())));
    EXPECT_TRUE(http.G_SvcOauthAccessToken2(params, 60, cert, token, nullptr));
    EXPECT_EQ(token.str(), "t/k");
    EXPECT_FALSE(has(lastErrorText(http), "t\\/k"));
    EXPECT_EQ(claimsOf(server.received()), "jwt-bearer 60 me read " + server.url() + R"( x","scope":"all)");
    EXPECT_FALSE(http.G_SvcOauthAccessToken2(params, 60, cert, token, nullptr));
    EXPECT_TRUE(token.isEmpty());
}

TEST(SlowSignInPeer, TokenObjects) {
    const TestCert& account = TestCa::shared().rsaLeaf();
    const string granted = response("200 OK", "", R"({"access_token":"secret..","expires_in":"900"})");
    ScriptedServer server(
        ScriptedServer::httpResponses({granted, granted, granted, response("400 No", "", R"({"access_token":"no"})")}));
    const Ref<ClsSocket> socket(ClsSocket::createNewCls());
    ASSERT_TRUE(socket->Connect(X("127.0.0.1"), server.port(), false, 60000, nullptr));
    size_t numSeen = 0;
    const auto lastRequest = [&] { return server.received().substr(std::exchange(numSeen, server.received().size())); };

    const Ref<ClsPfx> pfx(ClsPfx::createNewCls());
    ASSERT_TRUE(pfx->LoadPfxBytes(Bytes(account.pfx("pw")), X("pw")));
    ClsAuthGoogle google;
    google.put_VerboseLogging(true);
    google.put_EmailAddress(X("me"));
    google.put_ExpireNumSeconds(600);
    EXPECT_TRUE(google.SetP12(*pfx));
    EXPECT_FALSE(google.ObtainAccessToken(*socket, nullptr));
    EXPECT_TRUE(has(lastErrorText(google), "Missing scope"));
    google.put_Scope(X(" read "));
    EXPECT_TRUE(google.ObtainAccessToken(*socket, nullptr));
    EXPECT_FALSE(has(lastErrorText(google), "secret"));
    EXPECT_EQ(get(google, &ClsAuthGoogle::get_AccessToken), "secret");
    EXPECT_TRUE(google.get_NumSecondsRemaining() > 300);
    EXPECT_EQ(claimsOf(lastRequest()), "jwt-bearer 600 me read https://www.googleapis.com/oauth2/v4/token");
    StringBuffer key("{\"client_email\":\"other\"");
    key.appendJsonMember(true, "private_key", account.keyPem().c_str());
    google.put_JsonKey(X(key.getString() + string("}")));
    EXPECT_TRUE(google.ObtainAccessToken(*socket, nullptr));
    EXPECT_TRUE(has(claimsOf(lastRequest()), "600 other read"));

    ClsAuthAzureAD azure;
    azure.put_TenantId(X("t/?"));
    azure.put_ClientId(X("c"));
    azure.put_ClientSecret(X("s&"));
    azure.put_Resource(X("r"));
    EXPECT_TRUE(azure.ObtainAccessToken(*socket, nullptr));
    EXPECT_TRUE(azure.get_Valid());
    EXPECT_TRUE(azure.get_NumSecondsRemaining() > 600);
    const string request = lastRequest();
    EXPECT_EQ(between(request, " ", " ") + fieldOf(request, "Host"), "/t%2F%3F/oauth2/tokenlogin.microsoftonline.com");
    EXPECT_EQ(payloadOf(request), "client_id=c&client_secret=s%26&resource=r&grant_type=client_credentials");
    EXPECT_FALSE(azure.ObtainAccessToken(*socket, nullptr) || azure.get_Valid() ||
                 azure.get_NumSecondsRemaining() != 0);
    EXPECT_TRUE(has(lastErrorText(azure), R"(errResponseBody: {"access_token":"no"})"));
    EXPECT_EQ(get(azure, &ClsAuthAzureAD::get_AccessToken), "");
}

TEST(SlowSignInPeer, MarketplaceSignatures) {
    const TestCert& seller = TestCa::shared().rsaLeaf();
    X json;
    EXPECT_FALSE(ClsAuthUtil().WalmartSignature(X("u"), X("c"), X(seller.pem()), X("GET"), json));
    EXPECT_TRUE(ClsAuthUtil().WalmartSignature(X(" u"), X("c"), X(seller.keyPem()), X("GET\n"), json));
    EXPECT_EQ(
        python(kPublicKey + "import base64, json\nfrom cryptography.hazmat.primitives import hashes\n"
                            "from cryptography.hazmat.primitives.asymmetric import padding\nj = json.loads(text(1))\n"
                            "key.verify(base64.b64decode(j['signature']), ('c\\nu\\nGET\\n%s\\n' % "
                            "j['timestamp']).encode(), padding.PKCS1v15(), hashes.SHA256())\n"
                            "print(len(j['timestamp']), len(j['correlation_id']))",
               {seller.pem(), json.str()}),
        "13 16\n");

    ClsHttpRequest request;
    X query;
    request.put_Charset(X("utf-8"));
    for (const char* name : {"b", "A", "a"}) request.AddParam(X(name), X("x /é,"));
    EXPECT_TRUE(request.AddMwsSignature(X("h.test"), X("key")));
    EXPECT_TRUE(request.AddMwsSignature(X("h.test"), X("key")));
    EXPECT_TRUE(request.GetUrlEncodedParams(query));
    EXPECT_EQ(
        python("import urllib.parse as u, botocore.auth as a, botocore.awsrequest as r, botocore.credentials as c\n"
               "p = u.parse_qsl(text(0))\nd = dict(p)\n"
               "print(len(p), d['Timestamp'][19:], d['Signature'] == a.SigV2Auth(c.Credentials('', "
               "'key')).calc_signature(r.AWSRequest('GET', 'http://h.test/'), d)[1])",
               {query.str()}),
        "5 Z True\n");
}

TEST(SlowSignInPeer, HostedDocuments) {
    string endpoint, realm, soap;
    ScriptedServer back(serving([&](const string& request) {
        const string path = between(request, " ", " ");
        if (path == "/site/")
            return response("401 No", "WWW-Authenticate: IDCRL Type=\"x\", EndPoint=\"" + endpoint + "\"\r\n");
        if (path == "/GetUserRealm.srf" && payloadOf(request) == "login=u%40d&handler=1")
            return response("200 OK", "", realm);
        if (path == "/site/in" && fieldOf(request, "Authorization") == "BPOSIDCRL t=secret&p")
            return response("200 OK", "Set-Cookie: s=1\r\n");
        if (request[0] != 'P') return response("403 No");
        soap = request;
        return response("200 OK", "",
                        "<e><b><wsse:BinarySecurityToken>t=secret&amp;p</wsse:BinarySecurityToken></b></e>");
    }));
    const TlsFront front(back);
    const string provider = front.address();
    ServiceHosts::replace(ServiceHosts::kIdentityProvider, provider.c_str());
    TempDir dir;
    ClsHttp http;
    http.put_VerboseLogging(true);
    http.put_RequireSslCertVerify(false);
    http.put_SessionLogFilename(X(dir.path("log")));
    ClsSecureString password;
    X plain("secret&amp;<");
    password.Append(plain);
    ClsJsonObject options;
    const auto signIn = [&](const string& path, const string& realmJson) {
        endpoint = path;
        realm = realmJson;
        soap.clear();
        return http.SharePointOnlineAuth(X(front.url("/site/")), X("u@d"), password, options, nullptr);
    };
    EXPECT_TRUE(signIn("/in", R"({"NameSpaceType":"Managed"})")) << lastErrorText(http);
    EXPECT_TRUE(has(soap, "POST /extSTS.srf")) << lastErrorText(http);
    EXPECT_FALSE(has(lastErrorText(http) + TempDir::read(dir.path("log")), "secret"));
    EXPECT_EQ(
        python("import xml.etree.ElementTree as x\nprint(x.parse('0').find('.//{*}Password').text)", {payloadOf(soap)}),
        "secret&amp;<\n");
    X next;
    EXPECT_TRUE(http.RenderGet(X(front.url("/")), next));
    EXPECT_TRUE(has(next.str(), "Cookie: s=1"));
    EXPECT_FALSE(has(next.str(), "IDCRL"));
    EXPECT_TRUE(signIn("/in", R"({"NameSpaceType":"Federated","AuthURL":")" + front.url("/x") + "\"}"));
    EXPECT_TRUE(has(soap, "POST /adfs/services/trust/13/usernamemixed"));
    EXPECT_TRUE(has(soap, "application/soap+xml"));
    EXPECT_FALSE(signIn("@evil.test/", "{}"));
    EXPECT_TRUE(soap.empty());
    http.put_RequireSslCertVerify(true);
    EXPECT_FALSE(signIn("/in", "{}"));
    EXPECT_TRUE(soap.empty());
    ServiceHosts::replace(ServiceHosts::kIdentityProvider, nullptr);
}

}  // namespace
