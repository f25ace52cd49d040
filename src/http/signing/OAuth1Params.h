#pragma once

#include "core/base/ZelvaneQSorter.h"
#include "core/buffers/DataBuffer.h"
#include "core/containers/ExtPtrArray.h"
#include "core/strings/StringBuffer.h"

// The parameters of OAuth 1.0a (RFC 5849) and what is computed from them. Secrets are wiped on release. No lock.
class OAuth1Params : public ZelvaneQSorter {
  public:
    OAuth1Params();
    ~OAuth1Params() override;
    int qsortCompare(int how, const void* a, const void* b) override;  // StringPairs: by name, then by value

    void genTimestamp();
    bool genNonce(int length);  // of so many bytes, at most 2,048, in hex
    void addField(const char* name, const char* value);
    // Fills the results. Among the extra parameters of a request, "realm" is one like any other, and one that a field
    // below gives too is left out.
    enum Extras { kAsAdded, kOfRequest };
    bool oauth1_generate(LogBase& log, Extras extras = kAsAdded);
    // Signs a request with a new time stamp and nonce, and appends the value of its Authorization field. The URL and
    // the url-encoded body (may be null) are as they are sent.
    bool signRequest(const char* verb, const char* url, const char* formBody, StringBuffer& out, LogBase& log);

    StringBuffer OauthMethod;  // these four serve oauth1_generate only
    StringBuffer OauthVersion;
    StringBuffer OauthUrl;
    ExtPtrArray extraParams;  // StringPairs, owned

    StringBuffer Realm;
    StringBuffer ConsumerKey;
    StringBuffer ConsumerSecret;
    StringBuffer Token;
    StringBuffer TokenSecret;
    StringBuffer SignatureMethod;  // HMAC-SHA1, HMAC-SHA256, RSA-SHA1 or RSA-SHA256
    StringBuffer Timestamp;
    StringBuffer Nonce;
    StringBuffer callback;
    StringBuffer verifier;
    DataBuffer rsaKeyDer;

    // ---- Results ----
    StringBuffer BaseString;
    StringBuffer HmacKey;
    StringBuffer Signature;
    StringBuffer QueryString;
    StringBuffer EncodedSignature;
    StringBuffer AuthorizationHeader;  // without "OAuth " in front
    StringBuffer GeneratedUrl;         // without the signature

  private:
    bool sign(const StringBuffer& baseString, StringBuffer& key, const char* rsaName, LogBase& log);
    void appendRequestAuthorization(StringBuffer& out) const;
};
