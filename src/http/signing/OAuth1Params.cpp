#include "http/signing/OAuth1Params.h"

#include "core/codings/_zvUrlEncode.h"
#include "core/log/LogContextExitor.h"
#include "core/platform/Psdk.h"
#include "core/strings/StringPair.h"
#include "crypto/random/ZelvaneRand.h"
#include "http/Pieces.h"
#include "http/signing/RsaWithDer.h"
#include "net/url/ZelvaneUrl.h"

namespace {

constexpr int kDigestSize = 20;

std::string encoded(const void* data, unsigned int n) {
    StringBuffer out;
    _zvUrlEncode::urlEncodeOAuth1(data, n, out);
    return out.getString();
}
std::string encoded(const StringBuffer& text) { return encoded(text.getString(), text.getSize()); }

std::string encodedAnew(const StringBuffer& text) {
    DataBuffer plain;
    _zvUrlEncode::urlDecode(text.getString(), plain);
    return encoded(plain.getData2(), plain.getSize());
}

void addIfSet(const char* name, const StringBuffer& value, SignedPairs& pairs) {
    if (value.getSize() > 0) pairs.emplace_back(name, encoded(value));
}

void addQuery(const char* query, SignedPairs& pairs) {
    for (const StringBuffer& piece : Pieces(query, '&')) {
        const NameAndValue pair(piece);
        if (pair.name.getSize() > 0) pairs.emplace_back(encodedAnew(pair.name), encodedAnew(pair.value));
    }
}

void addProtocolPairs(const OAuth1Params& params, const char* version, SignedPairs& pairs) {
    addIfSet("oauth_consumer_key", params.ConsumerKey, pairs);
    addIfSet("oauth_nonce", params.Nonce, pairs);
    addIfSet("oauth_timestamp", params.Timestamp, pairs);
    addIfSet("oauth_signature_method", params.SignatureMethod, pairs);
    addIfSet("oauth_verifier", params.verifier, pairs);
    addIfSet("oauth_token", params.Token, pairs);
    if (params.verifier.getSize() == 0) addIfSet("oauth_callback", params.callback, pairs);
    addIfSet("oauth_version", version, pairs);
}

// The application's parameters and those of the URL, with the protocol's own behind them.
SignedPairs collectPairs(const OAuth1Params& params, const StringBuffer& url, OAuth1Params::Extras extras) {
    SignedPairs pairs, own;
    addProtocolPairs(params, params.OauthVersion.getString(), own);
    const auto isLeftOut = [&](const char* name) {
        const auto hasName = [name](const auto& pair) { return pair.first == name; };
        return !*name || (extras == OAuth1Params::kOfRequest && std::any_of(own.begin(), own.end(), hasName));
    };
    for (int i = 0; i < params.extraParams.getSize(); ++i) {
        const auto* pair = static_cast<const StringPair*>(params.extraParams.elementAt(i));
        if (pair && !isLeftOut(pair->getKey())) pairs.emplace_back(encoded(pair->getKey()), encoded(pair->getValue()));
    }
    if (const char* const mark = url.findFirstChar('?')) addQuery(mark + 1, pairs);
    pairs.insert(pairs.end(), own.begin(), own.end());
    return pairs;
}

void makeBaseString(const char* verb, const StringBuffer& uri, const StringBuffer& query, StringBuffer& out,
                    LogBase& log) {
    const std::string encodedUri = encoded(uri), encodedQuery = encoded(query);
    out.append3(verb, "&", encodedUri.c_str());
    out.append2("&", encodedQuery.c_str());
    if (!log.m_verboseLogging) return;
    log.LogData("baseStringURI_encoded", encodedUri.c_str());
    log.LogDataSize("normalizedParams", query.getSize());
    log.LogDataSize("normalizedParams_encoded", static_cast<unsigned int>(encodedQuery.size()));
    log.LogDataSize("signatureBaseString", out.getSize());
}

}  // namespace

OAuth1Params::OAuth1Params() {
    extraParams.m_ownsObjects = rsaKeyDer.m_secure = true;
    for (StringBuffer* secret : {&ConsumerSecret, &TokenSecret, &HmacKey}) secret->setSecureBuf(true);
}

OAuth1Params::~OAuth1Params() {
    Nonce.secureClear();
    Signature.secureClear();
}

int OAuth1Params::qsortCompare(int, const void* a, const void* b) {
    const StringPair* const left = a ? *static_cast<const StringPair* const*>(a) : nullptr;
    const StringPair* const right = b ? *static_cast<const StringPair* const*>(b) : nullptr;
    if (!left || !right) return 0;
    const int byName = strcmp(left->getKey(), right->getKey());
    return byName ? byName : strcmp(left->getValue(), right->getValue());
}

void OAuth1Params::genTimestamp() {
    Timestamp.clear();
    Timestamp.appendInt64(Psdk::getCurrentUnixTime());
}

bool OAuth1Params::genNonce(int length) {
    DataBuffer random;
    if (length <= 0 || !ZelvaneRand::randomBytes(std::min(length, 2048), random)) return false;
    Nonce.clear();
    random.toHexString(Nonce);
    return true;
}

void OAuth1Params::addField(const char* name, const char* value) {
    if (name && value) extraParams.appendStringPair(name, value);
}

bool OAuth1Params::sign(const StringBuffer& baseString, StringBuffer& key, const char* rsaName, LogBase& log) {
    Signature.clear();
    if (SignatureMethod.equals("HMAC-SHA1") || SignatureMethod.equals("HMAC-SHA256")) {
        _zvUrlEncode::urlEncodeOAuth1(ConsumerSecret.getString(), ConsumerSecret.getSize(), key);
        key.appendChar('&');
        _zvUrlEncode::urlEncodeOAuth1(TokenSecret.getString(), TokenSecret.getSize(), key);
        const int hashId = SignatureMethod.endsWith("256") ? _zvHash::idSha256 : _zvHash::idSha1;
        appendHmacBase64(baseString.getString(), baseString.getSize(), key, hashId, Signature);
    } else if (SignatureMethod.equals("RSA-SHA1") || SignatureMethod.beginsWith("RSA-SHA2")) {
        RsaWithDer rsa;
        if (rsaKeyDer.empty() || !rsa.load(rsaKeyDer, log)) {
            StringBuffer message(rsaKeyDer.empty() ? "No RSA key has been provided" : "Failed to parse RSA key");
            message.append3(" for OAUTH ", rsaName, ".");
            return failWith(log, message.getString());
        }
        const int hashId = SignatureMethod.beginsWith("RSA-SHA2") ? _zvHash::idSha256 : _zvHash::idSha1;
        if (!rsa.sign(baseString, hashId, Rsa2::kPkcs15, -1, Signature, log))
            return failWith(log, "Failed to create the RSA signature for OAUTH.");
    } else {
        failWithName(log, SignatureMethod.getString(), "signature method of OAuth 1.0a",
                     "\"HMAC-SHA1\", \"HMAC-SHA256\", \"RSA-SHA1\" and \"RSA-SHA256\"");
        return failWith(log, SignatureMethod.equals("PLAINTEXT")
                                 ? "Unrecognized OAUTH PLAINTEXT method not yet implemented"
                                 : "Unrecognized OAUTH signature method");
    }
    log.LogDataSize("oauth_signature", Signature.getSize());
    return true;
}

bool OAuth1Params::oauth1_generate(LogBase& log, Extras extras) {
    LogContextExitor context(log, "oauth1_generate");
    for (StringBuffer* result :
         {&BaseString, &HmacKey, &Signature, &QueryString, &EncodedSignature, &AuthorizationHeader, &GeneratedUrl})
        result->clear();

    StringBuffer uri, url(OauthUrl);
    url.chopAtFirstChar('#');  // no server gets a fragment, nor what stands behind it
    if (!ZelvaneUrl::getOAuthBaseStringUri(url.getString(), uri))
        return failWith(log, "The URL to sign doesn't begin with http:// or https://.");
    SignedPairs pairs = collectPairs(*this, url, extras);
    const bool withRealm = log.hasOption("INCLUDE_REALM");
    if (withRealm) addIfSet("realm", Realm, pairs);

    SignedPairs toSign;
    for (const auto& pair : pairs) {
        if (withRealm || extras == kOfRequest || !StringBuffer(pair.first.c_str()).equalsIgnoreCase("realm"))
            toSign.push_back(pair);
    }
    appendSortedQuery(toSign, QueryString);
    makeBaseString(OauthMethod.getString(), uri, QueryString, BaseString, log);
    if (!sign(BaseString, HmacKey, "RSA-SHA*", log)) return false;

    GeneratedUrl.append(url);
    GeneratedUrl.chopAtFirstChar('?');
    GeneratedUrl.appendChar('?');
    appendSortedQuery(pairs, GeneratedUrl);
    for (const auto& [name, value] : pairs) {
        if (name.rfind("oauth_", 0) == 0 || (name == "realm" && (withRealm || extras == kAsAdded)))
            AuthorizationHeader.append((name + "=\"" + value + "\", ").c_str());
    }
    _zvUrlEncode::urlEncodeRfc3986(Signature.getString(), Signature.getSize(), EncodedSignature);
    return AuthorizationHeader.append3("oauth_signature=\"", EncodedSignature.getString(), "\"");
}

bool OAuth1Params::signRequest(const char* verb, const char* url, const char* formBody, StringBuffer& out,
                               LogBase& log) {
    genTimestamp();
    if (!genNonce(kDigestSize)) return false;
    // Only the first request of a sign-in needs it. Which that is can't be told here, and for others servers ignore it.
    if (callback.getSize() == 0) callback.setString("oob");
    if (SignatureMethod.getSize() == 0) SignatureMethod.setString("HMAC-SHA1");
    log.LogDataSb("oauth_timestamp", Timestamp);
    log.LogDataSb("oauth_nonce", Nonce);
    if (ConsumerKey.getSize() > 0) log.LogDataSb("oauth_consumer_key", ConsumerKey);
    if (Realm.getSize() > 0) log.LogDataSb("oauth_realm", Realm);
    if (verifier.getSize() > 0) log.LogDataSize("oauth_verifier", verifier.getSize());
    log.LogDataSb("oauth_callback", callback);
    log.LogDataSb("oauth_signature_method", SignatureMethod);

    StringBuffer uri, query, baseString, key;
    if (!ZelvaneUrl::getOAuthBaseStringUri(url, uri)) {
        log.LogError("Failed to get base string URI");
        log.LogDataUrl("fullUrl", url);
        return false;
    }
    log.LogDataSb("baseStringURI", uri);
    SignedPairs pairs;
    if (const char* const mark = strchr(url, '?')) addQuery(mark + 1, pairs);
    addQuery(formBody, pairs);
    addProtocolPairs(*this, "1.0", pairs);
    appendSortedQuery(pairs, query);
    makeBaseString(verb, uri, query, baseString, log);
    key.setSecureBuf(true);
    if (!sign(baseString, key, "RSA-SHA1", log)) return false;
    appendRequestAuthorization(out);
    return true;
}

void OAuth1Params::appendRequestAuthorization(StringBuffer& out) const {
    out.append("OAuth ");
    const char* separator = "";
    const auto add = [&](const char* name, const StringBuffer& value) {
        if (value.getSize() == 0) return;
        out.append3(separator, name, "=\"");
        _zvUrlEncode::urlEncodeRfc3986(value.getString(), value.getSize(), out);
        out.appendChar('"');
        separator = ", ";
    };
    add(" realm", Realm);  // servers have always seen two spaces before it
    if (verifier.getSize() == 0) add("oauth_callback", callback);
    add("oauth_consumer_key", ConsumerKey);
    add("oauth_nonce", Nonce);
    add("oauth_signature", Signature);
    add("oauth_signature_method", SignatureMethod);
    add("oauth_timestamp", Timestamp);
    add("oauth_token", Token);
    add("oauth_verifier", verifier);
    add("oauth_version", "1.0");
}
