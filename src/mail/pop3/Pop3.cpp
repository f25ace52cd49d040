// The session: commands and answers, connecting and logging in.
#include "mail/pop3/Pop3.h"

#include "core/codings/ContentCoding.h"
#include "core/log/LogContextExitor.h"
#include "crypto/hash/_zvMd5.h"
#include "http/drivers/HttpNtlm.h"
#include "mail/common/_zvCramMD5.h"
#include "mail/common/MailProviders.h"
#include "mail/common/SecretText.h"
#include "mail/common/XOAuth2.h"
#include "mime/header/MimeText.h"
#include "net/options/_clsTls.h"

using namespace mimetext;

void Pop3::setAccount(StringBuffer& setting, const char* value) {
    if (equalsNoCase(textOf(setting), trimmed(value))) return;
    assign(setting, trimmed(value));
    m_accountChanged = true;
}

// ---- Closing ----

void Pop3::forgetMailbox() {
    m_statMsgCount = -1;
    m_statMailboxSize = 0;
    m_lastMsgNum = m_numMarked = 0;
    m_haveSizes = m_haveUidls = m_uidlNotSupported = false;
    m_sizesPlusOne.clear();
    m_isMarked.clear();
    m_uidlsByMsgNum.removeAllObjects();
    m_uidlMap.hashClear();
}

void Pop3::closePopConnection() {
    m_connection.close();
    m_inTransaction = m_awaitsCredentials = false;
    forgetMailbox();
}

bool Pop3::lose(const char* error, SocketParams& params, LogBase& log) {
    if (params.hasAnyError()) params.logSocketResults("pop3", log);
    if (hasMarkedForDelete()) {
        log.LogError("The messages that were marked for deletion stay on the server.");
        m_hasLostMarks = m_hasLostMarks || m_hasPromised;
    }
    closePopConnection();
    return failWith(log, error);
}

bool Pop3::popQuit(SocketParams& params, LogBase& log) {
    StringBuffer line;
    const bool ok = cmdOneLineResponse("QUIT", line, params, log);
    log.LogInfo("Closing POP3 connection.  If an SSH tunnel exists, it remains open.");
    closePopConnection();
    return ok;
}

// ---- Commands and answers ----

bool Pop3::countStep(SocketParams& params, LogBase& log) {
    if (!m_progressPerStep || !params.m_progressMonitor ||
        !params.m_progressMonitor->consumeProgressA(m_progressPerStep, log))
        return true;
    params.m_aborted = true;
    return lose("POP3 command aborted by application", params, log);
}

// `shown`, unless it is null, stands for a line that is secret.
bool Pop3::sendLine(const StringBuffer& line, const char* shown, SocketParams& params, LogBase& log) {
    log.goOn();
    if (m_connection.isNullSocketPtr()) return failWith(log, "no connection.");
    if (m_connection.hasUnreadBytes()) return lose("The POP3 server has sent more than it was asked for.", params, log);
    StringBuffer entry(shown ? shown : line.getString());
    if (shown) entry.append("\r\n");
    const bool logsToFile = m_connection.m_logToFile;
    if (shown) {
        constexpr Text kInItsPlace = "\r\n(sending password...)\r\n";
        m_connection.logAsSent(kInItsPlace.data(), sizeOf(kInItsPlace));
        m_connection.m_logToFile = false;
    }
    params.initFlags();
    const bool sent = m_connection.sendCommand(line, params, log);
    m_connection.m_logToFile = logsToFile;
    if (!sent) {
        log.LogDataSb_copyTrim("command", entry);
        return lose("Failed to send command", params, log);
    }
    m_connection.record("> ", entry);
    entry.trim2();
    MailConnection::report("PopCmdSent", entry, params, log);
    return countStep(params, log);
}

static void reportAnswer(Text answer, SocketParams& params, LogBase& log) {
    constexpr size_t kMostShown = 500;
    StringBuffer shown;
    append(shown, answer.substr(0, kMostShown));
    if (answer.size() > kMostShown) shown.append("...\r\n");
    MailConnection::report("PopCmdResp", shown, params, log);
}

bool Pop3::readStatusLine(StringBuffer& line, SocketParams& params, LogBase& log) {
    if (!m_connection.readLine(line, ReadUntilMatchSrc::kMostOfAHeader, params, log)) {
        line.clear();
        return lose("Failed to receive 1st line of response from POP3 server", params, log);
    }
    m_connection.record("< ", line);
    reportAnswer(textOf(line), params, log);
    m_awaitsCredentials = line.beginsWith("+ ") || line.equals("+\r\n");
    return true;
}

// True when a line came back, whatever it says. The command has no line end yet.
bool Pop3::ask(const StringBuffer& command, const char* shown, StringBuffer& line, SocketParams& params, LogBase& log) {
    line.clear();
    SecretText whole;
    if (!whole.append(command) || !whole.append("\r\n") || !MailConnection::isOneLine(whole))
        return failWith(log, "A command must not have a line end in it.");
    return sendLine(whole, shown, params, log) && readStatusLine(line, params, log) && countStep(params, log);
}

bool Pop3::isSuccess(const StringBuffer& line, LogBase& log) {
    if (line.beginsWithIgnoreCase("+OK")) return true;
    if (line.beginsWithIgnoreCase("* OK"))
        return failWith(log, "This seems to be an IMAP server, and not a POP3 server...");
    StringBuffer cause("The server has answered: ");
    cause.append(line);
    log.LogDataTrimmed("cause", cause);
    return failWith(log, "POP3 response indicates failure.");
}

// For answers of several lines, of which the first one comes back.
bool Pop3::cmdMultiLineResponse(const StringBuffer& command, StringBuffer& line, SocketParams& params, LogBase& log) {
    if (!ask(command, nullptr, line, params, log)) return false;
    if (isSuccess(line, log)) return true;
    log.LogInfo("Non-success POP3 response status line.");  // the call may go on without UIDLs
    return false;
}

bool Pop3::cmdOneLineResponse(const StringBuffer& command, StringBuffer& line, SocketParams& params, LogBase& log,
                              const char* shown) {
    return ask(command, shown, line, params, log) && isSuccess(line, log);
}

// Where the line with the lone dot begins. Some servers end the one before it by LF alone. Dots are rarer than line
// ends, and base64 has none.
static size_t findLastLine(Text text, size_t from) {
    for (size_t dot = from; (dot = text.find('.', dot)) != npos; dot++) {
        if ((dot == 0 || text[dot - 1] == '\n') && text.substr(dot + 1, 2) == "\r\n") return dot;
    }
    return npos;
}

// What follows a status line, up to the lone dot and without it. `out` is empty, and may have room.
Pop3::Lines Pop3::readLines(DataBuffer& out, unsigned int mostBytes, SocketParams& params, LogBase& log) {
    constexpr unsigned int kBlockSize = 256 * 1024;
    Socket2& socket = *m_connection.getSock2_careful();
    socket.takeRumBuffered(out);
    size_t end, searched = 0;
    unsigned int counted = 0;
    while (true) {
        // Not by the socket, which has counted nothing of what came along with the status line.
        if (params.m_progressMonitor) params.m_progressMonitor->consumeProgressNoAbort(out.getSize() - counted, log);
        counted = out.getSize();
        if ((end = findLastLine(textOf(out), searched)) != npos) break;
        searched = out.getSize() > 2 ? out.getSize() - 2 : 0;
        bool eof;
        if (out.getSize() > mostBytes || out.isIncomplete()) return Lines::Lost;
        const PercentPause pause(params);
        if (!m_connection.rumReceiveBytes(out, kBlockSize, ReadUntilMatchSrc::toWaitMs(m_connection.m_readTimeoutMs),
                                          eof, params, log))
            return params.hasOnlyTimeout() ? Lines::Stalled : Lines::Lost;
    }
    const Text surplus = textOf(out).substr(end + strlen(".\r\n"));
    socket.addRumBuffered(surplus.data(), sizeOf(surplus));
    out.shorten(out.getSize() - static_cast<unsigned int>(end));
    return Lines::Complete;
}

bool Pop3::readListing(DataBuffer& out, SocketParams& params, LogBase& log) {
    constexpr unsigned int kLongestListing = 512 * 1024 * 1024;
    const PercentPause pause(params);
    if (readLines(out, kLongestListing, params, log) != Lines::Complete)
        return lose("Failed to received remainder of POP3 multi-line response.", params, log);
    StringBuffer text;
    text.append(out);
    text.append(".\r\n");
    m_connection.record("", text);
    reportAnswer(textOf(text), params, log);
    return true;
}

bool Pop3::noop(SocketParams& params, LogBase& log) {
    StringBuffer line;
    return cmdOneLineResponse("NOOP", line, params, log);
}

bool Pop3::rset(SocketParams& params, LogBase& log) {
    StringBuffer line;
    if (!cmdOneLineResponse("RSET", line, params, log)) return false;
    if (hasMarkedForDelete()) forgetMailbox();  // the server has left those out of its lists
    m_hasLostMarks = false;
    return true;
}

bool Pop3::sendRawCommand(const XString& command, const char* charset, XString& response, SocketParams& params,
                          LogBase& log) {
    response.clear();
    DataBuffer bytes;
    bytes.m_secure = true;
    if (!command.getConverted(charset, bytes)) return failWith(log, "The charset lacks a character of the command.");
    const Text text = trimmed(textOf(bytes)), verb = text.substr(0, text.find(' '));
    const bool hasArguments = verb.size() < text.size();
    const bool isSecret = m_awaitsCredentials || (hasArguments && isOneOf(verb, {"PASS", "APOP", "AUTH"})) ||
                          containsNoCase(text, "\nPASS ") || containsNoCase(text, "\nAPOP ") ||
                          containsNoCase(text, "\nAUTH ");
    SecretText line;
    StringBuffer shown;
    append(line, text);
    line.append("\r\n");
    if (isSecret) {
        if (!m_awaitsCredentials) append(shown, verb);
        shown.append(" ****");
    }
    log.LogData("rawCommand", isSecret ? shown.getString() : command.getUtf8());

    StringBuffer status;
    if (!sendLine(line, isSecret ? shown.getString() : nullptr, params, log) || !readStatusLine(status, params, log) ||
        !(m_awaitsCredentials || isSuccess(status, log))) {
        return false;
    }
    const bool hasLines =
        isOneOf(verb, {"CAPA", "RETR", "TOP"}) || (!hasArguments && isOneOf(verb, {"LIST", "UIDL", "AUTH"}));
    DataBuffer lines;
    if (hasLines && !m_awaitsCredentials &&
        !(readListing(lines, params, log) && status.append(lines) && status.append(".\r\n")))
        return false;
    return status.isValidUtf8() ? response.setFromSbUtf8(status) : response.setFromAnsi(status.getString());
}

// ---- Connecting ----

bool Pop3::popStls(_clsTls& options, SocketParams& params, LogBase& log) {
    StringBuffer line;
    DataBuffer capabilities;
    log.LogInfo("Fetching POP3 capabilities...");
    if (cmdOneLineResponse("CAPA", line, params, log)) readListing(capabilities, params, log);
    log.LogInfo("Converting to TLS secure connection...");
    if (!cmdOneLineResponse("STLS", line, params, log)) {
        if (!containsNoCase(textOf(capabilities), "STLS")) log.LogError("This server doesn't offer STARTTLS.");
        return failWith(log, "Failed to get STLS response");
    }
    return m_connection.convertToTls(m_hostname, options, m_connection.m_readTimeoutMs, params, log);
}

bool Pop3::openPopConnection(_clsTls& options, SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "pop3OpenConnection");
    const PercentPause pause(params);
    closePopConnection();
    m_greeting.clear();
    m_accountChanged = false;
    m_connHostname = m_hostname;
    if (m_hostname.getSize() == 0) return failWith(log, "No POP3 hostname specified for connect.");
    log.LogInfo("Connecting to POP3 server");
    log.LogDataSb("hostname", m_hostname);
    log.LogDataLong("port", m_port);
    log.LogDataLong("tls", m_implicitTls);
    log.LogDataLong("connectTimeoutMs", options.m_connectTimeoutMs);
    log.LogDataLong("isInSshTunnel", m_connection.getSshTransport() != nullptr);
    if (!m_connection.open(m_hostname, m_port, m_implicitTls, options, params, log)) return false;
    log.LogInfo("Connected to POP3 server");
    m_connection.m_sessionLog.setString("**** Connected to ");
    m_connection.m_sessionLog.append(m_hostname);
    m_connection.m_sessionLog.append_d(":%d\r\n", m_port);

    const bool isGreeted = readStatusLine(m_greeting, params, log);
    if (!isGreeted && !m_implicitTls) ZelvaneSocket::logNoGreeting(params, "PopSsl", log);
    const bool ok =
        isGreeted && isSuccess(m_greeting, log) && (!m_useStls || m_implicitTls || popStls(options, params, log));
    m_greeting.trim2();
    log.LogDataSb("greeting", m_greeting);
    if (ok) m_connection.getSock2_careful()->logConnectionType(log);
    if (!ok) closePopConnection();
    return ok;
}

bool Pop3::connectAndLogIn(_clsTls& options, StringBuffer& response, SocketParams& params, LogBase& log) {
    response.clear();
    if (!openPopConnection(options, params, log)) return failWith(log, "Failed to connect to POP3 server.");
    return pop_authenticate(response, params, log) || failWith(log, "Authentication failed.");
}

bool Pop3::ensureTransactionState(_clsTls& options, SocketParams& params, LogBase& log) {
    if (m_inTransaction && (!m_connection.isConnected() || m_connection.hasUnreadBytes()))
        lose("The POP3 session has ended.", params, log);
    if (m_inTransaction && !m_accountChanged) return true;
    if (m_inTransaction && hasMarkedForDelete()) popQuit(params, log);
    StringBuffer response;
    if (!params.m_aborted && connectAndLogIn(options, response, params, log)) return true;
    if (params.m_aborted) log.LogInfo("Application aborted POP3 operation.");
    if (params.m_aborted || m_useStls || !response.containsSubstringNoCase("requires SSL")) return false;
    log.LogInfo("Will retry with POP3 STLS...");
    m_useStls = true;
    m_useStls = connectAndLogIn(options, response, params, log);
    return m_useStls;
}

// ---- Logging in ----

bool Pop3::pop_login(StringBuffer& response, SocketParams& params, LogBase& log) {
    if (m_username.getSize() == 0 || m_password.isEmpty())
        return failWith(log, m_oauth2AccessToken.isEmpty()
                                 ? "Cannot login - username and/or password missing"
                                 : "Cannot login - username and/or oauth2 access token missing");
    XString password;
    m_password.get(password);
    StringBuffer timestamp, user("USER ");
    const bool offersApop = m_greeting.getDelimited("<", ">", true, timestamp) && timestamp.containsChar('@');
    if (offersApop) log.LogInfo("APOP is supported.");
    if (offersApop && m_useApop) {
        log.LogInfo("Using APOP authentication.");
        SecretText both(timestamp.getString()), command("APOP ");
        both.append(password.getUtf8Sb());
        unsigned char digest[16];
        _zvMd5::digestString(both, digest);
        command.append2(m_username.getString(), " ");
        DataBuffer::toHexString2(digest, sizeof digest, false, command, true);
        return cmdOneLineResponse(command, response, params, log, "APOP ****");
    }
    // Without TLS, others can read what PASS sends. A server that knows nothing better says so, also one without CAPA.
    if (!m_connection.isEncrypted() && ask("AUTH CRAM-MD5", nullptr, response, params, log) && m_awaitsCredentials) {
        DataBuffer challenge;
        challenge.appendEncoded(response.getString() + 1, "base64");
        SecretText answer, command;
        _zvCramMD5::generateData(m_username, password.getUtf8Sb(), challenge, answer);
        const bool ok = ContentCoding::encodeBase64_noCrLf(answer.getString(), answer.getSize(), command) &&
                        cmdOneLineResponse(command, response, params, log, "****");
        if (ok || !m_connection.isConnected()) return ok;  // a server that has only hashes can't check it
    }
    SecretText pass("PASS ");
    return user.append(m_username) && pass.append(password.getUtf8Sb()) &&
           cmdOneLineResponse(user, response, params, log) &&
           cmdOneLineResponse(pass, response, params, log, "PASS ****");
}

bool Pop3::pop_xoauth2(StringBuffer& response, SocketParams& params, LogBase& log) {
    // These take no initial response.
    const bool inTwoSteps =
        m_greeting.containsSubstring("Microsoft Exchange") || m_greeting.containsSubstring("Exchange POP");
    LogContextExitor context(log, inTwoSteps ? "pop_office365_xoauth2" : "pop_xoauth2");
    if (inTwoSteps && !(ask("AUTH XOAUTH2", nullptr, response, params, log) && m_awaitsCredentials)) return false;
    SecretText command(inTwoSteps ? "" : "AUTH XOAUTH2 ");
    StringBuffer shown(command.getString());
    shown.append("<base64 string in XOAUTH2 format>");
    const bool ok = appendXOAuth2Response(m_username.getString(), m_oauth2AccessToken.getUtf8(), command) &&
                    cmdOneLineResponse(command, response, params, log, shown.getString());
    if (m_awaitsCredentials) logXOAuth2Refusal(response.getString() + 1, log);
    return ok;
}

bool Pop3::spaLoginUsingZelvane(StringBuffer& response, SocketParams& params, LogBase& log) {
    const XString user(m_username.getString()), noDomain;
    XString password;
    m_password.get(password);
    StringBuffer type1, challenge;
    SecretText type3;
    if (!appendNtlmMessage(user, password, noDomain, nullptr, type1, log)) return false;
    if (!ask("AUTH NTLM", nullptr, response, params, log) || !(m_awaitsCredentials || isSuccess(response, log)))
        return failWith(log, "Failed to get AUTH NTLM response");
    if (!ask(type1, nullptr, response, params, log) || !m_awaitsCredentials)
        return failWith(log, "Bad NTLM Type1 response");
    append(challenge, trimmed(textOf(response).substr(1)));
    log.LogDataSb("NtlmChallenge", challenge);
    if (!appendNtlmMessage(user, password, noDomain, challenge.getString(), type3, log)) return false;
    if (!cmdOneLineResponse(type3, response, params, log, "****"))
        return failWith(log, "Failed to get NTLM Type3 response");
    log.LogInfo("NTLM authentication succeeded.");
    return true;
}

bool Pop3::pop_authenticate(StringBuffer& response, SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "Pop3Authenticate");
    response.clear();
    if (m_inTransaction && !m_accountChanged) return true;
    log.LogDataSb("username", m_username);
    log.LogDataLong("popSPA", m_useSpa);
    // The password of another host isn't for this server.
    if (m_inTransaction || !m_connHostname.equals(m_hostname)) return failWith(log, "no connection.");
    forgetMailbox();
    const bool hasToken = !m_oauth2AccessToken.isEmpty() && m_username.getSize();
    if (m_useSpa) {
        m_inTransaction = spaLoginUsingZelvane(response, params, log);
    } else if (hasToken) {
        m_inTransaction = pop_xoauth2(response, params, log);
    } else {
        m_inTransaction = pop_login(response, params, log);
    }
    if (m_inTransaction) {
        m_sessionId++;
        m_accountChanged = false;
        log.LogInfo("POP3 authentication success");
        return true;
    }
    if (m_awaitsCredentials) closePopConnection();  // it would take the next command for an answer
    if (!m_useSpa && !hasToken && MailProviders::isGmailPopHost(m_hostname.getString())) {
        log.LogInfo("Check to see if captcha is unlocked on your GMail account.");
        log.LogInfo("The provider's help pages tell how.");
    }
    return failWith(log, response.containsSubstringNoCase("requires SSL") ? "POP3 authentication requires SSL/TLS"
                                                                          : "POP3 authentication failed");
}
