#pragma once

#include "pdf/syntax/PdfScanner.h"

// The operands that wait for their operator. They point into the content stream.
class PdfArgStack {
  public:
    // The token at the cursor, up to white space, a parenthesis or a bracket.
    bool consumeArg(PdfScanner& scanner, LogBase& log);
    void clear() { m_idx = 0; }
    int stackSize() const { return m_idx; }
    PdfText argAt(int i) const { return i >= 0 && i < m_idx ? m_args[i] : PdfText(); }
    float floatArgAt(int i) const { return static_cast<float>(PdfScanner::numberOf(argAt(i))); }
    void logOpWithArgs(const char* op, LogBase& log) const;

  private:
    static constexpr int kMostArgs = 12;
    PdfText m_args[kMostArgs];
    int m_idx = 0;
};

// Where and how text is shown, as far as it tells lines and paragraphs apart.
struct PdfTextState {
    enum Element { kScaleX = 0, kScaleY = 3, kX = 4, kY = 5 };

    bool setMatrix(const PdfArgStack& args);  // false without six operands
    void moveToStartOfNextLine(float tx, float ty);

    float m_charSpacing = 0, m_wordSpacing = 0, m_horizScaling = 100, m_fontSize = 0, m_leading = 0;
    float m_tm[6] = {};
    // Since text was last shown.
    int m_tmChanges = 0, m_lineMoves = 0;
};
