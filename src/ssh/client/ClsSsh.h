#pragma once

#include <memory>
#include <vector>

#include "ssh/auth/SshClientConnection.h"

class ClsStringArray;
class SshTextMatcher;
struct SshChannelRecord;

// An SSH client that runs commands and shells.
//
// For each channel that it has opened it keeps a record: output, standard error, flags and exit status. The reading
// members move what has come into the record, the GetReceived members take it from there and never wait. A record
// outlives its channel and the connection, until ChannelRelease or the next connect.
class ClsSsh : public SshClientConnection {
  public:
    static ClsSsh* createNewCls();
    ~ClsSsh() override;
    void dotNetDispose() override;

    // ---- Properties ----
    bool get_CaretControl() const { return m_caretControl; }
    void put_CaretControl(bool on) { m_caretControl = on; }
    int get_ReadTimeoutMs() const { return m_readTimeoutMs; }  // for a whole receiving member; 0: none
    void put_ReadTimeoutMs(int ms) { m_readTimeoutMs = ms < 0 ? 0 : ms; }
    void get_ReqExecCharset(XString& out) const { getText(m_reqExecCharset, out); }
    void put_ReqExecCharset(const XString& name) { putText(name, m_reqExecCharset); }
    bool get_StderrToStdout() const { return m_stderrToStdout; }
    void put_StderrToStdout(bool on);  // for bytes that arrive from now on
    bool get_StripColorCodes() const { return m_stripColorCodes; }
    void put_StripColorCodes(bool on) { m_stripColorCodes = on; }
    int get_ChannelOpenFailCode() const { return m_channelOpenFailCode; }
    void get_ChannelOpenFailReason(XString& out) const { getText(m_channelOpenFailReason, out); }
    int get_NumOpenChannels();

    // ---- The connection ----
    void Disconnect();  // for all who share it
    bool ReKey(ProgressEvent* event);
    bool GetAuthMethods(XString& out, ProgressEvent* event);

    // ---- Opening channels: the number, or -1 ----
    int OpenSessionChannel(ProgressEvent* event);
    int OpenDirectTcpIpChannel(const XString& host, int port, ProgressEvent* event);
    int OpenCustomChannel(const XString& type, ProgressEvent* event);
    int GetChannelNumber(int index);  // among the open ones, the oldest first
    bool GetChannelType(int index, XString& out);
    void ChannelRelease(int channel);

    // ---- Requests ----
    bool SendReqExec(int channel, const XString& command, ProgressEvent* event);
    bool SendReqShell(int channel, ProgressEvent* event);
    bool SendReqSubsystem(int channel, const XString& name, ProgressEvent* event);
    bool SendReqSetEnv(int channel, const XString& name, const XString& value, ProgressEvent* event);
    bool SendReqPty(int channel, const XString& terminal, int columns, int rows, int width, int height,
                    ProgressEvent* event);
    bool SendReqWindowChange(int channel, int columns, int rows, int width, int height, ProgressEvent* event);
    bool SendReqSignal(int channel, const XString& signal, ProgressEvent* event);
    // Only the request: the server's "x11" channels are refused like all others.
    bool SendReqX11Forwarding(int channel, bool singleConnection, const XString& protocol, const XString& cookie,
                              int screen, ProgressEvent* event);
    bool SendReqXonXoff(int channel, bool clientCanDo, ProgressEvent* event);  // a message of servers only; false
    bool SetTtyMode(const XString& name, int value);
    void ClearTtyModes();

    // ---- Sending ----
    bool ChannelSendData(int channel, const DataBuffer& data, ProgressEvent* event);
    bool ChannelSendString(int channel, const XString& text, const XString& charset, ProgressEvent* event);
    bool ChannelSendEof(int channel, ProgressEvent* event);
    bool ChannelSendClose(int channel, ProgressEvent* event);

    // ---- Reading. Numbers are bytes of both streams; 0 at the end, -2 when only the time ran out, else -1. ----
    int ChannelRead(int channel, ProgressEvent* event);
    int ChannelReadAndPoll(int channel, int maxWaitMs, ProgressEvent* event);
    int ChannelReadAndPoll2(int channel, int maxWaitMs, int maxBytes, ProgressEvent* event);
    int ChannelPoll(int channel, int maxWaitMs, ProgressEvent* event);  // counts all that is in the record
    bool ChannelReceiveToClose(int channel, ProgressEvent* event);
    // What is in the record already counts, and nothing is removed.
    bool ChannelReceiveUntilMatch(int channel, const XString& pattern, const XString& charset, bool caseSensitive,
                                  ProgressEvent* event);
    bool ChannelReceiveUntilMatchN(int channel, const ClsStringArray& patterns, const XString& charset,
                                   bool caseSensitive, ProgressEvent* event);
    // A channel that has news; -1 when the time ran out, -2 after a failure.
    int WaitForChannelMessage(int maxWaitMs, ProgressEvent* event);

    // ---- The record. Of text, an unfinished character stays until the end. ----
    bool GetReceivedData(int channel, DataBuffer& out);
    bool GetReceivedDataN(int channel, unsigned int numBytes, DataBuffer& out);
    bool GetReceivedStderr(int channel, DataBuffer& out);
    bool GetReceivedText(int channel, const XString& charset, XString& out);
    bool GetReceivedStderrText(int channel, const XString& charset, XString& out);
    bool GetReceivedTextS(int channel, const XString& endMark, const XString& charset, XString& out);
    bool PeekReceivedText(int channel, const XString& charset, XString& out);
    int GetReceivedNumBytes(int channel);
    int GetChannelExitStatus(int channel);  // -1 without one
    bool ChannelIsOpen(int channel);
    // True only once all bytes before are in the record.
    bool ChannelReceivedEof(int channel);
    bool ChannelReceivedClose(int channel);
    bool ChannelReceivedExitStatus(int channel);

    // ---- In one call ----
    bool QuickCommand(const XString& command, const XString& charset, XString& out, ProgressEvent* event);
    int QuickCmdSend(const XString& command, ProgressEvent* event);
    int QuickCmdCheck(int maxWaitMs, ProgressEvent* event);
    int QuickShell(ProgressEvent* event);

    // ---- For other objects, from any thread. Without a connection: none, and the reason in the log. ----
    SshTransportRef getSshTransport(LogBase& log) const;
    // For their UseSsh: also turns StderrToStdout off.
    SshTransportRef lendTransport(LogBase& log);

  private:
    static constexpr int kClassId = 36;
    static constexpr int kFailed = -1, kTimedOut = -2;
    using Record = std::shared_ptr<SshChannelRecord>;  // shared with a call, whose event handler may release it
    class Receiver;
    struct TtyMode {
        unsigned char opcode;
        int value;
    };

    ClsSsh() { m_clsType = kClassId; }
    void beforeConnect(StringBuffer& host, int port) override;
    void beforeDrop(SshTransport& transport) override;

    std::vector<Record> records() const;
    std::vector<Record> openRecords();
    Record findRecord(int channel);
    Record findUpToDate(Call& call, int channel);
    void forget(const Record& record);
    void forgetAll();

    Record openChannel(Call& call, const char* type, const char* host = "", int port = 0);
    int endOpen(Call& call, const Record& record);
    bool request(Call& call, int channel, const char* name, bool wantReply, const DataBuffer& fields);
    bool requestExec(Call& call, int channel, const XString& command);
    bool requestPty(Call& call, int channel, const char* terminal, std::initializer_list<int> sizes);
    bool sendData(Call& call, int channel, const DataBuffer& data);
    bool sendEof(Call& call, int channel);
    Record startCommand(Call& call, const XString& command);

    int readAndPoll(Call& call, int channel, int maxWaitMs, int maxBytes);
    bool receiveToClose(Call& call, const Record& record);
    bool receiveUntilMatch(Call& call, int channel, SshTextMatcher& matcher, const XString& charset);
    int readAnyOf(Call& call, const std::vector<Record>& among, unsigned int ms);
    bool decode(SshBytes bytes, int codePage, XString& out);
    using Stream = SshByteQueue SshChannelRecord::*;  // its output or its errors
    bool takeBytes(int channel, Stream stream, unsigned int most, DataBuffer& out);
    bool takeText(int channel, Stream stream, const XString& charset, bool removes, XString& out);

    std::vector<Record> m_records;  // the oldest first; under m_fieldLock
    int m_lastReported = -1;        // by WaitForChannelMessage, which takes the channels in turn
    std::vector<TtyMode> m_ttyModes;
    std::atomic<bool> m_caretControl{false}, m_stderrToStdout{true}, m_stripColorCodes{false};
    std::atomic<int> m_readTimeoutMs{0}, m_channelOpenFailCode{0};
    StringBuffer m_reqExecCharset, m_channelOpenFailReason;
};
