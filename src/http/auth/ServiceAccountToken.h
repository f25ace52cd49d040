#pragma once

#include <cstdint>

class DataBuffer;
class LogBase;
class RsaWithDer;
class StringBuffer;
class XString;

// The JWT-bearer grant (RFC 7523), with which a program gets a token for its own account.
constexpr char kJwtBearerGrant[] = "urn:ietf:params:oauth:grant-type:jwt-bearer";

struct JwtClaims {
    const char* issuer;
    const char* scope;
    const char* audience;
    const char* subject;  // left out when empty
    int64_t issuedAt;
    int numSeconds;
};

// Appends the signed token. Its three parts are in standard Base64, which the token endpoints take.
bool appendJwtAssertion(const JwtClaims& claims, const RsaWithDer& key, bool logClaims, StringBuffer& out,
                        LogBase& log);

// Of a token endpoint's answer in JSON; `lifetime` is in seconds, and 0 when the answer has none.
bool readAccessToken(const StringBuffer& body, XString& token, int& lifetime, LogBase& log);
