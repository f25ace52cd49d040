#include "zelvane/ZvStringArray.h"

#include "api/frame/Wrapper.h"
#include "objects/ClsStringArray.h"
#include "zelvane/ZvTask.h"

ZvStringArray::ZvStringArray() : ZvMultiByteBase(ClsStringArray::createNewCls()) {}
ZvStringArray::~ZvStringArray() = default;
ZvStringArray* ZvStringArray::createNew() { return new (std::nothrow) ZvStringArray; }

// ---- Properties ----

int ZvStringArray::get_Count() const {
    auto* list = implOf<ClsStringArray>(*this);
    return list ? list->get_Count() : 0;
}

bool ZvStringArray::get_Unique() const {
    auto* list = implOf<ClsStringArray>(*this);
    return list && list->get_Unique();
}

void ZvStringArray::put_Unique(bool unique) {
    if (auto* list = implOf<ClsStringArray>(*this)) list->put_Unique(unique);
}

bool ZvStringArray::get_Trim() const {
    auto* list = implOf<ClsStringArray>(*this);
    return list && list->get_Trim();
}

void ZvStringArray::put_Trim(bool trim) {
    if (auto* list = implOf<ClsStringArray>(*this)) list->put_Trim(trim);
}

bool ZvStringArray::get_Crlf() const {
    auto* list = implOf<ClsStringArray>(*this);
    return list && list->get_Crlf();
}

void ZvStringArray::put_Crlf(bool crlf) {
    if (auto* list = implOf<ClsStringArray>(*this)) list->put_Crlf(crlf);
}

// ---- Adding and removing ----

bool ZvStringArray::Append(const char* text) {
    auto* list = startCall<ClsStringArray>(*this);
    return list && endCall(*list, list->Append(CharArg(text, get_Utf8())));
}

void ZvStringArray::Prepend(const char* text) {
    if (auto* list = startCall<ClsStringArray>(*this, true)) list->Prepend(CharArg(text, get_Utf8()));
}

void ZvStringArray::InsertAt(int index, const char* text) {
    if (auto* list = startCall<ClsStringArray>(*this, true)) list->InsertAt(index, CharArg(text, get_Utf8()));
}

void ZvStringArray::ReplaceAt(int index, const char* text) {
    if (auto* list = startCall<ClsStringArray>(*this, true)) list->ReplaceAt(index, CharArg(text, get_Utf8()));
}

void ZvStringArray::Remove(const char* text) {
    if (auto* list = startCall<ClsStringArray>(*this, true)) list->Remove(CharArg(text, get_Utf8()));
}

bool ZvStringArray::RemoveAt(int index) {
    auto* list = implOf<ClsStringArray>(*this);
    return list && list->RemoveAt(index);
}

void ZvStringArray::Clear() {
    if (auto* list = startCall<ClsStringArray>(*this, true)) list->Clear();
}

void ZvStringArray::Sort(bool ascending) {
    if (auto* list = startCall<ClsStringArray>(*this, true)) list->Sort(ascending);
}

void ZvStringArray::Union(const ZvStringArray& other) {
    auto* added = implOf<ClsStringArray>(other);
    auto* list = added ? startCall<ClsStringArray>(*this, true) : nullptr;
    if (list) list->Union(*added);
}

void ZvStringArray::Subtract(const ZvStringArray& other) {
    auto* removed = implOf<ClsStringArray>(other);
    auto* list = removed ? startCall<ClsStringArray>(*this, true) : nullptr;
    if (list) list->Subtract(*removed);
}

void ZvStringArray::SplitAndAppend(const char* text, const char* boundary) {
    if (auto* list = startCall<ClsStringArray>(*this, true))
        list->SplitAndAppend(CharArg(text, get_Utf8()), CharArg(boundary, get_Utf8()));
}

// ---- Reading ----

bool ZvStringArray::GetString(int index, ZvString& out) {
    auto* list = out.getImpl() ? startCall<ClsStringArray>(*this) : nullptr;
    return list && endCall(*list, list->GetString(index, *out.getImpl()));
}

const char* ZvStringArray::getString(int index) {
    ZvString* slot = nextResult();
    return slot && GetString(index, *slot) ? rtnMbString(slot) : nullptr;
}

bool ZvStringArray::LastString(ZvString& out) {
    auto* list = out.getImpl() ? startCall<ClsStringArray>(*this) : nullptr;
    return list && endCall(*list, list->LastString(*out.getImpl()));
}

const char* ZvStringArray::lastString() {
    ZvString* slot = nextResult();
    return slot && LastString(*slot) ? rtnMbString(slot) : nullptr;
}

bool ZvStringArray::Pop(ZvString& out) {
    auto* list = out.getImpl() ? startCall<ClsStringArray>(*this) : nullptr;
    return list && endCall(*list, list->Pop(*out.getImpl()));
}

const char* ZvStringArray::pop() {
    ZvString* slot = nextResult();
    return slot && Pop(*slot) ? rtnMbString(slot) : nullptr;
}

int ZvStringArray::GetStringLen(int index) {
    auto* list = implOf<ClsStringArray>(*this);
    return list ? list->GetStringLen(index) : 0;
}

// ---- Searching ----

bool ZvStringArray::Contains(const char* text) {
    auto* list = implOf<ClsStringArray>(*this);
    return list && list->Contains(CharArg(text, get_Utf8()));
}

int ZvStringArray::Find(const char* text, int startIndex) {
    auto* list = implOf<ClsStringArray>(*this);
    return list ? list->Find(CharArg(text, get_Utf8()), startIndex) : -1;
}

int ZvStringArray::FindFirstMatch(const char* pattern, int startIndex) {
    auto* list = implOf<ClsStringArray>(*this);
    return list ? list->FindFirstMatch(CharArg(pattern, get_Utf8()), startIndex) : -1;
}

// ---- As text ----

void ZvStringArray::LoadFromText(const char* text) {
    if (auto* list = startCall<ClsStringArray>(*this, true)) list->LoadFromText(CharArg(text, get_Utf8()));
}

bool ZvStringArray::SaveToText(ZvString& out) {
    auto* list = out.getImpl() ? startCall<ClsStringArray>(*this) : nullptr;
    return list && endCall(*list, list->SaveToText(*out.getImpl()));
}

const char* ZvStringArray::saveToText() {
    ZvString* slot = nextResult();
    return slot && SaveToText(*slot) ? rtnMbString(slot) : nullptr;
}

bool ZvStringArray::LoadFromFile(const char* path) {
    auto* list = startCall<ClsStringArray>(*this);
    return list && endCall(*list, list->LoadFromFile(CharArg(path, get_Utf8())));
}

bool ZvStringArray::LoadFromFile2(const char* path, const char* charset) {
    auto* list = startCall<ClsStringArray>(*this);
    return list && endCall(*list, list->LoadFromFile2(CharArg(path, get_Utf8()), CharArg(charset, get_Utf8())));
}

bool ZvStringArray::SaveToFile(const char* path) {
    auto* list = startCall<ClsStringArray>(*this);
    return list && endCall(*list, list->SaveToFile(CharArg(path, get_Utf8())));
}

bool ZvStringArray::SaveToFile2(const char* path, const char* charset) {
    auto* list = startCall<ClsStringArray>(*this);
    return list && endCall(*list, list->SaveToFile2(CharArg(path, get_Utf8()), CharArg(charset, get_Utf8())));
}

bool ZvStringArray::SaveNthToFile(int index, const char* path) {
    auto* list = startCall<ClsStringArray>(*this);
    return list && endCall(*list, list->SaveNthToFile(index, CharArg(path, get_Utf8())));
}

bool ZvStringArray::Serialize(ZvString& out) {
    auto* list = out.getImpl() ? startCall<ClsStringArray>(*this) : nullptr;
    return list && endCall(*list, list->Serialize(*out.getImpl()));
}

const char* ZvStringArray::serialize() {
    ZvString* slot = nextResult();
    return slot && Serialize(*slot) ? rtnMbString(slot) : nullptr;
}

bool ZvStringArray::AppendSerialized(const char* text) {
    auto* list = startCall<ClsStringArray>(*this);
    return list && endCall(*list, list->AppendSerialized(CharArg(text, get_Utf8())));
}

bool ZvStringArray::LoadTaskResult(ZvTask& task) { return loadTaskResult(*this, task, 23); }
