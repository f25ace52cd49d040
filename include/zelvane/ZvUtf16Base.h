#pragma once

#include "zelvane/ZvHandle.h"

// The base of the classes whose names end in U: their texts are UTF-16 (see ZvText.h). A null text counts as empty.
// What a member hands back through out replaces what was there, unless its lines say that it appends.
class ZV_API ZvUtf16Base : public ZvHandle {
  public:
    ~ZvUtf16Base() override;

    const uint16_t* lastErrorText();
    const uint16_t* lastErrorXml();
    const uint16_t* lastErrorHtml();
    const uint16_t* debugLogFilePath();
    void put_DebugLogFilePath(const uint16_t* path);
    const uint16_t* version();
    // Writes LastErrorXml to a file.
    bool SaveLastError(const uint16_t* path) const;
    // For bindings: the number of the language that calls.
    void setLastErrorProgrammingLanguage(int language);

  protected:
    using ZvHandle::ZvHandle;

  private:
    using TextGetter = void (ZvHandle::*)(ZvString&) const;
    const uint16_t* resultOf(TextGetter getter);
};
