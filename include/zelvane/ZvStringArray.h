#pragma once

#include "zelvane/ZvMultiByteBase.h"

class ZvString;
class ZvTask;

// An ordered list of strings, numbered from 0. An index outside the list is a failure, or its end where one inserts.
class ZV_API ZvStringArray : public ZvMultiByteBase {
  public:
    ZvStringArray();
    ~ZvStringArray() override;
    static ZvStringArray* createNew();

    // ---- Properties ----
    int get_Count() const;
    int get_Length() const { return get_Count(); }
    // Strings that are there already aren't added again; adding one succeeds all the same.
    bool get_Unique() const;
    void put_Unique(bool unique);
    // Setting these two changes the strings that are there, too: white space at both ends goes, and line ends are
    // CR LF, else LF.
    bool get_Trim() const;
    void put_Trim(bool trim);
    bool get_Crlf() const;
    void put_Crlf(bool crlf);

    // ---- Adding and removing ----
    bool Append(const char* text);
    void Prepend(const char* text);
    void InsertAt(int index, const char* text);
    void ReplaceAt(int index, const char* text);
    void Remove(const char* text);  // all that are equal
    bool RemoveAt(int index);
    void Clear();
    void Sort(bool ascending);
    void Union(const ZvStringArray& other);
    void Subtract(const ZvStringArray& other);
    void SplitAndAppend(const char* text, const char* boundary);  // the pieces, but not the empty ones

    // ---- Reading ----
    bool GetString(int index, ZvString& out);
    const char* getString(int index);
    const char* string(int index) { return getString(index); }
    bool StrAt(int index, ZvString& out) { return GetString(index, out); }
    const char* strAt(int index) { return getString(index); }
    bool LastString(ZvString& out);
    const char* lastString();
    bool Pop(ZvString& out);  // the last one, which is then removed
    const char* pop();
    int GetStringLen(int index);  // in characters

    // ---- Searching: -1 when there is none ----
    bool Contains(const char* text);
    int Find(const char* text, int startIndex);
    int FindFirstMatch(const char* pattern, int startIndex);  // "*" stands for any run of characters

    // ---- As text, a string a line; loads append ----
    void LoadFromText(const char* text);
    bool SaveToText(ZvString& out);
    const char* saveToText();
    bool LoadFromFile(const char* path);  // in the ANSI code page
    bool LoadFromFile2(const char* path, const char* charset);
    bool SaveToFile(const char* path);  // in UTF-8
    bool SaveToFile2(const char* path, const char* charset);
    bool SaveNthToFile(int index, const char* path);
    // The strings in base64, with commas between.
    bool Serialize(ZvString& out);
    const char* serialize();
    bool AppendSerialized(const char* text);

    // Shares the list that a task returned.
    bool LoadTaskResult(ZvTask& task);

    // For the library itself: takes over a reference on the implementation object.
    explicit ZvStringArray(ClsBase& impl) : ZvMultiByteBase(&impl) {}
};
