#pragma once

#include "core/containers/ExtPtrArraySb.h"
#include "pdf/appearance/PdfTextFonts.h"
#include "pdf/syntax/PdfSyntax.h"

class Certificate;
class ZelvaneSysTime;
struct PdfIcon;

// What a visible signature shows, in two layers: n0 has the picture, n2 the lines of text. Fill in the fields, then
// call doTextSubstitutions, doN2Calcs and the generators in this order. Lengths are in points.
class _zvPdfN2 {
  public:
    enum FontKind { kArial, kMyriadPro };  // whose widths count
    enum Placement { kLeft, kRight, kCenter };

    _zvPdfN2() { m_textTemplates.m_ownsObjects = m_textLines.m_ownsObjects = true; }

    // Replaces keywords such as "cert_cn" and "current_dt". Lines with characters that no font has are left out, with a
    // warning.
    bool doTextSubstitutions(const ZelvaneSysTime& time, const Certificate& cert, LogBase& log);
    // Fits the box to the text, or the text into the box, which may come out smaller than it was given.
    void doN2Calcs();
    // They append.
    void generateN0Ops(PdfSyntax& out) const;
    void generateN2Ops(PdfSyntax& out, LogBase& log) const;

    bool m_sizeAuto = true;  // else both width and height are given
    double m_bboxWidth = 0, m_bboxHeight = 0;
    double m_fontSize = 12;
    FontKind m_fontKind = kArial;
    ExtPtrArraySb m_textTemplates;  // UTF-8

    bool m_hasImage = false;
    const PdfIcon* m_icon = nullptr;  // null: the image /Im0
    Placement m_imagePlacement = kLeft;
    int m_imageOpacity = 100;  // below 100 it takes the state /GS0
    uint32_t m_imagePixelWidth = 0, m_imagePixelHeight = 0;

    PdfTextFonts m_fonts;  // for text that isn't ASCII; any other may have any font as /T1_0

  private:
    bool addLines(StringBuffer text, StringBuffer& missing);
    double calcLongestTextWidth(double fontSize) const;
    double heightOfText(double fontSize) const;
    double imageWidthFor(double height) const;
    void fitBoxToText();
    void fitTextToBox();
    double bboxWidthCalc(double fontSize, double height);
    void generateImageOps(PdfSyntax& out) const;

    ExtPtrArraySb m_textLines;
    double m_imageWidth = 0, m_textX = 0, m_textWidth = 0;
};
