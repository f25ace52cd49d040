#pragma once

#include "core/strings/StringBuffer.h"

class XString;

// The bytes that stand for a password in formats that don't name a character set. Our files have always had those of
// the ANSI code page, which drops the characters that it lacks; other programs write UTF-8.
class PasswordBytes {
  public:
    explicit PasswordBytes(const XString& password);

    // ANSI when nothing is lost by it, else UTF-8. Null when memory was short.
    const char* forWriting() const { return forReading(m_ansiIsExact ? 0 : 1); }
    // What to try, in order from 0: ANSI, then UTF-8 if that differs. Null after the last.
    const char* forReading(int attempt) const;

  private:
    StringBuffer m_ansi, m_utf8;
    bool m_ansiIsExact;
};
