#pragma once

#include "core/base/ClsRef.h"
#include "core/containers/_zvParamSet.h"
#include "http/HttpControl.h"
#include "http/response/HttpResult.h"
#include "http/rest/RestAuth.h"
#include "http/rest/RestParts.h"
#include "net/options/_clsTls.h"

class ClsAuthAws;
class ClsAuthAzureAD;
class ClsAuthAzureSAS;
class ClsAuthAzureStorage;
class ClsAuthGoogle;
class ClsBinData;
class ClsOAuth1;
class ClsOAuth2;
class ClsSecureString;
class ClsSocket;
class ClsStream;
class ClsStringBuilder;
class ClsUrl;
class HttpConnectionRc;
class ProgressEvent;
class ProgressMonitor;
class Socket2;
class SocketParams;
class _zvOutput;

// A client for REST APIs: one connection to one server, and requests that have exactly the fields that the application
// has set. It follows no redirect, answers no challenge of a server, and has no cookies, cache or proxy of its own.
//
// - Fields, parameters and parts stay for all later requests.
// - Reading a response is true when it has come whole, whatever its status. Outputs are replaced, and are empty after a
//   failure.
// - Members with a small initial write to the caller's log.
class ClsRest : public _clsTls {
  public:
    static ClsRest* createNewCls();
    ~ClsRest() override;  // a borrowed connection stays open

    // ==== The connection ====
    bool Connect(const XString& host, int port, bool tls, bool autoReconnect, ProgressEvent* event);
    bool restConnect(const XString& host, int port, bool tls, bool autoReconnect, ProgressEvent* event, LogBase& log);
    // Keeps a reference. The socket object makes the connection anew, with its own settings, when it is lost.
    bool UseConnection(ClsSocket& socket, bool autoReconnect);
    bool useConnection(ClsSocket& socket, bool autoReconnect, LogBase& log);
    // Also closes a borrowed connection, and forgets the server.
    bool Disconnect(int maxWaitMs, ProgressEvent* event);

    int get_IdleTimeoutMs() const { return m_control.ReadTimeoutMs; }
    void put_IdleTimeoutMs(int ms) { m_control.ReadTimeoutMs = ms < 0 ? 0 : ms; }
    bool get_PercentDoneOnSend() const { return !m_control.percentDoneOnReceive; }
    void put_PercentDoneOnSend(bool on) { m_control.percentDoneOnReceive = !on; }
    // Nothing connects; requests go to memory, and have an empty response with status 0.
    bool get_DebugMode() const { return m_debugMode; }
    void put_DebugMode(bool on) { m_debugMode = on; }
    bool GetLastDebugRequest(ClsBinData& out);

    // ==== What requests carry ====
    // ---- Fields. The first two are for the part that PartSelector names, if any. ----
    bool AddHeader(const XString& name, const XString& value);
    bool RemoveHeader(const XString& name);
    bool ClearAllHeaders();
    // These two are always for the request itself.
    bool addHeader(const char* name, const char* value, bool allowDuplicates = false);
    void removeHeader(const char* name);
    void get_Host(XString& out) const;  // the connection's, unless one is set
    void put_Host(const XString& host) { setField("Host", host); }
    void get_Authorization(XString& out) const;
    void put_Authorization(const XString& value) { setField("Authorization", value); }
    bool get_AllowHeaderFolding() const { return m_allowFolding; }
    void put_AllowHeaderFolding(bool on) { m_allowFolding = on; }
    bool get_AllowHeaderQB() const { return m_allowEncodedWords; }
    void put_AllowHeaderQB(bool on) { m_allowEncodedWords = on; }

    // ---- Parameters. A name that is there already loses its values, and moves to the end. ----
    bool AddQueryParam(const XString& name, const XString& value);
    bool AddQueryParamSb(const XString& name, const ClsStringBuilder& value);
    bool AddQueryParams(const XString& query);
    bool addQueryParam(const char* name, const char* value, bool allowDuplicates = false);
    bool RemoveQueryParam(const XString& name);
    bool ClearAllQueryParams();
    bool AddPathParam(const XString& name, const XString& value);
    bool ClearAllPathParams();

    // ---- Parts, numbered from 1 to 1,000. Bytes and texts are copied; a stream is referenced. ----
    void get_PartSelector(XString& out) const;
    void put_PartSelector(const XString& number);
    bool SetMultipartBodyBd(const ClsBinData& data);
    bool SetMultipartBodyBinary(const DataBuffer& data);
    bool SetMultipartBodySb(const ClsStringBuilder& text);
    bool SetMultipartBodyString(const XString& text);
    bool SetMultipartBodyStream(ClsStream& stream);
    bool ClearAllParts();
    bool get_StreamNonChunked() const { return m_streamNonChunked; }
    void put_StreamNonChunked(bool on) { m_streamNonChunked = on; }

    // ---- Authorization: the last one that was set counts. Objects are referenced. ----
    bool SetAuthBasic(const XString& user, const XString& password);
    bool SetAuthBasicSecure(const ClsSecureString& user, const ClsSecureString& password);
    bool SetAuthAws(ClsAuthAws& auth);
    bool SetAuthAzureAD(ClsAuthAzureAD& auth);
    bool SetAuthAzureSas(ClsAuthAzureSAS& auth);
    bool SetAuthAzureStorage(ClsAuthAzureStorage& auth);
    bool SetAuthGoogle(ClsAuthGoogle& auth);
    bool SetAuthOAuth1(ClsOAuth1& auth, bool inQuery);
    bool SetAuthOAuth2(ClsOAuth2& auth);
    bool ClearAuth();
    bool AddMwsSignature(const XString& verb, const XString& path, const XString& domain, const XString& secretKey);

    // ==== A request and its response in one call ====
    // With autoReconnect it is sent once more if the server had closed an old connection without a byte of answer.
    bool FullRequestNoBody(const XString& verb, const XString& path, XString& out, ProgressEvent* event);
    bool FullRequestNoBodyBd(const XString& verb, const XString& path, ClsBinData& out, ProgressEvent* event);
    bool FullRequestNoBodySb(const XString& verb, const XString& path, ClsStringBuilder& out, ProgressEvent* event);
    bool FullRequestString(const XString& verb, const XString& path, const XString& text, XString& out,
                           ProgressEvent* event);
    bool FullRequestSb(const XString& verb, const XString& path, const ClsStringBuilder& text, ClsStringBuilder& out,
                       ProgressEvent* event);
    bool FullRequestBinary(const XString& verb, const XString& path, const DataBuffer& data, XString& out,
                           ProgressEvent* event);
    bool FullRequestBd(const XString& verb, const XString& path, const ClsBinData& data, ClsStringBuilder& out,
                       ProgressEvent* event);
    bool FullRequestStream(const XString& verb, const XString& path, ClsStream& stream, XString& out,
                           ProgressEvent* event);
    bool FullRequestFormUrlEncoded(const XString& verb, const XString& path, XString& out, ProgressEvent* event);
    bool FullRequestMultipart(const XString& verb, const XString& path, XString& out, ProgressEvent* event);
    // Their responses with that status go to the stream; -200 stands for 200 to 299, and -210 for 210 to 219. A text
    // result then is "OK" or "FAIL".
    bool SetResponseBodyStream(int status, bool setCharset, ClsStream& stream);
    void ClearResponseBodyStream();

    // ==== The same step by step; nothing is repeated ====
    bool SendReqNoBody(const XString& verb, const XString& path, ProgressEvent* event);
    bool SendReqStringBody(const XString& verb, const XString& path, const XString& text, ProgressEvent* event);
    bool SendReqSb(const XString& verb, const XString& path, const ClsStringBuilder& text, ProgressEvent* event);
    bool SendReqBinaryBody(const XString& verb, const XString& path, const DataBuffer& data, ProgressEvent* event);
    bool SendReqBd(const XString& verb, const XString& path, const ClsBinData& data, ProgressEvent* event);
    bool SendReqStreamBody(const XString& verb, const XString& path, ClsStream& stream, ProgressEvent* event);
    bool SendReqFormUrlEncoded(const XString& verb, const XString& path, ProgressEvent* event);
    bool sendReqFormUrlEncoded(const XString& verb, const XString& path, SocketParams& params, LogBase& log);
    bool SendReqMultipart(const XString& verb, const XString& path, ProgressEvent* event);

    // The status, or -1.
    int ReadResponseHeader(ProgressEvent* event);
    int readResponseHeader(SocketParams& params, LogBase& log);
    // These read the header if nobody has. A body can be read once.
    bool ReadRespBodyBinary(DataBuffer& out, ProgressEvent* event);
    bool ReadRespBd(ClsBinData& out, ProgressEvent* event);
    bool ReadRespBodyString(XString& out, ProgressEvent* event);
    bool readRespBodyString(XString& out, ProgressEvent* event, LogBase& log);
    bool ReadRespSb(ClsStringBuilder& out, ProgressEvent* event);
    // Server-sent events are also raised one by one, as text data, until the stream is closed for writing.
    bool ReadRespBodyStream(ClsStream& stream, bool setCharset, ProgressEvent* event);
    bool fullRequestGetResponse(bool headOnly, XString& out, SocketParams& params, LogBase& log);

    // ==== The last request and response ====
    void get_LastRequestStartLine(XString& out) const;
    void get_LastRequestHeader(XString& out) const;
    int get_ResponseStatusCode() const { return m_result.getStatusCode(); }
    void get_ResponseStatusText(XString& out) const;
    void get_ResponseHeader(XString& out) const;  // without the status line
    int get_NumResponseHeaders() const { return m_result.responseHeader.get_NumHeaderFields(); }
    bool ResponseHdrName(int index, XString& out);
    bool ResponseHdrValue(int index, XString& out);
    bool ResponseHdrByName(const XString& name, XString& out);
    ClsUrl* RedirectUrl();  // the caller's; null without a Location

    // ==== For a protocol that takes over after status 101; the caller holds this object's lock ====
    const HttpResponseHeader& responseHeader() const { return m_result.responseHeader; }
    // The connection with a reference for the caller, and the bytes behind the header in its read-ahead buffer. Null
    // unless the last response has switched protocols.
    Socket2* releaseUpgradedConnection();

  private:
    struct Outgoing;
    enum class Stage { kIdle, kAwaitsHeader, kAwaitsBody, kUpgraded };  // the last: to another protocol

    ClsRest();
    void setField(const char* name, const XString& value);
    bool selectedPartNumber(int& number, LogBase& log) const;
    RestPart* selectedPart(LogBase& log);
    bool setAuth(const char* methodName, RestAuth::Kind kind, ClsBase& object);

    void forgetServer(ProgressMonitor* monitor, LogBase& log);
    bool adoptBorrowed(LogBase& log);
    bool connect(SocketParams& params, LogBase& log);
    void dropUnreadResponse(SocketParams& params, LogBase& log);
    bool ensureConnection(SocketParams& params, LogBase& log);

    bool composeBody(const Outgoing& outgoing, RestRequest& request, LogBase& log) const;
    bool compose(const Outgoing& outgoing, RestRequest& request, LogBase& log) const;
    bool writeHeader(RestRequest& request, StringBuffer& header, SocketParams& params, LogBase& log);
    bool transmit(const StringBuffer& header, RestBody& body, SocketParams& params, LogBase& log);
    bool send(const Outgoing& outgoing, SocketParams& params, LogBase& log);
    bool addProxyLogin(StringBuffer& header, SocketParams& params, LogBase& log);
    bool answerProxy(SocketParams& params, LogBase& log);
    bool sendOnly(const char* methodName, const Outgoing& outgoing, ProgressEvent* event);
    bool sendAndReadHeader(const Outgoing& outgoing, SocketParams& params, LogBase& log);
    bool fullRequest(const char* methodName, const Outgoing& outgoing, XString* text, DataBuffer* bytes,
                     ProgressEvent* event);

    bool reachBody(SocketParams& params, LogBase& log);
    bool readBody(_zvOutput& sink, SocketParams& params, LogBase& log);
    bool readBytes(DataBuffer& out, SocketParams& params, LogBase& log);
    bool readText(XString& out, SocketParams& params, LogBase& log);
    bool readEvents(ClsStream& stream, _zvOutput& sink, SocketParams& params, LogBase& log);
    bool readIntoStream(ClsStream& stream, bool setCharset, SocketParams& params, LogBase& log);
    bool readFullResponse(XString* text, DataBuffer* bytes, SocketParams& params, LogBase& log);

    HttpControl m_control;
    ClsRef<HttpConnectionRc> m_connection;
    ClsRef<ClsSocket> m_lender;  // of a borrowed connection
    HttpOrigin m_server;
    bool m_autoReconnect = false;
    bool m_debugMode = false;

    MimeHeader m_fields;
    _zvParamSet m_queryParams;
    _zvParamSet m_pathParams;
    RestParts m_parts;
    StringBuffer m_partSelector;
    RestAuth m_auth;
    bool m_allowFolding = false;
    bool m_allowEncodedWords = false;
    bool m_streamNonChunked = true;

    ClsRef<ClsStream> m_responseStream;
    int64_t m_firstStreamedStatus = 0, m_lastStreamedStatus = 0;
    bool m_setsStreamCharset = false;

    // Of the last exchange.
    Stage m_stage = Stage::kIdle;
    bool m_isHead = false;
    bool m_mayRepeat = false;
    bool m_hasSentStream = false;
    StringBuffer m_startLine;
    StringBuffer m_url;
    DataBuffer m_debugRequest;
    HttpResult m_result;
};
