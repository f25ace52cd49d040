#pragma once

#include "core/strings/StringBuffer.h"

class DataBuffer;
class LogBase;

// The cursor with which hand-written parsers walk a text, of which it has its own copy. The text ends at its first zero
// byte; nothing reads or moves past that end.
//
// Captures append to `out` what stands before the byte that they look for, and leave the cursor on that byte; without
// one, they take the rest. Seeks leave the cursor alone when they find nothing.
class ParseEngine {
  public:
    ParseEngine() = default;
    explicit ParseEngine(const char* s) { setString(s); }
    explicit ParseEngine(const DataBuffer& data);
    ParseEngine(const char* path, bool& ok, LogBase* log);  // the contents of a file
    virtual ~ParseEngine() = default;

    ParseEngine(const ParseEngine&) = delete;
    ParseEngine& operator=(const ParseEngine&) = delete;

    void setString(const char* s);
    void setStringSb(const StringBuffer& sb);
    bool peAppend(const char* s);
    bool appendN(const char* p, unsigned int n);
    StringBuffer* getBuffer() { return &m_text; }  // for direct edits; stays the engine's
    void eliminateChar(char c);                    // from the cursor on

    // ---- At the cursor ----
    // The rest of the text, valid until the text changes.
    const char* current() const {
        return m_text.getString() + (m_cursor < m_text.getSize() ? m_cursor : m_text.getSize());
    }
    unsigned int position() const { return m_cursor; }
    bool atEnd() const { return *current() == 0; }
    char consumeOneChar();  // 0 at the end
    bool captureChar(StringBuffer& out);
    bool captureInteger(int& value);  // digits only, no sign
    // True when c comes before the end and before each of the stops.
    bool lookaheadForChar(char c, const char* stops) const;

    // ---- Skips ----
    void skipChars(const char* set);
    void skipUntil(const char* set);
    void skipUntilChar(char c);
    int skipUntilNotChar(char c);  // answers how many
    void skipUntilNotChar4(char a, char b, char c, char d);
    bool skipUntilChar2(char stop, char fail);  // false when it ends on `fail`
    // From inside a pair of parentheses to the one that closes it; false when there is none.
    bool skipUntilCloseParen();

    // ---- Captures ----
    void captureToNextChar(char c, StringBuffer& out);
    int captureToNext(const char* set, StringBuffer& out);  // answers how many
    // The set has that many bytes.
    void captureToNext2(const char* set, StringBuffer& out) { captureToNextOf(set, 2, out); }
    void captureToNext4(const char* set, StringBuffer& out) { captureToNextOf(set, 4, out); }
    void captureToNext5(const char* set, StringBuffer& out) { captureToNextOf(set, 5, out); }
    void captureToNext7(const char* set, StringBuffer& out) { captureToNextOf(set, 7, out); }
    // A backslash right before a byte of the set protects it; backslashes stay in the capture.
    void captureToNextSkipBackslash(const char* set, StringBuffer& out);
    // A backslash protects the byte after it, which may be another backslash.
    void captureToNextUnescapedChar(char c, StringBuffer& out);
    // Skips c between single or double quotes. When that leaves none, quotes don't count.
    void captureToNextUnquotedChar(char c, StringBuffer& out);
    // The same for the end of an HTML tag, whose text may be in ISO-2022-JP.
    void captureToEndOfHtmlTag(char c, StringBuffer& out);

    // ---- Seeks, without regard to case unless exact ----
    bool seek(const char* s);
    bool seekAndSkip(const char* s);
    bool seekAndSkipExact(const char* s);
    bool seekAndCopy(const char* s, StringBuffer& out);  // copies the match, too
    // Copies through the byte that closes `depth` open pairs; false, with the rest copied, when there is none.
    bool seekAndCopyToClosing(char open, char close, int depth, StringBuffer& out);

  private:
    void advance(size_t n) { m_cursor = static_cast<unsigned int>(current() - m_text.getString() + n); }
    void captureTo(const char* end, StringBuffer& out);
    void captureToNextOf(const char* set, unsigned int n, StringBuffer& out);

    StringBuffer m_text;
    unsigned int m_cursor = 0;
    int m_unclosedTags = 0;  // tags whose quotes didn't end
};
