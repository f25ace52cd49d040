#pragma once

#include "core/log/LogBase.h"
#include "net/tcp/ZelvaneSocket.h"

// The talk with a proxy before a tunnel is open. It takes exactly the bytes that it asks for, since the destination's
// own may follow at once; none counts for the call's percentage. Each step logs the text that it is given when it
// fails.
class ProxyExchange {
  public:
    ProxyExchange(ZelvaneSocket& socket, unsigned int maxWaitMs, SocketParams& params, LogBase& log)
        : m_socket(socket),
          m_maxWaitMs(maxWaitMs),
          m_params(params),
          m_log(log),
          m_reportedSends(socket.m_reportSendProgress),
          m_reportedReceives(socket.m_reportRecvProgress) {
        socket.m_reportSendProgress = socket.m_reportRecvProgress = false;
    }
    ~ProxyExchange() {
        m_socket.m_reportSendProgress = m_reportedSends;
        m_socket.m_reportRecvProgress = m_reportedReceives;
    }
    ProxyExchange(const ProxyExchange&) = delete;
    ProxyExchange& operator=(const ProxyExchange&) = delete;

    bool send(const void* data, unsigned int n, const char* failure) {
        unsigned int numSent = 0;
        return m_socket.sockSend(data, n, 0, false, m_maxWaitMs, numSent, m_log, m_params) || failToTalk(failure);
    }
    bool receive(void* buffer, unsigned int n, const char* failure) {
        return m_socket.sockRecvN_buf(buffer, n, m_maxWaitMs, m_params, m_log) || failToTalk(failure);
    }
    // A length byte and so many bytes, which replace the text. A zero byte among them is a failure.
    bool receiveCounted(StringBuffer& text, const char* lengthFailure, const char* failure);

    // Also tells why: the time is over, the proxy has closed, ...
    bool failToTalk(const char* text) {
        m_params.logSocketResults("proxy", m_log);
        ZelvaneSocket::logWhyNothingCame(m_params, m_maxWaitMs, m_log);
        return fail(text);
    }
    bool fail(const char* text) { return failWith(m_log, text); }
    bool fail(const char* text, const char* name, int value) {
        m_log.LogError(text);
        m_log.LogDataLong(name, value);
        return false;
    }
    bool fail(const char* text, const char* name, const StringBuffer& value) {
        m_log.LogError(text);
        m_log.LogDataSb(name, value);
        return false;
    }

    ZelvaneSocket& m_socket;
    const unsigned int m_maxWaitMs;
    SocketParams& m_params;
    LogBase& m_log;

  private:
    bool m_reportedSends;
    bool m_reportedReceives;
};
