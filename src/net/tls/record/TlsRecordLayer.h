#pragma once

#include <atomic>

#include "core/base/ZelvaneCritSec.h"
#include "net/tls/keys/Tls13Secret.h"

class SocketParams;
class TlsEndpoint;

// What one operation on a connection hands down.
struct TlsCall {
    // Steps of the protocol itself aren't given up sooner than in three seconds.
    TlsCall patient() const;

    unsigned int idleTimeoutMs;
    SocketParams& params;
    LogBase& log;
    unsigned int numFruitless = 0;          // records and messages in a row that brought nothing
    TlsAlert peersAlert = TlsAlert::kNone;  // the fatal one that has ended the connection
};

// A whole handshake message. Its bytes stay in place until the next record is read.
struct TlsHandshakeMessage {
    TlsMessage type = TlsMessage::kHelloRequest;
    TlsBytes body;
    TlsBytes whole;  // with the header
};

// The records of one connection, in both directions, and its alerts. It puts handshake messages together but knows
// nothing of their order.
//
// Who reads holds m_readLock; who needs m_writeLock too takes that second. Sending takes the write lock by itself.
// After a fatal alert, ours or the peer's, everything fails; after a write that broke off, all sending.
class TlsRecordLayer {
  public:
    explicit TlsRecordLayer(TlsEndpoint& endpoint) : m_endpoint(endpoint) {}

    void reset();  // for a new connection; takes both locks

    // ---- Reading ----

    enum class Arrival {
        kFailure,  // after a time-out or an abort the connection is as it was
        kNothing,  // for the caller, but it may complete a handshake message
        kData,
        kChangeCipherSpec,
        kCloseNotify,
        kNoRenegotiation
    };
    // Only while there is no whole message. Application data is appended to `data`, and is an error where that is null.
    Arrival readRecord(TlsCall& call, DataBuffer* data);
    bool peekMessage(TlsHandshakeMessage& message) const;
    void dropMessage(const TlsHandshakeMessage& message) { m_messagesTaken += message.whole.size; }
    // A peer mustn't keep a call busy with what brings nothing. False, after an alert, when it was once too often.
    bool countFruitless(TlsCall& call);
    bool closeNotifyReceived() const { return m_closeNotifyReceived; }

    // ---- Writing ----

    // A flight is gathered, and goes out in one write. Its writer holds the write lock until then.
    bool queue(TlsContent type, TlsBytes content, LogBase& log);
    bool queueWarning(TlsAlert alert, LogBase& log);
    bool flush(const TlsCall& call);
    bool sendData(TlsBytes data, const TlsCall& call);  // in one write
    bool sendWarning(TlsAlert alert, const TlsCall& call);
    void answerCloseNotify(const LogBase& log);  // unless we have said it, or another thread is sending
    // Tells the peer, unless the alert is kNone, and closes the connection. Answers false.
    bool sendFatalAlert(TlsAlert alert, const TlsCall& call);
    bool hasFailed() const { return m_failed; }
    bool checkUsable(const TlsCall& call) const;  // tells the call when it has

    // ---- What handshakes change; false when `params` is null ----

    // Also false, after an alert, while handshake bytes that came under the old keys are unread.
    bool installNewIncomingParams(std::unique_ptr<TlsSecurityParams> params, const TlsCall& call);
    bool installNewOutgoingParams(std::unique_ptr<TlsSecurityParams> params, const TlsCall& call);
    bool installIncomingSecret(const Tls13Secret& secret, const TlsCall& call);
    bool installOutgoingSecret(const Tls13Secret& secret, const TlsCall& call);
    bool processKeyUpdate(TlsBytes body, const TlsCall& call);
    void setVersion(unsigned int version) { m_version = version; }
    void setDropChangeCipherSpec(bool drop) { m_dropChangeCipherSpec = drop; }
    void setMostContent(unsigned int size) { m_mostContent = size; }  // of the protected records that we send
    void releaseBuffers();

    ZelvaneCritSec m_readLock;
    ZelvaneCritSec m_writeLock;

  private:
    bool hasHandshakeBytes() const { return m_messagesTaken < m_messages.getSize(); }
    Arrival refuse(TlsAlert alert, const char* error, const TlsCall& call);
    bool receiveRecord(TlsCall& call, TlsBytes& record);
    bool noteReadFailure(const char* error, const TlsCall& call);
    Arrival dispatch(TlsContent type, TlsBytes content, TlsCall& call);
    Arrival processAlert(TlsBytes content, TlsCall& call);
    Arrival bringsNothing(TlsCall& call) { return countFruitless(call) ? Arrival::kNothing : Arrival::kFailure; }

    bool checkWritable(const TlsCall& call) const;
    bool seal(TlsContent type, TlsBytes content, DataBuffer& out, LogBase& log);
    bool write(const DataBuffer& records, const TlsCall& call, unsigned int& numSent);
    bool sendAlert(unsigned char level, TlsAlert alert, const TlsCall& call);
    bool updateOwnKeys(const TlsCall& call);

    TlsEndpoint& m_endpoint;
    std::atomic<unsigned int> m_version{kTls10};  // of unprotected records, and what the alerts of the peer mean
    std::atomic<bool> m_failed{false};
    std::atomic<bool> m_closeNotifyReceived{false};
    std::atomic<bool> m_keyUpdateOwed{false};

    // The reader's.
    std::unique_ptr<TlsSecurityParams> m_readParams;  // null until there are keys
    Tls13Secret m_readSecret;
    DataBuffer m_messages;  // the content of handshake records
    unsigned int m_messagesTaken = 0;
    bool m_dropChangeCipherSpec = false;

    // The writer's.
    std::unique_ptr<TlsSecurityParams> m_writeParams;
    Tls13Secret m_writeSecret;
    DataBuffer m_flight;
    unsigned int m_mostContent = kTlsMostContent;
    bool m_writingEnded = false;
};
