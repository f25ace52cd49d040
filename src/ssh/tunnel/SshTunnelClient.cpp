#include "ssh/tunnel/SshTunnelClient.h"

#include <utility>

#include "crypto/ConstantTime.h"
#include "crypto/hash/HashState.h"
#include "net/proxy/SocksProxyServer.h"
#include "ssh/transport/SshChannel.h"
#include "xml/ClsXml.h"

bool SshTunnelClient::accept(ZelvaneSocket& listener) {
    m_connection = ClsRef<Socket2>::sharing(Socket2::createNewSocket2());
    SocketParams params(nullptr);
    if (!m_connection || !listener.acceptNextConnection(socket(), false, ZelvaneSocket::kPollOnce, params, m_log))
        return false;
    socket().m_sendsAfterPeersEnd = true;
    socket().setNoDelay(true, m_log);
    socket().GetPeerName(m_address, m_port);
    return true;
}

void SshTunnelClient::prepare(const SshForwarder::Settings& settings, const SshTransportRef& transport) {
    m_settings = settings;
    m_transport = transport;
    m_connection->put_IdleTimeoutMs(settings.idleTimeoutMs);
}

void SshTunnelClient::run() {
    int failReason = 0;
    const bool isOpen =
        m_settings.isDynamic ? openForSocks() : openChannel(m_settings.destHost, m_settings.destPort, failReason);
    if (isOpen) {
        if (m_forwarder.startThread(SshForwarder::kClient, [self = shared_from_this()] { self->sendToServer(); }))
            receiveFromServer();
        StringBuffer counts("bytesIn=");
        counts.appendInt64(static_cast<long long>(m_bytesIn));
        counts.append(" bytesOut=");
        counts.appendInt64(static_cast<long long>(m_bytesOut));
        logTo(m_forwarder.m_tunnelLog, "closed", counts.getString());
    }
    m_forwarder.remove(*this);
    stop();
}

void SshTunnelClient::stop() {
    m_log.m_abortCurrent = true;
    socket().ensureSocketClosed();
    if (m_transport) m_transport->releaseChannel(m_channelNum);
}

void SshTunnelClient::noteLossOf(const SshTransport& transport) {
    SshChannelInfo info;
    if (&transport == m_transport.get() && !(transport.getOpenChannelInfo2(m_channelNum, info) && info.m_receivedEof))
        stop();
}

// ---- Reaching the destination ----

bool SshTunnelClient::refuse(const char* why) {
    logTo(m_forwarder.m_tunnelLog, "refused", why);
    return false;
}

// Digests, so that the time doesn't tell the length either.
static bool isAsDemanded(const StringBuffer& demanded, const XString& given) {
    Digest a, b;
    digestOf(kSha256, demanded, a);
    digestOf(kSha256, given.getUtf8Sb(), b);
    return equalInConstantTime(a, b, kSha256.digestSize) || demanded.getSize() == 0;
}

bool SshTunnelClient::knowsPassword(const SocksProxyServer& socks) const {
    const bool hasName = isAsDemanded(m_settings.socksUsername, socks.m_username);
    return isAsDemanded(m_settings.socksPassword, socks.m_password) && hasName;
}

bool SshTunnelClient::openForSocks() {
    const unsigned int waitMs = m_settings.idleTimeoutMs;
    SocksProxyServer socks;
    socks.m_allowNoAuth = m_settings.socksUsername.getSize() == 0 && m_settings.socksPassword.getSize() == 0;
    SocketParams params(nullptr);
    bool noMethod = false;
    if (!socks.initConnection(*m_connection, params, m_log, noMethod)) return refuse("no usable SOCKS request");
    if (socks.m_socks5State == SocksProxyServer::kLoginReceived) {
        if (!knowsPassword(socks)) {
            refuse("wrong SOCKS user name or password");
            socks.rejectConnection(*m_connection, params, waitMs, m_log);
            return false;
        }
        if (!socks.proceedSocks5(*m_connection, params, waitMs, m_log)) return refuse("no usable SOCKS request");
    }
    const bool isOpen = openChannel(socks.m_destHost, socks.m_destPort, params.m_connectFailReason);
    return socks.sendFinalSocksResponse(isOpen, *m_connection, params, waitMs, m_log) && isOpen;
}

bool SshTunnelClient::openChannel(const StringBuffer& host, int port, int& failReason) {
    constexpr unsigned int kConnectFailed = 2;
    failReason = kConnectTunnelDown;
    if (!m_transport || !m_transport->isUp()) return refuse("there is no SSH connection");
    m_destHost.setString(host);
    m_destPort = port;
    StringBuffer destination(host), reason;
    destination.append_d(":%d", port);

    SshReadParams read;
    read.setIdleTimeoutMs(m_settings.idleTimeoutMs);
    SocketParams params(nullptr);
    SshTransport::OpenResult result;
    if (!m_transport->openTcpChannel(host.getString(), port, SshChannel::kUsualPacket, result, reason, read, params,
                                     m_log)) {
        if (!result.disconnected) failReason = result.failCode == kConnectFailed ? kConnectRejected : 0;
        destination.append2(" can't be reached. ", reason.getString());
        return refuse(destination.getString());
    }
    m_channelNum = result.channelNum;
    logTo(m_forwarder.m_tunnelLog, "opened", destination.getString());
    return !m_log.m_abortCurrent;
}

// ---- The two directions ----

void SshTunnelClient::endOneDirection() {
    if (++m_numDirectionsEnded == 2) stop();
}

// A failure of the channel is left to the other direction, which may have bytes to deliver first.
void SshTunnelClient::sendToServer() {
    DataBuffer block;
    unsigned char* const bytes = block.getAppendPtr(kBufferSize);
    SshReadParams read;
    read.setIdleTimeoutMs(0);
    SocketParams params(nullptr);
    LogNull quiet;
    for (;;) {
        unsigned int n = kBufferSize;
        if (!socket().sockRecv_nb(bytes, n, false, 0, params, quiet)) {
            if (params.hasOnlyTimeout()) continue;
            break;
        }
        m_bytesOut += n;
        m_forwarder.m_bytesOut += n;
        if (m_transport->channelSendData2(m_channelNum, bytes, n, read, params, quiet)) continue;
        if (params.m_timedOut) stop();
        return;
    }
    if (!params.m_connectionClosed || params.m_fatalError) return stop();
    m_transport->sendChannelEof(m_channelNum, read, params, quiet);
    endOneDirection();
}

void SshTunnelClient::receiveFromServer() {
    DataBuffer block;
    SshReadParams read;
    read.setIdleTimeoutMs(0);
    read.m_target = &block;
    read.m_mostBytes = kBufferSize;
    SocketParams params(nullptr);
    for (bool sawEof = false; !read.m_closed && !read.m_channelGone; block.clear()) {
        if (!m_transport->readChannelNews(m_channelNum, read, params, m_log) && !params.hasOnlyTimeout()) return;
        m_bytesIn += block.getSize();
        m_forwarder.m_bytesIn += block.getSize();
        unsigned int numSent = 0;
        if (!block.empty() && !socket().tcpSendBytes(block, 0, false, 0, numSent, m_log, params)) return;
        if (!read.m_eof || sawEof) continue;
        sawEof = true;
        socket().sendFinOnly(m_log);
        endOneDirection();
    }
}

// ---- Telling ----

void SshTunnelClient::logTo(LogBase& log, const char* what, const char* detail) const {
    StringBuffer line(m_address);
    line.append_d(":%d ", m_port);
    line.append(detail);
    line.trim2();
    SshMessage::logPeerText(what, line, log);
}

void addNumber(ClsXml& element, const char* name, int64_t value) {
    StringBuffer digits;
    digits.appendInt64(value);
    element.addAttribute(name, digits.getString());
}

void SshTunnelClient::describe(ClsXml& manager, ClsXml& list) const {
    SshChannelInfo info;
    const bool hasChannel = m_transport && m_transport->getOpenChannelInfo2(m_channelNum, info);
    const ClsRef<ClsXml> client(list.newChild("client", "")),
        channel(hasChannel ? manager.newChild("channel", "") : nullptr);
    if (client) {
        client->addAttribute("address", m_address.getString());
        addNumber(*client, "port", m_port);
        addNumber(*client, "channelNum", info.m_clientChannelNum);
        addNumber(*client, "bytesIn", m_bytesIn);
        addNumber(*client, "bytesOut", m_bytesOut);
    }
    if (!channel) return;
    addNumber(*channel, "num", info.m_clientChannelNum);
    channel->addAttribute("destHost", m_destHost.getString());
    addNumber(*channel, "destPort", m_destPort);
    addNumber(*channel, "receivedEof", info.m_receivedEof);
    addNumber(*channel, "receivedClose", info.m_receivedClose);
}
