#pragma once

#include "net/tls/handshake/TlsHandshake.h"

// The TLS engine of one connection at a time: handshakes, application data, renegotiation and the close.
//
// One thread may send while another receives, and any may ask what was agreed. A handshake has both directions for
// itself.
class TlsProtocol {
  public:
    explicit TlsProtocol(TlsEndpoint& endpoint) : m_endpoint(endpoint), m_records(endpoint) {}

    // Forgets the connection: keys, certificates and buffers. It waits for calls that are inside, so close first.
    void tlsClearAll(const LogBase& log);

    // ---- Handshakes. They write the version and the suite into the options. ----
    bool clientHandshake(const StringBuffer& host, _clsTls& options, const TlsCall& call);
    bool serverHandshake(SharedCertChain* chain, _clsTls& options, const TlsCall& call);
    bool initiateRenegotiate(_clsTls& options, const TlsCall& call);
    bool isRenegotiateInProgress() const { return m_renegotiateInProgress; }
    // Closes a connection whose server isn't trusted; its session isn't kept.
    void refuseServer(const TlsCall& call);

    bool isTls13Enabled() const { return m_tls13Enabled; }
    void setTls13Enabled(bool on) { m_tls13Enabled = on; }
    const TlsSettings& settings() const { return m_settings; }  // for the thread that shakes hands

    // ---- Data ----
    bool sendApplicationData(TlsBytes data, const TlsCall& call, unsigned int& numSent);
    bool receiveApplicationData(DataBuffer& out, bool stopAfterRenegotiation, TlsCall& call);
    bool hasHeldData() const { return m_hasHeldData; }
    bool closeNotifyReceived() const { return m_records.closeNotifyReceived(); }

    // ---- The close ----
    bool sendCloseNotify(const TlsCall& call);
    void answerCloseNotify(const LogBase& log);  // where the peer's has come, and ours is due
    // Whether the peer's came within the time-out, which counts for all of it. Data before it is appended to `data`, or
    // dropped where that is null.
    bool readCloseNotify(DataBuffer* data, const TlsCall& call);

    // ---- What the last handshake agreed ----
    bool isServer() const { return m_isServer; }
    ClsRef<TlsCertificates> peerCerts() const;
    bool getSslSessionInfo(TlsSessionInfo& info) const;
    bool sessionWasReused() const;

    // ---- Names of certificate authorities: those that a server accepts, or that a client's server has named ----
    void addAcceptedCA(const char* dn);
    void clearAcceptedCAs() { m_acceptableCaDns.clearStringTable(); }
    int getNumAcceptedCAs() const;
    bool getAcceptedCA(int index, StringBuffer& out) const;

  private:
    enum class Start { kFirst, kByUs, kByPeer };
    enum class Step { kFailed, kGoOn, kData, kCloseNotify, kRenegotiated };

    void takeOptions(_clsTls& options, LogBase& log);
    bool runHandshake(Start start, _clsTls* options, const TlsCall& call);
    const _zvStringTable& caDns() const;

    Step readOn(DataBuffer& out, bool mayRenegotiate, TlsCall& call);
    Step processLateMessage(const TlsHandshakeMessage& message, bool mayRenegotiate, TlsCall& call);
    Step answerRenegotiation(TlsCall& call);
    bool takeHeldData(DataBuffer& out, const TlsCall& call);
    bool checkWaitForTlsRenegotiate(const TlsCall& call) const;
    bool receiveWhileSending(const TlsCall& call);
    void receiveLastWords(const TlsCall& sending);

    TlsEndpoint& m_endpoint;
    TlsRecordLayer m_records;
    std::atomic<bool> m_isServer{false};
    std::atomic<bool> m_tls13Enabled{true};
    std::atomic<bool> m_renegotiateInProgress{false};
    _zvStringTable m_acceptableCaDns;

    // Under the record layer's read lock.
    TlsSettings m_settings;
    DataBuffer m_appDataPending;  // what came during a renegotiation
    std::atomic<bool> m_hasHeldData{false};

    // Replaced under the read lock and this one, so either will do for reading. Null before the first handshake's end.
    ZelvaneCritSec m_agreementLock;
    std::shared_ptr<const TlsAgreement> m_agreement;
};
