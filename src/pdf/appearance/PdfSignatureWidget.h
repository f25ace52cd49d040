#pragma once

#include "pdf/appearance/_zvPdfN2.h"
#include "pdf/appearance/PdfAcroForm.h"
#include "pdf/appearance/PdfImages.h"
#include "pdf/document/_zvPdfPage.h"

class PdfSignatures;
class PdfSigningOptions;

// The field of a new signature: a widget that is added to a page, or an unsigned field that is filled, with its place
// and its appearance, which is upright as the page is shown. All that it makes and changes is queued as updates, but
// for the catalog. In a document that has signatures a field that is filled keeps its place, and all else that they
// cover.
class PdfSignatureWidget {
  public:
    // All that it refers to must outlive the widget.
    struct Job {
        _zvPdf& doc;
        PdfSignatures& signatures;
        bool mayBeSigned;
        const PdfSigningOptions& options;
        const _zvPdfPage& page;
        const DataBuffer& jpeg;
        _zvPdfDict& catalog;  // a copy
        PdfId signature;
        const Certificate& signer;
        const ZelvaneSysTime& time;
    };

    PdfSignatureWidget(const Job& job, LogBase& log);
    bool addVisualSignature();
    const _zvPdfDict& lock() const { return m_lock; }  // the fields that the signature locks; empty for none

  private:
    // ---- The field ----
    bool makeWidget();
    bool addToPage();
    StringBuffer chooseLabel() const;
    void setEntries();
    void setLock(const PdfSyntax& name);
    bool makeInvisible();
    bool addToForm(PdfAcroForm& form, PdfAcroForm::Visibility visibility);
    void setDefaultAppearance();

    // ---- Its place and its appearance ----
    bool makeVisible();
    bool readTextLines();
    bool readImage();
    void readPlace();
    void readSize();
    double leftEdge() const;
    double topEdge() const;
    void setRect();
    bool chooseFonts(PdfAcroForm& form, PdfSyntax& fonts);
    bool addAppearance(const PdfSyntax& fonts);
    PdfOwnedObject newLayer(const PdfSyntax& operators, const PdfSyntax& resources);
    PdfOwnedObject newFrame(PdfText operators, const PdfSyntax& forms, PdfText more = "");

    const Job m_job;
    _zvPdf& m_doc;
    const PdfSigningOptions& m_options;
    LogBase& m_log;
    const bool m_fills, m_staysInPlace;
    bool m_isInvisible;

    PdfOwnedObject m_widget;
    _zvPdfDict* m_dict = nullptr;  // the widget's
    StringBuffer m_fullName;
    _zvPdfDict m_lock;
    _zvPdfN2 m_n2;
    PdfJpegImage m_jpeg;
    PdfPageView m_view;
    PdfRect m_cropBox, m_fieldRect;  // as they are shown
    bool m_hasFieldRect = false;
    double m_frameWidth = 0, m_frameHeight = 0;
    StringBuffer m_x, m_y;  // keywords or numbers
};
