#pragma once

#include "core/base/RefCountedObject.h"
#include "net/connection/SshReadParams.h"

class _clsTcp;
class _zvPublicKey;
class DataBuffer;
class LogBase;
class SocketParams;
class StringBuffer;
class ZelvaneSocket;

// An SSH connection as the connection layer sees it: something that carries numbered channels to other hosts. Every
// connection that runs through it holds a reference; the last release closes it. It does its own locking, so that each
// channel may be used by other threads. Channel numbers are above 0.
class TunnelTransport : public RefCountedObject {
  public:
    // ---- The connection ----
    virtual void setHostnameUtf8(const char* host) = 0;
    virtual void setPort(int port) = 0;
    virtual void setIdleTimeoutMs(unsigned int ms) = 0;
    virtual unsigned int getIdleTimeoutMs() const = 0;
    virtual bool sshConnect(_clsTcp& options, SocketParams& params, LogBase& log) = 0;
    virtual bool sendIgnoreMsg(const DataBuffer& data, SocketParams& params, LogBase& log) = 0;
    virtual bool sshAuthenticatePw(const char* login, const char* password, int& reason, SocketParams& params,
                                   LogBase& log, bool& changeRequested) = 0;
    // The password, which may be null, is for servers that want both.
    virtual bool sshAuthenticatePk(const char* login, const char* password, _zvPublicKey& key, int& reason,
                                   SocketParams& params, LogBase& log) = 0;
    virtual bool isConnected(LogBase& log) = 0;  // never waits
    virtual void sendDisconnect(SocketParams& params, LogBase& log) = 0;
    virtual void forcefulClose(LogBase& log) = 0;
    // The outermost socket, for its options, names and rates. Never null.
    virtual ZelvaneSocket* getUnderlyingZelvaneSocket2() = 0;

    void setDefaultSshReadParamsTimeouts(SshReadParams& read) const { read.setIdleTimeoutMs(getIdleTimeoutMs()); }

    // ---- Channels ----
    struct OpenResult {
        int channelNum = -1;
        unsigned int failCode = 0;  // the server's
        bool disconnected = false;
    };
    // Asks the server for a "direct-tcpip" channel to the host, with a window of 2 MiB.
    virtual bool openTcpChannel(const char* host, int port, unsigned int maxPacketSize, OpenResult& result,
                                StringBuffer& failReason, SshReadParams& read, SocketParams& params, LogBase& log) = 0;
    virtual bool sendChannelData(int channelNum, const void* data, unsigned int n, SshReadParams& read,
                                 SocketParams& params, LogBase& log) = 0;
    // Appends what is buffered to the target, else waits for data, EOF or close. The first read at the end is true
    // with its flag; later ones are false with m_connectionClosed.
    virtual bool readChannelData(int channelNum, SshReadParams& read, SocketParams& params, LogBase& log) = 0;
    // The first of the channels for which a read wouldn't wait, or -1 with the reason in params. 0 ms only looks.
    virtual int waitForChannels(const int* channelNums, int count, unsigned int ms, SocketParams& params,
                                LogBase& log) = 0;
    // Whether bytes that have arrived wait to be read; reads nothing from the network.
    virtual bool hasBufferedData(int channelNum) = 0;
    // Sends CLOSE, once, and doesn't wait for the answer.
    virtual bool closeChannel(int channelNum, bool& disconnected, SshReadParams& read, SocketParams& params,
                              LogBase& log) = 0;
    // The number isn't used any more. Closes the channel when it is still open.
    virtual void releaseChannel(int channelNum) = 0;
};

// A new transport with the caller's reference, which keeps no session log and sends a sign of life after 20 s of
// silence. Null, with the reason in the log, when there is none to be had.
TunnelTransport* createTunnelTransport(LogBase& log);
