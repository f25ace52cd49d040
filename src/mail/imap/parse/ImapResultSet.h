#pragma once

#include <cstdint>
#include <string_view>

#include "core/buffers/DataBuffer.h"
#include "core/containers/ExtIntArray.h"
#include "core/containers/ExtPtrArray.h"
#include "core/strings/StringBuffer.h"

class LogBase;

// The response to one command, as a list of entries. An entry is a line, or several where literals interrupt it.
//
// The bytes of a literal are a stranger's: they are kept apart from the text, in which only their announcement
// stands, so that nothing that looks at the text can mistake them for the server's words.
class ImapResultSet {
  public:
    ImapResultSet() { m_literals.m_ownsObjects = true; }

    // ---- Filling ----
    void begin(const char* tag);  // empties it
    bool beginEntry() { return m_starts.append(static_cast<int>(m_text.getSize())); }
    bool appendLine(const DataBuffer& line);
    DataBuffer* addLiteral();  // for the bytes that the last line has announced; null when memory is short

    // ---- Reading ----
    int size() const { return m_starts.getSize(); }
    std::string_view entry(int index) const;  // with its CR LF
    // Whose announcement ends there in an entry, or null. Its bytes may be taken over.
    DataBuffer* literalAt(const char* position) const;
    // Appends all of it.
    bool toDataBuffer(DataBuffer& out) const;

    bool isTagged(std::string_view line) const;
    std::string_view statusLine() const;  // empty when it hasn't come
    bool hasStatus(const char* word) const;
    bool isOK(LogBase& log) const;  // logs the status line
    bool hasUntaggedNO() const;

    // The literals are message bodies, which no log and no property shows.
    bool m_hidesLiterals = false;

  private:
    StringBuffer m_tag;
    DataBuffer m_text;
    ExtIntArray m_starts;
    ExtPtrArray m_literals;  // DataBuffers
    ExtIntArray m_literalPlaces;
};

// The number of bytes that follow a line that ends in "{n}", or -1.
int64_t announcedLiteralSize(std::string_view line);
// Whether a line begins with "* " and a word such as OK or BYE. What follows is free text.
bool isUntaggedStatus(std::string_view line);
