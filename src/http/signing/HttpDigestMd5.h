#pragma once

class LogBase;
class StringBuffer;

// Digest access authentication (RFC 2617) with MD5 or MD5-sess, for the quality of protection "auth" or none. Outputs
// are replaced; digests are in lower-case hex.
class HttpDigestMd5 {
  public:
    // Whether a WWW-Authenticate value is a Digest challenge with one of these algorithms.
    static bool isMd5Challenge(const char* challenge);
    // The value of the Authorization field that answers the challenge.
    static bool calculateResponseHdr(const char* login, const char* password, const char* verb, const char* uri,
                                     const char* challenge, StringBuffer& value, LogBase& log);

    static bool calculateResponse(const char* algorithm, const char* nonce, const char* login, const char* realm,
                                  const char* password, const char* verb, const char* qop, const char* uri,
                                  StringBuffer& cnonce, StringBuffer& response);
    static void digestCalcHA1(const char* algorithm, const char* login, const char* realm, const char* password,
                              const char* nonce, const char* cnonce, StringBuffer& ha1);
    static void digestCalcResponse(const char* ha1, const char* nonce, const char* nc, const char* cnonce,
                                   const char* qop, const char* verb, const char* uri, StringBuffer& response);
};
