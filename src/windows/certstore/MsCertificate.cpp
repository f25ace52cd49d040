#include "windows/certstore/MsCertificate.h"

#include "core/base/MethodCall.h"
#include "core/platform/Psdk.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/ZelvaneX509.h"
#include "windows/certstore/WindowsCertStores.h"
#include "zelvane/ZvSettings.h"

bool KeyProvInfo::isSmartCardOrThirdParty() const {
    return address.provider.rfind("Microsoft", 0) != 0 || address.provider.find("Smart Card") != std::string::npos;
}

void KeyProvInfo::log(LogBase& log) const {
    LogContextExitor context(log, "msPrivateKeyInfo");
    log.LogData("keyName", address.container.c_str());
    log.LogData("storageProvider", address.provider.c_str());
    log.LogData("providerType",
                address.providerType == PROV_RSA_FULL ? "PROV_RSA_FULL" : std::to_string(address.providerType).c_str());
    log.LogDataBool("machineKeyset", address.machineKeyset);
    log.LogDataBool("keyExchange", keySpec & AT_KEYEXCHANGE);
    log.LogDataBool("silent", silent);
}

MsCertificate::~MsCertificate() {
    m_provider.reset();
    releaseKey();
    WinCrypt32::CertFreeCertificateContext(m_view.context());
}

MsCertificate::Owner MsCertificate::adopt(PCCERT_CONTEXT context) {
    return context ? std::make_unique<MsCertificate>(context) : nullptr;
}

// ---- As the half of a Certificate ----

MsCertificate* MsCertificate::ifBuilt(const Certificate& cert) {
    CritSecExitor lock(&cert);
    return cert.m_msCert;
}

MsCertificate* MsCertificate::of(const Certificate& cert, LogBase& log) {
    CritSecExitor lock(&cert);
    const DataBuffer& der = cert.x509().der();
    if (cert.m_msCert || der.empty() || !WinCrypt32::dll.load(log)) return cert.m_msCert;
    Owner half = ZvSettings::m_autoSearchWinCertStores ? WindowsCertStores::findCopy(der) : nullptr;
    if (!half) half = adopt(WinCrypt32::CertCreateCertificateContext(X509_ASN_ENCODING, der.getData2(), der.getSize()));
    if (!half) failWithOsError(log, "Microsoft CertCreateCertificateContext function failed.");
    cert.m_msCert = half.release();
    return cert.m_msCert;
}

Certificate* MsCertificate::toCertificate(Owner found, KeyAccess access, LogBase& log) {
    if (!found) return nullptr;
    LogContextExitor context(log, "createFromMsCert");
    const BerSlice der = found->view().der();
    Certificate* cert = Certificate::createFromDer2(der.data(), der.size(), nullptr, log);
    if (!cert) return nullptr;
    const KeyProvInfo* info = found->keyProvInfo(log);
    cert->m_msCert = found.release();
    if (info && access == kCopyKey && !info->isSmartCardOrThirdParty()) cert->fetchPrivateKey(log);
    return cert;
}

// ---- Trust ----

// What speaks against a chain, in the words of Windows.
static void logTrustErrors(DWORD status, LogBase& log) {
#define NAMED(error) \
    { error, #error }
    static const std::pair<DWORD, const char*> kErrors[] = {NAMED(CERT_TRUST_IS_NOT_TIME_VALID),
                                                            NAMED(CERT_TRUST_IS_REVOKED),
                                                            NAMED(CERT_TRUST_IS_NOT_SIGNATURE_VALID),
                                                            NAMED(CERT_TRUST_IS_NOT_VALID_FOR_USAGE),
                                                            NAMED(CERT_TRUST_IS_UNTRUSTED_ROOT),
                                                            NAMED(CERT_TRUST_REVOCATION_STATUS_UNKNOWN),
                                                            NAMED(CERT_TRUST_IS_CYCLIC),
                                                            NAMED(CERT_TRUST_INVALID_EXTENSION),
                                                            NAMED(CERT_TRUST_INVALID_POLICY_CONSTRAINTS),
                                                            NAMED(CERT_TRUST_INVALID_BASIC_CONSTRAINTS),
                                                            NAMED(CERT_TRUST_INVALID_NAME_CONSTRAINTS),
                                                            NAMED(CERT_TRUST_IS_OFFLINE_REVOCATION),
                                                            NAMED(CERT_TRUST_IS_EXPLICIT_DISTRUST),
                                                            NAMED(CERT_TRUST_HAS_WEAK_SIGNATURE),
                                                            NAMED(CERT_TRUST_IS_PARTIAL_CHAIN)};
#undef NAMED
    for (const auto& [error, name] : kErrors) {
        if (status & error) log.LogInfo(name);
    }
}

bool MsCertificate::hasTrustedRoot(LogBase& log) {
    LogContextExitor context(log, "msCert_isTrustedRoot");
    if (m_hasTrustedRoot) return *m_hasTrustedRoot;
    CERT_CHAIN_PARA noUsage = {};
    noUsage.cbSize = sizeof noUsage;
    PCCERT_CHAIN_CONTEXT chain = nullptr;
    if (!WinCrypt32::CertGetCertificateChain(nullptr, m_view.context(), nullptr, nullptr, &noUsage, 0, nullptr, &chain))
        return failWithOsError(log);
    log.LogInfo("CryptoAPI certificate chain built.");
    const CERT_TRUST_STATUS status = chain->TrustStatus;
    WinCrypt32::CertFreeCertificateChain(chain);
    if (log.m_verboseLogging) {
        log.LogHex("TrustStatus.dwErrorStatus", status.dwErrorStatus);
        log.LogHex("TrustStatus.dwInfoStatus", status.dwInfoStatus);
        logTrustErrors(status.dwErrorStatus, log);
    }
    // A chain that only names hold together may end in a root that has nothing to do with the certificate.
    m_hasTrustedRoot = !(status.dwErrorStatus & (CERT_TRUST_IS_UNTRUSTED_ROOT | CERT_TRUST_IS_PARTIAL_CHAIN |
                                                 CERT_TRUST_IS_NOT_SIGNATURE_VALID | CERT_TRUST_IS_EXPLICIT_DISTRUST));
    return *m_hasTrustedRoot;
}

int MsCertificate::checkRevoked(LogBase& log) const {
    LogContextExitor context(log, "msCertCheckRevoked");
    log.LogInfo("Calling CertVerifyRevocation...");
    CERT_REVOCATION_STATUS status = {};
    status.cbSize = sizeof status;
    void* asked = const_cast<CERT_CONTEXT*>(m_view.context());
    const unsigned int start = Psdk::getTickCount();
    const bool isGood = WinCrypt32::CertVerifyRevocation(WinCrypt32::kEncoding, CERT_CONTEXT_REVOCATION_TYPE, 1, &asked,
                                                         0, nullptr, &status);
    int answer = isGood && !status.dwError ? 0 : -1;
    if (status.dwError == DWORD(CRYPT_E_REVOKED)) answer = 1;
    if (answer < 0) log.LogLastErrorOS();
    log.LogElapsedMs("CertVerifyRevocationMs", start);
    return answer;
}

// ---- Where the key is ----

const KeyProvInfo* MsCertificate::keyProvInfo(LogBase& log) {
    constexpr char kBit4id[] = "Bit4id Key Storage Provider";
    DataBuffer property;
    if (!std::exchange(m_keyProvInfoRead, true) && m_view.getProperty(CERT_KEY_PROV_INFO_PROP_ID, property)) {
        const auto& raw = *reinterpret_cast<const CRYPT_KEY_PROV_INFO*>(property.getData2());
        m_keyProvInfo = {{utf8Of(raw.pwszContainerName), utf8Of(raw.pwszProvName), raw.dwProvType,
                          (raw.dwFlags & CRYPT_MACHINE_KEYSET) != 0},
                         (raw.dwFlags & CRYPT_SILENT) != 0,
                         raw.dwKeySpec};
    }
    if (!m_keyProvInfo) {
        if (log.m_verboseLogging) log.LogInfo("No key provider info is available.");
        return nullptr;
    }
    if (std::string& provider = m_keyProvInfo->address.provider; provider != kBit4id && log.hasOption("ForceBit4id")) {
        log.LogInfo("Forcing the use of the Bit4id Key Storage Provider...");
        log.LogData("notUsing", provider.c_str());
        provider = kBit4id;
    }
    return &*m_keyProvInfo;
}

bool MsCertificate::setKeyName(const std::string& name, LogBase& log) {
    DataBuffer property;
    if (!m_view.getProperty(CERT_KEY_PROV_INFO_PROP_ID, property)) return failWithOsError(log);
    auto* raw = reinterpret_cast<CRYPT_KEY_PROV_INFO*>(property.getData2());
    std::wstring wide = Win32::toWide(name.c_str());
    raw->pwszContainerName = wide.data();
    m_keyProvInfoRead = false;
    return WinCrypt32::CertSetCertificateContextProperty(m_view.context(), CERT_KEY_PROV_INFO_PROP_ID, 0, raw) ||
           failWithOsError(log, "CertSetCertificateContextProperty - CERT_KEY_PROV_INFO_PROP_ID failed.");
}
