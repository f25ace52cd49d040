#pragma once

#include "pdf/document/_zvPdf.h"

// A document's form, as far as a signature needs it: the list of fields, and a font for appearances with an ASCII text.
// What it makes and changes is queued as updates; the catalog is the caller's to queue.
class PdfAcroForm {
  public:
    enum Visibility { kVisible, kInvisible };

    PdfAcroForm(_zvPdf& doc, _zvPdfDict& catalog, LogBase& log) : m_doc(doc), m_catalog(catalog), m_log(log) {}

    // Lists a new field, in a new form if there is none. With `onlyFields` a form that is there gets nothing else, as
    // its signatures want it.
    bool addOrUpdateAcroformForSig(PdfId field, Visibility visibility, bool onlyFields);
    // One of the form's, or a new one. The form doesn't change.
    bool getAcroformFontRefForSig(PdfId& font);

  private:
    bool create(PdfText token, int failureCode, PdfId& id);
    bool createHelv(PdfText encoding, PdfId& font);
    bool createFontAndEncoding(PdfId& font, PdfId& encoding);
    bool createAddN0(PdfId& blank);
    bool isValidN0(const PdfObject& object);

    void keepAppearancesShown(_zvPdfDict& form, bool onlyFields);
    bool fillNewForm(_zvPdfDict& form, Visibility visibility);
    bool updateForm(_zvPdfDict& form, Visibility visibility);
    bool getOrEmpty(const _zvPdfDict& parent, const char* key, _zvPdfDict& out);
    bool updateFonts(_zvPdfDict& resources);
    bool createWithDocEncoding(_zvPdfDict& resources, PdfId& font);
    bool updateBlankForm(_zvPdfDict& resources);
    bool addField(_zvPdfDict& form, PdfId field);

    _zvPdf& m_doc;
    _zvPdfDict& m_catalog;
    LogBase& m_log;
    PdfId m_font;  // 0 before the form has one
    bool m_resourcesChanged = false;
};
