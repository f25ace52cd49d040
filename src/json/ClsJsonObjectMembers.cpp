#include <algorithm>

#include "core/base/_clsPairLock.h"
#include "core/base/MethodCall.h"
#include "core/strings/XString.h"
#include "json/_zvJsonDoc.h"
#include "json/ClsJsonArray.h"
#include "json/ClsJsonObject.h"
#include "objects/ClsStringTable.h"

// Members by index and by name, and copies into them.

// ---- Handles into the same document, whose lock is held ----

ClsJsonArray* ClsJsonObject::newArray(_zvJsonDoc* doc, _zvJsonNode* node) const {
    ClsJsonArray* array = handleOn<ClsJsonArray>(doc, node);
    if (!array) return nullptr;
    array->m_emitCompact = m_emitCompact;
    array->m_emitCrLf = m_emitCrLf;
    return array;
}

ClsJsonObject* ClsJsonObject::objectAt(const _zvJsonLock& json, int index) {
    if (json.m_node && index < 0) index = static_cast<int>(json.m_node->m_count) - 1;
    _zvJsonValue* value = json.valueAt(index);
    if (!value || value->kind() != _zvJsonValue::kObject) return nullptr;
    return handleOn<ClsJsonObject>(json.m_doc, json.m_doc->nodeOf(*value));
}

ClsJsonArray* ClsJsonObject::arrayAt(const _zvJsonLock& json, int index) const {
    if (json.m_node && index < 0) index = static_cast<int>(json.m_node->m_count) - 1;
    _zvJsonValue* value = json.valueAt(index);
    if (!value || value->kind() != _zvJsonValue::kArray) return nullptr;
    return newArray(json.m_doc, json.m_doc->nodeOf(*value));
}

ClsJsonObject* ClsJsonObject::ObjectAt(int index) {
    MethodCall call(*this, "ObjectAt");
    ClsJsonObject* const object = objectAt(_zvJsonLock(*this), index);
    if (!object) notFoundAt(m_log, "object", index);
    return object;
}

ClsJsonArray* ClsJsonObject::ArrayAt(int index) {
    MethodCall call(*this, "ArrayAt");
    ClsJsonArray* const array = arrayAt(_zvJsonLock(*this), index);
    if (!array) notFoundAt(m_log, "array", index);
    return array;
}

// ---- Reading ----

int ClsJsonObject::TypeAt(int index) {
    MethodCall call(*this, "TypeAt");
    _zvJsonLock json(*this);
    if (!json.m_node) return 0;  // callers know by it that nothing was loaded
    const _zvJsonValue* value = json.valueAt(index);
    return value ? json.m_doc->typeOf(*value) : kJsonNone;
}

bool ClsJsonObject::NameAt(int index, XString& out) {
    MethodCall call(*this, "NameAt");
    out.clear();
    _zvJsonLock json(*this);
    if (!json.valueAt(index)) return notFoundAt(m_log, "member", index);
    StringBuffer name;
    return json.m_doc->appendText(json.m_node->nameAt(static_cast<unsigned int>(index)), name) &&
           out.takeFromUtf8Sb(name);
}

bool ClsJsonObject::nameValueAtUtf8(int index, StringBuffer& name, StringBuffer& value) {
    name.clear();
    value.clear();
    CritSecExitor lock(this);
    _zvJsonLock json(*this);
    return json.valueAt(index) && json.m_doc->appendText(json.m_node->nameAt(static_cast<unsigned int>(index)), name) &&
           sbAt(index, value);
}

int ClsJsonObject::indexOfName(const _zvJsonLock& json, const char* name) {
    return json.m_node ? json.m_doc->find(json.m_node, name, zvStrLen(name)) : -1;
}

int ClsJsonObject::IndexOf(const XString& name) {
    MethodCall call(*this, "IndexOf");
    return indexOfName(_zvJsonLock(*this), name.getUtf8());
}

// ---- Adding members ----

bool ClsJsonObject::insertAt(int index, const char* name, const char* text, bool isString) {
    if (!needDoc()) return false;
    const _zvJsonLock json(*this, _zvJsonLock::kByName);
    _zvJsonValue storedName, value;
    if (!json.m_node || !json.m_doc->makeText(text, isString, value, m_log)) return false;
    if (json.m_doc->makeName(name, zvStrLen(name), storedName)) {
        return json.m_doc->insertMember(json.m_node, index, storedName, value);
    }
    json.m_doc->release(value);
    return false;
}

bool ClsJsonObject::addMember(const char* method, int index, const char* name, const char* text, bool isString) {
    MethodCall call(*this, method);
    return insertAt(index, name, text, isString);
}

bool ClsJsonObject::AddStringAt(int index, const XString& name, const XString& value) {
    return addMember("AddStringAt", index, name.getUtf8(), value.getUtf8(), true);
}

bool ClsJsonObject::AddNumberAt(int index, const XString& name, const XString& number) {
    return addMember("AddNumberAt", index, name.getUtf8(), number.getUtf8(), false);
}

bool ClsJsonObject::AddIntAt(int index, const XString& name, int value) {
    return addMember("AddIntAt", index, name.getUtf8(), Digits(value), false);
}

bool ClsJsonObject::AddBoolAt(int index, const XString& name, bool value) {
    return addMember("AddBoolAt", index, name.getUtf8(), value ? "true" : "false", false);
}

bool ClsJsonObject::AddNullAt(int index, const XString& name) {
    return addMember("AddNullAt", index, name.getUtf8(), "null", false);
}

bool ClsJsonObject::AppendString(const XString& name, const XString& value) {
    return appendString(name.getUtf8(), value.getUtf8());
}

bool ClsJsonObject::AppendInt(const XString& name, int value) { return appendInt(name.getUtf8(), value); }

bool ClsJsonObject::AppendBool(const XString& name, bool value) { return appendBool(name.getUtf8(), value); }

bool ClsJsonObject::appendString(const char* name, const char* value) {
    return addMember("AppendString", -1, name, value, true);
}

bool ClsJsonObject::appendInt(const char* name, int value) {
    return addMember("AppendInt", -1, name, Digits(value), false);
}

bool ClsJsonObject::appendBool(const char* name, bool value) {
    return addMember("AppendBool", -1, name, value ? "true" : "false", false);
}

bool ClsJsonObject::appendNumber(const char* name, const char* number) {
    return addMember("AddNumberAt", -1, name, number, false);
}

bool ClsJsonObject::appendNull(const char* name) { return addMember("AddNullAt", -1, name, "null", false); }

// ---- Adding objects and arrays ----

bool ClsJsonObject::insertContainer(int index, const char* name, bool object, LogBase& log) {
    if (!needDoc()) return false;
    const _zvJsonLock json(*this, _zvJsonLock::kByName);
    if (!json.m_node) return failWith(log, "Failed to lock JSON object.");
    _zvJsonValue storedName;
    return json.m_doc->makeName(name, zvStrLen(name), storedName) &&
           json.m_doc->insertMember(json.m_node, index, storedName, _zvJsonDoc::makeEmpty(object));
}

bool ClsJsonObject::AddObjectAt(int index, const XString& name) {
    MethodCall call(*this, "AddObjectAt");
    return insertContainer(index, name.getUtf8(), true, m_log);
}

bool ClsJsonObject::AddArrayAt(int index, const XString& name) {
    MethodCall call(*this, "AddArrayAt");
    return insertContainer(index, name.getUtf8(), false, m_log);
}

ClsJsonObject* ClsJsonObject::AppendObject(const XString& name) { return appendObject(name.getUtf8()); }

ClsJsonArray* ClsJsonObject::AppendArray(const XString& name) { return appendArray(name.getUtf8()); }

ClsJsonObject* ClsJsonObject::appendObject(const char* name) {
    MethodCall call(*this, "AppendObject");
    if (!needDoc()) return nullptr;
    const _zvJsonLock json(*this, _zvJsonLock::kByName);  // so that nobody appends in between
    return insertContainer(-1, name, true, m_log) ? objectAt(json, -1) : nullptr;
}

ClsJsonArray* ClsJsonObject::appendArray(const char* name) {
    MethodCall call(*this, "AppendArray");
    if (!needDoc()) return nullptr;
    const _zvJsonLock json(*this, _zvJsonLock::kByName);
    return insertContainer(-1, name, false, m_log) ? arrayAt(json, -1) : nullptr;
}

bool ClsJsonObject::AppendStringArray(const XString& name, const ClsStringTable& strings) {
    _clsPairLock lock(*this, strings);
    LogContextExitor context(*this, "AppendStringArray");
    if (!needDoc()) return false;
    const _zvJsonLock json(*this, _zvJsonLock::kByName);
    if (!insertContainer(-1, name.getUtf8(), false, m_log)) return false;
    _zvJsonNode* array = json.m_doc->nodeOf(json.m_node->valueAt(json.m_node->m_count - 1));
    StringBuffer text;
    for (int i = 0, n = strings.get_Count(); i < n; ++i) {
        _zvJsonValue value;
        text.weakClear();
        if (!array || !strings.getStringUtf8(i, text)) return false;
        if (!json.m_doc->makeString(text.getString(), text.getSize(), value)) return false;
        if (!json.m_doc->insertElement(array, -1, value)) return false;
    }
    return true;
}

// ---- Copies ----

// The copy is complete before it is attached, so that the source may be the target or stand around it. Neither document
// is locked while the other is.
bool ClsJsonObject::insertCopy(int index, const char* name, const _clsJsonMixin& source, bool object) {
    if (!needDoc()) return false;
    _zvJsonPool pool;
    _zvJsonValue copy;
    if (!source.copyNode(object, pool, copy)) return false;
    const _zvJsonLock json(*this, _zvJsonLock::kByName);
    _zvJsonValue storedName;
    return json.m_node && json.m_doc->adopt(pool, copy) && json.m_doc->makeName(name, zvStrLen(name), storedName) &&
           json.m_doc->insertMember(json.m_node, index, storedName, copy);
}

bool ClsJsonObject::AddObjectCopyAt(int index, const XString& name, ClsJsonObject& source) {
    _clsPairLock lock(*this, source);
    source.getLogBase().ClearLog();
    LogContextExitor context(*this, "AddObjectCopyAt");
    return insertCopy(index, name.getUtf8(), source, true);
}

bool ClsJsonObject::AddArrayCopyAt(int index, const XString& name, ClsJsonArray& source) {
    _clsPairLock lock(*this, source);
    source.getLogBase().ClearLog();
    LogContextExitor context(*this, "AddArrayCopyAt");
    return insertCopy(index, name.getUtf8(), source, false);
}

bool ClsJsonObject::AppendObjectCopy(const XString& name, ClsJsonObject& source) {
    _clsPairLock lock(*this, source);
    source.getLogBase().ClearLog();
    LogContextExitor context(*this, "AppendObjectCopy");
    return insertCopy(-1, name.getUtf8(), source, true);
}

bool ClsJsonObject::AppendArrayCopy(const XString& name, ClsJsonArray& source) {
    _clsPairLock lock(*this, source);
    source.getLogBase().ClearLog();
    LogContextExitor context(*this, "AppendArrayCopy");
    return insertCopy(-1, name.getUtf8(), source, false);
}

bool ClsJsonObject::appendCopyMembers(ClsJsonObject& source, LogBase& /*log*/) {
    _clsPairLock lock(*this, source);
    source.getLogBase().ClearLog();
    if (!needDoc()) return false;
    _zvJsonPool pool;
    _zvJsonValue copy;
    if (!source.copyNode(true, pool, copy)) return false;
    _zvJsonLock json(*this);
    return json.m_node && json.m_doc->adopt(pool, copy) && json.m_doc->appendEntries(json.m_node, copy);
}

// ---- Renaming, removing and moving ----

bool ClsJsonObject::renameAt(const _zvJsonLock& json, int index, const char* name) {
    _zvJsonValue storedName;
    if (!json.valueAt(index) || !json.m_doc->makeName(name, zvStrLen(name), storedName)) return false;
    json.m_doc->rename(json.m_node, static_cast<unsigned int>(index), storedName);
    return true;
}

bool ClsJsonObject::Rename(const XString& oldName, const XString& newName) {
    MethodCall call(*this, "Rename");
    const _zvJsonLock json(*this, _zvJsonLock::kByName);
    return renameAt(json, indexOfName(json, oldName.getUtf8()), newName.getUtf8()) ||
           notFound(m_log, "member", oldName.getUtf8());
}

bool ClsJsonObject::RenameAt(int index, const XString& newName) {
    MethodCall call(*this, "RenameAt");
    return renameAt(_zvJsonLock(*this), index, newName.getUtf8()) || notFoundAt(m_log, "member", index);
}

bool ClsJsonObject::deleteMember(const char* name, LogBase& /*log*/) {
    CritSecExitor lock(this);
    const _zvJsonLock json(*this, _zvJsonLock::kByName);
    const int index = indexOfName(json, name);
    if (index < 0) return false;
    json.m_doc->removeLeavingHole(json.m_node, static_cast<unsigned int>(index));
    return true;
}

bool ClsJsonObject::Delete(const XString& name) {
    MethodCall call(*this, "Delete");
    return deleteMember(name.getUtf8(), m_log) || notFound(m_log, "member", name.getUtf8());
}

bool ClsJsonObject::DeleteAt(int index) {
    MethodCall call(*this, "DeleteAt");
    _zvJsonLock json(*this);
    if (!json.m_node) return notFoundAt(m_log, "member", index);
    if (json.valueAt(index)) json.m_doc->remove(json.m_node, static_cast<unsigned int>(index));
    return true;
}

bool ClsJsonObject::MoveMember(int from, int to) {
    MethodCall call(*this, "MoveMember");
    _zvJsonLock json(*this);
    if (json.m_node && to < 0) to = static_cast<int>(json.m_node->m_count) - 1;
    if (!json.valueAt(from) || !json.valueAt(to)) return notFoundAt(m_log, "member", json.valueAt(from) ? to : from);
    json.m_doc->move(json.m_node, static_cast<unsigned int>(from), static_cast<unsigned int>(to));
    return true;
}

bool ClsJsonObject::Swap(int index1, int index2) {
    MethodCall call(*this, "Swap");
    _zvJsonLock json(*this);
    const bool hadMembers = json.m_node && json.m_node->m_bits & _zvJsonNode::kHadMembers;
    if (!hadMembers || index1 < 0 || index2 < 0) return notFoundAt(m_log, "member", std::min(index1, index2));
    if (index1 == index2) return true;
    if (!json.valueAt(index1) || !json.valueAt(index2)) return notFoundAt(m_log, "member", std::max(index1, index2));
    json.m_doc->swap(json.m_node, static_cast<unsigned int>(index1), static_cast<unsigned int>(index2));
    return true;
}
