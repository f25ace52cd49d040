#pragma once

#include <memory>
#include <vector>

#include "core/base/ClsRef.h"
#include "net/connection/Socket2.h"
#include "net/options/_clsTls.h"

// Waits on a local port for the one request with which the browser brings the user's answer. Browsers open spare
// connections that stay silent, and ask for an icon, so it watches several until one has sent something else whole.
// What happens goes to the log's debug file, without queries and cookies. One thread at a time.
class RedirectListener {
  public:
    // At loopback only, unless the browser is to come by another host name. A free port of the range, when that is one;
    // else `port`, where 0 is any.
    bool open(const StringBuffer& redirectHost, int port, int rangeEnd, LogBase& log);
    int port() const { return m_port; }
    void close();

    enum Outcome { kNothingYet, kRequest, kAcceptFailed };
    Outcome poll(unsigned int maxWaitMs, LogBase& debugLog);

    // ---- After kRequest; nobody else is listened to any more ----
    const StringBuffer& parameters() const { return m_parameters; }  // the query, or the form that was posted
    // 0, or the reason why the page couldn't be sent, as the socket object numbers them.
    int answer(const StringBuffer& html, LogBase& debugLog);

  private:
    struct Client {
        ClsRef<Socket2> socket;
        StringBuffer received;
        unsigned int headerSize = 0, bodySize = 0;  // known once the header is whole
    };
    enum Progress { kIncomplete, kWhole, kDrop };

    bool accept(LogBase& debugLog);
    Progress receive(Client& client, LogBase& debugLog);
    static bool hasWholeRequest(Client& client, LogBase& debugLog);
    void takeRequest(Client& client);

    _clsTls m_options;
    ClsRef<Socket2> m_listener;
    int m_port = 0;
    std::vector<std::unique_ptr<Client>> m_clients;  // the oldest first
    ClsRef<Socket2> m_browser;
    StringBuffer m_parameters;
};
