#pragma once

#include "pdf/appearance/PdfGlyphs.h"
#include "pdf/document/_zvPdf.h"
#include "pdf/syntax/PdfSyntax.h"

// The fonts that a text needs when it has more than ASCII characters: Helvetica, as often as it takes to give each
// letter a code. Every one has ASCII, too. In content streams they are /T1_0, /T1_1 and so on.
class PdfTextFonts {
  public:
    // Enters a text. The characters that no font has are appended to `missing`, with their numbers.
    bool add(PdfText utf8, StringBuffer& missing);
    bool areNeeded() const { return m_isNeeded; }

    // Queues them as updates, and appends their names and references.
    bool create(_zvPdf& doc, PdfSyntax& resources, LogBase& log) const;
    // Appends the operators that show a line of what was entered. /T1_0 is selected before it and after it.
    void showLine(const StringBuffer& utf8, double fontSize, PdfSyntax& out) const;

  private:
    class Line;
    static constexpr uint32_t kFirstCode = 128, kCodesPerFont = 128;

    bool enter(uint32_t letter);
    bool enterParts(uint32_t letter);  // itself, or what it is put together from
    uint32_t indexOf(uint32_t letter) const;
    bool createFont(_zvPdf& doc, uint32_t font, PdfId descriptor, PdfId& id, LogBase& log) const;

    PdfList<uint16_t> m_letters;  // beyond ASCII, in the order of their codes
    bool m_isNeeded = false;
};
