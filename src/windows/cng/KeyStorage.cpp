#include "windows/cng/KeyStorage.h"

#include "core/base/MethodCall.h"
#include "crypto/random/ZelvaneRand.h"
#include "pki/pkcs/Pkcs8.h"
#include "publickey/_zvPublicKey.h"
#include "windows/certstore/CertificateStore.h"
#include "windows/cng/WinNcrypt.h"

namespace KeyStorage {
namespace {

using WinNcrypt::succeeded;

bool openProvider(const std::string& name, NcryptHandle& provider, LogBase& log) {
    return WinNcrypt::load(log) &&
           succeeded(WinNcrypt::NCryptOpenStorageProvider(provider.receive(), Win32::toWide(name.c_str()).c_str(), 0),
                     "NCryptOpenStorageProvider failed.", log);
}

bool openProviderOf(const Address& address, NcryptHandle& provider, LogBase& log) {
    log.LogData("keyName", address.keyName.c_str());
    log.LogData("storageProvider", address.provider.c_str());
    log.LogDataBool("machineKeyset", address.machineKey);
    log.LogDataBool("silentFlag", address.silent);
    return openProvider(address.provider, provider, log);
}

DWORD silentFlag(const Address& address) { return address.silent ? NCRYPT_SILENT_FLAG : 0; }
DWORD flagsOf(const Address& address) {
    return silentFlag(address) | (address.machineKey ? NCRYPT_MACHINE_KEY_FLAG : 0);
}

template <typename Value>
SECURITY_STATUS getProperty(NCRYPT_HANDLE object, const wchar_t* name, Value& value) {
    DWORD size = 0;
    return WinNcrypt::NCryptGetProperty(object, name, reinterpret_cast<BYTE*>(&value), sizeof value, &size, 0);
}

bool mayBeExported(NCRYPT_KEY_HANDLE key, LogBase& log) {
    DWORD policy = 0;
    if (!succeeded(getProperty(key, NCRYPT_EXPORT_POLICY_PROPERTY, policy),
                   "Failed to get NCRYPT_EXPORT_POLICY_PROPERTY", log)) {
        log.LogInfo("Unable to get key export policy, assuming exportable.");
        return true;
    }
    log.LogDataBool("exportAllowed", policy & NCRYPT_ALLOW_EXPORT_FLAG);
    log.LogDataBool("exportAllowedInPlainText", policy & NCRYPT_ALLOW_PLAINTEXT_EXPORT_FLAG);
    if (!(policy & (NCRYPT_ALLOW_EXPORT_FLAG | NCRYPT_ALLOW_PLAINTEXT_EXPORT_FLAG)))
        return failWith(log, "This private key is non-exportable.");
    return !(policy & (NCRYPT_ALLOW_ARCHIVING_FLAG | NCRYPT_ALLOW_PLAINTEXT_ARCHIVING_FLAG)) ||
           failWith(log, "This private key may only be exported once for archive purposes.");
}

bool exportEncrypted(NCRYPT_KEY_HANDLE key, const XString& password, DWORD flags, DataBuffer& out, LogBase& log) {
    struct {
        CRYPT_PKCS12_PBE_PARAMS sizes = {2048, 8};
        BYTE salt[8];
    } scheme;
    DataBuffer salt;
    if (!ZelvaneRand::randomBytes(sizeof scheme.salt, salt)) return false;
    memcpy(scheme.salt, salt.getData2(), sizeof scheme.salt);
    char oid[] = szOID_PKCS_12_pbeWithSHA1And3KeyTripleDES;
    const DataBuffer& secret = password.getUtf16Buffer_xe();
    NCryptBuffer buffers[] = {{secret.getSize(), NCRYPTBUFFER_PKCS_SECRET, const_cast<BYTE*>(secret.getData2())},
                              {sizeof oid, NCRYPTBUFFER_PKCS_ALG_OID, oid},
                              {sizeof scheme, NCRYPTBUFFER_PKCS_ALG_PARAM, &scheme}};
    NCryptBufferDesc parameters = {0, std::size(buffers), buffers};
    return fetchSized(out, [&](BYTE* to, DWORD* size) {
        constexpr DWORD kSpare = 256;  // some providers announce too little
        const SECURITY_STATUS status =
            WinNcrypt::NCryptExportKey(key, 0, NCRYPT_PKCS8_PRIVATE_KEY_BLOB, &parameters, to, *size, size, flags);
        if (!to) *size += kSpare;
        return succeeded(status, "NCryptExportKey failed.", log);
    });
}

HCERTSTORE storeOf(const std::string& providerName, LogBase& log) {
    NcryptHandle provider;
    HCERTSTORE store = nullptr;
    return openProvider(providerName, provider, log) &&
                   succeeded(getProperty(provider, NCRYPT_USER_CERTSTORE_PROPERTY, store),
                             "msCngSign.NCryptGetProperty failed to get NCRYPT_USER_CERTSTORE_PROPERTY", log)
               ? store
               : nullptr;
}

}  // namespace

std::vector<std::string> installed(LogBase& log) {
    LogContextExitor context(log, "msCngListStorageProviders", log.m_verboseLogging);
    std::vector<std::string> names;
    DWORD count = 0;
    NCryptProviderName* list = nullptr;
    if (!WinNcrypt::load(log) || WinNcrypt::NCryptEnumStorageProviders(&count, &list, NCRYPT_SILENT_FLAG) || !list)
        return names;
    for (DWORD i = 0; i < count; ++i) {
        names.push_back(utf8Of(list[i].pszName));
        if (log.m_verboseLogging) log.LogData("providerName", names.back().c_str());
    }
    WinNcrypt::NCryptFreeBuffer(list);
    return names;
}

std::vector<Entry> listKeys(const char* providerName, bool machineKeys, LogBase& log) {
    LogContextExitor context(log, "cng_addKeyContainerNames");
    std::vector<Entry> keys;
    NcryptHandle provider;
    if (!openProvider(trimmed(providerName), provider, log)) return keys;
    void* state = nullptr;
    NCryptKeyName* key = nullptr;
    while (!WinNcrypt::NCryptEnumKeys(provider, nullptr, &key, &state, machineKeys ? NCRYPT_MACHINE_KEY_FLAG : 0) &&
           key) {
        keys.push_back({utf8Of(key->pszName), utf8Of(key->pszAlgid), (key->dwFlags & NCRYPT_MACHINE_KEY_FLAG) != 0});
        WinNcrypt::NCryptFreeBuffer(std::exchange(key, nullptr));
    }
    if (state) WinNcrypt::NCryptFreeBuffer(state);
    return keys;
}

bool importKey(const Address& address, const Importing& how, const DataBuffer& pkcs8, LogBase& log) {
    LogContextExitor context(log, "cng_importPrivateKey");
    NcryptHandle provider, key;
    if (!openProviderOf(address, provider, log)) return false;
    std::wstring name = Win32::toWide(address.keyName.c_str());
    NCryptBuffer buffer = {ULONG((name.size() + 1) * sizeof(wchar_t)), NCRYPTBUFFER_PKCS_KEY_NAME, name.data()};
    NCryptBufferDesc parameters = {0, 1, &buffer};
    const DWORD flags = NCRYPT_WRITE_KEY_TO_LEGACY_STORE_FLAG | NCRYPT_DO_NOT_FINALIZE_FLAG | flagsOf(address) |
                        (how.overwrite ? NCRYPT_OVERWRITE_KEY_FLAG : 0);
    if (!succeeded(WinNcrypt::NCryptImportKey(provider, 0, NCRYPT_PKCS8_PRIVATE_KEY_BLOB, &parameters, key.receive(),
                                              const_cast<BYTE*>(pkcs8.getData2()), pkcs8.getSize(), flags),
                   "NCryptImportKey failed.", log))
        return false;
    DWORD policy = NCRYPT_ALLOW_PLAINTEXT_EXPORT_FLAG;
    if (how.exportable &&
        !succeeded(WinNcrypt::NCryptSetProperty(key, NCRYPT_EXPORT_POLICY_PROPERTY, reinterpret_cast<BYTE*>(&policy),
                                                sizeof policy, NCRYPT_PERSIST_FLAG | silentFlag(address)),
                   "NCryptSetProperty failed.", log))
        return false;
    return succeeded(WinNcrypt::NCryptFinalizeKey(key, 0), "NCryptFinalizeKey failed.", log);
}

bool makeTransientPassword(XString& out) { return ZelvaneRand::randomEncoded(12, "hex", emptiedSecret(out)); }

Export exportKey(const Address& address, DataBuffer& pkcs8, LogBase& log) {
    LogContextExitor context(log, "cng_exportPrivateKey");
    NcryptHandle provider, key;
    if (!openProviderOf(address, provider, log)) return kFailed;
    const SECURITY_STATUS status = WinNcrypt::NCryptOpenKey(
        provider, key.receive(), Win32::toWide(address.keyName.c_str()).c_str(), 0, flagsOf(address));
    if (!succeeded(status, "NCryptOpenKey failed.", log))
        return status == NTE_BAD_KEYSET || status == NTE_NO_KEY ? kNoSuchKey : kFailed;
    if (!mayBeExported(key, log)) return kNotExportable;
    XString password;
    DataBuffer encrypted;
    _zvPublicKey decrypted;
    pkcs8.m_secure = true;
    return makeTransientPassword(password) && exportEncrypted(key, password, silentFlag(address), encrypted, log) &&
                   Pkcs8::derToKey(encrypted, password, decrypted, log) && decrypted.toPrivKeyDer(false, pkcs8, log)
               ? kExported
               : kFailed;
}

std::unique_ptr<CertificateStore> smartCardStore(const char* provider, LogBase& log) {
    LogContextExitor context(log, "msCngGetSmartcardCertStore");
    std::string name = trimmed(provider);
    if (name == MS_SCARD_PROV_A) name = kSmartCardProvider;
    log.LogData("providerName", name.c_str());
    HCERTSTORE store = storeOf(name, log);
    if (!store && name != kSmartCardProvider && name.rfind("YubiHSM", 0) != 0) {
        log.LogInfo("Retrying with Microsoft Smart Card Key Storage Provider...");
        store = storeOf(kSmartCardProvider, log);
    }
    return store ? std::make_unique<CertificateStore>(store) : nullptr;
}

}  // namespace KeyStorage
