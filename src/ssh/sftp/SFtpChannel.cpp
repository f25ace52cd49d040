/*
 * Carries SFTP packets over one SSH channel. Outgoing requests gather in a single buffer:
 * beginning one completes the one before it, the caller appends the fields, and sendRequests fills
 * in the last length and sends the lot. Incoming bytes pile up in m_pendingBytes until a whole
 * packet is there, which readPacket cuts off and readReply matches by request id. The channel has
 * to be opened first, and closing it drops bytes not yet read. When packet boundaries are lost in
 * either direction, the connection is ended.
 */
#include "ssh/sftp/SFtpChannel.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/progress/SocketParams.h"
#include "crypto/ByteOrder.h"

static constexpr unsigned int kLengthSize = 4, kLongestPacket = 4000000;

// An abort sticks: once params.m_aborted is set, spAbortCheck isn't asked again.
bool SFtpIo::isAborted() {
    if (!params.m_aborted) params.m_aborted = params.spAbortCheck(log);
    return params.m_aborted;
}

void SFtpIo::note(const char* name, const XString& value) const {
    if (!quiet) log.LogDataX(name, value);
}

void SFtpIo::info(const char* text) const {
    if (!quiet) log.LogInfo(text);
}

// ---- Names and statuses ----

const char* SFtpChannel::fxpMsgName(int type) {
    // The index is the packet type, so the order must not change. Type 20 is a gap, and entry 0
    // serves types that fit nowhere.
    static constexpr const char* kRequests[] = {
        "UNKNOWN",          "SSH_FXP_INIT",     "SSH_FXP_VERSION", "SSH_FXP_OPEN",   "SSH_FXP_CLOSE",
        "SSH_FXP_READ",     "SSH_FXP_WRITE",    "SSH_FXP_LSTAT",   "SSH_FXP_FSTAT",  "SSH_FXP_SETSTAT",
        "SSH_FXP_FSETSTAT", "SSH_FXP_OPENDIR",  "SSH_FXP_READDIR", "SSH_FXP_REMOVE", "SSH_FXP_MKDIR",
        "SSH_FXP_RMDIR",    "SSH_FXP_REALPATH", "SSH_FXP_STAT",    "SSH_FXP_RENAME", "SSH_FXP_READLINK",
        "UNKNOWN",          "SSH_FXP_LINK",     "SSH_FXP_BLOCK",   "SSH_FXP_UNBLOCK"};
    static constexpr const char* kReplies[] = {"SSH_FXP_STATUS", "SSH_FXP_HANDLE", "SSH_FXP_DATA", "SSH_FXP_NAME",
                                               "SSH_FXP_ATTRS"};
    // Replies are numbered from 101, so type 103 gives index 2, SSH_FXP_DATA.
    if (type >= kStatus && type <= kAttrs) return kReplies[type - kStatus];
    if (type == kExtended) return "SSH_FXP_EXTENDED";
    if (type == kExtendedReply) return "SSH_FXP_EXTENDED_REPLY";
    return kRequests[type >= kInit && type <= kUnblock ? type : 0];
}

void SFtpChannel::Status::logTo(const char* requestName, LogBase& log) const {
    static constexpr const char* kNames[] = {"OK",
                                             "EOF",
                                             "NO_SUCH_FILE",
                                             "PERMISSION_DENIED",
                                             "FAILURE",
                                             "BAD_MESSAGE",
                                             "NO_CONNECTION",
                                             "CONNECTION_LOST",
                                             "OP_UNSUPPORTED",
                                             "INVALID_HANDLE",
                                             "NO_SUCH_PATH",
                                             "FILE_ALREADY_EXISTS",
                                             "WRITE_PROTECT",
                                             "NO_MEDIA",
                                             "NO_SPACE_ON_FILESYSTEM",
                                             "QUOTA_EXCEEDED",
                                             "UNKNOWN_PRINCIPAL",
                                             "LOCK_CONFLICT",
                                             "DIR_NOT_EMPTY",
                                             "NOT_A_DIRECTORY",
                                             "INVALID_FILENAME",
                                             "LINK_LOOP",
                                             "CANNOT_DELETE",
                                             "INVALID_PARAMETER",
                                             "FILE_IS_A_DIRECTORY",
                                             "BYTE_RANGE_LOCK_CONFLICT",
                                             "BYTE_RANGE_LOCK_REFUSED",
                                             "DELETE_PENDING",
                                             "FILE_CORRUPT",
                                             "OWNER_INVALID",
                                             "GROUP_INVALID",
                                             "NO_MATCHING_BYTE_RANGE_LOCK"};
    LogContextExitor context(log, "statusResponseFromServer");
    log.LogData("request", requestName);
    StringBuffer name;
    // Code 3 becomes SSH_FX_PERMISSION_DENIED, while a code past the table, such as 40, is logged
    // as its number and never used as an index.
    if (code != kOk && code < std::size(kNames))
        name.append2("SSH_FX_", kNames[code]);
    else
        name.append(code);
    log.LogDataSb("statusCode", name);
    if (code == kNoSuchFile && !message.containsSubstring("is not extractable")) {
        log.LogInfo(
            "Note: If the SSH/SFTP server is NOT Windows, then the remote filesystem is most likely case-sensitive.  "
            "If there is a difference in case, you will get this error.");
    }
    SshMessage::logPeerText("statusMessage", message, log);
    StringBuffer cause("The server has answered: ");
    cause.append(message.getSize() ? message : name);
    if (code == kFailure && !strcmp(requestName, "SSH_FXP_WRITE")) cause.append(".  Its disk may be full.");
    SshMessage::logPeerText("cause", cause, log);
}

SFtpChannel::Status SFtpChannel::Reply::status() const {
    Status result;
    SshMessage::Reader reader(fields);
    // A reply too short for a code counts as kBadMessage, not as success. A missing message is no
    // error, since the code alone is enough.
    if (reader.parseUint32(result.code))
        reader.parseString(result.message);
    else
        result.code = kBadMessage;
    return result;
}

bool SFtpChannel::Reply::isUnexpected(const char* text, LogBase& log) const {
    log.LogError(text);
    log.LogData("fxpMsgType", fxpMsgName(type));
    return false;
}

// ---- The channel ----

bool SFtpChannel::open(const SshTransportRef& transport, unsigned int maxPacket, SshTransport::OpenResult& result,
                       StringBuffer& failReason, SFtpIo io) {
    // An earlier channel has to be released before its transport and number are overwritten below.
    close();
    SshChannel* const channel = SshChannel::createNewObject();
    if (channel) {
        channel->m_maxPacket = maxPacket;
        channel->m_isSftp = true;
    }
    SshReadParams read;
    read.setIdleTimeoutMs(m_idleTimeoutMs);
    if (!transport->openChannel(channel, result, failReason, read, io.params, io.log)) return false;
    // Set only once the channel is open, so a failed opening leaves nothing to release. If the
    // subsystem request then fails, the channel stays held until close.
    m_transport = transport;
    m_channelNum = result.channelNum;
    io.log.LogInfo("Session channel successfully opened.");
    io.log.LogDataLong("channelNum", m_channelNum);
    return transport->sendReqSubsystem(m_channelNum, "sftp", read, io.params, io.log);
}

// Does no harm when nothing is open. Bytes left from the old channel have to go, or they would be
// read as the beginning of the next one's first packet.
void SFtpChannel::close() {
    if (m_transport) m_transport->releaseChannel(m_channelNum);
    m_transport = {};
    m_hasSeenPacket = false;
    m_pendingBytes.clear();
    ++m_numChanges;
}

void SFtpChannel::logStderr(LogBase& log) {
    DataBuffer bytes;
    if (m_transport) m_transport->takeStderr(m_channelNum, bytes);
    if (!bytes.empty()) log.LogDataQP2("extendedDataReceived", bytes.getData2(), bytes.getSize());
}

bool SFtpChannel::disconnect(const char* why, LogBase& log) {
    log.LogError(why);
    // Has to come before close, which lets go of the transport.
    if (m_transport) m_transport->forcefulClose(log);
    close();
    return false;
}

void SFtpChannel::toSessionLog(const char* prefix, const char* text) {
    if (m_transport) m_transport->toSessionLog(prefix, text, "\r\n");
}

// ---- Sending ----

void SFtpChannel::endPacket() {
    // The length field doesn't count itself: a packet of 13 bytes gets 9. With no packet begun the
    // size is 0 and nothing is stored, so a repeated call changes nothing.
    const unsigned int size = m_sendBuf.getSize() - m_packetStart;
    if (size >= kLengthSize) storeBe32(m_sendBuf.getData2() + m_packetStart, size - kLengthSize);
    m_packetStart = m_sendBuf.getSize();
}

DataBuffer& SFtpChannel::beginPacket(Type type) {
    endPacket();
    if (type != kRead) toSessionLog("SFTP> Sending ", fxpMsgName(type));
    // Holds the place of the length, which endPacket fills in once the fields are there.
    SshMessage::pack_uint32(0, m_sendBuf);
    SshMessage::pack_byte(type, m_sendBuf);
    return m_sendBuf;
}

DataBuffer& SFtpChannel::beginInit() { return beginPacket(kInit); }

DataBuffer& SFtpChannel::beginRequest(Type type, unsigned int& id) {
    // The types listed here leave m_numChanges alone; others, open and close included, raise it as
    // soon as they are begun, before it is known whether they succeed.
    constexpr Type kQuestions[] = {kRead, kStat, kLstat, kFstat, kOpenDir, kReadDir, kRealPath, kReadLink};
    const bool onlyAsks = std::find(std::begin(kQuestions), std::end(kQuestions), type) != std::end(kQuestions);
    if (!onlyAsks) ++m_numChanges;
    id = m_nextRequestId++;
    SshMessage::pack_uint32(id, beginPacket(type));
    return m_sendBuf;
}

// Takes off only the packet begun last: with 100 bytes and m_packetStart at 60, 40 go and the
// requests before them stay.
void SFtpChannel::cancelRequest() { m_sendBuf.shorten(m_sendBuf.getSize() - m_packetStart); }

void SFtpChannel::discardRequests() {
    m_sendBuf.clear();
    m_packetStart = 0;
}

bool SFtpChannel::sendRequests(SFtpIo io) {
    endPacket();
    const unsigned int size = m_sendBuf.getSize();
    SshReadParams read;
    read.setIdleTimeoutMs(m_idleTimeoutMs);
    bool sent = size == 0;
    // One request that couldn't be packed holds back everything waiting in the buffer.
    if (m_sendBuf.isIncomplete())
        sent = failWith(io.log, "Failed to make the request. Does FilenameCharset have all characters of the name?");
    else if (size > 0 && m_transport)
        sent = m_transport->channelSendData2(m_channelNum, m_sendBuf.getData2(), size, read, io.params, io.log);
    // The buffer is emptied whatever the outcome, so a retry has to build its requests again.
    discardRequests();
    if (sent) return true;
    toSessionLog("SFTP! ", "Send Failed.");
    // If 60 of 100 bytes went out, the server would take the start of the next request for the
    // missing 40, so the connection is given up. With none or all of them taken the boundary is
    // intact, and the result is just false.
    return read.m_numTaken > 0 && read.m_numTaken < size &&
           disconnect("Only a part of a request was sent, disconnecting...", io.log);
}

void SFtpChannel::sendAndForget() {
    // With fresh params, an abort or error noted in the caller's doesn't carry over to this send,
    // and its outcome is dropped.
    SocketParams params(nullptr);
    LogNull quiet;
    sendRequests({params, quiet, true});
}

// ---- Reading ----

bool SFtpChannel::hasWholePacket() const {
    // The size is tested first, which keeps the load in bounds and the unsigned subtraction from
    // wrapping. A length of 9 needs 13 bytes in all.
    return m_pendingBytes.size() >= kLengthSize &&
           loadBe32(m_pendingBytes.data()) <= m_pendingBytes.size() - kLengthSize;
}

static const char* readFailure(const SocketParams& params) {
    // The order matters when several flags are set: a lost connection is named before an abort or
    // a timeout.
    if (params.m_connectionClosed || params.m_fatalError) return "Socket connection lost, channel closed.";
    if (params.m_aborted) return "SSH read aborted by app.";
    return params.m_timedOut ? "SSH read timed out (IdleTimeoutMs)." : "SSH read failed...";
}

bool SFtpChannel::receiveMore(SFtpIo io) {
    if (!m_transport) return failWith(io.log, "Cannot read SFTP packets, no connection.");
    SshReadParams read;
    read.setIdleTimeoutMs(m_idleTimeoutMs);
    // New bytes go behind an incomplete packet, so one packet may arrive over several calls.
    read.m_target = &m_pendingBytes.tail();
    if (!m_transport->readChannelData2(m_channelNum, true, read, io.params, io.log)) {
        unsigned int code;
        const bool wasDisconnected = m_transport->getLastDisconnectCode(code);
        return failWith(io.log, wasDisconnected ? "Received SSH disconnect." : readFailure(io.params));
    }

    if (read.m_eof) io.log.LogInfo("Received EOF..");
    if (read.m_closed) io.log.LogInfo("Received Close");
    if (read.m_channelGone) io.log.LogError("Channel no longer exists.");
    // An exit status before the first packet means that no SFTP session came about. Later on it
    // doesn't end the reading by itself.
    const bool endedAtOnce = read.m_exitStatusReceived && !m_hasSeenPacket;
    if (endedAtOnce) io.log.LogInfo("Received exit-status before SFTP initialization.  Very strange.");
    if (read.m_exitStatus) io.log.LogDataUint32("exitStatus", read.m_exitStatus);
    io.params.m_sshChannelClosed = read.m_eof || read.m_closed || read.m_channelGone || endedAtOnce;
    if (io.params.m_sshChannelClosed) logStderr(io.log);
    return !io.params.m_sshChannelClosed;
}

bool SFtpChannel::readPacket(Reply& reply, SFtpIo io) {
    constexpr unsigned int kMostLogged = 256;
    for (;;) {
        // Tested before waiting for the rest: text such as "Welc" reads as a length of 1466264675,
        // and the loop would go on waiting for bytes that never come.
        if (m_pendingBytes.size() >= kLengthSize && loadBe32(m_pendingBytes.data()) > kLongestPacket) {
            SshMessage::logPeerText("received", {m_pendingBytes.data(), std::min(m_pendingBytes.size(), kMostLogged)},
                                    io.log);
            return disconnect("This is no SFTP packet. Does a login script of the account print something?", io.log);
        }
        if (hasWholePacket()) break;
        if (receiveMore(io)) continue;
        constexpr char kFailure[] = "Failed to read expected SFTP packet.";
        toSessionLog("SFTP! ", kFailure);
        return failWith(io.log, kFailure);
    }
    SshMessage::Reader packet({m_pendingBytes.data() + kLengthSize, loadBe32(m_pendingBytes.data())});
    // The packet is taken off before its fields are checked, so a malformed one is skipped whole
    // and the next read starts at a boundary.
    m_pendingBytes.consume(kLengthSize + packet.rest().size);
    m_hasSeenPacket = true;
    const bool hasType = packet.parseByte(reply.type);
    // A version packet carries no request id; its version number ends up in reply.id. Other
    // packets without an id are rejected.
    if (!packet.parseUint32(reply.id) && !(hasType && reply.type == kVersion)) {
        constexpr char kTooSmall[] = "Incoming message size is too small.";
        toSessionLog("SFTP! ", kTooSmall);
        return reply.isUnexpected(kTooSmall, io.log);
    }
    reply.fields = packet.rest();
    if (reply.type != kData) toSessionLog("SFTP< Received ", fxpMsgName(reply.type));
    return true;
}

bool SFtpChannel::readReply(unsigned int id, Reply& reply, SFtpIo io) {
    // Replies with other ids are dropped on the way, so a caller can't come back for them later.
    do {
        if (!readPacket(reply, io)) return false;
    } while (reply.id != id);
    // A handle or data reply leaves the earlier status in place, so m_lastStatus belongs to the
    // last status reply, which needn't be that of the last request.
    if (reply.type == kStatus) m_lastStatus = reply.status();
    return true;
}
