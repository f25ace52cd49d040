#include "net/options/_clsTls.h"

#include "core/base/MethodCall.h"
#include "core/containers/ExtPtrArraySb.h"
#include "net/tls/TlsProtocolNames.h"
#include "pki/cert/SharedCertChain.h"

std::atomic<bool> _clsTls::m_noneVerifies{false};

_clsTls::_clsTls() = default;
_clsTls::~_clsTls() = default;

void _clsTls::put_SslAllowedCiphers(const XString& words) {
    CritSecExitor lock(this);
    m_sslAllowedCiphers.copyFromX(words);
    m_sslAllowedCiphers.toLowerCase();

    ExtPtrArraySb list;
    list.m_ownsObjects = true;
    m_sslAllowedCiphers.getUtf8Sb().splitAndTrim(list, ',', false, false);
    m_minRsaKeyBits = list.containsString("rsa512")    ? 512
                      : list.containsString("rsa1024") ? 1024
                      : list.containsString("rsa2048") ? 2048
                                                       : m_minRsaKeyBits;
    m_secureRenegotiation = list.containsString("secure-renegotiation");
    m_bestPractices = list.containsString("best-practices");
}

void _clsTls::get_SslProtocol(XString& out) const {
    CritSecExitor lock(this);
    protocolIntToStr(m_sslProtocol, out.getUtf8Sb_rw());
}

void _clsTls::put_SslProtocol(const XString& name) {
    CritSecExitor lock(this);
    m_sslProtocol = protocolStrToInt(name.getUtf8());
    m_unknownSslProtocol.setString(m_sslProtocol == kUnknownProtocol ? name.getUtf8() : "");
}

bool _clsTls::requiresTls13() const {
    constexpr int kTls13Exactly = 34, kTls13OrHigher = 334;
    return m_sslProtocol == kTls13Exactly || m_sslProtocol == kTls13OrHigher;
}

_clsTls::CertCheck _clsTls::certCheck(const LogBase& log) const {
    if (m_requireSslCertVerify == Choice::kYes) return CertCheck::kChain;
    const bool isOff = m_requireSslCertVerify == Choice::kNo || m_noneVerifies || log.hasOption(kNoVerifyOption) ||
                       m_log.hasOption(kNoVerifyOption);
    return isOff ? CertCheck::kNone : CertCheck::kPinOrChain;
}

void _clsTls::get_TlsVersion(XString& out) const {
    CritSecExitor lock(this);
    out.setFromSbUtf8(m_tlsVersion);
}

void _clsTls::get_TlsCipherSuite(XString& out) const {
    CritSecExitor lock(this);
    out.setFromSbUtf8(m_tlsCipherSuite);
}

void _clsTls::SetSslCertRequirement(const XString& name, const XString& value) {
    MethodCall call(*this, "SetSslCertRequirement");
    m_certReqName.setString(name.getUtf8());
    m_certReqName.trim2();
    m_certReqValue.setString(value.getUtf8());
    m_certReqValue.trim2();
}

bool _clsTls::verifyRsaKeySize(int bits, LogBase& log) const {
    if (bits >= m_minRsaKeyBits) return true;
    log.LogError("RSA key size is too small.");
    log.LogDataLong("minAcceptableRsaSize", m_minRsaKeyBits);
    log.LogDataLong("tooSmallKeySize", bits);
    return false;
}

void _clsTls::copyFromTlsOptions(const _clsTls& from) {
    if (&from == this) return;
    m_sslProtocol = from.m_sslProtocol;
    m_unknownSslProtocol.setString(from.m_unknownSslProtocol);
    m_tlsPinSet.copyFromX(from.m_tlsPinSet);
    m_sslAllowedCiphers.copyFromX(from.m_sslAllowedCiphers);
    m_alpnProtocol.copyFromX(from.m_alpnProtocol);
    m_minRsaKeyBits = from.m_minRsaKeyBits;
    const bool isOffByOption = from.m_requireSslCertVerify == Choice::kNone && from.m_log.hasOption(kNoVerifyOption);
    m_requireSslCertVerify = isOffByOption ? Choice::kNo : from.m_requireSslCertVerify;
    m_secureRenegotiation = from.m_secureRenegotiation;
    m_bestPractices = from.m_bestPractices;
    m_certReqName.setString(from.m_certReqName);
    m_certReqValue.setString(from.m_certReqValue);
    m_clientCertChain = from.m_clientCertChain;
}
