/*
 * Keeps one counted reference to a vault, made on first demand or shared with a caller.
 */
#include "pki/store/CertMgrHolder.h"

#include "pki/store/CertMgr.h"

CertMgrHolder::~CertMgrHolder() {
    if (m_vault) m_vault->decRefCount();
}

CertMgr* CertMgrHolder::getCreateCertMgr() {
    if (!m_vault) m_vault = CertMgr::createRcNew_refcount1();
    return m_vault;
}

void CertMgrHolder::setCertMgr(CertMgr* vault) {
    if (!vault) return;
    // Counted first, so that setting the vault already held cannot free it.
    vault->incRefCount();
    if (m_vault) m_vault->decRefCount();
    m_vault = vault;
}
