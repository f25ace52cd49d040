#pragma once

#include <atomic>

#include "net/options/_clsTcp.h"
#include "ssh/transport/SshTransport.h"

class ClsSecureString;
class ClsSsh;
class ClsSshKey;
class ProgressEvent;

// The base of the objects that have an SSH connection of their own: its settings, connecting, and logging in.
//
// Methods hold the object's lock. The properties here don't, so that they answer while a method works.
class SshClientConnection : public _clsTcp {
  public:
    // ---- Settings for the next connect ----
    void get_ClientIdentifier(XString& out) const { getText(m_clientIdentifier, out); }
    void put_ClientIdentifier(const XString& text) { putText(text, m_clientIdentifier); }
    void get_ForceCipher(XString& out) const { getText(m_forceCipher, out); }
    void put_ForceCipher(const XString& name) { putText(name, m_forceCipher); }
    // After a connect the getter tells what was agreed. The next one goes by what was put.
    bool get_EnableCompression() const { return m_isCompressed; }
    void put_EnableCompression(bool on) { m_enableCompression = m_isCompressed = on; }
    // A preference, not a filter: "RSA" or "DSS".
    void get_HostKeyAlg(XString& out) const { out.setFromUtf8(m_hostKeyRsa ? "RSA" : "DSS"); }
    void put_HostKeyAlg(const XString& name) {
        m_hostKeyRsa = !name.containsSubstringNoCaseUtf8("DSS") &&
                       (!name.containsSubstringNoCaseUtf8("DSA") || name.containsSubstringNoCaseUtf8("ECDSA"));
    }
    int get_MaxPacketSize() const { return m_maxPacketSize; }
    void put_MaxPacketSize(int size);  // 256 at least

    // ---- Settings that reach the connection at once ----
    int get_IdleTimeoutMs() const { return m_idleTimeoutMs; }
    void put_IdleTimeoutMs(int ms);
    bool get_KeepSessionLog() const { return m_keepSessionLog; }
    void put_KeepSessionLog(bool keep);
    void put_SoSndBuf(int size) override;
    void put_SoRcvBuf(int size) override;
    void put_BandwidthThrottleUp(int limit) override;
    void put_BandwidthThrottleDown(int limit) override;

    // ---- What has happened ----
    enum AuthFailReason { kNotConnected = 1, kNoPrivateKey = 2, kAlreadyAuthenticated = 6 };
    int get_AuthFailReason() const { return m_authFailReason; }
    bool get_PasswordChangeRequested() const { return m_passwordChangeRequested; }
    void get_UserAuthBanner(XString& out) const { getText(m_userAuthBanner, out); }
    void put_UserAuthBanner(const XString& text) { putText(text, m_userAuthBanner); }
    void get_ServerIdentifier(XString& out) const { getText(m_serverIdentifier, out); }
    void get_HostKeyFingerprint(XString& out) const;
    int get_DisconnectCode() const;
    void get_DisconnectReason(XString& out) const;
    void get_SessionLog(XString& out) const;  // also of the connection that has ended
    void ClearSessionLog();
    bool get_IsConnected() const;

    // ---- Connecting. Each gives up the connection that there was. Port 0 is 22. ----
    bool Connect(const XString& host, int port, ProgressEvent* event);
    // Directly only when the other object has never tried to connect.
    bool ConnectThroughSsh(ClsSsh& ssh, const XString& host, int port, ProgressEvent* event);
    bool CheckConnection();
    bool SendIgnore(ProgressEvent* event);

    // ---- Logging in. A refusal keeps the connection. ----
    bool AuthenticatePw(const XString& login, const XString& password, ProgressEvent* event);
    bool AuthenticateSecPw(const ClsSecureString& login, const ClsSecureString& password, ProgressEvent* event);
    bool AuthenticatePk(const XString& login, const ClsSshKey& key, ProgressEvent* event);
    bool AuthenticatePwPk(const XString& login, const XString& password, const ClsSshKey& key, ProgressEvent* event);
    bool AuthenticateSecPwPk(const ClsSecureString& login, const ClsSecureString& password, const ClsSshKey& key,
                             ProgressEvent* event);
    bool StartKeyboardAuth(const XString& login, XString& xml, ProgressEvent* event);
    bool ContinueKeyboardAuth(const XString& response, XString& xml, ProgressEvent* event);

    // The transport, perhaps one whose connection has ended, or none. From any thread.
    SshTransportRef transport() const;

  protected:
    class Call;
    enum Farewell {
        kLetGo,             // of the reference alone
        kDisconnectIfLast,  // nobody else may hold the connection
        kDisconnect,        // for all who share it
        kCloseAtOnce,
    };

    explicit SshClientConnection(const char* connectContext = "Connect") : m_connectContext(connectContext) {}

    // Each class calls it in its destructor, while its own part still lives.
    void dropTransport(Farewell farewell);
    bool checkConnected(Call& call);
    bool checkAuthenticated(Call& call);
    SshReadParams readParams() const;  // with the idle time-out

    // ---- What a class adds ----
    virtual void logCallHeader(Call&) {}
    virtual void logNotConnected(LogBase& log);
    virtual void beforeConnect(StringBuffer& /*host*/, int /*port*/) {}
    virtual void afterLogin(const SshTransportRef&) {}
    virtual void beforeDrop(SshTransport&) {}

    void getText(const StringBuffer& field, XString& out) const;
    void putText(const XString& text, StringBuffer& field);

    ZelvaneCritSec m_fieldLock;  // for the texts and the transport's pointer; nothing is waited for under it
    std::atomic<int> m_idleTimeoutMs{30000}, m_maxPacketSize{32768};

  private:
    bool connect(Call& call, SshTransport* outer, const XString& host, int port);
    enum Retry { kNoRetry, kWithOtherSettings, kWithoutRsaSha2, kAfterPause };
    bool connectInner(Call& call, SshTransport* outer, const StringBuffer& host, int port, bool avoidsRsaSha2,
                      Retry& retry);
    void configure(SshTransport& transport, bool ownsSocket);
    Retry adviseRetry(const SshTransport& failed, SshTransport::SetupFault fault);

    bool beginLogin(Call& call);
    bool authenticatePw(Call& call, const XString& login, const XString& password);
    bool authenticatePk(Call& call, const XString& login, const char* password, const ClsSshKey& key);
    bool finishLogin(Call& call, bool ok);

    const char* const m_connectContext;
    SshTransportRef m_transport;
    std::atomic<bool> m_hasTriedToConnect{false};
    std::atomic<bool> m_enableCompression{false}, m_isCompressed{false}, m_hostKeyRsa{true}, m_keepSessionLog{false};
    std::atomic<bool> m_passwordChangeRequested{false};
    std::atomic<int> m_authFailReason{0};
    StringBuffer m_clientIdentifier{SshTransport::kDefaultIdentification}, m_forceCipher;
    StringBuffer m_userAuthBanner, m_serverIdentifier;
    // Of the transport that was dropped.
    StringBuffer m_prevSessionLog, m_disconnectReason;
    unsigned int m_disconnectCode = 0;
};
