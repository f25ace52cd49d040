#pragma once

#include "core/strings/XString.h"

// Text arguments of exported members, converted for one call. Null is empty text.

class TextArg : public XString {  // UTF-16
  public:
    explicit TextArg(const uint16_t* text) { setFromUtf16_xe(reinterpret_cast<const unsigned char*>(text)); }
};

class CharArg : public XString {  // UTF-8, or the process's ANSI code page
  public:
    CharArg(const char* text, bool utf8) { setFromDual(text, utf8); }
};

class WideArg : public XString {
  public:
    explicit WideArg(const wchar_t* text) { setFromWideStr(text); }
};

// What new objects with char texts take them for: UTF-8, or else ANSI.
bool isUtf8Default();
