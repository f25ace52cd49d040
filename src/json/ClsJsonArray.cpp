/*
 * Implements the JSON array handle: loading, emitting, searching and changing one array inside a
 * document that other handles may share. A document made here has a root object whose first member
 * is the array. Methods take a _zvJsonLock to reach the document and the node, and a null node
 * means that there is nothing to work on. Those that write or emit call needDoc before that lock,
 * so that a new array gets its document first. Loading either refills the array in place or moves
 * the handle to a new document, depending on who else can see it.
 */
#include "json/ClsJsonArray.h"

#include <new>
#include <utility>

#include "core/base/_clsPairLock.h"
#include "core/base/MethodCall.h"
#include "core/buffers/DataBuffer.h"
#include "core/files/FileSys.h"
#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "json/_zvJsonDoc.h"
#include "json/ClsJsonObject.h"
#include "json/JsonSyntax.h"
#include "json/RecordSearch.h"
#include "objects/ClsDateTime.h"
#include "objects/ClsStringBuilder.h"

// Gives null when memory runs out, instead of throwing.
ClsJsonArray* ClsJsonArray::createNewCls() { return new (std::nothrow) ClsJsonArray; }

// Puts an empty array into the root object of a new document and attaches this handle to it. It is
// const because emitting needs it, too: a new array emits as an empty one.
bool ClsJsonArray::needDoc() const {
    if (m_doc) return true;
    _zvJsonDoc* doc = _zvJsonDoc::createNewObject();
    if (!doc) return false;
    bool ok = doc->insertMember(doc->root(), -1, _zvJsonDoc::nameOfArray(), _zvJsonDoc::makeEmpty(false)) &&
              attach(doc, doc->nodeOf(doc->root()->valueAt(0)));
    // Gives back the creator's reference, whether or not the handle was attached.
    doc->decRefCount();
    return ok;
}

// ---- Loading ----

// Whether others can see the array: in a document, or through a handle of their own.
static bool isShared(const _zvJsonLock& json) {
    // The array is private when it is the root's single member and just one handle, this one, is
    // on it. A handle on the root, a second member, a place deeper in the document or another
    // handle on the same array makes it shared.
    const _zvJsonNode* const root = json.m_doc->root();
    return root->anchor()->handles > 0 || root->m_count != 1 || root->valueAt(0).node() != json.m_node ||
           json.m_node->anchor()->handles > 1;
}

// Parses first and changes the array afterwards, in both branches, so that bad text costs nothing:
// an array [1,2] that is given "[3" still holds 1 and 2.
bool ClsJsonArray::loadJsonArray(const DataBuffer& json, LogBase& log) {
    static constexpr unsigned int kMaxPath = 199;
    CritSecExitor lock(this);
    DataBuffer text;
    text.m_secure = json.m_secure;
    text.borrowData(json.getData2(), json.getSize());
    if (!jsonToUtf8(text, log)) return false;
    // Just a hint in the log for callers who passed a path. The text is parsed all the same.
    if (text.getSize() <= kMaxPath && !text.containsChar('['))
        log.LogInfo("Attention: The contents of the JSON should be passed to this method, NOT the file path.");

    // The parser isn't given the text to keep, since logProblems reads it again afterwards to
    // describe a fault.
    const auto parse = [&](_zvJsonDoc& doc, _zvJsonNode* object) {
        _zvJsonDoc::ParseOptions options;
        options.isArray = true;
        TextFault fault;
        const _zvJsonDoc::ParseResult result = doc.parse(text, false, object, options, &fault);
        _zvJsonDoc::logProblems(result, fault, text, log);
        return result == _zvJsonDoc::kParsed;
    };
    {
        const _zvJsonLock shared(*this);
        // Other handles must go on seeing this very node, so its elements are exchanged and the
        // document stays.
        if (shared.m_node && isShared(shared)) {
            // A temporary object in the same document receives the parsed text, so that its values
            // can move into the array without being copied to another document.
            _zvJsonValue parsed = _zvJsonDoc::makeEmpty(true);
            _zvJsonNode* const object = shared.m_doc->nodeOf(parsed);
            bool loaded = object && parse(*shared.m_doc, object);
            if (loaded) {
                shared.m_doc->removeAll(shared.m_node);
                // The exchange leaves an empty slot in the temporary object. Otherwise the release
                // below would also free the entries that the array has just taken.
                loaded = shared.m_doc->appendEntries(shared.m_node,
                                                     std::exchange(object->valueAt(0), {_zvJsonValue::kNone}));
            }
            // Runs after a failed parse as well, to give back whatever the temporary object holds.
            shared.m_doc->release(parsed);
            return loaded;
        }
    }

    // Nobody else sees the array, so a new document can replace the old one. The lock on the old
    // one has ended with the block above, before clearJson lets go of it.
    _zvJsonDoc* doc = _zvJsonDoc::createNewObject();
    if (!doc) return false;
    bool loaded = parse(*doc, doc->root());
    if (loaded) {
        // Comes after the successful parse, since the old elements are lost here.
        clearJson();
        loaded = attach(doc, doc->nodeOf(doc->root()->valueAt(0)));
    }
    doc->decRefCount();
    return loaded;
}

// Text with a "[" is taken as JSON without a look at the disk. "data.json" has none, so it is read
// as a file if one of that name exists, and is parsed as JSON otherwise.
bool ClsJsonArray::Load(const XString& textOrPath) {
    static constexpr unsigned int kMaxPath = 511;
    MethodCall call(*this, "Load");
    const StringBuffer& text = textOrPath.getUtf8Sb();
    DataBuffer bytes;
    bytes.m_secure = textOrPath.getSecureX();
    if (text.getSize() <= kMaxPath && !text.containsChar('[') &&
        FileSys::fileExistsUtf8(text.getString(), nullptr, nullptr)) {
        // Once the file exists, its name isn't tried as JSON, even when reading fails.
        return bytes.loadFileUtf8(text.getString(), &m_log) && loadJsonArray(bytes, m_log);
    }
    bytes.borrowData(text.getString(), text.getSize());
    return loadJsonArray(bytes, m_log);
}

bool ClsJsonArray::LoadSb(const ClsStringBuilder& text) {
    MethodCall call(*this, "LoadSb");
    DataBuffer bytes;
    const StringBuffer& utf8 = text.m_str.getUtf8Sb();
    bytes.m_secure = text.m_str.getSecureX();
    bytes.borrowData(utf8.getString(), utf8.getSize());
    return loadJsonArray(bytes, m_log);
}

void ClsJsonArray::Clear() {
    MethodCall call(*this, "Clear");
    _zvJsonLock json(*this);
    // The node stays in the document, so other handles on it see an empty array. Without a
    // document there is nothing to do.
    if (json.m_node) json.m_doc->removeAll(json.m_node);
}

// ---- Emitting ----

bool ClsJsonArray::emitTo(StringBuffer& out, LogBase& log) const {
    CritSecExitor lock(this);
    if (!needDoc()) return false;
    _zvJsonEmitParams params;
    params.m_compact = m_emitCompact;
    params.m_crlf = m_emitCrLf;
    _zvJsonLock json(*this);
    if (json.m_node) return json.m_doc->emit(json.m_node, params, out);
    return failWith(log, "Cannot lock JSON value.");
}

bool ClsJsonArray::Emit(XString& out) {
    MethodCall call(*this, "Emit");
    out.clear();
    return emitTo(out.getUtf8Sb_rw(), m_log);
}

bool ClsJsonArray::EmitSb(ClsStringBuilder& out) {
    MethodCall call(*this, "EmitSb");
    return emitTo(out.m_str.getUtf8Sb_rw(), m_log);
}

// Logs to a LogNull, so that turning the array into text leaves the log of the last method as it
// was.
bool ClsJsonArray::_toString(XString& out) const {
    out.clear();
    LogNull log;
    return emitTo(out.getUtf8Sb_rw(), log);
}

// ---- Reading ----

int ClsJsonArray::TypeAt(int index) {
    MethodCall call(*this, "TypeAt");
    _zvJsonLock json(*this);
    const _zvJsonValue* value = json.valueAt(index);
    return value ? json.m_doc->typeOf(*value) : kJsonNone;
}

bool ClsJsonArray::DateAt(int index, ClsDateTime& out) {
    MethodCall call(*this, "DateAt");
    StringBuffer text;
    // A missing element is logged here. For one that exists, the result is whether its text could
    // be read as a date.
    return sbAt(index, text) ? readDate(text, out) : notFoundAt(m_log, "value", index);
}

bool ClsJsonArray::DtAt(int index, bool local, ClsDtObj& out) {
    MethodCall call(*this, "DtAt");
    StringBuffer text;
    return sbAt(index, text) ? readDt(text, local, out) : notFoundAt(m_log, "value", index);
}

ClsJsonObject* ClsJsonArray::ObjectAt(int index) {
    MethodCall call(*this, "ObjectAt");
    _zvJsonLock json(*this);
    _zvJsonValue* value = json.valueAt(index);
    // The kind is checked before nodeOf is asked for a node, so an element of another type is
    // reported as not found.
    if (!value || value->kind() != _zvJsonValue::kObject) {
        notFoundAt(m_log, "object", index);
        return nullptr;
    }
    return handleOn<ClsJsonObject>(json.m_doc, json.m_doc->nodeOf(*value));
}

ClsJsonArray* ClsJsonArray::ArrayAt(int index) {
    MethodCall call(*this, "ArrayAt");
    _zvJsonLock json(*this);
    _zvJsonValue* value = json.valueAt(index);
    if (!value || value->kind() != _zvJsonValue::kArray) {
        notFoundAt(m_log, "array", index);
        return nullptr;
    }
    // It emits in the default layout, unlike one from an object: callers compare and sign such texts.
    return handleOn<ClsJsonArray>(json.m_doc, json.m_doc->nodeOf(*value));
}

// The first element whose text matches; -1 when there is none. The kind tells searches with the same key apart.
template <typename TextOf>
static int indexOf(const _zvJsonLock& json, const char* key, char kind, const XString& pattern, bool caseSensitive,
                   TextOf textOf) {
    if (!json.m_node) return -1;
    RecordSearch<TextOf> search(*json.m_doc, key, kind, pattern.getUtf8(), caseSensitive, textOf);
    // An index at or beyond the count means no match: with 3 elements, a 3 from the search becomes
    // -1.
    const unsigned int found = search.first(json.m_node);
    return found < json.m_node->m_count ? static_cast<int>(found) : -1;
}

int ClsJsonArray::FindString(const XString& pattern, bool caseSensitive) {
    MethodCall call(*this, "FindString");
    _zvJsonLock json(*this);
    // Elements are compared by their text, whatever their type, so a pattern can match a number as
    // well as a string.
    const auto textOf = [&json](const _zvJsonValue& value, StringBuffer& out) {
        return value.kind() != _zvJsonValue::kNone && json.m_doc->appendText(value, out);
    };
    // The kind keeps this search apart from FindObject for a member whose name is a single
    // quotation mark, which has the same key.
    return indexOf(json, "\"", '\1', pattern, caseSensitive, textOf);
}

int ClsJsonArray::FindObject(const XString& name, const XString& pattern, bool caseSensitive) {
    MethodCall call(*this, "FindObject");
    _zvJsonLock json(*this);
    // Elements that aren't objects, or lack the member, have no text and are passed over. The
    // index returned still counts them.
    const auto textOf = [&](const _zvJsonValue& value, StringBuffer& out) {
        const bool isObject = value.kind() == _zvJsonValue::kObject && value.node();
        const _zvJsonValue* member = isObject ? json.m_doc->findDecoded(value.node(), name.getUtf8()) : nullptr;
        return member && json.m_doc->appendText(*member, out);
    };
    return indexOf(json, name.getUtf8(), '\0', pattern, caseSensitive, textOf);
}

// ---- Changing ----

bool ClsJsonArray::addElement(const char* method, int index, const char* text, bool isString) {
    // The value is made completely before it is inserted, so text that makeText refuses leaves the
    // array unchanged.
    MethodCall call(*this, method);
    if (!needDoc()) return false;
    _zvJsonLock json(*this);
    _zvJsonValue value;
    return json.m_node && json.m_doc->makeText(text, isString, value, m_log) &&
           json.m_doc->insertElement(json.m_node, index, value);
}

bool ClsJsonArray::AddStringAt(int index, const XString& value) {
    return addElement("AddStringAt", index, value.getUtf8(), true);
}

bool ClsJsonArray::AddNumberAt(int index, const XString& number) {
    return addElement("AddNumberAt", index, number.getUtf8(), false);
}

// The temporary Digits lives until the call returns, so the text that it lends stays valid
// throughout.
bool ClsJsonArray::AddIntAt(int index, int value) { return addElement("AddIntAt", index, Digits(value), false); }

bool ClsJsonArray::AddBoolAt(int index, bool value) {
    return addElement("AddBoolAt", index, value ? "true" : "false", false);
}

bool ClsJsonArray::AddNullAt(int index) { return addElement("AddNullAt", index, "null", false); }

bool ClsJsonArray::addContainer(const char* method, int index, bool object) {
    MethodCall call(*this, method);
    if (!needDoc()) return false;
    _zvJsonLock json(*this);
    if (json.m_node) return json.m_doc->insertElement(json.m_node, index, _zvJsonDoc::makeEmpty(object));
    return failWith(m_log, "Cannot lock JSON value.");
}

bool ClsJsonArray::AddObjectAt(int index) { return addContainer("AddObjectAt", index, true); }

bool ClsJsonArray::AddArrayAt(int index) { return addContainer("AddArrayAt", index, false); }

// The copies are complete before they are attached, so that the source may be the target or stand around it.
bool ClsJsonArray::AddObjectCopyAt(int index, ClsJsonObject& source) {
    _clsPairLock lock(*this, source);
    source.getLogBase().ClearLog();
    LogContextExitor context(*this, "AddObjectCopyAt");
    if (!needDoc()) return false;
    // The copy is built in a pool of its own, outside the target's document. Adding the object
    // {"a":[]} to its own array "a" therefore gives {"a":[{"a":[]}]} and no cycle.
    _zvJsonPool pool;
    _zvJsonValue copy;
    if (!source.copyNode(true, pool, copy)) return false;
    _zvJsonLock json(*this);
    if (json.m_node) {
        // The document must own the copy's memory before the value is linked in, because the pool
        // ends with this method.
        if (json.m_doc->adopt(pool, copy) && json.m_doc->insertElement(json.m_node, index, copy)) return true;
    }
    return failWith(m_log, "Failed to add object at the given index.");
}

// Copies the source's elements before appending, so an array can be appended to itself: [1,2]
// becomes [1,2,1,2].
bool ClsJsonArray::AppendArrayItems(ClsJsonArray& source) {
    _clsPairLock lock(*this, source);
    if (&source != this) source.getLogBase().ClearLog();
    LogContextExitor context(*this, "AppendArrayItems");
    if (!needDoc()) return false;
    _zvJsonPool pool;
    _zvJsonValue copy;
    if (!source.copyNode(false, pool, copy)) return false;
    _zvJsonLock json(*this);
    return json.m_node && json.m_doc->adopt(pool, copy) && json.m_doc->appendEntries(json.m_node, copy);
}

bool ClsJsonArray::DeleteAt(int index) {
    MethodCall call(*this, "DeleteAt");
    _zvJsonLock json(*this);
    // This check also makes the cast below sound, as a negative index would turn into a huge
    // unsigned one.
    if (!json.valueAt(index)) return notFoundAt(m_log, "value", index);
    json.m_doc->remove(json.m_node, static_cast<unsigned int>(index));
    return true;
}

bool ClsJsonArray::Swap(int index1, int index2) {
    MethodCall call(*this, "Swap");
    _zvJsonLock json(*this);
    if (!json.m_node) return failWith(m_log, "The array is empty.");
    // With an index outside the array nothing moves, yet the result is true. False is kept for a
    // handle that has no array.
    if (json.valueAt(index1) && json.valueAt(index2)) {
        json.m_doc->swap(json.m_node, static_cast<unsigned int>(index1), static_cast<unsigned int>(index2));
    }
    return true;
}
