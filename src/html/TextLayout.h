#pragma once

#include "core/strings/StringBuffer.h"

// Lays out the plain text of an HTML document: lines with CR LF that wrap at a margin. Programs read the result, so its
// oddities stay, such as the character beyond the margin in a word that is too long. Addresses are never cut.
//
// Running text joins the last line, which is then wrapped as a whole.
class TextLayout {
  public:
    explicit TextLayout(int margin) : m_margin(margin) {}  // 0 or less: no wrapping

    StringBuffer& text() { return m_out; }
    bool isComplete() const { return m_isComplete && !m_out.isIncomplete(); }

    // White space shrinks to one blank; each "&nbsp;" gives one more.
    enum class Join { kAfterBlank, kDirectly };
    void writeRunning(const StringBuffer& text, unsigned int indent, Join join, bool wraps = true);
    // It has lines of its own; the line end that its text may begin with doesn't count.
    void beginPreformatted();
    void writePreformatted(const StringBuffer& text, unsigned int indent);

    void ensureLineEnd();
    void ensureBlankLine();
    void breakLine();
    // Also takes all white space from both ends of the whole text.
    void trimAndBreakLine();
    void drawRule(unsigned int indent);

  private:
    bool endsWith(const char* end) const;
    void newLine();
    void dropAtEnd(const char* characters);
    void tidy(const StringBuffer& text, Join join);
    void wrap(unsigned int indent);
    bool endsInAddress() const;
    void settle(unsigned int from);

    const int m_margin;
    StringBuffer m_out;
    StringBuffer m_piece;  // what is being written
    bool m_isComplete = true;
    enum { kRunning, kNewPreformatted, kPreformatted } m_last = kRunning;

    // Wrapping the last line again wouldn't change its beginning, so only the rest is taken back.
    unsigned int m_lineStart = 0;
    unsigned int m_textStart = 0;  // behind the indentation
    unsigned int m_settled = 0;    // at m_lineStart when nothing is
    unsigned int m_column = 0;     // at m_settled
    unsigned int m_wholeEnd = 0;   // no break before it; 0 when the line has no such part
};
