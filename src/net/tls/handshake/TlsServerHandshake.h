#pragma once

#include "net/tls/handshake/TlsHandshake.h"
#include "net/tls/keys/TlsKeyShare.h"
#include "net/tls/messages/TlsClientHello.h"

// The server's side, from SSL 3.0 to TLS 1.2, without resumption. With acceptable CA names it insists on a client
// certificate with an RSA key that leads to a trusted root of such a name.
class TlsServerHandshake : public TlsHandshake {
  public:
    TlsServerHandshake(const Context& context, const _zvStringTable& acceptableCaDns, const TlsCall& call)
        : TlsHandshake(TlsSide::kServer, context, call), m_acceptableCaDns(acceptableCaDns) {}

    bool sendHelloRequest();  // before a renegotiation that we begin
    bool run();

  private:
    bool svrReadClientHello();
    bool checkRenegotiationInfo();
    bool svrChooseProtocolVersion();
    bool chooseCipherSuite();

    bool compileToServerHelloDone();
    void compileServerHello(TlsWriter& writer, TlsBytes random);
    bool queueServerKeyExchange();
    bool makeKeyExchangeParameters(DataBuffer& parameters);

    bool svrProcessCertificate();
    bool svrProcessClientKeyExchange();
    bool svrProcessCertificateVerify();
    bool asksForCertificate() const { return m_acceptableCaDns.numStrings() != 0; }

    const _zvStringTable& m_acceptableCaDns;
    TlsClientHello m_clientHello;                  // what it points to is good until the next peek
    const TlsSignatureScheme* m_scheme = nullptr;  // null when we can't sign as the client wants
    std::unique_ptr<TlsKeyShare> m_keyShare;
};
