#include "windows/capi/LegacyKeyContainer.h"

#include "core/base/MethodCall.h"
#include "core/log/LogNull.h"
#include "windows/formats/KeyBlob.h"

namespace {

KeyBlob::Use useOf(DWORD keySpec) { return keySpec == AT_KEYEXCHANGE ? KeyBlob::kExchange : KeyBlob::kSignature; }

bool fetchBlob(HCRYPTKEY key, DWORD type, DataBuffer& blob) {
    return fetchSized(blob, [&](BYTE* to, DWORD* size) { return CryptExportKey(key, 0, type, 0, to, size); });
}

bool failWithCode(const char* message, LogBase& log) {
    const DWORD error = GetLastError();
    log.LogError(message);
    log.LogHex("errorCode", error);
    return false;
}

void logExportRefusal(LogBase& log) {
    switch (HRESULT(GetLastError())) {
        case NTE_BAD_KEY_STATE:
            log.LogError(
                "(warning) Cannot access private key because when installed, it was not marked as exportable.");
            log.LogInfo("(optional) Re-install the certificate and private key from a PFX.");
            log.LogInfo("(optional) Make sure to mark the key as exportable.");
            break;
        case NTE_BAD_TYPE:
            log.LogError("(warning) Cannot access private key because it may be on a smart card or usb token.");
            break;
        case NTE_BAD_KEY:
            failWithOsError(log, "(warning) Cannot export private key blob (bad key error)");
            break;
        case ERROR_INVALID_PARAMETER:
            failWithOsError(log, "(warning) Cannot export private key blob (10)");
            break;
        case E_NOTIMPL:
            failWithOsError(log, "Unable access/export private key (on smart card?)");
            break;
        default:
            failWithOsError(log, "Failed to access private key blob (7)");
    }
}

bool mayBeExported(HCRYPTKEY key, LogBase& log) {
    DWORD permissions = 0, size = sizeof permissions;
    if (!CryptGetKeyParam(key, KP_PERMISSIONS, reinterpret_cast<BYTE*>(&permissions), &size, 0))
        return failWithOsError(log);
    return permissions & CRYPT_EXPORT;
}

}  // namespace

// ---- Containers ----

std::unique_ptr<LegacyKeyContainer> LegacyKeyContainer::create(const char* name, bool machineKeyset, LogBase& log) {
    LogContextExitor context(log, "createKeyContainer");
    auto made = std::make_unique<LegacyKeyContainer>();
    const ContainerAddress& address = made->m_address = {name, "", PROV_RSA_FULL, machineKeyset};
    if (address.acquire(CRYPT_NEWKEYSET, made->m_provider) ||
        (GetLastError() == DWORD(NTE_EXISTS) && address.acquire(0, made->m_provider)))
        return made;
    const DWORD error = GetLastError();
    StringBuffer description;
    description.appendLastOsErrorText();
    log.LogError("Failed to aquire cryptographic context");
    log.LogHex("lastError", error);
    log.LogDataSb("lastErrorDescrip", description);
    return nullptr;
}

std::unique_ptr<LegacyKeyContainer> LegacyKeyContainer::open(ContainerAddress address, bool needKeyAccess,
                                                             LogBase& log) {
    LogNull quiet;
    auto opened = std::make_unique<LegacyKeyContainer>();
    // Without access to keys, software providers take no container's name, and some others take any.
    const std::vector<DWORD> ways =
        needKeyAccess ? std::vector<DWORD>{0} : std::vector<DWORD>{CRYPT_SILENT, CRYPT_VERIFYCONTEXT};
    for (const DWORD flags : ways) {
        // Where create() makes them. The weaker ones open a container, too, but can't use its long keys.
        opened->m_address = {address.container, "", PROV_RSA_FULL, address.machineKeyset};
        if (opened->m_address.acquire(flags, opened->m_provider)) return opened;
        for (const std::string& provider : CryptoSP::installed(quiet)) {
            log.LogData("tryingProvider", provider.c_str());
            address.provider = provider;
            if (!address.acquireAnyType(flags, opened->m_provider)) continue;
            opened->m_address = address;
            return opened;
        }
    }
    log.LogLastErrorOS();
    return nullptr;
}

// The handle goes first: a provider may write its keys back when it is released.
bool LegacyKeyContainer::deleteKeyset(LogBase& log) {
    m_provider.reset();
    if (m_address.acquire(CRYPT_DELETEKEYSET, m_provider)) return true;
    log.LogLastErrorOS();
    m_address.acquire(CRYPT_SILENT, m_provider);
    return false;
}

// ---- Their keys ----

bool LegacyKeyContainer::generate(DWORD keySpec, int bits, LogBase& log) {
    CapiKey key;
    SetLastError(NTE_BAD_FLAGS);
    if (bits >= 0 && bits <= MAXWORD &&
        CryptGenKey(m_provider, keySpec, DWORD(bits) << 16 | CRYPT_EXPORTABLE, key.receive()))
        return true;
    failWithOsError(log, keySpec == AT_KEYEXCHANGE ? "Failed to generate key-exchange key pair"
                                                   : "Failed to generate signature key pair");
    log.LogDataLong("keyLength", bits);
    return false;
}

bool LegacyKeyContainer::getKey(DWORD keySpec, CapiKey& key, LogBase& log) {
    return CryptGetUserKey(m_provider, keySpec, key.receive()) ||
           failWithOsError(log, keySpec == AT_KEYEXCHANGE ? "CryptGetUserKey(AT_KEYEXCHANGE) failed."
                                                          : "CryptGetUserKey(AT_SIGNATURE) failed.");
}

bool LegacyKeyContainer::exportKey(HCRYPTKEY key, DataBuffer& der, bool& notExportable, LogBase& log) {
    LogContextExitor context(log, "cryptoKeyExport");
    SecretBytes blob;
    notExportable = !fetchBlob(key, PRIVATEKEYBLOB, blob);
    if (!notExportable)
        return KeyBlob::privateToDer(blob, der, log) || failWith(log, "Failed to convert RSA private key blob to DER.");
    logExportRefusal(log);
    return false;
}

bool LegacyKeyContainer::exportPrivateKey(DWORD keySpec, DataBuffer& der, LogBase& log) {
    LogContextExitor context(log, "exportLegacyRsaPrivateKeyToDER");
    log.LogDataBool("bExchangeKey", keySpec == AT_KEYEXCHANGE);
    CapiKey key;
    if (!getKey(keySpec, key, log))
        return failWith(
            log, keySpec == AT_KEYEXCHANGE ? "Failed to access private key (1)" : "Failed to access private key (2)");
    bool notExportable;
    return exportKey(key, der, notExportable, log) || failWith(log, "(warning) Cannot export private key.");
}

bool LegacyKeyContainer::exportPublicKey(DWORD keySpec, DataBuffer& der, LogBase& log) {
    CapiKey key;
    DataBuffer blob;
    if (!getKey(keySpec, key, log)) return false;
    if (!fetchBlob(key, PUBLICKEYBLOB, blob)) return failWithOsError(log, "Failed to export public key blob (3)");
    return KeyBlob::publicToDer(blob, der, log);
}

bool LegacyKeyContainer::importPrivateKey(DWORD keySpec, const rsa_key& key, LogBase& log) {
    constexpr int kMostAttempts = 100, kPauseMs = 100;
    LogContextExitor context(log, "msCryptoKey_import");
    SecretBytes blob;
    if (!KeyBlob::fromPrivateKey(key, useOf(keySpec), blob))
        return failWith(log, "CryptoAPI has no form for this key.");
    CapiKey imported;
    for (int attempt = 1;; ++attempt) {
        if (CryptImportKey(m_provider, blob.getData2(), blob.getSize(), 0, CRYPT_EXPORTABLE, imported.receive()))
            return true;
        const bool isBusy = GetLastError() == ERROR_BUSY || GetLastError() == RPC_S_SERVER_TOO_BUSY;
        if (!isBusy || attempt == kMostAttempts) return failWithCode("Failed to import private key (2)", log);
        Sleep(kPauseMs);
    }
}

bool LegacyKeyContainer::importPublicKey(DWORD keySpec, const rsa_key& key, LogBase& log) {
    DataBuffer blob;
    if (!KeyBlob::fromPublicKey(key, useOf(keySpec), blob)) return failWith(log, "CryptoAPI has no form for this key.");
    CapiKey imported;
    return CryptImportKey(m_provider, blob.getData2(), blob.getSize(), 0, CRYPT_EXPORTABLE, imported.receive()) ||
           failWithCode("Failed to import public key (1)", log);
}

bool LegacyKeyContainer::exportByName(ContainerAddress address, DWORD keySpec, bool silent, DataBuffer& der,
                                      LogBase& log) {
    LogContextExitor context(log, "legacyExportPrivateKey");
    CapiProvider provider;
    if (!address.acquireAnyType(silent ? CRYPT_SILENT : 0, provider))
        return failWithOsError(log, "Unable to get cryptographic provider.");
    CapiKey key;
    bool found = CryptGetUserKey(provider, keySpec, key.receive());
    if (!found && GetLastError() == DWORD(NTE_NO_KEY)) {
        log.LogInfo("Warning: NTE_NO_KEY.  Trying the opposite...");
        found = CryptGetUserKey(provider, keySpec == AT_KEYEXCHANGE ? AT_SIGNATURE : AT_KEYEXCHANGE, key.receive());
    }
    if (!found) return failWithOsError(log, "CryptGetUserKey failed.");
    if (!mayBeExported(key, log)) return failWith(log, "This key is not exportable.");
    bool notExportable;
    if (address.providerType == PROV_RSA_FULL) return exportKey(key, der, notExportable, log);
    log.LogError("Unsupported provider type");
    log.LogDataUint32("providerType", address.providerType);
    return false;
}
