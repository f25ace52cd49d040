#include "http/auth/ServiceAccountToken.h"

#include "core/base/MethodCall.h"
#include "http/signing/RsaWithDer.h"
#include "json/ClsJsonObject.h"

static void makeClaimSet(const JwtClaims& claims, StringBuffer& out) {
    out.append("{");
    out.appendJsonMember(false, "iss", claims.issuer);
    out.appendJsonMember(true, "scope", claims.scope);
    out.appendJsonMember(true, "aud", claims.audience);
    if (*claims.subject) out.appendJsonMember(true, "sub", claims.subject);
    out.append(",\"exp\":");
    out.appendInt64(claims.issuedAt + claims.numSeconds);
    out.append(",\"iat\":");
    out.appendInt64(claims.issuedAt);
    out.append("}");
}

bool appendJwtAssertion(const JwtClaims& claims, const RsaWithDer& key, bool logClaims, StringBuffer& out,
                        LogBase& log) {
    constexpr char kHeader[] = R"({"alg":"RS256","typ":"JWT"})";
    StringBuffer claimSet, signedText;
    makeClaimSet(claims, claimSet);
    binaryToText(kEncodingBase64Url, kHeader, sizeof kHeader - 1, signedText);
    if (logClaims) {
        log.LogDataSb("jwtHeader64", signedText);
        log.LogDataSb("jwtClaimSet", claimSet);
    }
    signedText.appendChar('.');
    binaryToText(kEncodingBase64Url, claimSet.getString(), claimSet.getSize(), signedText);
    out.append2(signedText.getString(), ".");
    return key.sign(signedText, _zvHash::idSha256, Rsa2::kPkcs15, -1, out, log, kEncodingBase64Url) ||
           failWith(log, "Failed to sign string.");
}

bool readAccessToken(const StringBuffer& body, XString& token, int& lifetime, LogBase& log) {
    constexpr int kString = 1;
    LogNull quiet;
    ClsJsonObject json;
    SecretBytes text;
    StringBuffer seconds;
    if (!text.append(body) || !json.loadJson(text, quiet) || json.JsonTypeOf(XString("access_token")) != kString ||
        !json.sbOfPathUtf8_nonEmpty("access_token", token.getUtf8Sb_rw(), quiet))
        return failWith(log, "access_token not found.");
    json.sbOfPathUtf8("expires_in", seconds, quiet);
    lifetime = seconds.intValue();
    return true;
}
