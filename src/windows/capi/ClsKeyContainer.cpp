#include "windows/capi/ClsKeyContainer.h"

#include <new>
#include <set>

#include "core/base/MethodCall.h"
#include "core/log/LogNull.h"
#include "core/strings/names/ZelvaneUuid.h"
#include "json/ClsJsonObject.h"
#include "pki/keys/ClsPrivateKey.h"
#include "pki/keys/ClsPublicKey.h"
#include "windows/capi/LegacyKeyContainer.h"
#include "windows/cng/KeyStorage.h"

namespace {

DWORD keySpecOf(bool keyExchangePair) { return keyExchangePair ? AT_KEYEXCHANGE : AT_SIGNATURE; }

const char* nameOfType(DWORD type) {
#define TYPE(name) \
    { name, #name }
    static const std::pair<DWORD, const char*> kNames[] = {
        TYPE(PROV_RSA_FULL),      TYPE(PROV_RSA_SIG),       TYPE(PROV_DSS),          TYPE(PROV_FORTEZZA),
        TYPE(PROV_MS_EXCHANGE),   TYPE(PROV_SSL),           TYPE(PROV_RSA_SCHANNEL), TYPE(PROV_DSS_DH),
        TYPE(PROV_EC_ECDSA_SIG),  TYPE(PROV_EC_ECNRA_SIG),  TYPE(PROV_DH_SCHANNEL),  TYPE(PROV_SPYRUS_LYNKS),
        TYPE(PROV_EC_ECDSA_FULL), TYPE(PROV_EC_ECNRA_FULL), TYPE(PROV_RNG),          TYPE(PROV_INTEL_SEC)};
#undef TYPE
    for (const auto& [known, name] : kNames) {
        if (known == type) return name;
    }
    return "UNKNOWN";
}

// Calls visit(name, type) for the containers of a provider, under every type that it answers to.
template <typename Visit>
void forEachContainer(const std::string& provider, bool machineKeyset, LogBase& log, Visit visit) {
    for (const DWORD type : CryptoSP::kTypeOrder) {
        CapiProvider handle;
        if (!ContainerAddress{"", provider, type, machineKeyset}.acquire(CRYPT_VERIFYCONTEXT, handle)) continue;
        for (const std::string& name : CryptoSP::containerNames(handle, log)) visit(name, type);
    }
}

std::string element(const char* array, size_t index, const char* member = "") {
    return std::string(array) + "[" + std::to_string(index) + "]" + member;
}

template <typename KeyObject>
KeyObject* newKeyObject(const DataBuffer& der, LogBase& log) {
    KeyObject* key = KeyObject::createNewCls();
    return keptIf(key && key->loadAnyDer(der, log), key);
}

const rsa_key* rsaKeyOf(const _zvPublicKey& key, LogBase& log) {
    if (key.isRsa()) return key.getRsaKey_careful();
    log.LogError("Not an RSA key.");
    return nullptr;
}

}  // namespace

ClsKeyContainer::ClsKeyContainer() = default;
ClsKeyContainer::~ClsKeyContainer() = default;
ClsKeyContainer* ClsKeyContainer::createNewCls() { return new (std::nothrow) ClsKeyContainer; }

// ---- The open container ----

bool ClsKeyContainer::hasContainer() { return m_container || failWith(m_log, "No key container previously opened."); }

bool ClsKeyContainer::CreateContainer(const XString& name, bool machineKeyset) {
    MethodCall call(*this, "CreateContainer");
    m_container.reset();
    m_log.LogDataX("containerName", name);
    m_log.LogDataBool("machineKeyset", machineKeyset);
    m_container = LegacyKeyContainer::create(name.getUtf8(), machineKeyset, m_log);
    return call.ends(m_container != nullptr);
}

bool ClsKeyContainer::OpenContainer(const XString& name, bool needPrivateKey, bool machineKeyset) {
    MethodCall call(*this, "OpenContainer");
    m_container.reset();
    m_container = LegacyKeyContainer::open({name.getUtf8(), "", 0, machineKeyset}, needPrivateKey, m_log);
    return call.ends(m_container != nullptr);
}

void ClsKeyContainer::CloseContainer() {
    CritSecExitor lock(this);
    m_container.reset();
}

bool ClsKeyContainer::DeleteContainer() {
    MethodCall call(*this, "DeleteContainer");
    return call.ends(hasContainer() && m_container->deleteKeyset(m_log));
}

bool ClsKeyContainer::get_IsOpen() const {
    CritSecExitor lock(this);
    return m_container != nullptr;
}

bool ClsKeyContainer::get_IsMachineKeyset() const {
    CritSecExitor lock(this);
    return m_container && m_container->address().machineKeyset;
}

void ClsKeyContainer::get_ContainerName(XString& out) const {
    CritSecExitor lock(this);
    out.setFromUtf8(m_container ? m_container->address().container.c_str() : "");
}

// ---- Its two keys ----

bool ClsKeyContainer::GenerateKeyPair(bool keyExchangePair, int numBits) {
    MethodCall call(*this, "GenerateKeyPair");
    return call.ends(hasContainer() && m_container->generate(keySpecOf(keyExchangePair), numBits, m_log));
}

ClsPrivateKey* ClsKeyContainer::GetPrivateKey(bool keyExchangePair) {
    MethodCall call(*this, "GetPrivateKey");
    SecretBytes der;
    const bool exported = hasContainer() && m_container->exportPrivateKey(keySpecOf(keyExchangePair), der, m_log);
    return call.ends(exported ? newKeyObject<ClsPrivateKey>(der, m_log) : nullptr);
}

ClsPublicKey* ClsKeyContainer::GetPublicKey(bool keyExchangePair) {
    MethodCall call(*this, "GetPublicKey");
    DataBuffer der;
    const bool exported = hasContainer() && m_container->exportPublicKey(keySpecOf(keyExchangePair), der, m_log);
    return call.ends(exported ? newKeyObject<ClsPublicKey>(der, m_log) : nullptr);
}

bool ClsKeyContainer::ImportPrivateKey(ClsPrivateKey& key, bool keyExchangePair) {
    MethodCall call(*this, "ImportPrivateKey");
    _zvPublicKey copy;
    const rsa_key* rsa = hasContainer() && key.copyToPubKey(copy, m_log) ? rsaKeyOf(copy, m_log) : nullptr;
    return call.ends(rsa && m_container->importPrivateKey(keySpecOf(keyExchangePair), *rsa, m_log));
}

bool ClsKeyContainer::ImportPublicKey(ClsPublicKey& key, bool keyExchangePair) {
    MethodCall call(*this, "ImportPublicKey");
    _zvPublicKey copy;
    const rsa_key* rsa = hasContainer() && key.copyTo(copy, m_log) ? rsaKeyOf(copy, m_log) : nullptr;
    return call.ends(rsa && m_container->importPublicKey(keySpecOf(keyExchangePair), *rsa, m_log));
}

// ---- Keys by name ----

void ClsKeyContainer::put_LegacyKeySpec(int keySpec) {
    if (keySpec == AT_KEYEXCHANGE || keySpec == AT_SIGNATURE) m_legacyKeySpec = keySpec;
}

ClsKeyContainer::ProviderKind ClsKeyContainer::kindOf(const XString& provider) {
    if (m_providers.empty()) {
        for (const std::string& name : KeyStorage::installed(m_log)) m_providers[name] = kCng;
        for (const std::string& name : CryptoSP::installed(m_log)) m_providers[name] = kLegacy;
    }
    m_log.LogDataX("storageProvider", provider);
    const auto known = m_providers.find(provider.getUtf8());
    if (known == m_providers.end()) {
        m_log.LogError("Storage provider does not exist.");
        return kUnknown;
    }
    m_log.LogData("storageProviderType", known->second == kCng ? "CNG" : "legacy");
    return known->second;
}

bool ClsKeyContainer::GetStorageProviders(ClsJsonObject& out) {
    MethodCall call(*this, "GetStorageProviders");
    out.clear(m_log);
    auto list = [&](const char* array, const std::vector<std::string>& names) {
        for (size_t i = 0; i < names.size(); ++i) out.updateString(element(array, i).c_str(), names[i].c_str(), m_log);
    };
    list("cng", KeyStorage::installed(m_log));
    list("legacy", CryptoSP::installed(m_log));
    return call.ends(true);
}

bool ClsKeyContainer::GetKeys(const XString& provider, ClsJsonObject& out) {
    MethodCall call(*this, "GetKeys");
    out.clear(m_log);
    const ProviderKind kind = kindOf(provider);
    if (kind == kUnknown) return call.ends(false);
    out.updateString("storageProvider", provider.getUtf8(), m_log);
    std::set<std::string> seen;
    auto add = [&](const std::string& name, bool machineKey, const char* member, const char* value) {
        const size_t i = seen.size();
        if (!seen.insert(name).second) return;
        out.updateString(element("key", i, ".name").c_str(), name.c_str(), m_log);
        out.updateBool(element("key", i, ".machineKey").c_str(), machineKey, m_log);
        out.updateString(element("key", i, member).c_str(), value, m_log);
    };
    const bool machineKeys = m_machineKeys;
    if (kind == kCng) {
        for (const KeyStorage::Entry& key : KeyStorage::listKeys(provider.getUtf8(), machineKeys, m_log))
            add(key.name, key.machineKey, ".algId", key.algorithm.c_str());
    } else {
        forEachContainer(provider.getUtf8(), machineKeys, m_log, [&](const std::string& name, DWORD type) {
            add(name, machineKeys, ".provType", nameOfType(type));
        });
    }
    return call.ends(true);
}

bool ClsKeyContainer::ExportKey(const XString& keyName, const XString& provider, bool silent, ClsPrivateKey& out) {
    MethodCall call(*this, "ExportKey");
    SecretBytes der;
    const bool exported =
        kindOf(provider) == kCng
            ? KeyStorage::exportKey({keyName.getUtf8(), provider.getUtf8(), m_machineKeys, silent}, der, m_log) ==
                  KeyStorage::kExported
            : LegacyKeyContainer::exportByName({keyName.getUtf8(), provider.getUtf8(), 0, m_machineKeys},
                                               m_legacyKeySpec, silent, der, m_log);
    return call.ends(exported && out.loadAnyDer(der, m_log));
}

bool ClsKeyContainer::ImportKey(const XString& keyName, const XString& provider, bool overwrite, bool allowExport,
                                ClsPrivateKey& key) {
    MethodCall call(*this, "ImportKey");
    if (kindOf(provider) != kCng)
        return call.ends(failWith(m_log,
                                  "Importing keys is not possible because this Windows OS does not support Microsoft "
                                  "CNG (Cryptographic Next Generation)"));
    SecretBytes der;
    return call.ends(key.getPkcs8(der, m_log) &&
                     KeyStorage::importKey({keyName.getUtf8(), provider.getUtf8(), m_machineKeys, true},
                                           {overwrite, allowExport}, der, m_log));
}

bool ClsKeyContainer::DeleteKey(const XString&, const XString&) { return MethodCall(*this, "DeleteKey").ends(false); }

bool ClsKeyContainer::GenerateUuid(XString& out) {
    StringBuffer& text = emptiedText(out);
    return text.appendChar('{') && ZelvaneUuid::appendUuid(text) && text.appendChar('}');
}

// ---- The names of all keys ----

bool ClsKeyContainer::FetchContainerNames(bool machineKeyset) {
    MethodCall call(*this, "FetchContainerNames");
    m_log.LogDataBool("machineKeyset", machineKeyset);
    std::vector<std::string>& names = m_names[machineKeyset];
    names.clear();
    std::set<std::string> seen;
    auto add = [&](const std::string& name, DWORD = 0) {
        if (seen.insert(name).second) names.push_back(name);
    };
    std::vector<std::string> providers = KeyStorage::installed(m_log);
    for (const std::string& provider : providers) {
        for (const KeyStorage::Entry& key : KeyStorage::listKeys(provider.c_str(), machineKeyset, m_log)) add(key.name);
    }
    if (!m_log.hasOption("PreferCNG")) {
        providers = CryptoSP::installed(m_log);
        for (const std::string& provider : providers) forEachContainer(provider, machineKeyset, m_log, add);
    }
    return call.ends(!providers.empty());
}

int ClsKeyContainer::GetNumContainers(bool machineKeyset) const {
    CritSecExitor lock(this);
    return int(m_names[machineKeyset].size());
}

bool ClsKeyContainer::GetNthContainerName(bool machineKeyset, int index, XString& out) {
    MethodCall call(*this, "GetNthContainerName");
    out.clear();
    const std::vector<std::string>& names = m_names[machineKeyset];
    return call.ends(size_t(index) < names.size() && out.setFromUtf8(names[index].c_str()));
}
