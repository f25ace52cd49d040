#pragma once

class CertMgr;
class DataBuffer;
class LogBase;
class SystemCerts;
class XString;

// A base of the objects that work with certificates: their repository, which they may share with others. The owner's
// lock covers which one that is.
class SystemCertsHolder {
  public:
    SystemCertsHolder() { clearSysCerts(); }
    virtual ~SystemCertsHolder();
    SystemCertsHolder(const SystemCertsHolder&) = delete;
    SystemCertsHolder& operator=(const SystemCertsHolder&) = delete;

    SystemCerts* getSystemCertsPtr() const { return m_systemCerts; }  // lent; null only when memory was short
    void setSystemCerts(SystemCerts* repository);                     // shares it; null is ignored
    void clearSysCerts();                                             // goes on with a new, empty one
    // Adds what the other has. The caller sees to it that the other keeps its repository meanwhile.
    bool mergeSysCerts(const SystemCertsHolder& other, LogBase& log);
    // Add the certificates and keys of a PFX, or of a vault.
    bool addPfx(const DataBuffer& pfx, const XString& password, LogBase& log);
    bool addVault(CertMgr* contents, LogBase& log);

  private:
    SystemCerts* m_systemCerts = nullptr;  // one reference
};
