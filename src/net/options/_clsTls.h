#pragma once

#include <atomic>

#include "core/base/ClsRef.h"
#include "net/options/_clsTcp.h"
#include "pki/store/SystemCertsHolder.h"

class ClsCert;
class SharedCertChain;

// The base of every network object that can speak TLS: its settings, which the TLS engine reads at each handshake, its
// client certificate, and what the last handshake agreed on.
class _clsTls : public _clsTcp, public SystemCertsHolder {
  public:
    static constexpr int kTls12Exactly = 33;  // a value of m_sslProtocol
    // Turns the check of certificates off in all objects whose application hasn't set RequireSslCertVerify. The log's
    // option of the same name does it for one object: the only way in classes that don't export the property.
    static constexpr char kNoVerifyOption[] = "NoSslCertVerify";
    static std::atomic<bool> m_noneVerifies;
    // What is asked of a server's certificate, beside the pins (if any), and SetSslCertRequirement. A matching pin
    // tells as much as a chain, but an application that has turned the property on gets both.
    enum class CertCheck { kNone, kPinOrChain, kChain };
    CertCheck certCheck(const LogBase& log) const;

    _clsTls();
    ~_clsTls() override;

    void get_TlsPinSet(XString& out) const { copyText(m_tlsPinSet, out); }
    void put_TlsPinSet(const XString& pins) { copyText(pins, m_tlsPinSet); }
    // Kept in lower case. "rsa512", "rsa1024" and "rsa2048" among the words set the smallest key that is accepted.
    void get_SslAllowedCiphers(XString& out) const { copyText(m_sslAllowedCiphers, out); }
    void put_SslAllowedCiphers(const XString& words);
    void get_SslProtocol(XString& out) const;
    void put_SslProtocol(const XString& name);
    void get_AlpnProtocol(XString& out) const { copyText(m_alpnProtocol, out); }
    void put_AlpnProtocol(const XString& name) { copyText(name, m_alpnProtocol); }
    void get_SniHostname(XString& out) const { copyText(m_sniHostname, out); }
    void put_SniHostname(const XString& host) { copyText(host, m_sniHostname); }
    bool get_RequireSslCertVerify() const { return certCheck(m_log) != CertCheck::kNone; }
    void put_RequireSslCertVerify(bool on) { m_requireSslCertVerify = on ? Choice::kYes : Choice::kNo; }
    void get_TlsVersion(XString& out) const;
    void get_TlsCipherSuite(XString& out) const;

    void SetSslCertRequirement(const XString& name, const XString& value);

    // Each drops the certificate that was set, also when it fails.
    bool SetSslClientCert(ClsCert& cert);
    bool SetSslClientCertPem(const XString& pemPath, XString& password);
    bool SetSslClientCertPfx(const XString& pfxPath, XString& password);
    SharedCertChain* getClientCertChain() const { return m_clientCertChain.get(); }  // may be null
    virtual void afterInstallNewClientCert(LogBase& /*log*/) {}

    bool verifyRsaKeySize(int bits, LogBase& log) const;
    // Whether the protocol setting rules out everything below TLS 1.3.
    bool requiresTls13() const;
    // Not SniHostname, the results and the TCP settings. The client certificate is shared.
    void copyFromTlsOptions(const _clsTls& from);

    XString m_tlsPinSet;
    XString m_sslAllowedCiphers;
    XString m_alpnProtocol;
    XString m_sniHostname;
    int m_sslProtocol = 0;  // a code of protocolStrToInt
    StringBuffer m_unknownSslProtocol;
    int m_minRsaKeyBits = 1024;
    enum class Choice { kNone, kNo, kYes };
    Choice m_requireSslCertVerify = Choice::kNone;  // the application's
    bool m_secureRenegotiation = false;             // SslAllowedCiphers has "secure-renegotiation"
    bool m_bestPractices = false;                   // and "best-practices"
    bool m_quietServerHello = false;                // no verbose log of the server's hello
    StringBuffer m_tlsVersion;                      // these two are filled by each handshake
    StringBuffer m_tlsCipherSuite;
    StringBuffer m_certReqName;
    StringBuffer m_certReqValue;

  private:
    bool installClientCertChain(SharedCertChain* built);  // takes the reference over; null is a failure

    ClsRef<SharedCertChain> m_clientCertChain;
};
