#pragma once

#include "windows/capi/CryptoSP.h"

class DataBuffer;
class rsa_key;

// An open key container of CryptoAPI, with its two RSA keys: AT_KEYEXCHANGE and AT_SIGNATURE. DER is that of PKCS #1.
// Its owner's lock covers it.
class LegacyKeyContainer {
  public:
    // In the default provider; one that exists is opened. Null means failure, as for the next.
    static std::unique_ptr<LegacyKeyContainer> create(const char* name, bool machineKeyset, LogBase& log);
    // In the default provider, or else in the first one that has it.
    static std::unique_ptr<LegacyKeyContainer> open(ContainerAddress address, bool needKeyAccess, LogBase& log);

    const ContainerAddress& address() const { return m_address; }
    bool deleteKeyset(LogBase& log);  // in the provider in which it was opened

    bool generate(DWORD keySpec, int bits, LogBase& log);
    bool exportPrivateKey(DWORD keySpec, DataBuffer& der, LogBase& log);
    bool exportPublicKey(DWORD keySpec, DataBuffer& der, LogBase& log);
    bool importPrivateKey(DWORD keySpec, const rsa_key& key, LogBase& log);
    bool importPublicKey(DWORD keySpec, const rsa_key& key, LogBase& log);

    // ---- Without an object ----
    // Of a provider of any type. When it has no key of that kind, the other one is taken.
    static bool exportByName(ContainerAddress address, DWORD keySpec, bool silent, DataBuffer& der, LogBase& log);
    // notExportable tells a key that Windows keeps to itself from another failure.
    static bool exportKey(HCRYPTKEY key, DataBuffer& der, bool& notExportable, LogBase& log);

  private:
    bool getKey(DWORD keySpec, CapiKey& key, LogBase& log);

    ContainerAddress m_address;
    CapiProvider m_provider;
};
