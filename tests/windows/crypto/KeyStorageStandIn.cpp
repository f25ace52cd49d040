#include "windows/crypto/KeyStorageStandIn.h"

#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "crypto/cipher/_zvCrypt.h"
#include "crypto/CryptDefs.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/random/_zvPrngR250.h"
#include "pki/cms/Pkcs7.h"
#include "pki/pkcs/Pkcs8.h"
#include "publickey/ec/_zvEccKey.h"
#include "publickey/rsa/Rsa2.h"
#include "support/SystemStandIns.h"
#include "windows/certstore/CertView.h"
#include "windows/cng/WinNcrypt.h"

KeyStorageStandIn ksp;
extern "C" decltype(&::CryptGetProvParam) __imp_CryptGetProvParam;  // what calls go through

namespace {

#define REAL(name) reinterpret_cast<decltype(&::name)>(systemFunction("crypt32.dll", #name))

using Status = SECURITY_STATUS;

struct Object {
    KeyStorageStandIn::Key* key;  // null for a provider
    bool isLoggedIn = ksp.pin.empty();
};
Object& objectOf(NCRYPT_HANDLE handle) { return *reinterpret_cast<Object*>(handle); }

Status open(KeyStorageStandIn::Key* key, NCRYPT_HANDLE* handle) {
    ++ksp.openHandles;
    *handle = reinterpret_cast<NCRYPT_HANDLE>(new Object{key});
    return 0;
}

Status give(const void* value, size_t n, BYTE* to, DWORD room, DWORD* size) {
    *size = DWORD(n);
    if (to && room < n) return NTE_BUFFER_TOO_SMALL;
    if (to) memcpy(to, value, n);
    return 0;
}

int hashIdOf(const wchar_t* name) { return CryptDefs::hashAlg_strToInt(utf8Of(name).c_str()); }

Status freeObject(NCRYPT_HANDLE handle) {
    --ksp.openHandles;
    delete &objectOf(handle);
    return 0;
}

Status freeBuffer(void* buffer) { return free(buffer), 0; }
Status finalizeKey(NCRYPT_HANDLE, DWORD) { return 0; }
Status openProvider(NCRYPT_HANDLE* handle, const wchar_t*, DWORD) { return open(nullptr, handle); }

Status enumProviders(DWORD* count, NCryptProviderName** list, DWORD) {
    *count = DWORD(ksp.providers.size());
    *list = static_cast<NCryptProviderName*>(calloc(*count + 1, sizeof **list));
    for (DWORD i = 0; i < *count; ++i) (*list)[i].pszName = ksp.providers[i].data();
    return 0;
}

Status enumKeys(NCRYPT_HANDLE, const wchar_t*, NCryptKeyName** key, void** state, DWORD) {
    if (!*state) *state = calloc(1, sizeof(size_t));
    const size_t index = (*static_cast<size_t*>(*state))++;
    if (index == ksp.keys.size()) return NTE_NO_MORE_ITEMS;
    *key = static_cast<NCryptKeyName*>(calloc(1, sizeof **key));
    (*key)->pszName = const_cast<wchar_t*>(std::next(ksp.keys.begin(), index)->first.c_str());
    (*key)->pszAlgid = const_cast<wchar_t*>(L"RSA");
    return 0;
}

Status openKey(NCRYPT_HANDLE, NCRYPT_HANDLE* handle, const wchar_t* name, DWORD, DWORD) {
    return ksp.keys.count(name) ? open(&ksp.keys[name], handle) : NTE_BAD_KEYSET;
}

Status importKey(NCRYPT_HANDLE, NCRYPT_HANDLE, const wchar_t*, NCryptBufferDesc* parameters, NCRYPT_HANDLE* handle,
                 BYTE* data, DWORD n, DWORD flags) {
    const std::wstring name = static_cast<wchar_t*>(parameters->pBuffers->pvBuffer);
    if (ksp.keys.count(name) && !(flags & NCRYPT_OVERWRITE_KEY_FLAG)) return NTE_EXISTS;
    LogNull log;
    DataBuffer der;
    der.append(data, n);
    ksp.keys.erase(name);
    const bool isPkcs8 = BerSlice(der).part(1).first().is(BerSlice::kOid);
    return isPkcs8 && ksp.keys[name].key.loadAnyDer(der, log) ? open(&ksp.keys[name], handle) : NTE_BAD_DATA;
}

Status exportKey(NCRYPT_HANDLE handle, NCRYPT_HANDLE, const wchar_t*, NCryptBufferDesc* parameters, BYTE* to,
                 DWORD room, DWORD* size, DWORD) {
    if (!objectOf(handle).key->exportPolicy) return NTE_NOT_SUPPORTED;
    LogNull log;
    XString password;
    password.setFromWideStr(static_cast<wchar_t*>(parameters->pBuffers->pvBuffer));
    DataBuffer der, encrypted;
    objectOf(handle).key->key.toPrivKeyDer(false, der, log);
    Pkcs8::getPkcs8Encrypted2(der, password, _zvCrypt::kDes, 192, encrypted, log);
    return give(encrypted.getData2(), encrypted.getSize(), to, room, size);
}

Status getProperty(NCRYPT_HANDLE handle, const wchar_t* name, BYTE* to, DWORD room, DWORD* size, DWORD) {
    if (!wcscmp(name, L"Export Policy")) return give(&objectOf(handle).key->exportPolicy, 4, to, room, size);
    if (wcscmp(name, L"SmartCardUserCertStore") || !ksp.cardStore) return NTE_NOT_SUPPORTED;
    const HCERTSTORE store = REAL(CertDuplicateStore)(ksp.cardStore);
    return give(&store, sizeof store, to, room, size);
}

Status setProperty(NCRYPT_HANDLE handle, const wchar_t* name, BYTE* value, DWORD n, DWORD) {
    if (!wcscmp(name, L"Export Policy")) return memcpy(&objectOf(handle).key->exportPolicy, value, 4), 0;
    ++ksp.pinsSeen;
    const bool isRight = ksp.triesLeft && n == 2 * (ksp.pin.size() + 1) && !memcmp(value, ksp.pin.c_str(), n);
    if (!isRight && ksp.triesLeft) --ksp.triesLeft;
    objectOf(handle).isLoggedIn = isRight;
    return isRight ? 0 : SCARD_W_WRONG_CHV;
}

Status signHash(NCRYPT_HANDLE handle, void* padding, BYTE* hash, DWORD n, BYTE* to, DWORD room, DWORD* size,
                DWORD flags) {
    if (std::exchange(ksp.isReset, false)) return objectOf(handle).isLoggedIn = false, SCARD_E_UNEXPECTED;
    if (!objectOf(handle).isLoggedIn) return SCARD_W_CARD_NOT_AUTHENTICATED;
    if (flags == BCRYPT_PAD_PSS && !ksp.knowsPss) return NTE_NOT_SUPPORTED;
    const _zvPublicKey& key = objectOf(handle).key->key;
    const auto* pss = static_cast<BCRYPT_PSS_PADDING_INFO*>(padding);  // both kinds begin with the name
    LogNull log;
    _zvPrngR250 random;
    DataBuffer signature;
    if (key.isRsa() != (flags != 0)) return NTE_BAD_FLAGS;
    if (!key.isRsa())
        key.getEccKey_careful()->eccSignHash(hash, n, random, false, signature, log);
    else if (!pss->pszAlgId)
        Rsa2::signSslSig(hash, n, *key.getRsaKey_careful(), signature, log);
    else
        Rsa2::padAndSignHash(hash, n, flags == BCRYPT_PAD_PSS ? Rsa2::kPss : Rsa2::kPkcs15, hashIdOf(pss->pszAlgId),
                             flags == BCRYPT_PAD_PSS ? int(pss->cbSalt) : -1, *key.getRsaKey_careful(), 1, signature,
                             log);
    return give(signature.getData2(), signature.getSize(), to, room, size);
}

Status decrypt(NCRYPT_HANDLE handle, BYTE* data, DWORD n, void* padding, BYTE* to, DWORD room, DWORD* size,
               DWORD flags) {
    if (!objectOf(handle).isLoggedIn) return SCARD_W_CARD_NOT_AUTHENTICATED;
    const bool isOaep = flags == NCRYPT_PAD_OAEP_FLAG;
    const int hashId = isOaep ? hashIdOf(static_cast<BCRYPT_OAEP_PADDING_INFO*>(padding)->pszAlgId) : 1;
    LogNull log;
    DataBuffer plain;
    return Rsa2::decryptAndUnpad(data, n, nullptr, 0, hashId, hashId, isOaep ? Rsa2::kOaep : Rsa2::kPkcs15, false,
                                 *objectOf(handle).key->key.getRsaKey_careful(), 1, true, plain, log)
               ? give(plain.getData2(), plain.getSize(), to, room, size)
               : NTE_BAD_DATA;
}

// ---- Of crypt32.dll ----

BOOL acquireKey(PCCERT_CONTEXT cert, DWORD flags, void*, ULONG_PTR* handle, DWORD* keySpec, BOOL* mustFree) {
    DataBuffer property;
    if (!CertView(cert).getProperty(CERT_KEY_PROV_INFO_PROP_ID, property)) return Win32::fail(CRYPT_E_NO_KEY_PROPERTY);
    const auto* info = reinterpret_cast<CRYPT_KEY_PROV_INFO*>(property.getData2());
    if (info->dwProvType && !(flags & CRYPT_ACQUIRE_ONLY_NCRYPT_KEY_FLAG))
        return REAL(CryptAcquireCertificatePrivateKey)(cert, flags & 0xFFFF, nullptr, handle, keySpec, mustFree);
    *keySpec = CERT_NCRYPT_KEY_SPEC;
    *mustFree = TRUE;
    return (flags > 0xFFFF && !openKey(0, handle, info->pwszContainerName, 0, 0)) || Win32::fail(NTE_BAD_KEYSET);
}

// Wine refuses the flags that are about CNG, and names every key. Windows Server 2016 can't read PBES2, which has AES.
HCERTSTORE importPfx(CRYPT_DATA_BLOB* pfx, const wchar_t* password, DWORD flags) {
    const std::string_view pbes2 = "\x2a\x86\x48\x86\xf7\x0d\x01\x05\x0d";
    if (std::string_view(reinterpret_cast<char*>(pfx->pbData), pfx->cbData).find(pbes2) != pbes2.npos) return nullptr;
    const HCERTSTORE store = REAL(PFXImportCertStore)(pfx, password, flags & (CRYPT_EXPORTABLE | CRYPT_MACHINE_KEYSET));
    const CRYPT_KEY_PROV_INFO nameless = {const_cast<wchar_t*>(L""), ksp.providers[0].data(), 0, 0, 0, nullptr, 0};
    for (PCCERT_CONTEXT cert = nullptr; store && (cert = REAL(CertEnumCertificatesInStore)(store, cert));)
        REAL(CertSetCertificateContextProperty)(cert, CERT_KEY_PROV_INFO_PROP_ID, 0, &nameless);
    return store;
}

BOOL verifyRevocation(DWORD, DWORD, DWORD, void**, DWORD, CERT_REVOCATION_PARA*, CERT_REVOCATION_STATUS* status) {
    status->dwError = ksp.revocationError;
    return ksp.revocationAnswers && !ksp.revocationError;
}

// Wine verifies no message with two signers.
BOOL verifyOpaque(CRYPT_VERIFY_MESSAGE_PARA* how, DWORD index, const BYTE* message, DWORD n, BYTE* to, DWORD* size,
                  PCCERT_CONTEXT* signer) {
    return index ? Win32::fail(ksp.secondSignerError)
                 : REAL(CryptVerifyMessageSignature)(how, 0, message, n, to, size, signer);
}

BOOL verifyDetached(CRYPT_VERIFY_MESSAGE_PARA* how, DWORD index, const BYTE* message, DWORD n, DWORD count,
                    const BYTE** parts, DWORD* sizes, PCCERT_CONTEXT* signer) {
    return index ? Win32::fail(ksp.secondSignerError)
                 : REAL(CryptVerifyDetachedMessageSignature)(how, 0, message, n, count, parts, sizes, signer);
}

// Wine's ends the process.
BOOL decryptMessage(CRYPT_DECRYPT_MESSAGE_PARA* how, const BYTE* message, DWORD n, BYTE* to, DWORD* size,
                    PCCERT_CONTEXT* recipient) {
    LogNull log;
    Pkcs7 envelope;
    DataBuffer der, key, content;
    bool isGost = false;
    der.append(message, n);
    key.append(ksp.messageKey.data(), DWORD(ksp.messageKey.size()));
    const bool isEnvelope = envelope.loadPkcs7Der(der, nullptr, Pkcs7::kEnvelopedData, isGost, nullptr, log);
    for (DWORD i = 0; isEnvelope && !key.empty() && i < how->cCertStore; ++i) {
        for (PCCERT_CONTEXT cert = nullptr; (cert = REAL(CertEnumCertificatesInStore)(how->rghCertStore[i], cert));) {
            if (!envelope.unEnvelope2(CertView(cert).serialHex().c_str(), "Store Test Root", key, content, log))
                continue;
            *recipient = cert;
            return !give(content.getData2(), content.getSize(), to, *size, size);
        }
    }
    return Win32::fail(CRYPT_E_NO_DECRYPT_CERT);
}

const StandInFunction kStandIns[] = {{"NCryptDecrypt", decrypt},
                                     {"NCryptEnumKeys", enumKeys},
                                     {"NCryptEnumStorageProviders", enumProviders},
                                     {"NCryptExportKey", exportKey},
                                     {"NCryptFinalizeKey", finalizeKey},
                                     {"NCryptFreeBuffer", freeBuffer},
                                     {"NCryptFreeObject", freeObject},
                                     {"NCryptGetProperty", getProperty},
                                     {"NCryptImportKey", importKey},
                                     {"NCryptOpenKey", openKey},
                                     {"NCryptOpenStorageProvider", openProvider},
                                     {"NCryptSetProperty", setProperty},
                                     {"NCryptSignHash", signHash},
                                     {"CryptAcquireCertificatePrivateKey", acquireKey},
                                     {"PFXImportCertStore", importPfx},
                                     {"CertVerifyRevocation", verifyRevocation},
                                     {"CryptVerifyMessageSignature", verifyOpaque},
                                     {"CryptVerifyDetachedMessageSignature", verifyDetached},
                                     {"CryptDecryptMessage", decryptMessage}};

// ---- Of advapi32.dll, which is linked ----

BOOL WINAPI getProvParam(HCRYPTPROV provider, DWORD which, BYTE* to, DWORD* size, DWORD flags);
const auto realGetProvParam = std::exchange(__imp_CryptGetProvParam, getProvParam);

BOOL WINAPI getProvParam(HCRYPTPROV provider, DWORD which, BYTE* to, DWORD* size, DWORD flags) {
    const DWORD room = *size;
    const auto* algorithm = reinterpret_cast<PROV_ENUMALGS*>(to);
    BOOL ok;
    do {
        *size = room;
        ok = realGetProvParam(provider, which, to, size, std::exchange(flags, 0));
    } while (ok && which == PP_ENUMALGS && ksp.onlyCipher && algorithm->aiAlgid != ksp.onlyCipher);
    return ok;
}

}  // namespace
