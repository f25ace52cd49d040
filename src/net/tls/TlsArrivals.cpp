/*
 * Holds newly accepted sockets until the first TLS record of one is whole, then hands that socket
 * over. The work is driven by next(): each round takes in new connections, looks for a client to
 * serve, drops those out of patience, and waits on the listener and the silent sockets together.
 * The list is guarded by m_lock, which is let go during the wait so that other threads can get in.
 * The private methods don't lock, and count on their caller for it. The list stays in order of
 * age, on which the dropping relies.
 */
#include "net/tls/TlsArrivals.h"

#include <algorithm>

#include "core/base/CritSecExitor.h"
#include "core/log/LogNull.h"
#include "net/tcp/SlicedWait.h"
#include "net/tcp/ZelvaneFdSet.h"
#include "net/tcp/ZelvaneSocket.h"
#include "net/tls/record/TlsSecurityParams.h"

// The list passes this by one for a moment: the 257th client is taken in, then the oldest goes.
static constexpr size_t kMostClients = 256;

struct TlsArrivals::Client {
    // The unsigned result stays right when the tick count wraps: begun at 0xFFFFFFF0 and read at
    // 0x10, the age is 0x20, or 32 ms.
    unsigned int ageMs() const { return Psdk::getTickCount() - m_since; }
    void sendAway() {
        LogNull quiet;
        socket.terminateConnection(true, 0, nullptr, quiet);
    }

    ZelvaneSocket socket;
    bool hasBegun = false;  // a part of its first record is here, so that a wait wouldn't wait

  private:
    const unsigned int m_since = Psdk::getTickCount();
};

TlsArrivals::TlsArrivals() = default;
TlsArrivals::~TlsArrivals() { sendAllAway(); }

// Whether the first record is whole, or will never be.
static bool isSpeaking(const ZelvaneSocket& socket, bool& hasBegun) {
    // The bytes are only peeked at, so the handshake can still read them from the socket
    // afterwards.
    unsigned char record[kTlsHeaderSize + kTlsMostContent];
    unsigned int n = 0;
    const NetError error = NetSystem::peek(socket.getSocketHandle64(), record, sizeof record, n);
    hasBegun = n > 0;
    if (error.kind == NetError::kWouldBlock) return false;
    if (error || n == 0 || record[0] != static_cast<unsigned char>(TlsContent::kHandshake)) return true;
    // The count is checked first, since with fewer bytes the subtraction would wrap and the length
    // bytes would be unset. Length bytes 02 00 ask for 512 bytes after the header. The cap lets a
    // record that claims more than the buffer holds count as whole once the buffer is full.
    return n >= kTlsHeaderSize && n - kTlsHeaderSize >= std::min(record[3] * 256u + record[4], kTlsMostContent);
}

void TlsArrivals::take(Clients::iterator client, ZelvaneSocket& target) {
    // The socket has to move before the erase, which destroys its client.
    target.TakeSocket((*client)->socket);
    m_clients.erase(client);
}

bool TlsArrivals::takeSpeaking(ZelvaneSocket& target) {
    // A search that finds nobody has refreshed hasBegun for the whole list, and next() relies on
    // that right after.
    const auto found = std::find_if(m_clients.begin(), m_clients.end(),
                                    [](auto& client) { return isSpeaking(client->socket, client->hasBegun); });
    if (found == m_clients.end()) return false;
    take(found, target);
    return true;
}

bool TlsArrivals::sendAwayOlderThan(unsigned int ms) {
    // As the oldest come first, the first client younger than ms ends the part to drop. With 0
    // nobody is younger, so all go.
    const auto end = std::find_if(m_clients.begin(), m_clients.end(), [ms](auto& c) { return c->ageMs() < ms; });
    std::for_each(m_clients.begin(), end, [](auto& client) { client->sendAway(); });
    const bool sentAny = end != m_clients.begin();
    m_clients.erase(m_clients.begin(), end);
    return sentAny;
}

// Takes in all who have connected. When there are too many, or no more sockets, the oldest makes room.
bool TlsArrivals::admit(ZelvaneSocket& listener, SocketParams& params, LogBase& log) {
    LogNull quiet(log);
    for (;;) {
        auto client = std::make_unique<Client>();
        if (listener.acceptNextConnection(client->socket, true, ZelvaneSocket::kPollOnce, params, quiet)) {
            m_clients.push_back(std::move(client));
            if (m_clients.size() <= kMostClients) continue;
        } else if (params.hasOnlyTimeout()) {
            return true;
        } else if (listener.isInvalidSocket() || m_clients.empty()) {
            return failWith(log, "Failed to accept the next connection.");
        }
        m_clients.front()->sendAway();
        m_clients.erase(m_clients.begin());
    }
}

bool TlsArrivals::next(ZelvaneSocket& listener, ZelvaneSocket& target, unsigned int patienceMs, unsigned int maxWaitMs,
                       SocketParams& params, LogBase& log) {
    constexpr unsigned int kUntilTheRestMs = 10;
    SlicedWait wait(maxWaitMs, params.m_progressMonitor);
    for (bool sentAny = false;;) {
        std::vector<NetWaitEntry> watched = {{listener.getSocketHandle64()}};
        unsigned int sliceMs = wait.nextSliceMs();
        {
            CritSecExitor lock(&m_lock);
            if (!admit(listener, params, log)) return false;
            if (takeSpeaking(target)) return true;
            sentAny |= sendAwayOlderThan(patienceMs);
            for (const auto& client : m_clients) {
                if (!client->hasBegun) watched.push_back({client->socket.getSocketHandle64()});
                // A client can outlast its patience after the drop above, and the min keeps the
                // difference from wrapping. With a patience of 30000 and an age of 29950, the wait
                // is at most 50 ms.
                const unsigned int leftMs = patienceMs - std::min(patienceMs, client->ageMs());
                sliceMs = std::min(sliceMs, client->hasBegun ? kUntilTheRestMs : leftMs);
            }
        }
        // Clears what the polling accept left behind, as its timeout is the usual end of admit()
        // and not of this wait. The check comes after a full round, so a client that is ready is
        // still served when the time is up.
        params.initFlags();
        params.m_aborted = params.spAbortCheck(log);
        params.m_timedOut = !params.m_aborted && wait.isOver();
        if (params.hasAnyError()) {
            if (sentAny) params.m_connectFailReason = static_cast<int>(TlsFailReason::kReadClientHello);
            return false;
        }
        int numReady = 0;
        if (const NetError error = NetSystem::wait(watched.data(), static_cast<unsigned int>(watched.size()),
                                                   NetSystem::kReadable, sliceMs, numReady)) {
            ZelvaneSocket::reportSocketError(error, &params, log);
            params.m_fatalError = true;
            return false;
        }
    }
}

bool TlsArrivals::takeFirst(ZelvaneSocket& target) {
    CritSecExitor lock(&m_lock);
    if (m_clients.empty()) return false;
    take(m_clients.begin(), target);
    return true;
}

void TlsArrivals::sendAllAway() {
    CritSecExitor lock(&m_lock);
    sendAwayOlderThan(0);
}

// ---- For who waits for the listener ----

bool TlsArrivals::hasNext() {
    CritSecExitor lock(&m_lock);
    return std::any_of(m_clients.begin(), m_clients.end(),
                       [](auto& client) { return isSpeaking(client->socket, client->hasBegun); });
}

bool TlsArrivals::addToFdSet(ZelvaneFdSet& set, int objectId) {
    CritSecExitor lock(&m_lock);
    // True for an empty list, and the first socket that can't be added ends the loop.
    return std::all_of(m_clients.begin(), m_clients.end(),
                       [&](auto& client) { return client->socket.addToFdSet(set, objectId); });
}

bool TlsArrivals::isFdSet(const ZelvaneFdSet& set) {
    CritSecExitor lock(&m_lock);
    return std::any_of(m_clients.begin(), m_clients.end(), [&](auto& client) { return client->socket.isFdSet(set); });
}
