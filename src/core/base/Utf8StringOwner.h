#pragma once

class StringBuffer;

// Frees a text, allocated with new[], at the end of a scope. Set m_text to null to take it back.
class Utf8StringOwner {
  public:
    Utf8StringOwner() = default;
    virtual ~Utf8StringOwner() { clear(); }

    Utf8StringOwner(const Utf8StringOwner&) = delete;
    Utf8StringOwner& operator=(const Utf8StringOwner&) = delete;

    // Leaves `text` empty.
    void takeUtf8String(StringBuffer& text);
    void copyUtf8String(const StringBuffer& text);
    void clear() {
        delete[] m_text;
        m_text = nullptr;
    }

    char* m_text = nullptr;
};
