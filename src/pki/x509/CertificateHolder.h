#pragma once

#include "core/base/NonRefCountedObj.h"
#include "core/buffers/DataBuffer.h"

class Certificate;
class ExtPtrArray;
class LogBase;
class MsCertificate;
class SystemCerts;
class ZelvaneX509;

// One reference to a Certificate, for lists that own their elements; or the bytes of one, which are parsed when it is
// first asked for. It has no lock: it belongs to the owner of its list.
//
// The create… operations give a holder that is the caller's, or null. Repositories may be null.
class CertificateHolder : public NonRefCountedObj {
  public:
    CertificateHolder() = default;
    ~CertificateHolder() override;

    // ---- Of what is parsed already, which they share ----
    static CertificateHolder* createFromCert(Certificate* cert, LogBase& log);
    static CertificateHolder* createFromZelvaneX509(ZelvaneX509* x509, LogBase& log);
    static Certificate* newCertFromX509_refcount1(ZelvaneX509* x509);  // the caller's, without a holder

    // ---- Parsed later: whether the bytes are a certificate shows in getCertPtr. keyInfo is ignored. ----
    static CertificateHolder* createFromDer(const unsigned char* data, unsigned int n);
    static CertificateHolder* createFromBase64(const char* text, unsigned int n, SystemCerts* repository);
    static CertificateHolder* createFromBinary(const unsigned char* data, unsigned int n, SystemCerts* repository);

    // ---- Parsed at once ----
    static CertificateHolder* createFromPem(const char* text, SystemCerts* repository, LogBase& log);
    static CertificateHolder* createFromFile(const char* path, SystemCerts* repository, LogBase& log);
    static CertificateHolder* createFromBinaryDetectFmt(const DataBuffer& data, SystemCerts* repository, LogBase& log);

    // Lent. Null when there is none, or when the bytes weren't one.
    Certificate* getCertPtr(LogBase& log);
    void setCert(Certificate* cert);  // null is ignored
    CertificateHolder* cloneCertHolder() const;
    void clearDeposits();

    // ---- Lists of holders ----
    static bool appendNewCertHolder(Certificate* cert, ExtPtrArray& holders, LogBase& log);
    static Certificate* getNthCert(const ExtPtrArray& holders, int index, LogBase& log);  // lent
    static bool copyCertHolders(const ExtPtrArray& from, ExtPtrArray& to);                // appends

  private:
    enum Form { kNothing, kBase64, kUnknownFormat, kDer };

    static CertificateHolder* deposit(Form form, const void* data, unsigned int n, SystemCerts* repository);
    Certificate* parseDeposit(LogBase& log) const;

    Certificate* m_cert = nullptr;  // one reference
    Form m_form = kNothing;
    DataBuffer m_deposit;
    SystemCerts* m_repository = nullptr;  // one reference, while there is a deposit
};
