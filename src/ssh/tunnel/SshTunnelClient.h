#pragma once

#include "core/base/ClsRef.h"
#include "core/log/LogNull.h"
#include "net/connection/Socket2.h"
#include "ssh/tunnel/SshForwarder.h"

class SocksProxyServer;

// One local connection of a tunnel, and its channel. Each direction is a plain loop of a read and a write in a thread
// of its own; the windows do the rest.
class SshTunnelClient : public std::enable_shared_from_this<SshTunnelClient> {
  public:
    explicit SshTunnelClient(SshForwarder& forwarder) : m_forwarder(forwarder) {}

    // ---- In the listener's thread ----
    bool accept(ZelvaneSocket& listener);
    void prepare(const SshForwarder::Settings& settings, const SshTransportRef& transport);  // which may be none

    void run();  // the first thread, until the end

    // ---- From any thread ----
    void stop();
    // A client whose destination had said all gets that first.
    void noteLossOf(const SshTransport& transport);
    void describe(ClsXml& manager, ClsXml& list) const;
    void logTo(LogBase& log, const char* what, const char* detail) const;

  private:
    static constexpr unsigned int kBufferSize = 65536;

    ZelvaneSocket& socket() { return *m_connection->getUnderlyingZelvaneSocket2(); }
    bool refuse(const char* why);
    bool openForSocks();
    bool knowsPassword(const SocksProxyServer& socks) const;
    bool openChannel(const StringBuffer& host, int port, int& failReason);
    void sendToServer();
    void receiveFromServer();
    void endOneDirection();

    SshForwarder& m_forwarder;  // the threads keep it alive
    SshForwarder::Settings m_settings;
    SshTransportRef m_transport;
    ClsRef<Socket2> m_connection;
    StringBuffer m_address;
    int m_port = 0;
    LogNull m_log;  // the first thread's; its request to abort tells that the client is stopped

    // The destination doesn't change once there is a channel.
    StringBuffer m_destHost;
    int m_destPort = 0;
    std::atomic<int> m_channelNum{-1};
    std::atomic<int> m_numDirectionsEnded{0};
    std::atomic<uint64_t> m_bytesIn{0}, m_bytesOut{0};
};

// An attribute of the state's XML.
void addNumber(ClsXml& element, const char* name, int64_t value);
