#pragma once

#include "zelvane/ZvHandle.h"

// The base of the classes with wchar_t texts. A null text counts as empty.
class ZV_API ZvWideCharBase : public ZvHandle {
  public:
    ~ZvWideCharBase() override;

    const wchar_t* lastErrorText();
    const wchar_t* lastErrorXml();
    const wchar_t* lastErrorHtml();
    const wchar_t* debugLogFilePath();
    void put_DebugLogFilePath(const wchar_t* path);
    const wchar_t* version();
    bool SaveLastError(const wchar_t* path) const;  // writes LastErrorXml to a file
    // For bindings: the number of the language that calls. 13 turns four-byte UTF-8 off for the whole process.
    void setLastErrorProgrammingLanguage(int language);

  protected:
    using ZvHandle::ZvHandle;
    static const wchar_t* rtnWideString(const ZvString* text);

  private:
    using TextGetter = void (ZvHandle::*)(ZvString&) const;
    const wchar_t* resultOf(TextGetter getter);
};
