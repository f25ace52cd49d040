/*
 * Finds, reads and deletes array elements by the text at a path inside them, and applies put and
 * patch changes to the document. The record methods lock the document, go to the array and let
 * RecordMatcher test its elements. FirebaseApplyEvent parses an event into a temporary object and
 * hands its path, data and type to firebasePut or firebasePatch; FirebasePut and FirebasePatch
 * call the same two with -1 for an unknown type. Those two set the object's shared delimiter to
 * "/" for their duration, so they hold the object's lock throughout.
 */
#include "core/base/_clsOwner.h"
#include "core/base/MethodCall.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "json/_zvJsonDoc.h"
#include "json/_zvJsonPath.h"
#include "json/ClsJsonObject.h"
#include "json/FullPath.h"
#include "json/JsonSyntax.h"
#include "json/RecordSearch.h"

// Records in arrays, and changes streamed by a remote database.

// ---- Records ----

// Finds records by the text at a path inside each of them.
class ClsJsonObject::RecordMatcher {
  public:
    // Keeps a reference to doc and bare pointers to the texts of relPath and pattern, so all three
    // must outlive the matcher. The caller holds the document's lock for as long as it searches.
    RecordMatcher(const ClsJsonObject& owner, _zvJsonDoc& doc, const XString& relPath, const XString& pattern,
                  bool caseSensitive)
        : m_doc(doc),
          m_finder(owner.pathFinder(doc, m_silent)),
          m_path(relPath.getUtf8()),
          m_delimiter(owner.m_delimiter),
          m_pattern(pattern.getUtf8()),
          m_caseSensitive(caseSensitive) {}

    // An element that is no object or lacks the path doesn't match, whatever the pattern, because
    // textAt fails before the comparison.
    bool matches(_zvJsonValue& element) {
        return textAt(element, m_path, m_text) && m_text.matches(m_pattern, m_caseSensitive);
    }
    // Replaces `out`. False when the element is no object or the path ends at one.
    bool textAt(_zvJsonValue& element, const char* path, StringBuffer& out) {
        // matches passes the same buffer for record after record, so the text of the last one must
        // go first.
        out.weakClear();
        _zvJsonPath::Place place;
        return element.kind() == _zvJsonValue::kObject && element.node() &&
               m_finder.navigate(element.node(), path, _zvJsonPath::kNothing, place) &&
               place.value().kind() != _zvJsonValue::kObject && m_doc.appendText(place.value(), out);
    }
    // The index from which on, and of, the next match; the array's size when there is none.
    unsigned int next(_zvJsonNode* array, unsigned int index) {
        while (index < array->m_count && !matches(array->valueAt(index))) ++index;
        return index;
    }
    unsigned int first(_zvJsonNode* array) {
        const auto textOf = [this](_zvJsonValue& record, StringBuffer& out) { return textAt(record, m_path, out); };
        // A path with an index, such as tags[0].name, is tested record by record. A plain path
        // goes to RecordSearch, which gets textOf to read a record. Either way, a result equal to
        // m_count means no match.
        if (strchr(m_path, '[')) return next(array, 0);  // the indexes I, J and K may steer it
        return RecordSearch(m_doc, m_path, m_delimiter, m_pattern, m_caseSensitive, textOf).first(array);
    }

  private:
    // Must stay declared before m_finder: members are built in the order of declaration, and
    // m_finder is made with this log.
    LogNull m_silent;  // most records may lack the path
    _zvJsonDoc& m_doc;
    _zvJsonPath m_finder;
    const char* m_path;
    char m_delimiter;
    const char* m_pattern;
    bool m_caseSensitive;
    StringBuffer m_text;
};

static constexpr char kNoRecord[] = "No record of the array matches.";

ClsJsonObject* ClsJsonObject::FindRecord(const XString& arrayPath, const XString& relPath, const XString& pattern,
                                         bool caseSensitive) {
    MethodCall call(*this, "FindRecord");
    if (!needDoc()) return nullptr;
    _zvJsonLock json(*this);
    // PathPrefix goes in front of arrayPath only; relPath starts at each record.
    if (_zvJsonNode* array = navigateToArray(json, FullPath(*this, arrayPath), m_log)) {
        RecordMatcher matcher(*this, *json.m_doc, relPath, pattern, caseSensitive);
        unsigned int found = matcher.first(array);
        // A match is an object with a node, since matches has tested both, so node() can be handed
        // on as it is.
        if (found < array->m_count) return handleOn<ClsJsonObject>(json.m_doc, array->valueAt(found).node());
        m_log.LogError(kNoRecord);
    }
    logSuccessFailure(false);
    return nullptr;
}

bool ClsJsonObject::FindRecordString(const XString& arrayPath, const XString& relPath, const XString& pattern,
                                     bool caseSensitive, const XString& returnPath, XString& out) {
    MethodCall call(*this, "FindRecordString");
    out.clear();
    if (!needDoc()) return false;
    _zvJsonLock json(*this);
    if (_zvJsonNode* array = navigateToArray(json, FullPath(*this, arrayPath), m_log)) {
        RecordMatcher matcher(*this, *json.m_doc, relPath, pattern, caseSensitive);
        unsigned int found = matcher.first(array);
        StringBuffer text;
        if (found < array->m_count) {
            // returnPath starts at the record found. Unlike the search, this read logs to m_log,
            // so a matching record without returnPath is reported.
            return textAt(*json.m_doc, array->valueAt(found).node(), returnPath.getUtf8(), text, m_log) &&
                   out.takeFromUtf8Sb(text);
        }
        m_log.LogError(kNoRecord);
    }
    return call.ends(false);
}

int ClsJsonObject::DeleteRecords(const XString& arrayPath, const XString& relPath, const XString& pattern,
                                 bool caseSensitive) {
    MethodCall call(*this, "DeleteRecords");
    if (!needDoc()) return 0;
    _zvJsonLock json(*this);
    _zvJsonNode* array = navigateToArray(json, FullPath(*this, arrayPath), m_log);
    int numDeleted = 0;
    if (array) {
        RecordMatcher matcher(*this, *json.m_doc, relPath, pattern, caseSensitive);
        // i isn't advanced here: a deleted element is no object any more, so next passes over it.
        // With matches at 0 and 2 of 3 records, next gives 0, then 2, then 3, which ends the loop
        // with numDeleted at 2.
        for (unsigned int i = 0; (i = matcher.next(array, i)) < array->m_count; ++numDeleted) {
            json.m_doc->replace(array->valueAt(i), _zvJsonValue{_zvJsonValue::kNone});
        }
        // The gaps are closed once, after the scan, so indexes and m_count hold still while the
        // loop runs.
        json.m_doc->removeNones(array);
    }
    // A missing array and an array without matches both return 0; the outcome logged tells them
    // apart, as finding no match is a success.
    logSuccessFailure(array != nullptr);
    return numDeleted;
}

// ---- Changes streamed by a remote database ----

namespace {

// Names in these paths are separated by "/" whatever the object's delimiter is.
class SlashDelimiter {
  public:
    // Changes the object's own field, so the object's lock must be held as long as this lives.
    // Declared after the lock, it is destroyed first and puts the delimiter back before the lock
    // is released.
    explicit SlashDelimiter(char& delimiter) : m_delimiter(delimiter), m_saved(delimiter) { delimiter = '/'; }
    ~SlashDelimiter() { m_delimiter = m_saved; }
    // A copy would put the delimiter back a second time, perhaps after someone else had changed
    // it.
    SlashDelimiter(const SlashDelimiter&) = delete;
    SlashDelimiter& operator=(const SlashDelimiter&) = delete;

  private:
    char& m_delimiter;
    char m_saved;
};

// The names must stay in the order of the kJson codes, which are looked up less 1. A code outside
// the range, such as the -1 of an untyped value, gives "unknown".
const char* typeName(int type) {
    static const char* const names[] = {"string", "number", "object", "array", "bool", "null"};
    return type >= kJsonString && type <= kJsonNull ? names[type - 1] : "unknown";
}

// Blanks around the path don't count: "", "  " and " / " are the root, "/a" isn't.
bool isRootPath(const char* path) {
    StringBuffer trimmed(path);
    trimmed.trim2();
    return trimmed.getSize() == 0 || trimmed.equals("/");
}

// The type of a value that came without one: what its text looks like.
int guessType(const StringBuffer& text) {
    // An opening brace is enough for an object, and errors show when it is parsed. A bracket needs
    // strict JSON behind it, so "[draft] note" is a string.
    if (text.beginsWith("{")) return kJsonObject;
    if (text.beginsWith("[") && isStrictJson(text.getString())) return kJsonArray;
    if (text.equals("null")) return kJsonNull;
    if (text.equals("true") || text.equals("false")) return kJsonBool;
    // Exponents are left out: in 1e5 the span ends after 1 of 3 characters, so it becomes a
    // string, while -12.5 goes on to isNumber.
    bool digits = strspn(text.getString(), "0123456789-.") == text.getSize();
    return digits && _zvJsonDoc::isNumber(text) ? kJsonNumber : kJsonString;
}

}  // namespace

bool ClsJsonObject::firebasePut(const char* path, const char* value, int dataType, LogBase& log) {
    CritSecExitor lock(this);
    SlashDelimiter slash(m_delimiter);
    if (log.m_verboseLogging) {
        log.LogData("path", path);
        log.LogData("dataType", typeName(dataType));
    }
    StringBuffer text(value);
    text.trim2();
    // A negative type means that none is known, and the text decides.
    bool typed = dataType >= 0;
    int type = typed ? dataType : guessType(text);

    if (isRootPath(path)) {
        if (log.m_verboseLogging) log.LogInfo("Simple load...");
        if (type == kJsonNull) {  // the remote database was emptied
            clear(log);
            return true;
        }
        DataBuffer bytes;
        // Text that isn't an object isn't passed on: loadJson then gets no bytes.
        if (type == kJsonObject) bytes.append(text);
        return loadJson(bytes, log);
    }

    if (!needDoc()) return false;
    _zvJsonLock json(*this);
    _zvJsonPath::Place place;
    bool found = json.m_node && pathFinder(*json.m_doc, log).navigate(json.m_node, path, _zvJsonPath::kString, place);
    if (type == kJsonNull) {
        // Null deletes. In {"a":1,"b":2} a null for a leaves {"b":2}, whereas in an array it is
        // stored as null.
        if (found && place.node->isObject()) {
            if (log.m_verboseLogging) log.LogDataUint32("removingMemberAt", place.index);
            json.m_doc->remove(place.node, place.index);
        } else if (found) {  // the elements behind it keep their places
            json.m_doc->replace(place.value(), _zvJsonValue::shortText("null", 4, false));
        }
        // Deleting what isn't there counts as success; it fails only when the document has no
        // node.
        return json.m_node != nullptr;
    }
    if (!found) return failWith(log, "Failed to navigate to path.");
    // An object inside an array isn't overwritten, though an object that is a member may be.
    // Tested before a value is made, so there is nothing to release on this way out.
    if (!place.node->isObject() && place.value().kind() == _zvJsonValue::kObject) {
        return failWith(log, "Path did not end at a JSON value (6)");
    }

    _zvJsonValue stored = _zvJsonValue::shortText("", 0, true);
    // When makeText or makeName fails, stored isn't used and the value at the path stays as it is.
    bool ok = true;
    if (type == kJsonObject || type == kJsonArray) {
        ok = json.m_doc->parseValue(text, type == kJsonObject, stored);
        if (!ok) log.LogError("Parsing errors in JSON.");
    } else if (type != kJsonString) {
        ok = json.m_doc->makeText(text.getString(), false, stored, log);
    } else if (typed) {
        // Takes value and not text, so the blanks around a typed string are kept.
        ok = json.m_doc->makeText(value, true, stored, log);
    } else {
        // Between quotes the text is escaped already.
        const char* last = strrchr(text.getString(), '"');
        // A lone quote is both first and last and isn't taken as quoted, or the length below would
        // wrap around. For "ab" with its quotes, last is at 3, so the length is 3 - 1 = 2.
        bool quoted = text.beginsWith("\"") && last != text.getString();
        ok = quoted ? json.m_doc->makeName(text.getString() + 1, static_cast<unsigned int>(last - text.getString() - 1),
                                           stored)
                    : json.m_doc->makeText(text.getString(), true, stored, log);
    }
    // What can't be read as an object or array leaves an empty string.
    if (ok || type == kJsonObject || type == kJsonArray) json.m_doc->replace(place.value(), stored);
    return ok;
}

bool ClsJsonObject::firebasePatch(const char* path, const char* jsonText, int dataType, LogBase& log) {
    CritSecExitor lock(this);
    SlashDelimiter slash(m_delimiter);
    StringBuffer text(jsonText);
    text.trim2();
    if (text.getSize() == 0) return failWith(log, "Patch data is empty.");
    // A known type must agree with the text; with -1 the opening brace alone decides.
    if (!text.beginsWith("{") || (dataType >= 0 && dataType != kJsonObject)) {
        log.LogError("Expected JSON data for patch.");
        log.LogDataSize("patchData", text.getSize());
        return false;
    }
    if (!needDoc()) return false;
    _zvJsonLock json(*this);
    if (!json.m_node) return false;
    _zvJsonValue patch;
    // Parsed before the path is followed, so broken patch data can't leave new members behind.
    if (!json.m_doc->parseValue(text, true, patch)) {
        log.LogError("JSON parse error in patch data.");
        log.LogDataSize("patchData", text.getSize());
        return false;
    }

    _zvJsonNode* target = json.m_node;
    if (!isRootPath(path)) {
        _zvJsonPath::Place place;
        // Null until the path has proved to end at an object, so that both failures below meet in
        // the one place that releases patch.
        target = nullptr;
        if (!pathFinder(*json.m_doc, log).navigate(json.m_node, path, _zvJsonPath::kObject, place)) {
            log.LogError("Failed to navigate to path.");
        } else if (place.value().kind() != _zvJsonValue::kObject) {
            log.LogError("Path did not end at a JSON object.");
        } else {
            target = json.m_doc->nodeOf(place.value());
        }
    }
    if (!target) {
        // patch belongs to this method until it goes to mergeMembers, so it must be released when
        // there is no target.
        json.m_doc->release(patch);
        return false;
    }
    // Must run before mergeMembers, or find would see the members already merged.
    if (log.m_verboseLogging) {
        log.LogDataUint32("numPatchMembers", patch.node()->m_count);
        for (unsigned int i = 0; i < patch.node()->m_count; ++i) {
            LogContextExitor context(log, "patchMember");
            StringBuffer name;
            json.m_doc->appendText(patch.node()->nameAt(i), name);
            log.LogData("patchMemberType", typeName(json.m_doc->typeOf(patch.node()->valueAt(i))));
            log.LogDataSb("patchMemberName", name);
            bool exists = json.m_doc->find(target, name.getString(), name.getSize()) >= 0;
            log.LogInfo(exists ? "patch member already exists, replacing member..."
                               : "patch member does not yet exist, adding new member...");
        }
    }
    // Members that patch doesn't name stay: {"a":1,"b":2} patched with {"b":3} gives
    // {"a":1,"b":3}.
    return json.m_doc->mergeMembers(target, patch);
}

bool ClsJsonObject::FirebasePut(const XString& path, const XString& value) {
    MethodCall call(*this, "FirebasePut");
    // PathPrefix is joined first and so is split at "/" as well.
    return firebasePut(FullPath(*this, path), value.getUtf8(), -1, m_log);
}

bool ClsJsonObject::FirebasePatch(const XString& path, const XString& json) {
    MethodCall call(*this, "FirebasePatch");
    return firebasePatch(FullPath(*this, path), json.getUtf8(), -1, m_log);
}

bool ClsJsonObject::FirebaseApplyEvent(const XString& name, const XString& data) {
    MethodCall call(*this, "FirebaseApplyEvent");
    if (m_log.m_verboseLogging) {
        m_log.LogDataX("name", name);
        m_log.LogDataSize("data", data.getSizeUtf8());
    }
    // These two names are compared exactly and end the call before data is parsed; put and patch
    // below are trimmed and match in any case.
    if (name.equalsUtf8("rules_debug") || name.equalsUtf8("keep-alive")) {
        m_log.LogInfo("Nothing to do");
        m_log.LogDataX("eventName", name);
        return true;
    }

    ClsJsonObject* event = createNewCls();
    if (!event) return false;
    // Releases event on every way out, the early returns included.
    _clsOwner owner;
    owner.m_object = event;
    DataBuffer bytes;
    bool ok = bytes.append(data.getUtf8Sb()) && event->loadJson(bytes, m_log);
    if (ok) {
        StringBuffer path, text;
        event->sbAt(indexOfName(_zvJsonLock(*event), "path"), path);
        int index = indexOfName(_zvJsonLock(*event), "data");
        if (index < 0) return failWith(m_log, "No data member found in event.");
        if (!event->sbAt(index, text)) return failWith(m_log, "No data found in event.");
        // The type goes along because the bare text can't tell the string "12" from the number 12.
        int type = event->TypeAt(index);
        if (m_log.m_verboseLogging) m_log.LogDataSize("data", text.getSize());

        StringBuffer kind(name.getUtf8());
        kind.trim2();
        if (kind.equalsIgnoreCase("put")) {
            // The event's path is used as it comes, without PathPrefix.
            ok = firebasePut(path.getString(), text.getString(), type, m_log);
        } else if (kind.equalsIgnoreCase("patch")) {
            ok = firebasePatch(path.getString(), text.getString(), type, m_log);
        } else {
            m_log.LogDataSb("badEventName", kind);
            ok = false;
        }
    }
    return call.ends(ok);
}
