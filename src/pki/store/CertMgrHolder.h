#pragma once

#include "core/base/ZelvaneObject.h"

class CertMgr;

// One reference to a vault, or none. The owner's lock covers it.
class CertMgrHolder : public ZelvaneObject {
  public:
    ~CertMgrHolder() override;

    CertMgr* getCertMgrPtr() const { return m_vault; }  // lent, as by the next
    CertMgr* getCreateCertMgr();                        // null only when memory is short
    void setCertMgr(CertMgr* vault);                    // shares it; null is ignored

  private:
    CertMgr* m_vault = nullptr;
};
