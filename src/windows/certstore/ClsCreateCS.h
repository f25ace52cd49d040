#pragma once

#include <atomic>

#include "core/base/ClsBase.h"

class ClsCertStore;
class XString;

// Opens and creates certificate stores of Windows. Each method gives a new object, the caller's; null means failure.
class ClsCreateCS : public ClsBase {
  public:
    static ClsCreateCS* createNewCls();

    bool get_ReadOnly() const { return m_readOnly; }
    void put_ReadOnly(bool on) { m_readOnly = on; }

    ClsCertStore* OpenCurrentUserStore();
    ClsCertStore* OpenLocalSystemStore();
    ClsCertStore* OpenOutlookStore();
    ClsCertStore* OpenZelvaneStore();
    ClsCertStore* OpenRegistryStore(const XString& hive, const XString& keyPath);
    ClsCertStore* CreateRegistryStore(const XString& hive, const XString& keyPath);
    ClsCertStore* OpenFileStore(const XString& path);
    ClsCertStore* CreateFileStore(const XString& path);
    ClsCertStore* CreateMemoryStore();

  private:
    template <typename Open>
    ClsCertStore* make(const char* method, Open open);

    std::atomic<bool> m_readOnly{true};
};
