#pragma once

#include "core/time/ZelvaneSysTime.h"
#include "pdf/document/PdfOutput.h"
#include "pdf/signing/PdfSignatures.h"
#include "pdf/signing/PdfSigningOptions.h"
#include "pdf/syntax/PdfSyntax.h"

class _clsCades;
class _zvDataSource;
class Certificate;
class PdfRevocation;

// Signs a document once. It writes the document with room for the signature, signs all but that room, and fills it in.
//
// A document that may have a signature gets an incremental update, and so does one that can't be read whole; any other
// is written anew. The loaded document stays as it is, whatever the result.
class PdfSigner {
  public:
    // All that it refers to must outlive the signer.
    struct Job {
        _zvPdf& doc;
        PdfSignatures& signatures;
        const PdfSigningOptions& options;
        const _zvPdfPage& page;
        const DataBuffer& jpeg;          // for the appearance; may be empty
        const ExtPtrArray& signerCerts;  // of CertificateHolder
        _clsCades& cades;                // its signed attributes become the options
        SystemCerts& repository;
        PdfRevocation* revocation;  // null for no revocation data
    };

    PdfSigner(const Job& job, LogBase& log)
        : m_job(job), m_doc(job.doc), m_options(job.options), m_mayBeSigned(job.signatures.mayBeSigned()), m_log(log) {}

    // After a failure the output is of no use.
    bool signPdf(PdfOutput& out);

  private:
    enum Stamp { kAsOptionsSay, kWithoutTimeStamp };

    bool prepareCatalog();
    bool signPdf_updateMetadata(const _zvPdfDict& catalog);
    void raiseVersion();
    bool updateInfo();

    bool reserveRoom(const Certificate& signer);
    bool needsFixedRoom(const Certificate& signer) const;
    bool makeSignatureDictionary(const Certificate& signer);
    StringBuffer subFilter() const;
    bool isCades() const;
    void addBuildProperties(_zvPdfDict& signature);
    void addAttestation();
    bool addCertification();
    bool addReferences(const _zvPdfDict& lock);

    _zvPdf::XrefType xrefType() const;
    bool writeDocument(PdfOutput& out, PdfOutput::Position& signatureAt);
    bool fillSignature(PdfOutput& out, PdfOutput::Position signatureAt);
    bool chooseAttributes(Stamp stamp);
    bool doSigning(_zvDataSource& data, Stamp stamp, DataBuffer& cms, LogBase& log);

    const Job m_job;
    _zvPdf& m_doc;
    const PdfSigningOptions& m_options;
    const bool m_mayBeSigned;
    LogBase& m_log;

    ZelvaneSysTime m_signingTime;
    StringBuffer m_signingDate;  // as PDF writes it
    PdfOwnedObject m_catalog, m_signature;
    PdfSyntax m_references;  // what the signature wants to stay as it is
    _zvPdfDict* m_catalogDict = nullptr;
    bool m_writesCatalog = false;
    bool m_isDated = true;  // unless it has metadata without the time of the last change
    uint32_t m_room = 0;    // the bytes of CMS that fit
};
