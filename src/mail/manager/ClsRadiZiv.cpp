// The object: its properties, certificates and tunnels.
#include <algorithm>
#include <new>

#include "core/containers/ScoredStrings.h"
#include "mail/manager/ClsRadiZivCall.h"
#include "net/connection/TunnelTransport.h"
#include "net/dns/ZelvaneResolve.h"
#include "net/socket/ClsSocket.h"
#include "objects/ClsSecureString.h"
#include "pki/cert/ClsCert.h"
#include "pki/keystore/ClsXmlCertVault.h"
#include "pki/store/SystemCerts.h"

using namespace mimetext;

ClsRadiZiv::ClsRadiZiv() {
    m_clsType = 44;
    m_httpProxyForHttp = false;
    m_badAddrs.m_ownsObjects = m_sentToAddrs.m_ownsObjects = true;
}

ClsRadiZiv* ClsRadiZiv::createNewCls() { return new (std::nothrow) ClsRadiZiv; }

void ClsRadiZiv::dotNetDispose() {
    CritSecExitor lock(this);
    clearGoodBadAddrs();
    m_smtp.closeSmtpConnection();
    m_pop3.closePopConnection();
    m_smtp.connection().discardSock2();
    m_pop3.connection().discardSock2();
}

// ---- Properties of both protocols ----

void ClsRadiZiv::getText(const StringBuffer& setting, XString& out) const {
    CritSecExitor lock(this);
    setting.isValidUtf8() ? out.setFromSbUtf8(setting) : out.setFromAnsi(setting.getString());  // servers say anything
}

void ClsRadiZiv::getText(const XString& setting, XString& out) const {
    CritSecExitor lock(this);
    out.copyFromX(setting);
}

void ClsRadiZiv::putText(const XString& text, StringBuffer& setting) {
    CritSecExitor lock(this);
    setting.setString(text.getUtf8Sb());
}

void ClsRadiZiv::putText(const XString& text, XString& setting) {
    CritSecExitor lock(this);
    setting.copyFromX(text);
}

void ClsRadiZiv::put_SoSndBuf(int size) {
    CritSecExitor lock(this);
    _clsTls::put_SoSndBuf(size);
    LogNull log;
    if (size <= 0) return;
    m_smtp.connection().setSoSndBuf(size, log);
    m_pop3.connection().setSoSndBuf(size, log);
}

void ClsRadiZiv::put_SoRcvBuf(int size) {
    CritSecExitor lock(this);
    _clsTls::put_SoRcvBuf(size);
    LogNull log;
    if (size <= 0) return;
    m_smtp.connection().setSoRcvBuf(size, log);
    m_pop3.connection().setSoRcvBuf(size, log);
}

int ClsRadiZiv::get_ReadTimeout() { return static_cast<int>(m_pop3.connection().m_readTimeoutMs / 1000); }

void ClsRadiZiv::put_ReadTimeout(int value) {
    m_smtp.connection().m_readTimeoutMs = m_pop3.connection().m_readTimeoutMs =
        std::clamp(value, 0, INT32_MAX / 1000) * 1000;
}

void ClsRadiZiv::get_OAuth2AccessToken(XString& out) {
    out.setSecureX(true);
    getText(m_smtp.m_oauth2AccessToken, out);
}

void ClsRadiZiv::put_OAuth2AccessToken(const XString& text) {
    putText(secret(text), m_smtp.m_oauth2AccessToken);
    putText(text, m_pop3.m_oauth2AccessToken);
}

bool ClsRadiZiv::SetPassword(const XString& protocol, ClsSecureString& password) {
    MethodCall call(*this, "SetPassword");
    XBurnAfterUsing text;
    password.getSecStringX(text, m_log);
    if (protocol.containsSubstringNoCaseUtf8("pop")) {
        put_PopPassword(text);
    } else {
        put_SmtpPassword(text);
    }
    return true;
}

// People paste URLs.
static StringBuffer asHostName(const XString& text) {
    StringBuffer host;
    setLowerCase(host, text.getUtf8());
    for (const char* scheme : {"http://", "https://"}) host.replaceFirstOccurance(scheme, "", false);
    return host;
}

// ---- Those of SMTP ----

void ClsRadiZiv::get_SmtpHost(XString& out) { getText(m_smtp.m_smtpHost, out); }

void ClsRadiZiv::put_SmtpHost(const XString& text) {
    CritSecExitor lock(this);
    m_smtp.m_smtpHost = asHostName(text);
    m_smtp.m_smtpHost.removeCharOccurances('/');
    m_smtp.m_smtpHost.trim2();
}

int ClsRadiZiv::get_SmtpPort() { return m_smtp.m_smtpPort; }

void ClsRadiZiv::put_SmtpPort(int value) {
    if (value) m_smtp.m_smtpPort = value;
}

void ClsRadiZiv::get_SmtpPassword(XString& out) {
    CritSecExitor lock(this);
    m_smtp.m_smtpPassword.get(out);
}

void ClsRadiZiv::put_SmtpPassword(const XString& text) {
    CritSecExitor lock(this);
    m_smtp.m_smtpPassword.set(secret(text).getUtf8());
}

void ClsRadiZiv::get_SmtpAuthMethod(XString& out) { getText(m_smtp.m_smtpAuthMethod, out); }

void ClsRadiZiv::put_SmtpAuthMethod(const XString& text) {
    CritSecExitor lock(this);
    StringBuffer given = trimmedText(text);
    given.toUpperCase();
    if (!given.containsChar(' ')) {
        m_smtp.m_smtpAuthMethod = given;
        return;
    }
    m_smtp.m_smtpAuthMethod.clear();
    for (const char* choice : {"NTLM", "PLAIN", "LOGIN"}) {  // of a list, as servers announce it; the last one counts
        if (given.containsSubstring(choice)) m_smtp.m_smtpAuthMethod.setString(choice);
    }
}

int ClsRadiZiv::get_SendBufferSize() { return static_cast<int>(m_smtp.m_sendBufferSize); }
void ClsRadiZiv::put_SendBufferSize(int value) {
    m_smtp.m_sendBufferSize = value <= 0 ? 65535 : std::clamp(value, 300, 3000000);
}

void ClsRadiZiv::get_SmtpFailReason(XString& out) {
    CritSecExitor lock(this);
    out.setFromUtf8(m_smtp.m_failReason);
}

bool ClsRadiZiv::get_IsSmtpConnected() {
    CritSecExitor lock(this);
    return m_smtp.connection().isConnected();
}

bool ClsRadiZiv::get_SmtpSslServerCertVerified() {
    CritSecExitor lock(this);
    return m_smtp.connection().getRemoteServerCertVerified();
}

void ClsRadiZiv::get_SmtpSessionLog(XString& out) { getText(m_smtp.connection().m_sessionLog, out); }
void ClsRadiZiv::ClearSmtpSessionLog() { putText(XString(), m_smtp.connection().m_sessionLog); }

// ---- Those of POP3 ----

void ClsRadiZiv::get_MailHost(XString& out) { getText(m_pop3.getHostname(), out); }

void ClsRadiZiv::put_MailHost(const XString& text) {
    CritSecExitor lock(this);
    m_pop3.setHostname(asHostName(text).getString());
}

int ClsRadiZiv::get_MailPort() { return m_pop3.m_port; }

void ClsRadiZiv::put_MailPort(int value) {
    if (value) m_pop3.m_port = value;
}

void ClsRadiZiv::get_PopUsername(XString& out) { getText(m_pop3.getUsername(), out); }

void ClsRadiZiv::put_PopUsername(const XString& text) {
    CritSecExitor lock(this);
    m_pop3.setUsername(text.getUtf8());
}

void ClsRadiZiv::get_PopPassword(XString& out) {
    CritSecExitor lock(this);
    m_pop3.m_password.get(out);
}

void ClsRadiZiv::put_PopPassword(const XString& text) {
    CritSecExitor lock(this);
    XBurnAfterUsing password;
    password.copyFromX(secret(text));
    password.trim2();
    m_pop3.m_password.set(password.getUtf8());
}

void ClsRadiZiv::get_PopPasswordBase64(XString& out) {
    XString password;
    get_PopPassword(password);
    DataBuffer::encodeDB2("base64", password.getUtf8(), password.getSizeUtf8(), emptiedSecret(out));
}

void ClsRadiZiv::put_PopPasswordBase64(const XString& text) {
    CritSecExitor lock(this);
    SecretBytes password;
    if (password.appendEncoded(secret(text).getUtf8(), "base64") && password.appendChar(0))
        m_pop3.m_password.set(textOf(password).data());
}

void ClsRadiZiv::get_LogMailReceivedFilename(XString& out) { getText(m_pop3.connection().m_sessionLogPath, out); }

void ClsRadiZiv::put_LogMailReceivedFilename(const XString& text) {
    CritSecExitor lock(this);
    MailConnection& connection = m_pop3.connection();
    connection.m_sessionLogPath.setFromSbUtf8(trimmedText(text));
    connection.m_logToFile = !connection.m_sessionLogPath.isEmpty();
}

bool ClsRadiZiv::get_IsPop3Connected() {
    CritSecExitor lock(this);
    return m_pop3.connection().isConnected();
}

bool ClsRadiZiv::get_Pop3SslServerCertVerified() {
    CritSecExitor lock(this);
    return m_pop3.connection().getRemoteServerCertVerified();
}

int ClsRadiZiv::get_Pop3SessionId() { return m_pop3.get_Pop3SessionId(); }
void ClsRadiZiv::get_Pop3SessionLog(XString& out) { getText(m_pop3.connection().m_sessionLog, out); }
void ClsRadiZiv::ClearPop3SessionLog() { putText(XString(), m_pop3.connection().m_sessionLog); }

// ---- Certificates ----

bool ClsRadiZiv::AddPfxSourceData(const DataBuffer& data, const XString& password) {
    MethodCall call(*this, "AddPfxSourceData");
    return call.ends(addPfx(data, password, m_log));
}

bool ClsRadiZiv::AddPfxSourceFile(const XString& path, const XString& password) {
    MethodCall call(*this, "AddPfxSourceFile");
    m_log.LogDataX("path", path);
    SecretBytes data;
    return call.ends(data.loadFileX(path, m_log) && addPfx(data, password, m_log));
}

bool ClsRadiZiv::UseCertVault(ClsXmlCertVault& vault) {
    MethodCall call(*this, "UseCertVault");
    CertMgr* contents = vault.getCertMgr();
    return call.ends(addVault(contents, m_log));
}

bool ClsRadiZiv::addDecryptCert(ClsCert& cert, ClsPrivateKey* key) {
    CritSecExitor lock(&cert);
    Certificate* held = cert.getCertificateDoNotDelete();
    if (!held) return failWith(m_log, "Certificate is empty.");
    return (!key || cert.setPrivateKey(*key, m_log)) && mergeSysCerts(cert, m_log) &&
           getSystemCertsPtr()->addCertificate(held, m_log);
}

bool ClsRadiZiv::SetDecryptCert(ClsCert& cert) {
    MethodCall call(*this, "SetDecryptCert");
    return call.ends(addDecryptCert(cert, nullptr));
}

bool ClsRadiZiv::SetDecryptCert2(ClsCert& cert, ClsPrivateKey& privateKey) {
    MethodCall call(*this, "SetDecryptCert2");
    return call.ends(addDecryptCert(cert, &privateKey));
}

ClsCert* ClsRadiZiv::newServerCert(const char* method, const MailConnection& connection) {
    MethodCall call(*this, method);
    Certificate* cert = connection.getRemoteServerCert(getSystemCertsPtr());
    if (!cert) m_log.LogError("No SSL server certificate.  Check to make sure the connection was SSL.");
    ClsCert* object = cert ? ClsCert::createFromCert(cert, m_log) : nullptr;
    if (object) object->setSystemCerts(getSystemCertsPtr());
    return call.ends(object);
}

ClsCert* ClsRadiZiv::GetSmtpSslServerCert() { return newServerCert("GetSmtpSslServerCert", m_smtp.connection()); }
ClsCert* ClsRadiZiv::GetPop3SslServerCert() { return newServerCert("GetPop3SslServerCert", m_pop3.connection()); }

// ---- SSH: both clients go through one tunnel ----

bool ClsRadiZiv::useTunnel(TunnelTransport& tunnel) {
    const RefCountedObjectOwner meanwhile(&tunnel);
    m_smtp.closeSmtpConnection();
    m_pop3.closePopConnection();
    m_smtp.connection().useSshTunnel(tunnel);
    m_pop3.connection().useSshTunnel(tunnel);
    return m_smtp.connection().getSshTransport() && m_pop3.connection().getSshTransport();
}

Socket2* ClsRadiZiv::findTunnelConnection() {
    for (MailConnection* connection : {&m_smtp.connection(), &m_pop3.connection()}) {
        if (connection->getSshTransport()) return connection->getSock2_careful();
    }
    m_log.LogError("There is no SSH tunnel.");
    return nullptr;
}

bool ClsRadiZiv::SshOpenTunnel(const XString& host, int port, ProgressEvent* event) {
    Call call(*this, "SshOpenTunnel", event);
    MailConnection opener;  // so that a failure leaves ours as they are
    const bool opened = opener.sshTunnel(host.getUtf8Sb(), port, *this, m_log, call.params);
    m_connectFailReason = call.params.m_connectFailReason;
    return call.ends(opened && opener.getSshTransport() && useTunnel(*opener.getSshTransport()));
}

bool ClsRadiZiv::SshAuthenticatePw(const XString& username, const XString& password, ProgressEvent* event) {
    Call call(*this, "SshAuthenticatePw", event);
    Socket2* connection = findTunnelConnection();
    return call.ends(connection && connection->sshAuthenticatePw(username, secret(password), m_log, call.params));
}

bool ClsRadiZiv::SshCloseTunnel(ProgressEvent* event) {
    Call call(*this, "SshCloseTunnel", event);
    if (m_smtp.connection().getSshTransport()) m_smtp.closeSmtpConnection();
    if (m_pop3.connection().getSshTransport()) m_pop3.closePopConnection();
    m_smtp.connection().sshCloseTunnel(call.params, m_log);
    m_pop3.connection().sshCloseTunnel(call.params, m_log);
    return call.ends(true);
}

bool ClsRadiZiv::UseSshTunnel(ClsSocket& socket) {
    MethodCall call(*this, "UseSshChannel");
    RefCountedObjectOwner reference;
    TunnelTransport* tunnel = socket.getSshTransport(m_log);
    reference.m_object = tunnel;
    return call.ends(tunnel ? useTunnel(*tunnel)
                            : failWith(m_log, "No SSH tunnel established in the passed-in socket."));
}

// ---- Mail exchangers ----

bool ClsRadiZiv::MxLookup(const XString& address, XString& out) {
    MethodCall call(*this, "MxLookup");
    m_log.LogDataX("emailAddr", address);
    const bool ok = ZelvaneResolve::bestMxLookup(address.getUtf8(), emptiedText(out), m_log);
    m_log.LogDataX("hostname", out);
    return call.ends(ok);
}

ClsStringArray* ClsRadiZiv::MxLookupAll(const XString& address) {
    MethodCall call(*this, "MxLookupAll");
    m_log.LogDataX("emailAddr", address);
    ScoredStrings exchangers;
    ClsStringArray* hosts =
        ZelvaneResolve::mxLookup(address.getUtf8(), exchangers, m_log) ? ClsStringArray::createNewCls() : nullptr;
    exchangers.sortScoredStrings(true);
    for (int i = 0; hosts && i < exchangers.m_strings.getSize(); i++)
        hosts->appendUtf8(static_cast<IntStr*>(exchangers.m_strings.elementAt(i))->m_text.getString());
    return call.ends(hosts);
}
