#pragma once

#include "core/base/ClsBase.h"
#include "pdf/document/PdfPageTree.h"
#include "pdf/signing/PdfSignatures.h"
#include "pki/cms/_clsCades.h"
#include "pki/store/SystemCertsHolder.h"

class ClsBinData;
class ClsCert;
class ClsDateTime;
class ClsHttp;
class ClsPrivateKey;
class ClsStringArray;
class ClsStringBuilder;
class PdfOutput;
class PdfSigningOptions;

// The PDF object: one document, whose signatures it verifies, and which it signs.
//
// - Signing writes a new file and leaves the loaded document as it is: who wants a second signature loads that file.
// - Certificates, passwords, the HTTP object and the picture outlast loads. A load that fails leaves no document.
// - Signatures count from 0; pages from 0 as an index, and from 1 as a number.
class ClsPdf : public ClsBase, public _clsCades, public SystemCertsHolder {
  public:
    ClsPdf() { m_signingCerts.m_ownsObjects = true; }
    static ClsPdf* createNewCls();

    // ---- Loading ----
    bool LoadFile(const XString& path);
    bool LoadBd(ClsBinData& data);
    void get_LoadOwnerPassword(XString& out) const;
    void put_LoadOwnerPassword(const XString& password);
    void get_LoadUserPassword(XString& out) const;
    void put_LoadUserPassword(const XString& password);
    int get_NumPages();
    int get_I() const { return m_i; }
    void put_I(int i) { m_i = i; }

    // ---- Signatures. What tells of the signer needs VerifySignature first. ----
    int get_NumSignatures() const { return m_numSignatures; }
    bool VerifySignature(int index, ClsJsonObject& out);
    bool GetSignerCert(int index, ClsCert& out);
    bool HasSignatureSigningTime(int index);
    bool GetSignatureSigningTime(int index, ClsDateTime& out);
    bool GetSigningReason(int index, XString& out);
    bool GetSignerName(int index, XString& out);
    bool GetSignaturesJson(ClsJsonObject& out);
    bool GetUnsignedSigFields(ClsJsonObject& out);
    bool GetDss(ClsJsonObject& out);

    // ---- Signing ----
    bool SetSigningCert(ClsCert& cert);
    bool SetSigningCert2(ClsCert& cert, ClsPrivateKey& key);
    bool AddSigningCert(ClsCert& cert);
    void SetHttpObj(ClsHttp& http);
    bool SetSignatureJpeg(ClsBinData& jpeg);
    bool SignPdf(ClsJsonObject& options, const XString& outPath, ProgressEvent* progress);

    // ---- Objects and structure ----
    bool GetObjectJson(int objNum, int genNum, ClsJsonObject& out);
    bool GetObjectType(int objNum, int genNum, XString& out);
    bool GetStreamData(int objNum, int genNum, ClsBinData& out);
    bool GetObjectInfo(const XString& key, XString& out);  // has nothing to tell
    bool GetPdfInfo(const XString& key, XString& out);
    bool ToJsonSb(ClsStringBuilder& out);
    // With one cross-reference section. The options aren't read.
    bool WriteOptimized(ClsJsonObject& options, const XString& path);
    bool WriteOptimizedBd(ClsJsonObject& options, ClsBinData& out);

    // ---- Pages ----
    bool AddJpgToPageResources(int pageIndex, const XString& jpgPath);  // only the image is kept for writing
    // Nothing hands them a page's content yet, so they succeed without text.
    bool GetPageContents(int pageIndex, XString& out);
    bool ExtractPageTextSa(int pageNum, ClsStringArray& out);

  private:
    void forgetDocument();
    bool examineFirstPage();
    bool finishLoad(bool loaded);
    _clsLastSignerCerts* signersOf(int index);
    bool getSignatureText(const char* method, int index, const char* key, XString& out);
    bool addSigningCert(ClsCert& cert, LogBase& log);
    bool signPdf(const PdfSigningOptions& options, const XString& outPath, ProgressEvent* progress);
    bool findPageToSign(const PdfSigningOptions& options, _zvPdfPage& page);
    PdfObject objectOrLog(int objNum, int genNum);
    bool writeReport(const XString& key, StringBuffer& out);
    bool writeOptimized(PdfOutput& out);
    bool addJpg(int pageIndex, const XString& jpgPath);
    bool getPageContentsDb(int pageIndex, DataBuffer& out);

    _zvPdf m_pdf;
    PdfPageTree m_pages{m_pdf};
    PdfSignatures m_signatures{m_pdf};
    ExtPtrArray m_signingCerts;  // of CertificateHolder
    DataBuffer m_signatureJpeg;
    std::atomic<int> m_numSignatures{0}, m_i{0};  // read without the lock
};
