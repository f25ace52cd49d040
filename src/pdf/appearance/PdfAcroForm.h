#pragma once

#include "pdf/document/_zvPdf.h"

class _zvPdfN2;

// A document's form, as far as a signature needs it: the list of fields, and a font for the appearance, which has the
// code page of its text. What it makes and changes is queued as updates; the catalog is the caller's to queue.
class PdfAcroForm {
  public:
    enum Visibility { kVisible, kInvisible };

    PdfAcroForm(_zvPdf& doc, _zvPdfDict& catalog, const _zvPdfN2& appearance, LogBase& log)
        : m_doc(doc), m_catalog(catalog), m_appearance(appearance), m_log(log) {}

    // Lists a new field, in a new form if there is none.
    bool addOrUpdateAcroformForSig(PdfId field, Visibility visibility, PdfId& font);
    // For a field that is listed already. The form doesn't change.
    bool getAcroformFontRefForSig(PdfId& font);

  private:
    bool create(PdfText token, int failureCode, PdfId& id);
    bool createDocEncoding(PdfId& encoding);
    bool createHelv(PdfText encoding, PdfId& font);
    bool createFontAndEncoding(PdfId& font, PdfId& encoding);
    bool createAddN0(PdfId& blank);
    bool isValidN0(const PdfObject& object);

    bool fillNewForm(_zvPdfDict& form, Visibility visibility, PdfId& font);
    bool updateForm(_zvPdfDict& form, Visibility visibility, PdfId& font);
    bool getOrEmpty(const _zvPdfDict& parent, const char* key, _zvPdfDict& out);
    bool updateFonts(_zvPdfDict& resources, PdfId& font);
    bool createWithDocEncoding(_zvPdfDict& resources, PdfId& font);
    bool updateBlankForm(_zvPdfDict& resources);
    bool addField(_zvPdfDict& form, PdfId field);

    _zvPdf& m_doc;
    _zvPdfDict& m_catalog;
    const _zvPdfN2& m_appearance;
    LogBase& m_log;
    bool m_resourcesChanged = false;
};
