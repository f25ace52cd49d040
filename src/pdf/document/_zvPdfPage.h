#pragma once

#include "core/containers/_zvParamSet.h"
#include "pdf/syntax/_zvPdfIndirectObj.h"

class _zvPdfCmap;

// How a page lies before its reader: upright, and cut to its visible part. The lower left corner of that part has the
// same coordinates in both; on a page that isn't turned, everything has.
class PdfPageView {
  public:
    PdfPageView(const PdfRect& visiblePart, int quarterTurns) : m_part(visiblePart), m_quarterTurns(quarterTurns) {}

    int quarterTurns() const { return m_quarterTurns; }  // clockwise, 0 to 3
    PdfRect box() const { return toShown(m_part); }
    PdfRect toShown(const PdfRect& onPage) const { return turn(onPage, 0, m_quarterTurns); }
    PdfRect toPage(const PdfRect& shown) const { return turn(shown, m_quarterTurns, m_quarterTurns ? 4 : 0); }

  private:
    PdfRect turn(PdfRect rect, int from, int to) const;

    PdfRect m_part;
    int m_quarterTurns;
};

// One page, with what signatures and text extraction want to know of it.
class _zvPdfPage : public ZelvaneObject {
  public:
    void clear();
    bool takePage(_zvPdf& doc, const PdfObject& page, LogBase& log);
    const PdfObject& pageObject() const { return m_pageObj; }

    // By its own entries or inherited ones. Without any box it is of the size US Letter.
    PdfPageView getView(_zvPdf& doc, LogBase& log) const;

    // ---- The signature widgets on it. Corners are the top left ones of a box beside a visible widget, as it is shown.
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
    template <class Read>
    bool findInherited(_zvPdf& doc, LogBase& log, Read read) const;
    template <class Visit>
    void forEachSigAnnotation(_zvPdf& doc, LogBase& log, Visit visit) const;
    template <class Measure>
    bool findFurthestWidget(_zvPdf& doc, Measure measure, PdfRect& furthest, LogBase& log) const;

    PdfObject m_pageObj;
    _zvPdfDict m_fonts;
    _zvParamSet m_cmapKeys;  // by the font's name, the key among the document's maps
};
