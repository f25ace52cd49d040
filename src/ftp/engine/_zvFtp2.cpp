// The control channel: commands and their replies.

#include "ftp/engine/_zvFtp2.h"

#include <algorithm>
#include <cstring>

#include "core/base/RefCountedObjectOwner.h"
#include "core/log/LogNull.h"
#include "core/text/NameBytes.h"
#include "net/connection/Socket2.h"

namespace {

constexpr unsigned int kMostOfALine = 65536;
// Bounds two things: the text of one reply, and the stray bytes that prepControlChannel drops
// before it gives the connection up. Both test before they add more, so the last piece may go past
// it.
constexpr unsigned int kMostOfAReply = 16 * 1024 * 1024;
// readReply counts first and compares then, so 32 in a row pass and the 33rd closes the
// connection.
constexpr int kMostPreliminaries = 32;
constexpr unsigned int kCommandChunk = 65536;
constexpr char kNotConnectedText[] = "Not connected.";

// Of a line that begins with three digits and a space or a hyphen; else -1.
int statusCodeOf(const StringBuffer& line) {
    // The size includes the line break. "226 ok\r\n" has a code; "226\r\n" has none, since a
    // carriage return follows the digits; nor has "2265 x\r\n", where strspn counts four digits.
    const bool hasCode = line.getSize() > 4 && strspn(line.getString(), "0123456789") == 3 &&
                         (line.charAt(3) == ' ' || line.charAt(3) == '-');
    return hasCode ? line.intValue() : -1;
}

// The comparison is with the whole text, so it matches only where the name comes as the separate
// argument.
bool makesName(const char* command) {
    for (const char* const one : {"STOR", "APPE", "MKD", "RNTO"})
        if (strcmp(command, one) == 0) return true;
    return false;
}

}  // namespace

_zvFtp2::_zvFtp2() {
    LogNull quiet;
    m_password.setSecString(m_secretKey, "wuxa", quiet);  // anonymous logins want some text
    m_received.events.m_kind = PerformanceMon::kReceive;
    m_sent.events.m_kind = PerformanceMon::kSend;
}

_zvFtp2::~_zvFtp2() { releaseControlSocket(); }

// ---- The connection ----

void _zvFtp2::releaseControlSocket() {
    releaseListenSocket(true);
    // All this is reset even without a socket. A count left over from the old connection would
    // make checkLastStatusCode wait on the next one for replies that nobody owes.
    m_seemsConnected = m_serverCertVerified = false;
    m_repliesDue = m_preliminariesInARow = 0;
    if (!m_controlSocket) return;
    LogNull quiet;
    m_controlSocket->sockClose(Farewell::kNone, 0, quiet);
    // The member is cleared before the reference goes, so nothing finds the old pointer in it. A
    // method further up the stack that holds its own reference can still finish with the socket.
    std::exchange(m_controlSocket, nullptr)->decRefCount();
}

void _zvFtp2::closeControlConnection(bool sendQuit, const FtpIo& io) {
    // Upper limits for a polite end. With an idle timeout of 60000 ms the reply to QUIT gets 3000
    // ms, with one of 1000 ms it gets 1000. A QUIT that fails changes nothing: the socket is
    // released in any case.
    constexpr unsigned int kQuitWaitMs = 3000, kCloseWaitMs = 2000;
    if (sendQuit && isConnected(io.log)) {
        LogContextExitor context(io.log, "Disconnect");
        FtpReply reply;
        if (sendCommandUtf8("QUIT", nullptr, io)) readReply(reply, idleTimeoutUpTo(kQuitWaitMs), io);
    }
    // Looks at the member again, because the exchange of QUIT may already have released the
    // socket.
    if (const RefCountedObjectOwner held(m_controlSocket); held.m_object)
        m_controlSocket->sockClose(Farewell::kTls, idleTimeoutUpTo(kCloseWaitMs), io.log, io.monitor());
    releaseControlSocket();
}

bool _zvFtp2::isConnected(LogBase& log) {
    if (m_controlSocket && !m_controlSocket->isSock2Connected(true, log)) releaseControlSocket();
    return m_controlSocket != nullptr;
}

bool _zvFtp2::checkConnected(LogBase& log) {
    return isConnected(log) ||
           failWith(log,
                    "Not connected to an FTP server.  The connection was previously lost, or it was never "
                    "established.\r\nIf a previous call to Zelvane failed, your application must first reconnect and "
                    "re-login, and if needed, change to the correct remote directory before sending another command.");
}

unsigned int _zvFtp2::idleTimeoutUpTo(unsigned int mostMs) const {
    // For mostMs = 3000: a setting of 0 gives 3000, 1000 stays 1000, and 60000 gives 3000. A
    // negative setting becomes a huge unsigned number and gives 3000 too.
    const auto ms = static_cast<unsigned int>(m_idleTimeoutMs);
    return ms == 0 || ms > mostMs ? mostMs : ms;
}

void _zvFtp2::logSession(const char* text) {
    if (m_keepSessionLog) m_sessionLog.append(text);
}

// ---- Sending ----

bool _zvFtp2::sendCommandUtf8(const char* command, const char* argument, const FtpIo& io) {
    // Builds and checks the whole line before it touches the connection, so a command that is
    // refused here leaves no trace on it. True means that the line is out and its reply is due; a
    // caller that doesn't read it leaves that to the next command.
    LogContextExitor context(io.log, "sendCommand", io.showsSteps());
    io.log.goOn();
    // `line` is the text, and `bytes` what goes out: names are in the server's charset, and may have others.
    StringBuffer line, given, bytes, shown;
    // Each of these may hold a password. `shown` gets no more than the first word.
    for (StringBuffer* const text : {&line, &given, &bytes}) text->setSecureBuf(true);
    line.append(command);
    // A whole line given as the command goes out without a blank at its end.
    if (argument && *argument && *command) line.append(" ");
    bytes.append(line);
    given.append(argument);
    line.append(given);
    // Asks about the joined line, so a password is noticed whether it came as the argument or
    // inside the command.
    const bool isSecret = isSecretCommand(line.getString(), shown);
    // A password must go out unchanged, so only other arguments get the prefix. `line` doesn't get
    // it, and the log shows the name as the caller gave it.
    if (!isSecret && looksLikeHome(given)) bytes.append("./");
    if (isSecret)
        appendNameBytes(given, m_commandCharset.copy().getString(), bytes);
    else
        appendPathForServer(given, bytes);
    // A break in the middle would make two commands of one, and the server would send a reply that
    // m_repliesDue doesn't count. The converted bytes are tested as well as the text.
    if (line.containsAnyOf("\r\n") || bytes.containsAnyOf("\r\n"))
        return failWith(io.log, "An FTP command cannot contain a line break.");
    if (makesName(command) && changesNewName(given))
        return failWith(io.log, "This server changes names that begin or end with a blank.");
    // Has to follow the conversion: UTF-8 never contains this byte, but "ÿ" becomes 0xFF in ISO
    // 8859-1. Doubled, it means the plain byte to a Telnet reader.
    if (hasQuirk(kWantsEscapedFF)) bytes.replaceAllOccurances("\xFF", "\xFF\xFF");
    if (!bytes.append("\r\n") || line.isIncomplete() || bytes.isIncomplete()) return false;

    // Replies still due are collected before prepControlChannel runs. The other way round, it
    // would throw them away as unexpected while m_repliesDue still counted them.
    if (!checkConnected(io.log) || !checkLastStatusCode(io)) return false;
    if (!prepControlChannel(io))
        return failWith(io.log, "Failed to ensure that the FTP control channel is clear and ready.");

    if (io.showsSteps()) logCommand("sendingCommand", line.getString(), io.log);
    if (io.log.m_verboseLogging && !isSecret && !line.is7bit(0))
        io.log.LogDataQP("sendingCommandQP", bytes.getString());
    shown.append(" ****\r\n");
    line.append("\r\n");
    logSession(isSecret ? shown.getString() : line.getString());
    if (!sendLine(bytes, io)) return failWith(io.log, "Failed to send command on FTP control connection.");
    io.tell("FtpCmdSent", isSecret ? shown.getString() : bytes.getString());
    return true;
}

bool _zvFtp2::sendLine(const StringBuffer& bytes, const FtpIo& io) {
    if (!m_controlSocket) return failWith(io.log, kNotConnectedText);
    // An event handler may disconnect while the socket is in use.
    const RefCountedObjectOwner held(m_controlSocket);
    const UncountedTraffic uncounted(io.monitor());
    unsigned int numSent = 0;
    const bool ok = m_controlSocket->s2_SendString(bytes, kCommandChunk, m_idleTimeoutMs, numSent, io.log, io.params);
    // What counts is what went out, not only the result. Of a line of 10 bytes, 10 sent make a
    // reply due even if the call failed; 4 sent end the connection; 0 sent leave it as it was,
    // with nothing due.
    if (ok || numSent == bytes.getSize())
        ++m_repliesDue;
    else if (numSent > 0)
        releaseControlSocket();  // the next command would become the end of this one
    return ok;
}

bool _zvFtp2::checkLastStatusCode(const FtpIo& io) {
    // The wait for each line. An idle timeout of 5000 ms or more gives 5000; a shorter one gives
    // 2000, even if it is 500 or 0.
    constexpr int kPatientMs = 5000, kHastyMs = 2000;
    if (m_repliesDue == 0) return true;
    LogContextExitor context(io.log, "lastWasIntermediate");
    // A preliminary reply doesn't lower the count, so after a "150" the loop goes on to the "226"
    // that belongs to it.
    for (FtpReply reply; m_repliesDue > 0;) {
        if (readReply(reply, m_idleTimeoutMs < kPatientMs ? kHastyMs : kPatientMs, io)) continue;
        // After an abort the debt stays on the books, and the next command tries again to collect
        // it.
        if (io.params.m_aborted) return false;
        releaseControlSocket();
        return failWith(io.log, "The reply to an earlier command did not arrive.  The connection is closed.");
    }
    return true;
}

bool _zvFtp2::prepControlChannel(const FtpIo& io) {
    constexpr unsigned int kReadSize = 2000;
    // Needed although checkConnected has just passed: a late 425 or 522 can make readReply release
    // the socket and still return true.
    if (!m_controlSocket) return failWith(io.log, kNotConnectedText);
    Socket2& socket = *m_controlSocket;
    const RefCountedObjectOwner held(&socket);
    const UncountedTraffic uncounted(io.monitor());
    DataBuffer bytes;
    if (socket.takeRumBuffered(bytes) && !bytes.empty())
        io.log.LogDataQP2("unexpectedBufferedResponse", bytes.getData2(), std::min(bytes.getSize(), kReadSize));

    // Each round adds at least 1, so the loop reaches its limit even if reads succeed without
    // bringing bytes.
    for (unsigned int total = 0; socket.pollDataAvailable(io.params, io.log); total += std::max(bytes.getSize(), 1u)) {
        if (io.isAborted()) return failWith(io.log, "aborted by app.");
        if (total > kMostOfAReply) {
            releaseControlSocket();
            return failWith(io.log, "The server doesn't stop sending.");
        }
        bytes.clear();
        if (!socket.receiveBytes2a(bytes, kReadSize, m_idleTimeoutMs, io.params, io.log)) break;
        if (total < kMostOfALine) io.log.LogDataQP2("unexpectedResponse", bytes.getData2(), bytes.getSize());
    }
    // A timeout only means that nothing more came, and is no failure. Its flag is cleared below,
    // since the send that follows uses the same params.
    if (io.params.hasNonTimeoutError()) {
        io.params.logSocketResults("socketError", io.log);
        return false;
    }
    io.params.initFlags();
    return true;
}

// ---- Receiving ----

bool _zvFtp2::readNextResponseLine(StringBuffer& line, unsigned int timeoutMs, const FtpIo& io) {
    if (!m_controlSocket) return failWith(io.log, kNotConnectedText);
    Socket2& socket = *m_controlSocket;
    const RefCountedObjectOwner held(&socket);
    DataBuffer bytes;
    const bool ok = socket.receiveUntilMatchDb("\n", nullptr, bytes, timeoutMs, io.params, io.log, kMostOfALine);
    if (!ok) {
        io.params.logSocketResults("readFtpReply", io.log);
        io.log.LogError("Failed to read FTP control channel reply.");
        // The beginning of a reply that is only late stays, for whoever collects it.
        bytes.clear();
        if (socket.copyRumBuffered(bytes) && !bytes.empty())
            io.log.LogDataQP2("receivedStrQP", bytes.getData2(), std::min(bytes.getSize(), kMostOfALine));
        // After a timeout or an abort the connection can go on, as the rest of the line may still
        // come. Any other failure ends it.
        if (!io.params.hasOnlyTimeout() && !io.params.m_aborted) releaseControlSocket();
        return false;
    }
    // A zero byte would end the text early for code that reads it as a C string, such as strspn in
    // statusCodeOf.
    bytes.replaceChar(0, ' ');
    line.clear();
    line.append(bytes);
    logSession(line.getString());
    return true;
}

// All its lines, since any may have the reason.
static void logRefusal(const StringBuffer& reply, LogBase& log) {
    constexpr unsigned int kMostShown = 500;
    StringBuffer cause("The server has answered: ");
    cause.append(reply);
    // "550-No such file\r\n550 Sorry\r\n" becomes "550-No such file 550 Sorry", on one line of the
    // log.
    cause.replaceAllOccurances("\r\n", " ");
    cause.trim2();
    log.LogDataSbN("cause", cause, kMostShown);
}

bool _zvFtp2::readReplyLines(FtpReply& reply, unsigned int timeoutMs, const FtpIo& io) {
    constexpr unsigned int kMostLogged = 256 * 1024;
    // The code of the first line, which the last one must repeat. Lines between them may have any
    // text, but one with three digits and a space counts as the last: "226-a" and then "200 b" is
    // a mismatch.
    int code = -1;
    for (StringBuffer line; readNextResponseLine(line, timeoutMs, io);) {
        if (reply.text.getSize() > kMostOfAReply || !reply.text.append(line)) {
            releaseControlSocket();
            return failWith(io.log, "The FTP reply is too long.");
        }
        const int lineCode = statusCodeOf(line);
        // Both are taken before the trimming, which would make "226" of "226 \r\n" and remove the
        // space that marks the last line.
        const bool isLast = lineCode >= 0 && line.charAt(3) == ' ', isShort = line.getSize() <= 4;
        line.trim2();
        // Holds a single line, so after a reply of several lines it is the last one that isn't
        // blank.
        if (line.getSize() > 0) m_lastReply.setString(line);
        if (io.showsSteps() && reply.text.getSize() < kMostLogged) io.log.LogDataQP_sb("replyLineQP", line);
        if (line.containsSubstring("Illegal PORT command") && isLast) {
            io.log.LogError("Try using Passive mode instead.");
            io.log.LogError("See the descriptions of the Passive and ForcePortIpAddress properties.");
        }

        if (code < 0) code = lineCode;
        if (code < 0) {
            io.log.LogError(isShort ? "Invalid 1st response line -- too short."
                                    : "Invalid 1st response line -- no status code.");
            io.log.LogDataSb("responseLine", line);
            return false;
        }
        if (!isLast) continue;
        if (lineCode != code)
            return failWith(io.log, "Status code in final response line does not match the 1st response line.");
        reply.code = code;
        if (code >= 400) logRefusal(reply.text, io.log);
        return true;
    }
    return false;
}

bool _zvFtp2::readReply(FtpReply& reply, unsigned int timeoutMs, const FtpIo& io) {
    LogContextExitor context(io.log, "readCommandResponse", io.showsSteps());
    const UncountedTraffic uncounted(io.monitor());
    reply.code = 0;
    reply.text.clear();
    const bool ok = readReplyLines(reply, timeoutMs, io);
    // The event comes after a failure too, with whatever lines had arrived.
    io.tell("FtpCmdResp", reply.text.getString());
    reply.text.trim2();
    if (std::exchange(io.params.m_tlsRenegotiated, false)) saveTlsSession();
    // A reply that failed stays due, so the next command waits for it first.
    if (!ok) return false;

    if (!reply.isPreliminary()) {
        // Only a final reply settles a command. One that answers none, such as a greeting, leaves
        // the count at 0.
        m_repliesDue = std::max(m_repliesDue - 1, 0);
        m_preliminariesInARow = 0;
        // Some servers drop a session when a transfer breaks off, and refuse data connections that don't resume it.
        if (std::exchange(m_dataHadOther, false) && (reply.code == 425 || reply.code == 522)) {
            io.log.LogError("The server no longer resumes the TLS session, which data connections need.");
            io.log.LogError("The connection counts as lost: connect again.");
            // The caller still gets this reply as one that was read; the next command finds the
            // connection gone.
            releaseControlSocket();
        }
    } else if (++m_preliminariesInARow > kMostPreliminaries) {
        releaseControlSocket();
        return failWith(io.log, "Too many intermediate replies.");
    }
    return true;
}

bool _zvFtp2::readUnformattedResponse(FtpReply& reply, const FtpIo& io) {
    constexpr unsigned int kReadSize = 2048;
    LogContextExitor context(io.log, "readUnformattedResponse");
    const RefCountedObjectOwner held(m_controlSocket);
    DataBuffer bytes;
    if (!m_controlSocket || !m_controlSocket->receiveSome(bytes, kReadSize, m_idleTimeoutMs, io.params, io.log)) {
        io.log.LogError("Failed to read unformatted FTP control channel response.");
        io.params.logSocketResults("socketError", io.log);
        return false;
    }
    if (std::exchange(io.params.m_tlsRenegotiated, false)) saveTlsSession();
    // Without a status code nothing shows where the answer ends, so the first piece received
    // settles everything. What comes later is dropped by prepControlChannel before the next
    // command.
    m_repliesDue = 0;
    // Made up here, so that callers who want a 2xx reply see success.
    reply.code = 200;
    reply.text.append(bytes);
    logSession(reply.text.getString());
    return true;
}

void _zvFtp2::readRepliesAfterFailedDataConn(const FtpIo& io) {
    constexpr unsigned int kWaitMs = 1000;
    LogContextExitor context(io.log, "readRepliesAfterFailedDataConn");
    // Reads up to the final reply, for example "150" and then "425", so that the control
    // connection stays usable for the next attempt.
    FtpReply reply;
    do {
        // A server that says nothing may still be waiting for that connection.
        if (!readReply(reply, idleTimeoutUpTo(kWaitMs), io)) return releaseControlSocket();
    } while (reply.isPreliminary());
}

// ---- Exchanges ----

bool _zvFtp2::exchange(const char* command, const char* argument, FtpReply& reply, const FtpIo& io) {
    // If sending fails, the caller must not find the code of an earlier exchange.
    // readUnformattedResponse also relies on the empty text, since it only appends.
    reply.code = 0;
    reply.text.clear();
    if (!sendCommandUtf8(command, argument, io)) return false;
    // Certain devices answer this without a status code.
    return strstr(command, "INFO FLASH") ? readUnformattedResponse(reply, io) : readCommandResponse(reply, io);
}

bool _zvFtp2::simpleCommandUtf8(const char* command, const char* argument, FtpReply& reply, const FtpIo& io) {
    LogContextExitor context(io.log, "simpleCommand", io.showsSteps());
    // After false, reply.code tells a refusal, such as 550, from a command that wasn't sent, which
    // leaves 0.
    return exchange(command, argument, reply, io) && reply.isSuccess();
}

bool _zvFtp2::simpleCommandUtf8(const char* command, const char* argument, const FtpIo& io) {
    FtpReply reply;
    return simpleCommandUtf8(command, argument, reply, io);
}
