#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "core/base/ClsBase.h"
#include "core/strings/XString.h"

class ClsJsonObject;
class ClsPrivateKey;
class ClsPublicKey;
class LegacyKeyContainer;

// Keys that Windows keeps: those of one open container of CryptoAPI, and those of any provider by their names.
// Members that return an object give the caller a reference; null means failure.
class ClsKeyContainer : public ClsBase {
  public:
    ClsKeyContainer();
    ~ClsKeyContainer() override;
    static ClsKeyContainer* createNewCls();

    // ---- The open container ----
    bool CreateContainer(const XString& name, bool machineKeyset);
    bool OpenContainer(const XString& name, bool needPrivateKey, bool machineKeyset);
    void CloseContainer();
    bool DeleteContainer();
    bool get_IsOpen() const;
    bool get_IsMachineKeyset() const;
    void get_ContainerName(XString& out) const;

    // ---- Its two keys ----
    bool GenerateKeyPair(bool keyExchangePair, int numBits);
    ClsPrivateKey* GetPrivateKey(bool keyExchangePair);
    ClsPublicKey* GetPublicKey(bool keyExchangePair);
    bool ImportPrivateKey(ClsPrivateKey& key, bool keyExchangePair);
    bool ImportPublicKey(ClsPublicKey& key, bool keyExchangePair);

    // ---- Keys by name ----
    int get_LegacyKeySpec() const { return m_legacyKeySpec; }
    void put_LegacyKeySpec(int keySpec);
    bool get_MachineKeys() const { return m_machineKeys; }
    void put_MachineKeys(bool on) { m_machineKeys = on; }
    bool GetStorageProviders(ClsJsonObject& out);
    bool GetKeys(const XString& provider, ClsJsonObject& out);
    bool ExportKey(const XString& keyName, const XString& provider, bool silent, ClsPrivateKey& out);
    bool ImportKey(const XString& keyName, const XString& provider, bool overwrite, bool allowExport,
                   ClsPrivateKey& key);
    bool DeleteKey(const XString& keyName, const XString& provider);  // always fails
    bool GenerateUuid(XString& out);

    // ---- The names of all providers' keys, as they were last fetched ----
    bool FetchContainerNames(bool machineKeyset);
    int GetNumContainers(bool machineKeyset) const;
    bool GetNthContainerName(bool machineKeyset, int index, XString& out);

  private:
    enum ProviderKind { kUnknown, kCng, kLegacy };

    bool hasContainer();
    ProviderKind kindOf(const XString& provider);

    std::unique_ptr<LegacyKeyContainer> m_container;
    std::atomic<int> m_legacyKeySpec{1};
    std::atomic<bool> m_machineKeys{false};
    std::map<std::string, ProviderKind> m_providers;  // filled once
    std::vector<std::string> m_names[2];              // the user's and the machine's
};
