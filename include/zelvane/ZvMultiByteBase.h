#pragma once

#include "zelvane/ZvHandle.h"

// The base of the classes with char texts: UTF-8 while Utf8 is set, else in the process's ANSI code page. Utf8 starts
// as ZvSettings::m_utf8 says. A null text counts as empty.
class ZV_API ZvMultiByteBase : public ZvHandle {
  public:
    ~ZvMultiByteBase() override;

    bool get_Utf8() const { return m_utf8; }
    void put_Utf8(bool utf8);

    const char* lastErrorText();
    const char* lastErrorXml();
    const char* lastErrorHtml();
    const char* debugLogFilePath();
    void put_DebugLogFilePath(const char* path);
    const char* version();
    bool SaveLastError(const char* path) const;  // writes LastErrorXml to a file
    // For bindings: the number of the language that calls. 13 turns four-byte UTF-8 off for the whole process.
    void setLastErrorProgrammingLanguage(int language);

  protected:
    explicit ZvMultiByteBase(ClsBase* impl);

    // An empty string for the next text to return, wiped when it goes. Null when memory is short.
    ZvString* nextResult();
    const char* rtnMbString(const ZvString* text) const;

  private:
    using TextGetter = void (ZvHandle::*)(ZvString&) const;
    const char* resultOf(TextGetter getter);

    bool m_utf8;
};
