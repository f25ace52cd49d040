#include "zelvane/ZvStringArrayW.h"

#include "api/frame/Wrapper.h"
#include "objects/ClsStringArray.h"
#include "zelvane/ZvTaskW.h"

ZvStringArrayW::ZvStringArrayW() : ZvWideCharBase(ClsStringArray::createNewCls()) {}
ZvStringArrayW::~ZvStringArrayW() = default;
ZvStringArrayW* ZvStringArrayW::createNew() { return new (std::nothrow) ZvStringArrayW; }

// ---- Properties ----

int ZvStringArrayW::get_Count() const {
    auto* list = implOf<ClsStringArray>(*this);
    return list ? list->get_Count() : 0;
}

bool ZvStringArrayW::get_Unique() const {
    auto* list = implOf<ClsStringArray>(*this);
    return list && list->get_Unique();
}

void ZvStringArrayW::put_Unique(bool unique) {
    if (auto* list = implOf<ClsStringArray>(*this)) list->put_Unique(unique);
}

bool ZvStringArrayW::get_Trim() const {
    auto* list = implOf<ClsStringArray>(*this);
    return list && list->get_Trim();
}

void ZvStringArrayW::put_Trim(bool trim) {
    if (auto* list = implOf<ClsStringArray>(*this)) list->put_Trim(trim);
}

bool ZvStringArrayW::get_Crlf() const {
    auto* list = implOf<ClsStringArray>(*this);
    return list && list->get_Crlf();
}

void ZvStringArrayW::put_Crlf(bool crlf) {
    if (auto* list = implOf<ClsStringArray>(*this)) list->put_Crlf(crlf);
}

// ---- Adding and removing ----

bool ZvStringArrayW::Append(const wchar_t* text) {
    auto* list = startCall<ClsStringArray>(*this);
    return list && endCall(*list, list->Append(WideArg(text)));
}

void ZvStringArrayW::Prepend(const wchar_t* text) {
    if (auto* list = startCall<ClsStringArray>(*this, true)) list->Prepend(WideArg(text));
}

void ZvStringArrayW::InsertAt(int index, const wchar_t* text) {
    if (auto* list = startCall<ClsStringArray>(*this, true)) list->InsertAt(index, WideArg(text));
}

void ZvStringArrayW::ReplaceAt(int index, const wchar_t* text) {
    if (auto* list = startCall<ClsStringArray>(*this, true)) list->ReplaceAt(index, WideArg(text));
}

void ZvStringArrayW::Remove(const wchar_t* text) {
    if (auto* list = startCall<ClsStringArray>(*this, true)) list->Remove(WideArg(text));
}

bool ZvStringArrayW::RemoveAt(int index) {
    auto* list = implOf<ClsStringArray>(*this);
    return list && list->RemoveAt(index);
}

void ZvStringArrayW::Clear() {
    if (auto* list = startCall<ClsStringArray>(*this, true)) list->Clear();
}

void ZvStringArrayW::Sort(bool ascending) {
    if (auto* list = startCall<ClsStringArray>(*this, true)) list->Sort(ascending);
}

void ZvStringArrayW::Union(const ZvStringArrayW& other) {
    auto* added = implOf<ClsStringArray>(other);
    auto* list = added ? startCall<ClsStringArray>(*this, true) : nullptr;
    if (list) list->Union(*added);
}

void ZvStringArrayW::Subtract(const ZvStringArrayW& other) {
    auto* removed = implOf<ClsStringArray>(other);
    auto* list = removed ? startCall<ClsStringArray>(*this, true) : nullptr;
    if (list) list->Subtract(*removed);
}

void ZvStringArrayW::SplitAndAppend(const wchar_t* text, const wchar_t* boundary) {
    if (auto* list = startCall<ClsStringArray>(*this, true)) list->SplitAndAppend(WideArg(text), WideArg(boundary));
}

// ---- Reading ----

bool ZvStringArrayW::GetString(int index, ZvString& out) {
    auto* list = out.getImpl() ? startCall<ClsStringArray>(*this) : nullptr;
    return list && endCall(*list, list->GetString(index, *out.getImpl()));
}

const wchar_t* ZvStringArrayW::getString(int index) {
    ZvString* slot = nextResult();
    return slot && GetString(index, *slot) ? rtnWideString(slot) : nullptr;
}

bool ZvStringArrayW::LastString(ZvString& out) {
    auto* list = out.getImpl() ? startCall<ClsStringArray>(*this) : nullptr;
    return list && endCall(*list, list->LastString(*out.getImpl()));
}

const wchar_t* ZvStringArrayW::lastString() {
    ZvString* slot = nextResult();
    return slot && LastString(*slot) ? rtnWideString(slot) : nullptr;
}

bool ZvStringArrayW::Pop(ZvString& out) {
    auto* list = out.getImpl() ? startCall<ClsStringArray>(*this) : nullptr;
    return list && endCall(*list, list->Pop(*out.getImpl()));
}

const wchar_t* ZvStringArrayW::pop() {
    ZvString* slot = nextResult();
    return slot && Pop(*slot) ? rtnWideString(slot) : nullptr;
}

int ZvStringArrayW::GetStringLen(int index) {
    auto* list = implOf<ClsStringArray>(*this);
    return list ? list->GetStringLen(index) : 0;
}

// ---- Searching ----

bool ZvStringArrayW::Contains(const wchar_t* text) {
    auto* list = implOf<ClsStringArray>(*this);
    return list && list->Contains(WideArg(text));
}

int ZvStringArrayW::Find(const wchar_t* text, int startIndex) {
    auto* list = implOf<ClsStringArray>(*this);
    return list ? list->Find(WideArg(text), startIndex) : -1;
}

int ZvStringArrayW::FindFirstMatch(const wchar_t* pattern, int startIndex) {
    auto* list = implOf<ClsStringArray>(*this);
    return list ? list->FindFirstMatch(WideArg(pattern), startIndex) : -1;
}

// ---- As text ----

void ZvStringArrayW::LoadFromText(const wchar_t* text) {
    if (auto* list = startCall<ClsStringArray>(*this, true)) list->LoadFromText(WideArg(text));
}

bool ZvStringArrayW::SaveToText(ZvString& out) {
    auto* list = out.getImpl() ? startCall<ClsStringArray>(*this) : nullptr;
    return list && endCall(*list, list->SaveToText(*out.getImpl()));
}

const wchar_t* ZvStringArrayW::saveToText() {
    ZvString* slot = nextResult();
    return slot && SaveToText(*slot) ? rtnWideString(slot) : nullptr;
}

bool ZvStringArrayW::LoadFromFile(const wchar_t* path) {
    auto* list = startCall<ClsStringArray>(*this);
    return list && endCall(*list, list->LoadFromFile(WideArg(path)));
}

bool ZvStringArrayW::LoadFromFile2(const wchar_t* path, const wchar_t* charset) {
    auto* list = startCall<ClsStringArray>(*this);
    return list && endCall(*list, list->LoadFromFile2(WideArg(path), WideArg(charset)));
}

bool ZvStringArrayW::SaveToFile(const wchar_t* path) {
    auto* list = startCall<ClsStringArray>(*this);
    return list && endCall(*list, list->SaveToFile(WideArg(path)));
}

bool ZvStringArrayW::SaveToFile2(const wchar_t* path, const wchar_t* charset) {
    auto* list = startCall<ClsStringArray>(*this);
    return list && endCall(*list, list->SaveToFile2(WideArg(path), WideArg(charset)));
}

bool ZvStringArrayW::SaveNthToFile(int index, const wchar_t* path) {
    auto* list = startCall<ClsStringArray>(*this);
    return list && endCall(*list, list->SaveNthToFile(index, WideArg(path)));
}

bool ZvStringArrayW::Serialize(ZvString& out) {
    auto* list = out.getImpl() ? startCall<ClsStringArray>(*this) : nullptr;
    return list && endCall(*list, list->Serialize(*out.getImpl()));
}

const wchar_t* ZvStringArrayW::serialize() {
    ZvString* slot = nextResult();
    return slot && Serialize(*slot) ? rtnWideString(slot) : nullptr;
}

bool ZvStringArrayW::AppendSerialized(const wchar_t* text) {
    auto* list = startCall<ClsStringArray>(*this);
    return list && endCall(*list, list->AppendSerialized(WideArg(text)));
}

bool ZvStringArrayW::LoadTaskResult(ZvTaskW& task) { return loadTaskResult(*this, task, 23); }
