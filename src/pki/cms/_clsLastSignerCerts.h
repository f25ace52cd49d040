#pragma once

#include "core/containers/ExtPtrArraySb.h"

class Certificate;
class ClsCert;
class ClsCertChain;
class LogBase;
class Pkcs7;
class SystemCerts;
class ZelvaneSysTime;

// Who signed what was verified last: the signers' certificates, the time that each claims, and the certificates of the
// authority that stamped it. After a failure it has the signers that were found. A base of objects that verify, whose
// lock covers it.
class _clsLastSignerCerts {
  public:
    _clsLastSignerCerts();
    virtual ~_clsLastSignerCerts() = default;

    void clearLastSigningCertInfo(LogBase& log);
    void setLastSigningCertInfo(const Pkcs7& verified, LogBase& log);
    // The list of holders, emptied, for another verifier to fill. Its signers claim no time.
    ExtPtrArray& signersFoundElsewhere() {
        forgetSigners();
        return m_signerCerts;
    }
    bool setOnlySigner(Certificate& signer, LogBase& log);  // of a bare signature, which has no time

    int get_NumSignerCerts() const { return m_signerCerts.getSize(); }
    int get_NumTimestampTokenCerts() const { return m_tsaCerts.getSize(); }
    // They stay the record's; null when there is none.
    Certificate* getSignerCertificate(int index, LogBase& log);
    Certificate* getTimestampCertificate(int index, LogBase& log);

    // New objects, the caller's; null when there is none. The chain need not reach a root.
    ClsCert* getSignerCert(int index, LogBase& log);
    ClsCertChain* getSignerCertChain(int index, SystemCerts& repository, LogBase& log);
    bool getSignerCert2(int index, ClsCert& out, LogBase& log);

    // Only a UTCTime counts. Without one, `out` is the present time.
    bool hasSignatureSigningTime(int index, LogBase& log) const;
    bool getSignatureSigningTime(int index, ZelvaneSysTime& out, LogBase& log) const;

  private:
    void forgetSigners();
    Certificate* signerOrLog(int index, LogBase& log);
    const char* signingTimeOrLog(int index, LogBase& log) const;

    ExtPtrArray m_signerCerts;     // of CertificateHolder
    ExtPtrArraySb m_signingTimes;  // one for each of them, empty when the signer claims none
    ExtPtrArray m_tsaCerts;        // of CertificateHolder
};
