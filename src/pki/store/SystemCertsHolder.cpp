/*
 * Keeps one counted reference to a repository of certificates, exchanges it and hands additions on
 * to it. Without a repository, adding fails, while merging has nothing to do and succeeds.
 */
#include "pki/store/SystemCertsHolder.h"

#include <utility>

#include "core/base/MethodCall.h"
#include "pki/store/SystemCerts.h"

SystemCertsHolder::~SystemCertsHolder() {
    if (m_systemCerts) m_systemCerts->decRefCount();
}

void SystemCertsHolder::setSystemCerts(SystemCerts* repository) {
    if (!repository) return;
    // Counted up before the old one is let go: if both are the same, its last reference could
    // otherwise go first.
    repository->incRefCount();
    if (m_systemCerts) m_systemCerts->decRefCount();
    m_systemCerts = repository;
}

void SystemCertsHolder::clearSysCerts() {
    // Null first, since setSystemCerts ignores null: if no new repository can be made, the member
    // mustn't point to the released one.
    if (m_systemCerts) std::exchange(m_systemCerts, nullptr)->decRefCount();
    setSystemCerts(SystemCerts::createNewRcObject());
}

bool SystemCertsHolder::mergeSysCerts(const SystemCertsHolder& other, LogBase& log) {
    return !m_systemCerts || !other.m_systemCerts || m_systemCerts->mergeSysCerts(*other.m_systemCerts, log);
}

bool SystemCertsHolder::addPfx(const DataBuffer& pfx, const XString& password, LogBase& log) {
    return m_systemCerts && m_systemCerts->addPfxSource(pfx, secret(password).getUtf8(), nullptr, log);
}

bool SystemCertsHolder::addVault(CertMgr* contents, LogBase& log) {
    return m_systemCerts && m_systemCerts->addCertVault(contents, log);
}
