#include "core/log/LogContextExitor.h"
#include "windows/capi/LegacyKeyContainer.h"
#include "windows/certstore/MsCertificate.h"
#include "windows/cng/KeyStorage.h"
#include "windows/cng/WinNcrypt.h"

// ---- The handle ----

// With the last error.
bool MsCertificate::acquireKey(DWORD flags) {
    releaseKey();
    ULONG_PTR key = 0;
    DWORD keySpec = 0;
    if (!WinCrypt32::CryptAcquireCertificatePrivateKey(m_view.context(), flags, nullptr, &key, &keySpec,
                                                       &m_mustFreeKey))
        return false;
    m_key = key;
    m_keySpec = keySpec;
    m_keyIsSilent = flags & CRYPT_ACQUIRE_SILENT_FLAG;
    return true;
}

void MsCertificate::releaseKey() {
    if (m_key && m_mustFreeKey) (keyIsCng() ? WinNcrypt::releaseObject : WinAdvapi32::releaseProvider)(m_key);
    if (m_pinHandle == m_key) forgetAcceptedPin();
    m_key = 0;
    m_keySpec = 0;
}

bool MsCertificate::hasPrivateKey(Dialogs dialogs, LogBase& log) {
    if (m_key) return true;
    const KeyProvInfo* info = keyProvInfo(log);
    LogContextExitor context(log, "msHasPrivateKey", info);
    const DWORD silent = dialogs == kSilent ? CRYPT_ACQUIRE_SILENT_FLAG : 0;
    if (acquireKey(silent | (WinNcrypt::load(log) ? CRYPT_ACQUIRE_PREFER_NCRYPT_KEY_FLAG : 0))) return true;
    const HRESULT error = GetLastError();
    if (error == NTE_SILENT_CONTEXT) return true;  // it is there, behind a dialog
    if (!info) return false;
    if (error == CRYPT_E_NO_KEY_PROPERTY &&
        (acquireKey(silent | CRYPT_ACQUIRE_ALLOW_NCRYPT_KEY_FLAG) || GetLastError() == DWORD(NTE_SILENT_CONTEXT)))
        return true;
    log.LogLastErrorOS();
    if (error == NTE_BAD_PUBLIC_KEY) {
        log.LogError(
            "The public key in the certificate does not match the public key returned by the cryptographic service "
            "provider (CSP).");
        info->log(log);
    }
    return error == NTE_BAD_PROV_TYPE;
}

// A handle that was acquired in silence couldn't ask for a PIN.
ULONG_PTR MsCertificate::acquireForUse(DWORD flags, LogBase& log) {
    if (!acquireKey(flags) && (GetLastError() != DWORD(NTE_SILENT_CONTEXT) || !acquireKey(flags)))
        failWithOsError(log, "CryptAcquireCertificatePrivateKey failed.");
    return m_key;
}

ULONG_PTR MsCertificate::acquireCngKey(LogBase& log) {
    LogContextExitor context(log, "msCngAcquireCertPrivateKey");
    if (!WinNcrypt::load(log)) return 0;
    if (!m_key || !keyIsCng() || m_keyIsSilent) acquireForUse(CRYPT_ACQUIRE_ONLY_NCRYPT_KEY_FLAG, log);
    if (m_key && !keyIsCng()) log.LogError("MS cert has a private key, but the key handle is not CNG.");
    return keyIsCng() ? m_key : 0;
}

HCRYPTPROV MsCertificate::acquireCapiKey(LogBase& log) {
    LogContextExitor context(log, "msCapiAcquireCertPrivateKey");
    if (!m_key || m_keyIsSilent) acquireForUse(0, log);
    return keyIsCng() ? 0 : m_key;
}

// ---- Exporting ----

bool MsCertificate::exportFromCapi(DataBuffer& der, LogBase& log) {
    CapiKey key;
    if (!CryptGetUserKey(m_key, m_keySpec, key.receive())) return failWithOsError(log);
    return LegacyKeyContainer::exportKey(key, der, m_notExportable, log) ||
           failWith(log, "(warning) Cannot export private key.");
}

// A key of CryptoAPI may have been handed over as one of CNG, whose providers don't know it by its name.
bool MsCertificate::exportFromCng(const KeyProvInfo& info, DataBuffer& der, LogBase& log) {
    const KeyStorage::Export outcome = KeyStorage::exportKey(
        {info.address.container, info.address.provider, info.address.machineKeyset, info.silent}, der, log);
    if (outcome == KeyStorage::kExported) return true;
    if (outcome == KeyStorage::kNoSuchKey || (outcome == KeyStorage::kFailed && info.address.providerType)) {
        log.LogInfo("Retrying with CNG at lower priority...");
        if (acquireKey(CRYPT_ACQUIRE_SILENT_FLAG | CRYPT_ACQUIRE_ALLOW_NCRYPT_KEY_FLAG) && !keyIsCng())
            return exportFromCapi(der, log);
    }
    m_notExportable = true;
    return failWith(log, "(warning) Cannot export private key to PKCS8 via CNG.");
}

bool MsCertificate::exportPrivateKey(DataBuffer& der, LogBase& log) {
    const KeyProvInfo* info = keyProvInfo(log);
    if (!info || m_notExportable) return false;
    LogContextExitor context(log, "msCertGetPrivateKeyAsDER");
    const bool exists = hasPrivateKey(kSilent, log);
    if (!m_key) {
        if (log.m_verboseLogging)
            log.LogInfo(exists ? "The private key isn't exported because Windows would display a UI dialog."
                               : "Unable to acquire private key.");
        return false;
    }
    return keyIsCng() ? exportFromCng(*info, der, log) : exportFromCapi(der, log);
}

// ---- The provider by name ----

CryptoSP* MsCertificate::provider(LogBase& log) {
    if (m_provider) return m_provider.get();
    LogContextExitor context(log, "getCryptoSP");
    const KeyProvInfo* info = keyProvInfo(log);
    if (info) m_provider = CryptoSP::acquire(info->address, CryptoSP::kWithKeys, log);
    if (!m_provider) log.LogError(info ? "Failed to acquire legacy CSP." : "Unable to get the key provider info.");
    return m_provider.get();
}

CryptoSP* MsCertificate::switchToAesProvider(LogBase& log) {
    LogContextExitor context(log, "retryWithEnhancedRsaAesCsp");
    const KeyProvInfo* info = keyProvInfo(log);
    if (!info || info->isSmartCardOrThirdParty()) return nullptr;
    forgetAcceptedPin();
    m_provider =
        CryptoSP::acquire({info->address.container, MS_ENH_RSA_AES_PROV_A, PROV_RSA_AES, info->address.machineKeyset},
                          CryptoSP::kWithKeys, log);
    return m_provider.get();
}

// ---- The PIN ----

MsCertificate::PinAnswer MsCertificate::presentPin(ULONG_PTR handle, const XString& pin,
                                                   const std::function<bool()>& send) {
    if (pin.equalsX(m_refusedPin)) return kRefused;
    if (handle == m_pinHandle && pin.equalsX(m_acceptedPin)) return kAcceptedBefore;
    if (!send()) {
        m_refusedPin.copyFromX(pin);
        return kRefused;
    }
    m_pinHandle = handle;
    m_acceptedPin.copyFromX(pin);
    return kAccepted;
}
