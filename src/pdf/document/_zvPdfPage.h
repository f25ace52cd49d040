#pragma once

#include "core/containers/_zvParamSet.h"
#include "pdf/syntax/_zvPdfIndirectObj.h"

class _zvPdfCmap;

// One page, with what signatures and text extraction want to know of it.
class _zvPdfPage : public ZelvaneObject {
  public:
    void clear();
    bool takePage(_zvPdf& doc, const PdfObject& page, LogBase& log);
    const PdfObject& pageObject() const { return m_pageObj; }

    // The crop box, or else the media box, its own or inherited; US Letter when it has neither.
    PdfRect getCropBox(_zvPdf& doc, LogBase& log) const;

    // ---- The signature widgets on it. Corners are the top left ones of a box beside a visible widget. ----
    PdfObject findExistingSigAnnotation(_zvPdf& doc, LogBase& log) const;              // the first
    bool findUnderSigLocation(_zvPdf& doc, double& x, double& y, LogBase& log) const;  // under the lowest
    bool findAfterSigLocation(_zvPdf& doc, double& x, double& y, LogBase& log) const;  // behind the rightmost

    // ---- Fonts, by their names in its own resources ----
    PdfObject getNamedFont(_zvPdf& doc, const char* name, LogBase& log) const;
    // The font's map, if it is among those of the document, which keeps it.
    _zvPdfCmap* loadCMap(_zvPdf& doc, const char* fontName, LogBase& log);
    // Whether all of them can be read. Verbose logs show them.
    bool examinePageFonts(_zvPdf& doc, LogBase& log) const;

  private:
    template <class Visit>
    void forEachSigAnnotation(_zvPdf& doc, LogBase& log, Visit visit) const;
    template <class Measure>
    bool findFurthestWidget(_zvPdf& doc, Measure measure, PdfRect& furthest, LogBase& log) const;

    PdfObject m_pageObj;
    _zvPdfDict m_fonts;
    _zvParamSet m_cmapKeys;  // by the font's name, the key among the document's maps
};
