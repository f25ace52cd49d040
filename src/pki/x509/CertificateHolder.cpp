#include "pki/x509/CertificateHolder.h"

#include <new>

#include "core/base/ClsRef.h"
#include "core/containers/ExtPtrArray.h"
#include "core/strings/chars/CStrings.h"
#include "pki/store/SystemCerts.h"
#include "pki/x509/Certificate.h"

CertificateHolder::~CertificateHolder() {
    clearDeposits();
    if (m_cert) m_cert->decRefCount();
}

// ---- Making ----

CertificateHolder* CertificateHolder::createFromCert(Certificate* cert, LogBase&) {
    const auto reference = ClsRef<Certificate>::sharing(cert);  // takes a new certificate with it when memory is short
    auto* holder = cert ? new (std::nothrow) CertificateHolder : nullptr;
    if (holder) holder->setCert(cert);
    return holder;
}

CertificateHolder* CertificateHolder::createFromZelvaneX509(ZelvaneX509* x509, LogBase& log) {
    return createFromCert(Certificate::createFromZelvaneX509_2(x509), log);
}

Certificate* CertificateHolder::newCertFromX509_refcount1(ZelvaneX509* x509) {
    Certificate* cert = Certificate::createFromZelvaneX509_2(x509);
    if (cert) cert->incRefCount();
    return cert;
}

CertificateHolder* CertificateHolder::createFromPem(const char* text, SystemCerts* repository, LogBase& log) {
    return createFromCert(Certificate::createFromPemCertificate(text, zvStrLen(text), repository, log), log);
}

CertificateHolder* CertificateHolder::createFromFile(const char* path, SystemCerts* repository, LogBase& log) {
    return createFromCert(Certificate::createFromFile2(path, repository, log), log);
}

CertificateHolder* CertificateHolder::createFromBinaryDetectFmt(const DataBuffer& data, SystemCerts* repository,
                                                                LogBase& log) {
    return createFromCert(Certificate::createFromBinaryDetectFmt(data, repository, log), log);
}

// ---- Deposits ----

CertificateHolder* CertificateHolder::deposit(Form form, const void* data, unsigned int n, SystemCerts* repository) {
    auto* holder = new (std::nothrow) CertificateHolder;
    if (!holder) return nullptr;
    holder->m_form = form;
    holder->m_deposit.m_secure = form != kDer;  // text may have a private key
    holder->m_repository = repository;
    if (repository) repository->incRefCount();
    if (holder->m_deposit.append(data, n)) return holder;
    deleteObject(holder);
    return nullptr;
}

CertificateHolder* CertificateHolder::createFromDer(const unsigned char* data, unsigned int n) {
    return deposit(kDer, data, n, nullptr);
}

CertificateHolder* CertificateHolder::createFromBinary(const unsigned char* data, unsigned int n,
                                                       SystemCerts* repository) {
    return deposit(kUnknownFormat, data, n, repository);
}

CertificateHolder* CertificateHolder::createFromBase64(const char* text, unsigned int n, SystemCerts* repository) {
    // XML writes a carriage return so, and its digits would be taken for base64.
    static const char kEscapedReturn[] = "&#13;";
    CertificateHolder* holder = deposit(kBase64, text, n, repository);
    if (holder) holder->m_deposit.replaceAllOccurances(kEscapedReturn, sizeof kEscapedReturn - 1, "", 0);
    return holder;
}

void CertificateHolder::clearDeposits() {
    m_form = kNothing;
    m_deposit.clearWithDeallocate();
    if (m_repository) m_repository->decRefCount();
    m_repository = nullptr;
}

Certificate* CertificateHolder::parseDeposit(LogBase& log) const {
    const unsigned char* data = m_deposit.getData2();
    const unsigned int n = m_deposit.getSize();
    if (m_form == kDer) return Certificate::createFromDer2(data, n, m_repository, log);
    if (m_form == kUnknownFormat) return Certificate::createFromBinary2(data, n, m_repository, log);
    return Certificate::createFromBase64_2(reinterpret_cast<const char*>(data), n, m_repository, log);
}

// ---- The certificate ----

Certificate* CertificateHolder::getCertPtr(LogBase& log) {
    if (m_form != kNothing) {
        setCert(parseDeposit(log));
        clearDeposits();
    }
    return m_cert;
}

void CertificateHolder::setCert(Certificate* cert) {
    if (!cert) return;
    cert->incRefCount();
    clearDeposits();
    if (m_cert) m_cert->decRefCount();
    m_cert = cert;
}

CertificateHolder* CertificateHolder::cloneCertHolder() const {
    CertificateHolder* clone = deposit(m_form, m_deposit.getData2(), m_deposit.getSize(), m_repository);
    if (clone) clone->setCert(m_cert);
    return clone;
}

// ---- Lists ----

static bool appendOrDelete(CertificateHolder* holder, ExtPtrArray& holders) {
    if (holder && holders.appendPtr(holder)) return true;
    ZelvaneObject::deleteObject(holder);
    return false;
}

bool CertificateHolder::appendNewCertHolder(Certificate* cert, ExtPtrArray& holders, LogBase& log) {
    return appendOrDelete(createFromCert(cert, log), holders);
}

Certificate* CertificateHolder::getNthCert(const ExtPtrArray& holders, int index, LogBase& log) {
    auto* holder = static_cast<CertificateHolder*>(holders.elementAt(index));
    return holder ? holder->getCertPtr(log) : nullptr;
}

bool CertificateHolder::copyCertHolders(const ExtPtrArray& from, ExtPtrArray& to) {
    for (int i = 0, n = from.getSize(); i < n; ++i) {
        const auto* holder = static_cast<const CertificateHolder*>(from.elementAt(i));
        if (holder && !appendOrDelete(holder->cloneCertHolder(), to)) return false;
    }
    return true;
}
