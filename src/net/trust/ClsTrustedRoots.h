#pragma once

#include "core/base/ClsBase.h"
#include "core/containers/_zvHashMap.h"
#include "core/containers/ExtPtrArray.h"

class Certificate;
class CertificateHolder;
class ClsCert;
class ClsJavaKeyStore;
class ProgressEvent;
class ProgressMonitor;

// Collects root certificates, and makes them those that the whole process trusts (TrustedRoots).
// What it has activated stays so when the object goes. Every member takes the lock.
class ClsTrustedRoots : public ClsBase {
  public:
    ClsTrustedRoots();
    static ClsTrustedRoots* createNewCls();

    // For the whole process.
    bool get_TrustSystemCaRoots() const;
    void put_TrustSystemCaRoots(bool on);
    bool get_RejectSelfSignedCerts() const;
    void put_RejectSelfSignedCerts(bool on);

    int get_NumCerts() const;
    ClsCert* GetCert(int index);
    bool AddCert(ClsCert& cert);
    bool AddJavaKeyStore(ClsJavaKeyStore& keyStore, ProgressEvent* progress);
    bool LoadCaCertsPem(const XString& path, ProgressEvent* progress);
    bool Activate();  // without certificates, no root is trusted
    bool Deactivate();

    // ---- For the rest of the library. Names are texts without tags; monitors may be null. ----
    bool addTrustedRoot(const XString& subjectDN, DataBuffer& der, ProgressMonitor* monitor,
                        LogBase& log);  // takes the bytes, unless they are there
    bool addCert(ClsCert& cert, ProgressMonitor* monitor, LogBase& log);
    bool loadCaCertsPem(const XString& path, ProgressMonitor* monitor, LogBase& log);
    bool containsRoot(const Certificate& cert, LogBase& log) const;    // its subject, with its key
    CertificateHolder* getCertificate(int index, LogBase& log) const;  // the caller's; null when there is none
    bool sysActivate(LogBase& log) const;                              // as the roots of the system

  private:
    bool addJavaKeyStore(ClsJavaKeyStore& keyStore, ProgressMonitor* monitor, LogBase& log);

    ExtPtrArray m_roots;  // of UnparsedCert
    _zvHashMap m_digests;
};
