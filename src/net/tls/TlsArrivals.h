#pragma once

#include <memory>
#include <vector>

#include "core/base/ZelvaneCritSec.h"

class LogBase;
class SocketParams;
class ZelvaneFdSet;
class ZelvaneSocket;

// The clients of one listener from their connect to their first message. All are listened to at once, so that those who
// say nothing keep nobody out. Any thread may use it.
class TlsArrivals {
  public:
    TlsArrivals();
    ~TlsArrivals();

    // Moves the next client that has begun a handshake into `target`. Also one that has gone again or speaks no TLS:
    // its handshake fails at once. Who hasn't come so far within patienceMs is sent away, which the connect fail reason
    // tells.
    bool next(ZelvaneSocket& listener, ZelvaneSocket& target, unsigned int patienceMs, unsigned int maxWaitMs,
              SocketParams& params, LogBase& log);
    // The first of those who wait, whatever it has said. False without one.
    bool takeFirst(ZelvaneSocket& target);
    void sendAllAway();

    // A listener with clients here is ready when one of them is.
    bool hasNext();
    bool addToFdSet(ZelvaneFdSet& set, int objectId);
    bool isFdSet(const ZelvaneFdSet& set);

  private:
    struct Client;
    using Clients = std::vector<std::unique_ptr<Client>>;

    bool admit(ZelvaneSocket& listener, SocketParams& params, LogBase& log);
    bool takeSpeaking(ZelvaneSocket& target);
    bool sendAwayOlderThan(unsigned int ms);
    void take(Clients::iterator client, ZelvaneSocket& target);

    ZelvaneCritSec m_lock;
    Clients m_clients;  // the oldest first
};
