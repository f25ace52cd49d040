// Where the connection meets its TLS layer. Without one every start fails, so the connection never is TLS.
// Socket2Tls.cpp.joined takes this file's place once SChannelZelvane has its bodies.
#include "core/log/LogBase.h"
#include "net/connection/Socket2.h"

static bool refuse(LogBase& log) {
    log.LogError("TLS is not available yet.");
    return false;
}

bool Socket2::tlsConnect(int, _clsTls&, SocketParams&, LogBase& log) { return refuse(log); }
bool Socket2::tlsStart(const StringBuffer&, _clsTls&, const DataBuffer&, unsigned int, SocketParams&, LogBase& log) {
    return refuse(log);
}
bool Socket2::tlsAccept(Socket2&, _clsTls&, unsigned int, SocketParams&, LogBase& log) { return refuse(log); }
bool Socket2::InitSslServer(SharedCertChain*, LogBase& log) { return refuse(log); }

void Socket2::tlsDestroy() {}
ZelvaneSocket* Socket2::tlsSocket() { return nullptr; }
void Socket2::set_tls13_enabled(bool) {}
bool Socket2::tlsOffers13() const { return false; }
bool Socket2::tlsRunRenegotiation(_clsTls&, unsigned int, SocketParams&, LogBase&) { return false; }
bool Socket2::tlsSend(const void*, unsigned int, unsigned int, unsigned int&, SocketParams&, LogBase&) { return false; }
bool Socket2::tlsReceive(DataBuffer&, unsigned int, SocketParams&, LogBase&) { return false; }
bool Socket2::tlsWaitForData(unsigned int, SocketParams&, LogBase&) { return false; }
bool Socket2::tlsHasBufferedData() { return false; }
bool Socket2::tlsIsConnected(LogBase&) { return false; }
bool Socket2::tlsLeave(DataBuffer&, unsigned int, SocketParams&, LogBase&) { return false; }
void Socket2::tlsShutDown(bool, bool, unsigned int, ProgressMonitor*, LogBase&) {}
void Socket2::tlsCloseSocket(bool, LogBase&) {}
void Socket2::tlsLetGoOfChannel() {}
bool Socket2::getSslSessionInfo(TlsSessionInfo&) { return false; }
bool Socket2::getRemoteServerCertVerified() { return false; }
Certificate* Socket2::getRemoteServerCerts(SystemCerts*, LogBase*) { return nullptr; }
Certificate* Socket2::GetLocalSslServerCert(LogBase&) { return nullptr; }
bool Socket2::AddSslAcceptableClientCaDn(const char*) { return false; }
int Socket2::get_NumSslAcceptableClientCAs() { return 0; }
bool Socket2::GetSslAcceptableClientCaDn(int, XString&) { return false; }
int Socket2::get_NumReceivedClientCerts(LogBase&) { return 0; }
Certificate* Socket2::getReceivedClientCert(int, LogBase&) { return nullptr; }
