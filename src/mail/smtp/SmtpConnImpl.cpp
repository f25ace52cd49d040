// The session: commands and replies, connecting, and TLS.
#include "mail/smtp/SmtpConnImpl.h"

#include <algorithm>

#include "core/codings/ContentCoding.h"
#include "core/log/LogContextExitor.h"
#include "core/platform/Psdk.h"
#include "mail/common/MailProviders.h"
#include "mail/common/SecretText.h"
#include "mime/header/MimeText.h"
#include "net/dns/HostnameResolve.h"
#include "net/options/_clsTls.h"
#include "zelvane/ZvSettings.h"

using namespace mimetext;

static constexpr char kHidden[] = "{PasswordOrCredentials}\r\n";

SmtpConnImpl::~SmtpConnImpl() {
    constexpr unsigned int kLongestWaitMs = 5000;
    unsigned int& wait = m_connection.m_readTimeoutMs;
    if (wait == 0 || wait > kLongestWaitMs) wait = kLongestWaitMs;
    LogNull log;
    SocketParams params(nullptr);
    smtpQuit(params, log);
}

void SmtpConnImpl::copyConnectionSettings(const SmtpConnImpl& other) {
    m_smtpHost = other.m_smtpHost;
    m_smtpPort = other.m_smtpPort;
    m_smtpSsl = other.m_smtpSsl;
    m_startTls = other.m_startTls;
    m_onlyServerAsked = other.m_onlyServerAsked;
    m_startTlsIfPossible = other.m_startTlsIfPossible;
    m_heloHostname = other.m_heloHostname;
    m_smtpAuthMethod = other.m_smtpAuthMethod;
    m_smtpUsername.copyFromX(other.m_smtpUsername);
    m_oauth2AccessToken.copyFromX(other.m_oauth2AccessToken);
    m_smtpLoginDomain.copyFromX(other.m_smtpLoginDomain);
    XString password;
    other.m_smtpPassword.get(password);
    m_smtpPassword.set(password.getUtf8());
    m_connection.m_readTimeoutMs = other.m_connection.m_readTimeoutMs;
    m_connection.useTunnelOf(other.m_connection);
}

// ---- How it went ----

bool SmtpConnImpl::fail(const char* reason) {
    m_failReason = reason;
    return false;
}

bool SmtpConnImpl::fail(const char* reason, const char* error, LogBase& log) {
    log.LogError(error);
    return fail(reason);
}

void SmtpConnImpl::updateFinalError(bool success) {
    if (success || failedFor("Success")) m_failReason = success ? "Success" : "Failed";
}

void SmtpConnImpl::forgetLastReply() {
    m_lastSmtpStatus = 0;
    m_lastSmtpStatusMsg.clear();
}

bool SmtpConnImpl::loseConnection(const SocketParams& params) {
    closeSmtpConnection();
    if (params.m_timedOut) return fail("Timeout");
    return fail(params.m_aborted ? "Aborted" : "ConnectionLost");
}

// ---- Commands and replies ----

// `shown` is what transcript, log and events get, line by line.
bool SmtpConnImpl::sendLines(const StringBuffer& lines, const StringBuffer& shown, SocketParams& params, LogBase& log) {
    // What a recipient was refused for stays the cause.
    if (!beginsWith(textOf(lines), "RCPT ") && !beginsWith(textOf(lines), "RSET")) log.goOn();
    if (m_connection.isNullSocketPtr()) return failWith(log, "no connection.");
    params.initFlags();
    const bool sent = m_connection.sendCommand(lines, params, log);
    StringBuffer entry;
    for (Text rest = textOf(shown); !rest.empty();) {
        const Text line = rest.substr(0, find(rest, "\r\n"));
        assign(entry, line);
        entry.append("<CRLF>\n");
        m_connection.record("", entry);
        MailConnection::report(sent ? "SmtpCmdSent" : "SmtpCmdSendFailed", entry, params, log);
        rest.remove_prefix(std::min(line.size() + 2, rest.size()));
    }
    if (!sent) params.logSocketResults("smtpCommand", log);
    if (isAborted(params, log)) log.LogError("Aborted by application callback.");
    return (sent && !params.m_aborted) || loseConnection(params);
}

bool SmtpConnImpl::sendCmdToSmtp(const StringBuffer& command, bool hide, SocketParams& params, LogBase& log) {
    if (!MailConnection::isOneLine(command)) return failWith(log, "A command must not have a line end in it.");
    return sendLines(command, hide ? StringBuffer(kHidden) : command, params, log);
}

void SmtpConnImpl::logHints(LogBase& log) const {
    if (m_lastSmtpStatusMsg.containsSubstring("501 Syntax error - line too long")) {
        log.LogInfo("Try sending this email using the quoted-printable or base64 transfer encoding.");
        log.LogInfo("For example: email.AddHeaderField(\"Content-Transfer-Encoding\", \"quoted-printable\")");
    } else if (m_lastSmtpStatus == 554 && m_lastSmtpStatusMsg.containsSubstring("SendAsDeniedException.Mapi")) {
        LogContextExitor context(log, "office365_hints");
        log.LogError("Your Office365 account may need the right to send email on behalf of another user.");
        log.LogError("See the provider's documentation on mailbox permissions.");
        log.LogError(
            "This error occurs if the email address used for authentication is different than the FROM email address.");
        log.LogError(
            "The solution is to update your Office365 account settings to allow for sending on behalf of the FROM "
            "email address.");
    } else if (m_lastSmtpStatus == 535 && MailProviders::isGmail(m_smtpHost.getString())) {
        LogContextExitor context(log, "gmail_hints");
        log.LogError(
            "To send email via GMail using login/password authentication, your GMail account must be configured to");
        log.LogError("allow less secure apps, or have an app password. See the provider's help pages.");
        log.LogError(
            "Otherwise you need to use OAuth2 authentication.  Examples for GMail SMTP OAuth2 authentication are "
            "available");
        log.LogError("in the provider's documentation; the token goes into OAuth2AccessToken.");
    }
}

// 0 for a line that isn't one of a reply.
static int statusOf(Text line) {
    if (line.size() < 5 || !std::all_of(line.begin(), line.begin() + 3, isDigit) || !contains("- \r\n", line[3]))
        return 0;
    return (line[0] - '0') * 100 + (line[1] - '0') * 10 + (line[2] - '0');
}

void SmtpResponse::logAsCause(const char* before, LogBase& log) const {
    constexpr unsigned int kMostShown = 1000;
    StringBuffer cause(before);
    cause.append(lines);
    cause.trim2();
    cause.replaceAllOccurances("\r\n", " ");
    log.LogDataSbN("cause", cause, kMostShown);
}

bool SmtpConnImpl::readSmtpResponse(SmtpResponse& reply, SocketParams& params, LogBase& log) {
    constexpr unsigned int kLongestReply = 1024 * 1024;
    reply = {};
    m_awaitsCredentials = false;
    StringBuffer line;
    do {
        if (!m_connection.readLine(line, kLongestReply, params, log)) {
            params.logSocketResults("smtpResponse", log);
            if (params.m_timedOut) log.LogDataUint32("idleTimeoutMs", m_connection.m_readTimeoutMs);
            return loseConnection(params);
        }
        m_connection.record("", line);
        MailConnection::report("SmtpCmdResp", line, params, log);
        if (statusOf(textOf(line)) == 0 || !reply.lines.append(line) || reply.lines.getSize() > kLongestReply) {
            closeSmtpConnection();
            return failWith(log, "Unrecognized response from SMTP server");
        }
    } while (line.charAt(3) == '-');

    m_lastSmtpStatus = reply.statusCode = statusOf(textOf(line));
    assign(m_lastSmtpStatusMsg, trimmed(textOf(line)));
    m_awaitsCredentials = reply.statusCode == 334;
    log.updateLastJsonData("smtp.lastResponse", m_lastSmtpStatusMsg.getString());
    log.updateLastJsonInt("smtp.lastStatus", m_lastSmtpStatus);
    logHints(log);
    return true;
}

bool SmtpConnImpl::smtpNoop(SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "smtpNoop");
    SmtpResponse reply;
    smtpSendGet2("NOOP\r\n", false, reply, params, log);
    if (!reply.isSuccess()) closeSmtpConnection();
    return reply.isSuccess();
}

bool SmtpConnImpl::smtpRset(SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "smtpRset");
    const char* const reason = m_failReason;
    const int status = m_lastSmtpStatus;
    const StringBuffer message(m_lastSmtpStatusMsg);
    log.LogInfo("Sending RSET command.");
    SmtpResponse reply;
    smtpSendGet2("RSET\r\n", false, reply, params, log);
    if (!reply.isSuccess()) closeSmtpConnection();
    m_failReason = reason;
    m_lastSmtpStatus = status;
    m_lastSmtpStatusMsg = message;
    return reply.isSuccess();
}

bool SmtpConnImpl::smtpRawCommand(const XString& command, const char* charset, bool base64, XString& response,
                                  SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "smtpRawCommand");
    response.clear();
    DataBuffer bytes;
    bytes.m_secure = true;
    if (!command.getConverted(charset, bytes)) return failWith(log, "The charset lacks a character of the command.");
    if (bytes.endsWithStr("\r\n")) bytes.shorten(2);
    if (bytes.empty()) return failWith(log, "Zero-length command!");
    SecretText line;
    if (!(base64 ? ContentCoding::encodeBase64_noCrLf(bytes.getData2(), bytes.getSize(), line) : line.append(bytes)) ||
        !line.append("\r\n"))
        return false;

    const Text text = trimmedLeft(textOf(line));
    StringBuffer shown;
    if (base64 || m_awaitsCredentials || containsNoCase(text, "\nAUTH ")) {
        shown.append(kHidden);
    } else if (const size_t arguments = text.find(' ', text.find_first_not_of(' ', 4));
               beginsWithNoCase(text, "AUTH ") && arguments != npos) {
        append(shown, text.substr(0, arguments + 1));
        shown.append(kHidden);
    } else {
        shown.append(line);
    }
    SmtpResponse reply;
    return sendLines(line, shown, params, log) && readSmtpResponse(reply, params, log) &&
           response.setFromSbUtf8(reply.lines);
}

// ---- Closing ----

void SmtpConnImpl::closeSmtpConnection() {
    m_connection.close();
    m_connServer.clear();
    m_connCredentials.clear();
    m_authenticated = m_loginAccepted = m_awaitsCredentials = false;
}

void SmtpConnImpl::smtpQuit(SocketParams& params, LogBase& log) {
    SmtpResponse reply;
    if (m_connServer.getSize() && m_connection.isConnected()) smtpSendGet2("QUIT\r\n", false, reply, params, log);
    closeSmtpConnection();
}

// ---- EHLO ----

unsigned int SmtpConnImpl::mechanismNamed(const char* name) {
    static constexpr std::pair<const char*, Offer> kMechanisms[] = {{"LOGIN", kLogin},
                                                                    {"PLAIN", kPlain},
                                                                    {"CRAM-MD5", kCramMd5},
                                                                    {"NTLM", kNtlm},
                                                                    {"XOAUTH2", kXOAuth2},
                                                                    {"MSN", kMsn},
                                                                    {"DIGEST-MD5", kDigestMd5},
                                                                    {"GSSAPI", kGssapi},
                                                                    {"KERBEROS_V4", kKerberosV4},
                                                                    {"ANONYMOUS", kAnonymous}};
    for (const auto& [known, mechanism] : kMechanisms) {
        if (equalsNoCase(name, known)) return mechanism;
    }
    return 0;
}

void SmtpConnImpl::noteOffers(const SmtpResponse& reply) {
    ExtPtrArraySb lines;
    lines.m_ownsObjects = true;
    lines.splitAndAppend(reply.lines.getString(), "\r\n");
    for (int i = 0; i < lines.getSize(); i++) {
        const Text line = textOf(*lines.sbAt(i)), keyword = trimmed(line.substr(std::min<size_t>(4, line.size())));
        if (equalsNoCase(keyword, "AUTH")) m_offers |= kAuthWithoutList;
        if (beginsWithNoCase(keyword, "STARTTLS")) m_offers |= kStartTls;
        if (beginsWithNoCase(keyword, "PIPELINING")) m_offers |= kPipelining;
        if (equalsNoCase(keyword, "DSN")) m_offers |= kDsn;
        if (equalsNoCase(keyword, "8BITMIME")) m_offers |= kEightBitMime;
        if (!beginsWithNoCase(keyword, "AUTH ") && !beginsWithNoCase(keyword, "AUTH=")) continue;
        ExtPtrArraySb words;
        words.m_ownsObjects = true;
        lines.sbAt(i)->split2(words, " =,", false, false);
        for (int w = 0; w < words.getSize(); w++) m_offers |= mechanismNamed(words.strAt(w));
    }
}

void SmtpConnImpl::makeHeloName(StringBuffer& name) {
    name.drop8bitChars();
    name.removeCharOccurances('_');
    constexpr char kAllowed[] = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789-.";
    const Text left = textOf(name);
    if (left.empty() || left.find_first_not_of(kAllowed) != Text::npos || left.front() == '-' || left.back() == '-')
        name.setString("localhost");
}

bool SmtpConnImpl::ehloCommand(bool helo, SmtpResponse& reply, SocketParams& params, LogBase& log) {
    LogContextExitor context(log, helo ? "heloCommand" : "ehloCommand");
    m_offers = 0;  // what was said before TLS, or by another server, counts for nothing
    StringBuffer name(m_heloHostname), command(helo ? "HELO " : "EHLO ");
    if (name.getSize() == 0) {
        name.setString(m_ownName);
        makeHeloName(name);
    }
    command.append2(name.getString(), "\r\n");
    if (!smtpSendGet2(command, false, reply, params, log)) return false;
    if (!reply.isSuccess()) return fail("GreetingError", "Non-success EHLO response.", log);
    noteOffers(reply);
    return true;
}

bool SmtpConnImpl::greet(SocketParams& params, LogBase& log) {
    const char* const reason = m_failReason;
    SmtpResponse reply;
    if (!ehloCommand(false, reply, params, log) && !(reply.statusCode && ehloCommand(true, reply, params, log)))
        return false;
    m_failReason = reason;
    return true;
}

// ---- TLS ----

// TLS that only the server has asked for is better than none, whoever the server is: an attacker could hide the offer,
// too. An application that has turned the check on gets it.
SmtpConnImpl::TlsStart SmtpConnImpl::doStartTls(bool isAskedFor, _clsTls& options, SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "startTLS");
    SmtpResponse reply;
    if (!smtpSendGet2("STARTTLS\r\n", false, reply, params, log)) return TlsStart::Failed;
    if (!reply.isSuccess()) {
        reply.logAsCause(
            offers(kStartTls) ? "The server has refused STARTTLS: " : "This server doesn't offer STARTTLS: ", log);
        log.LogInfo("Non-success STARTTLS response.");  // which may be no failure
        if (reply.statusCode != 503) return TlsStart::Refused;
        log.LogError("A 503 (Bad sequence of commands) response means that the mail server has not enabled STARTTLS.");
        log.LogError("The solution is to enable STARTTLS on the mail server.");
        log.LogError(
            "When STARTTLS is enabled on the mail server, you will see STARTTLS listed in the capabilities/extensions "
            "reported in response to the EHLO command.");
        return TlsStart::Refused;
    }
    _clsTls::Choice& verify = options.m_requireSslCertVerify;
    const _clsTls::Choice chosen = verify;
    if (!isAskedFor && chosen == _clsTls::Choice::kNone) verify = _clsTls::Choice::kNo;
    const bool isTls = m_connection.convertToTls(m_smtpHost, options, m_connection.m_readTimeoutMs, params, log);
    verify = chosen;
    if (isTls) {
        log.LogInfo("TLS connection established.");
        return TlsStart::Done;
    }
    log.LogError("Failed to establish TLS connection.");
    fail("StartTlsFailed");
    return TlsStart::Failed;
}

// For a server that wants it before a login. When it works, later connections begin with it.
bool SmtpConnImpl::autoStartTls(_clsTls& options, SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "autoStartTls");
    if (m_startTls) return false;
    if (doStartTls(false, options, params, log) != TlsStart::Done || !greet(params, log)) {
        closeSmtpConnection();
        return false;
    }
    m_startTls = m_onlyServerAsked = true;
    m_connServer = describeServer();
    return true;
}

// ---- Connecting ----

StringBuffer SmtpConnImpl::describeServer() const {
    StringBuffer text;
    setLowerCase(text, textOf(m_smtpHost));
    text.append_d(":%d", m_smtpPort);
    text.append2(m_smtpSsl ? " TLS" : "", m_startTls ? " STARTTLS" : "");
    return text;
}

bool SmtpConnImpl::connectionIsReady(const _clsTls& options, SocketParams& params, LogBase& log) {
    constexpr unsigned int kLongestIdleMs = 59999;
    const auto saysNo = [&log](const char* why) {
        log.LogInfo(why);
        return false;
    };
    if (m_connServer.getSize() == 0 || !m_connection.isConnected())
        return saysNo("No connection, need new SMTP connection.");
    XString now, then;
    getCredentials(now);
    m_connCredentials.get(then);
    if (!m_connServer.equals(describeServer()) || (m_authenticated && !now.equalsX(then)) ||
        m_connection.hasUnreadBytes())
        return saysNo("Need new SMTP connection");
    // It may have begun as TLS that nobody had asked for.
    const bool mustVerify = (m_startTls && !m_onlyServerAsked && options.get_RequireSslCertVerify()) ||
                            options.m_requireSslCertVerify == _clsTls::Choice::kYes;
    if (mustVerify && m_connection.getRemoteServerCert(nullptr) && !m_connection.getRemoteServerCertVerified())
        return saysNo("Need new SMTP connection, to a server that is verified.");
    if (Psdk::getTickCount() - m_lastUseTick > kLongestIdleMs)
        return saysNo("Reconnecting because the connection has been idle for too long.");
    if (m_autoSmtpRset && !smtpRset(params, log)) return saysNo("Non-success RSET response.");
    log.LogInfo("Using existing/open SMTP connection to send email.");
    return true;
}

bool SmtpConnImpl::connectAndReadGreeting(_clsTls& options, SocketParams& params, LogBase& log) {
    initSuccess();
    if (!m_connection.open(m_smtpHost, m_smtpPort, m_smtpSsl, options, params, log))
        return fail("ConnectFailed", "Failed to connect to SMTP server..", log);
    LogContextExitor context(log, "smtpGreeting");
    SmtpResponse reply;
    if (readSmtpResponse(reply, params, log))
        return reply.isSuccess() || failWith(log, "Failed SMTP greeting response code.");
    if (!m_smtpSsl) ZelvaneSocket::logNoGreeting(params, "SmtpSsl", log);
    return false;
}

bool SmtpConnImpl::openSession(_clsTls& options, SocketParams& params, LogBase& log) {
    if (!connectAndReadGreeting(options, params, log)) {
        if (params.m_aborted || failedFor("ConnectFailed")) return false;
        log.LogError("Failed to get initial SMTP response..");
        log.LogInfo("Will re-try one time...");
        if (!connectAndReadGreeting(options, params, log))
            return failWith(log, "Failed to get initial SMTP response again.");
    }
    if (m_heloHostname.getSize() == 0) {
        const unsigned int waitMs = HostnameResolve::waitToConnect(options.m_connectTimeoutMs);
        ZelvaneSocket::GetLocalHostName(m_ownName, waitMs, params, log);
        if (params.m_aborted) return loseConnection(params);
    }
    if (!greet(params, log)) return false;
    const bool mustStartTls = m_startTls && !m_smtpSsl;
    if (!mustStartTls) {
        if (m_connection.isEncrypted() || !offers(kStartTls) || !m_startTlsIfPossible) return true;
        log.LogInfo("This SMTP server supports STARTTLS.  Automatically doing STARTTLS...");
        log.LogInfo("If you don't want TLS, set radiziv.StartTLSifPossible equal to false (or 0)");
    }
    const TlsStart outcome = doStartTls(mustStartTls && !m_onlyServerAsked, options, params, log);
    return (outcome == TlsStart::Done || (outcome == TlsStart::Refused && !mustStartTls)) && greet(params, log);
}

bool SmtpConnImpl::smtpConnect(_clsTls& options, SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "smtpConnect");
    const PercentPause pause(params);
    params.initFlags();
    forgetLastReply();
    if (m_smtpHost.getSize() == 0) return fail("NoSmtpHostname", "Application did not provide an SMTP hostname.", log);
    log.LogDataSb("smtpHostname", m_smtpHost);
    log.LogDataLong("smtpPort", m_smtpPort);
    if (!connectionIsReady(options, params, log)) {
        closeSmtpConnection();
        m_offers = 0;
        m_connection.m_sessionLog.clear();
        if (!openSession(options, params, log)) {
            closeSmtpConnection();
            return false;
        }
        m_connServer = describeServer();
        m_connection.setBulkSendBehavior(ZvSettings::m_defaultBulkSendBehavior, true);
    }
    m_lastUseTick = Psdk::getTickCount();
    m_connection.getSock2_careful()->logConnectionType(log);
    return true;
}
