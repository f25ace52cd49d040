#pragma once

#include "core/base/ClsBase.h"
#include "core/base/ClsRef.h"
#include "core/strings/StringBuffer.h"
#include "http/websocket/WebSocketFrames.h"

class ClsBinData;
class ClsRest;
class ClsStringBuilder;
class ProgressEvent;
class Socket2;
class SocketParams;
enum class Farewell;

// The client's end of a WebSocket (RFC 6455, no extensions). A REST object makes the handshake; its connection moves
// here when that has been validated.
//
// Every method holds the lock, so a ReadFrame that waits holds up a send from another thread. A protocol error, and a
// send that fails, close the connection.
class ClsWebSocket : public ClsBase {
  public:
    static ClsWebSocket* createNewCls();
    ~ClsWebSocket() override;

    // ---- Settings ----
    bool get_CloseAutoRespond() const { return m_closeAutoRespond; }
    void put_CloseAutoRespond(bool on) { m_closeAutoRespond = on; }
    bool get_PingAutoRespond() const { return m_pingAutoRespond; }
    void put_PingAutoRespond(bool on) { m_pingAutoRespond = on; }
    bool get_PongAutoConsume() const { return m_pongAutoConsume; }
    void put_PongAutoConsume(bool on) { m_pongAutoConsume = on; }
    int get_IdleTimeoutMs() const { return m_idleTimeoutMs; }
    void put_IdleTimeoutMs(int ms) { m_idleTimeoutMs = ms < 0 ? 0 : ms; }

    // ---- The connection ----
    bool UseConnection(ClsRest& rest);  // keeps a reference; before or after its request
    bool AddClientHeaders();
    bool ValidateServerHandshake();
    bool CloseConnection();
    bool get_IsConnected() const { return m_isConnected; }  // without the lock

    // ---- Sending ----
    bool SendFrame(const XString& text, bool isFinal, ProgressEvent* event);
    bool SendFrameSb(const ClsStringBuilder& text, bool isFinal, ProgressEvent* event);
    bool SendFrameBd(const ClsBinData& data, bool isFinal, ProgressEvent* event);
    bool SendPing(const XString& text, ProgressEvent* event);
    bool SendPong(ProgressEvent* event);
    bool SendClose(bool withStatus, int status, const XString& reason, ProgressEvent* event);

    // ---- Reading ----
    // After a time-out or an abort the next call goes on where this one was.
    bool ReadFrame(ProgressEvent* event);
    // A whole frame is there, or the connection has just ended.
    bool PollDataAvailable();
    enum FailReason {
        kNoFailure = 0,
        kNoConnection = 2,
        kOtherFailure = 3,
        kTimedOut = 5,
        kAborted = 6,
        kReset = 7,
        kSocketError = 9,
        kClosed = 10,
        kProtocolError = 13,
    };
    int get_ReadFrameFailReason() const { return m_failReason; }

    // ---- The last frame; frames aren't joined ----
    int get_FrameOpcodeInt() const;
    void get_FrameOpcode(XString& out) const;
    bool get_FinalFrame() const;
    int get_FrameDataLen() const;
    bool GetFrameData(XString& out);
    bool GetFrameDataSb(ClsStringBuilder& out);
    bool GetFrameDataBd(ClsBinData& out);
    bool get_NeedSendPong() const { return m_needSendPong; }
    bool get_PongConsumed() const { return m_pongConsumed; }
    bool get_CloseReceived() const { return m_closeStatus != 0; }
    int get_CloseStatusCode() const { return m_closeStatus; }
    void get_CloseReason(XString& out) const;

  private:
    ClsWebSocket();
    void closeConnection(Farewell farewell, LogBase& log);
    void resetSession(LogBase& log);

    bool send(int opcode, bool isFinal, const void* data, unsigned int n, SocketParams& params, LogBase& log);
    bool sendData(int kind, bool isFinal, const void* data, unsigned int n, SocketParams& params, LogBase& log);
    bool sendPong(SocketParams& params, LogBase& log);
    bool sendClose(int status, const char* reason, SocketParams& params, LogBase& log);

    FailReason noteFailure(const SocketParams& params, LogBase& log);
    FailReason readOneFrame(SocketParams& params, LogBase& log);
    void answerFrame(SocketParams& params, LogBase& log);
    bool getFrameText(const char* methodName, XString& out);

    std::atomic<bool> m_closeAutoRespond{true};
    std::atomic<bool> m_pingAutoRespond{true};
    std::atomic<bool> m_pongAutoConsume{false};
    std::atomic<int> m_idleTimeoutMs{30000};

    ClsRef<ClsRest> m_rest;
    ClsRef<Socket2> m_socket;
    std::atomic<bool> m_isConnected{false};

    WebSocketFrameWriter m_writer;
    int m_sendingKind = 0;  // the opcode of an own message that isn't finished
    bool m_closeSent = false;

    WebSocketFrameReader m_reader;
    WebSocketFrame m_frame;
    bool m_hasFrame = false;
    FailReason m_unreportedLoss = kNoFailure;
    DataBuffer m_unansweredPing;
    StringBuffer m_closeReason;
    std::atomic<int> m_failReason{kNoFailure};
    std::atomic<int> m_closeStatus{0};
    std::atomic<bool> m_needSendPong{false};
    std::atomic<bool> m_pongConsumed{false};
};
