#include "windows/capi/CryptoSP.h"

#include <algorithm>

#include "core/log/LogContextExitor.h"
#include "pki/x509/Certificate.h"
#include "windows/certstore/CertificateStore.h"
#include "windows/cng/KeyStorage.h"

bool ContainerAddress::acquire(DWORD flags, CapiProvider& out) const {
    const std::wstring wideContainer = Win32::toWide(container.c_str()), wideProvider = Win32::toWide(provider.c_str());
    HCRYPTPROV handle = 0;
    out.reset();
    if (!CryptAcquireContextW(&handle, container.empty() ? nullptr : wideContainer.c_str(),
                              provider.empty() ? nullptr : wideProvider.c_str(), providerType,
                              flags | (machineKeyset ? CRYPT_MACHINE_KEYSET : 0)))
        return false;
    if ((flags & CRYPT_DELETEKEYSET) == 0) *out.receive() = handle;
    return true;
}

bool ContainerAddress::acquireAnyType(DWORD flags, CapiProvider& out) {
    for (const DWORD type : CryptoSP::kTypeOrder) {
        providerType = type;
        if (acquire(flags, out)) return true;
    }
    providerType = PROV_RSA_FULL;  // once more: its error says more than that of the last type
    return acquire(flags, out);
}

// ---- Providers ----

std::unique_ptr<CryptoSP> CryptoSP::acquire(ContainerAddress address, Access access, LogBase& log) {
    LogContextExitor context(log, "acquireCSP");
    log.LogDataQP("providerName", address.provider.c_str());
    log.LogDataQP("keyContainer", address.container.c_str());
    log.LogDataLong("verifyContext", access == kVerifyOnly);
    log.LogDataLong("machineKeyset", address.machineKeyset);
    log.LogHex("providerType", address.providerType);
    address.provider = trimmed(address.provider.c_str());
    address.container = access == kVerifyOnly ? "" : trimmed(address.container.c_str());
    const DWORD flags = access == kVerifyOnly ? CRYPT_VERIFYCONTEXT : 0;

    auto csp = std::make_unique<CryptoSP>();
    csp->m_type = address.providerType;
    if (address.acquire(flags, csp->m_handle)) return csp;
    const HRESULT error = GetLastError();
    log.LogLastErrorOS();
    if (error == NTE_BAD_KEYSET || error == NTE_KEYSET_NOT_DEF) {
        log.LogInfo("Retry with new keyset...");
        if (address.acquire(flags | CRYPT_NEWKEYSET, csp->m_handle)) return csp;
    }
    log.LogError("Failed");
    return nullptr;
}

std::vector<std::string> CryptoSP::installed(LogBase& log) {
    LogContextExitor context(log, "msLegacyProviders", log.m_verboseLogging);
    std::vector<std::string> names;
    for (;;) {
        wchar_t name[600] = {};
        DWORD type, size = sizeof name - sizeof *name;
        if (!CryptEnumProvidersW(static_cast<DWORD>(names.size()), nullptr, 0, &type, name, &size)) return names;
        names.push_back(utf8Of(name));
        if (log.m_verboseLogging) log.LogData("provider", names.back().c_str());
    }
}

std::vector<std::string> CryptoSP::installedOrPreferred(LogBase& log) {
    return log.hasOption("PreferCNG") ? KeyStorage::installed(log) : installed(log);
}

// ---- What one has ----

std::string CryptoSP::textParameter(DWORD which) const {
    char text[1024] = {};
    DWORD size = sizeof text - 1;
    return CryptGetProvParam(m_handle, which, reinterpret_cast<BYTE*>(text), &size, 0) ? utf8OfAnsi(text) : "";
}

std::vector<std::string> CryptoSP::containerNames(HCRYPTPROV provider, LogBase& log) {
    constexpr int kMostRefusalsInARow = 1000;
    std::vector<std::string> names;
    DWORD flags = CRYPT_FIRST;
    for (int refusals = 0; refusals < kMostRefusalsInARow; flags = 0) {
        char name[1200] = {};
        DWORD size = sizeof name - 1;
        if (CryptGetProvParam(provider, PP_ENUMCONTAINERS, reinterpret_cast<BYTE*>(name), &size, flags)) {
            names.push_back(utf8OfAnsi(name));
            refusals = 0;
            continue;
        }
        const DWORD error = GetLastError();
        if (error == ERROR_NO_MORE_ITEMS) break;
        if (error != DWORD(NTE_PERM)) {
            log.LogError("Failed to get next container name.");
            log.LogHex("LastError", error);
            break;
        }
        ++refusals;
    }
    return names;
}

std::vector<CryptoAlg> CryptoSP::algorithms() const {
    std::vector<CryptoAlg> all;
    for (DWORD flags = CRYPT_FIRST;; flags = 0) {
        PROV_ENUMALGS entries[40] = {};  // room for providers with long names
        DWORD size = sizeof entries - 1;
        if (!CryptGetProvParam(m_handle, PP_ENUMALGS, reinterpret_cast<BYTE*>(entries), &size, flags)) return all;
        const char* name = reinterpret_cast<const char*>(entries) + offsetof(PROV_ENUMALGS, szName);
        all.push_back({entries->aiAlgid, int(entries->dwBitLen), std::string(name).substr(0, entries->dwNameLen)});
    }
}

CryptoAlg CryptoSP::strongestCipher() const {
    static const ALG_ID kFromWeakest[] = {CALG_RC2,  CALG_RC4,     CALG_DES,     CALG_3DES_112,
                                          CALG_3DES, CALG_AES_128, CALG_AES_192, CALG_AES_256};
    const std::vector<CryptoAlg> all = algorithms();
    if (GetLastError() != ERROR_NO_MORE_ITEMS) return {};  // the strongest may be missing
    CryptoAlg best;
    ptrdiff_t bestRank = -2;
    for (const CryptoAlg& algorithm : all) {
        const ALG_ID* known = std::find(std::begin(kFromWeakest), std::end(kFromWeakest), algorithm.algId);
        const ptrdiff_t rank = known == std::end(kFromWeakest) ? -1 : known - kFromWeakest;
        if (algorithm.kind() != CryptoAlg::kEncryption || rank <= bestRank) continue;
        best = algorithm;
        bestRank = rank;
    }
    return best;
}

// ---- Smart cards ----

bool CryptoSP::setPin(HCRYPTPROV provider, const XString& pin, int place, LogBase& log) {
    LogContextExitor context(log, "setSmartCardPin");
    log.LogInfo("setting smart card pin..");
    if (WinAdvapi32::CryptSetProvParam(provider, PP_SIGNATURE_PIN, reinterpret_cast<const BYTE*>(pin.getAnsi()), 0))
        return true;
    failWithOsError(log, "CryptSetProvParam failed.");
    log.LogError(("Failed to set the smartcard PIN. (" + std::to_string(place) + ")").c_str());
    log.LogInfo("Incorrect Smartcard PIN");
    return false;
}

Certificate* CryptoSP::keyCertificate(DWORD keySpec, LogBase& log) const {
    LogContextExitor context(log, "kcGetKpCertificate");
    log.LogData("providerName", providerName().c_str());
    log.LogDataBool("bExchangeKey", keySpec == AT_KEYEXCHANGE);
    CapiKey key;
    DataBuffer der;
    if (CryptGetUserKey(m_handle, keySpec, key.receive())) {
        log.LogInfo("Got user key.  Now getting KP_CERTIFICATE...");
        if (fetchSized(der, [&](BYTE* to, DWORD* size) { return CryptGetKeyParam(key, KP_CERTIFICATE, to, size, 0); }))
            return Certificate::createFromDer2(der.getData2(), der.getSize(), nullptr, log);
    }
    log.LogLastErrorOS();
    return nullptr;
}

std::unique_ptr<CertificateStore> CryptoSP::smartCardStore(LogBase& log) const {
    HCERTSTORE store = nullptr;
    DWORD size = sizeof store;
    if (CryptGetProvParam(m_handle, PP_USER_CERTSTORE, reinterpret_cast<BYTE*>(&store), &size, 0))
        return std::make_unique<CertificateStore>(store);
    log.LogLastErrorOS();
    return nullptr;
}
