#pragma once

#include "core/log/LogNull.h"
#include "pdf/syntax/PdfTypes.h"

// A cursor in PDF syntax. It copies nothing: tokens point into the text that it was given.
class PdfScanner {
  public:
    static constexpr int kMaxNesting = 256;

    explicit PdfScanner(PdfText text, size_t at = 0) : m_text(text), m_at(at < text.size() ? at : text.size()) {}

    size_t position() const { return m_at; }
    bool atEnd() const { return m_at == m_text.size(); }
    PdfText rest() const { return m_text.substr(m_at); }
    char peek() const { return atEnd() ? '\0' : m_text[m_at]; }
    // False, at the end, when there aren't that many.
    bool advance(size_t n);

    // ---- Steps. Those that answer false have stayed where they were. ----
    void skipWs();       // and comments
    bool skipWs_Only();  // false when there is none
    bool skip(PdfText keyword);
    bool scanDecimalDigits(uint32_t& value);  // what doesn't fit is UINT32_MAX
    bool scanTwoDecimalNumbers(uint32_t& first, uint32_t& second);
    bool scanReference(PdfId& id);
    void skipStreamLineEnd();

    // One whole value. After a failure the cursor is as far as it has looked.
    bool parseDirectObject(PdfText& token, LogBase& log);

    // ---- About tokens ----
    static PdfKind kindOf(PdfText token);
    static bool readReference(PdfText token, PdfId& id) { return PdfScanner(token).scanReference(id); }
    static int64_t integerOf(PdfText token);  // at its start; 0 without one
    static double numberOf(PdfText token);
    static bool isWhiteSpace(char c) { return c == ' ' || c == '\n' || c == '\r' || c == '\t' || c == '\f' || !c; }
    static bool endsName(char c);

  private:
    bool skipValue(int depth, LogBase& log);
    bool skipElements(PdfText closing, int depth, int code, LogBase& log);
    bool skipLiteralString(LogBase& log);
    void skipNumber();

    PdfText m_text;
    size_t m_at;
};

// The elements of an array's token, or in turn the keys and values of a dictionary's.
class PdfElements {
  public:
    explicit PdfElements(PdfText token) : m_scanner(token, beginsWith(token, "<<") ? 2 : 1) {}

    // False at the end, and at what is no value.
    bool next(PdfText& element);
    // In a dictionary's token, where the first value of that key lies.
    static PdfText findValue(PdfText dictionary, PdfText key);

  private:
    PdfScanner m_scanner;
    LogNull m_quiet;
};
