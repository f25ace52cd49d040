#pragma once

#include "core/buffers/StoredPassword.h"
#include "core/containers/_zvParamSet.h"
#include "http/response/HttpResult.h"
#include "net/options/_clsTls.h"

class ProgressEvent;

// Posts parameters and files as a browser posts a form, at once or on a thread of its own. An upload works with a copy
// of the settings; only ChunkSize and the throttle reach one that runs. It follows no redirect.
//
// What tells of the progress, and what stops it, never waits for the lock.
class ClsUpload : public _clsTls {
  public:
    static ClsUpload* createNewCls();

    // ---- Where to ----
    void get_Hostname(XString& out) const { copyText(m_hostname, out); }
    void put_Hostname(const XString& host) { copyText(host, m_hostname); }
    int get_Port() const { return m_port; }
    void put_Port(int port) { m_port = port; }
    bool get_Ssl() const { return m_ssl; }
    void put_Ssl(bool on) { m_ssl = on; }
    void get_Path(XString& out) const { copyText(m_path, out); }
    void put_Path(const XString& path) { copyText(path, m_path); }
    void get_Login(XString& out) const { copyText(m_login, out); }
    void put_Login(const XString& login) { copyText(login, m_login); }
    void get_Password(XString& out);
    void put_Password(const XString& password);
    void get_ProxyDomain(XString& out) const { copyText(m_httpProxyHostname, out); }
    void put_ProxyDomain(const XString& host);
    int get_ProxyPort() const { return m_httpProxyPort; }
    void put_ProxyPort(int port) { m_httpProxyPort = port; }
    void get_ProxyLogin(XString& out) const { copyText(m_httpProxyUsername, out); }
    void put_ProxyLogin(const XString& login) { copyText(login, m_httpProxyUsername); }
    void get_ProxyPassword(XString& out) const { copyText(m_httpProxyPassword, out); }
    void put_ProxyPassword(const XString& password) { copyText(password, m_httpProxyPassword); }

    // ---- What; equal names all stay ----
    void AddParam(const XString& name, const XString& value);
    void AddFileReference(const XString& name, const XString& path);
    void AddCustomHeader(const XString& name, const XString& value);  // not a Content-Type
    void ClearParams();
    void ClearFileReferences();

    // ---- How ----
    bool get_Expect100Continue() const { return m_expect100; }
    void put_Expect100Continue(bool on) { m_expect100 = on; }
    int get_IdleTimeoutMs() const { return m_idleTimeoutMs; }
    void put_IdleTimeoutMs(int ms) { m_idleTimeoutMs = ms < 0 ? 0 : ms; }
    int get_ChunkSize() const { return m_chunkSize; }
    void put_ChunkSize(int size);
    void put_BandwidthThrottleUp(int limit) override;

    // ---- Uploading. Success is a whole response with a status of 200 to 299, 302 or 303. ----
    bool BlockingUpload(ProgressEvent* event);
    bool BeginUpload();  // false while one runs, and for settings or files that can't be used
    bool UploadToMemory(DataBuffer& out);
    void AbortUpload() { m_abort = true; }
    void SleepMs(int ms);

    // ---- Progress; of the body ----
    bool get_UploadInProgress() const { return m_inProgress; }
    bool get_UploadSuccess() const { return m_success; }
    unsigned int get_TotalUploadSize() const;
    unsigned int get_NumBytesSent() const;
    unsigned int get_PercentUploaded() const;
    void get_CurrentFilename(XString& out) const;

    // ---- The last response ----
    int get_ResponseStatus() const { return m_responseStatus; }
    void get_ResponseHeader(XString& out) const;
    void get_ResponseBody(DataBuffer& out) const;
    void get_ResponseBodyStr(XString& out) const;

  private:
    class Job;
    static constexpr int kFirstChunkSize = 65536;

    ClsUpload();
    void setCurrentFilename(const char* path);
    Job* newJob(LogBase& log);
    Job* beginJob(LogBase& log);
    bool keepResponse(Job& job, bool ok);
    static void* runInBackground(void* job);

    XString m_hostname;
    XString m_path{"/"};
    XString m_login;
    StoredPassword m_password;
    int m_port = 80;
    bool m_ssl = false;
    bool m_expect100 = false;
    int m_idleTimeoutMs = 30000;
    _zvParamSet m_params;
    _zvParamSet m_files;
    _zvParamSet m_fields;

    std::atomic<int> m_chunkSize{kFirstChunkSize};
    std::atomic<int> m_throttle{0};
    std::atomic<bool> m_abort{false};
    std::atomic<bool> m_inProgress{false};
    std::atomic<bool> m_success{false};
    std::atomic<uint64_t> m_totalSize{0};
    std::atomic<uint64_t> m_numSent{0};
    ZelvaneCritSec m_filenameLock;
    StringBuffer m_currentFilename;

    std::atomic<int> m_responseStatus{0};
    HttpResult m_result;
    DataBuffer m_responseBody;
};
