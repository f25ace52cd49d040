#include "windows/certstore/ClsCreateCS.h"

#include <new>

#include "core/base/MethodCall.h"
#include "pki/cert/ClsCertStore.h"
#include "windows/certstore/CertificateStore.h"

using Store = CertificateStore;

ClsCreateCS* ClsCreateCS::createNewCls() { return new (std::nothrow) ClsCreateCS; }

template <typename Open>
ClsCertStore* ClsCreateCS::make(const char* method, Open open) {
    MethodCall call(*this, method);
    Store::Owner store = open(Store::modeOf(m_readOnly));
    ClsCertStore* object = store ? ClsCertStore::createNewCls() : nullptr;
    if (object) object->adoptWindowsStore(store.release());
    return call.ends(object);
}

ClsCertStore* ClsCreateCS::OpenCurrentUserStore() {
    return make("OpenCurrentUserStore",
                [&](Store::Mode mode) { return Store::openSystemStore(Store::kCurrentUser, "MY", mode, m_log); });
}

ClsCertStore* ClsCreateCS::OpenLocalSystemStore() {
    return make("OpenLocalSystemStore", [&](Store::Mode mode) {
        Store::Owner store = Store::openSystemStore(Store::kLocalMachine, "MY", mode, m_log);
        if (!store) m_log.LogError("Failed to open local machine certificate store");
        return store;
    });
}

ClsCertStore* ClsCreateCS::OpenOutlookStore() {
    return make("OpenOutlookStore", [&](Store::Mode mode) { return Store::openOutlookStore(mode, m_log); });
}

ClsCertStore* ClsCreateCS::OpenZelvaneStore() {
    return make("OpenZelvaneStore", [&](Store::Mode mode) { return Store::openZelvaneStore(mode, m_log); });
}

ClsCertStore* ClsCreateCS::OpenRegistryStore(const XString& hive, const XString& keyPath) {
    return make("OpenRegistryStore",
                [&](Store::Mode mode) { return Store::openRegistryStore(hive, keyPath, mode, m_log); });
}

ClsCertStore* ClsCreateCS::CreateRegistryStore(const XString& hive, const XString& keyPath) {
    return make("CreateRegistryStore",
                [&](Store::Mode) { return Store::openRegistryStore(hive, keyPath, Store::kCreate, m_log); });
}

ClsCertStore* ClsCreateCS::OpenFileStore(const XString& path) {
    return make("OpenFileStore", [&](Store::Mode mode) {
        m_log.LogDataX("path", path);
        return Store::openFileStore(path.getUtf8(), mode, m_log);
    });
}

ClsCertStore* ClsCreateCS::CreateFileStore(const XString& path) {
    return make("CreateFileStore", [&](Store::Mode) {
        m_log.LogDataX("path", path);
        return Store::openFileStore(path.getUtf8(), Store::kCreate, m_log);
    });
}

ClsCertStore* ClsCreateCS::CreateMemoryStore() {
    return make("CreateMemoryStore", [&](Store::Mode) { return Store::createMemoryStore(m_log); });
}
