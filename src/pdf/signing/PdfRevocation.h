#pragma once

class _clsCades;
class Certificate;
class ClsHttp;
class DataBuffer;
class ExtPtrArray;
class ExtPtrArrayRc;
class LogBase;
class ProgressEvent;
class SystemCerts;

// Fetches what shows later that certificates weren't revoked when a document was signed.
class PdfRevocation {
  public:
    PdfRevocation(ClsHttp& http, SystemCerts& repository, LogBase& log, ProgressEvent* progress)
        : m_http(http), m_repository(repository), m_log(log), m_progress(progress) {}

    // For the CertificateHolders that are about to sign, into the lists of the CMS options: each one's OCSP reply, and
    // the CRL that covers its issuer. False unless all that name a responder are called good.
    bool collectForSigners(const ExtPtrArray& signers, _clsCades& out);

    // True when the responder calls it good. `responderCerts` may be null.
    bool fetchGoodOcspReply(Certificate& cert, const char* url, DataBuffer& reply, ExtPtrArrayRc* responderCerts);

  private:
    void collectCrl(Certificate& signer, ExtPtrArray& crls);
    bool collectOcspReply(Certificate& signer, _clsCades& out);

    ClsHttp& m_http;
    SystemCerts& m_repository;
    LogBase& m_log;
    ProgressEvent* const m_progress;
};
