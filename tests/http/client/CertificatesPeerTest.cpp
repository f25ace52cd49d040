#include <optional>

#include "http/TlsFront.h"
#include "json/ClsJsonObject.h"
#include "objects/ClsBinData.h"
#include "pki/cert/ClsCert.h"
#include "pki/crypt/ClsCrypt2.h"

namespace {

TEST(SlowHttpCertificatesPeer, OcspCheckBelievesOnlyTheIssuer) {
    TestCa& ca = TestCa::shared();
    ScriptedServer nothing(echo());
    string options;
    ScriptedServer responder(serving([&](const string& request) {
        return response("200 OK", "", has(request, "secret") ? "" : ca.ocspReply(payloadOf(request), nullptr, options));
    }));
    CertOrder order;
    order.extensions = "authorityInfoAccess=OCSP;URI:" + responder.url();
    const TestCert& cert = ca.issue(order);
    const TlsFront server(nothing, cert), withoutUrl(nothing);
    std::optional<ActiveRoot> trusted(std::in_place);
    ClsHttp http;
    http.put_AuthToken(X("secret"));
    const auto check = [&](const TlsFront& front) {
        return http.OcspCheck(X("https://127.0.0.1/x"), front.port(), nullptr);
    };
    EXPECT_EQ(check(server), 0) << lastErrorText(http);
    ca.revoke(cert);
    EXPECT_EQ(check(server), 1);
    options = "-rsigner " + ca.ecLeaf().certFile + " -rkey " + ca.ecLeaf().keyFile;
    EXPECT_EQ(check(server), -1);
    EXPECT_EQ(check(withoutUrl), -1);
    EXPECT_TRUE(has(lastErrorText(http), "Cert has no OCSP URL."));

    trusted.reset();
    http.put_RequireSslCertVerify(true);
    http.put_TlsPinSet(X("sha256, hex, 00"));
    const Ref<ClsCert> shown(http.GetServerSslCert(X("127.0.0.1"), server.port(), nullptr));
    EXPECT_TRUE(shown && derOf(shown->getCertificateDoNotDelete()) == cert.der() && http.get_RequireSslCertVerify());

    ClsJsonObject description;
    ClsBinData der;
    description.Load(X(R"({"request":[{"cert":{"issuerNameHash":"AA==","serialNumber":"01"}}]})"));
    description.put_I(7);
    EXPECT_FALSE(http.CreateOcspRequest(description, der));
    EXPECT_TRUE(has(lastErrorText(http), "No request[i].cert.issuerKeyHash"));
    EXPECT_EQ(description.get_I(), 7);
}

TEST(SlowHttpCertificatesPeer, TimeStampsByHand) {
    TestCa& ca = TestCa::shared();
    ClsHttp http;
    ClsBinData request, reply;
    ClsCert authority, stranger;
    ASSERT_TRUE(authority.LoadPem(X(ca.timeStamper().pem())));
    ASSERT_TRUE(stranger.LoadPem(X(ca.ecLeaf().pem())));
    ASSERT_TRUE(http.CreateTimestampRequest(X("sha256"), X(string(43, 'A') + "="), X(""), true, true, request));
    reply.m_data.append(Bytes(bodyOf(http.PBinaryBd(X("POST"), X(ca.url("/tsa")), request,
                                                    X("application/timestamp-query"), false, false, nullptr))));
    EXPECT_EQ(http.VerifyTimestampReply(reply, authority), 0) << lastErrorText(http);
    EXPECT_EQ(http.VerifyTimestampReply(reply, stranger), -2);
    EXPECT_EQ(http.VerifyTimestampReply(request, authority), -1);
    EXPECT_FALSE(http.CreateTimestampRequest(X("sha512/256"), X(""), X(""), true, true, request));
    EXPECT_EQ(request.get_NumBytes(), 0);
}

TEST(SlowHttpCertificatesPeer, SignaturesFetchTheirTimeStamps) {
    TestCa& ca = TestCa::shared();
    ScriptedServer authority(serving([&](const string& request) {
        if (fieldOf(request, "Authorization") != "Basic dTpw") return response("401 No");
        return response("200 OK", "", ca.timeStampReply(payloadOf(request)));
    }));
    ClsCert cert;
    ASSERT_TRUE(cert.LoadPem(X(ca.rsaLeaf().pem())));
    ASSERT_TRUE(cert.SetPrivateKeyPem(X(ca.rsaLeaf().keyPem())));
    const Ref<ClsHttp> http(ClsHttp::createNewCls());
    http->put_Login(X("own"));
    ClsCrypt2 crypt;
    crypt.SetSigningCert(cert);
    const auto isStamped = [&](const string& password) {
        crypt.put_SigningAttributes(X(
            R"({"contentType":1,"messageDigest":1,"timestampToken":{"enabled":true,"requestTsaCert":true,"tsaUsername":"u","tsaUrl":")" +
            authority.url() + R"(","tsaPassword":")" + password + "\"}}"));
        Bytes signature;
        return crypt.SignBytes(Bytes("text"), signature, nullptr) && has(stringOf(signature), ca.timeStamper().der());
    };
    EXPECT_TRUE(isStamped("p")) << lastErrorText(crypt);
    crypt.SetTsaHttpObj(*http);
    EXPECT_TRUE(isStamped("p"));
    EXPECT_TRUE(http->get_LastStatus() == 200);
    EXPECT_FALSE(isStamped("wrong"));
    EXPECT_TRUE(http->get_LastStatus() == 401);
    EXPECT_EQ(get(*http, &ClsHttp::get_Login), "own");
    EXPECT_FALSE(http->get_BasicAuth());
}

}  // namespace
