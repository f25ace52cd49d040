#pragma once

#include <type_traits>

#include "core/strings/XString.h"

// Text arguments of exported members, converted for one call. Null is empty text.
class TextArgument : public XString {
  public:
    // False when it didn't fit into memory: the call would take it for a shorter text.
    bool isWhole() const { return m_isWhole; }

  protected:
    // In the form that nearly all calls want.
    void take(bool isSet) { m_isWhole = isSet && (getUtf8(), getUtf8Ready()); }

  private:
    bool m_isWhole = false;
};

template <class Arg>
bool isWholeArgument(const Arg& arg) {
    if constexpr (std::is_base_of_v<TextArgument, Arg>)
        return arg.isWhole();
    else
        return true;
}

template <class... Args>
bool areWhole(const Args&... args) {
    return (isWholeArgument(args) && ...);
}

class TextArg : public TextArgument {  // UTF-16
  public:
    explicit TextArg(const uint16_t* text) { take(setFromUtf16_xe(reinterpret_cast<const unsigned char*>(text))); }
};

class CharArg : public TextArgument {  // UTF-8, or the process's ANSI code page
  public:
    CharArg(const char* text, bool utf8) { take(setFromDual(text, utf8)); }
};

class PathArg : public CharArg {  // what is valid UTF-8 is meant so
  public:
    PathArg(const char* path, bool utf8);
};

class WideArg : public TextArgument {
  public:
    explicit WideArg(const wchar_t* text) { take(setFromWideStr(text)); }
};

// What new objects with char texts take them for: UTF-8, or else ANSI.
bool isUtf8Default();
