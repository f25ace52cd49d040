#pragma once

#include "mime/header/MimeText.h"

class LogBase;

// Reads the parameters of a Content-Type or Content-Disposition value, one after the other. White space counts only
// inside quotes and file names.
class ParameterReader {
  public:
    explicit ParameterReader(mimetext::Text parameters) : m_rest(parameters) {}

    // Both replace their arguments.
    bool next(StringBuffer& name, StringBuffer& value);
    void readUpTo(char stop, StringBuffer& out);  // and past it

  private:
    void readQuoted(StringBuffer& out);
    void readBareFilename(StringBuffer& out);

    mimetext::Text m_rest;
};

// The value of one parameter that comes in the form of RFC 2231: name*=, or name*0*=, name*1*= and so on.
class ExtendedValue {
  public:
    explicit ExtendedValue(const char* parameter) : m_parameter(parameter) {}

    const char* parameter() const { return m_parameter.data(); }
    // False for a parameter of another name.
    bool take(mimetext::Text name, const StringBuffer& value);
    // Replaces `out`, which may hold the plain form, by this one in UTF-8, unless that is damaged. The plain form is
    // the same again, for older readers.
    void replacePlain(StringBuffer& out, LogBase& log) const;

  private:
    const mimetext::Text m_parameter;
    StringBuffer m_encoded;
};
