#pragma once

#include <memory>
#include <vector>

#include "core/base/ClsBase.h"
#include "core/strings/XString.h"
#include "windows/capi/CryptoAlg.h"

class ClsStringArray;
class ClsStringTable;
class CryptoSP;

// Tells what a cryptographic service provider has, and keeps a choice of two of its algorithms. The provider is opened
// when it is first needed, without access to keys.
class ClsCsp : public ClsBase {
  public:
    ClsCsp();
    ~ClsCsp() override;
    static ClsCsp* createNewCls();

    // ---- The provider ----
    void get_ProviderName(XString& out) const { getText(m_providerName, out); }
    void put_ProviderName(const XString& name);
    void get_KeyContainerName(XString& out) const { getText(m_containerName, out); }
    void put_KeyContainerName(const XString& name);
    bool get_MachineKeyset() const { return read(m_machineKeyset); }
    void put_MachineKeyset(bool on);
    int get_ProviderType();
    bool Initialize();
    bool GetProviders(ClsStringTable& out);

    // ---- Its key containers ----
    int get_NumKeyContainers();
    ClsStringArray* GetKeyContainerNames();
    bool NthKeyContainerName(int index, XString& out);

    // ---- Its algorithms ----
    int get_NumEncryptAlgorithms() const { return count(CryptoAlg::kEncryption); }
    int get_NumHashAlgorithms() const { return count(CryptoAlg::kHash); }
    int get_NumKeyExchangeAlgorithms() const { return count(CryptoAlg::kKeyExchange); }
    int get_NumSignatureAlgorithms() const { return count(CryptoAlg::kSignature); }
    bool NthEncryptionAlgorithm(int index, XString& out);
    bool NthHashAlgorithmName(int index, XString& out);
    bool NthKeyExchangeAlgorithm(int index, XString& out);
    bool NthSignatureAlgorithm(int index, XString& out);
    int NthEncryptionNumBits(int index) { return nth("NthEncryptionNumBits", CryptoAlg::kEncryption, index).numBits; }
    int NthHashNumBits(int index) { return nth("NthHashNumBits", CryptoAlg::kHash, index).numBits; }
    int NthKeyExchangeNumBits(int index) {
        return nth("NthKeyExchangeNumBits", CryptoAlg::kKeyExchange, index).numBits;
    }
    int NthSignatureNumBits(int index) { return nth("NthSignatureNumBits", CryptoAlg::kSignature, index).numBits; }
    bool HasEncryptAlgorithm(const XString& name, int numBits);
    bool HasHashAlgorithm(const XString& name, int numBits);

    // ---- The chosen ones. Choosing answers the bits; after 0 the earlier choice stays. ----
    int SetEncryptAlgorithm(const XString& name);
    int SetHashAlgorithm(const XString& name);
    void get_EncryptAlgorithm(XString& out) const { getText(m_cipher.name, out); }
    void get_HashAlgorithm(XString& out) const { getText(m_hash.name, out); }
    int get_EncryptNumBits() const { return read(m_cipher.numBits); }
    int get_HashNumBits() const { return read(m_hash.numBits); }
    int get_EncryptAlgorithmID() const { return int(read(m_cipher.algId)); }
    int get_HashAlgorithmID() const { return int(read(m_hash.algId)); }

  private:
    template <typename Value>
    Value read(const Value& member) const {
        CritSecExitor lock(this);
        return member;
    }
    void getText(const std::string& member, XString& out) const { out.setFromUtf8(read(member).c_str()); }
    bool acquire(LogBase& log);
    bool chooseDefaults(LogBase& log);
    std::vector<std::string> containerNames(LogBase& log);
    int count(CryptoAlg::Kind kind) const;
    CryptoAlg nth(const char* method, CryptoAlg::Kind kind, int index);
    template <typename Test>
    CryptoAlg firstOf(CryptoAlg::Kind kind, Test test) const;
    CryptoAlg named(CryptoAlg::Kind kind, const char* name, int numBits = -1) const;

    std::string m_providerName, m_containerName;
    bool m_machineKeyset = false;
    std::unique_ptr<CryptoSP> m_csp;
    std::vector<CryptoAlg> m_algorithms;  // of m_csp
    CryptoAlg m_cipher, m_hash;
};
