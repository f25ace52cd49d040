/*
 * The wchar_t counterpart of ZvStringArray over the same ClsStringArray, so both behave alike
 * apart from the type of their texts. Arguments are wrapped in WideArg, which needs no charset
 * flag, and so there is no get_Utf8 in these calls. Results go either into a ZvString of the
 * caller or into a ring slot, from which rtnWideString returns the wide form; that pointer belongs
 * to this object and lasts until its slot is reused.
 */
#include "zelvane/ZvStringArrayW.h"

#include "api/frame/HandleCalls.h"
#include "objects/ClsStringArray.h"
#include "zelvane/ZvTaskW.h"

// Ownership of the new implementation object passes to the base, whose destructor releases it.
ZvStringArrayW::ZvStringArrayW() : ZvWideCharBase(ClsStringArray::createNewCls()) {}
ZvStringArrayW::~ZvStringArrayW() = default;
// Returns null instead of throwing when memory for the object runs out.
ZvStringArrayW* ZvStringArrayW::createNew() { return new (std::nothrow) ZvStringArrayW; }

// ---- Properties ----

int ZvStringArrayW::get_Count() const { return valueOf(*this, &ClsStringArray::get_Count, 0); }
bool ZvStringArrayW::get_Unique() const { return valueOf(*this, &ClsStringArray::get_Unique, false); }
void ZvStringArrayW::put_Unique(bool unique) { putValue(*this, &ClsStringArray::put_Unique, unique); }
bool ZvStringArrayW::get_Trim() const { return valueOf(*this, &ClsStringArray::get_Trim, false); }
void ZvStringArrayW::put_Trim(bool trim) { putValue(*this, &ClsStringArray::put_Trim, trim); }
bool ZvStringArrayW::get_Crlf() const { return valueOf(*this, &ClsStringArray::get_Crlf, false); }
void ZvStringArrayW::put_Crlf(bool crlf) { putValue(*this, &ClsStringArray::put_Crlf, crlf); }

// ---- Adding and removing ----

bool ZvStringArrayW::Append(const wchar_t* text) { return attempt(*this, &ClsStringArray::Append, WideArg(text)); }
void ZvStringArrayW::Prepend(const wchar_t* text) { perform(*this, &ClsStringArray::Prepend, WideArg(text)); }
// The index isn't checked at this level but handed to ClsStringArray.
void ZvStringArrayW::InsertAt(int index, const wchar_t* text) {
    perform(*this, &ClsStringArray::InsertAt, index, WideArg(text));
}
void ZvStringArrayW::ReplaceAt(int index, const wchar_t* text) {
    perform(*this, &ClsStringArray::ReplaceAt, index, WideArg(text));
}
void ZvStringArrayW::Remove(const wchar_t* text) { perform(*this, &ClsStringArray::Remove, WideArg(text)); }
// False is the fallback, so it doesn't tell a bad index from a missing implementation.
bool ZvStringArrayW::RemoveAt(int index) { return valueOf(*this, &ClsStringArray::RemoveAt, false, index); }
void ZvStringArrayW::Clear() { perform(*this, &ClsStringArray::Clear); }
void ZvStringArrayW::Sort(bool ascending) { perform(*this, &ClsStringArray::Sort, ascending); }

// Both lists must be of the wide class here, though what is joined are the ClsStringArray objects
// inside.
void ZvStringArrayW::Union(const ZvStringArrayW& other) {
    if (auto* added = implOf<ClsStringArray>(other)) perform(*this, &ClsStringArray::Union, *added);
}

// Does nothing if other has no implementation.
void ZvStringArrayW::Subtract(const ZvStringArrayW& other) {
    if (auto* removed = implOf<ClsStringArray>(other)) perform(*this, &ClsStringArray::Subtract, *removed);
}

// Each argument gets a converted copy of its own for the length of the call.
void ZvStringArrayW::SplitAndAppend(const wchar_t* text, const wchar_t* boundary) {
    perform(*this, &ClsStringArray::SplitAndAppend, WideArg(text), WideArg(boundary));
}

// ---- Reading ----

bool ZvStringArrayW::GetString(int index, ZvString& out) { return fill(out, *this, &ClsStringArray::GetString, index); }

// Gives null for a failure and an empty string for an empty element. Moves the ring on even if
// GetString then fails.
const wchar_t* ZvStringArrayW::getString(int index) {
    ZvString* slot = nextResult();
    return slot && GetString(index, *slot) ? rtnWideString(slot) : nullptr;
}

bool ZvStringArrayW::LastString(ZvString& out) { return fill(out, *this, &ClsStringArray::LastString); }

// Returns null, not an empty string, when LastString fails.
const wchar_t* ZvStringArrayW::lastString() {
    ZvString* slot = nextResult();
    return slot && LastString(*slot) ? rtnWideString(slot) : nullptr;
}

bool ZvStringArrayW::Pop(ZvString& out) { return fill(out, *this, &ClsStringArray::Pop); }

// Takes the slot before the element is removed, so a lack of memory for the slot doesn't cost the
// list its last string. If the wide form can't be made afterwards, the result is null although the
// element is gone.
const wchar_t* ZvStringArrayW::pop() {
    ZvString* slot = nextResult();
    return slot && Pop(*slot) ? rtnWideString(slot) : nullptr;
}

// Uses 0 as the fallback, which an empty element may give as well.
int ZvStringArrayW::GetStringLen(int index) { return valueOf(*this, &ClsStringArray::GetStringLen, 0, index); }

// ---- Searching ----

bool ZvStringArrayW::Contains(const wchar_t* text) {
    // False may also mean that there was no implementation to ask.
    return valueOf(*this, &ClsStringArray::Contains, false, WideArg(text));
}
// Returns -1 as the fallback, since 0 would point to the first element.
int ZvStringArrayW::Find(const wchar_t* text, int startIndex) {
    return valueOf(*this, &ClsStringArray::Find, -1, WideArg(text), startIndex);
}
// The starting index is passed on unchecked, as in Find.
int ZvStringArrayW::FindFirstMatch(const wchar_t* pattern, int startIndex) {
    return valueOf(*this, &ClsStringArray::FindFirstMatch, -1, WideArg(pattern), startIndex);
}

// ---- As text ----

void ZvStringArrayW::LoadFromText(const wchar_t* text) { perform(*this, &ClsStringArray::LoadFromText, WideArg(text)); }
bool ZvStringArrayW::SaveToText(ZvString& out) { return fill(out, *this, &ClsStringArray::SaveToText); }

// Makes the text twice over, first in the slot's own form and then as wchar_t, both held by the
// slot.
const wchar_t* ZvStringArrayW::saveToText() {
    ZvString* slot = nextResult();
    return slot && SaveToText(*slot) ? rtnWideString(slot) : nullptr;
}

// A wide path leaves no doubt about its charset, so the UTF-8 test that PathArg does for the char
// class has no place here.
bool ZvStringArrayW::LoadFromFile(const wchar_t* path) {
    return attempt(*this, &ClsStringArray::LoadFromFile, WideArg(path));
}
// The charset name is wide too, even though it names the charset of the file and not that of the
// arguments.
bool ZvStringArrayW::LoadFromFile2(const wchar_t* path, const wchar_t* charset) {
    return attempt(*this, &ClsStringArray::LoadFromFile2, WideArg(path), WideArg(charset));
}
bool ZvStringArrayW::SaveToFile(const wchar_t* path) {
    return attempt(*this, &ClsStringArray::SaveToFile, WideArg(path));
}
bool ZvStringArrayW::SaveToFile2(const wchar_t* path, const wchar_t* charset) {
    return attempt(*this, &ClsStringArray::SaveToFile2, WideArg(path), WideArg(charset));
}
// Passes index and path in the order that ClsStringArray expects.
bool ZvStringArrayW::SaveNthToFile(int index, const wchar_t* path) {
    return attempt(*this, &ClsStringArray::SaveNthToFile, index, WideArg(path));
}
bool ZvStringArrayW::Serialize(ZvString& out) { return fill(out, *this, &ClsStringArray::Serialize); }

// Null if the slot, Serialize or the wide form fails.
const wchar_t* ZvStringArrayW::serialize() {
    ZvString* slot = nextResult();
    return slot && Serialize(*slot) ? rtnWideString(slot) : nullptr;
}

bool ZvStringArrayW::AppendSerialized(const wchar_t* text) {
    return attempt(*this, &ClsStringArray::AppendSerialized, WideArg(text));
}
// Uses the number that ZvStringArray uses; a change must be made in both.
bool ZvStringArrayW::LoadTaskResult(ZvTaskW& task) { return loadTaskResult(*this, task, 23); }
