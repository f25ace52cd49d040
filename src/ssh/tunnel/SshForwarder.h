#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "core/base/CritSecExitor.h"
#include "core/log/ZelvaneLog.h"
#include "core/strings/XString.h"
#include "core/threads/_zvSemaphore.h"
#include "ssh/transport/SshTransport.h"

class ClsXml;
class SshTunnelClient;

// The threads of a tunnel object, and what they share with it. The listener accepts. The manager waits on the
// transport, so that the server is answered while no client is there. Each client has a thread a direction.
//
// It has its own lock, under which nothing waits; the threads keep it alive and fire no events.
class SshForwarder : public ZelvaneCritSec, public std::enable_shared_from_this<SshForwarder> {
  public:
    // A client goes by those of the moment at which it connected.
    struct Settings {
        Settings() { socksPassword.setSecureBuf(true); }
        StringBuffer destHost, socksUsername, socksPassword;
        int destPort = 0;
        bool isDynamic = false;
        unsigned int idleTimeoutMs = 30000;
    };
    enum Role { kListener, kManager, kClient, kNumRoles };

    SshForwarder();
    ~SshForwarder() override;

    // The connection that new clients go through, until it is lost or given up.
    bool useTransport(const SshTransportRef& transport);
    // It listens when this returns. Port 0 becomes a free one; an empty address is all.
    bool startListening(const StringBuffer& address, int& port, SocketParams& params, LogBase& log);
    bool isListening() const;

    // These only tell the threads to end.
    void stopListening();
    void stopClients();
    void giveUpTransport();
    bool waitForThreads(Role role, unsigned int ms);

    void describe(ClsXml& root) const;

    Settings settings() const;  // a copy
    template <typename Change>
    void changeSettings(Change change) {
        CritSecExitor lock(this);
        change(m_settings);
    }

    // ---- For clients ----
    bool startThread(Role role, std::function<void()> work);
    void remove(const SshTunnelClient& client);

    ZelvaneLog m_acceptLog, m_tunnelLog;
    std::atomic<uint64_t> m_bytesIn{0}, m_bytesOut{0};  // from the server, and to it

  private:
    struct Manager;
    struct Thread;

    static void* runThread(void* thread);
    void countThread(Role role, int change);
    void acceptClients(ZelvaneSocket& listener);
    void admit(const std::shared_ptr<SshTunnelClient>& client);
    void manage(Manager& manager);
    std::vector<std::shared_ptr<SshTunnelClient>> clients() const;

    // ---- Under the lock ----
    Settings m_settings;
    std::shared_ptr<ZelvaneSocket> m_listener;
    std::shared_ptr<Manager> m_manager;
    std::vector<std::shared_ptr<SshTunnelClient>> m_clients;
    int m_numThreads[kNumRoles] = {};

    _zvSemaphore m_threadEnded;
};
