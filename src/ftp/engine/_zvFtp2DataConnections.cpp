// Data connections. In passive mode we connect before the command is sent, in active mode the server does after it.

#include <cstring>

#include "core/base/RefCountedObjectOwner.h"
#include "core/log/LogNull.h"
#include "ftp/engine/_zvFtp2.h"
#include "ftp/engine/FtpDataConnection.h"
#include "net/connection/Socket2.h"
#include "net/options/_clsTls.h"
#include "net/tcp/ConnectFailReason.h"
#include "net/tcp/SlicedWait.h"
#include "net/tcp/ZelvaneFdSet.h"

namespace {

// What means something on one machine or one wire only.
bool isOwnOrLinkLocal(const StringBuffer& address) {
    return address.beginsWith("0.") || address.beginsWith("127.") || address.beginsWith("169.254.");
}

bool isUnroutable(const StringBuffer& address) {
    return isOwnOrLinkLocal(address) || ZelvaneSocket::isNonRoutableAddress(address);
}

void applySocketOptions(Socket2& socket, const FtpIo& io) {
    const MutedLog muted(io.log, io.quiet);
    socket.setTcpNoDelay(true, io.log);  // a handshake and a close_notify are small writes
    if (io.options.m_soSndBuf) socket.setSoSndBuf(io.options.m_soSndBuf, io.log);
    if (io.options.m_soRcvBuf) socket.setSoRcvBuf(io.options.m_soRcvBuf, io.log);
    socket.setMaxRecvBandwidth(io.options.m_bandwidthThrottleDown);
    socket.setMaxSendBandwidth(io.options.m_bandwidthThrottleUp);
}

// With a reference for the caller, or null.
Socket2* acceptWaiting(Socket2& listener, const FtpIo& io) {
    LogNull quiet(io.log);
    SocketParams params(nullptr);
    return listener.acceptNextConnectionHB(false, io.options, false, ZelvaneSocket::kPollOnce, params, quiet);
}

}  // namespace

bool _zvFtp2::setupDataConnection(FtpDataConnection& data, const char* failure, const FtpIo& io) {
    LogContextExitor context(io.log, "setupDataConnection", io.showsSteps());
    if (!m_passive && io.options.hasHttpProxy()) {
        io.log.LogInfo("Forcing passive mode because an HTTP proxy is used.");
        m_passive = true;
    }
    if (!m_passive) {
        io.logStep("active transfer mode");
        FtpReply reply;
        if (setupActiveDataSocket(reply, io)) return true;
        releaseListenSocket(false);
        data.portRefused = reply.code == 521;
        if (reply.code != 421) {
            io.log.LogError("Failed to setup active data socket.");
            io.log.LogError("Try using passive mode instead.");
            return failWith(io.log, failure);
        }
        io.log.LogInfo("Trying passive mode instead..");
        m_passive = true;
    }
    io.logStep("passive transfer mode");
    data.adopt(setupPassiveDataSocket(io));
    if (data.socket) return true;
    io.log.LogError("Failed to setup passive data socket");
    io.log.LogError(failure);
    if (m_controlSocket && !io.isAborted()) readRepliesAfterFailedDataConn(io);
    return false;
}

// ---- Passive mode ----

Socket2* _zvFtp2::setupPassiveDataSocket(const FtpIo& io) {
    LogContextExitor context(io.log, "setupPassiveDataSocket", io.showsSteps());
    bool extended = m_useEpsv || m_serverAddress.containsChar(':');
    FtpReply reply;
    StringBuffer address;
    int port = 0;
    if (!askForPassivePort(extended, reply, io)) return nullptr;
    if (extended) {
        if (!parseEpsvReply(reply.text, port, io.log)) return nullptr;
        return dataConnect(m_serverAddress, port, false, io);
    }
    if (!parsePasvReply(reply.text, address, port, io.log)) return nullptr;

    // A server that names another host could have a file sent there, or fetched from there.
    Socket2* const socket =
        m_passiveUseHostAddr ? dataConnect(m_serverAddress, port, false, io) : connectToPasvAddress(address, port, io);
    if (socket) return socket;
    if (!m_passiveUseHostAddr && address.beginsWith("192.168"))
        io.log.LogInfo("Try setting the PassiveUseHostAddr property = true");
    io.log.LogError("setupPassiveDataSocket dataConnect failed.");
    return nullptr;
}

bool _zvFtp2::askForPassivePort(bool& extended, FtpReply& reply, const FtpIo& io) {
    constexpr unsigned int kPatienceMs = 30000, kPauseMs = 2000;
    const SlicedWait patience(m_idleTimeoutMs ? m_idleTimeoutMs.load() : kPatienceMs, nullptr);
    for (int switchesLeft = 2; exchange(extended ? "EPSV" : "PASV", nullptr, reply, io);) {
        const bool lacksEpsv = reply.code >= 500 && reply.code != 530;
        const bool wantsEpsv = reply.code == 500 && (reply.says("use the EPSV") || reply.says("use EPSV"));
        const bool wantsOther = extended ? lacksEpsv : wantsEpsv;
        if (wantsOther && switchesLeft > 0) {
            --switchesLeft;
            extended = !extended;
            m_useEpsv = extended;
        } else if (reply.code != 421 || !reply.says("Could not create socket")) {
            return reply.isSuccess();
        } else if (!io.pause(kPauseMs) || patience.isOver()) {
            break;
        }
    }
    return false;
}

Socket2* _zvFtp2::connectToPasvAddress(const StringBuffer& named, int port, const FtpIo& io) {
    constexpr int kProbeMs = 5000;
    constexpr unsigned int kQuicklyMs = 200;
    if (!m_hadDataConnection && !m_viaProxyIndirect) {
        int& timeoutMs = io.options.m_connectTimeoutMs;
        const Temporarily<int> brief(timeoutMs, timeoutMs == 0 ? kProbeMs : std::min(timeoutMs, kProbeMs));
        if (Socket2* const socket = dataConnect(m_serverAddress, port, true, io)) {
            m_passiveUseHostAddr = true;
            return socket;
        }
    }
    if ((isUnroutable(named) && !isUnroutable(m_serverAddress)) ||
        (isOwnOrLinkLocal(named) && !isOwnOrLinkLocal(m_serverAddress))) {
        io.log.LogInfo("Server sent unroutable address in PASV reply.");
        io.log.LogInfo("Using server address instead.");
        return dataConnect(m_serverAddress, port, false, io);
    }
    const SlicedWait quickly(kQuicklyMs, nullptr);
    Socket2* const socket = dataConnect(named, port, false, io);
    if (socket || io.params.m_connectFailReason != kConnectRejected || quickly.isOver()) return socket;
    io.logStep("Connection rejected quickly, retrying with opposite of PassiveUseHostAddr...");
    return dataConnect(m_serverAddress, port, false, io);
}

// A probe may fail, and so isn't tried twice.
Socket2* _zvFtp2::dataConnect(const StringBuffer& host, int port, bool probe, const FtpIo& io) {
    Socket2* const socket = Socket2::createNewSocket2();
    const RefCountedObjectOwner held(socket);
    const auto attempt = [&](const char* name, bool shown) {
        const MutedLog muted(io.log, !shown);
        LogContextExitor context(io.log, name);
        io.log.LogDataSb("hostname", host);
        io.log.LogDataLong("port", port);
        const bool ok = socket->socket2Connect(host, port, false, io.options, m_receiveTimeoutMs, io.params, io.log);
        io.log.LogDataBool("dataConnectSuccess", ok);
        return ok;
    };
    if (!socket) return nullptr;
    if (!attempt("dataConnect", io.showsSteps())) {
        const bool mayRetry = io.quiet && !probe && !io.isAborted();
        if (!mayRetry || !attempt("dataConnectRetry", true)) return nullptr;
    }
    m_hadDataConnection = true;
    socket->incRefCount();
    return socket;
}

// ---- Active mode ----

void _zvFtp2::releaseListenSocket(bool evenIfKept) {
    if (m_dataListenSocket && (evenIfKept || !m_persistDataListenSocket))
        std::exchange(m_dataListenSocket, nullptr)->decRefCount();
}

StringBuffer _zvFtp2::forcedPortAddress() {
    StringBuffer address = m_forcePortIpAddress.copy();
    if (address.equalsIgnoreCase("control") && m_controlSocket) m_controlSocket->get_LastConnectedIpAddress(address);
    return address;
}

bool _zvFtp2::listenForData(bool ipv6, const FtpIo& io) {
    constexpr int kBacklog = 5, kMostLeftOver = 100;
    releaseListenSocket(false);
    if (m_dataListenSocket) {
        // Whoever waits there came for an earlier file.
        FtpDataConnection late;
        for (int i = 0; i < kMostLeftOver && (i == 0 || late.socket); ++i)
            late.adopt(acceptWaiting(*m_dataListenSocket, io));
        return true;
    }
    m_dataListenSocket = Socket2::createNewSocket2();
    if (!m_dataListenSocket) return false;
    m_dataListenSocket->incRefCount();

    _clsTls& options = io.options;
    const StringBuffer forced = forcedPortAddress();
    StringBuffer own(options.m_clientIpAddress);
    if (m_bindToForcePortIp && forced.getSize() > 0) own = forced;
    const Temporarily<StringBuffer> address(options.m_clientIpAddress, own);
    const Temporarily<int> anyPort(options.m_clientPort, 0);
    const Temporarily<bool> family(options.m_preferIpv6, ipv6);
    const int first = m_activePortRangeStart, last = m_activePortRangeEnd;
    io.logStep(first ? "Using application defined Active port range."
                     : "Using ephemeral port range for Active data connection.");
    const bool isRange = first && last && last != first;
    int port = 0;
    const bool ok =
        isRange ? m_dataListenSocket->NewSocketAndListenAtPortRange(options, first, last, kBacklog, port, io.log)
                : m_dataListenSocket->NewSocketAndListenAtPort(options, first, io.log);
    if (!ok) releaseListenSocket(true);
    return ok;
}

bool _zvFtp2::setupActiveDataSocket(FtpReply& reply, const FtpIo& io) {
    constexpr int kMostPorts = 8;
    constexpr unsigned int kPauseMs = 1600;
    LogContextExitor context(io.log, "setupActiveDataSocket", io.showsSteps());
    StringBuffer own, listening;
    int port = 0;
    if (!m_controlSocket || !m_controlSocket->GetSockName2(own, port, io.log))
        return failWith(io.log, "Failed to get control socket's IP address. Socket may already be disconnected.");
    const StringBuffer forced = forcedPortAddress(), &address = forced.getSize() > 0 ? forced : own;

    for (int attempt = 1;; ++attempt) {
        if (!listenForData(own.containsChar(':'), io) || !m_dataListenSocket->GetSockName2(listening, port, io.log))
            return false;
        if (io.showsSteps()) io.log.LogDataLong("dataPort", port);
        if (io.monitor()) io.monitor()->progressInfoInt("DataPort", port);
        if (announcePort(address, port, reply, io)) return true;
        if (!reply.says("Illegal PORT Command") || attempt == kMostPorts || !io.pause(kPauseMs)) break;
        io.log.LogInfo("Retrying with new port.");
    }
    if (reply.code == 504) {
        io.log.LogInfo(
            "Possible solutions: (1) try calling ClearControlChannel (if using AuthTls/AuthSsl) or (2) try using "
            "passive mode.");
        io.log.LogInfo("or.. (3) try setting the ForcePortIpAddress property equal to the keyword \"control\"");
    }
    return false;
}

bool _zvFtp2::announcePort(StringBuffer address, int port, FtpReply& reply, const FtpIo& io) {
    constexpr int kMostWithOtherAddress = 2, kMostRetries = 7;
    constexpr unsigned int kPauseMs = 1600;
    const bool ipv6 = address.containsChar(':');
    for (int retries = 1;; ++retries) {
        StringBuffer argument(ipv6 ? "|2|" : "");
        argument.append(address);
        if (ipv6) {
            argument.append_d("|%d|", port);
        } else {
            argument.replaceCharAnsi('.', ',');
            argument.append_d(",%d", port / 256);
            argument.append_d(",%d", port % 256);
        }
        if (simpleCommandUtf8(ipv6 ? "EPRT" : "PORT", argument.getString(), reply, io)) return true;

        // "500 I won't open a connection to 10.0.0.5 (only to 203.0.113.7)"
        const char* const seenAs = reply.text.findSubstr("(only to ");
        if (!ipv6 && reply.code == 500 && seenAs && reply.says("I won't open a connection")) {
            address.setString(seenAs + strlen("(only to "));
            address.removeCharOccurances(')');
            address.trim2();
            if (address.countCharOccurances('.') != 3 || retries > kMostWithOtherAddress) return false;
        } else if ((!reply.says("command not understood") && !reply.says("Command ORT not implemented")) ||
                   retries > kMostRetries || !io.pause(kPauseMs)) {
            return false;
        }
        io.log.LogInfo("Retrying PORT command.");
    }
}

// True when the socket has something, or else a reply that is due has begun to come.
bool _zvFtp2::waitBesideControl(Socket2& socket, unsigned int maxWaitMs, bool& socketIsReady, const FtpIo& io) {
    const bool watchesControl = m_controlSocket && m_repliesDue > 0;
    socketIsReady = socket.hasBufferedData();
    if (socketIsReady || (watchesControl && m_controlSocket->hasBufferedData())) return true;
    ZelvaneFdSet set;
    int count = 0;
    if (!socket.addToFdSet(set, 0) || (watchesControl && !m_controlSocket->addToFdSet(set, 1)) ||
        !set.fdSetSelect(maxWaitMs, true, io.log, count, io.monitor()))
        return false;
    socketIsReady = socket.isFdSet(set);
    if (count > 0) return true;
    if (io.isAborted())
        io.params.m_aborted = true;
    else
        io.params.m_timedOut = true;
    return false;
}

// Whoever else connects would get the upload, or supply the download.
bool _zvFtp2::isFromServer(Socket2& connection) {
    if (m_viaProxyIndirect || !m_passiveUseHostAddr) return true;
    StringBuffer peer, server;
    int port = 0;
    return connection.GetPeerName(peer, port) && m_controlSocket && m_controlSocket->GetPeerName(server, port) &&
           peer.equals(server);
}

bool _zvFtp2::acceptDataConnection(FtpDataConnection& data, const FtpIo& io) {
    constexpr unsigned int kLongestMs = 360000;
    LogContextExitor context(io.log, "acceptDataConnection", io.showsSteps());
    if (!m_dataListenSocket) return false;
    Socket2& listener = *m_dataListenSocket;
    const RefCountedObjectOwner held(&listener);
    const SlicedWait wait(m_idleTimeoutMs ? m_idleTimeoutMs.load() : kLongestMs, nullptr);
    for (bool knocked = false; !wait.isOver() && waitBesideControl(listener, wait.leftMs(), knocked, io);) {
        if (knocked) {
            data.adopt(acceptWaiting(listener, io));
            if (data.socket && isFromServer(*data.socket)) return true;
            if (data.socket) io.log.LogError("Closed a data connection that did not come from the server.");
            data.drop();
            if (io.isAborted()) break;
            continue;
        }
        FtpReply reply;
        if (!readCommandResponse(reply, io)) return failWith(io.log, "Failed to read intermediate response.");
        data.noteReply(reply);
        if (reply.code >= 400) return failWith(io.log, "Final response indicates error.");
    }
    if (io.isAborted()) return failWith(io.log, "Failed while waiting to accept the data connection.");
    io.params.m_timedOut = true;
    io.log.LogError("Timeout waiting to accept the active-mode FTP data connection.");
    io.log.LogInfo("*** Try using Passive mode instead.");
    return false;
}

// ---- After the command ----

bool _zvFtp2::completeDataConnection(FtpDataConnection& data, const FtpIo& io) {
    if (!data.socket) {
        const bool accepted = acceptDataConnection(data, io);
        releaseListenSocket(false);
        if (!accepted) return failWith(io.log, "Failed to accept data connection.");
        io.logStep("Data connection accepted.");
    }
    m_hadDataConnection = true;
    m_lastNoopTick = Psdk::getTickCount();
    data.socket->put_IdleTimeoutMs(m_idleTimeoutMs);
    applySocketOptions(*data.socket, io);
    return true;
}

bool _zvFtp2::convertDataConnToSsl(FtpDataConnection& data, const FtpIo& io) {
    // Values of SslProtocol.
    constexpr int kAny = 0, kOnlyTls10 = 31, kFromSsl30 = 330, kFromTls11 = 332;
    constexpr unsigned int kTls10 = 0x0301;
    if (!data.isProtected) return true;
    LogContextExitor context(io.log, "convertDataConnToSsl", io.showsSteps());
    int& protocol = io.options.m_sslProtocol;
    const bool stepsDown = m_tls12Workaround && hasQuirk(kMayFailWithTls12) &&
                           (protocol == kAny || (protocol >= kFromSsl30 && protocol <= kFromTls11));
    if (stepsDown) io.logStep("Using TLS 1.0 for Micrsoft FTP server.");
    const int usual = protocol;
    const Temporarily<int> version(protocol, stepsDown ? kOnlyTls10 : usual);
    const Temporarily<bool> briefly(io.options.m_quietServerHello, io.quiet);

    // A copy, since a handshake that fails spoils what it was offered.
    TlsSessionInfo session;
    if (!stepsDown || m_tlsSession.m_version <= kTls10) session.copySessionInfo(m_tlsSession);
    const Temporarily<bool> resumes(io.params.m_resumeTlsSession, session.containsValidSessionInfo());
    const Temporarily<TlsSessionInfo*> offered(io.params.m_tlsSessionToResume, &session);
    data.socket->set_tls13_enabled(false);
    data.socket->setCertHostName(m_controlHost);
    if (data.socket->convertToTls(StringBuffer(), io.options, m_idleTimeoutMs, io.params, io.log)) {
        TlsSessionInfo agreed;
        data.socket->getSslSessionInfo(agreed);
        m_dataHadOther = session.containsValidSessionInfo() && !agreed.m_sessionId.equals(session.m_sessionId);
        return true;
    }
    data.reset();
    logSession("Failed to convert data connection to TLS.\r\n");
    return failWith(io.log, "Failed to convert data connection to TLS");
}

bool _zvFtp2::readFirstReply(FtpDataConnection& data, const FtpIo& io) {
    if (data.firstReply.code) return true;
    FtpReply reply;
    if (!readCommandResponse(reply, io)) return false;
    data.noteReply(reply);
    return true;
}

// Also reads the answers to the NOOPs of a long transfer, which may come before it or after it.
bool _zvFtp2::readFinalReply(FtpDataConnection& data, const FtpIo& io, bool serverBrokeOff) {
    constexpr unsigned int kAfterAbortMs = 3000, kAfterBreakMs = 5000;  // some never say why
    const auto mayAnswerNoop = [](int code) { return code == 200 || (code >= 500 && code <= 504); };
    const bool aborted = io.isAborted();
    SocketParams unwatched(nullptr);
    const FtpIo reading{io.options, aborted ? unwatched : io.params, io.log, io.quiet};
    unsigned int waitMs = m_idleTimeoutMs;
    if (serverBrokeOff) waitMs = idleTimeoutUpTo(kAfterBreakMs);
    if (aborted) waitMs = idleTimeoutUpTo(kAfterAbortMs);
    FtpReply& chosen = data.finalReply;
    for (FtpReply reply; m_repliesDue > 0;) {
        if (!readReply(reply, waitMs, reading)) return false;
        if (reply.isPreliminary()) continue;
        const bool isBetter = mayAnswerNoop(chosen.code) && (!mayAnswerNoop(reply.code) || reply.code > chosen.code);
        if (chosen.code == 0 || isBetter) chosen = reply;
    }
    return chosen.code != 0;
}

// A firewall may cut a control connection that is silent for long.
bool _zvFtp2::keepAlive(const FtpIo& io) {
    constexpr unsigned int kIntervalMs = 60000;
    if (!m_largeFileMeasures || Psdk::getTickCount() - m_lastNoopTick < kIntervalMs) return true;
    m_lastNoopTick = Psdk::getTickCount();
    io.log.LogInfo("Sending NOOP on control channel for LargeFileMeasures...");
    return sendLine("NOOP\r\n", io);
}
