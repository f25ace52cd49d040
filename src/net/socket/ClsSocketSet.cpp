// The set of sockets. It changes under both the object's lock and the state lock, so either serves for reading it.
#include "core/log/LogNull.h"
#include "net/socket/ClsSocketCall.h"
#include "net/socket/SocketReader.h"
#include "net/tcp/SlicedWait.h"
#include "net/tcp/ZelvaneFdSet.h"

// ---- Members ----

bool ClsSocket::TakeSocket(ClsSocket& other) {
    Call call(*this, "TakeSocket", nullptr, Call::kOnItself);
    if (!other.connection()) return true;
    ClsSocket* const member = createNewCls();
    if (!member) return false;
    if (member->takeSocket(other, call.log)) {
        CritSecExitor lock(&m_stateLock);
        if (m_childSockets.appendRefCounted(member)) return ++m_numMembers > 0;
    }
    member->deleteSelf();
    return false;
}

// Its place in the set, or -1.
int ClsSocket::findSocketWithObjectId(int objectId) const {
    for (int low = 0, high = m_childSockets.getSize(); low < high;) {
        const int middle = low + (high - low) / 2;
        const int found = memberAt(middle)->m_objectId;
        if (found == objectId) return middle;
        found < objectId ? low = middle + 1 : high = middle;
    }
    return -1;
}

void ClsSocket::deleteSocketInSet(int index) {
    const auto member =
        ClsRef<ClsSocket>::sharing(memberAt(index));  // closing may take a moment, so it ends outside the lock
    if (!member) return;
    CritSecExitor lock(&m_stateLock);
    m_childSockets.removeRefCountedAt(index)->decRefCount();
    --m_numMembers;
}

// A connection that is let go of waits a moment for its peer to close too, which in a large set adds up to a minute.
// Those with nothing unread can close without that, and still not reset the connection.
void ClsSocket::hurryMembersClosing() {
    constexpr int kMemberAndWe = 2;
    LogNull quiet;
    SocketParams params(nullptr);
    for (int i = 0; i < m_childSockets.getSize(); ++i) {
        const ClsRef<Socket2> held = memberAt(i)->connection();
        if (!held || held->getRefCount() > kMemberAndWe || held->isSsh()) continue;
        ZelvaneSocket& socket = *held->getUnderlyingZelvaneSocket2();
        if (socket.isMarkedConnected() && !socket.pollDataAvailable(params, quiet)) socket.sendFinOnly(quiet);
    }
}

// ---- The selected one ----

int ClsSocket::selectorIndex(Selector selector) const {
    CritSecExitor lock(&m_stateLock);
    return m_selector == selector ? m_selectorIndex : -1;
}

void ClsSocket::setSelector(Selector selector, int index) {
    CritSecExitor lock(&m_stateLock);
    m_selector = selector;
    m_selectorIndex = index;
}

ClsRef<ClsSocket> ClsSocket::getSelectorSocket() const {
    CritSecExitor lock(&m_stateLock);
    if (m_selector == kInSet) return ClsRef<ClsSocket>::sharing(memberAt(m_selectorIndex));
    const ExtIntArray& ready = m_selector == kAmongReadable ? m_readableMembers : m_writableMembers;
    const bool isThere = m_selectorIndex >= 0 && m_selectorIndex < ready.getSize();
    if (!isThere) return nullptr;
    return ClsRef<ClsSocket>::sharing(memberAt(findSocketWithObjectId(ready.elementAt(m_selectorIndex))));
}

// ---- Waiting ----

// Members that have no socket any more leave the set, unless they still have bytes to hand out.
bool ClsSocket::buildFdSet(ZelvaneFdSet& set) {
    set.fd_Zero();
    for (int i = 0; i < m_childSockets.getSize();) {
        const ClsRef<Socket2> held = memberAt(i)->connection();
        const bool hasSocket = held && !held->isInvalidSocket() && held->getSshChannelNum() >= 0;
        if (hasSocket && !held->addToFdSet(set, memberAt(i)->m_objectId)) return false;
        if (hasSocket || (held && held->getRumAlreadyBufferedSize() > 0)) {
            ++i;
        } else {
            deleteSocketInSet(i);
        }
    }
    return set.getFdCount() > 0;
}

// A readable socket may hold only TLS's own messages, or data for another channel of the tunnel. The end of the
// connection is something to receive, too.
bool ClsSocket::hasSomethingToReceive(Socket2& connection) {
    if (connection.getRumAlreadyBufferedSize() > 0 || (!connection.isTls() && !connection.isSsh())) return true;
    CritSecExitor lock(this);
    SocketParams params(nullptr);
    LogNull quiet;
    return readerOf(connection, params, quiet).prefetch() || !params.hasOnlyTimeout();
}

// Without a set of sockets that the system has signalled, those that have bytes in a buffer.
void ClsSocket::collectReady(bool forRead, const ZelvaneFdSet* signalled, ExtIntArray& ready) {
    for (int i = 0; i < m_childSockets.getSize(); ++i) {
        ClsSocket& member = *memberAt(i);
        const ClsRef<Socket2> held = member.connection();
        if (!held || !(signalled ? held->isFdSet(*signalled) : held->hasBufferedData())) continue;
        if (!forRead || member.hasSomethingToReceive(*held)) ready.append(member.m_objectId);
    }
}

int ClsSocket::waitForMembers(bool forRead, unsigned int maxWaitMs, ExtIntArray& ready, Call& call) {
    const SlicedWait wait(maxWaitMs, call.params.m_progressMonitor);
    ZelvaneFdSet sockets;
    do {
        if (forRead) collectReady(true, nullptr, ready);
        if (ready.getSize() > 0) {
            call.log.LogDataLong("numPreBuffered", ready.getSize());
            break;
        }
        if (!buildFdSet(sockets)) {
            call.log.LogError("No valid sockets in set for select.");
            return -1;
        }
        int numSignalled = 0;
        sockets.fdSetSelect(wait.leftMs(), forRead, call.log, numSignalled, call.params.m_progressMonitor);
        if (numSignalled <= 0) return numSignalled;
        collectReady(forRead, &sockets, ready);
    } while (ready.getSize() == 0 && !wait.isOver() && !call.params.spAbortCheck(call.log));
    return ready.getSize();
}

int ClsSocket::select(Selector selector, const char* method, int maxWaitMs, ProgressEvent* event) {
    Call call(*this, method, event, Call::kOnItself);
    ExtIntArray ready;
    const int numReady = waitForMembers(selector == kAmongReadable, static_cast<unsigned int>(maxWaitMs), ready, call);
    call.log.LogDataLong("numReady", numReady);

    CritSecExitor lock(&m_stateLock);
    ExtIntArray& found = selector == kAmongReadable ? m_readableMembers : m_writableMembers;
    found.clear();
    for (int i = 0; i < ready.getSize(); ++i) found.append(ready.elementAt(i));
    return numReady;
}

int ClsSocket::SelectForReading(int maxWaitMs, ProgressEvent* event) {
    return select(kAmongReadable, "SelectForReading", maxWaitMs, event);
}

int ClsSocket::SelectForWriting(int maxWaitMs, ProgressEvent* event) {
    return select(kAmongWritable, "SelectForWriting", maxWaitMs, event);
}
