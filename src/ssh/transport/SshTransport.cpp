// Life, properties, connecting and logging in.
#include <algorithm>
#include <utility>

#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "core/streams/ReadUntilMatchSrc.h"
#include "net/options/_clsTcp.h"
#include "net/proxy/HttpProxyClient.h"
#include "net/proxy/SocksClient.h"
#include "ssh/auth/SshUserAuth.h"
#include "ssh/kex/SshKeyExchange.h"
#include "ssh/transport/SshChannelCarrier.h"
#include "ssh/transport/SshPackets.h"

// The key exchange's way to the packet streams: it sends its messages through here and switches
// each direction to new keys on its own, so each direction has its own count of packets under the
// current keys.
class SshTransport::ExchangeLink : public SshKeyExchange::Link {
  public:
    explicit ExchangeLink(SshTransport& transport) : m_transport(transport) {}

    void send(SshBytes payload) override { m_transport.seal(payload); }
    bool useSendKeys(const SshKeys& keys, bool isStrict) override {
        m_transport.m_numSealedUnderKeys = 0;
        return m_transport.m_packetsOut->useKeys(keys, isStrict);
    }
    bool useReceiveKeys(const SshKeys& keys, bool isStrict) override {
        m_transport.m_numOpenedUnderKeys = 0;
        m_transport.m_keysMadeAt = Psdk::getTickCount();
        return m_transport.m_packetsIn->useKeys(keys, isStrict);
    }

  private:
    SshTransport& m_transport;
};

// Allocations that fail leave null members, which createNewSshTransport() looks for. m_exchange is
// built only when its link exists, so testing m_exchange covers both.
SshTransport::SshTransport()
    : m_carrier(new (std::nothrow) SshSocketCarrier),
      m_userAuth(new (std::nothrow) SshUserAuth(*this)),
      m_packetsIn(new (std::nothrow) SshPacketReader),
      m_packetsOut(new (std::nothrow) SshPacketWriter),
      m_exchangeLink(new (std::nothrow) ExchangeLink(*this)),
      m_channelPool(new (std::nothrow) ChannelPool) {
    m_heldBack.m_secure = true;
    if (m_exchangeLink)
        m_exchange.reset(new (std::nothrow)
                             SshKeyExchange(*m_exchangeLink, m_preferences, m_clientVersion, m_serverVersion));
}

SshTransport::~SshTransport() {
    // The carrier of a tunnel runs over the outer transport, so it is closed while our reference
    // still keeps that one alive.
    if (m_carrier) m_carrier->close();
    if (m_outer) m_outer->decRefCount();
}

SshTransport* SshTransport::createNewSshTransport() {
    std::unique_ptr<SshTransport> t(new (std::nothrow) SshTransport);
    if (!t || !t->m_carrier || !t->m_userAuth || !t->m_packetsIn || !t->m_packetsOut || !t->m_exchange ||
        !t->m_channelPool)
        return nullptr;
    // The caller receives this reference and has to give it back.
    t->incRefCount();
    return t.release();
}

// ---- Properties ----

ZelvaneSocket* SshTransport::getUnderlyingZelvaneSocket2() { return &m_carrier->socket(); }

bool SshTransport::setStringPropUtf8(const char* name, const char* value) {
    if (!strcmp(name, "forcecipher")) return m_preferences.forcedCipher.setString(value);
    // An empty value brings back the default. The form of the text is checked only in
    // sshConnect(), so a bad one is accepted here. An unknown name gives false.
    return !strcmp(name, "clientversion") && m_clientVersion.setString(*value ? value : kDefaultIdentification);
}

// Names must match exactly, in lower case. False stands for an unknown name as well as for a value
// that is still empty.
bool SshTransport::getStringPropUtf8(const char* name, StringBuffer& out) const {
    const struct {
        const char* name;
        const StringBuffer& value;
    } properties[] = {{"serverversion", m_serverVersion},
                      {"hostkeyfingerprint", m_exchange->hostKeyFingerprint()},
                      {"authbanner", m_banner},
                      {"lastdisconnectreason", m_disconnectReason}};
    CritSecExitor lock(this);
    out.clear();
    for (const auto& property : properties) {
        if (!strcmp(name, property.name)) out.append(property.value);
    }
    return out.getSize() > 0;
}

bool SshTransport::stringPropContainsUtf8(const char* name, const char* part) const {
    StringBuffer value;
    return getStringPropUtf8(name, value) && value.containsSubstring(part);
}

bool SshTransport::getLastDisconnectCode(unsigned int& code) const {
    CritSecExitor lock(this);
    // Filled in either case; only the result tells whether a disconnect was recorded.
    code = m_disconnectCode;
    return m_wasDisconnected;
}

void SshTransport::getCurrentAlgs(StringBuffer& cipher, StringBuffer& mac, StringBuffer& compression) const {
    CritSecExitor lock(this);
    // Describes the outgoing direction only. Entries that aren't chosen yet are null and read as
    // "none".
    const SshSuite& suite = m_exchange->choice().out;
    cipher.setString(suite.cipher ? suite.cipher->name : "none");
    mac.setString(suite.mac ? suite.mac->name : "none");
    compression.setString(suite.compression ? suite.compression->name : "none");
}

// ---- The session log ----

void SshTransport::toSessionLog(const char* prefix, const char* text, const char* suffix) {
    if (!m_keepsSessionLog || !prefix || !text || !suffix) return;
    CritSecExitor lock(this);
    m_sessionLog.append3(prefix, text, suffix);
    m_logsRunOfData = false;
}

// Writes a run of data and window messages as one line, that of its first message. The types 94,
// 93, 94, 96 leave two lines, for the first 94 and for 96.
void SshTransport::logMessage(const char* prefix, unsigned char type) {
    if (!m_keepsSessionLog) return;
    const bool isData = type >= SshMessage::kChannelWindowAdjust && type <= SshMessage::kChannelExtendedData;
    if (!isData || !m_logsRunOfData) toSessionLog(prefix, SshMessage::msgTypeName(type), "\r\n");
    // Must come after toSessionLog(), which resets the flag with each line it writes.
    m_logsRunOfData = isData;
}

void SshTransport::getSessionLog(StringBuffer& out) const {
    CritSecExitor lock(this);
    out.setString(m_sessionLog);
}

void SshTransport::clearSessionLog() {
    CritSecExitor lock(this);
    m_sessionLog.clear();
    m_logsRunOfData = false;
}

// ---- Connecting ----

static bool checkIdentification(const StringBuffer& text, LogBase& log) {
    // With the CR LF that beginSetup() appends this makes 255 bytes, the limit of RFC 4253.
    // Control characters are refused because a line end inside the text would split the
    // identification.
    constexpr unsigned int kLongest = 253;
    if (text.beginsWith("SSH-2.0-") && text.getSize() <= kLongest && !text.containsCharInRange(1, 0x1F) &&
        !text.containsChar(0x7F))
        return true;
    return failWith(log, "The client identifier must be one line of at most 253 bytes that begins with \"SSH-2.0-\".");
}

// Works once, and only before connecting. The reference to the outer transport is held until the
// destructor.
bool SshTransport::useTransportTunnel(SshTransport* outer) {
    if (!outer || m_outer || m_state != kNew) return false;
    // Created before the socket carrier is dropped, so that m_carrier stays usable if memory is
    // short.
    SshCarrier* const carrier = new (std::nothrow) ChannelCarrier(*outer);
    if (!carrier) return false;
    m_carrier.reset(carrier);
    outer->incRefCount();
    m_outer = outer;
    return true;
}

// Who gives a connect little time doesn't want to wait longer for a server that accepts and stays silent.
static unsigned int answerWaitMs(unsigned int idleTimeoutMs, int connectTimeoutMs) {
    const auto limit = static_cast<unsigned int>(std::max(connectTimeoutMs, 0));
    // Zero means no limit on either side. With 30,000 ms idle and 5,000 ms to connect the result
    // is 5,000; with no idle limit it is 5,000 too; without a connect timeout, or with a negative
    // one, the idle timeout stands.
    return limit && (limit < idleTimeoutMs || !idleTimeoutMs) ? limit : idleTimeoutMs;
}

bool SshTransport::sshConnect(_clsTcp& options, SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "sshConnect");
    params.initFlags();
    if (m_state != kNew) return failWith(log, "An SSH transport serves for one connection only.");
    // Settings are checked before the network is touched, so a refusal here has nothing to close.
    if (!checkIdentification(m_clientVersion, log) || !SshAlgorithms::check(m_preferences, log)) return false;
    const unsigned int maxWaitMs = answerWaitMs(m_idleTimeoutMs, options.m_connectTimeoutMs);
    const bool isReached =
        m_outer ? sshOpenChannel(maxWaitMs, params, log) : connectSocket(maxWaitMs, options, params, log);
    if (isReached && sshSetupConnection(maxWaitMs, params, log)) return true;
    // From here on a failure ends the transport, whether the host wasn't reached or the setup
    // failed; another attempt needs a new transport.
    forcefulClose(log);
    return false;
}

bool SshTransport::connectSocket(unsigned int maxWaitMs, _clsTcp& options, SocketParams& params, LogBase& log) {
    ZelvaneSocket& socket = m_carrier->socket();
    // Packets are gathered in the queue. A last segment that the system held back would only wait for a delayed ACK.
    socket.setNoDelay(true, log);
    StringBuffer address;
    int boundPort = 0;
    // SOCKS goes before an HTTP proxy if both are set, and a direct connection is made only
    // without either.
    if (options.get_SocksVersion() == 4)
        return SocksClient::socks4Connect(socket, m_host, m_port, maxWaitMs, options, address, params, log);
    if (options.get_SocksVersion() == 5)
        return SocksClient::socks5Connect(socket, m_host, m_port, maxWaitMs, options, address, boundPort, params, log);
    if (options.hasHttpProxy())
        return HttpProxyClient::httpProxyConnect(false, socket, m_host, m_port, maxWaitMs, options, params, log);
    return socket.connectSocket(m_host, m_port, options, params, log);
}

bool SshTransport::sshOpenChannel(unsigned int maxWaitMs, SocketParams& params, LogBase& log) {
    SshReadParams read;
    read.setIdleTimeoutMs(maxWaitMs);
    // The cast holds because this runs only with m_outer set, and useTransportTunnel() sets it
    // together with a ChannelCarrier.
    return static_cast<ChannelCarrier&>(*m_carrier).open(m_host.getString(), m_port, read, params, log);
}

// Our identification and our KEXINIT go in one write.
bool SshTransport::beginSetup(LogBase& log) {
    CritSecExitor lock(this);
    // The identification has to stand in the queue before start() puts the first packet behind it.
    if (m_state != kNew || !m_queue.append(m_clientVersion) || !m_queue.appendStr("\r\n")) return false;
    // Counts bytes, not messages, beginning with the identification. sendDisconnect() takes this
    // count as its mark.
    m_numQueued = m_queue.getSize();
    m_state = kUp;
    return m_exchange->start(log);
}

// Waits in two steps: for the server's identification within the caller's limit, then for the
// first key exchange within the transport's usual one. Afterwards it logs the outcome, notes the
// kind of fault for the caller, and tests the new keys with an IGNORE message.
bool SshTransport::sshSetupConnection(unsigned int maxWaitMs, SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "sshSetupConnection");
    Wait greeting(ReadUntilMatchSrc::toWaitMs(maxWaitMs), params, log);
    bool keyed = beginSetup(log) && await(greeting, [&] { return m_serverVersion.getSize() > 0; });
    if (keyed) {
        Wait exchange(*this, params, log);
        keyed = await(exchange, [&] { return m_exchange->numCompleted() > 0; });
    }
    {
        CritSecExitor lock(this);
        logSetup(params, maxWaitMs, log);
        // A bad signature goes first, since the connection may be closed as well by then. The
        // second case is a server that hangs up during the exchange without a disconnect message.
        if (m_exchange->sawBadSignature())
            m_setupFault = kBadHostSignature;
        else if (params.m_connectionClosed && !m_wasDisconnected && m_exchange->awaitsReply())
            m_setupFault = kClosedInExchange;
    }
    if (!keyed) {
        params.logSocketResults("keyExchange", log);
        return failWith(log, "Failed to set up the SSH connection.");
    }
    // Some connections break only when the first packet under the new keys arrives. Noticed here,
    // that counts as a failed setup and not as a failed login.
    if (sendIgnoreMsg(DataBuffer(), params, log)) return true;
    // If the connection is already down, its end has a reason of its own, and kLostAfterIgnore
    // isn't set.
    if (isUp()) return false;
    m_setupFault = kLostAfterIgnore;
    return failWith(log, "Lost connection after sending IGNORE.");
}

// Called with the lock held, after success as well as failure, and logs as much as was reached: a
// cause if no identification came, otherwise the version, and the algorithms once keys exist.
void SshTransport::logSetup(const SocketParams& params, unsigned int maxWaitMs, LogBase& log) const {
    if (m_serverVersion.getSize() == 0) {
        const StringBuffer& said = m_packetsIn->firstSkippedLine();
        StringBuffer cause;
        // Blames the silence only if no line at all came; a server that said something else before
        // the time ran out is quoted instead.
        if (said.getSize() == 0 && params.m_timedOut)
            cause.append_d("The server has accepted the connection, but sent nothing for %d milliseconds.",
                           static_cast<int>(maxWaitMs));
        else
            cause.append("The server has not identified itself as an SSH 2 server.");
        // Another kind of server, or one that says why it doesn't want us.
        if (said.getSize() > 0) cause.append2("  It has said: ", said.getString());
        // The cause may quote the server, so its control characters must not reach the log raw.
        SshMessage::logPeerText("cause", cause, log);
        return;
    }
    ZelvaneSocket::logWhyNothingCame(params, m_idleTimeoutMs, log);
    SshMessage::logPeerText("serverVersion", m_serverVersion, log);
    log.updateLastJsonData("serverVersion", m_serverVersion.getString());
    // Before a completed exchange there may be no chosen host key algorithm, and the last line
    // here dereferences it.
    if (m_exchange->numCompleted() == 0) return;
    m_exchange->choice().logTo(log);
    log.LogDataSb("hostKeyFingerprint", m_exchange->hostKeyFingerprint());
    log.updateLastJsonData("hostKeyAlg", m_exchange->choice().hostKey->name);
}

// ---- Logging in ----

bool SshTransport::sshAuthenticatePw(const char* login, const char* password, int& reason, SocketParams& params,
                                     LogBase& log, bool& changeRequested) {
    const bool ok = m_userAuth->byPassword(login, password, changeRequested, params, log);
    // Tells only success, 0, from failure, 1; details are in the log.
    reason = !ok;
    return ok;
}

bool SshTransport::sshAuthenticatePk(const char* login, const char* password, _zvPublicKey& key, int& reason,
                                     SocketParams& params, LogBase& log) {
    const bool ok = m_userAuth->byKey(login, password, key, params, log);
    reason = !ok;
    return ok;
}

bool SshTransport::startKeyboardAuth(const char* login, XString& xml, SocketParams& params, LogBase& log) {
    return m_userAuth->startKeyboard(login, xml, params, log);
}

bool SshTransport::continueKeyboardAuth(const XString& response, XString& xml, SocketParams& params, LogBase& log) {
    return m_userAuth->continueKeyboard(response, xml, params, log);
}

bool SshTransport::getAuthMethods(_clsTcp& options, StringBuffer& out, SocketParams& params, LogBase& log) {
    // The second connection is made only when this one has no list of methods to give.
    return m_userAuth->getLastMethods(out) || askAuthMethodsElsewhere(options, out, params, log);
}

// Asks under the name "anonymous" on a connection of its own, with the same host, tunnel,
// preferences and identification, so that the login on this connection isn't disturbed.
bool SshTransport::askAuthMethodsElsewhere(_clsTcp& options, StringBuffer& out, SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "secondConnection");
    const SshTransportRef second = SshTransportRef::create();
    if (!second || (m_outer && !second->useTransportTunnel(m_outer))) return false;
    second->m_host.setString(m_host);
    second->m_port = m_port;
    second->m_idleTimeoutMs = getIdleTimeoutMs();
    second->m_preferences = m_preferences;
    second->m_clientVersion.setString(m_clientVersion);
    // A fixed local port may still be in use by the first connection, so the system picks one
    // here. The caller's value is put back before the result is looked at.
    const int clientPort = std::exchange(options.m_clientPort, 0);
    const bool connected = second->sshConnect(options, params, log);
    options.m_clientPort = clientPort;
    if (!connected) return false;
    // One host name can lead to several servers, and the methods of another one would say nothing
    // about ours.
    if (!second->m_exchange->hostKey().equals(m_exchange->hostKey()))
        return failWith(log, "The second connection has reached a server with another host key.");
    if (!second->m_userAuth->askMethods("anonymous", out, params, log)) return false;
    // The farewell gets its own parameters so that a timeout in it doesn't show in the caller's,
    // whose question has been answered.
    SocketParams farewell(nullptr);
    second->sendDisconnect(farewell, log);
    return true;
}

// Sends one login request and waits for its answer. m_loginRequest holds the type of the request
// that is open and is 0 when none is, so only one can be on its way at a time.
bool SshTransport::exchangeLoginMessage(const DataBuffer& request, DataBuffer& reply, SocketParams& params,
                                        LogBase& log) {
    if (request.isIncomplete()) return failWith(log, "Out of memory.");
    Wait wait(*this, params, log);
    bool isSent = false;
    // Runs repeatedly during the wait: it first lets an older request finish, then queues this one
    // once, and is done when m_loginRequest is 0 again.
    const bool answered = await(wait, [&] {
        // The answer to a request that was given up comes first, and is dropped.
        if (m_loginRequest) return false;
        // True without isSent means that the login had already succeeded; nothing was queued then,
        // and the check after the wait reports it.
        if (isSent || m_isAuthenticated) return true;
        m_loginRequest = request.firstByte();
        queue(request);
        isSent = true;
        return false;
    });
    if (!answered) params.logSocketResults("userAuth", log);
    if (answered && !isSent) return failWith(log, "Already authenticated.");
    CritSecExitor lock(this);
    reply.takeData(m_loginReply);
    return answered;
}

const DataBuffer& SshTransport::getSessionId() const { return m_exchange->sessionId(); }

const char* SshTransport::chooseRsaSignature() const {
    CritSecExitor lock(this);
    // Without a list of signature algorithms from the server, its support for SHA-256 in the key
    // exchange is the only hint.
    if (!m_hasServerSigAlgs) return m_exchange->serverHasRsaSha256() ? "rsa-sha2-256" : "ssh-rsa";
    // The stronger one is tried first. A list with neither leads to "ssh-rsa".
    for (const char* name : {"rsa-sha2-512", "rsa-sha2-256"}) {
        if (SshMessage::listContains(m_serverSigAlgs, name)) return name;
    }
    return "ssh-rsa";
}

// ---- The connection as a whole ----

bool SshTransport::isConnected(LogBase& log) {
    // With m_recvNoMsgPeek set, the answer is the last known state, without a look at the network.
    if (isUp() && !log.m_recvNoMsgPeek) {
        SocketParams params(nullptr);
        LogNull quiet;
        Wait look(0, params, quiet);
        // The condition is never true and the wait is 0 ms, so this only takes in what has already
        // arrived, such as the server's close. Its timeout is expected and goes to neither the
        // caller nor the log.
        await(look, [] { return false; });
        if (!isUp()) log.LogError(m_endReason);
    }
    return isUp();
}

bool SshTransport::sendIgnoreMsg(const DataBuffer& data, SocketParams& params, LogBase& log) {
    DataBuffer message;
    SshMessage::pack_byte(SshMessage::kIgnore, message);
    SshMessage::pack_db(data, message);
    Wait wait(*this, params, log);
    // Empty data is fine and is what the setup sends. Data above the usual packet size is refused
    // before anything is queued.
    if (!message.isIncomplete() && data.getSize() <= SshChannel::kUsualPacket) {
        {
            // Held for the queueing only, not while flush() waits for the network.
            CritSecExitor lock(this);
            queue(message);
        }
        if (flush(wait)) return true;
    }
    return failWith(log, "Error sending IGNORE message");
}

bool SshTransport::reKey(SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "reKey");
    if (!m_isAuthenticated) return failWith(log, "New keys can be agreed on only after the login.");
    Wait wait(*this, params, log);
    unsigned int wanted = 0;
    return await(wait, [&] {
        if (!wanted) {
            // Fixed in the first pass, when `wanted` is still 0: after one completed exchange it
            // is 2. An exchange that is already running counts as the wanted one, so no second is
            // started.
            wanted = m_exchange->numCompleted() + 1;
            if (!m_exchange->isRunning() && !m_exchange->start(log)) end(kFailed, "Failed to start a key exchange.");
        }
        return m_exchange->numCompleted() >= wanted;
    });
}

// Keeps the connection attended until something other than a timeout ends the wait. The condition
// is never true; each round lasts up to about 24.8 days, and the loop then starts another.
void SshTransport::serve(SocketParams& params, LogBase& log) {
    do {
        Wait wait(UINT32_MAX / 2, params, log);
        await(wait, [] { return false; });
    } while (params.hasOnlyTimeout());
}

void SshTransport::sendDisconnect(SocketParams& params, LogBase& log) {
    constexpr unsigned int kByApplication = 11, kMostMs = 1000;
    DataBuffer message;
    SshMessage::pack_byte(SshMessage::kDisconnect, message);
    SshMessage::pack_uint32(kByApplication, message);
    SshMessage::pack_string("disconnect by application", message);
    SshMessage::pack_string("", message);
    uint64_t mark;
    {
        CritSecExitor lock(this);
        // A connection that is already down gets no farewell, and the caller sees no error.
        if (!isUp() || message.isIncomplete()) return;
        queue(message);
        // Read under the same lock as the queueing, so it marks the end of this very message and
        // later traffic doesn't prolong the wait.
        mark = m_numQueued;
    }
    Wait wait(kMostMs, params, log);
    // Limits the wait as a whole too, so a slow peer can't hold up the closing for long.
    wait.totalMs = kMostMs;
    await(wait, [&] { return hasLeft(mark, wait); });
}

// Ends the connection at once, without a disconnect message; sendDisconnect() has to come first if
// the server should get one.
void SshTransport::forcefulClose(LogBase&) {
    {
        CritSecExitor lock(this);
        end(kClosed, "The SSH connection has been closed.");
    }
    // Outside the lock, and after the end has been recorded with its reason.
    m_carrier->close();
}
