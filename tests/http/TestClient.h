#pragma once

#include <gtest/gtest.h>

#include <string>

#include "http/client/_clsHttp.h"
#include "http/connection/HttpConnectionRc.h"
#include "http/request/_zvHttpRequest.h"
#include "net/url/UrlObject.h"
#include "peers/ScriptedServer.h"
#include "support/TempDir.h"
#include "support/Texts.h"

// The engine's three kinds of request, with a verbose log.
struct TestClient : _clsHttp {
    TestClient() { m_log.m_verboseLogging = true; }

    bool get(const std::string& url) {
        DataBuffer bytes;
        SocketParams params(monitor);
        return keep(HttpConnectionRc::a_quickReq(url.c_str(), m_connPool, "GET", m_control, *this, bytes, m_lastResult,
                                                 params, m_log),
                    bytes);
    }
    bool send(const char* verb, const std::string& url) {
        UrlObject to;
        to.loadUrlUtf8(url.c_str(), m_log);
        request.setRequestVerb(verb);
        request.setFromFullUrlUtf8(url.c_str(), true, false, m_log);
        DataBuffer bytes;
        SocketParams params(monitor);
        return keep(
            HttpConnectionRc::a_synchronousRequest(m_connPool, m_control, *this, to.m_host.getString(), to.m_port,
                                                   to.m_isTls, request, m_lastResult, bytes, params, m_log),
            bytes);
    }
    bool download(const std::string& url, const std::string& path,
                  HttpConnectionRc::DownloadMode mode = HttpConnectionRc::kReplaceFile) {
        DataBuffer bytes;
        int64_t added = 0;
        SocketParams params(monitor);
        return keep(HttpConnectionRc::a_httpDownload(url.c_str(), m_connPool, m_control, *this, path.c_str(), mode,
                                                     m_lastResult, bytes, added, params, m_log),
                    bytes);
    }

    void logIn(const char* login, const char* password) {
        put_Login(XString(login));
        put_Password(XString(password));
    }
    int status() const { return m_lastResult.getStatusCode(); }
    std::string logText() { return ::logText(m_log); }
    bool keep(bool ok, const DataBuffer& bytes) {
        body.assign(reinterpret_cast<const char*>(bytes.getDataSafe4()), bytes.getSize());
        return ok;
    }

    HttpControl& control = m_control;
    HttpConnPool& pool = m_connPool;
    ProgressMonitor* monitor = nullptr;
    _zvHttpRequest request;
    std::string body;
};

inline std::string response(const std::string& status, const std::string& fields = "", const std::string& body = "") {
    return "HTTP/1.1 " + status + "\r\n" + fields + "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" +
           body;
}

// Answers every request with what the function makes of it.
inline ScriptedServer::Script serving(std::function<std::string(const std::string&)> answer) {
    return [answer](Conversation& c) {
        for (std::string request; !(request = c.readHttpMessage()).empty();) c.send(answer(request));
    };
}
inline ScriptedServer::Script echo() {
    return serving([](const std::string& request) { return response("200 OK", "", request); });
}
