#pragma once

#include "core/strings/StringBuffer.h"

class DataBuffer;

// What the header of a form's part says, in UTF-8; empty where it says nothing.
class FormPart {
  public:
    void parse(const DataBuffer& header, LogBase& log);

    StringBuffer m_contentType;
    StringBuffer m_transferEncoding;
    StringBuffer m_fieldName;
    StringBuffer m_fileName;  // without directories

    // Gives a parameter of a header value such as: form-data; name="a". Replaces out.
    static bool getParameter(const StringBuffer& value, const char* name, StringBuffer& out);
    // Of the bytes of a text that names no charset: UTF-8, the process's ANSI code page, or 1252 if that is UTF-8 too.
    static int codePageOf(const void* bytes, unsigned int n);
    static void makeUtf8(StringBuffer& text, LogBase& log);
    // Keeps what follows the last separator of either kind.
    static void removeDirectory(StringBuffer& path);
};
