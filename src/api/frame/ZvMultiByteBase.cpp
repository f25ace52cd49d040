/*
 * Turns the ZvString results of ZvHandle into bare pointers, char for ZvMultiByteBase and wchar_t
 * for ZvWideCharBase. Each resultOf takes the next slot of the ring, lets the getter fill it and
 * returns the slot's own buffer, so the caller frees nothing and must copy what it wants to keep.
 * The char side chooses between UTF-8 and ANSI by m_utf8, for arguments and results alike.
 */
#include "zelvane/ZvMultiByteBase.h"

#include "api/frame/TextArgs.h"
#include "core/base/ClsBase.h"
#include "core/strings/chars/CStrings.h"
#include "core/text/_zvUtf.h"
#include "zelvane/ZvSettings.h"
#include "zelvane/ZvString.h"
#include "zelvane/ZvWideCharBase.h"

// Numbers of calling languages that have something of their own.
static constexpr int kLanguageModifiedUtf8 = 13;
static constexpr int kLanguageUtf8 = 15;

// Read when an object is constructed, so a later change of language or setting doesn't reach
// objects that exist already.
bool isUtf8Default() {
    return ClsBase::m_progLang == kLanguageModifiedUtf8 || ClsBase::m_progLang == kLanguageUtf8 || ZvSettings::m_utf8;
}

// A path that is valid UTF-8 counts as UTF-8 even if the object is set to ANSI: the bytes C3 A9
// are read as one character, while a lone E9 isn't valid and stays ANSI.
PathArg::PathArg(const char* path, bool utf8)
    : CharArg(path, utf8 || _zvUtf::isValidUtf8(reinterpret_cast<const unsigned char*>(path), zvStrLen(path))) {}

// Both variables are shared by the whole process. Language 13 switches g_allow_4byte_utf8 off, and
// choosing another language afterwards doesn't switch it on again here.
static void setLanguage(int language) {
    ClsBase::m_progLang = language;
    if (language == kLanguageModifiedUtf8) g_allow_4byte_utf8 = false;
}

// ---- char ----

ZvMultiByteBase::ZvMultiByteBase(ClsBase* impl) : ZvHandle(impl), m_utf8(isUtf8Default()) {}
ZvMultiByteBase::~ZvMultiByteBase() = default;

void ZvMultiByteBase::put_Utf8(bool utf8) {
    if (isIntact()) m_utf8 = utf8;
}

// The mark is set on every use of a slot, so a change that a caller made to it doesn't last into
// the next result.
ZvString* ZvMultiByteBase::nextResult() {
    ZvString* slot = isIntact() ? ZvHandle::nextResult() : nullptr;
    if (slot) slot->put_SecureClear(true);
    return slot;
}

// Null for a text that there is no memory for in that form.
template <class Char>
static const Char* wholeOrNull(const ZvString& text, const Char* form) {
    // An empty form of a text that isn't empty is a failed conversion: for "abc" it gives null,
    // while for an empty text the empty string is the right answer.
    return form && (*form || text.isEmpty()) ? form : nullptr;
}

const char* ZvMultiByteBase::rtnMbString(const ZvString* text) const {
    return text ? wholeOrNull(*text, m_utf8 ? text->getUtf8() : text->getAnsi()) : nullptr;
}

// The literal is needed because nextResult gives no slot for an object that isn't intact.
const char* ZvMultiByteBase::resultOf(TextGetter getter) {
    if (!isIntact()) return "Not a valid Zelvane object.";
    ZvString* slot = nextResult();
    if (slot) (this->*getter)(*slot);
    return rtnMbString(slot);
}

const char* ZvMultiByteBase::lastErrorText() { return resultOf(&ZvHandle::LastErrorText); }
const char* ZvMultiByteBase::lastErrorXml() { return resultOf(&ZvHandle::LastErrorXml); }
const char* ZvMultiByteBase::lastErrorHtml() { return resultOf(&ZvHandle::LastErrorHtml); }
const char* ZvMultiByteBase::debugLogFilePath() { return resultOf(&ZvHandle::get_DebugLogFilePath); }
const char* ZvMultiByteBase::version() { return resultOf(&ZvHandle::get_Version); }

void ZvMultiByteBase::put_DebugLogFilePath(const char* path) { setDebugLogFilePath(CharArg(path, m_utf8)); }
bool ZvMultiByteBase::SaveLastError(const char* path) const { return saveLastError(CharArg(path, m_utf8)); }
void ZvMultiByteBase::setLastErrorProgrammingLanguage(int language) { setLanguage(language); }

// ---- wchar_t ----

ZvWideCharBase::~ZvWideCharBase() = default;

const wchar_t* ZvWideCharBase::rtnWideString(const ZvString* text) {
    return text ? wholeOrNull(*text, text->getUnicode()) : nullptr;
}

// Has no isIntact test of its own; the error text getters write the message into the slot instead.
const wchar_t* ZvWideCharBase::resultOf(TextGetter getter) {
    ZvString* slot = nextResult();
    if (slot) (this->*getter)(*slot);
    return rtnWideString(slot);
}

const wchar_t* ZvWideCharBase::lastErrorText() { return resultOf(&ZvHandle::LastErrorText); }
const wchar_t* ZvWideCharBase::lastErrorXml() { return resultOf(&ZvHandle::LastErrorXml); }
const wchar_t* ZvWideCharBase::lastErrorHtml() { return resultOf(&ZvHandle::LastErrorHtml); }
const wchar_t* ZvWideCharBase::debugLogFilePath() { return resultOf(&ZvHandle::get_DebugLogFilePath); }
const wchar_t* ZvWideCharBase::version() { return resultOf(&ZvHandle::get_Version); }

void ZvWideCharBase::put_DebugLogFilePath(const wchar_t* path) { setDebugLogFilePath(WideArg(path)); }
bool ZvWideCharBase::SaveLastError(const wchar_t* path) const { return saveLastError(WideArg(path)); }
void ZvWideCharBase::setLastErrorProgrammingLanguage(int language) { setLanguage(language); }
