// One mail: MAIL, RCPT, DATA and the message.
#include <algorithm>
#include <memory>
#include <vector>

#include "core/log/LogContextExitor.h"
#include "core/streams/OutputFile.h"
#include "mail/email/tree/Email2.h"
#include "mail/smtp/SmtpConnImpl.h"
#include "mail/smtp/SmtpDataWriter.h"
#include "mime/header/_zvEmailAddress.h"
#include "mime/header/MimeText.h"
#include "net/tcp/SocketDataReceiver.h"

using namespace mimetext;

// ---- Text from the application inside a command ----

namespace {

// Whether it can stand between angle brackets without ending them, or the line.
bool isPath(Text address) {
    if (std::any_of(address.begin(), address.end(), [](unsigned char c) { return c < ' ' || c == 0x7F; })) return false;
    bool inQuotes = false;
    for (size_t i = 0; i < address.size(); i++) {
        if (address[i] == '\\' && inQuotes)
            i++;
        else if (address[i] == '"')
            inQuotes = !inQuotes;
        else if (!inQuotes && (address[i] == '<' || address[i] == '>'))
            return false;
    }
    return !inQuotes;
}

Text withoutBrackets(Text address) {
    address = trimmed(address);
    while (beginsWith(address, "<")) address.remove_prefix(1);
    while (endsWith(address, ">") || endsWith(address, ";")) address.remove_suffix(1);
    return address;
}

void appendPath(Text address, StringBuffer& out) {
    out.appendChar('<');
    _zvEmailAddress::appendAsciiForm(address.data(), sizeOf(address), out);
    out.appendChar('>');
}

void appendKeywords(const char* parameter, const StringBuffer& keywords, StringBuffer& out) {
    StringBuffer value;
    for (char c : textOf(keywords)) {
        if (isLetter(c) || c == ',') value.appendChar(c);
    }
    if (value.getSize()) out.append2(parameter, value.getString());
}

// As "xtext" (RFC 3461).
void appendEnvelopeId(Text id, StringBuffer& out) {
    if (!id.empty()) out.append(" ENVID=");
    for (size_t i = 0; i < id.size(); i++) {
        const unsigned char c = id[i];
        const bool isEscape = i + 2 < id.size() && id.substr(i + 1, 2).find_first_not_of("0123456789ABCDEF") == npos;
        const bool isPlain = c > ' ' && c < 0x7F && c != '=' && (c != '+' || isEscape);
        if (isPlain) {
            out.appendUChar(c);
        } else {
            out.appendChar('+');
            out.appendHex(c, false, 2);
        }
    }
}

// What the server says while the message is on its way is read as its reply afterwards. A server that hangs up on a
// message has mostly said why, such as its size.
class ConnectionSink : public _zvOutput, private SocketDataReceiver {
  public:
    ConnectionSink(MailConnection& connection, unsigned int chunkSize, SocketParams& params)
        : m_connection(connection), m_chunkSize(chunkSize), m_params(params) {}

    bool _writeBytes(const char* data, unsigned int n, _zvIoParams&, LogBase& log) override {
        m_params.m_dataReceiver = this;
        const bool ok = m_connection.sendLogged(data, n, m_chunkSize, m_connection.m_readTimeoutMs, log, m_params);
        m_params.m_dataReceiver = nullptr;
        return ok;
    }

  private:
    bool handleReceivedData(const unsigned char* data, unsigned int n, bool& abort, SocketParams&, LogBase&) override {
        constexpr unsigned int kMostAhead = 1024 * 1024;
        Socket2* const socket = m_connection.getSock2_careful();
        abort = !socket || socket->getRumAlreadyBufferedSize() > kMostAhead || !socket->addRumBuffered(data, n);
        return true;
    }

    MailConnection& m_connection;
    const unsigned int m_chunkSize;
    SocketParams& m_params;
};

void logMimeToFile(const StringBuffer& path, const DataBuffer& mime) {
    LogNull log;
    const std::unique_ptr<OutputFile> file(path.getSize() ? OutputFile::openForAppendUtf8(path.getString(), log)
                                                          : nullptr);
    if (!file) return;
    _zvIoParams io;
    SmtpDataWriter writer(*file);
    file->writeString("--BEGIN SENT ZELVANE EMAIL--\n", io, log) && writer.writeDb(mime, io, log) &&
        writer.finish("\n--END SENT ZELVANE EMAIL--\n", io, log);
}

}  // namespace

// ---- The transaction ----

class SmtpConnImpl::Transaction {
  public:
    Transaction(SmtpConnImpl& engine, SmtpSend& send, SocketParams& params, LogBase& log)
        : m_engine(engine), m_send(send), m_params(params), m_log(log) {
        m_accepted.m_ownsObjects = true;
    }

    bool run() {
        if (!converse()) return false;
        m_send.goodAddresses.transferPtrs(m_accepted);
        return true;
    }

  private:
    bool converse();
    // These log why it can't go on.
    bool hasAllToSend();
    bool isSenderAccepted();
    bool areRecipientsAccepted();
    bool beginData();
    void sortOutRecipients();
    void appendCommand(size_t index, StringBuffer& out) const;
    bool exchangeEnvelope();
    bool readReply(size_t index);
    bool fileRecipient(Text address, const SmtpResponse& reply);
    bool giveUp(const char* reason, const char* error);
    bool sendMessage();
    bool readFinalReply();

    // The commands are numbered: MAIL is 0, then come the recipients, then DATA.
    size_t dataIndex() const { return m_addresses.size() + 1; }

    SmtpConnImpl& m_engine;
    SmtpSend& m_send;
    SocketParams& m_params;
    LogBase& m_log;
    std::vector<Text> m_addresses;
    ExtPtrArraySb m_accepted;
    bool m_anyRefused = false;
    SmtpResponse m_mailReply, m_dataReply;
    int m_refusalStatus = 0;  // of the first recipient that was refused for now only, else of the last one
    StringBuffer m_refusalMsg;
};

void SmtpSend::warnOfBadAddresses(LogBase& log) const {
    constexpr unsigned int kMostShown = 1000;
    if (badAddresses.getSize() == 0) return;
    XString addresses;
    badAddresses.toDelimitedString(", ", addresses);
    StringBuffer warning("These recipients don't get the message: ");
    warning.append(addresses.getUtf8());
    log.LogDataSbN("warning", warning, kMostShown);
}

void SmtpConnImpl::Transaction::sortOutRecipients() {
    for (int i = 0; i < m_send.recipients.getSize(); i++) {
        const Text address = withoutBrackets(textOf(*m_send.recipients.sbAt(i)));
        if (address.empty()) continue;
        if (isPath(address)) {
            m_addresses.push_back(address);
            continue;
        }
        m_log.LogDataQP_sb("bad_address", *m_send.recipients.sbAt(i));
        m_send.badAddresses.appendString(m_send.recipients.strAt(i));
        m_anyRefused = true;
    }
}

void SmtpConnImpl::Transaction::appendCommand(size_t index, StringBuffer& out) const {
    const bool withDsn = m_engine.offers(kDsn);
    if (index == 0) {
        out.append("MAIL FROM:");
        appendPath(withoutBrackets(textOf(m_send.reversePath)), out);
        if (withDsn) appendKeywords(" RET=", m_engine.m_dsnRet, out);
        if (withDsn) appendEnvelopeId(trimmed(textOf(m_engine.m_dsnEnvid)), out);
    } else if (index < dataIndex()) {
        out.append("RCPT TO:");
        appendPath(m_addresses[index - 1], out);
        if (withDsn) appendKeywords(" NOTIFY=", m_engine.m_dsnNotify, out);
    } else {
        out.append("DATA");
    }
    out.append("\r\n");
}

bool SmtpConnImpl::Transaction::fileRecipient(Text address, const SmtpResponse& reply) {
    StringBuffer text;
    append(text, address);
    m_log.LogDataSb(reply.isSuccess() ? "recipient" : "bad_address", text);
    if (!reply.isSuccess()) {
        m_anyRefused = true;
        if (m_refusalStatus / 100 != 4) {
            m_refusalStatus = m_engine.m_lastSmtpStatus;
            m_refusalMsg = m_engine.m_lastSmtpStatusMsg;
        }
        StringBuffer refusal("The server has refused ");
        refusal.append2(text.getString(), ": ");
        reply.logAsCause(refusal.getString(), m_log);
    }
    const bool filed = (reply.isSuccess() ? m_accepted : m_send.badAddresses).appendString(text.getString());
    ProgressMonitor* monitor = m_params.m_progressMonitor;
    if (filed && !(monitor && monitor->consumeProgress(SmtpSend::kUnitsPerRecipient, m_log))) return true;
    m_log.LogError("Aborted by application callback after receiving RCPT TO response.");
    m_params.m_aborted = true;
    return m_engine.loseConnection(m_params);
}

bool SmtpConnImpl::Transaction::readReply(size_t index) {
    const bool isOfRecipient = index > 0 && index < dataIndex();
    SmtpResponse reply;
    const bool wasRead = m_engine.readSmtpResponse(reply, m_params, m_log);
    if (index == 0) m_mailReply = reply;
    if (index == dataIndex()) m_dataReply = reply;
    if (!wasRead) {
        // The server has let a connection go that we have kept.
        if (index == 0) m_send.retryAdvised = m_engine.failedFor("ConnectionLost");
        if (isOfRecipient) m_log.LogError("Failed to read RCPT TO response.");
        return false;
    }
    if (reply.statusCode == 421) m_send.retryAdvised = true;
    if (reply.statusCode == 354 && index != dataIndex()) {
        m_engine.closeSmtpConnection();
        m_log.LogInfo("Try turning off the radiziv.SmtpPipelining property by setting it equal to false/0.");
        return m_engine.fail("DataFailure", "Strange that a 354 response was already received.", m_log);
    }
    return !isOfRecipient || !m_mailReply.isSuccess() || fileRecipient(m_addresses[index - 1], reply);
}

// MAIL and RCPT; DATA too where nothing depends on their replies. False when the connection is gone.
bool SmtpConnImpl::Transaction::exchangeEnvelope() {
    constexpr size_t kMostUnanswered = 102;  // or both sides would block on full buffers
    const bool pipelines = m_send.allowPipelining && m_engine.offers(kPipelining);
    const bool withData = pipelines && !m_send.verifyOnly && !m_engine.m_allOrNone;
    const size_t count = dataIndex() + withData, step = pipelines ? kMostUnanswered : 1;
    for (size_t first = 0; first < count && (first == 0 || m_mailReply.isSuccess()); first += step) {
        const size_t end = std::min(first + step, count);
        StringBuffer lines;
        for (size_t i = first; i < end; i++) appendCommand(i, lines);
        if (!m_engine.sendLines(lines, lines, m_params, m_log)) {
            m_send.retryAdvised = m_send.retryAdvised || m_engine.failedFor("ConnectionLost");
            return false;
        }
        for (size_t i = first; i < end; i++) {
            if (!readReply(i)) return false;
        }
    }
    return true;
}

bool SmtpConnImpl::Transaction::giveUp(const char* reason, const char* error) {
    m_engine.fail(reason, error, m_log);
    // A server that waits for the message would take RSET for its first line.
    if (m_dataReply.statusCode == 354 || m_send.retryAdvised || !m_engine.m_connection.isConnected()) {
        m_engine.closeSmtpConnection();
    } else {
        m_engine.smtpRset(m_params, m_log);
    }
    return false;
}

bool SmtpConnImpl::Transaction::sendMessage() {
    LogContextExitor context(m_log, "sendDataToSmtp");
    if (!m_send.email) logMimeToFile(m_engine.m_logMailSentFilename, m_send.mimeData);
    if (m_send.email && !m_engine.offers(kEightBitMime)) m_send.email->avoidEightBit();
    m_params.initFlags();
    ConnectionSink connection(m_engine.m_connection, m_engine.m_sendBufferSize, m_params);
    SmtpDataWriter writer(connection);
    const bool sent = (m_send.email ? m_send.email->assembleMimeBody2(writer, {Email2::kPrivatePrefix}, m_params, m_log)
                                    : writer.writeDb(m_send.mimeData, m_params, m_log)) &&
                      writer.finishData(m_params, m_log);
    StringBuffer entry("{");
    entry.appendInt64(static_cast<long long>(writer.getByteCount64()));
    entry.append(sent ? " bytes}\n<CRLF>.<CRLF>\n" : " bytes}\n");
    m_engine.m_connection.record("", entry);
    m_log.LogDataInt64("numBytesSent", static_cast<int64_t>(writer.getByteCount64()));
    if (m_params.m_progressMonitor)
        m_params.m_progressMonitor->progressInfo(sent ? "SmtpDataSent" : "SmtpDataSendFailed", "...");
    if (sent) return true;
    m_params.logSocketResults("sendDataToSmtp", m_log);
    m_log.LogError(isAborted(m_params, m_log) ? "Aborted by application callback while sending MIME data."
                                              : "Failed when sending MIME body");
    SmtpResponse reply;
    if (m_params.m_aborted || !m_engine.m_connection.hasUnreadBytes() ||
        !m_engine.readSmtpResponse(reply, m_params, m_log))
        return m_engine.loseConnection(m_params);
    m_engine.closeSmtpConnection();
    return m_engine.fail("DataFailure");
}

// Servers scan a message before they confirm it. Who took that for a failure would send it again.
bool SmtpConnImpl::Transaction::readFinalReply() {
    constexpr unsigned int kFirstValueMs = 30 * 1000, kInItsPlaceMs = 10 * 60 * 1000;  // RFC 5321, 4.5.3.2.6
    unsigned int& timeout = m_engine.m_connection.m_readTimeoutMs;
    const unsigned int usual = timeout;
    if (usual == kFirstValueMs) timeout = kInItsPlaceMs;
    SmtpResponse reply;
    const bool wasRead = m_engine.readSmtpResponse(reply, m_params, m_log);
    timeout = usual;
    if (!wasRead) {
        return failWith(m_log, m_params.m_aborted ? "Aborted by application callback at DATA terminator."
                                                  : "SMTP failed when receiving the DATA terminator response.");
    }
    if (reply.isSuccess()) return true;
    m_engine.closeSmtpConnection();
    reply.logAsCause("The server has refused the message: ", m_log);
    return m_engine.fail("DataFailure", "Non-success DATA terminator response.", m_log);
}

bool SmtpConnImpl::Transaction::hasAllToSend() {
    m_log.LogDataSb("mailFrom", m_send.reversePath);
    const Text from = withoutBrackets(textOf(m_send.reversePath));
    if (!isPath(from)) return m_engine.fail("FromFailure", "The sender's address is none.", m_log);
    sortOutRecipients();
    if (m_addresses.empty() && !(m_send.verifyOnly && m_anyRefused)) {
        if (m_anyRefused) return m_engine.fail("NoValidRecipients", "No valid SMTP recipients", m_log);
        m_log.LogError("No SMTP recipients.");
        m_log.LogError(
            "You have not added any TO, CC, or BCC recipients.  Make sure to call email.AddTo, AddCC, or AddBcc at "
            "least once.");
        return m_engine.fail("NoValidRecipients",
                             "There is no point in trying to send an email if there are no recipients.", m_log);
    }
    if (!m_send.verifyOnly && !m_send.email && m_send.mimeData.empty())
        return failWith(m_log, "No MIME to send for this email?");
    if (from.empty()) m_engine.fail("NoFrom", "Warning: No From Address", m_log);
    // Raw MIME often has none on purpose, as bounces do.
    if (from.empty() && m_send.email) m_log.LogData("warning", "The e-mail has no From address.");
    return true;
}

bool SmtpConnImpl::Transaction::isSenderAccepted() {
    if (m_mailReply.isSuccess()) return true;
    m_engine.m_lastSmtpStatus = m_mailReply.statusCode;  // not that of the commands behind it
    assign(m_engine.m_lastSmtpStatusMsg, trimmed(textOf(m_mailReply.lines)));
    m_mailReply.logAsCause("The server has refused the sender: ", m_log);
    return giveUp("FromFailure", "Non-success MAIL FROM response.");
}

bool SmtpConnImpl::Transaction::areRecipientsAccepted() {
    const bool hasNone = m_accepted.getSize() == 0;
    if (!hasNone && !(m_anyRefused && m_engine.m_allOrNone)) {
        m_log.goOn();
        return true;
    }
    if (m_refusalStatus) {  // not that of the commands behind it
        m_engine.m_lastSmtpStatus = m_refusalStatus;
        m_engine.m_lastSmtpStatusMsg = m_refusalMsg;
    }
    if (hasNone) return giveUp("NoValidRecipients", "No valid recipients");
    return giveUp("SomeBadRecipients", "Some recipients were refused, and AllOrNone is set.");
}

bool SmtpConnImpl::Transaction::beginData() {
    constexpr int kSendIt = 354;
    const bool isPipelined = m_dataReply.statusCode != 0;
    if (!isPipelined && !m_engine.sendCmdToSmtp("DATA\r\n", false, m_params, m_log)) return false;
    if (!isPipelined && !readReply(dataIndex())) return false;
    if (m_dataReply.statusCode == kSendIt) return true;
    m_dataReply.logAsCause("The server has refused the message: ", m_log);
    return giveUp("DataFailure", "Non-success DATA response.");
}

bool SmtpConnImpl::Transaction::converse() {
    if (!hasAllToSend()) return false;
    const bool isAnswered = exchangeEnvelope();
    // A refusal of the sender tells more than what became of the commands behind it.
    if (!isAnswered && m_mailReply.statusCode < 400) return false;
    if (!isSenderAccepted()) return false;
    if (m_send.verifyOnly) {
        m_engine.smtpRset(m_params, m_log);
        return true;
    }
    if (!areRecipientsAccepted() || !beginData()) return false;
    if (m_anyRefused) m_send.warnOfBadAddresses(m_log);
    m_send.retryAdvised = false;  // from here on the server may have the message
    return sendMessage() && readFinalReply();
}

bool SmtpConnImpl::sendSmtpEmail(SmtpSend& send, SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "sendSmtpEmail");
    forgetLastReply();
    send.retryAdvised = false;
    return Transaction(*this, send, params, log).run();
}
