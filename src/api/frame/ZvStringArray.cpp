/*
 * Offers a list of strings to char callers by passing each call on to a ClsStringArray through the
 * helpers of HandleCalls.h. Texts are wrapped with get_Utf8 as it stands at the call, so put_Utf8
 * affects the calls that follow it. Reading comes in pairs: the capitalised method fills a
 * ZvString of the caller, and the lower-case one fills a ring slot through it and returns a
 * pointer that a later result may overwrite.
 */
#include "zelvane/ZvStringArray.h"

#include "api/frame/HandleCalls.h"
#include "objects/ClsStringArray.h"
#include "zelvane/ZvTask.h"

// The base takes the new implementation object and releases it in its destructor, so nothing is
// left to do in the one below.
ZvStringArray::ZvStringArray() : ZvMultiByteBase(ClsStringArray::createNewCls()) {}
ZvStringArray::~ZvStringArray() = default;
// Null if there is no memory for the object.
ZvStringArray* ZvStringArray::createNew() { return new (std::nothrow) ZvStringArray; }

// ---- Properties ----

int ZvStringArray::get_Count() const { return valueOf(*this, &ClsStringArray::get_Count, 0); }
bool ZvStringArray::get_Unique() const { return valueOf(*this, &ClsStringArray::get_Unique, false); }
void ZvStringArray::put_Unique(bool unique) { putValue(*this, &ClsStringArray::put_Unique, unique); }
bool ZvStringArray::get_Trim() const { return valueOf(*this, &ClsStringArray::get_Trim, false); }
void ZvStringArray::put_Trim(bool trim) { putValue(*this, &ClsStringArray::put_Trim, trim); }
bool ZvStringArray::get_Crlf() const { return valueOf(*this, &ClsStringArray::get_Crlf, false); }
void ZvStringArray::put_Crlf(bool crlf) { putValue(*this, &ClsStringArray::put_Crlf, crlf); }

// ---- Adding and removing ----

bool ZvStringArray::Append(const char* text) {
    // Goes through attempt, which yields a success flag; Prepend and the other methods without a
    // result go through perform.
    return attempt(*this, &ClsStringArray::Append, CharArg(text, get_Utf8()));
}
void ZvStringArray::Prepend(const char* text) { perform(*this, &ClsStringArray::Prepend, CharArg(text, get_Utf8())); }
// The index is passed on as it is; its range is a matter for ClsStringArray.
void ZvStringArray::InsertAt(int index, const char* text) {
    perform(*this, &ClsStringArray::InsertAt, index, CharArg(text, get_Utf8()));
}
void ZvStringArray::ReplaceAt(int index, const char* text) {
    perform(*this, &ClsStringArray::ReplaceAt, index, CharArg(text, get_Utf8()));
}
void ZvStringArray::Remove(const char* text) { perform(*this, &ClsStringArray::Remove, CharArg(text, get_Utf8())); }
// A plain value and not an attempt, with false as the fallback.
bool ZvStringArray::RemoveAt(int index) { return valueOf(*this, &ClsStringArray::RemoveAt, false, index); }
void ZvStringArray::Clear() { perform(*this, &ClsStringArray::Clear); }
void ZvStringArray::Sort(bool ascending) { perform(*this, &ClsStringArray::Sort, ascending); }

void ZvStringArray::Union(const ZvStringArray& other) {
    // If other has no implementation, this list stays as it is.
    if (auto* added = implOf<ClsStringArray>(other)) perform(*this, &ClsStringArray::Union, *added);
}

void ZvStringArray::Subtract(const ZvStringArray& other) {
    // A missing implementation on the other side removes nothing.
    if (auto* removed = implOf<ClsStringArray>(other)) perform(*this, &ClsStringArray::Subtract, *removed);
}

void ZvStringArray::SplitAndAppend(const char* text, const char* boundary) {
    // The boundary is read in the same charset as the text, so the two can match.
    perform(*this, &ClsStringArray::SplitAndAppend, CharArg(text, get_Utf8()), CharArg(boundary, get_Utf8()));
}

// ---- Reading ----

bool ZvStringArray::GetString(int index, ZvString& out) { return fill(out, *this, &ClsStringArray::GetString, index); }

// Null marks a failure, so an element that is an empty string can be told from a bad index. The
// slot is taken before the index is looked at, so a failed call uses up one place in the ring too.
const char* ZvStringArray::getString(int index) {
    ZvString* slot = nextResult();
    return slot && GetString(index, *slot) ? rtnMbString(slot) : nullptr;
}

bool ZvStringArray::LastString(ZvString& out) { return fill(out, *this, &ClsStringArray::LastString); }

// Null if LastString fails, never an empty string in its place.
const char* ZvStringArray::lastString() {
    ZvString* slot = nextResult();
    return slot && LastString(*slot) ? rtnMbString(slot) : nullptr;
}

bool ZvStringArray::Pop(ZvString& out) { return fill(out, *this, &ClsStringArray::Pop); }

// The slot comes first on purpose: without memory for one, Pop isn't called and the element stays
// in the list.
const char* ZvStringArray::pop() {
    ZvString* slot = nextResult();
    return slot && Pop(*slot) ? rtnMbString(slot) : nullptr;
}

// The fallback 0 is also what an empty element may give, so a 0 alone doesn't prove that the index
// was good.
int ZvStringArray::GetStringLen(int index) { return valueOf(*this, &ClsStringArray::GetStringLen, 0, index); }

// ---- Searching ----

bool ZvStringArray::Contains(const char* text) {
    // Text is converted for the comparison by the present get_Utf8, just as Append does when
    // adding.
    return valueOf(*this, &ClsStringArray::Contains, false, CharArg(text, get_Utf8()));
}
int ZvStringArray::Find(const char* text, int startIndex) {
    // The fallback is -1 because 0 is a valid index, that of the first element.
    return valueOf(*this, &ClsStringArray::Find, -1, CharArg(text, get_Utf8()), startIndex);
}
int ZvStringArray::FindFirstMatch(const char* pattern, int startIndex) {
    // Falls back to -1 like Find, so callers can test both in the same way.
    return valueOf(*this, &ClsStringArray::FindFirstMatch, -1, CharArg(pattern, get_Utf8()), startIndex);
}

// ---- As text ----

void ZvStringArray::LoadFromText(const char* text) {
    perform(*this, &ClsStringArray::LoadFromText, CharArg(text, get_Utf8()));
}
bool ZvStringArray::SaveToText(ZvString& out) { return fill(out, *this, &ClsStringArray::SaveToText); }

// The whole list ends up in one ring slot, which keeps that text until the slot is used again.
const char* ZvStringArray::saveToText() {
    ZvString* slot = nextResult();
    return slot && SaveToText(*slot) ? rtnMbString(slot) : nullptr;
}

bool ZvStringArray::LoadFromFile(const char* path) {
    // PathArg and not CharArg: a path in valid UTF-8 is accepted even if get_Utf8 is false.
    return attempt(*this, &ClsStringArray::LoadFromFile, PathArg(path, get_Utf8()));
}
bool ZvStringArray::LoadFromFile2(const char* path, const char* charset) {
    // The UTF-8 test applies to the path alone; the charset name follows get_Utf8.
    return attempt(*this, &ClsStringArray::LoadFromFile2, PathArg(path, get_Utf8()), CharArg(charset, get_Utf8()));
}
bool ZvStringArray::SaveToFile(const char* path) {
    return attempt(*this, &ClsStringArray::SaveToFile, PathArg(path, get_Utf8()));
}
bool ZvStringArray::SaveToFile2(const char* path, const char* charset) {
    return attempt(*this, &ClsStringArray::SaveToFile2, PathArg(path, get_Utf8()), CharArg(charset, get_Utf8()));
}
// The path gets the same UTF-8 test as in SaveToFile.
bool ZvStringArray::SaveNthToFile(int index, const char* path) {
    return attempt(*this, &ClsStringArray::SaveNthToFile, index, PathArg(path, get_Utf8()));
}
bool ZvStringArray::Serialize(ZvString& out) { return fill(out, *this, &ClsStringArray::Serialize); }

// Null if there is no slot or Serialize fails.
const char* ZvStringArray::serialize() {
    ZvString* slot = nextResult();
    return slot && Serialize(*slot) ? rtnMbString(slot) : nullptr;
}

bool ZvStringArray::AppendSerialized(const char* text) {
    return attempt(*this, &ClsStringArray::AppendSerialized, CharArg(text, get_Utf8()));
}
// ZvStringArrayW passes the same number for the same implementation class; the two have to stay
// alike.
bool ZvStringArray::LoadTaskResult(ZvTask& task) { return loadTaskResult(*this, task, 23); }
