#include "zelvane/ZvUtf16Base.h"

#include "api/frame/Wrapper.h"
#include "core/base/ClsBase.h"
#include "zelvane/ZvString.h"

ZvUtf16Base::~ZvUtf16Base() = default;

const uint16_t* ZvUtf16Base::resultOf(TextGetter getter) {
    ZvString* slot = nextResult();
    if (slot) (this->*getter)(*slot);
    return resultText(*this, slot);
}

const uint16_t* ZvUtf16Base::lastErrorText() { return resultOf(&ZvHandle::LastErrorText); }
const uint16_t* ZvUtf16Base::lastErrorXml() { return resultOf(&ZvHandle::LastErrorXml); }
const uint16_t* ZvUtf16Base::lastErrorHtml() { return resultOf(&ZvHandle::LastErrorHtml); }
const uint16_t* ZvUtf16Base::debugLogFilePath() { return resultOf(&ZvHandle::get_DebugLogFilePath); }
const uint16_t* ZvUtf16Base::version() { return resultOf(&ZvHandle::get_Version); }

void ZvUtf16Base::put_DebugLogFilePath(const uint16_t* path) { setDebugLogFilePath(TextArg(path)); }
bool ZvUtf16Base::SaveLastError(const uint16_t* path) const { return saveLastError(TextArg(path)); }

void ZvUtf16Base::setLastErrorProgrammingLanguage(int language) { ClsBase::m_progLang = language; }
