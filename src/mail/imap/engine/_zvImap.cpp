// The connection, and commands with their responses.

#include "mail/imap/engine/_zvImap.h"

#include <algorithm>
#include <utility>

#include "core/base/RefCountedObjectOwner.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/progress/ProgressMonitor.h"
#include "mail/common/MailConnection.h"
#include "mail/common/MailProviders.h"
#include "mail/imap/engine/ImapTexts.h"
#include "mail/imap/parse/ImapCursor.h"
#include "mail/imap/parse/ImapResponses.h"
#include "mail/imap/parse/ImapResultSet.h"
#include "net/connection/Socket2.h"
#include "net/options/_clsTls.h"

namespace {

constexpr char kNoConnection[] = "No connection to IMAP server.";
constexpr char kInfo[] = "----INFO----\r\n", kError[] = "----ERROR----\r\n", kRequest[] = "----IMAP REQUEST----\r\n",
               kResponse[] = "----IMAP RESPONSE----\r\n";

void tell(const char* name, std::string_view text, const ImapIo& io) {
    if (io.params.m_progressMonitor) io.params.m_progressMonitor->progressInfo(name, std::string(text).c_str());
    if (io.log.m_verboseLogging) io.log.LogData(name, std::string(trimmedView(text)).c_str());
}

// The line is "* BYE", and why the server ends the connection.
void logFarewell(std::string_view line, LogBase& log) {
    log.LogData("cause", ("The server has answered: " + std::string(withoutLineEnd(line.substr(2)))).c_str());
}

bool breaksLine(std::string_view text) { return text.find_first_of(std::string_view("\r\n\0", 3)) != text.npos; }

}  // namespace

_zvImap::~_zvImap() { closeImapSocket(); }

void _zvImap::logSession(const char* heading, std::string_view text) {
    constexpr unsigned int kMost = 25000000, kKept = 20000000;
    if (!m_keepSessionLog) return;
    if (heading && m_sessionLog.lastByte() != '\n') m_sessionLog.appendStr("\r\n");
    if (heading) m_sessionLog.appendStr(heading);
    m_sessionLog.append(text.data(), static_cast<unsigned int>(text.size()));
    if (m_sessionLog.getSize() > kMost) m_sessionLog.slideTailToFront(kKept);
}

// ---- The connection ----

bool _zvImap::fail(const char* error, LogBase& log) {
    logSession(kError, error);
    handleSocketFailure();
    return failWith(log, error);
}

void _zvImap::handleSocketFailure() {
    m_seemsConnected = false;
    m_idleTag.clear();
    if (!m_socket) return;
    LogNull quiet;
    m_socket->sockClose(Farewell::kNone, 0, quiet);
    if (!m_socket->isSsh()) std::exchange(m_socket, nullptr)->decRefCount();
}

void _zvImap::closeImapSocket() {
    handleSocketFailure();
    if (m_socket) std::exchange(m_socket, nullptr)->decRefCount();
}

Socket2* _zvImap::renewSocket() {
    closeImapSocket();
    if ((m_socket = Socket2::createNewSocket2())) m_socket->incRefCount();
    return m_socket;
}

void _zvImap::imapDisconnect(const ImapIo& io) {
    constexpr unsigned int kCloseWaitMs = 200;
    m_numEmailsInMailbox = 0;
    if (const RefCountedObjectOwner held(m_socket); m_seemsConnected) {
        logSession(kInfo, "Disconnecting...");
        m_socket->sockClose(Farewell::kTls, kCloseWaitMs, io.log, io.params.m_progressMonitor);
    }
    handleSocketFailure();
}

bool _zvImap::isImapConnected(LogBase& log) {
    if (m_seemsConnected && !m_socket->isSock2Connected(true, log)) handleSocketFailure();
    return m_seemsConnected;
}

bool _zvImap::connectToImapServer(const StringBuffer& host, int port, StringBuffer& greeting, _clsTls& options,
                                  const ImapIo& io) {
    LogContextExitor context(io.log, "connectToImapServer");
    io.log.LogDataSb("hostname", host);
    io.log.LogDataLong("port", port);
    imapDisconnect(io);
    logSession(kInfo, std::string("Connecting to IMAP server at ") + host.getString() + ":" + std::to_string(port));
    Socket2* const socket = m_socket ? m_socket : renewSocket();
    const RefCountedObjectOwner held(socket);
    if (!socket || !socket->socket2Connect(host, port, m_ssl, options, m_readTimeoutMs, io.params, io.log) ||
        socket != m_socket)
        return fail("Connect Failed.", io.log);
    m_seemsConnected = true;
    socket->setTcpNoDelay(true, io.log);
    socket->SetKeepAlive(true);
    socket->logConnectionType(io.log);

    DataBuffer line;
    logSession(kResponse, {});
    if (!getServerResponseLine2(line, m_readTimeoutMs, io)) {
        if (!m_ssl) ZelvaneSocket::logNoGreeting(io.params, "Ssl", io.log);
        return fail("Failed to get greeting.", io.log);
    }
    showResponse(viewOf(line), io);
    greeting.append(line);
    if (ImapCursor(viewOf(line)).takeUntagged("BYE")) {
        io.log.LogDataSb_copyTrim("greeting", greeting);
        logFarewell(viewOf(line), io.log);
        return fail("The IMAP server refuses the connection.", io.log);
    }
    if (line.firstByte() != '*') {
        io.log.LogDataSb_copyTrim("greeting", greeting);
        return fail("This seems to be no IMAP server.", io.log);
    }
    return !m_startTls || socket->isTls() || negotiateTls(host, options, io) || fail("STARTTLS failed.", io.log);
}

bool _zvImap::negotiateTls(const StringBuffer& host, _clsTls& options, const ImapIo& io) {
    if (!command("STARTTLS", io) || !io.response.isOK(io.log) || !m_seemsConnected) return false;
    return m_socket->convertToTls(host, options, m_readTimeoutMs, io.params, io.log);
}

// ---- Sending ----

const char* _zvImap::getNextTag() {
    for (int i = 3; i >= 0 && ++m_tagLetters[i] > 'z'; --i) m_tagLetters[i] = 'a';
    return m_tagLetters;
}

bool _zvImap::sendBytes(std::string_view bytes, const ImapIo& io) {
    constexpr unsigned int kChunk = 65536;
    if (!m_seemsConnected) return failWith(io.log, kNoConnection);
    // An event handler may disconnect while the socket is in use.
    const RefCountedObjectOwner held(m_socket);
    return bytes.empty() ||
           m_socket->s2_sendManyBytes(bytes.data(), static_cast<unsigned int>(bytes.size()), kChunk, m_readTimeoutMs,
                                      io.log, io.params) ||
           fail("Failed to send to IMAP server.", io.log);
}

bool _zvImap::sendLine(std::string_view text, std::string_view shown, const ImapIo& io) {
    io.log.goOn();
    DataBuffer line;
    line.m_secure = true;
    if (!line.append(text.data(), static_cast<unsigned int>(text.size())) || !line.appendStr("\r\n"))
        return fail("Failed to send to IMAP server.", io.log);
    const std::string shownLine = std::string(shown) + "\r\n";
    logSession(kRequest, shownLine);
    if (!sendBytes(viewOf(line), io)) return false;
    tell("ImapCmdSent", shownLine, io);
    logSession(kResponse, {});
    return true;
}

bool _zvImap::beginCommand(std::string_view text, std::string_view shown, const ImapIo& io) {
    if (isIdling()) {  // the server waits for DONE, and would never answer
        io.response.begin("");
        return failWith(io.log, "In the IDLE state no other command is possible. Call IdleDone first.");
    }
    const char* const tag = getNextTag();
    io.response.begin(tag);
    StringBuffer command(tag);
    command.append2(" ", std::string(shown).c_str());
    if (m_seemsConnected) m_lastCommand.setString(command);
    DataBuffer line;
    line.m_secure = true;
    if (line.appendStr(tag) && line.appendChar(' ') &&
        line.append(text.data(), static_cast<unsigned int>(text.size())) &&
        sendLine(viewOf(line), command.getString(), io))
        return true;
    ImapCursor words(shown);
    words.takeWord("UID");
    const std::string verb(words.readAtom());
    io.log.LogError(verb == "LIST" || verb == "LSUB" ? "Failed to send LIST/LSUB command"
                                                     : ("Failed to send " + verb + " command").c_str());
    io.log.LogDataSb("ImapCommand", command);
    return false;
}

// ---- Receiving ----

bool _zvImap::getServerResponseLine2(DataBuffer& line, unsigned int timeoutMs, const ImapIo& io) {
    constexpr unsigned int kMostOfALine = 128 * 1024 * 1024;  // the answer to a search is a single one
    if (!m_seemsConnected) return failWith(io.log, kNoConnection);
    const RefCountedObjectOwner held(m_socket);
    if (!m_socket->receiveUntilMatchDb("\r\n", nullptr, line, timeoutMs, io.params, io.log, kMostOfALine)) {
        if (io.params.m_logTimeouts || !io.params.hasOnlyTimeout())
            io.params.logSocketResults("getImapResponseLine", io.log);
        return false;
    }
    if (!line.endsWithStr("\r\r\n")) return true;
    line.shorten(2);
    return line.appendChar('\n');
}

void _zvImap::showResponse(std::string_view text, const ImapIo& io) {
    if (m_isQuiet) return;
    logSession(nullptr, text);
    tell("ImapCmdResp", text, io);
}

bool _zvImap::getNResponseBytes(int64_t n, const ImapIo& io) {
    constexpr int64_t kMostOfALiteral = 0xFF000000, kMostOnTrust = 64 * 1024 * 1024, kSmallRead = 16384;
    const unsigned int readSize = n > kSmallRead ? ZelvaneSocket::kBulkChunk : kSmallRead;
    DataBuffer* const bytes = n <= kMostOfALiteral ? io.response.addLiteral() : nullptr;
    if (!bytes ||
        !bytes->ensureBuffer(static_cast<unsigned int>(std::min(n, kMostOnTrust) + (n > kSmallRead ? readSize : 0))))
        return failWith(io.log, "Failed to allocate memory for IMAP response bytes.");
    const RefCountedObjectOwner held(m_socket);
    if (!m_seemsConnected || (n > 0 && !ReadUntilMatchSrc::rumReceiveN(*m_socket, static_cast<unsigned int>(n), *bytes,
                                                                       readSize, m_readTimeoutMs, io.params, io.log))) {
        io.params.logSocketResults("imapGetNBYtes", io.log);
        return failWith(io.log, "Failed while receiving IMAP response bytes.");
    }
    if (io.response.m_hidesLiterals) {
        showResponse("(" + std::to_string(n) + " bytes)\r\n", io);
    } else {
        showResponse(viewOf(*bytes), io);
        if (n <= kSmallRead) bytes->minimizeMemoryUsage2(256);  // there may be many thousands
    }
    return true;
}

// Of which the first line has come.
bool _zvImap::readEntry(DataBuffer& line, const ImapIo& io) {
    const bool mayHaveLiterals = line.firstByte() == '*' && !isUntaggedStatus(viewOf(line));
    if (!io.response.beginEntry()) return false;
    while (io.response.appendLine(line)) {
        showResponse(viewOf(line), io);
        const int64_t size = mayHaveLiterals ? announcedLiteralSize(viewOf(line)) : -1;
        if (size < 0) return true;
        if (!getNResponseBytes(size, io) || !getServerResponseLine2(line, m_readTimeoutMs, io)) break;
    }
    return false;
}

_zvImap::Answer _zvImap::awaitContinuation(const ImapIo& io, const Hear& hear) {
    int numFarewells = 0;  // one provider repeats it until the client hangs up
    for (DataBuffer line;;) {
        const bool aborted = io.params.spAbortCheck(io.log);
        if (aborted || numFarewells > 1 || !getServerResponseLine2(line, m_readTimeoutMs, io) || !readEntry(line, io)) {
            const std::string_view last = io.response.entry(io.response.size() - 1);
            if (ImapCursor(last).takeUntagged("BYE")) logFarewell(last, io.log);
            fail(aborted ? "Aborted when getting response lines from IMAP server."
                         : "Failed to get next response line from IMAP server.",
                 io.log);
            return kNoAnswer;
        }
        const std::string_view entry = io.response.entry(io.response.size() - 1);
        if (io.response.isTagged(entry)) return kTagged;
        if (entry[0] == '+') return kContinuation;
        if (ImapCursor(entry).takeUntagged("BYE")) ++numFarewells;
        if (hear) hear(io.response.size() - 1);
    }
}

bool _zvImap::getCompleteResponse(const ImapIo& io, const Hear& hear) {
    Answer answer;
    while ((answer = awaitContinuation(io, hear)) == kContinuation) continue;
    return answer == kTagged;
}

// ---- Commands ----

static bool refuseLineBreak(const ImapIo& io) {
    io.response.begin("");
    return failWith(io.log, "An IMAP command cannot contain a line break.");
}

bool _zvImap::command(std::string_view text, const ImapIo& io) {
    return breaksLine(text) ? refuseLineBreak(io) : beginCommand(text, text, io) && getCompleteResponse(io);
}

bool _zvImap::command(const ImapCommandText& command, const ImapIo& io) {
    const std::string_view text = command.text;
    if (command.pauses.empty()) return this->command(text, io);
    const auto piece = [&](size_t i) {
        const size_t start = i == 0 ? 0 : command.pauses[i - 1];
        return text.substr(start, i < command.pauses.size() ? command.pauses[i] - 2 - start : text.npos);
    };
    if (breaksLine(piece(0))) return refuseLineBreak(io);
    if (!beginCommand(piece(0), piece(0), io)) return false;
    for (size_t i = 1; i <= command.pauses.size(); ++i) {
        if (const Answer answer = awaitContinuation(io); answer != kContinuation) return answer == kTagged;
        m_lastCommand.append2("\r\n", std::string(piece(i)).c_str());
        if (!sendLine(piece(i), piece(i), io)) return false;
    }
    return getCompleteResponse(io);
}

bool _zvImap::sendRawCommand(std::string_view text, const ImapIo& io) {
    constexpr std::string_view kMarker = "[replace-nulls]";
    text = trimmedView(text.substr(0, text.find('\0')));
    const bool hasNulls = text.substr(0, kMarker.size()) == kMarker;
    DataBuffer bytes;
    bytes.m_secure = true;
    if (!bytes.append(text.data(), static_cast<unsigned int>(text.size()))) return false;
    if (hasNulls) {
        bytes.removeHead(kMarker.size());
        bytes.replaceAllOccurances("<NULL>", 6, "", 1);
    }
    return beginCommand(viewOf(bytes), withoutCredentials(text), io) && getCompleteResponse(io);
}

bool _zvImap::logout(const ImapIo& io) {
    m_numEmailsInMailbox = 0;
    m_idleTag.clear();
    logSession(kInfo, "Logout...");
    DataBuffer line;
    return beginCommand("LOGOUT", "LOGOUT", io) && getServerResponseLine2(line, m_readTimeoutMs, io) &&
           readEntry(line, io);
}

bool _zvImap::appendMime(const std::string& arguments, std::string_view mime, const ImapIo& io) {
    LogContextExitor context(io.log, "appendMime");
    mime.remove_prefix(std::min(mime.find_first_not_of(" \t\r\n"), mime.size()));  // or there would be no header
    const std::string_view lineEnd = mime.size() > 1 && mime.substr(mime.size() - 2) == "\r\n" ? "" : "\r\n";
    const size_t size = mime.size() + lineEnd.size();
    const std::string text = "APPEND " + arguments + " {" + std::to_string(size) + "}";
    if (breaksLine(text)) return refuseLineBreak(io);
    if (!beginCommand(text, text, io)) return false;
    // Behind a refusal, each line of the message would be a command.
    const Answer answer = awaitContinuation(io);
    if (answer == kNoAnswer) return failWith(io.log, "Failed to get first APPEND response.");
    m_lastIntermediateResponse.setString(std::string(io.response.entry(io.response.size() - 1)).c_str());
    if (answer == kTagged) {
        io.log.LogDataSb_copyTrim("errorResponse", m_lastIntermediateResponse);
        io.response.isOK(io.log);
        if (m_lastIntermediateResponse.containsSubstringNoCase("Command received in Invalid state"))
            io.log.LogError(
                "Check to make sure the session is in the authenticated state.  It may be that the login never "
                "happened or failed.");
        return false;
    }

    const StringBuffer tag(m_tagLetters);
    io.response.begin(tag.getString());
    io.log.LogDataInt64("mimeLength", static_cast<int64_t>(size));
    const bool sent = sendBytes(mime, io) && sendBytes(std::string(lineEnd) + "\r\n", io);
    m_lastAppendedMime.copyData(mime.data(), static_cast<unsigned int>(mime.size()));  // while the server stores it
    if (!sent) return failWith(io.log, "Failed to send MIME message");

    // One provider answers late unless another command follows.
    ImapResultSet noopResponse;
    const ImapIo noop{io.params, io.log, noopResponse};
    const bool nudges = m_socket && MailProviders::isGmail(m_socket->getLastConnectedHost().getString());
    if (nudges && !beginCommand("NOOP", "NOOP", noop)) return false;
    if (!getCompleteResponse(io)) return failWith(io.log, "Failed to get complete response after appending MIME.");
    for (int i = 0; i < io.response.size(); ++i)
        if (noopResponse.isTagged(io.response.entry(i))) return true;
    if (nudges) getCompleteResponse(noop);  // the message is stored, whatever becomes of this
    return true;
}

// ---- IDLE (RFC 2177) ----

bool _zvImap::idleStart(const ImapIo& io) {
    return beginCommand("IDLE", "IDLE", io) && awaitContinuation(io) == kContinuation &&
           m_idleTag.setString(m_tagLetters);
}

bool _zvImap::idleDone(const ImapIo& io) {
    io.response.begin(m_idleTag.getString());
    m_idleTag.clear();
    m_lastCommand.setString("DONE");
    return sendLine("DONE", "DONE", io) && getCompleteResponse(io);
}

bool _zvImap::idleCheck(int maxWaitMs, std::string& xml, const ImapIo& io) {
    constexpr int kMostNotices = 10000;
    constexpr unsigned int kWhenWaitingMs = 10, kForMoreMs = 1;
    if (!m_seemsConnected) return failWith(io.log, kNoConnection);
    const RefCountedObjectOwner held(m_socket);
    io.params.m_logTimeouts = false;
    if (maxWaitMs <= 0 && !m_socket->pollDataAvailable(io.params, io.log)) return !io.params.hasNonTimeoutError();

    DataBuffer line;
    unsigned int waitMs = maxWaitMs > 0 ? static_cast<unsigned int>(maxWaitMs) : kWhenWaitingMs;
    for (int i = 0; i < kMostNotices && isIdling(); ++i, waitMs = kForMoreMs) {
        if (!getServerResponseLine2(line, waitMs, io))
            return io.params.hasOnlyTimeout() ||
                   (!io.params.m_aborted && fail("Failed to receive IDLE data on socket.", io.log));
        io.response.begin(m_idleTag.getString());
        m_isQuiet = true;
        const bool isWhole = readEntry(line, io);
        m_isQuiet = false;
        const bool isFarewell = ImapCursor(io.response.entry(0)).takeUntagged("BYE");
        if (isFarewell) logFarewell(io.response.entry(0), io.log);
        if (!isWhole || isFarewell) return fail("Failed to receive IDLE data on socket.", io.log);
        if (!io.response.statusLine().empty()) m_idleTag.clear();  // the server has ended it
        if (!parseAddIdleResponseLine(io.response, 0, xml, io.log))
            io.log.LogData("idleResponseParseError", std::string(withoutLineEnd(io.response.entry(0))).c_str());
    }
    return true;
}
