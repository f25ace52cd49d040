// Life, properties, the session, and what all requests share.
#include <algorithm>
#include <utility>

#include "ssh/sftp/ClsSFtpOperation.h"
#include "ssh/sftp/SFtpServerTraits.h"

ClsSFtp::ClsSFtp() : SshClientConnection("Connect_SFtp") {
    m_clsType = kClassId;
    m_downloadPerf.m_kind = PerformanceMon::kReceive;
    m_uploadPerf.m_kind = PerformanceMon::kSend;
}

ClsSFtp* ClsSFtp::createNewCls() { return new (std::nothrow) ClsSFtp; }

// While this destructor runs, virtual calls still reach this class's beforeDrop. In the base
// class's destructor they no longer would.
ClsSFtp::~ClsSFtp() { dropTransport(kLetGo); }

void ClsSFtp::dotNetDispose() {
    CritSecExitor lock(this);
    dropTransport(kLetGo);
}

// ---- Properties ----

void ClsSFtp::copyLocked(const XString& from, XString& to) const {
    // The lock is this object's, and guards whichever of the two strings is a member. The caller's
    // own string gets no protection from it.
    CritSecExitor lock(this);
    to.setFromUtf8(from.getUtf8());
}

void ClsSFtp::put_MaxPacketSize(int size) {
    // The channel was given its packet size when it was opened, so a later change couldn't reach
    // it.
    if (!m_isInitialized) SshClientConnection::put_MaxPacketSize(size);
}

void ClsSFtp::put_UploadChunkSize(int size) {
    if (size >= 1 && size <= 999999) m_uploadChunkSize = size;
}

int ClsSFtp::get_LastStatusCode() const {
    CritSecExitor lock(this);
    return static_cast<int>(m_channel.m_lastStatus.code);
}

void ClsSFtp::get_LastStatusMessage(XString& out) const {
    CritSecExitor lock(this);
    out.setFromSbUtf8(m_channel.m_lastStatus.message);
}

unsigned int ClsSFtp::get_XferByteCount() const {
    // Stops at the highest value instead of wrapping round: 5,000,000,000 bytes give
    // 4,294,967,295, not 705,032,704.
    return static_cast<unsigned int>(std::min<int64_t>(m_xferByteCount, UINT32_MAX));
}

void ClsSFtp::get_SyncedFiles(XString& out) const {
    copyLocked(m_syncedFiles, out);
    out.getUtf8Sb_rw().trimTrailingCRLFs();  // names may begin and end with blanks
}

// ---- The frame ----

ClsSFtp::Operation::Operation(ClsSFtp& sftp, const char* name, ProgressEvent* event)
    : Call(sftp, name, event), m_sftp(sftp), m_isNested(std::exchange(sftp.m_isWorking, true)) {
    // m_isNested now holds the flag's former value, so an operation begun inside another one finds
    // it true. The timeout is taken over here, so a change of the property counts from the next
    // operation on.
    sftp.m_channel.m_idleTimeoutMs = sftp.m_idleTimeoutMs;
}

ClsSFtp::Operation::~Operation() {
    // The old value is put back rather than false, because the outer operation is still at work
    // when a nested one ends. A dead transport is dropped only if it is still the current one, so
    // that a newer connection isn't lost with it.
    m_sftp.m_isWorking = m_isNested;
    if (transport && !transport->isUp() && m_sftp.transport().get() == transport.get())
        m_sftp.dropTransport(kCloseAtOnce);
}

bool ClsSFtp::Operation::isOutermost() {
    return !m_isNested || failWith(log, "An event handler can't talk to the server while another method does.");
}

bool ClsSFtp::Operation::isReady() {
    if (!isOutermost() || !m_sftp.checkConnected(*this)) return false;
    if (m_sftp.m_isInitialized) return true;
    log.LogError("Must first have an open SFTP channel (by calling InitializeSftp).");
    log.LogError("The InitializeSftp method must first be called successfully.");
    return failWith(log, "If InitializeSftp was called, make sure it returns a success status.");
}

bool ClsSFtp::Operation::beginsTransfer(bool byHandle) {
    // This check comes first, or a refused call from an event handler would reset the count of the
    // transfer that is running. By handle the rates aren't reset, so they carry on over several
    // calls.
    if (!isOutermost()) return false;
    m_sftp.m_xferByteCount = 0;
    if (!byHandle) m_sftp.resetRates(log);
    return isReady();
}

bool ClsSFtp::Operation::checkEmptyHandle(const XString& handle) {
    return !handle.isEmpty() ||
           failWith(log, "The handle you passed in is empty!  It's likely your previous call to OpenFile failed.");
}

void ClsSFtp::logCallHeader(Call& call) {
    if (call.transport) SshMessage::logPeerText("SshVersion", serverVersion(), call.log);
    call.log.LogDataLong("SftpVersion", m_protocolVersion);
}

// ---- Connecting ----

void ClsSFtp::beforeConnect(StringBuffer& host, int port) {
    constexpr int kFtpPort = 21;
    // This only warns. The connection is still tried, as an SSH server may listen on any port.
    if (port == kFtpPort) {
        LogContextExitor context(m_log, "warning");
        m_log.LogError("SFTP is a subsystem of SSH and requires connecting to an SSH server.");
        m_log.LogError("Connecting to an FTP server is incorrect.");
        m_log.LogError("The FTP protocol is unrelated to SSH.");
        m_log.LogError("Use the FTP class for an FTP server, or the port of the SSH server, which is mostly 22.");
    }
    if (host.beginsWith("sftp://")) host.replaceFirstOccurance("sftp://", "", false);
    host.replaceFirstOccurance("ftp://", "", false);
    // What was learned about the last server, and its failure to begin SFTP, mustn't be carried
    // over to the next.
    m_coZServer = false;
    m_initializeFailCode = 0;
    putText(XString(), m_initializeFailReason);
    // Servers give the same handles out again. But until now the records stay, or a read that was cut off would look
    // as if it had met the end.
    m_handleInfo.clear();
}

void ClsSFtp::beforeDrop(SshTransport&) {
    m_channel.close();
    m_isInitialized = false;
}

void ClsSFtp::Disconnect() {
    MethodCall call(*this, "Disconnect");
    dropTransport(kDisconnect);
}

void ClsSFtp::resetRates(LogBase& log) {
    m_downloadPerf.resetPerformanceMon(log);
    m_uploadPerf.resetPerformanceMon(log);
}

void ClsSFtp::checkUserAbortedAndDisconnect(SFtpIo io) {
    if (!io.isAborted() || !m_channel.isOpen()) return;
    io.log.LogInfo("The upload was aborted by an application callback.");
    m_channel.disconnect("disconnecting..", io.log);
    io.log.LogInfo("The application must reconnect and re-authenticate after aborting.");
}

StringBuffer ClsSFtp::serverVersion() const {
    XString text;
    get_ServerIdentifier(text);
    return text.getUtf8Sb();
}

SFtpServerTraits ClsSFtp::serverTraits() const { return {serverVersion(), m_coZServer, m_log}; }

// ---- Beginning SFTP ----

bool ClsSFtp::InitializeSftp(ProgressEvent* event) {
    Operation call(*this, "InitializeSftp", event);
    return call.ends(call.isOutermost() && initSftp(call));
}

bool ClsSFtp::initSftp(Operation& call) {
    LogContextExitor context(call.log, "initSftp");
    if (!checkConnected(call)) return false;
    if (!call.transport->isAuthenticated()) {
        return failWith(call.log,
                        "Not yet authenticated.  Call AuthenticatePw or AuthenticatePk prior to calling "
                        "InitialilzeSftp.  Make sure the authenticate method returns a success status.");
    }
    if (m_isInitialized) return failWith(call.log, "InitializeSftp was already called once for this connection.");
    limitPacketSize(call.log);

    SshTransport::OpenResult result;
    StringBuffer reason;
    const bool isOpen = m_channel.open(call.transport, m_maxPacketSize, result, reason, call.io());
    m_initializeFailCode = static_cast<int>(result.failCode);
    putText(XString(reason.getString()), m_initializeFailReason);
    // Only an agreed version makes the session usable. A channel that opened without one is closed
    // again, and as the flag stays false, InitializeSftp isn't turned away as called twice.
    m_isInitialized = isOpen && negotiateVersion(call.io());
    if (!m_isInitialized) m_channel.close();
    return m_isInitialized;
}

// The limits only lower the size: for a server that gets 32768, a setting of 16384 stays. They
// change the setting itself, and must do so before the channel is opened with it.
void ClsSFtp::limitPacketSize(LogBase& log) {
    const StringBuffer server = serverVersion();
    if (server.containsSubstring("VShell_3")) {
        log.LogInfo("Using 32K max download chunk size because of old VShell server limitations.");
        m_maxPacketSize = std::min<int>(m_maxPacketSize, 32768);
    } else if (server.containsSubstring("comForte")) {
        log.LogInfo("Using 24K max download chunk size...");
        m_maxPacketSize = std::min<int>(m_maxPacketSize, 24576);
    }
}

int ClsSFtp::highestAcceptableVersion(LogBase& log) const {
    // ForceV3 is on by default, so the server's name is looked at only after the caller has turned
    // it off.
    if (m_forceV3) {
        log.LogInfo("Using SFTP v3 because of ForceV3 property.");
        return 3;
    }
    const StringBuffer server = serverVersion();
    for (const char* name :
         {"SSH-2.0-VShell_0", "SSH-2.0-VShell_1", "SSH-2.0-VShell_2", "mod_sftp", "SSH-2.0-Maverick_SSHD"}) {
        if (!server.containsSubstring(name)) continue;
        log.LogInfo("Using SFTP v3 for VShell, mod_sftp, and Maverick servers...");
        return 3;
    }
    return 6;
}

bool ClsSFtp::negotiateVersion(SFtpIo io) {
    const int offered = highestAcceptableVersion(io.log);
    io.log.LogDataLong("highestAcceptableSftpProtocolVersion", offered);
    // The first packet carries the version where other requests have their id. The same holds for
    // the answer, which is why reply.id is read as a version below.
    SshMessage::pack_uint32(offered, m_channel.beginInit());
    if (!m_channel.sendRequests(io)) return failWith(io.log, "Failed to send FXP_INIT");
    Reply reply;
    if (!m_channel.readPacket(reply, io) ||
        (reply.type != SFtpChannel::kVersion && !reply.isUnexpected("Unexpected response.", io.log)))
        return m_channel.disconnect("Failed to receive FXP_INIT reply", io.log);

    // A version of 2 is worked with as 3, the lowest that is spoken here. The upper bound below
    // keeps a huge number from becoming negative as an int.
    if (reply.id < 3) {
        io.log.LogDataUint32("protocolVersionFromServer", reply.id);
        io.log.LogInfo("Server indicated a version less than 3.  Forcing version to 3.");
    }
    // A server that states a higher one than was offered may well speak it.
    m_protocolVersion = static_cast<int>(std::clamp<unsigned int>(reply.id, 3, INT32_MAX));
    io.log.LogDataLong("fxpVersion", m_protocolVersion);
    readExtensions(reply.fields, io.log);
    m_channel.logStderr(io.log);
    return true;
}

void ClsSFtp::readExtensions(SshBytes bytes, LogBase& log) {
    SshMessage::Reader fields(bytes);
    // The extensions are pairs of name and data up to the end of the packet. One that can't be
    // parsed ends the reading but not the session, and those before it keep their effect.
    for (StringBuffer name, data; !fields.atEnd();) {
        if (!fields.parseString(name) || name.getSize() == 0) {
            log.LogError("Unable to parse extension name.");
            return;
        }
        SshMessage::logPeerText("extensionName", name, log);
        if (!fields.parseString(data)) return;
        SshMessage::logPeerText("extensionData", data, log);
        // This replaces the caller's FilenameCharset, and paths packed from now on are encoded in
        // it.
        if (name.equalsIgnoreCase("filename-charset")) m_filenameCharset.setFromSbUtf8(data);
    }
}

// ---- Requests ----

void ClsSFtp::packHandleOrFilename(const Target& target, DataBuffer& out) {
    DataBuffer bytes;
    if (target.isHandle) {
        // Handles are shown to callers in hex, and go back to the server as the bytes it gave out.
        target.name.getUtf8Sb().hexStringToBinary(bytes);
    } else {
        m_requestPaths.append2(m_requestPaths.getSize() ? " and " : "", target.name.getUtf8());
        // The failure is noted in the packet, since this method has no result of its own.
        if (!SshMessage::encodePath(target.name, m_filenameCharset.getUtf8(), bytes)) out.fail();
    }
    SshMessage::pack_db(bytes, out);
}

DataBuffer& ClsSFtp::beginRequest(SFtpChannel::Type type, const Target& target) {
    // The channel's own buffer is returned with its first field packed, and the caller appends the
    // rest. The old paths must be cleared before the target is packed, because packing adds to
    // them.
    DataBuffer& request = m_channel.beginRequest(type, m_requestId);
    m_requestPaths.clear();
    packHandleOrFilename(target, request);
    return request;
}

bool ClsSFtp::exchange(Reply& reply, const char* failure, SFtpIo io) {
    // A failure to send just returns false. Once the request is out, a missing reply leaves it
    // unknown whether the server has acted, so the channel is disconnected.
    return m_channel.sendRequests(io) &&
           (m_channel.readReply(m_requestId, reply, io) || m_channel.disconnect(failure, io.log));
}

// A quiet caller logs the refusal himself, if it matters.
bool ClsSFtp::readStatusResponse(const char* requestName, SFtpIo io) {
    Reply reply;
    if (!exchange(reply, "Failed to read expected status response, disconnecting...", io)) return false;
    // The kinds of failure differ: an answer of another type breaks the protocol, while a status
    // other than kOk is an ordinary refusal, after which the session goes on.
    if (reply.type != SFtpChannel::kStatus) return reply.isUnexpected("Expected status response.", io.log);
    if (m_channel.m_lastStatus.code == SFtpChannel::kOk) return true;
    if (!io.quiet) logRefusal(requestName, io.log);
    return false;
}

void ClsSFtp::logRefusal(const char* requestName, LogBase& log) const {
    m_channel.m_lastStatus.logTo(requestName, log);
    if (m_requestPaths.getSize()) SshMessage::logPeerText("failedPath", m_requestPaths, log);
}

bool ClsSFtp::isExpected(const Reply& reply, SFtpChannel::Type type, const char* requestName, LogBase& log) const {
    // Meant for requests whose good answer isn't a status. A status in its place counts as a
    // refusal whatever its code, and is logged with the paths of the request.
    if (reply.type == type) return true;
    if (reply.type != SFtpChannel::kStatus) return reply.isUnexpected("Unexpected response.", log);
    logRefusal(requestName, log);
    return false;
}
