/*
 * Stands in for a tunnel in tests: the login steps succeed at once, and calls on a channel become
 * calls on a real socket, kept in a map under the channel's number. openTcpChannel adds the entry
 * and releaseChannel removes it; sending, reading, waiting and closing look it up with at(), which
 * throws for a number outside that span. Tests look into the map to see which channels are left,
 * and set isLost to fail the tunnel as a whole.
 */
#pragma once

#include <map>

#include "net/connection/TunnelTransport.h"
#include "net/options/_clsTcp.h"
#include "net/tcp/ZelvaneSocket.h"

// A tunnel that carries each channel on a TCP connection of its own, to 127.0.0.1 whatever the host is called. The far
// end's close is the channel's EOF, and its reset the channel's CLOSE. For one thread.
class LoopbackTunnel : public TunnelTransport {
  public:
    // Starts with one reference, which the Ref that first holds the tunnel takes over.
    LoopbackTunnel() { incRefCount(); }

    void setHostnameUtf8(const char*) override {}
    void setPort(int) override {}
    void setIdleTimeoutMs(unsigned int ms) override { m_idleMs = ms; }
    unsigned int getIdleTimeoutMs() const override { return m_idleMs; }
    bool sshConnect(_clsTcp&, SocketParams&, LogBase&) override { return true; }
    bool sendIgnoreMsg(const DataBuffer&, SocketParams&, LogBase&) override { return true; }
    bool sshAuthenticatePw(const char*, const char*, int&, SocketParams&, LogBase&, bool&) override { return true; }
    bool sshAuthenticatePk(const char*, const char*, _zvPublicKey&, int&, SocketParams&, LogBase&) override {
        return true;
    }
    bool isConnected(LogBase&) override { return !isLost; }
    void sendDisconnect(SocketParams&, LogBase&) override {}
    void forcefulClose(LogBase&) override { isLost = true; }
    // Falls back to an idle socket so that the result is never null. A pointer into the map dies
    // with releaseChannel.
    ZelvaneSocket* getUnderlyingZelvaneSocket2() override {
        return channels.empty() ? &m_idle : &channels.begin()->second;
    }

    bool openTcpChannel(const char*, int port, unsigned int, OpenResult& result, StringBuffer&, SshReadParams&,
                        SocketParams& params, LogBase& log) override {
        // The socket is made in its place in the map before it connects, so a failure has to erase
        // it again. Numbers start at 100 and aren't used twice.
        if (channels[++m_lastNumber].connectSocket("127.0.0.1", port, _clsTcp(), params, log)) {
            result.channelNum = m_lastNumber;
            return true;
        }
        channels.erase(m_lastNumber);
        return false;
    }
    bool sendChannelData(int number, const void* data, unsigned int n, SshReadParams& read, SocketParams& params,
                         LogBase& log) override {
        unsigned int sent = 0;
        return channels.at(number).sockSend(data, n, 0, false, read.m_rawIdleTimeoutMs, sent, log, params);
    }
    bool readChannelData(int number, SshReadParams& read, SocketParams& params, LogBase& log) override {
        read.m_disconnected = isLost;
        if (isLost) return false;
        ZelvaneSocket& socket = channels.at(number);
        // Taken before the read, because the end is reported with true only once: a socket that
        // was already invalid gives false.
        const bool hadEnded = socket.isInvalidSocket();
        char bytes[32768];
        unsigned int n = sizeof bytes;
        if (socket.sockRecv_nb(bytes, n, false, read.m_rawIdleTimeoutMs, params, log))
            return read.m_target->append(bytes, n);
        read.m_eof = params.m_connectionClosed;
        read.m_closed = params.m_fatalError;
        if (hadEnded || !(read.m_eof || read.m_closed)) return false;
        // The end is told through read; flags left in params would make it look like an error of
        // the call itself.
        params.initFlags();
        return true;
    }
    int waitForChannels(const int* numbers, int, unsigned int ms, SocketParams& params, LogBase& log) override {
        // Looks at the first number only. A wait of 0 ms is passed on as kPollOnce.
        return channels.at(*numbers).waitReadableMsHB(ms ? ms : ZelvaneSocket::kPollOnce, params, log) ? *numbers : -1;
    }
    bool hasBufferedData(int) override { return false; }
    // Leaves the entry in the map, so the number stays valid until releaseChannel.
    bool closeChannel(int number, bool&, SshReadParams&, SocketParams&, LogBase&) override {
        channels.at(number).ensureSocketClosed();
        return true;
    }
    void releaseChannel(int number) override { channels.erase(number); }

    std::map<int, ZelvaneSocket> channels;
    bool isLost = false;

  private:
    ZelvaneSocket m_idle;
    int m_lastNumber = 99;
    unsigned int m_idleMs = 30000;
};
