#pragma once

#include "core/strings/StringBuffer.h"

// The lines "name: value" that may stand under a heading such as "Bag Attributes" before a PEM block.
class PemAttributeLines {
  public:
    // The text begins with the heading. The lines end at the block, or earlier at a section of another kind. False when
    // the first line is more than the heading, or no block follows.
    bool open(const char* text, const char* heading);
    // Both trimmed. Lines without a colon are passed over.
    bool next(StringBuffer& name, StringBuffer& value);

    const StringBuffer& text() const { return m_text; }
    const StringBuffer& line() const { return m_line; }  // the one that next() has read

    // Appends a name that somebody else chose, with "_" for whatever could begin a line or a block of its own.
    static bool appendHarmless(const char* text, StringBuffer& out);

  private:
    StringBuffer m_text;
    StringBuffer m_line;
    unsigned int m_position = 0;
};
