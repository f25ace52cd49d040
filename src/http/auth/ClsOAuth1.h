#pragma once

#include "core/base/ClsBase.h"
#include "core/containers/_zvHashMap.h"
#include "http/signing/OAuth1Params.h"

class _zvParamSet;
class ClsPrivateKey;

// Signs one request by OAuth 1.0a. Every member takes the lock; the accessors, but for Realm's, also replace the log.
class ClsOAuth1 : public ClsBase {
  public:
    ClsOAuth1();
    static ClsOAuth1* createNewCls();

    // ---- What is signed, and how ----
    void get_OauthMethod(XString& out) { getField(m_params.OauthMethod, out); }
    void put_OauthMethod(const XString& text) { putField("put_OauthMethod", text, m_params.OauthMethod); }
    void get_OauthUrl(XString& out) { getField(m_params.OauthUrl, out); }
    void put_OauthUrl(const XString& text) { putField("put_OauthUrl", text, m_params.OauthUrl); }
    void get_OauthVersion(XString& out) { getField(m_params.OauthVersion, out); }
    void put_OauthVersion(const XString& text) { putField("put_OauthVersion", text, m_params.OauthVersion); }
    void get_ConsumerKey(XString& out) { getField(m_params.ConsumerKey, out); }
    void put_ConsumerKey(const XString& text) { putField("put_ConsumerKey", text, m_params.ConsumerKey); }
    void get_ConsumerSecret(XString& out) { getField(m_params.ConsumerSecret, out); }
    void put_ConsumerSecret(const XString& text) { putField("put_ConsumerSecret", text, m_params.ConsumerSecret); }
    void get_Token(XString& out) { getField(m_params.Token, out); }
    void put_Token(const XString& text) { putField("put_Token", text, m_params.Token); }
    void get_TokenSecret(XString& out) { getField(m_params.TokenSecret, out); }
    void put_TokenSecret(const XString& text) { putField("put_TokenSecret", text, m_params.TokenSecret); }
    void get_Nonce(XString& out) { getField(m_params.Nonce, out); }
    void put_Nonce(const XString& text) { putField("put_Nonce", text, m_params.Nonce); }
    void get_Timestamp(XString& out) { getField(m_params.Timestamp, out); }
    void put_Timestamp(const XString& text) { putField("put_Timestamp", text, m_params.Timestamp); }
    void get_SignatureMethod(XString& out) { getField(m_params.SignatureMethod, out); }
    void put_SignatureMethod(const XString& text) { putField("put_SignatureMethod", text, m_params.SignatureMethod); }
    void get_Realm(XString& out) const;
    void put_Realm(const XString& realm);

    bool AddParam(const XString& name, const XString& value);
    bool RemoveParam(const XString& name);
    bool GenNonce(int numBytes);
    bool GenTimestamp();
    bool SetRsaKey(ClsPrivateKey& key);

    // ---- The signature ----
    bool Generate();
    void get_BaseString(XString& out) { getField(m_params.BaseString, out); }
    void get_QueryString(XString& out) { getField(m_params.QueryString, out); }
    void get_HmacKey(XString& out) { getField(m_params.HmacKey, out); }
    void get_Signature(XString& out) { getField(m_params.Signature, out); }
    void get_EncodedSignature(XString& out) { getField(m_params.EncodedSignature, out); }
    void get_AuthorizationHeader(XString& out) { getField(m_params.AuthorizationHeader, out); }
    void get_GeneratedUrl(XString& out) { getField(m_params.GeneratedUrl, out); }

    // ---- For the REST object ----
    bool generateOauth1Signature(LogBase& log);
    // With a new time stamp and nonce, over a request's decoded parameters and those of AddParam that begin with
    // "oauth_".
    bool signRequest(const char* verb, const char* baseUri, const _zvParamSet& pairs, LogBase& log);
    bool regenNonce(LogBase& log);  // as long as the present one
    void clearAllParams();
    bool addParam(const char* name, const char* value);
    OAuth1Params& params() { return m_params; }  // for a caller who holds the lock

  private:
    void getField(const StringBuffer& field, XString& out);
    void putField(const char* accessor, const XString& text, StringBuffer& field);
    bool generate(LogBase& log);

    OAuth1Params m_params;
    _zvHashMap m_extraParams;
};
