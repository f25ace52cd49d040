#pragma once

#include "core/base/RefCountedObject.h"
#include "pki/store/CertRepository.h"

class CertificateHolder;
class CertMgr;
class DataBuffer;
class Pkcs12;
class WindowsCertStores;

// The certificates that one or more objects know of, with their private keys: where signers, recipients and issuers are
// looked up, and chains are built. Behind it stand the roots that the application has activated and those of the
// system, and on Windows the system's stores.
//
// - It shares the certificates that it is given, and lets go of none. What the finders return is lent, and good as long
//   as the repository lives; null means that there is none.
// - That a certificate is found here says nothing about trust: isOwnRoot does.
// - Threads may share it.
class SystemCerts : public RefCountedObject {
  public:
    static SystemCerts* createNewRcObject();  // with a count of 0; null when memory is short

    // ---- Adding what the application gives ----
    bool addCertificate(Certificate* cert, LogBase& log);
    bool addCertDer(const DataBuffer& der, LogBase& log);
    // Where `primary` isn't null, it gets a new holder of the first certificate with a private key, or else of the
    // first.
    bool addPfxSource(const DataBuffer& pfx, const char* password, CertificateHolder** primary, LogBase& log);
    bool addPkcs12(Pkcs12& pkcs12, CertificateHolder** primary, LogBase& log);
    bool addCertVault(CertMgr* vault, LogBase& log);  // false for null, which an empty vault has

    // What a peer or a message has brought. It is found like the others, but displaces none of them and is no own root.
    bool addReceivedCert(Certificate* cert, LogBase& log);
    bool mergeSysCerts(const SystemCerts& other, LogBase& log);  // what was received stays so

    // ---- Finding ----
    // Either name may be null; issuerDN may have its tags or not.
    Certificate* findCertificate(const char* serialHex, const char* issuerCN, const char* issuerDN, LogBase& log) const;
    ZelvaneX509* findX509(const char* serialHex, const char* issuerCN, const char* issuerDN, LogBase& log) const;
    Certificate* findBySubjectKeyId(const char* base64, LogBase& log) const;
    Certificate* findByEmailAddr(const char* address, LogBase& log) const;
    Certificate* findBySubjectOid(const XString& oid, const XString& value, LogBase& log) const;  // on Windows only
    // By the name without tags, also among the roots.
    Certificate* findBySubjectDN2(const XString& subjectDN, LogBase& log);
    ZelvaneX509* findBySubjectDN_x509(const XString& subjectDN, LogBase& log);
    // By key identifier, then by name, also among the roots. No signature is checked. A root has none.
    Certificate* sysCertsFindIssuer(const Certificate& cert, LogBase& log);
    // The key as Certificate::getPrivateKeyAsDER gives it, and the certificate where certDer isn't null.
    bool findPrivateKey(const char* serialHex, const char* issuerCN, const char* issuerDN, DataBuffer& keyDer,
                        DataBuffer* certDer, bool& onToken, LogBase& log) const;
    bool findPrivateKeyBySubjectKeyId(const char* base64, DataBuffer& keyDer, DataBuffer* certDer, bool& onToken,
                                      LogBase& log) const;
    const CertRepository& repository() const { return m_repository; }

    // ---- Chains and roots ----
    // Appends holders of `start` and its issuers, as far as they are found. False for a wrong signature, a loop, or
    // more than 32 certificates.
    bool buildCertChain(Certificate& start, bool includeRoot, bool skipSignatureCheck, ExtPtrArray& chain,
                        bool& reachedRoot, LogBase& log);
    // Whether a certificate with that subject and that key is among the activated roots, among those of the system
    // while they are trusted, or was given to this repository by the application.
    bool isOwnRoot(const ZelvaneX509& x509, LogBase& log) const;
    bool addFromTrustedRootsBySubjectDN_noTags(const char* subjectDN, LogBase& log);
    static void checkLoadSystemCaCerts();

    void logInMemoryRepository(LogBase& log) const { m_repository.logCertRepository(log); }

  private:
    friend class WindowsCertStores;
    SystemCerts() = default;
    ~SystemCerts() override;
    bool addDer(const DataBuffer& der, CertRepository::Origin origin, LogBase& log);
    Certificate* findHeldIssuer(const Certificate& cert, CertRepository::Origin& origin, LogBase& log) const;

    CertRepository m_repository;
    mutable WindowsCertStores* m_windowsStores = nullptr;  // null on other systems
};
