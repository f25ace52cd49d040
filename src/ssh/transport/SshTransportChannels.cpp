// What the owners of channels call.
#include <algorithm>
#include <utility>

#include "core/log/LogContextExitor.h"
#include "core/progress/ProgressMonitor.h"
#include "crypto/ByteOrder.h"
#include "net/tcp/ZelvaneSocket.h"
#include "ssh/kex/SshKeyExchange.h"
#include "ssh/transport/SshTransportWait.h"

using Msg = SshMessage;

// ---- Opening ----

static void packOpen(const SshChannel& channel, DataBuffer& out) {
    Msg::pack_byte(Msg::kChannelOpen, out);
    Msg::pack_sb(channel.m_type, out);
    Msg::pack_uint32(static_cast<unsigned int>(channel.m_clientChannelNum), out);
    Msg::pack_uint32(channel.m_initialWindow, out);
    Msg::pack_uint32(channel.m_maxPacket, out);
    if (channel.m_destHost.getSize() == 0) return;
    Msg::pack_sb(channel.m_destHost, out);
    Msg::pack_uint32(static_cast<unsigned int>(channel.m_destPort), out);
    Msg::pack_string("127.0.0.1", out);
    Msg::pack_uint32(0, out);
}

static void logRefusal(const SshChannel& channel, LogBase& log) {
    static constexpr const char* kMeanings[] = {
        "Server says it is administratively prohibited.",
        "Server says the connect failed (no further details provided by the server).",
        "Server says it is an unknown channel type.", "Server says it has a resource shortage."};
    log.LogDataUint32("reasonCode", channel.m_failCode);
    Msg::logPeerText("errorDescrip", channel.m_failReason, log);
    const char* const meaning =
        channel.m_failCode - 1 < std::size(kMeanings) ? kMeanings[channel.m_failCode - 1] : "It gives no reason.";
    log.LogData("reasonCodeMeaning", meaning);
    StringBuffer cause("The SSH server has refused a channel");
    if (channel.m_destHost.getSize() > 0) {
        cause.append3(" to ", channel.m_destHost.getString(), ", port ");
        cause.append(channel.m_destPort);
    }
    cause.append2(": ", channel.m_failReason.getSize() > 0 ? channel.m_failReason.getString() : meaning);
    Msg::logPeerText("cause", cause, log);
}

bool SshTransport::openChannel(SshChannel* newChannel, OpenResult& result, StringBuffer& failReason,
                               SshReadParams& read, SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "openChannel");
    std::unique_ptr<SshChannel> owned(newChannel);
    result = OpenResult();
    failReason.clear();
    Wait wait(-1, Wait::kReply, read, params, log);
    if (!owned) return failWith(log, "Out of memory.");
    if (isUp() && !m_isAuthenticated) return failWith(log, "A channel can be opened only after the login.");
    owned->m_maxPacket = std::clamp(owned->m_maxPacket, 1u, SshChannel::kLargestPacket);
    owned->m_window = owned->m_initialWindow;
    {
        CritSecExitor lock(this);
        const bool wantsZero = owned->m_isSftp && m_serverVersion.containsSubstring("Globalscape");
        read.m_channelNum = m_channelPool->add(std::move(owned), wantsZero).m_clientChannelNum;
        DataBuffer message;
        packOpen(*newChannel, message);
        if (message.isIncomplete() || message.getSize() > SshChannel::kUsualPacket) {
            m_channelPool->remove(read.m_channelNum);
            return failWith(log, "The request for the channel is too long.");
        }
        queue(message);
    }
    // Only the opener knows the number so far, so the channel stays in the pool.
    const bool answered = await(wait, [&] { return newChannel->m_state != SshChannel::kOpening; });
    result.disconnected = read.m_disconnected;
    {
        CritSecExitor lock(this);
        if (!answered) {
            params.logSocketResults("openChannel", log);
        } else if (newChannel->m_state == SshChannel::kRefused) {
            result.failCode = newChannel->m_failCode;
            failReason.setString(newChannel->m_failReason);
            logRefusal(*newChannel, log);
        } else if (newChannel->m_serverMaxPacket == 0) {
            log.LogError("The server takes no packets on the channel.");
        } else {
            result.channelNum = read.m_channelNum;
            return true;
        }
    }
    releaseChannel(read.m_channelNum);
    return false;
}

bool SshTransport::openTcpChannel(const char* host, int port, unsigned int maxPacketSize, OpenResult& result,
                                  StringBuffer& failReason, SshReadParams& read, SocketParams& params, LogBase& log) {
    if (!*host) return failWith(log, "The host name is empty.");
    SshChannel* const channel = SshChannel::createNewObject();
    if (channel) {
        channel->m_type.setString(SshChannel::kDirectTcpIp);
        channel->m_destHost.setString(host);
        channel->m_destPort = port;
        if (maxPacketSize) channel->m_maxPacket = maxPacketSize;
    }
    return openChannel(channel, result, failReason, read, params, log);
}

// ---- Requests, EOF and close ----

// Says why nothing can be sent on a channel.
static bool failAsClosed(const SshChannel* channel, SshReadParams& read, SocketParams& params, LogBase& log) {
    read.m_channelGone = !channel;
    params.m_sshChannelClosed = read.m_closed = channel && channel->isClosed();
    if (!channel) return failWith(log, "Channel no longer exists.");
    return failWith(log, read.m_closed ? "The channel is closed." : "EOF was already sent on the channel.");
}

void SshTransport::queueFor(const SshChannel& channel, Msg::Type type) {
    unsigned char message[5] = {type};
    storeBe32(message + 1, channel.m_serverChannelNum);
    queue({message, sizeof message});
}

// Nothing follows it, since the server may give its number to another channel.
void SshTransport::queueClose(SshChannel& channel) {
    if (channel.m_sentClose) return;
    channel.m_sentClose = true;
    queueFor(channel, Msg::kChannelClose);
}

bool SshTransport::sendChannelRequest(int channelNum, const char* name, bool wantReply, const DataBuffer& fields,
                                      SshReadParams& read, SocketParams& params, LogBase& log) {
    Wait wait(channelNum, Wait::kReply, read, params, log);
    uint64_t ticket;
    {
        CritSecExitor lock(this);
        SshChannel* const channel = m_channelPool->findOwned(channelNum);
        if (!channel || channel->isClosed()) return failAsClosed(channel, read, params, log);
        DataBuffer message;
        Msg::pack_byte(Msg::kChannelRequest, message);
        Msg::pack_uint32(channel->m_serverChannelNum, message);
        Msg::pack_string(name, message);
        Msg::pack_bool(wantReply, message);
        if (fields.isIncomplete() || fields.getSize() > SshChannel::kLargestPacket || !message.append(fields))
            return failWith(log, "Failed to make the request, or it is too long.");
        queue(message);
        if (wantReply) ++channel->m_numRequests;
        ticket = channel->m_numRequests;
    }
    if (!wantReply) return flush(wait);

    bool agreed = false;
    const auto isAnswered = [&] {
        const SshChannel* const channel = m_channelPool->findOwned(channelNum);
        if (channel && channel->m_numReplies >= ticket) {
            agreed = channel->m_lastReplyWasSuccess;
            if (!agreed) log.LogError("The server has refused the request.");
            return true;
        }
        if (channel && !channel->m_receivedClose) return false;
        failAsClosed(channel, read, params, log);
        return true;
    };
    if (!await(wait, isAnswered)) params.logSocketResults("channelRequest", log);
    if (!agreed) log.LogData("request", name);
    return agreed;
}

bool SshTransport::sendReqSubsystem(int channelNum, const char* name, SshReadParams& read, SocketParams& params,
                                    LogBase& log) {
    DataBuffer fields;
    Msg::pack_string(name, fields);
    return sendChannelRequest(channelNum, "subsystem", true, fields, read, params, log);
}

bool SshTransport::sendChannelEof(int channelNum, SshReadParams& read, SocketParams& params, LogBase& log) {
    Wait wait(channelNum, 0, read, params, log);
    {
        CritSecExitor lock(this);
        SshChannel* const channel = m_channelPool->findOwned(channelNum);
        if (!channel) return failAsClosed(channel, read, params, log);
        if (!channel->maySend()) return true;
        channel->m_sentEof = true;
        queueFor(*channel, Msg::kChannelEof);
    }
    return flush(wait);
}

bool SshTransport::closeChannel(int channelNum, bool& disconnected, SshReadParams& read, SocketParams& params,
                                LogBase& log) {
    Wait wait(channelNum, 0, read, params, log);
    disconnected = false;
    {
        CritSecExitor lock(this);
        SshChannel* const channel = m_channelPool->findOwned(channelNum);
        if (!channel || channel->m_sentClose) return true;
        queueClose(*channel);
        notify(*channel, Wait::kWindow);
    }
    const bool ok = flush(wait);
    disconnected = read.m_disconnected;
    return ok;
}

void SshTransport::release(SshChannel& channel) {
    channel.m_isReleased = true;
    channel.m_data.clear();
    channel.m_errors.clear();
    notify(channel, Wait::kAnything);
    if (channel.m_state == SshChannel::kOpen) queueClose(channel);
    if (channel.m_state == SshChannel::kRefused || channel.m_receivedClose || !isUp())
        m_channelPool->remove(channel.m_clientChannelNum);
}

void SshTransport::releaseChannel(int channelNum) {
    {
        CritSecExitor lock(this);
        SshChannel* const channel = m_channelPool->find(channelNum);
        if (!channel) return;
        release(*channel);
    }
    writeWithoutWaiting();
}

// ---- Questions ----

bool SshTransport::getOpenChannelInfo2(int channelNum, SshChannelInfo& info) const {
    CritSecExitor lock(this);
    const SshChannel* const channel = m_channelPool->findOwned(channelNum);
    if (!channel) return false;
    info = *channel;
    info.m_numUnread = channel->m_data.size() + channel->m_errors.size();
    return true;
}

bool SshTransport::hasBufferedData(int channelNum) {
    CritSecExitor lock(this);
    const SshChannel* const channel = m_channelPool->findOwned(channelNum);
    return channel && !channel->m_data.empty();
}

void SshTransport::setMergesStderr(int channelNum, bool merges) {
    CritSecExitor lock(this);
    if (SshChannel* const channel = m_channelPool->findOwned(channelNum)) channel->m_mergesStderr = merges;
}

// ---- Taking bytes ----

// Bytes are credited when their owner takes them. So a channel that nobody reads holds one window and stops no other.
void SshTransport::credit(SshChannel& channel, unsigned int n) {
    constexpr unsigned int kWorthTelling = 256 * 1024;
    channel.m_numOwed += n;
    if (channel.m_numOwed <= std::min(kWorthTelling - 1, channel.m_initialWindow / 2) || channel.isClosed()) return;
    unsigned char message[9] = {Msg::kChannelWindowAdjust};
    storeBe32(message + 1, channel.m_serverChannelNum);
    storeBe32(message + 5, channel.m_numOwed);
    channel.m_window += std::exchange(channel.m_numOwed, 0);
    queue({message, sizeof message});
}

struct SshTransport::Taken {
    unsigned int numData = 0, numErrors = 0;
    bool failed = false;  // for want of memory
};

SshTransport::Taken SshTransport::take(SshChannel& channel, SshReadParams& read) {
    constexpr unsigned int kMostErrorsKept = 65536;
    const unsigned int most = read.m_mostBytes ? read.m_mostBytes : UINT32_MAX;
    const auto move = [](SshByteQueue& from, DataBuffer* to, unsigned int n) {
        return to && from.moveTo(*to, n) ? n : 0;
    };
    Taken taken;
    const unsigned int numData = read.m_target ? std::min(channel.m_data.size(), most) : 0;
    const unsigned int numErrors = read.m_errorTarget ? std::min(channel.m_errors.size(), most - numData) : 0;
    taken.numData = move(channel.m_data, read.m_target, numData);
    taken.numErrors = move(channel.m_errors, read.m_errorTarget, numErrors);
    taken.failed = taken.numData != numData || taken.numErrors != numErrors;

    const unsigned int wereCredited = std::min(taken.numErrors, channel.m_numErrorsCredited);
    unsigned int numErrorsDue = taken.numErrors - wereCredited;
    channel.m_numErrorsCredited -= wereCredited;
    if (!read.m_errorTarget) {  // or a talkative server would use the window up
        numErrorsDue = channel.m_errors.size() - channel.m_numErrorsCredited;
        channel.m_numErrorsCredited = std::min(channel.m_errors.size(), kMostErrorsKept);
        channel.m_errors.consume(channel.m_errors.size() - channel.m_numErrorsCredited);
    }
    credit(channel, taken.numData + numErrorsDue);
    return taken;
}

void SshTransport::takeStderr(int channelNum, DataBuffer& out) {
    CritSecExitor lock(this);
    SshReadParams read;
    read.m_errorTarget = &out;
    if (SshChannel* const channel = m_channelPool->findOwned(channelNum)) take(*channel, read);
}

// ---- Reading ----

static void reportState(SshChannel& channel, SshReadParams& read) {
    read.m_eof = channel.m_reportedEof = channel.m_receivedEof;
    read.m_closed = channel.m_reportedClose = channel.m_receivedClose;
    read.m_exitStatusReceived = channel.m_reportedExitStatus = channel.m_hasExitStatus;
    read.m_exitStatus = channel.m_exitStatus;
}

bool SshTransport::readChannel(int channelNum, ReadKind kind, SshReadParams& read, SocketParams& params, LogBase& log) {
    DataBuffer dropped;
    DataBuffer* const target = read.m_target;
    if (!target) read.m_target = &dropped;
    Wait wait(channelNum, Wait::kInput, read, params, log);
    if (!read.m_mostBytes) wait.target = read.m_target;
    bool failed = false;
    const bool ok = await(wait, [&] {
        SshChannel* const channel = m_channelPool->findOwned(channelNum);
        if (!channel) {
            read.m_channelGone = wait.numDelivered == 0;
            return true;
        }
        const Taken taken = take(*channel, read);
        const bool gave = wait.numDelivered || taken.numData || (kind != kDataOnly && taken.numErrors);
        failed = taken.failed;
        if (failed || (gave && (kind != kNews || channel->hasBytes()))) return true;
        const bool hasNews = kind == kNews ? channel->hasNews() : channel->hasEnded() || channel->hasNewExitStatus();
        if (hasNews) reportState(*channel, read);
        return gave || hasNews;
    });
    read.m_target = target;
    params.m_fatalError |= failed;
    return failed ? failWith(log, "Out of memory.") : ok;
}

bool SshTransport::readChannelData2(int channelNum, bool dataOnly, SshReadParams& read, SocketParams& params,
                                    LogBase& log) {
    return readChannel(channelNum, dataOnly ? kDataOnly : kBothStreams, read, params, log);
}

bool SshTransport::readChannelNews(int channelNum, SshReadParams& read, SocketParams& params, LogBase& log) {
    return readChannel(channelNum, kNews, read, params, log);
}

bool SshTransport::readChannelData(int channelNum, SshReadParams& read, SocketParams& params, LogBase& log) {
    bool wasAtEnd;
    {
        CritSecExitor lock(this);
        const SshChannel* const channel = m_channelPool->findOwned(channelNum);
        wasAtEnd = channel && (channel->m_reportedEof || channel->m_reportedClose);
    }
    const unsigned int sizeBefore = read.m_target ? read.m_target->getSize() : 0;
    if (!readChannel(channelNum, kDataOnly, read, params, log)) return false;
    if (read.m_target && params.m_progressMonitor && getUnderlyingZelvaneSocket2()->m_reportRecvProgress)
        params.m_progressMonitor->consumeProgressNoAbort(read.m_target->getSize() - sizeBefore, log);
    params.m_connectionClosed = wasAtEnd;
    return !wasAtEnd;
}

int SshTransport::waitForAny(const int* channelNums, int count, ReadKind kind, unsigned int ms, SocketParams& params,
                             LogBase& log) {
    Wait wait(ms, params, log);
    wait.totalMs = ms;
    wait.watch(channelNums, count, Wait::kInput);
    const auto isReady = [&](int channelNum) {
        const SshChannel* const channel = m_channelPool->findOwned(channelNum);
        if (kind == kNews) return channel && channel->hasNews();
        return !channel || !channel->m_data.empty() || channel->hasEnded();
    };
    const int *const end = channelNums + count, *found = end;
    const auto findReady = [&] {
        found = std::find_if(channelNums, end, isReady);
        return found != end;
    };
    return await(wait, findReady) ? *found : -1;
}

int SshTransport::waitForChannels(const int* channelNums, int count, unsigned int ms, SocketParams& params,
                                  LogBase& log) {
    return waitForAny(channelNums, count, kDataOnly, ms, params, log);
}

int SshTransport::waitForNews(const int* channelNums, int count, unsigned int ms, SocketParams& params, LogBase& log) {
    return waitForAny(channelNums, count, kNews, ms, params, log);
}

// ---- Sending ----

// Answers how many of the bytes the window, the queue and a running exchange let through.
unsigned int SshTransport::queueData(SshChannel& channel, SshBytes bytes) {
    unsigned int done = 0;
    while (done < bytes.size && channel.m_serverWindow && numUnsent() <= Wait::kMostQueued &&
           !m_exchange->holdsBackOutput() && isUp()) {
        const unsigned int n =
            std::min({bytes.size - done, channel.m_serverWindow, channel.m_serverMaxPacket, SshChannel::kUsualPacket});
        unsigned char head[9] = {Msg::kChannelData};
        storeBe32(head + 1, channel.m_serverChannelNum);
        storeBe32(head + 5, n);
        seal({head, sizeof head}, {bytes.data + done, n});
        channel.m_serverWindow -= n;
        done += n;
    }
    return isUp() ? done : 0;
}

// Whether queueData would take nothing now. If only the queue is full, the wait then ends when it has room again.
bool SshTransport::waitsForRoom(const SshChannel& channel, Wait& wait) const {
    if (!channel.m_serverWindow || m_exchange->holdsBackOutput()) return true;
    return numUnsent() > Wait::kMostQueued && !hasLeft(m_numQueued - Wait::kMostQueued, wait);
}

bool SshTransport::channelSendData2(int channelNum, const void* data, unsigned int n, SshReadParams& read,
                                    SocketParams& params, LogBase& log) {
    const bool takesInput = read.m_target || read.m_errorTarget;
    Wait wait(channelNum, Wait::kWindow | (takesInput ? Wait::kInput : 0), read, params, log);
    Msg::Reader rest({data, n});
    bool isOpen = true;
    uint64_t mark = 0;
    const bool sent = await(wait, [&] {
        if (mark) return hasLeft(mark, wait);
        SshChannel* const channel = m_channelPool->findOwned(channelNum);
        if (!channel || !channel->maySend()) {
            isOpen = failAsClosed(channel, read, params, log);
            return true;
        }
        rest.skip(queueData(*channel, rest.rest()));
        if (rest.atEnd()) {
            mark = m_numQueued;
            return hasLeft(mark, wait);
        }
        if (takesInput) take(*channel, read);
        waitsForRoom(*channel, wait);  // only so that the wait knows of a full queue
        return false;
    });
    read.m_numTaken = n - rest.rest().size;
    if (!sent) params.logSocketResults("channelSend", log);
    return sent && isOpen;
}

bool SshTransport::sendChannelData(int channelNum, const void* data, unsigned int n, SshReadParams& read,
                                   SocketParams& params, LogBase& log) {
    ProgressMonitor* const monitor =
        getUnderlyingZelvaneSocket2()->m_reportSendProgress ? params.m_progressMonitor : nullptr;
    for (unsigned int done = 0, piece; done < n; done += piece) {
        piece = std::min(n - done, Wait::kMostQueued);
        if (!channelSendData2(channelNum, static_cast<const char*>(data) + done, piece, read, params, log)) {
            if (read.m_closed || read.m_channelGone) params.m_connectionClosed = true;
            return false;
        }
        params.m_aborted = monitor && monitor->consumeProgress(piece, log);
        if (params.m_aborted) return failWith(log, "Socket send aborted by application");
    }
    return true;
}
