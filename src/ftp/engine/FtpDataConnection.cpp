#include "ftp/engine/FtpDataConnection.h"

#include "core/log/LogNull.h"
#include "net/connection/Socket2.h"

void FtpDataConnection::adopt(Socket2* connection) {
    drop();
    socket = connection;
}

void FtpDataConnection::close(unsigned int maxWaitMs, const FtpIo& io) {
    MutedLog muted(io.log, !io.log.m_verboseLogging);
    if (socket) socket->sockClose(true, true, maxWaitMs, io.log, io.monitor(), false);
    drop();
}

void FtpDataConnection::drop() {
    if (!socket) return;
    LogNull quiet;
    socket->sockClose(true, false, 0, quiet, nullptr, true);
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
