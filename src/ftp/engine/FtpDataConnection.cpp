#include "ftp/engine/FtpDataConnection.h"

#include <algorithm>

#include "core/log/LogNull.h"
#include "net/connection/Socket2.h"
#include "net/tcp/SlicedWait.h"

void FtpDataConnection::adopt(Socket2* connection) {
    drop();
    socket = connection;
}

// Whether the server has ended its side already, before we have said that the data are over.
static bool hasEnded(Socket2& socket, DataBuffer& dropped, unsigned int readSize, SocketParams& params, LogBase& log) {
    if (!socket.pollDataAvailable(params, log)) return false;
    return !socket.receiveBytes2a(dropped, readSize, ZelvaneSocket::kPollOnce, params, log) &&
           params.m_connectionClosed;
}

// A server that closes while something of ours is still unread resets the connection. That shows only to those who read
// on until the end of TCP, also behind that of TLS.
FtpDataConnection::End FtpDataConnection::close(unsigned int maxWaitMs, const FtpIo& io) {
    constexpr unsigned int kReadSize = 16384, kLongestMs = 30000, kTlsWaitMs = 2000;
    if (!socket) return kBroken;
    const MutedLog muted(io.log, !io.log.m_verboseLogging);
    socket->getUnderlyingZelvaneSocket2()->m_sendsAfterPeersEnd = true;
    const SlicedWait wait(maxWaitMs == 0 ? kLongestMs : std::min(maxWaitMs, kLongestMs), nullptr);
    SocketParams params(io.monitor());
    DataBuffer dropped;
    const bool isEarly = hasEnded(*socket, dropped, kReadSize, params, io.log);
    // Some servers answer the farewell only when TCP ends, too.
    const bool hasLeftTls =
        !socket->isTls() || socket->convertFromTls(std::min(wait.leftMs(), kTlsWaitMs), params, io.log);
    if (hasLeftTls) {
        socket->getUnderlyingZelvaneSocket2()->sendFinOnly(io.log);
        while (!wait.isOver() && socket->receiveSome(dropped, kReadSize, wait.leftMs(), params, io.log))
            dropped.clear();
    }
    const bool isBroken = socket->getUnderlyingZelvaneSocket2()->wasLost();
    if (hasLeftTls || isBroken) drop();
    if (isBroken) return kBroken;
    return isEarly ? kEarly : kOrderly;
}

// Many servers end TLS without a farewell. Those who did so before ours came reset the connection then.
bool FtpDataConnection::wasUnheard(const FtpIo& io) {
    if (!socket) return false;
    const MutedLog muted(io.log, !io.log.m_verboseLogging);
    ZelvaneSocket* const tcp = socket->getUnderlyingZelvaneSocket2();
    tcp->sendFinOnly(io.log);
    return tcp->wasLost();
}

void FtpDataConnection::drop() {
    if (!socket) return;
    LogNull quiet;
    socket->sockClose(Farewell::kNone, 0, quiet);
    std::exchange(socket, nullptr)->decRefCount();
}

void FtpDataConnection::reset() {
    if (socket && !socket->isInvalidSocket())
        NetSystem::setOption(socket->getSocketHandle64(), NetSystem::kResetOnClose, 1);
    drop();
}

void FtpDataConnection::noteReply(const FtpReply& reply) {
    if (firstReply.code == 0) firstReply = reply;
    if (!reply.isPreliminary()) finalReply = reply;
}
