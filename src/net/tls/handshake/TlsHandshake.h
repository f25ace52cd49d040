#pragma once

#include <optional>

#include "core/containers/_zvStringTable.h"
#include "net/tls/certs/TlsCertificates.h"
#include "net/tls/certs/TlsCredentials.h"
#include "net/tls/handshake/TlsSettings.h"
#include "net/tls/keys/Tls12KeySchedule.h"
#include "net/tls/record/TlsRecordLayer.h"
#include "net/tls/TlsSessionInfo.h"

// What remains of a handshake, besides the keys.
struct TlsAgreement {
    unsigned int version = kNoTlsVersion;
    const TlsCipherSuite* suite = nullptr;
    ClsRef<TlsCertificates> peerCerts;
    bool secureRenegotiation = false;
    DataBuffer clientVerifyData, serverVerifyData;  // of the two Finished messages

    // A client's.
    TlsSessionInfo session;
    bool sessionReused = false;
    std::optional<_zvStringTable> requestedCaDns;
};

// What the two sides of one handshake have in common; it is made anew for each. A side says which message it expects
// next, and nothing is parsed or believed before that. Its maker holds both locks of the record layer.
//
// A step that fails has told the peer and the log, and has set the fail reason. Only a peer that declines to
// renegotiate leaves the connection as it was.
class TlsHandshake {
  public:
    struct Context {
        TlsRecordLayer& records;
        const TlsSettings& settings;
        const TlsAgreement* previous;  // null unless this is a renegotiation
        DataBuffer& heldData;          // takes what the peer sends during one
        TlsAgreement& agreement;       // the result
    };

  protected:
    using Reason = TlsFailReason;

    TlsHandshake(TlsSide side, const Context& context, const TlsCall& call);

    // ---- Failing ----
    // Always false.
    bool fail(TlsAlert alert, Reason reason, const char* error = nullptr);
    // True for kNone; any other alert makes the handshake fail.
    bool check(TlsAlert alert, Reason reason) { return alert == TlsAlert::kNone || fail(alert, reason); }

    // ---- Receiving ----
    // Waits for the next message or ChangeCipherSpec, unless that is here already. `reason` is for a failure to read.
    bool peek(Reason reason = Reason::kReadMessages);
    bool nextIs(TlsMessage type) const { return m_next.type == type; }
    bool expect(TlsMessage type, const char* error, Reason reason = Reason::kReadMessages);
    // Adds the message to the transcript. Its body is good until the next peek.
    TlsBytes take();
    bool takePeerCertificates(Reason reason);

    // ---- Sending ----
    template <class Function>
    bool queueMessage(TlsMessage type, Function writeBody) {
        const unsigned int start = m_transcript.getSize();
        TlsWriter writer(m_transcript);
        writer.message(type, [&] { writeBody(writer); });
        return writer.ok() && queueTranscriptFrom(start);
    }
    bool queueTranscriptFrom(unsigned int start);
    bool sendFlight(Reason reason, const char* error);
    bool createRandom(DataBuffer& out);

    // ---- TLS 1.2 and below ----
    void startKeySchedule(TlsBytes clientRandom, TlsBytes serverRandom);
    bool digestOfKeyExchange(const TlsSignatureScheme& scheme, TlsBytes parameters, DataBuffer& digest) const;
    bool digestForCertVerify(const TlsSignatureScheme& scheme, DataBuffer& digest) const;
    // Each with its ChangeCipherSpec and the change of keys.
    bool sendFinished(Reason reason, const char* error);
    bool receiveFinished(const char* noChangeError, const char* noFinishedError, const char* invalidError);
    bool takeFinished(const DataBuffer& expected, const char* invalidError);

    const TlsSide m_side;
    TlsRecordLayer& m_records;
    const TlsSettings& m_settings;
    const TlsAgreement* const m_previous;
    TlsAgreement& m_agreed;
    TlsCall m_call;
    LogBase& m_log;

    TlsCredentials m_credentials;
    _zvPublicKey m_peerKey;
    DataBuffer m_transcript;
    TlsHandshakeMessage m_next;
    std::optional<Tls12KeySchedule> m_keys;

  private:
    bool readRecord(Reason reason);
    bool dropsHelloRequest() const;
    DataBuffer& verifyDataOf(TlsSide side) const;

    DataBuffer& m_heldData;
    unsigned char m_randoms[2 * kTlsRandomSize] = {};  // the client's, then the server's
    bool m_hasNext = false;
    bool m_hasTakenAny = false;
    bool m_peerChangedKeys = false;
};
