#pragma once

#include "pdf/syntax/PdfTypes.h"

class StringBuffer;

// Text that is put together from pieces, each written as PDF wants it:
//
//     dict.addOrUpdateKeyValue("/AP", PdfSyntax("<</N ", form->id(), ">>"));
//
// When memory has been short it reads as empty, which no dictionary takes for a value.
class PdfSyntax {
  public:
    struct Decimal {  // cut toward zero
        double value;
        int decimals = 2;
    };
    struct Literal {  // in parentheses, with the escapes that are needed
        PdfText bytes;
    };
    struct Hex {  // digits alone
        PdfText bytes;
        bool lowerCase = false;
    };
    struct TextString {  // a literal string: ASCII, or else UTF-16 with its mark
        const StringBuffer& utf8;
    };
    struct Name {  // with one "/" in front, whether the text has it or not, and with "#" escapes
        const StringBuffer& utf8;
    };

    template <class... Pieces>
    explicit PdfSyntax(const Pieces&... pieces) {
        add(pieces...);
    }
    template <class... Pieces>
    PdfSyntax& add(const Pieces&... pieces) {
        (put(pieces), ...);
        return *this;
    }

    bool isComplete() const { return !m_bytes.isIncomplete(); }
    PdfText text() const { return isComplete() ? textOf(m_bytes) : PdfText(); }
    operator PdfText() const { return text(); }
    bool appendTo(StringBuffer& out) const;
    bool appendTo(DataBuffer& out) const { return isComplete() ? out.append(m_bytes) : out.fail(); }

  private:
    void put(PdfText text) { appendText(m_bytes, text); }
    void put(const char* text) { m_bytes.appendStr(text); }
    void put(char c) { m_bytes.appendChar(static_cast<unsigned char>(c)); }
    void put(const StringBuffer& text) { m_bytes.append(text); }
    void put(const PdfSyntax& other) { other.isComplete() ? m_bytes.append(other.m_bytes) : m_bytes.fail(); }
    void put(int number);
    void put(uint32_t number);
    void put(PdfId id) { add(id.objNum, ' ', id.genNum, " R"); }
    void put(const Decimal& number);
    void put(const Literal& string);
    void put(const Hex& digits);
    void put(const TextString& string);
    void put(const Name& name);

    DataBuffer m_bytes;
};
