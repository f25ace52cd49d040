#pragma once

#include <memory>
#include <vector>

#include "windows/capi/CryptoAlg.h"
#include "windows/capi/WinCrypt32.h"

class Certificate;
class CertificateStore;
class XString;

// Where CryptoAPI keeps a pair of keys. An empty name stands for the system's choice.
struct ContainerAddress {
    std::string container, provider;
    DWORD providerType = PROV_RSA_FULL;
    bool machineKeyset = false;

    // CryptAcquireContext, with its last error.
    bool acquire(DWORD flags, CapiProvider& out) const;
    // The same under each type in turn; providerType is left at the one that was taken.
    bool acquireAnyType(DWORD flags, CapiProvider& out);
};

// A cryptographic service provider, opened on a key container or on none. Its owner's lock covers it.
class CryptoSP {
  public:
    // The types under which a provider is tried that is known by its name only.
    static constexpr DWORD kTypeOrder[] = {1, 16, 3, 2, 14, 6, 12, 5, 4, 13, 18, 17, 15, 21, 20, 22};

    enum Access { kWithKeys, kVerifyOnly };
    // A container that is missing is made. Null means failure.
    static std::unique_ptr<CryptoSP> acquire(ContainerAddress address, Access access, LogBase& log);
    static std::vector<std::string> installed(LogBase& log);
    // With the keyword "PreferCNG", the key storage providers instead.
    static std::vector<std::string> installedOrPreferred(LogBase& log);

    HCRYPTPROV handle() const { return m_handle; }
    DWORD providerType() const { return m_type; }
    std::string providerName() const { return textParameter(PP_NAME); }
    std::string containerName() const { return textParameter(PP_CONTAINER); }
    static std::vector<std::string> containerNames(HCRYPTPROV provider, LogBase& log);

    std::vector<CryptoAlg> algorithms() const;
    CryptoAlg strongestCipher() const;

    // ---- Smart cards. `place` numbers the caller in the message about a PIN that is refused. ----
    // With the last error.
    static bool setPin(HCRYPTPROV provider, const XString& pin, int place, LogBase& log);
    // The certificate that is stored with a key, with a count of 0; or null.
    Certificate* keyCertificate(DWORD keySpec, LogBase& log) const;
    std::unique_ptr<CertificateStore> smartCardStore(LogBase& log) const;

  private:
    std::string textParameter(DWORD which) const;

    CapiProvider m_handle;
    DWORD m_type = 0;
};
