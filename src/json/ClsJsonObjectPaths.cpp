/*
 * Reads and writes single values of a JSON object that are named by a path. Readers navigate with
 * kNothing and then judge the kind of value found; the text readers share textAt, which refuses
 * objects. Writers go through setOf or updateContainer. The capitalised methods open a MethodCall
 * and log to m_log, the others to the log passed in. The document's lock is taken after the
 * object's own. PathPrefix must be joined just once: sbOfPath, updateString, updateInt and
 * updateBool join it themselves, while hasMember, typeOf, intOf and their like take the path as it
 * comes.
 */
#include "core/base/MethodCall.h"
#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "json/_zvJsonDoc.h"
#include "json/_zvJsonPath.h"
#include "json/ClsJsonArray.h"
#include "json/ClsJsonObject.h"
#include "json/FullPath.h"
#include "objects/ClsBinData.h"
#include "objects/ClsDateTime.h"
#include "objects/ClsStringBuilder.h"

// Values by path.

_zvJsonPath ClsJsonObject::pathFinder(_zvJsonDoc& doc, LogBase& log) const {
    // The finder is given the object's path settings as they are now, so a caller that swaps the
    // delimiter must do so before asking for one.
    return _zvJsonPath(doc, m_delimiter, m_i, m_j, m_k, log);
}

// ---- Reading, for engines ----

static constexpr char kNoArray[] = "Path did not end at a JSON array.";

// Reports an empty document as an error. hasMember and typeOf test m_node themselves instead, and
// so log nothing about it.
static bool hasNode(const _zvJsonLock& json, LogBase& log) {
    return json.m_node || failWith(log, "The JSON object is empty.");
}

// Returns false so that a caller can log and fail in one statement.
static bool failAt(const char* path, const char* message, LogBase& log) {
    log.LogError(message);
    log.LogData("failedPath", path);
    return false;
}

static bool failAtObject(const char* path, const char* message, LogBase& log) {
    log.LogData("cause", "The path leads to an object.");
    return failAt(path, message, log);
}

// The pointer leads into the document's own storage, so it is good only while the caller's lock is
// held and the document isn't changed. Null means that the path led nowhere.
_zvJsonValue* ClsJsonObject::valueOf(const _zvJsonLock& json, const char* path, LogBase& log) const {
    _zvJsonPath::Place place;
    const bool found = pathFinder(*json.m_doc, log).navigate(json.m_node, path, _zvJsonPath::kNothing, place);
    return found ? &place.value() : nullptr;
}

bool ClsJsonObject::hasMember(const char* path, LogBase& log) {
    CritSecExitor lock(this);
    _zvJsonLock json(*this, _zvJsonLock::kByName);
    return json.m_node && valueOf(json, path, log);
}

// A path that leads nowhere gives kJsonNone; an empty object gives 0 without a search.
int ClsJsonObject::typeOf(const char* path, LogBase& log) {
    CritSecExitor lock(this);
    _zvJsonLock json(*this, _zvJsonLock::kByName);
    if (!json.m_node) return 0;  // as TypeAt
    const _zvJsonValue* const value = valueOf(json, path, log);
    return value ? json.m_doc->typeOf(*value) : kJsonNone;
}

// Works on the object node passed in, not just on this handle's own, so a record inside an array
// can be read as well. Takes no lock: the caller holds the document's. The text goes behind what
// out already holds. An array has a text here, an object doesn't.
bool ClsJsonObject::textAt(_zvJsonDoc& doc, _zvJsonNode* object, const char* path, StringBuffer& out,
                           LogBase& log) const {
    _zvJsonPath::Place place;
    if (!pathFinder(doc, log).navigate(object, path, _zvJsonPath::kNothing, place)) return false;
    if (place.value().kind() != _zvJsonValue::kObject) return doc.appendText(place.value(), out);
    return failAtObject(path, "Path did not end at a JSON value (3)", log);
}

bool ClsJsonObject::sbOfPathUtf8_inOut(const char* path, StringBuffer& out, LogBase& log) {
    CritSecExitor lock(this);
    _zvJsonLock json(*this, _zvJsonLock::kByName);
    return hasNode(json, log) && textAt(*json.m_doc, json.m_node, path, out, log);
}

// Clears first, so a path that isn't found leaves out empty and not with the text of an earlier
// read.
bool ClsJsonObject::sbOfPathUtf8(const char* path, StringBuffer& out, LogBase& log) {
    out.clear();
    return sbOfPathUtf8_inOut(path, out, log);
}

// Trims out in place, so the caller gets the trimmed text. A value of two blanks becomes empty and
// gives false, just as a missing path does.
bool ClsJsonObject::sbOfPathUtf8_nonEmpty(const char* path, StringBuffer& out, LogBase& log) {
    if (!sbOfPathUtf8(path, out, log)) return false;
    out.trim2();
    return out.getSize() != 0;
}

// The object's lock is held from joining the prefix to the end of the read, so both see the same
// prefix. The temporary FullPath lives until the call has returned, which keeps its pointer good.
bool ClsJsonObject::sbOfPath(const XString& path, StringBuffer& out, LogBase& log) {
    CritSecExitor lock(this);
    return sbOfPathUtf8(FullPath(*this, path), out, log);
}

// 0 can mean a missing path, a text that is no number, or a real 0; hasMember tells the first from
// the others.
int ClsJsonObject::intOf(const char* path, LogBase& log) {
    StringBuffer text;
    return sbOfPathUtf8(path, text, log) ? intIn(text) : 0;
}

// Judges the text and not the type, ignoring case: a string reading "TRUE" counts as true, the
// number 1 doesn't.
bool ClsJsonObject::boolOf(const char* path, LogBase& log) {
    StringBuffer text;
    return sbOfPathUtf8(path, text, log) && text.equalsIgnoreCase("true");
}

// Tells an empty array, 0, from a failure, -1. With {"a":[1,2],"b":"x"} the path a gives 2, while
// b logs an error and gives -1.
int ClsJsonObject::sizeOfArray(const char* path, LogBase& log) {
    CritSecExitor lock(this);
    _zvJsonLock json(*this, _zvJsonLock::kByName);
    const _zvJsonValue* const value = hasNode(json, log) ? valueOf(json, path, log) : nullptr;
    if (!value) return -1;
    // An array may have no node yet, and then has no elements.
    if (value->kind() == _zvJsonValue::kArray) return value->node() ? static_cast<int>(value->node()->m_count) : 0;
    failAt(path, kNoArray, log);
    return -1;
}

ClsJsonObject* ClsJsonObject::objectOf(const char* path, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "objectOf");
    _zvJsonLock json(*this, _zvJsonLock::kByName);
    _zvJsonValue* const value = hasNode(json, log) ? valueOf(json, path, log) : nullptr;
    if (!value) return nullptr;
    // handleOn needs the document locked while it attaches, so the handle is made before json goes
    // out of scope.
    if (value->kind() == _zvJsonValue::kObject) return handleOn<ClsJsonObject>(json.m_doc, json.m_doc->nodeOf(*value));
    failAt(path, "Path did not end at a JSON object.", log);
    return nullptr;
}

// The caller passes in its own lock because the node returned is good only as long as that is
// held. An empty object, a missing path and a value of another kind all end in the same error.
_zvJsonNode* ClsJsonObject::navigateToArray(const _zvJsonLock& json, const char* path, LogBase& log) const {
    LogContextExitor context(log, "navigateToArray");
    _zvJsonValue* const value = json.m_node ? valueOf(json, path, log) : nullptr;
    if (value && value->kind() == _zvJsonValue::kArray) return json.m_doc->nodeOf(*value);
    log.LogError(kNoArray);
    return nullptr;
}

// ---- Reading, for applications ----

bool ClsJsonObject::HasMember(const XString& path) {
    MethodCall call(*this, "HasMember");
    return hasMember(FullPath(*this, path), m_log);
}

int ClsJsonObject::JsonTypeOf(const XString& path) {
    MethodCall call(*this, "JsonTypeOf");
    return typeOf(FullPath(*this, path), m_log);
}

bool ClsJsonObject::StringOf(const XString& path, XString& out) {
    MethodCall call(*this, "StringOf");
    StringBuffer text;
    // The text goes to a buffer of its own and out is cleared only after the read, so path and out
    // may be the same string.
    bool found = sbOfPath(path, text, m_log);
    out.clear();
    return found && out.takeFromUtf8Sb(text);
}

bool ClsJsonObject::StringOfSb(const XString& path, ClsStringBuilder& out) {
    MethodCall call(*this, "StringOfSb");
    StringBuffer text;
    // The text is added behind what the builder holds; a failed read leaves the builder as it was.
    return sbOfPath(path, text, m_log) && out.m_str.appendSbUtf8(text);
}

int ClsJsonObject::IntOf(const XString& path) {
    MethodCall call(*this, "IntOf");
    return intOf(FullPath(*this, path), m_log);
}

bool ClsJsonObject::BoolOf(const XString& path) {
    MethodCall call(*this, "BoolOf");
    return boolOf(FullPath(*this, path), m_log);
}

bool ClsJsonObject::IsNullOf(const XString& path) {
    MethodCall call(*this, "IsNullOf");
    StringBuffer text;
    // Compares the text, so a string reading "null" counts too. A missing path gives false.
    return sbOfPath(path, text, m_log) && text.equalsIgnoreCase("null");
}

int ClsJsonObject::SizeOfArray(const XString& path) {
    MethodCall call(*this, "SizeOfArray");
    return sizeOfArray(FullPath(*this, path), m_log);
}

ClsJsonObject* ClsJsonObject::ObjectOf(const XString& path) {
    MethodCall call(*this, "ObjectOf");
    return objectOf(FullPath(*this, path), m_log);
}

ClsJsonArray* ClsJsonObject::ArrayOf(const XString& path) {
    MethodCall call(*this, "ArrayOf");
    _zvJsonLock json(*this, _zvJsonLock::kByName);
    const FullPath fullPath(*this, path);
    _zvJsonValue* const value = hasNode(json, m_log) ? valueOf(json, fullPath, m_log) : nullptr;
    const bool isArray = value && value->kind() == _zvJsonValue::kArray;
    if (value && !isArray) failAt(fullPath, kNoArray, m_log);
    return call.ends(isArray ? newArray(json.m_doc, json.m_doc->nodeOf(*value)) : nullptr);
}

bool ClsJsonObject::DateOf(const XString& path, ClsDateTime& out) {
    MethodCall call(*this, "DateOf");
    StringBuffer text;
    if (!sbOfPath(path, text, m_log)) return failWith(m_log, "Invalid path.");
    return readDate(text, out);
}

bool ClsJsonObject::DtOf(const XString& path, bool local, ClsDtObj& out) {
    MethodCall call(*this, "DtOf");
    StringBuffer text;
    return sbOfPath(path, text, m_log) && readDt(text, local, out);
}

bool ClsJsonObject::BytesOf(const XString& path, const XString& encoding, ClsBinData& out) {
    MethodCall call(*this, "BytesOf");
    StringBuffer text, name(encoding.getUtf8());
    name.trim2();
    if (!sbOfPath(path, text, m_log)) return false;
    // Without an encoding the bytes of the text itself are added; otherwise the text is decoded
    // first. A name of blanks counts as none, because it was trimmed above.
    return name.getSize() ? out.m_data.appendEncoded(text.getString(), name.getString(), m_log)
                          : out.m_data.append(text);
}

// ---- Writing ----

bool ClsJsonObject::setOf(const char* path, const char* text, bool isString, LogBase& log) {
    // Callers already hold the object's own lock, through a MethodCall or a CritSecExitor. needDoc
    // comes first, since there must be a document to lock.
    if (!needDoc()) return false;
    _zvJsonLock json(*this, _zvJsonLock::kByName);
    if (!json.m_node) return failWith(log, "Unable to lock my JSON object.");
    _zvJsonValue value;
    // Made before the navigation, so a text that makeText refuses can't leave newly made path
    // members behind.
    if (!json.m_doc->makeText(text, isString, value, log)) return false;
    _zvJsonPath::Place place;
    bool found = pathFinder(*json.m_doc, log).navigate(json.m_node, path, _zvJsonPath::kString, place);
    // A plain value replaces an array but not an object: with {"a":[1],"b":{}}, setting a to 5
    // gives {"a":5,"b":{}}, and setting b fails.
    if (found && place.value().kind() != _zvJsonValue::kObject) {
        json.m_doc->setValue(place.node, place.index, value);
        return true;
    }
    // A value that wasn't stored must go back to the document. The return above keeps a stored one
    // from being released here.
    json.m_doc->release(value);
    return found && failAtObject(path, "Path did not end at a JSON value (1)", log);
}

bool ClsJsonObject::updateString(const char* path, const char* value, LogBase& log) {
    CritSecExitor lock(this);
    return setOf(FullPath(*this, path), value, true, log);
}

bool ClsJsonObject::updateInt(const char* path, int value, LogBase& log) {
    CritSecExitor lock(this);
    // FullPath and Digits are temporaries that live until setOf has returned, so their pointers
    // stay good throughout.
    return setOf(FullPath(*this, path), Digits(value), false, log);
}

bool ClsJsonObject::updateBool(const char* path, bool value, LogBase& log) {
    CritSecExitor lock(this);
    return setOf(FullPath(*this, path), value ? "true" : "false", false, log);
}

// isString decides whether the text becomes a JSON string or a bare number or word: UpdateString
// with 12 stores "12", UpdateInt stores 12.
bool ClsJsonObject::updateMember(const char* method, const XString& path, const char* text, bool isString) {
    MethodCall call(*this, method);
    return setOf(FullPath(*this, path), text, isString, m_log);
}

bool ClsJsonObject::UpdateString(const XString& path, const XString& value) {
    return updateMember("UpdateString", path, value.getUtf8(), true);
}

bool ClsJsonObject::SetStringOf(const XString& path, const XString& value) {
    return updateMember("SetStringOf", path, value.getUtf8(), true);
}

bool ClsJsonObject::UpdateNumber(const XString& path, const XString& number) {
    return updateMember("UpdateNumber", path, number.getUtf8(), false);
}

bool ClsJsonObject::SetNumberOf(const XString& path, const XString& number) {
    return updateMember("SetNumberOf", path, number.getUtf8(), false);
}

bool ClsJsonObject::UpdateInt(const XString& path, int value) {
    return updateMember("UpdateInt", path, Digits(value), false);
}

bool ClsJsonObject::SetIntOf(const XString& path, int value) {
    return updateMember("SetIntOf", path, Digits(value), false);
}

bool ClsJsonObject::UpdateBool(const XString& path, bool value) {
    return updateMember("UpdateBool", path, value ? "true" : "false", false);
}

bool ClsJsonObject::SetBoolOf(const XString& path, bool value) {
    return updateMember("SetBoolOf", path, value ? "true" : "false", false);
}

bool ClsJsonObject::UpdateNull(const XString& path) { return updateMember("UpdateNull", path, "null", false); }

bool ClsJsonObject::SetNullOf(const XString& path) { return updateMember("SetNullOf", path, "null", false); }

bool ClsJsonObject::UpdateSb(const XString& path, const ClsStringBuilder& value) {
    return updateMember("UpdateSb", path, value.m_str.getUtf8(), true);
}

bool ClsJsonObject::UpdateBd(const XString& path, const XString& encoding, const ClsBinData& value) {
    MethodCall call(*this, "UpdateBd");
    StringBuffer text;
    // Encoding comes first, so bytes that can't be encoded leave the document unchanged.
    return value.m_data.encodeDB(encoding.getUtf8(), text, m_log) &&
           setOf(FullPath(*this, path), text.getString(), true, m_log);
}

bool ClsJsonObject::updateContainer(const char* method, const XString& path, bool object) {
    MethodCall call(*this, method);
    if (!needDoc()) return false;
    _zvJsonLock json(*this, _zvJsonLock::kByName);
    if (!json.m_node) return failWith(m_log, "Unable to lock my JSON object.");
    _zvJsonPath::Create kind = object ? _zvJsonPath::kObject : _zvJsonPath::kArray;
    _zvJsonPath::Place place;
    if (!pathFinder(*json.m_doc, m_log).navigate(json.m_node, FullPath(*this, path), kind, place)) {
        if (object) m_log.LogError("Path did not end at a JSON object (5)");
        return false;
    }
    // What isn't an object is replaced, a filled array included. With {"a":5}, UpdateNewObject on
    // a gives {"a":{}}; with {"a":[1,2]}, UpdateNewArray gives {"a":[]}.
    if (place.value().kind() != _zvJsonValue::kObject) {
        json.m_doc->setValue(place.node, place.index, _zvJsonDoc::makeEmpty(object));
        return true;
    }
    // Here the path ends at an object. UpdateNewObject succeeds and keeps its members;
    // UpdateNewArray fails rather than drop them.
    return object || failAtObject(FullPath(*this, path), "Path did not end at a JSON value (4)", m_log);
}

bool ClsJsonObject::UpdateNewArray(const XString& path) { return updateContainer("UpdateNewArray", path, false); }

bool ClsJsonObject::UpdateNewObject(const XString& path) { return updateContainer("UpdateNewObject", path, true); }
