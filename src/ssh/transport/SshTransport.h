#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "core/strings/StringBuffer.h"
#include "net/connection/TunnelTransport.h"
#include "ssh/kex/SshAlgorithms.h"
#include "ssh/transport/SshByteQueue.h"

class ChannelPool;
class SshCarrier;
class SshChannel;
class SshKeyExchange;
class SshPacketReader;
class SshPacketWriter;
class SshUserAuth;
struct SshChannelInfo;

// One SSH-2 connection of a client: packets, key exchanges, the login and the channels. It serves for one connection.
//
// - It is shared by references, and any thread may call it. It has no thread of its own: whoever waits for something
//   reads the connection, and files what arrives for the others. Nobody answers the server while nobody calls.
// - Failure is false, with text in the log and the outcome in the SocketParams. A time-out or an abort ends that call
//   alone; a send may then have sent a part. Any fault of the protocol ends the connection.
// - Operations on channels wait as their SshReadParams say, all others for the idle time-out.
// - It proves that the server holds the key of "hostkeyfingerprint". Whose key that is, the application must judge.
class SshTransport : public TunnelTransport {
  public:
    static constexpr char kDefaultIdentification[] = "SSH-2.0-PuTTY_Release_0.70";  // some servers refuse unknown ones

    static SshTransport* createNewSshTransport();  // with the caller's reference; null when memory is short
    ~SshTransport() override;

    // ---- Settings. Those without a lock are set before connecting. Socket options go to the socket itself. ----
    void setHostnameUtf8(const char* host) override { m_host.setString(host); }
    const StringBuffer& getHostname() const { return m_host; }
    void setPort(int port) override { m_port = port; }
    int getPort() const { return m_port; }
    void setIdleTimeoutMs(unsigned int ms) override { m_idleTimeoutMs = ms; }
    unsigned int getIdleTimeoutMs() const override { return m_idleTimeoutMs; }
    // A thread that waits sends IGNORE when nothing went out for so long. 0: never.
    void setKeepAliveMs(unsigned int ms) { m_keepAliveMs = ms; }
    SshPreferences& preferences() { return m_preferences; }
    // "forcecipher" and "clientversion".
    bool setStringPropUtf8(const char* name, const char* value);
    ZelvaneSocket* getUnderlyingZelvaneSocket2() override;

    // ---- What is known of the connection, also after its end ----
    // "serverversion", "hostkeyfingerprint", "authbanner" and "lastdisconnectreason". Replaces `out`; false when empty.
    bool getStringPropUtf8(const char* name, StringBuffer& out) const;
    bool stringPropContainsUtf8(const char* name, const char* part) const;
    bool isBitvise() const { return stringPropContainsUtf8("serverversion", "Bitvise"); }
    bool isWeOnlyDo() const { return stringPropContainsUtf8("serverversion", "WeOnlyDo"); }
    // Whether the server sent DISCONNECT.
    bool getLastDisconnectCode(unsigned int& code) const;
    void getCurrentAlgs(StringBuffer& cipher, StringBuffer& mac, StringBuffer& compression) const;  // of what we send

    // ---- The session log: the names of messages, never their contents ----
    void setKeepSessionLog(bool keep) { m_keepsSessionLog = keep; }
    void toSessionLog(const char* prefix, const char* text, const char* suffix);
    void getSessionLog(StringBuffer& out) const;  // replaces `out`
    void clearSessionLog();

    // ---- Connecting ----
    // Through the outer transport, if there is one; else through the options' proxy, or directly.
    bool sshConnect(_clsTcp& options, SocketParams& params, LogBase& log) override;
    // The connection is to run in a channel of another one, of which it takes a reference.
    bool useTransportTunnel(SshTransport* outer);
    // How a connect failed, for those who know servers that do better at a second try.
    enum SetupFault { kOtherFault, kClosedInExchange, kBadHostSignature, kLostAfterIgnore };
    SetupFault getSetupFault() const { return m_setupFault; }

    // ---- Logging in. A refusal keeps the connection. ----
    bool sshAuthenticatePw(const char* login, const char* password, int& reason, SocketParams& params, LogBase& log,
                           bool& changeRequested) override;
    bool sshAuthenticatePk(const char* login, const char* password, _zvPublicKey& key, int& reason,
                           SocketParams& params, LogBase& log) override;
    // `xml` becomes <infoRequest> or <success>, with true, or <error>.
    bool startKeyboardAuth(const char* login, XString& xml, SocketParams& params, LogBase& log);
    bool continueKeyboardAuth(const XString& response, XString& xml, SocketParams& params, LogBase& log);
    bool isAuthenticated() const { return m_isAuthenticated; }
    // Those of the last refusal. Before one, a second connection asks, since a server allows no other user name later.
    bool getAuthMethods(_clsTcp& options, StringBuffer& out, SocketParams& params, LogBase& log);
    // For SshUserAuth: sends a message of the login, and waits for the answer.
    bool exchangeLoginMessage(const DataBuffer& request, DataBuffer& reply, SocketParams& params, LogBase& log);
    const char* chooseRsaSignature() const;
    const DataBuffer& getSessionId() const;

    // ---- The connection as a whole ----
    bool isConnected(LogBase& log) override;      // files what has arrived, unless the log says "NoMsgPeek"
    bool isUp() const { return m_state == kUp; }  // as far as is known
    bool sendIgnoreMsg(const DataBuffer& data, SocketParams& params, LogBase& log) override;
    bool reKey(SocketParams& params, LogBase& log);
    // Answers the server until the connection ends or the call is aborted.
    void serve(SocketParams& params, LogBase& log);
    void sendDisconnect(SocketParams& params, LogBase& log) override;  // waits a second at most
    void forcefulClose(LogBase& log) override;

    // ---- Opening and closing channels ----
    // Takes the channel over, also when it fails. Null is a failure.
    bool openChannel(SshChannel* channel, OpenResult& result, StringBuffer& failReason, SshReadParams& read,
                     SocketParams& params, LogBase& log);
    bool openTcpChannel(const char* host, int port, unsigned int maxPacketSize, OpenResult& result,
                        StringBuffer& failReason, SshReadParams& read, SocketParams& params, LogBase& log) override;
    // With wantReply true only when the server agrees. Data that come first stay in the channel.
    bool sendChannelRequest(int channelNum, const char* name, bool wantReply, const DataBuffer& fields,
                            SshReadParams& read, SocketParams& params, LogBase& log);
    bool sendReqSubsystem(int channelNum, const char* name, SshReadParams& read, SocketParams& params, LogBase& log);
    bool sendChannelEof(int channelNum, SshReadParams& read, SocketParams& params, LogBase& log);  // once
    bool closeChannel(int channelNum, bool& disconnected, SshReadParams& read, SocketParams& params,
                      LogBase& log) override;
    // A channel keeps its bytes until it is released, also when it or the connection has been closed.
    void releaseChannel(int channelNum) override;

    // False when there is no such channel.
    bool getOpenChannelInfo2(int channelNum, SshChannelInfo& info) const;
    void setMergesStderr(int channelNum, bool merges);  // for what arrives from now on
    void takeStderr(int channelNum, DataBuffer& out);   // appends the last 64 KB that no read has asked for

    // ---- Data ----
    // While it waits for the server's window, what arrives moves to the targets of `read`, if there are any.
    bool channelSendData2(int channelNum, const void* data, unsigned int n, SshReadParams& read, SocketParams& params,
                          LogBase& log);
    // Gives what is buffered, else waits for bytes, EOF, close or a new exit status. Only a read that gives no bytes
    // reports these, or the end of the connection. With dataOnly, standard error doesn't end the wait.
    bool readChannelData2(int channelNum, bool dataOnly, SshReadParams& read, SocketParams& params, LogBase& log);
    // For an owner who keeps the flags: an EOF or close ends only one wait, and is reported with the last bytes.
    bool readChannelNews(int channelNum, SshReadParams& read, SocketParams& params, LogBase& log);
    int waitForNews(const int* channelNums, int count, unsigned int ms, SocketParams& params, LogBase& log);

    // These two count their bytes for the monitor's percentage, as a socket does.
    bool sendChannelData(int channelNum, const void* data, unsigned int n, SshReadParams& read, SocketParams& params,
                         LogBase& log) override;
    bool readChannelData(int channelNum, SshReadParams& read, SocketParams& params, LogBase& log) override;
    int waitForChannels(const int* channelNums, int count, unsigned int ms, SocketParams& params,
                        LogBase& log) override;
    bool hasBufferedData(int channelNum) override;

  private:
    enum State { kNew, kUp, kClosed, kFailed };
    enum ReadKind { kDataOnly, kBothStreams, kNews };
    struct Wait;
    class ChannelCarrier;
    class ExchangeLink;

    SshTransport();

    // ---- Connecting ----
    bool connectSocket(unsigned int maxWaitMs, _clsTcp& options, SocketParams& params, LogBase& log);
    bool sshOpenChannel(unsigned int maxWaitMs, SocketParams& params, LogBase& log);
    bool sshSetupConnection(unsigned int maxWaitMs, SocketParams& params, LogBase& log);
    bool beginSetup(LogBase& log);
    void logSetup(const SocketParams& params, unsigned int maxWaitMs, LogBase& log) const;
    bool askAuthMethodsElsewhere(_clsTcp& options, StringBuffer& out, SocketParams& params, LogBase& log);

    // ---- Waiting, reading and writing: called without the lock ----
    template <typename Test>
    bool await(Wait& wait, Test isOver);
    bool mayGoOn(Wait& wait);
    bool finishWait(Wait& wait, bool isOver);
    void takeTurn(Wait& wait);
    bool useCarrier(Wait& wait, bool reads, bool writes, unsigned int ms);
    bool receive(Wait& wait);
    bool fileNext(Wait& wait);
    void writeQueued(Wait& wait);
    bool beginWriting();
    bool endWriting(Wait& wait, unsigned int numSent, bool isFull);
    void writeWithoutWaiting();
    bool flush(Wait& wait);
    bool readChannel(int channelNum, ReadKind kind, SshReadParams& read, SocketParams& params, LogBase& log);
    int waitForAny(const int* channelNums, int count, ReadKind kind, unsigned int ms, SocketParams& params,
                   LogBase& log);

    // ---- All others are called under it ----
    void enlist(Wait& wait);
    void wake(Wait& wait);
    void wakeAll();
    void notify(const SshChannel& channel, unsigned int interests);
    void noteSent(unsigned int n);
    bool wakeAnotherSender(const Wait& wait);
    void passOnReading(const Wait& wait);
    bool hasLeft(uint64_t mark, Wait& wait) const;
    void doWhatIsDue(LogBase& log);
    bool end(State state, const char* reason);
    bool endBy(int carrierOutcome);

    uint64_t numUnsent() const { return m_numQueued - m_numSent; }
    void queue(SshBytes payload);
    void seal(SshBytes head, SshBytes body = {});
    void queueHeldBack();
    void queueFor(const SshChannel& channel, SshMessage::Type type);
    void queueClose(SshChannel& channel);
    unsigned int queueData(SshChannel& channel, SshBytes bytes);
    bool waitsForRoom(const SshChannel& channel, Wait& wait) const;
    void logMessage(const char* prefix, unsigned char type);

    bool dispatch(SshBytes payload, Wait& wait);
    bool onExchangeMessage(SshBytes payload, LogBase& log);
    bool onDisconnect(SshMessage::Reader& fields);
    bool onExtInfo(SshMessage::Reader& fields);
    bool onBanner(SshMessage::Reader& fields);
    bool onLoginReply(SshBytes payload);
    bool onGlobalRequest(SshMessage::Reader& fields);
    bool onChannelOpen(SshMessage::Reader& fields);
    bool onChannelMessage(unsigned char type, SshMessage::Reader& fields, Wait& wait);
    bool onOpenReply(unsigned char type, SshChannel& channel, SshMessage::Reader& fields);
    bool onData(unsigned char type, SshChannel& channel, SshMessage::Reader& fields, Wait& wait);
    bool onChannelRequest(SshChannel& channel, SshMessage::Reader& fields, LogBase& log);
    void onClose(SshChannel& channel);

    struct Taken;
    Taken take(SshChannel& channel, SshReadParams& read);
    void credit(SshChannel& channel, unsigned int n);
    void release(SshChannel& channel);

    // ---- Settings ----
    StringBuffer m_host;
    int m_port = 22;
    std::atomic<unsigned int> m_idleTimeoutMs{30000}, m_keepAliveMs{0};
    SshPreferences m_preferences;
    StringBuffer m_clientVersion{kDefaultIdentification};
    SshTransport* m_outer = nullptr;  // one reference
    SetupFault m_setupFault = kOtherFault;

    std::unique_ptr<SshCarrier> m_carrier;
    std::unique_ptr<SshUserAuth> m_userAuth;  // has its own lock

    // ---- The thread's that reads, and the thread's that writes ----
    std::unique_ptr<SshPacketReader> m_packetsIn;
    DataBuffer m_sending;
    unsigned int m_sendingOffset = 0;

    // ---- Under the lock ----
    std::atomic<State> m_state{kNew};
    const char* m_endReason = "Not connected to an SSH server.";
    bool m_hasReader = false, m_hasWriter = false;
    Wait* m_firstWait = nullptr;  // of all that wait, the oldest first

    std::unique_ptr<SshPacketWriter> m_packetsOut;
    DataBuffer m_queue;                       // sealed packets, which follow m_sending
    DataBuffer m_heldBack;                    // payloads that wait for our NEWKEYS, as SSH strings
    uint64_t m_numQueued = 0, m_numSent = 0;  // bytes since the start
    unsigned int m_lastQueuedAt = 0;

    std::unique_ptr<ExchangeLink> m_exchangeLink;
    std::unique_ptr<SshKeyExchange> m_exchange;
    uint64_t m_numSealedUnderKeys = 0, m_numOpenedUnderKeys = 0;
    unsigned int m_keysMadeAt = 0;

    std::atomic<bool> m_isAuthenticated{false};
    unsigned char m_loginRequest = 0;  // the type of the one that isn't answered yet
    DataBuffer m_loginReply;
    bool m_hasServerSigAlgs = false;
    DataBuffer m_serverSigAlgs;

    std::unique_ptr<ChannelPool> m_channelPool;

    StringBuffer m_serverVersion, m_banner, m_disconnectReason;
    bool m_wasDisconnected = false;
    unsigned int m_disconnectCode = 0;
    std::atomic<bool> m_keepsSessionLog{false};
    StringBuffer m_sessionLog;
    bool m_logsRunOfData = false;
};

// One reference to a transport, or none.
class SshTransportRef {
  public:
    SshTransportRef() = default;
    explicit SshTransportRef(SshTransport* transport) : m_transport(transport) {  // takes one of its own
        if (transport) transport->incRefCount();
    }
    SshTransportRef(const SshTransportRef& other) : SshTransportRef(other.m_transport) {}
    SshTransportRef& operator=(SshTransportRef other) {
        std::swap(m_transport, other.m_transport);
        return *this;
    }
    ~SshTransportRef() {
        if (m_transport) m_transport->decRefCount();
    }
    static SshTransportRef create() {
        SshTransportRef ref;
        ref.m_transport = SshTransport::createNewSshTransport();
        return ref;
    }

    explicit operator bool() const { return m_transport != nullptr; }
    SshTransport* get() const { return m_transport; }
    SshTransport* operator->() const { return m_transport; }

  private:
    SshTransport* m_transport = nullptr;
};
