// Loading, verifying and signing.

#include "pdf/ClsPdf.h"

#include <new>
#include <optional>

#include "core/base/_clsOwner.h"
#include "core/base/MethodCall.h"
#include "http/client/ClsHttp.h"
#include "objects/ClsBinData.h"
#include "objects/ClsDateTime.h"
#include "pdf/document/_zvPdfPage.h"
#include "pdf/signing/_zvPdfDss.h"
#include "pdf/signing/PdfRevocation.h"
#include "pdf/signing/PdfSigner.h"
#include "pki/cert/ClsCert.h"
#include "pki/cms/_clsLastSignerCerts.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"

ClsPdf* ClsPdf::createNewCls() { return new (std::nothrow) ClsPdf; }

// ---- Loading ----

void ClsPdf::forgetDocument() {
    m_numSignatures = 0;
    m_signatures.clearFoundSignatures();
    m_pages.clear();
    m_pdf.clearPdf();
}

bool ClsPdf::examineFirstPage() {
    const PdfObject object = m_pages.getPageObject(0, m_log);
    _zvPdfPage page;
    if (!object || !page.takePage(m_pdf, object, m_log)) return failWith(m_log, "Failed to get 1st page object.");
    if (!page.examinePageFonts(m_pdf, m_log)) m_log.LogInfo("examinePageFonts returned false.");
    return true;
}

bool ClsPdf::finishLoad(bool loaded) {
    if (loaded && (m_signatures.findSignatures(m_log) || failWith(m_log, "findSignatures returned false."))) {
        m_numSignatures = m_signatures.numSignatures();
        return true;
    }
    forgetDocument();
    return false;
}

bool ClsPdf::LoadFile(const XString& path) {
    MethodCall call(*this, "LoadFile");
    m_log.LogDataX("path", path);
    forgetDocument();
    const bool loaded = m_pdf.initFromFile(path.getUtf8(), m_log) || failWith(m_log, "initFromFile returned false.");
    return call.ends(finishLoad(loaded && examineFirstPage()));
}

bool ClsPdf::LoadBd(ClsBinData& data) {
    MethodCall call(*this, "LoadBd");
    forgetDocument();
    return call.ends(finishLoad(m_pdf.initFromBuffer(data.m_data, m_log)));
}

void ClsPdf::get_LoadOwnerPassword(XString& out) const {
    CritSecExitor lock(this);
    emptiedSecret(out).append(m_pdf.m_inputEncrypt.m_ownerPassword);
}

void ClsPdf::put_LoadOwnerPassword(const XString& password) {
    CritSecExitor lock(this);
    m_pdf.m_inputEncrypt.m_ownerPassword.setString(secret(password).getUtf8());
}

void ClsPdf::get_LoadUserPassword(XString& out) const {
    CritSecExitor lock(this);
    emptiedSecret(out).append(m_pdf.m_inputEncrypt.m_userPassword);
}

void ClsPdf::put_LoadUserPassword(const XString& password) {
    CritSecExitor lock(this);
    m_pdf.m_inputEncrypt.m_userPassword.setString(secret(password).getUtf8());
}

int ClsPdf::get_NumPages() {
    const PropertyRead read(*this);
    LogNull quiet;
    m_pages.walkPageTree(0, quiet);
    return m_pages.isWalked() ? static_cast<int>(m_pages.size()) : 0;
}

// ---- Signatures ----

bool ClsPdf::VerifySignature(int index, ClsJsonObject& out) {
    MethodCall call(*this, "VerifySignature");
    m_log.clearLastJsonData();
    out.clear(m_log);
    StringBuffer dictionary, findings, text;
    SystemCerts* repository = getSystemCertsPtr();
    const bool valid = repository ? m_signatures.verifySignature(index, dictionary, *repository, m_log)
                                  : failWith(m_log, "No sysCerts or no lastSignerCerts.");
    if (valid && !m_signatures.coversAll(index))
        m_log.LogData("warning",
                      "The PDF has been added to after this signature, which covers the earlier revision only.");
    m_log.emitLastJsonData(findings);
    findings.trim2();
    text.append3("{\"validated\":", valid ? "true" : "false", ",\"signatureDictionary\":");
    text.append(dictionary.getSize() ? dictionary.getString() : "null");
    const bool hasFindings = findings.containsChar('"');
    if (hasFindings)
        text.append2(",", findings.getString() + 1);  // behind its "{"
    else
        text.append("}");
    out.load(text.getString(), text.getSize(), m_log);
    return call.ends(valid);
}

_clsLastSignerCerts* ClsPdf::signersOf(int index) {
    if (index < 0 || index >= m_signatures.numSignatures()) {
        m_log.LogError("Index out of range.");
        m_log.LogDataLong("signatureIndex", index);
        m_log.LogDataLong("numSignatures", m_signatures.numSignatures());
        return nullptr;
    }
    if (!m_signatures.signersOf(index)) m_log.LogError("No last signer certs object found.");
    if (!m_signatures.hasVerified(index))
        m_log.LogData("cause", "The signer is known once VerifySignature has succeeded.");
    return m_signatures.signersOf(index);
}

bool ClsPdf::GetSignerCert(int index, ClsCert& out) {
    MethodCall call(*this, "GetSignerCert");
    _clsLastSignerCerts* signers = signersOf(index);
    return call.ends(signers && signers->getSignerCert2(0, out, m_log));
}

bool ClsPdf::HasSignatureSigningTime(int index) {
    MethodCall call(*this, "HasSignatureSigningTime");
    const _clsLastSignerCerts* signers = signersOf(index);
    return signers && signers->hasSignatureSigningTime(0, m_log);
}

bool ClsPdf::GetSignatureSigningTime(int index, ClsDateTime& out) {
    MethodCall call(*this, "GetSignatureSigningTime");
    const _clsLastSignerCerts* signers = signersOf(index);
    ZelvaneSysTime time;
    const bool found = signers && signers->getSignatureSigningTime(0, time, m_log);
    if (found) out.setFromZelvaneSysTime(time);
    return call.ends(found);
}

bool ClsPdf::getSignatureText(const char* method, int index, const char* key, XString& out) {
    MethodCall call(*this, method);
    StringBuffer& text = emptiedText(out);
    return call.ends(m_pdf.hasKey(m_log) && m_signatures.getSignatureDictString(index, key, text, m_log));
}

bool ClsPdf::GetSigningReason(int index, XString& out) {
    return getSignatureText("GetSigningReason", index, "/Reason", out);
}
bool ClsPdf::GetSignerName(int index, XString& out) { return getSignatureText("GetSignerName", index, "/Name", out); }

bool ClsPdf::GetSignaturesJson(ClsJsonObject& out) {
    MethodCall call(*this, "GetSignaturesJson");
    out.clear(m_log);
    StringBuffer text;
    return call.ends(m_pdf.hasKey(m_log) && m_signatures.getSignaturesJson(text, m_log) &&
                     out.load(text.getString(), text.getSize(), m_log));
}

bool ClsPdf::GetUnsignedSigFields(ClsJsonObject& out) {
    MethodCall call(*this, "GetUnsignedSigFields");
    out.clear(m_log);
    return call.ends(m_pdf.hasKey(m_log) && m_signatures.getUnsignedSigFields(out, m_log));
}

static bool isLoaded(const _zvPdf& pdf, LogBase& log) {
    return !pdf.image().empty() || failWith(log, "No PDF has been loaded.");
}

bool ClsPdf::GetDss(ClsJsonObject& out) {
    MethodCall call(*this, "GetDss");
    out.clear(m_log);
    StringBuffer text;
    return call.ends(isLoaded(m_pdf, m_log) && m_pdf.hasKey(m_log) && _zvPdfDss::getDssJson(m_pdf, text, m_log) &&
                     out.load(text.getString(), text.getSize(), m_log));
}

// ---- Signing ----

bool ClsPdf::addSigningCert(ClsCert& cert, LogBase& log) {
    LogContextExitor context(log, "addSigningCert");
    CritSecExitor lock(&cert);
    mergeSysCerts(cert, log);
    Certificate* signer = cert.getCertificateDoNotDelete();
    if (!signer) return failWith(log, "No certificate");
    XString text;
    if (signer->getSubjectDN(text, log)) log.LogDataX("SubjectDN", text);
    if (signer->getSerialNumber(text, log)) log.LogDataX("SerialNumber", text);
    if (!signer->hasPrivateKey(log)) log.LogError("Certificate may not have a private key.");
    return CertificateHolder::appendNewCertHolder(signer, m_signingCerts, log);
}

bool ClsPdf::SetSigningCert(ClsCert& cert) {
    MethodCall call(*this, "SetSigningCert");
    m_signingCerts.removeAllObjects();
    return call.ends(addSigningCert(cert, m_log));
}

bool ClsPdf::SetSigningCert2(ClsCert& cert, ClsPrivateKey& key) {
    MethodCall call(*this, "SetSigningCert2");
    m_signingCerts.removeAllObjects();
    return call.ends(cert.setPrivateKey(key, m_log) && addSigningCert(cert, m_log));
}

bool ClsPdf::AddSigningCert(ClsCert& cert) {
    MethodCall call(*this, "AddSigningCert");
    return call.ends(addSigningCert(cert, m_log));
}

void ClsPdf::SetHttpObj(ClsHttp& http) {
    MethodCall call(*this, "SetHttpObj");
    setTsaHttpObj(http);
}

bool ClsPdf::SetSignatureJpeg(ClsBinData& jpeg) {
    MethodCall call(*this, "SetSignatureJpeg");
    m_signatureJpeg.clear();
    return call.ends(m_signatureJpeg.append(jpeg.m_data));
}

bool ClsPdf::SignPdf(ClsJsonObject& options, const XString& outPath, ProgressEvent* progress) {
    MethodCall call(*this, "SignPdf");
    m_ocspResponses.removeAllObjects();
    m_crls.removeAllObjects();
    m_ocspCerts.removeAllObjects();
    m_progressEvent = progress;
    const bool ok = signPdf(PdfSigningOptions(options), outPath, progress);
    m_progressEvent = nullptr;
    return call.ends(ok);
}

bool ClsPdf::signPdf(const PdfSigningOptions& options, const XString& outPath, ProgressEvent* progress) {
    SystemCerts* repository = getSystemCertsPtr();
    if (!repository) return failWith(m_log, "Internal error: No syscerts");
    if (!isLoaded(m_pdf, m_log)) return false;
    _zvPdfPage page;
    if (!options.areReadable(m_log) || !findPageToSign(options, page)) return false;

    _clsOwner http;
    std::optional<PdfRevocation> revocation;
    if (options.isOn("ltvOcsp")) {
        http.m_object = referenceTsaHttp();
        if (!http.m_object) http.m_object = ClsHttp::createNewCls();
        if (!http.m_object) return pdfParseError(51198, m_log);
        revocation.emplace(static_cast<ClsHttp&>(*http.m_object), *repository, m_log, progress);
        if (!revocation->collectForSigners(m_signingCerts, *this)) return false;
    }
    const PdfSigner::Job job{m_pdf, m_signatures,    options,
                             page,  m_signatureJpeg, m_signingCerts,
                             *this, *repository,     revocation ? &*revocation : nullptr};
    PdfOutput signedFile;
    return PdfSigner(job, m_log).signPdf(signedFile) && signedFile.saveToFile(outPath.getUtf8(), m_log);
}

bool ClsPdf::findPageToSign(const PdfSigningOptions& options, _zvPdfPage& page) {
    if (options.fillsField()) {
        const PdfSignatures::UnsignedField* const field =
            m_signatures.findUnsigned(options.text("unsignedSignatureField"), m_log);
        return field && (m_pdf.getPage(field->page, page, m_log) ||
                         failWith(m_log, "Failed to get PDF page for unsigned signature field."));
    }
    if (options.text("unsignedSignatureField").getSize())
        m_log.LogData("warning",
                      "The signature has a new field, since appearance.fillUnsignedSignatureField isn't on.");
    const int number = std::max(options.integer("page"), 1);
    m_log.LogDataLong("page", number);
    PdfId id;
    return m_pages.getPageId(number - 1, id, m_log) &&
           (m_pdf.getPage(id, page, m_log) || failWith(m_log, "Failed to get PDF page."));
}
