#pragma once

#include "core/strings/StringBuffer.h"

class XString;

// The first character of a text, as the delimiter of fields in UTF-8 text. What splits fields takes a single byte; for
// a character of several, a byte that no UTF-8 text holds stands in while the fields are handled.
class FieldDelimiter {
  public:
    explicit FieldDelimiter(const XString& text);
    explicit FieldDelimiter(char c) { m_character.appendChar(c); }

    const char* text() const { return m_character.getString(); }
    const StringBuffer& character() const { return m_character; }
    char byte() const { return isPlain() ? m_character.charAt(0) : kStandIn; }  // 0 without a delimiter
    bool isPlain() const { return m_character.getSize() <= 1; }
    // In a text that is about to be split; and back, in what came of it. They do nothing to a plain one.
    void mask(StringBuffer& text) const {
        if (!isPlain()) replaceByStandIn(text);
    }
    void unmask(StringBuffer& text) const {
        if (!isPlain()) replaceStandIn(text);
    }

  private:
    static constexpr char kStandIn = '\xFF';

    void replaceByStandIn(StringBuffer& text) const;
    void replaceStandIn(StringBuffer& text) const;

    StringBuffer m_character;
};
