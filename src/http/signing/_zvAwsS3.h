#pragma once

#include "core/strings/StringBuffer.h"

class MimeHeader;

// The Authorization values of AWS Signature Versions 2 and 4. The holder's lock guards it.
class _zvAwsS3 {
  public:
    _zvAwsS3();
    virtual ~_zvAwsS3();

    // The texts but the verb may be null. With a body, its digest is signed in place of contentMd5. Replaces both
    // outputs; always true.
    bool awsAuthHeaderV2(const char* verb, const MimeHeader& header, const char* resource, const unsigned char* body,
                         unsigned int bodyLen, const char* contentMd5, const char* contentType, const char* date,
                         StringBuffer& outContentMd5, StringBuffer& outAuthValue, LogBase& log) const;
    // Sets x-amz-date and x-amz-content-sha256 in the header. An empty payloadHash is computed from the body. The query
    // is without "?"; its escapes stay. False without a Host field.
    bool awsAuthHeaderV4(const char* verb, const char* canonicalUri, const char* queryString, MimeHeader& header,
                         const unsigned char* body, unsigned int bodyLen, StringBuffer& payloadHash,
                         StringBuffer& outAuthValue, LogBase& log);

    // ---- The last steps, which presigned URLs need too; they append ----
    void computeSignature(const StringBuffer& stringToSign, StringBuffer& out) const;  // Version 2, in Base64
    // Version 4, in hex. The time stamp has the form 20240102T030405Z.
    void computeSignatureV4(const StringBuffer& timestamp, const StringBuffer& canonicalRequest, StringBuffer& out,
                            LogBase& log);
    void appendScope(const StringBuffer& timestamp, StringBuffer& out) const;
    static void appendTimestamp(StringBuffer& out, const LogBase& log);  // now, less the log's clock skew

    // ---- Encodings; they append ----
    static bool uriEncode(const char* text, StringBuffer& out);  // escapes that are there stay
    static void uriEncodeQueryStr(const char* query, StringBuffer& out);
    // The same of a url-encoded query, whose values are decoded first.
    static bool buildAwsCanonicalQueryParams(const char* query, StringBuffer& out, LogBase& log);
    static void hexSha256(const StringBuffer& text, StringBuffer& out);
    static void hexSha256(const void* data, unsigned int n, StringBuffer& out);

    int signatureVersion = 4;  // for the holder, who chooses
    StringBuffer accessKey;
    StringBuffer secretKey;
    StringBuffer region{"us-east-1"};
    StringBuffer service{"s3"};

  private:
    static constexpr unsigned int kKeySize = 32;

    StringBuffer m_signingKeyFor;  // the scope and the secret from which the key was derived
    unsigned char m_signingKey[kKeySize] = {};
};
