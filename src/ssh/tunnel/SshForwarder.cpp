#include "ssh/tunnel/SshForwarder.h"

#include <algorithm>
#include <exception>

#include "core/platform/Portable.h"
#include "core/platform/ProcessEnd.h"
#include "net/options/_clsTcp.h"
#include "net/tcp/SlicedWait.h"
#include "ssh/tunnel/SshTunnelClient.h"
#include "xml/ClsXml.h"

struct SshForwarder::Manager {
    SshTransportRef transport;
    LogNull log;  // its request to abort ends the thread
};

struct SshForwarder::Thread {
    const std::shared_ptr<SshForwarder> forwarder;
    const Role role;
    const std::function<void()> work;
};

SshForwarder::SshForwarder() { m_threadEnded.initSemaphore(0, m_tunnelLog); }
SshForwarder::~SshForwarder() = default;

// ---- Threads ----

void SshForwarder::countThread(Role role, int change) {
    CritSecExitor lock(this);
    LogNull quiet;
    m_numThreads[role] += change;
    if (m_numThreads[role] == 0) m_threadEnded.giveGreenLight(quiet);
}

bool SshForwarder::startThread(Role role, std::function<void()> work) {
    std::unique_ptr<Thread> thread(new (std::nothrow) Thread{shared_from_this(), role, std::move(work)});
    if (!thread) return false;
    countThread(role, 1);
    if (Psdk::startThread(runThread, thread.get())) {
        thread.release();  // runThread's now
        return true;
    }
    countThread(role, -1);
    return false;
}

void* SshForwarder::runThread(void* argument) {
    std::unique_ptr<Thread> thread(static_cast<Thread*>(argument));
    try {
        thread->work();
    } catch (const std::exception&) {  // short memory ends a connection, and not the application
    }
    const std::shared_ptr<SshForwarder> forwarder = thread->forwarder;
    const Role role = thread->role;
    thread.reset();  // what the work held is gone before anybody hears of its end
    forwarder->countThread(role, -1);
    return nullptr;
}

bool SshForwarder::waitForThreads(Role role, unsigned int ms) {
    LogNull quiet;
    for (const SlicedWait wait(ms, nullptr);;) {
        {
            CritSecExitor lock(this);
            if (m_numThreads[role] == 0 || isProcessEnding()) return true;
        }
        bool timedOut = false;
        if (!m_threadEnded.waitForGreenLight(wait.leftMs(), timedOut, quiet)) return false;
    }
}

SshForwarder::Settings SshForwarder::settings() const {
    Settings copy;
    CritSecExitor lock(this);
    copy = m_settings;
    return copy;
}

// ---- The manager ----

bool SshForwarder::useTransport(const SshTransportRef& transport) {
    CritSecExitor lock(this);
    if (m_manager && m_manager->transport.get() == transport.get()) return true;
    const auto manager = std::make_shared<Manager>();
    manager->transport = transport;
    if (!startThread(kManager, [this, manager] { manage(*manager); })) return false;
    m_manager = manager;
    return true;
}

void SshForwarder::giveUpTransport() {
    CritSecExitor lock(this);
    if (m_manager) m_manager->log.m_abortCurrent = true;
    m_manager = nullptr;
}

void SshForwarder::manage(Manager& manager) {
    SocketParams params(nullptr);
    manager.transport->serve(params, manager.log);
    if (manager.log.m_abortCurrent) return;
    m_tunnelLog.LogError("The SSH connection has ended.");
    for (const auto& client : clients()) client->noteLossOf(*manager.transport.get());
}

// ---- The listener ----

bool SshForwarder::startListening(const StringBuffer& address, int& port, SocketParams& params, LogBase& log) {
    constexpr int kBacklog = 512;
    _clsTcp options;
    options.m_clientIpAddress.setString(address);
    const auto listener = std::make_shared<ZelvaneSocket>();
    listener->put_SoReuseAddr(!kIsWindows);  // there it would share a port that is in use
    if (!listener->listenOnPort(options, port, kBacklog, params, log)) return false;
    CritSecExitor lock(this);
    if (!startThread(kListener, [this, listener] { acceptClients(*listener); }))
        return failWith(log, "Failed to start the listen thread.");
    m_listener = listener;
    m_acceptLog.LogDataLong("listening at port", port);
    return true;
}

bool SshForwarder::isListening() const {
    CritSecExitor lock(this);
    return m_listener != nullptr;
}

void SshForwarder::stopListening() {
    CritSecExitor lock(this);
    if (m_listener) m_listener->ensureSocketClosed();
    m_listener = nullptr;
}

void SshForwarder::acceptClients(ZelvaneSocket& listener) {
    constexpr int kPauseMs = 100;
    SocketParams params(nullptr);
    LogNull quiet;
    while (!listener.isInvalidSocket()) {
        if (!listener.waitReadableMsHB(0, params, quiet) && listener.isInvalidSocket()) break;
        const auto client = std::make_shared<SshTunnelClient>(*this);
        if (client->accept(listener))
            admit(client);
        else
            Psdk::sleepMs(kPauseMs);  // the process may be out of descriptors
    }
    m_acceptLog.LogInfo("No longer listening.");
}

void SshForwarder::admit(const std::shared_ptr<SshTunnelClient>& client) {
    client->logTo(m_acceptLog, "accepted", "");
    {
        CritSecExitor lock(this);
        client->prepare(m_settings, m_manager ? m_manager->transport : SshTransportRef());
        m_clients.push_back(client);
    }
    if (startThread(kClient, [client] { client->run(); })) return;
    client->logTo(m_acceptLog, "refused", "no thread can be started");
    remove(*client);
}

// ---- Clients ----

std::vector<std::shared_ptr<SshTunnelClient>> SshForwarder::clients() const {
    CritSecExitor lock(this);
    return m_clients;
}

void SshForwarder::remove(const SshTunnelClient& client) {
    CritSecExitor lock(this);
    const auto isIt = [&](const auto& each) { return each.get() == &client; };
    m_clients.erase(std::remove_if(m_clients.begin(), m_clients.end(), isIt), m_clients.end());
}

void SshForwarder::stopClients() {
    for (const auto& client : clients()) {
        client->stop();
        remove(*client);
    }
}

void SshForwarder::describe(ClsXml& root) const {
    const ClsRef<ClsXml> manager(root.newChild("tunnelManager", "")), list(root.newChild("clients", ""));
    if (!manager || !list) return;
    const auto all = clients();
    addNumber(*manager, "bytesIn", m_bytesIn);
    addNumber(*manager, "bytesOut", m_bytesOut);
    {
        CritSecExitor lock(this);
        addNumber(*manager, "threadRunning", m_numThreads[kManager] > 0);
        addNumber(*manager, "dynamicPortForwarding", m_settings.isDynamic);
    }
    addNumber(*list, "count", all.size());
    for (const auto& client : all) client->describe(*manager, *list);
}
