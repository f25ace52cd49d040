#pragma once

#include "ssh/transport/SshChannel.h"
#include "ssh/transport/SshTransport.h"

// What goes with each step of a call. A quiet one, of the many in a synchronisation, logs nothing but failures.
struct SFtpIo {
    bool isAborted();  // asks, and notes the answer in the params
    void note(const char* name, const XString& value) const;
    void info(const char* text) const;

    SocketParams& params;
    LogBase& log;
    bool quiet = false;
};

// The packets of SFTP on a channel of their own. Whoever reads names the request that he awaits, so that the late reply
// to one that was given up never answers another. A failure after which the packets' bounds are lost closes the
// connection; a time-out or an abort of a read doesn't.
class SFtpChannel {
  public:
    enum Type : unsigned char {
        kInit = 1,
        kVersion,
        kOpen,
        kClose,
        kRead,
        kWrite,
        kLstat,
        kFstat,
        kSetStat,
        kFsetStat,
        kOpenDir,
        kReadDir,
        kRemove,
        kMkDir,
        kRmDir,
        kRealPath,
        kStat,
        kRename,
        kReadLink,
        kSymLink,
        kLink,
        kBlock,
        kUnblock,
        kStatus = 101,
        kHandle,
        kData,
        kName,
        kAttrs,
        kExtended = 200,
        kExtendedReply,
    };
    enum StatusCode : unsigned int {
        kOk = 0,
        kEof = 1,
        kNoSuchFile = 2,
        kPermissionDenied = 3,
        kFailure = 4,
        kBadMessage = 5,
        kNoSuchPath = 10
    };
    static const char* fxpMsgName(int type);

    struct Status {
        void logTo(const char* requestName, LogBase& log) const;

        unsigned int code = kOk;
        StringBuffer message;
    };
    // Its bytes are good until the next read.
    struct Reply {
        Status status() const;                                    // one that can't be read is kBadMessage
        bool isUnexpected(const char* text, LogBase& log) const;  // logs it; always false

        unsigned char type = 0;
        unsigned int id = 0;  // in SSH_FXP_VERSION, the version
        SshBytes fields;
    };

    // ---- The channel ----
    // Opens it, and starts the subsystem.
    bool open(const SshTransportRef& transport, unsigned int maxPacket, SshTransport::OpenResult& result,
              StringBuffer& failReason, SFtpIo io);
    void close();
    bool isOpen() const { return static_cast<bool>(m_transport); }
    bool getInfo(SshChannelInfo& info) const {
        return m_transport && m_transport->getOpenChannelInfo2(m_channelNum, info);
    }
    void logStderr(LogBase& log);
    // Closes the whole connection. Always false.
    bool disconnect(const char* why, LogBase& log);

    // ---- Sending. Requests are gathered, and go out together. ----
    // The fields are appended to the buffer until the next request begins, or all are sent.
    DataBuffer& beginRequest(Type type, unsigned int& id);
    DataBuffer& beginInit();
    void cancelRequest();  // the one that was begun last
    void discardRequests();
    unsigned int numGathered() const { return m_sendBuf.getSize(); }
    bool sendRequests(SFtpIo io);
    void sendAndForget();  // also after an abort

    // ---- Reading ----
    bool readPacket(Reply& reply, SFtpIo io);  // whichever comes next
    bool hasWholePacket() const;               // so that this wouldn't wait
    bool readReply(unsigned int id, Reply& reply, SFtpIo io);

    int m_idleTimeoutMs = 0;
    Status m_lastStatus;            // kept here for all who read one
    unsigned int m_numChanges = 0;  // requests that may have changed something on the server

  private:
    DataBuffer& beginPacket(Type type);
    void endPacket();
    bool receiveMore(SFtpIo io);
    void toSessionLog(const char* prefix, const char* text);

    SshTransportRef m_transport;
    int m_channelNum = -1;
    bool m_hasSeenPacket = false;
    unsigned int m_nextRequestId = 1;
    DataBuffer m_sendBuf;
    unsigned int m_packetStart = 0;
    SshByteQueue m_pendingBytes;
};
