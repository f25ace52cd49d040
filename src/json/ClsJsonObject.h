#pragma once

#include "json/JsonHandle.h"

class ClsBinData;
class ClsDateTime;
class ClsDtObj;
class ClsHashtable;
class ClsJsonArray;
class ClsStringBuilder;
class ClsStringTable;
class _zvHashMap;
class _zvJsonPath;
struct _zvJsonEmitParams;

// A JSON object: a handle on one object of a JSON document. Applications read, build, change, search and write JSON
// with it; the library passes structured options and results in it.
//
// - A new object has no document. Whatever writes into it, emits or searches it gives it an empty one.
// - Members that return an object or an array return a new handle into the same document, the caller's; null when there
//   is none.
// - Types of values: 1 string, 2 number, 3 object, 4 array, 5 bool, 6 null; -1 for none.
// - Names may be given plain or JSON-escaped. They need not be unique: a lookup finds the first.
// - Paths look like "a.b[2].c". "[i]", "[j]" and "[k]" stand for the properties I, J and K; "[]" and "[*]" append.
//   A name between double quotes may hold the delimiter and brackets.
// - Parsing is lenient and never reports a syntax error: it keeps what it understood. Text that isn't touched is
//   written as it was read, numbers and escapes included.
// - Numbers are given and kept as text.
//
// Engines use the members with small initials. They report to the caller's log and leave the object's own alone, unless
// their comment says otherwise.
class ClsJsonObject : public JsonHandle {
  public:
    static ClsJsonObject* createNewCls();
    ~ClsJsonObject() override;

    // ---- Properties ----
    int get_I() const { return m_i; }
    int get_J() const { return m_j; }
    int get_K() const { return m_k; }
    void put_I(int i) { m_i = i; }
    void put_J(int j) { m_j = j; }
    void put_K(int k) { m_k = k; }
    void get_DelimiterChar(XString& out) const;
    void put_DelimiterChar(const XString& text);  // its first character; an empty text changes nothing
    bool get_EmitCrLf() const { return m_emitCrLf; }
    void put_EmitCrLf(bool crLf) { m_emitCrLf = crLf; }
    bool get_LowerCaseNames() const { return m_lowerCaseNames; }
    void put_LowerCaseNames(bool lower) { m_lowerCaseNames = lower; }  // when loading
    // Stands in front of every path of the members with capital initials, and of those below that say so.
    void get_PathPrefix(XString& out) const;
    void put_PathPrefix(const XString& prefix);
    void setPathPrefix(const char* prefix);

    // ---- Loading and emitting ----
    // A load replaces the members of the handle's object and leaves the rest of its document alone. After a failure the
    // handle has no document.
    bool Load(const XString& textOrPath);  // a short text without "{" that names a file: the file
    bool LoadFile(const XString& path);
    bool LoadSb(const ClsStringBuilder& text);
    bool LoadBd(const ClsBinData& data);
    bool LoadPredefined(const XString& name);
    void Clear();
    bool Emit(XString& out);
    bool EmitSb(ClsStringBuilder& out);  // appends, as does the next
    bool EmitBd(ClsBinData& out);
    bool WriteFile(const XString& path);
    // Replaces "{$name}" in strings by the table's entries. "{$i.name}" and "{$b.name}" give bare numbers and booleans.
    bool EmitWithSubs(ClsHashtable& vars, bool omitEmpty, XString& out);
    bool Predefine(const XString& name);  // for LoadPredefined, in the whole process
    bool _toString(XString& out) const override;

    // ---- Members by index. JsonHandle reads and replaces their values. ----
    int TypeAt(int index);
    bool NameAt(int index, XString& out);
    ClsJsonObject* ObjectAt(int index);  // a negative index means the last member
    ClsJsonArray* ArrayAt(int index);
    int IndexOf(const XString& name);
    // An index outside the members appends. Members of the same name are no obstacle.
    bool AddStringAt(int index, const XString& name, const XString& value);
    bool AddNumberAt(int index, const XString& name, const XString& number);
    bool AddIntAt(int index, const XString& name, int value);
    bool AddBoolAt(int index, const XString& name, bool value);
    bool AddNullAt(int index, const XString& name);
    bool AddObjectAt(int index, const XString& name);
    bool AddArrayAt(int index, const XString& name);
    bool AddObjectCopyAt(int index, const XString& name, ClsJsonObject& source);
    bool AddArrayCopyAt(int index, const XString& name, ClsJsonArray& source);
    bool AppendString(const XString& name, const XString& value);
    bool AppendInt(const XString& name, int value);
    bool AppendBool(const XString& name, bool value);
    ClsJsonObject* AppendObject(const XString& name);
    ClsJsonArray* AppendArray(const XString& name);
    bool AppendObjectCopy(const XString& name, ClsJsonObject& source);
    bool AppendArrayCopy(const XString& name, ClsJsonArray& source);
    bool AppendStringArray(const XString& name, const ClsStringTable& strings);
    bool Rename(const XString& oldName, const XString& newName);
    bool RenameAt(int index, const XString& newName);
    bool Delete(const XString& name);
    bool DeleteAt(int index);  // true even when there was nothing to delete
    bool MoveMember(int from, int to);
    bool Swap(int index1, int index2);

    // ---- Reading by path ----
    bool HasMember(const XString& path);
    int JsonTypeOf(const XString& path);
    bool StringOf(const XString& path, XString& out);  // the text of any value but an object
    bool StringOfSb(const XString& path, ClsStringBuilder& out);
    int IntOf(const XString& path);
    bool BoolOf(const XString& path);
    bool IsNullOf(const XString& path);
    int SizeOfArray(const XString& path);  // -1 when there is no array
    ClsJsonObject* ObjectOf(const XString& path);
    ClsJsonArray* ArrayOf(const XString& path);
    bool DateOf(const XString& path, ClsDateTime& out);
    bool DtOf(const XString& path, bool local, ClsDtObj& out);
    bool BytesOf(const XString& path, const XString& encoding, ClsBinData& out);  // appends

    // ---- Writing by path: what the path needs and doesn't find is created, always at the end of its container. ----
    bool UpdateString(const XString& path, const XString& value);
    bool UpdateNumber(const XString& path, const XString& number);
    bool UpdateInt(const XString& path, int value);
    bool UpdateBool(const XString& path, bool value);
    bool UpdateNull(const XString& path);
    bool UpdateSb(const XString& path, const ClsStringBuilder& value);
    bool UpdateBd(const XString& path, const XString& encoding, const ClsBinData& value);
    bool UpdateNewArray(const XString& path);   // empties an existing array
    bool UpdateNewObject(const XString& path);  // keeps an existing object
    bool SetStringOf(const XString& path, const XString& value);
    bool SetNumberOf(const XString& path, const XString& number);
    bool SetIntOf(const XString& path, int value);
    bool SetBoolOf(const XString& path, bool value);
    bool SetNullOf(const XString& path);

    // ---- The document, copies and searches ----
    ClsJsonObject* Clone();  // with a document of its own
    ClsJsonObject* GetDocRoot();
    ClsJsonObject* FindObjectWithMember(const XString& name);  // depth first, this object included
    // Records are the objects of an array. The pattern is held against the text at a path inside each record; "*"
    // matches any run of characters.
    ClsJsonObject* FindRecord(const XString& arrayPath, const XString& relPath, const XString& pattern,
                              bool caseSensitive);
    bool FindRecordString(const XString& arrayPath, const XString& relPath, const XString& pattern, bool caseSensitive,
                          const XString& returnPath, XString& out);
    int DeleteRecords(const XString& arrayPath, const XString& relPath, const XString& pattern, bool caseSensitive);

    // ---- Mirroring a remote database that streams its changes. Names in these paths are separated by "/". ----
    bool FirebaseApplyEvent(const XString& name, const XString& data);
    bool FirebasePut(const XString& path, const XString& value);
    bool FirebasePatch(const XString& path, const XString& json);

    // ---- For engines: loading, emitting, members ----
    // Text that came from outside is loaded with these, never with Load, which may open a file. loadJson may take the
    // bytes over and leave the buffer empty; a secure buffer makes the document secure.
    bool loadJson(DataBuffer& bytes, LogBase& log);
    bool load(const void* text, unsigned int length, LogBase& log);  // also clears the object's own log
    bool hasLosses() const;  // whether the parser has passed over some of the text, which settings can't do without
    void clear(LogBase& log);
    bool emitToSb(StringBuffer& out, LogBase& log);  // appends, as does the next
    bool emitAsBase64Url(StringBuffer& out, LogBase& log);
    bool emitToSbWithSubs(StringBuffer& out, _zvHashMap& vars, bool omitEmpty, LogBase& log);
    bool cloneJsonTo(ClsJsonObject& target);
    bool appendCopyMembers(ClsJsonObject& source, LogBase& log);
    // Replaces both texts; false when the index is out of range.
    bool nameValueAtUtf8(int index, StringBuffer& name, StringBuffer& value);
    bool deleteMember(const char* name, LogBase& log);
    bool appendString(const char* name, const char* value);
    bool appendInt(const char* name, int value);
    bool appendBool(const char* name, bool value);
    bool appendNumber(const char* name, const char* number);
    bool appendNull(const char* name);
    ClsJsonObject* appendObject(const char* name);
    ClsJsonArray* appendArray(const char* name);

    // ---- For engines: paths, without PathPrefix but where said ----
    bool hasMember(const char* path, LogBase& log);
    int typeOf(const char* path, LogBase& log);
    // The text of any value but an object. The first and the third replace `out`, the second appends.
    bool sbOfPathUtf8(const char* path, StringBuffer& out, LogBase& log);
    bool sbOfPathUtf8_inOut(const char* path, StringBuffer& out, LogBase& log);
    bool sbOfPathUtf8_nonEmpty(const char* path, StringBuffer& out,
                               LogBase& log);                             // trimmed; false when nothing is left
    bool sbOfPath(const XString& path, StringBuffer& out, LogBase& log);  // with PathPrefix; replaces `out`
    int intOf(const char* path, LogBase& log);
    bool boolOf(const char* path, LogBase& log);
    int sizeOfArray(const char* path, LogBase& log);
    ClsJsonObject* objectOf(const char* path, LogBase& log);
    // With PathPrefix.
    bool updateString(const char* path, const char* value, LogBase& log);
    bool updateInt(const char* path, int value, LogBase& log);
    bool updateBool(const char* path, bool value, LogBase& log);

    // The data's type is a type code of the document that it comes from, or -1 when it isn't known.
    bool firebasePut(const char* path, const char* value, int dataType, LogBase& log);
    bool firebasePatch(const char* path, const char* json, int dataType, LogBase& log);

  private:
    class FullPath;
    class RecordMatcher;

    // The frame of a public method and the body that several share.
    bool addMember(const char* method, int index, const char* name, const char* text, bool isString);
    bool updateMember(const char* method, const XString& path, const char* text, bool isString);
    bool updateContainer(const char* method, const XString& path, bool object);

    bool loadText(const char* method, const XString& text);
    bool loadUtf8(DataBuffer& bytes, LogBase& log);

    // These take the document's lock; the object's own is held.
    bool needDoc() const;
    bool emitTo(StringBuffer& out, _zvJsonEmitParams& params, LogBase& log) const;
    bool insertAt(int index, const char* name, const char* text, bool isString);
    bool insertContainer(int index, const char* name, bool object, LogBase& log);
    bool insertCopy(int index, const char* name, const _clsJsonMixin& source, bool object);
    bool setOf(const char* path, const char* text, bool isString, LogBase& log);

    // For these the caller holds the document's lock.
    ClsJsonArray* newArray(_zvJsonDoc* doc, _zvJsonNode* node) const;  // that emits as this object does
    static ClsJsonObject* objectAt(const _zvJsonLock& json, int index);
    ClsJsonArray* arrayAt(const _zvJsonLock& json, int index) const;
    static int indexOfName(const _zvJsonLock& json, const char* name);
    static bool renameAt(const _zvJsonLock& json, int index, const char* name);
    _zvJsonPath pathFinder(_zvJsonDoc& doc, LogBase& log) const;
    // Null, and the log says why, when the path leads nowhere. The handle has its object.
    _zvJsonValue* valueOf(const _zvJsonLock& json, const char* path, LogBase& log) const;
    // Appends. False, and the log says why, when the path leads to no value or to an object.
    bool textAt(_zvJsonDoc& doc, _zvJsonNode* object, const char* path, StringBuffer& out, LogBase& log) const;
    _zvJsonNode* navigateToArray(const _zvJsonLock& json, const char* path, LogBase& log) const;

    int m_i = 0;
    int m_j = 0;
    int m_k = 0;
    char m_delimiter = '.';
    bool m_lowerCaseNames = false;
    StringBuffer* m_pathPrefix = nullptr;  // owned; null when there is none
};
