#pragma once

#include <cstdlib>
#include <cstring>

#include "core/strings/StringBuffer.h"

// A text for objects of which there are very many: it takes the room of a pointer and its own bytes. To change it, take
// a copy, and set it anew. Setting is false when memory is short, and keeps the old text then.
class CompactText {
  public:
    CompactText() = default;
    ~CompactText() { free(m_text); }
    CompactText(const CompactText&) = delete;
    CompactText& operator=(const CompactText&) = delete;

    const char* getString() const { return m_text ? m_text : ""; }
    unsigned int getSize() const { return m_text ? static_cast<unsigned int>(strlen(m_text)) : 0; }
    bool isEmpty() const { return !m_text; }

    bool setN(const char* text, size_t size) {
        char* const copy = size ? static_cast<char*>(malloc(size + 1)) : nullptr;
        if (size && !copy) return false;
        if (copy) memcpy(copy, text, size);
        if (copy) copy[size] = 0;
        free(m_text);
        m_text = copy;
        return true;
    }
    bool set(const StringBuffer& text) { return !text.isIncomplete() && setN(text.getString(), text.getSize()); }
    bool set(const CompactText& other) { return setN(other.getString(), other.getSize()); }
    void clear() { setN(nullptr, 0); }

  private:
    char* m_text = nullptr;
};
