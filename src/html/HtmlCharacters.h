#pragma once

#include <cstddef>

class StringBuffer;

// The characters of HTML text, in UTF-8, on their way into XML.

// Whether the text is well-formed, and has only characters that XML allows.
bool isXmlText(const char* text, size_t size);
// Appends it without the others; U+FFFD stands for what is ill-formed.
bool appendAsXmlText(const char* text, size_t size, StringBuffer& out);
// Replaces `out` by a lower-case name that XML allows: empty when nothing is left, and behind an "A" when its first
// character can't begin one.
bool makeXmlName(const char* name, size_t size, StringBuffer& out);

// Decodes character references, each once. Those to characters that XML forbids vanish; unknown ones stay.
struct HtmlReferences {
    enum Set {
        kXmlNames,     // the five of XML
        kOfAttribute,  // those, and numbers
        kOfText,       // most names of HTML 4, but not "nbsp"; numbers, also without their ";"
        kAll           // all names of HTML 4, and numbers
    };
    Set set = kOfText;
    const char* nbsp = nullptr;  // what stands for "&nbsp;" in kOfText; with null it stays
    char ampersand = '&';  // what a reference to "&" gives: another byte keeps a later pass from decoding it again

    // Appends. It reads text[size], too: that has to be a zero byte, or any other that can't go on with a reference.
    bool decode(const char* text, size_t size, StringBuffer& out) const;
};
