#include <algorithm>

#include "core/log/LogNull.h"
#include "crypto/hash/_zvHash.h"
#include "Jose.h"
#include "jose/JweContent.h"
#include "jose/SigningInput.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"
#include "peers/TestCa.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/SignaturePair.h"
#include "support/Mutations.h"
#include "support/TempDir.h"

namespace {

// RFC 7515, A.1 and A.3
const std::string kClaims =
    "eyJpc3MiOiJqb2UiLA0KICJleHAiOjEzMDA4MTkzODAsDQogImh0dHA6Ly9leGFtcGxlLmNvbS9pc19yb290Ijp0cnVlfQ";
const std::string kHs256 =
    "eyJ0eXAiOiJKV1QiLA0KICJhbGciOiJIUzI1NiJ9." + kClaims + ".dBjftJeZ4CVP-mB92K27uhbUJU1p1r_wW1gFWFOEjXk";
const char kMacKey[] = "AyM1SysPpbyDfgZld3umj1qzKObwVMkoqQ-EstJQLr_T-1qS0gZH75aKtMN3Yj0iPS4hcgUuTwjAzZr1Z9CAow";
const std::string kEs256 = "eyJhbGciOiJFUzI1NiJ9." + kClaims +
                           ".DtEhU3ljbEg8L38VWAfUAqOyKAM6-Xx-F4GawxaepmXFCgfTjDxw5djxLa8ISlSApmWQxfKTUJqPP3-Kg6NU1Q";
const char kEcKey[] =
    R"({"kty":"EC","crv":"P-256","x":"f83OJ3D2xF1Bg8vub9tLe1gHMzV76e8Tus9uPHvRVEU",)"
    R"("y":"x_FEzRu9m36HLN_tue659LNpXW6pCyStikYjKIWI5a0","d":"jpsQnnGQmL-YBIffH1136cspYG6-0iY7X1fCE9-E9LI"})";
const char kEdKey[] =
    "-----BEGIN PRIVATE KEY-----\n"
    "MC4CAQAwBQYDK2VwBCIEIBERERERERERERERERERERERERERERERERERERERERER\n"
    "-----END PRIVATE KEY-----\n";
// RFC 7516, A.3
const char kAesKey[] = "GawgguFyGrWKav7AX4VKUg";
const std::string kA128Kw =
    "eyJhbGciOiJBMTI4S1ciLCJlbmMiOiJBMTI4Q0JDLUhTMjU2In0.6KB707dM9YTIgHtLvtgWQ8mKwboJW3of9locizkDTHzBC2IlrT1oOQ."
    "AxY8DCtDaGlsbGljb3RoZQ.KDlTtXchhZTGufMYmOYGS4HffxPSUrfmqCHXaI9wOGY.U0m_YmjN04DJvceFICbCVQ";

std::string hs256(const std::string& header, const std::string& claims, const std::string& secret,
                  bool compact = true) {
    ClsJwt jwt;
    jwt.put_AutoCompact(compact);
    XString token;
    EXPECT_TRUE(jwt.CreateJwt(X(header), X(claims), X(secret), token));
    return token.getUtf8();
}

struct Jwe : ClsJwe {
    explicit Jwe(const std::string& header = "{}") {
        SetProtectedHeader(*json(header));
        SetWrappingKey(0, X(kAesKey), X("base64url"));
    }
    std::string encrypted(const std::string& text = "secret") {
        XString token;
        return Encrypt(X(text), X("utf-8"), token) ? token.getUtf8() : "failed";
    }
};

TEST(Jose, TheExamplesOfTheRfcs) {
    const KeyPair key(kEcKey);
    ClsJws jws;
    ASSERT_TRUE(jws.SetMacKey(0, X(kMacKey), X("base64url")));
    ASSERT_TRUE(jws.SetPublicKey(0, *key.open));
    for (const std::string& token : {kHs256, kEs256}) {
        ASSERT_TRUE(jws.LoadJws(X(" " + token + "\n")));
        EXPECT_EQ(jws.Validate(0), 1);
        std::string changed = token;
        changed[50] ^= 1;
        ASSERT_TRUE(jws.LoadJws(X(changed)));
        EXPECT_EQ(jws.Validate(0), 0);
    }
    EXPECT_TRUE(ClsJwt().VerifyJwtPk(X(kEs256), *key.open));
    Jwe jwe;
    EXPECT_EQ(decrypted(jwe, kA128Kw), "Live long and prosper.");
}

// All of RFC 7520 but the detached content of 4.5, each in its shortest form.
TEST(Jose, TheExamplesOfTheCookbook) {
    const Ref<ClsJsonObject> file = json(TempDir::read(TEST_DATA_DIR "/jose/rfc7520.json"));
    const auto at = [&](const std::string& path) {
        XString text;
        file->StringOf(X(path), text);
        return std::string(text.getUtf8());
    };
    const int count = file->SizeOfArray(X("examples"));
    EXPECT_EQ(count, 20);
    for (int i = 0; i < count; ++i) {
        const std::string example = "examples[" + std::to_string(i) + "].", section = at(example + "section"),
                          token = at(example + "token"), text = at("texts[" + at(example + "text") + "]");
        ClsJws jws;
        ClsJwe jwe;
        jwe.SetPassword(0, X(at(example + "password")));
        const int numKeys = std::max(1, file->SizeOfArray(X(example + "keys")));
        for (int k = 0; k < numKeys && file->HasMember(X(example + "keys")); ++k) {
            const std::string key = "keys[" + at(example + "keys[" + std::to_string(k) + "]") + "]";
            const std::string secret = at(key + ".k");
            if (secret.empty()) {
                XString jwk;
                Ref<ClsJsonObject>(file->ObjectOf(X(key)))->Emit(jwk);
                const KeyPair pair(jwk.getUtf8());
                jws.SetPublicKey(k, *pair.open);
                jwe.SetPrivateKey(k, *pair.secret);
            } else {
                jws.SetMacKey(k, X(secret), X("base64url"));
                jwe.SetWrappingKey(k, X(secret), X("base64url"));
            }
        }
        XString payload;
        for (int k = 0; k < numKeys; ++k) {
            if (section[0] == '5') {
                EXPECT_EQ(decrypted(jwe, token, k), text) << section << lastErrorText(jwe);
                continue;
            }
            EXPECT_TRUE(jws.LoadJws(X(token))) << section << lastErrorText(jws);
            EXPECT_EQ(jws.Validate(k), 1) << section << lastErrorText(jws);
            EXPECT_TRUE(jws.GetPayload(X("utf-8"), payload)) << section;
            EXPECT_TRUE(payload.equalsUtf8(text.c_str())) << section;
        }
    }
}

// RFC 7518, appendix C, gives the key that is agreed on.
TEST(Jose, TheKeyAgreementOfTheRfc) {
    const KeyPair bob(
        R"({"kty":"EC","crv":"P-256","x":"weNJy2HscCSM6AEDTDg04biOvhFhyyWvOHQfeF_PxMQ",)"
        R"("y":"e8lnCO-AlStT-NJVX-crhB7QRYhiix03illJOVAOyck","d":"VEmDZpDXXK8p8N0Cndsxs924q6nS1RXFASRl6BfUqdw"})");
    std::string token = base64url(
        R"({"alg":"ECDH-ES","enc":"A128GCM","apu":"QWxpY2U","apv":"Qm9i","epk":{"kty":"EC","crv":"P-256",)"
        R"("x":"gI0GAILBdu7T53akrFmMyGcsF3n5dO7MmwNBHKW5SV0","y":"SLW_xSffzlPWrHEVI30DHM_4egVwt3NQqeUD7nMFpps"}})");
    DataBuffer key, aad, plain;
    jose::JweContent content;
    LogNull log;
    ASSERT_TRUE(key.appendEncoded("VqqN6vgjbSBcIijNcacQGg", "base64url"));
    ASSERT_TRUE(aad.appendStr(token.c_str()));
    ASSERT_TRUE(plain.appendStr("secret"));
    ASSERT_TRUE(content.encrypt("A128GCM", key, aad, plain, log));
    token += ".";
    for (const DataBuffer* part : {&content.iv, &content.cipherText, &content.tag})
        token += "." + base64url({reinterpret_cast<const char*>(part->getData2()), part->getSize()});
    ClsJwe jwe;
    jwe.SetPrivateKey(0, *bob.secret);
    EXPECT_EQ(decrypted(jwe, token), "secret");
}

TEST(Jose, WhatDemandsAnExtensionIsRefused) {
    const std::string crit = R"("crit":["b64"],"b64":false})", token = hs256(R"({"alg":"HS256",)" + crit, "{}", "k");
    ClsJwt jwt;
    EXPECT_FALSE(jwt.VerifyJwt(X(token), X("k")));
    ClsJws jws;
    ASSERT_TRUE(jws.SetMacKey(0, X("k"), X("utf-8")));
    ASSERT_TRUE(jws.LoadJws(X(token)));
    EXPECT_EQ(jws.Validate(0), -1);
    Jwe jwe;
    EXPECT_EQ(decrypted(jwe, Jwe(R"({"alg":"dir","enc":"A128GCM",)" + crit).encrypted()), "refused");
    for (const ClsBase* object : std::initializer_list<const ClsBase*>{&jwt, &jws, &jwe})
        EXPECT_TRUE(logs(*object, "extensions that must be understood"));
}

TEST(Jwt, WritesItsPartsCompactOrAsGiven) {
    const std::string compact = hs256("HS256", "{ \"a\": 1 }", "k");
    EXPECT_EQ(compact.substr(0, compact.rfind('.')),
              base64url(R"({"alg":"HS256","typ":"JWT"})") + "." + base64url(R"({"a":1})"));
    ClsJwt jwt;
    XString text;
    EXPECT_TRUE(jwt.GetPayload(X(hs256("HS384", "{ \"a\": 1 }", "k", false)), text));
    EXPECT_STREQ(text.getUtf8(), "{ \"a\": 1 }");
    EXPECT_TRUE(jwt.GetPayload(X(hs256(R"({"alg":"HS256","cty":"JWT"})", compact, "k", false)), text));
    EXPECT_STREQ(text.getUtf8(), compact.c_str()) << "a nested token";
    EXPECT_FALSE(jwt.GetHeader(X("a.b"), text));
    EXPECT_TRUE(jwt.VerifyJwt(X(hs256("HS512", "{}", "AB")), X(" 0x4142")));
}

TEST(Jwt, RefusesForgeriesAndKeepsTheSignatureOutOfTheLog) {
    const KeyPair key(kEcKey);
    XString pem;
    key.open->GetPem(true, pem);
    const std::string good = hs256("HS256", "{}", "k"), signature = good.substr(good.rfind('.') + 1);
    const std::string x = "f83OJ3D2xF1Bg8vub9tLe1gHMzV76e8Tus9uPHvRVEU";
    ClsJwt jwt;
    for (const std::string& token : {base64url(R"({"alg":"none"})") + ".e30.", hs256("HS256", "{}", pem.getUtf8()),
                                     base64url(R"({"alg":"EdDSA"})") + ".e30." + x + x, good.substr(0, good.size() - 4),
                                     good + ".", good.substr(0, good.rfind('.') + 1)}) {
        EXPECT_FALSE(jwt.VerifyJwtPk(X(token), *key.open)) << token;
        EXPECT_FALSE(jwt.VerifyJwt(X(token), X("k"))) << token;
        EXPECT_FALSE(logs(jwt, signature.substr(0, 20).c_str()));
    }
    const char kOfNoSecret[] = "eyJhbGciOiJIUzI1NiJ9.e30.4E_Bsx-pJi3kOW9wVXN8CgbATwP09D9V5gxh9-9zSZ0";
    for (const char* unset : {"", "0x", " "}) EXPECT_FALSE(jwt.VerifyJwt(X(kOfNoSecret), X(unset)));
    XString out("old");
    EXPECT_FALSE(jwt.CreateJwt(X("HS256"), X("{}"), X(""), out));
    EXPECT_TRUE(out.isEmpty());
    EXPECT_TRUE(logs(jwt, "The secret is empty"));
    for (const std::string name : {"PS256", "HS999"}) {
        EXPECT_FALSE(jwt.CreateJwt(X(name), X("{}"), X("k"), out));
        EXPECT_TRUE(logs(jwt, ("\"" + name + "\" names no algorithm").c_str())) << lastErrorText(jwt);
    }
    EXPECT_FALSE(jwt.CreateJwtPk(X("ES384"), X("{}"), *key.secret, out)) << "another curve";
    _zvPublicKey onP256;
    DataBuffer made;
    LogNull log;
    const std::string header = base64url(R"({"alg":"ES384"})");
    const jose::SigningInput input{header, "e30"};
    const jose::SignatureAlgorithm onAnyCurve{"", jose::Scheme::kEcdsa, _zvHash::idSha384, nullptr, 0};
    ASSERT_TRUE(key.secret->toPrivateKey(onP256));
    ASSERT_TRUE(input.sign(onP256, onAnyCurve, made, log));
    const std::string bytes(reinterpret_cast<const char*>(made.getData2()), made.getSize());
    EXPECT_FALSE(jwt.VerifyJwtPk(X(header + ".e30." + base64url(bytes)), *key.open)) << "another curve";
    EXPECT_FALSE(jwt.CreateJwtPk(X("RS256"), X("{}"), *key.secret, out));
    EXPECT_TRUE(out.isEmpty());
    EXPECT_TRUE(logs(jwt, "ECC key provided, but alg indicates RSA."));
}

TEST(Jose, ProgramsTellFailuresApartByTheirSentences) {
    const KeyPair ec(kEcKey), rsa(TestCa::shared().rsaLeaf().keyPem()),
        otherRsa(TestCa::shared().intermediate().keyPem()), ed25519(kEdKey);
    const std::string hs = hs256("HS256", "{}", "k");
    XString out, rs;
    ClsJwt jwt;
    ASSERT_TRUE(jwt.CreateJwtPk(X("RS256"), X("{}"), *rsa.secret, rs));
    const auto says = [](const ClsBase& object, const char* sentence, bool succeeded) {
        EXPECT_FALSE(succeeded) << sentence;
        EXPECT_TRUE(logs(object, sentence)) << sentence << lastErrorText(object);
    };
    says(jwt, "Did not find alg.", jwt.CreateJwt(X(R"({"typ":"JWT"})"), X("{}"), X("k"), out));
    says(jwt, "The alg in the JOSE header must be for ECC or RSA\n    invalidAlg: ",
         jwt.CreateJwtPk(X(R"({"typ":"JWT"})"), X("{}"), *ec.secret, out));
    says(jwt, "The alg in the JOSE header must be for ECC or RSA\n", jwt.VerifyJwtPk(X(hs), *ec.open));
    says(jwt, "invalidAlg: rs256", jwt.VerifyJwt(rs, X("k")));
    says(jwt, "Failed to parse JWT for JOSE header", jwt.VerifyJwt(X("Bearer " + hs), X("k")));
    says(jwt, "Failed to base64url decode.", jwt.VerifyJwt(X(hs + "!"), X("k")));
    says(jwt, "RSA signature verification failed.", jwt.VerifyJwtPk(rs, *otherRsa.open));
    says(jwt, "ECC signature verification failed.", jwt.VerifyJwtPk(X(kEs256.substr(0, kEs256.size() - 6)), *ec.open));

    ClsJws jws;
    says(jws, "No alg header parameter found for signature.", jws.Validate(0) >= 0);
    says(jws, "invalid index", jws.Validate(1001) >= 0);
    says(jws, "Invalid compact JWS serialization", jws.LoadJws(X("a.b")));
    jws.SetProtectedHeader(0, *json(R"({"alg":"ES256"})"));
    says(jws, "No private key was provided for signing.\n", jws.CreateJws(out));
    for (const auto& [key, alg, sentence] :
         {std::tuple{&rsa, "ES256", "Need an ECC private key for the requested algorithm."},
          {&ed25519, "ES256", "cause: Need an ECC private key for the requested algorithm."},
          {&ed25519, "RS256", "cause: Need an RSA private key for the requested algorithm."},
          {&ec, "PS256", "Need an RSA private key for the requested algorithm."},
          {&ec, "ES384", "ECC private key's curve does not match the requested curve."}}) {
        jws.SetPrivateKey(0, *key->secret);
        jws.SetProtectedHeader(0, *json("{\"alg\":\"" + std::string(alg) + "\"}"));
        says(jws, sentence, jws.CreateJws(out));
    }
}

// Otherwise one signature would have many texts.
TEST(Jose, TheTextOfASignatureIsExact) {
    const KeyPair key(kEcKey);
    const std::string hs = hs256("HS256", "{}", "k");
    ClsJwt jwt;
    ClsJws jws;
    ASSERT_TRUE(jws.SetPublicKey(0, *key.open));
    EXPECT_TRUE(jwt.VerifyJwt(X(" " + hs + "\r\n"), X("k")));
    const auto refused = [&](const std::string& token, bool isMac) {
        EXPECT_FALSE(isMac ? jwt.VerifyJwt(X(token), X("k")) : jwt.VerifyJwtPk(X(token), *key.open)) << token;
        EXPECT_TRUE(logs(jwt, "cause: ")) << lastErrorText(jwt);
        EXPECT_TRUE(isMac || (jws.LoadJws(X(token)) && jws.Validate(0) == 0)) << token;
    };
    for (const std::string& token : {hs, kEs256}) {
        const std::string start = token.substr(0, token.rfind('.') + 1), signature = token.substr(start.size());
        std::string lastBit = token;
        ++lastBit.back();
        for (const std::string& changed : {start + "AAAA" + signature, start + "!! " + signature,
                                           start + "=" + signature, token + "A", token + "AAAA", token + "=A", lastBit})
            refused(changed, token == hs);
    }
}

// Load balancers keep the "=" of each part, and some issuers write ECDSA signatures as certificates have them.
TEST(Jose, OtherIssuersSignatures) {
    const KeyPair key(kEcKey);
    DataBuffer halves, der;
    halves.appendEncoded(kEs256.substr(kEs256.rfind('.') + 1).c_str(), "base64url");
    SignaturePair pair;
    ASSERT_TRUE(pair.readHalves(halves.getData2(), 64));
    ASSERT_TRUE(pair.appendDer(der));
    const std::string inDer = kEs256.substr(0, kEs256.rfind('.') + 1) +
                              base64url({reinterpret_cast<const char*>(der.getData2()), der.getSize()});
    ClsJws jws;
    ASSERT_TRUE(jws.SetPublicKey(0, *key.open));
    for (const std::string& token : {inDer, kEs256 + "=="})
        EXPECT_TRUE(ClsJwt().VerifyJwtPk(X(token), *key.open) && jws.LoadJws(X(token)) && jws.Validate(0) == 1);
    const char kPadded[] = "eyJhbGciOiJIUzI1NiIgfQ==.eyJhIjoxfQ==._umEs0pFzILu4USH_UKobrSaL0Hxt1qzG64i-IZlNrY=";
    EXPECT_TRUE(ClsJwt().VerifyJwt(X(kPadded), X("k")));
}

TEST(Jwt, RefusesWhatIsCutOff) {
    ClsJwt jwt;
    XString out;
    for (const bool compact : {true, false}) {
        jwt.put_AutoCompact(compact);
        for (const char* claims : {R"({"sub":"a","exp":123)", R"({"sub":"a","exp":"1)", R"({"a":{"b":1})",
                                   R"({"a":"\"})", "\n {\"a\":", " ", ""})
            EXPECT_FALSE(jwt.CreateJwt(X("HS256"), X(claims), X("k"), out)) << claims;
        EXPECT_FALSE(jwt.CreateJwt(X(R"({"alg":"HS256","typ":"JWT")"), X("{}"), X("k"), out));
        EXPECT_TRUE(jwt.CreateJwt(X("HS256"), X(R"({"a":"}\"{"} )"), X("k"), out));
    }
}

TEST(Jwt, TokensHaveAllClaimsAndAStandardHeader) {
    const struct {
        const char *header, *claims, *payload;
    } cases[] = {
        {"HS256", R"({"a":1,})", R"({"a":1})"},
        {R"({"alg":" hs256"})", R"({"a":1 "exp":2})", R"({"a":1,"exp":2})"},
        {"HS256", R"({"a":1,exp:2})", nullptr},
        {"HS256", R"({'exp':2})", nullptr},
        {"HS256", R"({"a":1}{"exp":2})", nullptr},
        {"HS256", R"({"a":tru})", nullptr},
        {"HS256", "{\"a\":\"\\\"b\nc\td\"\n}", R"({"a":"\"b\nc\td"})"},
        {R"({"typ":"JWT"})", "{}", nullptr},
        {"no JSON", "{}", nullptr},
    };
    ClsJwt jwt;
    XString out, header, payload;
    for (const auto& c : cases) {
        ASSERT_EQ(jwt.CreateJwt(X(c.header), X(c.claims), X("k"), out), c.payload != nullptr) << c.header << c.claims;
        if (!c.payload) continue;
        EXPECT_TRUE(jwt.GetPayload(out, payload));
        EXPECT_TRUE(jwt.GetHeader(out, header));
        EXPECT_STREQ(payload.getUtf8(), c.payload);
        EXPECT_NE(strstr(header.getUtf8(), R"("alg":"HS256")"), nullptr) << header.getUtf8();
    }
}

TEST(Jwt, TimesHaveALeewayAndGoBeyond2038) {
    ClsJwt jwt;
    const auto at = [&](const char* claim, int offset) {
        return "{\"" + std::string(claim) + "\":" + std::to_string(jwt.GenNumericDate(offset)) + "}";
    };
    const struct {
        std::string claims;
        int leeway;
        bool valid;
    } cases[] = {{"{}", 0, true},
                 {at("exp", -1), 0, false},
                 {at("exp", -1), 1000, true},
                 {at("exp", 1000), -2000, false},
                 {at("nbf", 1000), 5, false},
                 {at("nbf", 1000), 1000, true},
                 {R"({"exp":4102444800.5})", 0, true},
                 {R"({"nbf":18446744073709551617})", INT32_MAX, false},
                 {R"({"exp":"4102444800"})", 0, true},
                 {R"({"exp":"never"})", 0, false},
                 {R"({"nbf":"2999-01-01"})", 0, false},
                 {R"({"nbf":null})", 0, true},
                 {R"({"nbf":""})", 0, true},
                 {R"({"exp":null})", 0, false},
                 {R"({"exp":{}})", 0, false}};
    for (const auto& c : cases)
        EXPECT_EQ(jwt.IsTimeValid(X(hs256("HS256", c.claims, "k")), c.leeway), c.valid) << c.claims;
    EXPECT_FALSE(jwt.IsTimeValid(X(hs256("HS256", at("nbf", 1000), "k")), 0));
    EXPECT_TRUE(logs(jwt, "is before the nbf time")) << lastErrorText(jwt);
    EXPECT_FALSE(logs(jwt, "member not found")) << lastErrorText(jwt);
    EXPECT_EQ(jwt.GenNumericDate(INT32_MAX), INT32_MAX);
}

TEST(Jws, FormsAndFailures) {
    ClsJws jws;
    XString out;
    EXPECT_FALSE(jws.CreateJws(out));
    jws.SetPayload(X("hi"), X("utf-8"), false);
    jws.SetUnprotectedHeader(0, *json(R"({"alg":"none"})"));
    EXPECT_FALSE(jws.CreateJws(out));
    jws.put_PreferCompact(false);
    EXPECT_TRUE(jws.CreateJws(out));
    EXPECT_STREQ(out.getUtf8(), R"({"payload":"aGk","header":{"alg":"none"},"signature":""})");
    ASSERT_TRUE(jws.LoadJws(out));
    EXPECT_EQ(jws.Validate(0), -1);

    const KeyPair key(kEcKey);
    ClsStringBuilder text;
    text.m_str.setFromUtf8(" ");
    jws.SetProtectedHeader(1, *json(R"({"alg":"ES384"})"));
    jws.SetPrivateKey(1, *key.secret);
    EXPECT_FALSE(jws.CreateJwsSb(text));
    EXPECT_STREQ(text.m_str.getUtf8(), " ");
    jws.SetProtectedHeader(1, *json(R"({"alg":"ES256"})"));
    jws.SetProtectedHeader(0, *json(R"({"alg":"HS256"})"));
    jws.SetMacKey(0, X(""), X("hex"));
    ASSERT_TRUE(jws.CreateJwsSb(text));
    ASSERT_TRUE(jws.LoadJwsSb(text));
    ASSERT_TRUE(jws.SetPublicKey(1, *key.open));
    EXPECT_EQ(jws.get_NumSignatures(), 2);
    EXPECT_EQ(jws.Validate(0), -1) << "an empty key";
    EXPECT_EQ(jws.Validate(1), 1);
    EXPECT_EQ(jws.Validate(1001), -1);
    for (const char* broken : {"a.b", "e30.b.c.d", R"({"payload":"","signatures":[1]})", R"({"payload":""})"})
        EXPECT_FALSE(jws.LoadJws(X(broken))) << broken;
}

TEST(Jws, SignsWithWhatIsNamed) {
    const KeyPair rsa(TestCa::shared().rsaLeaf().keyPem());
    ClsJws jws;
    XString out;
    jws.SetPayload(X("hi"), X("utf-8"), false);
    jws.SetPrivateKey(0, *rsa.secret);
    jws.SetPublicKey(0, *rsa.open);
    for (const char* alg : {"EdDSA", "RS265", "RS", "rsa-sha256"}) {
        jws.SetProtectedHeader(0, *json("{\"alg\":\"" + std::string(alg) + "\"}"));
        EXPECT_FALSE(jws.CreateJws(out)) << alg;
    }
    EXPECT_FALSE(jws.SetProtectedHeader(0, *json(R"({"alg":"RS256",kid:1})")));
    EXPECT_TRUE(jws.SetProtectedHeader(0, *json(R"({"alg":"RS256"})")));
    ASSERT_TRUE(jws.CreateJws(out));
    std::string token = out.getUtf8();
    ASSERT_TRUE(jws.LoadJws(X(token)));
    EXPECT_EQ(jws.Validate(0), 1);
    char& changed = token[token.rfind('.') + 10];
    changed = changed == 'A' ? 'B' : 'A';
    ASSERT_TRUE(jws.LoadJws(X(token)));
    EXPECT_EQ(jws.Validate(0), 0);
}

// Earlier versions derived the key without an alg that stood in the recipient's header.
TEST(Jwe, KeyAgreementsOfEarlierVersions) {
    const KeyPair key(kEcKey);
    Jwe reader;
    reader.SetPrivateKey(0, *key.secret);
    for (
        const char* token :
        {R"({"protected":"eyJlbmMiOiJBMTI4R0NNIiwiZXBrIjp7Imt0eSI6IkVDIiwiY3J2IjoiUC0yNTYiLCJ4IjoiN243VmdVbTZ0STYyMTg0)"
         R"(d3YxZDViSWhVRFRzNl9HeVJHbGo3WElFQlM4ayIsInkiOiJ4Q1p0UFNzLVZoTHl1czZmY3ZpaUxLQ2RoWVhuS0oyNEtDTEF2YWliV0xv)"
         R"(In19","header":{"alg":"ECDH-ES+A128KW"},"encrypted_key":"fFNZHwY6gbOpXhiFMOe8kapHP-F4GVGh",)"
         R"("iv":"Pddq3zMgwkqH048W","ciphertext":"Rhm8gqNQ","tag":"rBwDzVx84R1Os8FkvVHWBg"})",
         R"({"protected":"eyJlbmMiOiJBMTI4R0NNIiwiZXBrIjp7Imt0eSI6IkVDIiwiY3J2IjoiUC0yNTYiLCJ4Ijoib05iSXhpZm1tTFVWMENF)"
         R"(UEVaOEMzRkp2YXAtajhLeG9CN2ZBdThHUUNUayIsInkiOiJpZGMwbEhXWGM5dGlJSEVyWDJpT25Ta2FjZ2ZpR0RUZUR2bUJoZHB4aWc0)"
         R"(In19","header":{"alg":"ECDH-ES"},"encrypted_key":"","iv":"QFp8riLzwnklt-ao","ciphertext":"QlRI4GmX",)"
         R"("tag":"aUsAPC-nbwHPT5La8ZjHoA"})"})
        EXPECT_EQ(decrypted(reader, token), "secret");
}

TEST(Jwe, SeveralRecipientsShareOneContent) {
    const KeyPair key(kEcKey);
    Jwe sender(R"({"enc":"A256GCM","zip":"def"})");
    sender.SetRecipientHeader(0, *json(R"({"alg":"A128GCMKW","iv":"AAAAAAAAAAAAAAAA"})"));
    sender.SetRecipientHeader(1, *json(R"({"alg":"ECDH-ES+A192KW","kid":"Bob"})"));
    sender.SetRecipientHeader(2, *json(R"({"alg":"PBES2-HS256+A128KW","p2s":"c2FsdA","p2c":1})"));
    sender.SetPublicKey(1, *key.open);
    sender.SetPassword(2, X("pw"));
    sender.SetAad(X("seen"), X("utf-8"));
    std::string token = sender.encrypted();
    Jwe reader;
    reader.SetPrivateKey(1, *key.secret);
    reader.SetPassword(2, X("pw"));
    for (int i = 0; i < 3; ++i) EXPECT_EQ(decrypted(reader, token, i), "secret") << i;
    EXPECT_EQ(reader.FindRecipient(X("kid"), X("bob"), false), 1);
    EXPECT_EQ(reader.FindRecipient(X("kid"), X("bob"), true), -1);
    EXPECT_EQ(decrypted(reader, token.replace(token.find(base64url("seen")), 1, "d")), "refused");
    sender.encrypted();
    EXPECT_TRUE(logs(sender, "must be new for each encryption"));

    for (const char* lockedOut : {R"({"alg":"ECDH-ES"})", R"({"alg":"dir"})"}) {
        sender.SetRecipientHeader(1, *json(lockedOut));
        EXPECT_EQ(sender.encrypted(), "failed") << lockedOut;
    }
}

TEST(Jwe, IsCompactOnlyWhenThatLosesNothingNeeded) {
    Jwe jwe(R"({"enc":"A128CBC-HS256"})"), reader;
    jwe.SetRecipientHeader(0, *json(R"({"alg":"A128KW"})"));
    EXPECT_EQ(decrypted(reader, jwe.encrypted("")), "");
    jwe.SetProtectedHeader(*json(R"({"alg":"A128KW","enc":"A128GCM"})"));
    EXPECT_NE(jwe.encrypted()[0], '{');
    EXPECT_EQ(decrypted(reader, jwe.encrypted("")), "");
}

TEST(Jwe, DirectKeysHaveTheSizeThatIsNamed) {
    for (const char* enc : {"A256GCM", "A192GCM", "A128CBC-HS256", "A512GCM"})
        EXPECT_EQ(Jwe(R"({"alg":"dir","enc":")" + std::string(enc) + "\"}").encrypted(), "failed") << enc;
}

TEST(Jwe, RefusesWhatASenderMayTry) {
    const KeyPair key(kEcKey);
    Jwe reader;
    reader.SetPrivateKey(0, *key.secret);
    reader.SetPassword(0, X("pw"));
    const std::string gcm = Jwe(R"({"alg":"dir","enc":"A128GCM"})").encrypted(),
                      rest = kA128Kw.substr(kA128Kw.find('.'));
    const std::string x = "f83OJ3D2xF1Bg8vub9tLe1gHMzV76e8Tus9uPHvRVEU";
    // The first block of the content, moved to the end of the IV: the MAC covers the same bytes.
    DataBuffer bytes;
    bytes.appendEncoded("AxY8DCtDaGlsbGljb3RoZQ", "base64url");
    bytes.appendEncoded("KDlTtXchhZTGufMYmOYGS4HffxPSUrfmqCHXaI9wOGY", "base64url");
    const std::string joined(reinterpret_cast<const char*>(bytes.getData2()), bytes.getSize());
    const std::pair<std::string, const char*> cases[] = {
        {gcm.substr(0, gcm.size() - 6), "must have 16 bytes"},
        {kA128Kw.substr(0, kA128Kw.size() - 6), "tag does not match"},
        {kA128Kw.substr(0, kA128Kw.find(".AxY8") + 1) + base64url(joined.substr(0, 32)) + "." +
             base64url(joined.substr(32)) + kA128Kw.substr(kA128Kw.rfind('.')),
         "tag does not match"},
        {base64url(R"({"alg":"PBES2-HS256+A128KW","enc":"A128GCM","p2s":"AA","p2c":4294967297})") + rest,
         "not a reasonable value"},
        {base64url(R"({"alg":"ECDH-ES","enc":"A128GCM","epk":{"kty":"EC","crv":"P-256","x":")" + x + R"(","y":")" + x +
                   "\"}}") +
             "." + kA128Kw.substr(kA128Kw.find(".AxY8")),
         "Failed to load epk"},
        {kA128Kw.substr(0, kA128Kw.find('.') + 1) + "!" + kA128Kw.substr(kA128Kw.find('.') + 1), "no base64url"},
        {gcm.substr(0, gcm.find('.') + 1) + "AAAA" + gcm.substr(gcm.find('.') + 1), "must be empty"},
        {kA128Kw + ".", "Invalid JWE compact serialization."}};
    for (const auto& [token, why] : cases) {
        EXPECT_EQ(decrypted(reader, token), "refused") << token;
        EXPECT_TRUE(logs(reader, why)) << lastErrorText(reader);
    }
}

TEST(SlowJwe, StopsADeflateBomb) {
    ClsBinData zeros, out;
    ASSERT_TRUE(zeros.m_data.resize(257 << 20));
    Jwe jwe(R"({"alg":"dir","enc":"A128GCM","zip":"DEF"})");
    ClsStringBuilder token;
    ASSERT_TRUE(jwe.EncryptBd(zeros, token));
    ASSERT_TRUE(jwe.LoadJweSb(token));
    EXPECT_FALSE(jwe.DecryptBd(0, out));
    EXPECT_TRUE(out.m_data.empty());
    EXPECT_TRUE(logs(jwe, "Failed to zip inflate the data."));
}

TEST(SlowJose, MutatedTokensNeverGiveOtherContent) {
    Jwe sender(R"({"alg":"A128GCMKW","enc":"A128CBC-HS256","iv":"AAAAAAAAAAAAAAAA","zip":"DEF"})"), reader;
    sender.put_PreferCompact(false);
    sender.put_PreferFlattened(false);
    const std::string tokens[] = {sender.encrypted(), kHs256,
                                  R"({"payload":"aGk","signatures":[{"header":{"alg":"HS256"},"signature":"AA"}]})"};
    ClsJws jws;
    jws.SetMacKey(0, X("other"), X("utf-8"));
    Mutations damaged(9000, "{}[]\",.:A\\");
    damaged.m_most = 1;
    while (damaged.next()) {
        const std::string token = damaged.copyOf(damaged.anyOf(tokens));
        const std::string text = decrypted(reader, token);
        EXPECT_TRUE(text == "refused" || text == "secret") << token;
        EXPECT_FALSE(jws.LoadJws(X(token)) && jws.Validate(0) == 1) << token;
    }
}

}  // namespace
