#include <zelvane/ZvSettings.h>

#include <algorithm>
#include <utility>

#include "core/base/MethodCall.h"
#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "net/tcp/ZelvaneSocket.h"
#include "objects/ClsSecureString.h"
#include "ssh/auth/SshCall.h"
#include "ssh/client/ClsSsh.h"
#include "ssh/keys/ClsSshKey.h"

// ---- Properties ----

void SshClientConnection::getText(const StringBuffer& field, XString& out) const {
    CritSecExitor lock(&m_fieldLock);
    out.setFromSbUtf8(field);
}

void SshClientConnection::putText(const XString& text, StringBuffer& field) {
    CritSecExitor lock(&m_fieldLock);
    field.setString(text.getUtf8());
}

SshTransportRef SshClientConnection::transport() const {
    CritSecExitor lock(&m_fieldLock);
    return m_transport;
}

void SshClientConnection::put_MaxPacketSize(int size) { m_maxPacketSize = std::max(size, 256); }

void SshClientConnection::put_IdleTimeoutMs(int ms) {
    m_idleTimeoutMs = std::max(ms, 0);
    if (const SshTransportRef live = transport()) live->setIdleTimeoutMs(m_idleTimeoutMs);
}

void SshClientConnection::put_KeepSessionLog(bool keep) {
    m_keepSessionLog = keep;
    if (const SshTransportRef live = transport()) live->setKeepSessionLog(keep);
}

void SshClientConnection::put_SoSndBuf(int size) {
    MethodCall call(*this, "SoSndBuf");
    _clsTcp::put_SoSndBuf(size);
    if (const SshTransportRef live = transport()) live->getUnderlyingZelvaneSocket2()->setSoSndBuf(m_soSndBuf, m_log);
}

void SshClientConnection::put_SoRcvBuf(int size) {
    MethodCall call(*this, "SoRcvBuf");
    _clsTcp::put_SoRcvBuf(size);
    if (const SshTransportRef live = transport()) live->getUnderlyingZelvaneSocket2()->setSoRcvBuf(m_soRcvBuf, m_log);
}

void SshClientConnection::put_BandwidthThrottleUp(int limit) {
    CritSecExitor lock(this);
    m_bandwidthThrottleUp = limit;
    if (const SshTransportRef live = transport()) live->getUnderlyingZelvaneSocket2()->setMaxSendBandwidth(limit);
}

void SshClientConnection::put_BandwidthThrottleDown(int limit) {
    CritSecExitor lock(this);
    m_bandwidthThrottleDown = limit;
    if (const SshTransportRef live = transport()) live->getUnderlyingZelvaneSocket2()->setMaxRecvBandwidth(limit);
}

void SshClientConnection::get_HostKeyFingerprint(XString& out) const {
    StringBuffer& text = emptiedText(out);
    if (const SshTransportRef live = transport()) live->getStringPropUtf8("hostkeyfingerprint", text);
}

int SshClientConnection::get_DisconnectCode() const {
    CritSecExitor lock(&m_fieldLock);
    unsigned int code = m_disconnectCode;
    if (m_transport) m_transport->getLastDisconnectCode(code);
    return static_cast<int>(code);
}

void SshClientConnection::get_DisconnectReason(XString& out) const {
    CritSecExitor lock(&m_fieldLock);
    if (!m_transport) return getText(m_disconnectReason, out);
    m_transport->getStringPropUtf8("lastdisconnectreason", emptiedText(out));
}

void SshClientConnection::get_SessionLog(XString& out) const {
    CritSecExitor lock(&m_fieldLock);
    if (!m_transport) return getText(m_prevSessionLog, out);
    m_transport->getSessionLog(emptiedText(out));
}

void SshClientConnection::ClearSessionLog() {
    CritSecExitor lock(&m_fieldLock);
    m_prevSessionLog.clear();
    if (m_transport) m_transport->clearSessionLog();
}

bool SshClientConnection::get_IsConnected() const {
    const SshTransportRef live = transport();
    LogNull quiet;
    quiet.m_recvNoMsgPeek = m_log.m_recvNoMsgPeek;
    return live && live->isConnected(quiet);
}

// ---- For the classes ----

SshReadParams SshClientConnection::readParams() const {
    SshReadParams read;
    read.setIdleTimeoutMs(m_idleTimeoutMs);
    return read;
}

void SshClientConnection::logNotConnected(LogBase& log) {
    log.LogError("Must first connect to the SSH server.");
    log.LogError("If there was a connection, it has been lost: connect and log in again.");
}

bool SshClientConnection::checkConnected(Call& call) {
    if (!call.transport) logNotConnected(call.log);
    return static_cast<bool>(call.transport);
}

bool SshClientConnection::checkAuthenticated(Call& call) {
    return checkConnected(call) &&
           (call.transport->isAuthenticated() || failWith(call.log, "Must first authenticate with the SSH server."));
}

void SshClientConnection::dropTransport(Farewell farewell) {
    const SshTransportRef dropped = transport();
    if (!dropped) return;
    beforeDrop(*dropped.get());
    constexpr int kOurReferences = 2;  // m_transport and `dropped`
    const bool disconnects =
        farewell == kDisconnect || (farewell == kDisconnectIfLast && dropped->getRefCount() == kOurReferences);
    SocketParams params(nullptr);
    LogNull quiet;
    if (disconnects) dropped->sendDisconnect(params, quiet);
    if (disconnects || farewell == kCloseAtOnce) dropped->forcefulClose(quiet);

    CritSecExitor lock(&m_fieldLock);
    dropped->getSessionLog(m_prevSessionLog);
    dropped->getLastDisconnectCode(m_disconnectCode);
    dropped->getStringPropUtf8("lastdisconnectreason", m_disconnectReason);
    m_transport = {};
}

// ---- Connecting ----

bool SshClientConnection::Connect(const XString& host, int port, ProgressEvent* event) {
    Call call(*this, m_connectContext, event);
    return call.ends(connect(call, nullptr, host, port));
}

bool SshClientConnection::ConnectThroughSsh(ClsSsh& ssh, const XString& host, int port, ProgressEvent* event) {
    Call call(*this, strcmp(m_connectContext, "Connect") ? m_connectContext : "ConnectThroughSsh", event);
    // Without its jump host, a private name would mean some other computer, and that would get the password.
    const SshTransportRef outer = ssh.m_hasTriedToConnect ? ssh.getSshTransport(call.log) : SshTransportRef();
    if (!outer && ssh.m_hasTriedToConnect) {
        dropTransport(kLetGo);
        return call.ends(false);
    }
    if (outer && call.log.m_verboseLogging) call.log.LogInfo("Connecting through SSH...");
    return call.ends(connect(call, outer.get(), host, port));
}

bool SshClientConnection::connect(Call& call, SshTransport* outer, const XString& hostname, int port) {
    constexpr int kDefaultPort = 22, kMostPauses = 3, kPauseMs = 500;
    m_hasTriedToConnect = true;
    call.transport = {};
    dropTransport(kDisconnectIfLast);
    putText(XString(), m_serverIdentifier);
    call.log.m_recvNoMsgPeek |= call.log.hasOption("NoMsgPeek");

    StringBuffer host(hostname.getUtf8());
    host.trim2();
    if (port == 0) port = kDefaultPort;
    call.log.LogDataSb("hostname", host);
    call.log.LogDataLong("port", port);
    beforeConnect(host, port);

    bool hasChangedSettings = false, avoidsRsaSha2 = false;
    for (int numPauses = 0;;) {
        Retry retry = kNoRetry;
        if (connectInner(call, outer, host, port, avoidsRsaSha2, retry)) return true;
        if (retry == kAfterPause && !outer && numPauses < kMostPauses) {
            Psdk::sleepMsPm(kPauseMs, call.params.m_progressMonitor, call.log);
            ++numPauses;
        } else if (retry == kWithOtherSettings && !hasChangedSettings) {
            hasChangedSettings = true;
        } else if (retry == kWithoutRsaSha2 && !avoidsRsaSha2) {
            avoidsRsaSha2 = true;
        } else {
            return false;
        }
        if (call.params.spAbortCheck(call.log)) return false;
    }
}

void SshClientConnection::configure(SshTransport& transport, bool ownsSocket) {
    CritSecExitor lock(&m_fieldLock);
    transport.setKeepSessionLog(m_keepSessionLog);
    transport.setIdleTimeoutMs(m_idleTimeoutMs);
    transport.setStringPropUtf8("forcecipher", m_forceCipher.getString());
    transport.setStringPropUtf8("clientversion", m_clientIdentifier.getString());
    SshPreferences& preferences = transport.preferences();
    preferences.compression = m_enableCompression;
    preferences.prefersDss = !m_hostKeyRsa;
    preferences.oldGroupRequest = m_log.hasOption("KEX_DH_GEX_REQUEST_OLD");

    ZelvaneSocket& socket = *transport.getUnderlyingZelvaneSocket2();
    if (m_bandwidthThrottleUp) socket.setMaxSendBandwidth(m_bandwidthThrottleUp);
    if (m_bandwidthThrottleDown) socket.setMaxRecvBandwidth(m_bandwidthThrottleDown);
    if (!ownsSocket) return;
    if (m_soSndBuf) socket.setSoSndBuf(m_soSndBuf, m_log);
    if (m_soRcvBuf) socket.setSoRcvBuf(m_soRcvBuf, m_log);
    socket.setBulkSendBehavior(ZvSettings::m_defaultBulkSendBehavior, false);
}

bool SshClientConnection::connectInner(Call& call, SshTransport* outer, const StringBuffer& host, int port,
                                       bool avoidsRsaSha2, Retry& retry) {
    LogContextExitor context(call.log, "connectInner");
    const SshTransportRef fresh = SshTransportRef::create();
    if (!fresh || (outer && !fresh->useTransportTunnel(outer)))
        return failWith(call.log, "Failed to allocate memory for SSH transport");
    configure(*fresh.get(), !outer);
    fresh->preferences().avoidsRsaSha2 = avoidsRsaSha2;
    fresh->setHostnameUtf8(host.getString());
    fresh->setPort(port);

    const bool isSetUp = fresh->sshConnect(*this, call.params, call.log);
    m_connectFailReason = call.params.m_connectFailReason;
    const bool ok =
        isSetUp && (fresh->isConnected(call.log) || failWith(call.log, "Lost connection after sending IGNORE."));
    {
        CritSecExitor lock(&m_fieldLock);
        m_transport = fresh;
        if (ok) fresh->getStringPropUtf8("serverversion", m_serverIdentifier);
    }
    if (ok) {
        StringBuffer cipher, mac, compression;
        fresh->getCurrentAlgs(cipher, mac, compression);
        m_isCompressed = !compression.equals("none");
        fresh->getUnderlyingZelvaneSocket2()->logSocketOptions(call.log);
        return true;
    }
    if (!call.params.m_aborted)
        retry = adviseRetry(*fresh.get(), isSetUp ? SshTransport::kLostAfterIgnore : fresh->getSetupFault());
    dropTransport(kCloseAtOnce);
    return false;
}

// Changes the setting that the server may have failed over, for this object's later connects too.
SshClientConnection::Retry SshClientConnection::adviseRetry(const SshTransport& failed,
                                                            SshTransport::SetupFault fault) {
    if (fault == SshTransport::kClosedInExchange && !m_hostKeyRsa.exchange(true)) return kWithOtherSettings;
    // Up to 2022.83 it offers RSA also where it has no such key, and hangs up when that is chosen.
    if (fault == SshTransport::kClosedInExchange && failed.stringPropContainsUtf8("serverversion", "dropbear"))
        return kWithoutRsaSha2;
    if (fault == SshTransport::kLostAfterIgnore && m_enableCompression.exchange(false)) return kWithOtherSettings;
    // These servers sign wrongly now and then. Each attempt is checked in full.
    const bool isKnownToSlip = failed.stringPropContainsUtf8("serverversion", "Mocana SSH") ||
                               failed.stringPropContainsUtf8("serverversion", "mod_sftp");
    return fault == SshTransport::kBadHostSignature && isKnownToSlip ? kAfterPause : kNoRetry;
}

bool SshClientConnection::CheckConnection() {
    Call call(*this, "CheckConnection");
    const bool isConnected = call.transport && call.transport->isConnected(call.log);
    call.log.LogInfo(isConnected ? "Connected" : "Not connected");
    return isConnected;
}

bool SshClientConnection::SendIgnore(ProgressEvent* event) {
    Call call(*this, "SendIgnore", event);
    if (!call.transport) m_authFailReason = kNotConnected;
    return call.ends(checkConnected(call) && call.transport->sendIgnoreMsg(DataBuffer(), call.params, call.log));
}

// ---- Logging in ----

bool SshClientConnection::beginLogin(Call& call) {
    putText(XString(), m_userAuthBanner);
    if (!checkConnected(call)) return false;
    StringBuffer version;
    call.transport->getStringPropUtf8("serverversion", version);
    call.log.LogDataSb("hostname", call.transport->getHostname());
    call.log.LogDataLong("port", call.transport->getPort());
    SshMessage::logPeerText("serverVersion", version, call.log);
    call.log.LogDataLong("idleTimeoutMs", m_idleTimeoutMs);
    return !call.transport->isAuthenticated() || failWith(call.log, "Already authenticated.");
}

bool SshClientConnection::finishLogin(Call& call, bool ok) {
    {
        CritSecExitor lock(&m_fieldLock);
        call.transport->getStringPropUtf8("authbanner", m_userAuthBanner);
    }
    if (ok && call.transport->isAuthenticated()) afterLogin(call.transport);
    if (ok || call.transport->isUp()) return ok;
    dropTransport(kCloseAtOnce);
    return failWith(call.log, "Socket connection lost.");
}

bool SshClientConnection::authenticatePw(Call& call, const XString& login, const XString& password) {
    LogContextExitor context(call.log, "authenticatePw");
    m_passwordChangeRequested = false;
    if (call.log.m_verboseLogging || call.log.hasOption("SHOW_PASSWORD_IN_LOG"))
        call.log.LogBracketed("login", login.getUtf8());
    if (!beginLogin(call)) {
        m_authFailReason = call.transport ? kAlreadyAuthenticated : kNotConnected;
        return false;
    }
    int reason = 0;
    bool changeRequested = false;
    const bool ok = call.transport->sshAuthenticatePw(login.getUtf8(), password.getUtf8(), reason, call.params,
                                                      call.log, changeRequested);
    m_passwordChangeRequested = changeRequested;
    return finishLogin(call, ok);
}

bool SshClientConnection::authenticatePk(Call& call, const XString& login, const char* password, const ClsSshKey& key) {
    LogContextExitor context(call.log, "authenticatePwPk", password != nullptr);
    if (password) m_passwordChangeRequested = false;
    if (!beginLogin(call)) {
        m_authFailReason = call.transport ? kAlreadyAuthenticated : kNotConnected;
        return false;
    }
    if (!password || call.log.m_verboseLogging) call.log.LogData("login", login.getUtf8());
    _zvPublicKey copy;
    if (!key.toKey(copy, call.log) ||
        !(copy.isPrivateKey() || failWith(call.log, "Requires a private key, not a public key."))) {
        m_authFailReason = kNoPrivateKey;
        return false;
    }
    int reason = 0;
    return finishLogin(
        call, call.transport->sshAuthenticatePk(login.getUtf8(), password, copy, reason, call.params, call.log));
}

bool SshClientConnection::AuthenticatePw(const XString& login, const XString& password, ProgressEvent* event) {
    Call call(*this, "AuthenticatePw", event);
    return call.ends(authenticatePw(call, secret(login), secret(password)));
}

bool SshClientConnection::AuthenticateSecPw(const ClsSecureString& login, const ClsSecureString& password,
                                            ProgressEvent* event) {
    Call call(*this, "AuthenticateSecPw", event);
    XBurnAfterUsing name, word;
    return call.ends(login.getSecStringX(name, call.log) && password.getSecStringX(word, call.log) &&
                     authenticatePw(call, name, word));
}

bool SshClientConnection::AuthenticatePk(const XString& login, const ClsSshKey& key, ProgressEvent* event) {
    Call call(*this, "AuthenticatePk", event);
    return call.ends(authenticatePk(call, login, nullptr, key));
}

bool SshClientConnection::AuthenticatePwPk(const XString& login, const XString& password, const ClsSshKey& key,
                                           ProgressEvent* event) {
    Call call(*this, "AuthenticatePwPk", event);
    return call.ends(authenticatePk(call, secret(login), secret(password).getUtf8(), key));
}

bool SshClientConnection::AuthenticateSecPwPk(const ClsSecureString& login, const ClsSecureString& password,
                                              const ClsSshKey& key, ProgressEvent* event) {
    Call call(*this, "AuthenticateSecPwPk", event);
    XBurnAfterUsing name, word;
    return call.ends(login.getSecStringX(name, call.log) && password.getSecStringX(word, call.log) &&
                     authenticatePk(call, name, word.getUtf8(), key));
}

bool SshClientConnection::StartKeyboardAuth(const XString& login, XString& xml, ProgressEvent* event) {
    Call call(*this, "StartKeyboardAuth", event);
    xml.clear();
    call.log.LogDataX("username", login);
    if (!beginLogin(call)) return call.ends(false);
    const bool ok = call.transport->startKeyboardAuth(login.getUtf8(), xml, call.params, call.log);
    if (call.log.m_verboseLogging) SshMessage::logPeerText("xmlOut", xml.getUtf8Sb(), call.log);
    return call.ends(finishLogin(call, ok));
}

bool SshClientConnection::ContinueKeyboardAuth(const XString& response, XString& xml, ProgressEvent* event) {
    Call call(*this, "ContinueKeyboardAuth", event);
    xml.clear();
    secret(response);
    return call.ends(checkConnected(call) &&
                     finishLogin(call, call.transport->continueKeyboardAuth(response, xml, call.params, call.log)));
}
