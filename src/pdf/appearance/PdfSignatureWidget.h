#pragma once

#include "pdf/appearance/_zvPdfN2.h"
#include "pdf/appearance/PdfImages.h"

class PdfSignatures;
class PdfSigningOptions;

// The field of a new signature: a widget that is added to a page, or an unsigned field that is filled, with its place
// and its appearance. All that it makes and changes is queued as updates, but for the catalog.
class PdfSignatureWidget {
  public:
    struct Job {
        _zvPdf& doc;
        PdfSignatures& signatures;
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

  private:
    // ---- The field ----
    bool makeWidget();
    bool addToPage();
    StringBuffer chooseLabel() const;
    void setEntries();
    bool makeInvisible();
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
    bool addAppearance(PdfId font);
    PdfOwnedObject newLayer(const PdfSyntax& operators, const PdfSyntax& resources);
    PdfOwnedObject newFrame(PdfText operators, const PdfSyntax& forms);

    const Job& m_job;
    _zvPdf& m_doc;
    const PdfSigningOptions& m_options;
    LogBase& m_log;
    const bool m_fills, m_isInvisible;

    PdfOwnedObject m_widget;
    _zvPdfDict* m_dict = nullptr;  // the widget's
    _zvPdfN2 m_n2;
    PdfJpegImage m_jpeg;
    PdfRect m_cropBox, m_fieldRect;
    bool m_hasFieldRect = false;
    StringBuffer m_x, m_y;  // keywords or numbers
};
