#include "ssh/transport/SshChannelCarrier.h"

#include <utility>

#include "core/log/LogNull.h"

bool SshTransport::ChannelCarrier::open(const char* host, int port, SshReadParams& read, SocketParams& params,
                                        LogBase& log) {
    OpenResult result;
    StringBuffer reason;
    if (!m_outer.openTcpChannel(host, port, SshChannel::kUsualPacket, result, reason, read, params, log))
        return failWith(log, "Failed to open direct-tcpip channel");
    m_channelNum = result.channelNum;
    return true;
}

SshCarrier::Outcome SshTransport::ChannelCarrier::send(SshBytes bytes, unsigned int& numSent, ProgressMonitor* monitor,
                                                       LogBase& log) {
    if (m_numHandedOver == 0) {
        CritSecExitor lock(&m_outer);
        SshChannel* const channel = m_outer.m_channelPool->findOwned(m_channelNum);
        if (!channel || !channel->maySend()) return kClosed;
        m_outer.doWhatIsDue(log);
        m_numHandedOver = m_outer.queueData(*channel, bytes);
        m_sentMark = m_outer.m_numQueued;
    }
    SocketParams params(monitor);
    Wait look(0, params, log);
    SshTransport& outer = m_outer;  // read again behind the call, it could be null for all that the compiler knows
    outer.writeQueued(look);

    CritSecExitor lock(&outer);
    if (outer.m_numSent >= m_sentMark) numSent = std::exchange(m_numHandedOver, 0);
    return outer.isUp() ? kFine : kLost;
}

SshCarrier::Outcome SshTransport::ChannelCarrier::receive(DataBuffer& out, ProgressMonitor*, LogBase&) {
    SshReadParams read;
    read.m_target = &out;
    SocketParams params(nullptr);
    LogNull quiet;
    if (!m_outer.readChannelData2(m_channelNum, true, read, params, quiet))
        return params.hasOnlyTimeout() ? kFine : kLost;
    return read.m_eof || read.m_closed || read.m_channelGone ? kClosed : kFine;
}

bool SshTransport::ChannelCarrier::wait(NetSystem::Readiness what, unsigned int ms) {
    const bool reads = what & NetSystem::kReadable, writes = what & NetSystem::kWritable;
    const int channelNum = m_channelNum;
    SocketParams params(nullptr);
    LogNull quiet;
    Wait wait(ms, params, quiet);
    wait.totalMs = ms;
    wait.watch(&channelNum, 1, (reads ? Wait::kInput : 0) | (writes ? Wait::kWindow : 0));
    const auto isReady = [&] {
        const SshChannel* const channel = m_outer.m_channelPool->findOwned(channelNum);
        if (!channel || channel->isClosed() || (reads && (!channel->m_data.empty() || channel->hasEnded())))
            return true;
        if (!writes) return false;
        return m_numHandedOver ? m_outer.hasLeft(m_sentMark, wait) : !m_outer.waitsForRoom(*channel, wait);
    };
    return m_outer.await(wait, isReady) || !params.m_timedOut;
}
