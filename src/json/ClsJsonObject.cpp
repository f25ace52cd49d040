/*
 * Implements the JSON object handle: loading text, emitting it in several forms, and cloning or
 * finding objects in a shared document. The load methods end in loadUtf8, which refills the object
 * in place if the handle has one and starts a new document if not. The emitting methods go through
 * emitTo, which takes the layout from the handle. Methods reach the node through a _zvJsonLock,
 * whose null node means that the handle has no object at present. Such a lock is kept in a block
 * of its own where clearJson may follow.
 */
#include "json/ClsJsonObject.h"

#include <new>
#include <string_view>

#include "core/base/_clsPairLock.h"
#include "core/base/MethodCall.h"
#include "core/buffers/DataBuffer.h"
#include "core/files/FileSys.h"
#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "json/_zvJsonDoc.h"
#include "json/JsonSyntax.h"
#include "json/PredefinedJson.h"
#include "objects/ClsBinData.h"
#include "objects/ClsHashtable.h"
#include "objects/ClsStringBuilder.h"

ClsJsonObject* ClsJsonObject::createNewCls() { return new (std::nothrow) ClsJsonObject; }

// The prefix is this object's own, and null when there is none.
ClsJsonObject::~ClsJsonObject() { delete m_pathPrefix; }

// Here the handle stands on the document's root itself, while a new ClsJsonArray stands on a
// member of the root. The creator's reference is given back whether or not attaching worked.
bool ClsJsonObject::needDoc() const {
    if (m_doc) return true;
    _zvJsonDoc* doc = _zvJsonDoc::createNewObject();
    if (!doc) return false;
    bool attached = attach(doc, doc->root());
    doc->decRefCount();
    return attached;
}

// ---- Properties ----

void ClsJsonObject::get_DelimiterChar(XString& out) const {
    const char text[] = {m_delimiter, 0};
    out.setFromUtf8(text);
}

void ClsJsonObject::put_DelimiterChar(const XString& text) {
    CritSecExitor lock(this);
    StringBuffer trimmed(text.getUtf8());
    trimmed.trim2();
    // Blank text keeps the delimiter in use, and of longer text the first character counts: " /x"
    // gives "/".
    if (trimmed.getSize()) m_delimiter = trimmed.charAt(0);
}

void ClsJsonObject::get_PathPrefix(XString& out) const {
    CritSecExitor lock(this);
    out.setFromUtf8(m_pathPrefix ? m_pathPrefix->getString() : "");
}

void ClsJsonObject::put_PathPrefix(const XString& prefix) { setPathPrefix(prefix.getUtf8()); }

// The new prefix is made before the old one is deleted, so the argument may point into the old
// one. Blank text is stored as null, which get_PathPrefix gives back as an empty string.
void ClsJsonObject::setPathPrefix(const char* prefix) {
    CritSecExitor lock(this);
    StringBuffer* trimmed = StringBuffer::createNewSB(prefix);
    if (trimmed) trimmed->trim2();
    if (trimmed && trimmed->getSize() == 0) {
        delete trimmed;
        trimmed = nullptr;
    }
    delete m_pathPrefix;
    m_pathPrefix = trimmed;
}

// ---- Loading ----

static bool isArray(const DataBuffer& bytes) {
    const std::string_view text(reinterpret_cast<const char*>(bytes.getData2()), bytes.getSize());
    // Skips the bytes of a UTF-8 byte order mark and white space in any order, so a mark followed
    // by " [1]" counts as an array. Blank text has no such position and isn't one.
    const size_t start = text.find_first_not_of("\xEF\xBB\xBF \t\r\n");
    return start != text.npos && text[start] == '[';
}

// For bytes in an encoding that isn't known yet. Text from an XString is UTF-8 already and goes
// straight to loadUtf8.
bool ClsJsonObject::loadJson(DataBuffer& bytes, LogBase& log) { return jsonToUtf8(bytes, log) && loadUtf8(bytes, log); }

// Unlike an array's load, this one drops the old members before it parses, so a failed load leaves
// the handle without its former content.
bool ClsJsonObject::loadUtf8(DataBuffer& bytes, LogBase& log) {
    CritSecExitor lock(this);
    // The message doesn't stop the load. Looking at the first byte spares the usual text the scan
    // for an array.
    if (bytes.firstByte() != '{' && isArray(bytes))
        log.LogError("This is a JSON array, of which only the first object is loaded. ZvJsonArrayU loads all of it.");
    _zvJsonDoc::ParseOptions options;
    options.lowerCaseNames = m_lowerCaseNames;
    options.postmanVariables = log.hasOption("PostmanVariables");

    // A small text is copied, so that it can be told in which line something is wrong.
    static constexpr unsigned int kSmall = 1 << 20;
    // At exactly 1 MiB the text is still copied; from one byte more, a new document takes it over,
    // which saves a second copy of a large text.
    const bool takeText = bytes.getSize() > kSmall;
    _zvJsonDoc::ParseResult result = _zvJsonDoc::kNoMemory;
    TextFault fault;
    bool parsed = false;
    {
        _zvJsonLock json(*this);
        if (json.m_node) {
            // Parsing adds to the node, so the old members have to go first. Keeping the node lets
            // other handles on this object see the new content.
            json.m_doc->removeAll(json.m_node);
            result = json.m_doc->parse(bytes, false, json.m_node, options, &fault);
            _zvJsonDoc::logProblems(result, fault, bytes, log);
            parsed = true;
        }
    }
    // Reached when the handle has no document, or when its object is gone from the document.
    if (!parsed) {
        clearJson();  // others may still use a document that has lost this handle's object
        if (needDoc()) {
            result = m_doc->parse(bytes, takeText, m_doc->root(), options, &fault);
            _zvJsonDoc::logProblems(result, fault, bytes, log);
        }
    }
    if (result == _zvJsonDoc::kParsed) return true;
    // Drops what a failed parse may have left half built. The next method that calls needDoc
    // starts with an empty document.
    clearJson();
    return false;
}

// The text goes by its length and needs no terminating zero. It is borrowed, so the caller keeps
// it.
bool ClsJsonObject::load(const void* text, unsigned int length, LogBase& log) {
    MethodCall call(*this, "loadJson");
    DataBuffer bytes;
    bytes.borrowData(text, length);
    return loadJson(bytes, log);
}

bool ClsJsonObject::loadText(const char* method, const XString& text) {
    MethodCall call(*this, method);
    DataBuffer bytes;
    bytes.m_secure = text.getSecureX();
    bytes.borrowData(text.getUtf8(), text.getSizeUtf8());
    return call.ends(loadUtf8(bytes, m_log));
}

// The lock is held from the test for a file until the load is done, though LoadFile and loadText
// each open a method call of their own.
bool ClsJsonObject::Load(const XString& textOrPath) {
    static constexpr unsigned int kMaxPath = 511;
    CritSecExitor lock(this);
    const StringBuffer& text = textOrPath.getUtf8Sb();
    // A "{" settles that the text is JSON. A short array such as "[1]" has none, so it is first
    // looked up as a file name and then parsed.
    if (text.getSize() <= kMaxPath && !text.containsChar('{') &&
        FileSys::fileExistsUtf8(text.getString(), nullptr, nullptr)) {
        return LoadFile(textOrPath);
    }
    return loadText("Load", textOrPath);
}

bool ClsJsonObject::LoadSb(const ClsStringBuilder& text) { return loadText("LoadSb", text.m_str); }

bool ClsJsonObject::LoadBd(const ClsBinData& data) {
    MethodCall call(*this, "LoadBd");
    DataBuffer bytes;
    bytes.m_secure = data.m_data.m_secure;
    bytes.borrowData(data.m_data.getData2(), data.m_data.getSize());
    // The bytes may be in any encoding that jsonToUtf8 takes, so they go through loadJson, while
    // the string loads skip that step.
    return call.ends(loadJson(bytes, m_log));
}

bool ClsJsonObject::LoadFile(const XString& path) {
    MethodCall call(*this, "LoadFile");
    m_log.LogDataX("path", path);
    DataBuffer bytes;
    if (!bytes.loadFileUtf8(path.getUtf8(), &m_log)) return false;
    return call.ends(loadJson(bytes, m_log));
}

bool ClsJsonObject::LoadPredefined(const XString& name) {
    MethodCall call(*this, "LoadPredefined");
    StringBuffer text;
    if (!PredefinedJson::getPredefinedJson(name.getUtf8(), text))
        return notFound(m_log, "predefined JSON", name.getUtf8());
    DataBuffer bytes;
    bytes.takeString(text);
    return loadJson(bytes, m_log);
}

bool ClsJsonObject::hasLosses() const {
    CritSecExitor lock(this);
    const _zvJsonLock json(*this);
    return json.m_doc && json.m_doc->hasLosses();
}

// An object in a document is emptied in place, so that other handles on it see the change. A
// handle without one gets a new, empty document.
void ClsJsonObject::clear(LogBase& /*log*/) {
    CritSecExitor lock(this);
    {
        _zvJsonLock json(*this);
        if (json.m_node) {
            json.m_doc->removeAll(json.m_node);
            return;
        }
    }
    clearJson();
    needDoc();
}

void ClsJsonObject::Clear() {
    MethodCall call(*this, "Clear");
    clear(m_log);
}

// ---- Emitting ----

bool ClsJsonObject::emitTo(StringBuffer& out, _zvJsonEmitParams& params, LogBase& log) const {
    CritSecExitor lock(this);
    if (!needDoc()) {
        if (log.m_verboseLogging) log.LogError("Failed to check/init new doc.");
        return false;
    }
    // These two come from the handle and overwrite what the caller set. The caller's variables and
    // m_omitEmpty are kept.
    params.m_compact = m_emitCompact;
    params.m_crlf = m_emitCrLf;
    _zvJsonLock json(*this);
    if (json.m_node) return json.m_doc->emit(json.m_node, params, out);
    return failWith(log, "Internal Error: Failed to lock JSON object.");
}

bool ClsJsonObject::emitToSb(StringBuffer& out, LogBase& log) {
    _zvJsonEmitParams params;
    return emitTo(out, params, log);
}

bool ClsJsonObject::emitToSbWithSubs(StringBuffer& out, _zvHashMap& vars, bool omitEmpty, LogBase& log) {
    _zvJsonEmitParams params;
    params.m_vars = &vars;
    params.m_omitEmpty = omitEmpty;
    return emitTo(out, params, log);
}

// Encodes into a buffer of its own, so that cutting the padding can't touch what out already ends
// with. The two bytes {} encode to "e30=" and are appended as "e30".
bool ClsJsonObject::emitAsBase64Url(StringBuffer& out, LogBase& log) {
    StringBuffer json, encoded;
    if (!emitToSb(json, log)) return false;
    // The encoded text holds the same content as the JSON, so it takes over the secure setting
    // before anything is written to it.
    encoded.setSecureBuf(json.getSecureBuf());
    if (!DataBuffer::encodeDB2("base64url", json.getString(), json.getSize(), encoded)) {
        return false;
    }
    while (encoded.lastChar() == '=') encoded.shorten(1);
    return out.append(encoded);
}

bool ClsJsonObject::Emit(XString& out) {
    MethodCall call(*this, "Emit");
    out.clear();
    return call.ends(emitToSb(out.getUtf8Sb_rw(), m_log));
}

bool ClsJsonObject::EmitSb(ClsStringBuilder& out) {
    MethodCall call(*this, "EmitSb");
    return call.ends(emitToSb(out.m_str.getUtf8Sb_rw(), m_log));
}

bool ClsJsonObject::EmitBd(ClsBinData& out) {
    MethodCall call(*this, "EmitBd");
    StringBuffer text;
    bool ok = emitToSb(text, m_log);
    // An empty target takes the text over without a copy; otherwise the text is added at the end.
    // When emitting fails, the target stays as it was.
    if (ok && out.m_data.empty()) {
        out.m_data.takeString(text);
    } else {
        ok = ok && out.m_data.append(text);
    }
    return call.ends(ok);
}

bool ClsJsonObject::EmitWithSubs(ClsHashtable& vars, bool omitEmpty, XString& out) {
    _clsPairLock lock(*this, vars);
    LogContextExitor context(*this, "EmitWithSubs");
    out.clear();
    // A table without a map gives false, and by then the output has already been cleared.
    return vars.map() && emitToSbWithSubs(out.getUtf8Sb_rw(), *vars.map(), omitEmpty, m_log);
}

bool ClsJsonObject::_toString(XString& out) const {
    out.clear();
    _zvJsonEmitParams params;
    LogNull log;
    return emitTo(out.getUtf8Sb_rw(), params, log);
}

bool ClsJsonObject::WriteFile(const XString& path) {
    MethodCall call(*this, "WriteFile");
    StringBuffer text;
    // The whole text is made before the file is touched, so a failure to emit leaves an existing
    // file alone.
    return emitToSb(text, m_log) && text.saveToFileUtf8(path.getUtf8(), &m_log);
}

// Stores the compact form whatever the handle's setting is. The setting is put back before the
// result is looked at, so that a failure can't leave it changed.
bool ClsJsonObject::Predefine(const XString& name) {
    MethodCall call(*this, "Predefine");
    bool compact = m_emitCompact;
    m_emitCompact = true;
    StringBuffer text;
    bool emitted = emitToSb(text, m_log);
    m_emitCompact = compact;
    return emitted && PredefinedJson::addPredefinedJson(name.getUtf8(), text);
}

// ---- The document and copies of it ----

ClsJsonObject* ClsJsonObject::Clone() {
    // The caller gets the new handle. A copy that couldn't be filled is deleted here.
    ClsJsonObject* copy = createNewCls();
    if (copy && cloneJsonTo(*copy)) return copy;
    if (copy) copy->deleteSelf();
    return nullptr;
}

// Copies by emitting and parsing again, so a new target gets a document of its own, with this
// object as the root even if it was nested before.
bool ClsJsonObject::cloneJsonTo(ClsJsonObject& target) {
    _clsPairLock lock(*this, target);
    LogContextExitor context(*this, "Clone");
    StringBuffer text;
    if (!emitToSb(text, m_log)) return false;
    DataBuffer bytes;
    bytes.m_secure = text.getSecureBuf();
    bytes.takeString(text);
    // Parsing the emitted text can't show that the source was incomplete, so that is asked here
    // and noted on the target's document after the load.
    const bool isIncomplete = hasLosses();
    if (!target.loadJson(bytes, m_log)) return false;
    const _zvJsonLock json(target);
    if (json.m_doc && isIncomplete) json.m_doc->noteLosses();
    return true;
}

ClsJsonObject* ClsJsonObject::GetDocRoot() {
    MethodCall call(*this, "GetDocRoot");
    _zvJsonLock json(*this);
    if (!json.m_node) m_log.LogError("The JSON object is empty.");
    // The new handle shares the document, so changes made through it show in this object as well.
    return json.m_node ? handleOn<ClsJsonObject>(json.m_doc, json.m_doc->root()) : nullptr;
}

ClsJsonObject* ClsJsonObject::FindObjectWithMember(const XString& name) {
    MethodCall call(*this, "FindObjectWithMember");
    if (!needDoc()) return nullptr;
    _zvJsonLock json(*this);
    if (!json.m_node) return nullptr;
    const StringBuffer& text = name.getUtf8Sb();
    // The search starts at this handle's object and not at the document's root.
    _zvJsonNode* found = json.m_doc->findObjectWithMember(json.m_node, text.getString(), text.getSize());
    if (!found) notFound(m_log, "object with a member", name.getUtf8());
    return handleOn<ClsJsonObject>(json.m_doc, found);
}
