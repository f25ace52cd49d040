#pragma once

#include "windows/capi/SystemDll.h"
// It needs the system's main header.
#include <wincrypt.h>

// The functions of crypt32.dll, which is not linked.
namespace WinCrypt32 {

inline SystemDll dll("crypt32.dll");
constexpr DWORD kEncoding = X509_ASN_ENCODING | PKCS_7_ASN_ENCODING;

SYSTEM_FUNCTION(CertAddCertificateContextToStore);
SYSTEM_FUNCTION(CertCloseStore);
SYSTEM_FUNCTION(CertControlStore);
SYSTEM_FUNCTION(CertCreateCertificateContext);
SYSTEM_FUNCTION(CertDeleteCertificateFromStore);
SYSTEM_FUNCTION(CertDuplicateCertificateContext);
SYSTEM_FUNCTION(CertEnumCertificatesInStore);
SYSTEM_FUNCTION(CertFindCertificateInStore);
SYSTEM_FUNCTION(CertFreeCertificateChain);
SYSTEM_FUNCTION(CertFreeCertificateContext);
SYSTEM_FUNCTION(CertGetCertificateChain);
SYSTEM_FUNCTION(CertGetCertificateContextProperty);
SYSTEM_FUNCTION(CertGetSubjectCertificateFromStore);
SYSTEM_FUNCTION(CertNameToStrW);
SYSTEM_FUNCTION(CertOpenStore);
SYSTEM_FUNCTION(CertSaveStore);
SYSTEM_FUNCTION(CertSetCertificateContextProperty);
SYSTEM_FUNCTION(CertVerifyRevocation);
SYSTEM_FUNCTION(CryptAcquireCertificatePrivateKey);
SYSTEM_FUNCTION(CryptDecryptMessage);
SYSTEM_FUNCTION(CryptEncryptMessage);
SYSTEM_FUNCTION(CryptMsgClose);
SYSTEM_FUNCTION(CryptMsgControl);
SYSTEM_FUNCTION(CryptMsgGetParam);
SYSTEM_FUNCTION(CryptMsgOpenToDecode);
SYSTEM_FUNCTION(CryptMsgUpdate);
SYSTEM_FUNCTION(CryptVerifyDetachedMessageSignature);
SYSTEM_FUNCTION(CryptVerifyMessageSignature);
SYSTEM_FUNCTION(PFXImportCertStore);

}  // namespace WinCrypt32

// The rest of advapi32.dll is linked.
namespace WinAdvapi32 {

inline SystemDll dll("advapi32.dll");
SYSTEM_FUNCTION(CryptSetProvParam);

inline void releaseProvider(ULONG_PTR handle) { CryptReleaseContext(handle, 0); }
inline void releaseKey(ULONG_PTR handle) { CryptDestroyKey(handle); }
inline void releaseHash(ULONG_PTR handle) { CryptDestroyHash(handle); }

}  // namespace WinAdvapi32

using CapiProvider = OwnedHandle<WinAdvapi32::releaseProvider>;
using CapiKey = OwnedHandle<WinAdvapi32::releaseKey>;
using CapiHash = OwnedHandle<WinAdvapi32::releaseHash>;

// Replaces `out` by what a function gives that is first asked for the size: get(buffer or null, &size).
template <typename Buffer, typename Get>
bool fetchSized(Buffer& out, Get get) {
    DWORD size = 0;
    out.clear();
    if (!get(nullptr, &size)) return false;
    if (size == MAXDWORD || !out.ensureBuffer(size + 1)) return Win32::fail(ERROR_OUTOFMEMORY);
    if (!get(out.getData2(), &size)) return false;
    out.setDataSize_CAUTION(size);
    return true;
}
