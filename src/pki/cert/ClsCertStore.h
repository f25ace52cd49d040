#pragma once

#include <atomic>

#include "core/base/ClsBase.h"
#include "core/strings/XString.h"
#include "pki/store/CertMgrHolder.h"

class CertificateHolder;
class CertificateStore;
class ClsCert;

// Certificates and their private keys, loaded from PFX and PEM, to be listed and searched. Every load adds to them.
// On Windows it may have a store of the system open, too: that one is listed in their place, and searched first.
//
// Members that return a certificate give a new object, which knows nothing of the others; null when there is none.
class ClsCertStore : public ClsBase {
  public:
    ClsCertStore() { m_clsType = 5; }
    ~ClsCertStore() override { ClsCertStore::dotNetDispose(); }
    static ClsCertStore* createNewCls();
    void dotNetDispose() override;  // closes the store of Windows

    // ---- Loading ----
    bool LoadPfxData(const DataBuffer& data, const XString& password);
    bool LoadPfxData2(const DataBuffer& data, const XString& password);
    bool LoadPfxFile(const XString& path, const XString& password);
    bool LoadPemStr(const XString& pemOrPath);
    bool LoadPemFile(const XString& path);

    // ---- Listing and finding ----
    int get_NumCertificates() const;
    ClsCert* GetCertificate(int index);
    ClsCert* FindCertBySha1Thumbprint(const XString& thumbprint);
    ClsCert* FindCertBySerial(const XString& serialNumber);
    ClsCert* FindCertBySubject(const XString& value);
    ClsCert* FindCertBySubjectCN(const XString& value);
    ClsCert* FindCertBySubjectO(const XString& value);
    ClsCert* FindCertBySubjectE(const XString& value);
    ClsCert* FindCertForEmail(const XString& emailAddress);
    ClsCert* FindCertByRfc822Name(const XString& emailAddress);

    // ---- The stores of Windows; on other systems these fail ----
    bool get_AvoidWindowsPkAccess() const { return m_avoidWindowsPkAccess; }
    void put_AvoidWindowsPkAccess(bool on) { m_avoidWindowsPkAccess = on; }
    void get_SmartCardPin(XString& out) const;
    void put_SmartCardPin(const XString& pin);
    ClsCert* FindCertByKeyContainer(const XString& name);
    int get_NumEmailCerts();
    ClsCert* GetEmailCert(int index);
    bool AddCertificate(ClsCert& cert);
    bool RemoveCertificate(ClsCert& cert);
    bool CreateFileStore(const XString& path);
    bool CreateMemoryStore();
    bool CreateRegistryStore(const XString& hive, const XString& keyPath);
    bool OpenCurrentUserStore(bool readOnly);
    bool OpenFileStore(const XString& path, bool readOnly);
    bool OpenLocalSystemStore(bool readOnly);
    bool OpenOutlookStore(bool readOnly);
    bool OpenRegistryStore(const XString& hive, const XString& keyPath, bool readOnly);
    bool OpenSmartcard(const XString& provider);
    bool OpenWindowsStore(const XString& location, const XString& name, bool readOnly);
    bool OpenZelvaneStore(bool readOnly);

    // ---- For the rest of the library ----
    bool loadPfxData(const DataBuffer& data, const XString& password, LogBase& log);
    bool loadPfxFile(const XString& path, const XString& password, LogBase& log);
    bool loadPem(const XString& pem, LogBase& log);  // never opens a file
    bool loadPemFile(const XString& path, LogBase& log);
    ClsCert* getCertificate(int index, LogBase& log);
    ClsCert* findCertBySubjectPart(const char* part, const XString& value, LogBase& log);
    ClsCert* findCertByRfc822Name(const XString& emailAddress, LogBase& log);
    void logCertificates(LogBase& log);
    bool adoptWindowsStore(CertificateStore* store);  // on Windows only; null changes nothing, and is false

  private:
    template <class Work>
    auto run(const char* method, Work work);
    template <class Search>
    ClsCert* find(const char* method, const char* logName, const XString& value, Search search);
    ClsCert* findByEmail(const XString& emailAddress, LogBase& log);
    bool refuse(const char* method);

    // Nothing is found without a store of Windows; the other two need one.
    enum WindowsSearch {
        kBySubject,
        kBySubjectPart,
        kByRfc822Name,
        kForSecureEmail,
        kBySerial,
        kByThumbprint,
        kByKeyContainer
    };
    ClsCert* findInWindowsStore(WindowsSearch search, const XString& value, LogBase& log, const char* part = nullptr);
    int countInWindowsStore() const;
    ClsCert* getFromWindowsStore(int index, LogBase& log);

    CertMgrHolder m_vault;
    CertificateStore* m_windowsStore = nullptr;
    std::atomic<bool> m_avoidWindowsPkAccess{false};
    XBurnAfterUsing m_smartCardPin;
};
