// The frame of a call, properties, the connection, the login, and commands of any kind.

#include <algorithm>
#include <new>

#include "core/log/LogNull.h"
#include "mail/common/MailProviders.h"
#include "mail/common/SecretText.h"
#include "mail/imap/object/ClsImapCall.h"
#include "mime/header/MimeText.h"
#include "net/connection/Socket2.h"
#include "net/system/ZelvaneSSPI.h"
#include "objects/ClsSecureString.h"
#include "pki/cert/ClsCert.h"

static constexpr int kPlainPort = 143, kTlsPort = 993;

ClsImap::ClsImap() {
    m_clsType = 45;
    m_httpProxyForHttp = false;
}

ClsImap* ClsImap::createNewCls() { return new (std::nothrow) ClsImap; }

void ClsImap::dotNetDispose() {
    CritSecExitor lock(this);
    forgetSession();
    m_connectedToHost.clear();
    m_wantsTunnel = false;
    m_imap.closeImapSocket();
}

// ---- Call ----

LogContextExitor ClsImap::Call::openContext(ClsImap& object, const char* method, bool keepsLog) {
    constexpr int kMostCallsInLog = 100;
    object.m_numCallsInLog = keepsLog ? object.m_numCallsInLog + 1 : 0;
    if (object.m_numCallsInLog % kMostCallsInLog == 0) return LogContextExitor(object, method);
    object.m_log.clearLastJsonData();
    object.m_log.m_abortCurrent = false;
    return LogContextExitor(object.m_log, method);
}

bool ClsImap::Call::ensureAuthenticatedState() {
    if (!m_object.m_imap.isImapConnected(log))
        log.LogError("Not connected to an IMAP server.");
    else if (!m_object.IsLoggedIn())
        log.LogError("Connected to an IMAP server, but not logged in.");
    else
        return true;
    return failWith(log, "Not in the authenticated state");
}

bool ClsImap::Call::ensureSelectedState() {
    return ensureAuthenticatedState() && (m_object.m_mailboxSelected || failWith(log, "Not in the selected state"));
}

bool ClsImap::Call::heard(bool wentThrough) {
    DataBuffer& text = m_object.m_lastResponse;
    text.clear();
    const bool kept = response.toDataBuffer(text);
    if (text.endsWithStr("\r\n")) text.shorten(2);
    return wentThrough && kept;
}

bool ClsImap::Call::accepted(bool wentThrough, const char* logName) {
    if (!heard(wentThrough)) return false;
    if (response.isOK(log)) return true;
    explainLastResponse(logName);
    return false;
}

bool ClsImap::Call::hadNoWarning() {
    if (!response.hasUntaggedNO()) return true;
    explainLastResponse("imapResponse");
    return false;
}

bool ClsImap::Call::isWritable() {
    return !m_object.m_imap.m_mailboxExamined ||
           failWith(log, "Nothing has changed: ExamineMailbox has opened the mailbox for reading only.");
}

void ClsImap::Call::explainLastResponse(const char* logName) {
    constexpr unsigned int kMostLogged = 4096;
    const std::string_view all = viewOf(m_object.m_lastResponse);
    const StringBuffer text(std::string(all.substr(all.size() - std::min<size_t>(all.size(), kMostLogged))).c_str());
    log.LogDataSb(logName, text);
    if (!text.containsSubstringNoCase("Invalid state")) return;
    for (const char* line : {
             "An IMAP session can be in one of four states:",
             "1) Not Authenticated State: The state after initially connecting.",
             "2) Authenticated State: The state after successful authentication.",
             "3) Selected State: The state after selecting a mailbox.",
             "4) Logout State: The state after sending a Logout command.",
             "The \"invalid state\" error means the session is not in a valid state for the given command.",
             "Perhaps authentication failed or has not yet happened, or a mailbox has not yet been selected (or the "
             "mailbox selection failed).",
         })
        log.LogError(line);
}

// ---- Properties ----

void ClsImap::getText(const StringBuffer& text, XString& out) const {
    CritSecExitor lock(this);
    out.setFromSbUtf8(text);
}

void ClsImap::getText(const DataBuffer& text, XString& out) const {
    CritSecExitor lock(this);
    DataBuffer copy(text);
    copy.replaceChar(0, ' ');
    out.takeFromUtf8Db(copy);
}

void ClsImap::putText(const XString& text, StringBuffer& field) {
    CritSecExitor lock(this);
    field.setString(text.getUtf8());
}

void ClsImap::put_AuthMethod(const XString& text) {
    putText(text, m_authMethod);
    m_authMethod.trim2();
    m_choosesAuthMethod = m_authMethod.getSize() == 0;
}

void ClsImap::get_LastResponseCode(XString& out) const {
    CritSecExitor lock(this);
    const std::string_view text = viewOf(m_lastResponse);
    const size_t open = text.find('['), close = text.find(']', open);
    out.setFromUtf8(close == text.npos ? "" : std::string(text.substr(open + 1, close - open - 1)).c_str());
}

void ClsImap::ClearSessionLog() {
    CritSecExitor lock(this);
    m_imap.m_sessionLog.clearWithDeallocate();
}

void ClsImap::put_ReadTimeout(int seconds) {
    m_imap.m_readTimeoutMs = static_cast<unsigned int>(std::clamp(seconds, 0, INT32_MAX / 1000) * 1000);
}

void ClsImap::put_SendBufferSize(int size) { m_sendBufferSize = size <= 0 ? 65535 : std::clamp(size, 300, 3000000); }

void ClsImap::put_SoSndBuf(int size) {
    Call call(*this, "put_SoSndBuf");
    _clsTcp::put_SoSndBuf(size);
    if (size > 0 && m_imap.socket()) m_imap.socket()->setSoSndBuf(static_cast<unsigned int>(size), call.log);
}

void ClsImap::put_SoRcvBuf(int size) {
    Call call(*this, "put_SoRcvBuf");
    _clsTcp::put_SoRcvBuf(size);
    if (size > 0 && m_imap.socket()) m_imap.socket()->setSoRcvBuf(static_cast<unsigned int>(size), call.log);
}

// ---- The connection ----

void ClsImap::autoFixConnectSettings(const char* host, LogBase& log) {
    const auto say = [&log](const char* what) {
        log.LogInfo(what);
        log.LogInfo("To prevent auto-fix, set the AutoFix property = False/0");
    };
    if (m_port == 995) {
        say("AutoFix: Port 995 is for POP3 over SSL/TLS.  Using standard IMAP SSL/TLS port 993.");
        m_port = kTlsPort;
    } else if (m_port == 110) {
        say("AutoFix: Port 110 is for POP3.  Using standard IMAP port 143.");
        m_port = kPlainPort;
    }
    if (m_port == kPlainPort && MailProviders::isGmailImapHost(host)) {
        say("AutoFix: This provider does not allow unencrypted connections.  Using SSL/TLS on port 993.");
        m_port = kTlsPort;
    }
    if (m_port == kTlsPort) {
        if (!m_imap.m_ssl || m_imap.m_startTls) say("AutoFix: IMAP port 993 is traditionally for implicit SSL/TLS.");
        m_imap.m_ssl = true;
        m_imap.m_startTls = false;
    } else if (m_port == kPlainPort && m_imap.m_ssl) {
        say("AutoFix: IMAP port 143 is traditionally NOT for implicit SSL/TLS.");
        m_imap.m_startTls = true;  // it is TLS that was asked for
        m_imap.m_ssl = false;
    }
}

static bool checkPort(int port, LogBase& log) {
    constexpr std::pair<int, const char*> kForeignPorts[] = {
        {25, "Port 25 is the SMTP port, not IMAP."},           {110, "Port 110 is the POP3 port, not IMAP."},
        {465, "Port 465 is the SMTP SSL/TLS port, not IMAP."}, {587, "Port 587 is the SMTP port, not IMAP."},
        {995, "Port 995 is the POP3 SSL/TLS port, not IMAP."},
    };
    for (const auto& [foreign, error] : kForeignPorts) {
        if (port != foreign) continue;
        log.LogError(error);
        return failWith(
            log,
            "An IMAP client must connect to the IMAP service.  (The client and server must speak the same protocol.)");
    }
    return true;
}

void ClsImap::forgetMailbox() {
    m_mailboxSelected = false;
    m_selectedMailbox.clear();
    m_mailboxId.clear();
    m_highestModSeq.clear();
    m_permanentFlags.clear();
    m_uidNext = m_uidValidity = 0;
}

void ClsImap::forgetSession() {
    forgetMailbox();
    m_loggedInUser.clear();
    m_authenticatedWithoutUser = false;
}

bool ClsImap::connectInner(Call& call, const StringBuffer& host) {
    forgetSession();
    m_imap.imapDisconnect(call.io);
    m_imap.m_lastAppendedMime.clearWithDeallocate();
    m_imap.m_lastCommand.clear();
    m_imap.m_lastIntermediateResponse.clear();
    if (m_autoFix) autoFixConnectSettings(host.getString(), call.log);
    if (!checkPort(m_port, call.log)) return false;
    // The tunnel may be all that hides the password.
    if (m_wantsTunnel && !(m_imap.socket() && m_imap.socket()->isSsh()))
        return failWith(call.log, "Lost SSH tunnel. Open another, or call SshCloseTunnel to connect without one.");

    const bool isProvider = MailProviders::isGmail(host.getString()) || MailProviders::isOffice365(host.getString());
    if (isProvider) m_separatorChar.setString("/");
    if (m_port == kTlsPort && isProvider) m_imap.m_ssl = true;
    if (m_port == kTlsPort && !m_imap.m_ssl)
        call.log.LogInfo("Warning: Port 993 is normally SSL. Set the imap.Ssl property = True");

    m_greeting.clear();
    const bool ok = m_imap.connectToImapServer(host, m_port, m_greeting, *this, call.io);
    m_lastResponse.copyData(m_greeting.getString(), m_greeting.getSize());
    if (!ok) return failWith(call.log, "connect failed.");
    m_authenticatedWithoutUser = isPreauthenticated();
    return m_connectedToHost.setString(host);
}

bool ClsImap::Connect(const XString& host, ProgressEvent* event) {
    Call call(*this, "Connect_Imap", event);
    return call.finish(connectInner(call, std::string(trimmedView(host.getUtf8())).c_str()));
}

bool ClsImap::Disconnect(ProgressEvent* event) {
    Call call(*this, "Disconnect", event);
    forgetSession();
    m_connectedToHost.clear();
    m_imap.imapDisconnect(call.io);
    return true;
}

bool ClsImap::IsConnected() {
    if (!enterIfFree()) return m_imap.m_seemsConnected;
    LogNull quiet(m_log);
    const bool connected = m_imap.isImapConnected(quiet);
    leaveCriticalSection();
    return connected;
}

bool ClsImap::CheckConnection() {
    Call call(*this, "CheckConnection");
    const bool connected = m_imap.isImapConnected(call.log);
    call.log.LogInfo(connected ? "Connected" : "Not connected");
    return connected;
}

bool ClsImap::get_SslServerCertVerified() {
    CritSecExitor lock(this);
    return m_imap.m_seemsConnected && m_imap.socket()->getRemoteServerCertVerified();
}

ClsCert* ClsImap::GetSslServerCert() {
    Call call(*this, "GetSslServerCert");
    Certificate* const certificate =
        m_imap.socket() ? m_imap.socket()->getRemoteServerCerts(getSystemCertsPtr(), &call.log) : nullptr;
    if (!certificate) call.log.LogError("No SSL server certificate.  Check to make sure the connection was SSL.");
    ClsRef<ClsCert> cert(certificate ? ClsCert::createFromCert(certificate, call.log) : nullptr);
    if (cert) cert->setSystemCerts(getSystemCertsPtr());
    return call.finish(std::move(cert));
}

// ---- The login ----

static bool isAmongWords(const char* wanted, const char* list) {
    StringBuffer words(" "), word(" ");
    words.append2(list, " ");
    words.replaceCharAnsi('\r', ' ');
    words.replaceCharAnsi('\n', ' ');
    return word.append2(wanted, " ") && words.containsSubstringNoCase(word.getString());
}

bool ClsImap::isPreauthenticated() const {
    return ImapCursor({m_greeting.getString(), m_greeting.getSize()}).takeUntagged("PREAUTH");
}

// AuthMethod, unless that shows the password to others and there is something better. False when the server takes none.
bool ClsImap::chooseAuthMethod(Call& call, bool mayUseCramMd5, StringBuffer& method) {
    method = m_authMethod;
    const bool sendsPassword = !mimetext::isOneOf(m_authMethod.getString(), {"CRAM-MD5", "DIGEST-MD5", "NTLM"}) &&
                               !m_authMethod.containsSubstringNoCase("OAUTH2");
    if (!sendsPassword || !m_imap.socket()) return true;
    const bool isTls = m_imap.socket()->isTls(), isPrivate = isTls || m_imap.socket()->isSsh();
    StringBuffer offers;
    // Before STARTTLS anybody may have written the greeting.
    if (!isTls || m_imap.m_ssl) m_greeting.getDelimited("[CAPABILITY ", "]", false, offers);
    if (offers.getSize() == 0 && !isPrivate) {
        if (!call.heard(m_imap.command("CAPABILITY", call.io))) return false;
        offers.append(m_lastResponse);
    }
    const auto has = [&offers](const char* name) { return isAmongWords(name, offers.getString()); };
    if (mayUseCramMd5 && !isPrivate && has("AUTH=CRAM-MD5")) return method.setString("CRAM-MD5");
    if (!has("LOGINDISABLED")) return true;
    if (has("AUTH=PLAIN") && (isPrivate || method.equalsIgnoreCase("PLAIN"))) return method.setString("PLAIN");
    return failWith(call.log,
                    "The server takes no password here (LOGINDISABLED). Connect with TLS, by Ssl or StartTls, or set "
                    "another AuthMethod.");
}

bool ClsImap::loginX(Call& call, const XString& user, const XString& password) {
    if (call.log.m_verboseLogging) call.log.LogDataX("login", user);
    call.log.LogDataSb_copyTrim("greeting", m_greeting);
    const bool needsNoLogin = m_authMethod.equalsIgnoreCase("NONE");
    m_authenticatedWithoutUser = needsNoLogin || isPreauthenticated();
    if (needsNoLogin) {
        call.log.LogInfo("The app chose to bypass authentication...");
        call.log.LogInfo("(This means your app must've set the Imap.AuthMethod property equal to NONE)");
        return true;
    }
    // That provider doesn't undo the escapes of a quoted string.
    if (MailProviders::isOffice365(m_connectedToHost.getString()) && m_authMethod.equalsIgnoreCase("LOGIN") &&
        password.getUtf8Sb().containsAnyOf("\"\\"))
        m_authMethod.setString("PLAIN");

    const XString authzId(m_authzId.getString()), domain(m_domain.getString());
    const ImapLogin login{user, password, authzId, domain};
    StringBuffer method;
    m_loggedInUser.clear();
    const auto logIn = [&](bool mayUseCramMd5) {
        if (!chooseAuthMethod(call, mayUseCramMd5, method)) return false;
        if (!method.equalsIgnoreCase(m_authMethod)) call.log.LogDataSb("authMethod", method);
        m_loggedInUser.setString(user.getUtf8());
        if (method.equalsIgnoreCase("CRAM-MD5")) return m_imap.authenticateCramMd5(login, call.io);
        if (method.equalsIgnoreCase("DIGEST-MD5")) return m_imap.authenticateDigestMd5(login, call.io);
        if (method.equalsIgnoreCase("PLAIN")) return m_imap.authenticatePlain(login, call.io);
        if (method.containsSubstringNoCase("OAUTH2")) return m_imap.xoauth2Imap(login, call.io);
        if (method.equalsIgnoreCase("NTLM")) return authenticateNTLM(login, call.io);
        return m_imap.loginImap(login, call.io);
    };
    bool ok = logIn(m_choosesAuthMethod);
    // A server that has only hashes of the passwords can't check CRAM-MD5.
    if (!ok && m_choosesAuthMethod && method.equals("CRAM-MD5") && m_imap.socket()) ok = logIn(false);
    if (!ok) m_loggedInUser.clear();
    return call.heard(ok);
}

bool ClsImap::authenticateNTLM(const ImapLogin& login, const ImapIo& io) {
    if (ZelvaneSSPI::isMeantBy(login.user)) {
        io.log.LogInfo("Using MS SSPI NTLM...");
        if (!ZelvaneSSPI::hasPackage("NTLM")) return failWith(io.log, "NTLM package not found.");
        if (login.user.isEmpty()) m_loggedInUser.setString("NTLM_default");
        return m_imap.authenticateNtlmSspi(login, io);
    }
    if (login.user.isEmpty() || login.user.equalsIgnoreCaseUsAscii("default"))
        return failWith(io.log, "Cannot use empty or default login.");
    return m_imap.authenticateNTLM(login, io);
}

bool ClsImap::Login(const XString& user, const XString& password, ProgressEvent* event) {
    Call call(*this, "Login", event);
    const_cast<XString&>(password).setSecureX(true);
    return call.finish(loginX(call, user, password));
}

bool ClsImap::LoginSecure(ClsSecureString& user, ClsSecureString& password, ProgressEvent* event) {
    Call call(*this, "LoginSecure", event);
    XBurnAfterUsing plainUser, plainPassword;
    user.getSecStringX(plainUser, call.log);
    password.getSecStringX(plainPassword, call.log);
    return call.finish(loginX(call, plainUser, plainPassword));
}

bool ClsImap::IsLoggedIn() const {
    CritSecExitor lock(this);
    return m_loggedInUser.getSize() > 0 || m_authenticatedWithoutUser || m_authMethod.equalsIgnoreCase("NONE");
}

bool ClsImap::Logout(ProgressEvent* event) {
    Call call(*this, "Logout", event);
    forgetSession();
    return call.heard(m_imap.logout(call.io));
}

// ---- Any command ----

bool ClsImap::Noop(ProgressEvent* event) {
    Call call(*this, "Noop", event);
    return call.finish(call.ensureAuthenticatedState() && call.run("NOOP", "imapNoopResponse"));
}

bool ClsImap::Capability(XString& out, ProgressEvent* event) {
    Call call(*this, "Capability", event);
    const bool ok = call.run("CAPABILITY", "imapCapabilityResponse");
    if (ok) get_LastResponse(out);
    return call.finish(ok);
}

bool ClsImap::HasCapability(const XString& name, const XString& capability) {
    Call call(*this, "HasCapability");
    return !name.isEmpty() && isAmongWords(name.getUtf8(), capability.getUtf8());
}

bool ClsImap::sendRawCommandInner(Call& call, const XString& command) {
    const SecretText bytes(command.getUtf8());
    const bool ok = call.heard(m_imap.sendRawCommand(bytes.getString(), call.io));
    if (bytes.beginsWith("AUTH")) {
        m_authenticatedWithoutUser = ok && call.response.isOK(call.log);
        call.log.LogInfo(m_authenticatedWithoutUser ? "Looks like authentication was successful.."
                                                    : "Looks like authentication was NOT successful..");
    }
    return ok;
}

bool ClsImap::ask(Call& call, const std::string& command, ImapResultSet& answer) {
    const StringBuffer last(m_imap.m_lastCommand);
    const bool isOK = m_imap.command(command, {call.params, call.log, answer}) && answer.hasStatus("OK");
    return m_imap.m_lastCommand.setString(last) && isOK;
}

bool ClsImap::SendRawCommand(const XString& command, XString& out, ProgressEvent* event) {
    Call call(*this, "SendRawCommand", event, true);
    const std::string shown = withoutCredentials(trimmedView(command.getUtf8()));
    call.log.LogData("command_utf8", shown.c_str());
    call.log.LogDataQP("command_utf8_qp", shown.c_str());
    const bool ok = sendRawCommandInner(call, command);
    out.clear();
    if (ok) get_LastResponse(out);
    return call.finish(ok);
}

bool ClsImap::SendRawCommandB(const XString& command, DataBuffer& out, ProgressEvent* event) {
    Call call(*this, "SendRawCommandB", event, true);
    out.clear();
    return call.finish(sendRawCommandInner(call, command) && out.append(m_lastResponse));
}

bool ClsImap::SendRawCommandC(const DataBuffer& command, DataBuffer& out, ProgressEvent* event) {
    Call call(*this, "SendRawCommandC", event, true);
    const bool ok = call.heard((!command.empty() || failWith(call.log, "The command is empty.")) &&
                               m_imap.sendRawCommand(viewOf(command), call.io));
    out.clear();
    return call.finish(ok && out.append(m_lastResponse));
}
