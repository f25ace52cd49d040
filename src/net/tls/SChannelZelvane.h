#pragma once

#include <atomic>

#include "core/base/ZelvaneObject.h"
#include "net/tls/TlsArrivals.h"
#include "net/tls/TlsEndpoint.h"
#include "net/tls/TlsProtocol.h"

class Certificate;
class ZelvaneX509;
class _clsTls;

// The TLS layer of a connection: a byte pipe, the protocol engine over it, and the checks of the server's certificate.
// Every start closes what the channel held, so it serves one connection after another.
//
// Failure is false, with the outcome flags and the fail reason in the call's SocketParams. Whatever breaks the protocol
// sets m_fatalError and closes the connection; a time-out while receiving loses nothing. One thread may send while
// another receives. Socket options, names, throttles and measurements are those of getUnderlyingZelvaneSocket2.
class SChannelZelvane : public ZelvaneObject {
  public:
    SChannelZelvane();
    ~SChannelZelvane() override;

    // ---- Starting TLS. The host is sent as the server's name and must be in its certificate, unless the options ask
    // for less (_clsTls::certCheck). ----

    bool connectImplicitSsl(const StringBuffer& host, int port, _clsTls& options, unsigned int idleTimeoutMs,
                            SocketParams& params, LogBase& log);
    // Takes over the socket's connection; as the server when that was accepted for TLS. `received` is what has been
    // read from it and not used: the handshake's first input.
    bool convertToTls(const StringBuffer& host, _clsTls& options, ZelvaneSocket& tcpSocket, const DataBuffer& received,
                      unsigned int idleTimeoutMs, SocketParams& params, LogBase& log);
    // As a client. Takes a reference of its own on the channel.
    bool establishChannelThroughSsh(const StringBuffer& host, _clsTls& options, Socket2* sshChannel,
                                    const DataBuffer& received, unsigned int idleTimeoutMs, SocketParams& params,
                                    LogBase& log);
    // Takes over a connection that was accepted, and shakes hands with the listener's chain and acceptable CA names.
    bool scAcceptConnection(_clsTls& options, ZelvaneSocket& accepted, SChannelZelvane& listener,
                            unsigned int handshakeMs, SocketParams& params, LogBase& log);
    // The name that the server's certificate must have, in place of the host. It stays; empty ends that.
    void setCertHostName(const char* name);
    bool is_tls13_enabled() const;
    void set_tls13_enabled(bool on);

    // ---- As a server ----

    // Takes a reference on the chain, and closes the connection.
    bool InitializeServer(SharedCertChain* chain, LogBase& log);
    // What a plain listener hands to a connection that may start TLS later: its chain and acceptable CA names.
    void copyServerSettings(SChannelZelvane& listener);
    Certificate* getMySslServerCert(LogBase& log);  // stays the chain's
    TlsArrivals& arrivals() { return m_arrivals; }  // a listener's
    int get_NumReceivedClientCerts();
    ZelvaneX509* getReceivedClientCert(int index, LogBase& log);  // stays the channel's, until its next handshake
    // With any such name the server insists on a client certificate. A client reads the names that its server sent.
    void addAcceptedCA(const char* dn);
    int getNumAcceptedCAs();
    bool getAcceptedCA(int index, StringBuffer& out);

    // ---- Data ----

    // After a failure, numSent counts what has gone out in whole records.
    bool scSendBytes(const unsigned char* data, unsigned int n, unsigned int idleTimeoutMs, unsigned int& numSent,
                     LogBase& log, SocketParams& params);
    // Appends the data of one record. True without any when the peer's close_notify has come instead
    // (m_tlsCloseNotifyReceived), and on request after a renegotiation (m_tlsRenegotiated).
    bool scReceiveBytes(DataBuffer& out, unsigned int idleTimeoutMs, SocketParams& params, LogBase& log,
                        bool stopAfterRenegotiation = false);
    // Bytes that wait in the channel count in all four.
    bool hasBufferedData() const;
    bool scIsConnected(LogBase& log);
    bool pollDataAvailable(SocketParams& params, LogBase& log);
    bool waitForDataHB(unsigned int maxWaitMs, SocketParams& params, LogBase& log);

    // Fails, with the connection as it was, under TLS 1.3, with a peer that can't do it safely, and when the peer
    // declines. Senders wait inside scSendBytes while one runs.
    bool tlsRenegotiate(_clsTls& options, unsigned int idleTimeoutMs, LogBase& log, SocketParams& params);
    bool isRenegotiateInProgress() const;

    // ---- Ending ----

    bool sendCloseNotify(unsigned int idleTimeoutMs, SocketParams& params, LogBase& log);
    // Ends TLS and leaves the carrier open: exchanges close_notify, and appends to `unread` the data that came before
    // the peer's and the plain bytes behind it. A peer that stays silent is no failure. The caller then takes the
    // connection from getUnderlyingZelvaneSocket2, or the channel from endpoint().takeSshTunnel.
    bool leaveTls(DataBuffer& unread, unsigned int idleTimeoutMs, SocketParams& params, LogBase& log);
    // Exchanges close_notify, before a close. False when the peer's didn't come, which is common.
    bool shutdownChannel(unsigned int idleTimeoutMs, LogBase& log, ProgressMonitor* monitor = nullptr);
    void scCloseSocket(LogBase& log, bool skipFin = false);
    void closeSocketKeepAcceptableCaDNs(LogBase& log);

    // ---- What is known of the server ----

    bool getRemoteServerCertVerified() const { return m_serverCertVerified; }  // by its chain or by a pin
    // Its certificate, which stays the channel's until the next start. All that it sent go into `repository`, if any.
    Certificate* getRemoteServerCerts(SystemCerts* repository, LogBase* log);
    // False, with `info` empty, unless the handshake and all checks have succeeded.
    bool getSslSessionInfo(TlsSessionInfo& info);
    bool sessionWasReused() const;

    // ---- The carrier ----

    TlsEndpoint& endpoint() { return m_endpoint; }
    ZelvaneSocket* getUnderlyingZelvaneSocket2() { return m_endpoint.getUnderlyingZelvaneSocket2(); }
    bool isInvalidSocket() { return m_endpoint.isInvalidSocket(); }
    bool isSsh() const { return m_endpoint.isInsideSshTunnel(); }
    TunnelTransport* getSshTunnel() { return m_endpoint.getSshTunnel(); }
    int getSshChannelNum() { return m_endpoint.getSshChannelNum(); }
    void setSshChannelNum(int channelNum) { m_endpoint.setSshChannelNum(channelNum); }
    TunnelTransport* sshCloseChannel(SshReadParams& readParams, SocketParams& params, LogBase& log);
    bool sshCloseTunnel(SocketParams& params, LogBase& log);

  private:
    void startAnew(SocketParams& params, LogBase& log, bool asServer = false);
    bool runClient(const StringBuffer& host, _clsTls& options, int way, const TlsCall& call);
    bool checkServerCert(const StringBuffer& host, const TlsCertificates& certs, LogBase& log);
    // A client has so much time for its whole part, 10 s where that is 0.
    bool runServer(SharedCertChain& chain, _clsTls& options, unsigned int handshakeMs, SocketParams& params,
                   LogBase& log);
    ClsRef<SharedCertChain> ownServerCertChain() const;

    TlsEndpoint m_endpoint;
    TlsProtocol m_tls{m_endpoint};
    TlsArrivals m_arrivals;
    StringBuffer m_certHostName;
    std::atomic<bool> m_serverCertVerified{false};

    ZelvaneCritSec m_certsLock;
    ClsRef<SharedCertChain> m_ownServerCertChain;
    ClsRef<TlsCertificates> m_remoteServerCerts;
    ClsRef<Certificate> m_remoteServerCert;  // the first of them
};
