#pragma once

#include <cstddef>
#include <string_view>

// A start or end tag in a text that ends with a zero byte, taken apart as browsers do it: what is decided by it also
// holds for whoever shows the page. Reading takes time for the bytes up to end() only.
class MarkupTag {
  public:
    static bool beginsAt(const char* p);  // "<" and a letter, or "</" and a letter
    explicit MarkupTag(const char* start);

    // False when the text ends inside it, or a "<" comes outside quotes: end() is there then.
    bool isWhole() const { return m_isWhole; }
    const char* begin() const { return m_begin; }
    const char* end() const { return m_end; }
    bool isEndTag() const { return m_begin[1] == '/'; }
    std::string_view name() const { return m_name; }
    bool is(const char* lowerCaseName) const;

    struct Attribute {
        std::string_view name;
        std::string_view value;  // without its quotes
        const char* end;
    };
    bool nextAttribute(Attribute& out);

  private:
    const char* const m_begin;
    std::string_view m_name;
    const char* m_next;
    const char* m_end;
    bool m_isWhole;
};

// One of the pictures in the text of a srcset attribute: "a.png 1x, b.png 2x".
struct SrcsetCandidate {
    explicit SrcsetCandidate(const char* text);

    const char* url;
    size_t size;  // of the URL; 0 when there is none any more
    const char* next;
};

// Looks for what ends an element or a comment, in any case, and remembers when there is none any more.
class CloserSearch {
  public:
    explicit CloserSearch(const char* text) : m_text(text) {}
    const char* find(const char* from);    // where it begins; or null
    const char* behind(const char* from);  // behind its ">"; or null

  private:
    const char* const m_text;
    bool m_isExhausted = false;
};
