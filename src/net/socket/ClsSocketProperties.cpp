// Properties and small tools.
#include <climits>

#include "core/codings/_zvUrlEncode.h"
#include "core/log/DataLog.h"
#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "net/dns/DnsCache.h"
#include "net/socket/ClsSocketCall.h"
#include "net/url/UrlObject.h"

// ---- Values that are only stored ----

int ClsSocket::get_AcceptFailReason() const { return Selected(*this)->m_acceptFailReason; }
int ClsSocket::get_ReceiveFailReason() const { return Selected(*this)->m_receiveFailReason; }
int ClsSocket::get_SendFailReason() const { return Selected(*this)->m_sendFailReason; }
bool ClsSocket::get_LastMethodFailed() const { return Selected(*this)->m_lastMethodFailed; }
int ClsSocket::get_ObjectId() const { return Selected(*this)->m_objectId; }

bool ClsSocket::get_BigEndian() const { return Selected(*this)->m_settings.bigEndian; }
void ClsSocket::put_BigEndian(bool on) { Selected(*this)->m_settings.bigEndian = on; }
bool ClsSocket::get_SoReuseAddr() const { return Selected(*this)->m_soReuseAddr; }
void ClsSocket::put_SoReuseAddr(bool on) { Selected(*this)->m_soReuseAddr = on; }
bool ClsSocket::get_Ssl() const { return Selected(*this)->m_settings.ssl; }
void ClsSocket::put_Ssl(bool on) { Selected(*this)->m_settings.ssl = on; }
bool ClsSocket::get_KeepSessionLog() const { return Selected(*this)->m_settings.keepSessionLog; }
void ClsSocket::put_KeepSessionLog(bool on) { Selected(*this)->m_settings.keepSessionLog = on; }
int ClsSocket::get_MaxSendIdleMs() const { return Selected(*this)->m_settings.maxSendIdleMs; }
void ClsSocket::put_MaxSendIdleMs(int ms) { Selected(*this)->m_settings.maxSendIdleMs = ms; }
int ClsSocket::get_ReceivePacketSize() const { return Selected(*this)->m_settings.receivePacketSize; }
void ClsSocket::put_ReceivePacketSize(int size) { Selected(*this)->m_settings.receivePacketSize = size; }
int ClsSocket::get_SendPacketSize() const { return Selected(*this)->m_settings.sendPacketSize; }
void ClsSocket::put_SendPacketSize(int size) { Selected(*this)->m_settings.sendPacketSize = size; }
int ClsSocket::get_ReceivedInt() const { return Selected(*this)->m_receivedInt; }
void ClsSocket::put_ReceivedInt(int value) { Selected(*this)->m_receivedInt = value; }

void ClsSocket::get_StringCharset(XString& out) const {
    const Selected socket(*this);
    CritSecExitor lock(&*socket);
    out.copyFromX(socket->m_stringCharset);
}

void ClsSocket::put_StringCharset(const XString& charset) {
    const Selected socket(*this);
    CritSecExitor lock(&*socket);
    socket->m_stringCharset.setFromUtf8(charset.getUtf8());
}

void ClsSocket::get_UserData(XString& out) const {
    const Selected socket(*this);
    CritSecExitor lock(&*socket);
    out.setFromSbUtf8(socket->m_userData);
}

void ClsSocket::put_UserData(const XString& text) {
    const Selected socket(*this);
    CritSecExitor lock(&*socket);
    socket->m_userData.setString(text.getUtf8());
}

// ---- Options that reach the connection at once ----

bool ClsSocket::get_KeepAlive() const { return Selected(*this)->m_keepAlive; }

void ClsSocket::put_KeepAlive(bool on) {
    Call call(*this, "KeepAlive");
    call->m_keepAlive = on;
    if (const ClsRef<Socket2> held = call->connection()) held->SetKeepAlive(on);
}

bool ClsSocket::get_TcpNoDelay() const { return Selected(*this)->m_tcpNoDelay; }

void ClsSocket::put_TcpNoDelay(bool on) {
    Call call(*this, "TcpNoDelay");
    call->m_tcpNoDelay = on;
    if (const ClsRef<Socket2> held = call->connection()) held->setTcpNoDelay(on, call.log);
}

int ClsSocket::get_MaxReadIdleMs() const { return Selected(*this)->m_settings.maxReadIdleMs; }

void ClsSocket::put_MaxReadIdleMs(int ms) {
    const Selected socket(*this);
    CritSecExitor lock(&*socket);
    socket->m_settings.maxReadIdleMs = ms;
    if (const ClsRef<Socket2> held = socket->connection()) held->put_IdleTimeoutMs(socket->readIdleMs());
}

void ClsSocket::put_BandwidthThrottleUp(int limit) {
    const Selected socket(*this);
    CritSecExitor lock(&*socket);
    socket->m_bandwidthThrottleUp = limit;
    if (const ClsRef<Socket2> held = socket->connection()) held->setMaxSendBandwidth(limit);
}

void ClsSocket::put_BandwidthThrottleDown(int limit) {
    const Selected socket(*this);
    CritSecExitor lock(&*socket);
    socket->m_bandwidthThrottleDown = limit;
    if (const ClsRef<Socket2> held = socket->connection()) held->setMaxRecvBandwidth(limit);
}

void ClsSocket::put_SoSndBuf(int size) {
    Call call(*this, "SoSndBuf", nullptr, Call::kOnItself);
    _clsTcp::put_SoSndBuf(size);
    if (const ClsRef<Socket2> held = connection()) held->setSoSndBuf(static_cast<unsigned int>(size), call.log);
}

void ClsSocket::put_SoRcvBuf(int size) {
    Call call(*this, "SoRcvBuf", nullptr, Call::kOnItself);
    _clsTcp::put_SoRcvBuf(size);
    if (const ClsRef<Socket2> held = connection()) held->setSoRcvBuf(static_cast<unsigned int>(size), call.log);
}

// ---- What the connection knows ----

bool ClsSocket::get_IsConnected() const {
    const Selected socket(*this);
    const ClsRef<Socket2> held = socket->connection();
    LogNull quiet;
    quiet.m_recvNoMsgPeek = socket->m_log.m_recvNoMsgPeek;
    return held && !socket->m_peerHasClosed && held->isSock2Connected(true, quiet);
}

bool ClsSocket::isTlsConnection() const {
    const ClsRef<Socket2> held = Selected(*this)->connection();
    return held && held->isTls();
}

bool ClsSocket::getLastConnectedHost(StringBuffer& out) const {
    const ClsRef<Socket2> held = Selected(*this)->connection();
    out.setString(held ? held->getLastConnectedHost().getString() : "");
    return out.getSize() > 0;
}

void ClsSocket::get_LocalIpAddress(XString& out) {
    out.clear();
    LogNull quiet;
    if (const ClsRef<Socket2> held = Selected(*this)->connection()) held->get_LocalIpAddress(out, quiet);
}

int ClsSocket::get_LocalPort() {
    const ClsRef<Socket2> held = Selected(*this)->connection();
    LogNull quiet;
    return held ? held->get_LocalPort(quiet) : 0;
}

void ClsSocket::get_RemoteIpAddress(XString& out) const {
    out.clear();
    if (const ClsRef<Socket2> held = Selected(*this)->connection()) held->get_RemoteIpAddress(out);
}

int ClsSocket::get_RemotePort() const {
    const ClsRef<Socket2> held = Selected(*this)->connection();
    return held ? held->get_RemotePort() : 0;
}

int ClsSocket::get_ReceivedCount() const {
    const ClsRef<Socket2> held = Selected(*this)->connection();
    return held ? static_cast<int>(static_cast<uint32_t>(held->getBytesReceived())) : 0;
}

void ClsSocket::put_ReceivedCount(int count) {
    if (const ClsRef<Socket2> held = Selected(*this)->connection())
        held->setBytesReceived(count < 0 ? 0 : static_cast<uint64_t>(count));
}

int ClsSocket::bytesPerSec(bool forReceive) const {
    CritSecExitor lock(this);
    const ClsRef<Socket2> held = connection();
    const uint64_t rate = held ? held->getUnderlyingZelvaneSocket2()->performanceMon(forReceive).m_lastReportedRate : 0;
    return rate > INT_MAX ? 0 : static_cast<int>(rate);
}

void ClsSocket::ResetPerf(bool receiving) {
    Call call(*this, "ResetPerf", nullptr, Call::kOnItself);
    if (const ClsRef<Socket2> held = connection()) held->resetPerformanceMon(receiving, call.log);
}

// ---- Logs ----

void ClsSocket::get_SessionLog(XString& out) const {
    const Selected socket(*this);
    XString encoding;
    socket->get_SessionLogEncoding(encoding);
    out.clear();
    const DataLog* const kept = socket->m_sessionLog;
    const DataLog none;
    (kept ? *kept : none).toString(encoding.getUtf8(), out);
}

void ClsSocket::ClearSessionLog() {
    const Selected socket(*this);
    socket->m_lastMethodFailed = false;
    if (DataLog* const kept = socket->m_sessionLog) kept->clear();
}

void ClsSocket::get_SessionLogEncoding(XString& out) const {
    const Selected socket(*this);
    CritSecExitor lock(&socket->m_stateLock);
    out.setFromSbUtf8(socket->m_sessionLogEncoding);
}

void ClsSocket::put_SessionLogEncoding(const XString& encoding) {
    const Selected socket(*this);
    CritSecExitor lock(&socket->m_stateLock);
    socket->m_sessionLogEncoding.setString(encoding.getUtf8());
}

bool ClsSocket::get_VerboseLogging() const { return Selected(*this)->ClsBase::get_VerboseLogging(); }
void ClsSocket::put_VerboseLogging(bool verbose) { Selected(*this)->ClsBase::put_VerboseLogging(verbose); }
void ClsSocket::get_DebugLogFilePath(XString& out) const { Selected(*this)->ClsBase::get_DebugLogFilePath(out); }
void ClsSocket::put_DebugLogFilePath(const XString& path) { Selected(*this)->ClsBase::put_DebugLogFilePath(path); }
void ClsSocket::get_LastErrorText(XString& out) const { Selected(*this)->ClsBase::get_LastErrorText(out); }
void ClsSocket::get_LastErrorXml(XString& out) const { Selected(*this)->ClsBase::get_LastErrorXml(out); }
void ClsSocket::get_LastErrorHtml(XString& out) const { Selected(*this)->ClsBase::get_LastErrorHtml(out); }
bool ClsSocket::SaveLastError(const XString& path) const { return Selected(*this)->ClsBase::SaveLastError(path); }

void ClsSocket::put_AbortCurrent(bool abort) {
    ClsBase::put_AbortCurrent(abort);
    if (const ClsRef<ClsSocket> member = getSelectorSocket()) member->put_AbortCurrent(abort);
}

// ---- Tools ----

void ClsSocket::SleepMs(int ms) { Psdk::sleepMs(ms); }

void ClsSocket::StartTiming() {
    Selected(*this)->m_settings.startTime = m_settings.startTime = Psdk::getCurrentUnixTime();
}

int ClsSocket::get_ElapsedSeconds() const {
    const int64_t start = Selected(*this)->m_settings.startTime;
    return start == 0 ? 0 : static_cast<int>(Psdk::getCurrentUnixTime() - start);
}

void ClsSocket::get_MyIpAddress(XString& out) const {
    LogNull quiet;
    ZelvaneSocket::GetMyIp(out.getUtf8Sb_rw(), quiet);
}

bool ClsSocket::DnsLookup(const XString& host, int maxWaitMs, XString& out, ProgressEvent* event) {
    Call call(*this, "DnsLookup", event);
    call.log.LogDataX("domain", host);
    call.log.LogDataLong("maxWaitMs", maxWaitMs);
    return call.finish(ZelvaneSocket::dnsLookup(StringBuffer(host.getUtf8()), static_cast<unsigned int>(maxWaitMs),
                                                call.params, call.log, out));
}

void ClsSocket::DnsCacheClear() {
    Call call(*this, "DnsCacheClear", nullptr, Call::kOnItself);
    DnsCache::dnsCacheClear();
}

bool ClsSocket::SendWakeOnLan(const XString& mac, int port, const XString& broadcastIp) {
    Call call(*this, "SendWakeOnLan", nullptr, Call::kOnItself);
    return ZelvaneSocket::SendWakeOnLan(mac.getUtf8(), port, broadcastIp.getUtf8(), "", call.log);
}

bool ClsSocket::SendWakeOnLan2(const XString& mac, int port, const XString& broadcastIp, const XString& password) {
    Call call(*this, "SendWakeOnLan2", nullptr, Call::kOnItself);
    return ZelvaneSocket::SendWakeOnLan(mac.getUtf8(), port, broadcastIp.getUtf8(), password.getUtf8(), call.log);
}

bool ClsSocket::BuildHttpGetRequest(const XString& url, XString& out) {
    Call call(*this, "BuildHttpGetRequest");
    UrlObject parts;
    const bool ok = parts.loadUrlUtf8(url.getUtf8(), call.log);
    out.clear();
    if (!ok) return call.finish(false);
    StringBuffer& request = out.getUtf8Sb_rw();
    request.append("GET ");
    StringBuffer target;
    parts.getPathWithExtra(target);
    _zvUrlEncode::urlEncodeWritten(target.getString(), request);
    request.append(
        " HTTP/1.1\r\n"
        "Accept: text/html,application/xhtml+xml,application/xml;q=0.9,*/*;q=0.8\r\n"
        "Connection: keep-alive\r\n"
        "User-Agent: Mozilla/5.0 (Windows NT 10.0; Win64; x64; rv:91.0) Gecko/20100101 Firefox/91.0\r\n"
        "Accept-Language: en-us,en;q=0.5\r\n"
        "Host: ");
    parts.appendHost(request);
    if (parts.m_hasPort) request.append_d(":%d", parts.m_port);
    return call.finish(request.append("\r\n\r\n"));
}
