#pragma once

#include "core/base/RefCountedObject.h"
#include "core/buffers/DataBuffer.h"
#include "core/strings/TextFault.h"
#include "json/_zvJsonPool.h"
#include "json/_zvJsonValue.h"

class LogBase;
class StringBuffer;
class _zvHashMap;
class _zvJsonName;
struct _zvJsonRecords;

struct _zvJsonEmitParams {
    bool m_compact = true;         // one line without blanks; else two spaces a level and a line for each value
    bool m_crlf = true;            // line ends of the other layout: CR LF, or LF
    bool m_omitEmpty = false;      // leave out members whose value is an empty string, array or object
    _zvHashMap* m_vars = nullptr;  // texts for "{$name}" in strings; null: no substitution. Not owned.
};

// A JSON document: a tree of nodes whose root is an object. Of a parsed text the document keeps what doesn't fit into
// values; what is stored later lies in the pool.
//
// Every handle has one reference on the document. Whoever reads or changes it holds its lock, and never that of a
// second document. A pointer to a value is good until the node that holds it changes.
//
// A document that was parsed from a secure buffer, or got a copy of such a one, is secure itself: its memory is zeroed
// before it is given up, and so is that of the strings it is read into.
//
// Results of type bool are false only when memory is short, unless a comment says otherwise. No operation recurses: a
// text may nest as deep as it likes.
class _zvJsonDoc : public RefCountedObject {
  public:
    _zvJsonDoc();
    ~_zvJsonDoc() override { forgetRecords(); }
    static _zvJsonDoc* createNewObject();  // with one reference

    _zvJsonNode* root() { return &m_root; }
    bool isSecure() const { return m_pool.isSecure(); }

    // ---- Handles: an anchor stays in place, and its node is null once the tree has lost it. ----
    _zvJsonAnchor* addHandle(_zvJsonNode* node);
    void dropHandle(_zvJsonAnchor* anchor);

    // ---- Parsing and emitting ----
    enum ParseResult { kParsed, kNoObject, kNoArray, kTooDeep, kNoMemory };
    static constexpr unsigned int kMaxDepth = 4000000;  // a long run of brackets would take 30 times its size
    struct ParseOptions {
        bool isArray = false;  // the text is an array, which becomes the only member of the object
        bool lowerCaseNames = false;
        bool postmanVariables = false;  // {{name}} and (name) stand for values
    };
    // Fills an object without members from the first object in the text. Syntax errors are skipped. With `takeText` the
    // root takes the buffer's bytes over.
    ParseResult parse(DataBuffer& text, bool takeText, _zvJsonNode* target, const ParseOptions& options,
                      TextFault* fault = nullptr);
    // The text may be empty when the document took it over.
    static void logProblems(ParseResult result, const TextFault& fault, const DataBuffer& text, LogBase& log);
    // Whether the parser has passed over anything since the root was empty, such as a name without quotes.
    bool hasLosses() const { return m_hasLosses; }
    void noteLosses() { m_hasLosses = true; }
    // Appends. False also when an output of 4 GiB doesn't do; `out` is as it was then.
    bool emit(const _zvJsonNode* node, const _zvJsonEmitParams& params, StringBuffer& out) const;

    // ---- Reading ----
    _zvJsonText storedText(const _zvJsonValue& value) const;  // of a name, a string or a bare text but a decimal
    // Of the text in which spans lie.
    const char* keptEnd() const { return reinterpret_cast<const char*>(m_text.getData2()) + m_text.getSize(); }
    static size_t storedLength(const _zvJsonValue& value) {  // the same; up to 7 for short ones and decimals
        if (value.isOwn()) return static_cast<const _zvJsonOwnText*>(value.pointee())->length;
        return value.isSpan() ? value.spanLength() : value.shortLength();
    }
    // Appends a name or value as text: decoded, or the compact JSON of an object or array.
    bool appendText(const _zvJsonValue& value, StringBuffer& out) const;
    int typeOf(const _zvJsonValue& value) const;
    static bool isNumber(const char* p, unsigned int n);  // as JSON defines it
    static bool isNumber(const StringBuffer& text);
    static bool isBareValue(const char* p, unsigned int n);  // a number, true, false or null
    static bool isPlain(const char* p, unsigned int n);      // it can stand between quotes as it is
    // The first member of that name, or -1. The name is given as callers write it: plain or escaped.
    int find(_zvJsonNode* object, const char* name, unsigned int n) const;
    // The value of the first member whose name reads so once it is decoded; null when there is none.
    const _zvJsonValue* findDecoded(const _zvJsonNode* object, const char* name) const;
    // Depth first, beginning with the node itself. Null when no object has such a member.
    _zvJsonNode* findObjectWithMember(_zvJsonNode* node, const char* name, unsigned int n);

    // What earlier searches found out about an array's records; else a new one. Null when memory is short.
    _zvJsonRecords* records(const _zvJsonNode* array, const char* path, char delimiter, bool caseSensitive);
    void forgetRecords() {
        if (m_records) deleteRecords();
    }

    // ---- Making values. Until they are inserted, the caller releases them. ----
    bool makeStored(const char* p, unsigned int n, bool isString, _zvJsonValue& out);  // escaped already
    bool makeString(const char* p, unsigned int n, _zvJsonValue& out);
    // From a caller's text: a string, or a bare number (also with a decimal comma), true, false or null.
    bool makeText(const char* text, bool isString, _zvJsonValue& out, LogBase& log);
    bool makeName(const char* p, unsigned int n, _zvJsonValue& out);  // plain or escaped
    // An array that stands alone is the member {"array":[...]} of the root, which is always an object.
    static _zvJsonValue nameOfArray() { return _zvJsonValue::shortText("array", 5, true); }
    // An object or array from its text. False also when the text holds none.
    bool parseValue(const StringBuffer& text, bool object, _zvJsonValue& out);
    static _zvJsonValue makeEmpty(bool object) {
        return _zvJsonValue::pointer(object ? _zvJsonValue::kObject : _zvJsonValue::kArray, nullptr);
    }
    // A copy of another document's value, or of one's own, in memory of its own; give it to adopt().
    static bool copyValue(const _zvJsonDoc& from, const _zvJsonValue& value, _zvJsonPool& pool, _zvJsonValue& out);
    bool adopt(_zvJsonPool& pool, _zvJsonValue& copy);

    // ---- Changing ----
    // The node of an object or array, which is created when there is none yet.
    _zvJsonNode* nodeOf(_zvJsonValue& value);
    // Insert before an index; one outside the node appends. They own the values in any case.
    bool insertMember(_zvJsonNode* object, int index, _zvJsonValue name, _zvJsonValue value);
    bool insertElement(_zvJsonNode* array, int index, _zvJsonValue value);
    // Moves all entries of an object or array to the end of a node of that kind, and releases the rest of it.
    bool appendEntries(_zvJsonNode* node, _zvJsonValue container);
    // Gives an object the members of another, which is released. They replace those of the same name.
    bool mergeMembers(_zvJsonNode* object, _zvJsonValue members);
    void removeNones(_zvJsonNode* array);  // elements without a value
    void replace(_zvJsonValue& place, _zvJsonValue value);
    void setValue(_zvJsonNode* node, unsigned int index, _zvJsonValue value);  // the same for an entry
    void rename(_zvJsonNode* object, unsigned int index, _zvJsonValue name);
    // The indexes of these exist.
    void remove(_zvJsonNode* node, unsigned int index);
    // Of many members it moves none. From then on the object has holes: members are found by name, but their indexes
    // are good only for what is done next. Whoever counts on indexes closes the holes before.
    void removeLeavingHole(_zvJsonNode* object, unsigned int index);
    void closeHoles() {
        if (m_holed) closeAllHoles();
    }
    unsigned int numMembers(const _zvJsonNode* node) const;  // without the holes
    void move(_zvJsonNode* node, unsigned int from, unsigned int to);
    void swap(_zvJsonNode* node, unsigned int index1, unsigned int index2);
    void removeAll(_zvJsonNode* node);
    void release(_zvJsonValue value);

  private:
    friend class _zvJsonParser;

    static constexpr size_t kFirstSize = 608;

    void setSecure();
    _zvJsonAnchor* anchor(_zvJsonNode* node) const;
    bool setCapacity(_zvJsonNode* node, size_t capacity);  // in entries
    _zvJsonValue* makeRoom(_zvJsonNode* node, int index);
    _zvJsonValue* makeRoomInFront(_zvJsonNode* object);
    void closeAllHoles();
    static void closeUp(_zvJsonNode* node);
    void releaseNode(_zvJsonNode* node);
    void put(_zvJsonValue& place, _zvJsonValue value);
    void memberChanges(const _zvJsonValue& name, const _zvJsonValue& oldValue) {
        if (m_records && !recordsOutlive(name, oldValue)) deleteRecords();
    }
    void entryChanges(const _zvJsonNode* node, unsigned int index);
    bool recordsOutlive(const _zvJsonValue& name, const _zvJsonValue& oldValue) const;
    void deleteRecords();
    void releaseSlots(_zvJsonNode* node);
    static void setSlots(_zvJsonNode* node, _zvJsonValue* slots, unsigned int count, size_t capacity);

    // ---- Members by name ----
    static StringBuffer escapedName(const char* p, unsigned int n);
    static constexpr unsigned int kFewMembers =
        32;  // up to here no member needs an index, nor has to stay in its place
    int findStored(_zvJsonNode* object, const _zvJsonName& name) const;
    static _zvJsonIndex* indexOf(const _zvJsonNode* object) {
        return object->anchor() ? object->anchor()->index : nullptr;
    }
    void buildIndex(_zvJsonNode* object) const;
    void dropIndex(_zvJsonNode* node) const;
    void addToIndex(_zvJsonNode* object, uint32_t position) const;  // a member that has a new name
    void shiftIndex(_zvJsonNode* node, uint32_t distance) const;    // when members go so far, in their order

    DataBuffer m_text;
    bool m_hasLosses = false;
    unsigned int m_parsedSize = 0;  // of the text that it comes from
    mutable _zvJsonPool m_pool;
    _zvJsonNode m_root;
    _zvJsonAnchor m_rootAnchor{};
    uint32_t m_numHeld = 0;  // nodes other than the root that handles designate or did
    uint32_t m_numHoles = 0;
    uint32_t m_numHolesInFront = 0;  // of these, before the first member
    _zvJsonNode* m_holed = nullptr;  // the only object with holes
    _zvJsonRecords* m_records = nullptr;
    alignas(8) char m_first[kFirstSize];
};
