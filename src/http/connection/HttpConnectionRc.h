#pragma once

#include <memory>

#include "core/base/RefCountedObject.h"
#include "http/HttpOrigin.h"
#include "http/request/HttpRequestBuilder.h"
#include "net/connection/LoggedSocket2.h"
#include "net/tcp/SocketDataReceiver.h"

class _zvHttpRequest;
class HttpBodyTarget;
class HttpConnPool;
class HttpControl;
class HttpDownloadTarget;
class HttpRequestData;
class HttpResult;
class ZelvaneSysTime;

// What all steps of one request work with.
struct HttpCall {
    HttpControl& control;
    _clsTls& options;
    HttpResult& result;
    SocketParams& params;
    LogBase& log;
};

// A request body that isn't an HttpRequestData.
class HttpBodySource {
  public:
    virtual ~HttpBodySource() = default;
    virtual bool writeBody(_zvOutput& out, SocketParams& params, LogBase& log) = 0;
};

// A response in the disk cache.
struct HttpCacheEntry {
    StringBuffer header;  // the fields alone
    DataBuffer body;      // as it was received
    bool expired = false;
    StringBuffer etag;
};

// One HTTP/1.1 connection to one origin, and, as static members, the requests that run on a pool of them.
//
// The pool and the request in progress each hold a reference. Everything runs on the caller's thread, under the lock of
// the object that owns the pool. A failure in sending or reading closes the connection, so that the rest of one
// response is never taken for the next.
class HttpConnectionRc : public RefCountedObject, public SocketDataReceiver {
  public:
    static HttpConnectionRc* createNewObject();  // without a reference; null when memory is short
    ~HttpConnectionRc() override;
    bool isValidConnection() const { return objectTag == kAlive; }

    // ==== Whole requests ====
    // They answer challenges, follow redirects, and try once more when the server has closed a pooled connection
    // before it answered. Credentials stay with the origin that the caller named. True means that a final response was
    // read whole, of whatever status; the result has the last response also after a failure.

    // Without a body. `body` is replaced.
    static bool a_quickReq(const char* url, HttpConnPool& pool, const char* verb, HttpControl& control,
                           _clsTls& options, DataBuffer& body, HttpResult& result, SocketParams& params, LogBase& log);
    static bool a_quickReqToUtf8(const char* url, HttpConnPool& pool, const char* verb, HttpControl& control,
                                 _clsTls& options, XString& text, HttpResult& result, SocketParams& params,
                                 LogBase& log);
    // The same for callers that are no _clsHttp. The settings take the URL's user information.
    static bool quickRequest(const UrlObject& url, const char* verb, HttpConnPool& pool, DataBuffer& body,
                             const HttpCall& call);
    // Of a request object, whose verb and path stay as they are. Also false for a 407 and for a 401 that can't be
    // answered: see HttpResult::complete.
    static bool a_synchronousRequest(HttpConnPool& pool, HttpControl& control, _clsTls& options, const char* host,
                                     int port, bool tls, _zvHttpRequest& request, HttpResult& result, DataBuffer& body,
                                     SocketParams& params, LogBase& log);
    // A GET into a file. Nothing is touched before a 2xx header has come. A failure leaves what has arrived beside the
    // file (PartOutput.h), but nothing of what was to be appended.
    enum DownloadMode { kReplaceFile, kAppendToFile, kResumeFile };
    static bool a_httpDownload(const char* url, HttpConnPool& pool, HttpControl& control, _clsTls& options,
                               const char* path, DownloadMode mode, HttpResult& result, DataBuffer& errorBody,
                               int64_t& bytesAdded, SocketParams& params, LogBase& log);
    // The same into anything, from resumePoint (0: the start) on. Downloads pass the cache by.
    static bool downloadTo(const char* url, int64_t resumePoint, HttpDownloadTarget& target, HttpConnPool& pool,
                           const HttpCall& call);

    // ==== Decoding, cookies and the cache ====
    // In place. False only for gzip data that are damaged, cut off or expand beyond the limits of GunzipOutput.
    static bool checkUngzipResponse(const HttpControl& control, DataBuffer& body, const HttpResult& result,
                                    ProgressMonitor* monitor, LogBase& log);
    // By the charset of the header or of the document. Empties `body` and replaces `text`. False unless it isUnpacked.
    static bool cvRespBodyToUf8_careful(DataBuffer& body, const HttpResult& result, XString& text, LogBase& log);
    static void replaceZeros(DataBuffer& text, LogBase& log);  // with blanks, and a warning
    // True when the response had cookies, and the settings keep them.
    static bool checkSaveCookies(const HttpResult& result, const char* host, HttpControl& control, LogBase& log,
                                 ProgressMonitor* monitor);
    static bool checkHttpCache(const char* url, HttpControl& control, HttpCacheEntry& entry, LogBase& log);
    static void updateNewCache(HttpControl& control, const HttpResult& result, const DataBuffer& body, const char* url,
                               LogBase& log);
    static void calcExpireDateTime(const HttpControl& control, const HttpResult& result, ZelvaneSysTime& expiry);

    // ==== One exchange on this connection, which is opened if need be ====
    bool quickHttpRequest(const UrlObject& url, const char* verb, HttpBodyTarget& target, const HttpCall& call);
    // authOnly: without the body.
    bool fullHttpRequest(const HttpOrigin& to, _zvHttpRequest& request, bool authOnly, HttpBodyTarget& target,
                         const HttpCall& call);

    // ==== Its steps ====
    // ---- Opening and closing ----
    // One that is usable stays as it is, whatever origin is named.
    bool openHttpConnection(HttpControl& control, _clsTls& options, const HttpOrigin& to, SocketParams& params,
                            LogBase& log);
    bool isUsable(SocketParams& params, LogBase& log);  // open, and nothing to read
    void quickCloseHttpConnection(ProgressMonitor* monitor, LogBase& log, Farewell farewell = Farewell::kTls);
    void cleanCloseHttpConnection(bool waitForServer, unsigned int timeoutMs, ProgressMonitor* monitor, LogBase& log);
    // Between two requests, for an owner that goes: nobody waits for the server to close first, unless it may still be
    // reading an upload.
    void closeIdle();
    bool isNonConnectedHttp() const { return !m_isOpen; }
    const char* getHost() const { return m_isOpen ? origin.host.getString() : ""; }
    int getPort() const { return origin.port; }

    void adoptSocket(Socket2* connection);  // in place of its own; takes a reference
    // Gives its reference away and closes nothing; what was received and not read goes with it. May be null.
    Socket2* releaseSocket();

    void setSessionLogFilename(const XString& path);  // empty: none
    void put_BandwidthThrottleUp(int bytesPerSec) { socket.put_BandwidthThrottleUp(bytesPerSec); }
    void put_BandwidthThrottleDown(int bytesPerSec) { socket.put_BandwidthThrottleDown(bytesPerSec); }

    // ---- The login to a proxy that forwards ----
    // After its 407: chooses how to log in, unless the options say it. False when there is nothing new to try.
    bool learnProxyLogin(const HttpCall& call);
    // After a connect without TLS has failed: NTLM takes a tunnel, which many proxies open for TLS only. True when
    // Basic is to be tried, which the proxy has offered, too.
    static bool leaveTunnel(const HttpCall& call);
    // Answers the challenge in a header that is complete but for this field.
    bool addProxyAnswer(StringBuffer& header, const HttpCall& call);

    // ---- Sending ----
    // Begins an exchange. smallBody goes out in the same write.
    bool sendRequestHeader(const StringBuffer& header, unsigned int idleTimeoutMs, SocketParams& params,
                           const _clsTcp& options, LogBase& log, const DataBuffer* smallBody = nullptr);
    // What the server says meanwhile is kept for readResponseHeader, also after a failure.
    bool sendRequestBody(int rqdType, HttpRequestData& data, unsigned int idleTimeoutMs, SocketParams& params,
                         const _clsTcp& options, LogBase& log);
    // The same; every piece goes out at once.
    bool sendRequestBody(HttpBodySource& source, unsigned int idleTimeoutMs, SocketParams& params,
                         const _clsTcp& options, LogBase& log);
    // After one of them has failed: the server stopped listening, and has said something that can still be read.
    bool hasEarlyResponse(const SocketParams& params) const {
        return numUnread() > 0 && params.hasAnyError() && !params.m_aborted;
    }
    bool handleReceivedData(const unsigned char* data, unsigned int n, bool& stop, SocketParams& params,
                            LogBase& log) override;

    // ---- Reading ----
    // Replaces `header` by the next one, which may be an interim one. All of one response have 1 MiB together.
    enum OnSilence { kCloseOnSilence, kStayOpenOnSilence };
    bool readResponseHeader(const HttpControl& control, DataBuffer& header, SocketParams& params, LogBase& log,
                            OnSilence onSilence = kCloseOnSilence);
    // Into the result, past all interim ones but 101. Saves the cookies of each.
    bool readFinalResponseHeader(const HttpCall& call);
    // Hands every read to the sink at once. Not for the response to a HEAD.
    bool readResponseBody(const HttpControl& control, const HttpResult& result, _zvOutput& sink, bool discard,
                          SocketParams& params, LogBase& log);
    // After the body: closes the connection unless another request may follow on it.
    void checkCloseConnection(bool force, const HttpResult& result, ProgressMonitor* monitor, LogBase& log);
    bool checkRequiredContentType(const HttpControl& control, const HttpResult& result, ProgressMonitor* monitor,
                                  LogBase& log);

    // ---- Events; the monitor may be null ----
    static void fireHttpBeginSend(ProgressMonitor* monitor);
    static void fireHttpEndSend(bool success, ProgressMonitor* monitor);
    static void fireHttpBeginReceive(ProgressMonitor* monitor);
    static void fireHttpEndReceive(bool success, ProgressMonitor* monitor);
    // False when the application says no.
    static bool fireHttpRedirect(ProgressMonitor* monitor, const char* fromUrl, const char* location,
                                 const char* newUrl);

    // ==== For the pool and the passes of a request ====
    HttpOrigin origin;     // stays after a close
    StringBuffer poolKey;  // the origin and the settings that it serves
    HttpRoute route = HttpRoute::kDirect;
    unsigned int lastUsedMs = 0;
    StringBuffer authValue;       // the answer to a challenge, which the next request sends
    DataBuffer authOwner;         // HttpControl::getLoginDigest of who has answered; empty: nobody
    StringBuffer proxyChallenge;  // of Digest, by the proxy that forwards; each request answers it
    unsigned int numProxyAnswers = 0;
    std::unique_ptr<TlsSessionInfo> tlsSession;  // of the last connect that succeeded
    // Of the last exchange.
    bool openedNow = false;
    bool sendHeaderFailed = false;
    bool readHeaderFailed = false;
    bool lostBeforeResponse = false;  // the peer closed or reset, and not a byte had come
    bool hasAnswered() const;         // the peer, since the connection was opened
    // Whoever sends the request again after that says so, where it may then be carried out twice.
    static bool mayActTwice(const char* verb);
    static void warnOfRepeat(const char* verb, LogBase& log);

  private:
    static constexpr uint32_t kAlive = 0x99B4002D;
    class BodySender;
    class BodyReader;

    HttpConnectionRc();
    bool connect(HttpControl& control, _clsTls& options, SocketParams& params, LogBase& log);
    void logOpening(const _clsTls& options, LogBase& log) const;
    void returnAfterReceive(SocketParams& params);
    void noteLoss(const SocketParams& params);
    template <typename Write>
    bool sendBody(Write write, SocketParams& params, LogBase& log);

    bool receiveMore(unsigned int timeoutMs, SocketParams& params, LogBase& log);
    unsigned int numUnread() const { return received.getSize() - m_numRead; }
    const char* unread() const { return reinterpret_cast<const char*>(received.getData2()) + m_numRead; }
    void dropReceived();
    bool failHeaderRead(const HttpControl& control, OnSilence onSilence, SocketParams& params, LogBase& log);
    bool readOneHeader(const HttpCall& call, OnSilence onSilence);

    bool beginExchange(const HttpOrigin& to, const HttpCall& call);
    bool sendHeaderOfExchange(const StringBuffer& header, const DataBuffer* smallBody, const HttpCall& call);
    bool receiveResponse(bool isHead, HttpBodyTarget& target, const HttpCall& call);
    bool receiveBody(HttpBodyTarget& target, const HttpCall& call);
    bool awaitContinue(const HttpCall& call);
    bool sendFullRequest(const StringBuffer& header, int rqdType, HttpRequestData& data, const HttpCall& call);

    volatile uint32_t objectTag = kAlive;
    LoggedSocket2 socket;
    bool m_isOpen = false;
    DataBuffer received;  // from m_numRead on, bytes that nobody has read yet
    unsigned int m_numRead = 0;
    // Of the exchange in progress.
    unsigned int m_headerBytes = 0;  // of all its headers and trailers
    bool m_heardFromPeer = false;
    bool m_answeredEarly = false;  // before it had the whole request
    bool m_mustClose = false;      // the connection can't carry another one
    bool m_savedCookies = false;
};
