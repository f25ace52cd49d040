#include "ssh/scp/ScpSession.h"

#include <algorithm>

#include "core/containers/ExtPtrArraySb.h"
#include "core/log/LogNull.h"
#include "core/progress/ProgressMonitor.h"
#include "core/progress/SocketParams.h"
#include "core/streams/_zvDataSource.h"
#include "core/streams/_zvOutput.h"
#include "ssh/transport/SshChannel.h"

ScpSession::ScpSession(const Settings& settings, SocketParams& params, LogBase& log)
    : m_settings(settings), m_params(params), m_log(log) {}

ScpSession::~ScpSession() { m_settings.transport->releaseChannel(m_channelNum); }

SshReadParams ScpSession::readParams() const {
    SshReadParams read;
    read.setIdleTimeoutMs(m_settings.idleTimeoutMs);
    return read;
}

// ---- The command ----

static bool hasControl(const DataBuffer& bytes) {
    return std::any_of(bytes.getData2(), bytes.getData2() + bytes.getSize(),
                       [](unsigned char c) { return c < ' ' || c == 0x7F; });
}

static void appendShellWord(const DataBuffer& word, DataBuffer& out) {
    const auto isHarmless = [](unsigned char c) {
        return ((c | 0x20) >= 'a' && (c | 0x20) <= 'z') || (c >= '0' && c <= '9') || strchr("_./+,:@=-", c);
    };
    const bool quotes = !std::all_of(word.getData2(), word.getData2() + word.getSize(), isHarmless);
    if (quotes) out.appendChar('\'');
    for (unsigned int i = 0; i < word.getSize(); ++i) {
        if (word.byteAt(i) == '\'') out.appendStr("'\\'");
        out.appendChar(word.byteAt(i));
    }
    if (quotes) out.appendChar('\'');
}

bool ScpSession::packCommand(const char* options, const char* direction, const XString& path, DataBuffer& out) const {
    DataBuffer word, command;
    if (!SshMessage::encodePath(path, m_settings.charset.getString(), word) || word.empty() || hasControl(word))
        return failWith(m_log, "The remote path is empty, or has a control character or one that the charset lacks.");
    // Relative paths begin at home, and in quotes the shell wouldn't replace the tilde: "~" becomes ".", "~/name"
    // "name", and "~//name" ".//name".
    if (word.beginsWith("~/", 2) || word.equals2("~", 1)) {
        const bool isPlain = word.getSize() > 2 && word.byteAt(2) != '/';
        word.getData2()[0] = '.';
        if (isPlain) word.removeHead(2);
    }
    if (word.firstByte() == '-') word.prepend("./", 2);
    for (const char* piece : {"scp ", options, direction}) command.appendStr(piece);
    appendShellWord(word, command);
    SshMessage::logPeerText("command", command, m_log);
    SshMessage::pack_db(command, out);
    return !command.isIncomplete() && !word.isIncomplete();
}

bool ScpSession::sendEnvironment() {
    ExtPtrArraySb pairs;
    pairs.m_ownsObjects = true;
    m_settings.environment.split2(pairs, ";\r\n", false, false);
    for (int i = 0; i < pairs.getSize(); ++i) {
        StringBuffer name, value;
        pairs.sbAt(i)->splitAttrValue(name, value, true);
        if (name.getSize() == 0) continue;
        DataBuffer fields;
        SshMessage::pack_sb(name, fields);
        SshMessage::pack_sb(value, fields);
        SshReadParams read = readParams();
        if (m_settings.transport->sendChannelRequest(m_channelNum, "env", true, fields, read, m_params, m_log))
            continue;
        if (m_params.hasAnyError()) return false;
        m_log.LogDataSb("refusedVariable", name);
    }
    return true;
}

bool ScpSession::start(const char* options, const char* direction, const XString& path) {
    DataBuffer command;
    SshReadParams read = readParams();
    SshTransport::OpenResult opened;
    StringBuffer reason;
    if (!packCommand(options, direction, path, command) ||
        !m_settings.transport->openChannel(SshChannel::createNewObject(), opened, reason, read, m_params, m_log))
        return false;
    m_channelNum = opened.channelNum;
    return sendEnvironment() &&
           m_settings.transport->sendChannelRequest(m_channelNum, "exec", true, command, read, m_params, m_log);
}

bool ScpSession::startDownload(const char* options, const XString& path) {
    return start(options, "-f ", path) && accept();
}

bool ScpSession::startUpload(const char* options, const XString& path) {
    return start(options, "-t ", path) && readAnswer() == kDone;
}

void ScpSession::logEnd() {
    constexpr unsigned int kMostMs = 1000, kMostReads = 4, kCommandNotFound = 127;
    SshTransport& transport = *m_settings.transport.get();
    SocketParams params(nullptr);
    LogNull quiet;
    SshReadParams read;
    read.m_idleTimeoutMs = read.m_totalTimeoutMs = m_atEnd ? kMostMs : 0;
    DataBuffer errors;
    transport.takeStderr(m_channelNum, errors);
    // Who has sent EOF is about to tell its exit status.
    for (unsigned int i = 0; m_atEnd && i < kMostReads; ++i) {
        if (!transport.readChannelNews(m_channelNum, read, params, quiet)) break;
        if (read.m_closed || read.m_channelGone) break;
    }
    transport.takeStderr(m_channelNum, errors);
    if (!errors.empty()) SshMessage::logPeerText("stderr", errors, m_log);
    SshChannelInfo info;
    if (!transport.getOpenChannelInfo2(m_channelNum, info) || !info.m_hasExitStatus) return;
    m_log.LogDataUint32("exitStatus", info.m_exitStatus);
    if (info.m_exitStatus == kCommandNotFound) m_log.LogError("The server has no scp command.");
}

bool ScpSession::finish(bool ok) {
    if (!ok) logEnd();
    SocketParams params(nullptr);
    LogNull quiet;
    SshReadParams noWait;
    m_settings.transport->sendChannelEof(m_channelNum, noWait, params, quiet);
    return ok;
}

// ---- Bytes, lines and answers ----

bool ScpSession::send(SshBytes bytes) {
    SshReadParams read = readParams();
    if (m_settings.transport->channelSendData2(m_channelNum, bytes.data, bytes.size, read, m_params, m_log))
        return true;
    // The command may have said why before it ended.
    if (read.m_closed && receiveMore()) SshMessage::logPeerText("serverSaid", m_input.bytes(), m_log);
    m_atEnd |= read.m_closed;
    return false;
}

bool ScpSession::receiveMore() {
    SshReadParams read = readParams();
    read.m_target = &m_input.tail();
    for (const unsigned int sizeBefore = m_input.size(); m_input.size() == sizeBefore;) {
        if (!m_settings.transport->readChannelData2(m_channelNum, true, read, m_params, m_log)) {
            m_params.logSocketResults("scp", m_log);
            return false;
        }
        m_atEnd = read.m_eof || read.m_closed || read.m_channelGone;
        if (m_atEnd) return false;
    }
    return true;
}

static constexpr char kEndedEarly[] = "The scp command has ended early.";

bool ScpSession::readLine(SshBytes& line) {
    constexpr unsigned int kLongestLine = 8192;
    do {
        const unsigned char* const last = m_input.data() + std::min(m_input.size(), kLongestLine);
        const unsigned char* const end = std::find(m_input.data(), last, '\n');
        line = {m_input.data(), static_cast<unsigned int>(end - m_input.data())};
        if (end != last) {
            m_input.consume(line.size + 1);
            return true;
        }
    } while (m_input.size() < kLongestLine && receiveMore());
    SshMessage::logPeerText("received", m_input.bytes(), m_log);
    return failWith(m_log, "The server has sent no whole line.");
}

static bool parseOrLog(SshBytes line, ScpRecord& record, LogBase& log) {
    if (!record.parse(line)) {
        SshMessage::logPeerText("received", line, log);
        return failWith(log, "This is no SCP record. Does a login script of the account print something?");
    }
    if (record.kind != ScpRecord::kError && record.kind != ScpRecord::kFatalError) return true;
    StringBuffer cause("The server has answered: ");
    cause.append(record.name);
    SshMessage::logPeerText("cause", cause, log);
    return true;
}

ScpSession::Outcome ScpSession::readAnswer() {
    if (m_input.empty() && !receiveMore()) {
        if (m_atEnd) m_log.LogError(kEndedEarly);
        return kBroken;
    }
    if (m_input.data()[0] == 0) {
        m_input.consume(1);
        return kDone;
    }
    SshBytes line;
    ScpRecord record;
    if (!readLine(line) || !parseOrLog(line, record, m_log)) return kBroken;
    return record.kind == ScpRecord::kError ? kRefused : kBroken;
}

// ---- Downloading ----

bool ScpSession::accept() { return send({"", 1}); }

bool ScpSession::skip() {
    constexpr char kRefusal[] = "\1skipped\n";
    return send({kRefusal, sizeof kRefusal - 1});
}

bool ScpSession::readRecord(ScpRecord& record) {
    for (record.hasTime = false;;) {
        const bool followsTimes = record.hasTime;
        if (m_input.empty() && !receiveMore()) {
            record.kind = ScpRecord::kNoMore;
            return m_atEnd && (!followsTimes || failWith(m_log, kEndedEarly));
        }
        SshBytes line;
        if (!readLine(line) || !parseOrLog(line, record, m_log) || record.kind == ScpRecord::kFatalError) return false;
        if (record.kind != ScpRecord::kTimes) return true;
        if (followsTimes) return failWith(m_log, "The server sends times without a file.");
        if (!accept()) return false;
    }
}

bool ScpSession::decodeName(const ScpRecord& record, XString& name) const {
    name.clear();
    return !record.name.containsChar(0) &&
           SshMessage::decodePath(record.name, m_settings.charset.getString(), name.getUtf8Sb_rw());
}

ScpSession::Outcome ScpSession::receiveFile(int64_t size, _zvOutput& out) {
    if (!accept()) return kBroken;
    while (size > 0) {
        if (m_input.empty() && !receiveMore()) {
            if (m_atEnd) m_log.LogError(kEndedEarly);
            return kBroken;
        }
        const auto n = static_cast<unsigned int>(std::min<int64_t>(size, m_input.size()));
        if (!out.writeUBytes(m_input.data(), n, m_params, m_log)) return kBroken;
        m_input.consume(n);
        size -= n;
    }
    const Outcome status = readAnswer();
    if (status == kBroken || !accept()) return kBroken;
    return status;
}

// ---- Uploading ----

ScpSession::Outcome ScpSession::sendRecord(const char* head, const XString* name) {
    DataBuffer line;
    line.appendStr(head);
    if (name) {
        const bool isEncoded = !name->isEmpty() && SshMessage::encodePath(*name, m_settings.charset.getString(), line);
        if (!isEncoded || line.containsChar('\n')) {  // a line end in the name would forge records
            SshMessage::logPeerText("name", name->getUtf8Sb(), m_log);
            m_log.LogError("SCP can't send a file of this name.");
            return kRefused;
        }
    }
    if (!line.appendChar('\n') || !send(line)) return kBroken;
    return readAnswer();
}

ScpSession::Outcome ScpSession::sendEntry(char letter, unsigned int mode, int64_t size, const XString& name) {
    StringBuffer head;
    head.appendChar(letter);
    for (int shift = 9; shift >= 0; shift -= 3) head.append(mode >> shift & 7);  // four octal digits
    head.appendChar(' ');
    head.appendInt64(size);
    head.appendChar(' ');
    return sendRecord(head.getString(), &name);
}

bool ScpSession::sendTime(int64_t modified) {
    StringBuffer seconds, line;
    seconds.appendInt64(std::max<int64_t>(modified, 0));
    line.append3("T", seconds.getString(), " 0 ");
    line.append2(seconds.getString(), " 0");
    return sendRecord(line.getString(), nullptr) == kDone;
}

bool ScpSession::sendContent(int64_t size, _zvDataSource& source) {
    constexpr int64_t kBlockSize = 256 * 1024;
    while (size > 0) {
        const auto wanted = static_cast<unsigned int>(std::min(size, kBlockSize));
        unsigned char* const block = m_block.getAppendPtr(wanted);
        unsigned int got = 0;
        bool eof = false;
        if (!block || !source.readSource(reinterpret_cast<char*>(block), wanted, got, eof, m_params, 0, m_log))
            return false;
        if (got == 0) return failWith(m_log, "The file has become shorter while it was being sent.");
        if (!send({block, got})) return false;
        size -= got;
    }
    return true;
}

// A full disk is reported only in the answer behind the last byte.
ScpSession::Outcome ScpSession::sendFile(unsigned int mode, int64_t size, const XString& name, _zvDataSource& source) {
    char first;
    unsigned int got = 0;
    bool eof = false;
    if (size == 0 && source.readSource(&first, 1, got, eof, m_params, 0, m_log) && got > 0) {
        m_log.LogError("The system tells no size for this file, and SCP must know it first.");
        return kRefused;
    }
    const Outcome begun = sendEntry('C', mode, size, name);
    if (begun != kDone) return begun;
    if (!sendContent(size, source) || !accept()) return kBroken;
    return readAnswer();
}

ScpSession::Outcome ScpSession::enterDirectory(unsigned int mode, const XString& name) {
    return sendEntry('D', mode, 0, name);
}

bool ScpSession::leaveDirectory() { return sendRecord("E", nullptr) == kDone; }
