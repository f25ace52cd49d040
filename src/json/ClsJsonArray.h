#pragma once

#include "json/JsonHandle.h"

class ClsDateTime;
class ClsDtObj;
class ClsJsonObject;
class ClsStringBuilder;

// A JSON array: a handle on one array of a JSON document; ClsJsonObject's header tells about documents, types and
// parsing. A new array has no document. Whatever writes into it or emits it gives it an empty one.
class ClsJsonArray : public JsonHandle {
  public:
    static ClsJsonArray* createNewCls();

    // ---- Properties ----
    bool get_EmitCrlf() const { return m_emitCrLf; }
    void put_EmitCrlf(bool crLf) { m_emitCrLf = crLf; }

    // ---- Loading and emitting ----
    // After a failed load the array is as it was.
    bool Load(const XString& textOrPath);  // a short text without "[" that names a file: the file
    bool LoadSb(const ClsStringBuilder& text);
    bool Emit(XString& out);
    bool EmitSb(ClsStringBuilder& out);  // appends
    bool _toString(XString& out) const override;

    // ---- Reading, besides what JsonHandle does ----
    int TypeAt(int index);
    bool DateAt(int index, ClsDateTime& out);
    bool DtAt(int index, bool local, ClsDtObj& out);
    // New handles into the same document, the caller's; null when the element is of another type.
    ClsJsonObject* ObjectAt(int index);
    ClsJsonArray* ArrayAt(int index);
    // The index of the first match, or -1. "*" matches any run of characters.
    int FindString(const XString& pattern, bool caseSensitive);
    int FindObject(const XString& name, const XString& pattern, bool caseSensitive);

    // ---- Changing ----
    // An index outside the array appends.
    bool AddStringAt(int index, const XString& value);
    bool AddNumberAt(int index, const XString& number);
    bool AddIntAt(int index, int value);
    bool AddBoolAt(int index, bool value);
    bool AddNullAt(int index);
    bool AddObjectAt(int index);
    bool AddArrayAt(int index);
    bool AddObjectCopyAt(int index, ClsJsonObject& source);
    bool AppendArrayItems(ClsJsonArray& source);
    bool DeleteAt(int index);
    bool Swap(int index1, int index2);  // true whenever there is an array
    void Clear();

    // For engines: loads text that came from outside, and never opens a file.
    bool loadJsonArray(const DataBuffer& bytes, LogBase& log);

  private:
    friend class ClsJsonObject;

    // The frame of a public method and the body that several share.
    bool addElement(const char* method, int index, const char* text, bool isString);
    bool addContainer(const char* method, int index, bool object);
    bool needDoc() const;
    bool emitTo(StringBuffer& out, LogBase& log) const;
};
