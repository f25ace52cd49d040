#include "http/auth/ClsAuthAzureSAS.h"
#include "http/auth/ClsOAuth1.h"
#include "http/ClientSupport.h"
#include "http/rest/RestClient.h"

namespace {

// RFC 5849, section 1.2.
TEST(OAuth1Object, PublishedSignature) {
    ClsOAuth1 oauth;
    oauth.put_OauthUrl(X("http://photos.example.net/photos"));
    oauth.put_OauthVersion(X(""));
    oauth.put_ConsumerKey(X("dpf43f3p2l4k3l03"));
    oauth.put_ConsumerSecret(X("kd94hf93k423kf44"));
    oauth.put_Token(X("nnch734d00sl2jdk"));
    oauth.put_TokenSecret(X("pfkkdhi9sl3r4s00"));
    oauth.put_Timestamp(X("137131202"));
    oauth.put_Nonce(X("chapoH"));
    oauth.AddParam(X("size"), X("replaced"));
    oauth.AddParam(X("file"), X("vacation.jpg"));
    EXPECT_TRUE(oauth.Generate());
    EXPECT_TRUE(oauth.AddParam(X("size"), X("original")));
    EXPECT_TRUE(oauth.Generate());
    EXPECT_EQ(get(oauth, &ClsOAuth1::get_Signature), "MdpQcU8iPSUjWoN/UDMsK2sui9I=");
    for (const char* sameUrl :
         {"HTTP://Photos.Example.NET:80/photos", "http://photos.example.net/photos?size=original#top"}) {
        oauth.put_OauthUrl(X(sameUrl));
        if (strchr(sameUrl, '?')) oauth.RemoveParam(X("size"));
        EXPECT_TRUE(oauth.Generate());
        EXPECT_EQ(get(oauth, &ClsOAuth1::get_Signature), "MdpQcU8iPSUjWoN/UDMsK2sui9I=") << sameUrl;
    }
    EXPECT_TRUE(has(get(oauth, &ClsOAuth1::get_GeneratedUrl), "/photos?file=vacation.jpg&oauth_"));
    oauth.put_OauthUrl(X("photos.example.net/photos"));
    EXPECT_FALSE(oauth.Generate());
    oauth.put_OauthUrl(X("http://photos.example.net/photos"));
    EXPECT_TRUE(oauth.regenNonce(oauth.mlog()));
    EXPECT_EQ(get(oauth, &ClsOAuth1::get_Nonce).size(), 6u);
    oauth.put_SignatureMethod(X("RSA-SHA256"));
    EXPECT_FALSE(oauth.Generate() || oauth.RemoveParam(X("never")));
    oauth.put_SignatureMethod(X("RSA-SHA512"));
    EXPECT_FALSE(oauth.Generate());
    EXPECT_TRUE(has(lastErrorText(oauth), "cause: \"RSA-SHA512\" names no "));
    EXPECT_TRUE(has(lastErrorText(oauth), "Unrecognized OAUTH signature method"));
}

TEST(AzureSas, LinesTokenAndKey) {
    ClsAuthAzureSAS sas;
    X token;
    sas.put_AccessKey(X("a2V5"));
    sas.put_StringToSign(X(" b, unset ,a,b, ,"));
    sas.SetTokenParam(X("a"), X("ta"), X("first"));
    sas.SetTokenParam(X("b"), X("tb"), X("x%3A&\r"));
    sas.SetNonTokenParam(X("a"), X("b 1:"));
    sas.SetNonTokenParam(X("resourceURI"), X("blob"));
    // The MACs of "x%3A&\r\n\nb 1:\n\n\n".
    EXPECT_TRUE(sas.GenerateToken(token));
    EXPECT_EQ(token.str(), "ta=b%201%3A&tb=x%3A%26%0D&sig=4gNzD5l1AVdwK67qmGyzF0jX1ZYuNDrm40%2B12V%2FgAr8%3D");
    EXPECT_FALSE(has(lastErrorText(sas), between(token.str(), "sig=", "%")));
    RestClient rest("h.test");
    EXPECT_TRUE(rest->SetAuthAzureSas(sas));
    EXPECT_TRUE(has(rest.get("/c"), "\r\nAuthorization: SharedAccessSignature ta="));
    sas.SetTokenParam(X("v"), X("sv"), X("1"));
    EXPECT_TRUE(has(rest.get("/c?a=b"), "GET /c?a=b&ta=b%201%3A&tb=x%3A%26%0D&sv=1&sig=4gN"));
    EXPECT_FALSE(has(rest.get("/c?sig=own"), "Authorization") || has(rest.get("/c?sig=own"), "&ta="));
    EXPECT_FALSE(has(rest.log(), "4gN"));
    sas.SetNonTokenParam(X("resourceURI"), X("a.ServiceBus.test"));
    EXPECT_TRUE(sas.GenerateToken(token));
    EXPECT_EQ(between(token.str(), "sig=", ""), "BRdKecuWy8lSFi0Z%2FmgM5xrt5QEvH61H25HsLPakVmk%3D");
}

}  // namespace
