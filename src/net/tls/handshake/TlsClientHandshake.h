#pragma once

#include "net/tls/handshake/TlsHandshake.h"
#include "net/tls/keys/TlsKeyShare.h"
#include "net/tls/messages/TlsCertificateRequest.h"
#include "net/tls/messages/TlsServerHello.h"

struct TlsServerKeyExchange;

// The client's side, from SSL 3.0 to TLS 1.3. It proves that the server has the key of the certificate that it sent,
// and checks the pins; whether that certificate is to be trusted is for its maker to ask afterwards.
class TlsClientHandshake : public TlsHandshake {
  public:
    TlsClientHandshake(const Context& context, const TlsCall& call) : TlsHandshake(TlsSide::kClient, context, call) {}

    bool run();

  private:
    // ---- The hellos, and what all versions share ----
    bool initClientHello();
    bool offersTls13() const;
    void offerSession();
    bool makeKeyShare(unsigned int group);
    bool sendClientHello(const char* buildError, const char* sendError);
    bool readServerHello(Reason reason, const char* error);
    bool checkVersion();
    bool processHelloRetryRequest();
    void applyRecordSizeLimit(unsigned int limit);
    bool readServerCertificate(const char* error);
    bool checkTlsPinSet();
    bool readCertificateRequest();

    // ---- TLS 1.2 and below ----
    bool finishTls12();
    bool checkRenegotiationInfo();
    bool finishClientHandshakeForReuse();
    bool finishFullHandshake();
    bool checkServerKey();
    bool readCertificateStatus();
    bool readServerKeyExchange();
    bool verifyServerKeyExchange(const TlsServerKeyExchange& message);
    bool buildClientKeyExchangeRsa();
    bool queueClientFlight();
    bool queueClientCertificates();
    bool queueCertificateVerify();
    const TlsSignatureScheme* chooseOwnScheme();
    void saveSession();

    // ---- TLS 1.3 ----
    bool finishTls13();
    bool computeTls13SharedSecret(DataBuffer& secret);
    bool readEncryptedExtensions();
    bool tls13ProcessCertificateVerify();
    bool tls13ProcessFinished(const Tls13Secret& serverSecret);
    bool tls13SendFinished(const Tls13Secret& clientSecret);

    TlsClientOffer m_offer;
    TlsServerHello m_serverHello;  // what it points to is good until the next peek
    const TlsSessionInfo* m_offeredSession = nullptr;
    std::unique_ptr<TlsKeyShare> m_keyShare;
    std::optional<TlsCertificateRequest> m_certRequest;
    DataBuffer m_exchangeValue;  // of our ClientKeyExchange
    DataBuffer m_preMasterSecret;
};
