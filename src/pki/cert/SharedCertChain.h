#pragma once

#include "core/base/RefCountedObject.h"

class Certificate;
class ClsCert;
class ClsCertChain;
class DataBuffer;
class LogBase;

// The chain that a TLS client or server presents, shared by its connections and their threads. The members are those of
// ClsCertChain; without a chain they answer 0, false or null.
class SharedCertChain : public RefCountedObject {
  public:
    ~SharedCertChain() override;
    static SharedCertChain* createSharedCertChain();  // without a chain, and with a count of 0
    // Takes the caller's reference to the chain over, also when it fails.
    static SharedCertChain* createWithRefcount1(ClsCertChain* chain);

    int get_NumCerts() const;
    ClsCert* GetCert(int index) const;
    Certificate* getCert_doNotDelete(int index, LogBase& log) const;
    bool getCertBinary(int index, DataBuffer& out, LogBase& log) const;
    bool getPrivateKey(int index, DataBuffer& der, LogBase& log) const;
    bool getPrivateKey2(int index, DataBuffer& der, Certificate** tokenCert, bool& onToken, LogBase& log) const;
    void logCertChain(LogBase& log) const;
    void ljdCertChain(const char* prefix, LogBase& log) const;

  private:
    explicit SharedCertChain(ClsCertChain* chain) : m_chain(chain) {}

    ClsCertChain* const m_chain;  // one reference, or null
};
