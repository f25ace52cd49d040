#pragma once

#include <cstddef>

// A start or end tag where it stands in a text, which must end with a zero byte.
class HtmlTag {
  public:
    // A "<" that begins no tag, comment or declaration is text, as in "a < 5".
    static bool beginsMarkup(const char* p);
    static const char* findMarkup(const char* p);  // the end of the text when there is none

    struct Piece {
        const char* begin = nullptr;
        const char* end = nullptr;
        size_t size() const { return static_cast<size_t>(end - begin); }
    };
    enum Kind { kOpening, kEnd, kSelfClosing };

    // p is on the "<". False when the text ends inside the tag.
    bool read(const char* p);
    const char* end() const { return m_close + 1; }
    Piece name() const { return m_name; }
    Kind kind() const { return m_kind; }

    // One after the other, as they are written; the value without its quotes, and empty when there is none.
    bool nextAttribute(Piece& name, Piece& value);

  private:
    Piece readValue();

    Piece m_name;
    Kind m_kind = kOpening;
    const char* m_next = nullptr;   // attribute
    const char* m_close = nullptr;  // the ">"
};
