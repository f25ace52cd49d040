#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "core/buffers/DataBuffer.h"

class ImapResultSet;
class LogBase;

inline std::string_view viewOf(const DataBuffer& bytes) {
    return {reinterpret_cast<const char*>(bytes.getData2()), bytes.getSize()};
}
std::string_view withoutLineEnd(std::string_view line);
bool sameWord(std::string_view a, std::string_view b);        // in any case
bool parseNumber(std::string_view digits, uint64_t& number);  // nothing else, and at most 18
bool parseId(std::string_view digits, uint32_t& id);

// A string in any of its forms: an atom, a quoted string or a literal.
struct ImapString {
    std::string_view view() const { return literal ? viewOf(*literal) : text; }
    bool moveTo(DataBuffer& out);  // replaces

    std::string text;
    DataBuffer* literal = nullptr;  // in the place of the text; the result set's
    bool isNil = false;             // the text is "NIL" then
};

// Reads one entry of a response from left to right. Each operation first passes over white space. Nothing recurses.
class ImapCursor {
  public:
    ImapCursor(const ImapResultSet& response, int entry);
    explicit ImapCursor(std::string_view line) : m_rest(line) {}  // without literals

    char peek();  // 0 at the end
    // Each of these stays where it is when it finds something else.
    bool take(char c);
    bool takeWord(std::string_view word);
    bool takeId(uint32_t& id);
    bool takeUntagged(std::string_view word);                    // "* WORD"
    bool takeUntagged(uint32_t& number, std::string_view word);  // "* 12 WORD"

    std::string_view readAtom();      // empty when there is none
    std::string_view readItemName();  // such as BODY[HEADER.FIELDS (To)]<0>
    bool readString(ImapString& out);
    bool readText(std::string& out);  // NIL is empty

    bool skipValue();  // a string, or a list with all that is in it
    bool skipRestOfList();
    void logPlace(LogBase& log) const;  // for what can't be read: what stands there

  private:
    std::string_view readUpTo(size_t end);
    bool readQuoted(std::string* out);
    DataBuffer* readLiteral();
    bool skipString();

    std::string_view m_rest;
    const ImapResultSet* m_response = nullptr;
};
