#pragma once

// For the sources of SshTransport only.

#include "ssh/transport/SshCarrier.h"
#include "ssh/transport/SshTransportWait.h"

// A channel of an outer transport, which the inner one keeps alive.
class SshTransport::ChannelCarrier : public SshCarrier {
  public:
    explicit ChannelCarrier(SshTransport& outer) : m_outer(outer) {}

    bool open(const char* host, int port, SshReadParams& read, SocketParams& params, LogBase& log);

    Outcome send(SshBytes bytes, unsigned int& numSent, ProgressMonitor* monitor, LogBase& log) override;
    Outcome receive(DataBuffer& out, ProgressMonitor* monitor, LogBase& log) override;
    bool wait(NetSystem::Readiness what, unsigned int ms) override;
    void close() override { m_outer.releaseChannel(m_channelNum.exchange(-1)); }
    ZelvaneSocket& socket() override { return m_outer.m_carrier->socket(); }

  private:
    SshTransport& m_outer;
    std::atomic<int> m_channelNum{-1};
    // Bytes count as sent only when they have left the outer queue too, where nobody might come for them later.
    unsigned int m_numHandedOver = 0;
    uint64_t m_sentMark = 0;
};
