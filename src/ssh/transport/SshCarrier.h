#pragma once

#include "net/tcp/ZelvaneSocket.h"
#include "ssh/transport/SshMessage.h"

// What carries a transport's bytes: a socket, or a channel of another transport. One thread may send or wait to send
// while another receives or waits to receive, and any may close. The monitor, which may be null, and the log are those
// of the call whose turn it is.
class SshCarrier {
  public:
    enum Outcome { kFine, kClosed, kLost };

    virtual ~SshCarrier() = default;

    // Neither waits; to move no bytes is fine. Bytes that weren't sent must be offered again.
    virtual Outcome send(SshBytes bytes, unsigned int& numSent, ProgressMonitor* monitor, LogBase& log) = 0;
    virtual Outcome receive(DataBuffer& out, ProgressMonitor* monitor, LogBase& log) = 0;
    // False when the time ran out.
    virtual bool wait(NetSystem::Readiness what, unsigned int ms) = 0;
    virtual void close() = 0;
    virtual ZelvaneSocket& socket() = 0;  // the outermost
};

class SshSocketCarrier : public SshCarrier {
  public:
    Outcome send(SshBytes bytes, unsigned int& numSent, ProgressMonitor* monitor, LogBase& log) override;
    Outcome receive(DataBuffer& out, ProgressMonitor* monitor, LogBase& log) override;
    bool wait(NetSystem::Readiness what, unsigned int ms) override;
    void close() override { m_socket.ensureSocketClosed(); }
    ZelvaneSocket& socket() override { return m_socket; }

  private:
    ZelvaneSocket m_socket;
    unsigned int m_readSize = 16384;  // grows while reads fill it, so that an idle connection holds little
};
