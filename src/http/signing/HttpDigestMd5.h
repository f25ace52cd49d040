#pragma once

class LogBase;
class LoginChallenges;
class StringBuffer;

// Digest access authentication (RFC 2617) with MD5 or MD5-sess, for the quality of protection "auth" or none. Outputs
// are replaced; digests are in lower-case hex.
class HttpDigestMd5 {
  public:
    // The first Digest challenge with one of these algorithms, or null.
    static const StringBuffer* findChallenge(const LoginChallenges& offered);
    // The value of the Authorization field that answers the challenge for the nth time.
    static bool calculateResponseHdr(const char* login, const char* password, const char* verb, const char* uri,
                                     const char* challenge, StringBuffer& value, LogBase& log, unsigned int n = 1);

    static bool calculateResponse(const char* algorithm, const char* nonce, const char* login, const char* realm,
                                  const char* password, const char* verb, const char* qop, const char* uri,
                                  StringBuffer& cnonce, StringBuffer& response, const char* nc = "00000001");
    static void digestCalcHA1(const char* algorithm, const char* login, const char* realm, const char* password,
                              const char* nonce, const char* cnonce, StringBuffer& ha1);
    static void digestCalcResponse(const char* ha1, const char* nonce, const char* nc, const char* cnonce,
                                   const char* qop, const char* verb, const char* uri, StringBuffer& response);
};
