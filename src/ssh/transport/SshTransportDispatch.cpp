// What each message from the server does. All runs under the lock, in the thread that reads. False ends the connection.
#include <algorithm>
#include <utility>

#include "ssh/kex/SshKeyExchange.h"
#include "ssh/transport/SshPackets.h"
#include "ssh/transport/SshTransportWait.h"

using Msg = SshMessage;

bool SshTransport::dispatch(SshBytes payload, Wait& wait) {
    constexpr unsigned int kMostUnsentReplies = 1024 * 1024;
    const unsigned char type = payload.data[0];
    Msg::Reader fields({payload.data + 1, payload.size - 1});
    logMessage("SSH< Received ", type);
    m_numOpenedUnderKeys += payload.size;
    if (numUnsent() + m_heldBack.getSize() > kMostUnsentReplies + 2 * Wait::kMostQueued)
        return end(kFailed, "The SSH server keeps sending requests, and doesn't read the replies.");

    if (type == Msg::kDisconnect) return onDisconnect(fields);
    if (m_exchange->claims(type)) return onExchangeMessage(payload, wait.log);
    if (type >= Msg::kChannelOpen && !m_isAuthenticated)
        return end(kFailed, "The SSH server has sent a message that belongs after the login.");
    if (type > Msg::kChannelOpen && type <= Msg::kChannelFailure) return onChannelMessage(type, fields, wait);
    switch (type) {
        case Msg::kIgnore:
        case Msg::kUnimplemented:
        case Msg::kDebug:
        case Msg::kRequestSuccess:
        case Msg::kRequestFailure:
            return true;
        case Msg::kExtInfo:
            return m_isAuthenticated || onExtInfo(fields);
        case Msg::kUserAuthBanner:
            return m_isAuthenticated || onBanner(fields);
        case Msg::kServiceAccept:
        case Msg::kUserAuthFailure:
        case Msg::kUserAuthSuccess:
        case Msg::kUserAuthInfoRequest:
            return onLoginReply(payload);
        case Msg::kGlobalRequest:
            return onGlobalRequest(fields);
        case Msg::kChannelOpen:
            return onChannelOpen(fields);
    }
    DataBuffer reply;
    Msg::pack_byte(Msg::kUnimplemented, reply);
    Msg::pack_uint32(m_packetsIn->sequenceNumber() - 1, reply);
    if (!reply.isIncomplete()) queue(reply);
    return true;
}

bool SshTransport::onExchangeMessage(SshBytes payload, LogBase& log) {
    const unsigned char type = payload.data[0];
    if (!m_exchange->handle(payload, m_packetsIn->sequenceNumber() - 1, log))
        return end(kFailed, "The SSH key exchange has failed.");
    queueHeldBack();
    if (type >= Msg::kKexInit) wakeAll();
    return true;
}

bool SshTransport::onDisconnect(Msg::Reader& fields) {
    m_wasDisconnected = true;
    if (fields.parseUint32(m_disconnectCode)) fields.parseString(m_disconnectReason);
    return end(kClosed, "The SSH server has disconnected.");
}

bool SshTransport::onExtInfo(Msg::Reader& fields) {
    unsigned int count;
    if (!fields.parseUint32(count)) return false;
    for (SshBytes name, value; count > 0; --count) {
        if (!fields.parseBytes(name) || !fields.parseBytes(value)) return false;
        if (!name.equals("server-sig-algs")) continue;
        m_hasServerSigAlgs = true;
        m_serverSigAlgs.copyData(value.data, value.size);
    }
    return true;
}

bool SshTransport::onBanner(Msg::Reader& fields) {
    constexpr unsigned int kMostBytes = 65536;
    SshBytes text;
    return fields.parseBytes(text) &&
           m_banner.appendN(text.chars(), std::min(text.size, kMostBytes - m_banner.getSize()));
}

bool SshTransport::onLoginReply(SshBytes payload) {
    const unsigned char type = payload.data[0];
    if (!m_loginRequest || (type == Msg::kServiceAccept) != (m_loginRequest == Msg::kServiceRequest))
        return end(kFailed, "The SSH server has answered a login request that wasn't made.");
    m_loginRequest = 0;
    m_loginReply.copyData(payload.data, payload.size);
    if (type == Msg::kUserAuthSuccess) {
        m_isAuthenticated = true;
        m_packetsIn->noteLogin();
        m_packetsOut->noteLogin();
    }
    wakeAll();
    return true;
}

bool SshTransport::onGlobalRequest(Msg::Reader& fields) {
    SshBytes name;
    bool wantsReply;
    if (!fields.parseBytes(name) || !fields.parseBool(wantsReply)) return false;
    const unsigned char failure = Msg::kRequestFailure;
    if (wantsReply) queue({&failure, 1});
    return true;
}

bool SshTransport::onChannelOpen(Msg::Reader& fields) {
    constexpr unsigned int kProhibited = 1;
    SshBytes type;
    unsigned int serverChannelNum;
    if (!fields.parseBytes(type) || !fields.parseUint32(serverChannelNum)) return false;
    DataBuffer reply;
    Msg::pack_byte(Msg::kChannelOpenFailure, reply);
    Msg::pack_uint32(serverChannelNum, reply);
    Msg::pack_uint32(kProhibited, reply);
    Msg::pack_string("", reply);
    Msg::pack_string("", reply);
    if (!reply.isIncomplete()) queue(reply);
    return true;
}

// ---- Channels ----

bool SshTransport::onChannelMessage(unsigned char type, Msg::Reader& fields, Wait& wait) {
    unsigned int number;
    if (!fields.parseUint32(number)) return false;
    SshChannel* const channel = m_channelPool->find(static_cast<int>(number));
    if (!channel) return true;
    if (type == Msg::kChannelOpenConfirmation || type == Msg::kChannelOpenFailure)
        return channel->m_state != SshChannel::kOpening || onOpenReply(type, *channel, fields);
    if (channel->m_state != SshChannel::kOpen || channel->m_receivedClose) return true;

    switch (type) {
        case Msg::kChannelData:
        case Msg::kChannelExtendedData:
            return onData(type, *channel, fields, wait);
        case Msg::kChannelRequest:
            return onChannelRequest(*channel, fields, wait.log);
        case Msg::kChannelWindowAdjust:
            if (!fields.parseUint32(number)) return false;
            channel->m_serverWindow += std::min(number, UINT32_MAX - channel->m_serverWindow);
            if (number) notify(*channel, Wait::kWindow);
            return true;
        case Msg::kChannelEof:
            if (!channel->m_receivedEof) notify(*channel, Wait::kInput);
            channel->m_receivedEof = true;
            return true;
        case Msg::kChannelClose:
            onClose(*channel);
            return true;
        default:
            if (channel->m_numReplies == channel->m_numRequests) return true;
            ++channel->m_numReplies;
            channel->m_lastReplyWasSuccess = type == Msg::kChannelSuccess;
            notify(*channel, Wait::kReply);
            return true;
    }
}

bool SshTransport::onOpenReply(unsigned char type, SshChannel& channel, Msg::Reader& fields) {
    if (type == Msg::kChannelOpenFailure) {
        if (fields.parseUint32(channel.m_failCode)) fields.parseString(channel.m_failReason);
        channel.m_state = SshChannel::kRefused;
    } else {
        if (!fields.parseUint32(channel.m_serverChannelNum) || !fields.parseUint32(channel.m_serverInitialWindow) ||
            !fields.parseUint32(channel.m_serverMaxPacket))
            return false;
        channel.m_serverWindow = channel.m_serverInitialWindow;
        channel.m_state = SshChannel::kOpen;
    }
    notify(channel, Wait::kReply);
    if (channel.m_isReleased) release(channel);  // its opener has given up
    return true;
}

bool SshTransport::onData(unsigned char type, SshChannel& channel, Msg::Reader& fields, Wait& wait) {
    SshBytes bytes;
    if ((type == Msg::kChannelExtendedData && !fields.skip(4)) || !fields.parseBytes(bytes)) return false;
    if (bytes.size > channel.m_window)
        return end(kFailed, "The SSH server has sent more than a channel's window allows.");
    channel.m_window -= bytes.size;
    if (channel.m_isReleased || channel.m_receivedEof || bytes.size == 0) return true;

    const bool isData = type == Msg::kChannelData || channel.m_mergesStderr;
    if (isData && wait.target && wait.watches(channel.m_clientChannelNum) && channel.m_data.empty() &&
        bytes.appendTo(*wait.target)) {
        wait.numDelivered += bytes.size;
        credit(channel, bytes.size);
    } else if (!bytes.appendTo((isData ? channel.m_data : channel.m_errors).tail())) {
        return end(kFailed, "Out of memory.");
    }
    notify(channel, Wait::kInput);
    return true;
}

bool SshTransport::onChannelRequest(SshChannel& channel, Msg::Reader& fields, LogBase& log) {
    SshBytes name, signal;
    bool wantsReply;
    if (!fields.parseBytes(name) || !fields.parseBool(wantsReply)) return false;
    const bool isStatus = name.equals("exit-status"), isSignal = name.equals("exit-signal");
    if (isStatus && !channel.m_hasExitStatus) {
        if (!fields.parseUint32(channel.m_exitStatus)) return false;
        channel.m_hasExitStatus = true;
        notify(channel, Wait::kInput);
    }
    if (isSignal && !std::exchange(channel.m_loggedSignal, true) && fields.parseBytes(signal))
        Msg::logPeerText("exitSignal", signal, log);
    if (wantsReply && !channel.m_sentClose)
        queueFor(channel, isStatus || isSignal ? Msg::kChannelSuccess : Msg::kChannelFailure);
    return true;
}

void SshTransport::onClose(SshChannel& channel) {
    queueClose(channel);
    channel.m_receivedClose = true;
    notify(channel, Wait::kAnything);
    if (channel.m_isReleased) release(channel);
}
