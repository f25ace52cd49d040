/*
 * Declares the HTTP client: settings, the outcome of the last request, the requests themselves and
 * the private steps that they share. Most settings go into m_control, among them the default
 * header fields that are copied into a request before it is sent. The response's header stays in
 * the last result, from which the properties of the last request are read. Methods for the
 * application, such as SetRequestHeader, write to the object's own log, while counterparts for
 * other objects, such as setRequestHeader, take the log as an argument.
 */
#pragma once

#include <functional>

#include "core/containers/_zvParamSet.h"
#include "http/client/_clsBgTask.h"
#include "http/client/_clsHttp.h"
#include "http/connection/HttpConnectionRc.h"
#include "http/request/_zvHttpRequest.h"
#include "http/signing/_zvAwsS3.h"

// Declarations are enough here, since these types appear below only as pointers and references. A
// source file that uses their members has to include their headers.
class Certificate;
class ClsBinData;
class ClsDateTime;
class ClsHashtable;
class ClsHttpRequest;
class ClsHttpResponse;
class ClsPrivateKey;
class ClsStringArray;
class ClsStringBuilder;
class HttpDownloadTarget;
struct S3Request;

// The HTTP client. Every request holds the object's lock from its beginning to its end, and leaves its outcome in the
// Last… properties.
//
// - Methods with a text, bytes or a file as their result are false from status 400 on.
// - Those that answer a response object, which is the caller's, do so for every status; null means that no response
//   came whole.
// - A URL may refer to the variables of SetUrlVar as {$name}.
class ClsHttp : public _clsHttp, public _clsBgTask {
  public:
    // Starts with the cache off in both directions, S3 over TLS and the usual S3 endpoint.
    ClsHttp();
    // Releases a background response that nobody has fetched.
    ~ClsHttp() override;
    // Null when there is no memory for the object.
    static ClsHttp* createNewCls();
    // Closes the connections under the lock and without logging. The settings are not touched.
    void dotNetDispose() override;

    // ==== Settings ====
    // ---- Default header fields. They go before those that a method sets. ----
    void get_Accept(XString& out) const { getQuickHeader("Accept", out); }
    // The properties from Accept to Referer only pass a fixed field name on; they have no members
    // of their own in this class.
    void put_Accept(const XString& value) { setQuickHeader("Accept", value); }
    void get_AcceptCharset(XString& out) const { getQuickHeader("Accept-Charset", out); }
    void put_AcceptCharset(const XString& value) { setQuickHeader("Accept-Charset", value); }
    void get_AcceptLanguage(XString& out) const { getQuickHeader("Accept-Language", out); }
    void put_AcceptLanguage(const XString& value) { setQuickHeader("Accept-Language", value); }
    void get_Connection(XString& out) const { getQuickHeader("Connection", out); }
    void put_Connection(const XString& value) { setQuickHeader("Connection", value); }
    void get_Referer(XString& out) const { getQuickHeader("Referer", out); }
    void put_Referer(const XString& value) { setQuickHeader("Referer", value); }
    bool get_AutoAddHostHeader() const { return m_control.AddHostHeader; }
    // On also removes a Host field that was set by hand. The flag changes by itself as well:
    // setting a Host field turns it off, and removing the field turns it on.
    void put_AutoAddHostHeader(bool on);
    // Replaces a field of the same name rather than adding a second one.
    void SetRequestHeader(const XString& name, const XString& value);
    // Does the same as SetRequestHeader, so it replaces too, in spite of its name. The result is
    // always true.
    bool AddQuickHeader(const XString& name, const XString& value);
    void RemoveRequestHeader(const XString& name);
    // Also true when there was no such field.
    bool RemoveQuickHeader(const XString& name);
    // Looks at the default fields only, so a Host or Accept-Encoding that is filled in at sending
    // doesn't show.
    bool HasRequestHeader(const XString& name);
    // When the field is missing, the result is false, with a log entry and an emptied text.
    bool GetRequestHeader(const XString& name, XString& out);
    // Works through removeRequestHeader, so that the automatic Host comes back and a Content-Type
    // no longer counts as set.
    void ClearHeaders();  // those of SetRequestHeader only

    // ---- Requests and responses ----
    bool get_AllowGzip() const { return m_control.AllowGzip; }
    // Off makes requests say Accept-Encoding: identity, unless they have a field of their own.
    // Flags and numbers like this one are stored without the lock, whereas the texts below take
    // it, so a change during a request in another thread may or may not affect that request.
    void put_AllowGzip(bool on) { m_control.AllowGzip = on; }
    bool get_AllowHeaderFolding() const { return m_control.AllowHeaderFolding; }
    void put_AllowHeaderFolding(bool on) { m_control.AllowHeaderFolding = on; }
    bool get_KeepResponseBody() const { return m_keepResponseBody; }
    void put_KeepResponseBody(bool on) { m_keepResponseBody = on; }
    void get_RedirectVerb(XString& out) const { getText(m_control.RedirectVerb, out); }
    // Stored as given, without a check of the verb.
    void put_RedirectVerb(const XString& text) { putText(text, m_control.RedirectVerb); }
    void get_RequiredContentType(XString& out) const { getText(m_control.RequiredContentType, out); }
    // Keeps the bare type: parameters from the first semicolon on are dropped, and the blanks
    // around the type with them.
    void put_RequiredContentType(const XString& text);
    void get_StreamResponseBodyPath(XString& out) const { getText(m_control.StreamResponseBodyPath, out); }
    void put_StreamResponseBodyPath(const XString& text) { putText(text, m_control.StreamResponseBodyPath); }
    int get_UnavailableRetryCount() const { return m_control.UnavailableRetryCount; }
    void put_UnavailableRetryCount(int n) { m_control.UnavailableRetryCount = n; }
    int get_UnavailableRetryWaitMs() const { return m_control.UnavailableRetryWaitMs; }
    void put_UnavailableRetryWaitMs(int n) { m_control.UnavailableRetryWaitMs = n; }
    bool SetUrlVar(const XString& name, const XString& value);
    void ClearUrlVars();

    // ---- Connections ----
    int get_MaxConnections() const { return m_connPool.getMaxConnections(); }
    void put_MaxConnections(int n) { m_connPool.setMaxConnections(n); }
    int get_SendBufferSize() const;  // one for the whole process, and only stored
    // A size outside 300 to 3000000 is moved to the nearer limit, except that 0 and less bring
    // back the default of 65535. A change shows in the getter of every other object too.
    void put_SendBufferSize(int size);
    void get_SessionLogFilename(XString& out) const { copyText(m_connPool.sessionLogFilename, out); }
    // This member is an XString, hence copyText. The settings that are StringBuffers go through
    // putText, which converts.
    void put_SessionLogFilename(const XString& path) { copyText(path, m_connPool.sessionLogFilename); }
    bool CloseAllConnections(ProgressEvent* progress);
    void DnsCacheClear();

    // ---- Authentication; at most one of the five methods is on ----
    bool get_BasicAuth() const { return hasAuthMethod("basic"); }
    // The five switches share one text in m_control, so switching one on silently replaces
    // another. Switching one off has an effect only while that very method is on, which makes it
    // harmless to clear the switches in any order.
    void put_BasicAuth(bool on) { setAuthMethod("basic", on); }
    bool get_DigestAuth() const { return hasAuthMethod("digest"); }
    // After put_BasicAuth(true) and put_DigestAuth(true), get_BasicAuth is false.
    void put_DigestAuth(bool on) { setAuthMethod("digest", on); }
    bool get_NtlmAuth() const { return hasAuthMethod("ntlm"); }
    void put_NtlmAuth(bool on) { setAuthMethod("ntlm", on); }
    bool get_NegotiateAuth() const { return hasAuthMethod("negotiate"); }
    void put_NegotiateAuth(bool on) { setAuthMethod("negotiate", on); }
    bool get_OAuth1() const { return hasAuthMethod("oauth1"); }
    void put_OAuth1(bool on) { setAuthMethod("oauth1", on); }
    void get_OAuthRealm(XString& out) const { getText(m_control.oauth1.Realm, out); }
    // The OAuth texts are only stored here. None of their setters turns the method on; put_OAuth1
    // does that.
    void put_OAuthRealm(const XString& text) { putText(text, m_control.oauth1.Realm); }
    void get_OAuthCallback(XString& out) const { getText(m_control.oauth1.callback, out); }
    void put_OAuthCallback(const XString& text) { putText(text, m_control.oauth1.callback); }
    void get_OAuthConsumerKey(XString& out) const { getText(m_control.oauth1.ConsumerKey, out); }
    void put_OAuthConsumerKey(const XString& text) { putText(text, m_control.oauth1.ConsumerKey); }
    void get_OAuthConsumerSecret(XString& out) const { getText(m_control.oauth1.ConsumerSecret, out); }
    void put_OAuthConsumerSecret(const XString& text) { putText(text, m_control.oauth1.ConsumerSecret); }
    void get_OAuthToken(XString& out) const { getText(m_control.oauth1.Token, out); }
    void put_OAuthToken(const XString& text) { putText(text, m_control.oauth1.Token); }
    void get_OAuthTokenSecret(XString& out) const { getText(m_control.oauth1.TokenSecret, out); }
    void put_OAuthTokenSecret(const XString& text) { putText(text, m_control.oauth1.TokenSecret); }
    void get_OAuthSigMethod(XString& out) const { getText(m_control.oauth1.SignatureMethod, out); }
    void put_OAuthSigMethod(const XString& text) { putText(text, m_control.oauth1.SignatureMethod); }
    void get_OAuthVerifier(XString& out) const { getText(m_control.oauth1.verifier, out); }
    void put_OAuthVerifier(const XString& text) { putText(text, m_control.oauth1.verifier); }
    bool SetOAuthRsaKey(ClsPrivateKey& key);
    bool SetAuthPrivateKey(const XString& publicKeyId, ClsPrivateKey& key);

    // ---- Cookies ----
    void get_CookieDir(XString& out) const { getText(m_control.CookieDir, out); }
    // SharePointAuth puts the word memory here in place of a folder when the application has set
    // none.
    void put_CookieDir(const XString& text) { putText(text, m_control.CookieDir); }
    // The same value as get_CookieDir, for callers that work with a StringBuffer and need no
    // XString.
    void get_CookieDirSb(StringBuffer& out) const;
    bool get_SendCookies() const { return m_control.SendCookies; }
    void put_SendCookies(bool on) { m_control.SendCookies = on; }
    bool get_SaveCookies() const { return m_control.SaveCookies; }
    // Independent of sending: a sign-in that lives on a cookie needs both. SharePointAuth switches
    // both on for the caller's client and leaves them on.
    void put_SaveCookies(bool on) { m_control.SaveCookies = on; }
    bool GetCookieXml(const XString& domain, XString& out);
    bool SetCookieXml(const XString& domain, const XString& xml);
    void ClearInMemoryCookies();

    // ---- The cache; periods are in minutes ----
    bool get_IgnoreNoCache() const { return m_control.cacheControl.IgnoreNoCache; }
    void put_IgnoreNoCache(bool on) { m_control.cacheControl.IgnoreNoCache = on; }
    bool get_IgnoreMustRevalidate() const { return m_control.cacheControl.IgnoreMustRevalidate; }
    void put_IgnoreMustRevalidate(bool on) { m_control.cacheControl.IgnoreMustRevalidate = on; }
    int get_DefaultFreshPeriod() const { return m_control.cacheControl.DefaultFreshPeriod; }
    void put_DefaultFreshPeriod(int n) { m_control.cacheControl.DefaultFreshPeriod = n; }
    int get_FreshnessAlgorithm() const { return m_control.cacheControl.FreshnessAlgorithm; }
    void put_FreshnessAlgorithm(int n) { m_control.cacheControl.FreshnessAlgorithm = n; }
    int get_LMFactor() const { return m_control.cacheControl.LMFactor; }
    void put_LMFactor(int n) { m_control.cacheControl.LMFactor = n; }
    int get_MaxFreshPeriod() const { return m_control.cacheControl.MaxFreshPeriod; }
    // At least one minute: 0 and negative numbers are stored as 1.
    void put_MaxFreshPeriod(int n) { m_control.cacheControl.MaxFreshPeriod = n > 0 ? n : 1; }
    int get_MinFreshPeriod() const { return m_control.cacheControl.MinFreshPeriod; }
    // Has the same lower limit as the maximum. The two aren't compared, so their order is up to
    // the application.
    void put_MinFreshPeriod(int n) { m_control.cacheControl.MinFreshPeriod = n > 0 ? n : 1; }

    // ==== The last request ====
    int get_LastStatus() const;
    // Emptied first, as with the other texts of the last response's header, so nothing remains
    // from what the caller had in it.
    void get_LastStatusText(XString& out) const;
    // The header of the request, in spite of the short name; the response's is the next one.
    void get_LastHeader(XString& out) const;
    void get_LastResponseHeader(XString& out) const;
    // Copied with copyText from a member, unlike its neighbours, which read the last result.
    void get_LastResponseBody(XString& out) const { copyText(m_lastResponseBody, out); }
    void get_LastContentType(XString& out) const;
    // Comes from Last-Modified and drops the time of day. It is empty when the field is missing or
    // can't be read as a date with a weekday, a day, a month name and a year.
    void get_LastModDate(XString& out) const;  // as 1994-11-15

    // ==== Requests without a body ====
    bool QuickGetStr(const XString& url, XString& out, ProgressEvent* progress);
    bool QuickGetSb(const XString& url, ClsStringBuilder& out, ProgressEvent* progress);
    // A PUT that sends no body; the text is what the server answers. PutText is the one that sends
    // something.
    bool QuickPutStr(const XString& url, XString& out, ProgressEvent* progress);
    bool QuickDeleteStr(const XString& url, XString& out, ProgressEvent* progress);
    bool QuickGet(const XString& url, DataBuffer& out, ProgressEvent* progress);
    bool QuickGetBd(const XString& url, ClsBinData& out, ProgressEvent* progress);
    ClsHttpResponse* QuickGetObj(const XString& url, ProgressEvent* progress);
    ClsHttpResponse* QuickRequest(const XString& verb, const XString& url, ProgressEvent* progress);
    ClsHttpResponse* QuickRequestParams(const XString& verb, const XString& url, ClsJsonObject& params,
                                        ProgressEvent* progress);
    ClsHttpResponse* GetHead(const XString& url, ProgressEvent* progress);
    // Takes no progress object, as there is no exchange to report on.
    bool RenderGet(const XString& url, XString& out);  // the header that would be sent

    // ==== Requests with a body. md5 adds a Content-MD5 of the bytes as they are before gzip. ====
    bool PutText(const XString& url, const XString& text, const XString& charset, const XString& contentType, bool md5,
                 bool gzip, XString& out, ProgressEvent* progress);
    bool XmlRpc(const XString& url, const XString& xml, XString& out, ProgressEvent* progress);
    bool XmlRpcPut(const XString& url, const XString& xml, XString& out, ProgressEvent* progress);
    // The answer is handed out as text, although the body that is sent is bytes.
    bool PostBinary(const XString& url, const DataBuffer& body, const XString& contentType, bool md5, bool gzip,
                    XString& out, ProgressEvent* progress);
    bool PutBinary(const XString& url, const DataBuffer& body, const XString& contentType, bool md5, bool gzip,
                   XString& out, ProgressEvent* progress);
    // The methods that begin with P and take a verb serve for POST, PUT and others alike. As they
    // answer a response object, the caller has to check both for null and for the status.
    ClsHttpResponse* PText(const XString& verb, const XString& url, const XString& text, const XString& charset,
                           const XString& contentType, bool md5, bool gzip, ProgressEvent* progress);
    ClsHttpResponse* PTextSb(const XString& verb, const XString& url, ClsStringBuilder& text, const XString& charset,
                             const XString& contentType, bool md5, bool gzip, ProgressEvent* progress);
    ClsHttpResponse* PBinary(const XString& verb, const XString& url, const DataBuffer& body,
                             const XString& contentType, bool md5, bool gzip, ProgressEvent* progress);
    ClsHttpResponse* PBinaryBd(const XString& verb, const XString& url, ClsBinData& body, const XString& contentType,
                               bool md5, bool gzip, ProgressEvent* progress);
    ClsHttpResponse* PFile(const XString& verb, const XString& url, const XString& path, const XString& contentType,
                           bool md5, bool gzip, ProgressEvent* progress);
    ClsHttpResponse* PostXml(const XString& url, const XString& xml, const XString& charset, ProgressEvent* progress);
    ClsHttpResponse* PostJson(const XString& url, const XString& json, ProgressEvent* progress);
    ClsHttpResponse* PostJson2(const XString& url, const XString& contentType, const XString& json,
                               ProgressEvent* progress);
    ClsHttpResponse* PostJson3(const XString& url, const XString& contentType, ClsJsonObject& json,
                               ProgressEvent* progress);
    // These two send the request's own header fields, and none of the default ones.
    ClsHttpResponse* PostUrlEncoded(const XString& url, ClsHttpRequest& request, ProgressEvent* progress);
    // Host, port and TLS come as separate arguments, so no URL is parsed to find them.
    ClsHttpResponse* SynchronousRequest(const XString& domain, int port, bool ssl, ClsHttpRequest& request,
                                        ProgressEvent* progress);

    // ==== Downloads. A file isn't touched before a 2xx header has come. ====
    bool Download(const XString& url, const XString& path, ProgressEvent* progress);
    bool DownloadAppend(const XString& url, const XString& path, ProgressEvent* progress);
    bool ResumeDownload(const XString& url, const XString& path, ProgressEvent* progress);
    bool DownloadBd(const XString& url, ClsBinData& out, ProgressEvent* progress);
    bool ResumeDownloadBd(const XString& url, ClsBinData& data, ProgressEvent* progress);
    bool DownloadSb(const XString& url, const XString& charset, ClsStringBuilder& out, ProgressEvent* progress);
    bool DownloadHash(const XString& url, const XString& hashAlg, const XString& encoding, XString& out,
                      ProgressEvent* progress);

    // ==== S3. The default header fields are afterwards as they were before. ====
    void get_AwsAccessKey(XString& out) const { getText(m_awsS3.accessKey, out); }
    void put_AwsAccessKey(const XString& text) { putText(text, m_awsS3.accessKey); }
    void get_AwsSecretKey(XString& out) const { getText(m_awsS3.secretKey, out); }
    void put_AwsSecretKey(const XString& text) { putText(text, m_awsS3.secretKey); }
    void get_AwsEndpoint(XString& out) const { getText(m_awsEndpoint, out); }
    // Also marks the endpoint as the application's own, even when the text equals the default.
    void put_AwsEndpoint(const XString& text) {
        putText(text, m_awsEndpoint);
        m_hasOwnAwsEndpoint = true;
    }
    void get_AwsRegion(XString& out) const { getText(m_awsS3.region, out); }
    void put_AwsRegion(const XString& text) { putText(text, m_awsS3.region); }
    int get_AwsSignatureVersion() const { return m_awsS3.signatureVersion; }
    // Only 2 and 4 are ever stored by this setter: 3 and less become 2, and 5 or more become 4.
    void put_AwsSignatureVersion(int n) { m_awsS3.signatureVersion = n < 4 ? 2 : 4; }
    void get_AwsSubResources(XString& out) const { getText(m_awsSubResources, out); }
    // A leading question mark is optional, as it is removed before the text is stored.
    void put_AwsSubResources(const XString& text);
    bool get_S3Ssl() const { return m_s3Ssl; }
    void put_S3Ssl(bool on) { m_s3Ssl = on; }

    bool S3_ListBuckets(XString& out, ProgressEvent* progress);
    bool S3_ListBucketObjects(const XString& bucketAndQuery, XString& out, ProgressEvent* progress);
    bool S3_CreateBucket(const XString& bucket, ProgressEvent* progress);
    bool S3_DeleteBucket(const XString& bucket, ProgressEvent* progress);
    bool S3_DeleteObject(const XString& bucket, const XString& object, ProgressEvent* progress);
    // The response object is the caller's to release, unlike the plain true or false of the other
    // deletions.
    ClsHttpResponse* S3_DeleteMultipleObjects(const XString& bucket, ClsStringArray& objects, ProgressEvent* progress);
    // 1 for a status from 200 to 299, 0 for 403 and 404, else -1.
    int S3_FileExists(const XString& bucket, const XString& object, ProgressEvent* progress);
    bool S3_DownloadFile(const XString& bucket, const XString& object, const XString& path, ProgressEvent* progress);
    bool S3_DownloadBytes(const XString& bucket, const XString& object, DataBuffer& out, ProgressEvent* progress);
    bool S3_DownloadBd(const XString& bucket, const XString& object, ClsBinData& out, ProgressEvent* progress);
    bool S3_DownloadString(const XString& bucket, const XString& object, const XString& charset, XString& out,
                           ProgressEvent* progress);
    bool S3_UploadFile(const XString& path, const XString& contentType, const XString& bucket, const XString& object,
                       ProgressEvent* progress);
    bool S3_UploadBytes(const DataBuffer& data, const XString& contentType, const XString& bucket,
                        const XString& object, ProgressEvent* progress);
    bool S3_UploadBd(ClsBinData& data, const XString& contentType, const XString& bucket, const XString& object,
                     ProgressEvent* progress);
    bool S3_UploadString(const XString& text, const XString& charset, const XString& contentType, const XString& bucket,
                         const XString& object, ProgressEvent* progress);
    // Presigned URLs; nothing is sent.
    bool S3_GenerateUrl(const XString& bucket, const XString& path, ClsDateTime& expiry, XString& out);
    // The validity is a number of seconds here, where S3_GenerateUrl takes the moment of expiry.
    bool S3_GenerateUrlV4(bool https, const XString& bucket, const XString& path, int numSeconds,
                          const XString& service, XString& out);
    // A presigned URL holds for one verb, as the verb is part of what is signed. This form lets
    // the caller choose it.
    bool S3_GenPresignedUrl(const XString& verb, bool https, const XString& bucket, const XString& path, int numSeconds,
                            const XString& service, XString& out);

    // ==== Certificates and time stamps ====
    ClsCert* GetServerSslCert(const XString& domain, int port, ProgressEvent* progress);  // trusted or not
    bool CreateOcspRequest(ClsJsonObject& description, ClsBinData& out);
    int ParseOcspReply(ClsBinData& reply, ClsJsonObject& out);  // the reply's status, or -1; verifies nothing
    // Of the server's certificate: 0 good, 1 revoked, 2 unknown; -1 without a verified reply.
    int OcspCheck(const XString& domain, int port, ProgressEvent* progress);
    bool CreateTimestampRequest(const XString& hashAlg, const XString& hashBase64, const XString& policyOid,
                                bool addNonce, bool requestCert, ClsBinData& out);
    int VerifyTimestampReply(ClsBinData& reply, ClsCert& authority);  // as TimeStampProtocol's

    // ==== Signing in ====
    bool G_SvcOauthAccessToken(const XString& issuer, const XString& scope, const XString& subject, int numSeconds,
                               ClsCert& cert, XString& out, ProgressEvent* progress);
    // Takes the claims from a table in place of separate arguments. The lifetime stays an argument
    // of its own.
    bool G_SvcOauthAccessToken2(ClsHashtable& params, int numSeconds, ClsCert& cert, XString& out,
                                ProgressEvent* progress);
    bool SharePointOnlineAuth(const XString& siteUrl, const XString& username, ClsSecureString& password,
                              ClsJsonObject& options, ProgressEvent* progress);

    // ==== Texts ====
    bool UrlEncode(const XString& text, XString& out);
    bool UrlDecode(const XString& text, XString& out);
    bool GetDomain(const XString& url, XString& out);
    bool GetUrlPath(const XString& url, XString& out);
    bool ExtractMetaRefreshUrl(const XString& html, XString& out);
    bool GenTimeStamp(XString& out);
    void SleepMs(int ms);

    // ==== For other objects. They take the lock, and write to the caller's log. ====
    // Who has chosen a URL. To that of a stranger, such as one from a certificate, no credentials of this object go.
    enum UrlSource { kOwnUrl, kStrangersUrl };
    // These two are false from status 400 on, and replace `out` also then.
    bool quickGet(const XString& url, DataBuffer& out, UrlSource source, ProgressEvent* progress, LogBase& log);
    // Holds references and pointers but no copies. The bytes, the content type and the path have
    // to live until the request has returned.
    struct Body {
        const DataBuffer& bytes;
        const char* contentType;
        _zvHttpRequest::BodyOptions options{};
        const char* path = nullptr;  // of a file that is streamed in place of the bytes; the options don't apply
    };
    // Gives the status and header in `result` besides the body, for callers that must tell one
    // failure from another.
    bool binaryRequest(const char* verb, const XString& url, const Body& body, HttpResult& result, DataBuffer& out,
                       UrlSource source, ProgressEvent* progress, LogBase& log);
    // A POST with another login than the object's; Basic, unless the object names a method.
    bool postAs(const XString& login, const XString& password, const XString& url, const Body& body, DataBuffer& out,
                ProgressEvent* progress, LogBase& log);
    // A response object comes for an error status too; null means that there is none to look at.
    // The caller owns a reference, which SharePointAuth puts into a ClsRef at once.
    ClsHttpResponse* quickRequest(const char* verb, const XString& url, ProgressEvent* progress, LogBase& log);
    // The body is a C string and ends at its first zero byte, so it suits text and not binary
    // data. There is no argument for the content type: SharePointAuth sets it as a default field
    // first.
    ClsHttpResponse* postBody(const char* url, const char* body, ProgressEvent* progress, LogBase& log);
    // Both URL and form are expected in UTF-8. SharePointAuth therefore sets the form's charset to
    // utf-8 before it adds the parameters.
    ClsHttpResponse* postUrlEncodedUtf8(const char* url, ClsHttpRequest& request, ProgressEvent* progress,
                                        LogBase& log);
    // Proxies, TLS, time-outs and the session log; no credentials. For a new object, while the other's lock is held.
    void copyConnectionSettings(const ClsHttp& from);
    // The value lasts beyond one request. A field with a secret, such as Authorization, must be
    // removed after use, or it goes out with the next request as well.
    void setRequestHeader(const char* name, const char* value, LogBase& log);
    // Reverses the effects of setRequestHeader on Host and Content-Type as well as removing the
    // field.
    void removeRequestHeader(const char* name);
    // Static, because building the request needs neither a connection nor any setting of a client.
    static bool createOcspRequest(ClsJsonObject& description, DataBuffer& out, LogBase& log);
    static void logOcspStatus(int status, LogBase& log);

    // Null is allowed and only releases the response that is there.
    void setBgResponseObject(ClsHttpResponse* response);  // takes the caller's reference over
    ClsHttpResponse* BgResponseObject();                  // hands it on; may be null

  private:
    // Locked copies between the StringBuffers that hold the settings and the XStrings of the
    // public properties. The lock keeps a reader from seeing a half-written text.
    void getText(const StringBuffer& from, XString& to) const;
    void putText(const XString& from, StringBuffer& to);
    // Compares the whole text with one of the five fixed names; with no method on, all five are
    // false.
    bool hasAuthMethod(const char* method) const;
    // The only place where the switches change the method, which is how at most one stays on.
    void setAuthMethod(const char* method, bool on);
    void logCredentials(LogBase& log) const;
    void logLastResponseHeader();
    bool getCookieFilename(const XString& domain, StringBuffer& out);

    // ---- Steps of all requests. Each leaves its response's header in the last result. ----
    enum UrlRule { kAsWritten, kFixSlashes };  // the second mends backslashes behind the scheme
    // Changes the text in place, so it has to work on a copy when the caller's URL is const.
    static void autoFixUrl(XString& url);
    // Leaves the given URL as it is and writes the ready one to `url`.
    void prepareUrl(const XString& given, UrlRule rule, XString& url, LogBase& log);
    bool loadUrl(const XString& given, UrlRule rule, UrlObject& out, LogBase& log);  // clears the last result
    // The exchange itself is passed in as a function, so the preparation and the follow-up around
    // it can be shared by requests that differ only in what they send and read.
    bool callEngine(ProgressEvent* progress, LogBase& log, const std::function<bool(SocketParams&)>& exchange);
    // A question about the last result, so it makes sense only after an exchange and before the
    // next URL is loaded, which clears that result.
    bool checkContentCame(LogBase& log) const;  // that it is 2xx
    static bool decodeBody(const DataBuffer& body, const HttpResult& result, const char* usualCharset, XString& out,
                           LogBase& log);
    void keepBodyIfText(const DataBuffer& body);                              // as LastResponseBody
    // The buffer isn't const for that reason: its bytes belong to the response object afterwards,
    // so whatever else needs the body must read it first.
    ClsHttpResponse* makeResponse(DataBuffer& body, const char* host) const;  // takes the bytes over

    // ---- Quick requests ----
    bool requestText(const char* verb, const XString& url, UrlRule rule, XString& out, ProgressEvent* progress);
    // True for a response of any status, as are fullRequest and sendBody.
    bool quickRequestDb(const char* verb, const XString& url, DataBuffer& out, ProgressEvent* progress, LogBase& log);
    // The variant that wraps the answer in a response object, for the methods that hand one to the
    // caller.
    ClsHttpResponse* quickRequestObj(const char* verb, const XString& url, ProgressEvent* progress, LogBase& log);

    // ---- Full requests ----
    static constexpr int64_t kSmallBody = 8192;  // of a larger one, percent done follows the sending
    void copyDefaultFields(_zvHttpRequest& request, LogBase& log) const;
    // Belongs directly before sending. It puts in the default fields, then a Host made from the
    // origin if none is set, then Accept-Encoding if the request has none. A field added later
    // would escape these checks.
    void finalizeRequestHeader(_zvHttpRequest& request, const HttpOrigin& origin, LogBase& log) const;
    bool isLargeUpload(_zvHttpRequest& request);
    // The origin is given apart from the request, because it says where to connect and is also
    // what an automatic Host field is made from.
    bool fullRequest(const HttpOrigin& to, _zvHttpRequest& request, DataBuffer& body, ProgressEvent* progress,
                     LogBase& log);
    // Like fullRequest, but with a response object in place of the buffer.
    ClsHttpResponse* fullRequestC(const HttpOrigin& to, _zvHttpRequest& request, ProgressEvent* progress, LogBase& log);
    bool sendBody(const char* verb, const UrlObject& url, const Body& body, DataBuffer& out, ProgressEvent* progress,
                  LogBase& log);
    // Refers to the caller's text and charset without copying them, so it is meant to be built for
    // one call and not to be kept.
    struct TextBody {
        const XString& text;
        const XString& charset;
        const char* contentType;
        _zvHttpRequest::BodyOptions options{};
    };
    bool fullRequestText(const char* verb, const XString& url, UrlRule rule, const TextBody& body, XString& out,
                         ProgressEvent* progress);
    // One body for XmlRpc and XmlRpcPut, which differ in the verb and in the method name that is
    // passed along.
    bool xmlRpc(const char* methodName, const char* verb, const XString& url, const XString& xml, XString& out,
                ProgressEvent* progress);
    bool binaryRequestX(const char* verb, const XString& url, UrlRule rule, const Body& body, XString& out,
                        ProgressEvent* progress);
    // The size is a separate argument because the bytes in `body` don't tell it when a file is
    // streamed in their place.
    ClsHttpResponse* requestWithBody(const XString& verb, const XString& url, const Body& body, int64_t size,
                                     ProgressEvent* progress);
    ClsHttpResponse* requestWithText(const XString& verb, const XString& url, const TextBody& body,
                                     ProgressEvent* progress);
    ClsHttpResponse* post(const UrlObject& url, const DataBuffer& body, _zvHttpRequest& request,
                          ProgressEvent* progress, LogBase& log);
    // Shared by the public JSON posts, which hand in their name and a content type together with
    // the finished JSON text.
    ClsHttpResponse* postJson(const char* methodName, const XString& url, const char* contentType,
                              const StringBuffer& json, ProgressEvent* progress);
    ClsHttpResponse* postUrlEncoded(const UrlObject& url, ClsHttpRequest& form, ProgressEvent* progress, LogBase& log);

    // ---- Downloads ----
    bool download(const char* methodName, const XString& url, const XString& path, HttpConnectionRc::DownloadMode mode,
                  ProgressEvent* progress);
    // Has a buffer of its own for the body of an error reply, so that this doesn't get mixed with
    // the downloaded file.
    bool downloadInner(const XString& url, const XString& path, HttpConnectionRc::DownloadMode mode,
                       DataBuffer& errorBody, ProgressEvent* progress);
    // The resume point is a 64-bit number, as a file may well be larger than 2 GB. The target
    // hides from this step where the bytes go.
    bool downloadTo(const XString& url, int64_t resumePoint, HttpDownloadTarget& target, ProgressEvent* progress);

    // ---- S3 ----
    void s3_domain(const StringBuffer& bucket, int signatureVersion, StringBuffer& out) const;
    // True when the bucket stands in the path instead.
    bool s3_getHost(const StringBuffer& bucket, StringBuffer& out) const;
    // Path and date come as arguments since both are covered by the signature. They must be the
    // same texts that the request then carries, or the server computes another signature.
    bool s3_authorize(const S3Request& request, const StringBuffer& path, const StringBuffer& date,
                      StringBuffer& authorization);
    // Calls `send` while the default fields hold the request's signature.
    bool s3_send(const S3Request& request, const std::function<bool(const XString& url)>& send);
    void checkSetAwsTimeSkew(const DataBuffer& errorBody);
    void s3_takeErrorBody(const DataBuffer& body);
    bool s3_requestText(const S3Request& request, XString& out, ProgressEvent* progress);
    bool s3_delete(const S3Request& request, ProgressEvent* progress);
    // The verb is an argument, while the bucket and the object name what is addressed.
    bool s3__downloadData(const char* verb, const XString& bucket, const XString& object, DataBuffer& out,
                          ProgressEvent* progress);
    bool s3_hashFile(const char* path, S3Request& request, ProgressEvent* progress);
    // Serves the uploads from a file and those from memory, which is why it has both a path and
    // bytes.
    bool s3__uploadData(const char* path, const DataBuffer& bytes, const XString& contentType, const XString& bucket,
                        const XString& object, ProgressEvent* progress);
    // Takes the expiry as one absolute number, in contrast to the seconds of the version 4 method
    // below.
    bool s3_GenerateUrlV2(const XString& bucket, const XString& path, int64_t expiry, StringBuffer& out);
    // The common step behind presigned URLs of version 4, with the verb as an argument.
    bool s3_GenerateUrlV4(const char* verb, bool https, const XString& bucket, const XString& path, int numSeconds,
                          const XString& service, StringBuffer& out);

    // ---- Certificates and signing in ----
    Certificate* fetchServerCert(const StringBuffer& host, int port, ProgressEvent* progress);  // with a reference
    bool fetchOcspReplyFor(Certificate& cert, DataBuffer& reply, ProgressEvent* progress);
    bool g_SvcOauthAccessToken2(const ClsHashtable& params, int numSeconds, const ClsCert& cert, XString& out,
                                ProgressEvent* progress);

    // Holds the keys, the region and the signature version, to which the Aws properties above give
    // access.
    _zvAwsS3 m_awsS3;
    // Stored without leading question marks, so whoever builds a URL has to add the separator.
    StringBuffer m_awsSubResources;
    StringBuffer m_awsEndpoint{"s3.amazonaws.com"};
    // Tells a chosen endpoint from the default one, which a comparison of texts could not do if
    // the application sets the same host.
    bool m_hasOwnAwsEndpoint = false;  // the application has set it
    bool m_s3Ssl = true;
    // Holds names with empty values; the real values are in m_control. setRequestHeader and
    // removeRequestHeader change both together, and ClearHeaders relies on that.
    _zvParamSet m_addedHeaders;               // the default fields that SetRequestHeader has set
    // Replacing it and destroying the client both release the reference, while BgResponseObject
    // moves it out and leaves null. Each reference is thus given up once.
    ClsHttpResponse* m_bgResponse = nullptr;  // one counted reference
};
