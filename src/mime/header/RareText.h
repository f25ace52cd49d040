#pragma once

#include <new>

#include "core/base/Lasting.h"
#include "core/strings/StringBuffer.h"

// A text that most objects of its owner's kind lack. Until it is set it takes the room of a pointer.
class RareText {
  public:
    RareText() = default;
    ~RareText() { delete m_text; }
    RareText(const RareText&) = delete;
    RareText& operator=(const RareText&) = delete;

    operator const StringBuffer&() const { return m_text ? *m_text : lasting<StringBuffer, RareText>(); }
    const char* getString() const { return m_text ? m_text->getString() : ""; }
    unsigned int getSize() const { return m_text ? m_text->getSize() : 0; }
    bool equalsIgnoreCase(const char* text) const {
        return static_cast<const StringBuffer&>(*this).equalsIgnoreCase(text);
    }
    bool containsSubstring(const char* text) const { return m_text && m_text->containsSubstring(text); }

    bool setString(const StringBuffer& text) {  // false when memory is short
        if (!m_text && text.getSize()) m_text = new (std::nothrow) StringBuffer;
        return m_text ? m_text->setString(text) : text.getSize() == 0;
    }
    void weakClear() {
        if (m_text) m_text->weakClear();
    }

  private:
    StringBuffer* m_text = nullptr;
};
