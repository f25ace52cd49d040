// Life, the connection, records, opening channels, requests and sending.
#include "ssh/client/ClsSsh.h"

#include <algorithm>

#include "ssh/auth/SshCall.h"
#include "ssh/client/SshChannelRecord.h"
#include "ssh/transport/SshChannel.h"

using Msg = SshMessage;

ClsSsh* ClsSsh::createNewCls() { return new (std::nothrow) ClsSsh; }

ClsSsh::~ClsSsh() { dropTransport(kDisconnectIfLast); }

void ClsSsh::dotNetDispose() {
    CritSecExitor lock(this);
    dropTransport(kDisconnectIfLast);
    forgetAll();
}

void ClsSsh::beforeConnect(StringBuffer&, int) { forgetAll(); }

void ClsSsh::beforeDrop(SshTransport& transport) {
    for (const Record& record : records()) {
        transport.releaseChannel(record->number);
        record->isReleased = true;
    }
}

// ---- The connection ----

SshTransportRef ClsSsh::getSshTransport(LogBase& log) const {
    const SshTransportRef live = transport();
    if (live && live->isUp()) return live;
    log.LogError("No SSH transport exists (the SSH object was not connected to an SSH server).");
    return {};
}

SshTransportRef ClsSsh::lendTransport(LogBase& log) {
    const SshTransportRef live = getSshTransport(log);
    if (live) put_StderrToStdout(false);
    return live;
}

void ClsSsh::put_StderrToStdout(bool on) {
    m_stderrToStdout = on;
    const SshTransportRef live = transport();
    if (!live) return;
    for (const Record& record : records()) live->setMergesStderr(record->number, on);
}

void ClsSsh::Disconnect() {
    MethodCall call(*this, "Disconnect");
    dropTransport(kDisconnect);
}

bool ClsSsh::ReKey(ProgressEvent* event) {
    Call call(*this, "ReKey", event);
    return call.ends(checkConnected(call) && call.transport->reKey(call.params, call.log));
}

bool ClsSsh::GetAuthMethods(XString& out, ProgressEvent* event) {
    Call call(*this, "GetAuthMethods", event);
    StringBuffer& names = emptiedText(out);
    return call.ends(checkConnected(call) && call.transport->getAuthMethods(*this, names, call.params, call.log));
}

// ---- Records ----

std::vector<ClsSsh::Record> ClsSsh::records() const {
    CritSecExitor lock(&m_fieldLock);
    return m_records;
}

ClsSsh::Record ClsSsh::findRecord(int channel) {
    CritSecExitor lock(&m_fieldLock);
    for (const Record& record : m_records) {
        if (record->number == channel) return record;
    }
    m_log.LogDataLong("channel", channel);
    m_log.LogError("Channel not found");
    return nullptr;
}

void ClsSsh::forget(const Record& record) {
    if (const SshTransportRef live = transport()) live->releaseChannel(record->number);
    record->isReleased = true;
    CritSecExitor lock(&m_fieldLock);
    m_records.erase(std::remove(m_records.begin(), m_records.end(), record), m_records.end());
}

void ClsSsh::forgetAll() {
    CritSecExitor lock(&m_fieldLock);
    m_records.clear();
}

void ClsSsh::ChannelRelease(int channel) {
    MethodCall call(*this, "ChannelRelease");
    if (const Record record = findRecord(channel)) forget(record);
}

static bool isOpen(const SshTransportRef& transport, int channel) {
    SshChannelInfo info;
    return transport && transport->isUp() && transport->getOpenChannelInfo2(channel, info) && !info.m_sentClose &&
           !info.m_receivedClose;
}

std::vector<ClsSsh::Record> ClsSsh::openRecords() {
    const SshTransportRef live = transport();
    std::vector<Record> open = records();
    const auto isNotOpen = [&](const Record& record) { return !isOpen(live, record->number); };
    open.erase(std::remove_if(open.begin(), open.end(), isNotOpen), open.end());
    return open;
}

int ClsSsh::get_NumOpenChannels() { return static_cast<int>(openRecords().size()); }

int ClsSsh::GetChannelNumber(int index) {
    MethodCall call(*this, "GetChannelNumber");
    const std::vector<Record> open = openRecords();
    return static_cast<size_t>(index) < open.size() ? open[index]->number : -1;
}

bool ClsSsh::GetChannelType(int index, XString& out) {
    MethodCall call(*this, "GetChannelType");
    out.clear();
    const std::vector<Record> open = openRecords();
    if (static_cast<size_t>(index) >= open.size()) return call.ends(notFoundAt(m_log, "open channel", index));
    return call.ends(out.setFromSbUtf8(open[index]->type));
}

bool ClsSsh::ChannelIsOpen(int channel) {
    Call call(*this, "ChannelIsOpen");
    return findRecord(channel) && get_IsConnected() && isOpen(call.transport, channel);
}

// ---- Opening channels ----

ClsSsh::Record ClsSsh::openChannel(Call& call, const char* type, const char* host, int port) {
    m_channelOpenFailCode = 0;
    putText(XString(), m_channelOpenFailReason);
    if (!checkAuthenticated(call)) return nullptr;
    SshChannel* const channel = SshChannel::createNewObject();
    if (channel) {
        channel->m_type.setString(type);
        channel->m_maxPacket = m_maxPacketSize;
        channel->m_destHost.setString(host);
        channel->m_destPort = port;
        channel->m_mergesStderr = m_stderrToStdout;
    }
    SshReadParams read = readParams();
    SshTransport::OpenResult result;
    StringBuffer reason;
    const bool ok = call.transport->openChannel(channel, result, reason, read, call.params, call.log);

    CritSecExitor lock(&m_fieldLock);
    m_channelOpenFailCode = static_cast<int>(result.failCode);
    m_channelOpenFailReason.setString(reason);
    if (!ok) return nullptr;
    call.log.LogDataLong("channel", result.channelNum);
    const Record record = m_records.emplace_back(std::make_shared<SshChannelRecord>());
    record->number = result.channelNum;
    record->type.setString(type);
    return record;
}

int ClsSsh::endOpen(Call& call, const Record& record) {
    put_LastMethodSuccess(record != nullptr);
    return call.endsWithNumber(record ? record->number : kFailed);
}

int ClsSsh::OpenSessionChannel(ProgressEvent* event) {
    Call call(*this, "OpenSessionChannel", event);
    return endOpen(call, openChannel(call, SshChannel::kSession));
}

int ClsSsh::OpenDirectTcpIpChannel(const XString& host, int port, ProgressEvent* event) {
    Call call(*this, "OpenDirectTcpIpChannel", event);
    call.log.LogDataX("hostname", host);
    call.log.LogDataLong("port", port);
    const bool hasHost = !host.isEmpty() || failWith(call.log, "The host name is empty.");
    return endOpen(call, hasHost ? openChannel(call, SshChannel::kDirectTcpIp, host.getUtf8(), port) : nullptr);
}

int ClsSsh::OpenCustomChannel(const XString& type, ProgressEvent* event) {
    Call call(*this, "OpenCustomChannel", event);
    return endOpen(call, openChannel(call, type.getUtf8()));
}

// ---- Requests ----

bool ClsSsh::request(Call& call, int channel, const char* name, bool wantReply, const DataBuffer& fields) {
    SshReadParams read = readParams();
    return findRecord(channel) && checkConnected(call) &&
           call.transport->sendChannelRequest(channel, name, wantReply, fields, read, call.params, call.log);
}

bool ClsSsh::requestExec(Call& call, int channel, const XString& command) {
    XString charset;
    get_ReqExecCharset(charset);
    SecretBytes bytes, fields;  // commands hold passwords now and then
    if (!Msg::encodeText(command, Msg::codePageOf(charset.getUtf8()), bytes))
        return failWith(call.log, "The command can't be written in ReqExecCharset.");
    Msg::pack_db(bytes, fields);
    return request(call, channel, "exec", true, fields);
}

bool ClsSsh::SendReqExec(int channel, const XString& command, ProgressEvent* event) {
    Call call(*this, "SendReqExec", event);
    return call.ends(requestExec(call, channel, command));
}

bool ClsSsh::SendReqShell(int channel, ProgressEvent* event) {
    Call call(*this, "SendReqShell", event);
    return call.ends(request(call, channel, "shell", true, DataBuffer()));
}

bool ClsSsh::SendReqSubsystem(int channel, const XString& name, ProgressEvent* event) {
    Call call(*this, "SendReqSubsystem", event);
    DataBuffer fields;
    Msg::pack_sb(name.getUtf8Sb(), fields);
    return call.ends(request(call, channel, "subsystem", true, fields));
}

bool ClsSsh::SendReqSetEnv(int channel, const XString& name, const XString& value, ProgressEvent* event) {
    Call call(*this, "SendReqSetEnv", event);
    SecretBytes fields;
    Msg::pack_sb(name.getUtf8Sb(), fields);
    Msg::pack_sb(value.getUtf8Sb(), fields);
    return call.ends(request(call, channel, "env", true, fields));
}

static void packNumbers(std::initializer_list<int> numbers, DataBuffer& out) {
    for (const int number : numbers) Msg::pack_uint32(static_cast<unsigned int>(number), out);
}

bool ClsSsh::requestPty(Call& call, int channel, const char* terminal, std::initializer_list<int> sizes) {
    DataBuffer modes, fields;
    for (const TtyMode& mode : m_ttyModes) {
        Msg::pack_byte(mode.opcode, modes);
        packNumbers({mode.value}, modes);
    }
    Msg::pack_byte(0, modes);
    Msg::pack_string(terminal, fields);
    packNumbers(sizes, fields);
    Msg::pack_db(modes, fields);
    return request(call, channel, "pty-req", true, fields);
}

bool ClsSsh::SendReqPty(int channel, const XString& terminal, int columns, int rows, int width, int height,
                        ProgressEvent* event) {
    Call call(*this, "SendReqPty", event);
    return call.ends(requestPty(call, channel, terminal.getUtf8(), {columns, rows, width, height}));
}

bool ClsSsh::SendReqWindowChange(int channel, int columns, int rows, int width, int height, ProgressEvent* event) {
    Call call(*this, "SendReqWindowChange", event);
    DataBuffer fields;
    packNumbers({columns, rows, width, height}, fields);
    return call.ends(request(call, channel, "window-change", false, fields));
}

bool ClsSsh::SendReqSignal(int channel, const XString& signal, ProgressEvent* event) {
    Call call(*this, "SendReqSignal", event);
    const char* name = signal.getUtf8();
    if (signal.beginsWithUtf8("SIG", false)) name += strlen("SIG");
    DataBuffer fields;
    Msg::pack_string(name, fields);
    return call.ends(request(call, channel, "signal", false, fields));
}

bool ClsSsh::SendReqX11Forwarding(int channel, bool singleConnection, const XString& protocol, const XString& cookie,
                                  int screen, ProgressEvent* event) {
    Call call(*this, "SendReqX11Forwarding", event);
    SecretBytes fields;
    Msg::pack_bool(singleConnection, fields);
    Msg::pack_sb(protocol.getUtf8Sb(), fields);
    Msg::pack_sb(cookie.getUtf8Sb(), fields);
    packNumbers({screen}, fields);
    return call.ends(request(call, channel, "x11-req", true, fields));
}

bool ClsSsh::SendReqXonXoff(int, bool, ProgressEvent*) {
    MethodCall call(*this, "SendReqXonXoff");
    return call.ends(failWith(m_log, "Only servers send this request."));
}

// RFC 4254, section 8, and RFC 8160. 0 for no such name.
static unsigned char ttyOpcodeOf(const XString& name) {
    static constexpr struct {
        unsigned char first;
        const char* names[18];
    } kRuns[] = {
        {1,
         {"VINTR", "VQUIT", "VERASE", "VKILL", "VEOF", "VEOL", "VEOL2", "VSTART", "VSTOP", "VSUSP", "VDSUSP",
          "VREPRINT", "VWERASE", "VLNEXT", "VFLUSH", "VSWTCH", "VSTATUS", "VDISCARD"}},
        {30,
         {"IGNPAR", "PARMRK", "INPCK", "ISTRIP", "INLCR", "IGNCR", "ICRNL", "IUCLC", "IXON", "IXANY", "IXOFF",
          "IMAXBEL", "IUTF8"}},
        {50,
         {"ISIG", "ICANON", "XCASE", "ECHO", "ECHOE", "ECHOK", "ECHONL", "NOFLSH", "TOSTOP", "IEXTEN", "ECHOCTL",
          "ECHOKE", "PENDIN"}},
        {70, {"OPOST", "OLCUC", "ONLCR", "OCRNL", "ONOCR", "ONLRET"}},
        {90, {"CS7", "CS8", "PARENB", "PARODD"}},
        {128, {"TTY_OP_ISPEED", "TTY_OP_OSPEED"}},
    };
    for (const auto& run : kRuns) {
        for (unsigned char i = 0; i < std::size(run.names) && run.names[i]; ++i) {
            if (name.equalsIgnoreCaseUsAscii(run.names[i])) return run.first + i;
        }
    }
    return 0;
}

bool ClsSsh::SetTtyMode(const XString& name, int value) {
    MethodCall call(*this, "SetTtyMode");
    const unsigned char opcode = ttyOpcodeOf(name);
    if (!opcode) return call.ends(failWith(m_log, "Unknown terminal mode."));
    const auto isSame = [&](const TtyMode& mode) { return mode.opcode == opcode; };
    m_ttyModes.erase(std::remove_if(m_ttyModes.begin(), m_ttyModes.end(), isSame), m_ttyModes.end());
    m_ttyModes.push_back({opcode, value});
    return call.ends(true);
}

void ClsSsh::ClearTtyModes() {
    MethodCall call(*this, "ClearTtyModes");
    m_ttyModes.clear();
}

// ---- Sending ----

bool ClsSsh::sendData(Call& call, int channel, const DataBuffer& data) {
    const Record record = findRecord(channel);
    if (!record || !checkConnected(call)) return false;
    // A command that answers as it reads would stop reading once its own window is used up.
    DataBuffer output, errors;
    SshReadParams read = readParams();
    read.m_target = &output;
    read.m_errorTarget = &errors;
    const bool sent =
        call.transport->channelSendData2(channel, data.getData2(), data.getSize(), read, call.params, call.log);
    record->numUnreported += output.getSize() + errors.getSize();
    return record->output.tail().append(output) && record->errors.tail().append(errors) && sent;
}

bool ClsSsh::ChannelSendData(int channel, const DataBuffer& data, ProgressEvent* event) {
    Call call(*this, "ChannelSendData", event);
    return call.ends(sendData(call, channel, data));
}

// "^C" and "^c" become the byte 3, and so on.
static void appendWithControls(const char* text, StringBuffer& out) {
    constexpr char kControlBits = 0x1F;
    for (; *text; ++text) {
        const char next = text[1];
        const bool isControl = *text == '^' && ((next >= '@' && next <= '_') || (next >= 'a' && next <= 'z'));
        if (isControl) ++text;
        out.appendChar(isControl ? static_cast<char>(next & kControlBits) : *text);
    }
}

bool ClsSsh::ChannelSendString(int channel, const XString& text, const XString& charset, ProgressEvent* event) {
    Call call(*this, "ChannelSendString", event);
    XBurnAfterUsing withControls;  // it may be the answer to a prompt for a password
    const bool hasControls = m_caretControl && text.containsSubstringUtf8("^");
    if (hasControls) appendWithControls(text.getUtf8(), withControls.getUtf8Sb_rw());
    SecretBytes bytes;
    if (!Msg::encodeText(hasControls ? withControls : text, Msg::codePageOf(charset.getUtf8()), bytes))
        return call.ends(failWith(call.log, "The text can't be written in the charset."));
    return call.ends(sendData(call, channel, bytes));
}

bool ClsSsh::sendEof(Call& call, int channel) {
    const Record record = findRecord(channel);
    SshReadParams read = readParams();
    return record && checkConnected(call) &&
           (record->receivedClose || call.transport->sendChannelEof(channel, read, call.params, call.log));
}

bool ClsSsh::ChannelSendEof(int channel, ProgressEvent* event) {
    Call call(*this, "ChannelSendEof", event);
    return call.ends(sendEof(call, channel));
}

bool ClsSsh::ChannelSendClose(int channel, ProgressEvent* event) {
    Call call(*this, "ChannelSendClose", event);
    SshReadParams read = readParams();
    bool disconnected = false;
    return call.ends(findRecord(channel) && checkConnected(call) &&
                     call.transport->closeChannel(channel, disconnected, read, call.params, call.log));
}

// ---- In one call ----

ClsSsh::Record ClsSsh::startCommand(Call& call, const XString& command) {
    const Record record = openChannel(call, SshChannel::kSession);
    if (!record || (requestExec(call, record->number, command) && sendEof(call, record->number))) return record;
    forget(record);
    return nullptr;
}

bool ClsSsh::QuickCommand(const XString& command, const XString& charset, XString& out, ProgressEvent* event) {
    Call call(*this, "QuickCommand", event);
    out.clear();
    const Record record = startCommand(call, command);
    if (!record) return call.ends(false);
    const bool ok =
        receiveToClose(call, record) && decode(record->output.bytes(), Msg::codePageOf(charset.getUtf8()), out);
    if (record->hasExitStatus) call.log.LogDataLong("exitStatus", record->exitStatus);
    forget(record);
    return call.ends(ok);
}

int ClsSsh::QuickCmdSend(const XString& command, ProgressEvent* event) {
    Call call(*this, "QuickCmdSend", event);
    const Record record = startCommand(call, command);
    if (record) record->isQuickCommand = true;
    return call.endsWithNumber(record ? record->number : kFailed);
}

int ClsSsh::QuickShell(ProgressEvent* event) {
    Call call(*this, "QuickShell", event);
    const Record record = openChannel(call, SshChannel::kSession);
    if (!record) return call.endsWithNumber(kFailed);
    const bool goesOn = requestPty(call, record->number, "dumb", {80, 24, 0, 0}) || !call.params.hasAnyError();
    if (goesOn && request(call, record->number, "shell", true, DataBuffer()))
        return call.endsWithNumber(record->number);
    forget(record);
    return call.endsWithNumber(kFailed);
}
